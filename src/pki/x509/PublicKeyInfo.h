// A public key with its algorithm: the SubjectPublicKeyInfo of certificates, requests and key
// files.
#pragma once

#include "crypto/publickey/KeyMaterial.h"
#include "pki/asn1/AlgorithmIdentifier.h"

struct PublicKeyInfo {
    AlgorithmIdentifier algorithm;
    KeyMaterial key;

    [[nodiscard]] int CopyFrom(const PublicKeyInfo& source);
};

// An unknown algorithm is no error, and leaves the key without a kind. 446 for an unknown curve,
// 1401 for a key of the wrong form or size. RSA and DSA numbers keep their sign bytes, but for Y.
[[nodiscard]] int ParsePublicKeyInfo(std::string_view der, PublicKeyInfo& info);

// Missing public parts are computed from the private ones. -1 without a key, and for X25519 and
// X448.
int EncodePublicKeyInfo(const KeyMaterial& key, DerWriter& writer);
[[nodiscard]] int EncodePublicKey(const KeyMaterial& key, ByteString& out, bool asPem);
