/*
 * Checks fixed cases of the byte string whose exact result matters: refused lengths, wiping, edges
 * of ranges and searches, number and format output, trimming, replacing and letter case. Changing
 * calls return 0 or an error code, and a refused call has to leave the content as it was. Several
 * cases pass a part of the string as its own source. The wiping test also uses the global switch
 * wipeReleasedMemory and turns it off again.
 */
#include "runtime/ByteString.h"

#include <gtest/gtest.h>

#include <limits>
#include <string>

namespace {

using namespace std::string_view_literals;

TEST(ByteStringTest, RefusesImpossibleLengthsAndKeepsTheContent) {
    // Adding the present 7 bytes to this value would overflow 64 bits, so a length has to be
    // checked before it is added.
    constexpr std::int64_t kHuge = std::numeric_limits<std::int64_t>::max();
    ByteString text("content");
    const char* source = text.Data();
    EXPECT_EQ(text.SetLength(ByteString::kMaxLength + 1), 200);
    EXPECT_EQ(text.Resize(kHuge), 200);
    EXPECT_EQ(text.Reserve(kHuge), 200);
    EXPECT_EQ(text.AppendRepeat(kHuge, 'x'), 200);
    // The source holds far less than the stated length, so the refusal must come before any byte
    // is read.
    EXPECT_EQ(text.Append("x", kHuge), 200);
    EXPECT_EQ(text.Extend(kHuge, source), 200);
    EXPECT_EQ(text.AppendBase64("x", kHuge), 200);
    EXPECT_EQ(text.AppendHexLower("x", kHuge), 200);
    EXPECT_EQ(text.View(), "content");
    // A constructor has no code to return, so the same refusal arrives as an exception.
    EXPECT_THROW(ByteString(std::string_view(source, ByteString::kMaxLength + 1)), std::bad_alloc);
}

TEST(ByteStringTest, WipesItsInlineBuffer) {
    ByteString text("secret");
    text.Wipe();
    // Looks at the memory behind the now empty content, where the old bytes would still be
    // visible.
    EXPECT_EQ(std::string_view(text.Data(), 6), "\0\0\0\0\0\0"sv);

    // The start stays behind in the object when the content moves to the heap.
    ASSERT_EQ(text.Assign("secret"), 0);
    // 106 bytes in all, too many for the inline buffer.
    ASSERT_EQ(text.AppendRepeat(100, 'x'), 0);
    text.Wipe();
    EXPECT_EQ(std::string_view(text.Data(), 6), "\0\0\0\0\0\0"sv);

    // With the switch on, a plain Clear has to wipe as well.
    wipeReleasedMemory = true;
    ASSERT_EQ(text.Assign("secret"), 0);
    text.Clear();
    wipeReleasedMemory = false;
    EXPECT_EQ(std::string_view(text.Data(), 6), "\0\0\0\0\0\0"sv);
}

// The start is included and the end is not: Slice(2, 4) of "abcdef" leaves "cd". A negative end is
// an error, unlike an end that merely lies before the start.
TEST(ByteStringTest, SliceKeepsTheRangeOrFails) {
    static constexpr struct {
        int start, end, code;
        const char* left;
    } kCases[] = {
        {2, 4, 0, "cd"},        {2, 99, 0, "cdef"},  // the end is cut to the length
        {2, 1, 0, ""},                               // an end before the start empties the string
        {6, 7, 432, "abcdef"},                       // nothing starts behind the last byte
        {-1, 3, 432, "abcdef"}, {1, -1, 432, "abcdef"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << "Slice(" << c.start << ", " << c.end << ")");
        ByteString text("abcdef");
        EXPECT_EQ(text.Slice(c.start, c.end), c.code);
        EXPECT_STREQ(text.Data(), c.left);
    }
}

// For the reverse searches the start is the last place where a match may begin: "bc" stands at 1
// and 3, so a start of 2 finds 1. Empty patterns differ from std::string, where find("", 50) gives
// npos and rfind("", 3) gives 3.
TEST(ByteStringTest, SearchesAtTheEdges) {
    const ByteString text("abcbc");
    EXPECT_EQ(text.Find("", 50), 0);  // callers rely on it
    EXPECT_EQ(text.Find("", -1), -1);
    EXPECT_EQ(text.Find("a", 5), -1);
    EXPECT_EQ(text.ReverseFind("bc", 99), 3);
    EXPECT_EQ(text.ReverseFind("bc", 2), 1);
    EXPECT_EQ(text.ReverseFind("", 3), 0);
    EXPECT_EQ(text.ReverseFind("a", -1), -1);
    EXPECT_EQ(text.ReverseFindChar('c', 99), 4);
    EXPECT_EQ(text.ReverseFindChar('c', -1), -1);
    EXPECT_EQ(ByteString().ReverseFindChar('c', 0), -1);
    EXPECT_EQ(text.CharAt(5), 0);
    EXPECT_STREQ(text.PtrAt(-1), "");
}

TEST(ByteStringTest, WritesNumbers) {
    // Its magnitude does not fit in the signed type, so negating it before writing the digits
    // would overflow.
    constexpr std::int64_t kLowest = std::numeric_limits<std::int64_t>::min();
    ByteString text;
    ASSERT_EQ(text.AppendInt(-5), 0);
    ASSERT_EQ(text.AppendUInt(4294967295u), 0);
    ASSERT_EQ(text.AppendHex(0xBEEF), 0);
    ASSERT_EQ(text.AppendInt64(kLowest), 0);
    EXPECT_STREQ(text.Data(), "-542949672950xbeef-9223372036854775808");
    ASSERT_EQ(text.AssignInt64(0), 0);
    EXPECT_STREQ(text.Data(), "0");
}

TEST(ByteStringTest, FormatCutsLongResults) {
    ByteString text("old");
    // The argument is the text being extended, so it must be read before the content changes or
    // moves.
    ASSERT_EQ(text.AppendFormat(" %s %d", text.Data(), 7), 0);
    EXPECT_STREQ(text.Data(), "old old 7");
    const std::string longText(2000, 'x');
    ASSERT_EQ(text.Format("%s", longText.c_str()), 0);
    // A result is cut to 1023 bytes, and the call still returns 0.
    EXPECT_EQ(text.View(), longText.substr(0, 1023));
}

TEST(ByteStringTest, TrimsAndReplaces) {
    ByteString text("\t \xC3\xA9 \x01");
    text.Trim();
    EXPECT_EQ(text.View(), "\xC3\xA9");  // bytes above 127 are letters

    text = ByteString("--a-b--");
    text.StripChar('-');
    EXPECT_EQ(text.View(), "a-b");
    text.StripChar('x');
    EXPECT_EQ(text.View(), "a-b");

    // Unlike Trim, this keeps the control byte 1 and removes only the white space around it.
    text = ByteString("\r\n \x01 a\t ");
    text.TrimWhitespace();
    EXPECT_EQ(text.View(), "\x01 a");

    text = ByteString("aaa-b");
    // Matches are taken from the left and do not overlap: the first two letters become "x" and the
    // third stays.
    ASSERT_EQ(text.ReplaceAll("aa", "x"), 0);
    EXPECT_EQ(text.View(), "xa-b");
    // An empty pattern changes nothing and is no error.
    ASSERT_EQ(text.ReplaceAll("", "x"), 0);
    ASSERT_EQ(text.ReplaceAll("-", text.View()), 0);  // the replacement is the content itself
    EXPECT_EQ(text.View(), "xaxa-bb");
}

TEST(ByteStringTest, ComparesAsciiLettersWithoutCase) {
    ByteString text("Content-Type\xC4");
    EXPECT_TRUE(text.EqualsNoCase("CONTENT-type\xC4"));
    // 0xC4 and 0xE4 are one letter in two cases in Latin-1, but only ASCII letters are folded.
    EXPECT_FALSE(text.EqualsNoCase("content-type\xE4"));
    EXPECT_FALSE(text.EqualsNoCase("content"));
    text.ToUpper();
    EXPECT_EQ(text.View(), "CONTENT-TYPE\xC4");
    text.ToLower();
    EXPECT_EQ(text.View(), "content-type\xC4");
    EXPECT_TRUE(text.StartsWith("content") && text.EndsWith("type\xC4") && text.Contains("-"));
}

}  // namespace
