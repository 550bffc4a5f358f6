// EDI to XML and JSON and back, segment by segment: the events of the document must be those of the
// EDI text that it was made from.
#include <gtest/gtest.h>

#include "edi/ParserLog.h"
#include "edi/translate/JsonInputStandard.h"
#include "edi/translate/XmlInputStandard.h"

namespace {

// Writes what a parser reads as a document, as the translator does.
class FormWriter final : public EdiParserListener, public ValidationReportHook {
public:
    // Two standards are at work: reader understands the EDI text, while form renders each event as
    // XML or JSON. The form must also know the inner standard, since the tags of the envelopes
    // depend on which segments it carries.
    FormWriter(StandardId standard, StandardId formId)
        : reader(MakeEdiStandard(standard)),
          form(MakeEdiStandard(formId)),
          out(static_cast<EdiFormStandard&>(*form)),
          parser(owner, *this, *this) {
        reader->SetOwner(&owner);
        // ReadDocument's counterpart, the direct parse in EverySegmentComesBack, sets this flag
        // too. With different settings the two logs could split repeated values differently.
        reader->SetRepetitionFlag(true);
        form->SetOwner(&owner);
        parser.SetStandard(reader.get());
        out.SelectInnerStandard(standard);
        isXml = formId == StandardId::XmlInput;
        // XML gets one item per line, which makes the expected texts below readable. JSON is
        // written without breaks.
        out.settings.suffix = isXml ? "\n" : "";
    }

    // Feeds the whole text at once; the callbacks below append to text while the parser runs. The
    // checks are EXPECT because ASSERT cannot be used in a function that returns a value.
    std::string Write(std::string_view edi) {
        EXPECT_EQ(parser.BeginParse(), 0);
        EXPECT_EQ(parser.Feed(edi), 0) << owner.LastErrorText();
        EXPECT_EQ(parser.Finish(), 0) << owner.LastErrorText();
        return std::string(text.View());
    }

    int StartInterchange(EdiSegment& s) override {
        // The delimiters are known only once the interchange header has been read, and the header
        // itself is rendered with them, so they are passed on before Render.
        out.SetDelimiters(reader->Delimiters());
        return Render(s, Envelope::InterchangeHeader);
    }
    int EndInterchange(EdiSegment& s) override { return End(s, Envelope::InterchangeTrailer); }
    int StartFunctionalGroup(EdiSegment& s) override { return Render(s, Envelope::GroupHeader); }
    int EndFunctionalGroup(EdiSegment& s) override { return End(s, Envelope::GroupTrailer); }
    int StartTransaction(EdiSegment& s) override { return Render(s, Envelope::TransactionHeader); }
    int EndTransaction(EdiSegment& s) override { return End(s, Envelope::TransactionTrailer); }
    // The end event of a loop has no name, but rendering the end needs one. The names therefore go
    // on a stack, which also handles loops within loops.
    int StartLoop(std::string_view name) override {
        loops.emplace_back(name);
        return AddLine([&](ByteString& line) { return out.RenderLoopStart(name, line); });
    }
    int EndLoop() override {
        // A copy, because pop_back destroys the string that back refers to.
        const std::string name = loops.back();
        loops.pop_back();
        return AddLine([&](ByteString& line) { return out.RenderLoopEnd(name, line); });
    }
    int Segment(EdiSegment& s) override { return Render(s, Envelope::None); }
    // Hands out whatever the test has put into schema. That is null unless WriteOrder set it, and
    // the parser then goes on without a schema.
    int ResolveSchema(const EdiStandard&, std::string_view,
                      std::shared_ptr<const SchemaTransactionSet>& found) override {
        found = schema;
        return 0;
    }
    // Findings are dropped here and never stop the writing; the comparison uses those that
    // ParserLog collects.
    int Report(const ValidationWarning&) override { return 0; }

