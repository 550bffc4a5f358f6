// Any cutting gives the same HTML, plain text and pictures.
#include "fuzz/Cutting.h"
#include "mail/html/HtmlRewriter.h"

// Runs a fresh rewriter over the blocks of each cutting and returns one log of the result code,
// pictures, HTML and plain text for comparison. Feeding stops at the first failure.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    return CheckAnyCutting(data, size, [](auto next) {
        HtmlContent content;
        HtmlRewriter rewriter({.convertsDataUris = true}, content);
        int code = 0;
        for (std::string_view block; code == 0 && next(block);) {
            code = rewriter.Feed(block);
        }
        // Finish is called only if every Feed succeeded; otherwise the log starts with the code of
        // the failure.
        std::string log = std::to_string(code != 0 ? code : rewriter.Finish());
        for (const HtmlImage& image : content.images) {
            log.append(image.file.View()).append(image.data.View());
        }
        return log.append(content.html.View()).append(content.plainText.View());
    });
}
