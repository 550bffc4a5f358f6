/*
 * Cuts segments by looking bytes up in a table that depends on the current state, and records each
 * value as a part with an offset, a length and a level. Scan reads the tag, then the data, and can
 * be resumed with the next block. TakeSegment then copies the text, puts NULs over the delimiters,
 * resolves escapes and resets the state. Until it or Reset has run, the finished segment stays in
 * place, so one of them has to come before the next segment is scanned.
 */
#include "edi/engine/parser/EdiSegmentScanner.h"

#include <algorithm>
#include <utility>

#include "edi/schema/SchemaModel.h"
#include "runtime/text/TextHelpers.h"

namespace {

// What a byte does; 0 for a byte without meaning.
constexpr std::uint16_t kNextState = 0x0003;  // the state behind it
constexpr std::uint16_t kClose = 0x0004;      // ends the value in progress
constexpr std::uint16_t kComposite = 0x0008;  // which is the first component of a composite
constexpr std::uint16_t kSplit = 0x0010;      // and the first sub-component of its component
// An element separator behind a plain element gives 0x0025: this flag, kClose and the next state
// kInElement, which is 1.
constexpr std::uint16_t kAddElement = 0x0020;
constexpr std::uint16_t kAddRepetition = 0x0040;
constexpr std::uint16_t kEndSegment = 0x0080;
constexpr std::uint16_t kEscape = 0x0100;
constexpr std::uint16_t kSkip = 0x0200;     // a blank in a tag
constexpr std::uint16_t kEndLine = 0x0400;  // ends a bare tag, and is skipped without one
constexpr std::uint16_t kNote = 0x0800;     // text, unless the element turns out to be composite

}  // namespace

void EdiSegmentScanner::SetDelimiters(const EdiDelimiters& delimiters) {
    if (hasTables_ && delimiters == delimiters_) {
        return;  // as in one HL7 message after the other
    }
    hasTables_ = true;
    delimiters_ = delimiters;
    for (int value = 0; value < 256; ++value) {
        // Where char is signed, the upper half becomes negative here; lookups cast to unsigned
        // char and so reach the same index.
        const char byte = static_cast<char>(value);
        actions_[kInTag][value] = TagAction(delimiters, byte);
        for (const State state : {kInElement, kInComponent, kInSubComponent}) {
            actions_[state][value] = DataAction(delimiters, state, byte);
        }
    }
}

// The order of the tests decides. A blank that is also the tag's end closes the tag instead of
// being skipped. A line end that is the segment terminator gets kEndLine, as it may end a bare tag
// or merely follow the segment before; ScanTag tells these apart by whether a tag has begun.
std::uint16_t EdiSegmentScanner::TagAction(const EdiDelimiters& delimiters, char byte) {
    if (byte == delimiters.releaseCharacter && delimiters.escapeStyle != EscapeStyle::Hl7) {
        return kEscape;
    }
    if (IsBlankChar(byte) && byte != delimiters.TagEnd()) {
        return delimiters.IsSegmentTerminator(byte) ? kEndLine : kSkip;
    }
    if (!delimiters.EndsTag(byte)) {
        return 0;
    }
    return delimiters.IsSegmentTerminator(byte) ? kClose | kEndSegment : kClose;
}

std::uint16_t EdiSegmentScanner::DataAction(const EdiDelimiters& delimiters, State state,
                                            char byte) {
    if (byte == delimiters.releaseCharacter) {
        return kEscape;
    }
    const bool endsRepetition = delimiters.EndsRepetition(byte);
    const bool endsComponent = endsRepetition || byte == delimiters.componentSeparator;
    const bool splits = byte == delimiters.subComponentSeparator;
    // Nothing shows yet that the value is composite, so a sub-component separator is only noted
    // for SplitFirstComponents. The test for 0 keeps a NUL from being noted where that separator
    // is 0.
    if (!endsComponent && state == kInElement) {
        return splits && byte != 0 ? kNote : 0;
    }
    if (!endsComponent && !splits) {
        return 0;
    }
    const State next = endsRepetition ? kInElement : endsComponent ? kInComponent : kInSubComponent;
    // With ^ between components and & between sub-components, ^ in an element gives kClose,
    // kComposite and kInComponent, and & in a component gives kClose, kSplit and kInSubComponent.
    unsigned action = kClose | static_cast<unsigned>(next);
    if (state == kInElement && byte == delimiters.componentSeparator) {
        action |= kComposite;
    }
    if (state == kInComponent && splits) {
        action |= kSplit;
    }
    if (byte == delimiters.elementSeparator) {
        action |= kAddElement;
    } else if (byte == delimiters.repetitionSeparator) {
        action |= kAddRepetition;
    }
    if (delimiters.IsSegmentTerminator(byte)) {
        action |= kEndSegment;
    }
    return static_cast<std::uint16_t>(action);
}

