#if defined(__x86_64__)

#include <immintrin.h>

#include "crypto/publickey/MontgomeryRows.h"

// g++ 12 takes the undefined registers of its own intrinsics for mistakes.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"

// ADX: two independent chains of carries, one for the halves of the products and one for the sum.

namespace {

constexpr std::size_t kAdxStep = 4;  // limbs in one turn of the loop

MontgomeryShape AdxShape(std::size_t limbs) {
    return {(limbs + 7) / 8 * 8, (limbs + kAdxStep - 1) / kAdxStep * kAdxStep};
}

// out += factor * source, as AddProduct, for a multiple of kAdxStep limbs. The loop counts with lea
// and jrcxz, which leave both carry flags alone.
Limb AddProductAdx(Limb* out, const Limb* source, std::size_t count, Limb factor) {
    std::size_t turns = count / kAdxStep;
    Limb carry;
    __asm__ volatile(
        "xorl %%r8d, %%r8d\n\t"  // clears both flags
        "1:\n\t"
        "mulx (%[source]), %%r9, %%r10\n\t"
        "adcx %%r8, %%r9\n\t"
        "adox (%[out]), %%r9\n\t"
        "movq %%r9, (%[out])\n\t"
        "mulx 8(%[source]), %%r9, %%r8\n\t"
        "adcx %%r10, %%r9\n\t"
        "adox 8(%[out]), %%r9\n\t"
        "movq %%r9, 8(%[out])\n\t"
        "mulx 16(%[source]), %%r9, %%r10\n\t"
        "adcx %%r8, %%r9\n\t"
        "adox 16(%[out]), %%r9\n\t"
        "movq %%r9, 16(%[out])\n\t"
        "mulx 24(%[source]), %%r9, %%r8\n\t"
        "adcx %%r10, %%r9\n\t"
        "adox 24(%[out]), %%r9\n\t"
        "movq %%r9, 24(%[out])\n\t"
        "leaq 32(%[source]), %[source]\n\t"
        "leaq 32(%[out]), %[out]\n\t"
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

__attribute__((target("avx2"))) void ReadTableAvx2(Limb* out, const Limb* table, std::size_t digits,
                                                   Limb index) {
    ReadMaskedTable(out, table, digits, index);
}

}  // namespace

const MontgomeryRow kMontgomeryAdx = {64, AdxShape, MultiplyAdx, ReadTableAvx2};

// IFMA: eight digits of 52 bits in a register. Sums grow in the spare 12 bits of each lane, and
// carries are passed on once, at the end.

namespace {

#define IFMA_TARGET __attribute__((target("avx512f,avx512dq,avx512vl,avx512ifma,bmi2")))

constexpr int kIfmaBits = 52;
constexpr Limb kIfmaMask = (Limb{1} << kIfmaBits) - 1;

IFMA_TARGET inline void StoreCarried(Limb* out, std::size_t digits, Limb lowest) {
    out[0] = lowest;
    Limb carry = 0;
    for (std::size_t i = 0; i < digits; i++) {
        carry += out[i];
        out[i] = carry & kIfmaMask;
        carry >>= kIfmaBits;
    }
}

// The lowest digit decides about the multiple of the modulus, and every round waits for it, so it
// is kept apart in a general register. Two products side by side fill each other's waits.
template <int kRegisters, int kProducts>
IFMA_TARGET void MultiplyIfma(const MontgomeryFactors* f, std::size_t rounds) {
    __m512i sum[kProducts][kRegisters];
    Limb lowest[kProducts] = {};
    for (auto& product : sum) {
        for (__m512i& part : product) {
            part = _mm512_setzero_si512();
        }
    }
    for (std::size_t i = 0; i < rounds; i++) {
#pragma GCC unroll 2
        for (int p = 0; p < kProducts; p++) {
            const Limb digit = f[p].right[i];
            WideLimb low = static_cast<WideLimb>(f[p].left[0]) * digit + lowest[p];
            const Limb factor = (static_cast<Limb>(low) * f[p].inverse) & kIfmaMask;
            low += static_cast<WideLimb>(f[p].modulus[0]) * factor;
            const __m512i digits = _mm512_set1_epi64(static_cast<long long>(digit));
            const __m512i factors = _mm512_set1_epi64(static_cast<long long>(factor));
#pragma GCC unroll 16
            for (int j = 0; j < kRegisters; j++) {
                const __m512i left = _mm512_loadu_si512(f[p].left + 8 * j);
                const __m512i modulus = _mm512_loadu_si512(f[p].modulus + 8 * j);
                sum[p][j] = _mm512_madd52lo_epu64(sum[p][j], left, digits);
                sum[p][j] = _mm512_madd52lo_epu64(sum[p][j], modulus, factors);
            }
#pragma GCC unroll 16
            for (int j = 0; j < kRegisters; j++) {
                const __m512i next = j + 1 < kRegisters ? sum[p][j + 1] : _mm512_setzero_si512();
                sum[p][j] = _mm512_alignr_epi64(next, sum[p][j], 1);
            }
            lowest[p] = static_cast<Limb>(low >> kIfmaBits) +
                        static_cast<Limb>(_mm_cvtsi128_si64(_mm512_castsi512_si128(sum[p][0])));
#pragma GCC unroll 16
            for (int j = 0; j < kRegisters; j++) {
                const __m512i left = _mm512_loadu_si512(f[p].left + 8 * j);
                const __m512i modulus = _mm512_loadu_si512(f[p].modulus + 8 * j);
                sum[p][j] = _mm512_madd52hi_epu64(sum[p][j], left, digits);
                sum[p][j] = _mm512_madd52hi_epu64(sum[p][j], modulus, factors);
            }
        }
    }
    for (int p = 0; p < kProducts; p++) {
        for (int j = 0; j < kRegisters; j++) {
            _mm512_storeu_si512(f[p].out + 8 * j, sum[p][j]);
        }
        StoreCarried(f[p].out, 8 * kRegisters, lowest[p]);
    }
}

using IfmaLoop = void (*)(const MontgomeryFactors* factors, std::size_t rounds);
struct IfmaLoops {
    std::size_t digits;
    IfmaLoop one;
    IfmaLoop two;  // null where the registers don't suffice
};
constexpr IfmaLoops kIfmaLoops[] = {
    {8, MultiplyIfma<1, 1>, MultiplyIfma<1, 2>},  {16, MultiplyIfma<2, 1>, MultiplyIfma<2, 2>},
    {24, MultiplyIfma<3, 1>, MultiplyIfma<3, 2>}, {32, MultiplyIfma<4, 1>, MultiplyIfma<4, 2>},
    {40, MultiplyIfma<5, 1>, MultiplyIfma<5, 2>}, {64, MultiplyIfma<8, 1>, nullptr},
    {80, MultiplyIfma<10, 1>, nullptr},
};

// R must be above four times the modulus for products to stay below twice the modulus.
MontgomeryShape IfmaShape(std::size_t limbs) {
    const std::size_t rounds = (limbs * 64 + 2 + kIfmaBits - 1) / kIfmaBits;
    const IfmaLoops* loops = kIfmaLoops;
    while (loops->digits < rounds) {
        loops++;
    }
    return {loops->digits, rounds};
}

void MultiplyIfmaRow(const MontgomeryFactors* factors, int count, const MontgomeryShape& shape,
                     Limb*) {
    const IfmaLoops* loops = kIfmaLoops;
    while (loops->digits != shape.digits) {
        loops++;
    }
    if (count == 2 && loops->two != nullptr) {
        loops->two(factors, shape.rounds);
        return;
    }
    for (int i = 0; i < count; i++) {
        loops->one(factors + i, shape.rounds);
    }
}

IFMA_TARGET void ReadTableAvx512(Limb* out, const Limb* table, std::size_t digits, Limb index) {
    ReadMaskedTable(out, table, digits, index);
}

}  // namespace

const MontgomeryRow kMontgomeryIfma = {kIfmaBits, IfmaShape, MultiplyIfmaRow, ReadTableAvx512};

#endif
