// What the kernels of AES and GCM share on x86-64. A register holds one block, or four of them.
#pragma once

#include <immintrin.h>

#include "crypto/symmetric/Aes.h"

// g++ 12 takes the undefined operands inside its own AVX-512 intrinsics for mistakes of ours.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"

#define AES_TARGET __attribute__((target("aes,pclmul,ssse3,sse4.1")))
#define AES_INLINE AES_TARGET __attribute__((always_inline)) inline
#define VAES_TARGET \
    __attribute__((target("vaes,vpclmulqdq,avx512f,avx512bw,avx512dq,avx512vl,aes,pclmul")))
#define VAES_INLINE VAES_TARGET __attribute__((always_inline)) inline

inline __m128i LoadBlock(const void* from) {
    return _mm_loadu_si128(static_cast<const __m128i*>(from));
}

inline void StoreBlock(void* to, __m128i value) {
    _mm_storeu_si128(static_cast<__m128i*>(to), value);
}

inline __m128i RoundKey(const AesSchedule& schedule, int round) {
    return LoadBlock(schedule.words + 4 * round);
}

VAES_INLINE __m512i FourRoundKeys(const AesSchedule& schedule, int round) {
    return _mm512_broadcast_i32x4(RoundKey(schedule, round));
}
