#include <gtest/gtest.h>

#include <functional>

#include "TempFolder.h"
#include "edi/engine/reader/EdiReader.h"
#include "edi/translate/EdiTranslatorCore.h"

namespace {

constexpr int kXml = 0;
constexpr int kJson = 1;
constexpr int kEdifact = 2;
constexpr int kX12 = 3;
constexpr int kHl7 = 6;

const std::string kSamples = std::string(TEST_DATA) + "/edi/written/";
const std::string kSchema = std::string(TEST_DATA) + "/edi/schemas/850.sef";

constexpr std::string_view kIsa =
    "ISA*00*          *00*          *ZZ*SENDER         *ZZ*RECEIVER       "
    "*260709*1200*^*00501*000000001*0*P*:~";

class Translator : public EdiTranslatorCore, private EventSink {
public:
    explicit Translator(StandardId standard = StandardId::X12) : EdiTranslatorCore(standard) {
        SetSink(this);
        suffix = 0;
    }

    int Run(std::string_view input) {
        EXPECT_EQ(SetInputText(input), 0);
        return Translate();
    }
    std::string Output() const { return std::string(GetOutputData().View()); }
    std::string Configure(const char* request) {
        const char* reply = nullptr;
        const int code = ConfigText(request, reply);
        return code == 0 ? reply : std::to_string(code);
    }