void EdiSegmentScanner::SetStopTags(std::vector<std::string_view> tags) {
    beginsStopTag_ = {};
    for (const std::string_view tag : tags) {
        beginsStopTag_[static_cast<unsigned char>(tag.front())] = true;
    }
    stopTags_ = std::move(tags);
}

// Delimiters, tables and stop tags stay. The offsets of tag and token need no reset, because
// reading the next tag sets them.
void EdiSegmentScanner::Reset() {
    state_ = kInTag;
    escape_.Reset();
    tagHasEscapes_ = false;
    escapesBegin_ = 0;
    escapesEnd_ = 0;
    hasSubComponentBytes_ = false;
    tagIsContiguous_ = true;
    tag_.clear();
    parts_.clear();
    starts_.clear();
}

// After TagRead the next call goes on in the data behind the tag. A block that was clipped for
// length ends with More and `used` short of its size; the scan fails only when no room is left at
// all.
int EdiSegmentScanner::Scan(std::string_view block, std::size_t textLength, std::size_t& used,
                            Step& step) {
    step = Step::More;
    used = 0;
    // The byte held back is for the NUL that TakeSegment may append. `textLength` must not exceed
    // kMaxTextLength - 1, or the subtraction would wrap.
    if (block.size() > EdiSegment::kMaxTextLength - 1 - textLength) {
        // Only a segment that is too long itself fails, not one that a long block begins with.
        block = block.substr(0, EdiSegment::kMaxTextLength - 1 - textLength);
        if (block.empty()) {
            return kOutOfMemory.code;
        }
    }
    // Only for a tag not yet begun: one that an earlier block cut has its first bytes in tag_, and
    // ScanTag must finish it. An answer of 0 changes no state, so the loop reads the same bytes
    // again.
    if (state_ == kInTag && tag_.empty()) {
        used = TakePlainTag(block, textLength);
    }
    while (used < block.size() && step == Step::More) {
        const std::string_view rest = block.substr(used);
        used += state_ == kInTag ? ScanTag(rest, textLength + used, step)
                                 : ScanData(rest, textLength + used, step);
        if (parts_.size() > EdiSegment::kMaxParts) {
            return kOutOfMemory.code;
        }
    }
    return 0;
}

std::size_t EdiSegmentScanner::ScanTag(std::string_view block, std::size_t textLength, Step& step) {
    const auto& actions = actions_[kInTag];
    const bool keepsBlanks = delimiters_.escapeStyle == EscapeStyle::Hl7;
    for (std::size_t at = 0; at < block.size(); ++at) {
        const char byte = block[at];
        const bool escaped = escape_.IsActive() && escape_.Takes(byte, delimiters_);
        const std::uint16_t action = escaped ? 0 : actions[static_cast<unsigned char>(byte)];
        // Line ends before an HL7 tag are dropped, but spaces and tabs there, and skippable blanks
        // behind its first byte, are kept until EndTag decides about trimming.
        const bool isText = keepsBlanks && (!tag_.empty() || byte == ' ' || byte == '\t');
        if (action == 0 || action == kEscape || (action == kSkip && isText)) {
            if (tag_.empty()) {
                tagOffset_ = textLength + at;
            }
            // Compares where the byte lies with where it would lie had none been dropped. Outside
            // HL7, in A, blank, B from offset 0, B lies at 2 while the tag is 1 long, so the text
            // cannot serve as the tag and TakeSegment stores a copy.
            tagIsContiguous_ = tagIsContiguous_ && tagOffset_ + tag_.size() == textLength + at;
            tag_.push_back(byte);
            if (action == kEscape) {
                escape_.Begin();
                tagHasEscapes_ = true;
            }
        } else if (action != kSkip && (action != kEndLine || !tag_.empty())) {
            // A bare tag is always reported. One ended by a separator is reported only as a stop
            // tag; otherwise the step stays More and Scan goes on into the data.
            const bool isBare = (action & (kEndSegment | kEndLine)) != 0;
            EndTag(textLength + at, isBare);
            step = isBare ? Step::BareTagRead : IsStopTag(tag_) ? Step::TagRead : step;
            return at + 1;
        }
    }
    return block.size();
}

