// The five translator components, through the shared library and as a host uses them.
#include <gtest/gtest.h>

#include <string>

#include "components/ComponentHost.h"

namespace {

// The ids are the same for all five.
#define ID(name) QUORVELEDI_X12TRANSLATOR_##name

// The document has no line breaks and is written just as the translator writes it, because the way
// to JSON and back is compared byte by byte. SE01 is 5 for ST, BEG, PO1, CTT and SE.
const std::string kOrder =
    "ISA*00*          *00*          *ZZ*SENDER         *ZZ*RECEIVER       "
    "*260709*1200*U*00401*000000001*0*P*>~GS*PO*S1*R1*20260709*1200*1*X*004010~"
    "ST*850*0001~BEG*00*SA*PO-1**20260709~PO1*1*5*EA*1.5~CTT*1~SE*5*0001~"
    "GE*1*1~IEA*1*000000001~";

}  // namespace

TEST(TranslatorsTest, EachBeginsWithItsOwnStandard) {
    const struct {
        ComponentExports exports;
        int format;
    } kCases[] = {{EXPORTS_OF(EDIFACTTranslator), 2},
                  {EXPORTS_OF(X12Translator), 3},
                  {EXPORTS_OF(TRADACOMSTranslator), 4},
                  {EXPORTS_OF(VDATranslator), 5},
                  {EXPORTS_OF(HL7Translator), 6}};
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.format);
        ComponentHost translator(c.exports);
        // The second round begins behind DO_RESET, so it shows that a reset brings back all these
        // values, among them the input format of the component's own standard.
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(translator.Number(ID(INPUT_FORMAT)), c.format);
            EXPECT_EQ(translator.Number(ID(OUTPUT_FORMAT)), 0);
            EXPECT_EQ(translator.Number(ID(SUFFIX)), 3);
            EXPECT_EQ(translator.Number(ID(RENAMING_RULE_INDEX)), -1);
            // Any of them translates any standard.
            EXPECT_EQ(translator.SetNumber(ID(OUTPUT_FORMAT), 3), 0);
            EXPECT_EQ(translator.SetNumber(ID(INPUT_FORMAT), 0), 0);
            // The output format is still 3 here, so both sides name the same format for a moment,
            // which the setter accepts.
            EXPECT_EQ(translator.SetNumber(ID(INPUT_FORMAT), 3), 0);
            EXPECT_EQ(translator.SetNumber(ID(OUTPUT_FORMAT), 1), 0);
            EXPECT_EQ(translator.Set(ID(INPUT_DATA), kOrder), 0);
            EXPECT_EQ(translator.Call(ID(DO_TRANSLATE)), 0) << translator.LastError();
            const std::string json = translator.Text(ID(OUTPUT_DATA));
            EXPECT_EQ(json.find("{\"meta\":{\"type\":\"Interchange\""), 0u);
            // Now the way back: the JSON from above becomes the input and X12 the output.
            EXPECT_EQ(translator.SetNumber(ID(INPUT_FORMAT), 1), 0);
            EXPECT_EQ(translator.SetNumber(ID(OUTPUT_FORMAT), 3), 0);
            // The default suffix 3 would put line ends between the segments, and the result would
            // not equal kOrder.
            EXPECT_EQ(translator.SetNumber(ID(SUFFIX), 0), 0);
            EXPECT_EQ(translator.Set(ID(INPUT_DATA), json), 0);
            EXPECT_EQ(translator.Call(ID(DO_TRANSLATE)), 0) << translator.LastError();
            EXPECT_EQ(translator.Text(ID(OUTPUT_DATA)), kOrder);
            EXPECT_EQ(translator.Call(ID(DO_RESET)), 0);
        }
    }
}

// Segments of HL7 end with CR already, and receivers would see empty ones between them.
TEST(TranslatorsTest, Hl7HasASuffixOnlyWhenItIsAskedFor) {
    const std::string message = "MSH|^~\\&|A||||||ACK|1|P|2.5\rMSA|AA|1\r";
    ComponentHost translator(EXPORTS_OF(HL7Translator));
    ASSERT_EQ(translator.Set(ID(INPUT_DATA), message), 0);
    ASSERT_EQ(translator.Call(ID(DO_TRANSLATE)), 0) << translator.LastError();
    const std::string xml = translator.Text(ID(OUTPUT_DATA));
    // The default suffix does work for XML, where CR and LF stand between the segments.
    EXPECT_NE(xml.find(">\r\n<MSA "), std::string::npos) << xml;
    // Format 0 is the XML that was just written, and 6 is HL7.
    ASSERT_EQ(translator.SetNumber(ID(INPUT_FORMAT), 0), 0);
    ASSERT_EQ(translator.SetNumber(ID(OUTPUT_FORMAT), 6), 0);
    ASSERT_EQ(translator.Set(ID(INPUT_DATA), xml), 0);
    ASSERT_EQ(translator.Call(ID(DO_TRANSLATE)), 0) << translator.LastError();
    // SUFFIX reads 3 and yet the message comes back without added line ends. For HL7 the default
    // is left out until the host sets a suffix itself.
    EXPECT_EQ(translator.Text(ID(OUTPUT_DATA)), message);
    EXPECT_EQ(translator.Number(ID(SUFFIX)), 3);
    ASSERT_EQ(translator.SetNumber(ID(SUFFIX), 2), 0);
    // The input and both formats stay set after a translation, so the same XML is translated
    // again. Suffix 2 adds an LF behind the CR of each segment.
    ASSERT_EQ(translator.Call(ID(DO_TRANSLATE)), 0) << translator.LastError();
    EXPECT_EQ(translator.Text(ID(OUTPUT_DATA)), "MSH|^~\\&|A||||||ACK|1|P|2.5\r\nMSA|AA|1\r\n");
}

