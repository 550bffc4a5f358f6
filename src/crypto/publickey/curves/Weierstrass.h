// The group of a curve y^2 = x^3 + ax + b over a prime field, in Jacobian coordinates: x = X / Z^2
// and y = Y / Z^3. Infinity is Z = 0, or the affine (0, 0), which is no point as b is not 0.
//
// Two ways lead through every multiplication. With a secret scalar, time and memory access depend
// on nothing but the curve; functions whose names end in Public branch on the values, and are
// faster.
#pragma once

#include <vector>

#include "crypto/publickey/Wiped.h"
#include "crypto/publickey/curves/PrimeField.h"
#include "crypto/publickey/curves/ScalarDigits.h"

// Multiplies points by scalars: any point through a small table made on the spot, or a fixed base
// through a table prepared once by MakeBaseTable. The scalar is cut into signed digits; for each
// digit the matching multiple is looked up, negated if need be and added to a running sum. An
// addition has two stages: Prepare brings both points to a common Z and takes their differences,
// and Finish makes the sum from these. That formula fails for equal points, so code built on it
// must rule them out or double instead. Coordinates are in the field's Montgomery form throughout.
template <class Field>
class Weierstrass {
public:
    static constexpr std::size_t kLimbs = Field::kLimbs;
    using Element = typename Field::Element;
    struct AffinePoint {
        Element x, y;
    };
    struct Point {
        Element x, y, z;
    };

    // The coefficients are plain numbers; the scalars have at most so many bits.
    Weierstrass(const Field& field, const Element& a, const Element& b, std::size_t scalarBits);

    const Field& Coordinates() const { return field_; }
    // A mask, so that code with secrets can select by it instead of branching.
    Limb IsInfinity(const Point& point) const { return MaskIfZero(point.z.data(), kLimbs); }

    void RightSide(Element& out, const Element& x) const;  // x^3 + ax + b
    bool Contains(const AffinePoint& point) const;
    void ToAffine(AffinePoint& out, const Point& point) const;

    void Double(Point& point) const;
    // Right for infinity, but not for two equal points: then it returns a mask.
    Limb Add(Point& sum, const Point& other) const;
    void AddPublic(Point& sum, const Point& other) const;

    // The scalar is below the order of the point, which is a prime.
    void Multiply(Point& out, const AffinePoint& point, const Element& scalar) const;
    void MultiplyPublic(Point& out, const AffinePoint& point, const Element& scalar) const;

    // Row i holds the multiples 1 to kRowSize of 2^(kBaseWidth * i) * base: with them a product
    // needs no doublings.
    using BaseTable = std::vector<AffinePoint>;
    BaseTable MakeBaseTable(const AffinePoint& base) const;
    // For orders close below a power of 2, as those of the NIST curves.
    void MultiplyBase(Point& out, const BaseTable& table, const Element& scalar) const;
    // Adds to what sum already holds, which may be infinity, so that a second product can join a
    // first one.
    void AddBasePublic(Point& sum, const BaseTable& table, const Element& scalar) const;

private:
    // Digits of 5 bits reach from -16 to 16. 16 multiples are enough, as the sign is applied after
    // reading and 0 has no entry.
    static constexpr std::size_t kWidth = 5;
    static constexpr std::size_t kTableSize = 1 << (kWidth - 1);
    // Wider windows save additions, but cost reading and memory.
    static constexpr std::size_t kBaseWidth = kLimbs <= 4 ? 6 : kLimbs <= 6 ? 5 : 4;
    // For width 6 a row has 32 points; scalars of 256 bits then take 256 / 6 + 1 = 43 rows, 1376
    // points in all.
    static constexpr std::size_t kRowSize = 1 << (kBaseWidth - 1);

    // Both points of an addition with the same Z, and how they differ.
    struct Terms {
        // x and y are the left point scaled to the common z; the differences are the scaled right
        // point less these. For finite points, two zero differences mean equal points, and only
        // the first being zero means opposite ones.
        Element x, y, z, xDifference, yDifference;
    };
    void Prepare(Terms& terms, const Point& left, const Point& right) const;
    void Prepare(Terms& terms, const Point& left, const AffinePoint& right) const;
    void Finish(Point& sum, const Terms& terms) const;
    template <class Other>
    void AddTermsPublic(Point& sum, const Other& other) const;
    // Gives no sign of equal points, unlike Add, so the caller must know that they differ.
    void AddAffine(Point& sum, const AffinePoint& other) const;

