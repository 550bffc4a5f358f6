// Undoes the content coding of one body that arrives in pieces: gzip, or deflate in its zlib and
// its raw form.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "mime/compress/Decompressor.h"

enum class ContentCoding : std::uint8_t { Gzip, Deflate };

// From the value of a Content-Encoding header; none for a coding that we lack.
std::optional<ContentCoding> FindContentCoding(std::string_view value);

class ContentDecoder {
public:
    static constexpr std::int64_t kNoLimit = INT64_MAX;

    // Decoding fails when the output would pass the limit.
    explicit ContentDecoder(ContentCoding coding, std::int64_t limit = kNoLimit);

    // Gives the sink steps of at most 64 KiB. A failure of the sink is passed on.
    [[nodiscard]] int Feed(std::string_view bytes, const ByteSink& sink);
    // Behind the last piece: fails when the data have begun and not ended.
    [[nodiscard]] int Finish();

    // The text of a failure that was not the sink's; else null.
    const char* ErrorText() const { return errorText_; }

private:
    int Inflate(std::string_view bytes, const ByteSink& sink);
    int Fail(const Failure& failure);

    Decompressor decompressor_{DeflateFormat::Gzip};
    bool knowsFormat_;
    bool hasBegun_ = false;
    std::string start_;  // of deflate data, until it tells their form
    std::int64_t room_;
    const char* errorText_ = nullptr;
};
