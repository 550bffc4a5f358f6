/*
 * Drives the five writer components with small text scripts and compares the EDI text, the events
 * and the codes that come back. WriterHost makes component calls of the script lines, stops at the
 * first code that is not 0, and gathers errors, warnings and output pieces in its handler. A
 * written segment stays open until a later call closes it, so a value is often refused only by the
 * EndSegment behind it. Bytes that no script line can hold go in through CallRaw with their
 * length. The later tests deal with files, forked processes and handlers that call or destroy the
 * writer.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <iterator>
#include <sstream>
#include <utility>

#include "TempFolder.h"
#include "components/ComponentHost.h"

namespace {

constexpr int kOutputData = QUORVELEDI_X12WRITER_OUTPUT_DATA;
constexpr int kFileWriteMode = QUORVELEDI_X12WRITER_FILE_WRITE_MODE;
constexpr int kOutputFile = QUORVELEDI_X12WRITER_OUTPUT_FILE;
constexpr int kSuffix = QUORVELEDI_X12WRITER_SUFFIX;

// Writes from scripts, one call a line: the name of the method and its argument. Shorter forms are
// "|00|-|" for elements of the open segment, where "-" skips one and "UNOC:3" has components, and
// "+N1|ST|ACME" for a whole segment. The ids are the same in all five components.
class WriterHost : public ComponentHost {
public:
    explicit WriterHost(const ComponentExports& exports = EXPORTS_OF(X12Writer))
        : ComponentHost(exports) {
        // An event that is neither an error nor output is taken for a warning, and seven
        // parameters are read from it. An event with fewer parameters would need a branch of its
        // own.
        handler = [this](int event, void** parameters) {
            const auto text = [parameters](int i) {
                return std::string(static_cast<const char*>(parameters[i]));
            };
            const auto number = [parameters](int i) {
                return std::to_string(QUORVELEDI_TO_INT(parameters[i]));
            };
            if (event == QUORVELEDI_X12WRITER_ON_ERROR) {
                events += "Error " + number(0) + " " + text(1) + "\n";
            } else if (event == QUORVELEDI_X12WRITER_ON_OUTPUT) {
                // The line feed is the handler's and not part of the piece. text() ends at the
                // first NUL, so tests with binary values look at Output() instead.
                output.append(text(0), 0, static_cast<std::size_t>(lengths[0])).append("\n");
            } else {
                // The result reads like "Warning 12 Value for ... #2 BEG 8/7 at 1", with the
                // segment number behind # and then the tag.
                events += "Warning " + number(0) + " " + text(1) + " #" + number(2) + " " +
                          text(3) + " " + text(4) + "/" + text(5) + " at " + number(6) + "\n";
            }
            return 0;
        };
    }

    // Ends with the first failure.
    int Run(const std::string& script) {
        // getline drops the line ends, so a script may end with one or not. An empty line in the
        // middle is no method name and fails the test in RunLine.
        std::istringstream lines(script);
        for (std::string line; std::getline(lines, line);) {
            const int code = line.starts_with('|')   ? WriteElements(line.substr(1))
                             : line.starts_with('+') ? WriteSegment(line.substr(1))
                                                     : RunLine(line);
            if (code != 0) {
                return code;
            }
        }
        return 0;
    }
    int Config(const std::string& request) { return Call(QUORVELEDI_X12WRITER_DO_CONFIG, request); }
    std::string Output() { return Bytes(kOutputData); }
    // Shows what the latest call left in second, so it has to be read before the next call.
    std::string Reply() const { return static_cast<const char*>(second); }

    std::string events;
    std::string output;  // each piece as a line

private:
    int RunLine(const std::string& line) {
        static constexpr struct {
            const char* name;
            int id;
        } kMethods[] = {
            {"Config", QUORVELEDI_X12WRITER_DO_CONFIG},
            {"EndElement", QUORVELEDI_X12WRITER_DO_END_ELEMENT},
            {"EndFunctionalGroup", QUORVELEDI_X12WRITER_DO_END_FUNCTIONAL_GROUP},
            {"EndInterchange", QUORVELEDI_X12WRITER_DO_END_INTERCHANGE},
            {"EndSegment", QUORVELEDI_X12WRITER_DO_END_SEGMENT},
            {"EndTransaction", QUORVELEDI_X12WRITER_DO_END_TRANSACTION},
            {"FlushSegment", QUORVELEDI_X12WRITER_DO_FLUSH_SEGMENT},
            {"LoadSchema", QUORVELEDI_X12WRITER_DO_LOAD_SCHEMA},
            {"RepeatElement", QUORVELEDI_X12WRITER_DO_REPEAT_ELEMENT},
            {"Reset", QUORVELEDI_X12WRITER_DO_RESET},
            {"SkipComponent", QUORVELEDI_X12WRITER_DO_SKIP_COMPONENT},
            {"SkipElement", QUORVELEDI_X12WRITER_DO_SKIP_ELEMENT},
            {"StartElement", QUORVELEDI_X12WRITER_DO_START_ELEMENT},
            {"StartFunctionalGroup", QUORVELEDI_X12WRITER_DO_START_FUNCTIONAL_GROUP},
            {"StartInterchange", QUORVELEDI_X12WRITER_DO_START_INTERCHANGE},
            {"StartSegment", QUORVELEDI_X12WRITER_DO_START_SEGMENT},
            {"StartTransaction", QUORVELEDI_X12WRITER_DO_START_TRANSACTION},
            {"WriteComponentString", QUORVELEDI_X12WRITER_DO_WRITE_COMPONENT_STRING},
            {"WriteElementString", QUORVELEDI_X12WRITER_DO_WRITE_ELEMENT_STRING},
            {"WriteTransaction", QUORVELEDI_X12WRITER_DO_WRITE_TRANSACTION},
        };
        // Without a space the whole line is the name and the argument is empty. Otherwise the
        // argument is all that follows the first space, with its own spaces: "StartTransaction
        // 850" is cut at 16 and gives "850".
        const std::size_t space = std::min(line.find(' '), line.size());
        for (const auto& method : kMethods) {
            if (line.substr(0, space) == method.name) {
                return Call(method.id, line.substr(std::min(space + 1, line.size())));
            }
        }
        // A misspelled method fails the test by itself, so it cannot pass for a component that
        // returned -1.
        ADD_FAILURE() << "no such method: " << line;
        return -1;
    }

    int WriteSegment(const std::string& text) {
        // For "N1|ST|ACME" the bar is at 2, so N1 is started and "ST|ACME" goes to WriteElements.
        // Without a bar the segment is only started. In both cases it stays open for further
        // lines.
        const std::size_t bar = std::min(text.find('|'), text.size());
        const int code = RunLine("StartSegment " + text.substr(0, bar));
        return code != 0 || bar == text.size() ? code : WriteElements(text.substr(bar + 1));
    }

    int WriteElements(const std::string& text) {
        std::istringstream elements(text);
        int code = 0;
        // getline gives nothing behind the last bar: "A|" is one element, "A||" is A and an empty
        // one, and an empty text writes no element at all.
        for (std::string value; code == 0 && std::getline(elements, value, '|');) {
            // A value with a colon always becomes a composite, and a bar always divides. Scripts
            // that need either sign inside a value call WriteElementString on a line of its own,
            // as the HL7 ones do for the separator in MSH-1.
            code = value == "-"                           ? RunLine("SkipElement")
                   : value.find(':') == std::string::npos ? RunLine("WriteElementString " + value)
                                                          : WriteComponents(value);
        }
        return code;
    }

    int WriteComponents(const std::string& text) {
        int code = RunLine("StartElement");
        std::istringstream components(text);
        // "S:" gives the single component S, because nothing follows the colon. That is how
        // scripts write a composite with one component, where "S" would be a simple element.
        for (std::string value; code == 0 && std::getline(components, value, ':');) {
            code = RunLine("WriteComponentString " + value);
        }
        // After a refused component the element is left open, so the script that goes on decides
        // how it ends.
        return code != 0 ? code : RunLine("EndElement");
    }
};

// Opens an interchange with all sixteen ISA elements and leaves the segment open. It ends with a
// line feed so that further script lines can be joined to it. ISA11 is U and not a separator, so
// these documents have no repetitions.
constexpr char kX12Header[] =
    "StartInterchange 004010\n"
    "|00|          |00|          |ZZ|SENDER         |ZZ|RECEIVER       |260709|1200|U|00401|"
    "000000001|0|P|>\n";
// The control number 7 comes back in the GE that closes this group.
constexpr char kX12Group[] =
    "StartFunctionalGroup\n"
    "|PO|SENDER|RECEIVER|20260709|1200|7|X|004010\n";
// What kX12Header becomes once its segment is closed.
constexpr char kIsa[] =
    "ISA*00*          *00*          *ZZ*SENDER         *ZZ*RECEIVER       "
    "*260709*1200*U*00401*000000001*0*P*>~";

const std::string kSchema = std::string(TEST_DATA) + "/edi/schemas/850.sef";

std::string Load(const std::string& name) {
    // Read as binary, so that CR and LF reach the comparison unchanged. A file that cannot be
    // opened fails the test and gives an empty text.
    std::ifstream file(std::string(TEST_DATA) + "/edi/written/" + name, std::ios::binary);
    EXPECT_TRUE(file) << name;
    return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

TEST(WritersTest, WritesAnInterchangeAndTellsEveryPiece) {
    WriterHost writer;
    // The script closes neither the segment, the transaction nor the group: EndInterchange does
    // this from the inside out. SE01 is 4 for ST, BEG, N1 and SE.
    ASSERT_EQ(writer.Run(std::string(kX12Header) + kX12Group +
                         "StartTransaction 850\n|850|0001\n"
                         "+BEG|00|SA|4711||20260709\n"
                         "+N1|ST|ACME\n"
                         "EndInterchange"),
              0);
    const std::string pieces[] = {kIsa,           "GS*PO*SENDER*RECEIVER*20260709*1200*7*X*004010~",
                                  "ST*850*0001~", "BEG*00*SA*4711**20260709~",
                                  "N1*ST*ACME~",  "SE*4*0001~",
                                  "GE*1*7~",      "IEA*1*000000001~"};
    std::string whole;
    std::string lines;
    // The output event tells one segment at a time, and the pieces joined in their order are the
    // whole document.
    for (const std::string& piece : pieces) {
        whole += piece;
        lines += piece + "\n";
    }
    EXPECT_EQ(writer.Output(), whole);
    EXPECT_EQ(writer.output, lines);
    // A schema that is not found is told as an error event alone; the script above still ran to
    // its end with code 0.
    EXPECT_EQ(writer.events, "Error 1005 Could not find schema for transaction set 850\n");
}

TEST(WritersTest, WritesTheEnvelopesOfOtherStandards) {
    const struct {
        ComponentExports exports;
        const char* script;
        const char* output;
    } kCases[] = {
        // Messages without groups are what UNZ counts.
        {EXPORTS_OF(EDIFACTWriter),
         "StartInterchange D96A\n|UNOC:3|SENDER:14|RECEIVER:14|260709:1200|42\n"
         "StartTransaction ORDERS\n|1\n+BGM|220|4711|9\n"
         "StartTransaction ORDERS\n|2\n+FTX|AAI|||It's 5+5?\n"
         "EndInterchange",
         "UNA:+.? 'UNB+UNOC:3+SENDER:14+RECEIVER:14+260709:1200+42'"
         "UNH+1+ORDERS:D:96A:UN'BGM+220+4711+9'UNT+3+1'"
         "UNH+2+ORDERS:D:96A:UN'FTX+AAI+++It?'s 5?+5?\?'UNT+3+2'UNZ+2+42'"},
        {EXPORTS_OF(EDIFACTWriter),
         "Config IncludeUNA=false\nConfig UNH2ControllingAgency=EN\n"
         "StartInterchange D96A\n|UNOC:3|S:|R:|260709:1200|42\n"
         "StartFunctionalGroup\n|ORDERS|S:|R:|260709:1200|5|UN|D:96A\n"
         "StartTransaction ORDERS\n|1\nEndInterchange",
         "UNB+UNOC:3+S+R+260709:1200+42'UNG+ORDERS+S+R+260709:1200+5+UN+D:96A'"
         "UNH+1+ORDERS:D:96A:EN'UNT+2+1'UNE+1+5'UNZ+1+42'"},
        {EXPORTS_OF(TRADACOMSWriter),
         "StartInterchange 9\n|ANA:1|5000000000000:SENDER|5010000000000:RECEIVER|260709:120000|77\n"
         "StartTransaction\n|1|ORDHDR:9\n+TYP|0430|NEW-ORDERS\nEndInterchange",
         "STX=ANA:1+5000000000000:SENDER+5010000000000:RECEIVER+260709:120000+77'"
         "MHD=1+ORDHDR:9'TYP=0430+NEW-ORDERS'MTR=3'END=1'"},
        {EXPORTS_OF(VDAWriter),
         "Config SegmentSuffix=3\nStartInterchange\nStartTransaction 4905\n"
         "+511|01SUPPLIER\n+519|01\nEndInterchange",
         "51101SUPPLIER\r\n51901\r\n"},
        // A message may stand alone; a file has a trailer when its header was written.
        {EXPORTS_OF(HL7Writer),
         "StartInterchange 2.3\nStartTransaction ADT_A01\n"
         "WriteElementString "
         "|\n|^~\\&|LAB:|-|-|-|-||ADT:A01|1|P:|2.3:\n+PID|1||12&3||DOE:JOHN\nEndInterchange",
         "MSH|^~\\&|LAB||||||ADT^A01|1|P|2.3\rPID|1||12\\T\\3||DOE^JOHN\r"},
        {EXPORTS_OF(HL7Writer),
         "StartInterchange\nWriteElementString "
         "|\n|^~\\&|LAB:\nStartFunctionalGroup\nWriteElementString |\n|^~\\&|LAB:\n"
         "StartTransaction ADT_A01\nWriteElementString "
         "|\n|^~\\&|LAB:|-|-|-|-||ADT:A01|1|P:|2.3:\nEndInterchange",
         "FHS|^~\\&|LAB\rBHS|^~\\&|LAB\rMSH|^~\\&|LAB||||||ADT^A01|1|P|2.3\rBTS|1\rFTS|1\r"},
        {EXPORTS_OF(HL7Writer),
         "StartInterchange\nWriteElementString |\n|^~\\&\nStartFunctionalGroup\n"
         "StartTransaction ADT_A01\nWriteElementString |\n|^~\\&|-|-|-|-|-||ADT:A01|1|P:|2.3:\n"
         "+NTE\n+N1\nStartSegment OBX\nWriteElementString C:\\Charts\\a.pdf\nEndInterchange",
         "FHS|^~\\&\rMSH|^~\\&|||||||ADT^A01|1|P|2.3\rNTE|\rN1|\rOBX|C:\\E\\Charts\\E\\a.pdf\rFTS|"
         "1\r"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.script);
        WriterHost writer(c.exports);
        // The setting in front turns a failed check into an error code, so that nothing in these
        // scripts passes with a mere warning.
        EXPECT_EQ(writer.Run(std::string("Config StrictSchemaValidation=Fail\n") + c.script), 0)
            << writer.LastError();
        EXPECT_EQ(writer.Output(), c.output);
        // HL7 files with a file header are also read back by the translator under the same strict
        // setting, so a second component checks the trailers.
        if (std::string_view(c.output).starts_with("FHS")) {
            ComponentHost translator(EXPORTS_OF(HL7Translator));
            ASSERT_EQ(translator.Set(QUORVELEDI_HL7TRANSLATOR_INPUT_DATA, c.output), 0);
            ASSERT_EQ(
                translator.Call(QUORVELEDI_HL7TRANSLATOR_DO_CONFIG, "StrictSchemaValidation=Fail"),
                0);
            EXPECT_EQ(translator.Call(QUORVELEDI_HL7TRANSLATOR_DO_TRANSLATE), 0)
                << translator.LastError();
        }
    }
}

// Programs of others have read these documents: see tests/data/edi/written/README.md.
TEST(WritersTest, WritesWhatOthersRead) {
    const struct {
        ComponentExports exports;
        // The stem of two files: the script in name.calls and the document it has to give in
        // name.edi.
        const char* name;
    } kCases[] = {{EXPORTS_OF(X12Writer), "x12"},
                  {EXPORTS_OF(EDIFACTWriter), "edifact"},
                  {EXPORTS_OF(TRADACOMSWriter), "tradacoms"},
                  {EXPORTS_OF(VDAWriter), "vda"},
                  {EXPORTS_OF(HL7Writer), "hl7"}};
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.name);
        WriterHost writer(c.exports);
        // The same 850 schema is loaded into all five writers, also those of other standards.
        ASSERT_EQ(writer.Call(QUORVELEDI_X12WRITER_DO_LOAD_SCHEMA, kSchema), 0);
        EXPECT_EQ(writer.Run("Config StrictSchemaValidation=Fail\n" +
                             Load(std::string(c.name) + ".calls")),
                  0)
            << writer.LastError();
        EXPECT_EQ(writer.Output(), Load(std::string(c.name) + ".edi"));
    }
}

TEST(WritersTest, PlacesElementsRepetitionsAndComponents) {
    // A written empty element keeps its separator, but a skipped one at the end leaves none: ST,
    // ACME, empty, skipped gives N1*ST*ACME*~. Each StartElement takes a place of its own, even if
    // nothing is written into it. RepeatElement holds for the next element alone, so A, repeat, B,
    // C gives A^B*C.
    const struct {
        const char* script;
        const char* output;
    } kCases[] = {
        {"+N1|ST|ACME||\nSkipElement", "N1*ST*ACME*~"},
        {"StartSegment N1\nSkipElement\n|A", "N1**A~"},
        {"StartSegment N1\nStartElement\nStartElement\n|A", "N1***A~"},
        {"+N1|A\nRepeatElement\n|B\n|C", "N1*A^B*C~"},
        {"StartSegment N1\nStartElement\nWriteComponentString A\nSkipComponent\n"
         "WriteComponentString B\nRepeatElement\nWriteComponentString C\nEndElement\n|D",
         "N1*A>>B^C*D~"},
        // The end of an element may be left out, or come twice.
        {"StartSegment N1\nStartElement\nWriteComponentString A\n|B\nEndElement\n|C", "N1*A*B*C~"},
        {"Config IncludeEmptyElements=false\n+N1|A\nRepeatElement\n|\n||", "N1*A~"},
        {"+BIN|5|a~b*c", "BIN*5*a~b*c~"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.script);
        WriterHost writer;
        // Version 00501 and ^ in ISA11 are what allow RepeatElement here.
        ASSERT_EQ(writer.Run("StartInterchange 005010\n|00|-|00|-|ZZ|S|ZZ|R|260709|1200|^|00501|"
                             "000000001|0|P|>\nStartTransaction 850\n|850|1"),
                  0);
        ASSERT_EQ(writer.Run(std::string(c.script) + "\nEndSegment"), 0) << writer.LastError();
        // The ST in front is compared too, so nothing else can have been written between it and
        // the segment.
        EXPECT_TRUE(writer.Output().ends_with(std::string("~ST*850*1~") + c.output))
            << writer.Output();
    }
}

// Readers count the bytes of binary elements, so the length before them has to be theirs.
TEST(WritersTest, WritesBinaryElementsAsTheyAre) {
    // As in the literal's count, the closing NUL is the twelfth byte. The value holds both ~ and
    // ', the segment terminators of X12 and EDIFACT, and neither may be released or refused here.
    const std::string bytes("%PDF\0~1.7'\xFF", 12);
    const struct {
        ComponentExports exports;
        const char* script;
        // The object of EDIFACT gets neither terminator nor suffix, so UNP follows its last byte
        // directly, and UNT does not count it: UNH, UNO, UNP and UNT make 4. The announced length
        // may be the first component of a composite, as in 12:14:1:A, and a USH may stand between
        // UNO and the object.
        std::string output;  // of the segments; empty for 1099
    } kCases[] = {
        {EXPORTS_OF(X12Writer), "StartTransaction 102\n|102|1\n+BIN|12",
         "~BIN*12*" + bytes + "~SE*3*1~"},
        {EXPORTS_OF(X12Writer), "StartTransaction 102\n|102|1\n+BIN|11", ""},
        {EXPORTS_OF(EDIFACTWriter),
         "Config SegmentSuffix=3\nStartTransaction MEDBIN\n|1\n+UNO|5|R|T|12\nStartSegment OBJECT",
         "'" + bytes + "UNP+12+5'\r\nUNT+4+1'\r\n"},
        {EXPORTS_OF(EDIFACTWriter),
         "Config SegmentSuffix=3\nStartTransaction MEDBIN\n|1\n+UNO|5|AID:77|OBJ:TXT|12:14:1:A\n"
         "+USH|1\nStartSegment OBJECT",
         "'USH+1'" + bytes + "UNP+12+5'\r\nUNT+5+1'\r\n"},
        {EXPORTS_OF(EDIFACTWriter),
         "StartTransaction MEDBIN\n|1\n+UNO|5|R|T|11\nStartSegment OBJECT", ""},
        {EXPORTS_OF(EDIFACTWriter), "StartTransaction MEDBIN\n|1\nStartSegment OBJECT", ""},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.script);
        WriterHost writer(c.exports);
        ASSERT_EQ(writer.Run(c.script), 0) << writer.LastError();
        // The script lines carry plain text, so the bytes go in by pointer and length. The
        // const_cast is needed because the arguments are an array of void*.
        void* arguments[] = {const_cast<char*>(bytes.data())};
        int lengths[] = {static_cast<int>(bytes.size())};
        ASSERT_EQ(
            writer.CallRaw(QUORVELEDI_X12WRITER_DO_WRITE_ELEMENT_STRING, 1, arguments, lengths), 0);
        // The write itself returns 0 even if the length is wrong. Announced and real length are
        // compared when the segment ends, so 11 for twelve bytes gives 1099 here.
        EXPECT_EQ(writer.Run("EndSegment"), c.output.empty() ? 1099 : 0) << writer.LastError();
        if (!c.output.empty()) {
            const bool isEdifact = c.output.starts_with("'");
            // The object has to be followed by its UNP, with the same length and reference, before
            // the transaction can end.
            ASSERT_EQ(writer.Run(isEdifact ? "+UNP|12|5\nEndTransaction" : "EndTransaction"), 0);
            EXPECT_TRUE(writer.Output().ends_with(c.output)) << writer.Output();
        }
    }
    // An object that is announced and does not come would be the segments behind it.
    WriterHost writer(EXPORTS_OF(EDIFACTWriter));
    // Here UNP follows UNO without any object, which is refused when the UNP ends.
    ASSERT_EQ(writer.Run("StartTransaction MEDBIN\n|1\n+UNO|5|R|T|11\n+UNP|11|5"), 0);
    EXPECT_EQ(writer.Run("EndSegment"), 1099);
}

// EDI has no place for a NUL, so a value with one is refused whole. One that only ends the value,
// and was counted, is none.
TEST(WritersTest, CutsNoValueAtANul) {
    static constexpr int kElement = QUORVELEDI_X12WRITER_DO_WRITE_ELEMENT_STRING;
    static constexpr int kComponent = QUORVELEDI_X12WRITER_DO_WRITE_COMPONENT_STRING;
    const struct {
        ComponentExports exports;
        // The EDIFACT script opens an element first, because WriteComponentString is refused
        // without StartElement.
        const char* script;
        int method;
        std::string output;  // for the value "ab"
    } kCases[] = {
        {EXPORTS_OF(X12Writer), "StartTransaction 850\n|850|1\nStartSegment N1", kElement,
         "ST*850*1~N1*ab~"},
        {EXPORTS_OF(EDIFACTWriter), "StartTransaction X\n|1\nStartSegment FTX\nStartElement",
         kComponent, "FTX+ab'"},
        {EXPORTS_OF(VDAWriter), "StartTransaction 511\nStartSegment 511", kElement, "511ab"},
    };
    for (const auto& c : kCases) {
        // The views are built with explicit lengths, 3 and 4, so that the NUL is counted. The
        // first value ends with it and is written as ab; the second has a byte behind it and is
        // refused.
        for (const std::string_view value : {std::string_view("ab\0", 3), {"ab\0c", 4}}) {
            SCOPED_TRACE(c.script);
            WriterHost writer(c.exports);
            ASSERT_EQ(writer.Run(c.script), 0) << writer.LastError();
            void* arguments[] = {const_cast<char*>(value.data())};
            int lengths[] = {static_cast<int>(value.size())};
            ASSERT_EQ(writer.CallRaw(c.method, 1, arguments, lengths), 0);
            // As with other values, the write returns 0 and the refusal comes with the end of the
            // segment.
            EXPECT_EQ(writer.Run("EndSegment"), value.back() == '\0' ? 0 : 1099);
            EXPECT_EQ(writer.Output().ends_with(c.output), value.back() == '\0') << writer.Output();
        }
    }
    // A whole transaction may have binary elements.
    const std::string text("ST*275*1~BIN*3*a\0b~SE*3*1~", 26);
    WriterHost writer;
    ASSERT_EQ(writer.Run(kX12Header), 0);
    void* arguments[] = {const_cast<char*>(text.data())};
    int lengths[] = {static_cast<int>(text.size())};
    // The text has 26 bytes, and BIN announces 3 for a, NUL and b. The NUL is part of the binary
    // element, so the transaction is written unchanged.
    EXPECT_EQ(writer.CallRaw(QUORVELEDI_X12WRITER_DO_WRITE_TRANSACTION, 1, arguments, lengths), 0);
    EXPECT_TRUE(writer.Output().ends_with(text)) << writer.Output();
    // One of HL7 has none, and may come with the length of its buffer.
    const std::string buffer("MSH|^~\\&|A\rPID|2\r\0PID|1\r\0", 25);
    WriterHost hl7(EXPORTS_OF(HL7Writer));
    ASSERT_EQ(hl7.Run("StartInterchange 2.5"), 0);
    void* given[] = {const_cast<char*>(buffer.data())};
    int givenLengths[] = {static_cast<int>(buffer.size())};
    EXPECT_EQ(hl7.CallRaw(QUORVELEDI_X12WRITER_DO_WRITE_TRANSACTION, 1, given, givenLengths), 0);
    // The buffer has 25 bytes and its text ends at the NUL behind the first 17. PID|2 is written,
    // and the older PID|1 behind it is not.
    EXPECT_TRUE(hl7.Output().ends_with("\rPID|2\r")) << hl7.Output();
}

TEST(WritersTest, UsesTheSeparatorsThatTheHostWritesIntoTheHeader) {
    // ISA11 is ! and ISA16 is /, and both replace the writer's own separators from here on.
    const std::string header =
        "StartInterchange 005010\n|00|-|00|-|ZZ|S|ZZ|R|260709|1200|!|00501|000000001|0|P|/\n"
        "StartTransaction 837\n|837|0001\n";
    WriterHost x12;
    // The value "HC:1>2" is written as the components HC and "1>2". As / now divides components, >
    // and ^ are plain text.
    ASSERT_EQ(x12.Run(header + "+SV1|HC:1>2\nRepeatElement\n|a^b\nEndSegment"), 0);
    EXPECT_TRUE(x12.Output().ends_with("*P*/~ST*837*0001~SV1*HC/1>2!a^b~")) << x12.Output();
    // The same / inside a value is now refused, since X12 has no release character to mark it as
    // text.
    EXPECT_EQ(x12.Run("+MSG|a/b\nEndSegment"), 1099);
    // They hold for that document alone.
    ASSERT_EQ(x12.Run("EndInterchange\nStartTransaction 837\n|837|0001\n+SV1|HC:1\nEndSegment"), 0);
    // The output holds the new document alone, and its component separator is > again.
    EXPECT_EQ(x12.Output(), "ST*837*0001~SV1*HC>1~");
    // Without a repetition separator in ISA11, readers take its byte for text.
    ASSERT_EQ(x12.Run(std::string(kX12Header) + "StartTransaction 850\n|850|1\n+N1|a^b"), 0);
    EXPECT_EQ(x12.Run("RepeatElement"), 1010);
    ASSERT_EQ(x12.Run("EndSegment"), 0);
    EXPECT_TRUE(x12.Output().ends_with("~N1*a^b~")) << x12.Output();
    // ISA12 says 00403 although StartInterchange named 005010 and ISA11 holds ^. Repetitions are
    // refused, so the version in the header decides.
    EXPECT_EQ(x12.Run("StartInterchange 005010\n|00|-|00|-|ZZ|S|ZZ|R|260709|1200|^|00403|1|0|P|>\n"
                      "StartTransaction 850\n|850|1\n+N1|a\nRepeatElement"),
              1010);

    WriterHost hl7(EXPORTS_OF(HL7Writer));
    // MSH-2 makes $ the component separator. A $ inside a value is then escaped as \S\, while ^
    // stays as it is.
    ASSERT_EQ(hl7.Run("StartTransaction ADT_A01\n|-|$~\\&|a:b\n+PID|a$b^c\nEndSegment"), 0);
    EXPECT_TRUE(hl7.Output().starts_with("MSH|$~\\&|a$b")) << hl7.Output();
    EXPECT_TRUE(hl7.Output().ends_with("PID|a\\S\\b^c\r")) << hl7.Output();
}

