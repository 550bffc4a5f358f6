// Code pages, UTF-16 and the classes that keep a text in two forms.
#include <gtest/gtest.h>

#include <string>

#include "runtime/ByteString.h"
#include "runtime/lists/StringPair.h"
#include "runtime/text/CharacterSets.h"
#include "runtime/text/DualString.h"

namespace {

using namespace std::string_view_literals;

// AssignFromWide and AssignAsWide store the terminator as part of the content, one byte or two,
// even for null or empty input. AssignFromWideN converts just the given number of units and adds
// none: two units become the three bytes of U+20AC and "x".
TEST(ByteStringConversionsTest, CountsTheTerminatorOfTexts) {
    ByteString text;
    ASSERT_EQ(text.AssignFromWide(u"\u00E9x", 28591), 0);
    EXPECT_EQ(text.View(), "\xE9x\0"sv);
    ASSERT_EQ(text.AssignFromWide(nullptr, 0), 0);
    EXPECT_EQ(text.View(), "\0"sv);
    ASSERT_EQ(text.AssignFromWideN(u"\u20ACxyz", 2, 65001), 0);
    EXPECT_EQ(text.View(), "\xE2\x82\xACx");

    // Wide content is kept low byte first: E9 00 for the letter, then 00 00 for the terminator.
    ASSERT_EQ(text.AssignAsWide("\xE9", 1252), 0);
    EXPECT_EQ(text.View(), "\xE9\0\0\0"sv);
    ASSERT_EQ(text.AssignAsWide("", 0), 0);
    EXPECT_EQ(text.View(), "\0\0"sv);
    // An unknown code page gives 434 in both directions and leaves the content alone, so the last
    // check still finds the two zero bytes of the empty text.
    EXPECT_EQ(text.AssignAsWide("x", 4711), 434);
    EXPECT_EQ(text.AssignFromWide(u"x", 4711), 434);
    EXPECT_EQ(text.View(), "\0\0"sv);
}

// Each row calls one converter through a member pointer. The failing inputs are a sequence cut off
// at the end, an overlong form, a lone low surrogate and an odd number of UTF-16 bytes. A
// converter therefore has to finish its check before it replaces the content.
TEST(ByteStringConversionsTest, ConvertsInPlaceOrKeepsTheContent) {
    static constexpr struct {
        int (ByteString::*convert)();
        std::string_view from, to;  // an empty result stands for code 434
    } kCases[] = {
        {&ByteString::Utf8ToUtf16Le, "\xF0\x9F\x98\x80", "\x3D\xD8\x00\xDE"sv},
        {&ByteString::Utf16LeToUtf8, "\x3D\xD8\x00\xDE"sv, "\xF0\x9F\x98\x80"},
        {&ByteString::Utf16BeToUtf8, "\x00\xE9\x00x"sv, "\xC3\xA9x"},
        {&ByteString::SwapPairsThenUtf8ToUtf16, "ba", "a\0b\0"sv},
        {&ByteString::Utf8ToLatin1, "\xC3\xA9\xE2\x82\xAC",
         "\xE9\xAC"},  // U+20AC keeps its low byte
        {&ByteString::Utf8ToUtf16Le, "abc\xC3", ""},
        {&ByteString::Utf8ToUtf16Le, "\xC0\x80", ""},
        {&ByteString::Utf16LeToUtf8, "\x00\xDC"sv, ""},
        {&ByteString::Utf16LeToUtf8, "a\0b"sv, ""},
    };
    for (const auto& c : kCases) {
        // The distance from the start of the array is the row number, which names the failing
        // case.
        SCOPED_TRACE(testing::Message() << "case " << &c - kCases);
        ByteString text(c.from);
        EXPECT_EQ((text.*c.convert)(), c.to.empty() ? 434 : 0);
        EXPECT_EQ(text.View(), c.to.empty() ? c.from : c.to);
    }
}

// C3 A9 is valid UTF-8 already and goes in unchanged. A lone E9 is not, so it is read as Latin-1
// and becomes the same two bytes. Null succeeds and adds nothing.
TEST(ByteStringConversionsTest, AppendsTextsOfTheSystemAsUtf8) {
    ByteString text("<");
    ASSERT_EQ(text.AppendAnsiAsUtf8("\xC3\xA9"), 0);
    ASSERT_EQ(text.AppendAnsiAsUtf8("\xE9"), 0);  // Latin-1 letters are not lost
    ASSERT_EQ(text.AppendAnsiAsUtf8(nullptr), 0);
    EXPECT_EQ(text.View(), "<\xC3\xA9\xC3\xA9");
}

// Case does not matter, but the whole name has to match: "cp1251" is known, while its beginning
// "cp125" and the two names in "GBK CP936" are not. Null, empty and unknown names give -1.
TEST(CharacterSetsTest, KnowsCharsetNames) {
    static constexpr struct {
        const char* name;
        int codePage;
    } kCases[] = {
        {"utf-8", 65001},
        {"Utf-8", 65001},
        {"UTF8", -1},
        {"iso-8859-1", 28591},
        {"asmo-708", 708},
        {"x-mac-ukrainian", 10017},
        {"KS_C_5601-1987", 949},
        {"", -1},
        {nullptr, -1},
        {"gbk", 936},
        {"latin1", 28591},
        {"ISO-8859-16", 28606},
        {"Windows-31J", 932},
        {"x-sjis", 932},
        {"cp1251", 1251},
        {"TIS-620", 874},
        {"eucgb2312_cn", 936},  // Python writes these two into headers
        {"big5_tw", 950},
        {"sjis", 932},
        {"iso8859-1", 28591},
        {"cp125", -1},
        {"GBK CP936", -1},
    };
    for (const auto& c : kCases) {
        // One row has a null name, and streaming a null char pointer is undefined, so the message
        // goes through ViewOf.
        EXPECT_EQ(CharsetToCodePage(c.name), c.codePage) << ViewOf(c.name);
    }
}

// On a fault the result is false and the output holds what was converted before it, here "a"; the
// former content "old" is gone in either case.
TEST(CharacterSetsTest, StrictConversionsStopAtTheFault) {
    static constexpr struct {
        std::string_view utf8, utf16;
        bool whole;
    } kCases[] = {
        {"", "", true},
        {"a\xF0\x9F\x98\x80", "a\0\x3D\xD8\x00\xDE"sv, true},
        {"\x80", "", false},
        {"a\xC3(", "a\0"sv, false},         // a byte that cuts a sequence short
        {"a\xC1\x81", "a\0"sv, false},      // an overlong form
        {"a\xED\xA0\x80", "a\0"sv, false},  // a surrogate
        {"a\xF4\x90\x80\x80", "a\0"sv, false},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << "case " << &c - kCases);
        ByteString out("old");
        EXPECT_EQ(Utf8ToUtf16(c.utf8, out), c.whole);
        EXPECT_EQ(out.View(), c.utf16);
        if (c.whole) {
            // The byte in front puts the UTF-16 units at an odd address, so the converter cannot
            // count on two-byte alignment. For an empty text substr(1) starts right at the end,
            // which is allowed. The string has a name because the view points into it.
            const std::string atOddAddress = "x" + std::string(c.utf16);
            EXPECT_TRUE(Utf16ToUtf8(std::string_view(atOddAddress).substr(1), out));
            EXPECT_EQ(out.View(), c.utf8);
        }
    }
    ByteString out;
    // Three faults of UTF-16: a low surrogate without its high one, a high surrogate at the end,
    // and half a unit.
    EXPECT_FALSE(Utf16ToUtf8("a\0\x00\xDC"sv, out));
    EXPECT_EQ(out.View(), "a");
    EXPECT_FALSE(Utf16ToUtf8("a\0\x3D\xD8"sv, out));
    EXPECT_FALSE(Utf16ToUtf8("a\0b"sv, out));
}

