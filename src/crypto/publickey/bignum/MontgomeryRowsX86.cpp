#if defined(__x86_64__)

#include <immintrin.h>

#include "crypto/publickey/bignum/MontgomeryRows.h"

// g++ 12 takes the undefined registers of its own intrinsics for mistakes.
#if !defined(__clang__)
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#pragma GCC diagnostic ignored "-Wuninitialized"
#endif

// ADX: two independent chains of carries, one for the halves of the products and one for the sum.

namespace {

constexpr std::size_t kAdxStep = 8;  // limbs in one turn of the loop

MontgomeryShape AdxShape(std::size_t limbs) {
    const std::size_t padded = (limbs + kAdxStep - 1) / kAdxStep * kAdxStep;
    return {padded, padded};
}

// One limb: its product's low half joins the high half of the last one and the sum. The two high
// halves take turns in r8 and r10.
// clang-format off
#define ADX_LIMB(offset, lastHigh, high)             \
    "mulx " offset "(%[source]), %%r9, %%" high "; " \
    "adcx %%" lastHigh ", %%r9; "                    \
    "adox " offset "(%[out]), %%r9; "                \
    "movq %%r9, " offset "(%[out]); "
// clang-format on
#define ADX_TWO_LIMBS(offset, nextOffset) \
    ADX_LIMB(offset, "r8", "r10") ADX_LIMB(nextOffset, "r10", "r8")

// out += factor * source, as AddProduct, for a multiple of kAdxStep limbs. The loop counts with lea
// and jrcxz, which leave both carry flags alone.
inline Limb AddProductAdx(Limb* out, const Limb* source, std::size_t count, Limb factor) {
    std::size_t turns = count / kAdxStep;
    Limb carry;
    __asm__ volatile(
        "xorl %%r8d, %%r8d\n\t"  // clears both flags
        "1:\n\t"
        ADX_TWO_LIMBS("0", "8") ADX_TWO_LIMBS("16", "24")
        ADX_TWO_LIMBS("32", "40") ADX_TWO_LIMBS("48", "56")
        "leaq 64(%[source]), %[source]\n\t"
        "leaq 64(%[out]), %[out]\n\t"
        "leaq -1(%[turns]), %[turns]\n\t"
        "jrcxz 2f\n\t"
        "jmp 1b\n\t"
        "2:\n\t"
        "movl $0, %%r9d\n\t"
        "adcx %%r9, %%r8\n\t"
        "adox %%r9, %%r8\n\t"
        "movq %%r8, %[carry]\n\t"
        : [source] "+r"(source), [out] "+r"(out), [turns] "+c"(turns), [carry] "=r"(carry)
        : "d"(factor)
        : "r8", "r9", "r10", "cc", "memory");
    return carry;
}

void MultiplyOneAdx(const MontgomeryFactors& f, std::size_t count, Limb* sum) {
    std::fill_n(sum, 2 * count, 0);
    Limb top = 0;
    for (std::size_t i = 0; i < count; i++) {
        WideLimb carry = top;
        carry += AddProductAdx(sum + i, f.left, count, f.right[i]);
        carry += AddProductAdx(sum + i, f.modulus, count, sum[i] * f.inverse);
        carry += sum[i + count];
        sum[i + count] = static_cast<Limb>(carry);
        top = static_cast<Limb>(carry >> 64);
    }
    const Limb borrow = SubtractLimbs(f.out, sum + count, f.modulus, count);
    SelectLimbs(MaskIfLess(top, borrow), f.out, sum + count, f.out, count);
}

void MultiplyAdx(const MontgomeryFactors* factors, int count, const MontgomeryShape& shape,
                 Limb* scratch) {
    for (int i = 0; i < count; i++) {
        MultiplyOneAdx(factors[i], shape.rounds, scratch);
    }
}

}  // namespace

const MontgomeryRow kMontgomeryAdx = {64, AdxShape, MultiplyAdx, ReadMontgomeryTable};

// IFMA: eight digits of 52 bits in a register. Sums grow in the spare 12 bits of each lane, and
// carries are passed on once, at the end.

