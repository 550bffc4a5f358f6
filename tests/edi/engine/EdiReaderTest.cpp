/*
 * Feeds X12, EDIFACT, HL7 and VDA texts to an EDI reader and checks its events, codes, error texts
 * and document tree. TestReader is both the reader and its own event sink: a parse calls back into
 * OnEvent, which writes a line to a log and then runs the handler a test has set. Tests pass input
 * whole, in pieces or from a file, then ask CheckEndOfInput whether the document was finished.
 * Several run two readers on equivalent input and compare the results, so that state left over
 * from earlier input or questions shows up as a difference.
 */
#include "edi/engine/reader/EdiReader.h"

#include <gtest/gtest.h>

#include <functional>

#include "TempFolder.h"
#include "edi/SchemaText.h"
#include "edi/schema/SchemaModel.h"

namespace {

// The ISA header has fixed-width fields, so the padding blanks must stay. It also sets the
// delimiters for what follows: * between elements, ^ between repetitions, : between components and
// ~ after a segment.
constexpr std::string_view kIsa =
    "ISA*00*          *00*          *ZZ*SENDER         *ZZ*RECEIVER       "
    "*260709*1200*^*00501*000000001*0*P*:~";

// Wraps the given segments in one interchange and one group whose control numbers match in header
// and trailer. The count in GE is fixed at 1, however many transaction sets are passed in.
std::string X12(std::string_view transactions) {
    return std::string(kIsa) + "GS*PO*S1*R1*20260709*1200*1*X*005010X222A1~" +
           std::string(transactions) + "GE*1*1~IEA*1*000000001~";
}

// SE counts six segments, ST and SE included. The quotes and the ampersand in N102 make the dump
// escape them, and PO102 holds two repetitions, 5:EA and 6:BX.
const std::string kOrder =
    X12("ST*850*0001~BEG*00*SA*PO-1~N1*BY*A \"B\" & C~N1*ST*Second~PO1*1*5:EA^6:BX~SE*6*0001~");

// Segments with three texts each, N1 in a loop.
std::unique_ptr<SchemaTransactionSet> OrderSchema() {
    // Version and type match the texts above: 00501 stands in ISA12 and 850 in ST01.
    auto set = std::make_unique<SchemaTransactionSet>();
    set->version = "00501";
    set->docType = "850";
    const auto addSegment = [](SchemaNode& parent, std::string tag) -> SchemaSegment& {
        auto segment = std::make_unique<SchemaSegment>();
        segment->name = tag;
        segment->tag = tag;
        // Names are built from the tag and the position, such as BEG01. Two occurrences are
        // allowed because PO102 in kOrder repeats.
        for (const char* position : {"01", "02", "03"}) {
            segment->AddSimpleElement(tag + position, SchemaDataType::AN, 1, 22, true).maxOccurs =
                2;
        }
        return parent.AddChild(std::move(segment));
    };
    addSegment(*set, "ST");
    // The alias is what GetName returns for BEG01 once UseSchemaId is on.
    addSegment(*set, "BEG").OwnElements()[0].alias = "353";
    auto loop = std::make_unique<SchemaLoop>();
    loop->name = "N1Loop1";
    loop->minOccurs = 0;
    loop->maxOccurs = 10;
    // N1 may occur once within a pass of the loop, so a second N1 in the input starts a second
    // pass. The loop itself may be absent or run up to ten times.
    addSegment(set->AddChild(std::move(loop)), "N1").minOccurs = 0;
    addSegment(*set, "PO1").minOccurs = 0;
    addSegment(*set, "SE");
    // Comes last, when the whole tree has been put together.
    set->Freeze();
    return set;
}

// A reader that records its own events. The sink base is private, so tests see the events through
// log and handler.
class TestReader : public EdiReader, private EventSink {
public:
    TestReader() { SetSink(this); }

    // The settings are empty here, so version and type come from what OrderSchema wrote into the
    // set.
    void AddSchema() { schemas_.RegisterTransactionSet(OrderSchema(), {}); }
    // Takes the nodes in a short notation: a question mark makes a node optional, and L[0,9]{NK1
    // NTE?} is a loop with its bounds and content. Version and type go into the settings. The two
    // assignments return 0 on success, so their sum is checked at once.
    void AddSchema(std::string_view nodes, const char* version, const char* type) {
        SchemaSettings settings;
        EXPECT_EQ(settings.schemaVersion.AssignStr(version) + settings.schemaType.AssignStr(type),
                  0);
        schemas_.RegisterTransactionSet(SchemaText::Parse(nodes), settings);
    }
    int ParseText(std::string_view text) {
        // A piece cut out of a longer text has no null behind it, so it goes through a string
        // before it is passed as a C string.
        EXPECT_EQ(SetInputData(std::string(text).c_str()), 0);
        return Parse();
    }
    // As a host that passes on what arrives. Ends with the first failure.
    int ParseInPieces(std::string_view text, std::size_t length) {
        // A length of npos gives the whole text in one piece, and 1 gives single characters. An
        // empty text is not parsed at all and returns 0.
        for (; !text.empty(); text.remove_prefix(std::min(length, text.size()))) {
            RETURN_IF_ERROR(ParseText(text.substr(0, length)));
        }
        return 0;
    }
    // Returns the reply, or the error code as digits if the call failed. A test that compares with
    // 1100 therefore expects a refusal, not a reply.
    std::string Configure(const char* request) {
        const char* reply = nullptr;
        const int code = ConfigText(request, reply);
        return code == 0 ? reply : std::to_string(code);
    }

