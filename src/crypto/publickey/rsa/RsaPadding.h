// The blocks that RSA signs and encrypts (RFC 8017): how a hash or a message fills the modulus, and
// how to find it again. All blocks are as long as the modulus.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "crypto/publickey/bignum/limbs.h"
#include "runtime/SecretString.h"

// The DER structure that names a hash in front of its digest; empty for MD5SHA1, whose two digests
// TLS signs bare.
struct DigestInfo {
    std::string_view prefix;
    int digestLength;
};
// Null for an unknown name; the empty name means SHA-1. Letter case does not matter.
const DigestInfo* FindDigestInfo(std::string_view hashName);

// Whether the block is long enough for DigestInfo, digest and padding.
bool FitsPkcs1(const DigestInfo& info, int blockLength);
// Fills the block, which has its length already.
void EncodePkcs1Signature(const DigestInfo& info, std::string_view hash, ByteString& block);

// XORs `length` bytes of the mask that grows from the seed. 2001 for an unknown hash.
[[nodiscard]] int ApplyMgf1(std::string_view hashName, std::string_view seed, std::uint8_t* target,
                            int length);

// PSS for a modulus of so many bits. The salt length is that of the hash when it is negative.
// Encoding gives 1112 when the block is too short, decoding 1119 for whatever is wrong.
[[nodiscard]] int EncodePss(std::string_view hash, std::string_view hashName, int saltLength,
                            int modulusBits, ByteString& block);
[[nodiscard]] int CheckPss(std::string_view hash, std::string_view hashName, int saltLength,
                           int modulusBits, ByteString& block);

struct OaepParameters;
// 1118 when the message is too long.
[[nodiscard]] int EncodeOaep(std::string_view message, const OaepParameters& parameters,
                             ByteString& block);
// Appends the message. 1114 for whatever is wrong with the block, 1112 when it is too short.
[[nodiscard]] int DecodeOaep(SecretString& block, const OaepParameters& parameters,
                             ByteString& message);

// The block 00 02, random bytes other than zero, 00, message.
void EncodePkcs1Encryption(std::string_view message, ByteString& block);
// Appends the message of a block of type 0 to 2, or gives 1115 to 1117.
[[nodiscard]] int DecodePkcs1Encryption(const SecretString& block, ByteString& message);
// All ones if the block has type 2 and a message of exactly this length.
Limb IsPkcs1Message(const SecretString& block, std::size_t messageLength);
// The same for the length of `secret`, which takes the message if there is one and `wanted` is all
// ones, and stays as it is otherwise. Takes the same time either way.
Limb TakePkcs1Message(const SecretString& block, Limb wanted, std::span<std::uint8_t> secret);
