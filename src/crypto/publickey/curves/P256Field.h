// The field of P-256, whose prime 2^256 - 2^224 + 2^192 + 2^96 - 1 allows a reduction by shifts.
// The interface is that of MontgomeryField.
#pragma once

#include "crypto/publickey/curves/PrimeField.h"

// Elements are four limbs, the least significant first, in Montgomery form: a number n is stored
// as n * R modulo the prime, where R is 2^256. Results are always fully reduced, so equal elements
// have equal limbs.
class P256Field {
public:
    static constexpr std::size_t kLimbs = 4;
    using Element = std::array<Limb, 4>;

    static constexpr Element kPrime = {0xFFFFFFFFFFFFFFFF, 0x00000000FFFFFFFF, 0,
                                       0xFFFFFFFF00000001};
    // R modulo the prime, which is 2^256 less the prime: 2^224 - 2^192 - 2^96 + 1.
    static constexpr Element kOne = {1, 0xFFFFFFFF00000000, 0xFFFFFFFFFFFFFFFF, 0xFFFFFFFE};
    static constexpr Element kSquareOfR = {3, 0xFFFFFFFBFFFFFFFF, 0xFFFFFFFFFFFFFFFE, 0x4FFFFFFFD};

    static const Element& Prime() { return kPrime; }
    static const Element& One() { return kOne; }

    // Multiply divides by R, so n * R^2 comes out as n * R, and 1 becomes kOne.
    static void Enter(Element& out, const Element& number) { Multiply(out, number, kSquareOfR); }
    static void Leave(Element& out, const Element& element) {
        // A factor of plain 1 leaves just the division by R, which turns kOne back into 1.
        constexpr Element kPlainOne = {1};
        Multiply(out, element, kPlainOne);
    }

    static void Multiply(Element& out, const Element& left, const Element& right);
    static void Square(Element& out, const Element& source);
    static void Add(Element& out, const Element& left, const Element& right);
    static void Subtract(Element& out, const Element& left, const Element& right);

    // out = (carry : limbs) less the prime, unless that is negative.
    static void SubtractPrimeOnce(Element& out, Limb limb0, Limb limb1, Limb limb2, Limb limb3,
                                  Limb carry);
};

#if defined(__x86_64__)
// The same for processors with ADX and BMI2.
class P256FieldAdx : public P256Field {
public:
    // Enter and Leave are repeated here because those of the base class are bound to
    // P256Field::Multiply. The stored form is the same, so the constants, Add and Subtract are
    // inherited.
    static void Enter(Element& out, const Element& number) { Multiply(out, number, kSquareOfR); }
    static void Leave(Element& out, const Element& element) {
        constexpr Element kPlainOne = {1};
        Multiply(out, element, kPlainOne);
    }
    static void Multiply(Element& out, const Element& left, const Element& right);
    static void Square(Element& out, const Element& source) { Multiply(out, source, source); }
};
#endif

// The input must be below twice the prime. Both candidates are computed and a mask picks one, so
// no branch depends on the value.
inline void P256Field::SubtractPrimeOnce(Element& out, Limb limb0, Limb limb1, Limb limb2,
                                         Limb limb3, Limb carry) {
    CarryFlag borrow = 0;
    const Limb reduced0 = SubtractWithBorrow(limb0, kPrime[0], borrow);
    const Limb reduced1 = SubtractWithBorrow(limb1, kPrime[1], borrow);
    const Limb reduced2 = SubtractWithBorrow(limb2, kPrime[2], borrow);
    const Limb reduced3 = SubtractWithBorrow(limb3, kPrime[3], borrow);
    // Carries the borrow through the fifth limb. It stays 1 only if carry is 0 and the limbs are
    // below the prime: prime - 1 is kept, while the prime itself becomes 0.
    SubtractWithBorrow(carry, 0, borrow);
    const Limb keep = MaskOfBit(borrow);
    out[0] = Select(keep, limb0, reduced0);
    out[1] = Select(keep, limb1, reduced1);
    out[2] = Select(keep, limb2, reduced2);
    out[3] = Select(keep, limb3, reduced3);
}

inline void P256Field::Add(Element& out, const Element& left, const Element& right) {
    CarryFlag carry = 0;
    const Limb sum0 = AddWithCarry(left[0], right[0], carry);
    const Limb sum1 = AddWithCarry(left[1], right[1], carry);
    const Limb sum2 = AddWithCarry(left[2], right[2], carry);
    const Limb sum3 = AddWithCarry(left[3], right[3], carry);
    // Two elements can add up to more than 2^256, so the carry has to go along.
    SubtractPrimeOnce(out, sum0, sum1, sum2, sum3, carry);
}

inline void P256Field::Subtract(Element& out, const Element& left, const Element& right) {
    CarryFlag borrow = 0;
    const Limb difference0 = SubtractWithBorrow(left[0], right[0], borrow);
    const Limb difference1 = SubtractWithBorrow(left[1], right[1], borrow);
    const Limb difference2 = SubtractWithBorrow(left[2], right[2], borrow);
    const Limb difference3 = SubtractWithBorrow(left[3], right[3], borrow);
    // All ones after a borrow, so that the prime is added back. For 0 - 1 the limbs hold 2^256 -
    // 1; adding the prime and dropping the last carry leaves prime - 1.
    const Limb negative = MaskOfBit(borrow);
    CarryFlag carry = 0;
    out[0] = AddWithCarry(difference0, kPrime[0] & negative, carry);
    out[1] = AddWithCarry(difference1, kPrime[1] & negative, carry);
    // Limb 2 of the prime is 0, so only the carry can change this one.
    out[2] = AddWithCarry(difference2, 0, carry);
    out[3] = AddWithCarry(difference3, kPrime[3] & negative, carry);
}
