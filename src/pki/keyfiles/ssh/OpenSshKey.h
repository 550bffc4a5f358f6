// Private keys in OpenSSH's own format, "openssh-key-v1".
#pragma once

#include <string_view>

#include "crypto/publickey/KeyMaterial.h"
#include "pki/keyfiles/KeyFilePassword.h"

// Reads the decoded body of the block: plain, or under AES-256 in CBC or CTR. 280 for every
// failure. Edwards keys keep their comment, as the attribute "Comment".
[[nodiscard]] int ReadOpenSshPrivateKey(KeyMaterial& key, std::string_view body,
                                        KeyFilePassword& password);

// The body, under AES-256 in CBC unless the password is empty. 1424 for a key that SSH has no type
// for; 290 for one without its private part, or an RSA key without its primes.
[[nodiscard]] int WriteOpenSshPrivateKey(const KeyMaterial& key, std::string_view password,
                                         std::string_view comment, SecretString& out);
// The whole file. Its lines end with LF alone, as OpenSSH demands.
[[nodiscard]] int ExportOpenSshPrivateKey(const KeyMaterial& key, std::string_view password,
                                          std::string_view comment, SecretString& out);
