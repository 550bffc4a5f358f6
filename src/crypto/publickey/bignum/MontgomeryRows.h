// The inner loops of Montgomery: one row for each kind of processor.
//
// Numbers are arrays of digits, the least significant first; rows differ in the size of a digit.
// With R = 2^(digitBits * rounds), a product is left * right / R modulo the modulus. One factor is
// below R and the other below twice the modulus; the product is below twice the modulus again.
#pragma once

#include "crypto/publickey/bignum/limbs.h"

struct MontgomeryShape {
    std::size_t digits = 0;  // in every array; what the number doesn't need is zero
    std::size_t rounds = 0;
    bool operator==(const MontgomeryShape&) const = default;
};

struct MontgomeryFactors {
    Limb* out;  // may be a factor
    const Limb* left;
    const Limb* right;
    const Limb* modulus;
    Limb inverse;  // the negated inverse of the modulus, modulo a digit
};

struct MontgomeryRow {
    int digitBits;
    // How a modulus of so many 64-bit limbs is stored.
    MontgomeryShape (*shape)(std::size_t limbs);
    // One or two products at once. The scratch holds 2 * digits + 2 limbs.
    void (*multiply)(const MontgomeryFactors* factors, int count, const MontgomeryShape& shape,
                     Limb* scratch);
    // Copies entry `index` of 32 numbers in a row, and reads all of them.
    void (*readTable)(Limb* out, const Limb* table, std::size_t digits, Limb index);
};

// The best row of this processor for a modulus of so many limbs.
const MontgomeryRow& MontgomeryRowFor(std::size_t limbs);

inline constexpr std::size_t kMontgomeryTableSize = 32;

// The readTable of all rows with 64-bit digits.
void ReadMontgomeryTable(Limb* out, const Limb* table, std::size_t digits, Limb index);

#if defined(__x86_64__)
extern const MontgomeryRow kMontgomeryAdx;
extern const MontgomeryRow kMontgomeryIfma;
inline constexpr std::size_t kMaxIfmaLimbs = 64;
#endif
