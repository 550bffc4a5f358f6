// Any bytes as the XML of a certificate exchange, and as a whole message with its headers.
#include <string>

#include "as2/As2Agent.h"

namespace {

struct Receiver : As2Agent {
    using As2Agent::ProcessIncomingCem;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string text(data, data + size);
    CemRequestRecord record, again;
    CemKind kind = CemKind::None, kindAgain = CemKind::None;
    if (record.ParseXml(ByteString(text), kind) == 0 && kind != CemKind::None) {
        // No text of a partner adds an element to what we write.
        const ByteString written(kind == CemKind::Request ? record.WriteRequestXml()
                                                          : record.WriteResponseXml());
        if (again.ParseXml(written, kindAgain) == 0 && kindAgain == kind &&
            again.Count() != record.Count()) {
            std::abort();
        }
    }
    if (const std::size_t end = text.find("\r\n\r\n"); end != text.npos) {
        (void)Receiver().ProcessIncomingCem(text.substr(0, end), text.substr(end + 4), {});
    }
    return 0;
}
