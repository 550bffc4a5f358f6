/*
 * Checks conversion between code pages and UTF-16 in both directions, and the validation of UTF-8
 * and UTF-16. Read and Write wrap the two conversions for the other tests. Unreadable bytes become
 * U+FFFD and unwritable characters a question mark, so neither makes a call fail. A result of 0
 * can mean an error or empty input, and LastError tells the reason for an error.
 */
#include "platform/text/text.h"

#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "platform/system.h"

namespace {

using namespace std::string_literals;

// Converts in two calls: without a buffer the first returns the length needed, and the second
// fills exactly that much. Both must agree on the length, also for malformed bytes.
std::u16string Read(std::uint32_t codePage, std::string_view bytes) {
    std::u16string units(platform::ToUtf16(codePage, bytes, nullptr, 0), u'\0');
    EXPECT_EQ(platform::ToUtf16(codePage, bytes, units.data(), units.size()), units.size());
    return units;
}

// Measures and fills like Read, in the other direction.
std::string Write(std::uint32_t codePage, std::u16string_view units) {
    std::string bytes(platform::FromUtf16(codePage, units, nullptr, 0), '\0');
    EXPECT_EQ(platform::FromUtf16(codePage, units, bytes.data(), bytes.size()), bytes.size());
    return bytes;
}

TEST(TextTest, ConvertsBothWays) {
    // Each row must convert back to the same bytes. The s suffix keeps zero bytes, which would
    // otherwise end the literal. In page 1200 the low byte comes first, so U+1F600, the pair D83D
    // DE00, is 3D D8 00 DE. Bytes without a character in 1252, such as 0x81, map to the control of
    // the same number and so are not lost.
    static const struct {
        std::uint32_t codePage;
        std::string bytes;
        std::u16string units;
    } kCases[] = {
        {0, "caf\xC3\xA9 \xF0\x9F\x98\x80", u"caf\u00E9 \U0001F600"},
        {65001, "\xE4\xB8\xAD, a longer run of ASCII, \xCE\xB1", u"中, a longer run of ASCII, α"},
        {1200, "A\0\x3D\xD8\0\xDE"s, u"A\U0001F600"},
        {1201, "\0A\x20\xAC"s, u"A€"},
        {12000, "\0\xF6\x01\0"s, u"\U0001F600"},
        {20127, "plain", u"plain"},
        {28591, "\xE9\x80", u"é\u0080"},
        {28605, "\xA4", u"€"},
        {1252, "\x80\x81\x9F", u"€\u0081Ÿ"},
        {1250, "\x8A\x81", u"Š\u0081"},
        {1251, "\xC6", u"Ж"},
        {1258, "\xEA\xEC", u"ê\u0301"},  // stays two characters, as in the bytes
        {874, "\xE4", u"ไ"},
        {437, "\xE1", u"ß"},
        {37, "\xC1\x5A\x6F\x15", u"A!?\u0085"},
        {20273, "\x5A", u"Ü"},
        {932, "\x82\xA0\xB1\\", u"あｱ\\"},
        {936, "\xD6\xD0", u"中"},
        {949, "\xC7\xD1", u"한"},
        {950, "\xA4\xA4", u"中"},
        {54936, "\x81\x30\x81\x30", u"\u0080"},
        {20932, "\xA4\xA2", u"あ"},
        {50220, "\x1B$B$\"\x1B(B.", u"あ."},
        {65000, "+AOk-", u"é"},
        {10000, "\x8E", u"é"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.codePage);
        EXPECT_TRUE(platform::IsKnownCodePage(c.codePage));
        EXPECT_EQ(Read(c.codePage, c.bytes), c.units);
        EXPECT_EQ(Write(c.codePage, c.units), c.bytes);
    }
}

TEST(TextTest, SubstitutesWhatThePageLacks) {
    // In 1252 the emoji costs two question marks, one for each half of its pair, which makes three
    // with the letter before it. A lone surrogate written as UTF-8 becomes EF BF BD, the bytes of
    // U+FFFD.
    static const struct {
        std::uint32_t codePage;
        std::u16string units;
        std::string bytes;
    } kWritten[] = {
        {20127, u"é", "?"},
        {28591, u"€1", "?1"},
        {1252, u"Ж\U0001F600", "???"},
        {37, u"Ж", "\x6F"},  // the question mark of EBCDIC
        {932, u"あ한", "\x82\xA0?"},
        {50220, u"あ한", "\x1B$B$\"\x1B(B?"},  // which is ASCII: the page must switch back
        {50220, u"ｱ", "\x1B$B%\"\x1B(B"},      // half width becomes full width
        {65001, u"a\xD800z", "a\xEF\xBF\xBDz"},
    };
    for (const auto& c : kWritten) {
        EXPECT_EQ(Write(c.codePage, c.units), c.bytes) << c.codePage;
    }
    EXPECT_EQ(Read(932, "\x82"), u"\uFFFD");
    // The bad 0xFF takes nothing with it, so the asterisk stays.
    EXPECT_EQ(Read(932, "\xFF*\x82\xA0"), u"\uFFFD*あ");
    EXPECT_EQ(Read(28596, "\xA1"), u"\uFFFD");
    EXPECT_EQ(Read(20127, "\xE9"), u"\uFFFD");
    // The odd last byte is half a unit and counts as one bad character.
    EXPECT_EQ(Read(1200, "A\0B"s), u"A\uFFFD");
}

TEST(TextTest, AnUnknownCharacterCostsOnlyItself) {
    // A pair without a character normally gives one U+FFFD. In the pages without shift codes, a
    // second byte that is ASCII is kept: 85 40 leaves the @, while 85 9F vanishes whole. After an
    // escape to two-byte mode, both bytes of )! belong to the pair; once back in ASCII, the same
    // bytes read as )!.
    static const struct {
        std::uint32_t codePage;
        std::string bytes;
        std::u16string units;
    } kCases[] = {
        // The rows of NEC and IBM, which only Shift-JIS has here.
        {50220, "\x1B$B-!-j|b$\"\x1B(B.", u"①㈱髙あ."},
        {20932, "\xAD\xA1\xAD\xEA\xFC\xE2\xA4\xA2.", u"①㈱髙あ."},
        // Nobody has these.
        {50220, "\x1B$B)!$\"\x1B(B.", u"\uFFFDあ."},
        {50220, "\x1B$B)!\x1B(B)!", u"\uFFFD)!"},
        {20932, "\xA9\xA1\xA4\xA2\xE9.\xE9Z", u"\uFFFDあ\uFFFD.\uFFFDZ"},
        {932, "\x85\x40\x85\x9F\x82\xA0", u"\uFFFD@\uFFFDあ"},
        {936, "\xA2\xAB\xD6\xD0", u"\uFFFD中"},
        {950, "\xA3\xFE\xA4\xA4", u"\uFFFD中"},
        {949, "\xC9\xA1\xC7\xD1", u"\uFFFD한"},
        {51949, "\xC9\xA1\xC7\xD1\x8C\x63", u"\uFFFD한똠"},
        {50225, "\x1B$)C\x0EI!GQ\x0F.", u"\uFFFD한."},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(Read(c.codePage, c.bytes), c.units)
            << c.codePage << " " << testing::PrintToString(c.bytes);
    }
}

TEST(TextTest, ReadsLatinTextWhenTheDefaultPageDoesNotFit) {
    // Page 0 takes bytes that are not valid UTF-8 as 1252, where E9 is é and 80 is €. Page 65001
    // asks for UTF-8 by number and gets no such second try.
    EXPECT_EQ(Read(0, "caf\xE9 \x80"), u"café €");
    EXPECT_EQ(Read(65001, "caf\xE9 \x80"), u"caf\uFFFD \uFFFD");
}

// The literals are joined from pieces because a hex escape would otherwise swallow the b, c or d
// that follows it.
TEST(TextTest, FindsWhatIsMalformed) {
    // The Unicode Standard's own example of which bytes share a replacement character.
    EXPECT_EQ(Read(65001, "a\xF1\x80\x80\xE1\x80\xC2"s + "b\x80"s + "c\x80\xBF"s + "d"),
              u"a\uFFFD\uFFFD\uFFFDb\uFFFDc\uFFFD\uFFFDd");
    // The valid length counts bytes up to the last whole good character. The second row holds
    // U+D7FF and U+10FFFF, the last values before a forbidden range: 8 + 3 + 4 = 15.
    static const struct {
        std::string text;
        std::size_t valid;
    } kCases[] = {
        {"", 0},
        {"12345678\xED\x9F\xBF\xF4\x8F\xBF\xBF", 15},
        {"ab\xC0\x80", 2},        // overlong
        {"\xE0\x9F\xBF", 0},      // overlong
        {"\xF0\x8F\xBF\xBF", 0},  // overlong
        {"\xED\xA0\x80", 0},      // a surrogate
        {"\xF4\x90\x80\x80", 0},  // above U+10FFFF
        {"a\xC3(", 1},            // cut short by the next character
        {"12345678\xE4\xB8", 8},  // cut short by the end
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(platform::ValidUtf8Length(c.text), c.valid) << testing::PrintToString(c.text);
    }
    // Here the length counts units, so a and a pair make 3. A surrogate without its partner ends
    // the valid part before itself.
    EXPECT_EQ(platform::ValidUtf16Length(u"a\U0001F600"), 3u);
    EXPECT_EQ(platform::ValidUtf16Length(u"a\xDC00"), 1u);
    EXPECT_EQ(platform::ValidUtf16Length(u"ab\xD800"), 2u);
    EXPECT_EQ(platform::ValidUtf16Length(u"\xD800-"), 0u);
}

TEST(TextTest, SaysWhyNothingCameOut) {
    // Only three units are offered below; the fourth shows whether a call writes past them. A text
    // of exactly three fits, as no terminator is added.
    char16_t units[4] = {0, 0, 0, 0xBEEF};
    EXPECT_EQ(platform::ToUtf16(65001, "long", units, 3), 0u);
    EXPECT_EQ(platform::LastError(), platform::kBufferTooSmall);
    EXPECT_EQ(units[3], 0xBEEF);
    EXPECT_EQ(platform::ToUtf16(65001, "abc", units, 3), 3u);
    EXPECT_EQ(platform::ToUtf16(57002, "a", units, 3), 0u);
    EXPECT_EQ(platform::LastError(), platform::kInvalidParameter);
    EXPECT_FALSE(platform::IsKnownCodePage(4'000'000'000));
    EXPECT_EQ(platform::ToUtf16(932, "", units, 3), 0u);
}

TEST(TextTest, ConvertsLongTextsPieceByPiece) {
    std::string bytes;
    std::u16string units;
    // Each round has three bytes, so characters fall on shifting offsets. A piece that ended at
    // byte 4096 = 3 * 1365 + 1 would split one in half, and the half must carry over into the next
    // piece.
    for (int i = 0; i < 5000; ++i) {
        bytes += "\x82\xA0.";
        units += u"あ.";
    }
    EXPECT_EQ(Read(932, bytes), units);
    EXPECT_EQ(Write(932, units), bytes);
}

TEST(TextTest, LoadsPagesForManyThreadsAtOnce) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i) {
        // All threads ask for the same pages in the same order, so their first uses can coincide.
        threads.emplace_back([] {
            for (const std::uint32_t codePage : {28592u, 28595u, 1253u, 20866u, 949u, 852u}) {
                EXPECT_EQ(Read(codePage, "A1"), u"A1");
            }
        });
    }
    for (std::thread& thread : threads) {
        // A thread destroyed without being joined would end the program.
        thread.join();
    }
}

}  // namespace
