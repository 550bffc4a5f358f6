// Signed integers of any size: the parts of RSA, DSA and Diffie-Hellman keys, serial numbers, and
// whatever is computed from them.
//
// Values are wiped when they go. Operations leave their operands alone and give a new number; only
// what can fail returns a code. Times depend on the values, except in ModPow with an odd modulus,
// which hides exponent and base: private keys pass through that, or through Montgomery itself.
#pragma once

#include <cstdint>
#include <string_view>

#include "crypto/publickey/bignum/limbs.h"
#include "runtime/ByteString.h"

class BigInt {
public:
    static constexpr int kDivisionByZero = 2001;
    static constexpr int kNoInverse = 2002;
    static constexpr int kBadModulus = 2003;  // not positive, or above kMaxModulusBits in a power
    static constexpr int kNegativeExponent = 2004;
    static constexpr int kMaxModulusBits = 16384;

    BigInt() = default;  // zero
    static const BigInt& Zero();
    static const BigInt& One();

    // The sign is -1 or 1 and counts for values other than zero.
    static BigInt FromLimbs(const Limb* limbs, std::size_t count, int sign = 1);
    // 32-bit words, the most significant first.
    static BigInt FromWords(const std::uint32_t* words, int count, int sign = 1);
    static BigInt FromInt64(std::int64_t value);
    // Big-endian, as a magnitude or in two's complement.
    static BigInt FromUnsignedBytes(std::string_view bytes, int sign = 1);
    static BigInt FromUnsignedBytes(const ByteString& bytes) {
        return FromUnsignedBytes(bytes.View());
    }
    static BigInt FromSignedBytes(std::string_view bytes);
    // Zero for a radix outside 2 to 32 and for characters that are no digits. Letters count on from
    // 10, whatever the radix, and no sign is read.
    static BigInt FromText(std::string_view text, int radix, int sign = 1);
    // Exactly this many bits, at least 1: the highest one is always set.
    static BigInt FromRandomBits(int bits);

    int Sign() const { return sign_; }
    bool IsZero() const { return sign_ == 0; }
    bool IsOdd() const { return sign_ != 0 && (magnitude_[0] & 1) != 0; }
    // Without the sign bit of two's complement: 0 for -1, 7 for -128.
    int BitLength() const;
    int LowestSetBit() const;  // -1 for zero
    // Negative values answer in two's complement, which goes on without end.
    bool TestBit(int index) const;
    std::uint32_t GetInt(int index) const;  // 32 bits, counted from the low end
    std::int64_t LongValue() const;

    bool Equals(const BigInt& other) const { return CompareTo(other) == 0; }
    int CompareTo(const BigInt& other) const;
    int CompareMagnitude(const BigInt& other) const;

    // Of the magnitude, the least significant first and none of them zero at the top.
    const LimbVector& Limbs() const { return magnitude_; }

    void Assign(const BigInt& other) { *this = other; }
    void Clear();

    // Two's complement in BitLength() / 8 + 1 bytes, so that a positive value whose first byte has
    // its top bit set gets a zero byte in front.
    [[nodiscard]] int ToSignedBytes(ByteString& out) const;
    // The magnitude, without zero bytes in front, or left-padded to a length and cut to it.
    [[nodiscard]] int ToUnsignedBytes(ByteString& out) const;
    [[nodiscard]] int ToBytes(ByteString& out, int length) const;
    // Lower-case digits; a radix outside 2 to 32 counts as 10.
    [[nodiscard]] int ToText(int radix, ByteString& out) const;

    BigInt Negate() const;
    BigInt Abs() const;
    BigInt Add(const BigInt& other) const;
    BigInt Subtract(const BigInt& other) const;
    BigInt Multiply(const BigInt& other) const;
    BigInt Square() const;
    BigInt ShiftLeft(int bits) const;   // a negative count shifts the other way
    BigInt ShiftRight(int bits) const;  // rounds down: -5 by 1 is -3
    [[nodiscard]] int Pow(int exponent, BigInt& out) const;

    // Quotients are cut towards zero and remainders have the sign of the dividend. Dividing by zero
    // gives zero.
    BigInt Divide(const BigInt& divisor) const;
    BigInt Remainder(const BigInt& divisor) const;
    void DivideAndRemainder(const BigInt& divisor, BigInt& quotient, BigInt& remainder) const;
    // Returns the remainder of the magnitude, also without asking for the quotient.
    std::uint32_t DivideByWord(std::uint32_t divisor, BigInt* quotient = nullptr) const;

    // Results lie between 0 and the modulus.
    [[nodiscard]] int Mod(const BigInt& modulus, BigInt& out) const;
    [[nodiscard]] int ModInverse(const BigInt& modulus, BigInt& out) const;
    // A negative exponent gives the inverse of the power.
    [[nodiscard]] int ModPow(const BigInt& exponent, const BigInt& modulus, BigInt& out) const;
    // The same for peers that count an exponent below 1 as 0.
    [[nodiscard]] int ModPowBinary(const BigInt& exponent, const BigInt& modulus,
                                   BigInt& out) const;
    // This modulo 2^bits, and a power of this modulo 2^bits; for values that are not negative.
    BigInt ModPowerOfTwo(int bits) const;
    BigInt ModPowOfTwo(const BigInt& exponent, int bits) const;

private:
    BigInt(LimbVector&& magnitude, int sign);
    static BigInt SumOfMagnitudes(const BigInt& left, const BigInt& right, int sign);
    static BigInt DifferenceOfMagnitudes(const BigInt& left, const BigInt& right, int sign);
    int OddModPow(const BigInt& exponent, const BigInt& modulus, BigInt& out) const;

    int sign_ = 0;
    LimbVector magnitude_;
};

// Appends the digits of a value that is not negative, in upper case, and nothing for 0; then the
// whole text is turned round, so it should be empty before.
[[nodiscard]] int Int64ToText(std::int64_t value, int radix, ByteString& out);
