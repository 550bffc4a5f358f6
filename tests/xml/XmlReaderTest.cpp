/*
 * Tests the reader that wraps the parser: its settings by name, its access to elements and
 * attributes, its reading of files, and the ways in which sinks and handlers take part in a parse.
 * Settings go in as text requests through ConfigText, where name=value sets and a bare name asks.
 * Accessors answer for the element chosen last by SetXPath; those that fail return a null pointer
 * and leave code and text in the reader, so the tests look at the error right after the call.
 */
#include "xml/XmlReader.h"

#include <gtest/gtest.h>

#include "TempFolder.h"
#include "xml/DelegatingXmlReader.h"

using namespace std::string_view_literals;

namespace {

// Copies the reply into a string, so the caller can keep it across further requests to the same
// reader.
std::string Query(XmlReader& reader, const char* request) {
    const char* reply = nullptr;
    EXPECT_EQ(reader.ConfigText(request, reply), 0) << request;
    return reply;
}

// Writes down what it hears, and replaces one entity.
class Listener : public EventSink {
public:
    std::string heard;
    int OnEvent(const EventType& type, std::span<EventArgument> arguments) override {
        heard += std::string(type.name) + " " + arguments[0].Text() + "\n";
        // Event types are told apart by their address, not their name. Argument 1 is the value of
        // the entity, and what is stored there goes back to the parser: the unknown &x; arrives as
        // the text event with "value".
        if (&type == &kXmlEvalEntityEvent) {
            EXPECT_EQ(arguments[1].StoreText("value"), 0);
        }
        return 99;  // doesn't count
    }
};

}  // namespace

