// Masks the secrets in what a server sends, for the transcript: the values of its secret headers,
// and the coded headers of HTTP/2, which cannot be masked in part. The length stays.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// For one connection, whose bytes come in any cutting.
class TranscriptMask {
public:
    std::string Mask(std::string_view bytes, bool isHttp2);

private:
    char MaskText(char c);
    char MaskFrame(char c);

    std::string start_;  // of the line up to its colon, or of the frame
    bool isInStart_ = true;
    bool isSecret_ = false;
    std::uint32_t frameLeft_ = 0;
};
