// Division, and what is computed modulo a number.
#include "crypto/publickey/bignum/BigInt.h"
#include "crypto/publickey/bignum/Montgomery.h"

// Divides the magnitudes and sets the signs afterwards: -7 by 2 gives -3 and -1. A dividend with
// fewer limbs than the divisor is smaller, so it is the remainder itself.
void BigInt::DivideAndRemainder(const BigInt& divisor, BigInt& quotient, BigInt& remainder) const {
    const std::size_t count = magnitude_.size(), divisorCount = divisor.magnitude_.size();
    if (divisorCount == 0 || count < divisorCount) {
        // The dividend may be one of the results.
        BigInt rest = divisorCount == 0 ? Zero() : *this;
        quotient.Clear();
        remainder = std::move(rest);
        return;
    }
    // Signs and limbs are read before either result is written, as a result may be the same object
    // as the dividend or the divisor.
    const int sign = sign_, quotientSign = sign_ * divisor.sign_;
    // The division turns the copy of the dividend into the remainder.
    LimbVector rest = magnitude_, digits(count - divisorCount + 1);
    DivideLimbs(digits.data(), rest.data(), count, divisor.magnitude_.data(), divisorCount);
    quotient = BigInt(std::move(digits), quotientSign);
    remainder = BigInt(std::move(rest), sign);
}

BigInt BigInt::Divide(const BigInt& divisor) const {
    BigInt quotient, remainder;
    DivideAndRemainder(divisor, quotient, remainder);
    return quotient;
}

BigInt BigInt::Remainder(const BigInt& divisor) const {
    BigInt quotient, remainder;
    DivideAndRemainder(divisor, quotient, remainder);
    return remainder;
}

std::uint32_t BigInt::DivideByWord(std::uint32_t divisor, BigInt* quotient) const {
    // A quotient that was asked for keeps its old value here.
    if (divisor == 0) {
        return 0;
    }
    LimbVector digits = magnitude_;
    const Limb remainder = DivideLimbsByLimb(digits.data(), digits.size(), divisor);
    if (quotient != nullptr) {
        *quotient = BigInt(std::move(digits), sign_);
    }
    return static_cast<std::uint32_t>(remainder);
}

int BigInt::Mod(const BigInt& modulus, BigInt& out) const {
    if (modulus.sign_ <= 0) {
        return kBadModulus;
    }
    BigInt remainder = Remainder(modulus);
    // The remainder has the sign of the dividend: -7 modulo 5 leaves -2, and adding 5 gives 3.
    out = remainder.sign_ < 0 ? remainder.Add(modulus) : std::move(remainder);
    return 0;
}

// The extended Euclidean algorithm: every remainder is this * factor modulo the modulus.
int BigInt::ModInverse(const BigInt& modulus, BigInt& out) const {
    BigInt remainder, lastRemainder = modulus, factor = One(), lastFactor;
    RETURN_IF_ERROR(Mod(modulus, remainder));
    // For 3 modulo 7: 7 = 2 * 3 + 1 gives the factor 0 - 2 * 1 = -2, and the next division leaves
    // 0. The last remainder is 1 and its factor -2, which the final Mod turns into 5; 3 * 5 is 15,
    // or 1 modulo 7.
    while (!remainder.IsZero()) {
        BigInt quotient, next;
        lastRemainder.DivideAndRemainder(remainder, quotient, next);
        lastRemainder = std::move(remainder);
        remainder = std::move(next);
        next = lastFactor.Subtract(quotient.Multiply(factor));
        lastFactor = std::move(factor);
        factor = std::move(next);
    }
    // The last remainder above zero is the greatest common divisor, and only numbers that share no
    // factor with the modulus have an inverse.
    if (!lastRemainder.Equals(One())) {
        return kNoInverse;
    }
    return lastFactor.Mod(modulus, out);
}

BigInt BigInt::ModPowerOfTwo(int bits) const {
    LimbVector low = magnitude_;
    low.resize(std::min(low.size(), LimbsForBits(static_cast<std::size_t>(std::max(bits, 0)))));
    // Masks the top limb only if the number reaches that far. With 70 bits a second limb keeps its
    // low 6 bits, while a number of one limb stays whole. The size test also keeps back() away
    // from an empty vector.
    if (bits % 64 != 0 && low.size() * 64 > static_cast<std::size_t>(bits)) {
        low.back() &= (Limb{1} << (bits % 64)) - 1;
    }
    return BigInt(std::move(low), sign_);
}

