// Poly1305 with the vectors of x86-64 processors. Lane n of a vector works on every fourth or
// eighth block and multiplies by that power of r; at the end the lanes meet, each multiplied by the
// power that its last block still lacks. Numbers are cut into limbs that leave room for sums.
#if defined(__x86_64__)

#include <immintrin.h>
#include <strings.h>

#include "crypto/symmetric/stream/Poly1305.h"
#include "runtime/ByteOrder.h"

// g++ 12 takes the undefined operands inside its own AVX-512 intrinsics for mistakes of ours.
#if !defined(__clang__)
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#endif

#define AVX2_TARGET __attribute__((target("avx2")))
#define AVX2_INLINE AVX2_TARGET __attribute__((always_inline)) inline
#define IFMA_TARGET __attribute__((target("avx512f,avx512dq,avx512vl,avx512bw,avx512ifma")))
#define IFMA_INLINE IFMA_TARGET __attribute__((always_inline)) inline

namespace {

// Shorter messages do not earn back the powers.
constexpr std::size_t kShortest = 16;

// The successive powers of r, from the first on, each as the sum of a state.
template <int kCount>
void MakePowers(const Poly1305State& state, std::uint64_t (&powers)[kCount][3]) {
    Poly1305State power = {{1, 0, 0}, {state.r[0], state.r[1]}};
    for (auto& words : powers) {
        MultiplyPoly1305(power);
        for (int i = 0; i < 3; i++) {
            words[i] = power.sum[i];
        }
    }
}

// The limb of that many bits from that bit on; the last one keeps all that is left.
constexpr std::uint64_t CutLimb(const std::uint64_t* words, int bit, int bits) {
    const int word = bit / 64, shift = bit % 64;
    std::uint64_t limb = words[word] >> shift;
    if (shift > 0 && word < 2) {
        limb |= words[word + 1] << (64 - shift);
    }
    return bit + bits >= 130 ? limb : limb & ((std::uint64_t{1} << bits) - 1);
}

// Adds limbs, each below 2^63, into one number, and folds what passes 2^130.
template <int kBits, int kLimbs>
void JoinLimbs(const std::uint64_t (&limbs)[kLimbs], std::uint64_t* sum) {
    unsigned __int128 carry = 0;
    std::uint64_t words[3] = {};
    for (int i = 0; i < kLimbs; i++) {
        carry += limbs[i];
        const int bit = kBits * i, word = bit / 64, shift = bit % 64;
        const auto limb = static_cast<std::uint64_t>(carry) & ((std::uint64_t{1} << kBits) - 1);
        words[word] |= limb << shift;
        if (shift + kBits > 64) {
            words[word + 1] |= limb >> (64 - shift);
        }
        carry >>= kBits;
    }
    // With limbs of 44 bits the last one starts at bit 88 and ends at 132.
    constexpr int kEnd = kBits * kLimbs;
    const std::uint64_t above = static_cast<std::uint64_t>(carry) << (kEnd - 130) | words[2] >> 2;
    words[2] &= 3;
    unsigned __int128 total = static_cast<unsigned __int128>(words[0]) + 5 * above;
    sum[0] = static_cast<std::uint64_t>(total);
    total = (total >> 64) + words[1];
    sum[1] = static_cast<std::uint64_t>(total);
    sum[2] = words[2] + static_cast<std::uint64_t>(total >> 64);
}

// Five limbs of 26 bits in four lanes.
struct NarrowLimbs {
    __m256i limbs[5];
};

AVX2_INLINE void Add(NarrowLimbs& x, const NarrowLimbs& y) {
    for (int i = 0; i < 5; i++) {
        x.limbs[i] = _mm256_add_epi64(x.limbs[i], y.limbs[i]);
    }
}

// Four blocks, in the lanes' order 0, 2, 1, 3.
AVX2_INLINE NarrowLimbs LoadFour(const std::uint8_t* data) {
    const __m256i first = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(data));
    const __m256i second = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(data + 32));
    const __m256i low = _mm256_unpacklo_epi64(first, second);
    const __m256i high = _mm256_unpackhi_epi64(first, second);
    const __m256i mask = _mm256_set1_epi64x(0x3ffffff);
    const __m256i across = _mm256_or_si256(_mm256_srli_epi64(low, 52), _mm256_slli_epi64(high, 12));
    return {{_mm256_and_si256(low, mask), _mm256_and_si256(_mm256_srli_epi64(low, 26), mask),
             _mm256_and_si256(across, mask), _mm256_and_si256(_mm256_srli_epi64(high, 14), mask),
             _mm256_or_si256(_mm256_srli_epi64(high, 40), _mm256_set1_epi64x(1 << 24))}};
}

