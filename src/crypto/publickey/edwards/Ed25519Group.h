// The group of Ed25519: points of -x^2 + y^2 = 1 + dx^2y^2 over Fe25519, in extended coordinates
// (x = X / Z, y = Y / Z, xy = T / Z). The formulas hold for all pairs of points.
//
// Scalars are limbs, the least significant first. Where they are secret, nothing depends on them in
// time or memory access; functions whose names end in Public are faster, and not for secrets.
#pragma once

#include <array>

#include "crypto/publickey/edwards/Fe25519.h"

using Ed25519Scalar = std::array<Limb, 4>;

struct Ed25519Point {
    Fe25519 x, y, z, t;

    // Reads the 32 bytes of RFC 8032. False if no x belongs to their y.
    static bool Decode(const std::uint8_t* bytes, Ed25519Point& out);
    void Encode(std::uint8_t* out) const;
    Ed25519Point Negate() const;
    // The coordinate of the same point on the curve of X25519.
    Fe25519 MontgomeryU() const { return (z + y) * (z - y).Invert(); }

    // The scalar, below 2^255, times the base point.
    static Ed25519Point MultiplyBase(const Ed25519Scalar& scalar);
    // ofPoint * point + ofBase * base.
    static Ed25519Point CombinePublic(const Ed25519Scalar& ofPoint, const Ed25519Point& point,
                                      const Ed25519Scalar& ofBase);
};
