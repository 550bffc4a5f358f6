// XML and HTML of any kind: one piece or many, with the input kept or not, the events and the
// document are the same, and every path can be asked for.

#include "fuzz/Require.h"
#include "xml/XmlTestTools.h"

namespace {

std::string Parse(std::string_view text, unsigned options, std::size_t pieceLength) {
    XmlParser parser;
    EventLog log(parser);
    parser.SetStrict((options & 1) == 0);
    parser.SetBuildDOM((options & 3) == 2);
    parser.settings.preserveWhitespace = (options & 4) != 0;
    parser.settings.htmlComments = (options & 8) != 0;
    parser.settings.allowTextOutsideRoot = (options & 16) != 0;
    parser.settings.keepOriginalText = pieceLength > 4;
    constexpr const char* kEncodings[] = {"", "UTF-8", "UTF-16LE", "UTF-32BE"};
    parser.SetEncoding(kEncodings[options >> 5 & 3]);
    int code = 0;
    for (std::size_t at = 0; at < text.size() && code == 0; at += pieceLength) {
        code = parser.Feed(text.substr(at, pieceLength));
    }
    if (code == 0) {
        code = parser.Finish(true);
    }
    (void)parser.SelectXPath(text);
    return log.text + std::to_string(code) + parser.ErrorText() + OutlineOf(parser);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size == 0) {
        return 0;
    }
    // The last byte chooses the settings, so that plain documents serve as seeds.
    const unsigned options = data[size - 1];
    const std::string_view text(reinterpret_cast<const char*>(data), size - 1);
    Require(Parse(text, options, size) == Parse(text, options, options % 7 + 1));
    return 0;
}
