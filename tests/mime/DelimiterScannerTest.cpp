/*
 * Cuts a multipart body into blocks of every size and checks that the scanner reports the same
 * content and delimiters each time, even when a delimiter is split between blocks.
 */
#include "mime/DelimiterScanner.h"

#include <gtest/gtest.h>

namespace {

// The content, with "|" for a delimiter and "$" for the closing one.
std::string Scan(std::string_view body, std::size_t blockSize) {
    using Found = DelimiterScanner::Found;
    DelimiterScanner scanner("b1");
    std::string seen;
    for (bool last = false; !last;) {
        std::string_view block = body.substr(0, blockSize);
        body.remove_prefix(block.size());
        // The empty block after the end of the body is the one passed as last. It lets the scanner
        // give out bytes it held back as a possible delimiter, such as the CR in "|x\r".
        last = block.empty();
        std::string_view content;
        for (Found found; (found = scanner.Next(block, last, content)) != Found::Nothing;) {
            seen += found == Found::Content ? content : found == Found::Delimiter ? "|" : "$";
        }
        // Nothing may mean that more input is needed, but not that some of the block was left
        // unread.
        EXPECT_TRUE(block.empty());
    }
    return seen;
}

TEST(DelimiterScannerTest, FindsTheSameDelimitersInEveryCutting) {
    // The line break before a delimiter belongs to it, so y keeps only the first of its two. Text
    // after the boundary is skipped if it starts with a blank or a hyphen, while --b1x is content.
    // Nothing is reported after the closing delimiter.
    static constexpr struct {
        std::string_view body, seen;
    } kCases[] = {
        {"pre\r\n--b1\r\nx\r\n--b1\r\ny\r\n\r\n--b1--\r\n--b1\r\n", "pre|x|y\r\n$"},
        {"--b1\r\n--b1\r\n\r\n--b1--", "||$"},
        {"--b1 pad\r\nx\r\n--b1-x\r\ny\r\n--b1\tz\r\n--b1-", "|x|y||"},
        {"--b1\r\n--b1x\r\n--B1\r\n --b1\r\n--b\r\n-\r\n--b1--",
         "|--b1x\r\n--B1\r\n --b1\r\n--b\r\n-$"},
        {"--b1\r\nx\r--b1\r\ny\r\r\n--b1--", "|x\r--b1\r\ny\r$"},
        {"--b1\r\nx\n--b1\ny\r\n--b1--", "|x|y$"},
        {"--b1\nx\r\n--b1\r\ny\n\n--b1--", "|x\r|y\n$"},  // in a body with bare LF a CR is content
        {"--b1\r\nx\r\n--b", "|x\r\n--b"},
        {"--b1\r\nx\r", "|x\r"},
        {"", ""},
    };
    for (const auto& c : kCases) {
        // One more than the length also gives the empty body a run, with block size 1.
        for (std::size_t blockSize = 1; blockSize <= c.body.size() + 1; ++blockSize) {
            EXPECT_EQ(Scan(c.body, blockSize), c.seen) << c.body << " in blocks of " << blockSize;
        }
    }
}

}  // namespace
