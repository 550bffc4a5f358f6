/*
 * Point arithmetic on the Edwards curve behind Ed25519, with field elements of five limbs of 51
 * bits. Sums and doublings yield an intermediate form that is then multiplied out, with or without
 * the fourth coordinate. A table of multiples of the base point is built on first use and shared
 * afterwards. MultiplyBase reads it in a way fit for secret scalars, while CombinePublic branches
 * and indexes by its digits and must only get public values.
 */
#include "crypto/publickey/edwards/Ed25519Group.h"

#include <vector>

#include "crypto/publickey/Wiped.h"
#include "crypto/publickey/curves/ScalarDigits.h"

namespace {

constexpr Fe25519 kZero = {{0}}, kOne = {{1}};
constexpr Fe25519 kD = {
    {0x34DCA135978A3, 0x1A8283B156EBD, 0x5E7A26001C029, 0x739C663A03CBB, 0x52036CEE2B6FF}};
// Twice kD modulo 2^255 - 19. The doubled top limb overflows its 51 bits, and the carry returns as
// 19 in the lowest: 2 * 0x34DCA135978A3 + 0x13 = 0x69B9426B2F159.
constexpr Fe25519 kTwiceD = {
    {0x69B9426B2F159, 0x35050762ADD7A, 0x3CF44C0038052, 0x6738CC7407977, 0x2406D9DC56DFF}};
constexpr Fe25519 kRootOfMinusOne = {
    {0x61B274A0EA0B0, 0x0D5A5FC8F189D, 0x7EF5E9CBD0C60, 0x78595A6804C9E, 0x2B8324804FC1D}};
constexpr Ed25519Point kNeutral = {kZero, kOne, kOne, kZero};

// A result whose coordinates still wait to be multiplied: x = X / Z, y = Y / T.
struct CompletedPoint {
    Fe25519 x, y, z, t;

    Ed25519Point ToExtended() const { return {x * t, y * z, z * t, x * y}; }
    // Doubling doesn't read the last coordinate.
    Ed25519Point ToProjective() const { return {x * t, y * z, z * t, kZero}; }
};

// A point prepared for being added: with Z = 1 it is an entry of the base table.
struct AffineTerm {
    Fe25519 yPlusX, yMinusX, xy2d;
};
struct Term {
    AffineTerm affine;
    Fe25519 z;
};

Term ToTerm(const Ed25519Point& point) {
    return {{point.y + point.x, point.y - point.x, point.t * kTwiceD}, point.z};
}

CompletedPoint Double(const Ed25519Point& point) {
    const Fe25519 xx = Square(point.x), yy = Square(point.y), zz = Square(point.z);
    const Fe25519 sum = yy + xx;
    return {Square(point.x + point.y) - sum, sum, yy - xx, zz + zz + xx - yy};
}

// These formulas have no exceptions on this curve: they also hold for the neutral point and for
// adding a point to itself, so callers need no special cases.
CompletedPoint Add(const Ed25519Point& point, const AffineTerm& term, const Fe25519& z) {
    const Fe25519 a = (point.y - point.x) * term.yMinusX;
    const Fe25519 b = (point.y + point.x) * term.yPlusX;
    const Fe25519 c = point.t * term.xy2d;
    const Fe25519 d = z + z;
    return {b - a, b + a, d + c, d - c};
}
CompletedPoint Add(const Ed25519Point& point, const AffineTerm& term) {
    return Add(point, term, point.z);
}
CompletedPoint Add(const Ed25519Point& point, const Term& term) {
    return Add(point, term.affine, point.z * term.z);
}

// The negative of (x, y) is (-x, y), so y + x and y - x trade places and the product changes its
// sign.
Term Negate(const Term& term) {
    return {{term.affine.yMinusX, term.affine.yPlusX, kZero - term.affine.xy2d}, term.z};
}

// Computes the negative in any case and selects by mask, so that the sign of a secret digit
// doesn't show in a branch.
void NegateIf(Limb mask, AffineTerm& term) {
    const AffineTerm negative = {term.yMinusX, term.yPlusX, kZero - term.xy2d};
    SelectLimbs(mask, term.yPlusX.limbs, negative.yPlusX.limbs, term.yPlusX.limbs, 5);
    SelectLimbs(mask, term.yMinusX.limbs, negative.yMinusX.limbs, term.yMinusX.limbs, 5);
    SelectLimbs(mask, term.xy2d.limbs, negative.xy2d.limbs, term.xy2d.limbs, 5);
}

// Row i holds the multiples 1 to kRowSize of 2^(kWidth * i) * base, so that a product needs no
// doublings.
constexpr std::size_t kWidth = 5, kRowSize = 1 << (kWidth - 1);
constexpr std::size_t kRows = WindowCount(255, kWidth);

using BaseTable = std::vector<AffineTerm>;

BaseTable MakeBaseTable() {
    BaseTable table;
    table.reserve(kRows * kRowSize);
    Ed25519Point first = {
        {{0x62D608F25D51A, 0x412A4B4F6592A, 0x75B7171A4B31D, 0x1FF60527118FE, 0x216936D3CD6E5}},
        {{0x6666666666658, 0x4CCCCCCCCCCCC, 0x1999999999999, 0x3333333333333, 0x6666666666666}},
        kOne,
        kZero};
    first.t = first.x * first.y;
    for (std::size_t i = 0; i < kRows; i++) {
        const Term step = ToTerm(first);
        Ed25519Point multiple = first;
        for (std::size_t j = 0; j < kRowSize; j++) {
            // Inverting for each entry is slow but happens once per process, and it brings Z to 1,
            // which saves a multiplication in each later addition.
            const Fe25519 inverse = multiple.z.Invert();
            const Fe25519 x = multiple.x * inverse, y = multiple.y * inverse;
            table.push_back({(y + x) * kOne, (y - x) * kOne, x * y * kTwiceD});
            // Keeps the last multiple stored. After the inner loop that is 16 times the row's
            // first point, and the doubling below makes it 32 times, the start of the next row.
            first = multiple;
            multiple = Add(multiple, step).ToExtended();
        }
        first = Double(first).ToExtended();
    }
    return table;
}

const BaseTable& Base() {
    static const BaseTable table = MakeBaseTable();
    return table;
}

}  // namespace

