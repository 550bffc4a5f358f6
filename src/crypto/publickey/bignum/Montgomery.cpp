/*
 * Computes with numbers in Montgomery form, x * R modulo the modulus, where R is 2^BitsOfR().
 * Plain limbs are cut into digits of the size that the chosen row works with; Enter multiplies
 * them by R, and Leave takes R away again and returns to limbs. In between, the row's product
 * divides by R, so two numbers in this form give a third. The exponentiations stay in this form
 * from start to end, and the larger ones run one or two lanes through the same sequence of
 * products.
 */
#include "crypto/publickey/bignum/Montgomery.h"

namespace {

constexpr std::size_t kWindowBits = 5;
static_assert(kMontgomeryTableSize == std::size_t{1} << kWindowBits);

// Up to 64 bits from any position; zeros behind the end.
Limb BitsAt(const Limb* limbs, std::size_t count, std::size_t position, int bits) {
    const std::size_t limb = position / 64, shift = position % 64;
    Limb value = limb < count ? limbs[limb] >> shift : 0;
    // A shift of 64 would be undefined, so a position on a limb boundary must skip this. The same
    // holds for the mask when bits is 64.
    if (shift != 0 && limb + 1 < count) {
        value |= limbs[limb + 1] << (64 - shift);
    }
    return bits == 64 ? value : value & ((Limb{1} << bits) - 1);
}

Limb NegatedInverse(Limb value, int bits) {
    // The low bits of an inverse modulo 2^64 are the inverse modulo the smaller power. For 3 and 4
    // bits the inverse is 11 and the result 5, as 3 * 5 = 15 is -1 modulo 16.
    const Limb inverse = 0 - InverseOfOddLimb(value);
    return BitsAt(&inverse, 1, 0, bits);
}

}  // namespace

// The members must stay declared in this order: ToDigits needs the row and the shape, and
// SquareOfR may already multiply with the modulus digits and the inverse.
Montgomery::Montgomery(const Limb* modulus, std::size_t count, Modulus kind)
    : row_(MontgomeryRowFor(count)),
      shape_(row_.shape(count)),
      modulus_(modulus, modulus + count),
      modulusDigits_(ToDigits(modulus, count)),
      inverse_(NegatedInverse(modulus[0], row_.digitBits)),
      squareOfR_(SquareOfR(kind)) {}

std::size_t Montgomery::BitsOfR() const {
    return shape_.rounds * static_cast<std::size_t>(row_.digitBits);
}

Montgomery::Digits Montgomery::ToDigits(const Limb* limbs, std::size_t count,
                                        std::size_t firstBit) const {
    const auto bits = static_cast<std::size_t>(row_.digitBits);
    Digits digits(shape_.digits);
    for (std::size_t i = 0; i < shape_.rounds; i++) {
        // Positions behind the last limb read as zero, so R may be longer than the number. With
        // firstBit, Reduce cuts one part out of a longer value.
        digits[i] = BitsAt(limbs, count, firstBit + i * bits, row_.digitBits);
    }
    return digits;
}

// The digits stand for a number of at most the modulus.
void Montgomery::FromDigits(Limb* out, const Limb* digits) const {
    const auto bits = static_cast<std::size_t>(row_.digitBits);
    std::fill_n(out, Count(), 0);
    for (std::size_t i = 0; i < shape_.rounds; i++) {
        const std::size_t limb = i * bits / 64, shift = i * bits % 64;
        if (limb < Count()) {
            out[limb] |= digits[i] << shift;
        }
        // A digit may straddle two limbs: with 52 bits, digit 1 puts 12 bits into limb 0 and 40
        // into limb 1. The condition also implies a shift above zero, so the shift below stays
        // under 64.
        if (limb + 1 < Count() && shift + bits > 64) {
            out[limb + 1] |= digits[i] >> (64 - shift);
        }
    }
    // The modulus itself must become 0. One subtraction is enough, and it runs with a masked
    // modulus in either case, so its time does not show which case it was.
    const Limb tooBig = ~MaskIfLess(out, modulus_.data(), Count());
    Limb borrow = 0;
    for (std::size_t i = 0; i < Count(); i++) {
        out[i] = SubtractWithBorrow(out[i], modulus_[i] & tooBig, borrow);
    }
}

void Montgomery::MultiplyDigits(Limb* out, const Limb* left, const Limb* right) const {
    LimbVector scratch(2 * shape_.digits + 2);
    // The result is left * right / R, so aR and bR give abR. The output may be an operand.
    const MontgomeryFactors factors = Factors(out, left, right);
    row_.multiply(&factors, 1, shape_, scratch.data());
}