TEST(CharacterSetsTest, FindsHighBits) {
    const std::string text = std::string(20, 'a') + '\x80' + std::string(20, 'a');
    // The high byte stands at position 20, so length 21 is the first to include it. Trying every
    // length also covers the ends that a check of several bytes at a time must handle separately.
    for (std::size_t length = 0; length <= text.size(); ++length) {
        EXPECT_EQ(IsSevenBit(text.substr(0, length)), length <= 20) << length;
    }
}

// The pairs sit at the seams of the encoding. Trail byte 7F is unused, so 7E and 80 map to the
// neighbours 5F and 60. Trail byte 9F starts the second row of a lead byte, and lead bytes jump
// from 9F to E0 while the rows run on from 5E to 5F.
TEST(CharacterSetsTest, ConvertsShiftJisPairsBothWays) {
    static constexpr std::uint8_t kPairs[][4] = {
        // Shift-JIS, JIS X 0208
        {0x82, 0xA0, 0x24, 0x22}, {0x81, 0x40, 0x21, 0x21}, {0x81, 0x7E, 0x21, 0x5F},
        {0x81, 0x80, 0x21, 0x60}, {0x88, 0x9F, 0x30, 0x21}, {0x9F, 0xFC, 0x5E, 0x7E},
        {0xE0, 0x40, 0x5F, 0x21}, {0xEA, 0xA4, 0x74, 0x26},
    };
    for (const auto& pair : kPairs) {
        std::uint8_t first = pair[0];
        std::uint8_t second = pair[1];
        ShiftJisPairToJis(first, second);
        EXPECT_EQ(first, pair[2]);
        EXPECT_EQ(second, pair[3]);
        // Both functions change their arguments in place, so the way back starts from the result
        // of the way there.
        JisPairToShiftJis(first, second);
        EXPECT_EQ(first, pair[0]);
        EXPECT_EQ(second, pair[1]);
    }
}