BigInt BigInt::ModPowOfTwo(const BigInt& exponent, int bits) const {
    BigInt result = One().ModPowerOfTwo(bits), power = ModPowerOfTwo(bits);
    // The order of an odd number divides 2^(bits - 1).
    const int length = IsOdd() ? std::min(exponent.BitLength(), bits - 1) : exponent.BitLength();
    // Cutting after every product keeps the numbers short. For an odd base the exponent bits from
    // bits - 1 upwards change nothing: modulo 16, 3^8 is 1, so 3^9 is 3, and reading three bits of
    // the 9 is enough.
    for (int i = 0; i < length; i++) {
        if (exponent.TestBit(i)) {
            result = result.Multiply(power).ModPowerOfTwo(bits);
        }
        power = power.Square().ModPowerOfTwo(bits);
    }
    return result;
}

// This lies between 0 and the modulus, which is odd and above 1; the exponent is positive.
int BigInt::OddModPow(const BigInt& exponent, const BigInt& modulus, BigInt& out) const {
    const Montgomery arithmetic(modulus.magnitude_.data(), modulus.magnitude_.size(),
                                Montgomery::Modulus::Public);
    LimbVector power = magnitude_;
    // The base has lost its zero limbs at the top, but the arithmetic works on a fixed count of
    // them.
    power.resize(arithmetic.Count());
    if (exponent.magnitude_.size() == 1 && exponent.BitLength() <= 17) {  // a public exponent
        arithmetic.ExpPublic(power.data(), power.data(), exponent.magnitude_[0]);
    } else {
        arithmetic.Exp(power.data(), power.data(), exponent.magnitude_.data(),
                       exponent.magnitude_.size());
    }
    out = BigInt(std::move(power), 1);
    return 0;
}

int BigInt::ModPow(const BigInt& exponent, const BigInt& modulus, BigInt& out) const {
    if (modulus.sign_ <= 0 || modulus.magnitude_.size() > kMaxModulusBits / 64) {
        return kBadModulus;
    }
    // The power is computed first and then inverted, so a base that shares a factor with the
    // modulus ends in kNoInverse.
    if (exponent.sign_ < 0) {
        BigInt power;
        RETURN_IF_ERROR(ModPow(exponent.Negate(), modulus, power));
        return power.ModInverse(modulus, out);
    }
    BigInt base;
    RETURN_IF_ERROR(Mod(modulus, base));
    // Deals with what OddModPow doesn't take. Mod makes the 1 a 0 when the modulus is 1.
    if (exponent.sign_ == 0 || modulus.Equals(One())) {
        return One().Mod(modulus, out);
    }
    if (modulus.IsOdd()) {
        return base.OddModPow(exponent, modulus, out);
    }
    // An even modulus is 2^bits * odd: the power modulo each of the two, joined by the Chinese
    // remainder theorem.
    const int bits = modulus.LowestSetBit();
    // For 2^3 modulo 12 = 4 * 3: low is 0, high is 2 and the inverse of 3 modulo 4 is 3. Then (0 -
    // 2) * 3 = -6 gives 2 steps, and 2 + 3 * 2 = 8.
    const BigInt odd = modulus.ShiftRight(bits);
    const BigInt low = base.ModPowOfTwo(exponent, bits);
    BigInt high, inverse;
    // Goes one level deep, since this modulus is odd. For a power of two it is 1, high becomes 0
    // and the result is low alone.
    RETURN_IF_ERROR(base.ModPow(exponent, odd, high));
    RETURN_IF_ERROR(odd.ModInverse(One().ShiftLeft(bits), inverse));
    BigInt steps;
    RETURN_IF_ERROR(low.Subtract(high).Multiply(inverse).Mod(One().ShiftLeft(bits), steps));
    // Needs no further reduction: high is below odd and steps below 2^bits, so the sum stays below
    // their product, the modulus.
    out = high.Add(odd.Multiply(steps));
    return 0;
}

int BigInt::ModPowBinary(const BigInt& exponent, const BigInt& modulus, BigInt& out) const {
    // Replaced before ModPow could take a negative exponent as a request for the inverse.
    return ModPow(exponent.sign_ < 0 ? Zero() : exponent, modulus, out);
}
