// The domain parameters of the curves that have names, as hex digits.
//
// Keys lie on the first ones only (CurveId.h); the others are there for whoever computes with the
// parameters themselves.
#pragma once

#include <array>
#include <string_view>

#include "crypto/publickey/bignum/limbs.h"

enum class CurveField { None = 0x6000, Prime = 0x6001, Binary = 0x6002 };

// Fields whose prime or polynomial is a standard one.
enum class FieldReduction {
    None = 0x6000,
    Generic = 0x6100,
    P192,
    P224,
    P256,
    P384,
    P521,
    Degree163,
    Degree233,
    Degree283,
    Degree409,
    Degree571
};

// Room for every number of the table.
using CurveNumber = std::array<Limb, 9>;
CurveNumber ParseCurveNumber(std::string_view digits);

struct CurveRow {
    int index;
    CurveField fieldType;
    FieldReduction reduction;
    int cofactor;
    std::string_view seed;
    std::string_view field;  // the prime, or the bits of the polynomial
    std::string_view a, b, baseX, baseY, order;
};

// Null for an index without a curve.
const CurveRow* FindCurveRow(int index);
