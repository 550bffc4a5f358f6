// XML configurations with their ".segment" and ".codelist" files.
#include <gtest/gtest.h>

#include "edi/LoadedSchema.h"

namespace {

// The blanks and the line break around the Release are deliberate: " 4010\n" has to come out as
// 00401, so the text is trimmed before the version is formed. The agency is in lower case and
// still gives X12.
constexpr const char* kX12Meta =
    "<Meta><Version>4010</Version><Release> 4010\n</Release><Agency>x12</Agency>"
    "<MessageType>850</MessageType></Meta>";

// Gives each test its own folder and one call that writes a complete set of three files, so a test
// states just the part it is about. An argument left out gives an empty Config element, or the
// usual Meta.
class ConfigSchemaTest : public testing::Test {
protected:
    // The main file includes both others, whose names are written in another case.
    LoadedSchema Load(const std::string& message, const std::string& segments = "",
                      const std::string& codes = "", const std::string& meta = kX12Meta) {
        folder_.Put("x.Segment", "<Config>" + segments + "</Config>");
        folder_.Put("X.codelist", "<Config>" + codes + "</Config>");
        // No none.txt is ever written, yet the loads below expect code 0, so an include with such
        // an extension has to be passed over. A .segment file that is missing does fail, as the
        // last test shows. Element and attribute names are mixed in case here for the same reason
        // as the file names.
        return LoadedSchema(
            folder_.Put("a.config", "<Config>" + meta +
                                        "<Include href='X.SEGMENT'/><include HREF='X.CodeList'/>"
                                        "<Include href='none.txt'/><Group name='MESSAGE_850'>" +
                                        message + "</Group></Config>"));
    }