// Readers go by the header, also where the host wants no such separator.
TEST(WritersTest, NoValueHasWhatTheHeaderMakesASeparator) {
    const struct {
        ComponentExports exports;
        // Each script takes a character away by its setting or writes a header that gives it a
        // meaning. X12 refuses a value that holds it; EDIFACT and TRADACOMS release it with ?. In
        // EDIFACT the asterisk is released under UNOC:4 but left alone under UNOC:3, where it
        // divides nothing.
        std::string script;
        const char* output;  // null for 1099
    } kCases[] = {
        {EXPORTS_OF(X12Writer),
         "Config RepetitionChar=\nStartInterchange "
         "005010\n|00|-|00|-|ZZ|S|ZZ|R|260709|1200|^|00501|"
         "1|0|P|>\nStartTransaction 850\n|850|1\n+N1|a^b",
         nullptr},
        {EXPORTS_OF(X12Writer),
         "Config ComponentDelimiter=\nStartInterchange 004010\n|00|-|00|-|ZZ|S|ZZ|R|260709|1200|U|"
         "00401|1|0|P|>\nStartTransaction 850\n|850|1\n+N1|a>b",
         nullptr},
        {EXPORTS_OF(EDIFACTWriter),
         "Config IncludeUNA=False\nConfig RepetitionChar=\nStartInterchange\n"
         "|UNOC:4|S:|R:|20260709:1200|42\nStartTransaction ORDERS\n|1\n+BGM|a*b",
         "'BGM+a?*b'"},
        {EXPORTS_OF(EDIFACTWriter),
         "Config IncludeUNA=False\nConfig ReleaseChar=\nStartInterchange\n"
         "|UNOC:3|S:|R:|260709:1200|42\nStartTransaction ORDERS\n|1\n+BGM|a?b*c",
         "'BGM+a??b*c'"},
        {EXPORTS_OF(TRADACOMSWriter),
         "Config ComponentDelimiter=\nStartInterchange 9\n|ANA:1\nStartTransaction\n|1|ORDHDR:9\n"
         "StartSegment TYP\nWriteElementString a:b",
         "'TYP=a?:b'"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.script);
        WriterHost writer(c.exports);
        // The values are accepted at first; the next line has to find the refusal when the segment
        // ends.
        ASSERT_EQ(writer.Run(c.script), 0) << writer.LastError();
        EXPECT_EQ(writer.Run("EndSegment"), c.output == nullptr ? 1099 : 0);
        EXPECT_TRUE(c.output == nullptr || writer.Output().ends_with(c.output)) << writer.Output();
    }
}

