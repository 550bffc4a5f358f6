// The object identifiers of CMS (RFC 5652, 3274 and 3560), beside those of pki.
#pragma once

#include "pki/asn1/Oids.h"

namespace Oid {
// These name the type of a content; kData stands for plain bytes without further structure.
inline constexpr std::string_view kData = "1.2.840.113549.1.7.1";
inline constexpr std::string_view kSignedData = "1.2.840.113549.1.7.2";
inline constexpr std::string_view kEnvelopedData = "1.2.840.113549.1.7.3";
inline constexpr std::string_view kCompressedData = "1.2.840.113549.1.9.16.1.9";
inline constexpr std::string_view kZlibCompression = "1.2.840.113549.1.9.16.3.8";

// Types of signed attributes. CMS demands the content type and the message digest whenever signed
// attributes are present.
inline constexpr std::string_view kContentType = "1.2.840.113549.1.9.3";
inline constexpr std::string_view kMessageDigest = "1.2.840.113549.1.9.4";
inline constexpr std::string_view kSigningTime = "1.2.840.113549.1.9.5";
inline constexpr std::string_view kSmimeCapabilities = "1.2.840.113549.1.9.15";

// KeyTransRecipientInfo::IsOaep compares with this one. The next names the source of the label
// inside the OAEP parameters.
inline constexpr std::string_view kRsaesOaep = "1.2.840.113549.1.1.7";
inline constexpr std::string_view kOaepLabel = "1.2.840.113549.1.1.9";

// The identifier does not tell the key size of RC2, unlike those of AES below.
inline constexpr std::string_view kRc2Cbc = "1.2.840.113549.3.2";
inline constexpr std::string_view kRc4 = "1.2.840.113549.3.4";
inline constexpr std::string_view kDesCbc = "1.3.14.3.2.7";
inline constexpr std::string_view kTripleDesCbc = "1.2.840.113549.3.7";
// The closing dot makes this a prefix and not an identifier: with 2, 22 or 42 behind it, it gives
// the three below.
inline constexpr std::string_view kAesArc = "2.16.840.1.101.3.4.1.";
inline constexpr std::string_view kAes128Cbc = "2.16.840.1.101.3.4.1.2";
inline constexpr std::string_view kAes192Cbc = "2.16.840.1.101.3.4.1.22";
inline constexpr std::string_view kAes256Cbc = "2.16.840.1.101.3.4.1.42";
}  // namespace Oid
