/*
 * Feeds JSON texts to the parser and checks return codes, error texts, completeness and, through a
 * subclass that writes its handler calls into one string, the order of events. Several tests give
 * a text once whole and once byte by byte, because the result must not depend on where the input
 * is cut. A parser carries its state from one ParseText call to the next, so a document may span
 * calls, and a failure lasts until Reset. Settings are filled in before the first piece of text.
 */
#include "json/JsonParser.h"

#include <dirent.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "Texts.h"

namespace {

// Writes the events down: +json +a 1 -a -json. Texts of white space are left out.
class RecordingParser : public JsonParser {
public:
    // Zero from a handler lets the parse go on, and Note returns nothing else, so only
    // OnEndDocument can stop a run.
    int OnStartDocument() override { return Note("<"); }
    int OnEndDocument() override {
        (void)Note(">");
        // The event is noted before the code is chosen, so a stopped run still shows its closing
        // >. ParseText hands the 77 on to its caller.
        return stopAtEnd ? 77 : 0;
    }
    void OnStartElement(std::string_view name) override { (void)Note("+" + std::string(name)); }
    int OnEndElement(std::string_view name) override { return Note("-" + std::string(name)); }
    void OnCharacters(std::string_view text) override { (void)Note(std::string(text)); }
    // Kept apart from the events and joined, so that a comparison sees the sum of the white space
    // and not how it was split into calls.
    void OnIgnorableWhitespace(std::string_view text) override { whitespace += text; }

    std::string events;
    std::string whitespace;
    bool stopAtEnd = false;

private:
    int Note(const std::string& event) {
        // Every event but the first gets a space before it. A value reported in two calls would
        // thus read as two words: 12 sent as 1 and 2 becomes "1 2" and no longer equals "12".
        events += (events.empty() ? "" : " ") + event;
        return 0;
    }
};

// Texts in the tests have apostrophes for quotes.
std::string Quoted(std::string_view text) {
    std::string quoted(text);
    // Every apostrophe is replaced, so a case cannot hold a literal one: {'a':1} becomes {"a":1}.
    std::replace(quoted.begin(), quoted.end(), '\'', '"');
    return quoted;
}

// Gives the code of the last byte only. An earlier failure still shows, because a failed parser
// repeats its code until Reset. An empty text makes no call and gives 0.
int ParseByteByByte(JsonParser& parser, const std::string& text) {
    int code = 0;
    for (const char c : text) {
        code = parser.ParseText({&c, 1});
    }
    return code;
}

TEST(JsonParserTest, EventsAreTheSameWholeByteByByteAndWithATree) {
    // Array items are elements without a name, hence the bare + and -. An empty array still
    // reports one empty item, and a comma before ] adds another, while a comma before } adds
    // nothing. Literals match in any case but keep their spelling. Parentheses around the document
    // leave no event, and a string at the top has neither +json nor an unnamed start.
    static constexpr struct {
        const char* text;
        const char* events;
    } kCases[] = {
        {"{'a':[1,2],'b':{'c':null}}", "< +json +a + 1 - + 2 - -a +b +c null -c -b -json >"},
        {" [ TRUE , False,NULL ] ", "< +json + TRUE - + False - + NULL - -json >"},
        {"{'a':1,}", "< +json +a 1 -a -json >"},
        {"[1,]", "< +json + 1 - + - -json >"},
        {"[]", "< +json + - -json >"},
        {"{'a':{}}", "< +json +a -a -json >"},
        {"[[{}],[]]", "< +json + + - - + + - - -json >"},
        {"({'a':1})", "< +json +a 1 -a -json >"},
        {R"({'a\'b':'c\\'})", R"(< +json +a\"b "c\\" -a\"b -json >)"},
        {"'text'", "< \"text\" - >"},
    };
    for (const auto& c : kCases) {
        const std::string text = Quoted(c.text);
        for (const bool buildDom : {false, true}) {
            SCOPED_TRACE(text + (buildDom ? " with a tree" : ""));
            RecordingParser whole;
            whole.settings.buildDom = buildDom;
            EXPECT_EQ(whole.ParseText(text), 0) << whole.LastErrorText();
            EXPECT_EQ(whole.events, c.events);
            EXPECT_TRUE(whole.IsComplete());

            RecordingParser bytes;
            bytes.settings.buildDom = buildDom;
            EXPECT_EQ(ParseByteByByte(bytes, text), 0);
            // Besides the order, this demands that a value is held back until it is whole: null
            // comes in four calls here but must reach OnCharacters in one.
            EXPECT_EQ(bytes.events, c.events);
            EXPECT_EQ(bytes.whitespace, whole.whitespace);
        }
    }
}

TEST(JsonParserTest, BracketsAreElementsOnRequest) {
    RecordingParser parser;
    parser.settings.fireEventsOnBrackets = true;
    ASSERT_EQ(parser.ParseText(Quoted("{'a':[1,{'b':2}],'c':{}}")), 0);
    // Brackets now have a start and an end of their own. The plain item 1 gives its text and an
    // unnamed end, without the unnamed start it has when the setting is off.
    EXPECT_EQ(parser.events, "< +json +{ +a +[ 1 - +{ +b 2 -b -{ -[ -a +c +{ -{ -c -{ -json >");
}

TEST(JsonParserTest, MalformedTextFailsForGood) {
    // The last two cases differ from the rest in their error because the document had already
    // ended. A closing parenthesis counts as extra content unless one was opened before the
    // document.
    static constexpr struct {
        const char* text;
        const char* error;
    } kCases[] = {
        {"TRUE", "Invalid JSON markup."},
        {"[tru]", "Invalid JSON markup."},
        {"[truefalse", "Invalid JSON markup."},
        {"[1}", "Invalid JSON markup."},
        {"{'a':]", "Invalid JSON markup."},
        {"{'a':}", "Invalid JSON markup."},
        {"{a:1}", "Invalid JSON markup."},
        {"{'a' 1}", "Invalid JSON markup."},
        {"[1 2]", "Invalid JSON markup."},
        {"[1x]", "Invalid JSON markup."},
        {"{'a':1} x", "Unexpected content found after end of JSON document."},
        {"{'a':1})", "Unexpected content found after end of JSON document."},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.text);
        JsonParser parser;
        EXPECT_EQ(parser.ParseText(Quoted(c.text)), 10232);
        EXPECT_STREQ(parser.LastErrorText(), c.error);
        // Good text does not revive a failed parser. Only after the Reset below does the same {}
        // parse.
        EXPECT_EQ(parser.ParseText("{}"), 10232);
        EXPECT_FALSE(parser.IsComplete());
        parser.Reset();
        EXPECT_EQ(parser.ParseText("{}"), 0);
    }
    JsonParser tolerant;
    tolerant.settings.ignoreExtraChars = true;
    EXPECT_EQ(tolerant.ParseText("{} x"), 0);
}

