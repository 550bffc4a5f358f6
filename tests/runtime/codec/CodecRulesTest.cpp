// What the codecs make of unusual and malformed input.
#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "runtime/codec/Base64.h"
#include "runtime/codec/Codecs.h"
#include "runtime/codec/Iso2022Jp.h"
#include "runtime/codec/Punycode.h"
#include "runtime/codec/QuotedPrintable.h"

namespace {

using namespace std::string_view_literals;

// One input with the code and the bytes it must give. The output is compared after a failure as
// well, so it holds what was decoded ahead of the bad spot: "YWJjY*WJj" answers 26 and still
// leaves "abc".
struct Rule {
    const char* name;
    std::unique_ptr<Codec> (*make)();
    std::string_view input;
    int code;
    std::string_view output;
};

// With true as second argument a foreign character inside a line ends decoding with 26, while
// rubbish at the end of a line that has data is passed over.
std::unique_ptr<Codec> StrictBase64() {
    return MakeBase64Decoder(false, true);
}
// Foreign characters are skipped here, and a single character left over is dropped: "YWJjY" gives
// "abc" and 0, where the strict decoder answers 26.
std::unique_ptr<Codec> LenientBase64() {
    return MakeBase64Decoder(false, false);
}
std::unique_ptr<Codec> Base32() {
    return MakeBase32Decoder(false);
}
std::unique_ptr<Codec> StrictQp() {
    return MakeQuotedPrintableDecoder(false);
}
// With true a bad escape is copied as text, so "x=4z=y=" becomes "x=4z=y"; the strict decoder
// stops at it with -1.
std::unique_ptr<Codec> LenientQp() {
    return MakeQuotedPrintableDecoder(true);
}
std::unique_ptr<Codec> BodyQpEncoder() {
    return std::make_unique<QuotedPrintableEncoder>(true);
}
std::unique_ptr<Codec> BodyBase64Encoder() {
    return std::make_unique<Base64Encoder>(false, 4, Base64LineEnd::AfterFullLines);
}
std::unique_ptr<Codec> StrictUu() {
    return MakeUuDecoder(true, nullptr, nullptr);
}
// Fills up lines that lost their trailing blanks. In "&86)C" the '&' announces 38 - 32 = 6 bytes,
// but four characters, which make three bytes, are there; the rest comes out as zeros.
std::unique_ptr<Codec> LooseUu() {
    return MakeUuDecoder(false, nullptr, nullptr);
}
std::unique_ptr<Codec> Yenc() {
    return MakeYencDecoder(nullptr);
}
std::unique_ptr<Codec> Utf7() {
    return MakeUtf7Decoder(false, 0);
}
// The variant for mailbox names, where '&' opens a run instead of '+'. A run still open at the end
// is dropped here ("a&IKw" gives "a"), while plain UTF-7 decodes it.
std::unique_ptr<Codec> MailboxName() {
    return MakeUtf7Decoder(true, 0);
}

constexpr char kX75[] =
    "xxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx";

TEST(CodecRulesTest, HandlesUnusualInput) {
    const std::string line76 = std::string(kX75) + "x\r\n";
    const std::string line77 = std::string(kX75) + "xx";
    // 77 characters do not fit, and the '=' of the soft break needs a place too: 75 characters and
    // '=' make the 76.
    const std::string broken77 = std::string(kX75) + "=\r\nxx";
    // Some views in the rules point into the strings above, which must outlive the table. Expected
    // texts with a zero byte need the suffix sv, since a plain literal would end at the first
    // zero.
    const Rule kRules[] = {
        {"a group over two lines", StrictBase64, "YW\r\nJj", 0, "abc"},
        {"blanks in a group", StrictBase64, " Y W\tJj", 0, "abc"},
        {"a foreign character", StrictBase64, "YWJjY*WJj", 26, "abc"},
        {"rubbish at the end of a line", StrictBase64, "YWJj**\r\nYWJj--", 0, "abcabc"},
        {"nothing but rubbish", StrictBase64, "\xC4\xD6\r\n***\r\n", 26, ""},
        {"nothing but line ends", StrictBase64, " \r\n\r\n", 0, ""},
        {"two padded texts", StrictBase64, "YQ==\r\nYWI=\r\nYWJj", 0, "aababc"},
        {"text behind padding", StrictBase64, "YQ==YWJj", 26, "a"},
        {"one character too many", StrictBase64, "QUJDQ", 26, "ABC"},
        {"one character", StrictBase64, "Q", 26, ""},
        {"one character and padding", StrictBase64, "QUJDQ===", 26, "ABC"},
        {"a text without its padding", StrictBase64, "QUJDQUI", 0, "ABCAB"},
        {"a cut inside the second byte", StrictBase64, "QUJDQU", 26, "ABCA"},  // of QUJDQUJD
        {"careless bits before padding", StrictBase64, "QUJDQR==", 0, "ABCA"},
        {"foreign characters", LenientBase64, "Y*W\xFFJ-j=", 0, "abc"},
        {"one character too many", LenientBase64, "YWJjY", 0, "abc"},
        {"lines of odd length", Base32, "MZX\r\nW6YTBO\nI======", 0, "foobar"},
        {"a cut text", Base32, "MZXW6Y", 0, ""},
        {"lines that are full at the end", BodyBase64Encoder, "abcabc", 0, "YWJj\r\nYWJj\r\n"},
        {"no bytes", BodyBase64Encoder, "", 0, ""},

        {"other line ends", StrictQp, "a\nb\rc\r\n", 0, "a\r\nb\rc\r\n"},
        {"a wrapped escape", StrictQp, "x==\r\n41y", 0, "xAy"},
        {"a soft break at the end", StrictQp, "x=", 0, "x"},
        {"half an escape", StrictQp, "x=4", -1, "x"},
        {"a bad escape", StrictQp, "x=4zy", -1, "x"},
        {"bad escapes", LenientQp, "x=4z=y=", 0, "x=4z=y"},
        {"a whole line of 76", BodyQpEncoder, line76, 0, line76},
        {"a line of 77", BodyQpEncoder, line77, 0, broken77},

        {"bad escapes", MakeUrlDecoder, "a+b%41%zz%\r\n4\n2%4", 0, "a bAzzB4"},
        {"digits among others", MakeHexDecoder, "6 1\r\n6-2", 0, "ab"},
        {"an odd number of digits", MakeHexDecoder, "616\n", 5, "a"},
        {"unknown names", MakeEntityDecoder, "&LT;&#65;&foo;x&#x;&am", 0, "<Ax\0am"sv},

        {"no begin", StrictUu, "#86)C\n", 18, ""},
        {"no data", StrictUu, "begin 644 a\n", 1, ""},
        {"no end", StrictUu, "begin 644 a\n#86)C\n`\n", 2, "abc"},
        {"part lines", StrictUu, "x\nbegin 644 a\n#86)C\n-- Part 2 --\n\n#86)C\nend\n", 0,
         "abcabc"},
        {"lost blanks", LooseUu, "begin 644 a\n&86)C\n`\nend\n", 0, "abc\0\0\0"sv},

        {"no end", Yenc, "=ybegin line=128 size=1\n\x8B\n", 22, "a"},
        {"an escape at the end", Yenc, "=ybegin line=128 size=1\n\x8B=\n", 23, "a"},
        {"another CRC", Yenc, "=ybegin line=128 size=1\n\x8B\n=yend size=1 crc32=1\n", 24, "a"},
        {"no CRC", Yenc, "=ybegin line=128 size=1\n\x8B\n=yend size=1\n", 24, "a"},
        {"zeros before the CRC", Yenc,
         "=ybegin part=1 line=128 size=1\n=ypart begin=1 end=1\n\x8B\n"
         "=yend size=1 part=1 pcrc32=00E8B7BE43\n",
         0, "a"},

        {"a run that any character ends", Utf7, "+IKw.+- +IKw", 0, "\xE2\x82\xAC.+ \xE2\x82\xAC"},
        {"an open run", MailboxName, "a&IKw", 0, "a"},
        {"a run of one character", MailboxName, "R&D-x", 26, ""},
        {"a foreign character in a run", MailboxName, "a&IK.w-", 26, ""},
        {"a bad digit", MakePunycodeDecoder, "ab-c!", -1, ""},
        {"a cut number", MakePunycodeDecoder, "bcher-kv", -1, ""},
        {"a huge number", MakePunycodeDecoder, "99999999", -1, ""},
    };
    for (const Rule& rule : kRules) {
        SCOPED_TRACE(testing::Message() << rule.name << ": " << rule.input);
        ByteString whole;
        EXPECT_EQ(rule.make()->Update(rule.input, true, whole), rule.code);
        EXPECT_EQ(whole.View(), rule.output);
        ByteString pieces;
        // The second run gets a new codec, because codecs keep state between calls. Single bytes
        // cut groups, escapes and headers at every place, and the result must still be that of the
        // whole text.
        const std::unique_ptr<Codec> codec = rule.make();
        int code = 0;
        for (std::size_t i = 0; i < rule.input.size() && code == 0; ++i) {
            code = codec->Update(rule.input.substr(i, 1), false, pieces);
        }
        // An empty last call lets the codec finish what it holds. After a failure it is left out,
        // so the first code is the one compared.
        EXPECT_EQ(code == 0 ? codec->Update({}, true, pieces) : code, rule.code);
        EXPECT_EQ(pieces.View(), rule.output);
    }
}

TEST(CodecRulesTest, UuencodedPartsCarryTheirNumbers) {
    ByteString first;
    ByteString second;
    const auto encoder = MakeUuEncoder("a", "755", 2);
    ASSERT_EQ(encoder->Update(std::string(45, '\0'), false, first), 0);
    // The end mark belongs to the part that closes and the start mark to the next one, hence two
    // outputs. The begin line stays in the first part and the end line in the last.
    ASSERT_EQ(encoder->BreakPart(first, second), 0);
    ASSERT_EQ(encoder->Update("abc", true, second), 0);
    EXPECT_EQ(first.View(), "------------ Part 1 of 2 ------------\r\nbegin 755 a\r\nM" +
                                std::string(60, '`') +
                                "\r\n-------- End of part 1 of 2 --------\r\n");
    EXPECT_STREQ(second.Data(),
                 "------------ Part 2 of 2 ------------\r\n#86)C\r\n`\r\nend\r\n"
                 "-------- End of part 2 of 2 --------\r\n");
    EXPECT_EQ(MakeUuEncoder("", "755", 0)->Update("abc", true, first), 7);
}

TEST(CodecRulesTest, NamesOfPeersLoseTheirFolders) {
    ByteString name;
    ByteString mode;
    ByteString output;
    const auto uu = MakeUuDecoder(true, &name, &mode);
    // What stands before the last slash or backslash is dropped; an inner blank stays and the
    // trailing one goes. The mode is cut to 11 characters.
    ASSERT_EQ(uu->Update("begin 06441234567890 ..\\../etc/pass wd \r\n", false, output), 0);
    EXPECT_STREQ(name.Data(), "pass wd");
    EXPECT_STREQ(mode.Data(), "06441234567");
    const auto yenc = MakeYencDecoder(&name);
    ASSERT_EQ(yenc->Update("=ybegin line=128 size=1 name=../a/b c.txt \r\n", false, output), 0);
    EXPECT_STREQ(name.Data(), "b c.txt");
}

TEST(CodecRulesTest, YencBreaksLinesAfter128Characters) {
    ByteString output;
    ASSERT_EQ(MakeYencEncoder("c:\\b/a.txt", 300)->Update(std::string(300, 'a'), true, output), 0);
    // yEnc adds 42 to a byte, so 'a' (97) becomes 139, which is 0x8B. The 300 bytes make two lines
    // of 128 and one of 44.
    const auto line = [](std::size_t length) { return std::string(length, '\x8B') + "\r\n"; };
    EXPECT_EQ(output.View(), "=ybegin line=128 size=300 name=a.txt\r\n" + line(128) + line(128) +
                                 line(44) + "=yend size=300 crc32=89971909");
}

TEST(CodecRulesTest, JapaneseTextStaysInsideItsBounds) {
    // Encoding drops a lone lead byte but still closes the run with ESC ( B; a lead byte before a
    // blank takes the blank as its second half. F040 has no JIS form and becomes 222E, the geta
    // mark. Decoding sets the high bit of half-width kana (0x31 becomes 0xB1), and a line end
    // returns to ASCII without an escape sequence.
    static constexpr struct {
        int (*convert)(ByteString& out, std::string_view text);
        std::string_view input, output;
    } kCases[] = {
        {ShiftJisToIso2022Jp, "a\x82\xA0\x82", "a\x1B$B$\"\x1B(B"},  // a lone lead byte
        {ShiftJisToIso2022Jp, "\x82\xA0\x82 b", "\x1B$B$\"\x82 \x1B(Bb"},
        // IBM's forms of four characters, as JIS has them, and one that only its user knows.
        {ShiftJisToIso2022Jp, "\xFB\xFC\xFA\x58\xFA\x40\xFC\x4B\xF0\x40.",
         "\x1B$B|b-j|q|n\".\x1B(B."},
        {Iso2022JpToShiftJis, "\x1B(I1]\x1B(B1\x1B(I1\r\n1", "\xB1\xDD\x31\xB1\r\n1"},
        {Iso2022JpToShiftJis, "\x1B$B$\"$", "\x82\xA0"},
        {Iso2022JpToShiftJis, "\x1B$B$\"$\r\nab", "\x82\xA0\r\nab"},
        {Iso2022JpToShiftJis, "\x1BK$\"\x1B(Ja\x1B",
         "\x82\xA0"
         "a"},
    };
    for (const auto& c : kCases) {
        ByteString output;
        EXPECT_EQ(c.convert(output, c.input), 0);
        EXPECT_EQ(output.View(), c.output);
    }
}

TEST(CodecRulesTest, HostNamesKnowFourSeparators) {
    ByteString name;
    // Besides the ASCII dot, U+3002, U+FF0E and U+FF61 end a label and come out as a dot. Labels
    // are converted one by one, so "A" and "b" stay as they are.
    EXPECT_EQ(AppendIdnHostName(name,
                                "m\xC3\xBCnchen\xE3\x80\x82"
                                "A\xEF\xBC\x8E"
                                "b\xEF\xBD\xA1"),
              0);
    EXPECT_STREQ(name.Data(), "xn--mnchen-3ya.A.b.");
    name.Clear();
    // The last argument is the code page of the input, in which the byte FC is a u with diaeresis.
    // The literal is split because \xFCc would be read as one escape.
    EXPECT_EQ(AppendIdnHostName(name,
                                "b\xFC"
                                "cher",
                                28591),
              0);
    EXPECT_STREQ(name.Data(), "xn--bcher-kva");
    EXPECT_EQ(AppendIdnHostName(name, "a", 99999), 434);
}

TEST(CodecRulesTest, TellsBase64Content) {
    // Line ends may split a group and blanks may stand at the ends of lines, but a blank between
    // two characters of a line rules base64 out. The characters must fill groups of four, with at
    // most two '=' at the end, and there must be some data.
    static constexpr struct {
        const char* text;
        bool isBase64;
    } kCases[] = {
        {"YWJj", true},       {"YWJ", false},         {"YW Jj", false}, {"YW\r\nJj", true},
        {" \nYWI= \n", true}, {"YQ==", true},         {"YQ===", false}, {"YQ=a", false},
        {"", false},          {" \r\n", false},       {"====", false},  {"YWJj-", false},
        {"YWI =", false},     {"YWJj \n YWJj", true},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(IsBase64Content(c.text), c.isBase64) << c.text;
    }
    ByteString decoded("old");
    bool isBase64 = true;
    // Less strict than the check above: the blank inside the line is accepted. The old content is
    // replaced, not extended.
    EXPECT_EQ(DecodeIfBase64("YW Jj\r\n", isBase64, decoded), 0);
    EXPECT_TRUE(isBase64);
    EXPECT_STREQ(decoded.Data(), "abc");
    // Text that is not base64 is no failure: the code is 0, the flag tells, and decoded keeps the
    // earlier result.
    EXPECT_EQ(DecodeIfBase64("a.b", isBase64, decoded), 0);
    EXPECT_FALSE(isBase64);
    EXPECT_STREQ(decoded.Data(), "abc");
}

TEST(CodecRulesTest, StringsDecodeAndDumpInPlace) {
    // Unlike the codec, this keeps soft line breaks. An '=' without two digits behind it is copied
    // with the next two characters, as in "=\r\n", "=4z" and "==4"; the '=' at the very end is
    // dropped.
    ByteString text("a=41=\r\n=4z==41=");
    ASSERT_EQ(text.QuotedPrintableDecodeInPlace(), 0);
    EXPECT_STREQ(text.Data(), "aA=\r\n=4z==41");
    ASSERT_EQ(text.Assign("\x0A\xFF"), 0);
    ASSERT_EQ(text.HexEncodeInPlace(false), 0);
    EXPECT_STREQ(text.Data(), "0AFF");

    ASSERT_EQ(text.Assign("0123456789ABCDE\x7F!"), 0);
    // The dump is appended to the very text it shows, whose buffer may move while it grows. The 17
    // bytes need two rows; 7F shows as a dot, and the second row is padded with blanks and has no
    // line end.
    ASSERT_EQ(text.AppendHexDump(text.Data(), text.Length(), "> "), 0);
    EXPECT_EQ(text.View().substr(17),
              "> 00000000  30 31 32 33 34 35 36 37 38 39 41 42 43 44 45 7F    0123456789ABCDE.\r\n"
              "> 00000010  21                                                 !               ");
}

}  // namespace
