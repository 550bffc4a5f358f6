// Numbers modulo a prime, for elliptic curves: their coordinates, and their scalars.
//
// Elements are in Montgomery form and always below the prime, so that every value has one form.
// Results may be written over operands. Nothing here depends on the values of elements in time or
// memory access, except where a name says Public.
#pragma once

#include <array>

#include "crypto/publickey/bignum/ModularInverse.h"
#include "crypto/publickey/bignum/limbs.h"

// addend + left * right + carry, whose high half becomes the next carry.
inline Limb MultiplyAdd(Limb left, Limb right, Limb addend, Limb& carry) {
    const WideLimb sum = static_cast<WideLimb>(left) * right + addend + carry;
    carry = static_cast<Limb>(sum >> 64);
    return static_cast<Limb>(sum);
}

// Any odd prime that fits. The loops are unrolled, which halves the time of these few limbs.
template <std::size_t kCount>
class MontgomeryField {
public:
    static constexpr std::size_t kLimbs = kCount;
    using Element = std::array<Limb, kCount>;

    explicit MontgomeryField(const Element& prime);

    const Element& Prime() const { return prime_; }
    const Element& One() const { return one_; }

    // Takes any number, above the prime as well.
    void Enter(Element& out, const Element& number) const { Multiply(out, number, squareOfR_); }
    void Leave(Element& out, const Element& element) const {
        constexpr Element kOne = {1};
        Multiply(out, element, kOne);
    }

    void Multiply(Element& out, const Element& left, const Element& right) const;
    void Square(Element& out, const Element& source) const { Multiply(out, source, source); }
    void Add(Element& out, const Element& left, const Element& right) const;
    void Subtract(Element& out, const Element& left, const Element& right) const;

private:
    // out = sum less the prime, unless that is negative.
    void SubtractPrimeOnce(Element& out, const Limb* sum, Limb carry) const;

    Element prime_, one_, squareOfR_;
    Limb inverse_;
};

// What all fields do with their products.

// The exponent is no secret.
template <class Field>
void PowerPublic(const Field& field, typename Field::Element& out,
                 const typename Field::Element& base, const typename Field::Element& exponent) {
    typename Field::Element powers[16] = {field.One(), base};
    for (int i = 2; i < 16; i++) {
        field.Multiply(powers[i], powers[i - 1], base);
    }
    typename Field::Element result = field.One();
    for (std::size_t i = Field::kLimbs * 16; i-- > 0;) {
        const std::size_t digit = exponent[i / 16] >> (i % 16 * 4) & 15;
        for (int j = 0; j < 4; j++) {
            field.Square(result, result);
        }
        if (digit != 0) {
            field.Multiply(result, result, powers[digit]);
        }
    }
    out = result;
    explicit_bzero(powers, sizeof powers);
}

// The inverse of 0 is 0.
template <class Field>
void Invert(const Field& field, typename Field::Element& out,
            const typename Field::Element& element) {
    ModularInverse<Field::kLimbs>(field.Prime()).Invert(out, element);
    // The inverse of a Montgomery form lacks its factor twice.
    field.Enter(out, out);
    field.Enter(out, out);
}

// By Tonelli and Shanks. False for an element that is no square.
template <class Field>
bool SquareRootPublic(const Field& field, typename Field::Element& out,
                      const typename Field::Element& square) {
    using Element = typename Field::Element;
    const auto power = [&](const Element& base, const Element& exponent) {
        Element result;
        PowerPublic(field, result, base, exponent);
        return result;
    };
    // The prime is odd * 2^twos + 1.
    Element odd = field.Prime();
    std::size_t twos = 0;
    odd[0]--;
    Element half = odd;
    ShiftLimbsRight(half.data(), Field::kLimbs, 1);
    for (; (odd[0] & 1) == 0; twos++) {
        ShiftLimbsRight(odd.data(), Field::kLimbs, 1);
    }
    // Any element that is no square. For twos = 1 it is not needed.
    Element factor = field.One();
    while (twos > 1 && (factor == field.One() || power(factor, half) == field.One())) {
        field.Add(factor, factor, field.One());
    }
    factor = power(factor, odd);
    Element rest = power(square, odd);  // must become 1
    AddLimb(odd.data(), Field::kLimbs, 1);
    ShiftLimbsRight(odd.data(), Field::kLimbs, 1);
    Element root = power(square, odd);
    while (twos > 1 && rest != field.One() && rest != Element{}) {
        std::size_t steps = 0;
        for (Element value = rest; value != field.One() && steps < twos; steps++) {
            field.Square(value, value);
        }
        if (steps >= twos) {
            return false;
        }
        for (std::size_t i = steps + 1; i < twos; i++) {
            field.Square(factor, factor);
        }
        twos = steps;
        field.Multiply(root, root, factor);
        field.Square(factor, factor);
        field.Multiply(rest, rest, factor);
    }
    Element check;
    field.Square(check, root);
    const bool isSquare = check == square;
    out = root;
    return isSquare;
}

