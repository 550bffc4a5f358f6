/*
 * Builds and compares signed numbers and adds, multiplies, shifts and raises them to powers. A
 * number is a magnitude of 64-bit limbs, the lowest first, beside a sign of -1, 0 or 1. Arithmetic
 * works out a magnitude in a vector of its own and hands it to the private constructor, which
 * brings it into the one form that comparisons and sign tests rely on.
 */
#include "crypto/publickey/bignum/BigInt.h"

#include <algorithm>

// Takes the vector over, drops zero limbs at the top and gives an empty magnitude the sign 0.
// Callers may therefore pass vectors that are too long, and either sign for a result that may turn
// out zero.
BigInt::BigInt(LimbVector&& magnitude, int sign) : magnitude_(std::move(magnitude)) {
    magnitude_.resize(SignificantLimbs(magnitude_.data(), magnitude_.size()));
    sign_ = magnitude_.empty() ? 0 : sign;
}

const BigInt& BigInt::Zero() {
    static const BigInt zero;
    return zero;
}

const BigInt& BigInt::One() {
    static const BigInt one = FromInt64(1);
    return one;
}

BigInt BigInt::FromLimbs(const Limb* limbs, std::size_t count, int sign) {
    return BigInt(LimbVector(limbs, limbs + count), sign);
}

BigInt BigInt::FromWords(const std::uint32_t* words, int count, int sign) {
    // Two words share a limb. The words 1, 2, 3 need two limbs: 3 and 2 become the low and high
    // half of the first, 1 the low half of the second.
    LimbVector magnitude((static_cast<std::size_t>(std::max(count, 0)) + 1) / 2);
    for (int i = 0; i < count; i++) {
        const std::size_t position = static_cast<std::size_t>(count - 1 - i);
        magnitude[position / 2] |= static_cast<Limb>(words[i]) << (position % 2 * 32);
    }
    return BigInt(std::move(magnitude), sign);
}

BigInt BigInt::FromInt64(std::int64_t value) {
    const Limb bits = static_cast<Limb>(value);
    // Negated as an unsigned number, because the magnitude of the lowest value, 2^63, fits no
    // signed 64 bits.
    return BigInt(LimbVector{value < 0 ? 0 - bits : bits}, value < 0 ? -1 : 1);
}

int BigInt::BitLength() const {
    const int bits = static_cast<int>(BitLengthOfLimbs(magnitude_.data(), magnitude_.size()));
    // In two's complement a negative power of two needs one bit less than its magnitude: -256 has
    // a magnitude of 9 bits and gives 8, while -255 gives 8 as it is.
    return sign_ < 0 && LowestSetBit() == bits - 1 ? bits - 1 : bits;
}

int BigInt::LowestSetBit() const {
    for (std::size_t i = 0; i < magnitude_.size(); i++) {
        if (magnitude_[i] != 0) {
            return static_cast<int>(i) * 64 + __builtin_ctzll(magnitude_[i]);
        }
    }
    return -1;
}

std::uint32_t BigInt::GetInt(int index) const {
    if (index < 0) {
        return 0;
    }
    const std::size_t limb = static_cast<std::size_t>(index) / 2;
    const int shift = index % 2 * 32;
    // Beyond the top limb the magnitude reads as 0, which the inversion below turns into ones for
    // negative values.
    const Limb value = limb < magnitude_.size() ? magnitude_[limb] : 0;
    const auto word = static_cast<std::uint32_t>(value >> shift);
    if (sign_ >= 0) {
        return word;
    }
    // Negating turns the lowest word that is not zero, and inverts those above it.
    const int firstNonzero = LowestSetBit() / 32;
    // Words below the first one that is not zero are 0 and stay 0 when negated. For -2^32 word 0
    // gives 0, word 1 gives 0 - 1 = 0xFFFFFFFF, and the words above give ~0, the same.
    return index <= firstNonzero ? 0 - word : ~word;
}

bool BigInt::TestBit(int index) const {
    return (GetInt(index / 32) >> (index % 32) & 1) != 0;
}

std::int64_t BigInt::LongValue() const {
    return static_cast<std::int64_t>(static_cast<std::uint64_t>(GetInt(1)) << 32 | GetInt(0));
}

int BigInt::CompareMagnitude(const BigInt& other) const {
    // More limbs mean a larger number only because no magnitude has a zero limb at the top.
    if (magnitude_.size() != other.magnitude_.size()) {
        return magnitude_.size() < other.magnitude_.size() ? -1 : 1;
    }
    return CompareLimbs(magnitude_.data(), other.magnitude_.data(), magnitude_.size());
}

int BigInt::CompareTo(const BigInt& other) const {
    if (sign_ != other.sign_) {
        return sign_ < other.sign_ ? -1 : 1;
    }
    // Of two negative numbers the one with the larger magnitude is the smaller, so the sign turns
    // the answer round.
    return sign_ * CompareMagnitude(other);
}

void BigInt::Clear() {
    *this = BigInt();
}

