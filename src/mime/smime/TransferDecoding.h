// The stages that undo the text forms in which CMS and content travel.
#pragma once

#include "mime/smime/streams/FilterInputStream.h"
#include "runtime/codec/CodecErrors.h"
#include "runtime/codec/CodecInputStream.h"

inline constexpr std::string_view kPemCmsHeader = "-----BEGIN CMS-----";

// Decodes base64, and passes over all that is not of its alphabet.
class SmimeInputStream : public CodecInputStream {
public:
    SmimeInputStream();
};

// For content that nothing else checks: text that is wrongly called base64 fails.
class StrictBase64InputStream : public CodecInputStream {
public:
    static constexpr Failure kNotBase64{kCodecBadBase64, "Invalid base64 encoded bytes."};

    StrictBase64InputStream();
    [[nodiscard]] int Read(void* buffer, std::int64_t& count) override;
};

// Decodes quoted-printable, with line ends as they are. 781 for a bad escape.
class QpDecodeInputStream : public CodecInputStream {
public:
    QpDecodeInputStream();
    [[nodiscard]] int Read(void* buffer, std::int64_t& count) override;
};

// Gives the text between the marker that the source starts with and the closing one, or 790. What
// follows stays in the source, which is borrowed.
class PemCmsDecodeInputStream : public FilterInputStream {
public:
    explicit PemCmsDecodeInputStream(FilterInputStream& source) : text_(source) {}

private:
    int Fill() override;

    FilterInputStream& text_;
    bool sawHeader_ = false;
};

// Whether every byte is white space or lies between "+" and "z". CMS in binary never passes: it
// has an identifier, with the tag 6, among its first bytes.
bool IsBase64Text(std::string_view text);
// The first 5,000 bytes of the stream if they pass, else none. Nothing is consumed.
[[nodiscard]] int LooksBase64(FilterInputStream& stream, std::string_view& start);
