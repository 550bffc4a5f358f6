// Any cutting of a byte stream gives the same messages and the same answers.
#include <cstdint>
#include <cstdlib>

#include "mllp/ReceiverLog.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size < 2) {
        return 0;
    }
    const std::string_view stream(reinterpret_cast<const char*>(data) + 2, size - 2);
    ReceiverLog whole;
    ReceiverLog cut;
    whole.settings.logLevel = cut.settings.logLevel = data[1] % 3;
    if (whole.Feed(stream) != cut.Feed(stream, data[0] % 16 + 1U)) {
        std::abort();
    }
    return 0;
}
