// The checked cursor through which all TLS messages are read.
//
// A read that finds too few bytes gives 0 or the empty text and marks the reader as failed, for
// good; so a message is read to its end and checked once. A field that was opened reports its
// failures to the reader that it came from, which must outlive it. The bytes are borrowed.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "runtime/ByteOrder.h"

class TlsReader {
public:
    explicit TlsReader(std::string_view bytes) : rest_(bytes), hasFailed_(&ownFailure_) {}
    TlsReader(const TlsReader&) = delete;
    TlsReader& operator=(const TlsReader&) = delete;

    bool HasFailed() const { return *hasFailed_; }
    // False after a failure too, so that loops end.
    bool HasMore() const { return !HasFailed() && !rest_.empty(); }
    std::string_view Rest() const { return rest_; }
    // Bytes that are left count as a failure. True when all went well.
    bool Finish() {
        *hasFailed_ |= !rest_.empty();
        return !HasFailed();
    }

    std::string_view Bytes(std::size_t count) {
        if (HasFailed() || count > rest_.size()) {
            *hasFailed_ = true;
            return {};
        }
        const std::string_view bytes = rest_.substr(0, count);
        rest_.remove_prefix(count);
        return bytes;
    }
    // Big-endian, of up to four bytes.
    std::uint32_t Number(std::size_t width) {
        const std::string_view bytes = Bytes(width);
        return static_cast<std::uint32_t>(GetUInt64BEn(
            reinterpret_cast<const std::uint8_t*>(bytes.data()), static_cast<int>(bytes.size())));
    }
    std::uint8_t U8() { return static_cast<std::uint8_t>(Number(1)); }
    std::uint16_t U16() { return static_cast<std::uint16_t>(Number(2)); }

    // A field behind a length of `lengthWidth` bytes: as bytes, as a reader, as 16-bit numbers.
    std::string_view Field(std::size_t lengthWidth) { return Bytes(Number(lengthWidth)); }
    TlsReader Open(std::size_t lengthWidth) { return TlsReader(Field(lengthWidth), hasFailed_); }
    std::vector<std::uint16_t> U16List(std::size_t lengthWidth) {
        TlsReader list = Open(lengthWidth);
        std::vector<std::uint16_t> values;
        values.reserve(list.rest_.size() / 2);
        while (list.HasMore()) {
            values.push_back(list.U16());
        }
        return values;
    }

private:
    TlsReader(std::string_view bytes, bool* hasFailed) : rest_(bytes), hasFailed_(hasFailed) {}

    std::string_view rest_;
    bool ownFailure_ = false;
    bool* hasFailed_;
};
