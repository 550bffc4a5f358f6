/*
 * Checks that a schema compiled from an XSD tells the same as its source, and that compiled files
 * which are unusual or damaged either load or fail in an orderly way. A compiled file is a saved
 * XML document tree, so the tests make one either with the compiler or, through PutDomFile, from
 * XML written by hand. All files lie in the temporary folder of the fixture, where PutDomFile
 * writes to the same name each time.
 */
#include "edi/schema/CompiledSchema.h"

#include <gtest/gtest.h>

#include "edi/LoadedSchema.h"
#include "edi/XsdText.h"
#include "edi/engine/EdiEngine.h"
#include "xml/XmlReader.h"

namespace {

class CompiledSchemaTest : public testing::Test {
protected:
    // Saves the document as the compiler does.
    std::string PutDomFile(const char* xml) {
        XmlReader reader;
        // Has to be on before the parse, as WriteDomFile saves the tree that the parse builds.
        reader.Parser().SetBuildDOM(true);
        reader.PrepareParse(true);
        EXPECT_EQ(reader.ParseString(xml), 0);
        EXPECT_EQ(reader.WriteDomFile(folder_.At("a.sef")), 0);
        return folder_.At("a.sef");
    }

    TempFolder folder_;
};

TEST_F(CompiledSchemaTest, TellsWhatTheXsdTold) {
    const std::string rule = Annotation(
        "<recordInfo notes='n'><Rule subjects='X12ConditionDesignatorX_Paired'><Subject name='a'/>"
        "<Subject name='&lt;&#228;>'/></Rule></recordInfo>");
    // The XSD lies under .txt and its compiled form goes to a.xsd, so the compiled file has to
    // load in spite of its name.
    const std::string xsd = folder_.Put(
        "a.txt", Xsd(Segment("name='N1Loop1' maxOccurs='unbounded'",
                             Segment("name='N1_2' minOccurs='0'",
                                     "<xs:element name='N101' type='X12_ID_2' maxOccurs='2'/>"
                                     "<xs:element name='N102' type='C1'>" +
                                         rule + "</xs:element>",
                                     rule)),
                     kTypes));
    ObjectBase owner;
    ASSERT_EQ(CompileXsdSchema(xsd, folder_.At("a.xsd"), {}, &owner), 0) << owner.LastErrorText();
    // The XSD loaded directly is the yardstick: nodes and elements of the compiled schema must be
    // described in the same way.
    const LoadedSchema source(xsd, 2);
    const LoadedSchema compiled(folder_.At("a.xsd"));
    ASSERT_EQ(compiled.code, 0) << compiled.error;
    EXPECT_EQ(compiled.sets[0]->name, "T");
    EXPECT_EQ(compiled.sets[0]->version + compiled.sets[0]->docType, "00401850");
    EXPECT_EQ(DescribeNodes(*compiled.sets[0]), DescribeNodes(*source.sets[0]));
    const SchemaSegment& segment = compiled.Segment("N1Loop1/N1");
    const SchemaSegment& original = source.Segment("N1Loop1/N1");
    EXPECT_EQ(segment.tag + segment.notes, "N1");
    EXPECT_EQ(DescribeElements(segment.Elements()), DescribeElements(original.Elements()));
    EXPECT_EQ(DescribeCodes(segment.Elements().at(0)), "00 01");
    // The entities of the XSD come back as plain text, with character 228 as the UTF-8 bytes C3
    // A4.
    EXPECT_EQ(DescribeRules(segment.rules), "2(a <\xC3\xA4>)");
    EXPECT_EQ(DescribeRules(segment.Elements().at(1).rules), "2(a <\xC3\xA4>)");
}

TEST_F(CompiledSchemaTest, ReadsWhatOthersMayWrite) {
    // Unknown elements are passed over with all they hold, so the seg inside other makes no node.
    // Occurrences that are not given read as 0, hence B[0,0]. The enum is split at the character 1
    // and keeps its empty middle entry, shown by two blanks, while the empty subject in 01,,02 is
    // dropped.
    const LoadedSchema schema(PutDomFile(
        "<ts name='T'><seg tag='A' name='A1' minOccurs='1' maxOccurs='2'>"
        "<sde name='a' type='3' minLen='1' maxLen='-1' minOccurs='1' maxOccurs='1' enum='x\1\1y'/>"
        "<relVal valType='6' qualifier='Q' subjects='01,,02'/><other/></seg>"
        "<other><seg/></other><seg tag='B' name='B'/></ts>"));
    ASSERT_EQ(schema.code, 0) << schema.error;
    EXPECT_EQ(DescribeNodes(*schema.sets[0]), "A1[1,2] B[0,0]");
    EXPECT_EQ(DescribeElements(schema.Segment("A1").Elements()), "a:AN[1,-1]");
    EXPECT_EQ(DescribeCodes(schema.Segment("A1").Elements().at(0)), "x  y");
    EXPECT_EQ(DescribeRules(schema.Segment("A1").rules), "6(Q 01 02)");
}

TEST_F(CompiledSchemaTest, CompilingReportsWhatFailed) {
    EdiEngine engine;
    const std::string xsd = folder_.Put("a.xsd", Xsd(""));
    EXPECT_EQ(engine.CompileSchema(xsd.c_str(), folder_.At("none/a").c_str()), 4);
    EXPECT_EQ(engine.LastErrorText(),
              "Can't open DOM file. (" + folder_.At("none/a") + ": No such file or directory)");
    const std::string other = folder_.Put("b.xsd", "<a/>");
    // The file is well-formed XML but no schema. The empty content below shows that no partial
    // output is left behind.
    EXPECT_EQ(engine.CompileSchema(other.c_str(), folder_.At("b").c_str()), 207);
    EXPECT_EQ(folder_.Content("b"), "");
}

TEST_F(CompiledSchemaTest, NamesAreTextsOfTheCodePage) {
    EdiEngine engine;
    // From here on names given to the engine are read in code page 1252, where FC is ü and E4 is
    // ä. The folder's own methods take UTF-8, so both spellings must lead to the same files.
    engine.SetCodePage(1252);
    folder_.Put("\xC3\xBC.xsd", Xsd(""));
    EXPECT_EQ(engine.CompileSchema(folder_.At("\xFC.xsd").c_str(), folder_.At("\xE4").c_str()), 0);
    EXPECT_NE(folder_.Content("\xC3\xA4"), "");
    EXPECT_EQ(engine.LoadSchema(folder_.At("\xE4").c_str()), 0) << engine.LastErrorText();
}

TEST_F(CompiledSchemaTest, DamagedFilesLoadOrFail) {
    const std::string path = PutDomFile(
        "<ts name='T'><loop name='L'><seg tag='A' name='A'><cde name='c'><sde name='a' enum='x\1'/>"
        "</cde><relVal valType='6' subjects='01,02'/></seg></loop><seg tag='B' name='B'/></ts>");
    // Kept in memory, since each call of loads overwrites a.sef.
    const std::string whole = folder_.Content("a.sef");
    const auto loads = [&](const std::string& content) {
        const LoadedSchema schema(folder_.Put("a.sef", content), 1);
        // A load has to give one set or an error, never both or neither. Describing the nodes
        // afterwards walks the loaded schema, so damage that a load let through is met here.
        EXPECT_EQ(schema.code == 0, schema.sets.size() == 1);
        return schema.code == 0 && !DescribeNodes(*schema.sets[0]).empty();
    };
    int loaded = 0;
    for (std::size_t i = 0; i < whole.size(); ++i) {
        // A file cut short must fail at each length tried. Every fifth one is tried, including the
        // empty file.
        if (i % 5 == 0) {
            EXPECT_FALSE(loads(whole.substr(0, i))) << i;
        }
        std::string damaged = whole;
        // Inverts all bits of one byte. Such a file may load or fail, as a changed letter in a
        // name does no harm to the structure.
        damaged[i] = static_cast<char>(~damaged[i]);
        loaded += loads(damaged) ? 1 : 0;
    }
    // Some damaged files must still load, or the loop would have tried nothing but failures.
    EXPECT_GT(loaded, 0);
}

}  // namespace
