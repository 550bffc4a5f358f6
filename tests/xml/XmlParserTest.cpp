/*
 * Feeds short documents to the XML parser and compares what comes out: the lines of an event log,
 * the final code with its error text, or the text that the built document hands back. The
 * expectations stand in tables, and a loop runs the same steps over their cases, with a small
 * function to set the parser up before the first byte where cases differ in that. Two more tests
 * reuse one parser over several documents, because codes, pending text and open elements have to
 * be gone after Reset. In the calls shown, 0 means success.
 */
#include <gtest/gtest.h>

#include "XmlTestTools.h"

using namespace std::string_view_literals;

namespace {

struct Result {
    int code;
    std::string error;
    std::string events;
};

// The log is attached before setUp runs, so a setting can't cause an event that goes unseen.
// Finish is called only after a Feed that gave 0, so the code is that of the first step to fail.
// The log refers to the parser and is therefore declared after it; the result copies the texts out
// before both are destroyed.
template <class SetUp>
Result Parse(std::string_view document, SetUp setUp) {
    XmlParser parser;
    EventLog log(parser);
    setUp(parser);
    int code = parser.Feed(document);
    if (code == 0) {
        code = parser.Finish(true);
    }
    return {code, parser.ErrorText(), log.text};
}

// Leaves the parser as it was constructed, with events and no document. The difference shows in
// the first two cases of the event test: with Build the entity lt arrives with the value <, here
// it keeps its raw form &lt; in both the entity and the text event.
void Stream(XmlParser&) {}
void Build(XmlParser& parser) {
    parser.SetBuildDOM(true);
}
void Html(XmlParser& parser) {
    parser.SetStrict(false);
}

// The text of the root element.
std::string TextOf(std::string_view document, std::uint32_t codePage = 0,
                   const char* encoding = "UTF-8", std::size_t blockSize = std::string::npos) {
    XmlParser parser;
    parser.SetBuildDOM(true);
    parser.settings.codePage = codePage;
    parser.SetEncoding(encoding);
    // With the default block size the whole document goes in at once, as substr cuts the length
    // down to what is left. A size of 1 splits tags, references and multi-byte characters between
    // calls. An empty document never reaches Feed.
    while (!document.empty()) {
        const std::string_view block = document.substr(0, blockSize);
        EXPECT_EQ(parser.Feed(block), 0) << parser.ErrorText();
        document.remove_prefix(block.size());
    }
    // Finish is not called, so the text has to be complete in the document as soon as the last
    // block has been fed.
    return parser.Select(0) == 0 ? parser.GetText() : "no root";
}

}  // namespace

TEST(XmlParserTest, EventsComeInDocumentOrder) {
    static constexpr struct {
        const char* document;
        const char* events;
        // Lambdas without captures turn into plain function pointers, so the table can stay
        // constexpr while a case brings its own settings.
        void (*setUp)(XmlParser&);
    } kCases[] = {
        {"<a>1 &lt; 2</a>", "start||a|a\ntext|1 \nentity|lt|<\ntext|<\ntext| 2\nend||a|a\n", Build},
        {"<a>&lt;</a>", "start||a|a\nentity|lt|&lt;\ntext|&lt;\nend||a|a\n", Stream},
        {"<a>one\n two </a>", "start||a|a\ntext|one\ntext|\n two\nblank| \nend||a|a\n", Stream},
        {"<?xml version='1.0'?>\n<!DOCTYPE a [<!ELEMENT a ANY>]><!-- - --><a><![CDATA[]]]]></a>",
         "pi|xml version='1.0'\nblank|\n\nmeta|DOCTYPE a [<!ELEMENT a ANY>]\ncomment| - \n"
         "start||a|a\nsection|CDATA|]]\nend||a|a\n",
         Stream},
        // Only the references of the parser itself are decoded in a section.
        {"<?xml encoding='UTF-8'?><a><![CDATA[\xC3\xA9&#233;]]></a>",
         "pi|xml encoding='UTF-8'\nstart||a|a\nsection|CDATA|\xC3\xA9&#233;\nend||a|a\n",
         [](XmlParser& parser) { parser.settings.decodeReferences = true; }},
        {"<p:a xmlns:p='u' xmlns='v' p:k='1&amp;2'><b/></p:a>",
         "map|p|u\nmap||v\nentity|amp|&\nstart|u|a|p:a k=1&2\nstart/|v|b|b\nend/|v|b|b\n"
         "end|u|a|p:a\nunmap|\nunmap|p\n",
         Build},
        {"<p:a/>",
         "error|202|Unknown element prefix (can't find namespace): p\nstart/||a|p:a\n"
         "error|202|Unknown element prefix (can't find namespace): p\nend/||a|p:a\n",
         Stream},
        {"<td nowrap width=10>a < b & c</td x><br/>",
         "start||td|td nowrap= width=10\ntext|a < b & c\nend||td|td\nstart/||br|br\n"
         "end/||br|br\n",
         Html},
        // Only an end tag ends a script.
        {"<SCRIPT>if (a<b) x();</SCRIPT>",
         "start||SCRIPT|SCRIPT\ntext|if (a<b) x();\nend||SCRIPT|SCRIPT\n", Html},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.document);
        const Result result = Parse(c.document, c.setUp);
        // The case <p:a/> has to give 0 too. By default an unknown element prefix is reported as
        // an error event, once for the start and once for the end of the element, and the parse
        // goes on with an empty URI.
        EXPECT_EQ(result.code, 0) << result.error;
        EXPECT_EQ(result.events, c.events);
    }
}