    // Grows over all parses of this object. Reset does not empty it, so a search can also hit
    // lines of an earlier document.
    std::string log;
    // Runs inside the parse, after the line of the event has been added to log. It may be left
    // empty.
    std::function<void(std::string_view event)> handler;

private:
    // Writes the event name and then a blank and the value for each argument. An empty value
    // leaves just its blank, which is why expected lines contain double or trailing blanks.
    int OnEvent(const EventType& type, std::span<EventArgument> arguments) override {
        log += type.name;
        for (std::size_t i = 0; i < arguments.size(); ++i) {
            const std::string_view name(type.parameters[i].name);
            log += ' ';
            if (type.parameters[i].kind == EventParameterKind::Integer) {
                log += std::to_string(arguments[i].Number());
            } else if (name != "FullSegment") {
                log += arguments[i].Text();
            } else if (std::string_view(arguments[i].Text()).find('~') == std::string::npos) {
                log += "no text";
            }
        }
        log += '\n';
        if (handler) {
            handler(type.name);
        }
        return 5;  // what a handler returns ends no parse
    }
};

}  // namespace

TEST(EdiReaderTest, RaisesTheEventsOfADocumentWithItsSchema) {
    TestReader reader;
    reader.AddSchema();
    EXPECT_EQ(reader.ParseText(kOrder), 0);
    // The two N1 segments give two passes of N1Loop1, and the first EndLoop comes before the
    // second StartLoop. The last number of EndTransaction is the segment count 6 from SE.
    EXPECT_EQ(reader.log,
              "StartInterchange ISA 000000001 \n"
              "StartFunctionalGroup GS 1 \n"
              "StartTransaction ST 0001 850 \n"
              "Segment BEG BEG  \n"
              "StartLoop N1Loop1\n"
              "Segment N1 N1 N1Loop1 \n"
              "EndLoop\n"
              "StartLoop N1Loop1\n"
              "Segment N1 N1 N1Loop1 \n"
              "EndLoop\n"
              "Segment PO1 PO1  \n"
              "EndTransaction SE 0001 6 \n"
              "EndFunctionalGroup GE 1 1 \n"
              "EndInterchange IEA 000000001 \n");
    EXPECT_EQ(reader.BytesParsed(), static_cast<std::int64_t>(kOrder.size()));
    EXPECT_EQ(reader.CheckEndOfInput(), 0);
    bool found = false;
    // The path can name a loop from the schema, and its conditions compare element values: the
    // loop whose N101 is ST is the second one.
    EXPECT_EQ(reader.HasXPath("/IX/FG/TX[@ST01=850]/N1Loop1[N101=ST]/N1", found), 0);
    EXPECT_TRUE(found);

    EXPECT_EQ(reader.SetXPath("/IX/FG/TX/BEG"), 0);
    EXPECT_EQ(reader.CurrentSegment()->GetElement(0).GetName(), "BEG01");
    reader.Configure("UseSchemaId=true");
    // The path is relative to the selected BEG: up to the transaction and down again to the same
    // segment. It now answers with the alias instead of BEG01.
    EXPECT_EQ(reader.SetXPath("../BEG[1]"), 0);
    EXPECT_EQ(reader.CurrentSegment()->GetElement(0).GetName(), "353");
}

TEST(EdiReaderTest, ReportsMissingControlNumbersAndLetsTheHostLoadASchema) {
    TestReader reader;
    // ResolveSchema is raised before StartTransaction, so a schema registered in the handler is
    // there in time for the transaction that asked for it.
    reader.handler = [&](std::string_view event) {
        if (event == "ResolveSchema") {
            reader.AddSchema();
        }
    };
    EXPECT_EQ(reader.ParseText(std::string(kIsa) + "ST*850*1~BEG*00*SA*1~SE*3~IEA*1~"), 0);
    EXPECT_NE(reader.log.find("ResolveSchema 850 00501\nStartTransaction ST 1 850 \nSegment BEG"),
              std::string::npos);
    // The number after the text is the place of the segment in the input: ISA is 1, ST 2, BEG 3,
    // SE 4 and IEA 5. The warning comes before the end event of the same trailer.
    EXPECT_NE(reader.log.find("Warning 10 TX End Control Number is missing. 4 SE 000 8 1 2\n"
                              "EndTransaction SE  3 \n"),
              std::string::npos)
        << reader.log;
    EXPECT_NE(reader.log.find("Warning 10 IX End Control Number is missing. 5 IEA 000 8 1 2\n"
                              "EndInterchange IEA  \n"),
              std::string::npos);

    // The same text that gave warnings before now ends the parse, and the text of the first
    // warning becomes the error text.
    reader.Configure("StrictSchemaValidation=fail");
    EXPECT_EQ(reader.Reset(), 0);
    EXPECT_EQ(reader.ParseText(std::string(kIsa) + "ST*850*1~BEG*00*SA*1~SE*3~IEA*1~"), 1099);
    EXPECT_STREQ(reader.LastErrorText(), "TX End Control Number is missing.");
}

