// A curve y^2 + xy = x^3 + ax^2 + b over a binary field. No key can lie on one, so this is plain
// arithmetic for public values: right, but slow, and in no constant time.
#pragma once

#include "crypto/publickey/bignum/limbs.h"
#include "crypto/publickey/curves/CurveTable.h"

class BinaryCurve {
public:
    // A polynomial: bit i is the coefficient of z^i.
    using Element = CurveNumber;
    struct Point {
        Element x, y;
        bool isInfinity = false;
    };

    // A row of the table over a binary field; their degrees are all odd.
    explicit BinaryCurve(const CurveRow& row);

    const Element& Order() const { return order_; }
    const Point& Base() const { return base_; }

    bool Contains(const Point& point) const;
    Point Add(const Point& left, const Point& right) const;
    Point Multiply(const Point& point, const Element& scalar) const;

    // Finds y. The lowest bit of y / x tells it from the other solution. False if there is none.
    bool Decompress(Point& point, bool bit) const;

private:
    Element Product(const Element& left, const Element& right) const;

    Element polynomial_, a_, b_, order_;
    Point base_;
    std::size_t degree_;
};

// The field of a polynomial of any degree; elements are shorter than it.
CurveNumber BinaryProduct(const CurveNumber& left, const CurveNumber& right,
                          const CurveNumber& polynomial);
CurveNumber BinaryPower(const CurveNumber& base, const CurveNumber& exponent,
                        const CurveNumber& polynomial);
// Finds one of the two z with z^2 + z = sum; the other is z + 1. False when there are none.
bool SolveQuadratic(const CurveNumber& sum, const CurveNumber& polynomial, CurveNumber& z);
// Zero for a divisor without an inverse.
CurveNumber BinaryQuotient(const CurveNumber& dividend, const CurveNumber& divisor,
                           const CurveNumber& polynomial);
