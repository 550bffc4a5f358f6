/*
 * Does arithmetic on polynomials over GF(2), reduced by a field polynomial, and builds the group
 * law of a binary curve on it. BinaryProduct reduces as it goes and carries the powers and the
 * solving of quadratics; BinaryQuotient supplies the slopes for Add, which Multiply repeats.
 * Operands must already have a lower degree than the polynomial, as the functions do not reduce
 * them first. Infinity is a flag on the point, not a pair of coordinates.
 */
#include "crypto/publickey/curves/BinaryCurve.h"

#include <utility>

namespace {

using Element = BinaryCurve::Element;
constexpr std::size_t kLimbs = std::tuple_size_v<Element>;
constexpr Element kZero = {}, kOne = {1};

// There are no carries, so adding is also subtracting, and x + x is zero. The formulas below
// therefore have no minus.
Element operator+(const Element& left, const Element& right) {
    Element sum;
    for (std::size_t i = 0; i < kLimbs; i++) {
        sum[i] = left[i] ^ right[i];
    }
    return sum;
}

bool BitOf(const Element& element, std::size_t index) {
    return (element[index / 64] >> (index % 64) & 1) != 0;
}

// Divides by z, which for an odd element needs the polynomial first.
void DivideByZ(Element& element, const Element& polynomial) {
    // The constant terms cancel, so the shift loses nothing. With z^3 + z + 1 (1011), 0011 becomes
    // 1000 and then 0100: z + 1 divided by z is z^2.
    if (BitOf(element, 0)) {
        element = element + polynomial;
    }
    ShiftLimbsRight(element.data(), kLimbs, 1);
}

std::size_t DegreeOf(const Element& polynomial) {
    // The polynomial must not be zero, or the degree wraps around.
    return BitLengthOfLimbs(polynomial.data(), kLimbs) - 1;
}

// For an odd degree, this solves z^2 + z = sum if anything does.
Element HalfTrace(const Element& sum, const Element& polynomial) {
    Element z = sum;
    // Adds up sum, sum^4, sum^16 and so on; for degree 3, z = sum + sum^4. Then z^2 + z is sum
    // plus its trace, which is right just when the trace is 0, so the caller has to check.
    for (std::size_t i = 1; i < DegreeOf(polynomial); i += 2) {
        z = BinaryProduct(z, z, polynomial);
        z = BinaryProduct(z, z, polynomial) + sum;
    }
    return z;
}

// For any degree, this does if the trace of `helper` is 1 (IEEE 1363, A.4.7).
Element WeightedTrace(const Element& sum, const Element& helper, const Element& polynomial) {
    Element z = {}, w = sum;
    for (std::size_t i = 1; i < DegreeOf(polynomial); i++) {
        w = BinaryProduct(w, w, polynomial);
        z = BinaryProduct(z, z, polynomial) + BinaryProduct(w, helper, polynomial);
        w = w + sum;
    }
    return z;
}

}  // namespace

Element BinaryProduct(const Element& left, const Element& right, const Element& polynomial) {
    const std::size_t degree = DegreeOf(polynomial);
    Element product = {};
    // Horner's scheme from the top bit of `right`. The shift raises the degree by at most one, so
    // one addition reduces it. With z^3 + z + 1, 110 times 011 goes 110, then 1100, reduced to
    // 111, plus 110 = 001.
    for (std::size_t i = degree; i-- > 0;) {
        ShiftLimbsLeft(product.data(), kLimbs, 1);
        if (BitOf(product, degree)) {
            product = product + polynomial;
        }
        if (BitOf(right, i)) {
            product = product + left;
        }
    }
    return product;
}

Element BinaryPower(const Element& base, const Element& exponent, const Element& polynomial) {
    Element power = kOne;
    // Square and multiply from the top bit; an exponent of zero gives 1.
    for (std::size_t i = BitLengthOfLimbs(exponent.data(), kLimbs); i-- > 0;) {
        power = BinaryProduct(power, power, polynomial);
        if (BitOf(exponent, i)) {
            power = BinaryProduct(power, base, polynomial);
        }
    }
    return power;
}

bool SolveQuadratic(const Element& sum, const Element& polynomial, Element& z) {
    const auto isSolved = [&] { return BinaryProduct(z, z, polynomial) + z == sum; };
    const std::size_t degree = DegreeOf(polynomial);
    if (degree % 2 == 1) {
        z = HalfTrace(sum, polynomial);
        return isSolved();
    }
    // The trace is linear, so one of the single bits has the trace 1. Those before it give 0 or 1.
    for (std::size_t bit = 0; bit < degree; bit++) {
        Element helper = {};
        helper[bit / 64] = Limb{1} << bit % 64;
        z = WeightedTrace(sum, helper, polynomial);
        // When `sum` has a solution, a helper of trace 1 finds it and one of trace 0 gives just 0
        // or 1. Another z that fails the check thus proves that there is none, and the search can
        // stop.
        if (isSolved() || (z != kZero && z != kOne)) {
            break;
        }
    }
    return isSolved();
}

