// One response on its way from either version of the protocol to whoever takes it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "http/HttpText.h"

// For all interim replies, headers and trailers of one response.
inline constexpr std::size_t kMostHeaderBytes = 256 * 1024;

// How the end of a body is found.
struct BodyFraming {
    bool hasBody = true;  // not after HEAD, nor with 101, 204 and 304
    bool chunked = false;
    std::int64_t length = -1;  // as announced

    void SetStatus(int code, bool answersHead) {
        hasBody = !answersHead && code != 101 && code != 204 && code != 304;
    }
    // Takes the value of a Content-Length header. False when it is malformed, or a second one that
    // differs.
    bool SetLength(std::string_view value);
};

constexpr bool IsInterimStatus(int code) {
    return code >= 100 && code <= 199 && code != 101;
}

// A result other than 0 ends the reading and becomes its result.
class ResponseSink {
public:
    virtual int OnInterimReply() = 0;
    // HTTP/2 has the header ":status" in its place.
    virtual int OnStatusLine(std::string_view line, std::string_view version, int code,
                             std::string_view reason) = 0;
    // The line as it came; empty in HTTP/2.
    virtual int OnHeader(const HeaderLine& header, std::string_view line) = 0;
    virtual int OnHeadersEnd(const BodyFraming& framing) = 0;
    virtual int OnResponseBody(std::string_view bytes) = 0;
    // The response is whole.
    virtual int EndResponse() = 0;

protected:
    ~ResponseSink() = default;
};
