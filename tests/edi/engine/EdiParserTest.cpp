/*
 * Feeds texts to EdiParser and compares events, findings and result codes as text. ParserLog
 * writes long lines with the values of the segments, StructureLog a single compact line in which
 * findings and failures stand among the segments. ExpectStructures runs each case of a table whole
 * and in small blocks, so the tables also check that nothing depends on where a block ends. Codes
 * are compared as bare numbers, and the first failure ends a parse.
 */
#include "edi/engine/parser/EdiParser.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "edi/ParserLog.h"
#include "edi/SchemaText.h"
#include "edi/engine/standards/EdifactStandard.h"
#include "edi/engine/standards/X12Standard.h"

namespace {

// A header of fixed width, 106 characters with its terminator. It brings its delimiters along: *
// behind ISA, ^ at offset 82, : at 104 and ~ at 105. Tests cut and change it at such offsets, so
// its fields must keep their lengths.
constexpr std::string_view kIsa =
    "ISA*00*          *00*          *ZZ*SENDER         *ZZ*RECEIVER       "
    "*260709*1200*^*00501*000000001*0*P*:~";

std::string X12(std::string_view body) {
    // The trailer counts 1, which fits one group, or one transaction without a group. A body with
    // neither, such as TA1 alone, gives a finding.
    return std::string(kIsa) + std::string(body) + "IEA*1*000000001~";
}

// Tests take 0, 1 and 3 by position, so a new input belongs at the end. The inputs have byte order
// marks, line breaks between segments and before a terminator, released signs, and two HL7
// messages with different delimiters in one text.
const struct Fixture {
    StandardId standard;
    std::string input;
} kFixtures[] = {
    {StandardId::X12, "\r\n  " +
                          X12("\r\nGS*PO*S1*R1*20260709*1200*1*X*005010~\r\n"
                              "ST*850*0001~\r\nPO1**1*EA:2**VN^B8*X\r\n~SE*3*0001~\r\n"
                              "GE*1*1~\r\n") +
                          "\n" + X12("TA1*1~") + "\n"},
    {StandardId::Edifact,
     "\xEF\xBB\xBFUNA:+.? '\r\nUNB+UNOC:3+A?'B+C+260709:1200+7'\r\n"
     "UNH+1+ORDERS:D:96A:UN'FTX+a??b?+c*d:?:'UNT+3+1'UNZ+1+7'"
     "UNB+UNOC:3+A+C+260709:1200+8'UNZ+0+8'"},
    {StandardId::Tradacoms,
     "STX=ANA:1+S:S+R:R+260709:120000+X'MHD=1+ORDHDR:9'CLO=a:b=c'MTR=3'"
     "END=1'"},
    {StandardId::Hl7,
     "MSH|^~\\&|A|B|C|D|2026||ADT^A01|1|P|2.3\rPID|1||x\\T\\y^z&w~v\r\r"
     "MSH|$%!#|A|B|C|D|2026||ADT$A08|2|P|2.3\rPID|1||x!T!y$z#w%v|last"},
    {StandardId::Hl7,
     "FHS|^~\\&|A|B\nBHS|^~\\&|A|B\nMSH|^~\\&|A|B|C|D|2026||ACK|1|P|2.3\n"
     "MSA|AA|1\nBTS|1\nFTS|1\n"},
    {StandardId::Vda,
     "\xEF\xBB\xBF"
     "51102110259012323625   00022000232401 231\r\n51203x\r\n51901 end"},
};

// Writes down the structure: "<" or ">" and the tag for what starts or ends, other segments with
// their values, "!" and a code for a finding, "=" and a code for a failure.
class StructureLog : public ParserLog {
public:
    using ParserLog::ParserLog;

    // Envelopes show their tags only. ResolveSchema is not overridden, so its calls go to the log
    // of the base class and not into events.
    int StartInterchange(EdiSegment& s) override { return Note("<", s.Tag()); }
    int EndInterchange(EdiSegment& s) override { return Note(">", s.Tag()); }
    int StartFunctionalGroup(EdiSegment& s) override { return Note("<", s.Tag()); }
    int EndFunctionalGroup(EdiSegment& s) override { return Note(">", s.Tag()); }
    int StartTransaction(EdiSegment& s) override {
        return Note("<", s.Tag() == "TXS" ? ShowSegment(s) : s.Tag());
    }
    int EndTransaction(EdiSegment& s) override { return Note(">", s.Tag()); }
    int Segment(EdiSegment& s) override { return Note("", ShowSegment(s)); }
    int Report(const ValidationWarning& w) override { return Note("!", std::to_string(w.code)); }
    // Takes everything in the order of the calls, so a case also fixes where among the segments a
    // finding came up.
    int Note(std::string_view mark, std::string_view text) {
        events.append(events.empty() ? "" : " ").append(mark).append(text);
        return 0;
    }

