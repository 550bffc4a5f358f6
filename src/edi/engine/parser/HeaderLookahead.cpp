/*
 * Decides from a few bytes of lookahead whether a header starts here, and asks for more while the
 * bytes fit but do not suffice. SetStandard must come first: it fills the tags and the first-byte
 * table, and until then no header is found. Ask strips filler, drops most texts by their first
 * byte, then compares the tag and what stands behind it. Behind a line feed, a text that is no
 * header is also tried as an ordinary segment.
 */
#include "edi/engine/parser/HeaderLookahead.h"

#include <algorithm>

#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::size_t kTagLength = 3;

template <class IsFiller>
std::string_view SkipWhile(std::string_view text, IsFiller isFiller) {
    // Filler and byte order marks may alternate. A mark goes only as a whole; a cut one stays, so
    // that AskForHeader can wait for its rest.
    while (!text.empty()) {
        if (isFiller(text.front())) {
            text.remove_prefix(1);
        } else if (text.front() == kByteOrderMark.front() && text.starts_with(kByteOrderMark)) {
            text.remove_prefix(kByteOrderMark.size());
        } else {
            break;
        }
    }
    return text;
}

}  // namespace

std::string_view SkipFiller(std::string_view text) {
    return SkipWhile(text, IsFillerByte);
}

void HeaderLookahead::SetStandard(const EdiStandard& standard) {
    isHl7_ = standard.Table().everyHeaderNamesDelimiters;
    // Slots left empty do no harm: an empty tag begins with no text but the empty one.
    tags_ = {standard.Tag(Envelope::InterchangeHeader), standard.Table().serviceString};
    if (isHl7_) {
        tags_[1] = standard.Tag(Envelope::GroupHeader);
        tags_[2] = standard.Tag(Envelope::TransactionHeader);
    }
    // Needs tags_ in place, since BeginsTag reads them.
    for (std::size_t value = 0; value < mayBegin_.size(); ++value) {
        const char byte = static_cast<char>(value);
        mayBegin_[value] = IsFillerByte(byte) || byte == kByteOrderMark[0] || BeginsTag({&byte, 1});
    }
}

bool HeaderLookahead::BeginsTag(std::string_view text) const {
    return std::ranges::any_of(tags_,
                               [text](std::string_view tag) { return tag.starts_with(text); });
}

HeaderLookahead::Answer HeaderLookahead::Ask(std::string_view text, Place place,
                                             std::size_t& filler) const {
    // Partners also choose control bytes as delimiters. Empty lines, however, are filler.
    const std::string_view rest = SkipWhile(text.substr(filler), [&](char byte) {
        return IsFillerByte(byte) &&
               ((place == Place::SegmentStart && (byte == '\r' || byte == '\n')) || byte == '\0' ||
                !delimiters_.EndsSubComponent(byte));
    });
    filler = text.size() - rest.size();
    const bool mayBegin = rest.empty() || MayBeginWith(rest.front());
    const Answer answer = mayBegin ? AskForHeader(rest, place) : Answer::No;
    // The line feed must come directly before the tag: with "\n PID|" the last filler byte is the
    // blank, and the answer stays No.
    return answer == Answer::No && place == Place::LineFeed && text[filler - 1] == '\n'
               ? AskForSegment(rest)
               : answer;
}

HeaderLookahead::Answer HeaderLookahead::AskForHeader(std::string_view rest, Place place) const {
    // True for an empty rest too, so filler alone gives NeedsMore.
    if (kByteOrderMark.starts_with(rest)) {
        return Answer::NeedsMore;
    }
    if (!BeginsTag(rest.substr(0, kTagLength))) {
        return Answer::No;
    }
    return rest.size() < kTagLength ? Answer::NeedsMore
                                    : AskBehindTag(rest.substr(kTagLength), place);
}

HeaderLookahead::Answer HeaderLookahead::AskBehindTag(std::string_view text, Place place) const {
    if (isHl7_ && place == Place::SegmentStart) {
        return Answer::Header;
    }
    if (text.empty()) {
        return Answer::NeedsMore;
    }
    // A letter or digit makes the tag part of a longer word: "ISA*" is a header, "ISAAC" is not.
    if (!isHl7_ || place == Place::InputStart) {
        return IsAsciiLetter(text[0]) || IsAsciiDigit(text[0]) ? Answer::No : Answer::Header;
    }
    if (text[0] == delimiters_.elementSeparator) {
        return Answer::Header;
    }
    // A text may well have a line that begins with MSH. With another field separator, only the
    // encoding characters behind it show a header.
    const char encoding[] = {delimiters_.componentSeparator, delimiters_.repetitionSeparator,
                             delimiters_.releaseCharacter, delimiters_.subComponentSeparator};
    // At most four bytes, so the comparison stays inside the array. With ^~\& in force, "MSH#^~"
    // needs more, "MSH#^~\&" is a header and "MSH was" fails at the "w".
    const std::string_view next = text.substr(1, sizeof encoding);
    if (text[0] == delimiters_.segmentTerminator ||
        !std::equal(next.begin(), next.end(), encoding)) {
        return Answer::No;
    }
    return next.size() < sizeof encoding ? Answer::NeedsMore : Answer::Header;
}

// Some editors and senders leave one line feed among the CRs. Without it the next segment would be
// a part of the last value.
HeaderLookahead::Answer HeaderLookahead::AskForSegment(std::string_view text) const {
    const std::string_view tag = text.substr(0, kTagLength);
    if (!MayBeginHl7Tag(tag)) {
        return Answer::No;
    }
    // The fourth byte decides, so three fitting bytes still wait.
    return text.size() <= kTagLength                          ? Answer::NeedsMore
           : text[kTagLength] == delimiters_.elementSeparator ? Answer::Segment
                                                              : Answer::No;
}
