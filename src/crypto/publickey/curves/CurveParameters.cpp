/*
 * Keeps the numbers of a curve as big-endian byte strings and writes points in their octet form. A
 * curve is filled by Build from a row of hex digits, by SetExplicit from given numbers or by
 * CopyFrom; the first two go through SetField, which also derives the degree and exponents of a
 * binary field. Find holds the named curves for the whole process, and Identify compares against
 * them to recognise explicit numbers. Functions that return int give 0 on success, and
 * RETURN_IF_ERROR passes other results on, so a failed fill can leave a curve half written.
 */
#include "crypto/publickey/curves/CurveParameters.h"

#include <algorithm>
#include <new>

#include "crypto/publickey/KeyParts.h"
#include "crypto/publickey/curves/BinaryCurve.h"

namespace {

// CopyFrom, Equals and IsValid all loop over this list. The seed is not in it, so a curve may lack
// one, and two curves may differ in it and still be equal.
constexpr ByteString CurveParameters::*kNumbers[] = {
    &CurveParameters::field, &CurveParameters::a,     &CurveParameters::b,
    &CurveParameters::baseX, &CurveParameters::baseY, &CurveParameters::order};

// Hex digits as at least so many bytes.
int ReadHex(std::string_view digits, int width, ByteString& out) {
    ByteString text;
    // Decoding takes two digits to a byte, so an odd count gets a leading zero: "abc" becomes 0a
    // bc.
    RETURN_IF_ERROR(text.Assign(digits.size() % 2 == 0 ? "" : "0"));
    RETURN_IF_ERROR(text.Append(digits));
    ByteString bytes;
    RETURN_IF_ERROR(bytes.AppendHexDecoded(text.Data()));
    return LeftPadBytes(bytes.View(), std::max(width, 0), out);
}

bool IsBitSet(std::string_view number, int bit) {
    // Bits count from the end of the number: in three bytes, bit 9 is bit 1 of the middle byte. A
    // bit beyond the front reads as 0.
    const int index = static_cast<int>(number.size()) - 1 - bit / 8;
    return index >= 0 && (number[static_cast<std::size_t>(index)] >> (bit % 8) & 1) != 0;
}

CurveNumber ReadNumber(std::string_view bytes) {
    CurveNumber number;
    LimbsFromBytes(number.data(), number.size(),
                   reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size());
    return number;
}

// Tells a point from the other one with its x.
int CompressionBit(std::string_view x, std::string_view y, const CurveParameters& curve) {
    if (curve.fieldType == CurveField::Prime) {
        // The other point has p - y, and since p is odd the two differ in parity. `y` must not be
        // empty; EncodePoint checks that.
        return y.back() & 1;
    }
    // The same bit that BinaryCurve::Decompress takes. For x = 0 the quotient is zero and so is
    // the bit.
    return BinaryQuotient(ReadNumber(y), ReadNumber(x), ReadNumber(curve.field.View()))[0] & 1;
}

struct KnownCurve : CurveParameters {
    // Throws when memory runs out: a curve without its numbers would stay for the whole process.
    explicit KnownCurve(int index) {
        if (Build(index) != 0) {
            throw std::bad_alloc();
        }
    }
};

}  // namespace

const CurveParameters* CurveParameters::Find(CurveId curve) {
    // Built once, on the first call, so the pointers handed out stay valid and can be compared. If
    // a constructor throws, the next call tries again.
    static const KnownCurve known[] = {KnownCurve(0), KnownCurve(1), KnownCurve(2), KnownCurve(3)};
    const int family = CurveFamily(curve);
    // The array is indexed by CurveFamily: 0 to 2 are the NIST curves and 3 is shared by Ed25519
    // and X25519. The family 4 of the 448 curves lies past the end and gives null.
    return family >= 0 && family < std::ssize(known) ? &known[family] : nullptr;
}

