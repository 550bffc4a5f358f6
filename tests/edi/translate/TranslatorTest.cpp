/*
 * Puts whole EDI documents through the translator and compares the text, the return codes and the
 * reported findings. A document goes to XML or JSON, is often changed there as text, and goes back
 * to its standard, usually in a second instance that knows only the text and what the test hands
 * over. The test class is the translator and its own event sink in one, so warnings collect in a
 * string and a callback can act in the middle of a run. Formats are chosen before a run, and
 * separators are set after the standard, because a change of standard drops them. Expected codes
 * and messages are literals, so a changed text or number in the translator shows up here.
 */
#include <gtest/gtest.h>

#include <functional>

#include "TempFolder.h"
#include "Texts.h"
#include "edi/SchemaText.h"
#include "edi/engine/reader/EdiReader.h"
#include "edi/translate/EdiTranslatorCore.h"

namespace {

// The numbers that SetInputFormat and SetOutputFormat take. They are a numbering of their own next
// to StandardId, which the constructor takes, so the two must not be mixed. The first two are
// forms, the others are EDI standards.
constexpr int kXml = 0;
constexpr int kJson = 1;
constexpr int kEdifact = 2;
constexpr int kX12 = 3;
constexpr int kTradacoms = 4;
constexpr int kVda = 5;
constexpr int kHl7 = 6;

const std::string kSamples = std::string(TEST_DATA) + "/edi/written/";
const std::string kSchema = std::string(TEST_DATA) + "/edi/schemas/850.sef";

// The fixed widths add up to 106 bytes. The separators are * between elements, ^ in ISA11 for
// repetitions, : in ISA16 for components and ~ at the end. Tests find places in it by literal text
// such as "^*00501" or "SENDER", so a change here has to be carried over to them.
constexpr std::string_view kIsa =
    "ISA*00*          *00*          *ZZ*SENDER         *ZZ*RECEIVER       "
    "*260709*1200*^*00501*000000001*0*P*:~";

// The base class does the work; this one adds what a test wants to look at. It derives privately
// from EventSink and registers itself in the constructor, so events of a run arrive in OnEvent of
// the same object.
class Translator : public EdiTranslatorCore, private EventSink {
public:
    explicit Translator(StandardId standard = StandardId::X12) : EdiTranslatorCore(standard) {
        SetSink(this);
        // Reset brings back 3, not this 0. A test that resets an instance and then compares exact
        // output has to set the suffix again.
        SetSuffix(0);
    }

    // The result is that of Translate alone; a refused input is reported by the expectation. It
    // has to be EXPECT, because the ASSERT macros return without a value and do not compile in a
    // function that returns one.
    int Run(std::string_view input) {
        EXPECT_EQ(SetInputText(input), 0);
        return Translate();
    }
    std::string Output() const { return std::string(GetOutputData().View()); }
    // A request of the form Name=Value sets, a bare name reads. On failure the code comes back as
    // text, such as "1100" during a run, so a caller that ignores the result does not notice a
    // refused setting.
    std::string Configure(const char* request) {
        const char* reply = nullptr;
        const int code = ConfigText(request, reply);
        return code == 0 ? reply : std::to_string(code);
    }

    // Registers a transaction set directly from the text of its nodes, without a schema file.
    // Version and type are what the set is registered under. The codes of both assignments are
    // added so that one expectation covers them.
    void AddSchema(std::string_view nodes, const char* version, const char* type) {
        SchemaSettings settings;
        EXPECT_EQ(settings.schemaVersion.AssignStr(version) + settings.schemaType.AssignStr(type),
                  0);
        schemas_.RegisterTransactionSet(SchemaText::Parse(nodes), settings);
    }

    // Grows over all runs of the instance, so a test that compares it after a second run clears it
    // first. Each entry ends in a blank, as in "30@5 30@6 ", and the expected strings need that
    // blank too.
    std::string findings;  // each as its code and the number of its segment
    std::function<void(std::string_view event)> handler;

private:
    // For a warning, argument 0 holds the code and argument 2 the number of the segment; code 30
    // at segment 5 is added as "30@5 ". Other events leave no trace here and only reach the
    // handler.
    int OnEvent(const EventType& type, std::span<EventArgument> arguments) override {
        if (std::string_view(type.name) == "Warning") {
            findings += std::to_string(arguments[0].Number()) + "@" +
                        std::to_string(arguments[2].Number()) + " ";
        }
        // Called after the finding is recorded, and for every event, so a handler has to look at
        // the name if it wants just one. An empty std::function would throw when called, hence the
        // test.
        if (handler) {
            handler(type.name);
        }
        return 5;  // what a handler returns ends no translation
    }
};

// To the form and back by another instance. The text in between is kept for who wants to see it.
std::string RoundTrip(Translator& there, std::string_view input, int form, std::string& between) {
    // The way back aims at the standard that the first instance reads, so callers need not name it
    // twice.
    const int format = there.GetInputFormat();
    there.SetOutputFormat(form);
    EXPECT_EQ(there.Run(input), 0) << there.LastErrorText();
    between = there.Output();
    Translator back;
    // From here on the second instance gets what it cannot learn from the text: the suffix, the
    // prefix of JSON names and the schemas. Other settings of the first one are not handed over,
    // so a document written with IncludeFooters=False has to come back without the reader being
    // told.
    back.SetSuffix(there.GetSuffix());
    // Without it, blanks around a value are dropped on reading, and an element such as "  E  "
    // would come back as "E".
    back.Configure("PreserveWhitespace=True");
    back.Configure(("JSONElementPrefix=" + there.Configure("JSONElementPrefix")).c_str());
    EXPECT_EQ(back.CopySchemasFrom(there), 0);
    back.SetInputFormat(form);
    back.SetOutputFormat(format);
    EXPECT_EQ(back.Run(between), 0) << back.LastErrorText();
    return back.Output();
}

// These constants are built when the program starts, from top to bottom. kGroup therefore has to
// stand before kX12Note, which is made from it.
const std::string kGroup = "GS*PO*S1*R1*20260709*1200*1*X*005010~";
// SE*3 counts ST, MSG and SE. Trailers are counted anew on the way back, so a test that adds
// segments has to raise the number as well, or the round trip gives another text than it was
// given.
const std::string kX12Note =
    std::string(kIsa) + kGroup + "ST*850*0001~MSG*hello~SE*3*0001~GE*1*1~IEA*1*000000001~";
// The UNA at the front is nine bytes long, which WritesNothingOutsideAnInterchange relies on when
// it cuts it off.
const std::string kEdifactNote =
    "UNA:+.? 'UNB+UNOC:3+A+B+260709:1200+3'UNH+1+X:D:1:UN'MSG+hello'UNT+3+1'UNZ+1+3'";
const std::string kTradacomsNote = "STX=ANA:1+S+R+260709+X'MHD=1+A:9'MSG=hello'MTR=3'END=1'";
const std::string kHl7Note = "MSH|^~\\&|A|B|C|D|2026||ADT^A01|1|P|2.3\rMSG|hello\r";

// One between the messages, and one in a message.
std::string WithObject(const std::string& object) {
    // Counted in bytes and written in UNO and in UNP, since an object may contain any separator
    // and only the length tells its end. "Hello World" gives 11 in both places.
    const std::string length = std::to_string(object.size());
    const std::string package =
        "UNO+5+AID:77+OBJ:TXT:TXT:91+" + length + ":14:1:A'" + object + "UNP+" + length + "+5'";
    // UNT+5 counts UNH, FTX, UNO, UNP and UNT. UNZ+2 counts the package between the messages along
    // with the one message.
    return "UNA:+.?*'UNB+UNOC:4+A+B+20260709:1200+3'" + package + "UNH+1+X:D:1:UN'FTX+a'" +
           package + "UNT+5+1'UNZ+2+3'";
}

// X12 whose separators are the given bytes in place of those of kIsa.
std::string WithDelimiters(std::string text, std::string_view bytes) {
    // The position in "*:^~" selects the new byte, so the argument needs four bytes in the order
    // element, component, repetition, segment. Each byte is looked at once, which lets roles be
    // swapped: with "|*^~" a * becomes | and a : becomes *, and that new * stays. Every occurrence
    // changes, so the values must not contain these four characters as data.
    for (char& byte : text) {
        const std::size_t which = std::string_view("*:^~").find(byte);
        byte = which == std::string_view::npos ? byte : bytes[which];
    }
    return text;
}

}  // namespace

