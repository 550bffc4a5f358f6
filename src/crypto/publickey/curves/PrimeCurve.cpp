/*
 * Computes key, signature and agreement operations on prime curves, with one class template behind
 * the common interface and the field arithmetic as its parameter. Numbers arrive as nine plain
 * limbs, are cut to the limbs of the field, enter the field's own form for the computation and
 * leave it again at the end. Coordinates are computed modulo the prime, scalars modulo the order
 * of the base point. Find hands out shared curves with a table of multiples of the base point,
 * Make a separate curve without one. Decode checks only compressed points against the curve, so
 * other points need Contains before Multiply.
 */
#include "crypto/publickey/curves/PrimeCurve.h"

#include "crypto/publickey/curves/P256Field.h"
#include "crypto/publickey/curves/P521Field.h"
#include "crypto/publickey/curves/Weierstrass.h"
#include "crypto/symmetric/cpu.h"
#include "platform/system.h"

namespace {

// Combines the curve group over Field with Montgomery arithmetic modulo the order, both with the
// same number of limbs. That number must hold the prime as well as the order, since Take drops the
// limbs above it.
template <class Field>
class PrimeCurveOf final : public PrimeCurve {
    static constexpr std::size_t kLimbs = Field::kLimbs;
    using Element = typename Field::Element;
    using Group = Weierstrass<Field>;
    using GroupPoint = typename Group::Point;
    using AffinePoint = typename Group::AffinePoint;

public:
    // The base class has parsed the row by now, so a_, b_ and order_ can be used. group_ must stay
    // declared before groupBase_, whose Enter goes through the field inside group_.
    PrimeCurveOf(const CurveRow& row, const Field& field, bool withTable)
        : PrimeCurve(row),
          group_(field, Take(a_), Take(b_), orderBits_),
          scalars_(Take(order_)),
          groupBase_(Enter(base_)) {
        if (withTable) {
            baseTable_ = group_.MakeBaseTable(groupBase_);
        }
    }

    bool Contains(const Point& point) const override {
        // Compares all nine limbs before Enter cuts them to kLimbs. This refuses coordinates that
        // are only congruent to those of a point.
        return CompareLimbs(point.x.data(), prime_.data(), kMaxLimbs) < 0 &&
               CompareLimbs(point.y.data(), prime_.data(), kMaxLimbs) < 0 &&
               group_.Contains(Enter(point));
    }

    bool Decompress(Point& point, bool isOdd) const override {
        if (CompareLimbs(point.x.data(), prime_.data(), kMaxLimbs) >= 0) {
            return false;
        }
        Element y;
        // y serves first as x, then as the right side of the curve equation, then as its root.
        GroupField().Enter(y, Take(point.x));
        group_.RightSide(y, y);
        if (!SquareRootPublic(GroupField(), y, y)) {
            return false;
        }
        // Even and odd are properties of the plain number, so the root has to leave the field's
        // form before the test.
        GroupField().Leave(y, y);
        // The other root is prime - y, and as the prime is odd, it has the other parity: modulo
        // 23, 4 turns into 19. A root of 0 is left alone, since prime - 0 would not be below the
        // prime; it is accepted for either parity.
        if ((y[0] & 1) != (isOdd ? 1 : 0) && y != Element{}) {
            SubtractLimbs(y.data(), GroupField().Prime().data(), y.data(), kLimbs);
        }
        Give(point.y, y);
        return true;
    }

    bool MultiplyBase(Point& out, const Number& scalar) const override {
        Wiped<GroupPoint> product;
        MultiplyBase(product, Reduce(scalar));
        return Leave(out, product);
    }

    bool Multiply(Point& out, const Point& point, const Number& scalar) const override {
        Wiped<GroupPoint> product;
        group_.Multiply(product, Enter(point), Reduce(scalar));
        // out is written even if the product is infinity; only the result tells.
        return Leave(out, product);
    }

    // r = x of once * base, s = (hash + r * privateKey) / once.
    bool Sign(Signature& out, const Number& hash, const Number& privateKey,
              const Number& once) const override {
        Point point;
        (void)MultiplyBase(point, once);  // infinity gives r = 0
        Wiped<Element> r, sum, term;
        // The x coordinate is a number below the prime and can exceed the order; entering the
        // scalar field takes its remainder, which is r.
        scalars_.Enter(r, Take(point.x));
        scalars_.Enter(sum, Take(privateKey));
        scalars_.Multiply(sum, sum, r);
        scalars_.Enter(term, Take(hash));
        scalars_.Add(sum, sum, term);
        scalars_.Enter(term, Take(once));
        // All factors are in Montgomery form here, so that the last product is too, and r and s
        // each leave it once.
        Invert(scalars_, term, term);
        scalars_.Multiply(sum, sum, term);
        scalars_.Leave(r, r);
        scalars_.Leave(sum, sum);
        Give(out.r, r);
        Give(out.s, sum);
        // Joins both masks without a branch. False means that r or s is 0, and out must not be
        // used then; the caller has to try again with another `once`.
        return (MaskIfZero(r.data(), kLimbs) | MaskIfZero(sum.data(), kLimbs)) == 0;
    }

