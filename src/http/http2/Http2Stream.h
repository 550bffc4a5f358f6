// The one stream of an HTTP/2 connection: its state, its windows, and the rules of a response.
#pragma once

#include <cstdint>

#include "http/http2/HpackTable.h"
#include "http/reply/ResponseSink.h"

// Without server push no stream is ever reserved.
enum class Http2StreamState : std::uint8_t {
    Idle,
    Opened,
    HalfClosedRemote,
    HalfClosedLocal,
    Closed,
    Count,
};

const char* Http2StateName(Http2StreamState state);

struct Http2Stream {
    std::uint32_t id = 0;
    Http2StreamState state = Http2StreamState::Idle;
    std::int64_t sendWindow = 0;
    std::int64_t receiveWindow = 0;
    // What is left for its header frames, and for the fields in them.
    std::size_t frameRoom = kMostHeaderBytes;
    std::size_t fieldRoom = kMostHeaderBytes;

    ResponseSink* sink = nullptr;
    bool answersHead = false;
    bool hasHead = false;
    bool isAnswered = false;  // the sink has had the end
    BodyFraming framing{};
    std::int64_t bodyBytes = 0;

    bool IsActive() const {
        return state != Http2StreamState::Idle && state != Http2StreamState::Closed;
    }
    bool MaySend() const { return IsActive() && state != Http2StreamState::HalfClosedLocal; }
    bool MayReceive() const { return IsActive() && state != Http2StreamState::HalfClosedRemote; }
    void EndSending();

    // 151 for a malformed response, or the failure of the sink.
    [[nodiscard]] int TakeFields(const HpackFields& fields, bool endsStream);
    [[nodiscard]] int TakeData(std::string_view bytes, bool endsStream);

private:
    int TakeHead(const HpackFields& fields);
    int EndReceiving();
    int EndResponse();
};
