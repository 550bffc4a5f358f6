// Comparison of tags, MACs and other values that an attacker may guess at byte by byte.
#pragma once

#include <cstddef>
#include <cstdint>

// Takes the same time wherever the first difference is.
inline bool EqualConstantTime(const void* left, const void* right, std::size_t length) {
    const auto* a = static_cast<const volatile std::uint8_t*>(left);
    const auto* b = static_cast<const volatile std::uint8_t*>(right);
    std::uint8_t difference = 0;
    for (std::size_t i = 0; i < length; i++) {
        difference = static_cast<std::uint8_t>(difference | (a[i] ^ b[i]));
    }
    return difference == 0;
}
