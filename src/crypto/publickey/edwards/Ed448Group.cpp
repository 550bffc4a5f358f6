/*
 * Adds, doubles, multiplies, reads and writes points of Ed448. Both additions, of two projective
 * points and of a table entry, go through AddWith. MultiplyBase is for secret scalars: it recodes
 * them into digits 1 and -1 and reads a table that is built at the first call, with masks in place
 * of branches. MultiplyPublic branches on its digits and works for any point. Coordinates stay
 * projective until Encode or the table divides by z, since an inversion costs hundreds of
 * multiplications.
 */
#include "crypto/publickey/edwards/Ed448Group.h"

#include "crypto/publickey/Wiped.h"
#include "crypto/publickey/curves/ScalarDigits.h"

namespace {

constexpr Fe448 kOne = {{1}};
constexpr std::uint32_t kMinusD = 39081;
constexpr Ed448Point kNeutral = {{}, kOne, kOne};
constexpr Ed448Point kBase = {
    {{0x26A82BC70CC05E, 0x80E18B00938E26, 0xF72AB66511433B, 0xA3D3A46412AE1A, 0x0F1767EA6DE324,
      0x36DA9E14657047, 0xED221D15A622BF, 0x4F1970C66BED0D}},
    {{0x08795BF230FA14, 0x132C4ED7C8AD98, 0x1CE67C39C4FDBD, 0x05A0C2D73AD3FF, 0xA3984087789C1E,
      0xC7624BEA73736C, 0x248876203756C9, 0x693F46716EB6BC}},
    kOne};

struct AffinePoint {
    Fe448 x, y;
};

// The product of the denominators is given, as it is cheaper where one of them is 1.
Ed448Point AddWith(const Fe448& z, const Ed448Point& point, const Fe448& x, const Fe448& y) {
    // `z` is the product of both denominators, and `x` and `y` are the numerators of the second
    // point. Adding the neutral x = 0, y = 1 to (X, Y, Z) gives (Z^3 X, Z^3 Y, Z^4), which is the
    // same point.
    const Fe448 zz = Square(z), xx = point.x * x, yy = point.y * y;
    const Fe448 product = xx * yy * kMinusD;
    const Fe448 sum = zz + product, difference = zz - product;
    const Fe448 cross = (point.x + point.y) * (x + y) - xx - yy;
    return {z * sum * cross, z * difference * (yy - xx), sum * difference};
}

// The signed comb: a scalar of 448 binary digits that are 1 or -1 is cut into 8 combs of 4 teeth,
// 14 digits apart. Row j holds the sums of the teeth of comb j for all signs, the last one
// positive: 64 points for 112 additions and 13 doublings.
constexpr std::size_t kCombs = 8, kTeeth = 4, kSpacing = 14, kCombSize = 1 << (kTeeth - 1);

struct CombTable {
    AffinePoint points[kCombs][kCombSize];

    CombTable() {
        // `tooth` runs through the base point times 2^0, 2^14, 2^28 and so on across all combs, so
        // tooth i of comb j is 2^(14 * (4j + i)) times the base.
        Ed448Point tooth = kBase;
        for (auto& comb : points) {
            Ed448Point teeth[kTeeth];
            for (Ed448Point& start : teeth) {
                start = tooth;
                for (std::size_t i = 0; i < kSpacing; i++) {
                    tooth = tooth.Double();
                }
            }
            // Bit i of `signs` tells whether tooth i is added or subtracted. Index 5, binary 101,
            // holds t0 - t1 + t2 + t3.
            for (std::size_t signs = 0; signs < kCombSize; signs++) {
                Ed448Point sum = teeth[kTeeth - 1];
                for (std::size_t i = 0; i + 1 < kTeeth; i++) {
                    sum = sum.Add((signs >> i & 1) != 0 ? teeth[i] : teeth[i].Negate());
                }
                // Dividing by z once here lets each later addition take the denominator of the
                // running sum alone.
                const Fe448 inverse = sum.z.Invert();
                comb[signs] = {sum.x * inverse, sum.y * inverse};
            }
        }
    }
};

// The digits 1 and -1 of a scalar as bits: half of scalar + 2^448 - 1.
Wiped<Ed448Scalar> CombDigits(const Ed448Scalar& scalar) {
    // Bits b stand for digits 2b - 1, so the bits as a number are half of scalar + 2^448 - 1. With
    // four digits, 5 gives (5 + 15) / 2 = 10, binary 1010, and 8 - 4 + 2 - 1 is 5 again.
    const auto& scalars = Ed448Point::Scalars();
    Ed448Scalar allOnes;
    allOnes.fill(~Limb{0});
    Wiped<Ed448Scalar> sum;
    scalars.Enter(sum, scalar);
    scalars.Enter(allOnes, allOnes);
    scalars.Add(sum, sum, allOnes);
    scalars.Leave(sum, sum);
    // An odd number becomes even with the order.
    const Limb isOdd = MaskOfBit(sum[0] & 1);
    Limb carry = 0;
    // Adding the odd order changes the parity but not the remainder, so that halving is exact. The
    // sum stays below twice the order, under 2^447, and no carry leaves the highest limb. The mask
    // avoids a branch on a secret bit.
    for (std::size_t i = 0; i < sum.size(); i++) {
        sum[i] = AddWithCarry(sum[i], scalars.Prime()[i] & isOdd, carry);
    }
    ShiftLimbsRight(sum.data(), sum.size(), 1);
    return sum;
}

}  // namespace

