// The growable byte buffer under every text and every binary value of the library.
//
// The length says where the content ends; NUL bytes inside are ordinary, and one NUL always
// follows the content, so that it can be handed out as a C text. Short contents live inside the
// object, longer ones on the heap. Whatever can grow returns 0 or 200 (out of memory), and then
// the old content is still there. Copying can fail, so there is no copy constructor; moving
// costs at most the inline buffer.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string_view>

#include "runtime/Errors.h"

// The constant empty texts that reads with a bad index hand out.
inline constexpr char kEmptyText[1] = {0};
inline constexpr char16_t kEmptyWideText[1] = {0};

// The process-wide "ZeroMemory" setting: while it is on, every buffer is wiped before it is freed.
inline std::atomic<bool> wipeReleasedMemory{false};

// Frees a heap buffer, wiping it first when the setting asks for it.
void ReleaseBuffer(void* buffer, std::size_t size);

// The view of a text pointer that may be null.
inline std::string_view ViewOf(const char* text) {
    return text == nullptr ? std::string_view() : std::string_view(text);
}

template <int kInlineLimit>
class BasicByteString {
public:
    static constexpr std::int64_t kMaxLength = 0x7FFFFFFE;
    static constexpr int kRecycledCapacity = 65536;

    BasicByteString() noexcept { inline_[0] = 0; }
    // Throws std::bad_alloc when memory runs out: an empty string would pass for the text.
    explicit BasicByteString(std::string_view text) : BasicByteString() {
        if (Assign(text) != 0) {
            throw std::bad_alloc();
        }
    }
    BasicByteString(BasicByteString&& other) noexcept : BasicByteString() { Take(other); }
    BasicByteString& operator=(BasicByteString&& other) noexcept {
        if (this != &other) {
            Clear();
            Take(other);
        }
        return *this;
    }
    BasicByteString(const BasicByteString&) = delete;
    BasicByteString& operator=(const BasicByteString&) = delete;
    ~BasicByteString() { Clear(); }

    const char* Data() const { return data_; }
    char* Data() { return data_; }
    const std::uint8_t* Bytes() const { return reinterpret_cast<const std::uint8_t*>(data_); }
    std::uint8_t* Bytes() { return reinterpret_cast<std::uint8_t*>(data_); }
    int Length() const { return length_; }
    int Capacity() const { return capacity_; }
    bool IsEmpty() const { return length_ == 0; }
    std::string_view View() const { return {data_, static_cast<std::size_t>(length_)}; }

    // The byte, or 0 outside the content.
    char CharAt(std::int64_t index) const {
        return index >= 0 && index < length_ ? data_[index] : '\0';
    }
    // A pointer to the byte, or to the shared empty text outside the content.
    const char* PtrAt(std::int64_t index) const {
        return index >= 0 && index < length_ ? data_ + index : kEmptyText;
    }

    // Every change of length passes here. Without a source the old prefix stays and added bytes
    // are unset; a source may lie inside the string itself. A negative length counts as 0.
    [[nodiscard]] int SetLength(std::int64_t length, const void* source = nullptr) {
        if (length < 0) {
            length = 0;
        }
        if (length > capacity_) {
            return Grow(length, source);
        }
        if (source != nullptr && length > 0) {
            std::memmove(data_, source, static_cast<std::size_t>(length));
        }
        length_ = static_cast<int>(length);
        data_[length] = 0;
        return 0;
    }

    // As SetLength, with added bytes zero-filled.
    [[nodiscard]] int Resize(std::int64_t length);
    // Makes room for a content of that length without changing it.
    [[nodiscard]] int Reserve(std::int64_t length);
    // Empties the string and gives its heap block back.
    void Clear() noexcept;
    // Empties the string and keeps a small heap block, for texts that are filled over and over.
    void Recycle() noexcept {
        if (capacity_ > kRecycledCapacity || wipeReleasedMemory.load(std::memory_order_relaxed)) {
            Clear();
        } else {
            length_ = 0;
            data_[0] = 0;
        }
    }
    // As Clear, but always overwrites the bytes: for keys, passwords and what is derived from them.
    // Reserve the full length before filling such a string, since growing leaves copies behind.
    void Wipe() noexcept;

    [[nodiscard]] int Assign(const void* bytes, std::int64_t count) {
        return SetLength(bytes == nullptr ? 0 : count, bytes);
    }
    [[nodiscard]] int Assign(std::string_view text) {
        return SetLength(static_cast<std::int64_t>(text.size()), text.data());
    }
    [[nodiscard]] int AssignStr(const char* text) { return Assign(ViewOf(text)); }

    // The bytes may lie inside the string itself. Nothing happens for null or a count below 1.
    [[nodiscard]] int Append(const void* bytes, std::int64_t count) {
        if (bytes == nullptr || count < 1) {
            return 0;
        }
        if (count > capacity_ - length_) {
            return AppendGrowing(bytes, count);
        }
        std::memmove(data_ + length_, bytes, static_cast<std::size_t>(count));
        length_ += static_cast<int>(count);
        data_[length_] = 0;
        return 0;
    }
    [[nodiscard]] int Append(std::string_view text) {
        return Append(text.data(), static_cast<std::int64_t>(text.size()));
    }
    [[nodiscard]] int AppendStr(const char* text) { return Append(ViewOf(text)); }
    [[nodiscard]] int AppendChar(char byte) {
        if (length_ == capacity_) {
            return AppendGrowing(&byte, 1);
        }
        data_[length_++] = byte;
        data_[length_] = 0;
        return 0;
    }
    [[nodiscard]] int AppendRepeat(std::int64_t count, char byte);

    // Whether the pointer leads into the content or to its terminator.
    bool Holds(const void* pointer) const {
        const auto offset =
            reinterpret_cast<std::uintptr_t>(pointer) - reinterpret_cast<std::uintptr_t>(data_);
        return offset <= static_cast<std::uintptr_t>(length_);
    }
    // Adds unset bytes behind the content for the caller to fill. A source inside the content
    // follows it when growing moves it.
    [[nodiscard]] int Extend(std::int64_t count, const char*& source);

    // Removes the first bytes. This moves all that follow: receive and parse buffers advance an
    // index instead and cut once per block.
    void DeleteLeft(std::int64_t count);
    // Removes the last byte, if there is one.
    void Chop() {
        if (length_ > 0) {
            data_[--length_] = 0;
        }
    }

    // Positions of the first match at or after `start`; -1 when there is none. The empty text is
    // found at 0, wherever the search starts.
    int FindChar(char byte, std::int64_t start = 0) const;
    int Find(std::string_view text, std::int64_t start = 0) const;

private:
    bool OnHeap() const { return data_ != inline_; }
    int Grow(std::int64_t length, const void* source);
    int AppendGrowing(const void* bytes, std::int64_t count);
    void Take(BasicByteString& other) noexcept;

    char* data_ = inline_;
    int length_ = 0;
    int capacity_ = kInlineLimit;
    alignas(8) char inline_[kInlineLimit + 1];  // UTF-16 text lives here too
};

extern template class BasicByteString<31>;
extern template class BasicByteString<1024>;
extern template class BasicByteString<4096>;
extern template class BasicByteString<16384>;

// Work buffers that live inside their owner: tokens of the XML and JSON parsers, lines of the
// MIME reader, bodies of HTTP requests.
using ByteString1024 = BasicByteString<1024>;
using ByteString4096 = BasicByteString<4096>;
using ByteString16384 = BasicByteString<16384>;