    void NegateIf(Limb mask, Element& y) const;
    // Leaves out as it is where the mask is 0.
    static void SelectPoint(Limb mask, Point& out, const Point& ifSet);
    void MakeAffine(AffinePoint* out, const Point* points) const;
    // With Z = 1 the affine infinity (0, 0) would pass for a finite point, so callers need a real
    // point or must treat that case themselves, as AddAffine does.
    Point ToPoint(const AffinePoint& point) const { return {point.x, point.y, field_.One()}; }

    Field field_;
    // Sets the number of windows in Multiply and of rows in a base table.
    std::size_t scalarBits_;
    // In Montgomery form, unlike the arguments of the constructor.
    Element a_, b_;
    bool aIsMinusThree_;
};

template <class Field>
Weierstrass<Field>::Weierstrass(const Field& field, const Element& a, const Element& b,
                                std::size_t scalarBits)
    : field_(field), scalarBits_(scalarBits) {
    field_.Enter(a_, a);
    field_.Enter(b_, b);
    // a is -3 if adding 1 three times gives 0. Comparing with zeros is enough because sums are
    // reduced below the prime.
    Element sum = a_;
    for (int i = 0; i < 3; i++) {
        field_.Add(sum, sum, field_.One());
    }
    aIsMinusThree_ = sum == Element{};
}

// Computed as (x^2 + a)x + b. x must be in Montgomery form, as a_ and b_ are.
template <class Field>
void Weierstrass<Field>::RightSide(Element& out, const Element& x) const {
    Element sum;
    field_.Square(sum, x);
    field_.Add(sum, sum, a_);
    field_.Multiply(sum, sum, x);
    field_.Add(out, sum, b_);
}

// Limbs can be compared directly, as a reduced value has only one form. (0, 0) gives 0 on the left
// and b on the right, so infinity is refused.
template <class Field>
bool Weierstrass<Field>::Contains(const AffinePoint& point) const {
    Element left, right;
    field_.Square(left, point.y);
    RightSide(right, point.x);
    return left == right;
}

// Infinity needs no branch: Z = 0 inverts to 0, and the result is (0, 0).
template <class Field>
void Weierstrass<Field>::ToAffine(AffinePoint& out, const Point& point) const {
    Element inverse, square;
    Invert(field_, inverse, point.z);
    field_.Square(square, inverse);
    field_.Multiply(out.x, point.x, square);
    // From here on this is 1 / Z^3, for y.
    field_.Multiply(square, square, inverse);
    field_.Multiply(out.y, point.y, square);
}

// Infinity stays infinity, since the new Z is 2yz. A point with y = 0 is its own negative and
// becomes infinity in the same way.
template <class Field>
void Weierstrass<Field>::Double(Point& point) const {
    auto& [x, y, z] = point;
    Element slope, term, product, square;
    field_.Square(square, z);
    // For a = -3 this equals 3x^2 + az^4 and saves two squarings. The branch depends on the curve
    // alone.
    if (aIsMinusThree_) {  // 3(x - z^2)(x + z^2)
        field_.Subtract(term, x, square);
        field_.Add(slope, x, square);
        field_.Multiply(term, slope, term);
        field_.Add(slope, term, term);
        field_.Add(slope, slope, term);
    } else {  // 3x^2 + az^4
        field_.Square(term, x);
        field_.Add(slope, term, term);
        field_.Add(slope, slope, term);
        field_.Square(term, square);
        field_.Multiply(term, term, a_);
        field_.Add(slope, slope, term);
    }
    // Z comes first, while y still has its old value; the slope has already taken what it needs
    // from the old Z.
    field_.Multiply(z, z, y);
    field_.Add(z, z, z);
    field_.Square(square, y);
    field_.Add(square, square, square);  // 2y^2
    field_.Multiply(product, x, square);
    field_.Add(product, product, product);  // 4xy^2
    field_.Square(term, square);
    field_.Add(term, term, term);  // 8y^4
    // x = slope^2 - 2 * 4xy^2, and then y = slope * (4xy^2 - x) - 8y^4, where x is already the new
    // one.
    field_.Square(x, slope);
    field_.Subtract(x, x, product);
    field_.Subtract(x, x, product);
    field_.Subtract(product, product, x);
    field_.Multiply(y, slope, product);
    field_.Subtract(y, y, term);
}

