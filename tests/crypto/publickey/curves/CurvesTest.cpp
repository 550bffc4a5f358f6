/*
 * Checks curve arithmetic mostly by laws instead of stored answers: the order times the base point
 * is infinity, one less gives the negative of the base point, and a number times its inverse is
 * one. Rows of the curve table feed the prime and binary curve classes, while CurveParameters
 * turns rows into octets and finds the row again from the numbers alone. A field of 256 elements
 * is small enough to be tried in full.
 */
#include <set>

#include "crypto/VectorFile.h"
#include "crypto/publickey/curves/BinaryCurve.h"
#include "crypto/publickey/curves/CurveParameters.h"
#include "crypto/publickey/curves/PrimeCurve.h"
#include "crypto/publickey/curves/PrimeField.h"

namespace {

// The base point lies on the curve, and the order leads back to infinity.
TEST(PrimeCurveTest, EveryNamedCurveHoldsTogether) {
    // Counts the curves tested. Without it, a table that yields no rows would pass.
    int count = 0;
    for (int index = 0; index < 80; index++) {
        const CurveRow* row = FindCurveRow(index);
        if (row == nullptr || row->fieldType != CurveField::Prime) {
            continue;
        }
        SCOPED_TRACE(index);
        count++;
        const std::unique_ptr<PrimeCurve> curve = PrimeCurve::Make(*row);
        // `base` gets only the x coordinate, so that Decompress has to find y.
        PrimeCurve::Point point, base = {curve->Base().x, {}};
        EXPECT_TRUE(curve->Contains(curve->Base()));
        // The two roots are y and p - y. As p is odd, one is even and the other odd, so the lowest
        // bit tells them apart.
        EXPECT_TRUE(curve->Decompress(base, (curve->Base().y[0] & 1) != 0));
        EXPECT_EQ(base.y, curve->Base().y);
        // The result is the point at infinity, which has no coordinates, so the multiplication
        // reports it by returning false.
        EXPECT_FALSE(curve->MultiplyBase(point, curve->Order()));
        PrimeCurve::Number almost = curve->Order();
        // The order is odd, so taking one from the lowest limb never needs a borrow.
        almost[0]--;
        EXPECT_TRUE(curve->MultiplyBase(point, almost));
        // (n - 1)G equals -G, which shares x with G and differs in y.
        EXPECT_EQ(point.x, base.x);
        EXPECT_NE(point.y, base.y);
    }
    EXPECT_EQ(count, 36);
}

TEST(BinaryCurveTest, EveryNamedCurveHoldsTogether) {
    int count = 0;
    for (int index = 0; index < 80; index++) {
        const CurveRow* row = FindCurveRow(index);
        if (row == nullptr || row->fieldType != CurveField::Binary) {
            continue;
        }
        SCOPED_TRACE(index);
        count++;
        const BinaryCurve curve(*row);
        const BinaryCurve::Point& base = curve.Base();
        EXPECT_TRUE(curve.Contains(base));
        EXPECT_TRUE(curve.Multiply(base, curve.Order()).isInfinity);
        BinaryCurve::Element almost = curve.Order();
        almost[0]--;
        const BinaryCurve::Point negative = curve.Multiply(base, almost);
        // The negative of (x, y) on a binary curve is (x, x + y), so x stays the same.
        EXPECT_EQ(negative.x, base.x);
        EXPECT_TRUE(curve.Contains(negative));
        EXPECT_TRUE(curve.Add(negative, base).isInfinity);

        CurveParameters parameters;
        ByteString octets;
        ASSERT_EQ(parameters.Build(index), 0);
        // On a binary curve the bit that picks the root comes from y / x and not from y itself.
        // The test therefore takes it from the first octet of the compressed point, which is 2 or
        // 3.
        ASSERT_EQ(EncodePoint(parameters.baseX.View(), parameters.baseY.View(), parameters, true,
                              false, octets),
                  0);
        BinaryCurve::Point decompressed = {base.x, {}};
        EXPECT_TRUE(curve.Decompress(decompressed, octets.CharAt(0) == 3));
        EXPECT_EQ(decompressed.y, base.y);
    }
    EXPECT_EQ(count, 18);
}

// The only point with x = 0 is its own negative.
TEST(BinaryCurveTest, DoublesThePointWithoutX) {
    // With x = 0 the curve equation shrinks to y^2 = b, which has a single root. The usual
    // doubling divides by x, so this point needs a case of its own.
    const BinaryCurve curve(*FindCurveRow(19));
    BinaryCurve::Point point = {{}, {}};
    ASSERT_TRUE(curve.Decompress(point, false));
    EXPECT_TRUE(curve.Contains(point));
    EXPECT_TRUE(curve.Add(point, point).isInfinity);
}

TEST(ModularInverseTest, NumbersTimesTheirInversesAreOne) {
    for (const int index : {0, 2, 3, 78}) {  // of 256, 521, 255 and 112 bits
        const CurveNumber prime = ParseCurveNumber(FindCurveRow(index)->field);
        const MontgomeryField<9> field(prime);
        const ModularInverse<9> inverses(prime);
        CurveNumber number = {}, inverse;
        // Zero has no inverse. The result is defined as zero, without an error.
        inverses.Invert(inverse, number);
        EXPECT_EQ(inverse, number);
        for (int i = 0; i < 200; i++) {
            // Small numbers first, then those next to the prime, then any.
            number = i < 50 ? CurveNumber{static_cast<Limb>(i) + 1} : i < 100 ? prime : number;
            if (i >= 50 && i < 100) {
                // Runs from prime - 1 at i = 50 down to prime - 50 at i = 99.
                SubtractLimb(number.data(), number.size(), static_cast<Limb>(i) - 49);
            } else if (i >= 100) {
                // Each further number is made from the one before by a Montgomery squaring, so the
                // values look random but are the same in each run.
                field.Multiply(number, number, number);
            }
            inverses.Invert(inverse, number);
            // Multiply also divides by the Montgomery factor R. Entering the inverse multiplies it
            // by R first, so the two cancel and the product is a plain 1.
            field.Enter(inverse, inverse);
            field.Multiply(inverse, inverse, number);
            EXPECT_EQ(inverse, CurveNumber{1}) << index << ", " << i;
        }
    }
}

class PrimeCurveKernelsTest : public KernelsTest {};
ON_ALL_KERNELS(PrimeCurveKernelsTest);

// Scalars next to the order make the last steps of a multiplication meet equal points.
TEST_P(PrimeCurveKernelsTest, ScalarsNextToTheOrderWork) {
    for (const CurveId id : {CurveId::P256, CurveId::P384, CurveId::P521}) {
        const PrimeCurve& curve = *PrimeCurve::Find(id);
        // `high` falls from the order while `low` rises from 0, so their sum stays the order. The
        // points they lead to are negatives of each other, with equal x and different y.
        PrimeCurve::Number high = curve.Order(), low = {};
        for (int i = 1; i <= 40; i++) {
            SCOPED_TRACE(i);
            high[0]--;
            low[0]++;
            // `a` and `c` reach the same point by the general and the base point routine, and so
            // do `b` and `d`.
            PrimeCurve::Point a, b, c, d;
            ASSERT_TRUE(curve.Multiply(a, curve.Base(), high));
            ASSERT_TRUE(curve.Multiply(b, curve.Base(), low));
            ASSERT_TRUE(curve.MultiplyBase(c, high));
            ASSERT_TRUE(curve.MultiplyBase(d, low));
            EXPECT_TRUE(a.x == b.x && a.x == c.x && a.x == d.x);
            EXPECT_TRUE(a.y == c.y && b.y == d.y && a.y != b.y);
            EXPECT_TRUE(curve.Contains(a));
        }
    }
}

TEST(CurveParametersTest, RecognisesExplicitParameters) {
    CurveParameters parameters;
    ASSERT_EQ(parameters.Build(1), 0);
    EXPECT_TRUE(parameters.IsValid());
    EXPECT_EQ(parameters.FieldByteLength(), 48);
    EXPECT_EQ(parameters.FieldBitLength(), 384);
    // Forgets the row and the seed, so that Identify has only the numbers of the curve to go by.
    parameters.row = CurveParameters::kUnknownRow;
    parameters.seed.Clear();
    EXPECT_EQ(parameters.Identify(), 1);
    parameters.row = CurveParameters::kUnknownRow;
    // One changed bit in the last byte of b is enough to make the curve unknown, which Identify
    // reports as 80, just past the rows of named curves.
    parameters.b.Bytes()[47] ^= 1;
    EXPECT_EQ(parameters.Identify(), 80);
    EXPECT_EQ(parameters.Build(4), 1410);
    // Row 80 builds without an error, yet the result isn't valid, so the code alone doesn't tell
    // whether there is a curve.
    EXPECT_EQ(parameters.Build(80), 0);
    EXPECT_FALSE(parameters.IsValid());
    EXPECT_EQ(CurveParameters::Find(CurveId::X448), nullptr);
    EXPECT_EQ(CurveParameters::Find(CurveId::X25519)->cofactor, 8);

    ASSERT_EQ(parameters.Build(19), 0);  // x^163 + x^7 + x^6 + x^3 + 1
    EXPECT_EQ(parameters.degree, 163);
    EXPECT_EQ(parameters.exponents[0], 3);
    EXPECT_EQ(parameters.exponents[2], 7);
    const std::string field = ToHex(parameters.field);
    // The polynomial has to come back from the degree and the exponents alone.
    parameters.field.Clear();
    EXPECT_EQ(parameters.UpdatePolynomial(), 0);
    EXPECT_EQ(ToHex(parameters.field), field);
}

// In the field of AES, whose degree is even, every answer can be found by trying.
TEST(BinaryCurveTest, SolvesQuadraticsAndRaisesToPowers) {
    const CurveNumber polynomial = {0x11b};
    // Collects z^2 + z for all z. As z and z + 1 give the same sum, only half of the 256 values
    // can be solved.
    std::set<Limb> solvable;
    for (Limb z = 0; z < 256; z++) {
        solvable.insert(BinaryProduct({z}, {z}, polynomial)[0] ^ z);
    }
    for (Limb sum = 0; sum < 256; sum++) {
        CurveNumber z;
        ASSERT_EQ(SolveQuadratic({sum}, polynomial, z), solvable.contains(sum)) << sum;
        // Either root will do, so the answer is put back into the equation. The first condition
        // also keeps z from being read when there is no solution.
        EXPECT_TRUE(!solvable.contains(sum) || (BinaryProduct(z, z, polynomial)[0] ^ z[0]) == sum);
        // a^255 is 1 for every a but zero, so a^254 is the inverse of a. For zero both sides have
        // to be 0.
        EXPECT_EQ(BinaryPower({sum}, {254}, polynomial), BinaryQuotient({1}, {sum}, polynomial));
    }
}

TEST(CurveParametersTest, ExplicitNumbersAreIdentified) {
    const CurveParameters& known = *CurveParameters::Find(CurveId::P384);
    // The entries are views into `known`, so nothing is copied here.
    CurveParameters::Explicit numbers = {known.field.View(), known.a.View(),     known.b.View(),
                                         known.baseX.View(), known.baseY.View(), "",
                                         known.order.View()};
    CurveParameters curve;
    ASSERT_EQ(curve.SetExplicit(numbers), 0);
    EXPECT_EQ(curve.row, CurveFamily(CurveId::P384));
    // With a wrong base point the call still returns 0, and only the row shows that no named curve
    // was found.
    numbers.baseY = numbers.baseX;
    ASSERT_EQ(curve.SetExplicit(numbers), 0);
    EXPECT_EQ(curve.row, CurveParameters::kEmptyRow);
}

}  // namespace
