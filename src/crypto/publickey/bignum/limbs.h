// The arithmetic under every big number: natural numbers as arrays of 64-bit limbs, the least
// significant first. The caller knows the counts and owns the arrays.
//
// Unless a comment says otherwise, running time and memory access depend on the counts alone, never
// on the values, so that secrets may pass through.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <new>
#include <vector>

#include "crypto/symmetric/ConstantTime.h"

using Limb = std::uint64_t;
__extension__ using WideLimb = unsigned __int128;

inline constexpr int kLimbBits = 64;

// Lists of limbs may hold keys, so every one is wiped before its memory is freed.
template <class Value>
struct WipingAllocator {
    using value_type = Value;
    static constexpr std::align_val_t kAlignment{64};  // what the widest kernels load at once

    WipingAllocator() = default;
    template <class Other>
    explicit WipingAllocator(const WipingAllocator<Other>&) {}

    Value* allocate(std::size_t count) {
        return static_cast<Value*>(::operator new(count * sizeof(Value), kAlignment));
    }
    void deallocate(Value* memory, std::size_t count) {
        explicit_bzero(memory, count * sizeof(Value));
        ::operator delete(memory, kAlignment);
    }
    bool operator==(const WipingAllocator&) const { return true; }
};
using LimbVector = std::vector<Limb, WipingAllocator<Limb>>;

// The results may be one of the sources.
inline void SelectLimbs(Limb mask, Limb* out, const Limb* ifSet, const Limb* ifClear,
                        std::size_t count) {
    for (std::size_t i = 0; i < count; i++) {
        out[i] = Select(mask, ifSet[i], ifClear[i]);
    }
}

inline std::size_t LimbsForBits(std::size_t bits) {
    return (bits + 63) / 64;
}
inline std::size_t LimbsForBytes(std::size_t bytes) {
    return (bytes + 7) / 8;
}

// Sums and differences return the carry or the borrow, 0 or 1. `out` may be one of the sources.
inline Limb AddWithCarry(Limb left, Limb right, Limb& carry) {
    const WideLimb sum = static_cast<WideLimb>(left) + right + carry;
    carry = static_cast<Limb>(sum >> 64);
    return static_cast<Limb>(sum);
}
inline Limb SubtractWithBorrow(Limb left, Limb right, Limb& borrow) {
    const WideLimb difference = static_cast<WideLimb>(left) - right - borrow;
    borrow = static_cast<Limb>(difference >> 64) & 1;
    return static_cast<Limb>(difference);
}
// The same for unrolled sums: as long as one follows the other, the compiler leaves such a carry in
// the flag of the processor.
using CarryFlag = unsigned char;
#if defined(__x86_64__)
inline Limb AddWithCarry(Limb left, Limb right, CarryFlag& carry) {
    unsigned long long sum;
    carry = __builtin_ia32_addcarryx_u64(carry, left, right, &sum);
    return sum;
}
inline Limb SubtractWithBorrow(Limb left, Limb right, CarryFlag& borrow) {
    unsigned long long difference;
#if defined(__clang__)
    borrow = __builtin_ia32_subborrow_u64(borrow, left, right, &difference);
#else
    borrow = __builtin_ia32_sbb_u64(borrow, left, right, &difference);
#endif
    return difference;
}
#else
inline Limb AddWithCarry(Limb left, Limb right, CarryFlag& carry) {
    Limb wide = carry;
    const Limb sum = AddWithCarry(left, right, wide);
    carry = static_cast<CarryFlag>(wide);
    return sum;
}
inline Limb SubtractWithBorrow(Limb left, Limb right, CarryFlag& borrow) {
    Limb wide = borrow;
    const Limb difference = SubtractWithBorrow(left, right, wide);
    borrow = static_cast<CarryFlag>(wide);
    return difference;
}
#endif

inline Limb AddLimbs(Limb* out, const Limb* left, const Limb* right, std::size_t count) {
    Limb carry = 0;
    for (std::size_t i = 0; i < count; i++) {
        out[i] = AddWithCarry(left[i], right[i], carry);
    }
    return carry;
}
inline Limb SubtractLimbs(Limb* out, const Limb* left, const Limb* right, std::size_t count) {
    Limb borrow = 0;
    for (std::size_t i = 0; i < count; i++) {
        out[i] = SubtractWithBorrow(left[i], right[i], borrow);
    }
    return borrow;
}
// Carry a single limb through the array.
inline Limb AddLimb(Limb* limbs, std::size_t count, Limb carry) {
    for (std::size_t i = 0; i < count; i++) {
        limbs[i] = AddWithCarry(limbs[i], 0, carry);
    }
    return carry;
}
inline Limb SubtractLimb(Limb* limbs, std::size_t count, Limb borrow) {
    for (std::size_t i = 0; i < count; i++) {
        limbs[i] = SubtractWithBorrow(limbs[i], 0, borrow);
    }
    return borrow;
}

