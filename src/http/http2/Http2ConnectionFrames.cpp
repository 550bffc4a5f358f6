// The rules for each frame that arrives. The misspellings in the texts stay: hosts may compare
// them.
#include <algorithm>
#include <utility>

#include "auth/AuthText.h"
#include "http/HttpErrors.h"
#include "http/http2/Http2Connection.h"
#include "http/http2/Http2Names.h"

namespace {

constexpr int kFrameSizeError = 6;

constexpr std::size_t kPrioritySize = 5;
constexpr std::size_t kSettingSize = 6;
constexpr std::size_t kPingSize = 8;
constexpr std::size_t kWordSize = 4;

constexpr std::uint16_t kHeaderTableSize = 1;
constexpr std::uint16_t kInitialWindowSize = 4;
constexpr std::uint16_t kMaxFrameSize = 5;

// Takes the length of the padding off a payload that has one; false when it is missing.
bool TakePadLength(const Http2Frame& frame, std::string_view& content, std::size_t& padding) {
    content = frame.payload;
    padding = 0;
    if (!frame.Has(Http2Frame::kPadded)) {
        return true;
    }
    if (content.empty()) {
        return false;
    }
    padding = static_cast<std::uint8_t>(content.front());
    content.remove_prefix(1);
    return true;
}

}  // namespace

int Http2Connection::HandleFrame(const Http2Frame& frame) {
    using Self = Http2Connection;
    static constexpr int (Self::*kHandlers[])(const Http2Frame&) = {
        &Self::OnData,         &Self::OnHeaders,      &Self::OnPriority, &Self::OnRstStream,
        &Self::OnSettings,     &Self::OnPushPromise,  &Self::OnPing,     &Self::OnGoAway,
        &Self::OnWindowUpdate, &Self::OnContinuation,
    };
    if (block_.streamId != 0 && frame.type != Http2FrameType::Continuation) {
        return FailProtocol();
    }
    const auto type = static_cast<std::size_t>(frame.type);
    return type < std::size(kHandlers) ? (this->*kHandlers[type])(frame) : 0;
}

int Http2Connection::OnData(const Http2Frame& frame) {
    std::string_view data;
    std::size_t padding = 0;
    if (!TakePadLength(frame, data, padding)) {
        return FailTooShort("Data");
    }
    if (padding > data.size()) {
        return FailProtocol(FormatText(
            "PROTOCOL_ERROR: Receive Data Frame with PadLength %zu more than dataLen -%zu.",
            padding, padding - data.size()));
    }
    if (frame.streamId == 0) {
        return FailProtocol("PROTOCOL_ERROR: Receive Data Frame with StreamIdentifier is 0.");
    }
    if (IsOurs(frame.streamId)) {
        if (!stream_.MayReceive()) {
            return FailProtocol();
        }
        data.remove_suffix(padding);
        RETURN_IF_ERROR(CheckReply(stream_.TakeData(data, frame.Has(Http2Frame::kEndStream))));
        stream_.receiveWindow -= std::ssize(frame.payload);
        RETURN_IF_ERROR(stream_.MayReceive() ? RefillWindow(stream_.receiveWindow, stream_.id) : 0);
    }
    receiveWindow_ -= std::ssize(frame.payload);
    return RefillWindow(receiveWindow_, 0);
}

int Http2Connection::OnHeaders(const Http2Frame& frame) {
    std::string_view fragment;
    std::size_t padding = 0;
    const std::size_t priority = frame.Has(Http2Frame::kPriority) ? kPrioritySize : 0;
    if (!TakePadLength(frame, fragment, padding) || fragment.size() < priority) {
        return FailTooShort("Headers");
    }
    fragment.remove_prefix(priority);
    if (padding > fragment.size()) {
        return FailProtocol(
            "PROTOCOL_ERROR: Receive HeadersFrame have padLength more than dataLength");
    }
    if (frame.streamId == 0) {
        return FailProtocol();
    }
    if (IsOurs(frame.streamId) && !stream_.MayReceive()) {
        return FailProtocol(FormatText("PROTOCOL_ERROR: Receive Headers Frame with error state %s.",
                                       Http2StateName(stream_.state)));
    }
    fragment.remove_suffix(padding);
    block_ = {frame.streamId, frame.Has(Http2Frame::kEndStream)};
    return TakeFragment(frame, fragment);
}

