#include "net/proxy/TunnelReplyReader.h"

#include <algorithm>
#include <charconv>

#include "auth/Challenges.h"
#include "runtime/text/TextHelpers.h"

namespace {

std::string_view FirstWord(std::string_view text) {
    return text.substr(0, text.find(' '));
}

std::string_view BehindFirstWord(std::string_view text) {
    return Trimmed(text.substr(FirstWord(text).size()));
}

bool ReadNumber(std::string_view text, int base, std::uint64_t& number) {
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
    return error == std::errc() && end == text.data() + text.size();
}

}  // namespace

using Progress = TunnelReplyReader::Progress;

std::string_view TunnelReplyReader::Code() const {
    return FirstWord(BehindFirstWord(statusLine_));
}

std::string_view TunnelReplyReader::Reason() const {
    return BehindFirstWord(BehindFirstWord(statusLine_));
}

Progress TunnelReplyReader::Read(std::string_view& bytes) {
    Progress progress = Progress::NeedsMore;
    while (!bytes.empty() && progress == Progress::NeedsMore) {
        const bool inContent = state_ == State::Body || state_ == State::Chunk;
        progress = inContent ? SkipContent(bytes) : ReadLine(bytes);
    }
    return progress;
}

Progress TunnelReplyReader::SkipContent(std::string_view& bytes) {
    const std::size_t count = std::min<std::uint64_t>(contentLeft_, bytes.size());
    bytes.remove_prefix(count);
    contentLeft_ -= count;
    if (contentLeft_ == 0 && state_ == State::Chunk) {
        state_ = State::ChunkSize;
    }
    return contentLeft_ == 0 && state_ == State::Body ? Progress::Complete : Progress::NeedsMore;
}

Progress TunnelReplyReader::ReadLine(std::string_view& bytes) {
    const std::size_t end = bytes.find('\n');
    const std::string_view piece = bytes.substr(0, end == bytes.npos ? end : end + 1);
    if (piece.size() > room_) {
        return Progress::Malformed;
    }
    room_ -= piece.size();
    line_ += piece;
    bytes.remove_prefix(piece.size());
    if (end == bytes.npos) {
        return Progress::NeedsMore;
    }
    const Progress progress =
        OnLine(std::string_view(line_).substr(0, line_.size() - (line_.ends_with("\r\n") ? 2 : 1)));
    line_.clear();
    return progress;
}

Progress TunnelReplyReader::OnLine(std::string_view line) {
    switch (state_) {
        case State::Status:
            if (line.empty()) {
                return Progress::NeedsMore;  // some proxies end a body so, without counting it
            }
            statusLine_ = line;
            state_ = State::Headers;
            return Progress::StatusRead;
        case State::Headers:
            return line.empty() ? OnHeadersEnd() : OnHeader(line);
        case State::ChunkSize:
            return line.empty() ? Progress::NeedsMore : OnChunkSize(line);
        default:
            return line.empty() ? Progress::Complete : Progress::NeedsMore;
    }
}

Progress TunnelReplyReader::OnHeader(std::string_view line) {
    const std::size_t colon = line.find(':');
    if (colon == line.npos || OpensTunnel()) {
        return Progress::NeedsMore;
    }
    const std::string_view name = line.substr(0, colon), value = Trimmed(line.substr(colon + 1));
    if (EqualsNoCase(name, "Content-Length") && !ReadNumber(value, 10, contentLeft_)) {
        return Progress::Malformed;
    }
    chunked_ |= EqualsNoCase(name, "Transfer-Encoding") && EqualsNoCase(value, "Chunked");
    std::string_view challenges = EqualsNoCase(name, "Proxy-Authenticate") ? value : "";
    while (!challenges.empty()) {
        const AuthChallenge next = TakeChallenge(challenges);
        if (EqualsNoCase(next.scheme, scheme_) && !next.data.empty()) {
            challenge_ = next.data;
        }
    }
    return Progress::NeedsMore;
}

Progress TunnelReplyReader::OnHeadersEnd() {
    state_ = chunked_ ? State::ChunkSize : State::Body;
    return chunked_ || contentLeft_ > 0 ? Progress::NeedsMore : Progress::Complete;
}

Progress TunnelReplyReader::OnChunkSize(std::string_view line) {
    if (!ReadNumber(Trimmed(line.substr(0, line.find(';'))), 16, contentLeft_)) {
        return Progress::Malformed;
    }
    room_ = kLongestHead;
    state_ = contentLeft_ == 0 ? State::Trailers : State::Chunk;
    return Progress::NeedsMore;
}
