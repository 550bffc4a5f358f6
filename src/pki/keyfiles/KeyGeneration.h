// New keys, by the names that hosts give their algorithms.
#pragma once

#include <string_view>

#include "crypto/publickey/KeyMaterial.h"

// "RSA", "DSA", "ECDSA_P256", "ECDSA_P384", "ECDSA_P521", "Ed25519" or "Ed448", in any case; else
// 2001. Only the first two have a size: 1206 for one that they don't allow.
[[nodiscard]] int GenerateKeyByName(std::string_view algorithm, int bits, KeyMaterial& key);

// The name of that list for a key; empty when there is none.
std::string_view KeyAlgorithmNameOf(const KeyMaterial& key);
// Of the modulus, in whole bytes, or of the curve.
int KeySizeInBits(const KeyMaterial& key);
