#include "pki/keyfiles/Pem.h"

#include <string>

#include <gtest/gtest.h>

#include "pki/Hex.h"

namespace {

// "tag|headers|body;" for each block, then the error text.
std::string Blocks(std::string_view text) {
    std::deque<PemBlock> blocks;
    ByteString error;
    const int code = ParsePemBlocks(text, blocks, error);
    EXPECT_EQ(code, blocks.empty() ? -1 : 0);
    std::string all;
    for (const PemBlock& block : blocks) {
        all += std::string(block.tag) + "|" + block.headers.Data() + "|" + block.body.Data() + ";";
    }
    return all + error.Data();
}

TEST(PemTest, WritesFullLinesAndNoEmptyLastOne) {
    const std::string line = Repeat("YWFh", 16);
    ByteString text;
    ASSERT_EQ(WritePem(std::string(48, 'a'), "X", text), 0);
    EXPECT_EQ(text.View(), "-----BEGIN X-----\r\n" + line + "\r\n-----END X-----\r\n");
    ASSERT_EQ(WritePem(std::string(49, 'a'), "X", text), 0);
    EXPECT_EQ(text.View(), "-----BEGIN X-----\r\n" + line + "\r\nYQ==\r\n-----END X-----\r\n");

    ASSERT_EQ(WritePemWithHeaders("aaaa", "X", 4, 4, "A: b\r\n\r\n\r\n", text), 0);
    EXPECT_EQ(text.View(), "---- BEGIN X ----\r\nA: b\r\n\r\nYWFh\r\nYQ==\r\n---- END X ----\r\n");
    ASSERT_EQ(WritePemWithHeaders("aaaa", "X", 5, 3, "", text), 0);
    EXPECT_EQ(text.View(), "-----BEGIN X-----\r\n\r\nYWFhYQ==\r\n-----END X-----\r\n");
    ASSERT_EQ(WritePemWithHeaders("", "X", 5, 64, "A: b", text), 0);
    EXPECT_TRUE(text.IsEmpty());
}

TEST(PemTest, ReadsBlocksUpToTheFirstMalformedOne) {
    static constexpr struct {
        const char *text, *read;
    } kCases[] = {
        {"before\n -----BEGIN A B-----\rYW\r\n\r\n Jj \n-----END A B-----\nafter", "A B||abc;"},
        {"---- BEGIN A ----\nC: x\\\nabcd\nYWJj\n---- END A ----", "A|C: x\\\r\nabcd|abc;"},
        {"-----BEGIN A-----\nB: 1\nC: 2\n\nYWJj\n-----END A-----", "A|B: 1\r\nC: 2|abc;"},
        {"-----BEGIN A-----\nYWJj\n-----END A-----\n-----BEGIN B-----\nYWJj\n", "A||abc;"},
        {"\xEF\xBB\xBF-----BEGIN A-----\nYWJj\n-----END A-----", "A||abc;"},
        {"-----BEGIN A-----\n-----END A-----", "Invalid PEM line: -----END A-----"},
        {"---BEGIN A---\nYWJj\n---END A---", ""},
        {"-----BEGIN A----\nYWJj\n-----END A-----", "Invalid begin: -----BEGIN A----"},
        {"----", "Invalid begin: ----"},
        {"-----BEGIN A-----\nYWJj\n-----END B-----", "Invalid end: -----END B-----"},
        {"-----BEGIN A-----\nYWJj\nYW*j\n-----END A-----", "Invalid end: YW*j"},
        {"-----BEGIN PRIVATE KEY-----\nYWJj\nYW*j\n-----END PRIVATE KEY-----", "Invalid end: "},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(Blocks(c.text), c.read) << c.text;
    }
}

TEST(PemTest, JoinsContinuedHeaders) {
    PackedStringList pairs;
    ByteString joined;
    ASSERT_EQ(ParsePemHeaders("A :  1:\\\r\n2 \r\nno colon\r\nB:", pairs), 0);
    ASSERT_EQ(pairs.Join("|", joined), 0);
    EXPECT_EQ(joined.View(), "A|1:2|B|");
}

TEST(PemTest, DecodesTheSectionOfAMarker) {
    static constexpr struct {
        const char* input;
        bool armourRequired;
        const char* decoded;  // null for 1424
    } kCases[] = {
        {"0\x82 as it is", true, "0\x82 as it is"},
        {"-----BEGIN NEW CERT-----\r\nYW Jj\r\n-----END NEW CERT-----", true, "abc"},
        {"my CERT\n-----BEGIN KEY-----\neHl6\n-----END KEY-----\n"
         "-----BEGIN CERT-----\nYWJj\n-----END CERT-----",
         true, "abc"},
        {"-----BEGIN CERT-----\nDEK-Info: RC9,00\n\nYWJj\n-----END CERT-----", true, "abc"},
        {"-----BEGIN CERT-----\nYWJj\n", false, nullptr},
        {"-----BEGIN KEY-----\nYWJj\n-----END KEY-----", false, nullptr},
        {"YWJj", true, nullptr},
        {"\r\nA: b\r\nYWJj\r\n", false, "abc"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.input);
        ByteString text(c.input);
        EXPECT_EQ(DecodePemText(text, "CERT", text.View(), "", c.armourRequired),
                  c.decoded == nullptr ? 1424 : 0);
        EXPECT_STREQ(text.Data(), c.decoded == nullptr ? c.input : c.decoded);
    }
}

}  // namespace