// Takes a tag as nearly all are, with the line end before it and the separator behind it; it then
// lies in the segment's text alone. Answers how many bytes that were, 0 for any other tag.
std::size_t EdiSegmentScanner::TakePlainTag(std::string_view block, std::size_t textLength) {
    // Past the block's end the answer is kEscape, which stops both loops and is not kClose. A tag
    // cut there is thus left to ScanTag, which keeps its bytes.
    const auto actionAt = [&](std::size_t at) {
        return at < block.size() ? actions_[kInTag][static_cast<unsigned char>(block[at])]
                                 : kEscape;
    };
    std::size_t start = 0;
    while (actionAt(start) == kSkip && block[start] != ' ' && block[start] != '\t') {
        ++start;
    }
    std::size_t end = start;
    while (actionAt(end) == 0) {
        ++end;
    }
    // Stop tags take the slow way because the caller reads them through Tag(), and tag_ stays
    // empty here. The first byte is checked before the list is searched.
    if (end == start || actionAt(end) != kClose ||
        (beginsStopTag_[static_cast<unsigned char>(block[start])] &&
         IsStopTag(block.substr(start, end - start)))) {
        return 0;
    }
    // For a skipped line feed, ABC and a separator at `textLength` 0, start is 1 and end is 4: the
    // tag lies at 1 with length 3, the element opens at 5, and 5 bytes are used.
    tagOffset_ = textLength + start;
    tagLength_ = end - start;
    state_ = kInElement;
    OpenElement(textLength + end + 1);
    return end + 1;
}

// `offset` is the place of the byte that ended the tag. The first element opens right behind it,
// which also gives a bare tag its one empty element.
void EdiSegmentScanner::EndTag(std::size_t offset, bool isBare) {
    if (tagHasEscapes_) {
        tag_.resize(UnescapeInPlace(tag_.data(), tag_.size(), delimiters_));
        tagIsContiguous_ = false;
    }
    // In HL7 the blanks around a tag say nothing. Any other line is text, and keeps them.
    const std::string_view trimmed = Trimmed(tag_);
    if (delimiters_.escapeStyle == EscapeStyle::Hl7 &&
        (isBare ? IsStopTag(trimmed) : IsHl7Tag(trimmed))) {
        // `trimmed` points into tag_, so its start is worked out before tag_ is replaced. With two
        // blanks in front, tagOffset_ moves on by 2 and the tag can still be pointed at in the
        // text.
        const std::size_t start = static_cast<std::size_t>(trimmed.data() - tag_.data());
        tagOffset_ += start;
        tag_ = tag_.substr(start, trimmed.size());
    }
    // The blank that stands for an empty tag is not in the text, so it has to be stored apart.
    if (tag_.empty()) {
        tag_.assign(1, ' ');
        tagOffset_ = offset;
        tagIsContiguous_ = false;
    }
    tagLength_ = tag_.size();
    state_ = kInElement;
    OpenElement(offset + 1);
}