// R^2 modulo the modulus.
Montgomery::Digits Montgomery::SquareOfR(Modulus kind) const {
    const std::size_t count = Count();
    if (kind == Modulus::Public) {
        // Holds 2^(2 * BitsOfR()), whose remainder is left in the low limbs. If R is 2^1024, that
        // takes 33 limbs with a 1 in the last.
        LimbVector power(2 * BitsOfR() / 64 + 1);
        power.back() = Limb{1} << (2 * BitsOfR() % 64);
        DivideLimbs(nullptr, power.data(), power.size(), modulus_.data(), count);
        return ToDigits(power.data(), count);
    }
    // A division would show the modulus. Doubling makes 2R out of a power of two below the modulus,
    // and that is 2 in Montgomery form. It is raised to log2(R^2).
    LimbVector doubled(count);
    // This is below the modulus, whose highest limb is not zero. For 16 limbs and R = 2^1024 it is
    // 2^960, and 65 doublings lead to 2^1025.
    doubled.back() = 1;
    for (std::size_t bits = 64 * (count - 1); bits < BitsOfR() + 1; bits++) {
        AddModulo(doubled.data(), doubled.data(), doubled.data(), modulus_.data(), count);
    }
    const Digits two = ToDigits(doubled.data(), count);
    Digits result = two;
    const std::size_t exponent = 2 * BitsOfR();
    // Starting from two accounts for the highest bit. The branch depends on the size of R alone:
    // an exponent of 2048 takes 11 squares and no other product.
    for (std::size_t bit = BitLengthOfLimb(exponent) - 1; bit-- > 0;) {
        MultiplyDigits(result.data(), result.data(), result.data());
        if ((exponent >> bit & 1) != 0) {
            MultiplyDigits(result.data(), result.data(), two.data());
        }
    }
    // The result is R^2 in Montgomery form, so leaving that form gives the plain R^2. Enter cannot
    // be used in this function, because it needs the value being computed here.
    Leave(doubled.data(), result);
    return ToDigits(doubled.data(), count);
}

Montgomery::Digits Montgomery::Enter(const Limb* limbs) const {
    Digits number = ToDigits(limbs, Count());
    // x * R^2 / R = x * R.
    MultiplyDigits(number.data(), number.data(), squareOfR_.data());
    return number;
}

void Montgomery::Leave(Limb* out, Digits& number) const {
    Digits one(shape_.digits);
    one[0] = 1;
    // A product with a plain 1 just divides by R. It overwrites number, which is spent afterwards.
    MultiplyDigits(number.data(), number.data(), one.data());
    FromDigits(out, number.data());
}

void Montgomery::Multiply(Limb* out, const Limb* left, const Limb* right) const {
    Digits product = Enter(left);
    const Digits other = Enter(right);
    MultiplyDigits(product.data(), product.data(), other.data());
    Leave(out, product);
}

void Montgomery::Reduce(Limb* out, const Limb* value, std::size_t count) const {
    LimbVector sum(Count()), part(Count());
    // Rounded up: 33 limbs with R = 2^1024 make 3 parts, taken from the highest down. An empty
    // value has none and gives 0.
    const std::size_t parts = (count * 64 + BitsOfR() - 1) / BitsOfR();
    for (std::size_t i = parts; i-- > 0;) {
        // sum = sum * R + the next part. Montgomery form is what multiplies by R.
        Digits shifted = Enter(sum.data());
        MultiplyDigits(shifted.data(), shifted.data(), squareOfR_.data());
        Leave(sum.data(), shifted);
        Digits next = ToDigits(value, count, i * BitsOfR());
        // The part may exceed the modulus; passing through Montgomery form also reduces it, as
        // AddModulo needs.
        MultiplyDigits(next.data(), next.data(), squareOfR_.data());
        Leave(part.data(), next);
        AddModulo(sum.data(), sum.data(), part.data(), modulus_.data(), Count());
    }
    std::copy_n(sum.data(), Count(), out);
}