// Each sample takes 24 ways: two forms, six settings, with and without a schema. The settings
// change what the text in between looks like, but the document that comes back has to be the same
// bytes.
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
        // An empty sample would come back empty and pass every comparison below.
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
                    there.SetSuffix(c.suffix);
                    there.Configure(setting);
                    // Under this setting a finding ends the translation with an error, so for
                    // these two standards the samples also have to be without findings.
                    if (c.standard == StandardId::Hl7 || c.standard == StandardId::Vda) {
                        there.Configure("StrictSchemaValidation=Fail");
                    }
                    if (withSchema) {
                        // The same schema is loaded whatever the standard is, so for the standards
                        // other than X12 this shows that a foreign schema does no harm.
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
    // The counts in the trailers are right in each row, because they are counted anew on the way
    // back. The object with a NUL is built with its length of 8, as the literal alone would end
    // after "%PDF". In the row with version 00401, ISA11 is U and names no separator, so the ^ in
    // "a^b" is plain data and must not split the element.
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
        // objects of any bytes, which only their length ends
        {StandardId::Edifact, WithObject("Hello World")},
        {StandardId::Edifact, WithObject(" \xC3\xBC'+:?UNB \r\n")},
        {StandardId::Edifact, WithObject(std::string("%PDF\0\xFF\xC3'", 8))},
        // a text that JSON could take for no value; release characters
        {StandardId::Tradacoms, "STX=ANA:1+S+R+260709+X'MHD=1+A:9'B=null:?'?=+?:?+'MTR=3'END=1'"},
        // a file with batches, and fields that are single components with parts
        {StandardId::Hl7,
         "FHS|^~\\&|A\rBHS|^~\\&|A\rMSH|^~\\&|A|B|C|D|2026||ADT^A01|1|P|2.3\r"
         "PID|1|A&B|C&D~E|F^G&H|x\\T\\y\\X0D\\|\rBTS|1|ok|more than is defined\rFTS|1\r"},
        {StandardId::Hl7, "MSH|^~\\|A|B|C|D|2026||ADT^A01|1|P|2.3\rPID|1|A&B|C D\rPV1|\r"},
        {StandardId::Hl7, "MSH$%~\\#$A$B$C$D$2026$$ADT%A01$1$P$2.3\rPID$1$A#B%C$^&|\r"},
        {StandardId::Hl7, Replaced(kHl7Note, "hello",
                                   "\\P\\ \\H\\a\\N\\ \\.br\\\\.BR\\\\.sp+2\\ \\X0D0A\\ \\Zx1\\")},
        // a backslash that somebody has doubled is the separator of sub-components
        {StandardId::Hl7, "MSH|^~\\\\&|A|B|C|D|2026||ADT^A01|1|P|2.3\rPID|1|a&b^c\r"},
        // text that a line end has cut off its field
        {StandardId::Hl7,
         Replaced(kHl7Note, "hello\r", "fracture\r  of the left ^ wrist & C:\\x\r")},
        {StandardId::Hl7, Replaced(kHl7Note, "hello\r", "\rNEG\rPOS \r of it |F\r|x^y\r\t|\r")},
        // delimiters in values of every type; folders that are no formatting
        {StandardId::Tradacoms, Replaced(kTradacomsNote, "ANA", "A?:B")},
        {StandardId::Hl7, Replaced(kHl7Note, "2026", "2024\\F\\0101")},
        {StandardId::Hl7, Replaced(kHl7Note, "hello", "C:\\E\\Charts\\E\\a.pdf")},
        // only two delimiters count in an ISA; before 00404 there is none for repetitions
        {StandardId::X12, Replaced(kX12Note, "SENDER", "S:N^ER")},
        {StandardId::X12, Replaced(Replaced(kX12Note, "^*00501", "U*00401"), "hello", "a^b")},
        // delimiters that are no characters of UTF-8
        {StandardId::X12, WithDelimiters(kX12Note, "\t\xA7\xAC\x85")},
        {StandardId::Hl7, "MSH|^~\\\xA7|A|B|C|D|2026||ADT^A01|1|P|2.3\rPID|1|A\xA7Z\r"},
    };
    for (const auto& c : kCases) {
        for (const int form : {kXml, kJson}) {
            SCOPED_TRACE(c.input + (form == kXml ? " XML" : " JSON"));
            Translator there(c.standard);
            std::string between;
            // The text in between is printed on failure, as it shows which of the two directions
            // lost something.
            EXPECT_EQ(RoundTrip(there, c.input, form, between), c.input) << between;
        }
    }
}

