// Cuts whole blocks of bytes into segments: the fast path of the parser, for every segment that has
// no definition before its elements are read.
//
// Each state of the plain tokenizer has a table of what a byte does in it, made by asking the
// delimiter set about all 256 bytes, so both read any input alike. Bytes without meaning are
// skipped; the others add or close parts, whose offsets count from the first byte of the segment's
// text. State survives the end of a block at any byte.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "edi/engine/EdiDelimiters.h"
#include "edi/engine/EdiSegment.h"

class EdiSegmentScanner {
public:
    enum class Step { More, TagRead, SegmentRead };

    // Rebuilds the tables.
    void SetDelimiters(const EdiDelimiters& delimiters);
    // Forgets a segment in progress.
    void Reset();

    // Reads on in the block and stops behind a tag or a segment's end, or at the end of the block;
    // `used` says how many bytes were read. The caller appends them to `text`, which holds every
    // byte since the last segment, before it does anything else.
    [[nodiscard]] int Scan(std::string_view block, std::size_t textLength, std::size_t& used,
                           Step& step);
    // The tag that was just read, and the byte that ended it. Valid after TagRead.
    std::string_view Tag() const { return tag_; }
    char TagEnd() const { return tagEnd_; }
    // Hands over the segment that was read, with its values cut from the text.
    [[nodiscard]] int TakeSegment(std::string_view text, EdiSegment& segment);
    // Ends a segment without terminator, closing its last value; false for a bare tag.
    bool Flush(std::size_t textLength);

private:
    EdiDelimiters delimiters_;
    std::array<std::array<std::uint8_t, 256>, 4> actions_{};
    std::string tag_;
    char tagEnd_ = 0;
};
