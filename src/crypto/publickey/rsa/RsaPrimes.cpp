/*
 * Raises the message to the private exponent by the Chinese remainder theorem. The message is
 * reduced modulo each prime, one paired call raises both halves with the short exponents DP and
 * DQ, and InverseQ then joins the halves into one number below P * Q.
 */
#include "crypto/publickey/rsa/RsaPrimes.h"

namespace {

// The caller sets the count, so that an exponent or inverse shorter than its prime still fills as
// many limbs as that prime's arithmetic has.
LimbVector LimbsOf(const ByteString& part, std::size_t count) {
    LimbVector limbs(count);
    LimbsFromBytes(limbs.data(), count, part.Bytes(), static_cast<std::size_t>(part.Length()));
    return limbs;
}

// The length of a prime is no secret, but nothing else of it may show.
Montgomery ArithmeticOf(const ByteString& prime) {
    const LimbVector limbs =
        LimbsOf(prime, LimbsForBytes(static_cast<std::size_t>(prime.Length())));
    return Montgomery(limbs.data(), limbs.size(), Montgomery::Modulus::Secret);
}

}  // namespace

void PowerThroughPrimes(const RsaKeyParts& key, const LimbVector& message, LimbVector& power) {
    const Montgomery p = ArithmeticOf(key.P), q = ArithmeticOf(key.Q);
    LimbVector half(p.Count()), otherHalf(q.Count());
    p.Reduce(half.data(), message.data(), message.size());
    q.Reduce(otherHalf.data(), message.data(), message.size());
    const LimbVector exponent = LimbsOf(key.DP, p.Count());
    const LimbVector otherExponent = LimbsOf(key.DQ, q.Count());
    Montgomery::ExpPair({p, half.data(), half.data(), exponent.data()},
                        {q, otherHalf.data(), otherHalf.data(), otherExponent.data()});

    // power = otherHalf + Q * ((half - otherHalf) / Q modulo P)
    LimbVector steps(p.Count());
    const LimbVector inverse = LimbsOf(key.InverseQ, p.Count());
    // otherHalf can be as large as Q - 1, so it is reduced modulo P before the subtraction. With P
    // = 5, Q = 7 and halves 2 and 6: 6 becomes 1, 2 - 1 = 1, times the inverse 3 gives 3, and 6 +
    // 7 * 3 = 27.
    p.Reduce(steps.data(), otherHalf.data(), otherHalf.size());
    SubtractModulo(steps.data(), half.data(), steps.data(), p.ModulusLimbs(), p.Count());
    p.Multiply(steps.data(), steps.data(), inverse.data());
    LimbVector sum(p.Count() + q.Count());
    MultiplyLimbs(sum.data(), steps.data(), p.Count(), q.ModulusLimbs(), q.Count());
    const Limb carry = AddLimbs(sum.data(), sum.data(), otherHalf.data(), q.Count());
    // No carry leaves the top, as the sum is at most Q - 1 + Q * (P - 1) = P * Q - 1.
    AddLimb(sum.data() + q.Count(), p.Count(), carry);
    std::copy_n(sum.data(), std::min(sum.size(), power.size()), power.data());
}