TEST(JsonParserTest, ATruncatedTextIsNotComplete) {
    const std::string text = Quoted("({'a':['x',{}]})");
    // Length 0 is included and the full length is not. A cut text is no error, since more may
    // follow, so IsComplete is the only sign of it. Even the prefix that lacks just the final
    // parenthesis is incomplete.
    for (std::size_t length = 0; length < text.size(); ++length) {
        JsonParser parser;
        EXPECT_EQ(parser.ParseText(text.substr(0, length)), 0);
        EXPECT_FALSE(parser.IsComplete()) << length;
    }
}

TEST(JsonParserTest, SequencesAndRecords) {
    // Each document in a stream has its own < and >. White space may stand around the records, as
    // in the cases with a space before a delimiter. An empty delimiter is not looked for.
    static constexpr struct {
        JsonInputFormat format;
        const char* start;
        const char* end;
        const char* text;
        int code;
        const char* result;  // the events, or the error
    } kCases[] = {
        {JsonInputFormat::Sequence, "", "", "[1] [2]", 0,
         "< +json + 1 - -json > < +json + 2 - -json >"},
        {JsonInputFormat::Records, "<", ">", "<{}> <{}>", 0, "< +json -json > < +json -json >"},
        {JsonInputFormat::Records, "", "\n", "{}\n{} \n", 0, "< +json -json > < +json -json >"},
        {JsonInputFormat::Records, "\r\n", "", " \r\n{}\r\n{}", 0,
         "< +json -json > < +json -json >"},
        {JsonInputFormat::Records, "<", ">", "x{}>", 10232,
         "Invalid record start delimiter found."},
        {JsonInputFormat::Records, "", "ab", "{}ac", 10232, "Invalid record end delimiter found."},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.text);
        for (const bool whole : {true, false}) {
            RecordingParser parser;
            parser.settings.inputFormat = c.format;
            parser.settings.recordStartDelimiter = ByteString(c.start);
            parser.settings.recordEndDelimiter = ByteString(c.end);
            // In x{}> the first byte is already wrong, yet the byte by byte run compares the code
            // after the last one. Both runs agree because the failure sticks.
            EXPECT_EQ(whole ? parser.ParseText(c.text) : ParseByteByByte(parser, c.text), c.code);
            EXPECT_EQ(c.code == 0 ? parser.events : parser.LastErrorText(), c.result);
            EXPECT_EQ(parser.IsComplete(), c.code == 0);
        }
    }
}

