/*
 * Checks how SEF text becomes a schema, from sets and segments down to code lists, and how loads
 * fail. The two helpers wrap a short definition in an otherwise complete file, load it from a
 * temporary folder and return the result. The tests turn nodes, elements, rules or codes into one
 * compact line with the Describe functions, so a single comparison covers order, bounds and
 * nesting.
 */
#include "edi/schema/sef/SefReader.h"

#include <gtest/gtest.h>

#include "edi/LoadedSchema.h"

namespace {

// A file with segments for any SETS line.
LoadedSchema LoadSet(const std::string& setLine) {
    // The folder is a local of this function, so it lives until the returned schema has been built
    // from the file in it.
    const TempFolder folder;
    return LoadedSchema(folder.Put("a.sef", ".INI\nX,,004 010,X\n.SETS\n" + setLine +
                                                "\n.SEGS\nST=[1]\nN1=[1]\nN2=[1]\nLX=[1]\n"
                                                ".ELMS\n1=AN,1,5\n"));
}

// The segment A with this definition, in a standard of this kind.
LoadedSchema LoadSegment(const std::string& reference, const std::string& definition,
                         const std::string& codes = "", const std::string& standard = "X") {
    const TempFolder folder;
    return LoadedSchema(folder.Put(
        "a.sef", ".INI\nX,,004 010," + standard + "\n.SETS\n850=" + reference + "\n.SEGS\nA=" +
                     definition + "\n.COMS\nC1=[98,M][93,O]+P0102,.#[:7],@.\n.ELMS\n98=ID,2,3\n" +
                     "93=AN,1,60\n.CODES\n" + codes));
}

// Bounds are shown as [min,max], and a dash marks a node that is not used. A loop takes its
// minimum from its first segment: {:3[N2,M]} gives [1,3], {:5[N2,O,]} gives [0,5]. A mark before
// the name wins over the letter after it, so !ST,O is required and $N2,M is not. The limit >1
// becomes 200000 for a segment but 999999 for a loop. An unclosed [LX,M at the end of the line is
// dropped without an error.
TEST(SefReaderTest, SetLinesGiveLoopsAndSegments) {
    static constexpr struct {
        const char *line, *nodes;
    } kCases[] = {
        {"850=^[ST,M]{N1:200[N1,O][N2,O,2]}+10[LX,O,>1]",
         "ST[1,1] N1Loop1[0,200]{ N1[0,1] N2[0,2] } LX[0,200000]"},
        {"850=[!ST,O][.N1,M][$N2,M][N2,,5]", "ST[1,1] N1[0,1]- N2[0,1] N2_2[0,5]"},
        {"850={[N1,M]{:>1[LX,O]{:3[N2,M]}}}{[.N1]}",
         "N1Loop1[1,1]{ N1[1,1] LXLoop1[0,999999]{ LX[0,1] N2Loop1[1,3]{ N2[1,1] } } } "
         "N1Loop2[0,1]-{ N1_2[0,1]- }"},
        {"850=[ST,M][N1,]{:5[N2,O,]}[LX,M", "ST[1,1] N1[0,1] N2Loop1[0,5]{ N2[0,1] }"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.line);
        const LoadedSchema schema = LoadSet(c.line);
        ASSERT_EQ(schema.code, 0) << schema.error;
        EXPECT_EQ(DescribeNodes(*schema.sets[0]), c.nodes);
        // The name takes 00401 from "004 010" in the .INI line and 850 from the .SETS line.
        EXPECT_EQ(schema.sets[0]->name, "X12_00401_850");
    }
}

TEST(SefReaderTest, PositionsRunThroughAllGroups) {
    // Positions start at 10 in steps of 10. A +5 changes the step from there on, even past the
    // closing brace, which gives 20, 25 and 30, and -5 then leads back to 25. Adding 2147483647 to
    // that would leave the range of an int, so for the last two N1 only the success of the load is
    // checked.
    const LoadedSchema schema = LoadSet("850=[ST]{[N1]+5[N2]}[LX]-5[N2]+2147483647[N1][N1]");
    ASSERT_EQ(schema.code, 0) << schema.error;
    const SchemaTransactionSet& set = *schema.sets[0];
    EXPECT_EQ(set.Child(0)->position, 10);
    EXPECT_EQ(set.Child(1)->position, 20);  // the loop stands where its first segment does
    EXPECT_EQ(set.Child(1)->Child(1)->position, 25);
    EXPECT_EQ(set.Child(2)->position, 30);
    EXPECT_EQ(set.Child(3)->position, 25);
}

TEST(SefReaderTest, SegmentLinesGiveElementsAndRules) {
    // A question mark means optional and *3 up to three repetitions, where >1 gives -1. Rules show
    // their kind as a number, then their subjects by name: P0102 is 2(A01 A02), and a composite
    // appears as C1. Groups multiply: {2[98,M]{2[93]}} is one 98 and two 93, all of it twice, so
    // the next element is A07.
    static constexpr struct {
        const char *definition, *elements, *rules;
    } kCases[] = {
        {"[98,M][93,O,3]+P0102c0201", "A01:ID[2,3] A02:AN[1,60]?*3", "2(A01 A02) 5(A02 A01)"},
        {"[98,M][C1]+P0102", "A01:ID[2,3] C1:(C101:ID[2,3] C102:AN[1,60]?)?", "2(A01 C1)"},
        {"[!98;4:5,O][.93:9][C1,M]", "A01:ID[4,5] A02:AN[1,9]? C1:(C101:ID[2,3] C102:AN[1,60]?)",
         ""},
        {"{2[98,M]{2[93]}}[93,M]",
         "A01:ID[2,3] A02:AN[1,60]? A03:AN[1,60]? A04:ID[2,3] A05:AN[1,60]? A06:AN[1,60]? "
         "A07:AN[1,60]",
         ""},
        {"[98,,3][93,M", "A01:ID[2,3]?*3", ""},
        {"[98,M,>1][93]", "A01:ID[2,3]*-1 A02:AN[1,60]?", ""},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.definition);
        const LoadedSchema schema = LoadSegment("[A]", c.definition);
        ASSERT_EQ(schema.code, 0) << schema.error;
        EXPECT_EQ(DescribeElements(schema.Segment("A").Elements()), c.elements);
        EXPECT_EQ(DescribeRules(schema.Segment("A").rules), c.rules);
    }
    // For the standard UN, subjects are positions in tens, so 010 is A01 and 020 is A02, and the
    // number after D is the kind of the rule. The blank after a comma is skipped.
    const LoadedSchema edifact = LoadSegment("[A]", "[98][93]+D5(010,020)D7(020, 010)", "", "UN");
    ASSERT_EQ(edifact.code, 0) << edifact.error;
    EXPECT_EQ(DescribeRules(edifact.Segment("A").rules), "5(A01 A02) 7(A02 A01)");
    // All six digits stay here, while the X12 name above has only five.
    EXPECT_EQ(edifact.sets[0]->version, "004010");
}