    std::string events;
};

struct StructureCase {
    std::string input;
    std::string events;
    std::shared_ptr<const SchemaTransactionSet> schema = nullptr;
};

void ExpectStructures(StandardId standard, std::initializer_list<StructureCase> cases) {
    for (const StructureCase& c : cases) {
        // A block of one byte puts an end behind every byte, so the parser cannot rely on seeing
        // two bytes at once; five leaves longer stretches together.
        for (const std::size_t blockLength : {std::string::npos, std::size_t{1}, std::size_t{5}}) {
            StructureLog log(standard);
            log.schema = c.schema;
            // A failure stops the parsing, so its "=" entry is the last one.
            if (const int code = log.Parse(c.input, [&] { return blockLength; })) {
                log.Note("=", std::to_string(code));
            }
            EXPECT_EQ(log.events, c.events)
                << testing::PrintToString(c.input) << " in blocks of " << blockLength;
        }
    }
}

const std::string kMark(kByteOrderMark);
// Built by count, since a literal would end at its first NUL.
const std::string kNuls(5, '\0');

}  // namespace

TEST(EdiParserTest, EndsOfBlocksMakeNoDifference) {
    // The fixed seed makes the cuts the same in each run, so a failure can be repeated.
    std::mt19937 random(5);
    for (const Fixture& fixture : kFixtures) {
        SCOPED_TRACE(fixture.input);
        ParserLog whole(fixture.standard);
        whole.detailed = true;
        EXPECT_EQ(whole.Parse(fixture.input), 0);
        for (const unsigned longest : {1U, 3U, 20U, 200U}) {
            ParserLog pieces(fixture.standard);
            pieces.detailed = true;
            // Lengths from 1 to longest; the 1 is added because Parse needs pieces that are not
            // empty.
            EXPECT_EQ(pieces.Parse(fixture.input, [&] { return 1 + random() % longest; }), 0);
            EXPECT_EQ(pieces.log, whole.log);
            EXPECT_EQ(pieces.findings, whole.findings);
        }
    }
}

TEST(EdiParserTest, ReadsX12) {
    ParserLog log(StandardId::X12);
    EXPECT_EQ(log.Parse(kFixtures[0].input), 0);
    // The first line, with the padded header, is left out and put in again below as the start of
    // the second interchange: both have the same header, so the two lines must be equal. The line
    // break in PO1 comes before the terminator and stays in the value, while those between
    // segments are dropped.
    EXPECT_EQ(log.log.substr(log.log.find('\n') + 1),
              "StartFunctionalGroup GS[PO][S1][R1][20260709][1200][1][X][005010]\n"
              "ResolveSchema 850 005010\n"
              "StartTransaction ST[850][0001]\n"
              "PO1[][1][EA^2][][VN^B8][X\r\n]\n"
              "EndTransaction SE[3][0001]\n"
              "EndFunctionalGroup GE[1][1]\n"
              "EndInterchange IEA[1][000000001]\n" +
                  log.log.substr(0, log.log.find('\n') + 1) +
                  "TA1[1]\n"
                  "EndInterchange IEA[1][000000001]\n"
                  "code 0 after " +
                  std::to_string(kFixtures[0].input.size()) + "\n");
    EXPECT_EQ(log.findings, "3@IEA: IEA01 has an invalid total count number. Actual count was 0\n");
}

TEST(EdiParserTest, CountsTheBytesOfBinaryElements) {
    const std::string isa = X12("").substr(0, 106);
    const std::string start = "<ISA <ST ";
    // The 7 bytes behind BIN*7* are a~SE*1~, so the terminators and the SE in them are data; the 3
    // bytes of BDS are ST*. SE*4 counts ST, BIN, BDS and SE. In the second input the length x is
    // no number and 1 is too short for ab, so these elements end at delimiters instead.
    ExpectStructures(StandardId::X12,
                     {{isa + "ST*275*1~BIN*7*a~SE*1~~BDS*ASC*3*ST*~SE*4*1~",
                       start + "BIN[7][a~SE*1~] BDS[ASC][3][ST*] >SE"},
                      // A length that is none, one that is too small, and an element too many
                      {isa + "ST*275*1~BIN*x*a~BIN*1*ab*c~BIN~SE*5*1~",
                       start + "BIN[x][a] BIN[1][ab][c] BIN[] >SE"}});
}

TEST(EdiParserTest, ReadsEdifactWithReleasedTerminatorsAndAsterisksAsText) {
    ParserLog log(StandardId::Edifact);
    EXPECT_EQ(log.Parse(kFixtures[1].input), 0);
    // The UNA string has a blank where a repetition separator could stand, so the * is text. The
    // released ' + ? and : lose their release character and stay in the values; the colon is the
    // second component of FTX, behind the ^ that ShowSegment writes.
    EXPECT_EQ(log.log,
              "StartInterchange UNB[UNOC^3][A'B^.][C^.][260709^1200][7]\n"
              "ResolveSchema ORDERS D96A\n"
              "StartTransaction UNH[1][ORDERS^D^96A^UN]\n"
              "FTX[a?b+c*d^:]\n"
              "EndTransaction UNT[3][1]\n"
              "EndInterchange UNZ[1][7]\n"
              "StartInterchange UNB[UNOC^3][A^.][C^.][260709^1200][8]\n"
              "EndInterchange UNZ[0][8]\n"
              "code 0 after " +
                  std::to_string(kFixtures[1].input.size()) + "\n");
    EXPECT_EQ(log.findings, "");
}

