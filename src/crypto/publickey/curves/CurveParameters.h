// The domain parameters of an elliptic curve, as certificates and key files may carry them in full:
// y^2 = x^3 + ax + b over a prime field, or y^2 + xy = x^3 + ax^2 + b over a binary one.
//
// Numbers are unsigned and big-endian. An empty set has no field type.
#pragma once

#include "crypto/publickey/curves/CurveId.h"
#include "crypto/publickey/curves/CurveTable.h"
#include "runtime/ByteString.h"

struct CurveParameters {
    static constexpr int kNoSuchRow = 1410;
    static constexpr int kBadPoint = 1401;
    static constexpr int kUnknownRow = -1;  // not looked for yet
    static constexpr int kEmptyRow = 80;    // also of sets that are none of the known ones

    ByteString field;  // the prime, or the polynomial with a bit for every term
    ByteString a, b, baseX, baseY, seed, order;
    int cofactor = 1;
    // Of a polynomial: its degree, and what is left between that and the last 1, upwards from 0.
    int degree = 0, exponents[3] = {};
    FieldReduction reduction = FieldReduction::None;
    CurveField fieldType = CurveField::None;
    int row = kUnknownRow;

    // The curve that keys with this id lie on, or null: Curve448 has no such form.
    static const CurveParameters* Find(CurveId curve);

    // Takes a row of the table of named curves; 1410 for a missing one.
    [[nodiscard]] int Build(int index);
    // Takes the numbers of a curve over a prime field, and identifies it.
    struct Explicit {
        std::string_view prime, a, b, baseX, baseY, seed, order;
        int cofactor = 1;
    };
    [[nodiscard]] int SetExplicit(const Explicit& numbers);
    [[nodiscard]] int CopyFrom(const CurveParameters& other);
    // Looks up a prime curve among those that keys may lie on, and remembers the row.
    int Identify();

    // Whether curve and base point are the same numbers.
    bool Equals(const CurveParameters& other) const;
    bool IsValid() const;

    // For a binary field, degree and exponents follow the field, or the field follows them.
    [[nodiscard]] int SetField(std::string_view bytes);
    [[nodiscard]] int UpdatePolynomial();
    int FieldByteLength() const;
    int FieldBitLength() const;
};

// Of a big-endian number.
int NumberBitLength(std::string_view number);

// The octets of a point (SEC 1, section 2.3.3). Without `compressed`, `hybrid` changes nothing.
[[nodiscard]] int EncodePoint(std::string_view x, std::string_view y, const CurveParameters& curve,
                              bool compressed, bool hybrid, ByteString& out);