TEST(SefReaderTest, MasksChangeSingleElements) {
    // The masks follow the elements, split by commas and counted from 1, with one mark for each
    // element. A*2 picks #@[2::4]@: the first element becomes optional, the second required with a
    // minimum of 2 and 4 repetitions. A *1 inside a mask picks mask 1 of the composite, which cuts
    // C102 to 7 characters. A*9 names no mask and changes nothing.
    const std::string definition = "[98,M][93,O][C1,M],.,#@[2::4]@,&M.C.*1,..#*2";
    static constexpr struct {
        const char *reference, *elements;
    } kCases[] = {
        {"[A]", "A01:ID[2,3] A02:AN[1,60]? C1:(C101:ID[2,3] C102:AN[1,60]?)"},
        {"[A*9]", "A01:ID[2,3] A02:AN[1,60]? C1:(C101:ID[2,3] C102:AN[1,60]?)"},
        {"[A*2]", "A01:ID[2,3]? A02:AN[2,60]*4 C1:(C101:ID[2,3] C102:AN[1,60]?)"},
        {"[A*3]", "A01:ID[2,3] A02:AN[1,60]? C1:(C101:ID[2,3] C102:AN[1,7]?)"},
        {"[A*4]", "A01:ID[2,3] A02:AN[1,60]? C1:(C101:ID[2,3] C102:AN[1,60]?)?"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.reference);
        const LoadedSchema schema = LoadSegment(c.reference, definition);
        ASSERT_EQ(schema.code, 0) << schema.error;
        EXPECT_EQ(DescribeElements(schema.Segment("A").Elements()), c.elements);
    }
}

TEST(SefReaderTest, CodesAreExpandedAndChosenByPlace) {
    // The list in brackets replaces the base codes where its place fits: //A//1 is the first
    // element of any A, 850/2///1 that of the second segment only. A range needs ends of equal
    // length, so 08:11 expands and 1:10 vanishes. A list can take in another by number, as #7 does
    // with the one marked (7), and codes in braces come after the others of their list.
    static constexpr struct {
        const char *line, *codes;  // of the first element of A, the second segment of 850
    } kCases[] = {
        {"98=AA~BB~CC", "AA BB CC"},
        {"98=AA BB CC", "AA CC"},  // any character separates two codes, even one of a word
        {"98=08:11~A8:B1~1:10~ZZ", "08 09 10 11 A8 A9 B0 B1 ZZ"},
        {"98=118:121", "118 119 120 121"},
        {"98=AA:AC%[BB]+//A//1", "BB"},
        {"98=AA%[BB]+//A//2", "AA"},
        {"98=AA%[BB]+850/1///1[CC]+850/2///1+//X//1[DD]+//A//1", "CC"},
        {"98=AA%[BB]+//A//1-1[CC]+//A//1", "CC"},
        {"98=AA%[(7)BB,{CC},DD:DE][#7,ZZ-Z9]+//A//1", "BB DD DE CC ZZ-Z9"},
        {"98=AA%[#2,BB][#1,CC]+//A//1", "BB CC"},  // a circle of references
        {"98=AA~AB%[*,BB]+//A//1", "AA AB"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.line);
        const LoadedSchema schema = LoadSegment("[A][A]", "[98][93]", c.line);
        ASSERT_EQ(schema.code, 0) << schema.error;
        EXPECT_EQ(DescribeCodes(schema.Segment("A_2").Elements()[0]), c.codes);
    }
    // Inside a composite the place has two numbers.
    const LoadedSchema schema = LoadSegment("[A]", "[93][C1]", "98=AA%[BB]+850/1///2-1\n");
    ASSERT_EQ(schema.code, 0) << schema.error;
    EXPECT_EQ(DescribeCodes(schema.Segment("A").Elements()[1].components[0]), "BB");
}