// Moves what a limb has above 26 bits into the next; the last one's returns to the first, times 5.
template <int kFrom>
AVX2_INLINE void Carry(__m256i* x) {
    const __m256i over = _mm256_srli_epi64(x[kFrom], 26);
    x[kFrom] = _mm256_and_si256(x[kFrom], _mm256_set1_epi64x(0x3ffffff));
    if constexpr (kFrom < 4) {
        x[kFrom + 1] = _mm256_add_epi64(x[kFrom + 1], over);
    } else {
        x[0] = _mm256_add_epi64(x[0], _mm256_add_epi64(over, _mm256_slli_epi64(over, 2)));
    }
}

// `fives` is y times 5, for the products that pass 2^130.
AVX2_INLINE void Multiply(NarrowLimbs& x, const NarrowLimbs& y, const NarrowLimbs& fives) {
    __m256i sums[5];
    for (int i = 0; i < 5; i++) {
        sums[i] = _mm256_mul_epu32(x.limbs[0], y.limbs[i]);
        for (int j = 1; j < 5; j++) {
            const __m256i factor = j <= i ? y.limbs[i - j] : fives.limbs[5 + i - j];
            sums[i] = _mm256_add_epi64(sums[i], _mm256_mul_epu32(x.limbs[j], factor));
        }
    }
    Carry<0>(sums);  // two chains at once
    Carry<3>(sums);
    Carry<1>(sums);
    Carry<4>(sums);
    Carry<2>(sums);
    Carry<0>(sums);
    Carry<3>(sums);
    for (int i = 0; i < 5; i++) {
        x.limbs[i] = sums[i];
    }
}

AVX2_INLINE NarrowLimbs TimesFive(const NarrowLimbs& x) {
    NarrowLimbs fives;
    for (int i = 0; i < 5; i++) {
        fives.limbs[i] = _mm256_add_epi64(x.limbs[i], _mm256_slli_epi64(x.limbs[i], 2));
    }
    return fives;
}

// The powers in the order of the lanes.
AVX2_INLINE NarrowLimbs LanePowers(const std::uint64_t (&powers)[4][3], const int (&exponents)[4]) {
    NarrowLimbs x;
    for (int i = 0; i < 5; i++) {
        alignas(32) std::uint64_t lanes[4];
        for (int lane = 0; lane < 4; lane++) {
            lanes[lane] = CutLimb(powers[exponents[lane] - 1], 26 * i, 26);
        }
        x.limbs[i] = _mm256_load_si256(reinterpret_cast<const __m256i*>(lanes));
    }
    return x;
}

// Three limbs of 44 bits in eight lanes.
struct WideLimbs {
    __m512i limbs[3];
};

// Eight blocks, in the lanes' order 0, 4, 1, 5, 2, 6, 3, 7.
IFMA_INLINE WideLimbs LoadEight(const std::uint8_t* data) {
    const __m512i first = _mm512_loadu_si512(data), second = _mm512_loadu_si512(data + 64);
    const __m512i low = _mm512_unpacklo_epi64(first, second);
    const __m512i high = _mm512_unpackhi_epi64(first, second);
    const __m512i mask = _mm512_set1_epi64(0xfffffffffff);
    const __m512i across = _mm512_or_si512(_mm512_srli_epi64(low, 44), _mm512_slli_epi64(high, 20));
    return {
        {_mm512_and_si512(low, mask), _mm512_and_si512(across, mask),
         _mm512_or_si512(_mm512_srli_epi64(high, 24), _mm512_set1_epi64(std::int64_t{1} << 40))}};
}

IFMA_INLINE void Add(WideLimbs& x, const WideLimbs& y) {
    for (int i = 0; i < 3; i++) {
        x.limbs[i] = _mm512_add_epi64(x.limbs[i], y.limbs[i]);
    }
}

// `twenties` is y times 20: two limbs on, a product is past 2^132, and 2^130 counts as 5.
IFMA_INLINE void Multiply(WideLimbs& x, const WideLimbs& y, const WideLimbs& twenties) {
    const __m512i zero = _mm512_setzero_si512();
    __m512i low[3], high[3];  // of products cut at 52 bits
    for (int i = 0; i < 3; i++) {
        low[i] = high[i] = zero;
        for (int j = 0; j < 3; j++) {
            const __m512i factor = j <= i ? y.limbs[i - j] : twenties.limbs[3 + i - j];
            low[i] = _mm512_madd52lo_epu64(low[i], x.limbs[j], factor);
            high[i] = _mm512_madd52hi_epu64(high[i], x.limbs[j], factor);
        }
    }
    const __m512i mask = _mm512_set1_epi64(0xfffffffffff);
    // The high part of limb n starts 8 bits into limb n + 1.
    low[1] = _mm512_add_epi64(low[1], _mm512_slli_epi64(high[0], 8));
    low[2] = _mm512_add_epi64(low[2], _mm512_slli_epi64(high[1], 8));
    low[1] = _mm512_add_epi64(low[1], _mm512_srli_epi64(low[0], 44));
    low[2] = _mm512_add_epi64(low[2], _mm512_srli_epi64(low[1], 44));
    const __m512i over =  // past 2^130
        _mm512_add_epi64(_mm512_srli_epi64(low[2], 42), _mm512_slli_epi64(high[2], 10));
    low[0] = _mm512_add_epi64(_mm512_and_si512(low[0], mask),
                              _mm512_add_epi64(over, _mm512_slli_epi64(over, 2)));
    x.limbs[0] = _mm512_and_si512(low[0], mask);
    x.limbs[1] = _mm512_add_epi64(_mm512_and_si512(low[1], mask), _mm512_srli_epi64(low[0], 44));
    x.limbs[2] = _mm512_and_si512(low[2], _mm512_set1_epi64(0x3ffffffffff));
}

