// Signatures and agreements with the parts of elliptic-curve keys.
//
// Whatever comes from a peer is checked: points must lie on the curve, and numbers in their range.
#pragma once

#include <string_view>

#include "crypto/publickey/KeyParts.h"

struct EcdsaForm {
    bool der = false;         // a sequence of two integers; else r and s, each as long as the order
    bool reduceHash = false;  // longer hashes count modulo the order; else by their leftmost bits
};

// Replaces `signature`. 1401 for a bad key.
[[nodiscard]] int EcdsaSign(const EcKeyParts& key, std::string_view hash, EcdsaForm form,
                            ByteString& signature);
// Takes both forms of signatures; a wrong one leaves `verified` false.
[[nodiscard]] int EcdsaVerify(const EcKeyParts& key, std::string_view hash,
                              std::string_view signature, bool reduceHash, bool& verified);

// ECDH, X25519 or X448, by the peer's curve. The cofactor of all these curves is 1, or part of the
// function.
[[nodiscard]] int EcdhComputeSharedSecret(std::string_view ownScalar, const EcKeyParts& peer,
                                          ByteString& out);