int CurveParameters::SetExplicit(const Explicit& numbers) {
    // fieldType has to be set before SetField, which reads it, and row before Identify, which
    // would otherwise return the old row.
    fieldType = CurveField::Prime;
    reduction = FieldReduction::Generic;
    cofactor = numbers.cofactor;
    row = kUnknownRow;
    RETURN_IF_ERROR(SetField(numbers.prime));
    RETURN_IF_ERROR(a.Assign(numbers.a));
    RETURN_IF_ERROR(b.Assign(numbers.b));
    RETURN_IF_ERROR(baseX.Assign(numbers.baseX));
    RETURN_IF_ERROR(baseY.Assign(numbers.baseY));
    RETURN_IF_ERROR(seed.Assign(numbers.seed));
    RETURN_IF_ERROR(order.Assign(numbers.order));
    Identify();
    return 0;
}

int CurveParameters::Build(int index) {
    const CurveRow* source = FindCurveRow(index);
    // kEmptyRow is the one index allowed to have no source; it gives a curve of empty numbers
    // without a field type.
    if (source == nullptr && index != kEmptyRow) {
        return kNoSuchRow;
    }
    constexpr CurveRow kEmpty = {
        kEmptyRow, CurveField::None, FieldReduction::Generic, 1, {}, {}, {}, {}, {}, {}, {}};
    const CurveRow& from = source == nullptr ? kEmpty : *source;
    fieldType = from.fieldType;
    reduction = from.reduction;
    cofactor = from.cofactor;
    row = from.index;
    ByteString bytes;
    RETURN_IF_ERROR(ReadHex(from.field, 0, bytes));
    RETURN_IF_ERROR(SetField(bytes.View()));
    // Known only after SetField, as it comes from the degree or from the length of the field.
    // Coordinates and coefficients are padded to it; seed and order keep their own lengths.
    const int width = FieldByteLength();
    RETURN_IF_ERROR(ReadHex(from.a, width, a));
    RETURN_IF_ERROR(ReadHex(from.b, width, b));
    RETURN_IF_ERROR(ReadHex(from.baseX, width, baseX));
    RETURN_IF_ERROR(ReadHex(from.baseY, width, baseY));
    RETURN_IF_ERROR(ReadHex(from.seed, 0, seed));
    return ReadHex(from.order, 0, order);
}

int CurveParameters::CopyFrom(const CurveParameters& other) {
    for (const auto number : kNumbers) {
        RETURN_IF_ERROR((this->*number).AssignString(other.*number));
    }
    RETURN_IF_ERROR(seed.AssignString(other.seed));
    cofactor = other.cofactor;
    degree = other.degree;
    std::copy(std::begin(other.exponents), std::end(other.exponents), exponents);
    reduction = other.reduction;
    fieldType = other.fieldType;
    row = other.row;
    return 0;
}

int CurveParameters::Identify() {
    // The answer is kept in `row`, and kEmptyRow records that no named curve matched. Whoever
    // changes the numbers must set kUnknownRow again, or the old answer stays.
    if (row != kUnknownRow) {
        return row;
    }
    row = kEmptyRow;
    // Each of these belongs to a family from 0 to 3, so Find does not return null here. X25519
    // stands for both forms of its curve.
    for (const CurveId curve : {CurveId::P256, CurveId::P384, CurveId::P521, CurveId::X25519}) {
        if (Equals(*Find(curve))) {
            row = Find(curve)->row;
        }
    }
    return row;
}

bool CurveParameters::Equals(const CurveParameters& other) const {
    return std::all_of(std::begin(kNumbers), std::end(kNumbers), [&](const auto number) {
        // Leading zeros do not count, so 00 05 equals 05; explicit numbers may come with other
        // padding than the table gives.
        return SignificantBytes((this->*number).View()) == SignificantBytes((other.*number).View());
    });
}

bool CurveParameters::IsValid() const {
    // kEmptyRow passes, so explicit numbers that match no named curve can be valid. This checks
    // that the numbers are present, not that they form a curve.
    return row >= 0 && row <= kEmptyRow && fieldType != CurveField::None &&
           reduction != FieldReduction::None &&
           std::none_of(std::begin(kNumbers), std::end(kNumbers),
                        [&](const auto number) { return (this->*number).IsEmpty(); });
}

