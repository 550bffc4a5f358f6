/*
 * Checks pattern matching, number and boolean parsing, searching, trimming and splitting of texts.
 * The parsers are pinned by what they return for input that is cut short, too large or null. The
 * splitting functions replace the content of a PackedStringList, while StrSplitAtAny cuts the
 * caller's own buffer. Tokenizer keeps a position instead: it is given a text, then asked for
 * tokens until AtEnd is true.
 */
#include "runtime/text/TextHelpers.h"

#include <gtest/gtest.h>

#include <limits>
#include <string>
#include <vector>

#include "runtime/lists/PackedStringList.h"
#include "runtime/text/Tokenizer.h"

namespace {

std::vector<std::string> EntriesOf(const PackedStringList& list) {
    return {list.begin(), list.end()};
}
using Texts = std::vector<std::string>;

// Every row runs with and without regard to case. For "*ab?" on "abcabd" the star first stands for
// nothing and "ab?" takes "abc"; as "abd" is left over, the star has to grow to "abc". A set
// closes at the first "]", so "[abc]]" is a set followed by a plain "]". A set without an end
// still matches its members.
TEST(TextHelpersTest, WildcardsMatch) {
    static constexpr struct {
        const char *text, *pattern;
        bool exact, ignoringCase;
    } kCases[] = {
        {"report.EDI", "*.edi", false, true},
        {"", "", true, true},
        {"a", "", false, false},
        {"", "*", true, true},
        {"", "**", true, true},
        {"", "?", false, false},
        {"abc", "a?c", true, true},
        {"abcabd", "*ab?", true, true},
        {"abcabd", "a*b*d", true, true},
        {"abcabd", "a*b*e", false, false},
        {"m", "[z-a]", true, true},    // a reversed range
        {"M", "[a-z]", false, false},  // sets keep their case
        {"b]", "[abc]]", true, true},
        {"a", "[]a]", false, false},  // "]" always closes
        {"a", "[a", true, true},
        {"b", "[a", false, false},
        {"-", "[a-]", false, false},
        {"\xE9", "[\xE0-\xEF]", true, true},
        {"a*", "a\\*", true, true},
        {"ab", "a\\*", false, false},
        {"a\\", "a\\", false, false},  // nothing to take literally
        {"xay", "*[ab]y", true, true},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(WildcardMatch(c.text, c.pattern, false), c.exact) << c.text << " " << c.pattern;
        EXPECT_EQ(WildcardMatch(c.text, c.pattern, true), c.ignoringCase)
            << c.text << " " << c.pattern;
    }
}

TEST(TextHelpersTest, ManyStarsMatchInReasonableTime) {
    std::string pattern;
    for (int i = 0; i < 50; ++i) {
        pattern += "*a";
    }
    const std::string text(20'000, 'a');
    EXPECT_TRUE(WildcardMatch(text, pattern, false));
    // The failing pattern is the costly one: the text has no "b", so a matcher that retries every
    // star would go through all divisions of the text before it answers.
    EXPECT_FALSE(WildcardMatch(text, pattern + "*b", false));  // would take years by recursion
}

// A sign is accepted, but a leading blank ends the number at once and gives 0.
TEST(TextHelpersTest, ReadsNumbersUpToTheFirstOtherByte) {
    EXPECT_EQ(StrToInt("-12ab"), -12);
    EXPECT_EQ(StrToInt("+7"), 7);
    EXPECT_EQ(StrToInt(" 5"), 0);
    EXPECT_EQ(StrToInt(nullptr), 0);
    EXPECT_EQ(StrToInt("4294967297"), 1);  // wraps
    EXPECT_EQ(StrToInt64("-9223372036854775808"), std::numeric_limits<std::int64_t>::min());
    EXPECT_EQ(HexStrToInt("-ff"), -255);
    EXPECT_EQ(HexStrToInt("1Fg"), 31);
    EXPECT_EQ(HexStrToInt64("123456789A"), 0x123456789A);
    // The low 32 bits are kept, so the leading 1 is lost.
    EXPECT_EQ(HexStrToUInt("123456789"), 0x23456789U);
    // No prefix is recognised: the "x" counts as a digit 8, giving 0, 8, 1, A.
    EXPECT_EQ(HexStrToUInt("0x1a"), 0x081AU);

    std::uint64_t value = 1;
    EXPECT_TRUE(ParseDecimalU64("18446744073709551615", value));
    EXPECT_EQ(value, std::numeric_limits<std::uint64_t>::max());
    // True says that the text was all digits, not that the value fitted: 2^64 wraps to 0. After a
    // false result the digits read so far are still stored.
    EXPECT_TRUE(ParseDecimalU64("18446744073709551616", value));
    EXPECT_EQ(value, 0u);
    EXPECT_FALSE(ParseDecimalU64("12x", value));
    EXPECT_EQ(value, 12u);
}

// The default counts only for empty or null text. Any other word that is not a known yes is false,
// even when the default is true.
TEST(TextHelpersTest, ReadsBooleans) {
    for (const char* yes : {"TRUE", "true", "Yes", "1"}) {
        EXPECT_TRUE(ParseBool(yes, false)) << yes;
    }
    for (const char* no : {"on", "0", "11", " 1"}) {
        EXPECT_FALSE(ParseBool(no, true)) << no;
    }
    EXPECT_TRUE(ParseBool("", true));
    EXPECT_FALSE(ParseBool(nullptr, false));
}

TEST(TextHelpersTest, ComparesAndSearchesTexts) {
    const char* text = "X-Header: One";
    // Compares addresses: the result points into the searched text.
    EXPECT_EQ(StrIStr(text, "header"), text + 2);
    EXPECT_EQ(StrIStr(text, "ONE"), text + 10);
    EXPECT_EQ(StrIStr(text, ""), text);
    EXPECT_EQ(StrIStr(text, "ones"), nullptr);
    EXPECT_EQ(StrIStr("", ""), nullptr);
    EXPECT_TRUE(StrEquals(nullptr, nullptr));
    EXPECT_FALSE(StrEquals(nullptr, ""));
    EXPECT_TRUE(StrEquals("a", "a"));

    // This must be a writable array, as the delimiter is overwritten with a NUL. The earliest
    // delimiter in the text wins, whatever its place in the set, so "a=b;c" is cut at "=".
    char line[] = "a=b;c";
    char* rest = nullptr;
    EXPECT_EQ(StrSplitAtAny(line, ";=", rest), '=');
    EXPECT_STREQ(line, "a");
    EXPECT_STREQ(rest, "b;c");
    // The rest serves as input and output at once. Without a delimiter the call returns 0 and
    // leaves an empty text, not null, so a loop can go on using it.
    EXPECT_EQ(StrSplitAtAny(rest, "#", rest), 0);
    EXPECT_STREQ(rest, "");
}

TEST(TextHelpersTest, SplitsTexts) {
    PackedStringList list;
    ASSERT_EQ(list.Add("old"), 0);
    // Pieces are trimmed first and dropped if nothing is left, so the blank between the two
    // semicolons yields no entry.
    ASSERT_EQ(SplitTrimmed(" a ; ; b ;", ";", list), 0);
    EXPECT_EQ(EntriesOf(list), (Texts{"a", "b"}));
    ASSERT_EQ(SplitTrimmed("a , b<>c", "<>", list), 0);
    EXPECT_EQ(EntriesOf(list), (Texts{"a , b", "c"}));
    ASSERT_EQ(SplitTrimmed(" a b ", "", list), 0);
    EXPECT_EQ(EntriesOf(list), (Texts{"a b"}));
    // The input lies in the storage that is about to be refilled, so it must be read or copied
    // before the list is cleared.
    ASSERT_EQ(SplitTrimmed(list.GetAt(0), " ", list), 0);  // an entry of the list itself
    EXPECT_EQ(EntriesOf(list), (Texts{"a", "b"}));
    // Drops empty pieces too, but does not trim: "y " keeps its blank.
    ASSERT_EQ(SplitAtByte("/x//y /", '/', list), 0);
    EXPECT_EQ(EntriesOf(list), (Texts{"x", "y "}));
    ASSERT_EQ(SplitTrimmed(nullptr, ";", list), 0);
    EXPECT_TRUE(list.IsEmpty());

    ByteString copy("old");
    ASSERT_EQ(TrimCopy("\r\n a b\t", copy), 0);
    EXPECT_EQ(copy.View(), "a b");
    ASSERT_EQ(TrimCopy(" \t", copy), 0);
    EXPECT_TRUE(copy.IsEmpty());
}

TEST(TokenizerTest, CutsTokens) {
    // Not constexpr, because the vectors of expected tokens allocate memory.
    static const struct {
        std::string_view text;
        const char* delimiters;
        bool skipEmpty;
        Texts tokens;
    } kCases[] = {
        {"a,,b", ",", true, {"a", "b"}}, {"a,,b", ",", false, {"a", "", "b"}},
        {",a,", ",", false, {"", "a"}},  // a delimiter at the end opens no further token
        {",,", ",", true, {""}},         // asked for while text is left, as callers do
        {"a b", nullptr, true, {"a b"}}, {"a;b c", "; ", true, {"a", "b", "c"}},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.text);
        Tokenizer tokenizer;
        ASSERT_EQ(tokenizer.SetText(c.text, c.delimiters), 0);
        tokenizer.SetSkipEmpty(c.skipEmpty);
        Texts tokens;
        // With ",," and empty tokens skipped, AtEnd is still false at the start, so one call is
        // made; it passes both commas and returns "".
        while (!tokenizer.AtEnd()) {
            tokens.emplace_back(tokenizer.NextToken());
        }
        EXPECT_EQ(tokens, c.tokens);
        // An empty text can also be a real token, so only the status tells that the tokens have
        // run out.
        EXPECT_STREQ(tokenizer.NextToken(), "");
        EXPECT_EQ(tokenizer.Status(), Tokenizer::kNoMoreTokens);
    }
}

}  // namespace