TEST(WritersTest, RefusesWhatIsOutOfPlace) {
    // FlushSegment closes the ISA, so that the refusals behind it are not about an open header
    // segment.
    const std::string header = std::string(kX12Header) + "FlushSegment\n";
    const std::string transaction = "StartTransaction 850\n|850|0001\n";
    constexpr char kNoSegment[] =
        "A new segment must be started before writing elements or components to it.";
    const struct {
        // Run splits scripts at line feeds only, so "ElementDelimiter=\r" sets CR as the
        // separator, which clashes with suffix 1. Positions in the messages count from 0: the
        // third element of CTT is at position 2.
        std::string script;
        int code;
        const char* error;
    } kCases[] = {
        {"WriteElementString A", 1010, kNoSegment},
        {"SkipElement", 1010, kNoSegment},
        {"StartElement", 1010, kNoSegment},
        {"EndElement", 1010, kNoSegment},
        {"SkipComponent", 1010, kNoSegment},
        {"WriteComponentString A", 1010, kNoSegment},
        {"RepeatElement", 1010, kNoSegment},
        {header + "+BEG", 1010, "Cannot create a new segment before creating a transaction first."},
        {"+TA1", 1010, "Cannot create a new TA1 segment before creating a interchange first."},
        {header + transaction + "+TA1", 1010,
         "Cannot create a new TA1 segment before creating a interchange first."},
        {header + "EndFunctionalGroup", 1010, "There is no open functional group"},
        {header + transaction + "WriteComponentString A", 1010,
         "StartElement must be called before calling WriteComponentString."},
        {header + transaction + "WriteTransaction ST~", 1010,
         "Cannot write a new transaction until the previous one has been closed."},
        {"StartInterchange 00401\n|00\nRepeatElement", 1010,
         "The current EDI standard/version does not support repeatable elements."},
        {"Config RepetitionChar=\nStartInterchange 005010\n|00\nRepeatElement", 1010,
         "A RepeatDelimiter must be set before starting a new document if repeated elements are "
         "used."},
        {"StartInterchange 005010\nRepeatElement", 1011,
         "Segment ISA does not have an element at position -1"},
        {"Config SegmentDelimiter=\nStartInterchange", 1010,
         "Suffix is required when segment delimiter is empty."},
        {"StartInterchange 005010\n|00\nEndInterchange", 1011,
         "Segment ISA does not have a value for field Control Number"},
        {"LoadSchema " + kSchema + "\n" + header + transaction + "+XYZ", 1004,
         "The segment with tag XYZ is not defined in the specified schema"},
        {"LoadSchema " + kSchema + "\n" + header + transaction + "+CTT|1|2|3", 1010,
         "Transaction schema does not include a data element at position 2"},
        {"Config StrictSchemaValidation=Fail\nLoadSchema " + kSchema + "\n" + header + transaction +
             "+CTT\nEndSegment",
         1099, "Data Element CTT01 is required, but it's missing."},
        {transaction + "+MSG*x~N1", 1099, "Segment tag MSG*x~N1 contains a delimiter."},
        {"WriteTransaction ST~", 1010, "Cannot write a transaction before starting a document."},
        {"Config SegmentDelimiter=\nStartTransaction 850", 1010,
         "Suffix is required when segment delimiter is empty."},
        {"Config SegmentSuffix=1\nConfig ElementDelimiter=\r\nStartTransaction 850", 1010,
         "The suffix may not hold the element separator."},
        {"Config ReleaseChar=~\n" + transaction + "EndTransaction", 1099,
         "The release character of the output also ends its segments."},
        {"Config NoSuchSetting", -1, "Unknown config setting. (NoSuchSetting)"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.script);
        WriterHost writer;
        // Run stops at the first failure, so each row needs its refused call as the last one that
        // counts. The -1 of the unknown setting comes from the component, since a -1 from RunLine
        // would have failed the test.
        EXPECT_EQ(writer.Run(c.script), c.code);
        EXPECT_EQ(writer.LastErrorCode(), c.code);
        EXPECT_EQ(writer.LastError(), c.error);
    }
}