TEST(EdiParserTest, ServiceStringsCountForOneInterchange) {
    ParserLog log(StandardId::Edifact);
    EXPECT_EQ(log.Parse("UNA|^.! ~UNB^UNOC|3^A^B^260709|1200^7~UNZ^0^7~\n"
                        "UNB+UNOC:3+A^+B+260709:1200+8'UNZ+0+8'"),
              0);
    // The second interchange has no UNA and is read with the default signs again, so A^ is a value
    // there: in [A^^.] the first ^ is data and ^. marks the single component.
    EXPECT_EQ(log.log,
              "StartInterchange UNB[UNOC^3][A^.][B^.][260709^1200][7]\n"
              "EndInterchange UNZ[0][7]\n"
              "StartInterchange UNB[UNOC^3][A^^.][B^.][260709^1200][8]\n"
              "EndInterchange UNZ[0][8]\n"
              "code 0 after 85\n");
}

TEST(EdiParserTest, ReadsEachHl7MessageByItsOwnDelimiters) {
    ParserLog log(StandardId::Hl7);
    EXPECT_EQ(log.Parse(kFixtures[3].input), 0);
    // The input has no FHS, FTS or TXE; these events come from the parser, to enclose the file and
    // to close messages. The escaped T gives the sub-component separator of its own message, & in
    // the first and # in the second, whose header says $%!#.
    EXPECT_EQ(
        log.log,
        "StartInterchange FHS\n"
        "ResolveSchema ADT_A01 2.3\n"
        "StartTransaction MSH[|][^~\\&][A^.][B^.][C^.][D^.][2026^.][][ADT^A01][1][P^.][2.3^.]\n"
        "PID[1][][x&y^(z&w)~v]\n"
        "EndTransaction TXE\n"
        "ResolveSchema ADT_A08 2.3\n"
        "StartTransaction MSH[|][$%!#][A^.][B^.][C^.][D^.][2026^.][][ADT^A08][2][P^.][2.3^.]\n"
        "PID[1][][x#y^(z&w)~v][last]\n"
        "EndTransaction TXE\n"
        "EndInterchange FTS\n"
        "code 0 after " +
            std::to_string(kFixtures[3].input.size()) + "\n");
}

TEST(EdiParserTest, FindsTheEndOfUnusualIsaHeaders) {
    const std::string padded(kIsa);
    const std::string body = "GS*PO*S1*R1*20260709*1200*1*X*005010~GE*0*1~IEA*1*000000001~";
    const std::string unpadded = "ISA*00**00**ZZ*S*ZZ*R*260709*1200*^*00501*000000001*0*P*:~";
    std::string overlong = padded;
    // One blank more makes ISA08 16 characters long and moves the rest of the header by one, so
    // fixed offsets no longer hold.
    overlong.insert(padded.find("*260709"), " ");
    // Where short headers are allowed, longer ones are read too: insert(40, 10, ' ') puts ten
    // blanks into the sender. Where they are not, a field of another length is an error. A header
    // that breaks off after a few elements fails even where short ones are allowed.
    const struct {
        std::string input;
        bool allowShort;
        int code;
        const char* text;
    } kCases[] = {
        {padded + body, false, 0, ""},
        {padded + body, true, 0, ""},
        {unpadded + body, true, 0, ""},
        {unpadded + "\r\n" + body, true, 0, ""},
        {overlong + body, true, 0, ""},
        {std::string(overlong).insert(40, 10, ' ') + body, true, 0, ""},
        {overlong + body, false, 1099,
         "Value for field ISA08 has length (16) outside of range [15,15]."},
        {unpadded + body, false, 1102,
         "Invalid segment: Missing elements in ISA or ISA too short."},
        {"ISA*00**00*\r\n" + body, true, 1102,
         "Invalid segment: Missing elements in ISA or ISA too short."},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.input);
        ParserLog log(StandardId::X12);
        log.parser.allowShortIsa = c.allowShort;
        EXPECT_EQ(log.Parse(c.input), c.code);
        EXPECT_STREQ(log.owner.LastErrorText(), c.text);
        EXPECT_EQ(log.log.find("EndInterchange IEA[1][000000001]") != std::string::npos,
                  c.code == 0);
        // Findings count only where the input was read to its end.
        EXPECT_TRUE(c.code != 0 || log.findings.empty()) << log.findings;
    }
}