    std::string findings;
    std::function<void(std::string_view event)> handler;

private:
    int OnEvent(const EventType& type, std::span<EventArgument> arguments) override {
        if (std::string_view(type.name) == "Warning") {
            findings += std::to_string(arguments[0].Number()) + "/" + arguments[4].Text() + " ";
        }
        if (handler) {
            handler(type.name);
        }
        return 5;  // what a handler returns ends no translation
    }
};

// To the form and back by another instance. The text in between is kept for who wants to see it.
std::string RoundTrip(Translator& there, std::string_view input, int form, std::string& between) {
    const int format = there.GetInputFormat();
    there.SetOutputFormat(form);
    EXPECT_EQ(there.Run(input), 0) << there.LastErrorText();
    between = there.Output();
    Translator back;
    back.suffix = there.suffix;
    back.Configure("PreserveWhitespace=True");
    back.Configure(("JSONElementPrefix=" + there.Configure("JSONElementPrefix")).c_str());
    EXPECT_EQ(back.CopySchemasFrom(there), 0);
    back.SetInputFormat(form);
    back.SetOutputFormat(format);
    EXPECT_EQ(back.Run(between), 0) << back.LastErrorText();
    return back.Output();
}

std::string ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

TEST(TranslatorTest, BringsBackEveryByteOfAllStandards) {
    static constexpr struct {
        StandardId standard;
        const char* name;
        int suffix;
    } kCases[] = {
        {StandardId::X12, "x12", 0},
        {StandardId::Edifact, "edifact", 0},
        {StandardId::Tradacoms, "tradacoms", 0},
        {StandardId::Vda, "vda", 3},
        {StandardId::Hl7, "hl7", 0},
    };
    for (const auto& c : kCases) {
        const std::string sample = ReadFile(kSamples + c.name + ".edi");
        ASSERT_FALSE(sample.empty());
        for (const int form : {kXml, kJson}) {
            for (const char* setting :
                 {"IncludeFooters=True", "IncludeFooters=False", "IncludeEmptyElements=False",
                  "UseXMLComments=True", "JSONElementPrefix=__", "ExpandQualifierValues=True"}) {
                for (const bool withSchema : {false, true}) {
                    SCOPED_TRACE(testing::Message()
                                 << c.name << (form == kXml ? " XML " : " JSON ") << setting
                                 << (withSchema ? " with schema" : ""));
                    Translator there(c.standard);
                    there.suffix = c.suffix;
                    there.Configure(setting);
                    if (withSchema) {
                        ASSERT_EQ(there.LoadSchema(kSchema.c_str()), 0);
                    }
                    std::string between;
                    EXPECT_EQ(RoundTrip(there, sample, form, between), sample);
                }
            }
        }
    }
}

// Rows that other people's documents broke.
TEST(TranslatorTest, KeepsWhatIsUnusual) {
    const struct {
        StandardId standard;
        std::string input;
    } kCases[] = {
        // a file without groups, and one with nothing but an acknowledgment
        {StandardId::X12, std::string(kIsa) + "IEA*0*000000001~"},
        {StandardId::X12, std::string(kIsa) + "TA1*000000001*260709*1200*A*000~IEA*0*000000001~"},
        {StandardId::X12, std::string(kIsa) + "GS*PO*S1*R1*20260709*1200*1*X*005010~GE*0*1~" +
                              "GS*PO*S1*R1*20260709*1200*2*X*005010~ST*850*1~BEG*A^B:C^D*  E  ~"
                              "SE*3*1~GE*1*2~IEA*2*000000001~"},
        // an empty first repetition, a tag that is a word of the XML form
        {StandardId::X12, std::string(kIsa) + "GS*PO*S1*R1*20260709*1200*1*X*005010~ST*850*1~"
                                              "BEG*^A~Meta*1~SE*4*1~GE*1*1~IEA*1*000000001~"},
        // ISA11 without a separator
        {StandardId::X12,
         "ISA*00*          *00*          *ZZ*SENDER         *ZZ*RECEIVER       "
         "*260709*1200* *00501*000000001*0*P*:~GS*PO*S1*R1*20260709*1200*1*X*"
         "005010~ST*850*1~N1*ST*New York~SE*3*1~GE*1*1~IEA*1*000000001~"},
        // no element at all, other separators than usual, a decimal comma
        {StandardId::Edifact, "UNA:+,? 'UNB+UNOC:3+A+B+1:2+3'UNH+1+X:D:1:UN'SRC'UNT+3+1'UNZ+1+3'"},
        {StandardId::Edifact,
         "UNA*@.! #UNB@UNOC*3@A@B@1*2@3#UNG@G@A@B@1*2@5@UN@D*1#"
         "UNH@1@X*D*1*UN#FTX@a!@b!*c+:'#UNT@3@1#UNE@1@5#UNZ@1@3#"},
        // a text that JSON could take for no value; release characters
        {StandardId::Tradacoms, "STX=ANA:1+S+R+260709+X'MHD=1+A:9'B=null:?'?=+?:?+'MTR=3'END=1'"},
        // a file with batches, and fields that are single components with parts
        {StandardId::Hl7,
         "FHS|^~\\&|A\rBHS|^~\\&|A\rMSH|^~\\&|A|B|C|D|2026||ADT^A01|1|P|2.3\r"
         "PID|1|A&B|C&D~E|F^G&H|x\\T\\y\\X0D\\|\rBTS|1|ok|more than is defined\rFTS|1\r"},
        {StandardId::Hl7, "MSH|^~\\|A|B|C|D|2026||ADT^A01|1|P|2.3\rPID|1|A&B|C D\rPV1|\r"},
        {StandardId::Hl7, "MSH$%~\\#$A$B$C$D$2026$$ADT%A01$1$P$2.3\rPID$1$A#B%C$^&|\r"},
    };
    for (const auto& c : kCases) {
        for (const int form : {kXml, kJson}) {
            SCOPED_TRACE(c.input + (form == kXml ? " XML" : " JSON"));
            Translator there(c.standard);
            std::string between;
            EXPECT_EQ(RoundTrip(there, c.input, form, between), c.input) << between;
        }
    }
}

TEST(TranslatorTest, KeepsTheBlanksOfRecordsWithoutSeparators) {
    const std::string record = "511  110259012  00001  ";
    Translator there(StandardId::Vda);
    ASSERT_EQ(there.Run(record), 0) << there.LastErrorText();
    Translator back(StandardId::Vda);
    back.SetInputFormat(kXml);
    back.SetOutputFormat(there.GetInputFormat());
    ASSERT_EQ(back.Run(there.Output()), 0) << back.LastErrorText();
    EXPECT_EQ(back.Output(), record);
}

TEST(TranslatorTest, HeadersNameTheDelimitersInForce) {
    const std::string group =
        "GS*PO*S1*R1*20260709*1200*1*X*005010~ST*850*1~BEG*A:B^C~SE*3*1~GE*1*1~";
    Translator there;
    there.SetOutputFormat(kJson);
    ASSERT_EQ(there.Run(std::string(kIsa) + group + "IEA*1*000000001~"), 0);
    Translator back;
    back.SetInputFormat(kJson);
    back.Configure("ElementDelimiter=+");
    back.Configure("ComponentDelimiter=/");
    back.Configure("RepetitionChar=!");
    EXPECT_EQ(back.Configure("SegmentDelimiter"), "~");
    back.SetOutputFormat(kX12);
    ASSERT_EQ(back.Run(there.Output()), 0) << back.LastErrorText();
    EXPECT_NE(back.Output().find("+!+00501+000000001+0+P+/~GS+"), std::string::npos)
        << back.Output();
    EXPECT_NE(back.Output().find("~BEG+A/B!C~"), std::string::npos);

    // Another standard drops them.
    back.SetOutputFormat(kEdifact);
    EXPECT_EQ(back.Configure("ComponentDelimiter"), ":");
    EXPECT_EQ(back.GetInputFormat(), kJson);
    EXPECT_EQ(back.Run(there.Output()), 1099);
}

TEST(TranslatorTest, RulesRenameOrLeaveOut) {
    const std::string input =
        std::string(kIsa) +
        "GS*PO*S1*R1*20260709*1200*1*X*004010~ST*850*0001~BEG*00*SA*1**20260709~"
        "N1*ST*ACME*92*0815~SE*4*0001~GE*1*1~IEA*1*000000001~";
    for (const bool withSchema : {false, true}) {
        SCOPED_TRACE(withSchema);
        Translator translator;
        if (withSchema) {
            ASSERT_EQ(translator.LoadSchema(kSchema.c_str()), 0);
        }
        translator.Configure(
            "RenamingRulesData=BEG:Begin\r\n\nno rule\rBEG01:Purpose\r\nBEG02:\r"
            "N104:\nSE:\nBEG:Other");
        EXPECT_EQ(translator.LoadRenamingRules(""), 0);
        EXPECT_EQ(translator.GetRenamingRuleCount(), 6);
        ASSERT_EQ(translator.Run(input), 0);
        const std::string xml = translator.Output();
        EXPECT_NE(xml.find("<Begin type=\"Segment\" SegmentName=\"BEG\">"), std::string::npos);
        EXPECT_NE(xml.find("<Purpose>00</Purpose>"), std::string::npos) << xml;
        EXPECT_EQ(xml.find(">SA<"), std::string::npos);
        EXPECT_NE(xml.find("<BEG03>1</BEG03>"), std::string::npos);
        EXPECT_NE(xml.find(">92</N103></N1>"), std::string::npos);
        EXPECT_EQ(xml.find("<SE "), std::string::npos);
        // What a definition places keeps its place.
        EXPECT_EQ(xml.find("<BEG02") != std::string::npos, withSchema);
    }
}

TEST(TranslatorTest, RulesAreKeptAsTextAndInFiles) {
    const TempFolder folder;
    Translator translator;
    EXPECT_EQ(translator.GetRenamingRuleIndex(), -1);
    EXPECT_STREQ(translator.GetRenamingRule(), "");
    for (const char* rule : {"a:b", "c", "A:B:C", ":"}) {
        EXPECT_EQ(translator.AddRenamingRule(rule), 0);
    }
    translator.SetRenamingRuleIndex(7);
    EXPECT_STREQ(translator.GetRenamingRule(), "A:B:C");
    EXPECT_EQ(translator.SetRenamingRule("x:"), 0);
    EXPECT_EQ(translator.GetRenamingRuleIndex(), 1);
    EXPECT_EQ(translator.SaveRenamingRules(""), 0);
    EXPECT_EQ(translator.Configure("RenamingRulesData"), "a:b\r\nx:\r\n");
    EXPECT_EQ(translator.SaveRenamingRules(folder.At("rules").c_str()), 0);
    EXPECT_EQ(translator.SaveRenamingRules(folder.At("rules").c_str()), 304);
    EXPECT_EQ(folder.Content("rules"), "a:b\r\nx:\r\n");
    EXPECT_EQ(translator.Reset(), 0);
    EXPECT_EQ(translator.GetRenamingRuleCount(), 0);
    EXPECT_EQ(translator.LoadRenamingRules(folder.At("rules").c_str()), 0);
    EXPECT_EQ(translator.GetRenamingRuleCount(), 2);
    EXPECT_EQ(translator.LoadRenamingRules(folder.At("missing").c_str()), 4);
    EXPECT_EQ(translator.GetRenamingRuleCount(), 0);
}

TEST(TranslatorTest, TellsWhatIsWrong) {
    const std::string isa(kIsa);
    const std::string group = "GS*PO*S1*R1*20260709*1200*1*X*005010~";
    const struct {
        int input, output;
        std::string text;
        int code;
        const char* message;
    } kCases[] = {
        {kXml, kJson, "", 1105, "Translation between JSON and XML is not supported."},
        {kX12, kX12, "", 1105, "InputFormat and OutputFormat must be different."},
        {kX12, kXml, "", 0, ""},
        {kX12, kXml, isa + "IEA*0*000000001~ \r\n", 0, ""},
        {kX12, kXml, isa + "TA1", 1014, "Invalid input: Document contains incomplete segments."},
        {kX12, kXml, isa, 1015, "Invalid input: Document contains an open interchange."},
        {kX12, kXml, isa + group, 1015,
         "Invalid input: Document contains an open functional group."},
        {kX12, kXml, isa + group + "ST*850*1~", 1015,
         "Invalid input: Document contains an open transaction set."},
        {kX12, kXml, isa + group + "ST*850*1~/TransactionSet*1~", 1099,
         "Segment tag /TransactionSet names a level of the output."},
        {kXml, kX12, "<a><b/></a>", 1014, "Invalid input: Document contains incomplete segments."},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.text);
        Translator translator;
        translator.SetInputFormat(c.input);
        translator.SetOutputFormat(c.output);
        EXPECT_EQ(translator.Run(c.text), c.code);
        EXPECT_STREQ(translator.LastErrorText(), c.message);
    }
}