// A sound document goes to the form, is changed there, and comes back.
TEST(TranslatorTest, NoValueIsLostOrBecomesStructure) {
    // Version 00401 with a U in ISA11 leaves the interchange without a repetition separator, so a
    // repeated element cannot be written.
    const std::string oldX12 = Replaced(kX12Note, "^*00501", "U*00401");
    const std::string lines = WithDelimiters(kX12Note, "*:^\n");
    // Put in place of "hello", it closes the element and opens a second one of the same name. That
    // makes a repetition in XML, for which X12 writes "hello^world".
    const std::string twice = "hello</MSG01><MSG01>world";
    // One level more than X12 has: in the place of a value, a is a component and b and c are its
    // parts. The flat "<a>1</a><b>2</b>" of other rows is just two components.
    const std::string deep = "<a><b>1</b><c>2</c></a>";
    // Names * as the repetition separator in the UNA while the syntax version stays 3. The variant
    // below raises the version to 4, where the date has a four-digit year.
    const std::string repeated = Replaced(Replaced(kEdifactNote, "? '", "?*'"), "hello", "a*b");
    const std::string repeated4 = Replaced(Replaced(repeated, ":3+", ":4+"), "+26", "+2026");
    // How the JSON text names the separators, in the order component, element, decimal mark,
    // release, repetition, segment. Rows delete it to see what happens without: version 3 then
    // fails with 1010 unless RepetitionChar is set, while version 4 still writes "a*b".
    const std::string named = R"("delimiters":":+.?*'",)";
    const struct {
        int format, form;
        std::string document, old, replacement;
        int code;
        const char* expected;  // in the output, or in the text of the error
        // The default only fills the place for rows that need no setting of their own.
        const char* setting = "IncludeFooters=True";
    } kCases[] = {
        {kX12, kXml, kX12Note, "hello", twice, 0, "MSG*hello^world~"},
        {kX12, kXml, oldX12, "hello", twice, 1010, "does not support repeatable"},
        {kX12, kXml, oldX12, "hello", twice, 1010, "does not support", "ElementDelimiter=*"},
        {kX12, kXml, WithDelimiters(kX12Note, "|*^~"), "hello", "<a>1</a><b>2</b>", 0,
         "*P*>~GS*PO*S1*R1*20260709*1200*1*X*005010~ST*850*0001~MSG*1>2~", "IncludeUNA=False"},
        {kHl7, kXml, Replaced(kHl7Note, "\\&", "\\\\&"), "hello", "a", 0, "MSH|^~\\&|A|",
         "IncludeUNA=False"},
        {kEdifact, kXml, kEdifactNote, "hello", twice, 1010, "A RepeatDelimiter must"},
        {kEdifact, kXml, kEdifactNote, "hello", twice, 1010, "RepeatDelimiter", "IncludeUNA=False"},
        // before syntax version 4, somebody has to name their separator
        {kEdifact, kJson, Replaced(kEdifactNote, "hello", "a*b"), R"("delimiters":":+.? '",)", "",
         0, "UNA:+.? 'UNB+UNOC:3+A+B+260709:1200+3'UNH+1+X:D:1:UN'MSG+a*b'"},
        {kEdifact, kJson, repeated, named, "", 1010, "A RepeatDelimiter must"},
        {kEdifact, kJson, repeated, named, "", 1010, "RepeatDelimiter", "ElementDelimiter=/"},
        {kEdifact, kJson, repeated, named, "", 0, "MSG+a*b'", "RepetitionChar=*"},
        {kEdifact, kJson, repeated, "", "", 0, "MSG/a*b'", "ElementDelimiter=/"},
        {kEdifact, kJson, repeated4, named, "", 0, "MSG+a*b'"},
        {kTradacoms, kXml, kTradacomsNote, "hello", twice, 1010, "A RepeatDelimiter must"},
        {kX12, kXml, kX12Note, "hello", deep, 1099, "sub-components"},
        {kX12, kXml, kX12Note, "hello", "<a>1</a><b>2</b>", 1099, "components",
         "ComponentDelimiter="},
        {kX12, kXml, kX12Note, "hello", "<a>1</a><b>2</b>", 1099, "(*)", "ComponentDelimiter=*"},
        {kX12, kXml, kX12Note, "hello", "a", 1099, "no element separator", "ElementDelimiter="},
        {kX12, kXml, kX12Note, ":*. ^~", ": . ^~", 1099, "no element separator"},
        {kEdifact, kJson, kEdifactNote, "hello", "a\\u0000b", 1099, "NUL"},
        {kHl7, kJson, kHl7Note, "hello", "a\\u0000b", 1099, "NUL"},
        {kX12, kXml, kX12Note, "S1", "A~B", 1099, "(~)"},
        {kX12, kXml, kX12Note, "SENDER", "A~N1*X", 1099, "(~)"},
        {kHl7, kXml, kHl7Note, "&amp;</MSH.2>", "&amp;|x</MSH.2>", 1099, "(|)"},
        {kX12, kJson, lines, "hello", "one\\ntwo", 1099, "(\n)"},
        {kX12, kJson, lines, "hello", "one\\rtwo", 1099, "(\r)"},
        {kHl7, kJson, kHl7Note, "hello", "one\\ntwo", 0, "MSG|one\\X0A\\two\r"},
        {kVda, kJson, "51101hello\n", "hello", "one\\ntwo", 1099, "(\n)"},
        {kVda, kJson, "51101hello\n", R"("name":"511")", R"("name":"5110")", 1099,
         "no record type"},
        // no record has a control number of its own
        {kVda, kJson, "51101hello\n", R"(,"CtrlNum":{"desc":"Control Number","value":null})", "", 0,
         "51101hello"},
        // tags that readers would take for those of an envelope
        {kX12, kJson, kX12Note, R"("MSG")", R"("S E")", 1099, "names a level"},
        {kHl7, kJson, kHl7Note, R"("MSG")", R"("MSHX")", 1099, "names a level"},
        {kX12, kJson, kX12Note, R"("MSG")", R"("ST","a":"850")", 1015, "open transaction"},
        {kX12, kJson, kX12Note, R"("MSG")", R"("M G")", 1099, "contains a blank"},
        // trailers are counted anew, and hold nothing else
        {kX12, kXml, Replaced(kX12Note, "SE*3*0001", "SE*3*0001*more"), "", "", 1014,
         "TX-NoSchema"},
        // a character that the code page lacks
        {kX12, kJson, kX12Note, "hello", "?\\u0416", 1099, "does not have", "CodePage=1252"},
        {kX12, kXml, kX12Note, "hello", "&#x416;", 1099, "does not have", "CodePage=1252"},
        {kX12, kXml, kX12Note, "hello", "&#x3F;&#252;", 0, "MSG*?\xFC~", "CodePage=1252"},
        {kX12, kXml, kX12Note, "hello", "&#252;", 434, "CodePage", "CodePage=720"},
        {kX12, kJson, kX12Note, "hello", "\\u00FC", 434, "CodePage", "CodePage=720"},
        {kX12, kJson, kX12Note, "hello", "\\u0026 D\\\\u", 0, "MSG*& D\\u~", "CodePage=720"},
        {kX12, kXml, kX12Note, "<ISA02 desc=\"Authorization Information\">",
         "<ISA02>123456789012345", 0, "ISA*00*123456789012345*", "AllowShortISA=True"},
        {kX12, kXml, kX12Note, "</ISA16>", "</ISA16><ISA17>x</ISA17>", 1099, "ISA17"},
        {kX12, kJson, kX12Note, R"("segments")", R"("meta":{"ST01":"810"},"segments")", 1014,
         "incomplete"},
        // blanks inside a value, but not those around it
        {kX12, kXml, kX12Note, "hello", " a <![CDATA[b]]> <!-- -->\nc ", 0, "MSG*a b \nc~"},
        // fields of a header that are left out
        {kEdifact, kXml, kEdifactNote, "</UNB5>", "</UNB5><UNB7>APP</UNB7>", 0, "+3++APP'"},
    };
    // The first instance translates the sound document, the replacement is made in its output, and
    // a fresh instance reads the result. Rows where both texts are empty send the output back as
    // it is.
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.document + ": " + c.replacement + " " + c.setting);
        Translator there;
        there.SetInputFormat(c.format);
        there.SetOutputFormat(c.form);
        // The unchanged document has to pass, so that a failure further down comes from the
        // replacement and not from the sample.
        ASSERT_EQ(there.Run(c.document), 0) << there.LastErrorText();
        Translator back;
        // Documents that end in a line feed have it as the end of their segments or records, and
        // need another suffix than the rest.
        back.SetSuffix(c.document.ends_with('\n') ? 2 : 0);
        back.SetInputFormat(c.form);
        back.SetOutputFormat(c.format);
        // Has to come after the formats. The instance starts as X12, and a change to another
        // standard resets the separators, so an ElementDelimiter=/ set earlier would be gone by
        // the time EDIFACT is written.
        back.Configure(c.setting);
        EXPECT_EQ(back.Run(Replaced(there.Output(), c.old, c.replacement)), c.code);
        const std::string result = c.code == 0 ? back.Output() : back.LastErrorText();
        EXPECT_NE(result.find(c.expected), std::string::npos) << result;
        // A translation that succeeds must not have raised a warning either. For an expected
        // failure both sides are empty and nothing is checked.
        EXPECT_EQ(c.code == 0 ? back.findings : "", "");
    }
}

