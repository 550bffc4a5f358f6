/*
 * Checks the encoders and decoders of ByteString: Base64, hex, quoting, percent escapes, header
 * lines and armoured blocks. The Append calls add to the text already there, whereas
 * Base64DecodeInPlace, PercentDecode and SplitHeaderLine rework the string itself. Decoders repair
 * or drop bad input rather than fail, so the tests pin down exactly what remains.
 */
#include <gtest/gtest.h>

#include <string>

#include "runtime/ByteString.h"

namespace {

using namespace std::string_view_literals;

TEST(ByteStringEncodingsTest, Base64GivesTheVectorsOfRfc4648) {
    // The last row has the two letters in which the alphabets differ: FB FF BE splits into the
    // six-bit values 62, 63, 62, 62, which give +/++ or -_--.
    static constexpr struct {
        std::string_view plain, standard, urlSafe;
    } kCases[] = {
        {"", "", ""},
        {"f", "Zg==", "Zg"},
        {"fo", "Zm8=", "Zm8"},
        {"foo", "Zm9v", "Zm9v"},
        {"foob", "Zm9vYg==", "Zm9vYg"},
        {"fooba", "Zm9vYmE=", "Zm9vYmE"},
        {"foobar", "Zm9vYmFy", "Zm9vYmFy"},
        {"\xFB\xFF\xBE", "+/++", "-_--"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.plain);
        const auto length = static_cast<std::int64_t>(c.plain.size());
        // The mark shows that encoding appends. It has to go before the decoding, as it is no
        // Base64 letter.
        ByteString text(">");
        ASSERT_EQ(text.AppendBase64(c.plain.data(), length), 0);
        EXPECT_EQ(text.View(), ">" + std::string(c.standard));
        text.DeleteLeft(1);
        ASSERT_EQ(text.Base64DecodeInPlace(false), 0);
        EXPECT_EQ(text.View(), c.plain);

        text.Clear();
        // The URL form leaves out the padding, and its decoder must manage without it.
        ASSERT_EQ(text.AppendBase64(c.plain.data(), length, false, 64, true), 0);
        EXPECT_EQ(text.View(), c.urlSafe);
        ASSERT_EQ(text.Base64DecodeInPlace(true), 0);
        EXPECT_EQ(text.View(), c.plain);
    }
}

TEST(ByteStringEncodingsTest, Base64WrapsBetweenLinesOnly) {
    // 0x00 gives "A" only, so the layout is all there is to see.
    const auto line = [](int letters) {
        return std::string(static_cast<std::size_t>(letters), 'A');
    };
    // Three bytes make four letters, so 48 bytes fill a line of 64 exactly and no break follows.
    // One byte more starts a second line with AA==. A length of 0, or one that is no multiple of
    // 4, falls back to 64.
    const struct {
        int bytes, lineLength;
        std::string expected;
    } kCases[] = {
        {48, 64, line(64)},
        {49, 64, line(64) + "\r\nAA=="},
        {96, 64, line(64) + "\r\n" + line(64)},
        {58, 76, line(76) + "\r\nAA=="},
        {49, 75, line(64) + "\r\nAA=="},  // no multiple of 4
        {49, 0, line(64) + "\r\nAA=="},
        {7, 4, "AAAA\r\nAAAA\r\nAA=="},
    };
    const std::string zeros(100, '\0');
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.bytes << " bytes, lines of " << c.lineLength);
        ByteString text;
        ASSERT_EQ(text.AppendBase64(zeros.data(), c.bytes, true, c.lineLength), 0);
        EXPECT_EQ(text.View(), c.expected);
    }
}

// The source lies in the buffer that has to grow. If growing moves the buffer, a pointer taken
// before would read freed memory, so the encoders must allow for it.
TEST(ByteStringEncodingsTest, EncodersTakeTheStringItselfAsSource) {
    const std::string plain(40, '%');
    static constexpr std::uint8_t kNothingSafe[96] = {};
    // The first three rows take 39 of the 40 characters, which makes 13 groups of three and avoids
    // padding. The percent row gets there by starting at the second character, as it reads up to
    // the end of the string.
    static constexpr struct {
        const char* name;
        int (*append)(ByteString& text);
        std::string_view piece;  // what three "%" become
    } kCases[] = {
        {"base64", [](ByteString& t) { return t.AppendBase64(t.Data(), 39); }, "JSUl"},
        {"hex", [](ByteString& t) { return t.AppendHexLower(t.Data(), 39); }, "252525"},
        {"percent",
         [](ByteString& t) { return t.AppendPercentEncoded(t.Data() + 1, kNothingSafe); },
         "%25%25%25"},
        {"quoted", [](ByteString& t) { return t.AppendQuoted(t.Data()); }, "%%%"},
        {"escaped", [](ByteString& t) { return t.AppendEscaped(t.Data()); }, "%%%"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.name);
        ByteString text(plain);
        ASSERT_EQ(c.append(text), 0);
        std::string expected;
        for (int i = 0; i < 13; ++i) {
            expected += c.piece;
        }
        EXPECT_TRUE(text.Contains(expected)) << text.View();
        EXPECT_TRUE(text.StartsWith(plain));
    }
}

