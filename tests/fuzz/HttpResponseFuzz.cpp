// Any bytes as an HTTP/1.x response, with its content coding: pieces give what the whole gives.
#include <cstdlib>

#include "http/ResponseLog.h"
#include "http/reply/ResponseParser.h"

namespace {

std::string Read(std::string_view bytes, bool answersHead, std::size_t pieceSize) {
    ResponseLog log;
    ResponseParser parser(log, answersHead);
    const int code = FeedInPieces(bytes, pieceSize, [&](auto piece) { return parser.Feed(piece); });
    // How much of damaged data is inflated before the failure depends on the cutting.
    return code != 0 ? "failed" : log.text + (parser.HasSurplus() ? "+" : "");
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size < 2) {
        return 0;
    }
    const std::string_view bytes(reinterpret_cast<const char*>(data) + 2, size - 2);
    if (Read(bytes, data[0] == 1, size) != Read(bytes, data[0] == 1, data[1] % 16 + 1)) {
        std::abort();
    }
    return 0;
}