// The length in front of a binary element decides where it ends, so its bytes may contain the
// segment separator. Each row names the code for either form: 0 means that the document must come
// back byte for byte, anything else that the first direction already refuses it.
TEST(TranslatorTest, BinaryElementsComeBackOrAreRefused) {
    const struct {
        // A view made from a literal stops at the first NUL, which is why the second row gives its
        // size of 10. The size goes into the document as the length with a zero before it: the 9
        // bytes of "%PDF~1.7~" become BIN*09*%PDF~1.7~.
        std::string_view bytes;
        int xml, json;
    } kCases[] = {
        {"%PDF~1.7~", 0, 0},         {{"%PDF\0~1.7~", 10}, 1014, 0},  // XML has no NUL
        {"\xC3\xBC*\xC3\xBC", 0, 0}, {"\r\n--part~\r\n\r\na <b>\n ", 0, 0}, {" \n", 0, 0},
        {"%PDF\xFF~", 1014, 1014},  // no text in UTF-8
    };
    for (const auto& c : kCases) {
        // Some senders fill the length with zeros.
        const std::string document =
            Replaced(kX12Note, "MSG*hello",
                     "BIN*0" + std::to_string(c.bytes.size()) + "*" + std::string(c.bytes));
        for (const int form : {kXml, kJson}) {
            SCOPED_TRACE(document + (form == kXml ? " XML" : " JSON"));
            Translator there;
            there.SetOutputFormat(form);
            const int code = form == kXml ? c.xml : c.json;
            ASSERT_EQ(there.Run(document), code) << there.LastErrorText();
            std::string between;
            // The round trip runs only where the first direction is expected to succeed; otherwise
            // the short circuit skips it.
            EXPECT_TRUE(code != 0 || RoundTrip(there, document, form, between) == document);
        }
    }
}

// Whoever indents a document by hand adds some.
TEST(TranslatorTest, BlanksOutsideTheLengthAreNoPartOfABinaryElement) {
    const std::string document = Replaced(kX12Note, "MSG*hello", "BIN*5*he~lo");
    Translator there;
    ASSERT_EQ(there.Run(document), 0);
    Translator back;
    back.SetInputFormat(kXml);
    back.SetOutputFormat(kX12);
    // The replacement puts a line feed and blanks around the value in XML. The length of 5 fits
    // "he~lo" exactly, so the surplus is dropped, while the ~ inside it stays.
    ASSERT_EQ(back.Run(Replaced(there.Output(), "he~lo", "\n  he~lo\n")), 0);
    EXPECT_NE(back.Output().find("BIN*5*he~lo~"), std::string::npos) << back.Output();
}

// No reader could know of it, and would take what it hides for a segment.
TEST(TranslatorTest, ADocumentCannotGiveX12AReleaseCharacter) {
    Translator there;
    ASSERT_EQ(there.Run(kX12Note), 0);
    Translator back;
    back.SetInputFormat(kXml);
    back.SetOutputFormat(kX12);
    // The blank after the decimal mark in the list of separators says that there is no release
    // character; the inner replacement puts ? there. Were it accepted, "a~N1" could be written as
    // "a?~N1", which an X12 reader splits at the ~. The translation has to fail instead.
    EXPECT_EQ(back.Run(Replaced(Replaced(there.Output(), ". ^~", ".?^~"), "hello", "a~N1")), 1099);
}

// Looks at the first direction alone. With CodePage=0, bytes that form valid UTF-8 are kept as
// they are, and others become characters of their own: \xFC is written as &#252; and \x80 as
// &#8364;, while \xC3\xBC passes through. With 65001 the same \xFC is an error.
TEST(TranslatorTest, WritesOnlyWhatTheFormsCanHold) {
    const auto note = [](const char* text) { return Replaced(kEdifactNote, "hello", text); };
    const struct {
        int format, form;
        // Where XML cannot hold a control byte that serves as a separator, the usual one is named
        // in its place. \x1F for components and \x1C for segments give ">|. ^~", in the order
        // component, element, decimal mark, release, repetition, segment.
        std::string document;
        const char* codePage;
        const char* expected;  // null for a failure
        // Counts only if no output is expected, that is, if the field above it is null.
        int code = 1099;
    } kCases[] = {
        {kEdifact, kXml, note("M\xFC\x80 \xC3\xBC"), "CodePage=0", ">M&#252;&#8364; \xC3\xBC<"},
        {kEdifact, kJson, note("M\xFC\x80 \xC3\xBC"), "CodePage=0", "M\\u00FC\\u20AC \xC3\xBC"},
        {kEdifact, kXml, note("M\xFC<"), "CodePage=28591", ">M&#252;&lt;<"},
        {kEdifact, kXml, note("M\xFC"), "CodePage=65001", nullptr},
        {kEdifact, kJson, note("M\xFC"), "CodePage=65001", nullptr},
        // one that no system converts
        {kEdifact, kXml, note("M\xFC"), "CodePage=720", nullptr, 434},
        {kEdifact, kJson, note("M\xFC"), "CodePage=720", nullptr, 434},
        {kEdifact, kXml, note("a\x01"), "CodePage=0", nullptr},
        {kEdifact, kXml, note("a\xEF\xBF\xBF"), "CodePage=0", nullptr},
        {kEdifact, kJson, note("a\x01"), "CodePage=0", "a\\u0001"},
        {kHl7, kXml, Replaced(kHl7Note, "hello", "a\\X0D\\b\tc"), "CodePage=0", ">a&#13;b\tc<"},
        {kX12, kXml, WithDelimiters(kX12Note, "\t:^~"), "CodePage=0", "Delimiters=\":&#9;. ^~\""},
        {kX12, kXml, WithDelimiters(kX12Note, "|\x1F^\x1C"), "CodePage=0", "\"&gt;|. ^~\""},
        {kX12, kXml, WithDelimiters(kX12Note, "|\x1F^\x1C"), "CodePage=0", ">&gt;</ISA16>"},
        // the default of one is in use as another
        {kX12, kXml, WithDelimiters(kX12Note, "\x1D*^~"), "CodePage=0", "\"&gt;*. ^~\""},
        {kX12, kXml, WithDelimiters(kX12Note, "*:^\x85"), "CodePage=65001", "\":*. ^\xC2\x85\""},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.document + " " + c.codePage);
        Translator translator;
        translator.SetInputFormat(c.format);
        translator.SetOutputFormat(c.form);
        translator.Configure(c.codePage);
        EXPECT_EQ(translator.Run(c.document), c.expected == nullptr ? c.code : 0);
        if (c.expected != nullptr) {
            EXPECT_NE(translator.Output().find(c.expected), std::string::npos)
                << translator.Output();
        }
    }
}

