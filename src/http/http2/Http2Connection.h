// The client's side of one HTTP/2 connection, without a socket: it takes the bytes that arrive, and
// queues whole frames for its owner to send. It runs one request at a time.
//
// A failure is final, and ErrorText tells it: 1 and 6 for a fault in the frames, 162 for a stream
// that the server has ended early, 151 for a malformed response. One of the sink is passed on.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "http/http2/Hpack.h"
#include "http/http2/Http2Frame.h"
#include "http/http2/Http2Stream.h"
#include "net/OutputQueue.h"

class Http2Connection {
public:
    static constexpr std::size_t kMostDataInFrame = 16384;

    explicit Http2Connection(int localWindowSize) : localWindow_(localWindowSize) {}

    struct Request {
        const HpackFields& fields;
        std::string_view unindexed;  // names between commas
        bool endsStream;
        bool isHead;
    };
    // The first one is preceded by the preface. The sink is borrowed until CloseStream.
    [[nodiscard]] int StartRequest(const Request& request, ResponseSink& sink);
    // What both windows and the server's frame size allow for the next frame.
    std::size_t SendAllowance() const;
    bool MaySend() const { return stream_.MaySend(); }
    // One frame, within the allowance.
    [[nodiscard]] int SendData(std::string_view bytes, bool endsStream);
    // Cancels the stream unless it has ended both ways.
    void CloseStream();

    [[nodiscard]] int OnDataIn(std::string_view bytes);

    std::string_view Output() const { return output_.View(); }
    void ConsumeOutput(std::size_t count);

    // Whether it can take another request.
    bool IsReusable() const { return !isEnding_ && nextStreamId_ <= kHttp2Most; }
    const std::string& ErrorText() const { return errorText_; }

private:
    static constexpr std::int64_t kFirstWindow = 65535;

    // Http2Connection.cpp
    int SendPreface();
    int Send(const Http2Frame& frame);
    int Answer(const Http2Frame& frame);
    int RefillWindow(std::int64_t& window, std::uint32_t streamId);
    int Fail(int code, std::string text);
    int FailProtocol(std::string text = "PROTOCOL_ERROR");

    // Http2ConnectionFrames.cpp
    int HandleFrame(const Http2Frame& frame);
    bool IsOurs(std::uint32_t streamId) const {
        return streamId == stream_.id && stream_.IsActive();
    }
    int OnData(const Http2Frame& frame);
    int OnHeaders(const Http2Frame& frame);
    int OnPriority(const Http2Frame& frame);
    int OnRstStream(const Http2Frame& frame);
    int OnSettings(const Http2Frame& frame);
    int OnPushPromise(const Http2Frame& frame);
    int OnPing(const Http2Frame& frame);
    int OnGoAway(const Http2Frame& frame);
    int OnWindowUpdate(const Http2Frame& frame);
    int OnContinuation(const Http2Frame& frame);
    int TakeFragment(const Http2Frame& frame, std::string_view fragment);
    int ApplySetting(std::uint16_t id, std::uint32_t value);
    int EndStreamEarly(std::uint32_t errorCode);
    int FailTooShort(const char* frameName);
    int CheckReply(int code);

    const std::int64_t localWindow_;
    std::int64_t receiveWindow_ = kFirstWindow;
    std::int64_t sendWindow_ = kFirstWindow;
    std::int64_t peerInitialWindow_ = kFirstWindow;
    std::size_t peerFrameSize_ = kMostDataInFrame;
    std::uint32_t nextStreamId_ = 1;
    bool hasSettings_ = false;
    bool isEnding_ = false;  // after GOAWAY or a failure
    Http2Stream stream_;
    HpackEncoder encoder_;
    HpackDecoder decoder_;

    std::string partialFrame_;
    // A header block whose last frame has not come yet.
    struct HeaderBlock {
        std::uint32_t streamId = 0;  // 0 without one
        bool endsStream = false;
        std::size_t frameRoom = kMostHeaderBytes;  // where it belongs to no stream of ours
        std::string bytes{};
    } block_;

    OutputQueue output_;
    std::size_t unsentAnswers_ = 0;
    std::string errorText_;
};
