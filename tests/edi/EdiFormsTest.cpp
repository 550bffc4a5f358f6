// EDI to XML and JSON and back, segment by segment: the events of the document must be those of the
// EDI text that it was made from.
#include <gtest/gtest.h>

#include "ParserLog.h"
#include "edi/translate/JsonInputStandard.h"
#include "edi/translate/XmlInputStandard.h"

namespace {

// Writes what a parser reads as a document, as the translator does.
class FormWriter final : public EdiParserListener, public ValidationReportHook {
public:
    // The parser reads EDI with the reader's standard and calls this object back, and the
    // callbacks write through out. Members are initialised in the order of their declaration, so
    // form must stay before out, which refers to it, and owner before parser. The cast requires
    // formId to be one of the two document forms.
    FormWriter(StandardId standard, StandardId formId)
        : reader(MakeEdiStandard(standard)),
          form(MakeEdiStandard(formId)),
          out(static_cast<EdiFormStandard&>(*form)),
          parser(owner, *this, *this) {
        reader->SetOwner(&owner);
        form->SetOwner(&owner);
        parser.SetStandard(reader.get());
        out.SelectInnerStandard(standard);
        isXml = formId == StandardId::XmlInput;
        out.settings.suffix = isXml ? "\n" : "";
    }

    // The callbacks append to text, which is not cleared here, so a writer serves for one
    // document.
    std::string Write(std::string_view edi) {
        EXPECT_EQ(parser.BeginParse(), 0);
        EXPECT_EQ(parser.Feed(edi), 0) << owner.LastErrorText();
        EXPECT_EQ(parser.Finish(), 0) << owner.LastErrorText();
        return std::string(text.View());
    }

    int StartInterchange(EdiSegment& s) override {
        // The delimiters come from the interchange header itself, so they are handed over here,
        // before its first segment is rendered.
        out.SetDelimiters(reader->Delimiters());
        return Render(s, Envelope::InterchangeHeader);
    }
    int EndInterchange(EdiSegment& s) override { return End(s, Envelope::InterchangeTrailer); }
    int StartFunctionalGroup(EdiSegment& s) override { return Render(s, Envelope::GroupHeader); }
    int EndFunctionalGroup(EdiSegment& s) override { return End(s, Envelope::GroupTrailer); }
    int StartTransaction(EdiSegment& s) override { return Render(s, Envelope::TransactionHeader); }
    int EndTransaction(EdiSegment& s) override { return End(s, Envelope::TransactionTrailer); }
    int StartLoop(std::string_view name) override {
        // EndLoop gets no name, so the names of open loops are kept on a stack; the innermost loop
        // closes first.
        loops.emplace_back(name);
        return AddLine([&](ByteString& line) { return out.RenderLoopStart(name, line); });
    }
    int EndLoop() override {
        const std::string name = loops.back();
        loops.pop_back();
        return AddLine([&](ByteString& line) { return out.RenderLoopEnd(name, line); });
    }
    int Segment(EdiSegment& s) override { return Render(s, Envelope::None); }
    int ResolveSchema(const EdiStandard&, std::string_view,
                      std::shared_ptr<const SchemaTransactionSet>& found) override {
        found = schema;
        return 0;
    }
    int Report(const ValidationWarning&) override { return 0; }