TEST(EdiReaderTest, TextInPiecesIsOneDocumentAndTellsHowItEnds) {
    TestReader whole;
    EXPECT_EQ(whole.ParseText(kOrder), 0);
    TestReader pieces;
    // Each entry names the last characters of a piece and what CheckEndOfInput must say after it.
    // The levels close from the inside out: segment, transaction set, group, interchange.
    const struct {
        const char* end;  // of the piece
        int code;
        const char* text;
    } kPieces[] = {
        {"BEG*0", 1014, "Invalid input: Document contains incomplete segments."},
        {"PO-1~", 1015, "Invalid input: Document contains an open transaction set."},
        {"SE*6*0001~", 1015, "Invalid input: Document contains an open functional group."},
        {"GE*1*1~", 1015, "Invalid input: Document contains an open interchange."},
        {"IEA*1*000000001~", 0, nullptr},
    };
    std::size_t start = 0;
    for (const auto& piece : kPieces) {
        // Finds the first place of the ending in kOrder and steps behind it, so the first piece
        // stops in the middle of BEG*00.
        const std::size_t end = kOrder.find(piece.end) + std::string_view(piece.end).size();
        EXPECT_EQ(pieces.ParseText(std::string_view(kOrder).substr(start, end - start)), 0);
        EXPECT_EQ(pieces.CheckEndOfInput(), piece.code);
        if (piece.text != nullptr) {
            EXPECT_STREQ(pieces.LastErrorText(), piece.text);
        }
        start = end;
    }
    // The questions between the pieces must not have added, dropped or repeated an event.
    EXPECT_EQ(pieces.log, whole.log);

    // So is HL7 where the host asked too early.
    TestReader hl7;
    ASSERT_EQ(hl7.SelectStandard(static_cast<int>(StandardId::Hl7)), 0);
    hl7.SetBuildDom(3);
    EXPECT_EQ(hl7.ParseText("MSH|^~\\&|||||||ADT^A01|1|P|2.5\rEVN|one v"), 0);
    EXPECT_EQ(hl7.CheckEndOfInput(), 1014);
    EXPECT_EQ(hl7.ParseText("alue\r"), 0);
    // The value was cut as one v and alue, and must come out joined although the reader had
    // already reported an incomplete segment.
    EXPECT_EQ(hl7.CurrentSegment()->GetElement(0).Value(), "one value");

    // But a header ends what was cut off, also one that comes in pieces.
    for (const char* piece : {"PID|11", "M", "SH|^~\\&|||||||ADT^A01|2|P|2.5\r"}) {
        // Asked before the piece is added. Before PID the message so far is complete, which gives
        // 0. Before the other two pieces PID|11 and then PID|11M are cut off, which gives 1014.
        EXPECT_EQ(hl7.CheckEndOfInput(), piece[0] == 'P' ? 0 : 1014);
        EXPECT_EQ(hl7.ParseText(piece), 0);
    }
    // Index 9 is MSH-10, the control number, because the field separator itself counts as the
    // first field. The 2 shows that the split MSH was read as a new header and not as part of PID.
    EXPECT_EQ(hl7.CurrentSegment()->GetElement(9).Value(), "2");
}

TEST(EdiReaderTest, RemembersWhatNeverGotItsTrailer) {
    const std::string group = "GS*PO*S1*R1*20260709*1200*1*X*005010~";
    const std::string msh = "MSH|^~\\&|||||||ADT^A01|1|P|2.5\r";
    // A trailer missing at an inner level must be reported even if later segments close properly.
    // In the first entry transaction 1 has no SE, while transaction 2 and the levels around it are
    // closed. A null open means that nothing is missing.
    const struct {
        StandardId standard;
        std::string input;
        const char* open;
    } kCases[] = {
        {StandardId::X12, X12("ST*850*1~BEG*00~ST*850*2~BEG*00~SE*3*2~"), "transaction set."},
        {StandardId::X12, X12("ST*850*1~") + kOrder, "transaction set."},
        {StandardId::X12, std::string(kIsa) + group + "IEA*1*000000001~" + kOrder, "group."},
        {StandardId::X12, X12(group), "group."},
        {StandardId::X12, kOrder + "\r\n\x1A", nullptr},
        {StandardId::Hl7, "FHS|^~\\&\rFHS|^~\\&\rFTS|0\r", "interchange."},
        // No trailer is built for the last message of a text, but its schema tells.
        {StandardId::Hl7, msh + "EVN|1\r",
         "transaction set. (The segment PID with tag PID is required, but was not found.)"},
        {StandardId::Hl7, msh + "EVN|1\rPID|1\r\x1C\r", nullptr},
        {StandardId::Hl7, msh + "EVN|1\rPID|1\rNTE\r", nullptr},  // passed over
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.input);
        TestReader reader;
        ASSERT_EQ(reader.SelectStandard(static_cast<int>(c.standard)), 0);
        // Registered for HL7 2.5 messages of type ADT_A01. PID is required here, and a message
        // that stops after EVN is reported for that reason.
        reader.AddSchema("MSH EVN PID NTE?", "2.5", "ADT_A01");
        // The same reader takes the text whole and then as single characters. Reset between the
        // two runs must also forget the missing trailer, or the second run would start with it.
        for (const std::size_t length : {std::string::npos, std::size_t{1}}) {
            EXPECT_EQ(reader.ParseInPieces(c.input, length), 0);
            EXPECT_EQ(reader.CheckEndOfInput(), c.open == nullptr ? 0 : 1015);
            // The texts share their beginning and differ in the level they name, so the end is
            // compared. The null test has to come first, since ends_with must not get a null
            // pointer.
            EXPECT_TRUE(c.open == nullptr ||
                        std::string_view(reader.LastErrorText()).ends_with(c.open))
                << reader.LastErrorText();
            EXPECT_EQ(reader.Reset(), 0);
            EXPECT_EQ(reader.CheckEndOfInput(), 0);
        }
    }
}

