/*
 * Feeds short lists of segments to the X12 parser and compares how it places them in a schema
 * written as text. CursorLog is the parser's listener and its validation hook at once, so loops,
 * segments and findings land in one string in the order they occur, and that order is part of the
 * check. Parse puts ISA and ST in front of the segments of a row; neither shows in the log,
 * because the start callbacks for interchange and transaction record nothing.
 */
#include "edi/engine/validation/SchemaCursor.h"

#include <gtest/gtest.h>

#include "edi/SchemaText.h"
#include "edi/engine/parser/EdiParser.h"

namespace {

// Writes down one transaction: "<" and a name for the start of a loop, ">" for its end, "!" and a
// code for a finding, else the name of the segment in the schema, or "?" and its tag without one.
class CursorLog : public EdiParserListener, public ValidationReportHook {
public:
    explicit CursorLog(std::string_view schema) : schema_(SchemaText::Parse(schema)) {}

    // Meant for one call on each object, since the log is not cleared between calls.
    std::string Parse(std::string_view segments) {
        ObjectBase owner;
        EdiParser parser(owner, *this, *this);
        const auto standard = MakeEdiStandard(StandardId::X12);
        parser.SetStandard(standard.get());
        std::string input =
            "ISA*00*          *00*          *ZZ*SENDER         *ZZ*RECEIVER       "
            "*260709*1200*^*00501*000000001*0*P*:~ST*850*1~";
        // A blank in a row stands for the segment terminator, so "N1 SE" is fed as "N1~SE~" with
        // the last one added below. Only the row is converted, as the blanks that pad the ISA
        // fields must stay.
        for (const char byte : segments) {
            input += byte == ' ' ? '~' : byte;
        }
        EXPECT_EQ(parser.Feed(input + "~"), 0);
        return log_;
    }

    int StartInterchange(EdiSegment&) override { return 0; }
    int EndInterchange(EdiSegment&) override { return 0; }
    int StartFunctionalGroup(EdiSegment&) override { return 0; }
    int EndFunctionalGroup(EdiSegment&) override { return 0; }
    int StartTransaction(EdiSegment&) override { return 0; }
    // The trailer is logged like other segments, so a row shows SE where the schema has a place
    // for it and ?SE where it has none.
    int EndTransaction(EdiSegment& trailer) override { return Segment(trailer); }
    int StartLoop(std::string_view name) override { return Add("<" + std::string(name)); }
    int EndLoop() override { return Add(">"); }
    int Segment(EdiSegment& segment) override {
        // With a definition bound, GetTag gives the name from the schema: NM1*87 appears as B for
        // the entry B:NM1=87. Findings keep the tag, as in !12=NM1.
        const std::string name(segment.GetTag());
        return Add(segment.Definition() == nullptr ? "?" + name : name);
    }
    // Hands out the same schema for whatever transaction is asked, so a second ST within a row is
    // matched against it too.
    int ResolveSchema(const EdiStandard&, std::string_view,
                      std::shared_ptr<const SchemaTransactionSet>& schema) override {
        schema = schema_;
        return 0;
    }
    // Answers 0 even for a logged finding, so the parser goes on and one row can show several.
    int Report(const ValidationWarning& warning) override {
        // The trailers of these tests count nothing.
        return warning.code < 10 ? 0
                                 : Add("!" + std::to_string(warning.code) + "=" +
                                       std::string(warning.segmentTag));
    }

private:
    int Add(const std::string& event) {
        log_ += (log_.empty() ? "" : " ") + event;
        return 0;
    }

    std::shared_ptr<const SchemaTransactionSet> schema_;
    std::string log_;
};

}  // namespace