TEST(TranslatorTest, DefinitionsPlaceElementsByTheirNames) {
    const TempFolder folder;
    // MSG has five elements: two simple ones, the composite C001, a number and a binary one. The
    // rows below refer to these places. MSG02 alone leaves the first empty, and C00103 puts its
    // value third inside the third element, which gives "***::c".
    const std::string schema = folder.Put(
        "a.sef",
        ".VER 1.6\n.INI\nA,,005 010,X,X12-5010,Short\n.SETS\n850=[ST,M][MSG,M][SE,M]\n.SEGS\n"
        "ST=[143,M][329,M]\nSE=[96,M][329,M]\nMSG=[1][1][C001][2][3]\n.COMS\nC001=[1][1][1]\n"
        ".ELMS\n1=AN,1,9\n2=N0,1,9\n3=B,1,9\n96=N0,1,9\n143=ID,3,3\n329=AN,4,9\n");
    // Runs without the schema, so the XML holds the plain "<MSG01>hello</MSG01>" that the rows
    // replace. Only the second instance loads the definitions, and it has to place the elements by
    // them.
    Translator there;
    ASSERT_EQ(there.Run(kX12Note), 0);
    static constexpr struct {
        const char *elements, *written;  // null for 1099
    } kCases[] = {
        {"<MSG02>b</MSG02>", "~MSG**b~"},
        {"<x>a</x><MSG04>2</MSG04><y>c</y>", "~MSG*a***2*c~"},
        {"<C001><C00103>c</C00103></C001>", "~MSG***::c~"},
        // Binary data is as long as the element before it says.
        {"<MSG04>3</MSG04><MSG05>a~b</MSG05>", "~MSG****3*a~b~"},
        {"<MSG04>1</MSG04><MSG05>a~b</MSG05>", nullptr},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.elements);
        Translator back;
        ASSERT_EQ(back.LoadSchema(schema.c_str()), 0) << back.LastErrorText();
        back.SetInputFormat(kXml);
        back.SetOutputFormat(kX12);
        EXPECT_EQ(back.Run(Replaced(there.Output(), "<MSG01>hello</MSG01>", c.elements)),
                  c.written == nullptr ? 1099 : 0);
        if (c.written != nullptr) {
            EXPECT_NE(back.Output().find(c.written), std::string::npos) << back.Output();
            EXPECT_EQ(back.findings, "");
        }
    }
}

// N1 occurs twice, before and after PO1, and both have to be renamed. SE*6 in the input counts ST,
// BEG, N1, PO1, N1 and SE.
TEST(TranslatorTest, RulesActOnEveryPlaceOfATag) {
    const std::string input =
        Replaced(Replaced(kX12Note, "005010", "004010"), "MSG*hello~SE*3",
                 "BEG*00*SA*1**20260709~N1*ST*ACME~PO1*1*10*EA*9.5~N1*BT*ACME~SE*6");
    Translator translator;
    ASSERT_EQ(translator.LoadSchema(kSchema.c_str()), 0);
    for (const char* rule : {"N1:Party", "GE:End"}) {
        ASSERT_EQ(translator.AddRenamingRule(rule), 0);
    }
    std::string xml;
    // RoundTrip hands no renaming rules to the second instance. The renamed document comes back
    // all the same, because the XML keeps the original tag of a segment in its SegmentName
    // attribute.
    EXPECT_EQ(RoundTrip(translator, input, kXml, xml), input);
    EXPECT_EQ(xml.find("<N1 "), std::string::npos) << xml;
    EXPECT_NE(xml.find("<End "), std::string::npos);

    // A line of text has no tag.
    const std::string result = Replaced(kHl7Note, "hello\r", "\rNEG\rof it\r");
    // The broken lines after MSG are no segments, and they have to come back as lines of text
    // while a rule is in force.
    Translator hl7(StandardId::Hl7);
    ASSERT_EQ(hl7.AddRenamingRule("PID:Patient"), 0);
    EXPECT_EQ(RoundTrip(hl7, result, kXml, xml), result) << xml;
}

// The longer name makes ISA06 22 characters wide instead of 15, and so shifts everything after it.
// With StrictSchemaValidation=Fail a single finding would end the run with an error, so the code 0
// proves that there is none.
TEST(TranslatorTest, AnIsaThatIsAllowedHasNoFindingOnEitherWay) {
    const std::string input = Replaced(kX12Note, "SENDER", "A LONG SENDER");
    Translator translator;
    translator.Configure("AllowShortISA=True");
    translator.Configure("StrictSchemaValidation=Fail");
    translator.Configure("PreserveWhitespace=True");
    for (const int form : {kXml, kJson}) {
        // One instance goes both ways, so both formats are set anew each time. In the second round
        // input and output are both X12 for a moment; that does no harm, as equal formats are
        // refused only by a translation.
        translator.SetInputFormat(kX12);
        translator.SetOutputFormat(form);
        ASSERT_EQ(translator.Run(input), 0) << translator.LastErrorText();
        translator.SetInputFormat(form);
        translator.SetOutputFormat(kX12);
        // Output returns a copy that lives until the end of the statement, so the input does not
        // lie in the buffer that this run replaces.
        ASSERT_EQ(translator.Run(translator.Output()), 0) << translator.LastErrorText();
        EXPECT_EQ(translator.Output(), input);
    }
}

// Records of this standard are cut by position, so a blank is part of the record, also at its end.
// PreserveWhitespace is not set here, and yet no blank may get lost.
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

// Separators set by the host win over those that the document names, and the header has to tell
// the ones really written: here ! in ISA11 and / in ISA16. The values follow, so "A:B^C" becomes
// "A/B!C".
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
    // X12 is already the standard of this instance, so naming it again keeps the separators set
    // above.
    back.SetOutputFormat(kX12);
    ASSERT_EQ(back.Run(there.Output()), 0) << back.LastErrorText();
    EXPECT_NE(back.Output().find("+!+00501+000000001+0+P+/~GS+"), std::string::npos)
        << back.Output();
    EXPECT_NE(back.Output().find("~BEG+A/B!C~"), std::string::npos);

    // Where the document names none, those of its header hold if their bytes are free, unless the
    // host wants the usual ones.
    static constexpr struct {
        // A / in ISA16 is free and gets used. The bytes *, ~ and ^ already have another role, so >
        // takes their place. With IncludeUNA=False even the free / gives way to >.
        const char *isa16, *written, *setting = "IncludeUNA=True";
    } kCases[] = {{"/", "/"}, {"*", ">"}, {"~", ">"}, {"^", ">"}, {"/", ">", "IncludeUNA=False"}};
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.isa16);
        Translator plain;
        plain.SetInputFormat(kJson);
        plain.SetOutputFormat(kX12);
        plain.Configure(c.setting);
        // Removes the separators that the JSON text names at its top. What is left is the value of
        // ISA16, which the next replacement exchanges.
        const std::string unnamed = Replaced(there.Output(), R"("delimiters":":*. ^~",)", "");
        const std::string isa16 = std::string(R"("value":")") + c.isa16 + "\"}";
        ASSERT_EQ(plain.Run(Replaced(unnamed, R"("value":":"})", isa16)), 0);
        const std::string separator = c.written;
        EXPECT_NE(plain.Output().find("*P*" + separator + "~GS*"), std::string::npos)
            << plain.Output();
        EXPECT_NE(plain.Output().find("~BEG*A" + separator + "B^C~"), std::string::npos);
    }

    // Another standard drops them.
    back.SetOutputFormat(kEdifact);
    EXPECT_EQ(back.Configure("ComponentDelimiter"), ":");
    EXPECT_EQ(back.GetInputFormat(), kJson);
    // The text still holds an X12 interchange. Choosing EDIFACT as output does not convert it but
    // ends in an error.
    EXPECT_EQ(back.Run(there.Output()), 1099);

    const std::string dollars = "MSH$%~\\#$A$$$$$$ADT%A01$1$P$2.5\rPID$a%b#c|\r";
    Translator hashed(StandardId::Hl7);
    hashed.SetOutputFormat(kJson);
    ASSERT_EQ(hashed.Run(dollars), 0);
    Translator fromHashed(StandardId::Hl7);
    fromHashed.SetInputFormat(kJson);
    fromHashed.SetOutputFormat(kHl7);
    ASSERT_EQ(fromHashed.Run(Replaced(hashed.Output(), R"(,"delimiters":"%$.\\~\r")", "")), 0);
    EXPECT_EQ(fromHashed.Output(), dollars);

    // A second message with the same bytes in other roles takes over those of the first.
    Translator hl7(StandardId::Hl7);
    std::string between;
    EXPECT_EQ(RoundTrip(hl7,
                        "MSH|^~\\&|A||||||ADT^A01|1|P|2.5\rPID|a&b\r"
                        "MSH^|~&\\^A^^^^^^ADT|A01^2^P^2.5\rPID^a\\b\r",
                        kXml, between),
              "MSH|^~\\&|A||||||ADT^A01|1|P|2.5\rPID|a&b\r"
              "MSH|^~\\&|A||||||ADT^A01|2|P|2.5\rPID|a&b\r");
}