TEST(TranslatorTest, FilesAreReadBeforeTheyAreReplaced) {
    const TempFolder folder;
    const std::string sample = ReadFile(kSamples + "x12.edi");
    const std::string path = folder.Put("order", sample);
    const std::string other = folder.At("other");
    std::filesystem::create_hard_link(path, other);
    Translator translator;
    ASSERT_EQ(translator.SetInputFile(path.c_str()), 0);
    ASSERT_EQ(translator.SetOutputFile(other.c_str()), 0);
    EXPECT_EQ(translator.Translate(), 304);
    EXPECT_EQ(folder.Content("order"), sample);

    translator.overwrite = true;
    ASSERT_EQ(translator.Translate(), 0) << translator.LastErrorText();
    EXPECT_EQ(translator.Output(), "");
    ASSERT_EQ(folder.Content("order").substr(0, 12), "<Interchange");
    translator.SetInputFormat(kXml);
    translator.SetOutputFormat(kX12);
    ASSERT_EQ(translator.Translate(), 0) << translator.LastErrorText();
    EXPECT_EQ(folder.Content("order"), sample);

    // A failure to open leaves nothing behind.
    ASSERT_EQ(translator.SetOutputFile(folder.At("missing/folder").c_str()), 0);
    EXPECT_EQ(translator.Translate(), 3);
    ASSERT_EQ(translator.SetOutputFile(""), 0);
    translator.SetInputFormat(kX12);
    translator.SetOutputFormat(kXml);
    EXPECT_EQ(translator.Translate(), 0);
    EXPECT_NE(translator.Output(), "");

    // A missing input leaves the output alone.
    ASSERT_EQ(translator.SetOutputFile(other.c_str()), 0);
    ASSERT_EQ(translator.SetInputFile(folder.At("missing").c_str()), 0);
    EXPECT_EQ(translator.Translate(), 4);
    EXPECT_EQ(folder.Content("other"), sample);
}

