// Signed numbers of up to 384 words of 32 bits, which remember a width: an element of a field is as
// wide as its modulus. BigInt does the work, so times depend on the values; keys use PrimeField.
//
// A result may be one of the operands. An operation that fails writes nothing.
#pragma once

#include "crypto/publickey/bignum/BigInt.h"

class FixedBigNum {
public:
    static constexpr int kMaxWords = 384;
    static constexpr int kTooLong = 20480;  // an operand or the result
    static constexpr int kZeroModulus = 20481;
    static constexpr int kDoesNotFit = 1419;

    FixedBigNum() : value_(BigInt::One()) {}
    // At least `count` words wide.
    explicit FixedBigNum(BigInt value, int count = 1) : value_(std::move(value)), width_(count) {}

    // Big-endian magnitudes. With a modulus the number gets its width.
    static FixedBigNum FromBytes(std::string_view bytes);
    static FixedBigNum FromByteString(const ByteString& bytes, const FixedBigNum* modulus);
    // All words, or exactly so many bytes; but zero gives none there.
    [[nodiscard]] int ToBytes(ByteString& out) const { return value_.ToBytes(out, 4 * Count()); }
    [[nodiscard]] int ToFixedBytes(int length, ByteString& out) const;

    const BigInt& Value() const { return value_; }
    int Count() const { return std::max(width_, (BitLength() + 31) / 32); }
    void SetZero() { *this = FixedBigNum(BigInt::Zero()); }
    void Normalize() { width_ = 1; }

    // --- Of the magnitude ---
    bool IsZero() const { return value_.IsZero(); }
    int BitLength() const { return value_.Abs().BitLength(); }
    bool TestBit(int index) const { return index >= 0 && value_.Abs().TestBit(index); }
    bool TestBitFromOne(int index) const { return index > 0 && TestBit(index - 1); }
    [[nodiscard]] int SetBit(int index, bool isSet);
    [[nodiscard]] int ShiftLeft(int bits) { return ShiftLeftInto(*this, bits, *this); }
    [[nodiscard]] int ShiftLeft1() { return Store(value_.ShiftLeft(1), *this); }
    void ShiftRight(int bits) { SetMagnitude(value_.Abs().ShiftRight(std::max(bits, 0))); }
    void ShiftRight1() { ShiftRight(1); }
    [[nodiscard]] static int ShiftLeftInto(const FixedBigNum& x, int bits, FixedBigNum& out);
    static bool GreaterThan(const FixedBigNum& a, const FixedBigNum& b) {
        return a.value_.CompareMagnitude(b.value_) > 0;
    }
    [[nodiscard]] static int AddMagnitudes(const FixedBigNum& a, const FixedBigNum& b,
                                           FixedBigNum& out);
    [[nodiscard]] static int SubtractMagnitudes(const FixedBigNum& a, const FixedBigNum& b,
                                                FixedBigNum& out);
    [[nodiscard]] static int Mod(const FixedBigNum& a, const FixedBigNum& modulus,
                                 FixedBigNum& out);

    // --- With signs ---
    static bool Equals(const FixedBigNum& a, const FixedBigNum& b) {
        return a.Count() == b.Count() && a.value_.Equals(b.value_);
    }
    [[nodiscard]] static int Add(const FixedBigNum& a, const FixedBigNum& b, FixedBigNum& out);
    [[nodiscard]] static int Subtract(const FixedBigNum& a, const FixedBigNum& b, FixedBigNum& out);
    [[nodiscard]] static int Multiply(const FixedBigNum& a, const FixedBigNum& b, FixedBigNum& out);
    [[nodiscard]] static int AddWord(const FixedBigNum& a, std::uint32_t word, FixedBigNum& out) {
        return Add(a, FixedBigNum(BigInt::FromInt64(word)), out);
    }
    [[nodiscard]] static int MultiplyWord(const FixedBigNum& a, std::uint32_t word,
                                          FixedBigNum& out) {
        return Multiply(a, FixedBigNum(BigInt::FromInt64(word)), out);
    }
    [[nodiscard]] int Increment() { return AddWord(*this, 1, *this); }

    // a * b / 2^(32 * count) modulo an odd modulus, `count` words wide.
    [[nodiscard]] static int MontgomeryProduct(const FixedBigNum& a, const FixedBigNum& b,
                                               const FixedBigNum& modulus, int count,
                                               FixedBigNum& out);
    // The greatest common divisor, and the smallest natural number with coefficient * x = gcd
    // modulo y. 20481 when either is zero.
    [[nodiscard]] static int BinaryExtendedGcd(const FixedBigNum& x, const FixedBigNum& y,
                                               FixedBigNum& gcd, FixedBigNum& coefficient);

private:
    static int Store(BigInt value, FixedBigNum& out, int count = 1);
    void SetMagnitude(const BigInt& magnitude);

    BigInt value_;
    int width_ = 1;
};

// The padded form is as wide as the modulus.
[[nodiscard]] int FixedModPow(const FixedBigNum& base, const FixedBigNum& exponent,
                              const FixedBigNum& modulus, FixedBigNum& out);
[[nodiscard]] int FixedModPowPadded(const FixedBigNum& base, const FixedBigNum& exponent,
                                    const FixedBigNum& modulus, FixedBigNum& out);

// In the field of an odd prime, and as wide as that. A divisor of zero gives 2002.
void FieldHalve(const FixedBigNum& a, const FixedBigNum& prime, FixedBigNum& out);
[[nodiscard]] int FieldDivide(const FixedBigNum& x, const FixedBigNum& y, const FixedBigNum& prime,
                              FixedBigNum& out);
