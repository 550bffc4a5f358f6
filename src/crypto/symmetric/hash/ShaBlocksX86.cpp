// SHA-1 and SHA-2 with the instructions of x86-64 processors.
#if defined(__x86_64__)

#include <utility>

#include "crypto/symmetric/VectorMemory.h"
#include "crypto/symmetric/hash/Sha2Rounds.h"
#include "crypto/symmetric/hash/ShaBlocks.h"
#include "runtime/ByteOrder.h"

// Lets single functions use these instructions while the rest of the file is compiled without
// them. Such a function may run only on a processor that has them.
#define SHA_TARGET __attribute__((target("sha,ssse3,sse4.1")))
#define SHA_INLINE SHA_TARGET __attribute__((always_inline)) inline

namespace {

// Four rounds of SHA-1 with words 4 * kGroup to 4 * kGroup + 3 of the schedule. `e` holds what the
// fifth variable follows from; the schedule is a ring of four vectors.
template <int kGroup>
SHA_INLINE void Sha1Group(__m128i& abcd, __m128i& e, __m128i* schedule) {
    // The slot holds the words of four groups ago, which are the oldest still needed, and receives
    // those of this group.
    __m128i& words = schedule[kGroup & 3];
    // The first four groups use the message words as they were loaded; later ones compute theirs
    // from the ring.
    if constexpr (kGroup >= 4) {
        // Together the three steps make W[t-3] ^ W[t-8] ^ W[t-14] ^ W[t-16], rotated by one. The
        // last instruction also handles the fourth word, which depends on the first one of this
        // same group.
        words = _mm_sha1msg1_epu32(words, schedule[(kGroup + 1) & 3]);
        words = _mm_xor_si128(words, schedule[(kGroup + 2) & 3]);
        words = _mm_sha1msg2_epu32(words, schedule[(kGroup + 3) & 3]);
    }
    // At the start `e` is the variable itself and is simply added. Later it holds the `abcd` of
    // four rounds before, whose a, rotated by 30, is the present fifth variable; sha1nexte does
    // both the rotation and the addition.
    const __m128i input = kGroup == 0 ? _mm_add_epi32(e, words) : _mm_sha1nexte_epu32(e, words);
    // Must be saved before the rounds replace `abcd`, since the next group derives its fifth
    // variable from it.
    e = abcd;
    // The last argument selects function and constant for each 20 rounds: groups 0 to 4 give 0,
    // groups 15 to 19 give 3.
    abcd = _mm_sha1rnds4_epu32(abcd, input, kGroup / 5);
}

// The fold over the comma operator runs the groups strictly in ascending order, as each needs the
// variables and the schedule that the one before left.
template <int... kGroup>
SHA_INLINE void Sha1Groups(__m128i& abcd, __m128i& e, __m128i* schedule,
                           std::integer_sequence<int, kGroup...>) {
    (Sha1Group<kGroup>(abcd, e, schedule), ...);
}

// Four rounds of SHA-256. The instructions want the variables as a, b, e, f and c, d, g, h.
template <int kGroup>
SHA_INLINE void Sha256Group(__m128i& abef, __m128i& cdgh, __m128i* schedule) {
    __m128i& words = schedule[kGroup & 3];
    if constexpr (kGroup >= 4) {
        const __m128i& last = schedule[(kGroup + 3) & 3];
        // Adds W[t-16], the sigma of W[t-15] and W[t-7]. For group 4 the ring holds words 0 to 15,
        // and the shift by 4 bytes picks words 9 to 12 out of the last two vectors.
        words = _mm_add_epi32(_mm_sha256msg1_epu32(words, schedule[(kGroup + 1) & 3]),
                              _mm_alignr_epi8(last, schedule[(kGroup + 2) & 3], 4));
        // Adds the sigma of W[t-2]. The upper two words need the lower two of this same vector,
        // which the instruction works out first.
        words = _mm_sha256msg2_epu32(words, last);
    }
    const __m128i input = _mm_add_epi32(words, LoadVector(&kSha256RoundConstants[4 * kGroup]));
    // Each instruction does two rounds and returns the new a, b, e, f, while the old ones become
    // c, d, g, h. So the two variables swap roles here and swap back on the next line.
    cdgh = _mm_sha256rnds2_epu32(cdgh, abef, input);
    // The instruction reads its two inputs from the lower half, so the shuffle brings words 2 and
    // 3 down.
    abef = _mm_sha256rnds2_epu32(abef, cdgh, _mm_shuffle_epi32(input, 0x0e));
}

template <int... kGroup>
SHA_INLINE void Sha256Groups(__m128i& abef, __m128i& cdgh, __m128i* schedule,
                             std::integer_sequence<int, kGroup...>) {
    (Sha256Group<kGroup>(abef, cdgh, schedule), ...);
}

// SHA-512 makes the schedules of four blocks at once, one block in each lane; the rounds, which
// depend on each other, follow block by block. Vectors pass by reference here, since functions
// without a target attribute cannot pass them otherwise; all is inlined into one that has it.
constexpr int kLanes = 4;
using Lanes = std::uint64_t __attribute__((vector_size(8 * kLanes)));

// Rotations by 1 and 8 and a shift by 7, spelled as shifts because the vector type has no rotation
// operator. The shift binds tighter than the XOR.
[[gnu::always_inline]] inline void AddSigma0(Lanes& sum, const Lanes& x) {
    sum += (x >> 1 | x << 63) ^ (x >> 8 | x << 56) ^ x >> 7;
}

[[gnu::always_inline]] inline void AddSigma1(Lanes& sum, const Lanes& x) {
    sum += (x >> 19 | x << 45) ^ (x >> 61 | x << 3) ^ x >> 6;
}

// Every word of the four schedules, with its round constant added.
[[gnu::always_inline]] inline void FourSchedules(Lanes (&inputs)[80], const std::uint8_t* data) {
    Lanes schedule[16];
    for (int i = 0; i < 16; i++) {
        const std::uint8_t* word = data + 8 * i;
        // Lane k receives word i of block k, blocks being 128 bytes apart: for i = 3, lane 2 reads
        // from byte 24 + 256 = 280.
        schedule[i] = Lanes{LoadBig<std::uint64_t>(word), LoadBig<std::uint64_t>(word + 128),
                            LoadBig<std::uint64_t>(word + 256), LoadBig<std::uint64_t>(word + 384)};
        inputs[i] = schedule[i] + kSha512RoundConstants[i];
    }
    for (int round = 16; round < 80; round += 16) {
#pragma GCC unroll 16
        for (int i = 0; i < 16; i++) {
            // With t = round + i, the slot still holds W[t-16], so adding to it in place is
            // enough. Slots i + 1, i + 14 and i + 9 are W[t-15], W[t-2] and W[t-7]; from i = 2 on,
            // W[t-2] was already renewed in this pass, so the order of the loop matters.
            Lanes& word = schedule[i];
            AddSigma0(word, schedule[(i + 1) & 15]);
            AddSigma1(word, schedule[(i + 14) & 15]);
            word += schedule[(i + 9) & 15];
            inputs[round + i] = word + kSha512RoundConstants[round + i];
        }
    }
}

// `kRound` counts within the eight rounds only; the caller moves `inputs` forward to reach the
// later ones.
template <int... kRound>
[[gnu::always_inline]] inline void EightRounds(Sha2Variables<Sha512Functions>& variables,
                                               const Lanes* inputs, int lane,
                                               std::integer_sequence<int, kRound...>) {
    (Sha2Round<Sha512Functions, kRound>(variables, inputs[kRound][lane]), ...);
}

[[gnu::always_inline]] inline void Sha512FourBlocks(std::uint64_t* state,
                                                    const std::uint8_t* data) {
    Lanes inputs[80];
    FourSchedules(inputs, data);
    // The lanes hold consecutive blocks of one message, so each has to start from the state that
    // the block before it was added to.
    for (int lane = 0; lane < kLanes; lane++) {
        Sha2Variables<Sha512Functions> variables(state);
        for (int round = 0; round < 80; round += 8) {
            EightRounds(variables, inputs + round, lane, std::make_integer_sequence<int, 8>());
        }
        variables.AddTo(state);
    }
}

}  // namespace