TEST(TranslatorTest, AFullDiskIsAFailure) {
    Translator translator;
    translator.overwrite = true;
    ASSERT_EQ(translator.SetOutputFile("/dev/full"), 0);
    EXPECT_EQ(translator.Run(ReadFile(kSamples + "x12.edi")), 6);
    EXPECT_STREQ(translator.LastErrorText(), "Failed to write output data to output stream.");
}

TEST(TranslatorTest, FindingsComeFromBothSides) {
    std::string faulty = ReadFile(std::string(TEST_DATA) + "/edi/schemas/faulty-850.edi");
    const std::string unknown = "N2*Seller~";
    const std::size_t position = faulty.find(unknown);
    ASSERT_NE(position, std::string::npos);
    Translator translator;
    ASSERT_EQ(translator.LoadSchema(kSchema.c_str()), 0);
    EXPECT_EQ(translator.Run(faulty), 1004);
    EXPECT_STREQ(translator.LastErrorText(),
                 "The segment with tag N2 is not defined in the specified schema");
    faulty.erase(position, unknown.size());
    translator.findings.clear();
    ASSERT_EQ(translator.Run(faulty), 0) << translator.LastErrorText();
    const std::string plain = translator.findings;
    EXPECT_NE(plain, "");
    // The rules are checked too, and a new document does not forget that.
    translator.Configure("CrossFieldValidationEnabled=True");
    for (int i = 0; i < 2; ++i) {
        translator.findings.clear();
        ASSERT_EQ(translator.Run(faulty), 0);
        EXPECT_GT(translator.findings.size(), plain.size());
    }
    translator.Configure("StrictSchemaValidation=Fail");
    EXPECT_EQ(translator.Run(faulty), 1099);
}