// Each point is scaled by the Z of the other, x by its square and y by its cube. The terms mean
// nothing if a point is infinity; Add computes them even so and then selects another result.
template <class Field>
void Weierstrass<Field>::Prepare(Terms& terms, const Point& left, const Point& right) const {
    Element square;
    field_.Square(square, right.z);
    field_.Multiply(terms.x, left.x, square);
    field_.Multiply(square, square, right.z);
    field_.Multiply(terms.y, left.y, square);
    field_.Square(square, left.z);
    field_.Multiply(terms.xDifference, right.x, square);
    field_.Multiply(square, square, left.z);
    field_.Multiply(terms.yDifference, right.y, square);
    field_.Subtract(terms.xDifference, terms.xDifference, terms.x);
    field_.Subtract(terms.yDifference, terms.yDifference, terms.y);
    field_.Multiply(terms.z, left.z, right.z);
}

// The right Z is 1, so the left point stays as it is, and four products do instead of nine.
template <class Field>
void Weierstrass<Field>::Prepare(Terms& terms, const Point& left, const AffinePoint& right) const {
    Element square;
    field_.Square(square, left.z);
    field_.Multiply(terms.xDifference, right.x, square);
    field_.Multiply(square, square, left.z);
    field_.Multiply(terms.yDifference, right.y, square);
    field_.Subtract(terms.xDifference, terms.xDifference, left.x);
    field_.Subtract(terms.yDifference, terms.yDifference, left.y);
    terms.x = left.x;
    terms.y = left.y;
    terms.z = left.z;
}

// Opposite points have xDifference = 0, which makes Z = 0 and so gives infinity, as it should be.
// Equal points give nothing but zeros, which is not their sum. The terms are copies, so sum may be
// one of the points they came from.
template <class Field>
void Weierstrass<Field>::Finish(Point& sum, const Terms& terms) const {
    Element square, cube, product;
    field_.Square(square, terms.xDifference);
    field_.Multiply(cube, square, terms.xDifference);
    field_.Multiply(product, terms.x, square);
    field_.Multiply(sum.z, terms.z, terms.xDifference);
    field_.Square(sum.x, terms.yDifference);
    field_.Subtract(sum.x, sum.x, cube);
    field_.Subtract(sum.x, sum.x, product);
    field_.Subtract(sum.x, sum.x, product);
    field_.Subtract(product, product, sum.x);
    field_.Multiply(sum.y, terms.yDifference, product);
    field_.Multiply(cube, cube, terms.y);
    field_.Subtract(sum.y, sum.y, cube);
}

template <class Field>
Limb Weierstrass<Field>::Add(Point& sum, const Point& other) const {
    Terms terms;
    Prepare(terms, sum, other);
    const Limb sumIsInfinity = IsInfinity(sum), otherIsInfinity = IsInfinity(other);
    Point result;
    Finish(result, terms);
    // If sum is infinity, the result is other. The next line then keeps sum if other is infinity,
    // which also covers two infinities. All of it is computed in every case, so that time does not
    // tell which one it was.
    SelectPoint(sumIsInfinity, result, other);
    SelectPoint(~otherIsInfinity, sum, result);
    // A point with Z = 0 can make both differences 0 as well, so infinities are masked out. When
    // the mask is set, sum already holds zeros, and the caller must put the double in its place.
    return ~(sumIsInfinity | otherIsInfinity) & MaskIfZero(terms.xDifference.data(), kLimbs) &
           MaskIfZero(terms.yDifference.data(), kLimbs);
}

template <class Field>
void Weierstrass<Field>::AddAffine(Point& sum, const AffinePoint& other) const {
    Terms terms;
    Prepare(terms, sum, other);
    const Limb sumIsInfinity = IsInfinity(sum);
    // Both coordinates must be 0, as a real point may have one that is.
    const Limb otherIsInfinity =
        MaskIfZero(other.x.data(), kLimbs) & MaskIfZero(other.y.data(), kLimbs);
    Point result;
    Finish(result, terms);
    // If other is infinity too, the Z = 1 given to it here never reaches sum, which the next line
    // leaves alone.
    SelectPoint(sumIsInfinity, result, ToPoint(other));
    SelectPoint(~otherIsInfinity, sum, result);
}

