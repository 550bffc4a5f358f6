/*
 * Checks how XSD text becomes the same kind of schema that SEF files give. The helpers Xsd,
 * Segment and Annotation assemble a document from fragments, Load writes it to a temporary folder
 * and reads it back, and the Describe functions reduce the result to one line. The tests go from
 * loops and references through field types and rules to settings, and end with documents that must
 * fail with a given code and message.
 */
#include <gtest/gtest.h>

#include "edi/LoadedSchema.h"
#include "edi/XsdText.h"

namespace {

LoadedSchema Load(const std::string& xsd, const SchemaSettings& settings = {}) {
    const TempFolder folder;
    return LoadedSchema(folder.Put("a.xsd", xsd), 0, settings);
}

TEST(XsdSchemaTest, LoopsSegmentsAndReferences) {
    // The xs:choice leaves no node behind. N3 is declared once and referenced twice, and the
    // bounds come from each reference: maxOccurs='9' on the declaration has no effect, so the
    // nodes are N3[0,1] and N3[1,4].
    const LoadedSchema schema =
        Load(Xsd("<xs:choice><xs:element name='XX'/></xs:choice>" +
                     Segment("name='BEG_Start'", "", Annotation("<recordInfo notes='first'/>")) +
                     Segment("name='N1Loop1' minOccurs='0' maxOccurs='unbounded'",
                             Segment("name='N1'", "") + "<xs:element ref='N3' minOccurs='0'/>") +
                     "<xs:element ref='N3' maxOccurs='4'>" +
                     Annotation("<fieldInfo notes='here'/>") + "</xs:element>",
                 Segment("name='N3' maxOccurs='9'", "", Annotation("<recordInfo notes='all'/>"))));
    ASSERT_EQ(schema.code, 0) << schema.error;
    EXPECT_EQ(schema.sets[0]->name, "T");
    EXPECT_EQ(schema.sets[0]->version + schema.sets[0]->docType, "00401850");
    EXPECT_EQ(DescribeNodes(*schema.sets[0]),
              "BEG_Start[1,1] N1Loop1[0,-1]{ N1[1,1] N3[0,1] } N3[1,4]");
    // The tag is the part of the name before the underscore.
    EXPECT_EQ(schema.Segment("BEG_Start").tag, "BEG");
    EXPECT_EQ(schema.Segment("BEG_Start").notes, "first");
    // Without notes of its own a reference shows those of the declaration; the fieldInfo on the
    // second reference replaces them.
    EXPECT_EQ(schema.Segment("N1Loop1/N3").notes, "all");
    EXPECT_EQ(schema.Segment("N3").notes, "here");
}

TEST(XsdSchemaTest, FieldsAndTheirTypes) {
    const std::string inlineType =
        "<xs:simpleType><xs:restriction base='xs:string'><xs:minLength value='3'/></xs:restriction>"
        "</xs:simpleType>";
    // A field can have a named type, an inline type, a reference or children of its own, which
    // make it a composite as in BEG05. STD_Info gives BEG03 the type AN although its base is
    // xs:string, and with no maxLength its upper bound is -1. Shared stays required: minOccurs='0'
    // on the declaration does not count, only what the reference says.
    const LoadedSchema schema = Load(
        Xsd(Segment("name='BEG'",
                    "<xs:element name='BEG01' type='X12_ID_2'/>"
                    "<xs:element name='BEG02' type='C1' minOccurs='0'/><xs:element name='BEG03'>" +
                        Annotation("<STD_Info DataType='AN'/>") + inlineType +
                        "</xs:element><xs:element ref='Shared' maxOccurs='3'/>" +
                        Segment("name='BEG05'", "<xs:element name='a' type='X12_ID_2'/>")),
            kTypes + "<xs:element name='Shared' type='X12_ID_2' minOccurs='0'>" +
                Annotation("<fieldInfo notes='text'/>") + "</xs:element>"));
    ASSERT_EQ(schema.code, 0) << schema.error;
    const SchemaSegment& segment = schema.Segment("BEG");
    EXPECT_EQ(DescribeElements(segment.Elements()),
              "BEG01:ID[0,2] BEG02:(C101:ID[0,2] C102:ID[0,2]?)? BEG03:AN[3,-1] Shared:ID[0,2]*3 "
              "BEG05:(a:ID[0,2])");
    EXPECT_EQ(DescribeCodes(segment.Elements().at(0)), "00 01");
    EXPECT_EQ(segment.Elements().at(3).description, "text");
}

TEST(XsdSchemaTest, RestrictionsAsPublishedSchemasWriteThem) {
    // The data type is read from the base name, after dropping a namespace prefix such as ns0 and
    // the name of the standard. A length sets both bounds, and a missing facet leaves 0 or -1.
    static constexpr struct {
        const char *base, *facets, *element;
    } kCases[] = {
        {"X12_ID", "<xs:length value='2'/>", "E:ID[2,2]"},
        {"EDIFACT_N", "<xs:minLength value='1'/><xs:maxLength value='15'/>", "E:N[1,15]"},
        {"ns0:EDIFACT_N", "", "E:N[0,-1]"},
        {"EDIFACT_AN", "", "E:AN[0,-1]"},
        {"EDIFACT_A", "", "E:A[0,-1]"},
    };
    for (const auto& c : kCases) {
        const LoadedSchema schema = Load(Xsd(Segment(
            "name='QTY'", "<xs:element name='E'>" + Annotation("") +
                              "<xs:simpleType><xs:restriction base='" + c.base + "'>" + c.facets +
                              "</xs:restriction></xs:simpleType></xs:element>")));
        EXPECT_EQ(DescribeElements(schema.Segment("QTY").Elements()), c.element) << c.base;
    }
}

TEST(XsdSchemaTest, RulesUnderBothSpellings) {
    // Kinds have the numbers that the SEF rules get, 2 for paired and 5 for D5. A qualifier takes
    // the place of subjects, Subject may start with either case, and an unknown kind is kept as
    // 0() instead of failing the load. Segments and composites carry the same annotation here and
    // must give the same rules.
    const std::string rules =
        "<recordInfo><Rule subjects='X12ConditionDesignatorX_Paired'><Subject name='a'/>"
        "<subject name='b'/></Rule><Rule subjects='EFACT_DependencyNote_D5x' qualifier='q'/>"
        "<Rule subjects='other'/></recordInfo>";
    for (const char* spelling : {"appinfo", "appInfo"}) {
        SCOPED_TRACE(spelling);
        const std::string annotation = Annotation(rules, spelling);
        const LoadedSchema schema =
            Load(Xsd(Segment("name='N1'",
                             "<xs:element name='N101' type='C1'>" + annotation + "</xs:element>",
                             annotation),
                     kTypes));
        EXPECT_EQ(DescribeRules(schema.Segment("N1").rules), "2(a b) 5(q) 0()");
        EXPECT_EQ(DescribeRules(schema.Segment("N1").Elements().at(0).rules), "2(a b) 5(q) 0()");
    }
}

TEST(XsdSchemaTest, SettingsAndNamesReplaceWhatTheFileLacks) {
    const std::string loop = Segment("name='N1Loop1'", "<xs:element name='a' type='C1'/>");
    const std::string set = Segment("name='X12_00401_850_2'", "");
    // No document type is given here, so 850 has to come out of the root name X12_00401_850_2.
    const LoadedSchema typed =
        Load(Xsd("", set, "standards_version='00401' root_reference='X12_00401_850_2'"));
    ASSERT_EQ(typed.code, 0) << typed.error;
    EXPECT_EQ(typed.sets[0]->docType, "850");

    SchemaSettings settings;
    // This replaces the word that marks a loop, so N1Loop1 is read as a segment below and keeps
    // its whole name as its tag.
    settings.xsdLoopIdentifier = ByteString("Group");
    settings.xsdRootElement = ByteString("R");
    const LoadedSchema schema =
        Load("<schema>" + Segment("name='R'", loop) + kTypes + "</schema>", settings);
    ASSERT_EQ(schema.code, 0) << schema.error;
    // Joining the three strings shows that version and document type are empty.
    EXPECT_EQ(schema.sets[0]->name + schema.sets[0]->version + schema.sets[0]->docType, "R");
    EXPECT_EQ(schema.Segment("N1Loop1").tag, "N1Loop1");
}

TEST(XsdSchemaTest, BadSchemasFailWithTheirReason) {
    const std::string rootError =
        ". Failed to find transaction set root element, try config 'XsdRootElement'";
    const std::string field = "<xs:element name='A1' ";
    std::string manyLoops;  // 2 to the power of 40 segments
    for (int i = 0; i < 40; ++i) {
        const std::string next = "<xs:element ref='Loop" + std::to_string(i + 1) + "'/>";
        manyLoops += Segment("name='Loop" + std::to_string(i) + "'", next + next);
    }
    // An element with Loop in its name must have a complex type, or the load fails with 1099;
    // other names without a usable type or target give 208. Endless references end at the depth
    // limit. The doubling loops are only 40 levels deep, so it is the size limit that has to stop
    // them.
    const struct {
        std::string xsd;
        int code;
        std::string error;
    } kCases[] = {
        {"<a><b></a>", 201, "Unbalanced element tag: a"},
        {"<a/>", 207,
         "Invalid XPath: /xs:schema/xs:annotation/xs:appinfo/schemaInfo[@standard='EDI']" +
             rootError},
        {Xsd("", "", "root_reference='none'"), 208, "No such child."},
        {Xsd("<xs:element name='Loop'/>"), 1099, "Complex Types was not found."},
        {Xsd("<xs:element name='A'/>"), 208, "No such child."},
        {Xsd("<xs:element ref='A'/>"), 208, "No such child."},
        {Xsd(Segment("name='A'", field + "type='xs:string'/>")), 208, "No such child."},
        {Xsd(Segment("name='A'", field + "/>")), 208, "No such child."},
        // References that lead back to themselves, and those that double at every step
        {Xsd("<xs:element ref='Loop'/>", Segment("name='Loop'", "<xs:element ref='Loop'/>")), 1044,
         "The schema is nested too deeply."},
        {Xsd(Segment("name='A'", "<xs:element ref='f'/>"), "<xs:element name='f' ref='f'/>"), 1044,
         "The schema is nested too deeply."},
        {Xsd(Segment("name='A'", field + "type='C'/>"),
             "<xs:complexType name='C'><xs:sequence><xs:element name='x' type='C'/></xs:sequence>"
             "</xs:complexType>"),
         1044, "The schema is nested too deeply."},
        {Xsd("<xs:element ref='Loop0'/>", manyLoops + Segment("name='Loop40'", "")), 1044,
         "The schema is too large."},
    };
    for (const auto& c : kCases) {
        // The case with 40 loops would otherwise fill the trace with its whole text.
        SCOPED_TRACE(c.xsd.substr(0, 600));
        const LoadedSchema schema = Load(c.xsd);
        EXPECT_EQ(schema.code, c.code);
        EXPECT_EQ(schema.error, c.error);
    }
    SchemaSettings settings;
    settings.xsdRootElement = ByteString("R");
    // With a root configured, the search goes by that name and the schemaInfo annotation is not
    // asked for, as the path in the message shows.
    EXPECT_EQ(Load(Xsd(""), settings).error,
              "Invalid XPath: /schema/element[@name='R']" + rootError);
}

}  // namespace
