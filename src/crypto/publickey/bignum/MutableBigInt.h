// Natural numbers that change in place, for algorithms that are written down that way. BigInt does
// the work, so times depend on the values.
#pragma once

#include "crypto/publickey/bignum/BigInt.h"

// The inverse of an odd word modulo 2^32.
std::uint32_t InverseMod32(std::uint32_t word);

class MutableBigInt {
public:
    MutableBigInt() = default;  // zero
    explicit MutableBigInt(std::uint32_t word) : value_(BigInt::FromInt64(word)) {}
    explicit MutableBigInt(const BigInt& value) : value_(value.Abs()) {}

    const BigInt& Value() const { return value_; }
    // The most significant word first.
    void SetValue(const std::uint32_t* words, int count) {
        value_ = BigInt::FromWords(words, count);
    }
    void CopyValue(const MutableBigInt& other) { value_ = other.value_; }
    void Reset() { value_.Clear(); }

    bool IsOne() const { return value_.Equals(BigInt::One()); }
    bool IsEven() const { return !value_.IsOdd(); }
    int Compare(const MutableBigInt& other) const { return value_.CompareTo(other.value_); }
    int LowestSetBit() const { return value_.LowestSetBit(); }

    void LeftShift(int bits) { value_ = value_.ShiftLeft(bits); }
    void RightShift(int bits) { value_ = value_.ShiftRight(bits); }
    void Add(const MutableBigInt& other) { value_ = value_.Add(other.value_); }
    // Both return what Compare said before. The distance between the two replaces this; with
    // Difference it replaces the larger one, and equal ones stay.
    int Subtract(const MutableBigInt& other);
    int Difference(MutableBigInt& other);
    void MultiplyInto(const MutableBigInt& factor, MutableBigInt& product) const {
        product.value_ = value_.Multiply(factor.value_);
    }
    void MultiplyWord(std::uint32_t factor, MutableBigInt& product) const {
        MultiplyInto(MutableBigInt(factor), product);
    }
    // Returns the remainder.
    std::uint32_t DivideOneWord(std::uint32_t divisor, MutableBigInt& quotient) const;
    // 2001 for zero, and then nothing is written.
    [[nodiscard]] int Divide(const MutableBigInt& divisor, MutableBigInt& quotient,
                             MutableBigInt& remainder) const;

    // The inverse modulo 2^bits; 2002 for an even number or a negative count.
    [[nodiscard]] int InverseModPowerOfTwo(int bits, MutableBigInt& out) const;
    // number / 2^bits, and 1 / 2^bits, modulo an odd modulus; zero for any other.
    static MutableBigInt Fixup(const MutableBigInt& number, const MutableBigInt& modulus, int bits);
    static MutableBigInt InverseOfPowerOfTwo(const MutableBigInt& modulus, int bits) {
        return Fixup(MutableBigInt(1), modulus, bits);
    }

private:
    BigInt value_;
};

struct SignedMutableBigInt : MutableBigInt {
    using MutableBigInt::MutableBigInt;

    int sign = 1;
};