namespace {

#define IFMA_TARGET __attribute__((target("avx512f,avx512dq,avx512vl,avx512ifma,bmi2")))

constexpr int kIfmaBits = 52;
constexpr Limb kIfmaMask = (Limb{1} << kIfmaBits) - 1;

// A row of digits in registers of eight, and a last one of four where that is enough: some
// processors take half the time for it.
template <int kRegisters, bool kHasHalf>
struct IfmaDigits {
    static constexpr int kDigits = 8 * kRegisters + (kHasHalf ? 4 : 0);

    __m512i whole[kRegisters];
    __m256i half;

    IFMA_TARGET void Clear() {
        for (__m512i& part : whole) {
            part = _mm512_setzero_si512();
        }
        half = _mm256_setzero_si256();
    }
    // Adds the low or the high halves of the products.
    IFMA_TARGET void AddLow(const Limb* digits, Limb factor) {
        const __m512i factors = _mm512_set1_epi64(static_cast<long long>(factor));
#pragma GCC unroll 16
        for (int i = 0; i < kRegisters; i++) {
            whole[i] = _mm512_madd52lo_epu64(whole[i], _mm512_loadu_si512(digits + 8 * i), factors);
        }
        if constexpr (kHasHalf) {
            half = _mm256_madd52lo_epu64(half, LoadHalf(digits), _mm512_castsi512_si256(factors));
        }
    }
    IFMA_TARGET void AddHigh(const Limb* digits, Limb factor) {
        const __m512i factors = _mm512_set1_epi64(static_cast<long long>(factor));
#pragma GCC unroll 16
        for (int i = 0; i < kRegisters; i++) {
            whole[i] = _mm512_madd52hi_epu64(whole[i], _mm512_loadu_si512(digits + 8 * i), factors);
        }
        if constexpr (kHasHalf) {
            half = _mm256_madd52hi_epu64(half, LoadHalf(digits), _mm512_castsi512_si256(factors));
        }
    }
    IFMA_TARGET Limb Second() const {
        return static_cast<Limb>(_mm_extract_epi64(_mm512_castsi512_si128(whole[0]), 1));
    }
    // Drops the lowest digit.
    IFMA_TARGET void Shift() {
#pragma GCC unroll 16
        for (int i = 0; i < kRegisters; i++) {
            const __m512i next = i + 1 < kRegisters ? whole[i + 1] : _mm512_zextsi256_si512(half);
            whole[i] = _mm512_alignr_epi64(next, whole[i], 1);
        }
        if constexpr (kHasHalf) {
            half = _mm256_alignr_epi64(_mm256_setzero_si256(), half, 1);
        }
    }
    // Passes on the carries that have gathered in the spare bits.
    IFMA_TARGET void Store(Limb* out, Limb lowest) const {
#pragma GCC unroll 16
        for (int i = 0; i < kRegisters; i++) {
            _mm512_storeu_si512(out + 8 * i, whole[i]);
        }
        if constexpr (kHasHalf) {
            _mm256_storeu_si256(reinterpret_cast<__m256i*>(out + 8 * kRegisters), half);
        }
        out[0] = lowest;
        Limb carry = 0;
        for (int i = 0; i < kDigits; i++) {
            carry += out[i];
            out[i] = carry & kIfmaMask;
            carry >>= kIfmaBits;
        }
    }

private:
    IFMA_TARGET static __m256i LoadHalf(const Limb* digits) {
        return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(digits + 8 * kRegisters));
    }
};

// The lowest digit decides about the multiple of the modulus, and every round waits for it. So it
// is computed apart, in general registers, and takes from the wide ones only what the round before
// has left there. Two products side by side fill each other's waits.
template <class Digits, int kProducts>
IFMA_TARGET void MultiplyIfma(const MontgomeryFactors* factors, std::size_t rounds) {
    Digits sum[kProducts];
    Limb lowest[kProducts] = {};
    for (Digits& digits : sum) {
        digits.Clear();
    }
    for (std::size_t i = 0; i < rounds; i++) {
#pragma GCC unroll 2
        for (int p = 0; p < kProducts; p++) {
            const MontgomeryFactors& f = factors[p];
            WideLimb low = static_cast<WideLimb>(f.left[0]) * f.right[i] + lowest[p];
            const Limb multiple = (static_cast<Limb>(low) * f.inverse) & kIfmaMask;
            low += static_cast<WideLimb>(f.modulus[0]) * multiple;
            sum[p].AddLow(f.left, f.right[i]);
            lowest[p] = static_cast<Limb>(low >> kIfmaBits) + sum[p].Second() +
                        (f.modulus[1] * multiple & kIfmaMask);
            sum[p].AddLow(f.modulus, multiple);
            sum[p].Shift();
            sum[p].AddHigh(f.left, f.right[i]);
            sum[p].AddHigh(f.modulus, multiple);
        }
    }
    for (int p = 0; p < kProducts; p++) {
        sum[p].Store(factors[p].out, lowest[p]);
    }
}