TEST(EdiParserTest, TakesDelimitersFromX12Headers) {
    // In these cases the separator is taken only if three things agree: the flag is on, the
    // version is 00501 and not 00403, and ISA11 is not the letter U.
    const struct {
        const char* version;
        char isa11;
        bool flag;
        char repetition;
    } kCases[] = {
        {"00501", '^', true, '^'},
        {"00501", 'U', true, '\0'},
        {"00403", '^', true, '\0'},
        {"00501", '^', false, '\0'},
    };
    for (const auto& c : kCases) {
        std::string header(kIsa);
        header.replace(header.find("00501"), 5, c.version);
        // ISA11. The offset still holds, as both versions have five characters.
        header[82] = c.isa11;
        // The last character of the header is the terminator, so segments now end with lines. The
        // body ends its line with \r\n, and the \r must not get into TA1.
        header.back() = '\n';
        ParserLog log(StandardId::X12);
        static_cast<X12Standard&>(*log.standard).SetRepetitionFlag(c.flag);
        EXPECT_EQ(log.Parse(header + "TA1*1\r\n"), 0);
        const EdiDelimiters& delimiters = log.standard->Delimiters();
        EXPECT_EQ(delimiters.repetitionSeparator, c.repetition);
        EXPECT_EQ(delimiters.componentSeparator, ':');
        // Here \0 stands for line ends as terminators.
        EXPECT_EQ(delimiters.segmentTerminator, '\0');
        EXPECT_NE(log.log.find("\nTA1[1]\n"), std::string::npos);
    }
}

TEST(EdiParserTest, TakesOrWritesServiceStrings) {
    EdifactStandard edifact;
    ByteString advice;
    EXPECT_EQ(edifact.GetServiceStringAdvice(edifact.Delimiters(), advice), 0);
    // The signs come in the order component, element, decimal mark, release, repetition and
    // terminator.
    EXPECT_STREQ(advice.Data(), "UNA:+.?*'");
    EdiDelimiters delimiters = edifact.Delimiters();
    // A blank for the release character means that there is none, and the line end as terminator
    // is kept as \0.
    ParseServiceStringAdvice("UNA|^.  \r", delimiters);
    EXPECT_EQ(delimiters.componentSeparator, '|');
    EXPECT_EQ(delimiters.releaseCharacter, '\0');
    EXPECT_EQ(delimiters.segmentTerminator, '\0');
    // Without signs the result is empty; nothing of the call before may stay.
    ParseServiceStringAdvice("UNA", delimiters);
    EXPECT_TRUE(delimiters.IsEmpty());
    // The \0 is written as a blank, which keeps the string at its nine characters.
    edifact.SetDelimiters({'\'', '+', ':', '\0', ' '});
    EXPECT_EQ(edifact.GetServiceStringAdvice(edifact.Delimiters(), advice), 0);
    EXPECT_STREQ(advice.Data(), "UNA:+.  '");
}

TEST(EdiParserTest, ReadsHostileHeadersInLinearTime) {
    std::string header = "MSH|^~\\&|";
    // One field of 800000 bytes with two delimiters in every four. No time is measured: a reader
    // that goes over the field again for each delimiter would show by taking far too long.
    for (int i = 0; i < 200000; ++i) {
        header += "a&b^";
    }
    ParserLog log(StandardId::Hl7);
    EXPECT_EQ(log.Parse(header + "\r"), 1102);
}

