// What is sent, and how received bytes become frames.
#include "http/http2/Http2Connection.h"

#include <algorithm>

#include "http/HttpErrors.h"

using enum Http2FrameType;

namespace {

constexpr int kProtocolError = 1;
constexpr std::uint32_t kCancel = 8;
// A peer that asks and does not read must not fill our memory.
constexpr std::size_t kMostUnsentAnswers = 64 * 1024;

std::string BigEndian(std::int64_t value) {
    std::string bytes(4, 0);
    StoreBig(bytes.data(), static_cast<std::uint32_t>(value));
    return bytes;
}

}  // namespace

int Http2Connection::SendPreface() {
    using namespace std::string_literals;
    constexpr int kMostStreams = 100;
    if (output_.Append("PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n") != 0) {
        return Fail(kOutOfMemory.code, kOutOfMemory.text);
    }
    const std::string noPush = "\0\2"s + BigEndian(0);
    const std::string maxConcurrentStreams = "\0\3"s + BigEndian(kMostStreams);
    const std::string initialWindowSize = "\0\4"s + BigEndian(localWindow_);
    RETURN_IF_ERROR(Send({Settings, 0, 0, noPush + maxConcurrentStreams + initialWindowSize}));
    receiveWindow_ += localWindow_;
    return Send({WindowUpdate, 0, 0, BigEndian(localWindow_)});
}

int Http2Connection::StartRequest(const Request& request, ResponseSink& sink) {
    RETURN_IF_ERROR(nextStreamId_ == 1 ? SendPreface() : 0);
    stream_ = {.id = nextStreamId_,
               .state = Http2StreamState::Opened,
               .sendWindow = peerInitialWindow_,
               .receiveWindow = localWindow_,
               .sink = &sink,
               .answersHead = request.isHead};
    nextStreamId_ += 2;
    std::string block;
    encoder_.Encode(request.fields, request.unindexed, block);
    if (block.size() >= std::size_t{1} << 24) {
        return Fail(kHttpBadRequest.code, kHttpBadRequest.text);  // no frame has such a length
    }
    std::uint8_t flags = Http2Frame::kEndHeaders;
    if (request.endsStream) {
        flags |= Http2Frame::kEndStream;
        stream_.EndSending();
    }
    return Send({Headers, flags, stream_.id, block});
}

// The standard allows a first window before the server's SETTINGS, but a server that then lowers
// it may reset the stream over what was on its way.
std::size_t Http2Connection::SendAllowance() const {
    if (!hasSettings_) {
        return 0;
    }
    const std::int64_t window =
        std::max<std::int64_t>(std::min(sendWindow_, stream_.sendWindow), 0);
    return std::min(static_cast<std::size_t>(window), peerFrameSize_);
}

int Http2Connection::SendData(std::string_view bytes, bool endsStream) {
    if (!MaySend()) {
        return FailProtocol(std::string("PROTOCOL_ERROR: Send Data Frame with error state ") +
                            Http2StateName(stream_.state) + ".");
    }
    sendWindow_ -= std::ssize(bytes);
    stream_.sendWindow -= std::ssize(bytes);
    if (endsStream) {
        stream_.EndSending();
    }
    return Send({Data, endsStream ? Http2Frame::kEndStream : std::uint8_t{0}, stream_.id, bytes});
}

void Http2Connection::CloseStream() {
    if (stream_.IsActive()) {
        Send({RstStream, 0, stream_.id, BigEndian(kCancel)});  // a failure ends the connection
    }
    stream_ = {};
}

int Http2Connection::Send(const Http2Frame& frame) {
    char* room = output_.Extend(Http2Frame::kHeadSize + frame.payload.size());
    if (room == nullptr) {
        return Fail(kOutOfMemory.code, kOutOfMemory.text);
    }
    std::ranges::copy(frame.EncodeHead(), room);
    frame.payload.copy(room + Http2Frame::kHeadSize, frame.payload.size());
    return 0;
}

int Http2Connection::Answer(const Http2Frame& frame) {
    unsentAnswers_ += Http2Frame::kHeadSize + frame.payload.size();
    return unsentAnswers_ > kMostUnsentAnswers ? FailProtocol() : Send(frame);
}

void Http2Connection::ConsumeOutput(std::size_t count) {
    output_.Consume(count);
    unsentAnswers_ = std::min(unsentAnswers_, output_.Size());
}

int Http2Connection::RefillWindow(std::int64_t& window, std::uint32_t streamId) {
    if (window > localWindow_ / 2 || window >= localWindow_) {
        return 0;
    }
    const std::int64_t increment = std::min<std::int64_t>(localWindow_ - window, kHttp2Most);
    window += increment;
    return Answer({WindowUpdate, 0, streamId, BigEndian(increment)});
}

// Only a frame that is cut by the end of the bytes is copied.
int Http2Connection::OnDataIn(std::string_view bytes) {
    while (!bytes.empty()) {
        std::string_view whole = bytes.substr(0, Http2Frame::SizeOf(bytes));
        if (partialFrame_.empty() && whole.size() == Http2Frame::SizeOf(bytes)) {
            bytes.remove_prefix(whole.size());
        } else {
            const std::string_view part =
                bytes.substr(0, Http2Frame::SizeOf(partialFrame_) - partialFrame_.size());
            bytes.remove_prefix(part.size());
            whole = partialFrame_.append(part);
            if (whole.size() < Http2Frame::SizeOf(whole)) {
                continue;
            }
        }
        const int code = HandleFrame(Http2Frame::Decode(whole));
        partialFrame_.clear();
        RETURN_IF_ERROR(code);
    }
    return 0;
}

int Http2Connection::Fail(int code, std::string text) {
    isEnding_ = true;
    errorText_ = std::move(text);
    return code;
}

int Http2Connection::FailProtocol(std::string text) {
    return Fail(kProtocolError, std::move(text));
}
