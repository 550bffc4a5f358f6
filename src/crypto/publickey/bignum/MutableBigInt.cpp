/*
 * Runs each operation through BigInt and stores the result afterwards, so an output may be the
 * same object as an input.
 */
#include "crypto/publickey/bignum/MutableBigInt.h"

// Newton's iteration: three bits are right from the start, and each step doubles them.
std::uint32_t InverseMod32(std::uint32_t word) {
    // The square of an odd number is 1 modulo 8, so the word is its own inverse in three bits. For
    // 3, the first step gives -21, and 3 * -21 = -63 is 1 modulo 64.
    std::uint32_t inverse = word;
    for (int i = 0; i < 4; i++) {
        inverse *= 2 - word * inverse;
    }
    return inverse;
}

int MutableBigInt::Subtract(const MutableBigInt& other) {
    const int order = Compare(other);
    value_ = value_.Subtract(other.value_).Abs();
    return order;
}

int MutableBigInt::Difference(MutableBigInt& other) {
    const int order = Compare(other);
    // With 3 here and 5 in the other, this stays 3 and the other becomes 2; Subtract would leave 2
    // here.
    if (order != 0) {
        (order > 0 ? value_ : other.value_) = value_.Subtract(other.value_).Abs();
    }
    return order;
}

std::uint32_t MutableBigInt::DivideOneWord(std::uint32_t divisor, MutableBigInt& quotient) const {
    BigInt result;
    const std::uint32_t remainder = value_.DivideByWord(divisor, &result);
    quotient.value_ = std::move(result);
    return remainder;
}

int MutableBigInt::Divide(const MutableBigInt& divisor, MutableBigInt& quotient,
                          MutableBigInt& remainder) const {
    if (divisor.value_.IsZero()) {
        return BigInt::kDivisionByZero;
    }
    BigInt times, rest;
    value_.DivideAndRemainder(divisor.value_, times, rest);
    quotient.value_ = std::move(times);
    remainder.value_ = std::move(rest);
    return 0;
}

int MutableBigInt::InverseModPowerOfTwo(int bits, MutableBigInt& out) const {
    BigInt inverse;
    // Unlike Divide, this overwrites the output on failure too.
    const int code = IsEven() || bits < 0
                         ? BigInt::kNoInverse
                         : value_.ModInverse(BigInt::One().ShiftLeft(bits), inverse);
    out.value_ = std::move(inverse);
    return code;
}

MutableBigInt MutableBigInt::Fixup(const MutableBigInt& number, const MutableBigInt& modulus,
                                   int bits) {
    // To halve 3 modulo 7, the inverse of 2 is 4, and 3 * 4 = 12 leaves 5; indeed 5 * 2 is 3
    // modulo 7.
    BigInt inverse;
    if (modulus.IsEven() ||
        BigInt::One().ShiftLeft(bits).ModInverse(modulus.value_, inverse) != 0) {
        return {};
    }
    return MutableBigInt(number.value_.Multiply(inverse).Remainder(modulus.value_));
}