TEST(SchemaCursorTest, FollowsTheSchema) {
    // In a schema, braces hold a loop, parentheses a choice, [2,3] the least and greatest number
    // of occurrences, and A:NM1=85@10 is named A, has the tag NM1, the value 85 and the position
    // 10. A surplus segment is still handed on: four REF for REF[0,2] give one !32 after the
    // third. For a loop the !32 stands inside the surplus pass, before its segment. A required
    // loop or choice that is absent gives !31 with its first tag, while one that came too few
    // times gives !33.
    static constexpr struct {
        const char* schema;
        const char* segments;
        const char* events;
    } kCases[] = {
        // Loops
        {"ST BEG L[0,9]{N1 N3?} SE", "BEG N1 N3 N1 SE", "BEG <L N1 N3 > <L N1 > SE"},
        {"ST L[0,9]{N1 N3 N4?} SE", "N1 N1 N3 SE", "<L N1 !30=N3 > <L N1 N3 > SE"},
        {"ST L[0,2]{N1} SE", "N1 N1 N1 N1 SE", "<L N1 > <L N1 > <L !32=N1 N1 > <L N1 > SE"},
        {"ST L[0,9]{N1[1,3] N3?} SE", "N1 N1 N1 N1 SE", "<L N1 N1 N1 > <L N1 > SE"},
        {"ST A[0,9]{HL B[0,9]{N1 N3?} C[0,9]{LIN}} SE", "HL N1 N1 LIN HL N1 SE",
         "<A HL <B N1 > <B N1 > <C LIN > > <A HL <B N1 > > SE"},
        {"ST L{N1} SE", "SE", "!31=N1 SE"},

        // A transaction set or loop that begins with a loop or choice
        {"L[0,9]{M{N1 N2?} N3?} SE", "N1 N2 N3 N1 SE", "<L <M N1 N2 > N3 > <L <M N1 > > SE"},
        {"ST L[0,9]{C(OBR|RXO) NTE?} SE", "OBR NTE RXO SE", "<L <C OBR > NTE > <L <C RXO > > SE"},
        {"ST E?{} N1 SE", "N1 SE", "N1 SE"},

        // Choices
        {"ST C(REF|DTM) N1 SE", "DTM N1 SE", "<C DTM > N1 SE"},
        {"ST C[0,2](REF|DTM) N1 SE", "DTM REF N1 SE", "<C DTM > <C REF > N1 SE"},
        {"ST C(REF|L{DTM N9}) N1 SE", "DTM N9 N1 SE", "<C <L DTM N9 > > N1 SE"},
        {"ST C(REF|DTM) N1 SE", "N1 SE", "!31=REF N1 SE"},
        {"ST C[0,2](REF[1,2]|DTM) N1 SE", "REF REF REF N1 SE", "<C REF REF > <C REF > N1 SE"},

        // Alternatives for one position, told apart by their values
        {"ST A:NM1=85@10 B:NM1=87@10 N3?@20 SE@30", "NM1*87 NM1*85 SE", "B A SE"},
        {"ST A[0,9]@10{A1:NM1=85@5 N3?@6} B[0,9]@10{B1:NM1=87@5 N3?@6} SE@20",
         "NM1*87 N3 NM1*85 SE", "<B B1 N3 > <A A1 > SE"},
        {"ST A:NM1=85@10 B:NM1=87@10 SE@30", "NM1*99 SE", "!12=NM1 A !12=NM1 SE"},
        {"ST L[0,9]@10{N1=ST@5 X:N1=SU?@6} SE@30", "N1*ST N1*SU N1*ST SE", "<L N1 X > <L N1 > SE"},

        // Occurrences
        {"ST REF[0,2] SE", "REF REF REF REF SE", "REF REF REF !32=REF REF SE"},
        {"ST REF[2,3] N1 SE", "REF REF N1 SE", "REF REF N1 SE"},
        {"ST REF[2,3] N1 SE", "REF N1 SE", "REF !33=REF N1 SE"},
        {"ST L[2,3]{N1} SE", "N1 SE", "<L N1 > !33=N1 SE"},

        // A full child leaves the segment to a later one, unless something required is between.
        {"ST A:UNS L[0,9]{NAD} B:UNS SE", "UNS UNS SE", "A B SE"},
        {"ST A{N1} B{X:N1} SE", "N1 N1 SE", "<A N1 > <B X > SE"},
        {"ST A:UNS NAD B:UNS SE", "UNS UNS NAD UNS SE", "A A !32=UNS NAD B SE"},
        {"ST A:NM1=85@10 B:NM1=87@10 C:NM1?@20 SE@30", "NM1*85 NM1*87 NM1*87 SE", "A B C SE"},

        // What the schema has no place for is reported, and changes nothing for the rest.
        {"ST BEG L[0,9]{PO1} SE?", "BEG PO1 ZZZ PO1 SE", "BEG <L PO1 !30=ZZZ ?ZZZ > <L PO1 > SE"},
        {"ST BEG", "BEG ZZZ SE", "BEG !30=ZZZ ?ZZZ ?SE"},
        {"ST BEG", "BEG SE", "BEG ?SE"},
        {"ST BEG REF", "BEG ZZZ SE", "BEG !30=ZZZ ?ZZZ !30=REF ?SE"},
        {"ST REF[0,1] SE", "REF REF ZZZ SE", "REF REF !32=REF !30=ZZZ ?ZZZ SE"},
        {"ST BEG SE?", "BEG SE*3*1 ST*850*2 BEG SE", "BEG SE BEG SE"},
        {"ST L{N1 N2} N3 SE", "N1 ZZ N3 SE", "<L N1 !30=ZZ ?ZZ !30=N2 > N3 SE"},
        {"ST N1 N3 SE", "N3 N1 SE", "!30=N1 N3 !30=N1 ?N1 SE"},
        {"ST BEG[0,1]- REF? SE", "BEG SE", "!30=BEG ?BEG SE"},
        {"ST REF? BEG[0,1]- SE", "BEG SE", "!30=BEG ?BEG SE"},
    };
    // NM1*99 fits neither 85 nor 87, so it is taken as the first alternative A, with finding 12
    // both before and after it in the log.
    for (const auto& c : kCases) {
        SCOPED_TRACE(std::string(c.schema) + " <- " + c.segments);
        EXPECT_EQ(CursorLog(c.schema).Parse(c.segments), c.events);
    }
}