int Http2Connection::OnContinuation(const Http2Frame& frame) {
    if (frame.streamId == 0) {
        return FailProtocol(
            "PROTOCOL_ERROR: Receive Continuation Frame with StreamIdentifier is 0.");
    }
    if (frame.streamId != block_.streamId) {
        return FailProtocol(
            FormatText("PROTOCOL_ERROR: Receive Continuation Frame with error state %s.",
                       Http2StateName(stream_.state)));
    }
    return TakeFragment(frame, frame.payload);
}

// The block of another stream is decoded too, since it changes the table.
int Http2Connection::TakeFragment(const Http2Frame& frame, std::string_view fragment) {
    const bool isOurs = IsOurs(frame.streamId);
    std::size_t& frameRoom = isOurs ? stream_.frameRoom : block_.frameRoom;
    const std::size_t frameSize = Http2Frame::kHeadSize + frame.payload.size();
    if (frameSize > frameRoom) {
        return CheckReply(kHttpBadReply.code);
    }
    frameRoom -= frameSize;
    block_.bytes += fragment;
    if (!frame.Has(Http2Frame::kEndHeaders)) {
        return 0;
    }
    const HeaderBlock block = std::exchange(block_, {});
    HpackFields fields;
    std::size_t otherRoom = kMostHeaderBytes;
    switch (decoder_.Decode(block.bytes, isOurs ? stream_.fieldRoom : otherRoom, fields)) {
        case HpackDecoder::Result::Malformed:
            return FailProtocol();
        case HpackDecoder::Result::TooLarge:
            return CheckReply(kHttpBadReply.code);
        case HpackDecoder::Result::Done:
            break;
    }
    return isOurs ? CheckReply(stream_.TakeFields(fields, block.endsStream)) : 0;
}

int Http2Connection::OnPriority(const Http2Frame& frame) {
    if (frame.streamId == 0) {
        return FailProtocol();
    }
    return frame.payload.size() < kPrioritySize ? FailTooShort("Priority") : 0;
}

int Http2Connection::OnRstStream(const Http2Frame& frame) {
    if (frame.streamId == 0) {
        return FailProtocol("PROTOCOL_ERROR: Receive RstStream Frame with StreamIdentifier is 0.");
    }
    const bool hasCode = frame.payload.size() >= kWordSize;
    return IsOurs(frame.streamId)
               ? EndStreamEarly(hasCode ? LoadBig<std::uint32_t>(frame.payload.data()) : UINT32_MAX)
               : 0;
}

int Http2Connection::OnGoAway(const Http2Frame& frame) {
    if (frame.streamId != 0) {
        return FailProtocol("PROTOCOL_ERROR: Receive GoAway Frame with StreamIdentifier is not 0.");
    }
    if (frame.payload.size() < 2 * kWordSize) {
        return FailTooShort("GoAway");
    }
    isEnding_ = true;
    const std::uint32_t lastStreamId = LoadBig<std::uint32_t>(frame.payload.data()) & kHttp2Most;
    return stream_.IsActive() && stream_.id > lastStreamId
               ? EndStreamEarly(LoadBig<std::uint32_t>(frame.payload.data() + kWordSize))
               : 0;
}

int Http2Connection::EndStreamEarly(std::uint32_t errorCode) {
    stream_.state = Http2StreamState::Closed;
    if (stream_.isAnswered) {
        return 0;
    }
    return Fail(kHttp2StreamReset,
                FormatText("HTTP/2 Protocol Error: Stream reset. %s Error code %s.",
                           Http2ErrorDescription(errorCode), Http2ErrorName(errorCode).c_str()));
}