// out += factor * source; returns the limb that belongs behind the last one. The same count serves
// both arrays.
inline Limb AddProduct(Limb* out, const Limb* source, std::size_t count, Limb factor) {
    Limb carry = 0;
    for (std::size_t i = 0; i < count; i++) {
        const WideLimb sum = static_cast<WideLimb>(source[i]) * factor + out[i] + carry;
        out[i] = static_cast<Limb>(sum);
        carry = static_cast<Limb>(sum >> 64);
    }
    return carry;
}
// out = factor * source, the same way.
inline Limb MultiplyByLimb(Limb* out, const Limb* source, std::size_t count, Limb factor) {
    Limb carry = 0;
    for (std::size_t i = 0; i < count; i++) {
        const WideLimb sum = static_cast<WideLimb>(source[i]) * factor + carry;
        out[i] = static_cast<Limb>(sum);
        carry = static_cast<Limb>(sum >> 64);
    }
    return carry;
}

// Products fill leftCount + rightCount limbs, which must not overlap the factors.
void MultiplyLimbs(Limb* out, const Limb* left, std::size_t leftCount, const Limb* right,
                   std::size_t rightCount);
void SquareLimbs(Limb* out, const Limb* source, std::size_t count);

// Shifts by any number of bits within the array; what leaves it is lost. In place.
void ShiftLimbsLeft(Limb* limbs, std::size_t count, std::size_t bits);
void ShiftLimbsRight(Limb* limbs, std::size_t count, std::size_t bits);

// The masks of ConstantTime.h, over whole numbers.
Limb MaskIfZero(const Limb* limbs, std::size_t count);
Limb MaskIfLess(const Limb* left, const Limb* right, std::size_t count);

// Sums and differences modulo a number above both sources; `out` may be one of them.
void AddModulo(Limb* out, const Limb* left, const Limb* right, const Limb* modulus,
               std::size_t count);
void SubtractModulo(Limb* out, const Limb* left, const Limb* right, const Limb* modulus,
                    std::size_t count);

// The inverse of an odd limb modulo 2^64.
constexpr Limb InverseOfOddLimb(Limb value) {
    Limb inverse = value * 3 ^ 2;  // right in the lowest 5 bits; each step doubles them
    for (int bits = 5; bits < kLimbBits; bits *= 2) {
        inverse *= 2 - value * inverse;
    }
    return inverse;
}

// out = left * right / 2^(64 * count) modulo an odd modulus, for factors of which one is below the
// modulus. `inverse` is the negated inverse of the lowest limb of the modulus, and `sum` holds
// count + 2 limbs of scratch. Inline, so that curves with a fixed count get a product of their own.
inline __attribute__((always_inline)) void MultiplyMontgomery(Limb* out, const Limb* left,
                                                              const Limb* right,
                                                              const Limb* modulus, Limb inverse,
                                                              std::size_t count, Limb* sum) {
    std::fill_n(sum, count + 2, 0);
    for (std::size_t i = 0; i < count; i++) {
        Limb carry = 0;
        sum[count] = AddWithCarry(sum[count], AddProduct(sum, left, count, right[i]), carry);
        sum[count + 1] = carry;
        // Adding this multiple of the modulus clears the lowest limb, which is then dropped.
        const Limb factor = sum[0] * inverse;
        WideLimb term = static_cast<WideLimb>(factor) * modulus[0] + sum[0];
        for (std::size_t j = 1; j < count; j++) {
            term = static_cast<WideLimb>(factor) * modulus[j] + sum[j] + (term >> 64);
            sum[j - 1] = static_cast<Limb>(term);
        }
        term = (term >> 64) + sum[count];
        sum[count - 1] = static_cast<Limb>(term);
        sum[count] = sum[count + 1] + static_cast<Limb>(term >> 64);
    }
    const Limb borrow = SubtractLimbs(out, sum, modulus, count);
    SelectLimbs(MaskIfLess(sum[count], borrow), out, sum, out, count);
}

// Big-endian bytes. Reading pads with zero limbs and ignores bytes that don't fit; writing pads
// with zero bytes and leaves out limbs that don't fit.
void LimbsFromBytes(Limb* out, std::size_t count, const std::uint8_t* bytes, std::size_t length);
void BytesFromLimbs(std::uint8_t* out, std::size_t length, const Limb* limbs, std::size_t count);

// What follows takes a time that depends on the values: for public numbers, and for secrets only
// where their size is no secret either.

// The count without zero limbs at the top.
inline std::size_t SignificantLimbs(const Limb* limbs, std::size_t count) {
    while (count > 0 && limbs[count - 1] == 0) {
        count--;
    }
    return count;
}
inline std::size_t BitLengthOfLimb(Limb value) {
    return value == 0 ? 0 : 64 - static_cast<std::size_t>(__builtin_clzll(value));
}
std::size_t BitLengthOfLimbs(const Limb* limbs, std::size_t count);
// -1, 0 or 1.
int CompareLimbs(const Limb* left, const Limb* right, std::size_t count);

// Divides in place: `dividend` becomes the remainder, and `quotient`, unless null, gets
// dividendCount - divisorCount + 1 limbs. Needs a divisor without a zero limb at the top and a
// dividend that is no shorter.
void DivideLimbs(Limb* quotient, Limb* dividend, std::size_t dividendCount, const Limb* divisor,
                 std::size_t divisorCount);
// Divides in place by a single limb other than 0 and returns the remainder.
Limb DivideLimbsByLimb(Limb* limbs, std::size_t count, Limb divisor);