TEST(EdiParserTest, KeepsHl7MessagesApart) {
    const std::string msh = "MSH|^~\\&|||||||ADT^A01|1|P|2.5";
    // Has # for the field separator, so it can be read only with the delimiters of its own header.
    const std::string hashed = "MSH#^~\\&#######ADT^A01#2#P#2.5\rPID#B\r";
    const std::string a = msh + "\rPID|A";
    const std::string b = msh + "\rPID|B\r";
    const std::string one = "<FHS <MSH PID[B] >TXE >FTS";
    const std::string two = "<FHS <MSH PID[A] >TXE <MSH PID[B] >TXE >FTS";
    // An LF between segments is no finding where the header itself ended with LF; finding 14 comes
    // where the header ended with CR and a segment of the same message follows. A NUL ends a
    // segment like a line end: PID|A, NUL and B give PID[A] and B. a.substr(8) is the message from
    // behind its encoding characters, so a case can give it another start. Where =1102 stands,
    // later messages of the input are not reported.
    ExpectStructures(
        StandardId::Hl7,
        {
            {a + "\r" + kMark + b, two},
            {a + "\r\x1A" + b, two},
            {a + "\r" + kNuls + b, two},
            {"\x0B" + a + "\r\x1C\r\x0B" + b + "\x1C\r", two},
            {a + "\r" + hashed, two},
            {a + "\rPV1\r" + hashed, "<FHS <MSH PID[A] PV1 >TXE <MSH PID[B] >TXE >FTS"},
            {a + "\n" + b, two},
            {a + "\n\n" + kMark + b, two},
            {a + "\n" + hashed, two},
            {a + "\r\n" + b + "\n", two},
            {msh + "\nPID|A\n" + kMark + b, two},
            // One before a segment ends the last one too, with a finding. Any other stays in its
            // value.
            {msh + "\rEVN|1\nPID|B\r", "<FHS <MSH EVN[1] !14 PID[B] >TXE >FTS"},
            {a + "\nMSH is\nPID|\nMS", "<FHS <MSH PID[A\nMSH is] !14 PID[\nMS] >TXE >FTS"},
            {a + "\nB|\nPIDS|\nPid|", "<FHS <MSH PID[A\nB][\nPIDS][\nPid][] >TXE >FTS"},
            // The last line of a file that an editor has ended
            {a + "\n", "<FHS <MSH PID[A] >TXE >FTS"},
            {a + "\rNEG\n\n ", "<FHS <MSH PID[A] NEG >TXE >FTS"},
            {a + "\rMSH|^~\\&|\rPID|B\r", "<FHS <MSH PID[A] =1102"},
            {a + "\rMSH", "<FHS <MSH PID[A] =1102"},
            // Files joined without a line end
            {a + b, "<FHS <MSH =1102"},
            {"MSH|^~\\\\&" + a.substr(8) + b, "<FHS <MSH =1102"},
            {a + "\x1C\x0B" + b, "<FHS <MSH =1102"},
            {a + "\rx" + b, "<FHS <MSH PID[A] =1102"},
            // Segments without a message, but not those that senders add to one
            {"EVN|1\rPID|A\rPV1|1\r" + b, "PID[A] !30 PV1[1] " + one},
            {b + "ZPI|1\r", "<FHS <MSH PID[B] >TXE ZPI[1] >FTS", SchemaText::Parse("MSH EVN? PID")},
            // No schema knows the segments of partners, and a tag alone says nothing.
            {msh + "\rZPI|1\rPID|1\rPV2\rPV1\rPV1\rZ\rXXX|1\r",
             "<FHS <MSH ZPI[1] PID[1] PV2 PV1 PV1 !30 Z !30 XXX[1] >TXE >FTS",
             SchemaText::Parse("MSH PID PV1 OBX?")},
            // First lines that are no header
            {"Note\r" + b, one},
            {"Note\n" + b, one},
            {"MSH|^~\\&|\r" + b, one},
            {"Note\rMSH|^~\\&|\r" + b, "=1102"},
            // Lines without a field separator
            {a + "\r cells (^&~\\) were excluded \r \r",
             "<FHS <MSH PID[A]  cells (^&~\\) were excluded  >TXE >FTS"},
            // Results are short, and may look like a tag.
            {a + "\rneg\r5\rOK\rNEG\rPOS \r", "<FHS <MSH PID[A] neg 5 OK NEG POS  >TXE >FTS"},
            // With one, blanks say nothing around a tag only.
            {a + "\r of the wrist |x\r NTE |x\r",
             "<FHS <MSH PID[A]  of the wrist [x] NTE[x] >TXE >FTS"},
            {"FHS|^~\\&\rBHS|^~\\&\r" + b + "BTS\rFTS", "<FHS <BHS <MSH PID[B] >TXE >BTS >FTS"},
            {msh + "\nPID|A" + '\0' + "B" + kNuls + "\n" + b,
             "<FHS <MSH PID[A] B >TXE <MSH PID[B] >TXE >FTS"},
            // Batches
            {"FHS|^~\\&\rBHS|^~\\&\r" + b + "BTS|1\nBHS|^~\\&\r" + b + "BTS|\rFTS|2\r",
             "<FHS <BHS <MSH PID[B] >TXE >BTS <BHS <MSH PID[B] >TXE >BTS >FTS"},
            {b + "BHS|^~\\&\r" + b + "BTS|2\r",
             "<FHS <MSH PID[B] >TXE <BHS <MSH PID[B] >TXE >BTS !2 >FTS"},
            {b + "FHS|^~\\&\r" + b + "FTS|\r", one + " " + one},
            // What senders write into the header
            {"MSH|^~\\&|^1.2.3^ISO||||||ADT^A01|1|P|2.5|||||USA|UNICODE UTF-8~8859/1\rPID|B\r",
             one},
            // What the end of a message leaves out
            {msh + "\rEVN|1\r", "<FHS <MSH EVN[1] !30 !31 >TXE >FTS",
             SchemaText::Parse("MSH EVN PID NK1? L{PV1}")},
            {msh + "\rORC|1\r" + msh + "\r", "<FHS <MSH ORC[1] !30 >TXE <MSH >TXE >FTS",
             SchemaText::Parse("MSH L[0,9]{ORC NTE? OBR}")},
        });
}