[[gnu::flatten]] std::size_t EdiSegmentScanner::ScanData(std::string_view block,
                                                         std::size_t textLength, Step& step) {
    constexpr std::uint16_t kNextElement = std::uint16_t{kInElement} | kClose | kAddElement;
    constexpr std::uint16_t kNextComponent = std::uint16_t{kInComponent} | kClose;
    const char* const data = block.data();
    const std::size_t size = block.size();
    // An escape that the end of the last block cut in two is finished before any byte is looked
    // up.
    std::size_t at = SkipEscape(block, 0);
    while (at < size) {
        const std::uint16_t* const actions = actions_[state_].data();
        const auto next = [&] { return actions[static_cast<unsigned char>(data[at++])]; };
        std::uint16_t action = 0;
        // Mostly there is much room left, and one look at the end serves several bytes.
        while (size - at >= 4 && !(action = next()) && !(action = next()) && !(action = next()) &&
               !(action = next())) {
        }
        // Serves the fewer than four bytes left at the end. `at` is then already behind the byte
        // that has the action.
        while (action == 0 && at < size) {
            action = next();
        }
        if (action == 0) {
            break;
        }
        const std::size_t offset = textLength + at - 1;
        // The state must be compared too: inside a component the element separator gives the same
        // action, but there the component has still to be added.
        if (action == kNextElement && state_ == kInElement) {
            parts_.back().length = offset - tokenStart_;
            OpenElement(offset + 1);
            continue;
        }
        if (action == kNextComponent && state_ == kInComponent) {
            parts_.push_back({tokenStart_, offset - tokenStart_, EdiSegment::kComponent});
            tokenStart_ = offset + 1;
            continue;
        }
        if (action == kEscape) {
            escape_.Begin();
            // With 3 parts the escaped value is part 2, or will be part 3, or part 4 if a split
            // puts a component before it; the range is then 2 up to but not including 5. Later
            // escapes only move the end.
            escapesBegin_ = escapesEnd_ == 0 ? parts_.size() - 1 : escapesBegin_;
            escapesEnd_ = parts_.size() + 2;  // it may still become a component's sub-component
            at = SkipEscape(block, at);
            continue;
        }
        if (action == kNote) {
            hasSubComponentBytes_ = true;
            continue;
        }
        ClosePart(action, offset);
        if ((action & kEndSegment) != 0) {
            step = Step::SegmentRead;
            break;
        }
    }
    return at;
}

// Passes the bytes that belong to an escape, if one is active.
std::size_t EdiSegmentScanner::SkipEscape(std::string_view block, std::size_t at) {
    while (escape_.IsActive() && at < block.size() && escape_.Takes(block[at], delimiters_)) {
        ++at;
    }
    return at;
}

// In X^Y&Z| from offset 0, ^ moves the element to 1 and adds the component X at 0; & adds an empty
// component at 3 and the sub-component Y at 2; | adds the sub-component Z at 4 and opens an
// element at 6. Parents thus precede their children.
void EdiSegmentScanner::ClosePart(std::uint16_t action, std::size_t offset) {
    const std::size_t length = offset - tokenStart_;
    // A repetition's value ends here as well, as its part is also the last one and the state is
    // kInElement again.
    if (state_ == kInElement && (action & kComposite) == 0) {
        parts_.back().length = length;
    } else {
        if (state_ == kInElement) {
            // A part with children has no text. It stands where a NUL will end the first of them.
            parts_.back().offset = offset;
        }
        const bool isSub = state_ == kInSubComponent;
        if ((action & kSplit) != 0) {
            parts_.push_back({offset, 0, EdiSegment::kComponent});
        }
        parts_.push_back(
            {tokenStart_, length,
             isSub || (action & kSplit) != 0 ? EdiSegment::kSubComponent : EdiSegment::kComponent});
    }
    state_ = static_cast<State>(action & kNextState);
    tokenStart_ = offset + 1;
    if ((action & kAddElement) != 0) {
        OpenElement(offset + 1);
    } else if ((action & kAddRepetition) != 0) {
        // Not entered in starts_, which holds the indices of elements alone.
        parts_.push_back({offset + 1, 0, EdiSegment::kRepetition});
    }
}

