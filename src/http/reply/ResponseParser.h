// Reads one HTTP/1.x response from bytes that arrive in any cutting. Bytes of the body are handed
// on without a copy. What does not begin with a status line is all body.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "http/reply/ResponseSink.h"

class ResponseParser {
public:
    ResponseParser(ResponseSink& sink, bool answersHead) : sink_(sink), answersHead_(answersHead) {}

    // 151 for a malformed response, or the failure of the sink. Feed no more after either.
    [[nodiscard]] int Feed(std::string_view bytes);

    // Whether the peer's close, and nothing else, would now end the response.
    bool EndsAtClose() const { return state_ == State::Body && remaining_ < 0; }
    // Whether bytes have come behind the end.
    bool HasSurplus() const { return hasSurplus_; }

private:
    enum class State : std::uint8_t {
        StatusLine,
        Interim,
        Headers,
        Body,
        ChunkSize,
        ChunkData,
        ChunkEnd,
        Trailers,
        Done,
    };

    int ReadLine(std::string_view& bytes);
    int ReadBody(std::string_view& bytes);
    int HandleLine(std::string_view line);
    int HandleStatusLine(std::string_view line);
    int HandleHeader(std::string_view line);
    int HandleChunkSize(std::string_view line);
    int BeginBody();
    int End();

    ResponseSink& sink_;
    const bool answersHead_;
    State state_ = State::StatusLine;
    std::string partialLine_;
    std::size_t headerBytes_ = 0;
    BodyFraming framing_;
    std::int64_t remaining_ = -1;  // of the body or the chunk
    bool hasSurplus_ = false;
};
