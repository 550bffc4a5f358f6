/*
 * Checks the layers that read headers: splitting a block into fields, looking fields up, keeping
 * them in a list, and finding and decoding their parameters. Most tests are tables of input and
 * expected text. A recurring rule is that a name not found is no error: the call returns 0 and
 * leaves the output as it was, which is why many outputs start with a known value.
 */
#include "mime/headers/HeaderFields.h"

#include <gtest/gtest.h>

#include "mime/FileTypes.h"
#include "mime/headers/HeaderList.h"
#include "mime/headers/HeaderParameters.h"

namespace {

TEST(HeaderFieldsTest, SplitsFieldsIntoNameValueAndParameters) {
    // A fold before the value or the parameters is dropped, one inside them stays. Lines that
    // start with a blank or have no colon are skipped, and quotes protect a colon in a name. A
    // lone CR ends the main value without starting a field, so "B: y" lands in the parameters. The
    // last "C:", with neither value nor line end, gives no field.
    static constexpr struct {
        std::string_view text, seen;
    } kCases[] = {
        {"Content-Type: text/plain; charset=us-ascii\r\nSubject: x",
         "[Content-Type|text/plain|charset=us-ascii][Subject|x|]"},
        {"A :\r\n b;\r\n\tc=1;\r\n\td=2\r\nB:\r\nC:", "[A|b|c=1;\r\n\td=2][B||]"},
        {"A: x\n y\nB: caf\xC3\xA9\tz;\n", "[A|x\n y|][B|caf\xC3\xA9\tz|]"},
        {" stray: 1\r\nno colon\r\n\r\n\"a:b\": 2\r\n", "[\"a:b\"|2|]"},
        {"A: x\rB: y\r\n", "[A|x|B: y]"},
    };
    for (const auto& c : kCases) {
        ByteString seen;
        // A copy of the view, since each call cuts the field it has read from the front.
        std::string_view text = c.text;
        for (HeaderField f; NextHeaderField(text, f);) {
            ASSERT_EQ(seen.AppendAll({"[", f.name, "|", f.mainValue, "|", f.parameters, "]"}), 0);
        }
        EXPECT_EQ(seen.View(), c.seen);
    }
}

TEST(HeaderFieldsTest, LooksUpTheFirstFieldOrLeavesTheOutput) {
    constexpr std::string_view kHeaders = "X-To: 0\r\nto: a;b;c\r\nTo: d\r\n";
    ByteString value;
    // Names are compared whole and without case, so "X-To" does not count and the first "to" wins.
    // Value and parameters are joined with "; ", which puts a blank after the first semicolon
    // only.
    EXPECT_EQ(GetHeaderParameter(kHeaders, "TO", value), 0);
    EXPECT_EQ(value.View(), "a; b;c");
    EXPECT_EQ(GetHeaderParameter(kHeaders, "T", value), 0);
    EXPECT_EQ(value.View(), "a; b;c");
}

TEST(HeaderFieldsTest, RecognisesHeaderBlocks) {
    EXPECT_TRUE(HasMimeHeaders("A: 1\r\n 2\r\nB:\r\n\r\nISA*00"));
    // In turn: no blank line at the end, a blank line before any field, a line without a colon, an
    // empty name, a byte beyond ASCII in the name, and a continuation with nothing before it.
    for (const char* text : {"A: 1\r\n", "\r\n\r\nA: 1", "A: 1\r\nISA*00\r\n\r\n", ": 1\r\n\r\n",
                             "A\x80: 1\r\n\r\n", " A: 1\r\n\r\n"}) {
        EXPECT_FALSE(HasMimeHeaders(text)) << text;
    }
}

TEST(HeaderFieldsTest, SanitizesFileNames) {
    // Each forbidden character becomes one underscore, while UTF-8 bytes stay. The names "." and
    // ".." would mean folders and become a single "_"; "..a" is an ordinary name.
    for (const auto& [name, safe] : {std::pair{"c:/a\\b\r\"?*<>|\xC3\xA9", "c__a_b_______\xC3\xA9"},
                                     {".", "_"},
                                     {"..", "_"},
                                     {"..a", "..a"}}) {
        ByteString text(name);
        SanitizeFileName(text);
        EXPECT_STREQ(text.Data(), safe);
    }
}

TEST(HeaderFieldsTest, KnowsEncodingsAndExtensions) {
    // Case, outer blanks and a comment in parentheses do not matter. An empty text has its own
    // code, 0, and an unknown one gives 6.
    for (const auto& [text, code] : {std::pair{" Quoted-Printable ", 1},
                                     {"BASE64 (x)", 2},
                                     {"", 0},
                                     {"bin", 4},
                                     {"x-uue", 5},
                                     {"uuencode", 5},
                                     {"base64x", 6}}) {
        EXPECT_EQ(static_cast<int>(TransferEncodingCode(text)), code) << text;
    }
    // Both live outside the loop, so the later names show that the values of the first are left in
    // place.
    ByteString type;
    ByteString encoding;
    for (const char* name : {"a.b.XML", "pdf", "a.edi"}) {  // only the first is known
        EXPECT_EQ(ContentTypeForFileName(name, type, encoding), 0);
        EXPECT_EQ(type.View(), "text/xml");
        EXPECT_EQ(encoding.View(), "quoted-printable");
    }
}

TEST(HeaderListTest, ParsesChangesAndFormats) {
    HeaderList list;
    // An empty name continues the field before it; with an empty list the text is dropped.
    ASSERT_EQ(list.AddLine("", "continues nothing"), 0);
    // A fold with its blanks shrinks to one blank. An empty line does not end the block, and a
    // line without a colon becomes a field with an empty value.
    ASSERT_EQ(list.ParseBlock("A:  1;x \r\n\t 2\r\nB:\n 3\r\n\r\nbare\r\na: 4"), 0);
    ASSERT_EQ(list.AddLine("", "5"), 0);
    EXPECT_STREQ(list.GetValue(0), "1;x 2");
    // Changes the first match and keeps its spelling, "A". The later "a" stays, with "5" joined to
    // its "4".
    ASSERT_EQ(list.Set("a", "new"), 0);
    ASSERT_EQ(list.Set("C", "6"), 0);
    ByteString lines;
    ASSERT_EQ(list.FormatLines(lines), 0);
    EXPECT_EQ(lines.View(), "A: new\r\nB: 3\r\nbare: \r\na: 4 5\r\nC: 6");
    // Five fields have the indexes 0 to 4.
    EXPECT_EQ(list.CheckIndex(5), 432);
    EXPECT_STREQ(list.GetName(-1), "");
}

TEST(HeaderParametersTest, FindsWholeNamesAndDecodesTheirValues) {
    // A name inside a quoted value is no match. In quotes a backslash only escapes a quote or
    // another backslash, so "\d" stays. The extended form wins over the plain one, where "%25" is
    // ordinary text. Sections 0, 2 and 10 join in the order of their numbers, although there are
    // gaps; only those marked with a star are percent-decoded, so "%41" stays.
    static constexpr struct {
        std::string_view parameters, name;
    } kCases[] = {
        {"filename=a; x=\"; name=b\"; NAME=\"c;d\"; name=e", "c;d"},
        {R"(name="a\"b\\c\d"; x=1)", R"(a"b\c\d)"},
        {"text/plain; name=a b", "a"},
        {"name=\r\n \"a\r\n b", "a b"},
        {"filename=a; xname=b", "(none)"},
        {"name=\"=?iso-8859-1?Q?=E9?=\r\n =?utf-8?B?w6k=?=\"", "\xC3\xA9\xC3\xA9"},
        {"x*=utf-8''a; name=\"Bob's and Al's 100%25\"", "Bob's and Al's 100%25"},
        {"name=plain; name*=iso-8859-1'fr'%E9's%2", "\xC3\xA9's%2"},
        // Sections join by number, and a character may lie in two of them.
        {"name*10=\"%41\"; name*2*=%A9'a'; name*0*=utf-8''%C3", "\xC3\xA9'a'%41"},
        {"name*1*=%A0; name*0*=shift_jis''%82", "\xE3\x81\x82"},
        {"name*=unheard-of''%E9", "\xE9"},
    };
    for (const auto& c : kCases) {
        ByteString name("(none)");
        EXPECT_EQ(FindDecodedParameter(c.parameters, "name", 0, name), 0);
        EXPECT_EQ(name.View(), c.name) << c.parameters;
    }
    ParameterValue value;
    // An unquoted value normally ends at the first blank, as in the table above. With this choice
    // it runs to the semicolon and loses only the blanks at its end.
    ASSERT_EQ(FindHeaderParameter("a; n=x y ; b", "n", value, 0, UnquotedValue::KeepsBlanks), 0);
    EXPECT_EQ(value.text.View(), "x y");
}

TEST(HeaderParametersTest, TakesBlanksAtABoundaryOnlyWhenAllowed) {
    for (const char* parameters : {"boundary = \"b\"; boundary=c", "boundary= b"}) {
        // A boundary refused for its blanks empties the old value, and the search does not go on
        // to "boundary=c".
        ByteString boundary("old");
        EXPECT_EQ(FindBoundary(parameters, false, boundary), 0);
        EXPECT_EQ(boundary.View(), "");
        EXPECT_EQ(FindBoundary(parameters, true, boundary), 0);
        EXPECT_EQ(boundary.View(), "b");
    }
}

TEST(HeaderParametersTest, RewritesContinuedParameters) {
    ByteString text;
    bool isRfc2231 = false;
    // Both sections join under the first name, though the second has another case. C3 A9 becomes
    // E9 in code page 1252, the decoded quote gets a backslash, and "size" gains quotes.
    ASSERT_EQ(
        DecodeContinuedParameters("f*0*=utf-8''%C3%A9%22; size=3; F*1=b", text, 1252, isRfc2231),
        0);
    EXPECT_EQ(text.View(), "f=\"\xE9\\\"b\"; size=\"3\"");
    EXPECT_TRUE(isRfc2231);

    // Carried from piece to piece: the first sets it from its charset, and the second, which names
    // none, is read with it.
    int source = kNoCodePage;
    for (const char* piece : {"iso-8859-1''%E9", "%E9"}) {  // the second inherits the charset
        ByteString value(piece);
        ASSERT_EQ(DecodeRfc2231Value(value, 0, source), 0);
        EXPECT_EQ(value.View(), "\xC3\xA9");
    }
}

}  // namespace
