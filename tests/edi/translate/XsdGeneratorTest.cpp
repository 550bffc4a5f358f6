/*
 * Checks the XSD that the translator writes for its own XML, mostly by handing XSD and document to
 * xmllint and comparing its exit status. The first test runs whole messages through
 * EdiTranslatorCore, while the next three build a SchemaTransactionSet by hand and pass it to
 * Generate, to reach odd names, lengths and repeats that an ordinary schema file would hardly
 * contain. Validate works on files in a TempFolder and leaves the messages of xmllint in
 * "findings", which the assertions print on failure. The last test covers the error returns of
 * GenerateXsd and what they leave on disk.
 */
#include "edi/translate/XsdGenerator.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "TempFolder.h"
#include "edi/translate/EdiTranslatorCore.h"

namespace {

// What xmllint answers.
constexpr int kValid = 0;
// The XSD was usable and the document doesn't fit it. An XSD that xmllint can't compile ends with
// another status, so expecting this one also proves that the XSD itself is sound.
constexpr int kInvalidDocument = 3;

// Both names are relative to the folder. XMLLINT is a string literal macro, joined to the options
// at compile time.
int Validate(const TempFolder& folder, const std::string& xsd, const std::string& document) {
    const std::string command =
        XMLLINT " --noout --schema " + folder.At(xsd) + " " + folder.At(document);
    // std::system returns a wait status, from which WEXITSTATUS takes the exit code. The messages
    // arrive on stderr, and each call overwrites those of the call before.
    const int status = std::system((command + " 2> " + folder.At("findings")).c_str());
    return WEXITSTATUS(status);
}

// Takes over the set, which must be frozen before it is moved away because the pointer is null
// afterwards. The default URI holds an ampersand, so the XSD is well-formed only if the generator
// escapes it.
std::string Generate(std::unique_ptr<SchemaTransactionSet> set, const char* uri = "urn:a&b") {
    SchemaSet schemas;
    set->Freeze();
    schemas.RegisterTransactionSet(std::move(set), {});
    const std::unique_ptr<EdiStandard> standard = MakeEdiStandard(StandardId::X12);
    const XsdSettings settings{.standard = *standard, .namespaceUri = uri};
    ByteString text;
    EXPECT_EQ(XsdGenerator(settings).Generate(schemas, text), 0);
    return std::string(text.View());
}

// ISA ends by naming the separators: * between elements, > between components, ~ after segments.
// The values "Buyer <1" and "B&B" need escaping in XML, REF has a composite in one place and a
// trailing empty element in the other, and TA1 stands outside the functional group. SE counts 11
// segments, ST and SE included.
constexpr const char* kOrder =
    "ISA*00*          *00*          *ZZ*SENDER         *ZZ*RECEIVER       "
    "*260709*1200*U*00401*000000001*0*P*>~TA1*1*260709*1200*A*000~GS*PO*S1*R1*20260709*1200*1*X*"
    "004010~"
    "ST*850*0001~BEG*00*SA*PO-1**20260709~REF*DP*7**IA>1~REF*DP**B&B*~"
    "N1*BT*Buyer <1~N3*1 Long Street~PO1*1*10*EA*9.5~PID*F****Bolt~"
    "N1*ST*Shop~CTT*1~SE*11*0001~GE*1*1~IEA*1*000000001~";

// DTM has two places, up to 35 times before UNS and once after it, and QTY lists element 6060
// twice. NAD with its LOC forms a group that repeats up to 99 times.
constexpr const char* kInvoiceSchema =
    ".VER 1.6\n.INI\nA,,D 96A,UN,UN-D96A,Short\n.SETS\n"
    "INVOIC=[UNH,M][BGM,M][DTM,M,35]{:99[NAD,C][LOC,C,25]}[UNS,M][DTM,C][QTY,C][UNT,M]\n.SEGS\n"
    "BGM=[C002,C][1004,C]\nDTM=[C507,M]\nLOC=[3227,M]\nQTY=[6060,M][6060,C]\nNAD=[3035,M][C082,C]["
    "3124,C]\n"
    "UNH=[0062,M][S009,M]\nUNS=[0081,M]\nUNT=[0074,M][0062,M]\n.COMS\n"
    "C002=[1001,C]\nC082=[3039,M][1131,C][3055,C]\nC507=[2005,M][2380,C]\n"
    "S009=[0065,M][0052,M][0054,M][0051,M]\n.ELMS\n0051=AN,1,2\n0052=AN,1,3\n0054=AN,1,3\n"
    "0062=AN,1,14\n0065=AN,1,6\n0074=N,1,6\n0081=A,1,1\n1001=AN,1,3\n1004=AN,1,35\n"
    "1131=AN,2,3\n2005=AN,1,3\n2380=AN,1,35\n3035=AN,1,3\n3039=AN,1,17\n3124=AN,1,35\n"
    "3055=AN,1,3\n3227=AN,1,3\n6060=N,1,3\n";

// Holds the awkward values: ?' is a released apostrophe and doesn't end the segment, 1::9 skips a
// component, and a lone colon is a composite with nothing in it. The quantity -1.25 has five
// characters but three digits, which fits N,1,3 because sign and decimal point don't count towards
// the length of a number.
constexpr const char* kInvoice =
    "UNB+UNOA:3+S1:14+R1:14+260709:1200+REF1'UNH+1+INVOIC:D:96A:UN'BGM+380+I?'1'"
    "DTM+137:20260709'NAD+BY+1::9'LOC+7'NAD+SU++Hill & Co'NAD+DP+:+x'"
    "UNS+S'DTM+11:20260710'QTY+-1.25+2'UNT+11+1'"
    "UNZ+1+REF1'";

}  // namespace

