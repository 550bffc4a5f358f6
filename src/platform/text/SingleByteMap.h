// A code page whose every byte is one character, as a table.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string_view>

#include "platform/text/TextOutput.h"

namespace platform {

class SingleByteMap {
public:
    constexpr SingleByteMap() = default;

    // The UTF-16 unit of every byte; U+FFFD where the page has none.
    constexpr explicit SingleByteMap(const std::array<char16_t, 256>& units) : units_(units) {
        for (std::size_t byte = 0; byte < bytesByUnit_.size(); ++byte) {
            bytesByUnit_[byte] = static_cast<std::uint8_t>(byte);
        }
        std::sort(bytesByUnit_.begin(), bytesByUnit_.end(), [this](std::uint8_t a, std::uint8_t b) {
            return units_[a] != units_[b] ? units_[a] < units_[b] : a < b;
        });
    }

    void ToUtf16(std::string_view in, Utf16Output& out) const;
    void FromUtf16(std::u16string_view in, ByteOutput& out) const;

private:
    // -1 when the page lacks the character.
    int FindByte(char16_t unit) const;

    std::array<char16_t, 256> units_{};
    std::array<std::uint8_t, 256> bytesByUnit_{};
};

}  // namespace platform
