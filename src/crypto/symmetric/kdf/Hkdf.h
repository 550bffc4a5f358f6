// HKDF (RFC 5869), and the labels that TLS 1.3 puts on it (RFC 8446, section 7.1).
// `algorithm` is an id of HashObject. The inputs must not lie in `out`.
#pragma once

#include <string_view>

#include "runtime/ByteString.h"

[[nodiscard]] int HkdfExtract(int algorithm, std::string_view salt, std::string_view input,
                              ByteString& out);
// 432 for more than 255 digests.
[[nodiscard]] int HkdfExpand(int algorithm, std::string_view key, std::string_view info, int length,
                             ByteString& out);

// The label comes without "tls13 ".
[[nodiscard]] int HkdfExpandLabel(int algorithm, std::string_view secret, std::string_view label,
                                  std::string_view context, int length, ByteString& out);
// As long as a digest.
[[nodiscard]] int DeriveSecret(int algorithm, std::string_view secret, std::string_view label,
                               std::string_view transcriptHash, ByteString& out);
