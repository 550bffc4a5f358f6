// The elliptic curves that keys may lie on, in the numbering of certificates, TLS and SSH.
#pragma once

#include <cstddef>
#include <iterator>
#include <string_view>

enum class CurveId {
    Unknown = -1,
    P256,
    P384,
    P521,
    Ed25519,
    Ed448,
    X25519,
    X448,
    Last = X448,
};

// The NIST curves keep the coordinates of points; the others keep whole strings of octets.
constexpr bool IsPrimeCurve(CurveId curve) {
    return curve >= CurveId::P256 && curve <= CurveId::P521;
}
constexpr bool IsEdwardsCurve(CurveId curve) {
    return curve == CurveId::Ed25519 || curve == CurveId::Ed448;
}
constexpr bool IsMontgomeryCurve(CurveId curve) {
    return curve == CurveId::X25519 || curve == CurveId::X448;
}
constexpr bool Is25519Curve(CurveId curve) {
    return curve == CurveId::Ed25519 || curve == CurveId::X25519;
}
constexpr bool Is448Curve(CurveId curve) {
    return curve == CurveId::Ed448 || curve == CurveId::X448;
}
// One number for both forms of a curve: its row among the named curves. -1 for an unknown one.
constexpr int CurveFamily(CurveId curve) {
    if (IsPrimeCurve(curve)) {
        return static_cast<int>(curve);
    }
    return Is25519Curve(curve) ? 3 : Is448Curve(curve) ? 4 : -1;
}

struct CurveIdRow {
    int keyLength;  // of a coordinate, or of the octets of a public key, in bytes
    std::string_view oid;
};
inline constexpr CurveIdRow kCurveIds[] = {
    // in the order of CurveId
    {32, "1.2.840.10045.3.1.7"}, {48, "1.3.132.0.34"}, {66, "1.3.132.0.35"}, {32, "1.3.101.112"},
    {57, "1.3.101.113"},         {32, "1.3.101.110"},  {56, "1.3.101.111"},
};
static_assert(std::size(kCurveIds) == static_cast<std::size_t>(CurveId::Last) + 1);

constexpr bool IsKnownCurve(CurveId curve) {
    return curve >= CurveId::P256 && curve <= CurveId::Last;
}
// -1 for an unknown curve.
constexpr int CurveKeyLength(CurveId curve) {
    return IsKnownCurve(curve) ? kCurveIds[static_cast<int>(curve)].keyLength : -1;
}
// Empty for an unknown curve.
constexpr std::string_view OidFromCurveId(CurveId curve) {
    return IsKnownCurve(curve) ? kCurveIds[static_cast<int>(curve)].oid : std::string_view();
}
constexpr CurveId CurveIdFromOid(std::string_view oid) {
    for (std::size_t i = 0; i < std::size(kCurveIds); i++) {
        if (kCurveIds[i].oid == oid) {
            return static_cast<CurveId>(i);
        }
    }
    return CurveId::Unknown;
}