IFMA_INLINE WideLimbs TimesTwenty(const WideLimbs& x) {
    WideLimbs twenties;
    for (int i = 0; i < 3; i++) {
        twenties.limbs[i] =
            _mm512_add_epi64(_mm512_slli_epi64(x.limbs[i], 4), _mm512_slli_epi64(x.limbs[i], 2));
    }
    return twenties;
}

IFMA_INLINE WideLimbs LanePowers(const std::uint64_t (&powers)[8][3], const int (&exponents)[8]) {
    WideLimbs x;
    for (int i = 0; i < 3; i++) {
        alignas(64) std::uint64_t lanes[8];
        for (int lane = 0; lane < 8; lane++) {
            lanes[lane] = CutLimb(powers[exponents[lane] - 1], 44 * i, 44);
        }
        x.limbs[i] = _mm512_load_si512(lanes);
    }
    return x;
}

}  // namespace

AVX2_TARGET void Poly1305BlocksAvx2(Poly1305State& state, const std::uint8_t* data,
                                    std::size_t count) {
    if (count >= kShortest) {
        std::uint64_t powers[4][3];
        MakePowers(state, powers);
        const NarrowLimbs fourth = LanePowers(powers, {4, 4, 4, 4});
        const NarrowLimbs fourthFives = TimesFive(fourth);
        const NarrowLimbs last = LanePowers(powers, {4, 2, 3, 1});
        NarrowLimbs sum;
        for (int i = 0; i < 5; i++) {  // the sum so far joins the first block
            sum.limbs[i] =
                _mm256_set_epi64x(0, 0, 0, static_cast<long long>(CutLimb(state.sum, 26 * i, 26)));
        }
        for (; count >= 8; count -= 4, data += 64) {
            Add(sum, LoadFour(data));
            Multiply(sum, fourth, fourthFives);
        }
        Add(sum, LoadFour(data));
        Multiply(sum, last, TimesFive(last));
        count -= 4;
        data += 64;
        std::uint64_t limbs[5];
        for (int i = 0; i < 5; i++) {
            alignas(32) std::uint64_t lanes[4];
            _mm256_store_si256(reinterpret_cast<__m256i*>(lanes), sum.limbs[i]);
            limbs[i] = lanes[0] + lanes[1] + lanes[2] + lanes[3];
        }
        JoinLimbs<26>(limbs, state.sum);
        explicit_bzero(powers, sizeof powers);
    }
    Poly1305Blocks(state, data, count);
}

IFMA_TARGET void Poly1305BlocksIfma(Poly1305State& state, const std::uint8_t* data,
                                    std::size_t count) {
    if (count >= kShortest) {
        std::uint64_t powers[8][3];
        MakePowers(state, powers);
        const WideLimbs eighth = LanePowers(powers, {8, 8, 8, 8, 8, 8, 8, 8});
        const WideLimbs eighthTwenties = TimesTwenty(eighth);
        const WideLimbs last = LanePowers(powers, {8, 4, 7, 3, 6, 2, 5, 1});
        WideLimbs sum;
        for (int i = 0; i < 3; i++) {  // the sum so far joins the first block
            sum.limbs[i] = _mm512_zextsi128_si512(
                _mm_cvtsi64_si128(static_cast<long long>(CutLimb(state.sum, 44 * i, 44))));
        }
        for (; count >= 16; count -= 8, data += 128) {
            Add(sum, LoadEight(data));
            Multiply(sum, eighth, eighthTwenties);
        }
        Add(sum, LoadEight(data));
        Multiply(sum, last, TimesTwenty(last));
        count -= 8;
        data += 128;
        std::uint64_t limbs[3];
        for (int i = 0; i < 3; i++) {
            limbs[i] = static_cast<std::uint64_t>(_mm512_reduce_add_epi64(sum.limbs[i]));
        }
        JoinLimbs<44>(limbs, state.sum);
        explicit_bzero(powers, sizeof powers);
    }
    Poly1305Blocks(state, data, count);
}

#endif
