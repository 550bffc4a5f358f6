// One JSON Web Key (RFC 7517, 7518 and 8037).
//
// Members that are not parts of the key travel as its attributes, named "JWK_", the digit of their
// JsonKind, "_" and their name; the value is that of a string, or the JSON text of anything else.
#pragma once

#include <string_view>

#include "crypto/publickey/KeyMaterial.h"

// Into an empty key. 271 for JSON that is no key of a known type and curve, or the parser's code.
[[nodiscard]] int ReadJwk(KeyMaterial& key, std::string_view text);
// 1424 for a key that has no such form, as DSA keys have none.
[[nodiscard]] int WriteJwk(const KeyMaterial& key, bool includePrivate, SecretString& out);
