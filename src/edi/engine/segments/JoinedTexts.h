// The texts of a segment's composites, each made when it is first asked for. Hosts ask for nearly
// all of them, so the memory stays for the next segment. No text moves while others are added.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "edi/engine/segments/EdiDelimiters.h"

class JoinedTexts {
public:
    class Text {
    public:
        std::string_view View() const { return {buffer_.data(), length_}; }  // NUL-ended

    private:
        friend class JoinedTexts;
        // Answers where `count` more bytes and a NUL go.
        char* MakeRoom(std::size_t count) {
            if (buffer_.size() - length_ <= count) {
                buffer_.resize(length_ + count + 1);
            }
            return buffer_.data() + length_;
        }
        void Append(std::string_view bytes);

        std::string buffer_;
        std::size_t length_ = 0;
    };

    JoinedTexts() = default;
    // A copy makes its own.
    JoinedTexts(const JoinedTexts&) {}
    JoinedTexts& operator=(const JoinedTexts&) = delete;

    void Clear() {
        for (const std::uint32_t part : parts_) {
            slots_[part] = 0;
        }
        parts_.clear();
    }
    // Null when the part has no text yet.
    const Text* Find(std::uint32_t part) const {
        return part < slots_.size() && slots_[part] != 0 ? texts_[slots_[part] - 1].get() : nullptr;
    }
    // An empty text, whose values will be escaped with these delimiters. `keepsRelease` leaves the
    // release character as it is.
    Text& Add(std::uint32_t part, const EdiDelimiters& delimiters, bool keepsRelease);
    // 0 for no separator before the value.
    void AppendValue(Text& text, char separator, std::string_view value) const {
        char* const start = text.MakeRoom(value.size() + 1);
        const std::size_t skipped = separator != 0 ? 1 : 0;
        const std::size_t length = text.length_ + skipped;
        *start = separator;
        char* out = start + skipped;
        for (const char byte : value) {
            if (isDelimiter_[static_cast<unsigned char>(byte)]) [[unlikely]] {
                text.length_ = length;
                return AppendEscaped(text, value);
            }
            *out++ = byte;
        }
        *out = '\0';
        text.length_ = length + value.size();
    }

private:
    void AppendEscaped(Text& text, std::string_view value) const;

    std::vector<std::uint32_t> slots_;  // by part: its text, from 1
    std::vector<std::uint32_t> parts_;  // by text
    std::vector<std::unique_ptr<Text>> texts_;
    EdiDelimiters delimiters_;
    bool keepsRelease_ = false;
    std::array<bool, 256> isDelimiter_{};
};
