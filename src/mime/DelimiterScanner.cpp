#include "mime/DelimiterScanner.h"

#include <algorithm>

#include "mime/headers/HeaderFolding.h"

namespace {

constexpr std::size_t kNone = std::string_view::npos;
// Places in the pattern.
constexpr std::size_t kAtCr = 0;
constexpr std::size_t kAtLf = 1;
constexpr std::size_t kAtLineStart = 2;

std::size_t CommonLength(std::string_view a, std::string_view b) {
    return static_cast<std::size_t>(std::mismatch(a.begin(), a.end(), b.begin(), b.end()).first -
                                    a.begin());
}

}  // namespace

DelimiterScanner::DelimiterScanner(std::string_view boundary) : pattern_("\r\n--") {
    pattern_ += boundary;
    StartMatching(kAtLineStart);
}

DelimiterScanner::Found DelimiterScanner::Next(std::string_view& input, bool last,
                                               std::string_view& content) {
    content = {};
    while (content.empty()) {
        if (input.empty() && (!last || state_ == State::InContent || state_ == State::Closed)) {
            return Found::Nothing;
        }
        switch (state_) {
            case State::InContent:
                content = TakeContent(input);
                break;
            case State::Matching:
                content = Match(input, last);
                break;
            case State::BehindDash:
                if (input.starts_with('-')) {
                    input.remove_prefix(1);
                    state_ = State::Closed;
                    return Found::Closing;
                }
                state_ = State::InDelimiterLine;
                break;
            case State::InDelimiterLine:
                if (SkipDelimiterLine(input) || last) {
                    StartMatching(kAtLineStart);
                    return Found::Delimiter;
                }
                break;
            case State::Closed:
                input.remove_prefix(input.size());
                break;
        }
    }
    return Found::Content;
}

void DelimiterScanner::StartMatching(std::size_t at) {
    state_ = State::Matching;
    heldFrom_ = heldTo_ = at;
    followsCr_ = false;
}

// The first LF behind which the input agrees with the pattern as far as it goes. Base64 has no "-",
// so looking for that first passes over it in one call.
std::size_t DelimiterScanner::FindLineEndOfCandidate(std::string_view input) const {
    const std::string_view start = std::string_view(pattern_).substr(kAtLineStart);
    for (std::size_t dash = input.find('-', 1); dash != kNone;
         dash = input.find('-', input.find('\n', dash))) {
        if (input[dash - 1] == '\n' && start.starts_with(input.substr(dash, start.size()))) {
            return dash - 1;
        }
    }
    return input.ends_with('\n') ? input.size() - 1 : kNone;
}

std::string_view DelimiterScanner::TakeContent(std::string_view& input) {
    std::size_t end = std::min(FindLineEndOfCandidate(input), input.size());
    if (takesCr_ && end > 0 && input[end - 1] == '\r') {
        --end;
    }
    if (end < input.size()) {
        StartMatching(input[end] == '\r' ? kAtCr : kAtLf);
    }
    const std::string_view content = input.substr(0, end);
    input.remove_prefix(end);
    return content;
}

// Gives what was held back, when it turns out to be content.
std::string_view DelimiterScanner::Match(std::string_view& input, bool last) {
    const std::string_view pattern = pattern_;
    const std::size_t matched = CommonLength(input, pattern.substr(heldTo_));
    input.remove_prefix(matched);
    heldTo_ += matched;
    if (input.empty() && !last) {
        return {};
    }
    if (heldTo_ == pattern.size() && input.starts_with('-')) {
        input.remove_prefix(1);
        state_ = State::BehindDash;
        return {};
    }
    if (heldTo_ == pattern.size() && (input.empty() || IsFoldChar(input[0]))) {
        state_ = State::InDelimiterLine;
        return {};
    }
    state_ = State::InContent;
    return pattern.substr(heldFrom_, heldTo_ - heldFrom_);
}

bool DelimiterScanner::SkipDelimiterLine(std::string_view& input) {
    const std::string_view line = input.substr(0, input.find('\n'));
    followsCr_ = line.empty() ? followsCr_ : line.back() == '\r';
    input.remove_prefix(line.size());
    if (input.empty()) {
        return false;
    }
    input.remove_prefix(1);
    if (!sawDelimiter_) {
        sawDelimiter_ = true;
        takesCr_ = followsCr_;
    }
    return true;
}
