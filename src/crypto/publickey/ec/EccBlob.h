// The forms in which key stores of the platform take keys and signatures of the NIST curves.
//
// A blob is "ECS" for signing or "ECK" for agreements, a digit, the length of a coordinate as a
// 32-bit little-endian number, X, Y and, for private keys, D.
#pragma once

#include "crypto/publickey/KeyParts.h"

inline constexpr int kBadEccBlob = 1409;
inline constexpr int kNoEccBlobCurve = 1410;

[[nodiscard]] int BuildEccBlob(const EcKeyParts& key, bool includePrivate, bool forSigning,
                               ByteString& out);
// Replaces the parts. The length of the blob chooses the curve.
[[nodiscard]] int ReadEccBlob(std::string_view blob, EcKeyParts& out);

// Between a DER sequence and two numbers of the curve's length. What is no such sequence leaves
// `out` as it is.
[[nodiscard]] int SignatureDerToRaw(std::string_view der, CurveId curve, ByteString& out);
[[nodiscard]] int SignatureRawToDer(std::string_view raw, ByteString& out);

// The names by which such stores know a KeyDerivation's hash, a kind of derivation and a curve;
// empty for others.
std::u16string_view CngHashAlgorithmName(int id);
std::u16string_view CngKdfName(int id);
std::u16string_view CngCurveAlgorithmName(const EcKeyParts& key);
