// The checked cursor through which the messages of TLS and SSH, and the key files of SSH, are read.
//
// A read that finds too few bytes gives 0 or the empty text, and so do all that follow; so a
// message is read to its end and checked once. A field that was opened also reports its failures to
// the reader that it came from, which must outlive it. The bytes are borrowed.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "runtime/ByteOrder.h"

class ByteReader {
public:
    explicit ByteReader(std::string_view bytes) : rest_(bytes) {}

    bool HasFailed() const { return failed_ || (outer_ != nullptr && outer_->HasFailed()); }
    // Empty after a failure, so that loops end.
    std::string_view Rest() const { return HasFailed() ? std::string_view() : rest_; }
    bool HasMore() const { return !Rest().empty(); }
    // Bytes that are left count as a failure. True when all went well.
    bool Finish() {
        if (!rest_.empty()) {
            Fail();
        }
        return !HasFailed();
    }

    std::string_view Bytes(std::size_t count) {
        if (count > rest_.size() || HasFailed()) {
            Fail();
            return {};
        }
        const std::string_view bytes = rest_.substr(0, count);
        rest_.remove_prefix(count);
        return bytes;
    }

    // Numbers are big-endian.
    std::uint8_t U8() { return static_cast<std::uint8_t>(Number(1)); }
    std::uint16_t U16() { return Word<std::uint16_t>(); }
    std::uint32_t U32() { return Word<std::uint32_t>(); }
    std::uint64_t U64() { return Word<std::uint64_t>(); }
    bool Flag() { return U8() != 0; }
    // Of up to four bytes.
    std::uint32_t Number(std::size_t width) {
        const std::string_view bytes = Bytes(width);
        return static_cast<std::uint32_t>(GetUInt64BEn(
            reinterpret_cast<const std::uint8_t*>(bytes.data()), static_cast<int>(bytes.size())));
    }

    // A field behind a length of `lengthWidth` bytes: as bytes, as a reader, as 16-bit numbers.
    std::string_view Field(std::size_t lengthWidth) { return Bytes(Number(lengthWidth)); }
    ByteReader Open(std::size_t lengthWidth) & {
        ByteReader field(Field(lengthWidth));
        field.outer_ = this;
        return field;
    }
    std::vector<std::uint16_t> U16List(std::size_t lengthWidth) {
        ByteReader list = Open(lengthWidth);
        std::vector<std::uint16_t> values;
        values.reserve(list.rest_.size() / 2);
        while (list.HasMore()) {
            values.push_back(list.U16());
        }
        return values;
    }
    // A string of SSH: its length has 32 bits.
    std::string_view Text() { return Bytes(U32()); }

private:
    void Fail() {
        for (ByteReader* reader = this; reader != nullptr; reader = reader->outer_) {
            reader->failed_ = true;
        }
    }
    template <class Value>
    Value Word() {
        const std::string_view bytes = Bytes(sizeof(Value));
        return bytes.empty() ? 0 : LoadBig<Value>(bytes.data());
    }

    std::string_view rest_;
    ByteReader* outer_ = nullptr;
    bool failed_ = false;
};