    // (hash / s) * base + (r / s) * publicKey has r for its x.
    bool Verify(const Signature& signature, const Number& hash,
                const Point& publicKey) const override {
        // Zero or too large values of r and s are refused before the inversion. The key is tested
        // here because Decode lets uncompressed points through untested.
        if (!IsScalar(signature.r) || !IsScalar(signature.s) || !Contains(publicKey)) {
            return false;
        }
        Element inverse, ofBase, ofKey;
        scalars_.Enter(inverse, Take(signature.s));
        Invert(scalars_, inverse, inverse);
        // One factor in Montgomery form gives a plain product.
        scalars_.Multiply(ofBase, inverse, Take(hash));
        scalars_.Multiply(ofKey, inverse, Take(signature.r));
        GroupPoint sum;
        group_.MultiplyPublic(sum, Enter(publicKey), ofKey);
        // Without a table, the base point is multiplied like any other point and then added. Both
        // ways leave the same sum.
        if (baseTable_.empty()) {
            GroupPoint product;
            group_.MultiplyPublic(product, groupBase_, ofBase);
            group_.AddPublic(sum, product);
        } else {
            group_.AddBasePublic(sum, baseTable_, ofBase);
        }
        // Infinity has no x, so it is ruled out before the comparison.
        return group_.IsInfinity(sum) == 0 && HasX(sum, signature.r);
    }

private:
    const Field& GroupField() const { return group_.Coordinates(); }

    // Keeps the low kLimbs limbs; the caller must know that the others are 0 or don't matter.
    static Element Take(const Number& number) {
        Element element;
        std::copy_n(number.begin(), kLimbs, element.begin());
        return element;
    }
    static void Give(Number& out, const Element& element) {
        // Clears the limbs above the element, as comparisons of a Number go over all nine.
        std::fill(std::copy(element.begin(), element.end(), out.begin()), out.end(), 0);
    }

    AffinePoint Enter(const Point& point) const {
        AffinePoint entered;
        GroupField().Enter(entered.x, Take(point.x));
        GroupField().Enter(entered.y, Take(point.y));
        return entered;
    }
    bool Leave(Point& out, const GroupPoint& point) const {
        Wiped<AffinePoint> affine;
        group_.ToAffine(affine, point);
        GroupField().Leave(affine.x, affine.x);
        GroupField().Leave(affine.y, affine.y);
        Give(out.x, affine.x);
        Give(out.y, affine.y);
        return group_.IsInfinity(point) == 0;
    }

    // Entering and leaving Montgomery form gives the remainder modulo the order: order + 5 becomes
    // 5, and the order itself 0, whose product is infinity.
    Wiped<Element> Reduce(const Number& scalar) const {
        Wiped<Element> reduced;
        scalars_.Enter(reduced, Take(scalar));
        scalars_.Leave(reduced, reduced);
        return reduced;
    }

    // Differs from the public MultiplyBase by the type of out. With nine limbs, Element and Number
    // are the same type, so the scalar alone would not tell them apart. The scalar must be reduced
    // already.
    void MultiplyBase(GroupPoint& out, const Element& scalar) const {
        if (baseTable_.empty()) {
            group_.Multiply(out, groupBase_, scalar);
        } else {
            group_.MultiplyBase(out, baseTable_, scalar);
        }
    }

    // Whether x modulo the order is r, without the division by z^2.
    bool HasX(const GroupPoint& point, const Number& r) const {
        Element square, x;
        GroupField().Square(square, point.z);
        // As r is only a remainder, x may be r, r + order and so on, as long as it is below the
        // prime. With prime 23, order 19 and r = 2, the candidates are 2 and 21. Each is
        // multiplied by z^2 and compared with the stored x, which saves an inversion.
        for (Number candidate = r; CompareLimbs(candidate.data(), prime_.data(), kMaxLimbs) < 0;
             AddLimbs(candidate.data(), candidate.data(), order_.data(), kMaxLimbs)) {
            GroupField().Enter(x, Take(candidate));
            GroupField().Multiply(x, x, square);
            if (x == point.x) {
                return true;
            }
        }
        return false;
    }

    const Group group_;
    const MontgomeryField<kLimbs> scalars_;
    const AffinePoint groupBase_;
    typename Group::BaseTable baseTable_;  // empty for curves that are hardly used
};

template <std::size_t kLimbs>
MontgomeryField<kLimbs> FieldOf(const CurveRow& row) {
    // The prime must fit kLimbs limbs, as the copy below leaves out the rest.
    const PrimeCurve::Number prime = ParseCurveNumber(row.field);
    typename MontgomeryField<kLimbs>::Element element;
    std::copy_n(prime.begin(), kLimbs, element.begin());
    return MontgomeryField<kLimbs>(element);
}

}  // namespace

