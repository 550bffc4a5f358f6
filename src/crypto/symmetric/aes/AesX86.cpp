// AES with the instructions of x86-64 processors: one block in a register, or four of them.
#if defined(__x86_64__)

#include "crypto/symmetric/aes/AesX86.h"

namespace {

// The direction is a template argument, so the choice is made at compile time. The decrypting
// instruction expects round keys in reverse order, the middle ones passed through InvMixColumns,
// so a forward schedule would give wrong blocks.
template <KeySchedule kDirection>
AES_INLINE __m128i Round(__m128i block, __m128i key) {
    return kDirection == KeySchedule::Forward ? _mm_aesenc_si128(block, key)
                                              : _mm_aesdec_si128(block, key);
}
// The last round of AES has no column mixing, and so has its own instruction.
template <KeySchedule kDirection>
AES_INLINE __m128i LastRound(__m128i block, __m128i key) {
    return kDirection == KeySchedule::Forward ? _mm_aesenclast_si128(block, key)
                                              : _mm_aesdeclast_si128(block, key);
}

// An AES instruction takes several cycles, but one or two start in each: so many blocks at once
// keep the unit busy.
template <KeySchedule kDirection, int kCount>
AES_INLINE void RunRounds(const AesSchedule& schedule, __m128i (&blocks)[kCount]) {
    // Key 0 is only XORed in, keys 1 to rounds - 1 serve full rounds, and key `rounds` serves the
    // last one. The schedule thus holds rounds + 1 keys: 11, 13 or 15 for the three key sizes.
    __m128i key = RoundKey(schedule, 0);
    for (__m128i& block : blocks) {
        block = _mm_xor_si128(block, key);
    }
    for (int round = 1; round < schedule.rounds; round++) {
        key = RoundKey(schedule, round);
        for (__m128i& block : blocks) {
            block = Round<kDirection>(block, key);
        }
    }
    key = RoundKey(schedule, schedule.rounds);
    for (__m128i& block : blocks) {
        block = LastRound<kDirection>(block, key);
    }
}

// Loads the whole group before it stores anything, so `in` and `out` may be the same buffer.
template <KeySchedule kDirection, int kCount>
AES_INLINE void CryptGroup(const AesSchedule& schedule, const std::uint8_t* in, std::uint8_t* out) {
    __m128i blocks[kCount];
    for (int i = 0; i < kCount; i++) {
        blocks[i] = LoadVector(in + 16 * i);
    }
    RunRounds<kDirection>(schedule, blocks);
    for (int i = 0; i < kCount; i++) {
        StoreVector(out + 16 * i, blocks[i]);
    }
}

// `counter` is kept reversed, as a number, and is turned back to byte order for each block before
// encryption. The caller's value moves on by kCount, so consecutive groups continue one sequence.
// Only the lowest 32 bits are added to: 0xffffffff is followed by 0, with no carry into the other
// twelve bytes.
template <int kCount>
AES_INLINE void CryptCounterGroup(const AesSchedule& schedule, __m128i& counter,
                                  const std::uint8_t* in, std::uint8_t* out) {
    __m128i blocks[kCount];
    for (int i = 0; i < kCount; i++) {
        blocks[i] = Reverse(AddToCounter(counter, i));
    }
    counter = AddToCounter(counter, kCount);
    RunRounds<KeySchedule::Forward>(schedule, blocks);
    for (int i = 0; i < kCount; i++) {
        StoreVector(out + 16 * i, _mm_xor_si128(blocks[i], LoadVector(in + 16 * i)));
    }
}

// Groups of eight first, then single blocks: 19 blocks make two groups and three singles. A count
// of zero touches no memory.
template <KeySchedule kDirection>
AES_INLINE void CryptBlocks(const AesSchedule& schedule, const std::uint8_t* in, std::uint8_t* out,
                            std::size_t count) {
    for (; count >= 8; count -= 8, in += 128, out += 128) {
        CryptGroup<kDirection, 8>(schedule, in, out);
    }
    for (; count > 0; count--, in += 16, out += 16) {
        CryptGroup<kDirection, 1>(schedule, in, out);
    }
}

// The same round on four blocks, one in each 128-bit lane; each lane needs its own copy of the
// round key, which FourRoundKeys provides.
template <KeySchedule kDirection>
VAES_INLINE __m512i WideRound(__m512i blocks, __m512i key) {
    return kDirection == KeySchedule::Forward ? _mm512_aesenc_epi128(blocks, key)
                                              : _mm512_aesdec_epi128(blocks, key);
}
template <KeySchedule kDirection>
VAES_INLINE __m512i WideLastRound(__m512i blocks, __m512i key) {
    return kDirection == KeySchedule::Forward ? _mm512_aesenclast_epi128(blocks, key)
                                              : _mm512_aesdeclast_epi128(blocks, key);
}

// Four registers of four blocks keep sixteen blocks in flight, in the same key order as RunRounds.
template <KeySchedule kDirection>
VAES_INLINE void RunWideRounds(const AesSchedule& schedule, __m512i (&blocks)[4]) {
    __m512i key = FourRoundKeys(schedule, 0);
    for (__m512i& four : blocks) {
        four = _mm512_xor_si512(four, key);
    }
    for (int round = 1; round < schedule.rounds; round++) {
        key = FourRoundKeys(schedule, round);
        for (__m512i& four : blocks) {
            four = WideRound<kDirection>(four, key);
        }
    }
    key = FourRoundKeys(schedule, schedule.rounds);
    for (__m512i& four : blocks) {
        four = WideLastRound<kDirection>(four, key);
    }
}

// All 256 bytes are read before the first store, as in CryptGroup, so working in place is possible
// here too.
template <KeySchedule kDirection>
VAES_INLINE void CryptSixteen(const AesSchedule& schedule, const std::uint8_t* in,
                              std::uint8_t* out) {
    __m512i blocks[4];
    for (int i = 0; i < 4; i++) {
        blocks[i] = _mm512_loadu_si512(in + 64 * i);
    }
    RunWideRounds<kDirection>(schedule, blocks);
    for (int i = 0; i < 4; i++) {
        _mm512_storeu_si512(out + 64 * i, blocks[i]);
    }
}

}  // namespace