TEST(ByteStringEncodingsTest, HexDecodingMarksBadPairs) {
    // Each bad pair becomes one FF and decoding goes on behind it, so 4z41 gives FF 41. A single
    // digit at the end counts as a bad pair.
    static constexpr struct {
        const char* hex;
        std::string_view bytes;
    } kCases[] = {
        {"4a4B", "JK"}, {"4a4", "J\xFF"}, {"zz", "\xFF"}, {"4z41", "\xFF\x41"}, {"", ""},
    };
    for (const auto& c : kCases) {
        ByteString text;
        ASSERT_EQ(text.AppendHexDecoded(c.hex), 0);
        EXPECT_EQ(text.View(), c.bytes) << c.hex;
    }
}

TEST(ByteStringEncodingsTest, EscapesOnlyTextsWithQuoteOrBackslash) {
    // A tab alone changes nothing. Once a quote or backslash is present, control characters get a
    // backslash too, placed before the real tab and not before a letter t. A null source adds
    // nothing.
    static constexpr struct {
        const char *plain, *escaped;
    } kCases[] = {
        {"a\tb", "a\tb"},
        {"a\tb\"", "a\\\tb\\\""},
        {"C:\\\v", "C:\\\\\\\v"},
        {nullptr, ""},
    };
    for (const auto& c : kCases) {
        ByteString text;
        ASSERT_EQ(text.AppendEscaped(c.plain), 0);
        EXPECT_STREQ(text.Data(), c.escaped);
    }
}

TEST(ByteStringEncodingsTest, PercentEncodingAsksTheTable) {
    // The table starts at the space, so a character's entry is at its code minus 0x20. Bytes
    // outside its range, such as the line break and E9, are escaped without an entry. The 2 does
    // not make b safe: only the bit with value 1 counts here.
    std::uint8_t safe[96] = {};
    safe['a' - 0x20] = 1;
    safe['b' - 0x20] = 2;  // another bit
    ByteString text;
    ASSERT_EQ(text.AppendPercentEncoded("ab\n\xE9\x7F", safe), 0);
    EXPECT_STREQ(text.Data(), "a%62%0A%E9%7F");
}

TEST(ByteStringEncodingsTest, PercentDecodingDropsWhatFollowsABadEscape) {
    // A bad escape loses its percent sign and the characters up to the bad one, or both if the
    // first digit is good or both are bad. A decoded zero byte ends the text, and Length must
    // agree: a%00b has length 1.
    static constexpr struct {
        const char *encoded, *plain;
    } kCases[] = {
        {"a+b%41%zz9", "a bA9"}, {"%c3%A9", "\xC3\xA9"}, {"x%", "x"}, {"x%4", "x"}, {"%zz", ""},
        {"%z41b", "Ab"},  // the digits behind the dropped character count
        {"%z%41", "41"},         {"a%00b", "a"},
    };
    for (const auto& c : kCases) {
        ByteString text(c.encoded);
        ASSERT_EQ(text.PercentDecode(), 0);
        EXPECT_STREQ(text.Data(), c.plain) << c.encoded;
        EXPECT_EQ(text.Length(), static_cast<int>(std::string_view(c.plain).size())) << c.encoded;
    }
}

TEST(ByteStringEncodingsTest, SplitsHeaderLines) {
    // The first colon outside quotes splits the line; later ones stay in the value. A line that
    // starts with white space continues the previous header, so its name is empty and its colon is
    // not a separator.
    static constexpr struct {
        const char *line, *name, *value;
    } kCases[] = {
        {"Subject: \t a: b", "Subject", "a: b"},
        {"\"a:b\":c", "\"a:b\"", "c"},
        {"\tcontinued: line", "", "continued: line"},
        {"no colon", "no colon", ""},
        {"Empty:", "Empty", ""},
    };
    for (const auto& c : kCases) {
        ByteString text(c.line);
        // The call returns the value and leaves the name in the string. A line without a colon
        // gives an empty value, while a string that was never filled gives null.
        EXPECT_STREQ(text.SplitHeaderLine(), c.value);
        EXPECT_STREQ(text.Data(), c.name);
    }
    EXPECT_EQ(ByteString().SplitHeaderLine(), nullptr);
}

TEST(ByteStringEncodingsTest, ExtractsTheBodyOfAnArmouredBlock) {
    // The marker passed in stops before the closing dashes, so the rest of that line has to be
    // skipped. The body ends at the next line of dashes and is decoded across any kind of line
    // break. Input that starts with 0x30 0x82, as a long DER sequence does, is copied unchanged
    // even if dashes occur in it.
    static constexpr struct {
        std::string_view input, body;
    } kCases[] = {
        {"text before\n-----BEGIN KEY-----\r\nZm9v\r\nYmE=\r\n-----END KEY-----\r\n", "fooba"},
        {"-----BEGIN KEY-----\rZm9vYmFy\r-----END KEY-----", "foobar"},
        {"Zm9v\nYmFy\n", "foobar"},                      // no marker: all of it
        {"0\x82\x01-----BEGIN", "0\x82\x01-----BEGIN"},  // DER already
        {"-----BEGIN KEY-----", ""},
    };
    for (const auto& c : kCases) {
        ByteString text;
        ASSERT_EQ(text.ExtractPemBody("-----BEGIN KEY", c.input.data(),
                                      static_cast<std::int64_t>(c.input.size())),
                  0);
        EXPECT_EQ(text.View(), c.body) << c.input;
    }
}

}  // namespace
