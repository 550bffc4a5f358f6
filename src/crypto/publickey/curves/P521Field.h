// The field of P-521, whose prime 2^521 - 1 needs no Montgomery form: what a product has above 521
// bits is added to the rest. The interface is that of MontgomeryField.
#pragma once

#include "crypto/publickey/curves/PrimeField.h"

class P521Field {
public:
    static constexpr std::size_t kLimbs = 9;
    using Element = std::array<Limb, kLimbs>;

    static constexpr Element kPrime = {~Limb{0}, ~Limb{0}, ~Limb{0}, ~Limb{0}, ~Limb{0},
                                       ~Limb{0}, ~Limb{0}, ~Limb{0}, 0x1FF};
    static constexpr Element kOne = {1};

    static const Element& Prime() { return kPrime; }
    static const Element& One() { return kOne; }

    static void Enter(Element& out, const Element& number) { Multiply(out, number, kOne); }
    static void Leave(Element& out, const Element& element) { out = element; }

    static void Multiply(Element& out, const Element& left, const Element& right);
    static void Square(Element& out, const Element& source);
    static void Add(Element& out, const Element& left, const Element& right);
    static void Subtract(Element& out, const Element& left, const Element& right);
};