TEST(EdiReaderTest, ChecksWithASchemaInTheShapeOfPublishedOnes) {
    // An empty finding means that the parse succeeds. The entries cover a valid order, an element
    // that is too long, a component that is too short, and two segments in the wrong order.
    static constexpr struct {
        const char *segments, *finding;
    } kCases[] = {
        {"IMD+AB+:CD'QTY+-12.34'", ""},
        {"IMD+ABC'QTY+1'", "Value for field IMD01 has length (3) outside of range [2,2]."},
        {"IMD++:C'QTY+1'", "Value for field C27302 has length (1) outside of range [2,2]."},
        {"QTY+1'IMD+AB'", "The schema has no place for the segment IMD here."},
    };
    for (const auto& c : kCases) {
        TestReader reader;
        ASSERT_EQ(reader.SelectStandard(static_cast<int>(StandardId::Edifact)), 0);
        ASSERT_EQ(reader.LoadSchema(TEST_DATA "/edi/schemas/orders.xsd"), 0)
            << reader.LastErrorText();
        // With this setting a finding ends the parse, so its text can be read from LastErrorText.
        reader.Configure("StrictSchemaValidation=Fail");
        // UNT counts four segments: UNH, the two from the table and UNT itself.
        const std::string input = "UNB+UNOC:3+A+B+260709:1200+7'UNH+1+ORDERS:D:96A:UN'" +
                                  std::string(c.segments) + "UNT+4+1'UNZ+1+7'";
        for (const std::size_t length : {std::string::npos, std::size_t{1}}) {
            const int code = reader.ParseInPieces(input, length);
            EXPECT_STREQ(code == 0 ? "" : reader.LastErrorText(), c.finding) << c.segments;
            EXPECT_EQ(reader.Reset(), 0);
        }
    }
}

// A host asks behind each message, as MLLP brings them, or behind each piece. It learns of the end,
// and what follows is read as if it had not asked.
TEST(EdiReaderTest, AskingForTheEndOfTheInputChangesNothing) {
    const std::string msh = "MSH|^~\\&|||||||ADT^A01|1|P|2.5\r";
    const std::string vda = "51102110259012323625   00022000232401 231\r\n";
    // Each told string lists, piece by piece, the events that the question raised and then its
    // code. In the entry with PID|RA the pieces join to PID|RAMSHAW|MSHA, where the letters MSH
    // inside a value must not be taken for a header.
    const struct {
        StandardId standard;
        std::vector<std::string> pieces;
        const char* told;  // events and codes of the questions
    } kCases[] = {
        {StandardId::Hl7,
         {msh + "EVN|1\rPID|1111\r\n", msh + "EVN|1\rPID|2222\r", msh + "EVN|1\rPID|3333\r", ""},
         "EndTransaction 0, EndTransaction 0, EndTransaction 0, 0, "},
        // One that lacks something ends too, with a warning in the question alone, and the next one
        // is whole again.
        {StandardId::Hl7,
         {msh + "EVN|1\r", "\r\n", msh + "EVN|1\rPID|1\r"},
         "Warning EndTransaction 1015, 1015, EndTransaction 0, "},
        {StandardId::Hl7,
         {msh + "EVN|1\r", "PID|1\r"},
         "Warning EndTransaction 1015, EndTransaction 0, "},
        // A piece may begin with the end of a segment.
        {StandardId::Hl7,
         {msh + "EVN|1\rPID|1", "\r" + msh + "EVN|1\rPID|2", "\r\n"},
         "1014, 1014, EndTransaction 0, "},
        {StandardId::Hl7,
         {msh + "EVN|1\rPID|RA", "M", "SHAW|", "MSHA\r"},
         "1014, 1014, 1014, EndTransaction 0, "},
        {StandardId::Hl7,
         {msh + "EVN|1\rPID|1\n", msh + "EVN|1\rPID|2\r"},
         "1014, EndTransaction 0, "},
        // Every loop ends once, however often the host asks.
        {StandardId::Hl7,
         {msh + "EVN|1\rPID|1\rNK1|1\r", "NTE|1\rNK1|2\rN", "TE|a", "|b\r", msh + "EVN|1\rPID|2\r"},
         "EndLoop EndTransaction 0, 1014, 1014, EndLoop EndTransaction 0, EndTransaction 0, "},
        {StandardId::Vda,
         {vda, "512", "01abc\r\n", "", vda},
         "EndTransaction 0, 1014, EndTransaction 0, 0, EndTransaction 0, "},
    };
    for (const auto& c : kCases) {
        // One reader gets the joined text without questions in between, the other gets the pieces
        // with a question after each.
        TestReader whole;
        TestReader pieces;
        std::string events;
        pieces.handler = [&](std::string_view event) { events.append(event).append(" "); };
        for (TestReader* reader : {&whole, &pieces}) {
            ASSERT_EQ(reader->SelectStandard(static_cast<int>(c.standard)), 0);
            reader->AddSchema("MSH EVN PID L[0,9]{NK1 NTE?}", "2.5", "ADT_A01");
        }
        std::string input, told;
        for (const std::string& piece : c.pieces) {
            SCOPED_TRACE(piece);
            input += piece;
            EXPECT_EQ(pieces.ParseText(piece), 0);
            // Drops what the parse itself raised, so told holds just the events of the question.
            events.clear();
            const int code = pieces.CheckEndOfInput();
            told += events + std::to_string(code) + ", ";
        }
        EXPECT_EQ(told, c.told);
        EXPECT_EQ(whole.ParseText(input), 0);
        // The trees are compared and not the logs, because questions can end one message twice.
        // When EVN and PID come in separate pieces, the first question raises EndTransaction and
        // so does the second.
        const char* tree[2] = {};
        EXPECT_EQ(whole.DumpAll(tree[0]) + pieces.DumpAll(tree[1]), 0);
        EXPECT_STREQ(tree[0], tree[1]);
        const auto count = [](std::string_view log, std::string_view event) {
            std::size_t found = 0;
            // Moves on by one character after a hit, or find would return the same place forever.
            for (std::size_t at = 0; (at = log.find(event, at)) != std::string::npos; ++at) {
                ++found;
            }
            return found;
        };
        EXPECT_EQ(count(pieces.log, "StartLoop"), count(pieces.log, "EndLoop")) << pieces.log;
        EXPECT_EQ(count(pieces.log, "StartInterchange"), 1U);
        // Each warning in the log must also stand in told, so none came from parsing the pieces.
        EXPECT_EQ(count(pieces.log, "Warning"), count(told, "Warning")) << pieces.log;
    }
}

