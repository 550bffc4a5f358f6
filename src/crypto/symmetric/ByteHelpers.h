// Small operations on bytes that ciphers, key derivations and keys share.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

// out = a ^ b, where out may be a or b.
inline void XorBytes(std::uint8_t* out, const std::uint8_t* a, const std::uint8_t* b,
                     std::size_t length) {
    // The compiler takes the widest registers that it may use.
    using Chunk = std::uint64_t __attribute__((vector_size(64)));
    std::size_t i = 0;
    for (; i + sizeof(Chunk) <= length; i += sizeof(Chunk)) {
        Chunk left, right;
        std::memcpy(&left, a + i, sizeof left);
        std::memcpy(&right, b + i, sizeof right);
        left ^= right;
        std::memcpy(out + i, &left, sizeof left);
    }
    for (; i + 8 <= length; i += 8) {
        std::uint64_t left, right;
        std::memcpy(&left, a + i, 8);
        std::memcpy(&right, b + i, 8);
        left ^= right;
        std::memcpy(out + i, &left, 8);
    }
    for (; i < length; i++) {
        out[i] = a[i] ^ b[i];
    }
}

inline void XorBytes(std::uint8_t* target, const std::uint8_t* source, std::size_t length) {
    XorBytes(target, target, source, length);
}

// Adds 1 to a big-endian number whose first byte never changes: the counter of CTR.
inline void IncrementCounter(std::uint8_t* counter, std::size_t length) {
    for (std::size_t i = length - 1; i > 0 && ++counter[i] == 0; i--) {
    }
}