bool Ed25519Point::Decode(const std::uint8_t* bytes, Ed25519Point& out) {
    const Fe25519 y = Fe25519::FromBytes(bytes);
    const Fe25519 yy = Square(y);
    const Fe25519 u = yy - kOne, v = yy * kD + kOne;  // x^2 = u / v
    const Fe25519 v3 = Square(v) * v;
    // Gets a candidate for the root of u / v in a single power, as u * v^3 * (u * v^7)^((p - 5) /
    // 8), without a separate inversion.
    Fe25519 x = u * v3 * (Square(v3) * v * u).PowPMinus5Over8();
    const Fe25519 check = Square(x) * v;
    // If v * x^2 is -u, the root of -1 corrects the candidate. If it is neither u nor -u, no point
    // has this y.
    if (!(check - u).IsZero()) {
        if (!(check + u).IsZero()) {
            return false;
        }
        x = x * kRootOfMinusOne;
    }
    if (x.IsOdd() != bytes[31] >> 7) {
        x = (kZero - x) * kOne;
    }
    out = {x, y, kOne, x * y};
    return true;
}

void Ed25519Point::Encode(std::uint8_t* out) const {
    const Fe25519 inverse = z.Invert();
    (y * inverse).ToBytes(out);
    // y needs only 255 bits, so the top bit is free to tell which of the two possible x is meant.
    out[31] ^= static_cast<std::uint8_t>((x * inverse).IsOdd() << 7);
}

Ed25519Point Ed25519Point::Negate() const {
    return {(kZero - x) * kOne, y, z, (kZero - t) * kOne};
}

Ed25519Point Ed25519Point::MultiplyBase(const Ed25519Scalar& scalar) {
    const BaseTable& table = Base();
    Wiped<Ed25519Point> sum = {kNeutral};
    Wiped<AffineTerm> term;
    // Each row is read and added even when its digit is zero, so the sequence of operations
    // doesn't depend on the scalar. The rows cover 255 bits, so the scalar must be below 2^255.
    for (std::size_t i = 0; i < kRows; i++) {
        const WindowDigit digit(scalar.data(), scalar.size(), i * kWidth, kWidth);
        ReadSecretEntry<AffineTerm>(term, &table[i * kRowSize], kRowSize, digit.magnitude);
        // Zeros are no point: the neutral one has 1, 1, 0.
        const Limb isNeutral = MaskIfZero(digit.magnitude) & 1;
        term.yPlusX.limbs[0] |= isNeutral;
        term.yMinusX.limbs[0] |= isNeutral;
        NegateIf(digit.negative, term);
        static_cast<Ed25519Point&>(sum) = Add(sum, term).ToExtended();
    }
    return sum;
}

Ed25519Point Ed25519Point::CombinePublic(const Ed25519Scalar& ofPoint, const Ed25519Point& point,
                                         const Ed25519Scalar& ofBase) {
    Term odd[8] = {ToTerm(point)};  // the multiples 1, 3, 5 to 15
    const Ed25519Point doubled = Double(point).ToExtended();
    for (int i = 1; i < 8; i++) {
        odd[i] = ToTerm(Add(doubled, odd[i - 1]).ToExtended());
    }
    const SparseDigits<256> digits(ofPoint.data(), ofPoint.size());
    Ed25519Point sum = kNeutral;
    for (std::size_t i = digits.Length(); i-- > 0;) {
        const int digit = digits[i];
        // Zero digits skip the fourth coordinate, which the next doubling doesn't read. The last
        // step must compute it, because the additions of base multiples below need it.
        if (digit == 0 && i > 0) {
            sum = Double(sum).ToProjective();
            continue;
        }
        sum = Double(sum).ToExtended();
        if (digit != 0) {
            // Nonzero digits are odd, so halving gives the index: 1 becomes 0, -5 becomes 2 and 15
            // becomes 7.
            const Term& term = odd[(digit < 0 ? -digit : digit) / 2];
            sum = Add(sum, digit < 0 ? ::Negate(term) : term).ToExtended();
        }
    }
    // The base multiples come after the loop above, as its doublings would multiply them too.
    for (std::size_t i = 0; i < kRows; i++) {
        const WindowDigit digit(ofBase.data(), ofBase.size(), i * kWidth, kWidth);
        if (digit.magnitude != 0) {
            // A row starts with the multiple 1, hence the minus 1; a magnitude of zero has no
            // entry and was skipped.
            AffineTerm term = Base()[i * kRowSize + digit.magnitude - 1];
            NegateIf(digit.negative, term);
            sum = Add(sum, term).ToExtended();
        }
    }
    return sum;
}
