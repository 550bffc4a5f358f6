// Cuts records without delimiters: a tag of fixed length, then the record's text as one value. A
// record ends where its definition says, or at its line's end.
#pragma once

#include <string>
#include <string_view>

#include "edi/engine/segments/EdiSegment.h"

class EdiFixedTokenizer {
public:
    enum class Step {
        More,
        TagRead,      // now SetRecordDefinition, when the record has one
        VersionRead,  // the two bytes behind the tag, of a record without definition
        SegmentRead,
    };

    void SetTagLength(int length) { tagLength_ = static_cast<std::size_t>(length); }
    // For the record in progress. Without a length it ends with the line.
    void SetRecordDefinition(const SchemaSegment* definition);
    // For a record in progress that has no definition. Where no line end stands before it, none
    // will end it either, and it is as long as the one before.
    void KeepRecordLength();
    // Forgets all that was read.
    void Reset();

    Step Put(char byte);
    // False when only a part of a tag was read.
    bool Flush();

    std::string_view Tag() const { return tag_; }
    std::string_view Text() const { return text_; }
    // Hands over the record that was read.
    [[nodiscard]] int TakeSegment(EdiSegment& segment);
    // The record that was handed over last, with its tag.
    std::string_view LastRecord() const { return lastRecord_; }

private:
    void ForgetRecord();
    Step PutTagByte(char byte, bool literal);

    std::size_t tagLength_ = 3;
    const SchemaSegment* definition_ = nullptr;
    int recordLength_ = -1;
    int lengthBefore_ = -1;  // of the record before; -1 behind a line end
    bool escapePending_ = false;
    std::string tag_;
    std::string text_;
    std::string lastRecord_;
};
