// Keys of any family under the identifier of their algorithm: private ones as PKCS#8 (RFC 5958),
// public ones as the SubjectPublicKeyInfo of certificates.
//
// Readers answer with the codes of the DER codec, 446 for an unknown algorithm, and may leave their
// target partly filled. Writers replace `out`; they answer 1424 when there is no key.
#pragma once

#include <string_view>

#include "crypto/publickey/KeyMaterial.h"
#include "pki/keyfiles/KeyFilePassword.h"

// The id is the structure's version, the name its algorithm. The attributes of RSA, Edwards and
// Montgomery keys become those of the key, under their dotted identifiers. The key is completed.
[[nodiscard]] int ReadPrivateKeyInfo(std::string_view der, NamedKey& key);
[[nodiscard]] int ReadPublicKeyInfo(std::string_view der, KeyMaterial& key);
// The DER or its base64. With a password it is an EncryptedPrivateKeyInfo, else plain.
[[nodiscard]] int ReadPkcs8(KeyMaterial& key, std::string_view bytes, bool isBase64,
                            KeyFilePassword* password);
// A "PRIVATE KEY" block if the text has these words, else a "PUBLIC KEY" block.
[[nodiscard]] int ReadPemKeyText(KeyMaterial& key, std::string_view text);

// PKCS#8 for a private key, unless only its public part is asked for. As PEM when `armour` says so.
[[nodiscard]] int WriteKeyInfo(const KeyMaterial& key, bool armour, SecretString& out,
                               bool publicOnly = false);
// These two answer 290 for a key without its private part, or an RSA key without its primes.
[[nodiscard]] int EncodePkcs8PrivateKey(const KeyMaterial& key, SecretString& out, bool armour);
// "PRIVATE KEY", or with a password "ENCRYPTED PRIVATE KEY".
[[nodiscard]] int ExportPkcs8PrivateKey(const KeyMaterial& key, std::string_view password,
                                        SecretString& out);