// Only its length tells where an object ends.
TEST(EdiParserTest, TakesTheObjectsOfEdifactByTheirLength) {
    const std::string unb = "UNB+UNOC:4+A+C+20260709:1200+7'";
    const std::string unh = unb + "UNH+1+MEDBIN:D:96A:UN'";
    const std::string start = "<UNB <UNH ";
    // The fourth element of UNO holds the length, 11 for Hello World, and may add the number of
    // segments before the object: with 13:2, USH and USA come first, then 13 bytes with quotes and
    // a NUL among them. The object is reported as OBJECT but not counted: UNT+4 stands for UNH,
    // UNO, UNP and UNT. Where 6 bytes are LF and Hello, the LF belongs to the object; if it were
    // skipped, the 6 bytes would take in the LF before UNP.
    ExpectStructures(
        StandardId::Edifact,
        {
            {unh + "UNO+5+R+T+11'Hello WorldUNP+11+5'UNT+4+1'UNZ+1+7'",
             start + "UNO[5][R][T][11] OBJECT[Hello World] UNP[11][5] >UNT >UNZ"},
            {unh + "UNO+5+R+T+13:2'USH+1'USA+2'\nUNB+'UNZ'?" + '\0' +
                 "\xFFUST+1'UNP+13+5'UNT+7+1'UNZ+1+7'",
             start + "UNO[5][R][T][13^2] USH[1] USA[2] OBJECT[\nUNB+'UNZ'?" + '\0' +
                 "\xFF] UST[1] UNP[13][5] >UNT >UNZ"},
            // Where every segment has its own line, so has the object.
            {unb + "\r\nUNH+1+MEDBIN:D:96A:UN'\r\nUNO+5+R+T+11'\r\nHello World\r\nUNP+11+5'\r\n"
                   "UNT+4+1'\r\nUNZ+1+7'",
             start + "UNO[5][R][T][11] OBJECT[Hello World] UNP[11][5] >UNT >UNZ"},
            {unb + "\nUNH+1+MEDBIN:D:96A:UN'\nUNO+5+R+T+6'\nHello\nUNP+6+5'\nUNT+4+1'\nUNZ+1+7'",
             start + "UNO[5][R][T][6] OBJECT[\nHello] UNP[6][5] >UNT >UNZ"},
            // Its own end may look like filler or a tag. A short one ends inside that line end.
            {unh + "\nUNO+5+R+T+7'\nHello \n\nUNP+7+5'\nUNT+4+1'\nUNZ+1+7'",
             start + "UNO[5][R][T][7] OBJECT[Hello \n] UNP[7][5] >UNT >UNZ"},
            {unh + "\r\nUNO+5+R+T+7'\r\nCall US\r\nUNP+7+5'\r\nUNT+4+1'\r\nUNZ+1+7'",
             start + "UNO[5][R][T][7] OBJECT[Call US] UNP[7][5] >UNT >UNZ"},
            {unh + "\r\nUNO+5+R+T+1'\r\nX\r\nUNP+1+5'\r\nUNT+4+1'\r\nUNZ+1+7'",
             start + "UNO[5][R][T][1] OBJECT[X] UNP[1][5] >UNT >UNZ"},
            // Where lines end with CR, an LF that follows is the object's own.
            {unh + "\rUNO+5+R+T+6'\r\nHello\rUNP+6+5'\rUNT+4+1'\rUNZ+1+7'",
             start + "UNO[5][R][T][6] OBJECT[\nHello] UNP[6][5] >UNT >UNZ"},
            {unh + "\rUNO+5+R+T+1'\r\n\rUNP+1+5'\rUNT+4+1'\rUNZ+1+7'",
             start + "UNO[5][R][T][1] OBJECT[\n] UNP[1][5] >UNT >UNZ"},
            // As partners write it: their count before the object means other segments.
            {unh + "UNO+1+AID:77+OBJ:TXT:TXT:91+11:14:1:A'Hello WorldUNP+11+1'UNT+4+1'UNZ+1+7'",
             start + "UNO[1][AID^77][OBJ^TXT^TXT^91][11^14^1^A] OBJECT[Hello World] UNP[11][1] "
                     ">UNT >UNZ"},
            {unh + "\r\nUNO+1+DOC:4+OBJ:PDF+5:3:1:L'\r\nUSH+1'\r\nUSA+2'\r\nUSA'x\r\nUSR+3'\r\n"
                   "UNP+5+1'\r\nUNT+7+1'\r\nUNZ+1+7'",
             start + "UNO[1][DOC^4][OBJ^PDF][5^3^1^L] USH[1] USA[2] OBJECT[USA'x] USR[3] "
                     "UNP[5][1] >UNT >UNZ"},
            {unh + "UNO+1+AID:77+OBJ:TXT+5:0:1:F'USH+1UNP+5+1'UNT+4+1'UNZ+1+7'",
             start + "UNO[1][AID^77][OBJ^TXT][5^0^1^F] OBJECT[USH+1] UNP[5][1] >UNT >UNZ"},
            {unh + "UNO+1+AID:77+OBJ:TXT+1:1:1:F' USR+3'UNP+1+1'UNT+5+1'UNZ+1+7'",
             start + "UNO[1][AID^77][OBJ^TXT][1^1^1^F] OBJECT[ ] USR[3] UNP[1][1] >UNT >UNZ"},
            // Between the messages it counts as one of them.
            {unb + "UNO+5+R+T+3'a'bUNP+3+5'UNH+1+X:D:96A:UN'UNT+2+1'UNZ+2+7'",
             "<UNB UNO[5][R][T][3] OBJECT[a'b] UNP[3][5] <UNH >UNT >UNZ"},
            // Wrong lengths, another reference, none at all, and the end of the input
            {unh + "UNO+5+R+T+5'HelloUNP+11+6'UNT+4+1'UNZ+1+7'",
             start + "UNO[5][R][T][5] OBJECT[Hello] UNP[11][6] !1 !6 >UNT >UNZ"},
            {unh + "UNO+5+R+T+4'HelloUNP+5+5'UNT+4+1'UNZ+1+7'",
             start + "UNO[5][R][T][4] OBJECT[Hell] oUNP[5][5] !30 >UNT >UNZ"},
            {unh + "UNO+5'HelloUNP+5+5'UNT+4+1'UNZ+1+7'",
             start + "UNO[5] HelloUNP[5][5] !30 >UNT >UNZ"},
            {unb + "UNO+5+R+T+5:0'HelloUNZ+1+7'", "<UNB UNO[5][R][T][5^0] OBJECT[Hello] !30 >UNZ"},
            {unb + "\r\nUNO+5+R+T+5:0'\r\nHello\r\nUNZ+1+7'",
             "<UNB UNO[5][R][T][5^0] OBJECT[Hello] !30 >UNZ"},
            {unh + "UNO+5+R+T+5:2'HelloUST+1'UNT+4+1'UNZ+1+7'",
             start + "UNO[5][R][T][5^2] OBJECT[Hello] UST[1] !30 >UNT >UNZ"},
            {unh + "UNO+5+R+T+99'Hello", start + "UNO[5][R][T][99]"},
            {unh + "UNO+5+R+T+99:1'USH", start + "UNO[5][R][T][99^1]"},
        });
}

