/*
 * Picks the multiplication kernel for a modulus by its length and the abilities of the processor,
 * with a portable row when nothing faster fits. A row's shape and multiply belong together,
 * because the rounds in the shape fix R.
 */
#include "crypto/publickey/bignum/MontgomeryRows.h"

#include <cstring>

#include "crypto/symmetric/cpu.h"

namespace {

// Tables are read eight digits at a time.
MontgomeryShape PortableShape(std::size_t limbs) {
    // Nine limbs give 16 digits but 9 rounds, so R is 2^576 and multiply leaves the padding of its
    // output unwritten.
    return {(limbs + 7) / 8 * 8, limbs};
}

void PortableMultiply(const MontgomeryFactors* factors, int count, const MontgomeryShape& shape,
                      Limb* scratch) {
    for (int i = 0; i < count; i++) {
        const MontgomeryFactors& f = factors[i];
        MultiplyMontgomery(f.out, f.left, f.right, f.modulus, f.inverse, shape.rounds, scratch);
    }
}

constexpr MontgomeryRow kMontgomeryPortable = {64, PortableShape, PortableMultiply,
                                               ReadMontgomeryTable};

}  // namespace

void ReadMontgomeryTable(Limb* out, const Limb* table, std::size_t digits, Limb index) {
    // Two limbs for each vector, which every processor of today has registers for.
    using Pair = Limb __attribute__((vector_size(16)));
    for (std::size_t i = 0; i < digits; i += 8) {
        Pair found[4] = {};
        for (std::size_t entry = 0; entry < kMontgomeryTableSize; entry++) {
            const Limb* limbs = table + entry * digits + i;
            const Limb mask = MaskIfEqual(entry, index);
#pragma GCC unroll 4
            for (int j = 0; j < 4; j++) {
                Pair pair;
                std::memcpy(&pair, limbs + 2 * j, sizeof pair);
                found[j] |= pair & mask;
            }
        }
        std::memcpy(out + i, found, sizeof found);
    }
}

const MontgomeryRow& MontgomeryRowFor([[maybe_unused]] std::size_t limbs) {
#if defined(__x86_64__)
    // The limit protects the search for a loop, which has no end of its own: 64 limbs need 79
    // rounds, within the longest loop of 80 digits, but 65 would need 81.
    if (Cpu().ifma && limbs <= kMaxIfmaLimbs) {
        return kMontgomeryIfma;
    }
    if (Cpu().adx) {
        return kMontgomeryAdx;
    }
#endif
    return kMontgomeryPortable;
}