// A rule with a name after the colon renames, and one with nothing after it leaves the segment or
// element out. What remains keeps its number: N104 is still N104 although N101 and N103 are gone.
TEST(TranslatorTest, RulesRenameOrLeaveOut) {
    const std::string input =
        std::string(kIsa) +
        "GS*PO*S1*R1*20260709*1200*1*X*004010~ST*850*0001~BEG*00*SA*1**20260709~"
        "N1*ST*ACME*92*0815*01~SE*4*0001~GE*1*1~IEA*1*000000001~";
    for (const bool withSchema : {false, true}) {
        SCOPED_TRACE(withSchema);
        Translator translator;
        if (withSchema) {
            ASSERT_EQ(translator.LoadSchema(kSchema.c_str()), 0);
        }
        translator.Configure(
            "RenamingRulesData=BEG:Begin\r\n\nno rule\rBEG01:Purpose\r\nBEG02:\r"
            "N101:\nN102:Name\nN103:\nN105:\nSE:\nBEG:Other");
        // An empty path takes the rules from RenamingRulesData instead of a file, and
        // SaveRenamingRules with an empty path writes them there. The text above has eleven lines,
        // ended by \r\n, \n or \r. The blank one and the one without a colon are skipped, which
        // leaves nine. The second rule for BEG counts, but the first one is applied.
        EXPECT_EQ(translator.LoadRenamingRules(""), 0);
        EXPECT_EQ(translator.GetRenamingRuleCount(), 9);
        ASSERT_EQ(translator.Run(input), 0);
        const std::string xml = translator.Output();
        EXPECT_NE(xml.find("<Begin type=\"Segment\" SegmentName=\"BEG\">"), std::string::npos);
        EXPECT_NE(xml.find("<Purpose>00</Purpose>"), std::string::npos) << xml;
        EXPECT_EQ(xml.find(">SA<"), std::string::npos);
        EXPECT_NE(xml.find("<BEG03>1</BEG03>"), std::string::npos);
        EXPECT_NE(xml.find("<Name>ACME</Name>"), std::string::npos);
        EXPECT_NE(xml.find("<N104>0815</N104></N1>"), std::string::npos) << xml;
        EXPECT_EQ(xml.find("<SE "), std::string::npos);
        // What a definition places keeps its place.
        EXPECT_EQ(xml.find("<BEG02") != std::string::npos, withSchema);
    }
}

TEST(TranslatorTest, RulesAreKeptAsTextAndInFiles) {
    const TempFolder folder;
    Translator translator;
    // Without rules there is no current one: the index is -1 and the text is empty, not null.
    EXPECT_EQ(translator.GetRenamingRuleIndex(), -1);
    EXPECT_STREQ(translator.GetRenamingRule(), "");
    for (const char* rule : {"a:b", "c", "A:B:C", ":"}) {
        EXPECT_EQ(translator.AddRenamingRule(rule), 0);
    }
    // Only "a:b" and "A:B:C" were kept, as "c" has no colon and ":" no tag. An index beyond the
    // end moves to the last rule, here 1, and SetRenamingRule then replaces that one.
    translator.SetRenamingRuleIndex(7);
    EXPECT_STREQ(translator.GetRenamingRule(), "A:B:C");
    EXPECT_EQ(translator.SetRenamingRule("x:"), 0);
    EXPECT_EQ(translator.GetRenamingRuleIndex(), 1);
    EXPECT_EQ(translator.SaveRenamingRules(""), 0);
    EXPECT_EQ(translator.Configure("RenamingRulesData"), "a:b\r\nx:\r\n");
    EXPECT_EQ(translator.SaveRenamingRules(folder.At("rules").c_str()), 0);
    // The file exists since the line before, and overwrite is not set.
    EXPECT_EQ(translator.SaveRenamingRules(folder.At("rules").c_str()), 304);
    EXPECT_EQ(folder.Content("rules"), "a:b\r\nx:\r\n");
    EXPECT_EQ(translator.Reset(), 0);
    EXPECT_EQ(translator.GetRenamingRuleCount(), 0);
    EXPECT_EQ(translator.LoadRenamingRules(folder.At("rules").c_str()), 0);
    EXPECT_EQ(translator.GetRenamingRuleCount(), 2);
    EXPECT_EQ(translator.LoadRenamingRules(folder.At("missing").c_str()), 4);
    // The failed load has dropped the two rules that were there before, so a host does not go on
    // with the old ones.
    EXPECT_EQ(translator.GetRenamingRuleCount(), 0);
}