// A gateway reads the documents of all its partners with one instance.
TEST(EdiReaderTest, NothingOfADocumentReachesTheNextOne) {
    const std::string unb = "UNB+UNOA:2+S+R+260709:0930+1'UNH+1+ORDERS:D:96A:UN'";
    // The values react to delimiters that stay behind. A * used as component or repetition
    // delimiter would cut b*c, and without ? as release character d?:e would fall apart at the
    // colon.
    const std::string order = unb + "FTX+a:b*c+d?:e'UNT+3+1'UNZ+1+1'";
    const std::string msh = "MSH|^~\\&|||||||ADT^A01|1|P|2.5\r";
    // If ReleaseChar=? outlived its document, the question mark would release the * behind it and
    // join Why and b into one element.
    const std::string note = X12("ST*850*1~MSG*Why?*b~SE*3*1~");
    // The first text leaves the reader in some special state: changed delimiters, a refused
    // segment or a cut-off end. The next text is then read by this reader and by a new one, and
    // both must give the same.
    const struct {
        StandardId standard;
        std::string first;
        int code;
        std::string next;
        const char* setting = "ReleaseChar";  // asked or written when the first one begins
        bool resets = false;
        bool isFile = false;  // the first one, whose end nobody has to ask for
    } kCases[] = {
        {StandardId::X12, note, 0, note, "ReleaseChar=?"},
        {StandardId::Edifact, order, 0, order, "ComponentDelimiter=*"},
        {StandardId::Edifact, "UNA:+.! '" + order, 0, order, "ComponentDelimiter=*"},
        {StandardId::Edifact, "UNA:+.?*'", 0, order, "ReleaseChar", true},  // cut off
        // A message without a version
        {StandardId::Edifact, order, 0,
         "UNB+UNOA:2+S+R+260709:0930+1'UNH+1+ORDERS'UNT+2+1'UNZ+1+1'"},
        // The trailer is refused, and a segment that the schema lacks.
        {StandardId::Edifact, "UNA:+.?*'" + unb + "UNT+2+1'UNZ+7+1'", 1099, order},
        {StandardId::Edifact, "UNA:+.?*'" + unb + "UNT+2+1'UNZ+7+1'", 1099, "UNA:+.? '" + order},
        {StandardId::Hl7, msh + "XXX|secret\r", 1099, msh + "EVN|1\rPID|1\r"},
        {StandardId::Hl7, msh + "EVN|\\F\\" + msh, 1102, msh + "EVN|1\rPID|1\r"},
        {StandardId::Hl7, msh + "EVN|1\rMSH|^~\\&|A\r", 1102, msh + "EVN|1\rPID|1\r"},
        // Cut off in a segment and in a header, which CheckEndOfInput has told: two patients must
        // never mix.
        {StandardId::Hl7, msh + "EVN|secr", 0, msh + "EVN|1\rPID|1\r"},
        {StandardId::Hl7, "MSH/^~\\&/sec", 0, msh + "EVN|1\rPID|1\r"},
        {StandardId::Hl7, msh + "EVN|1\rMSH|^~\\&|sec", 1102, msh + "EVN|1\rPID|1\r", "ReleaseChar",
         false, true},
        {StandardId::Hl7, "MSH|^~", 0, msh + "EVN|1\rPID|1\r", "ReleaseChar", false, true},
        {StandardId::Vda, "51102a\n51902b\n", 1099, "51102a\n51202b\n51902c\n"},
        {StandardId::Vda, "51102a\n512", 0, "51102a\n51202b\n51902c\n", "ReleaseChar", true},
    };
    const TempFolder folder;
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.first + " " + c.setting);
        std::string read[2];  // by a used reader and by a new one
        for (std::string& texts : read) {
            TestReader reader;
            ASSERT_EQ(reader.SelectStandard(static_cast<int>(c.standard)), 0);
            reader.AddSchema("MSH EVN PID", "2.5", "ADT_A01");
            reader.AddSchema("511 512 519", "02", "511");
            reader.SetBuildDom(3);
            reader.Configure("StrictSchemaValidation=Fail");
            // True in the first round alone, so read[0] comes from the used reader and read[1]
            // from a new one.
            if (&texts == &read[0]) {
                reader.handler = [&](std::string_view event) {
                    // A setting without an equals sign is just a query. Either form must be
                    // accepted during StartInterchange and not be refused as busy.
                    EXPECT_TRUE(event != "StartInterchange" ||
                                reader.Configure(c.setting) != "1100");
                };
                if (c.isFile) {
                    ASSERT_EQ(reader.SetInputFile(folder.Put("first", c.first).c_str()), 0);
                }
                EXPECT_EQ(c.isFile ? reader.Parse() : reader.ParseText(c.first), c.code)
                    << reader.LastErrorText();
                (void)(c.isFile ? 0 : reader.CheckEndOfInput());
            }
            // Replaces the first handler, so texts holds nothing but the next document: segment
            // text, version and element values. The version would reveal one carried over into a
            // message that has none.
            reader.handler = [&](std::string_view event) {
                if (event == "StartTransaction" || event == "Segment") {
                    texts += reader.FullSegment() + reader.Standard().GetVersion().Data() + ": ";
                    for (int i = 0; i < reader.CurrentSegment()->ElementCount(); ++i) {
                        texts.append(reader.CurrentSegment()->GetElement(i).Value()).append(", ");
                    }
                }
            };
            // Most entries go on without a Reset, so the reader has to drop the old state by
            // itself.
            ASSERT_EQ(c.resets ? reader.Reset() : 0, 0);
            reader.SetBuildDom(3);
            EXPECT_EQ(reader.ParseText(c.next), 0) << reader.LastErrorText();
            EXPECT_EQ(reader.CheckEndOfInput(), 0) << reader.LastErrorText();
        }
        // Two empty strings would also be equal, so this makes sure that something was read.
        EXPECT_NE(read[1], "");
        EXPECT_EQ(read[0], read[1]);
    }
}

