// Text that is put together from many short pieces, as markup is: most have a handful of bytes, and
// a call of memcpy for each would cost more than everything else in a translation.
#pragma once

#include <cstring>
#include <string_view>
#include <vector>

#include "runtime/ByteString.h"

class FormText {
public:
    void Add(char byte) {
        Reserve(1);
        bytes_[length_++] = byte;
    }
    template <class... Pieces>
    void Add(std::string_view first, const Pieces&... others) {
        Reserve(first.size());
        Copy(bytes_.data() + length_, first.data(), first.size());
        length_ += first.size();
        if constexpr (sizeof...(others) > 0) {
            Add(others...);
        }
    }

    void Clear() { length_ = 0; }
    // Appends the text to another and begins a new one.
    [[nodiscard]] int MoveTo(ByteString& out) {
        const int code = out.Append(bytes_.data(), static_cast<std::int64_t>(length_));
        length_ = 0;
        if (bytes_.size() > kKeptCapacity) {
            bytes_ = {};
        }
        return code;
    }

private:
    static constexpr std::size_t kKeptCapacity = std::size_t{1} << 20;

    void Reserve(std::size_t count) {
        if (count > bytes_.size() - length_) {
            bytes_.resize(std::max<std::size_t>(2 * (length_ + count), 4096));
        }
    }

    // Up to 16 bytes as two words that may overlap.
    static void Copy(char* to, const char* from, std::size_t count) {
        if (count > 16) {
            std::memcpy(to, from, count);
        } else if (count >= 8) {
            CopyEnds<8>(to, from, count);
        } else if (count >= 4) {
            CopyEnds<4>(to, from, count);
        } else if (count >= 2) {
            CopyEnds<2>(to, from, count);
        } else if (count == 1) {
            *to = *from;
        }
    }
    template <std::size_t kWord>
    static void CopyEnds(char* to, const char* from, std::size_t count) {
        char first[kWord];
        char last[kWord];
        std::memcpy(first, from, kWord);
        std::memcpy(last, from + count - kWord, kWord);
        std::memcpy(to, first, kWord);
        std::memcpy(to + count - kWord, last, kWord);
    }

    std::vector<char> bytes_;
    std::size_t length_ = 0;
};
