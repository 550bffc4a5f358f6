/*
 * Writes small documents through the XML writer and compares the complete output, down to line
 * ends and tabs. The writer keeps track of open elements and declared namespaces, so the order of
 * the calls matters: attributes belong right after StartElement, and content closes the start tag.
 * Calls out of order give 401 and bad names 402, with a text that says why.
 */
#include "xml/XmlWriter.h"

#include <gtest/gtest.h>

#include "TempFolder.h"

namespace {

class XmlWriterTest : public testing::Test {
protected:
    void SetUp() override {
        const char* reply = nullptr;
        // Single quotes keep the expected strings free of backslashes. A double quote inside a
        // value is written as &quot; all the same.
        ASSERT_EQ(writer.ConfigText("QuoteChar='", reply), 0);
    }
    XmlWriter writer;
};

}  // namespace

TEST_F(XmlWriterTest, TagsAreIndentedAndTextsEscaped) {
    EXPECT_EQ(writer.WriteXmlDeclaration("1.0", true, true), 0);
    EXPECT_EQ(writer.StartElement("r"), 0);
    EXPECT_EQ(writer.WriteAttribute("a", {}, "x<y\""), 0);
    EXPECT_EQ(writer.WriteIntAttribute("n", {}, -1), 0);
    EXPECT_EQ(writer.StartElement("c"), 0);
    EXPECT_EQ(writer.EndElement(), 0);
    EXPECT_EQ(writer.WriteElement("t", {}, "a&b"), 0);
    EXPECT_EQ(writer.WriteComment("note"), 0);
    EXPECT_EQ(writer.StartElement("d"), 0);
    // This text would end the section early, so it is spread over two: the first holds ]] and the
    // second holds >.
    EXPECT_EQ(writer.WriteCData("]]>"), 0);
    EXPECT_EQ(writer.EndAllElements(), 0);
    EXPECT_EQ(writer.GetOutput(),
              "<?xml version='1.0' encoding='utf-8' standalone='yes'?>\r\n"
              "<r a='x&lt;y&quot;' n='-1'>\r\n\t<c />\r\n\t<t>a&amp;b</t>\r\n\t<!-- note -->\r\n"
              "\t<d><![CDATA[]]]]><![CDATA[>]]></d>\r\n</r>");
}

TEST_F(XmlWriterTest, NamespacesAreDeclaredOnce) {
    EXPECT_EQ(writer.StartElement("p:r", "u"), 0);
    EXPECT_EQ(writer.WriteAttribute("q:a", "w", "1"), 0);
    EXPECT_EQ(writer.WriteAttribute("xml:lang", "x", "en"), 0);
    EXPECT_EQ(writer.WriteAttribute("xmlns:s", {}, "t"), 0);
    // The prefix p already stands for u on the open parent, so this start tag gets no declaration.
    // The declarations of the root follow its attributes in the output, and xml:lang gets none
    // whatever URI is passed.
    EXPECT_EQ(writer.StartElement("p:c", "u"), 0);
    EXPECT_EQ(writer.EndElement(), 0);
    EXPECT_EQ(writer.StartElement("c", "v"), 0);
    EXPECT_EQ(writer.EndAllElements(), 0);
    EXPECT_EQ(writer.GetOutput(),
              "<p:r q:a='1' xml:lang='en' xmlns:p='u' xmlns:q='w' xmlns:s='t'>\r\n"
              "\t<p:c />\r\n\t<c xmlns='v' />\r\n</p:r>");

    // A namespace without prefix holds for the elements inside.
    writer.ResetState();
    EXPECT_EQ(writer.StartElement("r", "u"), 0);
    EXPECT_EQ(writer.WriteElement("a", "u", {}), 0);
    // Without a namespace of its own, b would fall into u, the default of its parent. The writer
    // has to add xmlns='' to keep it out.
    EXPECT_EQ(writer.WriteElement("b", {}, {}), 0);
    EXPECT_EQ(writer.EndAllElements(), 0);
    EXPECT_EQ(writer.GetOutput(), "<r xmlns='u'>\r\n\t<a />\r\n\t<b xmlns='' />\r\n</r>");
}

TEST_F(XmlWriterTest, CallsOutOfOrderAndBadNamesFail) {
    EXPECT_EQ(writer.EndElement(), 401);
    EXPECT_STREQ(writer.LastErrorText(), "No elements are currently open.");
    EXPECT_EQ(writer.WriteText("t"), 401);
    EXPECT_STREQ(writer.LastErrorText(), "Can't write content text here.");
    for (const char* name : {"", "1a", ":a", "a:", "a b", "a:b:c"}) {
        EXPECT_EQ(writer.StartElement(name), 402) << name;
    }
    // The loop ends with a:b:c, so that is the name in the text. The refused names opened no
    // element.
    EXPECT_STREQ(writer.LastErrorText(), "Invalid XML name: \"a:b:c\".");
    EXPECT_EQ(writer.StartElement("p:a.b-c_1", "u"), 0);
    // The start tag of the element has bound p to u, and one tag can't give a prefix two meanings.
    EXPECT_EQ(writer.WriteAttribute("p:a", "w", ""), 401);
    EXPECT_STREQ(writer.LastErrorText(),
                 "The prefix \"p\" cannot be mapped to namespace \"w\" because it has already been "
                 "mapped to \"u\".");
    // Text ends the start tag, which is why the attribute after it comes too late.
    EXPECT_EQ(writer.WriteText("t"), 0);
    EXPECT_EQ(writer.WriteAttribute("a", {}, ""), 401);
    EXPECT_STREQ(writer.LastErrorText(), "Attributes cannot be written at this time.");
    EXPECT_EQ(writer.EndElement(), 0);
    EXPECT_EQ(writer.WriteXmlDeclaration("1.0", false, false), 401);
}

TEST_F(XmlWriterTest, AFileTakesTheOutput) {
    const TempFolder folder;
    ASSERT_EQ(writer.SetOutputFile(folder.At("a.xml").c_str()), 0);
    EXPECT_EQ(writer.WriteElement("a", {}, "t"), 0);
    EXPECT_EQ(writer.EndAllElements(), 0);
    EXPECT_EQ(folder.Content("a.xml"), "<a>t</a>");
    EXPECT_EQ(writer.GetOutput(), "");

    ASSERT_EQ(writer.SetOutputFile(folder.At("missing/a.xml").c_str()), 0);
    // Naming a file in a missing folder succeeded above, so the failure shows with the first
    // write.
    EXPECT_EQ(writer.StartElement("a"), kFileCannotCreate);
}
