
/*
 * Loads one and the same order from six schema formats and holds the results against the one from
 * the SEF file. They are compared first as a description of nodes and elements, then by the
 * findings that a faulty document gives when it is parsed with each schema. The remaining tests
 * cover what the formats have in common: how a format is recognized, byte order marks, the search
 * for files that a schema names, the sharing of loaded sets between instances, and loads from
 * several threads. Those tests mostly write their own files, while the comparisons read the
 * samples.
 */
#include <cstring>
#include <set>
#include <sstream>
#include <thread>

#include <gtest/gtest.h>

#include "Texts.h"
#include "edi/LoadedSchema.h"
#include "edi/ParserLog.h"
#include "platform/clock.h"

namespace {

std::string Sample(const char* name) {
    return std::string(TEST_DATA) + "/edi/schemas/" + name;
}

// Lists the nodes in depth-first order, with the elements of each segment. It leaves out minOccurs
// and does not mark where a loop ends, so formats that differ only there still compare equal;
// DescribeNodes covers these two.
std::string DescribeAll(const SchemaNode& node) {
    std::string text;
    for (int i = 0; i < node.ChildCount(); ++i) {
        const SchemaNode& child = *node.Child(i);
        text += child.name + "[" + std::to_string(child.maxOccurs) + "] ";
        text += child.Kind() == SchemaNodeKind::Segment
                    ? DescribeElements(static_cast<const SchemaSegment&>(child).Elements()) + "\n"
                    : DescribeAll(child);
    }
    return text;
}

TEST(SchemaLoadersTest, TheSameOrderInEveryFormat) {
    const LoadedSchema sef(Sample("850.sef"));
    ASSERT_EQ(sef.code, 0) << sef.error;
    EXPECT_EQ(DescribeNodes(*sef.sets[0]),
              "ST[1,1] BEG[1,1] REF[0,100] N1Loop1[0,200]{ N1[0,1] N3[0,2] N4[0,1] } "
              "PO1Loop1[1,100000]{ PO1[1,1] PID[0,1000] N1Loop2[0,200]{ N1_2[0,1] N3_2[0,2] } } "
              "CTT[0,1] SE[1,1]");
    // An XML configuration has no name, and knows neither ID nor R.
    std::string fewerTypes = DescribeAll(*sef.sets[0]);
    // The colon and the bracket make sure that a type is replaced and not part of a name:
    // 01:ID[2,2] becomes 01:AN[2,2]. The search starts from the front each time and comes to an
    // end because no replacement contains what is searched for.
    for (const auto& [type, other] : {std::pair{":ID[", ":AN["}, std::pair{":R[", ":N["}}) {
        for (std::size_t at; (at = fewerTypes.find(type)) != std::string::npos;) {
            fewerTypes.replace(at, std::strlen(type), other);
        }
    }
    const struct {
        const char *file, *name;
        std::string nodes;
    } kOthers[] = {
        {"850004010.py", "X12_00401_850", DescribeAll(*sef.sets[0])},
        {"850.xsd", "X12_00401_850", DescribeAll(*sef.sets[0])},
        {"850.compiled", "X12_00401_850", DescribeAll(*sef.sets[0])},
        {"850.config", "", fewerTypes},
        {"850.json", "JSON_00401_850", DescribeAll(*sef.sets[0])},
    };
    for (const auto& other : kOthers) {
        SCOPED_TRACE(other.file);
        const LoadedSchema schema(Sample(other.file));
        ASSERT_EQ(schema.code, 0) << schema.error;
        EXPECT_EQ(schema.sets[0]->name, other.name);
        EXPECT_EQ(schema.sets[0]->version + "-" + schema.sets[0]->docType, "00401-850");
        EXPECT_EQ(DescribeAll(*schema.sets[0]), other.nodes);
        // In a records grammar, a loop always starts with its first segment.
        if (!std::string_view(other.file).ends_with(".py")) {
            // For a .py grammar this would fail: the N1 that opens a loop is [0,1] in the SEF file
            // but always [1,1] there.
            EXPECT_EQ(DescribeNodes(*schema.sets[0]), DescribeNodes(*sef.sets[0]));
        }
    }
}

// What the schema has against a document: each finding once, as its code and the segment.
std::set<std::string> FindingsOf(const std::string& schemaFile) {
    const LoadedSchema schema(schemaFile);
    EXPECT_EQ(schema.code, 0) << schema.error;
    ParserLog log(StandardId::X12);
    log.parser.crossFieldValidation = true;
    // EXPECT does not leave the function, and ASSERT cannot be used in one that returns a value,
    // so after a failed load sets may be empty and must not be indexed.
    log.schema = schema.sets.empty() ? nullptr : schema.sets[0];
    // Faults in the document are findings and not a failure of the parse, so the code is still 0.
    EXPECT_EQ(log.Parse(ReadFile(Sample("faulty-850.edi"))), 0);
    std::istringstream lines(log.findings);
    std::set<std::string> findings;
    for (std::string line; std::getline(lines, line);) {
        // Keeps what stands ahead of the first colon, such as 11@BEG. Repeats fall together in the
        // set, so the formats need not agree on how often something is reported.
        findings.insert(line.substr(0, line.find(':')));
    }
    return findings;
}

TEST(SchemaLoadersTest, TheSameFindingsInEveryFormat) {
    // The three sets contain one another, as some formats can say less than others: 3 findings for
    // the .py grammar, 4 for .config and .json, 7 for the rest. A finding that is new in one
    // format shows up here as a difference.
    const std::set<std::string> structure{"11@BEG", "13@REF", "30@N2"};
    std::set<std::string> withCodes = structure;
    withCodes.insert("12@BEG");
    std::set<std::string> all = withCodes;
    all.insert({"41@REF", "40@N1", "40@PO1"});
    EXPECT_EQ(FindingsOf(Sample("850.sef")), all);
    EXPECT_EQ(FindingsOf(Sample("850.xsd")), all);
    EXPECT_EQ(FindingsOf(Sample("850.compiled")), all);
    EXPECT_EQ(FindingsOf(Sample("850.config")), withCodes);
    EXPECT_EQ(FindingsOf(Sample("850.json")), withCodes);
    EXPECT_EQ(FindingsOf(Sample("850004010.py")), structure);
}

TEST(SchemaLoadersTest, TheFormatIsFoundByContentThenByName) {
    // A format of 0 leaves the choice to the loader; 7 and -1 are no formats and are refused
    // whatever the file holds. The first case is named .sef but is reported as a binary schema, so
    // the content goes ahead of the name. The extension is read without regard to case.
    static constexpr struct {
        const char *name, *content;
        int format, code;
        const char* error;  // its start
    } kCases[] = {
        {"a.sef", "\7\2", 0, 1044, "Invalid binary schema format. This binary schema is not"},
        {"a.PY", "x", 0, 1044, "Premature end of file while parsing records file name."},
        {"a.edi", "x", 0, 1044, "Error while reading schema file."},
        {"a.sef", "x", 7, 1044, "Invalid schema format."},
        {"a.sef", "x", -1, 1044, "Invalid schema format."},
        {"a.config", "<a/>", 0, 1044, "Error while reading schema file."},
    };
    const TempFolder folder;
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.name);
        const LoadedSchema schema(folder.Put(c.name, c.content), c.format);
        EXPECT_EQ(schema.code, c.code);
        EXPECT_TRUE(schema.error.starts_with(c.error)) << schema.error;
    }
    // A schema file that cannot be opened gives 1000, unlike the files it refers to, which have
    // codes of their own.
    const LoadedSchema missing(folder.At("none"));
    EXPECT_EQ(missing.code, 1000);
    EXPECT_EQ(missing.error, "Can't open the file for read (doesn't exist?) (" + folder.At("none") +
                                 ": No such file or directory)");
}