TEST(EdiReaderTest, SegmentsWithoutAHeaderHaveTheUsualDelimiters) {
    TestReader reader;
    ASSERT_EQ(reader.SelectStandard(static_cast<int>(StandardId::Hl7)), 0);
    EXPECT_EQ(reader.ParseText("MSH/^~\\&///////ADT^A01/1/P/2.5\rEVN/1\r"), 0);
    EXPECT_EQ(reader.Reset(), 0);
    // If the / of the first header were still in force, the tag would be read as PID|1|b and the
    // search for PID would fail.
    EXPECT_EQ(reader.ParseText("text\rPID|1|b/c\r"), 0);
    EXPECT_NE(reader.log.find("Segment PID PID "), std::string::npos) << reader.log;
}

TEST(EdiReaderTest, StandardsWithoutTrailersNeedNone) {
    TestReader reader;
    ASSERT_EQ(reader.SelectStandard(static_cast<int>(StandardId::Hl7)), 0);
    EXPECT_EQ(reader.ParseText("MSH|^~\\&|A|B|C|D|2026||ADT^A01|1|P|2.3\rPID|1\r"), 0);
    EXPECT_EQ(reader.CheckEndOfInput(), 0);
    ASSERT_EQ(reader.SelectStandard(static_cast<int>(StandardId::Vda)), 0);
    // The same object goes on with another standard. The Reset drops the HL7 document before the
    // VDA text arrives.
    ASSERT_EQ(reader.Reset(), 0);
    EXPECT_EQ(reader.ParseText("51102110259012323625   00022000232401 231\r\n51901\r\n"), 0);
    EXPECT_NE(reader.log.find("StartTransaction TXS"), std::string::npos) << reader.log;
    EXPECT_EQ(reader.CheckEndOfInput(), 0);
}

TEST(EdiReaderTest, ReadsFiles) {
    const TempFolder folder;
    const std::string path = folder.Put("order.edi", kOrder + kOrder);

    TestReader reader;
    ASSERT_EQ(reader.SetInputData("ignored"), 0);
    ASSERT_EQ(reader.SetInputFile(path.c_str()), 0);
    // The second run reads the same file again from its start. The file holds two interchanges, so
    // the root has two children, and neither this count nor the bytes add up over the runs.
    for (int run = 0; run < 2; ++run) {
        EXPECT_EQ(reader.Parse(), 0);
        EXPECT_STREQ(reader.GetXPath().Data(), "/");
        EXPECT_EQ(reader.Tree().Selected()->ChildCount(), 2);
        EXPECT_EQ(reader.BytesParsed(), static_cast<std::int64_t>(2 * kOrder.size()));
    }
    // Setting the name succeeds even if the file does not exist. The error comes when Parse opens
    // it, and the end of its text is the wording of the operating system.
    ASSERT_EQ(reader.SetInputFile(folder.At("missing.edi").c_str()), 0);
    EXPECT_EQ(reader.Parse(), 1000);
    EXPECT_EQ(reader.LastErrorText(), "Can't open the file for read (doesn't exist?) (" +
                                          folder.At("missing.edi") +
                                          ": No such file or directory)");
    ASSERT_EQ(reader.SetInputFile(folder.Put("empty.edi", "").c_str()), 0);
    // An empty file fails at first, and the same file is accepted after SetBuildDom(3).
    EXPECT_EQ(reader.Parse(), 1013);
    reader.SetBuildDom(3);
    EXPECT_EQ(reader.Parse(), 0);

    // A text that is written later counts: the old file would be taken for the next document.
    ASSERT_EQ(reader.SetInputFile(path.c_str()), 0);
    EXPECT_EQ(reader.ParseText(kOrder), 0);
    EXPECT_EQ(reader.BytesParsed(), static_cast<std::int64_t>(kOrder.size()));
}