TEST(XmlParserTest, FaultyDocumentsEndWithCodeAndText) {
    std::string attributes = "<a";
    std::string elements;
    // Counts from 0 to 256, which makes 257 attributes with different names, a0 to a256, and 257
    // elements nested in each other. The last two cases expect code 200 for them.
    for (int i = 0; i < 257; ++i) {
        attributes += " a" + std::to_string(i) + "=''";
        elements += "<a>";
    }
    // Not constexpr, since two cases view the strings built above. Those strings must not change
    // or go away while the table is in use.
    const struct {
        std::string_view document;
        int code;
        const char* error;
        // A case without a function of its own gets Build. One that names a function replaces this
        // default, so it has to call Build itself if it needs the document, as the cases for 211
        // and 212 do.
        void (*setUp)(XmlParser&) = Build;
    } cases[] = {
        {"<a>x</b>", 201, "Unbalanced element tag: b"},
        {"</b>", 201, "Unbalanced element tag: b"},
        {"<p:x/>", 202, "Unknown element prefix (can't find namespace): p",
         [](XmlParser& parser) { parser.settings.ignoreBadElementPrefixes = false; }},
        {"<x p:a=''/>", 203, "Unknown attribute prefix (can't find namespace): p",
         [](XmlParser& parser) {
             Build(parser);
             parser.settings.ignoreBadAttributePrefixes = false;
         }},
        {"<a>&;</a>", 204, "Unescaped character & in the XML"},
        {"<a k='& '/>", 204, "Unescaped character & in the XML"},
        {"<a>1 < 2</a>", 204, "Unescaped character < in the XML"},
        {"<a>1 > 2</a>", 204, "Unescaped character > in the XML"},
        {"<a 1='2'/>", 204, "Invalid character 1 used as the Attribute Name"},
        {"<a k=>", 204, "Invalid XML markup."},
        {"<!-- a -- b -->", 204, "Invalid XML markup."},
        {"<a/><!-- ", 205, "Invalid end state for parser."},
        {"<a><b></b>", 206, "Document contains unbalanced elements."},
        {"", 210, "DOM tree unavailable: no XML markup was found in input text."},
        {"<a/><b/>", 211, "Invalid XML: the document has more than one root element.",
         [](XmlParser& parser) {
             Build(parser);
             parser.settings.allowMoreThanOneRoot = false;
         }},
        {"<a/> text <b/>", 212, "Invalid XML: the document contains text outside the root element.",
         [](XmlParser& parser) {
             Build(parser);
             parser.settings.allowTextOutsideRoot = false;
         }},
        {attributes, 200, "Out of memory."},
        {elements, 200, "Out of memory."},
    };
    for (const auto& c : cases) {
        // Cut to 40 characters because the generated documents are long: the nested elements alone
        // take 257 times 3, or 771 characters.
        SCOPED_TRACE(c.document.substr(0, 40));
        const Result result = Parse(c.document, c.setUp);
        EXPECT_EQ(result.code, c.code);
        EXPECT_EQ(result.error, c.error);
    }
}

