/*
 * Reads back stored interchanges of five standards with EdiReader under strict validation, and
 * checks that EdiWriter hands on the failure of the class derived from it. The reading cases need
 * the schema and the written files below the test data folder. The writing case needs no file,
 * because its output goes to an override that discards the text and answers with a chosen result.
 */
#include "edi/engine/writer/EdiWriter.h"

#include <gtest/gtest.h>

#include "edi/engine/reader/EdiReader.h"

// What the writer components wrote: see tests/components/edi/WritersTest.cpp.
TEST(EdiWriterTest, WritesWhatReadersAccept) {
    const struct {
        StandardId standard;
        const char* name;
    } kCases[] = {{StandardId::X12, "x12"},
                  {StandardId::Edifact, "edifact"},
                  {StandardId::Tradacoms, "tradacoms"},
                  {StandardId::Vda, "vda"},
                  {StandardId::Hl7, "hl7"}};
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.name);
        const std::string folder = std::string(TEST_DATA) + "/edi/";
        EdiReader reader;
        ASSERT_EQ(reader.SelectStandard(static_cast<int>(c.standard)), 0);
        ASSERT_EQ(reader.LoadSchema((folder + "schemas/850.sef").c_str()), 0);
        reader.SetStrictSchemaValidation("Fail");
        const std::string path = folder + "written/" + c.name + ".edi";
        ASSERT_EQ(reader.SetInputFile(path.c_str()), 0);
        EXPECT_EQ(reader.Parse(), 0) << reader.LastErrorText();
        EXPECT_EQ(reader.CheckEndOfInput(), 0) << reader.LastErrorText();
        // The zero results above do not show that any input was met; the byte count does.
        EXPECT_GT(reader.BytesParsed(), 0u);
    }
}

namespace {

// As a translator embeds it.
class EmbeddedWriter final : public EdiWriter {
public:
    explicit EmbeddedWriter(StandardId standard) {
        EXPECT_EQ(SelectStandard(static_cast<int>(standard)), 0);
    }
    int result = 0;

private:
    int WriteOutput(std::initializer_list<std::string_view>, std::string_view) override {
        return result;
    }
};

}  // namespace

TEST(EdiWriterTest, EndsTheCallWithTheFailureOfItsOwner) {
    EmbeddedWriter writer(StandardId::X12);
    ASSERT_EQ(writer.StartTransactionHeader("850"), 0);
    ASSERT_EQ(writer.WriteElementValue("850"), 0);
    ASSERT_EQ(writer.WriteElementValue("0001"), 0);
    // Set only after the three writes, so these succeed even if one of them already reaches
    // WriteOutput. Flush must then return the 77 unchanged.
    writer.result = 77;
    EXPECT_EQ(writer.Flush(), 77);
}
