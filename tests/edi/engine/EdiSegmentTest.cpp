/*
 * Builds segments value by value and checks them in three ways: as the readable text of
 * ShowSegment, as the bytes of RenderSegment, and through the names and values read back. Calls
 * return 0, or an error number where a value does not fit the segment's shape. Much depends on
 * when a schema definition is attached: after Reset with a definition, calls that contradict it
 * are refused, while BindDefinition applies one to values that are already there. The last tests
 * cover the stored form and the cost of very long lists.
 */
#include "edi/engine/segments/EdiSegment.h"

#include <gtest/gtest.h>

#include "edi/SegmentText.h"
#include "edi/engine/segments/SegmentRendering.h"
#include "edi/engine/standards/EdiStandard.h"
#include "edi/schema/SchemaModel.h"

namespace {

// Vda is the one standard here that is written in the Record layout. A failed rendering is
// reported by EXPECT_EQ without ending the test, so the caller still compares whatever text was
// produced.
std::string Render(const EdiSegment& segment, StandardId standard, bool keepAll) {
    ByteString out;
    const SegmentLayout layout =
        standard == StandardId::Vda ? SegmentLayout::Record : SegmentLayout::Delimited;
    EXPECT_EQ(RenderSegment(segment, TableOf(standard).delimiters, layout, keepAll, out), 0);
    return std::string(out.View());
}

}  // namespace

TEST(EdiSegmentTest, TakesValuesAtAnyPositionInAnyOrder) {
    EdiSegment segment;
    ASSERT_EQ(segment.SetTag("NAD"), 0);
    // Writing ahead of the end creates elements 0 and 1 as empty places, which the calls below
    // fill in. The order of the calls therefore does not show in the result.
    ASSERT_EQ(segment.SetElementValue(2, "third"), 0);
    ASSERT_EQ(segment.SetComponentValue(0, 1, "b"), 0);
    ASSERT_EQ(segment.SetSubComponentValue(0, 2, 1, "c2"), 0);
    ASSERT_EQ(segment.AddRepetition(0), 0);
    // After AddRepetition, calls for element 0 go to the new repetition. Being set as a component
    // makes "again" a list of one, which the expected text marks with "^.", unlike the plain
    // "second".
    ASSERT_EQ(segment.SetComponentValue(0, 0, "again"), 0);
    ASSERT_EQ(segment.SetElementValue(1, "second"), 0);
    ASSERT_EQ(segment.SetElementValue(2, "3"), 0);
    EXPECT_EQ(ShowSegment(segment), "NAD[^b^(&c2)~again^.][second][3]");
    EXPECT_EQ(segment.GetElement(0).Value(), "again");  // the repetition that was added last
    // A plain value is refused because element 0 already consists of components. Element 2 held
    // plain text, so it could be overwritten above.
    EXPECT_EQ(segment.SetElementValue(0, "x"), 1020);
    // The two repetitions are numbered 0 and 1, so 2 is out of range. The failed call is followed
    // by a valid selection of 0, and from then on GetElement reads the first repetition, whose
    // components are 0 to 2; that is why component 3 is refused below.
    EXPECT_EQ(segment.SelectRepeat(0, 2), 1022);
    EXPECT_EQ(segment.SelectRepeat(0, 0), 0);
    EXPECT_EQ(segment.GetElement(0).GetComponent(1).Value(), "b");
    EXPECT_EQ(segment.SelectComponent(0, 3), 1011);
}

TEST(EdiSegmentTest, NamesElementsByDefinitionElseByPosition) {
    SchemaSegment definition;
    definition.name = "N1_2";
    definition.tag = "N1";
    definition.AddSimpleElement("98", SchemaDataType::ID, 2, 3, false).alias = "Qualifier";
    EdiSegment segment;
    segment.Reset(&definition);
    // Index 9 creates ten elements, of which the definition describes just the first. The others
    // are named by the tag and a two-digit position counted from one, so index 8 becomes N109.
    ASSERT_EQ(segment.SetElementValue(9, "x"), 0);
    EXPECT_EQ(segment.Tag(), "N1");
    EXPECT_EQ(segment.GetTag(), "N1_2");
    EXPECT_EQ(segment.GetElement(0).GetName(), "98");
    EXPECT_EQ(segment.GetElement(8).GetName(), "N109");
    EXPECT_EQ(segment.GetElement(9).GetName(), "N110");
    segment.SetUseSchemaNames(true);
    EXPECT_EQ(segment.GetElement(0).GetName(), "Qualifier");
    // Names are matched without regard to case. N109 exists as a filled gap but holds no value,
    // and HasElement denies it; N110 was given "x".
    EXPECT_FALSE(segment.HasElement("n109"));
    EXPECT_TRUE(segment.HasElement("n110"));
}