// Editors of some systems put one ahead of every text.
TEST(SchemaLoadersTest, AByteOrderMarkIsPassedOver) {
    const TempFolder folder;
    // The files that a schema refers to get the mark as well, since each of them is read as a text
    // of its own.
    for (const char* name : {"850.json", "00401.json", "850.xsd", "850004010.py",
                             "records004010.py", "850.config", "x12.segment", "x12.codelist"}) {
        folder.Put(name, std::string(kByteOrderMark) + ReadFile(Sample(name)));
    }
    const std::string sef = ReadFile(Sample("850.sef"));
    // What the sample has ahead of .INI is cut off, so that the mark directly touches the first
    // section name, the place where it would spoil the match.
    folder.Put("850.sef", std::string(kByteOrderMark) + sef.substr(sef.find(".INI")));
    for (const char* name : {"850.sef", "850.json", "850.xsd", "850004010.py", "850.config"}) {
        SCOPED_TRACE(name);
        const LoadedSchema schema(folder.At(name));
        ASSERT_EQ(schema.code, 0) << schema.error;
        EXPECT_EQ(schema.sets[0]->version + "-" + schema.sets[0]->docType, "00401-850");
        EXPECT_EQ(DescribeAll(*schema.sets[0]), DescribeAll(*LoadedSchema(Sample(name)).sets[0]));
    }
}