TEST(JsonParserTest, AHandlerStopsTheParse) {
    RecordingParser parser;
    parser.stopAtEnd = true;
    parser.settings.inputFormat = JsonInputFormat::Sequence;
    // The second array must leave no event: a code other than zero from the end of the first
    // document ends the call at once, with input still unread.
    EXPECT_EQ(parser.ParseText("[] []"), 77);
    EXPECT_EQ(parser.events, "< +json + - -json >");
}

TEST(JsonParserTest, StringProcessing) {
    // Option 1 takes the quotes off, option 2 resolves the escapes, and 3 does both. Code page 0
    // gives UTF-8: the pair D83D DE00 is U+1F600, so F0 9F 98 80. With 1252 the euro sign is the
    // single byte 80. Half a pair becomes U+FFFD, and an escape that is not valid stays as
    // written.
    static constexpr struct {
        std::uint32_t options;
        std::uint32_t codePage;
        const char* text;
        const char* value;
    } kCases[] = {
        {0, 0, R"("a\u0041\n")", R"("a\u0041\n")"},
        {1, 0, R"("a\u0041\n")", R"(a\u0041\n)"},
        {2, 0, R"("a\u0041\n")", "\"aA\n\""},
        {3, 0, R"("a\u0041\n\t\r\f\b\"\/\\")", "aA\n\t\r\f\b\"/\\"},
        {3, 0, R"("\uD83D\uDE00 \u20ac")", "\xF0\x9F\x98\x80 \xE2\x82\xAC"},
        {3, 1252, R"("\u20ac\u00e9")", "\x80\xE9"},
        {3, 0, R"("\uD83D")", "\xEF\xBF\xBD"},
        {3, 0, R"("\x \u00g1")", R"(\x \u00g1)"},
        {3, 0, R"("")", ""},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.text);
        RecordingParser parser;
        parser.SetCodePage(c.codePage);
        parser.settings.stringProcessingOptions = c.options;
        parser.settings.buildDom = true;
        // The array around the string gives it a place in the tree, so that $[0] can select it and
        // GetValue can return it.
        ASSERT_EQ(parser.ParseText("[" + std::string(c.text) + "]"), 0);
        ASSERT_TRUE(parser.HasXPath("$[0]"));
        EXPECT_STREQ(parser.GetValue().Data(), c.value);
    }
    // A name has no quotes to lose.
    JsonParser parser;
    parser.settings.stringProcessingOptions = 3;
    parser.settings.buildDom = true;
    ASSERT_EQ(parser.ParseText(R"({"a\"":1})"), 0);
    // The wildcard selects the only member, which spares the path from spelling a name with a
    // quote in it.
    ASSERT_EQ(parser.SetXPath("$.*"), 0);
    EXPECT_STREQ(parser.GetName().Data(), "a\"");
}

TEST(JsonParserTest, DeepNestingNeedsNoStack) {
    // A call per level would run out of stack at a million levels. The tree has to be destroyed
    // without recursion too, when the parser leaves the loop body.
    const std::string open(1'000'000, '[');
    for (const bool buildDom : {false, true}) {
        JsonParser parser;
        parser.settings.buildDom = buildDom;
        // Still 0 with every bracket open, since the closing ones may come in a later call.
        EXPECT_EQ(parser.ParseText(open), 0);
        EXPECT_EQ(parser.ParseText(std::string(open.size(), ']')), 0);
        EXPECT_TRUE(parser.IsComplete());
    }
}

// Cases of the public JSON test suite: "y" texts are JSON, "n" texts are not. We accept some of
// the latter, so they only have to end, and to do so alike whole and byte by byte.
TEST(JsonParserTest, PublicTestSuite) {
    const std::string folder = TEST_DATA "/json/suite/";
    DIR* directory = opendir(folder.c_str());
    // Nothing after this may leave the test early before closedir, so the checks inside the loop
    // are of the EXPECT kind.
    ASSERT_NE(directory, nullptr);
    int files = 0;
    while (const dirent* entry = readdir(directory)) {
        const std::string name = entry->d_name;
        if (!name.ends_with(".json")) {
            continue;
        }
        SCOPED_TRACE(name);
        ++files;
        const std::string text = ReadFile(folder + name);
        RecordingParser whole;
        whole.settings.buildDom = true;
        const int code = whole.ParseText(text);
        if (name.starts_with("y_")) {
            EXPECT_EQ(code, 0) << whole.LastErrorText();
            EXPECT_TRUE(whole.IsComplete());
        }
        // The end of a piece ends a number or literal at the top.
        if (text.find_first_of("[{") != std::string::npos) {
            RecordingParser bytes;
            EXPECT_EQ(ParseByteByByte(bytes, text), code);
            EXPECT_EQ(bytes.events, whole.events);
        }
    }
    closedir(directory);
    // An empty or half-filled folder would otherwise pass without testing anything.
    EXPECT_GT(files, 50);
}

}  // namespace