TEST(EdiReaderTest, HandlersMayDoWhatDoesNotDisturbTheParse) {
    TestReader reader;
    // Runs at each event of the parse. Calls that would restart or end the parse return 1100, and
    // the others must succeed without changing what is read.
    reader.handler = [&](std::string_view event) {
        EXPECT_EQ(reader.Parse(), 1100);
        EXPECT_STREQ(reader.LastErrorText(), "Component is busy.");
        EXPECT_EQ(reader.Reset(), 1100);
        EXPECT_EQ(reader.CheckEndOfInput(), 1100);
        EXPECT_EQ(reader.Configure("EDIStandard=1"), "1100");
        EXPECT_EQ(reader.Configure("CheckISAQualifiers=False"), "");
        // The new text is accepted but does not touch the running parse. It is still there as
        // input data at the end.
        EXPECT_EQ(reader.SetInputData("something else"), 0);
        if (event == "StartInterchange") {
            EXPECT_EQ(reader.Configure("ElementDelimiter=*"), "");
        }
        // Switches the build mode again and again during the parse, which must neither stop it nor
        // cause a warning.
        reader.SetBuildDom(event == "Segment" ? 3 : event == "StartTransaction" ? 2 : 0);
    };
    EXPECT_EQ(reader.ParseText(kOrder), 0);
    EXPECT_NE(reader.log.find("Segment PO1"), std::string::npos);
    EXPECT_EQ(reader.log.find("Warning"), std::string::npos) << reader.log;
    EXPECT_EQ(reader.CheckEndOfInput(), 0);
    EXPECT_STREQ(reader.GetInputData().Data(), "something else");
}

TEST(EdiReaderTest, SelectsAndShowsNodes) {
    TestReader reader;
    EXPECT_EQ(reader.SetXPath("/IX"), 1013);
    EXPECT_STREQ(reader.LastErrorText(), "DOM tree unavailable (set BuildDOM and reparse).");
    EXPECT_EQ(reader.ParseText(kOrder), 0);
    // A parse selects no segment. The first SetXPath below does that.
    EXPECT_EQ(reader.CurrentSegment(), nullptr);
    // Paths may use the segment tags ISA, GS and ST in place of IX, FG and TX. Elements are
    // counted from 0, so index 1 is N102.
    EXPECT_EQ(reader.SetXPath("/ISA/GS/ST/N1[1]"), 0);
    EXPECT_EQ(reader.CurrentSegment()->GetElement(1).Value(), "A \"B\" & C");
    EXPECT_EQ(reader.SetXPath("."), 0);
    // A path that finds nothing returns 1012 and leaves the earlier selection as it was.
    EXPECT_EQ(reader.SetXPath("XX"), 1012);
    EXPECT_STREQ(reader.GetXPath().Data(), "/ISA/GS/ST/N1[1]");
    // From here GetXPath returns the full path with positions instead of the text that was set, so
    // last() turns into N1[2].
    EXPECT_EQ(reader.Configure("ResolveXPathOnSet=True"), "");
    EXPECT_EQ(reader.SetXPath("../N1[last()]"), 0);
    EXPECT_STREQ(reader.GetXPath().Data(), "/IX[1]/FG[1]/TX[1]/N1[2]");
    EXPECT_EQ(reader.Configure("HasXPath=/IX/FG"), "1");
    const char* text = nullptr;
    EXPECT_EQ(reader.DumpAll(text), 0);
    const std::string dump(text);
    EXPECT_EQ(
        dump.substr(dump.find("\r\n") + 2),
        "  <FG tag=\"GS\" GS01=\"PO\" GS02=\"S1\" GS03=\"R1\" GS04=\"20260709\" GS05=\"1200\" "
        "GS06=\"1\" GS07=\"X\" GS08=\"005010X222A1\">\r\n"
        "    <TX tag=\"ST\" ST01=\"850\" ST02=\"0001\">\r\n"
        "      <BEG tag=\"BEG\" BEG01=\"00\" BEG02=\"SA\" BEG03=\"PO-1\"/>\r\n"
        "      <N1 tag=\"N1\" N101=\"BY\" N102=\"A &quot;B&quot; &amp; C\"/>\r\n"
        "      <N1 tag=\"N1\" N101=\"ST\" N102=\"Second\"/>\r\n"
        "      <PO1 tag=\"PO1\" PO101=\"1\" PO102=\"5:EA\"/>\r\n"
        "    </TX>\r\n"
        "  </FG>\r\n"
        "</IX>\r\n");
}