SHA_TARGET void Sha1BlocksShaNi(std::uint32_t* state, const std::uint8_t* data, std::size_t count) {
    // Reverses all 16 bytes: this turns the big-endian words around and also puts the first word
    // into the highest lane, where the SHA-1 instructions expect it.
    const __m128i reversed = _mm_set_epi64x(0x0001020304050607, 0x08090a0b0c0d0e0f);
    // Reverses the words, so that a is in the highest lane; the same shuffle undoes it at the end.
    __m128i abcd = _mm_shuffle_epi32(LoadVector(state), 0x1b);
    __m128i e = _mm_set_epi32(static_cast<int>(state[4]), 0, 0, 0);
    for (; count > 0; count--, data += 64) {
        const __m128i oldAbcd = abcd, oldE = e;
        __m128i schedule[4];
        for (int i = 0; i < 4; i++) {
            schedule[i] = _mm_shuffle_epi8(LoadVector(data + 16 * i), reversed);
        }
        Sha1Groups(abcd, e, schedule, std::make_integer_sequence<int, 20>());
        // After the last group `e` holds the `abcd` of four rounds before, so it still needs its
        // rotation, which comes together with adding the old value.
        e = _mm_sha1nexte_epu32(e, oldE);
        abcd = _mm_add_epi32(abcd, oldAbcd);
    }
    StoreVector(state, _mm_shuffle_epi32(abcd, 0x1b));
    state[4] = static_cast<std::uint32_t>(_mm_extract_epi32(e, 3));
}

