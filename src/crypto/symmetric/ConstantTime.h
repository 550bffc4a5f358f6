// Comparing and choosing without a branch, for values that an attacker may guess at piece by piece.
#pragma once

#include <cstddef>
#include <cstdint>

// Masks: all ones for true, zero for false. The barrier keeps the compiler from finding out that a
// mask has only two values and branching on it.
inline std::uint64_t HideFromOptimizer(std::uint64_t value) {
    __asm__("" : "+r"(value));
    return value;
}
inline std::uint64_t MaskOfBit(std::uint64_t bit) {
    return HideFromOptimizer(std::uint64_t{0} - bit);
}
inline std::uint64_t MaskIfZero(std::uint64_t value) {
    return MaskOfBit((~value & (value - 1)) >> 63);
}
inline std::uint64_t MaskIfEqual(std::uint64_t left, std::uint64_t right) {
    return MaskIfZero(left ^ right);
}
inline std::uint64_t MaskIfLess(std::uint64_t left, std::uint64_t right) {
    return MaskOfBit((left ^ ((left ^ right) | ((left - right) ^ right))) >> 63);
}
inline std::uint64_t Select(std::uint64_t mask, std::uint64_t ifSet, std::uint64_t ifClear) {
    return ifClear ^ (mask & (ifSet ^ ifClear));
}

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