struct IfmaLoops {
    std::size_t digits;
    void (*one)(const MontgomeryFactors* factors, std::size_t rounds);
    void (*two)(const MontgomeryFactors* factors, std::size_t rounds);  // may be missing
};

template <int kRegisters, bool kHasHalf = false>
constexpr IfmaLoops LoopsFor() {
    using Digits = IfmaDigits<kRegisters, kHasHalf>;
    if constexpr (kRegisters > 5) {
        return {Digits::kDigits, MultiplyIfma<Digits, 1>, nullptr};  // for want of registers
    } else {
        return {Digits::kDigits, MultiplyIfma<Digits, 1>, MultiplyIfma<Digits, 2>};
    }
}
constexpr IfmaLoops kIfmaLoops[] = {LoopsFor<1>(), LoopsFor<1, true>(), LoopsFor<2, true>(),
                                    LoopsFor<4>(), LoopsFor<5>(),       LoopsFor<8>(),
                                    LoopsFor<10>()};

const IfmaLoops& LoopsForRounds(std::size_t rounds) {
    const IfmaLoops* loops = kIfmaLoops;
    while (loops->digits < rounds) {
        loops++;
    }
    return *loops;
}

// R must be above four times the modulus for products to stay below twice the modulus.
MontgomeryShape IfmaShape(std::size_t limbs) {
    const std::size_t rounds = (limbs * 64 + 2 + kIfmaBits - 1) / kIfmaBits;
    return {(LoopsForRounds(rounds).digits + 7) / 8 * 8, rounds};
}

void MultiplyIfmaRow(const MontgomeryFactors* factors, int count, const MontgomeryShape& shape,
                     Limb*) {
    const IfmaLoops& loops = LoopsForRounds(shape.rounds);
    if (count == 2 && loops.two != nullptr) {
        loops.two(factors, shape.rounds);
        return;
    }
    for (int i = 0; i < count; i++) {
        loops.one(factors + i, shape.rounds);
    }
}

// Whole registers are read and then masked: a masked load might not touch what it leaves out.
template <int kRegisters>
IFMA_TARGET void ReadColumns(Limb* out, const Limb* table, std::size_t digits, Limb index) {
    constexpr int kOrAnd = 0xF8;  // a | (b & c)
    const __m512i wanted = _mm512_set1_epi64(static_cast<long long>(index));
    __m512i found[kRegisters] = {}, entry = _mm512_setzero_si512();
    for (std::size_t i = 0; i < kMontgomeryTableSize; i++) {
        const __m512i mask = _mm512_movm_epi64(_mm512_cmpeq_epi64_mask(entry, wanted));
#pragma GCC unroll 8
        for (int j = 0; j < kRegisters; j++) {
            const __m512i part = _mm512_loadu_si512(table + i * digits + 8 * j);
            found[j] = _mm512_ternarylogic_epi64(found[j], mask, part, kOrAnd);
        }
        entry = _mm512_add_epi64(entry, _mm512_set1_epi64(1));
    }
#pragma GCC unroll 8
    for (int j = 0; j < kRegisters; j++) {
        _mm512_storeu_si512(out + 8 * j, found[j]);
    }
}

void ReadTableIfma(Limb* out, const Limb* table, std::size_t digits, Limb index) {
    std::size_t i = 0;
    for (; i + 24 <= digits; i += 24) {
        ReadColumns<3>(out + i, table + i, digits, index);
    }
    for (; i < digits; i += 8) {
        ReadColumns<1>(out + i, table + i, digits, index);
    }
}

}  // namespace

const MontgomeryRow kMontgomeryIfma = {kIfmaBits, IfmaShape, MultiplyIfmaRow, ReadTableIfma};

#endif
