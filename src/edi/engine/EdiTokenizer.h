// Cuts bytes into segments one byte at a time, the plain way. It reads what the scanner of the
// parser (EdiSegmentScanner) does not: segments whose definition is known before their elements
// are read, which are the headers and trailers of the envelope. In the tests it also says what the
// scanner must answer for any input.
#pragma once

#include <string>
#include <string_view>

#include "edi/engine/EdiDelimiters.h"
#include "edi/engine/EdiSegment.h"

class EdiTokenizer {
public:
    enum class Step { More, TagRead, SegmentRead };

    void SetDelimiters(const EdiDelimiters& delimiters) { delimiters_ = delimiters; }
    const EdiDelimiters& Delimiters() const { return delimiters_; }
    // Forgets a segment in progress.
    void Reset();

    // Feeds one byte. After TagRead the caller may bind the segment to its definition, and the
    // next byte goes on with the elements. After SegmentRead the segment is complete until the next
    // byte. A tag that ends with its segment gives SegmentRead alone.
    [[nodiscard]] int Put(char byte, EdiSegment& segment, Step& step);
    // Goes on behind a tag that somebody else has read. `ended` is the byte that ended it.
    [[nodiscard]] int ResumeAfterTag(std::string_view tag, const SchemaSegment* definition,
                                     char ended, EdiSegment& segment, Step& step);
    // Ends a segment without terminator, closing its last value; a bare tag gives More.
    [[nodiscard]] int Flush(EdiSegment& segment, Step& step);

    // Reads a text that is one header segment of a known definition.
    [[nodiscard]] static int ReadHeader(std::string_view text, const EdiDelimiters& delimiters,
                                        const SchemaSegment* definition, EdiSegment& segment);

private:
    enum class State { Tag, Element, Component, SubComponent };

    int PutTagByte(char byte, EdiSegment& segment, Step& step);
    int EndValue(char byte, EdiSegment& segment);
    int EndComponent(char byte, EdiSegment& segment);
    int AddFirstComponent(const SchemaElement* definition, EdiSegment& segment);
    bool SplitsComponent(char byte, const EdiSegment& segment) const;

    EdiDelimiters delimiters_;
    State state_ = State::Tag;
    bool escapePending_ = false;
    std::string token_;
};