TEST(EdiSegmentTest, KeepsToItsDefinition) {
    SchemaSegment definition;
    definition.tag = "LIN";
    definition.AddSimpleElement("1082", SchemaDataType::AN, 1, 6, true);
    SchemaElement& composite = definition.AddComposite("C212", true);
    composite.AddComponent(SchemaDataType::AN, 1, 35, false);
    composite.AddComponent(SchemaDataType::AN, 1, 3, true);
    EdiSegment segment;
    segment.Reset(&definition);
    // 1020 reports the wrong kind of access, here components in a simple element and then plain
    // text in a composite. 1011 reports a component index past the two that the definition lists.
    EXPECT_EQ(segment.SetComponentValue(0, 0, "x"), 1020);
    EXPECT_EQ(segment.SetElementValue(1, "x"), 1020);
    EXPECT_EQ(segment.SetComponentValue(1, 2, "x"), 1011);
    EXPECT_EQ(segment.SetComponentValue(1, 1, "EN"), 0);
    EXPECT_EQ(segment.GetElement(1).GetComponent(1).GetName(), "C212.2");
    // Plain text of a composite stands for its first component.
    ASSERT_EQ(segment.AddElement("y"), 0);
    EdiSegment read;
    ASSERT_EQ(read.AddElement(), 0);
    ASSERT_EQ(read.AddElement("4711"), 0);
    // Both elements were added as plain text, before the definition was known. Binding turns the
    // second into a composite, and "4711" moves into its first component without empty ones being
    // added for the rest of the definition.
    read.BindDefinition(&definition);
    EXPECT_EQ(read.GetElement(1).ComponentCount(), 1);
    EXPECT_EQ(read.GetElement(1).FirstComponent().Value(), "4711");
    EXPECT_FALSE(read.GetElement(1).FirstComponent().Next());
    ASSERT_EQ(read.AddComponent("a"), 0);
    EXPECT_EQ(read.GetElement(1).ComponentCount(), 1);
}

TEST(EdiSegmentTest, RendersWithOrWithoutEmptyEnds) {
    EdiSegment segment;
    ASSERT_EQ(segment.SetTag("N1"), 0);
    ASSERT_EQ(segment.SetElementValue(0, "ST"), 0);
    ASSERT_EQ(segment.SetComponentValue(1, 0, "A"), 0);
    // An empty value still creates its place, so this element has three components, two of them
    // empty at the end. The empty repetition and elements 2 and 3 add further empty ends.
    ASSERT_EQ(segment.SetComponentValue(1, 2, ""), 0);
    ASSERT_EQ(segment.AddRepetition(1), 0);
    ASSERT_EQ(segment.EnsureElement(3), 0);
    // With keepAll each empty place keeps its separator: ">>" for the two components, "^" for the
    // repetition and "**" for elements 2 and 3. Without it all of these go, back to the last
    // value.
    EXPECT_EQ(Render(segment, StandardId::X12, true), "N1*ST*A>>^**~");
    EXPECT_EQ(Render(segment, StandardId::X12, false), "N1*ST*A~");
    EXPECT_EQ(Render(segment, StandardId::Tradacoms, false), "N1=ST+A'");
}

TEST(EdiSegmentTest, RendersPartsThatTheSchemaDoesNotKnow) {
    SchemaSegment definition;
    definition.AddSimpleElement("PID.1", SchemaDataType::AN, 0, 9, true);
    definition.AddComposite("PID.2", true).AddComponent(SchemaDataType::AN, 0, 9, true);
    EdiSegment segment;
    ASSERT_EQ(segment.SetTag("PID"), 0);
    ASSERT_EQ(segment.SetComponentValue(0, 1, "a"), 0);
    ASSERT_EQ(segment.SetSubComponentValue(1, 0, 1, "b"), 0);
    // The definition has to come after the values: with it attached first, setting a component of
    // the simple PID.1 would be refused. Rendering follows the parts that are present, not the
    // shape the schema describes.
    segment.BindDefinition(&definition);
    EXPECT_EQ(Render(segment, StandardId::Hl7, true), "PID|^a|&b\r");
}