EdiSegmentScanner::Step EdiSegmentScanner::Flush(std::size_t textLength) {
    if (state_ != kInTag) {
        // With no delimiter to overwrite, the value ends at the text's length, and TakeSegment
        // appends a byte for its NUL.
        ClosePart(kClose | std::uint16_t{kInElement}, textLength);
        return Step::SegmentRead;
    }
    if (tag_.empty()) {
        return Step::More;
    }
    // Names the last byte as the one that ended the tag, so that the empty element opens at
    // `textLength`. A tag that has begun makes that at least 1.
    EndTag(textLength - 1, true);
    return Step::BareTagRead;
}

// In a composite the sub-component separators of the first component count as well, though it was
// still read as a value. In a value without components they count when the caller wants it.
void EdiSegmentScanner::SplitFirstComponents(std::string_view text) {
    // Inserted parts shift the indices, so the list and starts_ are built anew. This needs the raw
    // text: once escapes are resolved, an escaped separator would look like a real one.
    std::vector<Part> parts;
    parts.reserve(parts_.size() + 8);
    starts_.clear();
    for (const Part& part : parts_) {
        if (part.level == EdiSegment::kElement) {
            starts_.push_back(static_cast<std::uint32_t>(parts.size()));
        }
        parts.push_back(part);
        const bool isValue = part.level < EdiSegment::kComponent;
        if (part.level == EdiSegment::kSubComponent || (isValue && !splitPlainValues)) {
            continue;
        }
        // An index, since a reference would not survive push_back moving the parts.
        const std::size_t own = parts.size() - 1;
        const std::size_t end = part.offset + part.length;
        std::size_t start = part.offset;
        EscapeTracker escape;
        for (std::size_t i = start; i < end; ++i) {
            if (escape.IsActive() && escape.Takes(text[i], delimiters_)) {
                continue;
            }
            if (text[i] == delimiters_.releaseCharacter) {
                escape.Begin();
            } else if (text[i] == delimiters_.subComponentSeparator) {
                if (isValue && start == part.offset) {
                    parts.push_back({end, 0, EdiSegment::kComponent});
                }
                parts.push_back({start, i - start, EdiSegment::kSubComponent});
                start = i + 1;
            }
        }
        // A first component A&B at offset 4 becomes {7, 0}, followed by the sub-components {4, 1}
        // and {6, 1}. A plain value gets one more component {7, 0} between itself and them.
        if (start != part.offset) {
            parts.push_back({start, end - start, EdiSegment::kSubComponent});
            parts[own].offset = end;
            parts[own].length = 0;
        }
    }
    parts_.swap(parts);
}

int EdiSegmentScanner::TakeSegment(std::string_view text, EdiSegment& segment) {
    if (hasSubComponentBytes_) {
        SplitFirstComponents(text);
        // The split inserted parts, so the range of escapes is stretched to the end. Its begin
        // still holds, as indices only grew.
        escapesEnd_ = escapesEnd_ == 0 ? 0 : parts_.size();
    }
    segment.Clear();
    segment.delimiters_ = delimiters_;
    segment.keepsRelease_ = escapesEnd_ != 0 && KeepsReleaseCharacters(text, delimiters_);
    segment.text_.append(text);
    // The last value's NUL takes the place of the terminator, where there is one.
    if (parts_.back().offset + parts_.back().length >= text.size()) {
        // In A+B the last value ends at 3, the length of the text; with a terminator the text is 4
        // long and nothing is appended.
        segment.text_.push_back('\0');
    }
    segment.parts_.swap(parts_);
    segment.starts_.swap(starts_);
    char* const data = segment.text_.data();
    for (Part& part : segment.parts_) {
        data[part.offset + part.length] = '\0';
    }
    for (std::size_t i = escapesBegin_; i < std::min(escapesEnd_, segment.parts_.size()); ++i) {
        Part& part = segment.parts_[i];
        part.length = UnescapeInPlace(data + part.offset, part.length, delimiters_);
        data[part.offset + part.length] = '\0';
    }
    int code = 0;
    if (tagIsContiguous_) {
        segment.tagOffset_ = tagOffset_;
        segment.tagLength_ = tagLength_;
        data[tagOffset_ + tagLength_] = '\0';
    } else {
        code = segment.SetTag(tag_);
    }
    // Runs also when SetTag failed, so the next segment starts afresh either way.
    Reset();
    return code;
}
