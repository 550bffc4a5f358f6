/*
 * Writes small Python grammars to a folder, loads them and compares the result, or the error, with
 * a short text. A grammar has two parts that must fit together: an import line that names the
 * records file, and a structure table whose segments are looked up in the recorddefs of that file.
 * LoadStructure puts the import line ahead of a table and passes it to LoadGrammar, which writes
 * both files and loads the main one. The other tests cover what the reader skips, what it takes
 * from the file name, and how it reports errors and excessive nesting.
 */
#include "edi/schema/records/PyGrammarReader.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "edi/LoadedSchema.h"

namespace {

constexpr const char* kImport = "from records004010 import recorddefs\n";
constexpr const char* kRecords =
    "recorddefs = {'ST':[['BOTSID','M',3,'AN'],['ST01','M',3,'ID']], 'N1':[['N1#1','C',2,'N0']],}";

LoadedSchema LoadGrammar(const std::string& grammar, const std::string& records = kRecords) {
    // The folder ends with this function, so the LoadedSchema that is returned has to hold
    // everything the caller looks at.
    const TempFolder folder;
    folder.Put("records004010.py", records);
    return LoadedSchema(folder.Put("850004010.py", grammar));
}

LoadedSchema LoadStructure(const std::string& structure) {
    // The parentheses are needed: without them the two leading operands would both be character
    // pointers, which cannot be added.
    return LoadGrammar(kImport + ("structure = " + structure));
}

TEST(PyGrammarReaderTest, StructuresGiveLoopsAndSegments) {
    // The outermost ST makes no loop; what is in its LEVEL stands beside it. Further in, an entry
    // with a LEVEL becomes a loop that takes over MIN and MAX, and its own segment becomes the
    // first one inside with [1,1]: N1 with 0 and 9 gives N1Loop1[0,9] around N1[1,1]. An empty
    // level leaves a segment. Keys may be quoted or not, in either case, and a comma may follow
    // the last entry.
    static constexpr struct {
        const char *structure, *nodes;
    } kCases[] = {
        {"[{ID:'ST',MIN:1,MAX:1}]", "ST[1,1]"},
        {"[{'id':ST,'min':1,'max':1,'level':[]},]", "ST[1,1]"},
        {"[{ID:'ST',MIN:1,MAX:1,LEVEL:[{ID:'N1',MIN:0,MAX:9,LEVEL:[{ID:'N1',MIN:0,MAX:2},]},"
         "{ID:'N1',MIN:1,MAX:5,LEVEL:[{ID:'ST',MIN:0,MAX:2}]},{ID:'N1',MIN:0,MAX:99999}]}]",
         "ST[1,1] N1Loop1[0,9]{ N1[1,1] N1_2[0,2] } N1Loop2[1,5]{ N1_3[1,1] ST_2[0,2] } "
         "N1_4[0,99999]"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.structure);
        const LoadedSchema schema = LoadStructure(c.structure);
        ASSERT_EQ(schema.code, 0) << schema.error;
        EXPECT_EQ(DescribeNodes(*schema.sets[0]), c.nodes);
    }
}

TEST(PyGrammarReaderTest, RecordsGiveElements) {
    // BOTSID stands for the tag and gives no element. A single length is the maximum with a
    // minimum of 1, a pair gives both, and 3.5 is cut to 3. Components are named by position, so
    // C002.1131 becomes C00202.
    static constexpr struct {
        const char *fields, *elements;
    } kCases[] = {
        {"['BOTSID','M',3,'AN'],['A#1','M',(4,9),'AN'],['B','C',3.5,'R'],",
         "A_1:AN[4,9] B:R[1,3]?"},
        {"['C002','C',[['C002.1001','M',3,'AN'],['C002.1131','C',(2,17),'AN'],]],['1004','M',35,'N'"
         "]",
         "C002:(C00201:AN[1,3] C00202:AN[2,17]?)? 1004:N[1,35]"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.fields);
        // The record ST is defined twice; the elements expected are those of the first, so "later"
        // must not appear.
        const LoadedSchema schema = LoadGrammar(
            std::string(kImport) + "structure=[{ID:'ST',MIN:1,MAX:1}]",
            std::string("recorddefs = {'ST':[") + c.fields + "], 'ST':[['later','M',1,'AN']]}");
        ASSERT_EQ(schema.code, 0) << schema.error;
        EXPECT_EQ(DescribeElements(schema.Segment("ST").Elements()), c.elements);
    }
}

// Such files are programs, and real ones hold more than the two tables.
TEST(PyGrammarReaderTest, SkipsAllOtherStatements) {
    // The comment and the docstring both hold an import of records000000, for which there is no
    // file, so taking either of them for a statement would make the load fail. The apostrophes in
    // the comments must not open a string. The unfinished nextmessage at the end does no harm,
    // because the structure is complete by then.
    const LoadedSchema schema = LoadGrammar(
        "# The buyer's order; from records000000 import recorddefs\n"
        "\"\"\"The buyer's order,\nfrom records000000 import recorddefs\"\"\"\n"
        "from config import *\n"
        "syntax = {'charset': '', 'merge': False}\n" +
            std::string(kImport) +
            "structure = [  # isn't long\n{ID:\"ST\",MIN:1,MAX:1}, # the end\n]\nnextmessage = (",
        std::string("from config import *\nversion = ''\n") + kRecords);
    ASSERT_EQ(schema.code, 0) << schema.error;
    EXPECT_EQ(DescribeNodes(*schema.sets[0]), "ST[1,1]");
}

TEST(PyGrammarReaderTest, TheFileNameTellsStandardVersionAndType) {
    // The name is made of standard, version and type. In 837005010X222 the type is 837 and the
    // version 00501, the rest being dropped; in ordersd96aun the "un" is dropped and the letters
    // are raised. A name that fits no pattern still loads, with three empty parts that leave "__".
    static constexpr struct {
        const char *file, *name;
    } kCases[] = {
        {"850004010.py", "X12_00401_850"},
        {"837005010X222.py", "X12_00501_837"},
        {"810004010VICS.py", "X12_00401_810"},
        {"ordersd96aun.py", "EFACT_D96A_ORDERS"},
        {"INVOICD01BUNEAN008.py", "EFACT_D01B_INVOIC"},
        {"order.py", "__"},
    };
    const TempFolder folder;
    folder.Put("Records_9.PY", kRecords);  // found without regard to case
    // The working directory belongs to the whole process, so it is put back at the end for the
    // tests that run later.
    const std::filesystem::path before = std::filesystem::current_path();
    std::filesystem::current_path(folder.At("."));
    for (const auto& c : kCases) {
        const std::string path = folder.Put(
            c.file, "from records_9 import recorddefs\nstructure=[{ID:'ST',MIN:1,MAX:1}]");
        const LoadedSchema first(c.file);  // another instance, whose load is in the cache
        // The same file is named bare, with "./" and by its full path; the folders ahead of the
        // file name must not change the result.
        for (const std::string& named : {std::string(c.file), std::string("./") + c.file, path}) {
            const LoadedSchema schema(named);
            EXPECT_EQ(schema.code == 0 ? schema.sets[0]->name : schema.error, c.name) << named;
        }
    }
    std::filesystem::current_path(before);
}

TEST(PyGrammarReaderTest, ReportsWhatAndWhere) {
    // Columns count from 1. In the second case "structure = " takes 12 columns and the first entry
    // runs from 14 to 34, so the second brace is at 36: only one entry may stand at the top. When
    // the text ends too soon, the position is that of the last character read.
    static constexpr struct {
        const char *structure, *error;
    } kCases[] = {
        {"[]", "Premature end of file while parsing :."},
        {"[{ID:'ST',MIN:1,MAX:1},{ID:'N1'}]", "Expected ']' but found '{'. Line 2, Column 36."},
        {"[{ID:'ST',QUERIES:5}]", "Expected ',' but found '5'. Line 2, Column 31."},
        {"[{ID:'ST',", "Premature end of file while parsing field name. Line 2, Column 22."},
        {"[{ID:'ST", "Premature end of file while parsing quoted string. Line 2, Column 20."},
        {"[{ID:'XX',MIN:0,MAX:1}]", "Could not find segment XX"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.structure);
        const LoadedSchema schema = LoadStructure(c.structure);
        EXPECT_EQ(schema.code, 1044);
        // Only the start is compared, because some of the expected texts leave out the position.
        EXPECT_TRUE(schema.error.starts_with(c.error)) << schema.error;
    }
    EXPECT_EQ(LoadGrammar("structure = []").error,
              "Premature end of file while parsing records file name. Line 1, Column 13.");
    EXPECT_EQ(LoadGrammar(kImport, "recorddefs = {'ST':[['A','M',x").error,
              "Premature end of file while parsing ,. Line 1, Column 29.");
    // LoadGrammar writes records004010.py, so records1 does not exist. The folder is not known
    // here, which is why the message is checked in pieces around its path.
    const LoadedSchema missing = LoadGrammar("from records1 import recorddefs");
    EXPECT_EQ(missing.code, 4);
    EXPECT_TRUE(missing.error.starts_with("Failed to parse records file /")) << missing.error;
    EXPECT_NE(missing.error.find("/records1.py : Can't open the file for read (doesn't exist?) (/"),
              std::string::npos);
    EXPECT_TRUE(missing.error.ends_with("/records1.py: No such file or directory)"))
        << missing.error;
}

TEST(PyGrammarReaderTest, NestingIsLimited) {
    std::string levels;
    std::string fields;
    // Nothing is closed again, so the limit has to strike while the text is being read; a reader
    // that went on to the end would report a premature end of file instead, if its stack lasted
    // that long.
    for (int i = 0; i < 100000; ++i) {
        levels += "{ID:'ST',LEVEL:[";
        fields += "['A','M',[";
    }
    EXPECT_EQ(LoadStructure("[" + levels).error, "The schema is nested too deeply.");
    EXPECT_EQ(LoadGrammar(kImport, "recorddefs={'ST':[" + fields).error,
              "The schema is nested too deeply.");
}

}  // namespace
