// The group of Ed448: points of x^2 + y^2 = 1 - 39081x^2y^2 over Fe448, in projective coordinates
// (x = X / Z, y = Y / Z). The formulas hold for all pairs of points.
//
// Scalars are limbs, the least significant first. Where they are secret, nothing depends on them in
// time or memory access; functions whose names end in Public are not for secrets.
#pragma once

#include <array>

#include "crypto/publickey/curves/PrimeField.h"
#include "crypto/publickey/edwards/Fe448.h"

using Ed448Scalar = std::array<Limb, 7>;

struct Ed448Point {
    Fe448 x, y, z;

    // Numbers modulo the order of the base point.
    static const MontgomeryField<7>& Scalars();

    // Reads the 57 bytes of RFC 8032. False if no point belongs to them.
    static bool Decode(const std::uint8_t* bytes, Ed448Point& out);
    void Encode(std::uint8_t* out) const;
    bool IsNeutral() const { return x.IsZero() && (y - z).IsZero(); }
    Ed448Point Negate() const { return {Fe448{} - x, y, z}; }
    Ed448Point Double() const;
    Ed448Point Add(const Ed448Point& other) const;
    // The coordinate of the point that belongs to it on the curve of X448.
    Fe448 MontgomeryU() const { return Square(y) * Square(x).Invert(); }

    // Any scalar counts by its remainder.
    static Ed448Point MultiplyBase(const Ed448Scalar& scalar);
    Ed448Point MultiplyPublic(const Ed448Scalar& scalar) const;
};