    TempFolder folder_;
};

TEST_F(ConfigSchemaTest, MetaNamesTheDocument) {
    // X12 versions come out with five digits: 4010 gives 00401, 005011 gives 00501 and 600 gives
    // 00600. For EDIFACT the Version and the Release are joined, D and 96A to D96A. MessageType
    // may be absent, which leaves the type empty and the description ending in a blank.
    static constexpr struct {
        const char *meta, *described;
    } kCases[] = {
        {kX12Meta, "X12 00401 850"},
        {"<meta><release>005011</release><agency>X12</agency></meta>", "X12 00501 "},
        {"<Meta><Release>600</Release><Agency>X12</Agency></Meta>", "X12 00600 "},
        {"<Meta><Agency>EDIFACT</Agency><Version>D</Version><Release>96A</Release>"
         "<MessageType>ORDERS</MessageType></Meta>",
         "EFACT D96A ORDERS"},
    };
    for (const auto& c : kCases) {
        const LoadedSchema schema = Load("", "", "", c.meta);
        ASSERT_EQ(schema.code, 0) << schema.error;
        const SchemaTransactionSet& set = *schema.sets[0];
        EXPECT_EQ(set.specName + " " + set.version + " " + set.docType, c.described);
    }
    // Without a Release there is no version to form, so the load is refused; a missing MessageType
    // alone is not an error.
    const LoadedSchema schema = Load("", "", "", "<Meta><Agency>X12</Agency></Meta>");
    EXPECT_EQ(schema.code, 1044);
    EXPECT_EQ(schema.error, "Schema file is missing required information in the <Meta> element.");
}

TEST_F(ConfigSchemaTest, GroupsGiveLoopsWithUniqueNames) {
    // A loop is named after the first segment inside it, however deep, not after the group: the
    // nested pair gives N1Loop2 and N1Loop3 around the same N1. Other makes no node, so its DTM
    // lands in the loop around it as DTM_2. The group x next to the Meta lies outside MESSAGE_850
    // and adds nothing. DTM and N1 have no definition, which is allowed.
    const LoadedSchema schema = Load(
        "<Segment ref='DTM'/><Group name='x' minOccurs='0' maxOccurs='Unbounded'>"
        "<Segment name='N1' ref='N1a'/><Other><segment ref='DTM' maxOccurs='3'/></Other>"
        "</Group><Group><Group><Segment ref='N1'/></Group></Group>",
        "<Segment name='N1a' info='party'/>", "",
        std::string(kX12Meta) + "<Group name='x'><Segment ref='A'/></Group>");
    ASSERT_EQ(schema.code, 0) << schema.error;
    EXPECT_EQ(DescribeNodes(*schema.sets[0]),
              "DTM[1,1] N1Loop1[0,-1]{ N1a[1,1] DTM_2[1,3] } "
              "N1Loop2[1,1]{ N1Loop3[1,1]{ N1[1,1] } }");
    // The ref picks the definition and names the node, while the name gives the tag that stands in
    // the document.
    EXPECT_EQ(schema.Segment("N1Loop1/N1a").tag, "N1");
    EXPECT_EQ(schema.Segment("N1Loop1/N1a").notes, "party");
}

TEST_F(ConfigSchemaTest, SegmentsReferToDefinitions) {
    // Without a type, a definition means AN[0,1]. mergedEntries='2' turns one entry into two
    // elements, the second optional, named by parent and position: A02 and A03 in a segment, C101
    // and C102 in the composite C1. The second case uses definition 1 ahead of the place where it
    // stands, so references can be resolved only once the definitions are known.
    static constexpr struct {
        const char *definitions, *elements;
    } kCases[] = {
        {"<Data name='1' type='Decimal' minLength='2' maxLength='9'/><Data name='2'/>"
         "<Segment name='A'><Data ref='1'/><Data ref='2' nodeName='A02' minOccurs='0'/></Segment>",
         "1:N[2,9] A02:AN[0,1]?"},
        {"<Segment name='A'><Data ref='1'/><Data ref='1' mergedEntries='2'/><Data type='date'/>"
         "</Segment><Data name='1' type='time'/>",
         "1:TM[0,1] A02:TM[0,1] A03:TM[0,1]? :DT[0,1]"},
        {"<Data name='1'/><Composite name='C1'><Data ref='1' mergedEntries='2'/><Data/>"
         "<Data ref='none'/><Data ref='1'/></Composite>"
         "<Segment name='A'><Composite ref='C1' maxOccurs='5'/></Segment>",
         "C1:(C101:AN[0,1] C102:AN[0,1]? :None[0,-1])*5"},
        // What has no place is ignored, and a definition may stand inside another one.
        {"<Data/><Composite><Data/></Composite><Segment name='A'><Segment name='B'/>"
         "<Data name='1'/><Data ref='1'/></Segment>",
         "1:AN[0,1]"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.definitions);
        const LoadedSchema schema = Load("<Segment ref='A'/>", c.definitions);
        ASSERT_EQ(schema.code, 0) << schema.error;
        EXPECT_EQ(DescribeElements(schema.Segment("A").Elements()), c.elements);
    }
}

TEST_F(ConfigSchemaTest, CodeListsBelongToDataDefinitions) {
    // The Field is matched with the name of the definition, 353, and not with the nodeName A01 of
    // its use. The value "lost" stands outside a Field and so belongs to no list.
    const LoadedSchema schema =
        Load("<Segment ref='A'/>",
             "<Data name='353' info='A &amp; B'/><Segment name='A'><Data ref='353' nodeName='A01'/>"
             "</Segment>",
             "<Value Code='lost'/><Field Name='353'><Value Code='00'/><value code='01'/></Field>");
    ASSERT_EQ(schema.code, 0) << schema.error;
    EXPECT_EQ(DescribeCodes(schema.Segment("A").Elements().at(0)), "00 01");
    EXPECT_EQ(schema.Segment("A").Elements().at(0).description, "A & B");
}

TEST_F(ConfigSchemaTest, BadFilesFailWithTheirReason) {
    std::string deep;
    // The groups are properly closed, so the XML itself is well formed and only the limit on depth
    // can refuse it.
    for (int i = 0; i < 120; ++i) {
        deep += "<Group>";
    }
    for (int i = 0; i < 120; ++i) {
        deep += "</Group>";
    }
    // The huge mergedEntries must be refused by its size, not by trying to make two thousand
    // million elements. In the last case the closing Config meets an open Data, and the XML error
    // keeps its own code, 201, instead of 1044.
    const struct {
        std::string message, segments;
        int code;
        const char* error;
    } kCases[] = {
        {"<Segment ref='A'/>", "<Segment name='A'><Data ref='9'/></Segment>", 1044,
         "Could not find element 9"},
        {"<Segment ref='A'/>", "<Segment name='A'><Data mergedEntries='2000000000'/></Segment>",
         1044, "The schema is too large."},
        {deep, "", 1044, "The schema is nested too deeply."},
        {"", "<Data>", 201, "Unbalanced element tag: Config"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.error);
        const LoadedSchema schema = Load(c.message, c.segments);
        EXPECT_EQ(schema.code, c.code);
        EXPECT_EQ(schema.error, c.error);
    }
    // The include is followed although the root is not called Config, and the message names the
    // included file, not the main one.
    const LoadedSchema missing(folder_.Put("b.config", "<a><Include href='b.segment'/></a>"));
    EXPECT_EQ(missing.code, 302);
    EXPECT_EQ(missing.error, "Can't open file for reading. (" + folder_.At("b.segment") +
                                 ": No such file or directory)");
}

}  // namespace