TEST(TranslatorTest, TellsWhatIsWrong) {
    const std::string isa(kIsa);
    const std::string group = "GS*PO*S1*R1*20260709*1200*1*X*005010~";
    // The first two rows have wrong formats and an empty text, which shows that the formats are
    // checked first; with valid formats an empty text gives 0 and no message. Blanks and line ends
    // after IEA are accepted, but the start of another segment is not.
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
        {kHl7, kXml, kHl7Note + "PI", 1014,
         "Invalid input: Document contains incomplete segments."},
        {kX12, kXml, isa, 1015, "Invalid input: Document contains an open interchange."},
        {kX12, kXml, isa + group, 1015,
         "Invalid input: Document contains an open functional group."},
        {kX12, kXml, isa + group + "ST*850*1~", 1015,
         "Invalid input: Document contains an open transaction set."},
        {kX12, kXml, isa + group + "ST*850*1~/TransactionSet*1~", 1099,
         "Segment tag /TransactionSet names a level of the output."},
        // what was cut off gets no trailer
        {kX12, kXml, Replaced(kX12Note, "MSG*hello~", "MSG*a~ST*850*2~"), 1015,
         "Invalid input: Document contains an open transaction set."},
        {kX12, kJson, Replaced(kX12Note, "SE*3*0001~", ""), 1015,
         "Invalid input: Document contains an open transaction set."},
        {kX12, kXml, Replaced(kX12Note, "GE*1*1~", group + "GE*0*1~"), 1015,
         "Invalid input: Document contains an open functional group."},
        {kEdifact, kXml, Replaced(kEdifactNote, "UNZ+1+3'", kEdifactNote), 1015,
         "Invalid input: Document contains an open interchange."},
        {kX12, kXml, Replaced(kX12Note, "GE*", "SE*1*1~GE*"), 1010,
         "There is no open transaction set"},
        {kXml, kX12, "<a><b/></a>", 1014,
         "Invalid input: Document contains incomplete segments. Line 1, /a."},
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

TEST(TranslatorTest, AnErrorNamesThePlaceInItsOwnDocument) {
    Translator translator;
    // The first entry names std::pair, since a list made of bare braces alone gives the loop no
    // type to deduce.
    for (const auto& [document, place] :
         {std::pair{"{\"a\":1}", " Line 1, a."}, {"[{}]", " Line 1."}}) {
        // Reset also puts the formats back to those of the constructor, so both are set again for
        // each document.
        ASSERT_EQ(translator.Reset(), 0);
        translator.SetInputFormat(kJson);
        translator.SetOutputFormat(kX12);
        EXPECT_EQ(translator.Run(document), 1014);
        const std::string_view message = translator.LastErrorText();
        EXPECT_TRUE(message.ends_with(place)) << message;
    }
}

// Text in front of the envelope is an error and not skipped, and the output stays empty. Cutting
// nine bytes off the EDIFACT note removes its UNA, so the case is tried with and without one.
TEST(TranslatorTest, WritesNothingOutsideAnInterchange) {
    for (const auto& [format, text] : {std::pair{kEdifact, kEdifactNote.substr(9)},
                                       {kEdifact, kEdifactNote},
                                       {kTradacoms, kTradacomsNote}}) {
        Translator translator;
        translator.SetInputFormat(format);
        EXPECT_EQ(translator.Run("A note\n" + text), 1102) << text;
        EXPECT_EQ(translator.Output(), "");
    }
}

TEST(TranslatorTest, FilesAreReadBeforeTheyAreReplaced) {
    const TempFolder folder;
    const std::string sample = ReadFile(kSamples + "x12.edi");
    const std::string path = folder.Put("order", sample);
    const std::string other = folder.At("other");
    // The two names lead to one file, which a comparison of the paths would not reveal. Reading
    // through one and writing through the other only works if the input has been read before the
    // output is opened.
    std::filesystem::create_hard_link(path, other);
    Translator translator;
    ASSERT_EQ(translator.SetInputFile(path.c_str()), 0);
    ASSERT_EQ(translator.SetOutputFile(other.c_str()), 0);
    EXPECT_EQ(translator.Translate(), 304);
    EXPECT_EQ(folder.Content("order"), sample);

    translator.overwrite = true;
    ASSERT_EQ(translator.Translate(), 0) << translator.LastErrorText();
    EXPECT_EQ(translator.Output(), "");
    // The XML was written under the other name and shows up under this one as well, so the output
    // went into the existing file and did not replace it by a new one.
    ASSERT_EQ(folder.Content("order").substr(0, 12), "<Interchange");
    translator.SetInputFormat(kXml);
    translator.SetOutputFormat(kX12);
    ASSERT_EQ(translator.Translate(), 0) << translator.LastErrorText();
    EXPECT_EQ(folder.Content("order"), sample);

    // The only copy survives a fault, also one that only shows at the end.
    for (const std::string& faulty : {sample.substr(0, 200), sample + "ISA"}) {
        const std::string only = folder.Put("only", faulty);
        Translator same;
        same.overwrite = true;
        ASSERT_EQ(same.SetInputFile(only.c_str()), 0);
        ASSERT_EQ(same.SetOutputFile(only.c_str()), 0);
        EXPECT_NE(same.Translate(), 0);
        EXPECT_EQ(folder.Content("only"), faulty);
    }

    // A failure to open leaves nothing behind.
    ASSERT_EQ(translator.SetOutputFile(folder.At("missing/folder").c_str()), 0);
    EXPECT_EQ(translator.Translate(), 3);
    // An empty path sends the output back to memory. The input file is still set and holds the
    // sample again, so the next translation works without a new input.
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
    // A text that is written later counts.
    ASSERT_EQ(translator.SetOutputFile(""), 0);
    // Run sets a text while the input still names a file that does not exist. The source set last
    // is the one that gets read.
    EXPECT_EQ(translator.Run(sample), 0) << translator.LastErrorText();
}

// On Linux /dev/full opens normally and fails each write for lack of space, so the error arises
// while writing and not while opening. Because the device already exists, overwrite has to be set,
// or the run would stop with 304.
TEST(TranslatorTest, AFullDiskIsAFailure) {
    Translator translator;
    translator.overwrite = true;
    ASSERT_EQ(translator.SetOutputFile("/dev/full"), 0);
    EXPECT_EQ(translator.Run(ReadFile(kSamples + "x12.edi")), 6);
    EXPECT_STREQ(
        translator.LastErrorText(),
        "Failed to write output data to output stream. (/dev/full: No space left on device)");
}

TEST(TranslatorTest, TellsEachFindingOnceWithItsSegment) {
    const std::string faulty = ReadFile(std::string(TEST_DATA) + "/edi/schemas/faulty-850.edi");
    Translator translator;
    ASSERT_EQ(translator.LoadSchema(kSchema.c_str()), 0);
    ASSERT_EQ(translator.Run(faulty), 0) << translator.LastErrorText();
    // A wrong code, a missing text, a missing component, and a segment that the schema lacks.
    const std::string expected = "12@4 11@4 13@7 30@11 ";
    EXPECT_EQ(translator.findings, expected);
    const std::string xml = translator.Output();
    translator.findings.clear();
    translator.SetInputFormat(kXml);
    translator.SetOutputFormat(kX12);
    ASSERT_EQ(translator.Run(xml), 0) << translator.LastErrorText();
    // Both directions report the same codes with the same numbers. Segments are counted as in the
    // EDI document also when the input is XML. The segment that the schema does not know is still
    // written, as the next check shows.
    EXPECT_EQ(translator.findings, expected);
    EXPECT_NE(translator.Output().find("~N2*Seller~"), std::string::npos) << translator.Output();

    // A control number that is missing is no wrong one as well.
    for (const auto& [trailer, shorter] :
         {std::pair("SE*3*0001~", "SE*3~"), {"GE*1*1~", "GE*1~"}, {"*1*000000001~", "*1~"}}) {
        Translator shortened;
        EXPECT_EQ(shortened.Run(Replaced(kX12Note, trailer, shorter)), 0);
        // Each entry holds one @, so this counts the findings. A trailer without its control
        // number must give one, and not a second for a number that differs from the header.
        EXPECT_EQ(std::ranges::count(shortened.findings, '@'), 1) << shortened.findings;
    }

    // The rules are checked too, and a new document does not forget that.
    translator.Configure("CrossFieldValidationEnabled=True");
    // The second round runs with the setting of the first, which a new input must not reset. The
    // rules add to the findings from before, so the string has to be longer than the known part.
    for (int i = 0; i < 2; ++i) {
        translator.findings.clear();
        ASSERT_EQ(translator.Run(xml), 0);
        EXPECT_GT(translator.findings.size(), expected.size());
    }
    translator.Configure("StrictSchemaValidation=Fail");
    EXPECT_EQ(translator.Run(xml), 1099);
}

// What real messages have in their headers, and two things that no release allows.
TEST(TranslatorTest, Hl7HeadersHaveTheWidthsOfTheLatestRelease) {
    // With Fail set, a field that is too wide ends the run. A control number of 199 characters
    // passes and one of 200 does not. The first row says version 2.3 and still may have long
    // fields, so the widths do not depend on the version named in MSH. The fourth row fails for
    // its empty MSH-11.
    const struct {
        std::string header;
        int code;
    } kCases[] = {
        {"MSH|^~\\&|" + std::string(60, 'A') + "^1.2.3^ISO|B|C|D|2026|" + std::string(90, 's') +
             "|ADT^A01^ADT_A01|3F2504E0-4F89-11D3-9A0C-0305E82C3301|P|2.3|||AL||USA|||",
         0},
        {"MSH|^~\\&|A|B|C|D|2026||ADT^A01|" + std::string(199, '1') + "|P|2.8", 0},
        {"MSH|^~\\&|A|B|C|D|2026||ADT^A01|" + std::string(200, '1') + "|P|2.8", 1099},
        {"MSH|^~\\&|A|B|C|D|2026||ADT^A01|1||2.8", 1099},
        {"BHS|^~\\&|A|||||" + std::string(50, 's') + "|n|" + std::string(90, 'c') +
             "|3F2504E0-4F89-11D3-9A0C-0305E82C3301||\rMSH|^~\\&|A||||||ACK|1|P|2.3\rBTS|1||5~6",
         0},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.header);
        Translator translator(StandardId::Hl7);
        translator.Configure("StrictSchemaValidation=Fail");
        EXPECT_EQ(translator.Run(c.header + "\r"), c.code) << translator.LastErrorText();
    }
}

