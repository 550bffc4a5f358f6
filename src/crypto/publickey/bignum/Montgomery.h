// Products and powers modulo an odd number above 1, with the fastest product that the processor
// has for its size.
//
// All numbers are plain arrays of Count() limbs, below the modulus where nothing else is said; the
// results may be written over them. Nothing depends on their values in time or memory access, the
// modulus included if it is declared secret; only Exp with a short exponent shows the exponent.
#pragma once

#include "crypto/publickey/bignum/MontgomeryRows.h"

class Montgomery {
public:
    enum class Modulus { Public, Secret };  // a public one is ready sooner

    // The highest limb must not be zero.
    Montgomery(const Limb* modulus, std::size_t count, Modulus kind);

    std::size_t Count() const { return modulus_.size(); }
    const Limb* ModulusLimbs() const { return modulus_.data(); }

    void Multiply(Limb* out, const Limb* left, const Limb* right) const;
    // The remainder of a number of any length.
    void Reduce(Limb* out, const Limb* value, std::size_t count) const;

    // The exponent has its own count of limbs, and costs time for every bit of them.
    void Exp(Limb* out, const Limb* base, const Limb* exponent, std::size_t exponentCount) const;
    void ExpPublic(Limb* out, const Limb* base, Limb exponent) const;

    struct Power {
        const Montgomery& modulus;
        Limb* out;
        const Limb* base;
        const Limb* exponent;  // as many limbs as the modulus
    };
    // Two powers at once, which some processors compute in little more time than one.
    static void ExpPair(const Power& first, const Power& second);

private:
    // A number in digits of the row: in Montgomery form, unless it is on its way in or out.
    using Digits = LimbVector;
    struct Lane;

    Digits ToDigits(const Limb* limbs, std::size_t count, std::size_t firstBit = 0) const;
    void FromDigits(Limb* out, const Limb* digits) const;
    Digits Enter(const Limb* limbs) const;
    void Leave(Limb* out, Digits& number) const;
    MontgomeryFactors Factors(Limb* out, const Limb* left, const Limb* right) const {
        return {out, left, right, modulusDigits_.data(), inverse_};
    }
    void MultiplyDigits(Limb* out, const Limb* left, const Limb* right) const;
    std::size_t BitsOfR() const;
    Digits SquareOfR(Modulus kind) const;
    static void ExpTogether(const Power* powers, int count, std::size_t exponentCount);

    const MontgomeryRow& row_;
    MontgomeryShape shape_;
    LimbVector modulus_;
    Digits modulusDigits_;
    Limb inverse_;
    Digits squareOfR_;  // brings numbers into Montgomery form
};