int Http2Connection::OnSettings(const Http2Frame& frame) {
    std::string_view settings = frame.payload;
    if (frame.Has(Http2Frame::kAck)) {
        return settings.empty()
                   ? 0
                   : Fail(kFrameSizeError,
                          FormatText("FRAME_SIZE_ERROR: Receive Settings Frame with Ack "
                                     "Flags but payloadLen is %zu not 0.",
                                     settings.size()));
    }
    if (settings.size() % kSettingSize != 0) {
        return FailTooShort("Settings");
    }
    for (; !settings.empty(); settings.remove_prefix(kSettingSize)) {
        RETURN_IF_ERROR(ApplySetting(LoadBig<std::uint16_t>(settings.data()),
                                     LoadBig<std::uint32_t>(settings.data() + 2)));
    }
    hasSettings_ = true;
    return Answer({Http2FrameType::Settings, Http2Frame::kAck, 0, {}});
}

// The others limit what a client with one stream and one frame of headers cannot use.
int Http2Connection::ApplySetting(std::uint16_t id, std::uint32_t value) {
    if (id == kHeaderTableSize) {
        encoder_.LimitTable(value);
    } else if (id == kMaxFrameSize) {
        peerFrameSize_ = std::min<std::size_t>(value, kMostDataInFrame);
        return value == 0 ? FailProtocol() : 0;
    } else if (id == kInitialWindowSize) {
        stream_.sendWindow += value - std::exchange(peerInitialWindow_, value);
        const bool overflows = stream_.IsActive() && stream_.sendWindow > kHttp2Most;
        return value > kHttp2Most || overflows ? FailProtocol() : 0;
    }
    return 0;
}

int Http2Connection::OnPushPromise(const Http2Frame& /*frame*/) {
    return FailProtocol(
        "PROTOCOL_ERROR: Receive PushPromise Frame, but enable accept PushPromise ia false.");
}

int Http2Connection::OnPing(const Http2Frame& frame) {
    if (frame.streamId != 0) {
        return FailProtocol("PROTOCOL_ERROR: Receive Ping Frame with StreamIdentifier is not 0.");
    }
    if (frame.payload.size() != kPingSize) {
        return Fail(kFrameSizeError,
                    FormatText("FRAME_SIZE_ERROR: Receive Ping Frame with PadLen %zu differet from "
                               "Ping Frame PadLen should be %zu.",
                               frame.payload.size(), kPingSize));
    }
    return frame.Has(Http2Frame::kAck)
               ? 0
               : Answer({Http2FrameType::Ping, Http2Frame::kAck, 0, frame.payload});
}

int Http2Connection::OnWindowUpdate(const Http2Frame& frame) {
    if (frame.payload.size() != kWordSize) {
        return Fail(
            kFrameSizeError,
            FormatText("FRAME_SIZE_ERROR: Receive WindowUpdate Frame with PadLen %zu differet "
                       "from PadLen should be %zu.",
                       frame.payload.size(), kWordSize));
    }
    if (frame.streamId != 0 && !IsOurs(frame.streamId)) {
        return 0;
    }
    const std::uint32_t increment = LoadBig<std::uint32_t>(frame.payload.data()) & kHttp2Most;
    if (increment == 0) {
        return FailProtocol(
            "PROTOCOL_ERROR: Receive WindowUpdata Frame with WindowIncrement is 0.");
    }
    std::int64_t& window = frame.streamId == 0 ? sendWindow_ : stream_.sendWindow;
    window += increment;
    return window > kHttp2Most ? FailProtocol() : 0;
}

int Http2Connection::FailTooShort(const char* frameName) {
    return Fail(
        kFrameSizeError,
        FormatText("FRAME_SIZE_ERROR: Receive %s Frame with too short a payload.", frameName));
}

// A failure of the sink has a text elsewhere, which comes first.
int Http2Connection::CheckReply(int code) {
    return code == 0 ? 0 : Fail(code, kHttpBadReply.text);
}