TEST(EdiParserTest, JoinsHl7FieldsWithTheBackslashesThatTheyCameWith) {
    class Values : public ParserLog {
    public:
        using ParserLog::ParserLog;
        // Elements count from 0: separator, encoding characters, then the field. In NTE the field
        // comes first.
        int StartTransaction(EdiSegment& s) override { return Keep(s.ValueAt(2)); }
        int Segment(EdiSegment& s) override { return Keep(s.ValueAt(0)); }
        int Keep(std::string_view value) {
            values.emplace_back(value);
            return 0;
        }
        std::vector<std::string> values;
    };
    for (const std::string field : {R"(C:\temp\a^b\P\)", R"(1\2^a\T\b)", R"(a\E\b^c)"}) {
        Values log(StandardId::Hl7);
        // The empty fields keep ACK in its place as the message type. A separator follows the
        // field in both segments, and a backslash at the end of the field must not hide it.
        EXPECT_EQ(log.Parse("MSH|^~\\&|" + field + "||||||ACK|1|P|2.5\rNTE|" + field + "|X\r"), 0);
        EXPECT_EQ(log.values, std::vector({field, field}));
    }
}

TEST(EdiParserTest, ReadsNoInterchangeWithoutItsHeader) {
    const std::string isa(kIsa);
    const std::string x12 = X12("ST*850*1~SE*2*1~");
    const std::string x12Read = "<ISA <ST >SE >IEA";
    // The same interchange with | for *, which can be read only if the delimiters are taken anew
    // from each header.
    std::string other = x12;
    std::ranges::replace(other, '*', '|');
    // LF is the terminator here, and the empty line from ~~ is not counted: SE*3 stands for ST, HL
    // and SE.
    std::string lines = X12("ST*850*1~HL~~SE*3*1~");
    std::ranges::replace(lines, '~', '\n');
    // Six digits for the date are fine for 003010 but a finding for 004010, and seven are one even
    // for 003010.
    const auto group = [](const std::string& date, const std::string& version) {
        return X12("GS*PO*S1*R1*" + date + "*1200*1*X*" + version + "~GE*0*1~");
    };
    // The code is 1102 where a header is expected and something else comes, and 1015 where a new
    // header comes before the trailer. NULs, byte order marks and the signs \x1A and \f between
    // interchanges are skipped. substr(3, 101) takes the header from behind ISA up to offset 103,
    // so that > replaces the component separator.
    ExpectStructures(
        StandardId::X12,
        {
            {x12 + "\x1A" + other + kNuls + "\f" + kMark + x12 + "\x1A",
             x12Read + " " + x12Read + " " + x12Read},
            {"Note\n" + x12, "=1102"},
            {x12.substr(isa.size()), "=1102"},
            {x12 + "~" + x12, x12Read + " =1102"},
            {isa + x12, "<ISA =1015"},
            {isa + "ST*850*1~\r\n" + kMark + other, "<ISA <ST =1015"},
            {isa + "I SA" + x12.substr(3, 101) + ">~", "<ISA =1015"},
            {X12("ST*850*1~ISAX*1~SE*3*1~"), "<ISA <ST ISAX[1] >SE >IEA"},
            {X12("TA1*1~ST*850*1~SE*2*1~REF*1~"), "<ISA TA1[1] <ST >SE REF[1] !30 >IEA"},
            {lines, "<ISA <ST HL[] >SE >IEA"},
            {group("970501", "003010"), "<ISA <GS >GE >IEA"},
            {group("970501", "004010"), "<ISA <GS !11 >GE >IEA"},
            {group("9705011", "003010"), "<ISA <GS !11 >GE >IEA"},
        });
    const std::string unb = "UNB+UNOC:3+A+B+260709:1200+7'";
    const std::string edifact = unb + "UNZ+0+7'";
    // The same two codes: UNA:+.?' is one sign short and so no header, and a UNA string within an
    // open interchange counts as a new one. Outside a message USH passes, while BGM is a finding.
    ExpectStructures(StandardId::Edifact,
                     {
                         {"\x1A"
                          "UNA:+.? '" +
                              kNuls + edifact + "\f" + edifact,
                          "<UNB >UNZ <UNB >UNZ"},
                         {"Note\nUNA:+.? '" + edifact, "=1102"},
                         {unb + "USH+1'BGM+1'UNZ+0+7'", "<UNB USH[1] BGM[1] !30 >UNZ"},
                         {"UNBIND\n" + edifact, "=1102"},
                         {"UNA:+.?'" + edifact, "=1102"},
                         {"UNA:+.? 'UNH+1+A:D:96A:UN'", "=1102"},
                         {unb + "UNH+1+A:D:96A:UN'BGM+220'" + edifact, "<UNB <UNH BGM[220] =1015"},
                         {unb + "UNA|^.! ~UNB^UNOC|3^A^B^260709|1200^7~", "<UNB =1015"},
                     });
    const std::string stx = "STX=ANA:1+S:S+R:R+260709:120000+X'";
    ExpectStructures(StandardId::Tradacoms,
                     {
                         {stx + "END=0'\x1A" + stx + "END=0'", "<STX >END <STX >END"},
                         {"Note\n" + stx, "=1102"},
                         {stx + stx, "<STX =1015"},
                     });
}

