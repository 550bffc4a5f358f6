// The six digests of signatures and of the message integrity check (MIC) of AS2.
#pragma once

#include <span>
#include <string_view>

#include "crypto/symmetric/hash/HashObject.h"

// These are not the ids of HashObject.
enum class MicAlgorithm { None, Sha1, Md5, Sha224, Sha256, Sha384, Sha512 };

struct DigestRow {
    MicAlgorithm id;
    std::string_view oid;
    std::string_view name;     // "sha256", which the hash and RSA code take
    std::string_view micName;  // "sha-256", as in a Received-Content-MIC
    int length;
    std::string_view rsaOid;    // of signatures with this digest
    std::string_view ecdsaOid;  // empty when there is none
};

std::span<const DigestRow> AllDigests();
// Null for None and for other numbers.
const DigestRow* FindDigest(MicAlgorithm id);
// The digest that a SignedData means by the identifier, which some write as that of a signature.
const DigestRow* FindSignedDataDigest(std::string_view oid);

// None for any other text.
MicAlgorithm MicAlgorithmFromOid(std::string_view oid);
// From a name in any case, with or without its hyphen, or from an identifier.
MicAlgorithm MicAlgorithmFromName(std::string_view name);
// Both are empty for what is not one of the six.
std::string_view HashIdToDigestOid(MicAlgorithm id);
std::string_view MicNameFromOid(std::string_view oid);

// The MIC name of the digest that stands first in the text, such as the options of a receipt.
std::string_view PickMicAlgorithm(std::string_view text, std::string_view defaultName);

// The same for the strongest digest that both texts name; an empty second one allows all.
std::string_view PickStrongestMicAlgorithm(std::string_view text, std::string_view allowed,
                                           std::string_view defaultName);

int DigestBitLength(const HashObject& hash);
// 194 for an identifier that names no digest.
[[nodiscard]] int DigestWithOid(std::string_view data, std::string_view oid, ByteString& out);