// As with readers. The host may name the standard behind the text.
TEST(TranslatorsTest, ATextEndsAtTheNulOfItsBuffer) {
    using namespace std::string_literals;
    ComponentHost translator(EXPORTS_OF(X12Translator));
    // The text comes while the input format is still that of X12, and the next call names HL7. So
    // where the text ends has to be settled with the standard that holds when the translation
    // starts.
    ASSERT_EQ(translator.SetBytes(ID(INPUT_DATA),
                                  "MSH|^~\\&|A||||||ACK|1|P|2.5\rMSA|AA|1\r"
                                  "\0before\rERR|1\r\0"s),
              0);
    ASSERT_EQ(translator.SetNumber(ID(INPUT_FORMAT), 6), 0);
    ASSERT_EQ(translator.Call(ID(DO_TRANSLATE)), 0) << translator.LastError();
    const std::string xml = translator.Text(ID(OUTPUT_DATA));
    // MSA stands before the first NUL and ERR behind it, so only MSA may reach the XML.
    EXPECT_NE(xml.find("<MSA "), std::string::npos) << xml;
    EXPECT_EQ(xml.find("<ERR "), std::string::npos) << xml;
}

TEST(TranslatorsTest, RaisesTheEventsOfTheDocument) {
    ComponentHost translator(EXPORTS_OF(X12Translator));
    std::string events;
    translator.handler = [&](int event, void** parameters) {
        // Each event adds its number, a segment also its tag and an error its code. In the
        // expected text, "7 BEG 5 5" is the segment event for BEG, then error event 5 with code 5.
        events += std::to_string(event) + " ";
        if (event == ID(ON_SEGMENT)) {
            events.append(static_cast<const char*>(parameters[0])).push_back(' ');
            // The handler fails for PO1 and CTT too, but no further error event follows, and the
            // translation itself returns 0.
            return 5;
        }
        if (event == ID(ON_ERROR)) {
            events += std::to_string(QUORVELEDI_TO_INT(parameters[0])) + " ";
        }
        return 0;
    };
    ASSERT_EQ(translator.Set(ID(INPUT_DATA), kOrder), 0);
    EXPECT_EQ(translator.Call(ID(DO_TRANSLATE)), 0);
    // The first failing handler is an error event; a transaction without schema is none.
    EXPECT_EQ(events, "9 8 6 11 7 BEG 5 5 7 PO1 7 CTT 4 1 2 ");
    EXPECT_EQ(translator.Call(12), 0);
    EXPECT_EQ(translator.Call(6), 702);
    // The number of rules cannot be set through this property and the attempt gives -1.
    EXPECT_EQ(translator.SetNumber(ID(RENAMING_RULE_COUNT), 1), -1);
}

TEST(TranslatorsTest, AHandlerMayDestroyTheInstance) {
    // The chosen events lie at the start, in the middle and at the end of the document. For
    // ON_SEGMENT the first segment already destroys the instance.
    for (const int last : {ID(ON_START_INTERCHANGE), ID(ON_SEGMENT), ID(ON_END_TRANSACTION),
                           ID(ON_END_INTERCHANGE)}) {
        ComponentHost translator(EXPORTS_OF(X12Translator));
        ASSERT_EQ(translator.Set(ID(INPUT_DATA), kOrder), 0);
        bool isGone = false;
        translator.handler = [&](int event, void**) {
            // Fails if any event still arrives after the destruction.
            EXPECT_FALSE(isGone);
            if (event == last) {
                isGone = true;
                translator.Destroy();
            }
            return 0;
        };
        (void)translator.Call(ID(DO_TRANSLATE));
        // Without this check, a case whose event never came would pass without having tested
        // anything.
        EXPECT_TRUE(isGone);
    }
}
