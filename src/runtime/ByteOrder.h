// Numbers in a stated byte order, at any address.
#pragma once

#include <algorithm>
#include <bit>
#include <concepts>
#include <cstdint>
#include <cstring>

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

template <std::unsigned_integral Word>
inline Word LoadLittle(const void* from) {
    Word value;
    std::memcpy(&value, from, sizeof value);
    return std::endian::native == std::endian::little ? value : SwapBytes(value);
}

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

template <std::unsigned_integral Word>
inline void StoreBig(void* to, Word value) {
    StoreLittle(to, SwapBytes(value));
}

// --- For counts that are only known at run time ---

// Writes the low-order bytes of the value, most significant first, from buffer[start] on.
inline void PutUIntBE(std::uint64_t value, std::uint8_t* buffer, int start, int count) {
    for (int i = count - 1; i >= 0; --i) {
        buffer[start + i] = static_cast<std::uint8_t>(value);
        value >>= 8;
    }
}

// The value of the bytes; 0 for a count below 1.
inline std::uint64_t GetUInt64BEn(const std::uint8_t* buffer, int count) {
    std::uint64_t value = 0;
    for (int i = 0; i < count; ++i) {
        value = value << 8 | buffer[i];
    }
    return value;
}
inline std::uint64_t GetUInt64LE(const std::uint8_t* buffer, int count) {
    std::uint64_t value = 0;
    for (int i = count - 1; i >= 0; --i) {
        value = value << 8 | buffer[i];
    }
    return value;
}

// The value of up to 8, or 4, bytes from `start`, as far as they lie before `end`.
inline std::uint64_t GetUInt64BE(const std::uint8_t* buffer, int end, int start, int count) {
    if (start < 0 || start >= end) {
        return 0;
    }
    return GetUInt64BEn(buffer + start, std::min({count, 8, end - start}));
}
inline std::uint32_t GetUIntBE(const std::uint8_t* buffer, int end, int start, int count) {
    return static_cast<std::uint32_t>(GetUInt64BE(buffer, end, start, std::min(count, 4)));
}

inline void ReverseBytes(std::uint8_t* buffer, int count) {
    if (count > 1) {
        std::reverse(buffer, buffer + count);
    }
}