// Both points must be finite; the callers handle infinity before.
template <class Field>
template <class Other>
void Weierstrass<Field>::AddTermsPublic(Point& sum, const Other& other) const {
    Terms terms;
    Prepare(terms, sum, other);
    // sum is still untouched here, so it can be doubled in place.
    if (terms.xDifference == Element{} && terms.yDifference == Element{}) {
        Double(sum);
    } else {
        Finish(sum, terms);
    }
}

template <class Field>
void Weierstrass<Field>::AddPublic(Point& sum, const Point& other) const {
    if (IsInfinity(sum) != 0) {
        sum = other;
    } else if (IsInfinity(other) == 0) {
        AddTermsPublic(sum, other);
    }
}

template <class Field>
void Weierstrass<Field>::NegateIf(Limb mask, Element& y) const {
    Element negative;
    // 0 stays 0, so the zeros read for the digit 0 remain infinity.
    field_.Subtract(negative, Element{}, y);
    SelectLimbs(mask, y.data(), negative.data(), y.data(), kLimbs);
}

template <class Field>
void Weierstrass<Field>::SelectPoint(Limb mask, Point& out, const Point& ifSet) {
    SelectLimbs(mask, out.x.data(), ifSet.x.data(), out.x.data(), kLimbs);
    SelectLimbs(mask, out.y.data(), ifSet.y.data(), out.y.data(), kLimbs);
    SelectLimbs(mask, out.z.data(), ifSet.z.data(), out.z.data(), kLimbs);
}

template <class Field>
void Weierstrass<Field>::Multiply(Point& out, const AffinePoint& point,
                                  const Element& scalar) const {
    // The table depends on the point and not on the scalar, so AddPublic may be used to fill it.
    Point table[kTableSize] = {ToPoint(point)};
    for (std::size_t i = 1; i < kTableSize; i++) {
        if (i % 2 == 1) {  // entry i is the multiple i + 1
            table[i] = table[i / 2];
            Double(table[i]);
        } else {
            table[i] = table[i - 1];
            AddPublic(table[i], table[0]);
        }
    }
    Wiped<Point> sum{}, entry, doubled;
    // sum starts with Z = 0, which is infinity, and doubling keeps it so; the first window needs
    // no exception.
    for (std::size_t i = WindowCount(scalarBits_, kWidth); i-- > 0;) {
        for (std::size_t j = 0; j < kWidth; j++) {
            Double(sum);
        }
        // The scalar 29 becomes 32 - 3. Its lowest window reads 58 with the extra bit below; the
        // top bit makes it negative, and 63 - 58 = 5 gives the magnitude 3. Entry 2, the triple,
        // is read and then negated.
        const WindowDigit digit(scalar.data(), kLimbs, i * kWidth, kWidth);
        ReadSecretEntry<Point>(entry, table, kTableSize, digit.magnitude);
        NegateIf(digit.negative, entry.y);
        if (i > 0) {
            Add(sum, entry);
            continue;
        }
        // Only here the two may be equal: before, the sum is a larger multiple of the point.
        static_cast<Point&>(doubled) = sum;
        // With the order 97, the scalar 95 has the digits 3 and -1: the sum is 96 times the point,
        // which is its negative, and so is the entry. The double is made whether needed or not,
        // and before Add writes over sum.
        Double(doubled);
        SelectPoint(Add(sum, entry), sum, doubled);
    }
    out = sum;
}

template <class Field>
void Weierstrass<Field>::MultiplyPublic(Point& out, const AffinePoint& point,
                                        const Element& scalar) const {
    // The odd multiples 1, 3 and so on to 15, each found by adding the double to the one before.
    Point odd[8] = {ToPoint(point)}, doubled = odd[0];
    Double(doubled);
    for (int i = 1; i < 8; i++) {
        odd[i] = odd[i - 1];
        AddPublic(odd[i], doubled);
    }
    const SparseDigits<kLimbs * 64> digits(scalar.data(), kLimbs);
    Point sum = {};
    for (std::size_t i = digits.Length(); i-- > 0;) {
        Double(sum);
        const int digit = digits[i];
        if (digit > 0) {
            // Halving an odd digit gives its index: 15 is in entry 7. The scalar 31 becomes 32 -
            // 1, which takes two additions instead of five.
            AddPublic(sum, odd[digit / 2]);
        } else if (digit < 0) {
            Point entry = odd[-digit / 2];
            NegateIf(~Limb{0}, entry.y);
            AddPublic(sum, entry);
        }
    }
    out = sum;
}