int CurveParameters::SetField(std::string_view bytes) {
    RETURN_IF_ERROR(field.Assign(bytes));
    if (bytes.empty() || fieldType == CurveField::Binary) {
        // The bytes 01 1b, z^8 + z^4 + z^3 + z + 1, have 9 bits and so degree 8, with exponents 1,
        // 3 and 4. A trinomial fills one exponent and leaves two at 0. For a prime field none of
        // this is touched, unless `bytes` is empty, which resets it.
        degree = std::max(NumberBitLength(bytes) - 1, 0);
        std::fill(std::begin(exponents), std::end(exponents), 0);
        int count = 0;
        for (int i = 1; i < degree && count < 3; i++) {
            if (IsBitSet(bytes, i)) {
                exponents[count++] = i;
            }
        }
    }
    return 0;
}

int CurveParameters::UpdatePolynomial() {
    if (fieldType != CurveField::Binary) {
        return 0;
    }
    // The way back from SetField. Bit `degree` itself needs room, so degree 8 takes two bytes, and
    // exponents 1, 3 and 4 give 01 1b again.
    const int length = degree / 8 + 1;
    field.Clear();
    RETURN_IF_ERROR(field.Resize(length));
    const auto setBit = [&](int bit) {
        // Keeps an exponent outside the polynomial from writing outside the field.
        if (bit >= 0 && bit <= degree) {
            field.Bytes()[length - 1 - bit / 8] |= static_cast<std::uint8_t>(1 << bit % 8);
        }
    };
    setBit(degree);
    setBit(0);
    // Unused exponents are 0 and just set the constant term once more.
    for (const int exponent : exponents) {
        setBit(exponent);
    }
    return 0;
}

int CurveParameters::FieldByteLength() const {
    // An element has `degree` bits, one fewer than the polynomial: for degree 8 it takes one byte
    // while `field` takes two.
    return fieldType == CurveField::Binary ? (degree + 7) / 8 : field.Length();
}

int CurveParameters::FieldBitLength() const {
    return fieldType == CurveField::Binary ? degree : NumberBitLength(field.View());
}

int NumberBitLength(std::string_view number) {
    number = SignificantBytes(number);
    if (number.empty()) {
        return 0;
    }
    int bits = static_cast<int>(number.size()) * 8;
    // Takes off one bit for each leading zero of the first byte: 01 1b starts at 16, and 1 doubles
    // seven times to reach 0x80, which leaves 9. The first byte is not zero here, or this would
    // never end.
    for (int first = static_cast<unsigned char>(number[0]); first < 0x80; first *= 2) {
        bits--;
    }
    return bits;
}

int EncodePoint(std::string_view x, std::string_view y, const CurveParameters& curve,
                bool compressed, bool hybrid, ByteString& out) {
    const auto length = static_cast<std::size_t>(curve.FieldByteLength());
    // Leading zeros do not make a coordinate too long. Compression needs to know the kind of
    // field, so it is refused without one.
    if (x.empty() || y.empty() || SignificantBytes(x).size() > length ||
        SignificantBytes(y).size() > length ||
        (compressed && curve.fieldType == CurveField::None)) {
        return CurveParameters::kBadPoint;
    }
    int form = 4;
    if (compressed) {
        // The first octet is 4 for a plain point, 2 or 3 for a compressed one and 6 or 7 for a
        // hybrid one. `hybrid` has no effect unless `compressed` is set.
        form = (hybrid ? 6 : 2) + CompressionBit(x, y, curve);
    }
    ByteString paddedX, paddedY;
    RETURN_IF_ERROR(LeftPadBytes(x, static_cast<int>(length), paddedX));
    RETURN_IF_ERROR(LeftPadBytes(y, static_cast<int>(length), paddedY));
    // Both coordinates are copied by now, so `x` and `y` may be views into `out`.
    out.Clear();
    RETURN_IF_ERROR(out.AppendChar(static_cast<char>(form)));
    RETURN_IF_ERROR(out.AppendString(paddedX));
    // A hybrid point carries y in full besides its bit. On P-256 a compressed point has 1 + 32 =
    // 33 bytes, and the other forms have 65.
    return compressed && !hybrid ? 0 : out.AppendString(paddedY);
}
