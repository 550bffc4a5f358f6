#include "mllp/MllpAnswers.h"

#include <algorithm>

#include "platform/system.h"

namespace {

// Header and acknowledgement are the first two segments.
constexpr std::size_t kLongestStart = 4096;
constexpr std::size_t kMostRemembered = 1000;
constexpr std::uint64_t kGraceMillis = 1000;
constexpr int kMostInARow = 100;

// The first segment of that name; none is empty.
std::string_view FindSegment(std::string_view message, std::string_view name) {
    while (!message.empty()) {
        const std::string_view line = message.substr(0, message.find_first_of("\r\n"));
        if (line.starts_with(name) && line.size() > name.size()) {
            return line;
        }
        message.remove_prefix(std::min(line.size() + 1, message.size()));
    }
    return {};
}

// The name of the segment has the number 0.
std::string_view Field(std::string_view segment, char separator, int number) {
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
    return header.empty() ? header : Field(header, header[3], 9);
}

Hl7Answer FindAnswer(std::string_view message) {
    const std::string_view header = FindSegment(message, "MSH");
    const std::string_view segment = FindSegment(message, "MSA");
    if (header.empty() || segment.empty() || segment[3] != header[3]) {
        return {};
    }
    return {true, Field(segment, header[3], 2), Field(segment, header[3], 1).ends_with('A')};
}

void MllpAnswers::AddContent(std::string_view piece) {
    if (!acknowledges_) {
        start_ += piece.substr(0, kLongestStart - std::min(start_.size(), kLongestStart));
    }
}

Hl7Answer MllpAnswers::FindAnswerToUs() const {
    const Hl7Answer answer = acknowledges_ ? Hl7Answer() : FindAnswer(start_);
    const bool isOurs =
        answer.controlId.empty() || std::ranges::find(sent_, answer.controlId) != sent_.end();
    return isOurs ? answer : Hl7Answer();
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
    return !acknowledges_ && !sent_.empty() && received_ > kMostInARow;
}

bool MllpAnswers::IsVersion1() const {
    return answeredAt_ != 0 && platform::Ticks() - answeredAt_ >= kGraceMillis;
}
