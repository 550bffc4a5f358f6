// The elliptic curves that keys may lie on, in the numbering of certificates, TLS and SSH.
#pragma once

enum class CurveId { Unknown = -1, P256, P384, P521, Ed25519, Ed448, X25519, X448 };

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

// Of a coordinate, or of the octets of a public key, in bytes; -1 for an unknown curve.
constexpr int CurveKeyLength(CurveId curve) {
    constexpr int kLengths[] = {32, 48, 66, 32, 57, 32, 56};
    const int index = static_cast<int>(curve);
    return index >= 0 && index < 7 ? kLengths[index] : -1;
}
