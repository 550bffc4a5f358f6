/*
 * Assembles records byte by byte: Put fills the tag, then the text, and its Step tells the caller
 * when to supply a definition or collect the record. TakeSegment hands the record over and clears
 * it, but keeps its length for KeepRecordLength. It must run before the next record's bytes are
 * put, or they would join the old text.
 */
#include "edi/engine/parser/EdiFixedTokenizer.h"

#include <utility>

#include "edi/engine/parser/HeaderLookahead.h"
#include "edi/schema/SchemaModel.h"
#include "runtime/text/TextHelpers.h"

void EdiFixedTokenizer::Reset() {
    ForgetRecord();
    lengthBefore_ = -1;
}

void EdiFixedTokenizer::ForgetRecord() {
    definition_ = nullptr;
    recordLength_ = -1;
    escapePending_ = false;
    tag_.clear();
    text_.clear();
}

void EdiFixedTokenizer::SetRecordDefinition(const SchemaSegment* definition) {
    definition_ = definition;
    recordLength_ = definition == nullptr ? -1 : definition->GetRecordLength();
}

void EdiFixedTokenizer::KeepRecordLength() {
    recordLength_ = lengthBefore_;
}

EdiFixedTokenizer::Step EdiFixedTokenizer::PutTagByte(char byte, bool literal) {
    if (!literal && IsBlankChar(byte)) {
        return Step::More;
    }
    tag_.push_back(byte);
    // Cleared before the length test, so a mark as long as a tag is not reported as one.
    if (tag_ == kByteOrderMark) {
        tag_.clear();
    }
    return tag_.size() == tagLength_ ? Step::TagRead : Step::More;
}

EdiFixedTokenizer::Step EdiFixedTokenizer::Put(char byte) {
    const bool literal = std::exchange(escapePending_, false);
    if (!literal && (byte == '\r' || byte == '\n')) {
        // A line that is shorter than a tag is a record too: it would be lost otherwise.
        lengthBefore_ = recordLength_ = -1;
        // The line end behind a record that its length has closed arrives with an empty tag, and
        // yields no second record.
        return tag_.empty() ? Step::More : Step::SegmentRead;
    }
    if (tag_.empty() && IsFillerByte(byte)) {
        return Step::More;
    }
    // With no release character set, a NUL is one, as in every standard.
    if (byte == '\0' && !literal) {
        escapePending_ = true;
        return Step::More;
    }
    if (tag_.size() < tagLength_) {
        return PutTagByte(byte, literal);
    }
    text_.push_back(byte);
    // The length leaves out the tag: with tag length 3 and record length 77, the 80th byte kept
    // ends the record. At 0 or -1, Put waits for a line end.
    if (recordLength_ > 0 && text_.size() >= static_cast<std::size_t>(recordLength_)) {
        return Step::SegmentRead;
    }
    return definition_ == nullptr && text_.size() == 2 ? Step::VersionRead : Step::More;
}

bool EdiFixedTokenizer::Flush() {
    if (tag_.size() < tagLength_) {
        Reset();
        return false;
    }
    return true;
}

int EdiFixedTokenizer::TakeSegment(EdiSegment& segment) {
    segment.Reset(definition_);
    int code = segment.SetTag(tag_);
    if (code == 0) {
        code = segment.AddElement(text_);
    }
    lastRecord_.assign(tag_).append(text_);
    // Saved before ForgetRecord sets recordLength_ to -1.
    lengthBefore_ = recordLength_;
    ForgetRecord();
    return code;
}