// The binary algorithm of Euclid: u = divisor * first / dividend and v = divisor * second /
// dividend hold all the time, until one of them is 1.
Element BinaryQuotient(const Element& dividend, const Element& divisor, const Element& polynomial) {
    Element u = divisor, v = polynomial, first = dividend, second = {};
    while (u != kOne && v != kOne) {
        // A zero means that divisor and polynomial share a factor, or that the divisor was zero.
        // Leaving here also keeps the shift loops below from running forever on a zero.
        if (u == kZero || v == kZero || !BitOf(polynomial, 0)) {
            return kZero;
        }
        // `first` is divided along with u to keep their relation. For 1 / z with z^3 + z + 1, u
        // goes from 10 to 1 and `first` from 1 to 101, and z * (z^2 + 1) is indeed 1.
        for (; !BitOf(u, 0); ShiftLimbsRight(u.data(), kLimbs, 1)) {
            DivideByZ(first, polynomial);
        }
        for (; !BitOf(v, 0); ShiftLimbsRight(v.data(), kLimbs, 1)) {
            DivideByZ(second, polynomial);
        }
        if (u == kOne || v == kOne) {
            break;
        }
        // Both are odd here, so their sum is even and the next round can shift it. Replacing the
        // larger one makes the pair shrink.
        if (CompareLimbs(u.data(), v.data(), kLimbs) > 0) {
            u = u + v;
            first = first + second;
        } else {
            v = v + u;
            second = second + first;
        }
    }
    return u == kOne ? first : second;
}

// degree_ is computed from polynomial_, so it must stay declared after it in the class.
BinaryCurve::BinaryCurve(const CurveRow& row)
    : polynomial_(ParseCurveNumber(row.field)),
      a_(ParseCurveNumber(row.a)),
      b_(ParseCurveNumber(row.b)),
      order_(ParseCurveNumber(row.order)),
      base_{ParseCurveNumber(row.baseX), ParseCurveNumber(row.baseY)},
      degree_(DegreeOf(polynomial_)) {}

Element BinaryCurve::Product(const Element& left, const Element& right) const {
    return BinaryProduct(left, right, polynomial_);
}

bool BinaryCurve::Contains(const Point& point) const {
    const auto& [x, y, isInfinity] = point;
    // Both sides of the curve equation with common factors taken out: y(y + x) = x^2(x + a) + b.
    // Infinity counts as not on the curve.
    return !isInfinity && Product(y, y + x) == Product(Product(x, x), x + a_) + b_;
}

BinaryCurve::Point BinaryCurve::Add(const Point& left, const Point& right) const {
    if (left.isInfinity || right.isInfinity) {
        return left.isInfinity ? right : left;
    }
    if (left.x != right.x) {
        const Element slope = BinaryQuotient(left.y + right.y, left.x + right.x, polynomial_);
        const Element x = Product(slope, slope) + slope + left.x + right.x + a_;
        return {x, Product(slope, left.x + x) + x + left.y};
    }
    // With the same x, a different y means that the points are opposites, and a point with x = 0
    // is its own opposite. Both sums are infinity, and the division by x below never meets a zero.
    if (left.y != right.y || left.x == kZero) {
        return {kZero, kZero, true};
    }
    const Element slope = left.x + BinaryQuotient(left.y, left.x, polynomial_);
    const Element x = Product(slope, slope) + slope + a_;
    return {x, Product(left.x, left.x) + Product(slope + kOne, x)};
}

BinaryCurve::Point BinaryCurve::Multiply(const Point& point, const Element& scalar) const {
    Point sum = {kZero, kZero, true};
    // Doubles and adds from the top bit: for 5 = 101 the sum goes P, 2P, 4P + P. A zero scalar
    // gives infinity.
    for (std::size_t i = BitLengthOfLimbs(scalar.data(), kLimbs); i-- > 0;) {
        sum = Add(sum, sum);
        if (BitOf(scalar, i)) {
            sum = Add(sum, point);
        }
    }
    return sum;
}

bool BinaryCurve::Decompress(Point& point, bool bit) const {
    point.isInfinity = false;
    if (point.x == kZero) {  // y is the root of b
        Element exponent = {};
        // With x = 0 the equation is y^2 = b. Squaring `degree_` times changes nothing, so one
        // time fewer is the square root: for degree 3, b^4, whose square b^8 is b. There is one
        // solution, so `bit` is not used.
        exponent[(degree_ - 1) / 64] = Limb{1} << (degree_ - 1) % 64;
        point.y = BinaryPower(b_, exponent, polynomial_);
        return true;
    }
    const Element square = Product(point.x, point.x);
    // Dividing the curve equation by x^2 and setting root = y / x leaves root^2 + root = x + a + b
    // / x^2.
    const Element sum = point.x + a_ + BinaryQuotient(b_, square, polynomial_);
    Element root;
    if (!SolveQuadratic(sum, polynomial_, root)) {
        return false;
    }
    // The two roots differ by 1, which is just the lowest bit.
    if (BitOf(root, 0) != bit) {
        root = root + kOne;
    }
    point.y = Product(point.x, root);
    return true;
}