TEST(XmlReaderTest, SettingsReachTheParser) {
    XmlReader reader;
    static constexpr struct {
        const char* name;
        const char* before;
        const char* after;
        const char* value;
    } kCases[] = {
        {"IgnoreBadElementPrefixes", "True", "False", "no"},
        {"IgnoreBadAttributePrefixes", "True", "False", "0"},
        {"IncludeUnknownPrefixes", "False", "True", "1"},
        {"KeepOriginalText", "1", "0", "false"},
        {"CacheContent", "0", "1", "true"},
        {"HTMLComments", "0", "1", "true"},
        {"ValidateLessThanSign", "1", "0", "no"},
        {"ErrorOnEmptyAttr", "False", "True", "yes"},
        {"UseEncoding", "ASCII", "UTF-16BE", "utf-16be"},
        {"CodePage", "0", "1252", "1252"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(Query(reader, c.name), c.before);
        // The cases spell their values in different ways, such as no, 0 and false, but the answer
        // has one fixed form per setting: IncludeUnknownPrefixes=1 reads back as True and
        // CacheContent=true as 1.
        Query(reader, (std::string(c.name) + "=" + c.value).c_str());
        EXPECT_EQ(Query(reader, c.name), c.after);
    }
    EXPECT_EQ(reader.Parser().settings.codePage, 1252U);
    // The settings of the loop are still in force. UTF-16BE was accepted as a value, and the
    // refusal comes only when a string is parsed.
    EXPECT_EQ(reader.ParseString("<a/>"), 306);
    EXPECT_STREQ(reader.LastErrorText(), "UTF-16 support not currently available.");
}

TEST(XmlReaderTest, ElementsAndAttributesAreReadByIndexAndName) {
    XmlReader reader;
    reader.Parser().SetBuildDOM(true);
    ASSERT_EQ(reader.ParseString("<r> <a x='1' p:Y='2'>t<b/></a></r>"), 0);
    ASSERT_EQ(reader.SetXPath("/r/a"), 0);
    EXPECT_STREQ(reader.GetAttributeName(1), "Y");
    EXPECT_STREQ(reader.GetAttributeValue(0), "1");
    // The element has two attributes, so 2 is the first index out of range.
    EXPECT_EQ(reader.GetAttributeValue(2), nullptr);
    EXPECT_EQ(reader.LastErrorCode(), 101);
    // Finds p:Y, as neither the prefix nor the case of the name has to match.
    EXPECT_STREQ(reader.GetAttribute("y"), "2");
    ByteString value;
    // A missing attribute is no failure until ErrorOnEmptyAttr is turned on below; then the same
    // call gives 107.
    EXPECT_EQ(reader.GetRequiredAttribute("z", value), 0);
    Query(reader, "ErrorOnEmptyAttr=true");
    EXPECT_EQ(reader.GetRequiredAttribute("z", value), 107);
    EXPECT_EQ(Query(reader, "XSubTree"), "<a x='1' p:Y='2'>t<b/></a>");
    EXPECT_EQ(Query(reader, "XContents"), "t<b/>");
    EXPECT_STREQ(reader.GetChildName(0), "b");
    EXPECT_EQ(reader.GetChildText(1), nullptr);
    EXPECT_EQ(reader.LastErrorCode(), 105);
    // A path without a leading slash starts from the selected element, here /r/a. The b found
    // there has no children and no attributes, which the next checks need.
    ASSERT_EQ(reader.SetXPath("b"), 0);
    EXPECT_EQ(reader.GetChildName(0), nullptr);
    EXPECT_STREQ(reader.LastErrorText(), "No elements available.");
    EXPECT_EQ(reader.GetAttributeName(0), nullptr);
    EXPECT_EQ(reader.LastErrorCode(), 102);
    EXPECT_STREQ(reader.GetContents(), "");
}

TEST(XmlReaderTest, FilesAreReadInTheirEncoding) {
    const TempFolder folder;
    static constexpr struct {
        std::string_view content;
        int code;
        const char* text;
    } kCases[] = {
        {"\xEF\xBB\xBF<a>\xC3\xA9</a>", 0, "\xE9"},
        {"<a>\xC3\xA9</a>", 0, "\xE9"},
        {"<?xml version='1.0' encoding='ISO-8859-1'?><a>\xE9</a>", 0, "\xE9"},
        {"\xFF\xFE<\0a\0>\0\xE9\0<\0/\0a\0>\0"sv, 0, "\xE9"},
        {"\0<\0?\0x\0?\0>\0<\0a\0>\0\xE9\0<\0/\0a\0>"sv, 0, "\xE9"},
        {"<a>\xC3\xA9", 206, ""},
        {"", 210, ""},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.content);
        XmlReader reader;
        reader.Parser().SetBuildDOM(true);
        // With this page the same letter from UTF-8, ISO-8859-1 and both byte orders of UTF-16 has
        // to end as the one byte \xE9.
        Query(reader, "CodePage=1252");
        EXPECT_EQ(reader.ParseFile(folder.Put("a.xml", c.content)), c.code)
            << reader.LastErrorText();
        EXPECT_STREQ(reader.Parser().GetText(), c.text);
    }
    const std::string missing = folder.At("missing.xml");
    // The system's reason and the path are added to the message for a named file; an empty path
    // gives the same code without any detail.
    for (const auto& [path, detail] :
         {std::pair{missing, " (" + missing + ": No such file or directory)"}, {"", ""}}) {
        XmlReader reader;
        EXPECT_EQ(reader.ParseFile(path), 302);
        EXPECT_EQ(reader.LastErrorText(), "Can't open file for reading." + detail);
    }
}

TEST(XmlReaderTest, SinksHearTheEventsAndHandlersMayEndTheParse) {
    XmlReader reader;
    Listener listener;
    reader.SetSink(&listener);
    EXPECT_EQ(reader.ParseString("<a>&x;</a>"), 0);
    EXPECT_EQ(listener.heard, "StartElement \nEvalEntity x\nText value\nEndElement \n");

    struct Handler : XmlParserEvents {
        int OnStartElement(const XmlName& name, bool) override { return name.local == "b" ? 7 : 0; }
    } handler;
    DelegatingXmlReader delegating(&handler);
    // The handler's 7 comes out as the result of the whole parse, although the elements were never
    // closed.
    EXPECT_EQ(delegating.ParseString("<a><b>"), 7);
}
