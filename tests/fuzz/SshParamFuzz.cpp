// The input is the name or type of a field, a line end, and a message.
#include <cstdint>

#include "ssh/channels/SshParamCodec.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string input(reinterpret_cast<const char*>(data), size);
    const std::string name = input.substr(0, input.find('\n'));
    const std::string payload = input.substr(input.find('\n') + 1);
    SshParamCodec codec;
    codec.ReadField(payload, name);
    codec.AppendField(codec.Result(), name, payload.c_str());
    return 0;
}
