// Tells whether the bytes ahead begin a header that brings its own delimiters: ISA, UNA and UNB,
// STX, and every header of HL7. The delimiters in force cannot tell, since the header may have
// others; so this is asked before a tokenizer sees the bytes.
#pragma once

#include <array>
#include <cstddef>
#include <string_view>

#include "edi/engine/standards/EdiStandard.h"

// What transports, padding and the joining of files leave between documents: these bytes, and byte
// order marks.
constexpr bool IsFillerByte(char byte) {
    return static_cast<unsigned char>(byte) <= ' ';
}
std::string_view SkipFiller(std::string_view text);

constexpr bool IsLineEnd(char byte) {
    return byte == '\r' || byte == '\n';
}

class HeaderLookahead {
public:
    enum class Place {
        SegmentStart,
        InputStart,  // of a block that may also go on within a segment
        LineFeed,    // inside a segment of HL7, where only CR ends one otherwise
    };
    enum class Answer {
        No,
        Header,
        Segment,  // any other, behind a line feed that stands for the CR
        NeedsMore,
    };

    void SetStandard(const EdiStandard& standard);
    void SetDelimiters(const EdiDelimiters& delimiters) { delimiters_ = delimiters; }

    // False for the first byte of nearly every other segment.
    bool MayBeginWith(char byte) const { return mayBegin_[static_cast<unsigned char>(byte)]; }
    // The same for the first byte of a segment, behind the line ends before it. Counts these as
    // filler.
    bool MayBeginSegment(std::string_view text, std::size_t& filler) const {
        while (filler < text.size() && IsLineEnd(text[filler])) {
            ++filler;
        }
        return filler == text.size() || MayBeginWith(text[filler]);
    }
    // Whether the text, of up to three bytes, is the beginning of such a header's tag.
    bool BeginsTag(std::string_view text) const;
    // `filler` is the length of the filler that the text begins with. It comes in as what is known
    // of it, so that asking again with a longer text does not read it again.
    Answer Ask(std::string_view text, Place place, std::size_t& filler) const;

private:
    Answer AskForHeader(std::string_view text, Place place) const;
    Answer AskBehindTag(std::string_view text, Place place) const;
    Answer AskForSegment(std::string_view text) const;

    std::array<std::string_view, 3> tags_;
    std::array<bool, 256> mayBegin_{};
    bool isHl7_ = false;
    EdiDelimiters delimiters_;
};
