// Text that is put together from many short pieces, as markup is: most have a handful of bytes, and
// a call of memcpy for each would cost more than everything else in a translation.
#pragma once

#include <algorithm>
#include <cstring>
#include <memory>
#include <string_view>
#include <utility>

#include "runtime/ByteString.h"

class FormText {
public:
    void Add(char byte) {
        Reserve(1);
        bytes_[length_++] = byte;
    }
    // Inlined, so that pieces of markup are plain stores.
    template <class... Texts>
    [[gnu::always_inline]] void Add(const Texts&... texts) {
        AddPieces(std::string_view(texts)...);
    }

    void Clear() { length_ = 0; }
    // Valid until the next change.
    std::string_view View() const { return {bytes_.get(), length_}; }
    char* Data() { return bytes_.get(); }
    // Appends the text to another and begins a new one.
    [[nodiscard]] int MoveTo(ByteString& out) {
        const int code = out.Append(bytes_.get(), static_cast<std::int64_t>(length_));
        length_ = 0;
        if (capacity_ > kKeptCapacity) {
            bytes_.reset();
            capacity_ = 0;
        }
        return code;
    }

private:
    static constexpr std::size_t kKeptCapacity = std::size_t{1} << 20;

    void Reserve(std::size_t count) {
        if (count > capacity_ - length_) {
            Grow(count);
        }
    }
    void Grow(std::size_t count) {
        const std::size_t capacity = std::max<std::size_t>(2 * (length_ + count), 4096);
        auto bytes = std::make_unique_for_overwrite<char[]>(capacity);
        std::copy_n(bytes_.get(), length_, bytes.get());
        bytes_ = std::move(bytes);
        capacity_ = capacity;
    }

    template <class... Pieces>
    [[gnu::always_inline]] void AddPieces(Pieces... pieces) {
        Reserve((pieces.size() + ...));
        char* at = bytes_.get() + length_;
        ((Copy(at, pieces.data(), pieces.size()), at += pieces.size()), ...);
        length_ = static_cast<std::size_t>(at - bytes_.get());
    }

    // Up to 16 bytes as two words that may overlap.
    [[gnu::always_inline]] static void Copy(char* to, const char* from, std::size_t count) {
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

    std::unique_ptr<char[]> bytes_;
    std::size_t capacity_ = 0;
    std::size_t length_ = 0;
};
