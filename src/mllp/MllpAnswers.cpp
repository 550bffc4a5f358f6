/*
 * Reads the few HL7 fields that pair a message with its answer, and gathers evidence of how the
 * peer answers. The start of each incoming message is collected piece by piece, then its control
 * id is sought among those sent. Two counters notice a peer that sends on and on without a match,
 * and the time of the first answer starts a wait before version 1 is concluded. One
 * acknowledgement ends the search: the collected data is dropped.
 */
#include "mllp/MllpAnswers.h"

#include <algorithm>

#include "platform/system.h"

namespace {

// Header and acknowledgement are the first two segments.
constexpr std::size_t kLongestStart = 4096;
constexpr std::size_t kMostRemembered = 1000;
constexpr std::uint64_t kGraceMillis = 1000;
constexpr int kMostInARow = 100;

// The first segment of that name; none is empty. Every message passes here, so the name is sought,
// which is much faster than the ends of the lines.
std::string_view FindSegment(std::string_view message, std::string_view name) {
    for (std::size_t at = message.find(name); at != std::string_view::npos;
         at = message.find(name, at + 1)) {
        // The name counts only at the start of a line, so an "MSA" inside a field is passed over.
        if (at == 0 || message[at - 1] == '\r' || message[at - 1] == '\n') {
            const std::string_view line = message.substr(at);
            const std::string_view segment = line.substr(0, line.find_first_of("\r\n"));
            // A bare name is skipped, which is what lets callers read segment[3], the separator
            // behind a name of three letters.
            if (segment.size() > name.size()) {
                return segment;
            }
        }
    }
    return {};
}

// The name of the segment has the number 0.
std::string_view Field(std::string_view segment, char separator, int number) {
    // With "MSA|AA|123" and number 2, the rounds take off "MSA|" and "AA|", and "123" is left. A
    // segment with too few fields runs empty and gives an empty result.
    for (; number > 0 && !segment.empty(); --number) {
        const std::size_t end = segment.find(separator);
        segment.remove_prefix(end == std::string_view::npos ? segment.size() : end + 1);
    }
    return segment.substr(0, segment.find(separator));
}

}  // namespace

std::string_view FindControlId(std::string_view message) {
    message = message.substr(0, kLongestStart);
    // The separator itself is the first field of this segment.
    const std::string_view header = FindSegment(message, "MSH");
    // Number 9 is thus field 10 in HL7's count, the message control id.
    return header.empty() ? header : Field(header, header[3], 9);
}

Hl7Answer FindAnswer(std::string_view message) {
    const std::string_view header = FindSegment(message, "MSH");
    const std::string_view segment = FindSegment(message, "MSA");
    // A different fourth character means another separator or a longer name, so the line is not
    // taken for an acknowledgement.
    if (header.empty() || segment.empty() || segment[3] != header[3]) {
        return {};
    }
    // "AA" and "CA" end in A and are positive; "AE" and "AR" are not.
    return {true, Field(segment, header[3], 2), Field(segment, header[3], 1).ends_with('A')};
}

void MllpAnswers::AddContent(std::string_view piece) {
    if (!acknowledges_) {
        // With 4000 bytes held, 96 more are taken. The minimum keeps the unsigned difference from
        // wrapping.
        start_ += piece.substr(0, kLongestStart - std::min(start_.size(), kLongestStart));
    }
}

Hl7Answer MllpAnswers::FindAnswerToUs() {
    // The control id points into start_, so it is valid only until the next message starts or an
    // acknowledgement is noted.
    const Hl7Answer answer = acknowledges_ ? Hl7Answer() : FindAnswer(start_);
    nameless_ = answer.isOne && answer.controlId.empty() ? nameless_ + 1 : 0;
    // The id stays listed after a match, so a second answer to the same message is recognised too.
    return std::ranges::find(sent_, answer.controlId) != sent_.end() ? answer : Hl7Answer();
}

void MllpAnswers::NoteSent(std::string_view controlId) {
    received_ = 0;
    if (acknowledges_) {
        return;
    }
    sent_.emplace_back(controlId);
    if (sent_.size() > kMostRemembered) {
        sent_.pop_front();
    }
}

void MllpAnswers::NoteAnswer() {
    // Later answers must not move the time, or the wait in IsVersion1 would begin again with each.
    if (answeredAt_ == 0) {
        answeredAt_ = platform::Ticks();
    }
}

void MllpAnswers::NoteAcknowledgement() {
    acknowledges_ = true;
    answeredAt_ = 0;
    start_ = {};
    sent_ = {};
}

bool MllpAnswers::IsTalkingPastUs() const {
    return !acknowledges_ &&
           (nameless_ > kMostInARow || (!sent_.empty() && received_ > kMostInARow));
}

bool MllpAnswers::IsVersion1() const {
    return answeredAt_ != 0 && platform::Ticks() - answeredAt_ >= kGraceMillis;
}
