// What the kernels of AES and GCM share on x86-64. A register holds one block, or four of them.
#pragma once

#include "crypto/symmetric/Aes.h"
#include "crypto/symmetric/VectorMemory.h"

// g++ 12 takes the undefined operands inside its own AVX-512 intrinsics for mistakes of ours.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"

#define AES_TARGET __attribute__((target("aes,pclmul,ssse3,sse4.1")))
#define AES_INLINE AES_TARGET __attribute__((always_inline)) inline
#define VAES_TARGET \
    __attribute__((target("vaes,vpclmulqdq,avx512f,avx512bw,avx512dq,avx512vl,aes,pclmul")))
#define VAES_INLINE VAES_TARGET __attribute__((always_inline)) inline

inline __m128i RoundKey(const AesSchedule& schedule, int round) {
    return LoadVector(schedule.words + 4 * round);
}

VAES_INLINE __m512i FourRoundKeys(const AesSchedule& schedule, int round) {
    return _mm512_broadcast_i32x4(RoundKey(schedule, round));
}
