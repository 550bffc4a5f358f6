// What the kernels of AES and GCM share on x86-64. A register holds one block, or four of them.
#pragma once

#include "crypto/symmetric/VectorMemory.h"
#include "crypto/symmetric/aes/Aes.h"

// g++ 12 takes the undefined operands inside its own AVX-512 intrinsics for mistakes of ours.
#if !defined(__clang__)
#pragma GCC diagnostic ignored "-Wuninitialized"
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#endif

#define AES_TARGET __attribute__((target("aes,pclmul,ssse3,sse4.1")))
#define AES_INLINE AES_TARGET __attribute__((always_inline)) inline
#define VAES_TARGET \
    __attribute__((target("vaes,vpclmulqdq,avx512f,avx512bw,avx512dq,avx512vl,aes,pclmul")))
#define VAES_INLINE VAES_TARGET __attribute__((always_inline)) inline

// Turns the order of bytes round, so that the counter in a block is a number, and GHASH has its
// highest powers in the lowest bits.
AES_INLINE __m128i Reverse(__m128i block) {
    return _mm_shuffle_epi8(block, _mm_set_epi64x(0x0001020304050607, 0x08090a0b0c0d0e0f));
}
VAES_INLINE __m512i Reverse(__m512i blocks) {
    return _mm512_shuffle_epi8(
        blocks, _mm512_broadcast_i32x4(_mm_set_epi64x(0x0001020304050607, 0x08090a0b0c0d0e0f)));
}

// The numbers that follow a reversed counter; the high bytes stay.
AES_INLINE __m128i AddToCounter(__m128i counter, int count) {
    return _mm_add_epi32(counter, _mm_set_epi32(0, 0, 0, count));
}
VAES_INLINE __m512i FourCounters(__m128i counter) {
    return _mm512_add_epi32(_mm512_broadcast_i32x4(counter),
                            _mm512_set_epi32(0, 0, 0, 3, 0, 0, 0, 2, 0, 0, 0, 1, 0, 0, 0, 0));
}

inline __m128i RoundKey(const AesSchedule& schedule, int round) {
    return LoadVector(schedule.words + 4 * round);
}

VAES_INLINE __m512i FourRoundKeys(const AesSchedule& schedule, int round) {
    return _mm512_broadcast_i32x4(RoundKey(schedule, round));
}