TEST(SefReaderTest, ReportsWhatAndWhere) {
    // Lines and columns count from 1, blank lines included. A premature end is reported at the
    // last character, column 6 for "850=[!", and a bad integer one column after itself, 8 for the
    // x in column 7.
    static constexpr struct {
        const char *text, *error;
    } kCases[] = {
        {".SEGS\nA [1]", "line 2: Expected '=' but found '['. Line 2, Column 3."},
        {".SETS\n\n850=[!",
         "line 3: Premature end of line/file while parsing ID Line 3, Column 6."},
        {".SETS\n850=[A@",
         "line 2: Premature end of line/file while parsing Ordinal Line 2, "
         "Column 7."},
        {".ELMS\n98=ID,2", "line 2: Premature end of line/file while parsing , Line 2, Column 7."},
        {".TEXT,SETS\n850~1,x,a", "line 2: x can not be parsed as integer Line 2, Column 8."},
        {".CODES\n98=AA%[BB|CC]",
         "line 2: Failed to parse CodeSet.'|' is not supported. Line 2, Column 10."},
        {".CODES\n98=AA%[BB]+850/4//1", "line 2: Expected '/' but found '1'. Line 2, Column 19."},
    };
    const TempFolder folder;
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.text);
        const LoadedSchema schema(folder.Put("a.sef", c.text));
        EXPECT_EQ(schema.code, 1044);
        EXPECT_EQ(schema.error, "Error while parsing SEF file at " + std::string(c.error));
    }
    // These names are looked up across sections, and their messages carry no line.
    EXPECT_EQ(LoadSet("850=[XX]").error, "Could not find segment XX");
    EXPECT_EQ(LoadSegment("[A]", "[C9]").error, "Could not find composite C9");
    EXPECT_EQ(LoadedSchema(folder.Put("a.sef", ".SETS\n\x1A")).error,
              "Error while reading schema file.");
    const LoadedSchema missing(folder.At("none.sef"), static_cast<int>(SchemaFormat::Sef));
    EXPECT_EQ(missing.code, 4);
    EXPECT_EQ(missing.error,
              "Error while parsing SEF file at line 0: "
              "Can't open the file for read (doesn't exist?) (" +
                  folder.At("none.sef") + ": No such file or directory)");
}

// Each of these asked for billions of objects, or for a stack without end.
TEST(SefReaderTest, SmallFilesCannotGrowWithoutLimit) {
    std::string groups = "850=";
    for (int i = 0; i < 101; ++i) {
        groups += "{";
    }
    std::string references;
    // 2000 uses of a segment with 999 elements would be almost two million elements if each use
    // had its own copy.
    for (int i = 0; i < 2000; ++i) {
        references += "[A]";
    }
    std::string subsets = "98=A%[000:999]";
    // Each list refers to the one before it, 2998 steps back to the thousand codes of the first.
    // The load must still succeed.
    for (int i = 2; i < 3000; ++i) {
        subsets += "[#" + std::to_string(i - 1) + ",A]";
    }
    const std::string deep = "The schema is nested too deeply.";
    const std::string large = "The schema is too large.";
    EXPECT_EQ(LoadSet(groups + "[ST]").error, "Error while parsing SEF file at line 4: " + deep);
    EXPECT_EQ(LoadSegment("[A]", "{2000000000[98]}").error,
              "Error while parsing SEF file at line 6: " + large);
    // Segments share their elements, unless the codes depend on the place.
    EXPECT_EQ(LoadSegment(references, "{999[98]}").code, 0);
    EXPECT_EQ(LoadSegment(references, "{999[98]}", "98=A%[B]+//A//1").error, large);
    // Eight letters from A to Z have 26 to the power of 8 combinations, about 209 billion.
    EXPECT_EQ(LoadSegment("[A]", "[98]", "98=AAAAAAAA:ZZZZZZZZ").error, large);
    EXPECT_EQ(LoadSegment("[A]", "[98]", subsets + "+//A//1").code, 0);
}

}  // namespace
