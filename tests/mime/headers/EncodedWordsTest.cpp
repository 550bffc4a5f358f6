/*
 * Checks how header text becomes encoded words and comes back. Fixed cases cover the decoder, the
 * Japanese variants and folding; Python then judges the words on its own, and the last test sends
 * texts through three encoders and back through the decoder. The helpers Converted() and Decoded()
 * take and return UTF-8 where the code page is 0.
 */
#include "mime/headers/EncodedWords.h"

#include "mime/MimeTestTools.h"
#include "mime/headers/CodePages.h"
#include "mime/headers/HeaderEncoding.h"
#include "mime/headers/HeaderFolding.h"

using namespace std::string_view_literals;

namespace {

std::string Converted(std::string_view utf8, int codePage) {
    ByteString bytes;
    EXPECT_EQ(ConvertCodePage(utf8, 0, codePage, bytes), 0);
    return std::string(bytes.View());
}

std::string Decoded(std::string_view text) {
    ByteString decoded;
    EXPECT_EQ(UnfoldAndDecodeHeader(decoded, text, 0), 0);
    return std::string(decoded.View());
}

TEST(EncodedWordsTest, DecodesCompleteWordsAndLeavesTheRest) {
    // Blanks and folds between two words vanish, but those next to plain text stay. Bytes of
    // neighbouring words in one charset are joined before conversion, so 82 and A0 make one
    // character. What is malformed or of an unknown encoding stays as it stands, and an unknown
    // charset passes its bytes on.
    static constexpr struct {
        std::string_view text, decoded;
    } kCases[] = {
        {"=?utf-8?Q?caf=C3=A9?= \r\n =?ISO-8859-1?b?6Q==?= ", "caféé"},
        {"a =?utf-8*en?q?b_c=zz?= d", "a b c=zz d"},
        {"=?shift_jis?Q?=82?= =?Shift_JIS?Q?=A0?=", "あ"},  // cut inside a character
        {"=?unheard-of?Q?=E9?=", "\xE9"},
        {"=? =?x =?utf-8?Q?a?= =?utf-8?X?b?= =?utf-8?Q?c", "=? =?x a =?utf-8?X?b?= =?utf-8?Q?c"},
        {"a\r\n \tb\r\nc\r\n ", "a\tb\r\nc"},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(Decoded(c.text), c.decoded);
    }
    ByteString word("=?iso-8859-1?Q?=E9?=");
    // Decodes without converting: the byte E9 stays, where UnfoldAndDecodeHeader() would make C3
    // A9 of it.
    EXPECT_EQ(DecodeEncodedWord(word), 0);
    EXPECT_EQ(word.View(), "\xE9");
}

// A search from every start to the end would take minutes.
TEST(EncodedWordsTest, UnfinishedWordsTakeLinearTime) {
    // The first start repeats a word that never closes, 3.6 million characters in all; the others
    // break off earlier, in the charset.
    for (const char* start : {"=?utf-8?Q?a ", "=?", "=?a"}) {
        const std::string text = Repeat(start, 300'000);
        EXPECT_TRUE(Decoded(text) == text) << start;
    }
}

TEST(EncodedWordsTest, ReadsTheJapaneseForms) {
    ByteString text;
    // The Base64 text is ESC $ B, 24 22, ESC ( B, and 24 22 becomes 82 A0 in Shift-JIS. Words in
    // other charsets are left alone.
    ASSERT_EQ(DecodeIso2022JpWords(text,
                                   "a =?iso-2022-jp?B?GyRCJCIbKEI=?=\r\n =?ISO-2022-JP?Q?b_?= c "
                                   "=?utf-8?Q?d?="),
              0);
    // The literal is split because "b" would otherwise belong to the hexadecimal escape before it.
    EXPECT_EQ(text.View(),
              "a \x82\xA0"
              "b  c =?utf-8?Q?d?=");
    ASSERT_EQ(DecodeJisHeaderValue(
                  " x; filename=\"=?ISO-2022-JP?B?GyRCJCIbKEI=?=\r\n\t=?x?Q?.txt?= \"", text),
              0);
    // Here the escape sequences stay in the value, and the blanks around it and inside the closing
    // quote go.
    EXPECT_EQ(text.View(), "x; filename=\"\x1B$B$\"\x1B(B.txt\"");
}

TEST(EncodedWordsTest, FoldsAndKeepsLineEndsOut) {
    // Width 0 wraps nothing. A line end before a blank is a fold and may stay; any other becomes
    // blanks, one for each of CR and LF, so "B: c" cannot start a field of its own. A word longer
    // than the width is kept whole.
    static constexpr struct {
        std::string_view text;
        int width;
        std::string_view folded;
    } kCases[] = {
        {"aaaa bbbb cccc dddd eeeeeeeeee ", 10, "aaaa bbbb\r\n cccc dddd\r\n eeeeeeeeee"},
        {"a\r\nB: c\0d"sv, 72, "a  B: c d"},
        {"a\r\n\tb\r\nC: d\n e\0"sv, 0, "a\r\n\tb  C: d  e "},
        {"a\r\n \r\n b\r\n ", 0, "a   \r\n b   "},  // a line of blanks could end the headers
    };
    for (const auto& c : kCases) {
        ByteString folded;
        EXPECT_EQ(FoldHeaderText(folded, c.text, c.width), 0);
        EXPECT_EQ(folded.View(), c.folded);
    }
}

// Python decodes every word alone, which fails for half a character.
TEST(EncodedWordsTest, EveryWordHoldsWholeCharacters) {
    // The single-byte "a" among wider characters shifts the places where words are cut, so that
    // cuts at fixed byte counts would hit the middle of a character.
    const std::string text = Repeat("a日本語の表示", 12);
    ByteString words;
    for (const char* charset : {"utf-8", "shift_jis", "euc-jp", "gb18030", "iso-2022-jp"}) {
        ASSERT_EQ(AppendEncodedWordsB(words, Converted(text, CodePageOfCharset(charset)), charset),
                  0);
        ASSERT_EQ(words.Append("\n\n"), 0);
    }
    // Takes Shift-JIS and adds the sixth paragraph, hence the six repetitions expected from
    // Python.
    ASSERT_EQ(AppendIso2022JpWord(words, Converted(text, 932)), 0);
    EXPECT_EQ(Python(R"(
import base64
for text in data.decode().split('\n\n'):
    assert all(len(word) <= 78 for word in text.split())
    print(''.join(base64.b64decode(w.split('?')[3]).decode(w.split('?')[1]) for w in text.split()))
)",
                     words.View()),
              Repeat(text + "\n", 6));

    ByteString latin;
    ASSERT_EQ(AppendEncodedWordsB(latin, std::string(100, '\xE9'), "iso-8859-1"), 0);
    // A full word holds 40 bytes: 13 groups of three and one more, "6Q==". Of 100 bytes, 20 are
    // left for the last word, six groups and two bytes.
    const std::string full = "=?iso-8859-1?B?" + Repeat("6enp", 13) + "6Q==?=\r\n ";
    EXPECT_EQ(latin.View(), full + full + "=?iso-8859-1?B?" + Repeat("6enp", 6) + "6ek=?=");
}

TEST(EncodedWordsTest, WhatIsEncodedComesBackTheSame) {
    // Readers drop blanks between encoded words, so an encoder has to put such blanks inside a
    // word. The texts mix single and double blanks, long plain runs and a run without any blank.
    const std::string texts[] = {"日本", "Re: 日本 語, x 表示abc  end", Repeat("日本語 ", 30) + "x",
                                 Repeat("plain words 語 ", 20) + "x", Repeat("語", 90)};
    for (const std::string& text : texts) {
        for (const int width : {0, 10, 72}) {
            ByteString encoded[3];
            ASSERT_EQ(EncodeHeaderWords(encoded[0], text, width, "utf-8"), 0);
            ASSERT_EQ(EncodeTextRuns(encoded[1], text, {"utf-8"}), 0);
            ASSERT_EQ(EncodeSubjectTextJp(encoded[2], Converted(text, 932), width, true), 0);
            for (int i = 0; i < 3; ++i) {
                EXPECT_TRUE(IsPlainHeaderText(encoded[i].View()));
                ByteString unfolded;
                // Folds are taken out first, as a reader of the header would do, and then the
                // words are decoded.
                ASSERT_EQ(AppendUnfolded(unfolded, encoded[i].View()), 0);
                EXPECT_EQ(Decoded(unfolded.View()), text) << encoded[i].View();
            }
        }
    }
}

}  // namespace