// With a search from the start for each step, these loops would not end in the time of a test.
TEST(EdiReaderTest, LoopsOverComponentsAndTransactionsAreLinear) {
    // A search from the start for each component would take about 500 billion steps in total, half
    // of a million squared.
    constexpr int kComponents = 1000000;
    constexpr int kTransactions = 100000;
    std::string input = std::string(kIsa) + "ST*850*0~WAV*0";
    for (int i = 1; i < kComponents; ++i) {
        input += ":" + std::to_string(i);
    }
    input += "~SE*3*0~";
    for (int i = 1; i < kTransactions; ++i) {
        input += "ST*850*" + std::to_string(i) + "~SE*2*" + std::to_string(i) + "~";
    }
    TestReader reader;
    // Without a sink no log is built for the 100,000 transactions.
    reader.SetSink(nullptr);
    ASSERT_EQ(reader.ParseText(input), 0);

    ASSERT_EQ(reader.SetXPath("/IX/TX/WAV"), 0);
    EdiSegment& wave = *reader.CurrentSegment();
    for (int i = 0; i < wave.GetElement(0).ComponentCount(); ++i) {
        ASSERT_EQ(wave.SelectComponent(0, i), 0);
        ASSERT_EQ(wave.GetElement(0).GetComponent(i).Value(), std::to_string(i));
    }
    EXPECT_EQ(wave.SelectedComponent(0), kComponents - 1);
    for (int i = 0; i < kTransactions; ++i) {
        // Positions in a path count from 1 and the control numbers from 0, so TX[1] has 0 in ST02.
        ASSERT_EQ(reader.SetXPath(("/IX/TX[" + std::to_string(i + 1) + "]").c_str()), 0);
        ASSERT_EQ(reader.CurrentSegment()->ValueAt(1), std::to_string(i));
        // None of these names exists, so each search fails. A scan of all 100,000 children for
        // each of the 900,000 searches would take 90 billion steps.
        for (const char* other : {"A", "B", "C", "D", "E", "F", "G", "H", "I"}) {
            ASSERT_EQ(reader.Tree().FindChild(*reader.Tree().Selected()->Parent(), other, 1, false),
                      nullptr);
        }
    }
}

TEST(EdiReaderTest, AnswersItsSettings) {
    // The entries run in order on one reader, so a change stays in force for those below it. A
    // change without an equals sign asks and alters nothing, which shows the default unless an
    // earlier entry has set it.
    static constexpr struct {
        const char* change;
        const char* query;
        const char* answer;
    } kCases[] = {
        {"Encoding", "Encoding", "ASCII"},
        {"AllowTrailingSeparator", "AllowTrailingSeparator", "1"},
        {"AllowShortISA=yes", "AllowShortISA", "1"},
        {"CrossFieldValidationEnabled=true", "CrossFieldValidationEnabled", "1"},
        {"ISA11IsRepetitionSeparator", "ISA11IsRepetitionSeparator", "1"},
        {"ISA11IsRepetitionSeparator=false", "ISA11IsRepetitionSeparator", "0"},
        {"CheckISAQualifiers", "CheckISAQualifiers", "True"},
        {"UseXMLComments=yes", "UseXMLComments", "True"},
        {"UseXMLComments=2", "UseXMLComments", "False"},
        {"StrictSchemaValidation", "StrictSchemaValidation", "1"},
        {"StrictSchemaValidation=2", "StrictSchemaValidation", "2"},
        {"StrictSchemaValidation=Strict", "StrictSchemaValidation", "0"},
        {"XsdLoopIdentifier", "XsdLoopIdentifier", "Loop"},
        {"SchemaVersion=00401", "SchemaVersion", "00401"},
        {"SegmentDelimiter", "SegmentDelimiter", "~"},
        {"SegmentDelimiter=!", "SegmentDelimiter", "~"},  // no interchange yet
        {"EDIStandard=9", "EDIStandard", "9"},
        {"printSchemas=1", "printSchemas", ""},
    };
    TestReader reader;
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.change);
        reader.Configure(c.change);
        EXPECT_EQ(reader.Configure(c.query), c.answer);
    }
    // Number 9 selects nothing: the reader still reads X12.
    EXPECT_EQ(reader.ParseText(kOrder), 0);
    // With position 0, rfind matches at the very beginning of the log or not at all.
    EXPECT_EQ(reader.log.rfind("StartInterchange ISA", 0), 0U);

    EXPECT_EQ(reader.Reset(), 0);
    // Reset drops the document but keeps the settings.
    EXPECT_EQ(reader.Configure("CrossFieldValidationEnabled"), "1");

    reader.AddSchema();
    // Registering an equal schema again adds a second one, so the listing shows it twice with a
    // line of dashes between.
    reader.AddSchema();
    EXPECT_EQ(reader.Configure("PrintSchemas"),
              "\r\n  ST[1,1]\r\n  BEG[1,1]\r\n  N1Loop1[0,10]\r\n    N1[0,1]\r\n  PO1[0,1]\r\n"
              "  SE[1,1]\r\n\r\n------------------------------------------\r\n"
              "\r\n  ST[1,1]\r\n  BEG[1,1]\r\n  N1Loop1[0,10]\r\n    N1[0,1]\r\n  PO1[0,1]\r\n"
              "  SE[1,1]\r\n");
}
