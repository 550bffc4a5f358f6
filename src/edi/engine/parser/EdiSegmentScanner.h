// Cuts whole blocks of bytes into segments: the fast path of the parser, for every segment that has
// no definition before its elements are read.
//
// Each state of the plain tokenizer has a table of what a byte does in it, made by asking the
// delimiter set about all 256 bytes, so both read any input alike. Bytes without meaning are
// skipped; the others open or close parts, whose offsets count from the first byte of the segment's
// text. The text itself is copied once, when the segment is complete. State survives the end of a
// block at any byte.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "edi/engine/segments/EdiDelimiters.h"
#include "edi/engine/segments/EdiEscapes.h"
#include "edi/engine/segments/EdiSegment.h"

class EdiSegmentScanner {
public:
    enum class Step {
        More,
        TagRead,  // one of the tags to stop at
        SegmentRead,
        BareTagRead,  // a segment that is only a tag: it has one empty element
    };

    // Whether A&B is one component with two parts, also where no other component shows that.
    bool splitPlainValues = false;

    // Rebuilds the tables when the set is another one.
    void SetDelimiters(const EdiDelimiters& delimiters);
    const EdiDelimiters& Delimiters() const { return delimiters_; }
    // None of them is empty. The texts are borrowed.
    void SetStopTags(std::vector<std::string_view> tags);
    // Forgets a segment in progress.
    void Reset();

    // Reads on in the block, up to a tag to stop at, the end of a segment or the end of the block;
    // `used` says how many bytes were read. `textLength` is the length of the segment's text before
    // the block.
    [[nodiscard]] int Scan(std::string_view block, std::size_t textLength, std::size_t& used,
                           Step& step);
    // Ends a segment without terminator, and its last value; More when none was begun.
    Step Flush(std::size_t textLength);
    // The tag behind TagRead and BareTagRead.
    std::string_view Tag() const { return tag_; }
    // Where it begins in the segment's text.
    std::size_t TagOffset() const { return tagOffset_; }
    // Whether a value of the segment that was read has a release character.
    bool HasEscapes() const { return escapesEnd_ != 0; }
    // Hands over the segment that was read, given its text.
    [[nodiscard]] int TakeSegment(std::string_view text, EdiSegment& segment);

private:
    using Part = EdiSegment::Part;
    enum State : std::uint8_t { kInTag, kInElement, kInComponent, kInSubComponent };

    static std::uint16_t TagAction(const EdiDelimiters& delimiters, char byte);
    static std::uint16_t DataAction(const EdiDelimiters& delimiters, State state, char byte);
    std::size_t ScanTag(std::string_view block, std::size_t textLength, Step& step);
    std::size_t TakePlainTag(std::string_view block, std::size_t textLength);
    std::size_t ScanData(std::string_view block, std::size_t textLength, Step& step);
    std::size_t SkipEscape(std::string_view block, std::size_t at);
    void EndTag(std::size_t offset, bool isBare);
    bool IsStopTag(std::string_view tag) const {
        return std::ranges::find(stopTags_, tag) != stopTags_.end();
    }
    void ClosePart(std::uint16_t action, std::size_t offset);
    void OpenElement(std::size_t offset) {
        starts_.push_back(static_cast<std::uint32_t>(parts_.size()));
        parts_.push_back({offset, 0, EdiSegment::kElement});
        tokenStart_ = offset;
    }
    void SplitFirstComponents(std::string_view text);

    EdiDelimiters delimiters_;
    bool hasTables_ = false;
    std::array<std::array<std::uint16_t, 256>, 4> actions_{};
    std::vector<std::string_view> stopTags_;
    std::array<bool, 256> beginsStopTag_{};

    State state_ = kInTag;
    EscapeTracker escape_;
    bool tagHasEscapes_ = false;
    std::size_t escapesBegin_ = 0;  // the parts among which those with escapes are
    std::size_t escapesEnd_ = 0;
    bool hasSubComponentBytes_ = false;  // in a value that might become a first component
    bool tagIsContiguous_ = true;
    std::string tag_;
    std::size_t tagOffset_ = 0;
    std::size_t tagLength_ = 0;
    std::size_t tokenStart_ = 0;
    std::vector<Part> parts_;
    std::vector<std::uint32_t> starts_;
};