TEST(WritersTest, EndsWhatIsOpenBeforeItStartsTheNext) {
    const std::string transaction = "StartTransaction 850\n|850|0001\n";
    // SE01 is 2, for ST and SE themselves.
    const std::string st = "ST*850*0001~SE*2*0001~";
    const std::string gs = "GS*PO*SENDER*RECEIVER*20260709*1200*7*X*004010~";
    const struct {
        // IEA01 counts the groups if there are any and otherwise the transactions, so two
        // transactions without a group give IEA*2. A transaction from WriteTransaction counts like
        // others, a TA1 does not. With TransactionOnly the trailers GE and IEA are left out.
        // Transactions without an interchange are documents of their own, so the second one
        // replaces the first in the output.
        std::string script;
        std::string output;
    } kCases[] = {
        {kX12Header + transaction + transaction + "EndInterchange",
         kIsa + st + st + "IEA*2*000000001~"},
        {kX12Header + std::string(kX12Group) + transaction + kX12Group + "EndInterchange",
         kIsa + gs + st + "GE*1*7~" + gs + "GE*0*7~IEA*2*000000001~"},
        // The first document is complete before the second one replaces it.
        {kX12Header + transaction + kX12Header + "EndInterchange",
         std::string(kIsa) + "IEA*0*000000001~"},
        {"Config TransactionOnly=true\n" + std::string(kX12Header) + kX12Group + transaction +
             "EndTransaction\nEndInterchange",
         kIsa + gs + st},
        {kX12Header + std::string(kX12Group) +
             "WriteTransaction ST*1~SE*2~\nEndFunctionalGroup\nEndInterchange",
         kIsa + gs + "ST*1~SE*2~GE*1*7~IEA*1*000000001~"},
        // Neither a group nor a transaction needs an interchange.
        {kX12Group + transaction + "EndInterchange", gs + st + "GE*1*7~"},
        {transaction + "EndTransaction\n" + transaction + "EndInterchange", st},
        {kX12Header + std::string("+TA1|1|260709|1200|A|000\nEndInterchange"),
         std::string(kIsa) + "TA1*1*260709*1200*A*000~IEA*0*000000001~"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.script);
        WriterHost writer;
        EXPECT_EQ(writer.Run(c.script), 0) << writer.LastError();
        // Compares the whole output, so a missing or doubled trailer fails the row.
        EXPECT_EQ(writer.Output(), c.output);
    }
}

