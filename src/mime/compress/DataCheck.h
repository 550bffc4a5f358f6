// The three frames around deflate data, and the check values with which two of them end.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

enum class DeflateFormat { Raw, Zlib, Gzip };  // RFC 1951, 1950, 1952

// Follows the plain data of one stream, and computes only what its format needs.
class DataCheck {
public:
    explicit DataCheck(DeflateFormat format = DeflateFormat::Raw)
        : format_(format), value_(format == DeflateFormat::Zlib ? 1 : 0) {}

    void Update(std::string_view data);
    // Nothing, the Adler-32, or the CRC-32 and the length.
    std::string Trailer() const;

private:
    DeflateFormat format_;
    std::uint32_t value_;
    std::uint32_t length_ = 0;  // modulo 2^32
};
