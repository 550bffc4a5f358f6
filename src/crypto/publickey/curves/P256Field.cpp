/*
 * Multiplies and squares P-256 field elements in Montgomery form. Multiply and Square each build
 * the full eight-limb product in a local array, and Reduce turns it into an element below the
 * prime by clearing the four low limbs one after the other. The result is written only at the very
 * end, so out may be one of the inputs.
 */
#include "crypto/publickey/curves/P256Field.h"

namespace {

inline Limb High(WideLimb value) {
    return static_cast<Limb>(value >> 64);
}

// Adds t[0] * prime, which clears that limb, and the carry of the step before; returns the carry
// out of t[4]. As the prime is 2^256 - 2^224 + 2^192 + 2^96 - 1, shifts do for the product.
inline Limb ClearLimb(Limb* t, Limb carryIn) {
    const Limb lowest = t[0];
    CarryFlag borrow = 0, carry = 0, secondCarry = 0;
    // Limb 0 cancels against the -1 of the prime, so t[0] isn't written and counts as 0 from here
    // on. For lowest = 1, product3 is 1 - 2^32 with a borrow, which is the prime's top limb
    // 0xFFFFFFFF00000001, and product4 is 1 - 0 - 1 = 0.
    const Limb product3 = SubtractWithBorrow(lowest, lowest << 32, borrow);
    const Limb product4 = SubtractWithBorrow(lowest, lowest >> 32, borrow);
    t[1] = AddWithCarry(t[1], lowest << 32, carry);
    t[2] = AddWithCarry(t[2], lowest >> 32, carry);
    t[3] = AddWithCarry(t[3], product3, carry);
    t[4] = AddWithCarry(t[4], product4, carry);
    // Needs a flag of its own, but the two carries are never both 1: product4 is at most 2^64 -
    // 2^32.
    t[4] = AddWithCarry(t[4], carryIn, secondCarry);
    return Limb{carry} + secondCarry;
}

// The product of eight limbs, divided by 2^256.
inline void Reduce(P256Field::Element& out, Limb (&t)[8]) {
    Limb carry = ClearLimb(t, 0);
    // The carry belongs to the limb above t[4], which is t[4] of this next call.
    carry = ClearLimb(t + 1, carry);
    carry = ClearLimb(t + 2, carry);
    carry = ClearLimb(t + 3, carry);
    // A product below prime * 2^256 leaves less than twice the prime here, so one subtraction is
    // enough.
    P256Field::SubtractPrimeOnce(out, t[4], t[5], t[6], t[7], carry);
}

}  // namespace

void P256Field::Multiply(Element& out, const Element& left, const Element& right) {
    Limb t[8] = {};
#pragma GCC unroll 4
    for (std::size_t i = 0; i < 4; i++) {
        const WideLimb product0 = static_cast<WideLimb>(left[0]) * right[i];
        const WideLimb product1 = static_cast<WideLimb>(left[1]) * right[i];
        const WideLimb product2 = static_cast<WideLimb>(left[2]) * right[i];
        const WideLimb product3 = static_cast<WideLimb>(left[3]) * right[i];
        // Two chains of carries, which processors like better than one through every product.
        CarryFlag carry = 0;
        const Limb row1 = AddWithCarry(High(product0), static_cast<Limb>(product1), carry);
        const Limb row2 = AddWithCarry(High(product1), static_cast<Limb>(product2), carry);
        const Limb row3 = AddWithCarry(High(product2), static_cast<Limb>(product3), carry);
        const Limb row4 = High(product3) + carry;
        carry = 0;
        t[i] = AddWithCarry(t[i], static_cast<Limb>(product0), carry);
        t[i + 1] = AddWithCarry(t[i + 1], row1, carry);
        t[i + 2] = AddWithCarry(t[i + 2], row2, carry);
        t[i + 3] = AddWithCarry(t[i + 3], row3, carry);
        // Assigned, not added: no earlier row has reached this limb.
        t[i + 4] = row4 + carry;
    }
    Reduce(out, t);
}

void P256Field::Square(Element& out, const Element& source) {
    const auto [a, b, c, d] = source;
    // The products of different limbs, which count twice.
    Limb t[8];
    Limb carry = 0;
    t[1] = MultiplyAdd(a, b, 0, carry);
    t[2] = MultiplyAdd(a, c, 0, carry);
    t[3] = MultiplyAdd(a, d, 0, carry);
    t[4] = carry;
    carry = 0;
    t[3] = MultiplyAdd(b, c, t[3], carry);
    t[4] = MultiplyAdd(b, d, t[4], carry);
    t[5] = carry;
    carry = 0;
    t[5] = MultiplyAdd(c, d, t[5], carry);
    t[6] = carry;
    // Doubles from the top down, because each limb takes in the highest bit of the one below
    // before that is shifted itself.
    t[7] = t[6] >> 63;
    t[6] = t[6] << 1 | t[5] >> 63;
    t[5] = t[5] << 1 | t[4] >> 63;
    t[4] = t[4] << 1 | t[3] >> 63;
    t[3] = t[3] << 1 | t[2] >> 63;
    t[2] = t[2] << 1 | t[1] >> 63;
    t[1] = t[1] << 1;
    t[0] = 0;
    CarryFlag squareCarry = 0;
#pragma GCC unroll 4
    for (std::size_t i = 0; i < 4; i++) {
        const WideLimb square = static_cast<WideLimb>(source[i]) * source[i];
        t[2 * i] = AddWithCarry(t[2 * i], static_cast<Limb>(square), squareCarry);
        t[2 * i + 1] = AddWithCarry(t[2 * i + 1], High(square), squareCarry);
    }
    Reduce(out, t);
}
