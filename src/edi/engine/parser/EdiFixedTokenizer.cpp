#include "edi/engine/parser/EdiFixedTokenizer.h"

#include "edi/engine/standards/EdiStandard.h"
#include "edi/schema/SchemaModel.h"
#include "runtime/text/TextHelpers.h"

void EdiFixedTokenizer::Reset() {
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

EdiFixedTokenizer::Step EdiFixedTokenizer::Put(char byte) {
    const bool inTag = tag_.size() < tagLength_;
    // With no release character set, a NUL is one, as in every standard.
    if (byte == '\0' && !escapePending_) {
        escapePending_ = true;
        return Step::More;
    }
    const bool literal = escapePending_;
    escapePending_ = false;
    if (inTag) {
        if (!literal && IsBlankChar(byte)) {
            if (byte == '\r' || byte == '\n') {
                tag_.clear();
            }
            return Step::More;
        }
        tag_.push_back(byte);
        if (tag_ == kByteOrderMark) {
            tag_.clear();
        }
        return tag_.size() == tagLength_ ? Step::TagRead : Step::More;
    }
    if (!literal && (byte == '\r' || byte == '\n')) {
        return Step::SegmentRead;
    }
    text_.push_back(byte);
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
    Reset();
    return code;
}