// A host that ignores codes has all that follows where it belongs.
TEST(WritersTest, ThePlaceOfARefusedValueStaysEmpty) {
    // Its last element is composite, with two components.
    const std::string reference = "LoadSchema " + kSchema + "\n" + kX12Header +
                                  "StartTransaction 850\n|850|0001\n+REF|IA|x|-";
    const struct {
        ComponentExports exports;
        std::string before;
        // A simple value for a composite element gives 1020, and a third component for an element
        // with two gives 1011. In the REF row both the skipped and the refused element keep their
        // separators, giving x**, while in the last row the skipped component at the end leaves
        // none.
        const char* refused;
        int code;
        const char *after, *expected;
    } kCases[] = {
        {EXPORTS_OF(HL7Writer), "StartTransaction ADT_A01\n|-|^~\\&", "|LAB", 1020,
         "|-|-|-|2026:|-|ADT:A01|7|P:|2.3:", "MSH|^~\\&|||||2026||ADT^A01|7|P|2.3\r"},
        {EXPORTS_OF(EDIFACTWriter), "StartInterchange", "|UNOC", 1020, "|S:|R:|260709:1200|42",
         "'UNB++S+R+260709:1200+42'"},
        {EXPORTS_OF(X12Writer), reference, "|c", 1020, "EndSegment", "~REF*IA*x**~"},
        {EXPORTS_OF(X12Writer),
         reference + "\nStartElement\nWriteComponentString aa\nSkipComponent",
         "WriteComponentString c", 1011, "EndElement", "~REF*IA*x**aa~"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.before + c.refused);
        WriterHost writer(c.exports);
        ASSERT_EQ(writer.Run(c.before), 0) << writer.LastError();
        EXPECT_EQ(writer.Run(c.refused), c.code);
        // The script goes on as if nothing had failed. For MSH, the refused LAB was MSH-3, so
        // three skips lead to MSH-7 and 2026 stands there.
        ASSERT_EQ(writer.Run(c.after), 0) << writer.LastError();
        ASSERT_EQ(writer.Run("EndInterchange"), 0) << writer.LastError();
        EXPECT_NE(writer.Output().find(c.expected), std::string::npos) << writer.Output();
    }
}