// Members are initialized in the order of their declaration, so prime_ and order_ must stay
// declared before the bit lengths that are taken from them.
PrimeCurve::PrimeCurve(const CurveRow& row)
    : prime_(ParseCurveNumber(row.field)),
      a_(ParseCurveNumber(row.a)),
      b_(ParseCurveNumber(row.b)),
      order_(ParseCurveNumber(row.order)),
      base_{ParseCurveNumber(row.baseX), ParseCurveNumber(row.baseY)},
      fieldBits_(BitLengthOfLimbs(prime_.data(), kMaxLimbs)),
      orderBits_(BitLengthOfLimbs(order_.data(), kMaxLimbs)) {}

// The first rows of the table have the numbers of the ids.
const PrimeCurve* PrimeCurve::Find(CurveId curve) {
    // Each curve is a local static, built when its case is first reached, by one thread even if
    // several arrive together. Callers don't own the result. Rows 0 to 2 must exist, since they
    // are used without a test for null.
    switch (curve) {
        case CurveId::P256: {
#if defined(__x86_64__)
            // The two variants are separate statics, so the base table is computed only for the
            // arithmetic that is used.
            if (Cpu().adx) {
                static const PrimeCurveOf<P256FieldAdx> fast(*FindCurveRow(0), P256FieldAdx(),
                                                             true);
                return &fast;
            }
#endif
            static const PrimeCurveOf<P256Field> p256(*FindCurveRow(0), P256Field(), true);
            return &p256;
        }
        case CurveId::P384: {
            static const PrimeCurveOf<MontgomeryField<6>> p384(*FindCurveRow(1),
                                                               FieldOf<6>(*FindCurveRow(1)), true);
            return &p384;
        }
        case CurveId::P521: {
            static const PrimeCurveOf<P521Field> p521(*FindCurveRow(2), P521Field(), true);
            return &p521;
        }
        default:
            return nullptr;
    }
}

std::unique_ptr<PrimeCurve> PrimeCurve::Make(const CurveRow& row) {
    // Nine limbs hold any prime of the table, at the price of slower arithmetic for short ones.
    // Without a table, MultiplyBase takes the general path. Each call builds a new curve, which
    // belongs to the caller.
    return std::make_unique<PrimeCurveOf<MontgomeryField<9>>>(row, FieldOf<9>(row), false);
}

bool PrimeCurve::Read(std::string_view bytes, int length, Number& out) {
    // The number of bytes in front of the last `length`: 2 for 34 bytes and a length of 32. Taking
    // the minimum keeps shorter input from wrapping around, so that it gives 0.
    const std::size_t extra =
        bytes.size() - std::min(bytes.size(), static_cast<std::size_t>(length));
    int bits = 0;
    // Collects the bits of all surplus bytes instead of stopping at the first that isn't 0, so the
    // time depends on the sizes alone.
    for (const char byte : bytes.substr(0, extra)) {
        bits |= byte;
    }
    bytes.remove_prefix(extra);
    LimbsFromBytes(out.data(), out.size(), reinterpret_cast<const std::uint8_t*>(bytes.data()),
                   bytes.size());
    // out has been filled from the last bytes even when this is false.
    return bits == 0;
}

int PrimeCurve::Write(const Number& number, int length, ByteString& out) {
    // The string gets its full length first, because the bytes are written straight into it.
    RETURN_IF_ERROR(out.SetLength(length));
    BytesFromLimbs(out.Bytes(), static_cast<std::size_t>(length), number.data(), number.size());
    return 0;
}

bool PrimeCurve::Decode(std::string_view octets, Point& out) const {
    const auto length = static_cast<std::size_t>(FieldLength());
    // Makes sure of the form byte and a whole x, so the substr calls below stay in range. The
    // single byte that stands for infinity is refused here too.
    if (octets.size() < 1 + length) {
        return false;
    }
    const char form = octets[0];
    // The result can be ignored: exactly `length` bytes are passed, so there are none in front.
    Read(octets.substr(1, length), FieldLength(), out.x);
    // For P-256, compressed points have 33 bytes and the other forms 65. Form 3 asks for the odd
    // y, form 2 for the even one.
    if (form == 2 || form == 3) {
        return octets.size() == 1 + length && Decompress(out, form == 3);
    }
    Read(octets.substr(1 + length), FieldLength(), out.y);
    return (form == 4 || form == 6 || form == 7) && octets.size() == 1 + 2 * length;
}

bool PrimeCurve::IsScalar(const Number& number) const {
    // Both tests always run and are joined as masks, so the time doesn't show which one failed.
    return (MaskIfLess(number.data(), order_.data(), kMaxLimbs) &
            ~MaskIfZero(number.data(), kMaxLimbs)) != 0;
}

// That a number was refused says nothing about the next one.
void PrimeCurve::DrawScalar(Number& out) const {
    const std::size_t count = LimbsForBits(orderBits_);
    do {
        out = {};
        platform::FillRandom(out.data(), count * sizeof(Limb));
        // Cuts the top limb to the length of the order: for 521 bits in nine limbs, the shift is
        // 576 - 521 = 55 and leaves 9 bits. At least half of all draws then pass. Drawing again
        // keeps every scalar equally likely, which a remainder would not.
        out[count - 1] &= ~Limb{0} >> (count * 64 - orderBits_);
    } while (!IsScalar(out));
}