TEST(XmlParserTest, AFailureLastsUntilTheReset) {
    XmlParser parser;
    EventLog log(parser);
    EXPECT_EQ(parser.Feed("<a></b><c>text"), 201);
    // Emptied here so that the check after Reset proves that neither the refused Feed, nor Finish,
    // nor Reset itself sent an event.
    log.text.clear();
    EXPECT_EQ(parser.Feed("<a/>"), 201);
    EXPECT_EQ(parser.Finish(false), 201);
    EXPECT_STREQ(parser.ErrorText(), "Unbalanced element tag: b");
    parser.Reset();
    EXPECT_EQ(log.text, "");
    // After Reset the same document that was refused before is accepted, so the kept code was all
    // that stood in its way.
    EXPECT_EQ(parser.Feed("<a/>"), 0);
    EXPECT_EQ(parser.Finish(false), 0);

    parser.Reset();
    log.endAt = 7;  // counted from the start: the second start tag
    // A code returned by a handler ends the parse just as the parser's own errors do: Feed hands
    // it back unchanged, and the next Feed repeats it.
    EXPECT_EQ(parser.Feed("<a><b><c>"), 4711);
    EXPECT_EQ(parser.Feed("</c>"), 4711);
}

TEST(XmlParserTest, CharactersReachTheDocumentInItsCodePage) {
    static constexpr struct {
        // A string_view, because the UTF-16 and UTF-32 cases contain zero bytes. Their literals
        // end in sv to keep the full length; a plain pointer would end at the first zero.
        std::string_view document;
        const char* text;
        // The page of the text handed out, while the encoding below says how the input bytes are
        // read. From UTF-8 input, \xC3\xA9 stays two bytes with page 0 and becomes the single byte
        // \xE9 with 1252. A character that 1252 lacks, such as U+263A, comes out as a question
        // mark.
        std::uint32_t codePage = 0;
        const char* encoding = "UTF-8";
    } kCases[] = {
        {"<a>\xC3\xA9</a>", "\xC3\xA9"},
        {"<a>\xC3\xA9</a>", "\xE9", 1252},
        {"<a>&#x263A;</a>", "?", 1252},
        {"<a>&#x1F600;&#128512;</a>", "\xF0\x9F\x98\x80\xF0\x9F\x98\x80"},
        {"<a>&#0;&#xD800;&#x110000;&#12a;&x;&amp</a>", "&#0;&#xD800;&#x110000;&#12a;&x;&"},
        // In a section, only what the input conversion wrote is a reference.
        {"<a>&lt;<![CDATA[\xC3\xA9&#233;&lt;]]></a>", "<\xC3\xA9&#233;&lt;"},
        // A broken sequence must not swallow markup.
        {"<a>\xE2\x82</a>", "\xEF\xBF\xBD"},
        {"<a>\xC0\xBC</a>", "\xEF\xBF\xBD"},
        {"<a>\x80</a>", "\x80"},
        {"\xEF\xBB\xBF<a>b</a>", "b"},
        {"<\0a\0>\0\x3D\xD8\x00\xDE\x3D\xD8<\0/\0a\0>\0"sv, "\xF0\x9F\x98\x80\xEF\xBF\xBD", 0,
         "UTF-16LE"},
        {"\xFF\xFE<\0a\0>\0b\0<\0/\0a\0>\0"sv, "b", 0, "UTF-16BE"},  // the mark swaps the order
        {"\0\0\0<\0\0\0a\0\0\0>\0\x01\xF6\0\0\0\0<\0\0\0/\0\0\0a\0\0\0>"sv, "\xF0\x9F\x98\x80", 0,
         "UTF-32BE"},
        // An instruction decides for what follows it, even in the same block.
        {"<?xml version='1.0' encoding='UTF-8'?><a>\xC3\xA9</a>", "\xE9", 1252, ""},
        {"<?xml version='1.0' encoding='ISO-8859-1'?><a>\xE9</a>", "\xE9", 1252},
        {"<?xml version='1.0' encoding='ISO-8859-1'?><a>5 \x80</a>", "5 \x80", 1252},
        {"<?xml version='1.0' encoding='ISO-8859-1'?><a>5 \x80</a>", "5 €", 65001},
        {"<?xml version='1.0' encoding='ISO-8859-1'?><a>\x80</a>", "\x80", 28591},
        // With page 0, the bytes of one-byte charsets stay as they are.
        {"<?xml version='1.0' encoding='ISO-8859-1'?><a>\xE9</a>", "\xE9"},
        {"<?xml version='1.0' encoding='windows-1250'?><a>\xB9</a>", "\xB9"},
        {"<?xml version='1.0' encoding='windows-1251'?><a>\xC6 &#233;</a>", "\xC6 é"},
        {"<?xml version='1.0' encoding='ISO-8859-2'?><a>\xB9</a>", "\xB9"},
        {"<?xml version='1.0' encoding='ISO-8859-15'?><a>\xA4</a>", "\xA4"},
        {"<?xml version='1.0' encoding='latin1'?><a>\xE9</a>", "é", 65001},
        {"<?xml version='1.0' encoding='windows-1251'?><a>\xC6 &#233;</a>", "Ж é", 65001},
        {"<?xml version='1.0' encoding='Shift_JIS'?><a>\x83\x5C\x82\xA0<b/></a>", "ソあ"},
        {"<?xml version='1.0' encoding='gb18030'?><a>\x81\x30\x81\x30\xD6\xD0</a>", "\u0080中"},
        {"<?xml version='1.0' encoding='ISO-2022-JP'?><a>b</a>", "b"},
        {"<?xml version='1.0' encoding='IBM037'?><a>b</a>", "b"},    // it cannot be true
        {"<?xml version='1.0' encoding='UTF-16LE'?><a>b</a>", "b"},  // nor can this
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.document);
        EXPECT_EQ(TextOf(c.document, c.codePage, c.encoding), c.text);
        // The same case again, one byte per Feed. The result must not depend on where the blocks
        // are cut, even inside a character, a byte order mark or the encoding name of an
        // instruction.
        EXPECT_EQ(TextOf(c.document, c.codePage, c.encoding, 1), c.text);
    }
}

