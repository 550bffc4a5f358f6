// Follows one transaction through its schema: which position of which loop the next segment is
// expected at. Each segment moves it forward, over optional positions, out of finished loops and
// into those whose first segment arrives.
//
// The schema is borrowed; the parser holds it while the transaction is open.
#pragma once

#include <string_view>
#include <vector>

class EdiParserListener;
class EdiSegment;
class EdiStandard;
class SchemaNode;
class SchemaSegment;
class SchemaTransactionSet;
class ValidationReportHook;

// What the cursor needs to tell others while it matches a segment.
struct MatchContext {
    EdiParserListener* listener = nullptr;  // hears of loops
    ValidationReportHook* hook = nullptr;   // none: nothing is validated
    int segmentNumber = 0;                  // the number that the segment is about to get
    bool checkStructure = true;             // records of fixed length are checked later
    bool isRecord = false;                  // such a record in its XML or JSON form
    std::string_view trailerTag = {};       // that ends the open transaction; empty for none
    bool reportsUnplaced = false;           // segments that the rest of the schema does not have
    EdiStandard* form = nullptr;  // XML or JSON input, whose elements a definition may move
};

class SchemaCursor {
public:
    // One level: the transaction set, or a loop or choice that was entered.
    struct Frame {
        const SchemaNode* node;
        int index = 0;       // current child
        unsigned count = 0;  // occurrences matched at the current child
    };

    void Start(const SchemaTransactionSet& schema);
    void Clear() { frames_.clear(); }
    // False without schema, and behind a trailer that the schema does not have.
    bool IsActive() const { return !frames_.empty(); }

    // The child that the last segment matched; null when there is none.
    const SchemaNode* CurrentChild() const;
    int CurrentCount() const;

    // Steps past the schema's own transaction header when its first child is that segment, and
    // binds the segment to it when it has no definition.
    void PassHeader(EdiSegment& header);
    // Finds the segment's place and binds it; a segment without place stays unbound, and changes
    // nothing for those behind it. `findings` is the number of structure findings, -1 when not
    // checked.
    [[nodiscard]] int Match(EdiSegment& segment, const MatchContext& context, int& findings);
    // Leaves the loops that the end of a transaction leaves open.
    [[nodiscard]] int CloseLoops(const MatchContext& context);
    // For a transaction without trailer: walks to the end of the schema, past all that is missing.
    [[nodiscard]] int Finish(const MatchContext& context);

private:
    struct Sought;

    int FindPlace(Sought& sought) const;
    int FindLaterPlace(Sought& sought, const MatchContext& context, int& place);
    int EnterLoops(const Sought& sought, const MatchContext& context);
    int BindToCurrent(Sought& sought, const MatchContext& context, int& findings);
    int ReportLeaving(const MatchContext& context, std::string_view arrivedTag) const;
    bool HasLaterPlace(const Sought& sought) const;
    int PassChild(const MatchContext& context, std::string_view arrivedTag);
    bool Advance();

    std::vector<Frame> frames_;
    std::vector<Frame> passed_;  // for its memory
};
