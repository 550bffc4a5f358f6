// Puts the segments of an XML or JSON document of EDI together.
//
// The reader of a document says what opens and closes; the builder makes headers, segments and the
// trailers that documents leave out, counts, and decides what is a repetition and what a composite.
// At most one segment is complete after each end tag or closing bracket: take it before the next.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "edi/engine/segments/EdiSegment.h"
#include "edi/engine/standards/EdiStandard.h"

class EdiFormStandard;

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

    // The name is the tag of a segment or trailer, or that of a part.
    [[nodiscard]] int Open(Scope scope, std::string_view name = {});
    [[nodiscard]] int Close();
    // What was taken for a segment is a loop.
    void TurnIntoLoop() { scopes_.back() = Scope::Neutral; }

    // --- Of the open segment or part ---
    void SetTag(std::string_view tag) { tag_.assign(tag); }
    void AddText(std::string_view text);
    void MarkComposite() { parts_[openParts_.back()].isComposite = true; }
    // It is no repetition of the element before it, in spite of its name.
    void MarkSeparate() { parts_[openParts_.back()].isSeparate = true; }

    bool HasSegment() const { return hasSegment_; }
    // Exchanges the complete segment for one to be reused.
    void TakeSegment(EdiSegment& segment);

    // A document that is not understood: 1014.
    [[nodiscard]] int FailUnknown() const;
    [[nodiscard]] int FailTooDeep() const;

private:
    struct Level {
        Scope scope;
        bool hasHeader = false;
    };
    // One open element of a segment with all inside it, in document order.
    struct Part {
        std::size_t name;  // where it lies in texts_
        std::size_t nameLength;
        std::size_t text;
        std::size_t textLength = 0;
        std::size_t depth;
        int children = 0;
        bool isComposite = false;
        bool isSeparate = false;
    };

    std::string_view NameOf(const Part& part) const {
        return std::string_view(texts_).substr(part.name, part.nameLength);
    }
    std::string_view ValueOf(std::size_t index) const;
    bool IsComposite(std::size_t index) const;
    std::size_t NextSibling(std::size_t index) const;

    int OpenLevel(Scope scope);
    int CloseLevel();
    void OpenPart(std::string_view name);
    int ClosePart();
    int AddElement();
    int AddComponents();
    int FinishHeader();
    int FinishSegment();
    int PadHeader();
    int BuildTrailer(Scope scope);

    EdiFormStandard& standard_;
    const bool keepTrailers_;
    std::vector<Scope> scopes_;
    std::vector<Level> levels_;  // interchange, group, transaction

    std::vector<Part> parts_;
    std::vector<std::size_t> openParts_;
    std::string texts_;

    EdiSegment segment_;
    bool hasSegment_ = false;
    std::string tag_;
    std::string firstName_;  // of the elements of the segment
    std::string lastName_;
    bool lastWasComposite_ = false;

    EdiSegment headers_[3];  // by Envelope
    EdiSegment trailer_;     // a copy from the data, without a tag when there is none
    int groups_ = 0;
    int transactions_ = 0;
    int segments_ = 0;
};
