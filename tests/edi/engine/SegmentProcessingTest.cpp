/*
 * Checks what the parser does around the messages: comparing trailers with what was read, going on
 * after faulty headers, and ending messages that have no trailer. ProcessingLog gathers findings
 * in one string, while its base keeps the events in another, so a test can look at either. Each
 * case takes a new log, and settings such as strict or the schema have to be made before Parse.
 * The control numbers and counts in the shared envelope texts belong together, so a change to one
 * of them needs a change to its partner.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "edi/ParserLog.h"
#include "edi/SchemaText.h"

namespace {

// Also keeps the codes that acknowledgments are made of: "4 IEA 001/8/7 at 0: text".
class ProcessingLog : public ParserLog {
public:
    using ParserLog::ParserLog;

    int Report(const ValidationWarning& w) override {
        findings += std::to_string(w.code) + " " + std::string(w.segmentTag) + " " +
                    std::string(w.interchangeCode) + "/" + std::string(w.segmentCode) + "/" +
                    std::string(w.elementCode) + " at " + std::to_string(w.elementPosition) + ": " +
                    std::string(w.text) + "\n";
        // The answer steers the parser: 0 lets it go on, while the failure reported to the owner
        // ends the parse with 1099 and leaves the finding's text as the last error.
        return strict ? owner.ReportFailure(1099, w.text) : 0;
    }

    bool strict = false;
};

// ISA fields have fixed widths and nothing is padded here, so a date must have six characters and
// a time four, even when faulty as in 26X709. The control number 000000001 is the one that IEA02
// has to repeat.
std::string Isa(std::string_view date = "260709", std::string_view time = "1200") {
    return "ISA*00*          *00*          *ZZ*SENDER         *ZZ*RECEIVER       *" +
           std::string(date) + "*" + std::string(time) + "*^*00501*000000001*0*P*:~";
}

// The 7 is the control number that GE02 in kGroupEnd repeats. That text also claims one
// transaction and one group, so exactly one transaction belongs between the two.
constexpr std::string_view kGroup = "GS*PO*S1*R1*20260709*1200*7*X*005010~";
constexpr std::string_view kGroupEnd = "GE*1*7~IEA*1*000000001~";

}  // namespace

// A segment count includes header and trailer: ST, BEG and SE make 3, so SE*3*01 passes and
// SE*4*02 gives finding 1 for the count, then 6 for the control number. Likewise MHD, CLO and MTR
// make 3.
TEST(SegmentProcessingTest, ComparesTrailersWithWhatWasRead) {
    const std::string isa = Isa();
    const std::string group(kGroup);
    const std::string groupEnd(kGroupEnd);
    // The reference 9 at the end is what the second element of UNZ is compared with.
    const std::string unb = "UNB+UNOC:3+A+B+260709:1200+9'";
    const std::string stx = "STX=ANA:1+S:S+R:R+260709:120000+X'";
    // With UNG the count in UNZ is that of groups, so two messages in one group need UNZ+1, but
    // UNZ+2 without it. A GE that follows a closed group is compared with a count of 0 and an
    // empty control number. Where T stands in place of ST no transaction begins, so the SE after
    // it is not compared and IEA*0 is right.
    const struct {
        StandardId standard;
        std::string input;
        const char* findings;
    } kCases[] = {
        {StandardId::X12, isa + group + "ST*850*01~BEG~SE*3*01~" + groupEnd, ""},
        {StandardId::X12, isa + group + "ST*850*01~BEG~SE*4*02~" + groupEnd,
         "1 SE 000/8/7 at 0: SE01 has an invalid total count number. Actual count was 3\n"
         "6 SE 000/8/7 at 0: SE02 has an invalid control number. Expected value was: 01\n"},
        {StandardId::X12, isa + group + "ST*850*01~SE*2*01~GE*2*8~IEA*0*000000002~",
         "2 GE 000/8/7 at 0: GE01 has an invalid total count number. Actual count was 1\n"
         "5 GE 000/8/7 at 0: GE02 has an invalid control number. Expected value was: 7\n"
         "3 IEA 000/8/7 at 0: IEA01 has an invalid total count number. Actual count was 1\n"
         "4 IEA 001/8/7 at 0: IEA02 has an invalid control number. Expected value was: "
         "000000001\n"},
        // Transactions outside groups are one group; a second interchange counts afresh.
        {StandardId::X12,
         isa + "ST*850*01~SE*2*01~ST*850*02~SE*2*02~IEA*1*000000001~" + isa + "IEA*0*000000001~",
         ""},
        {StandardId::X12,
         isa + "ST*850*01~SE*2*01~IEA*1*000000001~" + isa + "T*850*01~SE*2~IEA*0*000000001~",
         "30 ST 000/3/ at 0: The segment ST with tag ST is required, but was not found."
         "(Error processing segment: T)\n"},
        {StandardId::X12, isa + group + "ST*850*01~SE*2*01~GE*1*7~" + groupEnd,
         "2 GE 000/8/7 at 0: GE01 has an invalid total count number. Actual count was 0\n"
         "5 GE 000/8/7 at 0: GE02 has an invalid control number. Expected value was: \n"},
        {StandardId::X12, isa + group + "ST*850*01~SE*2~" + groupEnd,
         "6 SE 000/8/7 at 0: SE has an invalid control number. Expected value was: 01\n"},

        // EDIFACT and TRADACOMS count messages when there are no groups.
        {StandardId::Edifact, unb + "UNH+1+A:D:96A:UN'UNT+2+1'UNH+2+A:D:96A:UN'UNT+2+2'UNZ+2+9'",
         ""},
        {StandardId::Edifact, unb + "UNH+1+A:D:96A:UN'UNT+9+1'UNZ+2+8'",
         "1 UNT 000/8/7 at 0: UNT01 has an invalid total count number. Actual count was 2\n"
         "3 UNZ 000/8/7 at 0: UNZ1 has an invalid total count number. Actual count was 1\n"
         "4 UNZ 001/8/7 at 0: UNZ2 has an invalid control number. Expected value was: 9\n"},
        {StandardId::Edifact,
         unb + "UNG+A+S+R+260709:1200+5+UN+D:96A'UNH+1+A:D:96A:UN'UNT+2+1'UNH+2+A:D:96A:UN'"
               "UNT+2+2'UNE+2+5'UNZ+1+9'",
         ""},
        {StandardId::Tradacoms, stx + "MHD=1+ORDHDR:9'MTR=2'MHD=2+ORDERS:9'MTR=2'END=2'", ""},
        {StandardId::Tradacoms, stx + "MHD=1+ORDHDR:9'CLO=1'MTR=2'END=2'",
         "1 MTR 000/8/7 at 0: MTR01 has an invalid total count number. Actual count was 3\n"
         "3 END 000/8/7 at 0: END1 has an invalid total count number. Actual count was 1\n"},

        // Trailers of HL7 and VDA are built, or count what the parser does not know.
        {StandardId::Hl7, "MSH|^~\\&|A|B|C|D|2026||ADT^A01|1|P|2.3\rPID|1\r", ""},
        {StandardId::Hl7,
         "FHS|^~\\&\rBHS|^~\\&\rMSH|^~\\&|A|B|C|D|2026||ACK|1|P|2.3\rMSA|AA|1\rBTS|1\rFTS|1\r", ""},
        {StandardId::Vda, "51102110259012323625   00022000232401 231\r\n51901 end", ""},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.input);
        ProcessingLog log(c.standard);
        EXPECT_EQ(log.Parse(c.input), 0);
        EXPECT_EQ(log.findings, c.findings);
    }
}

TEST(SegmentProcessingTest, GoesOnAfterHeadersWithSmallFaults) {
    const std::string group(kGroup);
    const std::string groupEnd(kGroupEnd);
    // The GS of the last row stops after five elements, so the sixth is the first one absent. The
    // finding gives this place as 6, counted from one, while the second text says position 5,
    // counted from zero.
    const struct {
        std::string input;
        int code;
        const char* finding;
    } kCases[] = {
        {Isa("26X709") + group + "GE*0*7~IEA*1*000000001~", 0,
         "12 ISA 014/8/8 at 17: ISA09 contains invalid date.\n"},
        {Isa("260709", "12X0") + group + "GE*0*7~IEA*1*000000001~", 0,
         "12 ISA 015/8/9 at 17: ISA10 contains invalid time.\n"},
        {Isa() + "GS*PO*S1*R1*20260709*1200~", 0,
         "10 GS 024/8/1 at 6: Invalid segment: Missing elements in GS. Cannot parse version "
         "value.\n"
         "10 GS 024/8/1 at 6: Segment GS does not have an element at position 5\n"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.input);
        ProcessingLog log(StandardId::X12);
        EXPECT_EQ(log.Parse(c.input), c.code);
        // Only the beginning is compared, so findings that follow from the first fault may vary.
        // An empty expected text would match whatever was found.
        EXPECT_EQ(log.findings.substr(0, std::string_view(c.finding).size()), c.finding);
    }
}

TEST(SegmentProcessingTest, EndsAtTheFirstFindingWhenStrict) {
    ProcessingLog log(StandardId::X12);
    log.strict = true;
    // SE*9*02 is wrong in both elements, as ST and SE make 2 and the control number is 01. The
    // count is compared first, so its text is the one that remains with the owner.
    EXPECT_EQ(
        log.Parse(Isa() + std::string(kGroup) + "ST*850*01~SE*9*02~" + std::string(kGroupEnd)),
        1099);
    EXPECT_STREQ(log.owner.LastErrorText(),
                 "SE01 has an invalid total count number. Actual count was 2");
    // GE comes after the failing SE; without its event in the log, nothing past the failure was
    // handed on.
    EXPECT_EQ(log.log.find("EndFunctionalGroup"), std::string::npos);
}

// Without trailers, the segment that the schema lists last ends the message.
TEST(SegmentProcessingTest, EndsMessagesWithoutTrailerByTheSchema) {
    const std::string msh = "MSH|^~\\&|A|B|C|D|2026||ACK^A01|1|P|2.3\r";
    // The first three characters of a record are its tag. The records b and c fill one pass of the
    // loop L, and d alone makes a second, because 513 is optional.
    const std::string vda = "51102 a\r\n51202 b\r\n51302 c\r\n51202 d\r\n51902 e\r\n";
    // TXS and TXE stand in no input; they name the start and end that the parser supplies itself.
    const std::string vdaEvents =
        "StartTransaction TXS,511,StartLoop L,512,513,EndLoop,StartLoop L,512,EndLoop,519,"
        "EndTransaction TXE,";
    // ERR[0,9] may repeat, so the first ERR must not end the message yet. ZZZ after the end
    // belongs to no transaction but is still handed on. The VDA row sends the records twice, and
    // the second 511 has to open a new transaction.
    const struct {
        StandardId standard;
        const char* schema;
        std::string input;
        std::string events;
    } kCases[] = {
        {StandardId::Hl7, "MSH MSA ERR", msh + "MSA|AA\rERR|1\rZZZ|1\r",
         "StartTransaction MSH,MSA,ERR,EndTransaction TXE,ZZZ,"},
        {StandardId::Hl7, "MSH MSA ERR[0,9]", msh + "MSA|AA\rERR|1\rERR|2\r",
         "StartTransaction MSH,MSA,ERR,ERR,EndTransaction TXE,"},
        // The tag also stands earlier in the schema.
        {StandardId::Hl7, "MSH NTE1:NTE MSA NTE", msh + "NTE|1\rMSA|AA\rNTE|2\r",
         "StartTransaction MSH,NTE,MSA,NTE,EndTransaction TXE,"},
        {StandardId::Vda, "511 L[1,9]{512 513?} 519", "\xEF\xBB\xBF" + vda + vda,
         vdaEvents + vdaEvents},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.schema);
        ProcessingLog log(c.standard);
        log.schema = SchemaText::Parse(c.schema);
        EXPECT_EQ(log.Parse(c.input), 0);
        EXPECT_EQ(log.findings, "");

        std::string events;
        std::istringstream lines(log.log);
        // Each line of the log becomes its text before the bracket and a comma. The ResolveSchema
        // lines are dropped, as schema lookups are not part of the expected sequence.
        for (std::string line; std::getline(lines, line);) {
            if (!line.starts_with("ResolveSchema")) {
                events += line.substr(0, line.find('[')) + ",";
            }
        }
        // Cuts away the interchange events on both sides. Without a StartTransaction in the log,
        // find gives npos and substr throws.
        const std::size_t start = events.find("StartTransaction");
        EXPECT_EQ(events.substr(start, events.find("EndInterchange") - start), c.events);
    }
}
