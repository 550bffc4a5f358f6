/*
 * Checks the writer from both ends. One test reads stored files, one for each of five standards,
 * back through EdiReader with a schema loaded; it needs the files under TEST_DATA and runs no
 * writer itself. The others drive CopyingWriter, whose WriteOutput receives the text from the base
 * class, and check that text or the code that WriteOutput returns.
 */
#include "edi/engine/EdiWriter.h"

#include <gtest/gtest.h>

#include "edi/engine/EdiReader.h"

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
        // A failed ASSERT leaves the whole test, so the standards after it in the table are not
        // tried.
        ASSERT_EQ(reader.SelectStandard(static_cast<int>(c.standard)), 0);
        ASSERT_EQ(reader.LoadSchema((folder + "schemas/850.sef").c_str()), 0);
        reader.SetStrictSchemaValidation("Fail");
        const std::string path = folder + "written/" + c.name + ".edi";
        ASSERT_EQ(reader.SetInputFile(path.c_str()), 0);
        EXPECT_EQ(reader.Parse(), 0) << reader.LastErrorText();
        EXPECT_EQ(reader.CheckEndOfInput(), 0) << reader.LastErrorText();
        // A Parse that consumed nothing could return 0 as well.
        EXPECT_GT(reader.BytesParsed(), 0u);
    }
}

namespace {

// As a translator embeds it.
class CopyingWriter final : public EdiWriter {
public:
    explicit CopyingWriter(StandardId standard) {
        isCopying_ = true;
        // An ASSERT cannot stand in a constructor, because it returns from the function that it is
        // in.
        EXPECT_EQ(SelectStandard(static_cast<int>(standard)), 0);
    }
    std::string text;
    int result = 0;

private:
    int WriteOutput(std::string_view segment, std::string_view suffix) override {
        text.append(segment).append(suffix);
        return result;
    }
};

}  // namespace

TEST(EdiWriterTest, CopiesWhatHostsMayNotWrite) {
    CopyingWriter writer(StandardId::Hl7);
    ASSERT_EQ(writer.StartInterchangeHeader(""), 0);
    // The field separator goes in as a value, yet the text has it just once, right behind FHS.
    for (const char* value : {"|", "^~\\&"}) {
        ASSERT_EQ(writer.WriteElementValue(value), 0);
    }
    ASSERT_EQ(writer.StartTransactionHeader("ADT_A01"), 0);
    ASSERT_EQ(writer.StartSegment({.path = "PID"}), 0);
    ASSERT_EQ(writer.StartElement(), 0);
    ASSERT_EQ(writer.WriteComponentString("A"), 0);
    ASSERT_EQ(writer.StartRepetition(), 0);
    // The empty component only opens the place that B and C fill, so the repetition comes out as
    // B&C.
    ASSERT_EQ(writer.WriteComponentString(""), 0);
    ASSERT_EQ(writer.WriteSubComponentString("B"), 0);
    ASSERT_EQ(writer.WriteSubComponentString("C"), 0);
    ASSERT_EQ(writer.EndTransaction(), 0);
    // A trailer that was copied is not built once more.
    ASSERT_EQ(writer.StartSegment({.path = "FTS", .isTrailer = true}), 0);
    ASSERT_EQ(writer.WriteElementValue("1"), 0);
    ASSERT_EQ(writer.WriteElementValue("the end"), 0);
    ASSERT_EQ(writer.WriteElementValue("more than is defined"), 0);
    ASSERT_EQ(writer.EndInterchange(), 0);
    EXPECT_EQ(writer.text, "FHS|^~\\&\rMSH\rPID|A~B&C\rFTS|1|the end|more than is defined\r");
    std::string_view own;
    ASSERT_EQ(writer.GetOutputData(own), 0);
    EXPECT_EQ(own, "");
}

TEST(EdiWriterTest, EndsTheCallWithTheFailureOfItsOwner) {
    CopyingWriter writer(StandardId::X12);
    ASSERT_EQ(writer.StartTransactionHeader("850"), 0);
    ASSERT_EQ(writer.WriteElementValue("850"), 0);
    ASSERT_EQ(writer.WriteElementValue("0001"), 0);
    // Set only now: the calls above still succeed, and the 77 must come from text that Flush has
    // yet to hand over.
    writer.result = 77;
    EXPECT_EQ(writer.Flush(), 77);
}