TEST(XsdGeneratorTest, DocumentsFitTheXsdOfTheirTranslator) {
    const TempFolder folder;
    const std::string invoiceSchema = folder.Put("invoic.sef", kInvoiceSchema);
    // A rule is a tag, or a tag with a two-digit element position, then a colon and a text that
    // may be empty. "1st name" begins with a digit and holds a space, neither of which an XML name
    // allows. XSD and document come from the same translator, so both must treat each setting and
    // rule alike.
    static constexpr struct {
        StandardId standard;
        const char* setting = "UseXMLComments=0";
        const char* rule = "";
        bool useSchemaId = false;
        const char* syntax4 = nullptr;  // the start of the UNB
    } kCases[] = {
        {StandardId::X12},
        {StandardId::X12, "Namespace="},
        {StandardId::X12, "IncludeFooters=False"},
        {StandardId::X12, "Namespace=urn:orders", "BEG:Begin order", true},
        {StandardId::X12, "UseXMLComments=1", "N102:1st name"},
        {StandardId::X12, "UseXMLComments=2", "CTT:"},
        {StandardId::X12, "UseXMLComments=0", "N1:Party"},
        {StandardId::X12, "UseXMLComments=0", "N1:"},
        {StandardId::X12, "UseXMLComments=0", "REF02:"},
        {StandardId::Edifact},
        {StandardId::Edifact, "Namespace=", "", false, "UNB+UNOC:4:1+S1:14:a:b+R1+20260709"},
        {StandardId::Edifact, "IncludeFooters=False", "NAD:Party", true},
        {StandardId::Edifact, "UseXMLComments=0", "UNS01:"},  // its only element
    };
    for (const auto& c : kCases) {
        // Names the case in each failure message. A failed ASSERT ends the whole test, whereas a
        // document that doesn't validate lets the remaining cases run.
        SCOPED_TRACE(testing::Message() << c.setting << " " << c.rule);
        const bool isX12 = c.standard == StandardId::X12;
        const std::string schema = isX12 ? TEST_DATA "/edi/schemas/850.sef" : invoiceSchema;
        EdiTranslatorCore translator(c.standard);
        const char* reply = nullptr;
        ASSERT_EQ(translator.ConfigText(c.setting, reply), 0);
        ASSERT_EQ(translator.AddRenamingRule(c.rule), 0);
        ASSERT_EQ(translator.LoadSchema(schema.c_str()), 0) << translator.LastErrorText();
        translator.useSchemaId = c.useSchemaId;
        // The folder serves all cases, so from the second one on a.xsd already exists and
        // GenerateXsd would refuse to replace it.
        translator.overwrite = true;
        ASSERT_EQ(translator.GenerateXsd(folder.At("a.xsd").c_str()), 0);
        std::string input = isX12 ? kOrder : kInvoice;
        if (c.syntax4 != nullptr) {
            // Swaps everything before the time. "UNB+UNOA:3+S1:14+R1:14+260709" gives way to a
            // start with syntax version 4, longer composites and an eight-digit date, and
            // ":1200+REF1" follows as before.
            input.replace(0, input.find(":1200"), c.syntax4);
        }
        ASSERT_EQ(translator.SetInputText(input), 0);
        ASSERT_EQ(translator.Translate(), 0) << translator.LastErrorText();
        const std::string document(translator.GetOutputData().View());
        // Makes sure that the document has a transaction, so that a valid result says something
        // about more than the envelope.
        EXPECT_NE(document.find("<TX-"), std::string::npos);
        folder.Put("a.xml", document);
        EXPECT_EQ(Validate(folder, "a.xsd", "a.xml"), kValid) << folder.Content("findings");
    }
}