BigInt BigInt::Negate() const {
    BigInt result = *this;
    result.sign_ = -sign_;
    return result;
}

BigInt BigInt::Abs() const {
    return sign_ < 0 ? Negate() : *this;
}

BigInt BigInt::SumOfMagnitudes(const BigInt& left, const BigInt& right, int sign) {
    const LimbVector& other = right.magnitude_;
    // One limb more than the longer operand, for the last carry.
    LimbVector sum(std::max(left.magnitude_.size(), other.size()) + 1);
    std::copy(left.magnitude_.begin(), left.magnitude_.end(), sum.begin());
    const Limb carry = AddLimbs(sum.data(), sum.data(), other.data(), other.size());
    // Takes the carry on through the limbs that only the left operand has. The spare limb means
    // there is at least one to receive it.
    AddLimb(sum.data() + other.size(), sum.size() - other.size(), carry);
    return BigInt(std::move(sum), sign);
}

// The sign is that of a difference above zero.
BigInt BigInt::DifferenceOfMagnitudes(const BigInt& left, const BigInt& right, int sign) {
    // The subtraction below needs the larger magnitude on the left. For 3 and 5 with sign 1 the
    // operands change places and the result is 2 with sign -1. Equal magnitudes go on and end as
    // zero.
    if (left.CompareMagnitude(right) < 0) {
        return DifferenceOfMagnitudes(right, left, -sign);
    }
    const LimbVector& other = right.magnitude_;
    LimbVector difference = left.magnitude_;
    const Limb borrow =
        SubtractLimbs(difference.data(), difference.data(), other.data(), other.size());
    SubtractLimb(difference.data() + other.size(), difference.size() - other.size(), borrow);
    return BigInt(std::move(difference), sign);
}

BigInt BigInt::Add(const BigInt& other) const {
    // Zero has to leave here: the result below is built from this number's sign, and a sign of 0
    // would be wrong for a sum that is not zero.
    if (sign_ == 0) {
        return other;
    }
    return sign_ * other.sign_ < 0 ? DifferenceOfMagnitudes(*this, other, sign_)
                                   : SumOfMagnitudes(*this, other, sign_);
}

BigInt BigInt::Subtract(const BigInt& other) const {
    if (sign_ == 0) {
        return other.Negate();
    }
    // Equal signs take the magnitudes apart: -5 less -3 is the difference of 5 and 3 with sign -1,
    // so -2. With opposite signs they add up.
    return sign_ * other.sign_ > 0 ? DifferenceOfMagnitudes(*this, other, sign_)
                                   : SumOfMagnitudes(*this, other, sign_);
}

BigInt BigInt::Multiply(const BigInt& other) const {
    LimbVector product(magnitude_.size() + other.magnitude_.size());
    MultiplyLimbs(product.data(), magnitude_.data(), magnitude_.size(), other.magnitude_.data(),
                  other.magnitude_.size());
    return BigInt(std::move(product), sign_ * other.sign_);
}

BigInt BigInt::Square() const {
    LimbVector square(2 * magnitude_.size());
    SquareLimbs(square.data(), magnitude_.data(), magnitude_.size());
    return BigInt(std::move(square), 1);
}

BigInt BigInt::ShiftLeft(int bits) const {
    if (bits < 0) {
        return ShiftRight(-bits);
    }
    LimbVector shifted = magnitude_;
    if (sign_ != 0) {
        shifted.resize(shifted.size() + LimbsForBits(static_cast<std::size_t>(bits)));
        ShiftLimbsLeft(shifted.data(), shifted.size(), static_cast<std::size_t>(bits));
    }
    return BigInt(std::move(shifted), sign_);
}

BigInt BigInt::ShiftRight(int bits) const {
    if (bits < 0) {
        return ShiftLeft(-bits);
    }
    LimbVector shifted = magnitude_;
    ShiftLimbsRight(shifted.data(), shifted.size(), static_cast<std::size_t>(bits));
    const BigInt result(std::move(shifted), sign_);
    // Shifting the magnitude cuts towards zero, so a negative number that loses a set bit goes one
    // further down: -5 by 1 gives -2, then -3. -4 by 1 loses none and stays at -2.
    return sign_ < 0 && LowestSetBit() < bits ? result.Subtract(One()) : result;
}

int BigInt::Pow(int exponent, BigInt& out) const {
    if (exponent < 0) {
        out.Clear();
        return kNegativeExponent;
    }
    BigInt result = One(), power = *this;
    // Reads the exponent from its lowest bit. For 5, binary 101, the result takes in the first
    // power and the fourth and skips the second. An exponent of 0 leaves 1, for a base of zero
    // too.
    for (; exponent > 0; exponent /= 2) {
        if (exponent % 2 != 0) {
            result = result.Multiply(power);
        }
        // Squaring after the last bit would compute the largest number of all for nothing.
        if (exponent > 1) {
            power = power.Square();
        }
    }
    out = std::move(result);
    return 0;
}
