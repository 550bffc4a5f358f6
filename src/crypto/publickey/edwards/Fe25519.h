// Numbers modulo 2^255 - 19, the field of Ed25519 and X25519.
//
// Five limbs of 51 bits leave room above them, so that only products carry. A factor may have limbs
// of 54 bits, which the sum of three products less a fourth one stays below; what is subtracted may
// be the sum of two products. Nothing depends on the values in time or memory access.
#pragma once

#include "crypto/publickey/bignum/limbs.h"

struct Fe25519 {
    Limb limbs[5];

    // Ignores the highest bit of the 32 bytes; a number from the prime on counts by its remainder.
    static Fe25519 FromBytes(const std::uint8_t* bytes);
    // The smallest form, which equal numbers share.
    void ToBytes(std::uint8_t* out) const;
    Limb IsOdd() const;  // 0 or 1
    bool IsZero() const;
    Fe25519 Invert() const;  // 0 gives 0
    Fe25519 PowPMinus5Over8() const;
};

inline constexpr Limb kMask51 = (Limb{1} << 51) - 1;

// The sums of products for every limb, once the carries have passed through them.
inline Fe25519 CarryProducts(WideLimb r0, WideLimb r1, WideLimb r2, WideLimb r3, WideLimb r4) {
    r1 += static_cast<Limb>(r0 >> 51);
    r2 += static_cast<Limb>(r1 >> 51);
    r3 += static_cast<Limb>(r2 >> 51);
    r4 += static_cast<Limb>(r3 >> 51);
    const Limb lowest = (static_cast<Limb>(r0) & kMask51) + static_cast<Limb>(r4 >> 51) * 19;
    return {{lowest & kMask51, (static_cast<Limb>(r1) & kMask51) + (lowest >> 51),
             static_cast<Limb>(r2) & kMask51, static_cast<Limb>(r3) & kMask51,
             static_cast<Limb>(r4) & kMask51}};
}

inline Fe25519 operator+(const Fe25519& left, const Fe25519& right) {
    const Limb* a = left.limbs;
    const Limb* b = right.limbs;
    return {{a[0] + b[0], a[1] + b[1], a[2] + b[2], a[3] + b[3], a[4] + b[4]}};
}

// Adds four times the prime, to stay above zero.
inline Fe25519 operator-(const Fe25519& left, const Fe25519& right) {
    constexpr Limb kFirst = 4 * (kMask51 - 18), kOther = 4 * kMask51;
    const Limb* a = left.limbs;
    const Limb* b = right.limbs;
    return {{a[0] + kFirst - b[0], a[1] + kOther - b[1], a[2] + kOther - b[2], a[3] + kOther - b[3],
             a[4] + kOther - b[4]}};
}

inline Fe25519 operator*(const Fe25519& left, const Fe25519& right) {
    const auto [a0, a1, a2, a3, a4] = left.limbs;
    const auto [b0, b1, b2, b3, b4] = right.limbs;
    const Limb c1 = 19 * b1, c2 = 19 * b2, c3 = 19 * b3, c4 = 19 * b4;  // 2^255 is 19
    const auto times = [](Limb x, Limb y) { return static_cast<WideLimb>(x) * y; };
    return CarryProducts(
        times(a0, b0) + times(a1, c4) + times(a2, c3) + times(a3, c2) + times(a4, c1),
        times(a0, b1) + times(a1, b0) + times(a2, c4) + times(a3, c3) + times(a4, c2),
        times(a0, b2) + times(a1, b1) + times(a2, b0) + times(a3, c4) + times(a4, c3),
        times(a0, b3) + times(a1, b2) + times(a2, b1) + times(a3, b0) + times(a4, c4),
        times(a0, b4) + times(a1, b3) + times(a2, b2) + times(a3, b1) + times(a4, b0));
}

inline Fe25519 Square(const Fe25519& source) {
    const auto [a0, a1, a2, a3, a4] = source.limbs;
    const Limb d0 = 2 * a0, d1 = 2 * a1, c3 = 19 * a3, c4 = 19 * a4;
    const auto times = [](Limb x, Limb y) { return static_cast<WideLimb>(x) * y; };
    return CarryProducts(times(a0, a0) + times(d1, c4) + times(2 * a2, c3),
                         times(d0, a1) + times(2 * a2, c4) + times(a3, c3),
                         times(d0, a2) + times(a1, a1) + times(2 * a3, c4),
                         times(d0, a3) + times(d1, a2) + times(a4, c4),
                         times(d0, a4) + times(d1, a3) + times(a2, a2));
}

inline Fe25519 operator*(const Fe25519& left, std::uint32_t right) {
    const Limb* a = left.limbs;
    const WideLimb factor = right;
    return CarryProducts(a[0] * factor, a[1] * factor, a[2] * factor, a[3] * factor, a[4] * factor);
}
