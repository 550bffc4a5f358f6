// Cuts bytes into segments one byte at a time, the plain way. It reads what the scanner of the
// parser (EdiSegmentScanner) does not: segments whose definition is known before their elements
// are read, which are the headers and trailers of the envelope, and those that hold binary data. In
// the tests it also says what the scanner must answer for any input.
#pragma once

#include <string>
#include <string_view>

#include "edi/engine/segments/EdiDelimiters.h"
#include "edi/engine/segments/EdiEscapes.h"
#include "edi/engine/segments/EdiSegment.h"

class EdiTokenizer {
public:
    enum class Step { More, TagRead, SegmentRead };

    // The owner gets the texts of errors.
    void SetOwner(ObjectBase* owner) { segment_.SetOwner(owner); }
    void SetDelimiters(const EdiDelimiters& delimiters);
    // Forgets a segment in progress.
    void Reset();

    // After TagRead the caller may bind the segment to its definition. A tag that ends with its
    // segment gives SegmentRead alone.
    [[nodiscard]] int Put(char byte, Step& step);
    // The same for the bytes of a text, up to the first that gives another step or a failure.
    [[nodiscard]] int PutText(std::string_view text, std::size_t& used, Step& step);
    // Ends a segment without terminator, and its last value; false for a bare tag.
    [[nodiscard]] int Flush(bool& hasSegment);
    // Starts behind a tag that somebody else has read.
    [[nodiscard]] int StartSegment(std::string_view tag, const SchemaSegment* definition);
    // Of the segment that was started: the element at this position, from 1, is as long as the one
    // before it says, and no byte in it is a delimiter. 0 for none.
    void ExpectBinary(int position) { binaryPosition_ = position; }

    EdiSegment& Segment() { return segment_; }

    // Reads a text that is one header segment of a known definition; only the delimiters end it.
    [[nodiscard]] static int ReadHeader(std::string_view text, const EdiDelimiters& delimiters,
                                        const SchemaSegment* definition, EdiSegment& segment);

private:
    enum class State { Tag, Element, Component, SubComponent };

    bool IsHl7() const { return delimiters_.escapeStyle == EscapeStyle::Hl7; }
    std::size_t TakePlainBytes(std::string_view text);
    std::size_t TakeBinary(std::string_view text);
    std::size_t BinaryLength() const;
    int PutTagByte(char byte, Step& step);
    int PutDataByte(char byte, Step& step);
    int CloseElement(bool atComponentSeparator);
    int CloseComponent(char byte);
    int CloseSubComponent(char byte);
    int AddFirstComponent();
    bool SplitsComponents() const;
    const SchemaElement* ElementDefinition() const;
    void AddToToken(std::string_view bytes);
    std::string_view TakeToken();

    EdiDelimiters delimiters_;
    std::uint64_t delimiterBits_ = ~std::uint64_t{0};  // a byte without its bit is no delimiter
    State state_ = State::Tag;
    int componentIndex_ = 0;  // of the component in progress
    EscapeTracker escape_;
    std::string token_;  // as read, escapes included, in its first bytes
    std::size_t tokenLength_ = 0;
    bool hasEscapes_ = false;
    int binaryPosition_ = 0;
    std::size_t binaryLeft_ = 0;  // bytes of the binary element in progress
    EdiSegment segment_;
};