// With a round constant of 0, the instruction puts the S-box result of the source's second word,
// not rotated, into the lowest word of its result. Filling all four words with `word` puts it
// where the instruction looks.
AES_TARGET std::uint32_t AesSubstituteWordNi(std::uint32_t word) {
    const __m128i words = _mm_set1_epi32(static_cast<int>(word));
    return static_cast<std::uint32_t>(_mm_cvtsi128_si32(_mm_aeskeygenassist_si128(words, 0)));
}

AES_TARGET void AesEncryptBlocksNi(const AesSchedule& schedule, const std::uint8_t* in,
                                   std::uint8_t* out, std::size_t count) {
    CryptBlocks<KeySchedule::Forward>(schedule, in, out, count);
}

// The schedule must have been built with KeySchedule::Inverse.
AES_TARGET void AesDecryptBlocksNi(const AesSchedule& schedule, const std::uint8_t* in,
                                   std::uint8_t* out, std::size_t count) {
    CryptBlocks<KeySchedule::Inverse>(schedule, in, out, count);
}

// Every block waits for the one before it; the XOR of the next block with the first round key does
// not.
AES_TARGET void AesEncryptChainNi(const AesSchedule& schedule, const std::uint8_t* previous,
                                  const std::uint8_t* in, std::uint8_t* out, std::size_t count) {
    // The keys are loaded once, since the chain runs block by block and would otherwise fetch them
    // again for each one.
    const int rounds = schedule.rounds;
    __m128i keys[kMaxRijndaelRounds + 1];
    for (int round = 0; round <= rounds; round++) {
        keys[round] = RoundKey(schedule, round);
    }
    __m128i chain = LoadVector(previous);
    for (; count > 0; count--, in += 16, out += 16) {
        chain = _mm_xor_si128(chain, _mm_xor_si128(LoadVector(in), keys[0]));
        // These nine rounds are common to the three key sizes and have a constant count, which
        // lets the loop be unrolled. The loop after it adds none, two or four rounds, for 10, 12
        // or 14 in total.
        for (int round = 1; round < 10; round++) {
            chain = _mm_aesenc_si128(chain, keys[round]);
        }
        for (int round = 10; round < rounds; round++) {
            chain = _mm_aesenc_si128(chain, keys[round]);
        }
        chain = _mm_aesenclast_si128(chain, keys[rounds]);
        StoreVector(out, chain);
    }
}

