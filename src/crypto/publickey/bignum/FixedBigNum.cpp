/*
 * Puts length limits, widths and error codes around BigInt, which does the arithmetic. Operands
 * are checked first, BigInt computes a fresh value, and Store checks that value before it replaces
 * the output. Since outputs are assigned last, they may also be operands. A result gets a width of
 * one word unless a count is passed along, so code that must keep a width reads it beforehand.
 */
#include "crypto/publickey/bignum/FixedBigNum.h"

#include <utility>

namespace {

template <class... Numbers>
int CheckLengths(const Numbers&... numbers) {
    return ((numbers.Count() <= FixedBigNum::kMaxWords) && ...) ? 0 : FixedBigNum::kTooLong;
}

template <class... Numbers>
int CheckModular(const FixedBigNum& modulus, const Numbers&... numbers) {
    // Lengths come first, so an oversized operand gives kTooLong even if the modulus is zero.
    RETURN_IF_ERROR(CheckLengths(modulus, numbers...));
    return modulus.IsZero() ? FixedBigNum::kZeroModulus : 0;
}

int DivideModulo(const BigInt& dividend, const BigInt& divisor, const BigInt& modulus,
                 BigInt& out) {
    BigInt inverse;
    // A divisor that shares a factor with the modulus has no inverse and ends here, with out
    // untouched.
    RETURN_IF_ERROR(divisor.ModInverse(modulus, inverse));
    return dividend.Multiply(inverse).Mod(modulus, out);
}

}  // namespace

int FixedBigNum::Store(BigInt value, FixedBigNum& out, int count) {
    FixedBigNum result(std::move(value), count);
    RETURN_IF_ERROR(CheckLengths(result));
    out = std::move(result);
    return 0;
}

// Keeps the sign but resets the width to one word, which is why SetBit restores its width
// afterwards.
void FixedBigNum::SetMagnitude(const BigInt& magnitude) {
    *this = FixedBigNum(value_.Sign() < 0 ? magnitude.Negate() : magnitude);
}

FixedBigNum FixedBigNum::FromBytes(std::string_view bytes) {
    return FixedBigNum(BigInt::FromUnsignedBytes(bytes));
}

FixedBigNum FixedBigNum::FromByteString(const ByteString& bytes, const FixedBigNum* modulus) {
    return FixedBigNum(BigInt::FromUnsignedBytes(bytes), modulus == nullptr ? 1 : modulus->Count());
}

int FixedBigNum::ToFixedBytes(int length, ByteString& out) const {
    if ((BitLength() + 7) / 8 > length) {
        return kDoesNotFit;
    }
    return value_.ToBytes(out, IsZero() ? 0 : length);
}

int FixedBigNum::SetBit(int index, bool isSet) {
    if (index < 0 || index / 32 >= kMaxWords) {
        return kTooLong;
    }
    // Bit 40 lies in the second word, so the number becomes at least two words wide. Clearing a
    // high bit does not narrow it.
    const int count = std::max(Count(), index / 32 + 1);
    if (TestBit(index) != isSet) {
        // The bit is known to differ, so this changes no other bit: clearing bit 2 of 5 gives 5 -
        // 4 = 1.
        const BigInt bit = BigInt::One().ShiftLeft(index);
        SetMagnitude(value_.Abs().Add(isSet ? bit : bit.Negate()));
    }
    width_ = count;
    return 0;
}

int FixedBigNum::ShiftLeftInto(const FixedBigNum& x, int bits, FixedBigNum& out) {
    // Tested before the shift, so that no huge number is built: 380 words may move by 96 bits, but
    // not by 128.
    if (x.Count() + bits / 32 >= kMaxWords) {
        return kTooLong;
    }
    return Store(x.value_.ShiftLeft(std::max(bits, 0)), out);
}

int FixedBigNum::AddMagnitudes(const FixedBigNum& a, const FixedBigNum& b, FixedBigNum& out) {
    const BigInt sum = a.value_.Abs().Add(b.value_.Abs());
    // -3 and 5 give 8, while -3 and -5 give -8.
    return Store(a.value_.Sign() < 0 && b.value_.Sign() < 0 ? sum.Negate() : sum, out);
}

int FixedBigNum::SubtractMagnitudes(const FixedBigNum& a, const FixedBigNum& b, FixedBigNum& out) {
    return Store(a.value_.Abs().Subtract(b.value_.Abs()), out);
}

