#include "http/reply/ResponseParser.h"

#include <algorithm>
#include <charconv>

#include "http/HttpErrors.h"
#include "runtime/text/TextHelpers.h"

namespace {

// Digits and nothing else, between blanks.
bool ParseSize(std::string_view text, int base, std::int64_t& size) {
    text = Trimmed(text);
    const char* end = text.data() + text.size();
    const std::from_chars_result result = std::from_chars(text.data(), end, size, base);
    return result.ec == std::errc() && result.ptr == end && !text.starts_with('-');
}

}  // namespace

bool BodyFraming::SetLength(std::string_view value) {
    std::int64_t announced = 0;
    if (!ParseSize(value, 10, announced) || (length >= 0 && length != announced)) {
        return false;
    }
    length = announced;
    return true;
}

int ResponseParser::Feed(std::string_view bytes) {
    while (!bytes.empty() && state_ != State::Done) {
        if (state_ == State::StatusLine && partialLine_.empty() && bytes.front() != 'H') {
            state_ = State::Body;
        }
        const bool inBody = state_ == State::Body || state_ == State::ChunkData;
        RETURN_IF_ERROR(inBody ? ReadBody(bytes) : ReadLine(bytes));
    }
    hasSurplus_ |= !bytes.empty();
    return 0;
}

int ResponseParser::ReadLine(std::string_view& bytes) {
    const std::size_t end = bytes.find('\n');
    std::string_view part = bytes.substr(0, end == bytes.npos ? end : end + 1);
    bytes.remove_prefix(part.size());
    // The lines of chunks are bounded one by one, since a body may have any number of them.
    const bool ofChunk = state_ == State::ChunkSize || state_ == State::ChunkEnd;
    headerBytes_ += ofChunk ? 0 : part.size();
    if (std::max(headerBytes_, partialLine_.size() + part.size()) > kMostHeaderBytes) {
        return kHttpBadReply.code;
    }
    if (end == bytes.npos || !partialLine_.empty()) {
        part = partialLine_.append(part);
    }
    if (end == bytes.npos) {
        return 0;
    }
    const int code = HandleLine(TakeLine(part));
    partialLine_.clear();
    return code;
}

int ResponseParser::ReadBody(std::string_view& bytes) {
    const std::string_view part =
        remaining_ < 0 ? bytes : bytes.substr(0, static_cast<std::size_t>(remaining_));
    bytes.remove_prefix(part.size());
    RETURN_IF_ERROR(sink_.OnResponseBody(part));
    if (remaining_ < 0 || (remaining_ -= std::ssize(part)) > 0) {
        return 0;
    }
    if (state_ == State::Body) {
        return End();
    }
    state_ = State::ChunkEnd;
    return 0;
}

int ResponseParser::HandleLine(std::string_view line) {
    switch (state_) {
        case State::StatusLine:
            return HandleStatusLine(line);
        case State::Interim:
            if (line.empty()) {
                state_ = State::StatusLine;
            }
            // Some servers leave the empty line out.
            return line.starts_with("HTTP/") ? HandleStatusLine(line) : 0;
        case State::Headers:
            return line.empty() ? BeginBody() : HandleHeader(line);
        case State::ChunkSize:
            return HandleChunkSize(line);
        case State::ChunkEnd:
            state_ = State::ChunkSize;
            return line.empty() ? 0 : kHttpBadReply.code;
        default:
            return line.empty() ? End() : 0;  // trailers are dropped
    }
}

int ResponseParser::HandleStatusLine(std::string_view line) {
    if (!line.starts_with("HTTP/")) {
        return kHttpBadReply.code;
    }
    std::string_view reason = line;
    const std::string_view version = TakeUntil(reason, ' ');
    const int code = LeadingNumber(TakeUntil(reason, ' '));
    if (IsInterimStatus(code)) {
        state_ = State::Interim;
        return sink_.OnInterimReply();
    }
    state_ = State::Headers;
    framing_.SetStatus(code, answersHead_);
    return sink_.OnStatusLine(line, version, code, reason);
}

int ResponseParser::HandleHeader(std::string_view line) {
    const HeaderLine header = SplitHttpHeader(line);
    if (EqualsNoCase(header.name, "Content-Length") && !framing_.SetLength(header.value)) {
        return kHttpBadReply.code;
    }
    if (EqualsNoCase(header.name, "Transfer-Encoding")) {
        const std::string_view coding = Trimmed(header.value);
        if (EqualsNoCase(coding, "chunked")) {
            framing_.chunked = true;
        } else if (framing_.hasBody && !EqualsNoCase(coding, "identity")) {
            return kHttpBadReply.code;  // its framing would pass for the body
        }
    }
    return sink_.OnHeader(header, line);
}

int ResponseParser::BeginBody() {
    RETURN_IF_ERROR(sink_.OnHeadersEnd(framing_));
    if (!framing_.hasBody || (!framing_.chunked && framing_.length == 0)) {
        return End();
    }
    state_ = framing_.chunked ? State::ChunkSize : State::Body;
    remaining_ = framing_.length;
    return 0;
}

int ResponseParser::HandleChunkSize(std::string_view line) {
    if (!ParseSize(TakeUntil(line, ';'), 16, remaining_)) {
        return kHttpBadReply.code;
    }
    state_ = remaining_ > 0 ? State::ChunkData : State::Trailers;
    return 0;
}

int ResponseParser::End() {
    state_ = State::Done;
    return sink_.EndResponse();
}
