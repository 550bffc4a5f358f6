// Signatures with Ed448 (RFC 8032) and agreements with X448 (RFC 7748). What Ed25519.h says of
// keys, pairs and codes holds here too.
#pragma once

#include "crypto/publickey/edwards/Ed25519.h"

[[nodiscard]] int Ed448PublicKey(std::string_view secret, ByteString& out);

// The context has up to 255 bytes.
[[nodiscard]] int Ed448Sign(std::string_view message, std::string_view context,
                            std::string_view publicKey, std::string_view secret,
                            ByteString& signature);
// Signs 64 bytes of SHAKE256 of the message, or a message that is such a digest already.
[[nodiscard]] int Ed448phSign(std::string_view message, std::string_view context,
                              std::string_view publicKey, std::string_view secret, bool isHashed,
                              ByteString& signature);

bool Ed448Verify(std::string_view message, std::string_view context, std::string_view publicKey,
                 std::string_view signature);
bool Ed448phVerify(std::string_view message, std::string_view context, std::string_view publicKey,
                   std::string_view signature, bool isHashed);

// All strings have 56 bytes. After a failure `out` must not be used.
[[nodiscard]] int X448(std::string_view scalar, std::string_view u, ByteString& out);
// 1401 for a private key of another length.
[[nodiscard]] int X448PublicKey(std::string_view privateKey, ByteString& out);

// Brings random bytes into the form of private keys.
void ClampX448(std::uint8_t* scalar);