template <std::size_t kCount>
MontgomeryField<kCount>::MontgomeryField(const Element& prime)
    : prime_(prime), inverse_(Limb{0} - InverseOfOddLimb(prime[0])) {
    // Doubling 1 often enough gives R, and then its square.
    Element power = {1};
    for (std::size_t i = 0; i < 2 * 64 * kCount; i++) {
        if (i == 64 * kCount) {
            one_ = power;
        }
        Add(power, power, power);
    }
    squareOfR_ = power;
}

template <std::size_t kCount>
void MontgomeryField<kCount>::SubtractPrimeOnce(Element& out, const Limb* sum, Limb carry) const {
    Limb reduced[kCount];
    CarryFlag borrow = 0;
#pragma GCC unroll 9
    for (std::size_t i = 0; i < kCount; i++) {
        reduced[i] = SubtractWithBorrow(sum[i], prime_[i], borrow);
    }
    SubtractWithBorrow(carry, 0, borrow);
    const Limb keep = MaskOfBit(borrow);
#pragma GCC unroll 9
    for (std::size_t i = 0; i < kCount; i++) {
        out[i] = Select(keep, sum[i], reduced[i]);
    }
}

template <std::size_t kCount>
void MontgomeryField<kCount>::Multiply(Element& out, const Element& left,
                                       const Element& right) const {
    Limb sum[kCount] = {}, highest = 0;
#pragma GCC unroll 9
    for (std::size_t i = 0; i < kCount; i++) {
        Limb carry = 0, reductionCarry = 0;
        const Limb lowest = MultiplyAdd(left[0], right[i], sum[0], carry);
        // Adding this multiple of the prime clears the lowest limb, which is then dropped.
        const Limb factor = lowest * inverse_;
        MultiplyAdd(factor, prime_[0], lowest, reductionCarry);
#pragma GCC unroll 9
        for (std::size_t j = 1; j < kCount; j++) {
            const Limb limb = MultiplyAdd(left[j], right[i], sum[j], carry);
            sum[j - 1] = MultiplyAdd(factor, prime_[j], limb, reductionCarry);
        }
        sum[kCount - 1] = AddWithCarry(carry, reductionCarry, highest);
    }
    SubtractPrimeOnce(out, sum, highest);
}

template <std::size_t kCount>
void MontgomeryField<kCount>::Add(Element& out, const Element& left, const Element& right) const {
    Limb sum[kCount];
    CarryFlag carry = 0;
#pragma GCC unroll 9
    for (std::size_t i = 0; i < kCount; i++) {
        sum[i] = AddWithCarry(left[i], right[i], carry);
    }
    SubtractPrimeOnce(out, sum, carry);
}

template <std::size_t kCount>
void MontgomeryField<kCount>::Subtract(Element& out, const Element& left,
                                       const Element& right) const {
    CarryFlag borrow = 0;
#pragma GCC unroll 9
    for (std::size_t i = 0; i < kCount; i++) {
        out[i] = SubtractWithBorrow(left[i], right[i], borrow);
    }
    const Limb negative = MaskOfBit(borrow);
    CarryFlag carry = 0;
#pragma GCC unroll 9
    for (std::size_t i = 0; i < kCount; i++) {
        out[i] = AddWithCarry(out[i], prime_[i] & negative, carry);
    }
}
