#include "edi/engine/parser/EdiParser.h"

#include <gtest/gtest.h>

#include <random>

#include "edi/ParserLog.h"
#include "edi/engine/standards/EdifactStandard.h"
#include "edi/engine/standards/X12Standard.h"

namespace {

constexpr std::string_view kIsa =
    "ISA*00*          *00*          *ZZ*SENDER         *ZZ*RECEIVER       "
    "*260709*1200*^*00501*000000001*0*P*:~";

std::string X12(std::string_view body) {
    return std::string(kIsa) + std::string(body) + "IEA*1*000000001~";
}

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

}  // namespace

TEST(EdiParserTest, EndsOfBlocksMakeNoDifference) {
    std::mt19937 random(5);
    for (const Fixture& fixture : kFixtures) {
        SCOPED_TRACE(fixture.input);
        ParserLog whole(fixture.standard);
        whole.detailed = true;
        EXPECT_EQ(whole.Parse(fixture.input), 0);
        for (const unsigned longest : {1U, 3U, 20U, 200U}) {
            ParserLog pieces(fixture.standard);
            pieces.detailed = true;
            EXPECT_EQ(pieces.Parse(fixture.input, [&] { return 1 + random() % longest; }), 0);
            EXPECT_EQ(pieces.log, whole.log);
            EXPECT_EQ(pieces.findings, whole.findings);
        }
    }
}

TEST(EdiParserTest, ReadsX12) {
    ParserLog log(StandardId::X12);
    EXPECT_EQ(log.Parse(kFixtures[0].input), 0);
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

TEST(EdiParserTest, ReadsEdifactWithReleasedTerminatorsAndAsterisksAsText) {
    ParserLog log(StandardId::Edifact);
    EXPECT_EQ(log.Parse(kFixtures[1].input), 0);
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
    const std::string unpadded = "ISA*00**00**ZZ*S*ZZ*R*260709*1200*^*00501*1*0*P*:~";
    std::string overlong = padded;
    overlong.insert(padded.find("*260709"), " ");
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
    }
}

TEST(EdiParserTest, TakesDelimitersFromX12Headers) {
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
        header[82] = c.isa11;
        header.back() = '\n';
        ParserLog log(StandardId::X12);
        static_cast<X12Standard&>(*log.standard).SetRepetitionFlag(c.flag);
        EXPECT_EQ(log.Parse(header + "TA1*1\r\n"), 0);
        const EdiDelimiters& delimiters = log.standard->Delimiters();
        EXPECT_EQ(delimiters.repetitionSeparator, c.repetition);
        EXPECT_EQ(delimiters.componentSeparator, ':');
        EXPECT_EQ(delimiters.segmentTerminator, '\0');
        EXPECT_NE(log.log.find("\nTA1[1]\n"), std::string::npos);
    }
}

TEST(EdiParserTest, TakesOrWritesServiceStrings) {
    EdifactStandard edifact;
    ByteString advice;
    EXPECT_EQ(edifact.GetServiceStringAdvice(advice), 0);
    EXPECT_STREQ(advice.Data(), "UNA:+.?*'");
    EdiDelimiters delimiters = edifact.Delimiters();
    ParseServiceStringAdvice("UNA|^.  \r", delimiters);
    EXPECT_EQ(delimiters.componentSeparator, '|');
    EXPECT_EQ(delimiters.releaseCharacter, '\0');
    EXPECT_EQ(delimiters.segmentTerminator, '\0');
    ParseServiceStringAdvice("UNA", delimiters);
    EXPECT_TRUE(delimiters.IsEmpty());
    edifact.SetDelimiters({'\'', '+', ':', '\0', ' '});
    EXPECT_EQ(edifact.GetServiceStringAdvice(advice), 0);
    EXPECT_STREQ(advice.Data(), "UNA:+.  '");
}

TEST(EdiParserTest, ReadsHostileHeadersInLinearTime) {
    std::string header = "MSH|^~\\&|";
    for (int i = 0; i < 200000; ++i) {
        header += "a&b^";
    }
    ParserLog log(StandardId::Hl7);
    EXPECT_EQ(log.Parse(header + "\r"), 1102);
}
