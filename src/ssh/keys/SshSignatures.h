// Signatures in the forms of SSH (RFC 4253, 5656, 8332 and 8709).
#pragma once

#include <string_view>

#include "runtime/Errors.h"
#include "ssh/SshWire.h"
#include "ssh/transport/SshAlgorithms.h"

// Null for a good signature, else what is wrong. Key and signature are blobs from a peer; with
// `isRaw` the signature comes without the name of its format.
const Failure* VerifySignature(const SshKeyAlgorithm& algorithm, std::string_view keyBlob,
                               std::string_view data, std::string_view signature,
                               bool isRaw = false);

// The algorithm must fit the key. The signature is bare, as the key's own arithmetic gives it.
[[nodiscard]] int SignWithClientKey(const SshKeyAlgorithm& algorithm, const KeyMaterial& key,
                                    std::string_view data, ByteString& signature);

// The blob of a bare signature.
SshWriter BuildPublicKeySignature(const SshKeyAlgorithm& algorithm, std::string_view signature);