    ObjectBase owner;
    std::unique_ptr<EdiStandard> reader;
    std::unique_ptr<EdiStandard> form;
    EdiFormStandard& out;
    EdiParser parser;
    std::shared_ptr<const SchemaTransactionSet> schema;
    ByteString text;
    // When set, trailers with elements are also written as segments of their own, which must not
    // change what is read back.
    bool footers = false;
    bool isXml = false;
    std::vector<std::string> loops;

private:
    template <class Renderer>
    int AddLine(Renderer render) {
        const int before = text.Length();
        RETURN_IF_ERROR(render(text));
        // A renderer may write nothing for an event. The suffix is then left out, so that no empty
        // line appears.
        return text.Length() == before ? 0 : text.Append(out.settings.suffix);
    }
    int Render(const EdiSegment& segment, Envelope which) {
        // The tag is replaced on a copy, as the parser's segment is const and End may render it
        // twice. Envelope::None keeps the segment's own tag.
        EdiSegment copy(segment);
        RETURN_IF_ERROR(which == Envelope::None ? 0 : copy.SetTag(out.Tag(which)));
        return AddLine([&](ByteString& line) { return out.RenderSegment(copy, line); });
    }
    // A trailer can be written twice: first as an ordinary segment under its own tag, if it has
    // elements and either footers is set or the reader's standard asks for it, and then as the end
    // of its envelope.
    int End(const EdiSegment& trailer, Envelope which) {
        if (trailer.ElementCount() > 0 && (footers || reader->SegmentHasElements(trailer))) {
            RETURN_IF_ERROR(Render(trailer, Envelope::None));
        }
        return Render(trailer, which);
    }
};

constexpr std::string_view kIsa =
    "ISA*00*          *00*          *ZZ*SENDER         *ZZ*RECEIVER       *240101*1200*^*00501*"
    "000000905*0*P*:~";

struct Sample {
    const char* name;
    StandardId standard;
    std::string text;
};

// The samples hold what is hard to carry over: quotes, angle brackets, backslashes, escaped
// delimiters, empty and trailing elements, repetitions, a group without transactions, and a tag
// that begins with a digit, as XML names may not. The counts in the trailers fit, such as SE*7 for
// the seven segments from ST to SE. Anyone adding a segment must raise its count.
const std::vector<Sample>& Samples() {
    static const std::vector<Sample> kSamples = {
        {"X12", StandardId::X12,
         std::string(kIsa) +
             "TA1*000000001*240101*1200*A*000~GS*PO*SS*RR*20240101*1200*1*X*005010~ST*850*0001~"
             "BEG*00*SA*A/B \"C\" <D> & 'E'**20240101~REF*A*B^C^^D*x:y:z^q*^~N1***~1AB*null*-~"
             "N3*A  B--\\C*\xC3\xA9~SE*7*0001~ST*850*0002~SE*2*0002~GE*2*1~"
             "GS*PO*SS*RR*20240101*1200*2*X*005010~GE*0*2~IEA*2*000000905~"},
        {"Edifact", StandardId::Edifact,
         "UNA:+.?*'UNB+UNOC:4+S:14+R:14+20240101:1200+REF1'UNH+1+ORDERS:D:96A:UN'"
         "BGM+220+A?+B?'C??+9'DTM+137:20240101:102'FTX+AAI*BBI+::x+a*b:c*d'NAD+BY++'UNT+6+1'"
         "UNZ+1+REF1'"},
        {"Tradacoms", StandardId::Tradacoms,
         "STX=ANA:1+5000:A+6000:B+240101:120000+REF'MHD=1+ORDHDR:9'TYP=0430+NEW-ORDERS'"
         "SDT=:1234?+5+X'MTR=4'END=1'"},
        {"Hl7 in a batch", StandardId::Hl7,
         "FHS|^~\\&|A|B\rBHS|^~\\&|A|B\rMSH|^~\\&|A|B|C|D|20240101||ADT^A01|1|P|2.3\r"
         "PID|1||X^^^H&1.2&ISO~Y||D\\T\\E^F||\rMSH|^~\\&|A|B|C|D|2024||ADT^A02|2|P|2.3\rPV1|1\r"
         "BTS|2|done\rBHS|^~\\&|A|B\rBTS|0\rFTS|2\r"},
        {"Hl7", StandardId::Hl7,
         "MSH|^~\\&|A|B|C|D|20240101||ORU^R01|1|P|2.3\rOBX|1|TX|a^b||x\\.br\\y~z\r"},
    };
    return kSamples;
}

// The events and findings of a document.
std::string ReadDocument(StandardId form, const Sample& sample, std::string_view document,
                         std::size_t cut = std::string_view::npos) {
    // The log is compared without its last "code " entry and what follows it, and the findings are
    // added after it. The expected text in the test below is cut the same way, so the two must be
    // changed together. The lambda gives the parser the length of a piece; npos passes the
    // document whole.
    ParserLog log(form);
    auto& handler = static_cast<EdiFormStandard&>(*log.standard);
    handler.SelectInnerStandard(sample.standard);
    EXPECT_EQ(log.Parse(document, [cut] { return cut; }), 0) << log.owner.LastErrorText();
    return log.log.substr(0, log.log.rfind("code ")) + log.findings;
}

class FormsTest : public testing::TestWithParam<StandardId> {};

// The EDI text is parsed directly for the expected events, then written as a document and read
// back.
TEST_P(FormsTest, EverySegmentComesBack) {
    for (const Sample& sample : Samples()) {
        ParserLog edi(sample.standard);
        ASSERT_EQ(edi.Parse(sample.text), 0) << edi.owner.LastErrorText();
        const std::string expected = edi.log.substr(0, edi.log.rfind("code ")) + edi.findings;
        for (const bool footers : {false, true}) {
            SCOPED_TRACE(std::string(sample.name) + (footers ? " with footers" : ""));
            FormWriter writer(sample.standard, GetParam());
            writer.footers = footers;
            const std::string document = writer.Write(sample.text);
            EXPECT_EQ(ReadDocument(GetParam(), sample, document), expected) << document;
            // One byte at a time, so that each token of the document is split across calls; the
            // events must not depend on that.
            EXPECT_EQ(ReadDocument(GetParam(), sample, document, 1), expected);
        }
    }
}

// The parameter is the form of the document; the EDI standards are covered by the loop over the
// samples.
INSTANTIATE_TEST_SUITE_P(Forms, FormsTest,
                         testing::Values(StandardId::XmlInput, StandardId::JsonInput));

}  // namespace
