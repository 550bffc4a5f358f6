#include <gtest/gtest.h>

#include "TempFolder.h"
#include "XmlTestTools.h"
#include "xml/XmlReader.h"
#include "xml/XmlRecords.h"

using namespace std::string_view_literals;

namespace {

constexpr const char* kDocument =
    "<r xmlns:p='u'><a/><a k='1' l='x'>t</a><p:b><c>v</c></p:b><a k='2'/></r>";

class XmlDocumentTest : public testing::Test {
protected:
    void SetUp() override {
        reader.Parser().SetBuildDOM(true);
        ASSERT_EQ(reader.ParseString(kDocument), 0);
    }

    XmlReader reader;
    XmlParser& document = reader.Parser();
};

}  // namespace

TEST_F(XmlDocumentTest, PathsSelectElements) {
    static constexpr struct {
        const char* path;
        int code;
        const char* xpath;
        const char* attribute = nullptr;  // the first one of the element that was found
    } kCases[] = {
        {"/r/a[2]", 0, "/r/a[2]", "1"},
        {"/r/a[@k='1']", 0, "/r/a", "1"},
        {"/r/a[@k=\"2\"]", 0, "/r/a", "2"},
        {"/r/a[@k]", 0, "/r/a", "1"},
        {"/r/[3]", 0, "/r/[3]"},
        {"/r/[last()]", 0, "/r/[4]", "2"},
        {"/r/[last()-2]", 0, "/r/[2]", "1"},
        {"/r/a/..", 0, "/r"},
        {"/r/p:b/c/../../a[2]", 0, "/r/a[2]", "1"},
        {"/r/a/..//r/b", 0, "/r/p:b"},
        {"/r/ub[2]", 0, "/r/p:b[2]"},  // URI and name: the position does not count
        {"/[1]/b", 0, "/r/p:b"},
        {"/[last()]/b/", 0, "/r/p:b"},
        {"", 0, ""},
        {"/r[2]", 207, ""},
        {"/..", 207, ""},
        {"/", 207, ""},
        {"/r/.", 207, "/r"},
        {"/r/[0]", 207, "/r"},
        {"/r/[5]", 207, "/r"},
        {"/r/[last()+1]", 207, "/r"},
        {"/r/[99999999999]", 207, "/r"},
        {"/r/a[", 207, "/r"},
        {"/r/a/x", 208, "/r/a"},
        {"/r/../a", 208, "/r"},
        {"/x/a", 209, ""},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.path);
        EXPECT_EQ(reader.SetXPath(c.path), c.code);
        EXPECT_STREQ(c.path[0] == 0 ? "" : document.XPath(), c.xpath);
        if (c.attribute != nullptr) {
            EXPECT_STREQ(document.GetAttributeValue(0), c.attribute);
        }
    }
    EXPECT_EQ(reader.SetXPath("/r/a[2]"), 0);
    EXPECT_TRUE(reader.HasXPath("../b"));
    EXPECT_FALSE(reader.HasXPath("b"));
    EXPECT_FALSE(reader.HasXPath(""));
    EXPECT_STREQ(document.XPath(), "/r/a[2]");
    EXPECT_STREQ(document.GetText(), "t");
}

TEST_F(XmlDocumentTest, OffsetsSelectOnlyElements) {
    int elements = 0;
    for (int offset = 1; offset < 460; ++offset) {  // the block is a little longer
        elements += document.SelectXPath("*" + std::to_string(offset)) == 0 ? 1 : 0;
    }
    EXPECT_EQ(elements, 6);
    EXPECT_EQ(document.SelectXPath("*100000"), 0);
    EXPECT_EQ(document.SelectXPath("*"), 207);
    EXPECT_EQ(document.SelectXPath("*0"), 0);
    EXPECT_STREQ(document.GetLocalName(), "r");
    // The root follows the empty namespace and its own.
    EXPECT_EQ(document.SelectXPath("*32"), 0);
    EXPECT_STREQ(document.GetLocalName(), "r");
}

TEST(XmlOpenDocumentTest, TheInnermostOpenElementIsFound) {
    XmlReader reader;
    EXPECT_EQ(reader.SetXPath("/a"), 210);
    reader.Parser().SetBuildDOM(true);
    ASSERT_EQ(reader.ParseString("<a><b><c/><d/>"), 0);
    ASSERT_EQ(reader.SetXPath("/[lastUnclosed()]"), 0);
    EXPECT_STREQ(reader.Parser().GetLocalName(), "b");
    EXPECT_EQ(reader.SetXPath("[2]"), 0);
    EXPECT_STREQ(reader.Parser().GetLocalName(), "d");
    EXPECT_EQ(reader.SetXPath("../[1]"), 0);
    EXPECT_STREQ(reader.Parser().GetLocalName(), "c");
}