// With a single inversion for the whole row.
template <class Field>
void Weierstrass<Field>::MakeAffine(AffinePoint* out, const Point* points) const {
    Element products[kRowSize], inverse, square;  // of all Z up to an index
    // No Z of the row may be 0: the whole product and its inverse would be 0, and every point
    // would come out as (0, 0).
    products[0] = points[0].z;
    for (std::size_t i = 1; i < kRowSize; i++) {
        field_.Multiply(products[i], products[i - 1], points[i].z);
    }
    Point point;
    Invert(field_, inverse, products[kRowSize - 1]);
    for (std::size_t i = kRowSize; i-- > 0;) {
        point.z = inverse;
        // inverse belongs to the product of Z from 0 to i. Times the product up to i - 1 it leaves
        // 1 / Z of point i; times that Z, below, it is ready for the next round. For i = 0 it is
        // already the one wanted.
        if (i > 0) {
            field_.Multiply(point.z, inverse, products[i - 1]);
        }
        field_.Multiply(inverse, inverse, points[i].z);
        field_.Square(square, point.z);
        field_.Multiply(out[i].x, points[i].x, square);
        field_.Multiply(square, square, point.z);
        field_.Multiply(out[i].y, points[i].y, square);
    }
}

template <class Field>
typename Weierstrass<Field>::BaseTable Weierstrass<Field>::MakeBaseTable(
    const AffinePoint& base) const {
    BaseTable table(WindowCount(scalarBits_, kBaseWidth) * kRowSize);
    Point first = ToPoint(base);
    for (std::size_t i = 0; i < table.size(); i += kRowSize) {
        Point row[kRowSize] = {first};
        for (std::size_t j = 1; j < kRowSize; j++) {
            // The first addition in a row meets two equal points, which AddPublic turns into a
            // doubling.
            row[j] = row[j - 1];
            AddPublic(row[j], first);
        }
        MakeAffine(&table[i], row);
        // The last entry is 2^(kBaseWidth - 1) * first, so its double is where the next row
        // starts.
        first = row[kRowSize - 1];
        Double(first);
    }
    return table;
}

// From the lowest row up: a partial sum is always too small to equal the next term.
template <class Field>
void Weierstrass<Field>::MultiplyBase(Point& out, const BaseTable& table,
                                      const Element& scalar) const {
    Wiped<Point> sum{};
    Wiped<AffinePoint> entry;
    // Row i serves window i, so the table must have been made for the same scalar length and base
    // width. A digit 0 reads (0, 0), which AddAffine adds with the same work as any other entry.
    for (std::size_t i = 0; i < table.size() / kRowSize; i++) {
        const WindowDigit digit(scalar.data(), kLimbs, i * kBaseWidth, kBaseWidth);
        ReadSecretEntry<AffinePoint>(entry, &table[i * kRowSize], kRowSize, digit.magnitude);
        NegateIf(digit.negative, entry.y);
        AddAffine(sum, entry);
    }
    out = sum;
}

template <class Field>
void Weierstrass<Field>::AddBasePublic(Point& sum, const BaseTable& table,
                                       const Element& scalar) const {
    for (std::size_t i = 0; i < table.size() / kRowSize; i++) {
        const WindowDigit digit(scalar.data(), kLimbs, i * kBaseWidth, kBaseWidth);
        // Skipping is fine for public scalars, and it keeps magnitude - 1 from going below 0.
        if (digit.magnitude == 0) {
            continue;
        }
        AffinePoint entry = table[i * kRowSize + digit.magnitude - 1];
        NegateIf(digit.negative, entry.y);
        if (IsInfinity(sum) != 0) {
            sum = ToPoint(entry);
        } else {
            // sum comes from the caller and may equal the entry, so the addition that can double
            // is used.
            AddTermsPublic(sum, entry);
        }
    }
}