    // The order of these members matters. They are initialised from top to bottom, so form must
    // exist before out is bound to it, and they are destroyed from bottom to top, so the parser
    // goes before the standards and the owner it refers to.
    ObjectBase owner;
    std::unique_ptr<EdiStandard> reader;
    std::unique_ptr<EdiStandard> form;
    EdiFormStandard& out;
    EdiParser parser;
    std::shared_ptr<const SchemaTransactionSet> schema;
    ByteString text;
    // Asks for trailers to be written as segments of their own too, see End.
    bool footers = false;
    bool isXml = false;
    std::vector<std::string> loops;

private:
    // Appends the suffix only if the renderer has added something, so an event without output
    // leaves no blank line. An error from the renderer is returned before that.
    template <class Renderer>
    int AddLine(Renderer render) {
        const int before = text.Length();
        RETURN_IF_ERROR(render(text));
        return text.Length() == before ? 0 : text.Append(out.settings.suffix);
    }
    // Works on a copy because an envelope segment gets the tag that the form uses for its place,
    // while the parser's segment must keep its own. With Envelope::None the tag stays as it was
    // read.
    int Render(const EdiSegment& segment, Envelope which) {
        EdiSegment copy(segment);
        RETURN_IF_ERROR(which == Envelope::None ? 0 : copy.SetTag(out.Tag(which)));
        return AddLine([&](ByteString& line) { return out.RenderSegment(copy, line); });
    }
    // A trailer can be written twice: first as a plain segment under its own tag, then as the end
    // of its envelope. The first happens only if it has elements and either footers is set or the
    // reader's SegmentHasElements asks for it. In WriteOrder without footers, SE therefore leaves
    // no trace but the closing tags.
    int End(const EdiSegment& trailer, Envelope which) {
        if (trailer.ElementCount() > 0 && (footers || reader->SegmentHasElements(trailer))) {
            RETURN_IF_ERROR(Render(trailer, Envelope::None));
        }
        return Render(trailer, which);
    }
};

// The header defines the delimiters for all that follows: * between elements, ^ between
// repetitions, : between components and ~ at the end. Its elements have fixed widths, so the
// padding blanks must stay.
constexpr std::string_view kIsa =
    "ISA*00*          *00*          *ZZ*SENDER         *ZZ*RECEIVER       *240101*1200*^*00501*"
    "000000905*0*P*:~";

// One EDI text and the standard to read it with; the name only serves the trace.
struct Sample {
    const char* name;
    StandardId standard;
    std::string text;
};

const std::vector<Sample>& Samples() {
    // The texts gather what is hard to carry over: quotes, angle brackets and ampersands, double
    // hyphens and backslashes, empty elements in the middle and at the end, release characters,
    // and the tag 1AB, which cannot be an XML name because it starts with a digit. There are also
    // groups and batches with nothing inside, such as GE*0*2 and BTS|0.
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
    // The document is parsed in pieces of cut characters, by default all of it at once. The result
    // is the event log followed by the findings.
    ParserLog log(form);
    auto& handler = static_cast<EdiFormStandard&>(*log.standard);
    handler.SelectInnerStandard(sample.standard);
    EXPECT_EQ(log.Parse(document, [cut] { return cut; }), 0) << log.owner.LastErrorText();
    // What starts at the last "code " is left out, here and in the expected text alike.
    return log.log.substr(0, log.log.rfind("code ")) + log.findings;
}

// The parameter is the form, XML or JSON.
class FormsTest : public testing::TestWithParam<StandardId> {};

// Parses each sample directly for the expected log, then writes it as a document and reads that
// back. Trailers written as segments must not change the events, so both settings of footers are
// compared with the same text.
TEST_P(FormsTest, EverySegmentComesBack) {
    for (const Sample& sample : Samples()) {
        ParserLog edi(sample.standard);
        edi.standard->SetRepetitionFlag(true);
        ASSERT_EQ(edi.Parse(sample.text), 0) << edi.owner.LastErrorText();
        const std::string expected = edi.log.substr(0, edi.log.rfind("code ")) + edi.findings;
        for (const bool footers : {false, true}) {
            SCOPED_TRACE(std::string(sample.name) + (footers ? " with footers" : ""));
            FormWriter writer(sample.standard, GetParam());
            writer.footers = footers;
            const std::string document = writer.Write(sample.text);
            EXPECT_EQ(ReadDocument(GetParam(), sample, document), expected) << document;
            // The same document one character at a time, so that every tag, escape and multi-byte
            // letter is cut somewhere.
            EXPECT_EQ(ReadDocument(GetParam(), sample, document, 1), expected);
        }
    }
}

// A purchase order with what descriptions, codes and empty elements can do to a document.
std::shared_ptr<const SchemaTransactionSet> OrderSchema() {
    auto set = std::make_unique<SchemaTransactionSet>();
    set->version = "005010";
    set->docType = "850";
    // Name and tag are the same for these segments. The node is moved into its parent, so the
    // reference returned is the one that AddChild gives.
    const auto add = [](SchemaNode& parent, const char* tag) -> SchemaSegment& {
        auto segment = std::make_unique<SchemaSegment>();
        segment->name = segment->tag = tag;
        return parent.AddChild(std::move(segment));
    };
    SchemaSegment& header = add(*set, "ST");
    header.AddSimpleElement("ST01", SchemaDataType::ID, 3, 3, false);
    header.AddSimpleElement("ST02", SchemaDataType::AN, 4, 9, false);
    SchemaSegment& begin = add(*set, "BEG");
    begin.notes = "Beginning --";
    auto codes = std::make_shared<SchemaCodeList>();
    // The angle brackets show whether a description is escaped like data.
    codes->Add("00", "Original <1>");
    SchemaElement& purpose =
        begin.AddSimpleElement("BEG01", SchemaDataType::ID, 2, 2, false, "Purpose & use");
    purpose.codes = codes;
    // Used as the element name when useSchemaId is set.
    purpose.alias = "353";
    begin.AddSimpleElement("BEG02", SchemaDataType::AN, 1, 9, true);
    // The same name a second time, for the third element. Without a mark, a reader would take two
    // neighbours named BEG02 for repetitions of one element; this is why the output has
    // repeat="false".
    begin.AddSimpleElement("BEG02", SchemaDataType::AN, 1, 9, true);
    begin.AddSimpleElement("BEG04", SchemaDataType::AN, 1, 9, false);
    auto loop = std::make_unique<SchemaLoop>();
    // Neither the blank nor the slash may stand in an XML name, so XML shows N1_Loop_1. JSON keeps
    // the name and only escapes the slash.
    loop->name = "N1 Loop/1";
    SchemaLoop& parties = set->AddChild(std::move(loop));
    add(parties, "N1").AddSimpleElement("N101", SchemaDataType::ID, 2, 3, false);
    SchemaSegment& trailer = add(*set, "SE");
    trailer.AddSimpleElement("SE01", SchemaDataType::N, 1, 10, false);
    trailer.AddSimpleElement("SE02", SchemaDataType::AN, 4, 9, false);
    // The last change to the set, which is handed out as const from here on.
    set->Freeze();
    return set;
}

// Writes one order under the schema and returns the part from BEG up to the end of the group, so
// that the tests need not repeat the envelopes. BEG*00**x* has a value, an empty element, another
// value and an empty one at the end.
std::string WriteOrder(FormWriter& writer) {
    writer.schema = OrderSchema();
    const std::string document =
        writer.Write(std::string(kIsa) +
                     "GS*PO*SS*RR*20240101*1200*1*X*005010~ST*850*0001~BEG*00**x*~N1*BY~SE*4*0001~"
                     "GE*1*1~IEA*1*000000905~");
    // Without a match find gives npos, and substr would throw for a start beyond the end. The
    // minimum turns that into an empty string, which fails the comparison with a readable message.
    const std::size_t start =
        std::min(document.find(writer.isXml ? "<BEG" : "{\"type\":\"Segment\""), document.size());
    // XML ends before the tag that closes the group, JSON before the first run of closing
    // brackets.
    return document.substr(start, document.find(writer.isXml ? "</Func" : "]}]}]}") - start);
}

TEST(XmlFormTest, ShowsWhatTheSchemaSays) {
    FormWriter writer(StandardId::X12, StandardId::XmlInput);
    EXPECT_EQ(WriteOrder(writer),
              "<BEG type=\"Segment\" desc=\"Beginning --\">\n"
              "<BEG01 desc=\"Purpose &amp; use\">00</BEG01>\n"
              "<BEG02 xsi:nil=\"true\"/>\n"
              "<BEG02 repeat=\"false\">x</BEG02>\n"
              "<BEG04/>\n"
              "</BEG>\n"
              "<N1_Loop_1 type=\"Loop\">\n"
              "<N1 type=\"Segment\">\n"
              "<N101>BY</N101>\n"
              "</N1>\n"
              "</N1_Loop_1>\n"
              "</TX-005010-850>\n"
              "</TransactionSet>\n");

    // The descriptions move from desc attributes into comments, and an expanded code has its value
    // in Code and its meaning in Value. The alias 353 becomes _353, since an XML name cannot begin
    // with a digit.
    FormWriter commented(StandardId::X12, StandardId::XmlInput);
    commented.out.settings.xmlComments = EdiFormSettings::XmlComments::Comments;
    commented.out.settings.expandCodes = true;
    commented.out.settings.useSchemaId = true;
    commented.out.settings.includeEmptyElements = false;
    const std::string text = WriteOrder(commented);
    EXPECT_EQ(text.substr(0, text.find("</BEG>")),
              "<BEG type=\"Segment\">\n"
              "<!--Purpose &amp; use-->\n"
              "<_353><!--Original &lt;1&gt;--><Code>00</Code><Value>Original &lt;1&gt;</Value>"
              "</_353>\n"
              "<BEG02 xsi:nil=\"true\"/>\n"
              "<BEG02 repeat=\"false\">x</BEG02>\n"
              "<BEG04/>\n");
    // Two hyphens in a row, or one at the end, would end the comment.
    EXPECT_NE(commented.text.Find("<!--Beginning - - -->"), -1);
    // Looks in the whole text, because WriteOrder returns nothing of the interchange header.
    EXPECT_NE(commented.text.Find("<Interchange Delimiters=\":*. ^~\" xmlns=\""), -1);
}

TEST(JsonFormTest, ShowsWhatTheSchemaSays) {
    FormWriter writer(StandardId::X12, StandardId::JsonInput);
    EXPECT_EQ(
        WriteOrder(writer),
        R"({"type":"Segment","name":"BEG","desc":"Beginning --",)"
        R"("BEG01":{"desc":"Purpose & use","value":"00"},"BEG02":{"value":null},)"
        R"("BEG02":{"repeat":"false","value":"x"},"BEG04":{"value":""}},)"
        R"({"type":"Loop","N1 Loop\/1":[{"type":"Segment","name":"N1","N101":{"value":"BY"}})");

    FormWriter marked(StandardId::X12, StandardId::JsonInput);
    marked.footers = true;
    // The keys below show one underscore although two are set.
    marked.out.settings.jsonPrefix = "__";
    marked.out.settings.describeInJson = false;
    (void)WriteOrder(marked);
    // The excerpt is ignored here: start and end of the whole text are needed to see that the
    // trailers stand after the arrays they close.
    const std::string_view text = marked.text.View();
    EXPECT_TRUE(text.starts_with(R"({"_meta":{"_type":"Interchange","_delimiters":":*. ^~",)"));
    EXPECT_TRUE(text.ends_with(R"("N101":{"_value":"BY"}}]}],"SE":{"_type":"Segment",)"
                               R"("SE01":{"_value":"4"},"SE02":{"_value":"0001"}}}],)"
                               R"("GE":{"_type":"Segment","GE01":{"_value":"1"},)"
                               R"("GE02":{"_value":"1"}}}],"IEA":{"_type":"Segment",)"
                               R"("IEA01":{"_value":"1"},"IEA02":{"_value":"000000905"}}})"))
        << text;
}

// --- Documents from elsewhere ---

struct Document {
    // Put between the before and after strings of the test that uses it.
    const char* text;
    const char* events;  // those of the transaction
};

// Gives the events from the start of the transaction to the end of the interchange, or the code
// and the message if the document is refused. Callers that expect a refusal compare the first
// characters with the code.
std::string ReadInside(StandardId form, const std::string& document, std::string_view prefix = "") {
    ParserLog log(form);
    static_cast<EdiFormStandard&>(*log.standard).settings.jsonPrefix = prefix;
    const int code = log.Parse(document);
    if (code != 0) {
        return std::to_string(code) + " " + log.owner.LastErrorText();
    }
    // Success alone does not prove that the document was complete, so nothing may be left waiting.
    EXPECT_FALSE(log.parser.HasPendingText());
    const std::size_t start = log.log.find("StartTransaction");
    return log.log.substr(start, log.log.find("EndInterchange") - start);
}

TEST(XmlFormTest, ReadsWhatOthersWrite) {
    // In the events ~ stands between repetitions, ^ between components and & between
    // subcomponents. Neighbours of one name are repetitions, [1~2], unless repeat='False' parts
    // them. Of Code and Value only the code is data. SegmentName overrides the tag, namespace
    // prefixes are dropped, and a loop is known by its name or by its type in either case.
    static constexpr Document kCases[] = {
        {"<BEG><a>1</a><a>2</a><b>3</b><b repeat='False'>4</b></BEG>", "BEG[1~2][3][4]\n"},
        {"<BEG><a><Code>00</Code><Value>Original</Value></a><b><x>1</x><y>2</y></b></BEG>",
         "BEG[00][1^2]\n"},
        // Two plain values and one composite are no repetitions of each other.
        {"<BEG><a>1</a><a type='Composite'><x>2</x><y><p>3</p><q>4</q></y></a></BEG>",
         "BEG[1][2^(3&4)]\n"},
        {"<S1AB SegmentName='1AB'><a/></S1AB><!-- a > b --><e:N1 xmlns:e='u'><e:a>1</e:a></e:N1>",
         "1AB[]\nN1[1]\n"},
        {"<PartyLoop><N1><a>1</a></N1></PartyLoop><x type='loop'><N2/></x>", "N1[1]\nN2\n"},
        // The end of a child is not that of the segment.
        {"<PartyName><Party>1</Party><b>&lt;&#65;&amp;<![CDATA[<&]]></b></PartyName>",
         "PartyName[1][<A&<&]\n"},
        {"<a> \n</a><b><c type='Composite'>1</c></b>", "a\nb[1]\n"},
        {"<End SegmentName='UNT'><a>99</a></End>", ""},
        {"<UNT><a>99</a></UNT>", ""},  // counted anew
    };
    // An envelope without types or line breaks in it, which leaves the parser to find the meaning
    // of each element from its place.
    const std::string before =
        "<?xml version='1.0' encoding='UTF-8'?>\n<!-- x --><Interchange><Meta><UNB1><a>UNOC</a>"
        "<b>3</b></UNB1><b>S</b><c>R</c><d><a>240101</a><b>1200</b></d><e>7</e></Meta>"
        "<TransactionSet><TX-a type='TransactionSet'><Meta><a>1</a><b><a>ORDERS</a><b>D</b></b>"
        "</Meta>";
    const std::string after = "</TX-a></TransactionSet></Interchange>\n<!-- y -->\n";
    for (const Document& c : kCases) {
        const std::string events = ReadInside(StandardId::XmlInput, before + c.text + after);
        // Skips the StartTransaction line, and the substring below ends before EndTransaction.
        const std::size_t start = events.find('\n') + 1;
        EXPECT_EQ(events.substr(start, events.find("EndTransaction") - start), c.events) << c.text;
    }
    // Data that has no place.
    for (const char* text :
         {"<MSG type='Segment'>hello</MSG>", "<MSG><a>hello <b>big</b></a></MSG>",
          "<MSG><a><b>big</b> hello</a></MSG>", "<x type='Loop'>hello</x>", "hello",
          "<Meta><a>1</a></Meta>", "<MSG><N1 type='Segment'><a>1</a></N1></MSG>",
          "<MSG><a><b><c><d>1</d><e>2</e></c></b></a></MSG>"}) {
        // Text beside child elements, outside a segment or directly in a loop is refused, as is a
        // segment in a segment. So is the last case, which nests one level below subcomponents: a
        // is the element, b the component, c the subcomponent, and d has no place left.
        EXPECT_EQ(ReadInside(StandardId::XmlInput, before + text + after).substr(0, 4), "1014")
            << text;
    }
    EXPECT_EQ(ReadInside(StandardId::XmlInput, before + "<a/>\n<MSG>hello</MSG>" + after),
              "1014 Invalid input: Document contains incomplete segments. Line 3, "
              "/Interchange/TransactionSet/TX-a/MSG.");
    EXPECT_EQ(ReadInside(StandardId::XmlInput, before + "<a type='Foo'/>" + after),
              "1099 Invalid type value (Foo), it must be TransactionSet, Loop, or Segment.");
}

TEST(JsonFormTest, ReadsWhatOthersWrite) {
    static constexpr Document kCases[] = {
        // Only the literal is empty, and members may come in any order.
        {R"({"a":{"value":null},"b":{"value":"null"},"_name":"N1"})", "N1[][null]\n"},
        {R"({"_type":"Segment","_name":"N1","type":{"_value":"\u00e9\/"},"b":7})",
         "N1[\xC3\xA9/][7]\n"},
        {R"({"_type":"Segment","_name":"N1","{":{"_value":"1"},"[":{"_value":"}"}})", "N1[1][}]\n"},
        {R"({"x":[{"_name":"N1"},{"_type":"Loop","y":[{"_name":"N2"}]}]},{"_name":"N3"})",
         "N1\nN2\nN3\n"},
        {R"({"_name":"L","_type":"Loop","x":[{"_name":"N1"}]},{"_name":"UNT","a":3,"b":1})",
         "N1\n"},
    };
    // Members that the form does not know, such as other and note, are skipped at this level, and
    // transactionsets is accepted in lower case.
    const std::string before =
        " \n{\"_meta\":{\"_type\":\"Interchange\",\"_delimiters\":\":+.? '\",\"UNB1\":{\"a\":"
        "\"UNOC\",\"b\":\"3\"},\"b\":\"S\",\"c\":\"R\",\"d\":{\"a\":\"240101\",\"b\":\"1200\"},"
        "\"e\":\"7\"},\"other\":[1,[]],\"note\":{\"a\":1},\"transactionsets\":[{\"_meta\":{\"a\":"
        "\"1\",\"b\":{"
        "\"a\":\"ORDERS\",\"b\":\"D\"}},\"segments\":[";
    for (const Document& c : kCases) {
        std::string text = c.text;
        // Gives the value members the prefix that is set for this run. After an insertion the
        // quote at this place is followed by an underscore and no longer matches, so the search
        // moves on and the loop ends.
        for (std::size_t at = 0; (at = text.find("\"value", at)) != std::string::npos;) {
            text.insert(at + 1, "_");
        }
        // Names without the prefix are data: "type" in the second case becomes the first element
        // of N1. Brackets inside strings, as in "{" or "}", must not count as structure.
        const std::string events = ReadInside(StandardId::JsonInput, before + text + "]}]}\n", "_");
        const std::size_t start = events.find('\n') + 1;
        EXPECT_EQ(events.substr(start, events.find("EndTransaction") - start), c.events) << text;
    }
    // Data that has no place.
    for (const char* text : {
             R"({"_name":"MSG","a":["a","b"]}])",
             R"({"_name":"MSG","N1":{"_type":"Segment","a":"1"}}])",
             R"({"a":["a","b"],"_name":"MSG"}])",
             R"({"a":[],"_name":"MSG","b":"x"}])",
             R"({"b":"x","a":[{"_name":"N1"}]}])",
             R"({"_name":"MSG","a":{"_value":["a"]}}])",
             R"({"_name":"MSG","a":{"_value":"hello","note":"x"}}])",
             R"({"_name":"MSG","a":{"note":"x","_value":"hello"}}])",
             R"({"_name":"MSG","a":{"_value":"a","_value":"b"}}])",
             R"({"_type":"Loop","x":{"_name":"N1"}}])",
             R"("MSG+a"])",
             R"([{"_name":"N1"}]])",
             R"(],"Segments":[{"_name":"N1"}])",
             R"(],"segments":{"_name":"N1"})",
             R"(],"other":[1,{"a":[]}])",
         }) {
        // Each text closes the array of segments itself, which lets some add members after it. The
        // tail then closes the transaction, its array and the document.
        EXPECT_EQ(ReadInside(StandardId::JsonInput, before + text + "}]}", "_").substr(0, 4),
                  "1014")
            << text;
    }
}

// The letter is written as a raw character, as a character reference and inside CDATA. It must
// arrive in the code page of the owner, two bytes for 65001 and one for 1252, whatever the
// encoding of the document. In CDATA and in JSON &#233; is plain text and stays as it is.
TEST(FormsTest, ValuesAreInTheCodePageOfTheOwner) {
    const std::string xml =
        "<?xml version='1.0' encoding='UTF-8'?><Interchange><Meta><STX1>\xC3\xA9</STX1>"
        "<a>&#233;</a><b><![CDATA[\xC3\xA9&#233;]]></b></Meta></Interchange>";
    const std::string json = R"({"meta":{"STX1":"\u00e9","a":"\u00E9","b":"\u00e9&#233;"}})";
    // The same letter in both.
    const std::string czech =
        "<?xml version='1.0' encoding='windows-1250'?><Interchange><Meta><STX1>\xE9</STX1>"
        "<a>&#233;</a><b><![CDATA[\xE9&#233;]]></b></Meta></Interchange>";
    for (const auto& [codePage, character] : {std::pair{65001U, "\xC3\xA9"}, {1252U, "\xE9"}}) {
        for (const std::string* document : {&xml, &czech, &json}) {
            ParserLog log(document == &json ? StandardId::JsonInput : StandardId::XmlInput);
            // Set before parsing, since the events are logged as they come.
            log.owner.SetCodePage(codePage);
            EXPECT_EQ(log.Parse(*document), 0) << log.owner.LastErrorText();
            const std::string c = character;
            EXPECT_TRUE(log.log.starts_with("StartInterchange STX[" + c + "^.][" + c + "^.][" + c +
                                            "&#233;^.]\n"))
                << log.log;
        }
    }
}

TEST(XmlFormTest, TakesMetaFromTheSettings) {
    ParserLog log(StandardId::XmlInput);
    EdiFormSettings& settings = static_cast<EdiFormStandard&>(*log.standard).settings;
    // The document has ISA01 in its own Meta, yet the interchange starts as STX: the settings
    // replace what the document says. They also supply the Meta that its transaction lacks, which
    // gives ORDHDR and 9 for the schema lookup.
    settings.interchangeMeta =
        "<Meta><STX1><a>ANA</a><b>1</b></STX1><b>S</b><c>R</c><d>240101</d><e>7</e></Meta>";
    settings.transactionMeta = "<Meta><a>1</a><b><a>ORDHDR</a><b>9</b></b></Meta>";
    EXPECT_EQ(log.Parse("<Interchange><Meta><ISA01>00</ISA01></Meta><TransactionSet>"
                        "<TYP/></TransactionSet></Interchange>"),
              0);
    EXPECT_EQ(log.log.substr(0, log.log.find("EndTr")),
              "StartInterchange STX[ANA^1][S^.][R^.][240101^.][7]\nResolveSchema ORDHDR 9\n"
              "StartTransaction MHD[1][ORDHDR^9]\nTYP\n");
}

// Each is refused as soon as it shows, whatever follows.
TEST(FormsTest, HostileDocumentsEndEarly) {
    // Builds more than five million characters of the same piece after a valid or harmless start.
    const auto repeat = [](std::string_view start, std::string_view text) {
        std::string out(start);
        while (out.size() < 5'000'000) {
            out += text;
        }
        return out;
    };
    const std::string header =
        "<Interchange><Meta><UNB1><a>UNOC</a><b>3</b></UNB1><b>S</b><c>R</c><d/><e>7</e></Meta>";
    const std::string transaction =
        header + "<TransactionSet><Meta><a>1</a><b type='Composite'><a>ORDERS</a></b></Meta>";
    // The expected code tells the reasons apart: 1014 for content in the wrong place, 1099 for
    // nesting that goes too deep, an unknown shape or broken JSON.
    const struct {
        StandardId form;
        std::string text;
        int code;
    } kCases[] = {
        {StandardId::XmlInput, repeat("", "<a>"), 1014},
        {StandardId::XmlInput, repeat("<html>", "<p>text</p>\n"), 1014},
        {StandardId::XmlInput, repeat(transaction, "<a>"), 1099},
        {StandardId::XmlInput, repeat(header, "<a type='Loop'>"), 1099},
        {StandardId::XmlInput, header + "</b>", 1014},
        {StandardId::XmlInput, header + "<FunctionalGroup><TransactionSet>", 1014},
        {StandardId::XmlInput, transaction + "<FunctionalGroup>", 1014},
        {StandardId::XmlInput, "</a>", 1014},
        {StandardId::XmlInput, repeat("<Interchange a=\"", "x"), 0},  // the end is missing
        {StandardId::JsonInput, repeat("", "{\"a\":"), 1099},
        {StandardId::JsonInput, repeat("", "["), 1099},
        {StandardId::JsonInput, repeat("{\"a\":0", ",\"b\":{\"c\":1}") + "}", 1014},
        {StandardId::JsonInput, "{\"meta\":{}}", 1014},
        {StandardId::JsonInput, "{\"a\" 1}", 1099},
        {StandardId::JsonInput, "7 ", 1014},
    };
    for (const auto& c : kCases) {
        ParserLog log(c.form);
        // At 65536 characters a piece, the long texts take some 77 pieces, so the parser has to
        // judge from a part of them.
        EXPECT_EQ(log.Parse(c.text, [] { return 65536; }), c.code) << c.text.substr(0, 80);
        if (c.code == 0) {
            // Code 0 does not mean that the document was read: the open attribute is still waiting
            // for its closing quote.
            EXPECT_TRUE(log.parser.HasPendingText());
        }
    }
}

// Runs the parameterised test once for each form. The prefix makes its suite Forms/FormsTest,
// separate from the plain tests named FormsTest.
INSTANTIATE_TEST_SUITE_P(Forms, FormsTest,
                         testing::Values(StandardId::XmlInput, StandardId::JsonInput));

}  // namespace