// Reads the counter once, works on it in a register and writes back the first unused value, so
// that the next call goes on from there.
AES_TARGET void AesCryptCountersNi(const AesSchedule& schedule, std::uint8_t* counter,
                                   const std::uint8_t* in, std::uint8_t* out, std::size_t count) {
    __m128i next = Reverse(LoadVector(counter));
    for (; count >= 8; count -= 8, in += 128, out += 128) {
        CryptCounterGroup<8>(schedule, next, in, out);
    }
    for (; count > 0; count--, in += 16, out += 16) {
        CryptCounterGroup<1>(schedule, next, in, out);
    }
    StoreVector(counter, Reverse(next));
}

// Takes sixteen blocks at a time and leaves fewer than sixteen to the narrower code: 43 blocks
// make two wide groups, one group of eight and three singles.
VAES_TARGET void AesEncryptBlocksVaes(const AesSchedule& schedule, const std::uint8_t* in,
                                      std::uint8_t* out, std::size_t count) {
    for (; count >= 16; count -= 16, in += 256, out += 256) {
        CryptSixteen<KeySchedule::Forward>(schedule, in, out);
    }
    CryptBlocks<KeySchedule::Forward>(schedule, in, out, count);
}

VAES_TARGET void AesDecryptBlocksVaes(const AesSchedule& schedule, const std::uint8_t* in,
                                      std::uint8_t* out, std::size_t count) {
    for (; count >= 16; count -= 16, in += 256, out += 256) {
        CryptSixteen<KeySchedule::Inverse>(schedule, in, out);
    }
    CryptBlocks<KeySchedule::Inverse>(schedule, in, out, count);
}

VAES_TARGET void AesCryptCountersVaes(const AesSchedule& schedule, std::uint8_t* counter,
                                      const std::uint8_t* in, std::uint8_t* out,
                                      std::size_t count) {
    // The lanes hold n, n + 1, n + 2 and n + 3, with n the number in `counter`.
    __m512i next = FourCounters(Reverse(LoadVector(counter)));
    for (; count >= 16; count -= 16, in += 256, out += 256) {
        __m512i blocks[4];
        for (__m512i& four : blocks) {
            four = Reverse(next);
            // Each lane moves on by four, because the register covers four consecutive blocks.
            // After the four registers of one group the lanes start at n + 16.
            next = _mm512_add_epi32(next, _mm512_broadcast_i32x4(_mm_set_epi32(0, 0, 0, 4)));
        }
        RunWideRounds<KeySchedule::Forward>(schedule, blocks);
        for (int i = 0; i < 4; i++) {
            const __m512i data = _mm512_loadu_si512(in + 64 * i);
            _mm512_storeu_si512(out + 64 * i, _mm512_xor_si512(blocks[i], data));
        }
    }
    // The lowest lane is the first unused counter. It must be in memory before the next call,
    // which reads it from there for the remaining blocks.
    StoreVector(counter, Reverse(_mm512_castsi512_si128(next)));
    AesCryptCountersNi(schedule, counter, in, out, count);
}

#endif