TEST(WritersTest, CountsNoSegmentThatWasRefused) {
    WriterHost writer;
    // The ~ inside BEG02 is refused when the segment ends, and the whole segment is dropped with
    // it.
    ASSERT_EQ(writer.Run("StartTransaction 850\n|850|0001\n+BEG|a~b\nEndSegment"), 1099);
    ASSERT_EQ(writer.Run("EndInterchange"), 0);
    // SE01 counts ST and SE, and the dropped BEG is not in it.
    EXPECT_EQ(writer.Output(), "ST*850*0001~SE*2*0001~");
}

// Before syntax version 4 there are repetitions only for a host who names their separator, and only
// a UNA can tell readers of it. A later document has a UNA if it cannot be read without.
TEST(WritersTest, WritesTheServiceStringWhereItIsNeeded) {
    const struct {
        const char *setting, *version;
        // The character before the terminator in a UNA is the repetition separator, or a space if
        // there is none. A changed element delimiter, or a repetition separator under version 3,
        // has to be announced in every document; under version 4 the asterisk is known without it.
        const char *first, *later;  // before the UNB of these documents
        const char* segment;        // without "*c" where repetitions are refused
    } kCases[] = {
        {"IncludeUNA=True", "3", "UNA:+.? '", "", "BGM+a*b'"},
        {"IncludeUNA=False", "3", "", "", "BGM+a*b'"},
        {"ElementDelimiter=/", "3", "UNA:/.? '", "UNA:/.? '", "BGM/a*b'"},
        {"RepetitionChar=*", "3", "UNA:+.?*'", "UNA:+.?*'", "BGM+a?*b*c'"},
        {"RepetitionChar=!", "3", "UNA:+.?!'", "UNA:+.?!'", "BGM+a*b!c'"},
        {"IncludeUNA=True", "4", "UNA:+.?*'", "", "BGM+a?*b*c'"},
        {"IncludeUNA=False", "4", "", "", "BGM+a?*b*c'"},
        {"RepetitionChar=*", "4", "UNA:+.?*'", "", "BGM+a?*b*c'"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(std::string(c.setting) + " " + c.version);
        WriterHost writer(EXPORTS_OF(EDIFACTWriter));
        ASSERT_EQ(writer.Config(c.setting), 0);
        const std::string segment = c.segment;
        // The expected segment also tells whether RepeatElement may succeed: it ends with c' only
        // in rows that allow it.
        const bool repeats = segment.ends_with("c'");
        // Reset keeps the setting, and the next document is the first one again.
        for (const bool isFirst : {true, false, false, true}) {
            // The setting was made once before the loop, so every Reset in it has to keep that
            // setting.
            ASSERT_EQ(writer.Run(std::string(isFirst ? "Reset\n" : "") +
                                 "StartInterchange\n|UNOC:" + c.version +
                                 "|S:|R:|260709:1200|42\nStartTransaction ORDERS\n|1\n+BGM|a*b"),
                      0);
            // Where repetitions are refused, Run stops at RepeatElement and c is not written,
            // which leaves BGM as the table has it.
            EXPECT_EQ(writer.Run("RepeatElement\n|c"), repeats ? 0 : 1010);
            ASSERT_EQ(writer.Run("EndInterchange"), 0);
            EXPECT_TRUE(
                writer.Output().starts_with(std::string(isFirst ? c.first : c.later) + "UNB"))
                << writer.Output();
            EXPECT_NE(writer.Output().find("'" + segment), std::string::npos) << writer.Output();
        }
    }

    // Without an interchange, nothing tells the version.
    WriterHost writer(EXPORTS_OF(EDIFACTWriter));
    // The writer still allows repetitions here and therefore releases the asterisk in a*b. With no
    // version known, the places for it in UNH stay empty.
    ASSERT_EQ(writer.Run("StartTransaction ORDERS\n|1\n+BGM|a*b\nRepeatElement\n|c\nEndSegment"),
              0);
    EXPECT_EQ(writer.Output(), "UNH+1+ORDERS:::UN'BGM+a?*b*c'");
}

TEST(WritersTest, TheServiceStringLeavesWithItsHeader) {
    // The header ends with a bar and no control number. That makes it incomplete, and the tests
    // below add 42 or 43 to complete it.
    const std::string header = "StartInterchange\n|UNOC:3|S:|R:|260709:1200|";
    WriterHost writer(EXPORTS_OF(EDIFACTWriter));
    ASSERT_EQ(writer.SetNumber(kSuffix, 2), 0);
    ASSERT_EQ(writer.Run(header), 0);
    EXPECT_EQ(writer.Run("FlushSegment"), 1011);
    // The UNA was not told in advance: with its UNB refused, neither the output nor the events
    // have any of it.
    EXPECT_EQ(writer.Output() + writer.output, "");
    EXPECT_EQ(writer.Run("EndInterchange"), 1011);
    // One that was refused is no reason for the next to have none.
    ASSERT_EQ(writer.Run(header + "42"), 0);
    // Also for a complete header nothing is written as long as its segment is open.
    EXPECT_EQ(writer.Output() + writer.output, "");
    ASSERT_EQ(writer.Run("FlushSegment"), 0);
    // The suffix is told as a piece of its own. So three line feeds follow each segment: one from
    // the handler, the suffix 2 itself, and one more from the handler.
    EXPECT_EQ(writer.output, "UNA:+.? '\n\n\nUNB+UNOC:3+S+R+260709:1200+42'\n\n\n");

    // The next one has a file of its own.
    const TempFolder folder;
    ASSERT_EQ(writer.Run("Reset\n" + header + "42\nFlushSegment"), 0);
    // The file is named while the former document is still open. It takes effect with the next
    // StartInterchange.
    ASSERT_EQ(writer.Set(kOutputFile, folder.At("order.edi")), 0);
    ASSERT_EQ(writer.Run(header + "43\nEndInterchange"), 0);
    // A new file begins with a UNA although an earlier document had one. The line feeds are gone
    // because Reset has set the suffix back to 0.
    EXPECT_EQ(folder.Content("order.edi"), "UNA:+.? 'UNB+UNOC:3+S+R+260709:1200+43'UNZ+0+43'");
}

TEST(WritersTest, KeepsPropertiesAndSettingsWithinTheirRules) {
    WriterHost writer;
    EXPECT_EQ(writer.SetNumber(kFileWriteMode, 1), 0);
    // Mode 2 is refused and leaves the former mode in place, whereas the unknown mode 7 below is
    // accepted and becomes 0.
    EXPECT_EQ(writer.SetNumber(kFileWriteMode, 2), 1000);
    EXPECT_EQ(writer.LastError(), "Appending is not currently supported.");
    EXPECT_EQ(writer.Number(kFileWriteMode), 1);
    EXPECT_EQ(writer.SetNumber(kFileWriteMode, 7), 0);
    EXPECT_EQ(writer.Number(kFileWriteMode), 0);
    // The output can be read but not set.
    EXPECT_EQ(writer.Set(kOutputData, "text"), -1);

    ASSERT_EQ(writer.SetNumber(kSuffix, 3), 0);
    ASSERT_EQ(writer.Run("Config ElementDelimiter=+\n" + std::string(kX12Header)), 0);
    // What would change the syntax in the middle of a document is ignored.
    EXPECT_EQ(writer.SetNumber(kSuffix, 1), 0);
    // The setter returned 0, so a host sees only by reading back that its change was ignored.
    EXPECT_EQ(writer.Number(kSuffix), 3);
    ASSERT_EQ(writer.Config("ElementDelimiter=*"), 0);
    // Config with a name and no = asks for the value, which comes as the reply.
    ASSERT_EQ(writer.Config("ElementDelimiter"), 0);
    EXPECT_EQ(writer.Reply(), "+");
    writer.output.clear();
    // An empty WriteTransaction is accepted and writes nothing. The last line gives the expected
    // 1010, because EndSegment has left no open segment.
    ASSERT_EQ(
        writer.Run("WriteTransaction\nStartTransaction 1\n|1|2\nEndSegment\nWriteElementString"),
        1010);
    EXPECT_TRUE(writer.output.ends_with("~\n\r\n\nST+1+2~\n\r\n\n")) << writer.output;

    // Reset drops the document; settings and delimiters stay.
    ASSERT_EQ(writer.Run("Config TransactionOnly=true\nReset"), 0);
    // Joins two checks: the output is empty and the suffix is 0 again.
    EXPECT_EQ(writer.Output() + std::to_string(writer.Number(kSuffix)), "0");
    ASSERT_EQ(writer.Config("TransactionOnly"), 0);
    // The reply has a form of its own and does not repeat the "true" that was given.
    EXPECT_EQ(writer.Reply(), "True");
    ASSERT_EQ(writer.Config("ElementDelimiter"), 0);
    EXPECT_EQ(writer.Reply(), "+");
}

TEST(WritersTest, WarnsOfWhatDoesNotFitTheSchema) {
    WriterHost writer;
    // The second warning needs the cross-field setting. N1 has 92 in N103 but no N104, which the
    // schema wants as a pair. Without the strict setting such findings are only told, and the
    // script runs to its end.
    ASSERT_EQ(writer.Run("Config CrossFieldValidationEnabled=true\nLoadSchema " + kSchema + "\n" +
                         kX12Header + "StartTransaction 850\n|850|0001\n" +
                         "+BEG|99|SA|4711||20260709\n+N1|ST|ACME|92\n+N1Loop1/N3|Road 5\n" +
                         "EndInterchange"),
              0)
        << writer.LastError();
    EXPECT_EQ(writer.events,
              "Warning 12 Value for field BEG01 has value (99) not included in enumeration. #2 BEG "
              "8/7 at 1\n"
              "Warning 40 Paired rule validation failed. The following elements are missing from "
              "this container: N104 #3 N1 8/1 at 0\n");
    // The loop in the path N1Loop1/N3 is not written; only the tag N3 is.
    EXPECT_TRUE(writer.Output().ends_with(
        "BEG*99*SA*4711**20260709~N1*ST*ACME*92~N3*Road 5~SE*5*0001~IEA*1*000000001~"))
        << writer.Output();
}

TEST(WritersTest, WritesFiles) {
    const TempFolder folder;
    // The file exists from the start, which the default write mode has to refuse.
    const std::string path = folder.Put("order.edi", "kept");
    WriterHost writer;
    ASSERT_EQ(writer.Set(kOutputFile, path), 0);
    const std::string text =
        "File \"" + path + "\" exists and FileWriteMode is not set to overwrite or append.";
    EXPECT_EQ(writer.Run("StartInterchange 00401"), 306);
    EXPECT_EQ(writer.LastError(), text);
    EXPECT_EQ(writer.events, "Error 306 " + text + "\n");
    // Nor is the file emptied for a document that cannot begin.
    ASSERT_EQ(writer.SetNumber(kFileWriteMode, 1), 0);
    // Overwriting is allowed now, but the missing terminator is found first. The file must be
    // opened only after such checks, or its content would be lost.
    EXPECT_EQ(writer.Run("Config SegmentDelimiter=\nStartInterchange 00401"), 1010);
    EXPECT_EQ(folder.Content("order.edi"), "kept");

    ASSERT_EQ(
        writer.Run("Config SegmentDelimiter=~\n" + std::string(kX12Header) + "EndInterchange"), 0);
    EXPECT_EQ(folder.Content("order.edi"), std::string(kIsa) + "IEA*0*000000001~");
    // What goes to a file is not kept as output text as well.
    EXPECT_EQ(writer.Output(), "");

    ASSERT_EQ(writer.Set(kOutputFile, folder.At("missing/order.edi")), 0);
    EXPECT_NE(writer.Run("StartInterchange 00401"), 0);
}

// A child that only reads and destroys its copy leaves the file to the parent; after daemon() it
// goes on.
TEST(WritersTest, WritesAFileOnceInTwoProcesses) {
    for (const bool childGoesOn : {false, true}) {
        const TempFolder folder;
        WriterHost writer;
        writer.Set(kOutputFile, folder.At("order.edi"));
        // The header is written before the fork, so parent and child each hold a writer in the
        // middle of the same file. Anything still buffered then exists twice and may reach the
        // file only once.
        ASSERT_EQ(writer.Run(std::string(kX12Header) + "FlushSegment"), 0);
        const pid_t child = fork();
        if (child == 0) {
            const int code = childGoesOn ? writer.Run("EndInterchange") : writer.LastErrorCode();
            // _exit runs no destructors, so the child has to destroy its writer itself for the
            // test to see what that does to the file.
            writer.Destroy();
            _exit(code);
        }
        int status = -1;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        EXPECT_EQ(status, 0);
        // Just one of the two processes ends the document; the parent does so only if the child
        // did not.
        EXPECT_EQ(childGoesOn ? 0 : writer.Run("EndInterchange"), 0);
        EXPECT_EQ(folder.Content("order.edi"), std::string(kIsa) + "IEA*0*000000001~");
    }
}

// What was lost is told at the latest by the call that ends the document, and then the writer can
// be used again.
TEST(WritersTest, ReportsAFullDisk) {
    // With one segment the text still fits into a buffer and the loss shows up at the end. With
    // 20000 a write has to fail on the way, and the loop stops there.
    for (const int segments : {1, 20000}) {
        WriterHost writer;
        // /dev/full exists, so the default mode would refuse it. Every write to this device fails
        // as if the disk were full.
        ASSERT_EQ(writer.SetNumber(kFileWriteMode, 1), 0);
        ASSERT_EQ(writer.Set(kOutputFile, "/dev/full"), 0);
        ASSERT_EQ(writer.Run(std::string(kX12Header) + "StartTransaction 850\n|850|0001"), 0);
        int code = 0;
        for (int i = 0; i < segments && code == 0; ++i) {
            code = writer.Run("+N1|ST|A company with a long name");
        }
        EXPECT_EQ(code != 0, segments > 1);
        // The end of the document reports the loss also when an earlier segment had already
        // failed.
        EXPECT_EQ(writer.Run("EndInterchange"), 6);
        EXPECT_NE(writer.LastError(), "");

        // An empty name leads the output back into memory, and the next document shows that no
        // error was left behind.
        ASSERT_EQ(writer.Set(kOutputFile, ""), 0);
        EXPECT_EQ(writer.Run(std::string(kX12Header) + "EndInterchange"), 0);
        EXPECT_EQ(writer.Output(), std::string(kIsa) + "IEA*0*000000001~");
    }
}

// A handler may write on, end the document, begin the next one or drop everything.
TEST(WritersTest, LetsHandlersCallTheWriter) {
    const struct {
        const char* call;
        int at;  // event
    } kCases[] = {
        {"StartSegment REF", QUORVELEDI_X12WRITER_ON_OUTPUT},
        {"StartTransaction 850", QUORVELEDI_X12WRITER_ON_OUTPUT},
        {"EndInterchange", QUORVELEDI_X12WRITER_ON_OUTPUT},
        {"StartInterchange 00401", QUORVELEDI_X12WRITER_ON_OUTPUT},
        {"Reset", QUORVELEDI_X12WRITER_ON_OUTPUT},
        {"StartSegment REF", QUORVELEDI_X12WRITER_ON_WARNING},
        {"EndInterchange", QUORVELEDI_X12WRITER_ON_WARNING},
        {"StartInterchange 00401", QUORVELEDI_X12WRITER_ON_WARNING},
        {"Reset", QUORVELEDI_X12WRITER_ON_WARNING},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(std::string(c.call) + " in event " + std::to_string(c.at));
        WriterHost writer;
        // The calls made in the handler raise events themselves. This flag keeps them from calling
        // the writer again without end.
        bool inside = false;
        writer.handler = [&](int event, void**) {
            if (event == c.at && !inside) {
                inside = true;
                (void)writer.Run(c.call);
                inside = false;
            }
            return 0;
        };
        (void)writer.Run("LoadSchema " + kSchema + "\n" + kX12Header +
                         "StartTransaction 850\n|850|0001\n+BEG|99|SA|4711||20260709\n+N1|XX\n"
                         "EndInterchange");
        // Results inside the loop are ignored, because a handler may well have ended the document.
        // What counts is that a reset afterwards gives a writer that works, without the handler's
        // interference.
        writer.handler = nullptr;
        ASSERT_EQ(writer.Run("Reset\n" + std::string(kX12Header) + "EndInterchange"), 0);
        EXPECT_EQ(writer.Output(), std::string(kIsa) + "IEA*0*000000001~");
    }

    // When the service string is told, the header behind it is written too.
    const std::string interchange = "StartInterchange\n|UNOC:3|S:|R:|260709:1200|42\n";
    for (const char* call : {"EndInterchange", "Reset"}) {
        WriterHost writer(EXPORTS_OF(EDIFACTWriter));
        bool isFirst = true;
        std::string output;
        writer.handler = [&](int, void**) {
            // Only the first event makes the call. exchange clears the flag before the call, so
            // the events raised by it go straight through.
            if (std::exchange(isFirst, false)) {
                EXPECT_EQ(writer.Run(call), 0) << writer.LastError();
                output = writer.Output();
            }
            return 0;
        };
        EXPECT_EQ(writer.Run(interchange + "FlushSegment"), 0);
        // EndInterchange inside the event finds a complete document with UNB and UNZ, while Reset
        // leaves nothing.
        EXPECT_EQ(output, *call == 'R' ? "" : "UNA:+.? 'UNB+UNOC:3+S+R+260709:1200+42'UNZ+0+42'");
        // The outer FlushSegment returned 0 though its document had gone meanwhile, and no segment
        // is open afterwards.
        EXPECT_EQ(writer.Run("SkipElement"), 1010);
        EXPECT_EQ(writer.Run(interchange + "EndInterchange"), 0);
        EXPECT_TRUE(writer.Output().ends_with("UNB+UNOC:3+S+R+260709:1200+42'UNZ+0+42'"));
    }
}

TEST(WritersTest, GoesWhenAHandlerDestroysIt) {
    WriterHost writer;
    int events = 0;
    writer.handler = [&](int, void**) {
        ++events;
        writer.Destroy();
        return 0;
    };
    // No schema is loaded, so starting the transaction already raises an event. The call still
    // returns 0 after its handler has destroyed the writer, and no second event follows.
    EXPECT_EQ(writer.Call(QUORVELEDI_X12WRITER_DO_START_TRANSACTION, "850"), 0);
    EXPECT_EQ(events, 1);
}
