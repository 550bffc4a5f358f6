// The derivations and the MAC of integrated encryption with elliptic-curve keys. `out` gets exactly
// `length` bytes.
#pragma once

#include <string_view>

#include "crypto/symmetric/hash/HmacObject.h"
#include "runtime/ByteString.h"

// The one-step derivation of NIST SP 800-56A: hashes counter, secret and other information.
[[nodiscard]] int ConcatKdf(std::string_view secret, std::string_view hashName, int length,
                            std::string_view otherInfo, ByteString& out);

// KDF1 and KDF2 of ISO 18033-2: hashes secret, counter and information, counting from 0 or from 1.
[[nodiscard]] int KdfCounter(std::string_view secret, std::string_view info, int hashAlgorithm,
                             int length, bool counterFromOne, ByteString& out);

// Feeds the label, and its length in bits when asked to, and appends the MAC to `out`.
[[nodiscard]] int IesMacFinish(HmacObject& hmac, std::string_view label, bool appendLength,
                               ByteString& out);
