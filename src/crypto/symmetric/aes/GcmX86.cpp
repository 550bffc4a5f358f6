// AES-GCM with the instructions of x86-64 processors. The rounds of AES and the products of GHASH
// use different units, so the kernels encrypt one group of blocks while they hash another.
#if defined(__x86_64__)

#include "crypto/symmetric/aes/AesX86.h"
#include "crypto/symmetric/aes/Gcm.h"

namespace {

constexpr int kGroup = 8;       // blocks in flight, one in each register
constexpr int kWideGroup = 16;  // four in each register

// Exponent 1 is at index 15 and exponent 16 at index 0.
AES_INLINE __m128i LoadPower(const GcmKey& key, int exponent) {
    return LoadVector(&key.powers[kGcmPowers - exponent]);
}

// Products of double length, summed before they are reduced together.
struct Products {
    // `middle` gathers the cross products. They belong 64 bits above `low` and so overlap both
    // other halves until Reduce splits them.
    __m128i low = _mm_setzero_si128();
    __m128i middle = _mm_setzero_si128();
    __m128i high = _mm_setzero_si128();
};

// The constants choose the halves: 0x00 takes both low ones, 0x11 both high ones, 0x01 and 0x10
// one of each. Sums are XORs and cannot overflow, so any number of products can wait for one
// reduction.
AES_INLINE void AddProduct(Products& sum, __m128i a, __m128i b) {
    sum.low = _mm_xor_si128(sum.low, _mm_clmulepi64_si128(a, b, 0x00));
    sum.high = _mm_xor_si128(sum.high, _mm_clmulepi64_si128(a, b, 0x11));
    sum.middle = _mm_xor_si128(sum.middle, _mm_clmulepi64_si128(a, b, 0x01));
    sum.middle = _mm_xor_si128(sum.middle, _mm_clmulepi64_si128(a, b, 0x10));
}

// Each step takes the lowest word away by adding a multiple of the polynomial.
AES_INLINE __m128i Reduce(const Products& sum) {
    const __m128i polynomial = _mm_set_epi64x(static_cast<long long>(0xc200000000000000), 1);
    __m128i low = _mm_xor_si128(sum.low, _mm_slli_si128(sum.middle, 8));
    const __m128i high = _mm_xor_si128(sum.high, _mm_srli_si128(sum.middle, 8));
    for (int i = 0; i < 2; i++) {
        // Multiplies the lowest word by 0xc200000000000000. The shuffle swaps the two words, so
        // the old lowest word is added one place higher, and the next word becomes the lowest for
        // the second step.
        const __m128i multiple = _mm_clmulepi64_si128(low, polynomial, 0x10);
        low = _mm_xor_si128(_mm_shuffle_epi32(low, 0x4e), multiple);
    }
    return _mm_xor_si128(high, low);
}

// Up to eight blocks; `hash` is reversed already.
AES_INLINE __m128i HashBlocks(const GcmKey& key, __m128i hash, const std::uint8_t* data,
                              int count) {
    // Instead of multiplying after each block, each gets the power it would have collected: three
    // blocks give (hash ^ b0)·H^3 ^ b1·H^2 ^ b2·H, with H the hash key. The count must be at least
    // 1, because an empty sum would lose `hash`.
    Products sum;
    for (int i = 0; i < count; i++) {
        const __m128i block = Reverse(LoadVector(data + 16 * i));
        AddProduct(sum, i == 0 ? _mm_xor_si128(block, hash) : block, LoadPower(key, count - i));
    }
    return Reduce(sum);
}

// Encrypts eight blocks, or the first `count` of them, and hashes eight others when given.
template <bool kHashing>
AES_INLINE void CryptGroup(const GcmKey& key, __m128i& counter, const std::uint8_t* in,
                           std::uint8_t* out, int count, const std::uint8_t* hashed,
                           __m128i& hash) {
    const AesSchedule& schedule = key.aes.Schedule();
    __m128i blocks[kGroup];
    // Eight blocks always go through the rounds, even when `count` is smaller. Only `count` of
    // them are stored, and the counter moves on by `count`, so the surplus values are used again
    // later.
    for (int i = 0; i < kGroup; i++) {
        blocks[i] = _mm_xor_si128(Reverse(AddToCounter(counter, i)), RoundKey(schedule, 0));
    }
    counter = AddToCounter(counter, count);
    // Nine rounds are common to the three key sizes, and eight of them carry one product each:
    // round 1 takes the first block with the eighth power, round 8 the last block with the first,
    // round 9 none.
    Products sum;
#pragma GCC unroll 9
    for (int round = 1; round < 10; round++) {
        const __m128i roundKey = RoundKey(schedule, round);
        for (int i = 0; i < kGroup; i++) {
            blocks[i] = _mm_aesenc_si128(blocks[i], roundKey);
        }
        if (kHashing && round <= kGroup) {
            const __m128i block = Reverse(LoadVector(hashed + 16 * (round - 1)));
            AddProduct(sum, round == 1 ? _mm_xor_si128(block, hash) : block,
                       LoadPower(key, kGroup + 1 - round));
        }
    }
    // Longer keys have two or four rounds more; with 10 in total this loop does nothing.
    for (int round = 10; round < schedule.rounds; round++) {
        for (int i = 0; i < kGroup; i++) {
            blocks[i] = _mm_aesenc_si128(blocks[i], RoundKey(schedule, round));
        }
    }
    if (kHashing) {
        hash = Reduce(sum);
    }
    const __m128i lastKey = RoundKey(schedule, schedule.rounds);
    // The stores come after the last read of `hashed`, so decryption in place hashes ciphertext
    // and not its own output.
    for (int i = 0; i < count; i++) {
        const __m128i keystream = _mm_aesenclast_si128(blocks[i], lastKey);
        StoreVector(out + 16 * i, _mm_xor_si128(keystream, LoadVector(in + 16 * i)));
    }
}

// Encrypting 20 blocks takes 8 without hashing, then 8 while hashing the first 8, then hashes the
// second 8, and finally encrypts 4 and hashes those. Decrypting has its ciphertext from the start,
// so it hashes each group of 8 while decrypting it, and ends with the 4.
template <bool kEncrypting>
AES_INLINE void Crypt(const GcmKey& key, GcmState& state, const std::uint8_t* in, std::uint8_t* out,
                      std::size_t count) {
    __m128i counter = Reverse(LoadVector(state.counter));
    __m128i hash = Reverse(LoadVector(state.hash));
    const std::uint8_t* hashed = in;
    const bool oneBehind = kEncrypting && count >= kGroup;
    if (oneBehind) {  // the ciphertext is there one group later
        CryptGroup<false>(key, counter, in, out, kGroup, nullptr, hash);
        hashed = out;
        in += 16 * kGroup;
        out += 16 * kGroup;
        count -= kGroup;
    }
    for (; count >= kGroup; count -= kGroup) {
        CryptGroup<true>(key, counter, in, out, kGroup, hashed, hash);
        hashed += 16 * kGroup;
        in += 16 * kGroup;
        out += 16 * kGroup;
    }
    // The last full group is encrypted but not yet hashed, and must enter the hash before the
    // shorter rest.
    if (oneBehind) {
        hash = HashBlocks(key, hash, hashed, kGroup);
    }
    if (count > 0) {
        const int rest = static_cast<int>(count);
        // The rest is hashed before decryption, which may overwrite it, but after encryption,
        // which creates it.
        if (!kEncrypting) {
            hash = HashBlocks(key, hash, in, rest);
        }
        CryptGroup<false>(key, counter, in, out, rest, nullptr, hash);
        if (kEncrypting) {
            hash = HashBlocks(key, hash, out, rest);
        }
    }
    StoreVector(state.counter, Reverse(counter));
    StoreVector(state.hash, Reverse(hash));
}

// Each of the four lanes sums its own products. Unlike Products, the fields have no initial
// values, so a sum must begin with NoProducts.
struct WideProducts {
    __m512i low, middle, high;
};

VAES_INLINE void AddProducts(WideProducts& sum, __m512i a, __m512i b) {
    constexpr int kXor = 0x96;  // of three operands
    sum.low = _mm512_xor_si512(sum.low, _mm512_clmulepi64_epi128(a, b, 0x00));
    sum.high = _mm512_xor_si512(sum.high, _mm512_clmulepi64_epi128(a, b, 0x11));
    sum.middle = _mm512_ternarylogic_epi64(sum.middle, _mm512_clmulepi64_epi128(a, b, 0x01),
                                           _mm512_clmulepi64_epi128(a, b, 0x10), kXor);
}

// Folds 512 bits to 256 and then to 128. The lanes may be added before the reduction because both
// are linear over XOR.
VAES_INLINE __m128i AddLanes(__m512i x) {
    const __m256i half =
        _mm256_xor_si256(_mm512_castsi512_si256(x), _mm512_extracti64x4_epi64(x, 1));
    return _mm_xor_si128(_mm256_castsi256_si128(half), _mm256_extracti128_si256(half, 1));
}

// Takes four of the sixteen blocks into the sum; the hash so far joins the first.
VAES_INLINE void AddFour(const GcmKey& key, WideProducts& sum, const std::uint8_t* data, int four,
                         __m128i hash) {
    __m512i blocks = Reverse(_mm512_loadu_si512(data + 64 * four));
    if (four == 0) {
        // The upper three lanes are filled with zeros, so the hash reaches only the first block.
        blocks = _mm512_xor_si512(blocks, _mm512_zextsi128_si512(hash));
    }
    // Four consecutive entries match four consecutive blocks: `four` = 0 loads powers 16 to 13,
    // `four` = 3 loads powers 4 to 1.
    AddProducts(sum, blocks, _mm512_loadu_si512(&key.powers[4 * four]));
}

// Brings sixteen blocks down to a single 128-bit reduction.
VAES_INLINE __m128i ReduceWide(const WideProducts& sum) {
    return Reduce({AddLanes(sum.low), AddLanes(sum.middle), AddLanes(sum.high)});
}

VAES_INLINE WideProducts NoProducts() {
    return {_mm512_setzero_si512(), _mm512_setzero_si512(), _mm512_setzero_si512()};
}

VAES_INLINE __m128i HashSixteen(const GcmKey& key, __m128i hash, const std::uint8_t* data) {
    WideProducts sum = NoProducts();
    for (int four = 0; four < 4; four++) {
        AddFour(key, sum, data, four, hash);
    }
    return ReduceWide(sum);
}

// Encrypts sixteen blocks and hashes sixteen others. `counters` holds the next four numbers.
template <bool kHashing>
VAES_INLINE void CryptSixteen(const GcmKey& key, __m512i& counters, const std::uint8_t* in,
                              std::uint8_t* out, const std::uint8_t* hashed, __m128i& hash) {
    const AesSchedule& schedule = key.aes.Schedule();
    const __m512i four = _mm512_broadcast_i32x4(_mm_set_epi32(0, 0, 0, 4));
    __m512i blocks[4];
    // Each register takes four numbers and moves `counters` on by four, so the lanes end sixteen
    // further, ready for the next group.
    for (__m512i& block : blocks) {
        block = _mm512_xor_si512(Reverse(counters), FourRoundKeys(schedule, 0));
        counters = _mm512_add_epi32(counters, four);
    }
    WideProducts sum = NoProducts();
#pragma GCC unroll 9
    for (int round = 1; round < 10; round++) {
        const __m512i roundKey = FourRoundKeys(schedule, round);
        for (__m512i& block : blocks) {
            block = _mm512_aesenc_epi128(block, roundKey);
        }
        // Sixteen products need only four steps of four, so they ride on rounds 1 to 4.
        if (kHashing && round <= 4) {
            AddFour(key, sum, hashed, round - 1, hash);
        }
    }
    for (int round = 10; round < schedule.rounds; round++) {
        for (__m512i& block : blocks) {
            block = _mm512_aesenc_epi128(block, FourRoundKeys(schedule, round));
        }
    }
    if (kHashing) {
        hash = ReduceWide(sum);
    }
    const __m512i lastKey = FourRoundKeys(schedule, schedule.rounds);
    for (int i = 0; i < 4; i++) {
        const __m512i keystream = _mm512_aesenclast_epi128(blocks[i], lastKey);
        _mm512_storeu_si512(out + 64 * i,
                            _mm512_xor_si512(keystream, _mm512_loadu_si512(in + 64 * i)));
    }
}

// 40 blocks make two groups of sixteen here, and the other 8 go to Crypt. With fewer than sixteen,
// the state is left untouched for Crypt.
template <bool kEncrypting>
VAES_INLINE void CryptWide(const GcmKey& key, GcmState& state, const std::uint8_t* in,
                           std::uint8_t* out, std::size_t count) {
    const std::size_t groups = count / kWideGroup;
    if (groups > 0) {
        const __m128i first = Reverse(LoadVector(state.counter));
        __m512i counters =
            _mm512_add_epi32(_mm512_broadcast_i32x4(first),
                             _mm512_set_epi32(0, 0, 0, 3, 0, 0, 0, 2, 0, 0, 0, 1, 0, 0, 0, 0));
        __m128i hash = Reverse(LoadVector(state.hash));
        for (std::size_t group = 0; group < groups; group++) {
            if (!kEncrypting) {
                CryptSixteen<true>(key, counters, in, out, in, hash);
            } else if (group == 0) {  // the ciphertext is there one group later
                CryptSixteen<false>(key, counters, in, out, nullptr, hash);
            } else {
                // `out` has already moved on, so the ciphertext of the previous group lies 256
                // bytes back.
                CryptSixteen<true>(key, counters, in, out, out - 16 * kWideGroup, hash);
            }
            in += 16 * kWideGroup;
            out += 16 * kWideGroup;
        }
        // The loop hashes one group late when encrypting, so the last group is still due.
        if (kEncrypting) {
            hash = HashSixteen(key, hash, out - 16 * kWideGroup);
        }
        // The lowest lane is the next unused counter. Both values must be stored before Crypt
        // runs, because it loads them from `state`.
        StoreVector(state.counter, Reverse(_mm512_castsi512_si128(counters)));
        StoreVector(state.hash, Reverse(hash));
    }
    Crypt<kEncrypting>(key, state, in, out, count % kWideGroup);
}

}  // namespace

