// Puts the segments of an XML or JSON document of EDI together.
//
// The reader of a document says what opens and closes; the builder makes headers, segments and the
// trailers that documents leave out, and counts. What holds data and has no place in EDI ends with
// 1014.
// At most one segment is complete after each end tag or closing bracket: take it before the next.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "edi/engine/segments/EdiSegment.h"
#include "edi/engine/standards/EdiStandard.h"
#include "edi/translate/FormElements.h"
#include "runtime/text/TextHelpers.h"

class EdiFormStandard;

// What documents call that which has no place inside a segment.
inline bool IsStructureType(std::string_view type) {
    return EqualsNoCase(type, "Segment") || EqualsNoCase(type, "Loop") ||
           EqualsNoCase(type, "TransactionSet");
}

class EdiFormBuilder {
public:
    static constexpr std::size_t kMaxDepth = 256;

    enum class Scope : std::uint8_t {
        None,  // outside the document
        Interchange,
        Group,
        Transaction,
        Neutral,  // loops, and what only wraps others
        Ignored,
        Header,  // the elements of the header of the level around it
        Segment,
        Trailer,  // a copy from the data
        Part,     // an element, a component or a sub-component
    };

    // The trailers of the data count only when they carry more than numbers, or when asked for.
    EdiFormBuilder(EdiFormStandard& standard, bool keepTrailers);

    void Reset();

    Scope Current() const { return scopes_.empty() ? Scope::None : scopes_.back(); }
    bool IsFull() const { return scopes_.size() >= kMaxDepth; }
    bool IsInSegment() const { return Current() >= Scope::Header; }
    // Whether the innermost level still waits for its header.
    bool NeedsHeader() const { return !levels_.empty() && !levels_.back().hasHeader; }

    Scope CurrentLevel() const { return levels_.empty() ? Scope::None : levels_.back().scope; }

    // The name is the tag of a segment or trailer, or that of a part.
    [[nodiscard]] int Open(Scope scope, std::string_view name = {});
    [[nodiscard]] int Close();
    // What was taken for a segment is a loop.
    void TurnIntoLoop() { scopes_.back() = Scope::Neutral; }

    // --- Of the open segment or part ---
    bool HasTag() const { return !tag_.empty(); }
    void SetTag(std::string_view tag) { tag_.assign(tag); }
    FormElements& Elements() { return elements_; }
    // Whether the open part is the one that X12 reads by its length.
    bool IsBinaryOpen() const;
    // Outside parts only blanks are understood.
    [[nodiscard]] int AddText(std::string_view text);

    bool HasSegment() const { return hasSegment_; }
    // Exchanges the complete segment for one to be reused.
    void TakeSegment(EdiSegment& segment);

    // Moves the elements of the segment that was read last to where the definition has their names.
    [[nodiscard]] int PlaceElements(EdiSegment& segment, const SchemaSegment* definition);

    // A document that is not understood: 1014.
    [[nodiscard]] int FailUnknown() const;
    [[nodiscard]] int FailTooDeep() const;

private:
    struct Level {
        Scope scope;
        bool hasHeader = false;
    };

    int OpenLevel(Scope scope);
    int CloseLevel();
    int FinishHeader();
    int FinishSegment();
    int KeepTrailer();
    int BuildSegment();
    void ClearElements();
    Envelope TrailerOf(Scope level) const;
    int PadHeader();
    int BuildTrailer(Scope scope);

    EdiFormStandard& standard_;
    const bool keepTrailers_;
    std::vector<Scope> scopes_;
    std::vector<Level> levels_;  // interchange, group, transaction

    FormElements elements_;                    // of the open segment, or of the last one
    const SchemaSegment* placedBy_ = nullptr;  // the definition that they were last placed by
    bool hasGaps_ = false;                     // which moved some

    EdiSegment segment_;
    bool hasSegment_ = false;
    std::string tag_;

    EdiSegment headers_[3];  // by Envelope
    EdiSegment trailer_;     // a copy from the data, without a tag when there is none
    int groups_ = 0;
    int transactions_ = 0;
    int segments_ = 0;
};