// Two LOC places differ in their elements, A or B, and in the greatest length of C, 1 or 3. The
// XSD has to take both segments, with C as wide as the wider place.
TEST(XsdGeneratorTest, MergedPlacesAcceptTheElementsOfEach) {
    auto set = std::make_unique<SchemaTransactionSet>();
    set->version = "00401";
    set->docType = "850";
    set->AddChild(std::make_unique<SchemaSegment>()).tag = "ST";
    for (const char* id : {"A", "B"}) {
        SchemaSegment& segment = set->AddChild(std::make_unique<SchemaSegment>());
        segment.tag = "LOC";
        segment.AddSimpleElement(id, SchemaDataType::AN, 1, 1, false);
        segment.AddSimpleElement("C", SchemaDataType::AN, 1, *id == 'A' ? 1 : 3, false);
    }
    const TempFolder folder;
    // With an element for the transaction alone.
    std::string xsd = Generate(std::move(set), "");
    // The type of the transaction is normally reached from Interchange. A top-level element of
    // that type, put in before the last closing tag, lets a short fragment be the root. The empty
    // namespace allows it to go without xmlns.
    folder.Put("a.xsd", xsd.insert(xsd.rfind("</xs:schema>"),
                                   "<xs:element name='T' type='TX-00401-850-Type'/>"));
    // Three characters fit the C of the second place, four exceed both places.
    for (const auto& [value, expected] : {std::pair{"123", kValid}, {"1234", kInvalidDocument}}) {
        folder.Put("a.xml", std::string("<T><Meta/><LOC type='Segment'><A>1</A>"
                                        "<C>1</C></LOC><LOC type='Segment'><B>1</B><C>") +
                                value + "</C></LOC></T>");
        EXPECT_EQ(Validate(folder, "a.xsd", "a.xml"), expected) << folder.Content("findings");
    }
}