SHA_TARGET void Sha256BlocksShaNi(std::uint32_t* state, const std::uint8_t* data,
                                  std::size_t count) {
    // Swaps the bytes within each word and keeps the order of the words, unlike the mask for
    // SHA-1.
    const __m128i bigEndian = _mm_set_epi64x(0x0c0d0e0f08090a0b, 0x0405060700010203);
    // The names of the two shuffled vectors list their words from the lowest lane up. The next two
    // steps join their halves so that a and c end up in the highest lanes of `abef` and `cdgh`.
    const __m128i badc = _mm_shuffle_epi32(LoadVector(state), 0xb1);
    const __m128i hgfe = _mm_shuffle_epi32(LoadVector(state + 4), 0x1b);
    __m128i abef = _mm_alignr_epi8(badc, hgfe, 8);
    __m128i cdgh = _mm_blend_epi16(hgfe, badc, 0xf0);
    for (; count > 0; count--, data += 64) {
        const __m128i oldAbef = abef, oldCdgh = cdgh;
        __m128i schedule[4];
        for (int i = 0; i < 4; i++) {
            schedule[i] = _mm_shuffle_epi8(LoadVector(data + 16 * i), bigEndian);
        }
        Sha256Groups(abef, cdgh, schedule, std::make_integer_sequence<int, 16>());
        abef = _mm_add_epi32(abef, oldAbef);
        cdgh = _mm_add_epi32(cdgh, oldCdgh);
    }
    // Undoes the arrangement: from the lowest lane up these are a, b, e, f and g, h, c, d. The
    // blend then yields a to d and the byte shift e to h.
    const __m128i feba = _mm_shuffle_epi32(abef, 0x1b);
    const __m128i dchg = _mm_shuffle_epi32(cdgh, 0xb1);
    StoreVector(state, _mm_blend_epi16(feba, dchg, 0xf0));
    StoreVector(state + 4, _mm_alignr_epi8(dchg, feba, 8));
}

__attribute__((target("avx2,bmi,bmi2"))) void Sha512BlocksAvx2(std::uint64_t* state,
                                                               const std::uint8_t* data,
                                                               std::size_t count) {
    // Only whole groups of four blocks go through the vectors; the up to three left over go to
    // Sha512Blocks. Ten blocks make two groups and leave two.
    for (; count >= kLanes; count -= kLanes, data += 128 * kLanes) {
        Sha512FourBlocks(state, data);
    }
    Sha512Blocks(state, data, count);
}

// The same, with rotating instructions for the schedules.
__attribute__((target("avx512f,avx512vl,avx2,bmi,bmi2"))) void Sha512BlocksAvx512(
    std::uint64_t* state, const std::uint8_t* data, std::size_t count) {
    for (; count >= kLanes; count -= kLanes, data += 128 * kLanes) {
        Sha512FourBlocks(state, data);
    }
    Sha512Blocks(state, data, count);
}

#endif
