// The field of P-256, whose prime 2^256 - 2^224 + 2^192 + 2^96 - 1 allows a reduction by shifts and
// one product. The interface is that of MontgomeryField.
#pragma once

#include "crypto/publickey/PrimeField.h"

class P256Field {
public:
    static constexpr std::size_t kLimbs = 4;
    using Element = std::array<Limb, 4>;

    // Limbs run from the least significant: the last one holds the top 64 bits.
    static constexpr Element kPrime = {0xFFFFFFFFFFFFFFFF, 0x00000000FFFFFFFF, 0,
                                       0xFFFFFFFF00000001};
    // 2^256 modulo the prime, which is 2^224 - 2^192 - 2^96 + 1: the number 1 in Montgomery form.
    static constexpr Element kOne = {1, 0xFFFFFFFF00000000, 0xFFFFFFFFFFFFFFFF, 0xFFFFFFFE};
    static constexpr Element kSquareOfR = {3, 0xFFFFFFFBFFFFFFFF, 0xFFFFFFFFFFFFFFFE, 0x4FFFFFFFD};

    static const Element& Prime() { return kPrime; }
    static const Element& One() { return kOne; }

    // Multiply also divides by R = 2^256, so a factor of R^2 leaves number * R.
    static void Enter(Element& out, const Element& number) { Multiply(out, number, kSquareOfR); }
    static void Leave(Element& out, const Element& element) {
        // The limbs not named are zero. Multiplying by a plain 1 leaves only the division by R,
        // which undoes Enter.
        constexpr Element kPlainOne = {1};
        Multiply(out, element, kPlainOne);
    }

    static void Multiply(Element& out, const Element& left, const Element& right);
    static void Square(Element& out, const Element& source);
    static void Add(Element& out, const Element& left, const Element& right);
    static void Subtract(Element& out, const Element& left, const Element& right);
};