// The order of the base point, least significant limb first. The object is built once, at the
// first call.
const MontgomeryField<7>& Ed448Point::Scalars() {
    static const MontgomeryField<7> scalars(
        {0x2378C292AB5844F3, 0x216CC2728DC58F55, 0xC44EDB49AED63690, 0xFFFFFFFF7CCA23E9,
         0xFFFFFFFFFFFFFFFF, 0xFFFFFFFFFFFFFFFF, 0x3FFFFFFFFFFFFFFF});
    return scalars;
}

bool Ed448Point::Decode(const std::uint8_t* bytes, Ed448Point& out) {
    Fe448 y;
    if (!Fe448::FromBytes(bytes, y)) {
        return false;
    }
    const Fe448 yy = Square(y);
    const Fe448 u = kOne - yy, v = yy * kMinusD + kOne;  // x^2 = u / v
    const Fe448 u3v = Square(u) * u * v;
    // One power does both the division and the root: x = u^3 v (u^5 v^3)^((p - 3) / 4). This works
    // because the prime is 3 modulo 4.
    Fe448 x = u3v * (u3v * Square(u * v)).PowPMinus3Over4();
    // The square of the candidate times v is either u or -u. In the second case u / v has no root,
    // and no point has this y.
    if (!(Square(x) * v - u).IsZero()) {
        return false;
    }
    if (x.IsOdd() != bytes[56] >> 7) {
        x = Fe448{} - x;
    }
    out = {x, y, kOne};
    return true;
}

void Ed448Point::Encode(std::uint8_t* out) const {
    const Fe448 inverse = z.Invert();
    (y * inverse).ToBytes(out);
    out[56] = static_cast<std::uint8_t>((x * inverse).IsOdd() << 7);
}

// The equation of the curve replaces the term with d, so this is cheaper than Add. The neutral (0,
// 1, 1) becomes (0, -1, -1), the same point.
Ed448Point Ed448Point::Double() const {
    const Fe448 xx = Square(x), yy = Square(y), zz = Square(z);
    const Fe448 sum = xx + yy, difference = sum - zz - zz;
    return {(Square(x + y) - sum) * difference, sum * (xx - yy), sum * difference};
}

Ed448Point Ed448Point::Add(const Ed448Point& other) const {
    return AddWith(z * other.z, *this, other.x, other.y);
}

Ed448Point Ed448Point::MultiplyBase(const Ed448Scalar& scalar) {
    static const CombTable table;
    const Wiped<Ed448Scalar> digits = CombDigits(scalar);
    Wiped<Ed448Point> sum = {kNeutral};
    Wiped<AffinePoint> entry;
    // All combs share the 14 doublings. The first one doubles the neutral point, which is harmless
    // and saves a special case.
    for (std::size_t column = kSpacing; column-- > 0;) {
        static_cast<Ed448Point&>(sum) = sum.Double();
        for (std::size_t comb = 0; comb < kCombs; comb++) {
            Limb signs = 0;
            for (std::size_t tooth = 0; tooth < kTeeth; tooth++) {
                // The digits of a comb are 14 apart: column 13, tooth 3 of comb 7 is bit 13 + 14 *
                // 31 = 447, the highest.
                const std::size_t bit = column + kSpacing * (tooth + kTeeth * comb);
                signs |= (digits[bit / 64] >> (bit % 64) & 1) << tooth;
            }
            // The table has only sums whose last tooth is positive. Otherwise the other signs are
            // flipped and the entry is negated: signs 0101 read index 2, which is -t0 + t1 - t2 +
            // t3, and negating gives t0 - t1 + t2 - t3.
            const Limb negative = ~MaskOfBit(signs >> (kTeeth - 1));
            const Limb index = (signs ^ negative) & (kCombSize - 1);
            ReadSecretEntry<AffinePoint>(entry, table.points[comb], kCombSize, index + 1);
            // Negating a point changes only x. The mirrored value is computed in both cases, so
            // the sign doesn't show in the time.
            const Fe448 mirrored = Fe448{} - entry.x;
            SelectLimbs(negative, entry.x.limbs, mirrored.limbs, entry.x.limbs, 8);
            static_cast<Ed448Point&>(sum) = AddWith(sum.z, sum, entry.x, entry.y);
        }
    }
    return sum;
}

Ed448Point Ed448Point::MultiplyPublic(const Ed448Scalar& scalar) const {
    Ed448Point odd[8] = {*this};  // the multiples 1, 3, 5 to 15
    const Ed448Point doubled = Double();
    for (int i = 1; i < 8; i++) {
        odd[i] = odd[i - 1].Add(doubled);
    }
    const SparseDigits<448> digits(scalar.data(), scalar.size());
    Ed448Point sum = kNeutral;
    for (std::size_t i = digits.Length(); i-- > 0;) {
        sum = sum.Double();
        // Digits other than 0 are odd, so halving finds the multiple: 7 takes odd[3], and -5 takes
        // odd[2] negated.
        const int digit = digits[i];
        if (digit != 0) {
            sum = sum.Add(digit > 0 ? odd[digit / 2] : odd[-digit / 2].Negate());
        }
    }
    return sum;
}