void Montgomery::ExpPublic(Limb* out, const Limb* base, Limb exponent) const {
    const Digits factor = Enter(base);
    LimbVector scratch(2 * shape_.digits + 2);
    Digits power = factor;
    const MontgomeryFactors square = Factors(power.data(), power.data(), power.data());
    const MontgomeryFactors multiply = Factors(power.data(), power.data(), factor.data());
    // The power starts as the base, which stands for the highest set bit, so the exponent must not
    // be zero. 65537 takes 16 squares and one product.
    for (std::size_t bit = BitLengthOfLimb(exponent) - 1; bit-- > 0;) {
        row_.multiply(&square, 1, shape_, scratch.data());
        if ((exponent >> bit & 1) != 0) {
            row_.multiply(&multiply, 1, shape_, scratch.data());
        }
    }
    Leave(out, power);
}

void Montgomery::Exp(Limb* out, const Limb* base, const Limb* exponent,
                     std::size_t exponentCount) const {
    const Power power = {*this, out, base, exponent};
    ExpTogether(&power, 1, exponentCount);
}

void Montgomery::ExpPair(const Power& first, const Power& second) {
    const Montgomery &left = first.modulus, &right = second.modulus;
    // One call of the row's product serves both lanes, so row, shape and limb count must agree.
    // Otherwise the powers are computed one after the other.
    if (&left.row_ == &right.row_ && left.shape_ == right.shape_ && left.Count() == right.Count()) {
        const Power powers[] = {first, second};
        ExpTogether(powers, 2, left.Count());
        return;
    }
    left.Exp(first.out, first.base, first.exponent, left.Count());
    right.Exp(second.out, second.base, second.exponent, right.Count());
}

// One of the powers that are computed side by side. Entry i of the table is the base to the i-th.
struct Montgomery::Lane {
    explicit Lane(const Power& power)
        : modulus(power.modulus),
          exponent(power.exponent),
          digits(modulus.shape_.digits),
          table(kMontgomeryTableSize * digits),
          factor(modulus.Enter(power.base)),
          result(digits) {
        // One in Montgomery form is both entry 0 of the table and the start of the result.
        result[0] = 1;
        modulus.MultiplyDigits(result.data(), result.data(), modulus.squareOfR_.data());
        std::copy(result.begin(), result.end(), table.begin());
    }

    MontgomeryFactors FillEntry(std::size_t index) {
        // Built from the entry before, so the entries must be filled in rising order, and before
        // MultiplyByEntry overwrites the factor.
        Limb* const entry = table.data() + index * digits;
        return modulus.Factors(entry, entry - digits, factor.data());
    }
    MontgomeryFactors Square() {
        return modulus.Factors(result.data(), result.data(), result.data());
    }
    MontgomeryFactors MultiplyByEntry(Limb index) {
        modulus.row_.readTable(factor.data(), table.data(), digits, index);
        return modulus.Factors(result.data(), result.data(), factor.data());
    }

    const Montgomery& modulus;
    const Limb* const exponent;
    const std::size_t digits;
    Digits table, factor, result;
};

// Takes the exponents in windows of five bits. Each window costs the same: five squares and one
// product with an entry of a table that is read as a whole.
void Montgomery::ExpTogether(const Power* powers, int count, std::size_t exponentCount) {
    std::vector<Lane> lanes(powers, powers + count);
    const Montgomery& first = powers[0].modulus;
    LimbVector scratch(2 * first.shape_.digits + 2);
    const auto multiply = [&](const auto& factorsOf) {
        // Room for two lanes, so count must not exceed 2.
        MontgomeryFactors factors[2];
        std::transform(lanes.begin(), lanes.end(), factors, factorsOf);
        first.row_.multiply(factors, count, first.shape_, scratch.data());
    };
    for (std::size_t i = 1; i < kMontgomeryTableSize; i++) {
        multiply([=](Lane& lane) { return lane.FillEntry(i); });
    }
    // 2048 bits make 410 windows; the highest has 3 real bits and zeros above them. A window of
    // zero still multiplies, by entry 0, which is one.
    for (std::size_t window = (exponentCount * 64 + kWindowBits - 1) / kWindowBits; window-- > 0;) {
        for (std::size_t i = 0; i < kWindowBits; i++) {
            multiply([](Lane& lane) { return lane.Square(); });
        }
        multiply([=](Lane& lane) {
            return lane.MultiplyByEntry(
                BitsAt(lane.exponent, exponentCount, window * kWindowBits, kWindowBits));
        });
    }
    // Outputs are written after the last exponent bits are read, so they may overlap the inputs of
    // either power.
    for (int i = 0; i < count; i++) {
        powers[i].modulus.Leave(powers[i].out, lanes[static_cast<std::size_t>(i)].result);
    }
}