TEST(TranslatorTest, HandlersMayDoAnything) {
    const std::string sample = ReadFile(kSamples + "x12.edi");
    Translator translator;
    std::string expected;
    ASSERT_EQ(translator.LoadSchema(kSchema.c_str()), 0);
    ASSERT_EQ(translator.Run(sample), 0);
    expected = translator.Output();
    ASSERT_EQ(translator.AddRenamingRule("XYZ:ABC"), 0);
    translator.handler = [&](std::string_view) {
        EXPECT_EQ(translator.Translate(), 1100);
        EXPECT_EQ(translator.Reset(), 1100);
        EXPECT_EQ(translator.SelectStandard(1), 1100);
        EXPECT_EQ(translator.SaveRenamingRules(""), 1100);
        EXPECT_EQ(translator.LoadSchema(kSchema.c_str()), 0);
        EXPECT_EQ(translator.SetInputData("x"), 0);
        EXPECT_EQ(translator.SetRenamingRule("XYZ:ABCD"), 0);
        translator.SetOutputFormat(kJson);
    };
    EXPECT_EQ(translator.Run(sample), 0) << translator.LastErrorText();
    EXPECT_EQ(translator.Output(), expected);

    // One that loads the schema when it is asked for.
    Translator late;
    late.handler = [&](std::string_view event) {
        if (event == "ResolveSchema") {
            EXPECT_EQ(late.LoadSchema(kSchema.c_str()), 0);
        }
    };
    EXPECT_EQ(late.Run(sample), 0);
    EXPECT_EQ(late.Output(), expected);
}

TEST(TranslatorTest, ResetComesBackToTheOwnStandard) {
    Translator translator(StandardId::Hl7);
    EXPECT_EQ(translator.GetInputFormat(), kHl7);
    EXPECT_EQ(translator.GetOutputFormat(), kXml);
    translator.SetInputFormat(7);
    EXPECT_EQ(translator.GetInputFormat(), kJson);
    translator.SetOutputFormat(4);
    translator.SetInputFormat(3);
    EXPECT_EQ(translator.GetOutputFormat(), kX12);
    EXPECT_EQ(translator.Configure("ComponentType"), "1");
    EXPECT_EQ(translator.Configure("Namespace=urn:x"), "");
    EXPECT_EQ(translator.Reset(), 0);
    EXPECT_EQ(translator.GetInputFormat(), kHl7);
    EXPECT_EQ(translator.GetOutputFormat(), kXml);
    EXPECT_NE(translator.Configure("Namespace"), "urn:x");
    EXPECT_EQ(translator.suffix, 3);
}

TEST(TranslatorTest, ReadersConvertToXml) {
    const std::string sample = ReadFile(kSamples + "edifact.edi");
    Translator translator(StandardId::Edifact);
    translator.suffix = 3;
    ASSERT_EQ(translator.Run(sample), 0);
    EdiReader reader;
    ASSERT_EQ(reader.SelectStandard(static_cast<int>(StandardId::Edifact)), 0);
    const char* reply = nullptr;
    ASSERT_EQ(reader.ConfigText(("ConvertToXML=" + sample).c_str(), reply), 0);
    EXPECT_EQ(reply, translator.Output());
    ASSERT_EQ(reader.ConfigText("ConvertToXML=UNB+", reply), 0);
    EXPECT_STREQ(reply, "");
}
