// Moves 128-bit vectors of x86-64 processors from and to any address.
#pragma once

#include <immintrin.h>

inline __m128i LoadVector(const void* from) {
    return _mm_loadu_si128(static_cast<const __m128i*>(from));
}

inline void StoreVector(void* to, __m128i value) {
    _mm_storeu_si128(static_cast<__m128i*>(to), value);
}
