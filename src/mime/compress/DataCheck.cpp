/*
 * Keeps a running check value and length over the plain data, and lays them out as trailer bytes,
 * big-endian for zlib and little-endian for gzip.
 */
#include "mime/compress/DataCheck.h"

#include <zlib.h>

#include "runtime/ByteOrder.h"

void DataCheck::Update(std::string_view data) {
    // A null pointer would make zlib start over.
    if (data.empty() || format_ == DeflateFormat::Raw) {
        return;
    }
    const auto update = format_ == DeflateFormat::Zlib ? adler32_z : crc32_z;
    // The previous value goes back in, so the result does not depend on how the data was split
    // into blocks.
    value_ = static_cast<std::uint32_t>(
        update(value_, reinterpret_cast<const Bytef*>(data.data()), data.size()));
    length_ += static_cast<std::uint32_t>(data.size());
}

std::string DataCheck::Trailer() const {
    std::string trailer;
    if (format_ == DeflateFormat::Zlib) {
        trailer.resize(4);
        StoreBig(trailer.data(), value_);
    } else if (format_ == DeflateFormat::Gzip) {
        trailer.resize(8);
        StoreLittle(trailer.data(), value_);
        StoreLittle(trailer.data() + 4, length_);
    }
    return trailer;
}
