// Keys in the DER structures of their own family: PKCS#1 for RSA, its counterpart for DSA, and
// SEC 1 for prime curves.
//
// Readers stop at the end of the structure, so the padding of a cipher may follow it. They answer
// with the codes of the DER codec, and may leave their target partly filled. Writers replace `out`.
#pragma once

#include <string_view>

#include "crypto/publickey/KeyMaterial.h"
#include "pki/asn1/DerWriter.h"

// 271 for a key with more than two primes.
[[nodiscard]] int ReadRsaPrivateKey(std::string_view der, RsaKeyParts& parts);
[[nodiscard]] int ReadRsaPublicKey(std::string_view der, RsaKeyParts& parts);
// These two also take PKCS#8, which some programs write under their PEM tags.
[[nodiscard]] int ReadDsaPrivateKey(std::string_view der, DsaKeyParts& parts);
// The curve stays as it is unless the structure names one. 1401 for a point that is not on it.
[[nodiscard]] int ReadEcPrivateKey(std::string_view der, EcKeyParts& parts);
// P, Q, G and Y, in this order.
[[nodiscard]] int ReadDsaPublicKey(std::string_view der, DsaKeyParts& parts);

// The private structure if the parts hold a private key, else the public one; as PEM when `armour`
// says so. Empty parts are left out.
[[nodiscard]] int WriteRsaKey(const RsaKeyParts& parts, bool armour, SecretString& out);
[[nodiscard]] int WriteDsaKey(const DsaKeyParts& parts, bool armour, SecretString& out);

// PEM for RSA and DSA keys; 1424 for others. A password brings 3DES and a "DEK-Info" header.
// 290 for a key without its private part.
[[nodiscard]] int ExportTraditionalPrivateKey(const KeyMaterial& key, std::string_view password,
                                              SecretString& out);
[[nodiscard]] int ExportTraditionalPublicKey(const KeyMaterial& key, ByteString& out);

// Hands the writer's bytes over, as PEM under the tag when `armour` says so.
[[nodiscard]] int FinishKeyStructure(DerWriter& writer, bool armour, std::string_view tag,
                                     SecretString& out);