TEST(EdiSegmentTest, KeepsTheColumnsOfRecordsWithoutSeparators) {
    SchemaSegment definition;
    definition.AddSimpleElement("51101", SchemaDataType::A, 3, 3, true);
    definition.AddSimpleElement("51102", SchemaDataType::N, 2, 2, true);
    definition.AddSimpleElement("51103", SchemaDataType::N, 2, 2, true);
    EdiSegment segment;
    ASSERT_EQ(segment.SetTag("511"), 0);
    ASSERT_EQ(segment.SetElementValue(0, "A"), 0);
    ASSERT_EQ(segment.SetElementValue(2, "7"), 0);
    segment.BindDefinition(&definition);
    // The fields are 3, 2 and 2 columns wide: "A" is filled with blanks on the right, "7" with a
    // zero on the left. The numeric field between them was never set and stays blank instead of
    // becoming "00".
    EXPECT_EQ(Render(segment, StandardId::Vda, true), "511A    07");

    // The sign takes a column, and fields that were not written are blank.
    definition.AddSimpleElement("51104", SchemaDataType::N, 4, 4, true);
    // The segment refers to the definition instead of copying it, so the field added after binding
    // counts. Its blank columns stay even without keepAll, since a record's length is fixed.
    EXPECT_EQ(Render(segment, StandardId::Vda, false), "511A    07    ");
    ASSERT_EQ(segment.SetElementValue(3, "-5"), 0);
    EXPECT_EQ(Render(segment, StandardId::Vda, true), "511A    07-005");
    for (const int element : {0, 4}) {  // too long for its field, and for the record
        // Each case starts from a copy, so that the second is not refused because of the first
        // one's value.
        EdiSegment longer(segment);
        ASSERT_EQ(longer.SetElementValue(element, "ABCD"), 0);
        ByteString out;
        EXPECT_EQ(RenderSegment(longer, {}, SegmentLayout::Record, true, out), 1099);
    }
}

TEST(EdiSegmentTest, FormatsValuesByDataType) {
    const EdiDelimiters edifact = TableOf(StandardId::Edifact).delimiters;
    const EdiDelimiters hl7 = TableOf(StandardId::Hl7).delimiters;
    const struct {
        SchemaDataType type;
        int minLength;
        const char *value, *written;
    } kCases[] = {
        {SchemaDataType::N, 5, "-12", "-00012"}, {SchemaDataType::AN, 4, "A", "A   "},
        {SchemaDataType::AN, 0, "A+B", "A?+B"},  {SchemaDataType::ID, 4, "A+B", "A?+B "},
        {SchemaDataType::R, 5, "1.5", "1.5"},    {SchemaDataType::A, 4, "A+B", "A?+B"},
        {SchemaDataType::None, 4, "+", "?+"},    {SchemaDataType::N, 5, "", ""},
        {SchemaDataType::N, 3, "+5", "0?+5"},    {SchemaDataType::R, 0, "5'MOA", "5?'MOA"},
        {SchemaDataType::DT, 0, "1:2", "1?:2"},  {SchemaDataType::B, 0, "'", "?'"},
    };
    // Padding is measured on the bare value, before release characters go in: "A+B" as ID of 4
    // gets one blank. For N a minus is not counted, so "-12" gets five digits, but a plus counts
    // like a digit: "+5" becomes "0+5", then "0?+5". R, A and None are not padded, nor is an empty
    // N.
    for (const auto& c : kCases) {
        SchemaElement definition;
        definition.dataType = c.type;
        definition.minLength = c.minLength;
        ByteString out;
        EXPECT_EQ(FormatValue(&definition, c.value, edifact, nullptr, out), 0);
        EXPECT_STREQ(out.Data(), c.written);
    }
    ByteString out;
    EXPECT_EQ(EscapeValue("a|^&~\\\r\\.br\\\\x", hl7, nullptr, out), 0);
    EXPECT_STREQ(out.Data(), "a\\F\\\\S\\\\T\\\\R\\\\E\\\\X0D\\\\.br\\\\E\\x");

    // Only well-formed sequences stay.
    for (const char* kept : {R"(\H\a\N\)", R"(\X0d41\\C2842\\M244200\)", R"(\.sp 2\\.in-4\\Zx\)"}) {
        out.Clear();
        EXPECT_EQ(EscapeValue(kept, hl7, nullptr, out), 0);
        EXPECT_STREQ(out.Data(), kept);
    }
    out.Clear();
    EXPECT_EQ(EscapeValue("C:\\Charts\\Home\\.git\\X1\\\n", hl7, nullptr, out), 0);
    EXPECT_STREQ(out.Data(), R"(C:\E\Charts\E\Home\E\.git\E\X1\E\\X0A\)");

    ObjectBase owner;
    out.Clear();
    // X12 has no release character, so a value containing a delimiter cannot be written. The text
    // of the error is left with the owner.
    EXPECT_EQ(EscapeValue("a*b", TableOf(StandardId::X12).delimiters, &owner, out), 1099);
    EXPECT_STREQ(owner.LastErrorText(),
                 "A delimiter is present in the document (*), but no release character has been "
                 "set, or this standard does not support it. If the standard allows for a release "
                 "character, define it, or remove the delimiter (*) from the values to translate "
                 "this document.");
}