TEST_F(XmlDocumentTest, NodesAreWalkedSideBySide) {
    ASSERT_EQ(reader.SetXPath("/r"), 0);
    const XmlNodeRef root(document);
    XmlNodeRef child;
    XmlNodeRef value;
    ASSERT_EQ(root.FirstChild(child), 0);
    ASSERT_EQ(root.SelectPath("b/c", value), 0);
    EXPECT_STREQ(document.GetText(), "v");
    ASSERT_EQ(child.NextSibling(child), 0);
    EXPECT_EQ(child.GetAttributeCount(), 2);
    EXPECT_STREQ(child.GetAttributeName(1), "l");
    EXPECT_EQ(child.FirstChild(value), 207);
    EXPECT_EQ(root.SelectPath("b/x", value), 208);

    ASSERT_EQ(root.RemoveChild(child), 0);
    EXPECT_EQ(OutlineOf(document), "{}r : \n{}a : \n{u}b : \n{}c : v\n{}a k=2 : \n");
    ASSERT_EQ(root.Select(), 0);
    ASSERT_EQ(document.RemoveChildren(0), 0);
    EXPECT_EQ(OutlineOf(document), "{}r : \n");
}

TEST_F(XmlDocumentTest, AFileGivesTheSameDocument) {
    const TempFolder folder;
    ASSERT_EQ(reader.WriteDomFile(folder.At("a.dom")), 0);
    XmlReader loaded;
    ASSERT_EQ(loaded.LoadDomFile(folder.At("a.dom")), 0);
    EXPECT_EQ(OutlineOf(loaded.Parser()), OutlineOf(document));
    EXPECT_EQ(loaded.GetSubTree(), nullptr);  // its input is gone
    EXPECT_EQ(loaded.LastErrorCode(), 214);

    ASSERT_EQ(loaded.WriteDomFile(folder.At("b.dom")), 0);
    EXPECT_EQ(folder.Content("a.dom"), folder.Content("b.dom"));
}

TEST_F(XmlDocumentTest, DamagedFilesNeverLeadAstray) {
    const TempFolder folder;
    ASSERT_EQ(reader.WriteDomFile(folder.At("a.dom")), 0);
    std::string content = folder.Content("a.dom");
    XmlReader loaded;
    std::size_t refused = 0;
    const auto load = [&](std::string_view bytes) {
        const int code = loaded.LoadDomFile(folder.Put("a.dom", bytes));
        EXPECT_TRUE(code == 0 || code == -1 || code == -2) << code;
        refused += code == 0 ? 0 : 1;
        EXPECT_LT(OutlineOf(loaded.Parser(), 10000).size(), 10000U);
        (void)loaded.Parser().SelectXPath("/r/[2]/../p:b/c");
    };
    for (std::size_t i = 0; i < content.size(); ++i) {
        const char byte = content[i];
        for (const int change : {1, 4, 16, 0x80, 0xFF}) {
            content[i] = static_cast<char>(byte ^ change);
            load(content);
        }
        content[i] = byte;
        load(std::string_view(content).substr(0, i));
    }
    EXPECT_GT(refused, content.size());
    EXPECT_EQ(loaded.LoadDomFile(folder.Put("a.dom", "\x07\x01\0\0\0\0"sv)), 0);
    EXPECT_EQ(loaded.SetXPath("/r"), 210);
}

TEST_F(XmlDocumentTest, AFileHasNoMoreAttributesThanTheParserAccepts) {
    std::string attributes;
    for (int i = 100; i < 356; ++i) {
        attributes += " a" + std::to_string(i) + "=''";
    }
    XmlReader written;
    written.Parser().SetBuildDOM(true);
    ASSERT_EQ(written.ParseString(("<r" + attributes + "/>").c_str()), 0);
    const TempFolder folder;
    ASSERT_EQ(written.WriteDomFile(folder.At("a.dom")), 0);
    XmlReader loaded;
    ASSERT_EQ(loaded.LoadDomFile(folder.At("a.dom")), 0);

    // One more: a copy of the last record, which the element counts.
    std::string content = folder.Content("a.dom");
    constexpr std::size_t kHeader = 6;
    const std::size_t last = content.rfind("a355") - xml::kAttributeName;
    ASSERT_EQ(content[last], xml::kAttributeKind);
    content += content.substr(last);
    const std::size_t root = kHeader + xml::LoadNumber(content.data() + 2);
    xml::StoreNumber(content.data() + root + xml::kAttributeCount, 257);
    EXPECT_EQ(loaded.LoadDomFile(folder.Put("a.dom", content)), -2);
}
