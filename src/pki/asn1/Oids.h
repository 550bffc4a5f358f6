// The object identifiers of algorithms, and what they stand for.
// Where a text is not in a table and is given back, the result is a view of the argument.
#pragma once

#include <string_view>

#include "crypto/publickey/KeyMaterial.h"

namespace Oid {
inline constexpr std::string_view kRsa = "1.2.840.113549.1.1.1";
inline constexpr std::string_view kMgf1 = "1.2.840.113549.1.1.8";
inline constexpr std::string_view kRsassaPss = "1.2.840.113549.1.1.10";
inline constexpr std::string_view kDsa = "1.2.840.10040.4.1";
inline constexpr std::string_view kEcPublicKey = "1.2.840.10045.2.1";
inline constexpr std::string_view kSha1 = "1.3.14.3.2.26";
}  // namespace Oid

// The name that hosts are shown; an unknown identifier is its own name.
std::string_view OidToName(std::string_view oid);
// "SHA256" and the like, for a signature or hash algorithm; an unknown identifier is given back.
std::string_view SignatureOidToHashName(std::string_view oid);

// None for an unknown algorithm.
KeyMaterial::Kind PublicKeyOidToKind(std::string_view oid);
// "RSA", "DSA", "IdEcPublicKey", "EdDSA" (for X25519 and X448 too) or "Unknown".
std::string_view PublicKeyOidToType(std::string_view oid);

// The hash is sought anywhere in the name, in any case; SHA-224 is not among them. Any other name
// is given back, and the empty one means SHA-1.
std::string_view HashNameToRsaSignatureOid(std::string_view hashName);
// What a key signs certificates and requests with; empty when it can't. Only RSA minds the hash
// name, and takes an unknown one for the identifier itself.
std::string_view SignatureOidForKey(KeyMaterial::Kind kind, std::string_view hashName,
                                    CurveId curve);