TEST(XsdGeneratorTest, LinesFollowTheSchema) {
    auto set = std::make_unique<SchemaTransactionSet>();
    set->version = "00401";
    set->docType = "850";
    set->AddChild(std::make_unique<SchemaSegment>()).tag = "ST";
    SchemaSegment& segment = set->AddChild(std::make_unique<SchemaSegment>());
    // An XML name can't start with a digit or contain <, so the element becomes S1A_, while the
    // SegmentName attribute keeps the real tag in escaped form.
    segment.tag = "1A<";
    // Zero stands for no limit and comes out as unbounded.
    segment.maxOccurs = 0;
    segment.AddSimpleElement("A1", SchemaDataType::AN, 1, 35, true);
    // No least and no greatest length, so plain xs:string is enough. Unlike the optional A1, it
    // isn't nillable: an empty value already fits.
    segment.AddSimpleElement("A2", SchemaDataType::AN, 0, -1, true);
    // A greatest length below the least one counts as no limit, hence String_2_-1_Type.
    segment.AddSimpleElement("A3", SchemaDataType::AN, 2, 1, false);
    // A1 again, yet it is declared once. The repeating choice lets it occur in both positions, and
    // its length 7 lies within the 1 to 35 of the first.
    segment.AddSimpleElement("A1", SchemaDataType::AN, 7, 7, false);
    SchemaSegment& unused = set->AddChild(std::make_unique<SchemaSegment>());
    unused.tag = "XX";
    // The expected text closes the sequence directly after S1A_, which shows that XX is left out.
    unused.notUsed = true;
    const std::string text = Generate(std::move(set));

    static constexpr const char* kExpected[] = {
        "<?xml version=\"1.0\"?>\r\n"
        "<xs:schema attributeFormDefault=\"unqualified\" \r\n"
        "  elementFormDefault=\"qualified\"\r\n"
        "  xmlns:xs=\"http://www.w3.org/2001/XMLSchema\"\r\n"
        "  targetNamespace=\"urn:a&amp;b\"\r\n"
        "  xmlns=\"urn:a&amp;b\">\r\n"
        "  <xs:element name=\"Interchange\">\r\n",

        "  <xs:complexType name=\"transactionset\">\r\n"
        "    <xs:sequence>\r\n"
        "      <xs:element name=\"TX-00401-850\" type=\"TX-00401-850-Type\"/>\r\n"
        "    </xs:sequence>\r\n",

        "      <xs:element name=\"S1A_\" minOccurs=\"1\" maxOccurs=\"unbounded\">\r\n"
        "        <xs:complexType>\r\n"
        "          <xs:sequence>\r\n"
        "            <xs:choice maxOccurs=\"unbounded\">\r\n"
        "            <xs:element name=\"A1\" type=\"A1\" minOccurs=\"0\" maxOccurs=\"1\" "
        "nillable=\"true\"/>\r\n"
        "            <xs:element name=\"A2\" type=\"A2\" minOccurs=\"0\" maxOccurs=\"1\" />\r\n"
        "            <xs:element name=\"A3\" type=\"A3\" minOccurs=\"1\" maxOccurs=\"1\" />\r\n"
        "            </xs:choice>\r\n"
        "          </xs:sequence>\r\n"
        "          <xs:attribute name=\"type\" type=\"xs:string\" fixed=\"Segment\" "
        "use=\"required\"/>\r\n"
        "          <xs:attribute name=\"SegmentName\" type=\"xs:string\" fixed=\"1A&lt;\" "
        "use=\"required\"/>\r\n"
        "          <xs:attribute name=\"desc\" type=\"xs:string\"/>\r\n"
        "        </xs:complexType>\r\n"
        "      </xs:element>\r\n"
        "    </xs:sequence>\r\n",

        "  <xs:complexType name=\"A1\">\r\n"
        "    <xs:simpleContent>\r\n"
        "      <xs:extension base=\"String_1_35_Type\">\r\n"
        "        <xs:attribute name=\"desc\" type=\"xs:string\"/>\r\n"
        "      </xs:extension>\r\n"
        "    </xs:simpleContent>\r\n"
        "  </xs:complexType>\r\n"
        "  <xs:complexType name=\"A2\">\r\n"
        "    <xs:simpleContent>\r\n"
        "      <xs:extension base=\"xs:string\">\r\n",

        "  <xs:simpleType name=\"String_2_-1_Type\">\r\n"
        "    <xs:restriction base=\"xs:string\">\r\n"
        "    </xs:restriction>\r\n"
        "  </xs:simpleType>\r\n"
        "</xs:schema>",
    };
    std::size_t position = 0;
    for (const char* expected : kExpected) {
        // Each search starts at the previous match, so the pieces must appear in this order, with
        // any text between them. Line ends are compared too, as CR LF.
        position = text.find(expected, position);
        ASSERT_NE(position, std::string::npos) << expected << "\nis missing in\n" << text;
    }
}

