// AES with the instructions of x86-64 processors: one block in a register, or four of them.
#if defined(__x86_64__)

#include "crypto/symmetric/AesX86.h"

namespace {

// The direction is a template argument, so the choice costs nothing inside the loops. The
// decrypting instruction belongs to the equivalent inverse cipher and needs middle round keys that
// went through InvMixColumns; a forward schedule would give wrong blocks here.
template <KeySchedule kDirection>
AES_INLINE __m128i Round(__m128i block, __m128i key) {
    return kDirection == KeySchedule::Forward ? _mm_aesenc_si128(block, key)
                                              : _mm_aesdec_si128(block, key);
}
// The last round of AES has no MixColumns step, hence an instruction of its own.
template <KeySchedule kDirection>
AES_INLINE __m128i LastRound(__m128i block, __m128i key) {
    return kDirection == KeySchedule::Forward ? _mm_aesenclast_si128(block, key)
                                              : _mm_aesdeclast_si128(block, key);
}

// An AES instruction takes several cycles, but one or two start in each: so many blocks at once
// keep the unit busy.
template <KeySchedule kDirection, int kCount>
AES_INLINE void CryptGroup(const AesSchedule& schedule, const std::uint8_t* in, std::uint8_t* out) {
    // All blocks of the group are loaded before the first is stored, so encrypting in place works.
    __m128i blocks[kCount];
    __m128i key = RoundKey(schedule, 0);
    for (int i = 0; i < kCount; i++) {
        blocks[i] = _mm_xor_si128(LoadVector(in + 16 * i), key);
    }
    // Key 0 is only XORed in, and the last key belongs to the last round. With 10 rounds this loop
    // uses keys 1 to 9, so 11 keys are needed in all. Both directions count upwards, so an inverse
    // schedule has to be stored in its order of use.
    for (int round = 1; round < schedule.rounds; round++) {
        key = RoundKey(schedule, round);
        for (int i = 0; i < kCount; i++) {
            blocks[i] = Round<kDirection>(blocks[i], key);
        }
    }
    key = RoundKey(schedule, schedule.rounds);
    for (int i = 0; i < kCount; i++) {
        StoreVector(out + 16 * i, LastRound<kDirection>(blocks[i], key));
    }
}

// Takes groups of eight while they last, then single blocks: 21 blocks make two groups and five
// singles. A count of zero touches no memory.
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

// Does the same round on four independent blocks, one in each 128-bit lane, with a key that holds
// the round key four times.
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

// Four registers of four blocks each make 16 blocks, or 256 bytes. As in CryptGroup, everything is
// loaded before anything is stored.
template <KeySchedule kDirection>
VAES_INLINE void CryptSixteen(const AesSchedule& schedule, const std::uint8_t* in,
                              std::uint8_t* out) {
    __m512i blocks[4];
    __m512i key = FourRoundKeys(schedule, 0);
    for (int i = 0; i < 4; i++) {
        blocks[i] = _mm512_xor_si512(_mm512_loadu_si512(in + 64 * i), key);
    }
    for (int round = 1; round < schedule.rounds; round++) {
        key = FourRoundKeys(schedule, round);
        for (int i = 0; i < 4; i++) {
            blocks[i] = WideRound<kDirection>(blocks[i], key);
        }
    }
    key = FourRoundKeys(schedule, schedule.rounds);
    for (int i = 0; i < 4; i++) {
        _mm512_storeu_si512(out + 64 * i, WideLastRound<kDirection>(blocks[i], key));
    }
}

}  // namespace

// The instruction puts the S-box result of word 1 into the lowest word, without rotation or round
// constant. Filling all four words with the input makes word 1 the one wanted, and the constant 0
// has no influence on the word that is read.
AES_TARGET std::uint32_t AesSubstituteWordNi(std::uint32_t word) {
    const __m128i words = _mm_set1_epi32(static_cast<int>(word));
    return static_cast<std::uint32_t>(_mm_cvtsi128_si32(_mm_aeskeygenassist_si128(words, 0)));
}

AES_TARGET void AesEncryptBlocksNi(const AesSchedule& schedule, const std::uint8_t* in,
                                   std::uint8_t* out, std::size_t count) {
    CryptBlocks<KeySchedule::Forward>(schedule, in, out, count);
}

AES_TARGET void AesDecryptBlocksNi(const AesSchedule& schedule, const std::uint8_t* in,
                                   std::uint8_t* out, std::size_t count) {
    CryptBlocks<KeySchedule::Inverse>(schedule, in, out, count);
}

// Every block waits for the one before it; the XOR of the next block with the first round key does
// not.
AES_TARGET void AesEncryptChainNi(const AesSchedule& schedule, const std::uint8_t* previous,
                                  const std::uint8_t* in, std::uint8_t* out, std::size_t count) {
    // The keys are copied into a local array first, so that stores through `out` can't oblige the
    // compiler to load them from the schedule again for each block.
    const int rounds = schedule.rounds;
    __m128i keys[kMaxRijndaelRounds + 1];
    for (int round = 0; round <= rounds; round++) {
        keys[round] = RoundKey(schedule, round);
    }
    __m128i chain = LoadVector(previous);
    for (; count > 0; count--, in += 16, out += 16) {
        // XOR may be grouped at will, so this equals (chain ^ in) ^ keys[0], but only one XOR has
        // to wait for the previous block.
        chain = _mm_xor_si128(chain, _mm_xor_si128(LoadVector(in), keys[0]));
        // AES has at least 10 rounds, so rounds 1 to 9 run for every key length and the fixed
        // bound lets the compiler unroll them. The next loop adds none for 10 rounds, two for 12
        // and four for 14.
        for (int round = 1; round < 10; round++) {
            chain = _mm_aesenc_si128(chain, keys[round]);
        }
        for (int round = 10; round < rounds; round++) {
            chain = _mm_aesenc_si128(chain, keys[round]);
        }
        chain = _mm_aesenclast_si128(chain, keys[rounds]);
        // The input block was read above, so it may be overwritten now. `chain` carries the
        // ciphertext on to the next block in a register.
        StoreVector(out, chain);
    }
}

// Needs a processor with VAES and AVX-512, or it stops at an illegal instruction. 45 blocks make
// two passes of 16, and CryptBlocks takes the other 13 as one group of eight and five singles.
VAES_TARGET void AesEncryptBlocksVaes(const AesSchedule& schedule, const std::uint8_t* in,
                                      std::uint8_t* out, std::size_t count) {
    for (; count >= 16; count -= 16, in += 256, out += 256) {
        CryptSixteen<KeySchedule::Forward>(schedule, in, out);
    }
    CryptBlocks<KeySchedule::Forward>(schedule, in, out, count);
}

// The same split with the inverse rounds; the schedule has to be an inverse one too.
VAES_TARGET void AesDecryptBlocksVaes(const AesSchedule& schedule, const std::uint8_t* in,
                                      std::uint8_t* out, std::size_t count) {
    for (; count >= 16; count -= 16, in += 256, out += 256) {
        CryptSixteen<KeySchedule::Inverse>(schedule, in, out);
    }
    CryptBlocks<KeySchedule::Inverse>(schedule, in, out, count);
}

#endif
