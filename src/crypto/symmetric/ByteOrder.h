// Numbers in a stated byte order, at any address.
#pragma once

#include <bit>
#include <concepts>
#include <cstdint>
#include <cstring>

// Works for words of 2, 4 and 8 bytes; a single byte fails to compile.
template <std::unsigned_integral Word>
constexpr Word SwapBytes(Word value) {
    if constexpr (sizeof(Word) == 8) {
        return __builtin_bswap64(value);
    } else if constexpr (sizeof(Word) == 4) {
        return __builtin_bswap32(value);
    } else {
        static_assert(sizeof(Word) == 2);
        return __builtin_bswap16(value);
    }
}

// Copying with memcpy permits addresses that are not aligned for Word.
template <std::unsigned_integral Word>
inline Word LoadLittle(const void* from) {
    Word value;
    std::memcpy(&value, from, sizeof value);
    return std::endian::native == std::endian::little ? value : SwapBytes(value);
}

// Right on either kind of machine: bytes 01 02 03 04 load as 0x04030201 and swap to 0x01020304. On
// a big-endian machine the two swaps cancel out.
template <std::unsigned_integral Word>
inline Word LoadBig(const void* from) {
    return SwapBytes(LoadLittle<Word>(from));
}

template <std::unsigned_integral Word>
inline void StoreLittle(void* to, Word value) {
    if constexpr (std::endian::native != std::endian::little) {
        value = SwapBytes(value);
    }
    std::memcpy(to, &value, sizeof value);
}

// Swapping first makes the little-endian store put the highest byte in front.
template <std::unsigned_integral Word>
inline void StoreBig(void* to, Word value) {
    StoreLittle(to, SwapBytes(value));
}
