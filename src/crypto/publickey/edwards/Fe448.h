// Numbers modulo 2^448 - 2^224 - 1, the field of Ed448 and X448, in eight limbs of 56 bits.
//
// Every result is carried far enough to be an operand again. Nothing depends on the values in time
// or memory access.
#pragma once

#include "crypto/publickey/bignum/limbs.h"

struct Fe448 {
    Limb limbs[8];

    // From 56 bytes. False for a number that is not below the prime; it still counts by its
    // remainder.
    static bool FromBytes(const std::uint8_t* bytes, Fe448& out);
    // The smallest form, which equal numbers share.
    void ToBytes(std::uint8_t* out) const;
    Limb IsOdd() const;  // 0 or 1
    bool IsZero() const;
    Fe448 Invert() const;  // 0 gives 0
    Fe448 PowPMinus3Over4() const;
};

Fe448 operator+(const Fe448& left, const Fe448& right);
Fe448 operator-(const Fe448& left, const Fe448& right);
Fe448 operator*(const Fe448& left, const Fe448& right);
Fe448 operator*(const Fe448& left, std::uint32_t right);
inline Fe448 Square(const Fe448& source) {
    return source * source;
}
