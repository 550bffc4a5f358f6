/*
 * Maps algorithm identifiers to hash names, kinds of key and signature identifiers. The lookups
 * run through small constant tables from top to bottom and take the first match. Hash and RSA
 * lookups hand an unmatched text back, so a caller may pass a finished identifier where a name is
 * expected, but must keep that text alive as long as the result.
 */
#include "pki/asn1/Oids.h"

#include <span>

namespace {

struct HashRow {
    std::string_view oid, hash;
};
// Plain hashes stand beside RSA, DSA and ECDSA signatures, so several identifiers lead to one
// hash.
constexpr HashRow kSignatureHashes[] = {
    {"1.3.14.3.2.26", "SHA1"},
    {"1.3.14.3.2.29", "SHA1"},
    {"1.2.840.113549.1.1.2", "MD2"},
    {"1.2.840.113549.1.1.3", "MD4"},
    {"1.2.840.113549.1.1.4", "MD5"},
    {"1.2.840.113549.1.1.5", "SHA1"},
    {"1.2.840.113549.1.1.11", "SHA256"},
    {"1.2.840.113549.1.1.12", "SHA384"},
    {"1.2.840.113549.1.1.13", "SHA512"},
    {"1.2.840.113549.1.1.14", "SHA224"},
    {"1.2.840.113549.2.5", "MD5"},
    {"1.2.840.10040.4.3", "SHA1"},
    {"1.2.840.10045.4.1", "SHA1"},
    {"1.2.840.10045.4.3.1", "SHA224"},
    {"1.2.840.10045.4.3.2", "SHA256"},
    {"1.2.840.10045.4.3.3", "SHA384"},
    {"1.2.840.10045.4.3.4", "SHA512"},
    {"2.16.840.1.101.3.4.2.4", "SHA224"},
    {"2.16.840.1.101.3.4.2.1", "SHA256"},
    {"2.16.840.1.101.3.4.2.2", "SHA384"},
    {"2.16.840.1.101.3.4.2.3", "SHA512"},
};

struct RsaSignatureRow {
    std::string_view name, otherName, oid;
};
constexpr RsaSignatureRow kRsaSignatures[] = {
    {"MD2", "MD2", "1.2.840.113549.1.1.2"},         {"MD5", "MD5", "1.2.840.113549.1.1.4"},
    {"SHA1", "SHA-1", "1.2.840.113549.1.1.5"},      {"SHA256", "SHA-256", "1.2.840.113549.1.1.11"},
    {"SHA384", "SHA-384", "1.2.840.113549.1.1.12"}, {"SHA512", "SHA-512", "1.2.840.113549.1.1.13"},
    {"SHA224", "SHA-224", "1.2.840.113549.1.1.14"},  // last, for those who leave it out
};

// Searches an upper-case copy, so "sha256WithRSAEncryption" finds the SHA256 row. If a name holds
// several hashes, the earlier row wins. A dotted identifier contains none of these names and comes
// back unchanged.
std::string_view FindRsaSignature(std::string_view hashName,
                                  std::span<const RsaSignatureRow> rows) {
    ByteString upper(hashName);
    upper.ToUpper();
    for (const RsaSignatureRow& row : rows) {
        if (upper.Contains(row.name) || upper.Contains(row.otherName)) {
            return row.oid;
        }
    }
    return hashName;
}

}  // namespace

std::string_view SignatureOidToHashName(std::string_view oid) {
    for (const HashRow& row : kSignatureHashes) {
        if (row.oid == oid) {
            return row.hash;
        }
    }
    return oid;
}

KeyMaterial::Kind PublicKeyOidToKind(std::string_view oid) {
    using enum KeyMaterial::Kind;
    if (oid == Oid::kRsa) {
        return Rsa;
    }
    if (oid == Oid::kDsa) {
        return Dsa;
    }
    if (oid == Oid::kEcPublicKey) {
        return PrimeCurve;
    }
    // Edwards and Montgomery keys are named by their curve, without a separate algorithm
    // identifier. The curves behind kEcPublicKey are not kinds of key by themselves and give None.
    const CurveId curve = CurveIdFromOid(oid);
    return IsEdwardsCurve(curve) || IsMontgomeryCurve(curve) ? OctetCurve : None;
}

std::string_view PublicKeyOidToType(std::string_view oid) {
    // The kind is the index, so the names must stand in the order of the enumeration. The
    // assertion catches a missing name, not a swapped one.
    constexpr std::string_view kTypes[] = {"Unknown", "RSA", "DSA", "IdEcPublicKey", "EdDSA"};
    static_assert(std::size(kTypes) == KeyMaterial::kKindCount);
    return kTypes[static_cast<int>(PublicKeyOidToKind(oid))];
}

std::string_view HashNameToRsaSignatureOid(std::string_view hashName) {
    // Leaves off the SHA-224 row, so "SHA224" finds nothing here and is returned as it is.
    return FindRsaSignature(hashName.empty() ? "SHA1" : hashName,
                            std::span(kRsaSignatures).first(std::size(kRsaSignatures) - 1));
}

std::string_view SignatureOidForKey(KeyMaterial::Kind kind, std::string_view hashName,
                                    CurveId curve) {
    // Indexed by curve id, so the order must be that of the prime curves in CurveId. The longer
    // the curve, the longer the hash: SHA-256, SHA-384, SHA-512.
    constexpr std::string_view kEcdsa[] = {"1.2.840.10045.4.3.2", "1.2.840.10045.4.3.3",
                                           "1.2.840.10045.4.3.4"};
    switch (kind) {
        case KeyMaterial::Kind::Rsa:
            // An empty name matches no row and gives an empty result here, unlike in
            // HashNameToRsaSignatureOid, which puts SHA1 in its place.
            return FindRsaSignature(hashName, kRsaSignatures);
        case KeyMaterial::Kind::Dsa:
            return "1.2.840.10040.4.3";
        case KeyMaterial::Kind::PrimeCurve:
            return IsPrimeCurve(curve) ? kEcdsa[static_cast<int>(curve)] : "";
        case KeyMaterial::Kind::OctetCurve:
            // An Edwards curve has one identifier for both key and signature. Montgomery curves
            // serve key agreement and sign nothing.
            return IsEdwardsCurve(curve) ? OidFromCurveId(curve) : "";
        case KeyMaterial::Kind::None:
            break;
    }
    return {};
}