// True means that the mark was merged into the letter, as in B6 DE to 834B. False means that the
// code stands for the first byte alone: B6 DF gives plain 834A, because KA has no form with that
// mark.
TEST(CharacterSetsTest, WidensKatakana) {
    static constexpr struct {
        const char* text;
        int code;
        bool combined;
    } kCases[] = {
        {"\xB6\xDE", 0x834B, true},   // KA and the voiced mark: GA
        {"\xB3\xDE", 0x8394, true},   // VU
        {"\xCA\xDF", 0x8370, true},   // PA
        {"\xCE\xDE", 0x837B, true},   // BO
        {"\xB1\xDE", 0x8341, false},  // A has no voiced form
        {"\xB6\xDF", 0x834A, false}, {"\xDF", 0x814B, false},
    };
    for (const auto& c : kCases) {
        std::uint8_t lead = 0;
        std::uint8_t trail = 0;
        EXPECT_EQ(HalfWidthKanaToFullWidth(c.text, lead, trail), c.combined);
        EXPECT_EQ(lead << 8 | trail, c.code);
    }
}

TEST(DualStringTest, ConvertsWhenTheOtherFormIsAskedFor) {
    DualString text;
    EXPECT_EQ(text.Length(), 0);
    EXPECT_STREQ(text.GetUtf8(), "");
    // Comparing with a view compares the characters; two plain pointers would be compared by
    // address.
    EXPECT_EQ(text.GetWide(0), u""sv);

    ASSERT_EQ(text.SetWide(u"\u00E9x"), 0);
    EXPECT_TRUE(text.IsWide());
    EXPECT_EQ(text.Length(), 2);
    EXPECT_STREQ(text.GetAnsi(28591), "\xE9x");
    // Asking for the 8-bit form must not disturb the wide one that was set.
    EXPECT_EQ(text.GetWide(0), u"\u00E9x"sv);

    ASSERT_EQ(text.SetAnsi("\xE9"), 0);
    EXPECT_EQ(text.Length(), 1);
    EXPECT_STREQ(text.GetUtf8(), "\xE9");  // an 8-bit value stays as it was set
    EXPECT_EQ(text.GetWide(28591), u"\u00E9"sv);

    ASSERT_EQ(text.SetWide(nullptr), 0);
    EXPECT_EQ(text.Length(), 0);
    EXPECT_STREQ(text.GetUtf8(), "");
}

// The result follows the code page of the call at hand: the bytes C3 A9 are one letter in UTF-8
// and two in Latin-1. An unknown code page gives an empty text and not the previous result.
TEST(StringPairTest, ConvertsAnewOnEveryCall) {
    StringPair pair;
    EXPECT_EQ(pair.ToWide(65001), u""sv);
    ASSERT_EQ(pair.first.Assign("\xC3\xA9"), 0);
    EXPECT_EQ(pair.ToWide(65001), u"\u00E9"sv);
    EXPECT_EQ(pair.ToWide(28591), u"\u00C3\u00A9"sv);
    EXPECT_EQ(pair.ToWide(4711), u""sv);
}

}  // namespace