AES_TARGET void GcmHashNi(const GcmKey& key, std::uint8_t* hash, const std::uint8_t* data,
                          std::size_t count) {
    __m128i sum = Reverse(LoadVector(hash));
    for (; count >= kGroup; count -= kGroup, data += 16 * kGroup) {
        sum = HashBlocks(key, sum, data, kGroup);
    }
    // HashBlocks may not be called with zero blocks: it would return zero in place of the hash so
    // far. The guard keeps the hash when the count is a multiple of eight.
    if (count > 0) {
        sum = HashBlocks(key, sum, data, static_cast<int>(count));
    }
    StoreVector(hash, Reverse(sum));
}

AES_TARGET void GcmEncryptNi(const GcmKey& key, GcmState& state, const std::uint8_t* in,
                             std::uint8_t* out, std::size_t count) {
    Crypt<true>(key, state, in, out, count);
}

AES_TARGET void GcmDecryptNi(const GcmKey& key, GcmState& state, const std::uint8_t* in,
                             std::uint8_t* out, std::size_t count) {
    Crypt<false>(key, state, in, out, count);
}

// Runs only on processors with the extensions named in VAES_TARGET; elsewhere its instructions are
// invalid. Counter and hash in `state` have the same form as in the other kernels.
VAES_TARGET void GcmEncryptVaes(const GcmKey& key, GcmState& state, const std::uint8_t* in,
                                std::uint8_t* out, std::size_t count) {
    CryptWide<true>(key, state, in, out, count);
}

VAES_TARGET void GcmDecryptVaes(const GcmKey& key, GcmState& state, const std::uint8_t* in,
                                std::uint8_t* out, std::size_t count) {
    CryptWide<false>(key, state, in, out, count);
}

#endif