TEST(SchemaLoadersTest, FilesThatSchemasNameAreFoundInAnyCase) {
    const TempFolder folder;
    folder.Put("X12.Segment", "");
    folder.Put("x12.SEGMENT", "");
    const SchemaSettings settings;
    SchemaLoad load(folder.At("a.config"), settings, nullptr);
    // An exact match is preferred even when another file differs only in case. The second call
    // matches neither name exactly and uses a backslash as separator. When nothing fits, the name
    // comes back as it was given, so an error can still name the file that was asked for. The two
    // files need a file system that tells upper from lower case.
    EXPECT_EQ(load.FindFile(folder.At("x12.SEGMENT")), folder.At("x12.SEGMENT"));
    EXPECT_EQ(load.FindFile(folder.Path() + "\\X12.segment"), folder.At("X12.Segment"));
    EXPECT_EQ(load.FindFile(folder.At("X13.segment")), folder.At("X13.segment"));
}

TEST(SchemaLoadersTest, InstancesShareWhatUnchangedFilesGive) {
    const TempFolder folder;
    // Sets the time of a file back by so many seconds, to make it look as if it had been left
    // alone since.
    const auto age = [](const std::string& path, std::int64_t seconds) {
        EXPECT_EQ(platform::SetFileTimes(path, platform::NowMillis() - 1000 * seconds, 0, 0), 0u);
        return path;
    };
    const std::string records = folder.Put("records1.py", "recorddefs={'A':[['A1','M',1,'AN']]}");
    const std::string path = folder.Put("a.py",
                                        "from records1 import recorddefs\n"
                                        "structure=[{ID:'A',MIN:1,MAX:1}]");
    // A file as young as this may change without a trace.
    const LoadedSchema young(path);
    age(path, 60);
    age(records, 60);
    const LoadedSchema first(path);
    const LoadedSchema second(path);
    ASSERT_EQ(first.code + second.code, 0) << first.error << second.error;
    // The sets are compared by address. All three instances are still alive, so a new set cannot
    // have got the address of an old one.
    EXPECT_NE(young.sets[0], first.sets[0]);
    EXPECT_EQ(first.sets[0], second.sets[0]);

    // The second file counts as much as the first, and so do the settings.
    folder.Put("records1.py", "recorddefs={'A':[['A2','M',1,'AN']]}");
    // The new text is as long as the old, A2 in place of A1, so the size cannot give the change
    // away. The age therefore has to differ from the 60 seconds above.
    age(records, 50);
    const LoadedSchema changed(path);
    EXPECT_EQ(DescribeElements(changed.Segment("A").Elements()), "A2:AN[1,1]");
    SchemaSettings settings;
    settings.xsdRootElement = ByteString("root");
    // Neither file has changed here, so the setting alone must keep the two apart, even for a .py
    // file.
    EXPECT_NE(LoadedSchema(path, 0, settings).sets[0], changed.sets[0]);
}

TEST(SchemaLoadersTest, ThreadsMayLoadTheSameFile) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        // Each round has a LoadedSchema of its own, so whatever the threads share lies inside the
        // loader. The 80 loads of one file are meant to overlap.
        threads.emplace_back([] {
            for (int round = 0; round < 20; ++round) {
                const LoadedSchema schema(Sample("850.sef"));
                EXPECT_EQ(schema.Segment("BEG").ElementCount(), 5);
            }
        });
    }
    for (std::thread& thread : threads) {
        // A thread that is still joinable when it is destroyed ends the whole program.
        thread.join();
    }
}

}  // namespace
