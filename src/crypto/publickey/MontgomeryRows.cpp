/*
 * Picks the set of Montgomery functions that suits the processor and the size of the modulus, and
 * supplies the plain set that serves where no other fits. The functions of a row belong together:
 * its shape fixes how many digits and rounds the row's multiplication and table read work with.
 */
#include "crypto/publickey/MontgomeryRows.h"

#include "crypto/symmetric/cpu.h"

namespace {

// Tables are read eight digits at a time.
MontgomeryShape PortableShape(std::size_t limbs) {
    // Seven limbs give 8 digits and 7 rounds: the storage is padded, but the multiplication runs
    // over the limbs alone.
    return {(limbs + 7) / 8 * 8, limbs};
}

void PortableMultiply(const MontgomeryFactors* factors, int count, const MontgomeryShape& shape,
                      Limb* scratch) {
    for (int i = 0; i < count; i++) {
        const MontgomeryFactors& f = factors[i];
        MultiplyMontgomery(f.out, f.left, f.right, f.modulus, f.inverse, shape.rounds, scratch);
    }
}

void PortableReadTable(Limb* out, const Limb* table, std::size_t digits, Limb index) {
    ReadMaskedTable(out, table, digits, index);
}

constexpr MontgomeryRow kMontgomeryPortable = {64, PortableShape, PortableMultiply,
                                               PortableReadTable};

}  // namespace

const MontgomeryRow& MontgomeryRowFor([[maybe_unused]] std::size_t limbs) {
#if defined(__x86_64__)
    // A modulus above the IFMA limit falls through to ADX.
    if (Cpu().ifma && limbs <= kMaxIfmaLimbs) {
        return kMontgomeryIfma;
    }
    if (Cpu().adx) {
        return kMontgomeryAdx;
    }
#endif
    return kMontgomeryPortable;
}
