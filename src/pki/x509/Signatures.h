// Signatures with a key of any kind: PKCS #1 v1.5, DSA, ECDSA or EdDSA.
// Edwards keys sign the data itself, and don't mind the name of the hash.
#pragma once

#include "pki/x509/X509Certificate.h"

inline constexpr int kSignatureFailed = -1;  // it is wrong, or the key is of a kind that can't sign
inline constexpr int kUnsupportedIssuerKey = 508;

// Replaces `signature`; those of DSA and ECDSA are written in DER.
[[nodiscard]] int SignData(std::string_view data, std::string_view hashName, const KeyMaterial& key,
                           ByteString& signature);
// For a hash that the caller computed, with an RSA, DSA or ECDSA key; `signature` must be empty.
[[nodiscard]] int SignHash(std::string_view hash, std::string_view hashName, const KeyMaterial& key,
                           ByteString& signature);
// 0 only for a good signature. Without a hash name the data is the hash. DSA and ECDSA signatures
// may also be the two bare numbers.
[[nodiscard]] int VerifySignature(std::string_view data, std::string_view signature,
                                  std::string_view hashName, const KeyMaterial& key);

// Check the signature and nothing else, which is no reason to trust a certificate. They know
// neither PSS nor EdDSA, and DSA only with SHA-1.
[[nodiscard]] int VerifyCertificateSignature(const X509Certificate& certificate,
                                             const X509Certificate& issuer);
// Each of the two is PEM or DER.
[[nodiscard]] int VerifyIssuedBy(std::string_view certificate, std::string_view issuer);
