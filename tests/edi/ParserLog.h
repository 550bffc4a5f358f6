// A parser whose listener writes down every event and finding as one line of text.
#pragma once

#include <memory>
#include <string>

#include "edi/SegmentText.h"
#include "edi/engine/parser/EdiParser.h"
#include "edi/schema/SchemaModel.h"

// Is the listener and the report hook of the parser that it holds. The parser is built with
// references to this very object, so a log has to stay where it was made.
class ParserLog : public EdiParserListener, public ValidationReportHook {
public:
    explicit ParserLog(StandardId standard)
        : standard(MakeEdiStandard(standard)), parser(owner, *this, *this) {
        // The parameter hides the member of the same name, hence this->.
        this->standard->SetOwner(&owner);
        parser.SetStandard(this->standard.get());
    }

    // Feeds the pieces that `cut` gives lengths for, and finishes.
    template <class Cut>
    int Parse(std::string_view input, Cut cut) {
        int code = parser.BeginParse();
        while (code == 0 && !input.empty()) {
            // A length beyond the rest gives the rest. It must be at least 1: a piece of 0 bytes
            // leaves the input as it is, and the loop would not end.
            const std::string_view piece = input.substr(0, cut());
            input.remove_prefix(piece.size());
            code = parser.Feed(piece);
        }
        // Finish is called only when the pieces were accepted, so the first failure is the code
        // that is kept.
        code = code == 0 ? parser.Finish() : code;
        log += "code " + std::to_string(code) + " after " +
               std::to_string(parser.BytesParsed(false)) + "\n";
        return code;
    }
    int Parse(std::string_view input) {
        return Parse(input, [] { return std::string_view::npos; });
    }

    int StartInterchange(EdiSegment& s) override { return Add("StartInterchange ", &s); }
    int EndInterchange(EdiSegment& s) override { return Add("EndInterchange ", &s); }
    int StartFunctionalGroup(EdiSegment& s) override { return Add("StartFunctionalGroup ", &s); }
    int EndFunctionalGroup(EdiSegment& s) override { return Add("EndFunctionalGroup ", &s); }
    int StartTransaction(EdiSegment& s) override { return Add("StartTransaction ", &s); }
    int EndTransaction(EdiSegment& s) override { return Add("EndTransaction ", &s); }
    int StartLoop(std::string_view name) override { return Add("StartLoop " + std::string(name)); }
    int EndLoop() override { return Add("EndLoop"); }
    int Segment(EdiSegment& s) override { return Add("", &s); }
    int ResolveSchema(const EdiStandard& from, std::string_view type,
                      std::shared_ptr<const SchemaTransactionSet>& found) override {
        // Null unless the test has set a schema; the log line tells which type and version the
        // parser asked for.
        found = schema;
        return Add("ResolveSchema " + std::string(type) + " " + from.GetVersion().Data());
    }
    int Report(const ValidationWarning& w) override {
        // Kept apart from the log, so findings do not show where among the events they came up.
        findings += std::to_string(w.code) + "@" + std::string(w.segmentTag) + ": " +
                    std::string(w.text) + "\n";
        return 0;
    }

    ObjectBase owner;
    std::unique_ptr<EdiStandard> standard;
    std::shared_ptr<const SchemaTransactionSet> schema;
    // Declared after owner and standard, so it is destroyed before them.
    EdiParser parser;
    std::string log;
    std::string findings;
    // Adds the bytes parsed, the number and the text of each segment.
    bool detailed = false;

private:
    int Add(const std::string& event, const EdiSegment* segment = nullptr) {
        log += event + (segment == nullptr ? "" : ShowSegment(*segment));
        if (detailed && segment != nullptr) {
            log += " #" + std::to_string(segment->Number()) + " at " +
                   std::to_string(parser.BytesParsed(false)) + "/" +
                   std::to_string(parser.BytesParsed(true)) + " {" + parser.FullSegment() + "}";
        }
        log += "\n";
        return 0;
    }
};