// Senders add segments of their own anywhere in a message.
TEST(TranslatorTest, SegmentsThatTheSchemaLacksAreAFinding) {
    const std::string msh = "MSH|^~\\&|A|B|C|D|2026||ADT^A01|1|P|2.5\r";
    static constexpr struct {
        // The numbers are such that the segment right after MSH has 3. In the second row EVN is 3
        // and PID 4, so PV1 and PV2 are found at 5 and 6.
        const char *body, *findings;
    } kCases[] = {
        {"PV1|a^b\rEVN|1\rPID|1\r", "30@3 "},
        {"EVN|1\rPID|1\rPV1|a^b\rPV2|2\r", "30@5 30@6 "},
        {"PID|1\rNK1|1\rPV1|a^b\rNK1|2\r", "30@5 "},  // in a loop
        // Those with Z are the partners' own, and a tag alone says nothing.
        {"ZPI|1\rEVN|1\rPID|1\rNK1|1\rZNK|a^b\rPV2\rNK1|2\r", ""},
    };
    for (const auto& [body, findings] : kCases) {
        for (const int form : {kXml, kJson}) {
            SCOPED_TRACE(std::string(body) + (form == kXml ? " XML" : " JSON"));
            Translator translator(StandardId::Hl7);
            // Allows EVN and PID once each, both optional, then a loop of up to nine NK1. PV1 and
            // PV2 are not in it, so they give code 30 wherever they stand.
            translator.AddSchema("MSH EVN? PID? L[0,9]{NK1}", "2.5", "ADT_A01");
            std::string between;
            // A second, sound message follows the first. It must add no finding, so the place
            // reached in the schema has to start over with each message.
            EXPECT_EQ(RoundTrip(translator, msh + body + msh + "EVN|1\r", form, between),
                      msh + body + msh + "EVN|1\r");
            EXPECT_EQ(translator.findings, findings);
            translator.Configure("StrictSchemaValidation=Fail");
            // With Fail set, the same body has to end in an error exactly if it had a finding
            // before.
            EXPECT_EQ(translator.Run(msh + body), *findings == '\0' ? 0 : 1099);
        }
    }
}

TEST(TranslatorTest, HandlersMayDoAnything) {
    const std::string sample = ReadFile(kSamples + "x12.edi");
    Translator translator;
    std::string expected;
    ASSERT_EQ(translator.LoadSchema(kSchema.c_str()), 0);
    ASSERT_EQ(translator.Run(sample), 0);
    expected = translator.Output();
    // The tag occurs in no segment, so the output stays the same. The rule is there for
    // SetRenamingRule in the handler, which needs a current one to replace.
    ASSERT_EQ(translator.AddRenamingRule("XYZ:ABC"), 0);
    // Runs at every event, in the middle of a translation. Calls that would disturb the run are
    // refused with 1100. The others succeed but count only for later runs: the output has to equal
    // the one made before, although the input, a rule and the output format were changed on the
    // way.
    translator.handler = [&](std::string_view) {
        EXPECT_EQ(translator.Translate(), 1100);
        EXPECT_EQ(translator.Reset(), 1100);
        EXPECT_EQ(translator.SelectStandard(1), 1100);
        EXPECT_EQ(translator.Configure("ComponentType=0"), "1100");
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
    // The schema arrives only when the event asks for it, and has to take effect in the same run.
    // The output is therefore compared with the one whose schema was loaded beforehand.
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
    // Both sides share one standard. The output is set to 4, then 3 is chosen as the input, and
    // the output reads back as 3 too.
    translator.SetOutputFormat(4);
    translator.SetInputFormat(3);
    EXPECT_EQ(translator.GetOutputFormat(), kX12);
    EXPECT_EQ(translator.Configure("ComponentType"), "1");
    EXPECT_EQ(translator.Configure("Namespace=urn:x"), "");
    EXPECT_EQ(translator.Reset(), 0);
    EXPECT_EQ(translator.GetInputFormat(), kHl7);
    EXPECT_EQ(translator.GetOutputFormat(), kXml);
    EXPECT_NE(translator.Configure("Namespace"), "urn:x");
    // The constructor of the test class had set 0, so this value comes from Reset.
    EXPECT_EQ(translator.GetSuffix(), 3);

    // The separators of one partner come back with none of the next one's.
    Translator edifact(StandardId::Edifact);
    edifact.Configure("ElementDelimiter=/");
    EXPECT_EQ(edifact.Reset(), 0);
    EXPECT_EQ(edifact.Configure("ElementDelimiter"), "+");
}

TEST(TranslatorTest, ReadersConvertToXml) {
    const std::string sample = ReadFile(kSamples + "edifact.edi");
    Translator translator(StandardId::Edifact);
    // The reader below keeps its own default suffix. The test class starts with 0, so 3 is set
    // here to make the two texts comparable.
    translator.SetSuffix(3);
    ASSERT_EQ(translator.Run(sample), 0);
    EdiReader reader;
    ASSERT_EQ(reader.SelectStandard(static_cast<int>(StandardId::Edifact)), 0);
    const char* reply = nullptr;
    ASSERT_EQ(reader.ConfigText(("ConvertToXML=" + sample).c_str(), reply), 0);
    EXPECT_EQ(reply, translator.Output());
    // A document that breaks off is no error of the request: the code is 0, and the reply is an
    // empty text.
    ASSERT_EQ(reader.ConfigText("ConvertToXML=UNB+", reply), 0);
    EXPECT_STREQ(reply, "");
}