TEST(EdiParserTest, KeepsVdaMessagesApart) {
    // Three records that must all come, each 8 characters wide: tag 3, version 2, amount 3. These
    // widths are what divides the text of whole, which has no line ends, into records.
    auto schema = std::make_shared<SchemaTransactionSet>();
    for (const char* tag : {"511", "512", "519"}) {
        SchemaSegment& record = schema->AddChild(std::make_unique<SchemaSegment>());
        record.name = tag;
        record.AddSimpleElement("Version", SchemaDataType::N, 2, 2, false);
        record.AddSimpleElement("Amount", SchemaDataType::N, 3, 3, false);
    }
    schema->Freeze();
    const std::string whole = "51102-0151202-0251902-03";
    // TXS is made from the first record: its tag, its version and a third value, empty here
    // because the record is too short for it.
    const std::string start = "<TXS[511][02][] 511[02][-01] ";
    const std::string wholeRead = start + "512[02][-02] 519[02][-03] >TXE >IXE";
    // 511 starts a message, so 51102-01 before whole is one of its own that lacks two records,
    // hence two findings. In the last case no schema tells the widths: lines divide the records,
    // and the 00024 at offset 28 becomes the third value of TXS.
    ExpectStructures(
        StandardId::Vda,
        {
            {"51102-0151202-02", "<IXS " + start + "512[02][-02] !30 >TXE >IXE", schema},
            {"51102-0151202-02" + whole, "<IXS " + start + "512[02][-02] !30 >TXE " + wholeRead,
             schema},
            {"51102-01" + whole, "<IXS " + start + "!30 !30 >TXE " + wholeRead, schema},
            // A record that the schema does not have
            {"51102-01\n51502long\n51902-03\n" + whole,
             "<IXS " + start + "!30 515[02long] !30 519[02][-03] >TXE " + wholeRead, schema},
            {"51102-0151502-0251902-03" + whole,
             "<IXS " + start + "!30 515[02-02] !30 519[02][-03] >TXE " + wholeRead, schema},
            {" \x1A" + whole, "<IXS " + wholeRead, schema},
            {" 51102" + std::string(23, 'x') + "00024\nX\n",
             "<IXS <TXS[511][02][00024] 511[02" + std::string(23, 'x') + "00024] X[] >TXE >IXE"},
        });
}

TEST(EdiParserTest, RecordsLeaveOutOptionalValuesAsBlanks) {
    // Both units share this list; the last argument makes only OtherUnit optional.
    auto codes = std::make_shared<SchemaCodeList>();
    codes->Add("KG");
    codes->Freeze();
    auto schema = std::make_shared<SchemaTransactionSet>();
    SchemaSegment& record = schema->AddChild(std::make_unique<SchemaSegment>());
    record.name = "511";
    record.AddSimpleElement("Version", SchemaDataType::N, 2, 2, false);
    record.AddSimpleElement("Unit", SchemaDataType::ID, 2, 2, false).codes = codes;
    record.AddSimpleElement("OtherUnit", SchemaDataType::ID, 2, 2, true).codes = codes;
    schema->Freeze();
    const std::string start = "<IXS <TXS[511][02][] ";
    // Blanks over the full width are a value left out: fine for OtherUnit, findings for Unit,
    // which is required. A blank and K are a value that is not in the list, so being optional does
    // not help.
    ExpectStructures(StandardId::Vda,
                     {{"51102KG  ", start + "511[02][KG][  ] >TXE >IXE", schema},
                      {"51102KG K", start + "511[02][KG][ K] !12 !12 >TXE >IXE", schema},
                      {"51102  KG", start + "511[02][  ][KG] !12 !12 >TXE >IXE", schema}});
}