TEST(EdiSegmentTest, StoresAndLoadsItself) {
    EdiSegment segment;
    ASSERT_EQ(segment.SetTag("REF"), 0);
    segment.SetNumber(7);
    ASSERT_EQ(segment.AddElement("a"), 0);
    ASSERT_EQ(segment.AddRepetition(), 0);
    ASSERT_EQ(segment.AddComponent("b"), 0);
    ASSERT_EQ(segment.AddElement(std::string(100, 'c')), 0);
    ASSERT_EQ(segment.SetElementValue(2, "replaced"), 0);
    // Unlike the reverse, adding a component to plain text is allowed: "replaced" becomes
    // component 0.
    ASSERT_EQ(segment.SetComponentValue(2, 1, "e"), 0);
    // Words of 64 bits give the stored form aligned memory. The division relies on StoredSize
    // being a multiple of 8.
    std::vector<std::uint64_t> memory(segment.StoredSize() / 8);
    segment.Store(memory.data());
    EdiSegment loaded;
    // Load has to drop what the target held before, so this name must give way to REF01.
    ASSERT_EQ(loaded.SetElementName(0, "old"), 0);
    loaded.Load(memory.data());
    EXPECT_EQ(loaded.Number(), 7);
    EXPECT_EQ(ShowSegment(loaded), "REF[a~b^.][" + std::string(100, 'c') + "][replaced^e]");
    EXPECT_EQ(loaded.GetElement(0).GetName(), "REF01");
}

// Partners send long lists, and attackers longer ones: each of these would take hours if a step
// looked for its place from the start.
TEST(EdiSegmentTest, BuildsLongListsInLinearTime) {
    constexpr int kCount = 200000;
    EdiSegment segment;
    for (int i = 0; i < kCount; ++i) {
        ASSERT_EQ(segment.SetComponentValue(0, i, "c"), 0);
    }
    for (int i = 0; i < kCount; ++i) {
        // Index kCount is one past the components made above, so the first pass appends a
        // component and the others extend it. That accounts for the kCount + 1 components expected
        // at the end.
        ASSERT_EQ(segment.SetSubComponentValue(0, kCount, i, "s"), 0);
    }
    for (int i = 0; i < kCount; ++i) {
        ASSERT_EQ(segment.AddRepetition(0), 0);
        ASSERT_EQ(segment.SetComponentValue(0, 1, "r"), 0);
    }
    for (int i = 0; i < kCount; ++i) {
        ASSERT_EQ(segment.SelectRepeat(0, i), 0);
    }
    EXPECT_EQ(segment.GetElement(0).FirstRepetition().ComponentCount(), kCount + 1);
    EXPECT_EQ(segment.GetElement(0).RepetitionCount(), kCount + 1);
}