int FixedBigNum::Mod(const FixedBigNum& a, const FixedBigNum& modulus, FixedBigNum& out) {
    RETURN_IF_ERROR(CheckModular(modulus, a));
    return Store(a.value_.Abs().Remainder(modulus.value_), out);
}

int FixedBigNum::Add(const FixedBigNum& a, const FixedBigNum& b, FixedBigNum& out) {
    RETURN_IF_ERROR(CheckLengths(a, b));
    return Store(a.value_.Add(b.value_), out);
}

int FixedBigNum::Subtract(const FixedBigNum& a, const FixedBigNum& b, FixedBigNum& out) {
    RETURN_IF_ERROR(CheckLengths(a, b));
    return Store(a.value_.Subtract(b.value_), out);
}

int FixedBigNum::Multiply(const FixedBigNum& a, const FixedBigNum& b, FixedBigNum& out) {
    RETURN_IF_ERROR(CheckLengths(a, b));
    return Store(a.value_.Multiply(b.value_), out);
}

int FixedBigNum::MontgomeryProduct(const FixedBigNum& a, const FixedBigNum& b,
                                   const FixedBigNum& modulus, int count, FixedBigNum& out) {
    if (count >= kMaxWords) {
        return kTooLong;
    }
    RETURN_IF_ERROR(CheckModular(modulus, a, b));
    BigInt product;
    // The power of two has an inverse because the modulus is odd.
    RETURN_IF_ERROR(DivideModulo(a.value_.Multiply(b.value_), BigInt::One().ShiftLeft(32 * count),
                                 modulus.value_, product));
    return Store(std::move(product), out, count);
}

int FixedBigNum::BinaryExtendedGcd(const FixedBigNum& x, const FixedBigNum& y, FixedBigNum& gcd,
                                   FixedBigNum& coefficient) {
    RETURN_IF_ERROR(CheckModular(x, y));
    RETURN_IF_ERROR(CheckModular(y));
    BigInt divisor = x.value_.Abs();
    for (BigInt rest = y.value_.Abs(); !rest.IsZero();) {
        // The remainder is computed from the old rest before exchange replaces it. 12 and 18 go
        // through (18, 12) and (12, 6) to (6, 0), so the divisor is 6.
        divisor = std::exchange(rest, divisor.Remainder(rest));
    }
    BigInt inverse;
    // Without the common divisor the two are coprime, so an inverse exists: 12 and 18 become 2 and
    // 3, the inverse is 2, and 2 * 12 = 24 is 6 modulo 18.
    RETURN_IF_ERROR(x.value_.Divide(divisor).ModInverse(y.value_.Abs().Divide(divisor), inverse));
    gcd = FixedBigNum(std::move(divisor));
    coefficient = FixedBigNum(std::move(inverse));
    return 0;
}

int FixedModPow(const FixedBigNum& base, const FixedBigNum& exponent, const FixedBigNum& modulus,
                FixedBigNum& out) {
    RETURN_IF_ERROR(CheckModular(modulus, base, exponent));
    BigInt power;
    RETURN_IF_ERROR(base.Value().ModPow(exponent.Value(), modulus.Value(), power));
    out = FixedBigNum(std::move(power));
    return 0;
}

int FixedModPowPadded(const FixedBigNum& base, const FixedBigNum& exponent,
                      const FixedBigNum& modulus, FixedBigNum& out) {
    // Read before the power is stored, because out may be the modulus.
    const int count = modulus.Count();
    RETURN_IF_ERROR(FixedModPow(base, exponent, modulus, out));
    out = FixedBigNum(out.Value(), count);
    return 0;
}

void FieldHalve(const FixedBigNum& a, const FixedBigNum& prime, FixedBigNum& out) {
    // Adding the odd prime makes an odd number even without changing its residue: 3 modulo 7
    // becomes 10, and its half is 5.
    const BigInt even = a.Value().IsOdd() ? a.Value().Add(prime.Value()) : a.Value();
    out = FixedBigNum(even.ShiftRight(1), prime.Count());
}

int FieldDivide(const FixedBigNum& x, const FixedBigNum& y, const FixedBigNum& prime,
                FixedBigNum& out) {
    BigInt quotient;
    RETURN_IF_ERROR(DivideModulo(x.Value(), y.Value(), prime.Value(), quotient));
    out = FixedBigNum(std::move(quotient), prime.Count());
    return 0;
}
