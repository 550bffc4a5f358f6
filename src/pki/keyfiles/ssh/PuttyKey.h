// PuTTY's private key files: version 2, and version 3 where it is not encrypted.
#pragma once

#include <string_view>

#include "crypto/publickey/KeyMaterial.h"

// 1424 for a text that is no such file, else 280; `message` is set only where the password may be
// the cause. The comment is not kept.
[[nodiscard]] int ReadPuttyKey(KeyMaterial& key, std::string_view text, std::string_view password,
                               ByteString& message);

// Writes version 2, with the key's attribute "Comment" or else its type and today's date. 1424 for
// a key that SSH has no type for; 290 for one without its private part, or an RSA key without its
// primes.
[[nodiscard]] int WritePuttyKey(const KeyMaterial& key, std::string_view password,
                                SecretString& out);
