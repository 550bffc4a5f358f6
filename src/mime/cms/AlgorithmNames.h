// Algorithms go by three kinds of text: dotted identifiers in messages, short names in settings
// ("sha256", "3des") and descriptive names in logs. What a table lacks is given back as a view of
// the argument.
#pragma once

#include <string_view>

#include "runtime/ByteString.h"

std::string_view OidToAlgorithmName(std::string_view oid);
// In any case.
std::string_view AlgorithmNameToOid(std::string_view name);

inline constexpr int kNoHashId = 18;
// The id in HashObject of the digest that a signature or digest identifier names.
int SignatureOidToHashId(std::string_view oid);

// "AESCBC128", "RC2CBC40", "3DES" and so on.
std::string_view ContentAlgorithmName(std::string_view oid, int keyBits);
const char* EncryptionPaddingSchemeName(bool isOaep);
const char* SignatureSchemeName(bool isPss);

// The names of a SEQUENCE of algorithm identifiers, each once, with commas between them.
[[nodiscard]] int DigestAlgorithmNames(std::string_view der, ByteString& names);