// Sets names against each other and against the rules of XML. The document is a mere <a/>, which
// no XSD from here declares, so the expected answer is the status for an invalid document and not
// the one for a broken XSD.
TEST(XsdGeneratorTest, NoNameMakesTheXsdInvalid) {
    auto set = std::make_unique<SchemaTransactionSet>();
    set->version = "0\"1>";
    set->docType = "8 50";
    set->AddChild(std::make_unique<SchemaSegment>()).tag = "ST";
    SchemaLoop& loop = set->AddChild(std::make_unique<SchemaLoop>());
    loop.name = "A <loop/>";
    loop.minOccurs = 5;  // more than it may have
    // REF stands twice in a row, each optional and repeatable. Listed as two elements, they would
    // make the content model ambiguous, which XSD forbids.
    for (const char* tag : {"REF", "REF", "functionalgroup", "R&D"}) {
        SchemaSegment& segment = loop.AddChild(std::make_unique<SchemaSegment>());
        segment.name = segment.tag = tag;
        segment.minOccurs = 0;
        segment.maxOccurs = 9;
        // Some ids equal names that the generator gives to its own types: AN from 1 to 20 yields
        // String_1_20_Type, and version and document type above become TX-0_1_-8_50-Type once the
        // forbidden characters are underscores.
        for (const char* id :
             {"functionalgroup", "String_1_20_Type", "TX-0_1_-8_50-Type", "\"", "C1"}) {
            segment.AddSimpleElement(id, SchemaDataType::AN, 1, 20, true);
        }
        // Each contains an element with its own name.
        for (const char* id : {"C2", "transactionset"}) {
            SchemaElement& composite = segment.AddComposite(id, true);
            composite.AddComponent(SchemaDataType::AN, 1, 20, true).id = id;
            // A component without an id still needs a usable element name. The next two share C1
            // with each other and with the simple element of the segment.
            composite.AddComponent(SchemaDataType::AN, 1, 20, true).id = "";
            composite.AddComponent(SchemaDataType::AN, 1, 20, true).id = "C1";
            composite.AddComponent(SchemaDataType::AN, 1, 20, true).id = "C1";
        }
    }
    const TempFolder folder;
    folder.Put("a.xsd", Generate(std::move(set)));
    folder.Put("a.xml", "<a/>");
    EXPECT_EQ(Validate(folder, "a.xsd", "a.xml"), kInvalidDocument)
        << folder.Content("findings") << folder.Content("a.xsd");
}

TEST(XsdGeneratorTest, FailuresLeaveFilesAsTheyAre) {
    const TempFolder folder;
    const std::string path = folder.At("a.xsd");
    EdiTranslatorCore translator(StandardId::X12);
    EXPECT_EQ(translator.GenerateXsd(""), 1000);
    // Without a schema nothing may be written, not even an empty file.
    EXPECT_EQ(translator.GenerateXsd(path.c_str()), 1005);
    EXPECT_STREQ(translator.LastErrorText(), "No schema.");
    EXPECT_FALSE(std::filesystem::exists(path));
    folder.Put("a.xsd", "old");
    // Still no schema, but the existing file is reported first. The overwrite flag hasn't been set
    // here, so the old content stays.
    EXPECT_EQ(translator.GenerateXsd(path.c_str()), 304);
    EXPECT_EQ(folder.Content("a.xsd"), "old");
}
