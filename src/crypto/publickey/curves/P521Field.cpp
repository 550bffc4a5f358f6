#include "crypto/publickey/curves/P521Field.h"

#include <utility>

namespace {

constexpr std::size_t kLimbs = P521Field::kLimbs;
constexpr Limb kTopMask = 0x1FF;

// Twice the prime is less than the limbs hold, so that a sum needs no limb more.
void SubtractPrimeOnce(P521Field::Element& out, const P521Field::Element& sum) {
    // A number from the prime on has a carry into bit 521 when 1 is added; without that bit, the
    // sum is the difference.
    P521Field::Element next;
    CarryFlag carry = 1;
#pragma GCC unroll 9
    for (std::size_t i = 0; i < kLimbs; i++) {
        next[i] = AddWithCarry(sum[i], 0, carry);
    }
    const Limb isBelow = MaskIfZero(next[8] >> 9);
    next[8] &= kTopMask;
#pragma GCC unroll 9
    for (std::size_t i = 0; i < kLimbs; i++) {
        out[i] = Select(isBelow, sum[i], next[i]);
    }
}

// 2^521 counts as 1.
void Fold(P521Field::Element& out, const Limb* product) {
    P521Field::Element sum;
    CarryFlag carry = 0;
#pragma GCC unroll 9
    for (std::size_t i = 0; i < kLimbs; i++) {
        const Limb low = i < 8 ? product[i] : product[i] & kTopMask;
        const Limb high = product[i + 8] >> 9 | product[i + 9] << 55;
        sum[i] = AddWithCarry(low, high, carry);
    }
    SubtractPrimeOnce(out, sum);
}

// Adds the products of one limb with those behind it. Every row has its own length, which is known
// to the compiler only this way.
template <std::size_t kRow>
inline void AddSquareRow(Limb* product, const P521Field::Element& source) {
    Limb carry = 0;
#pragma GCC unroll 9
    for (std::size_t i = kRow + 1; i < kLimbs; i++) {
        product[kRow + i] = MultiplyAdd(source[i], source[kRow], product[kRow + i], carry);
    }
    product[kRow + kLimbs] = carry;
}

}  // namespace

void P521Field::Multiply(Element& out, const Element& left, const Element& right) {
    Limb product[2 * kLimbs] = {};
#pragma GCC unroll 9
    for (std::size_t i = 0; i < kLimbs; i++) {
        Limb carry = 0;
#pragma GCC unroll 9
        for (std::size_t j = 0; j < kLimbs; j++) {
            product[i + j] = MultiplyAdd(left[j], right[i], product[i + j], carry);
        }
        product[i + kLimbs] = carry;
    }
    Fold(out, product);
}

void P521Field::Square(Element& out, const Element& source) {
    // Products of two different limbs count twice.
    Limb product[2 * kLimbs] = {};
    [&]<std::size_t... kRows>(std::index_sequence<kRows...>) {
        (AddSquareRow<kRows>(product, source), ...);
    }
    (std::make_index_sequence<kLimbs - 1>());
    Limb shiftedOut = 0;
    CarryFlag carry = 0;
#pragma GCC unroll 9
    for (std::size_t i = 0; i < kLimbs; i++) {
        const WideLimb square = static_cast<WideLimb>(source[i]) * source[i];
        const Limb low = product[2 * i], high = product[2 * i + 1];
        product[2 * i] = AddWithCarry(low << 1 | shiftedOut, static_cast<Limb>(square), carry);
        product[2 * i + 1] =
            AddWithCarry(high << 1 | low >> 63, static_cast<Limb>(square >> 64), carry);
        shiftedOut = high >> 63;
    }
    Fold(out, product);
}

void P521Field::Add(Element& out, const Element& left, const Element& right) {
    Element sum;
    CarryFlag carry = 0;
#pragma GCC unroll 9
    for (std::size_t i = 0; i < kLimbs; i++) {
        sum[i] = AddWithCarry(left[i], right[i], carry);
    }
    SubtractPrimeOnce(out, sum);
}

void P521Field::Subtract(Element& out, const Element& left, const Element& right) {
    CarryFlag borrow = 0;
#pragma GCC unroll 9
    for (std::size_t i = 0; i < kLimbs; i++) {
        out[i] = SubtractWithBorrow(left[i], right[i], borrow);
    }
    // Adding 2^521 - 1 to a negative number takes 1 away and cuts it to 521 bits.
    CarryFlag takeOne = borrow;
#pragma GCC unroll 9
    for (std::size_t i = 0; i < kLimbs; i++) {
        out[i] = SubtractWithBorrow(out[i], 0, takeOne);
    }
    out[8] &= kTopMask;
}
