// Signatures with Ed25519 (RFC 8032) and agreements with X25519 (RFC 7748).
//
// Keys, signatures and secrets are strings of octets. Nothing depends on private keys in time or
// memory access. Signing takes the public key as it is given: one that doesn't belong to the
// private key would give that away, so callers must have checked their pair.
#pragma once

#include <string_view>

#include "runtime/ByteString.h"

// What the functions of all Edwards and Montgomery curves answer.
struct EdDsaCodes {
    static constexpr int kBadKeyLength = 0x81000;
    static constexpr int kBadPublicKeyLength = 0x81001;
    static constexpr int kBadSignatureLength = 0x81003;
    static constexpr int kBadDigestLength = 0x81004;  // of data that are hashed already
    static constexpr int kBadContextLength = 0x81005;
    static constexpr int kBadOperandLength = 0x90001;
    static constexpr int kZeroSecret = 0x90002;  // the peer sent a point of low order
};

[[nodiscard]] int Ed25519PublicKey(std::string_view secret, ByteString& out);

[[nodiscard]] int Ed25519Sign(std::string_view message, std::string_view publicKey,
                              std::string_view secret, ByteString& signature);
// With a context of 1 to 255 bytes.
[[nodiscard]] int Ed25519ctxSign(std::string_view message, std::string_view publicKey,
                                 std::string_view secret, std::string_view context,
                                 ByteString& signature);
// Signs the SHA-512 digest of the message, or a message that is such a digest already.
[[nodiscard]] int Ed25519phSign(std::string_view message, std::string_view publicKey,
                                std::string_view secret, std::string_view context, bool isHashed,
                                ByteString& signature);

bool Ed25519Verify(std::string_view message, std::string_view publicKey,
                   std::string_view signature);
[[nodiscard]] int Ed25519ctxVerify(std::string_view message, std::string_view publicKey,
                                   std::string_view signature, std::string_view context,
                                   bool& verified);
bool Ed25519phVerify(std::string_view message, std::string_view publicKey,
                     std::string_view signature, std::string_view context, bool isHashed);

// All strings have 32 bytes. After a failure `out` must not be used.
[[nodiscard]] int X25519(std::string_view scalar, std::string_view u, ByteString& out);
// 1401 for a private key of another length.
[[nodiscard]] int X25519PublicFromPrivate(std::string_view privateKey, ByteString& out);

// Brings random bytes into the form of private keys.
void ClampX25519(std::uint8_t* scalar);
