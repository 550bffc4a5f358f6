// The objects in EDIFACT packages: bytes that only their length ends.
#include <algorithm>

#include "edi/engine/parser/EdiParser.h"

namespace {

constexpr std::size_t kTagLength = 3;

std::size_t LineEndLength(std::string_view text) {
    return text.starts_with("\r\n") ? 2 : text.starts_with('\r') || text.starts_with('\n') ? 1 : 0;
}

}  // namespace

// Whether a segment that protects the object comes before it.
HeaderLookahead::Answer EdiParser::LookForProtection(std::string_view text) const {
    using Answer = HeaderLookahead::Answer;
    constexpr std::size_t kLongest = 16;  // with line ends or blanks before it
    const std::string_view start = text.substr(0, kLongest);
    const std::string_view next = SkipFiller(start);
    if (next.size() <= kTagLength) {
        return text.size() < kLongest ? Answer::NeedsMore : Answer::No;
    }
    // Blanks of just its length are the object, and the segment protects what it ends.
    if (start.front() == ' ' && start.size() - next.size() == package_.ObjectLength()) {
        return Answer::No;
    }
    return EdifactPackage::OpensProtection(next.substr(0, kTagLength)) &&
                   next[kTagLength] == scanner_.Delimiters().elementSeparator
               ? Answer::Segment
               : Answer::No;
}

int EdiParser::MeetObject(std::string_view block, bool isLast, std::size_t& used) {
    const HeaderLookahead::Answer answer = LookForProtection(block);
    if (answer == HeaderLookahead::Answer::NeedsMore && !isLast) {
        held_ = block;
        used = block.size();
    } else if (answer == HeaderLookahead::Answer::Segment) {
        reading_ = Reading::Scanner;
    } else {
        package_.BeginObject();
    }
    return 0;
}

int EdiParser::ReadObject(std::string_view block, std::size_t& used) {
    const std::size_t left = package_.ObjectLength() - raw_.size();
    used = std::min(left, block.size());
    // One that begins with a line end waits for what follows.
    const bool isDone = used == left && LineEndLength(raw_.empty() ? block : raw_) == 0;
    RETURN_IF_ERROR(TakeBytes(block.substr(0, used), isDone));
    return isDone ? FinishReadObject(0) : 0;
}

// Where every segment has a line of its own, the line end behind the UNO is no part of the object.
// What stands behind the object tells which it is. NeedsMore while that is too short.
HeaderLookahead::Answer EdiParser::LookBehindObject(std::string_view text,
                                                    std::size_t& skipped) const {
    using Answer = HeaderLookahead::Answer;
    const auto endsObject = [this](std::string_view behind) {
        const std::string_view tag = behind.substr(0, kTagLength);
        return tag == EdifactPackage::kTrailer || EdifactPackage::ProtectsObject(tag) ||
               standard_->Classify(tag) != Envelope::None;  // where the trailer is not there
    };
    const bool cutsLineEnd = raw_ == "\r" && text.starts_with('\n');
    const std::size_t longest = cutsLineEnd ? 2 : LineEndLength(raw_);
    if (text.size() < 2 * longest + kTagLength) {
        return Answer::NeedsMore;
    }
    // On its own line it is followed by the same line end. That comes first: blanks and line ends
    // that the object itself ends with would pass for filler. Of CR LF, the LF may be its own.
    for (std::size_t length = longest; length > 0; --length) {
        const std::string_view behind = text.substr(length);
        if (LineEndLength(behind) == length && behind.front() == raw_.front() &&
            endsObject(behind.substr(length))) {
            skipped = length;
            return Answer::Segment;
        }
    }
    for (const std::size_t length : {std::size_t{0}, longest}) {
        const std::string_view next = SkipFiller(text.substr(std::min(length, text.size())));
        if (next.size() < kTagLength) {
            return Answer::NeedsMore;
        }
        if (endsObject(next)) {
            skipped = length;
            return Answer::Segment;
        }
    }
    skipped = 0;
    return Answer::Segment;
}

// The object has its bytes, and begins with a line end.
int EdiParser::MeetObjectEnd(std::string_view block, bool isLast, std::size_t& used) {
    std::size_t skipped = 0;
    if (LookBehindObject(block, skipped) == HeaderLookahead::Answer::NeedsMore && !isLast) {
        held_ = block;
        used = block.size();
        return 0;
    }
    used = skipped;
    RETURN_IF_ERROR(TakeBytes(block.substr(0, used), true));
    return FinishReadObject(skipped);
}

int EdiParser::FinishReadObject(std::size_t skipped) {
    reading_ = Reading::Scanner;
    atSegmentStart_ = true;
    segment_.Reset();
    segment_.SetDelimiters(scanner_.Delimiters());
    RETURN_IF_ERROR(segment_.SetTag(EdifactPackage::kObject));
    RETURN_IF_ERROR(segment_.AddElement(std::string_view(raw_).substr(skipped)));
    return FinishObject();
}

// No count and no schema has it: it is no segment to them.
int EdiParser::FinishObject() {
    segment_.SetNumber(static_cast<int>(envelope_.segmentNumber));
    package_.Pass(segment_);
    RETURN_IF_ERROR(listener_.Segment(segment_));
    raw_.clear();
    EndUnit();
    return 0;
}