TEST(XmlParserTest, WhitespaceIsKeptWhenAskedFor) {
    for (const bool preserve : {false, true}) {
        XmlParser parser;
        parser.SetBuildDOM(true);
        parser.settings.preserveWhitespace = preserve;
        // The elements a, b, c and e hold blanks alone, text with blanks around it, blanks before
        // a child and blanks after a child.
        ASSERT_EQ(parser.Feed("<r> <a>   </a> <b> x\n </b> <c>  <d/></c> <e><f/>  </e></r>"), 0);
        ASSERT_EQ(parser.Finish(true), 0);
        // The first index is the preserve flag, as false counts as 0 and true as 1. With the flag
        // on, the blanks after the child in e are its text, whereas those before the child in c
        // are still dropped.
        const char* const texts[2][4] = {{"", "x", "", ""}, {"   ", " x\n ", "", "  "}};
        for (int i = 0; i < 4; ++i) {
            // SelectChild moves the selection, so each round starts again from the root. It counts
            // children from 1, hence i + 1.
            ASSERT_EQ(parser.Select(0), 0);
            ASSERT_EQ(parser.SelectChild(i + 1), 0);
            EXPECT_STREQ(parser.GetText(), texts[preserve][i]);
        }
    }
}

// Looking at all references for every section took minutes.
TEST(XmlParserTest, ManySectionsAreReadInOnePass) {
    constexpr int kCount = 200'000;
    std::string document = "<a>";
    for (int i = 0; i < kCount; ++i) {
        // Each section adds 14 bytes of markup and content but only 2 bytes of text, so the text
        // expected below is 400,000 bytes long.
        document += "<![CDATA[\xC3\xA9]]>";
    }
    XmlParser parser;
    parser.SetBuildDOM(true);
    parser.SetEncoding("UTF-8");
    ASSERT_EQ(parser.Feed(document + "</a>"), 0);
    EXPECT_EQ(std::string_view(parser.GetText()).size(), 2U * kCount);
    // Wipe removes the document, and the parser has to take a new one afterwards without a call of
    // Reset.
    parser.Wipe();
    EXPECT_FALSE(parser.HasRoot());
    EXPECT_EQ(parser.Feed("<b/>"), 0);
}

// The XML form of EDI parses a small text for every segment.
TEST(XmlParserTest, ADocumentLeavesNothingBehind) {
    XmlParser parser;
    EventLog log(parser);
    parser.SetBuildDOM(true);
    // Stops in the middle on purpose: two elements, a namespace, an attribute, a declared encoding
    // and some text are all unfinished when Reset comes.
    ASSERT_EQ(parser.Feed("<?xml version='1.0' encoding='UTF-8'?><a xmlns='u' k='1'><b>text"), 0);
    parser.Reset();
    EXPECT_FALSE(parser.HasRoot());
    // Comparing everything from the last text event to the end also shows that Reset sends no end
    // tags or unmappings for the elements still open.
    EXPECT_EQ(log.text.substr(log.text.rfind("text|")), "text|text\n");  // it was still pending
    log.text.clear();
    ASSERT_EQ(parser.Feed("<c>\xC3\xA9</c>"), 0);
    // The empty URI after start proves that the default namespace u of the first document no
    // longer applies.
    EXPECT_EQ(log.text, "start||c|c\ntext|\xC3\xA9\nend||c|c\n");
    EXPECT_EQ(OutlineOf(parser), "{}c : \xC3\xA9\n");
}
