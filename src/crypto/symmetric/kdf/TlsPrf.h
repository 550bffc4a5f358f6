// How TLS and SSL 3.0 stretch secrets into keys. All fill `out` with `length` bytes; secret and
// seed must not lie in it. Where a function takes no label, the caller has put it in front of the
// seed.
#pragma once

#include <string_view>

#include "runtime/ByteString.h"

// RFC 6101, sections 6.1 and 6.2.2.
[[nodiscard]] int Ssl3KeyMaterial(std::string_view secret, std::string_view seed, int length,
                                  ByteString& out);

// TLS 1.0 and 1.1 (RFC 2246, section 5).
[[nodiscard]] int TlsPrfMd5Sha1(std::string_view secret, std::string_view labelAndSeed, int length,
                                ByteString& out);
[[nodiscard]] int TlsPrfWithLabel(std::string_view secret, std::string_view label,
                                  std::string_view seed, int length, ByteString& out);

// TLS 1.2 (RFC 5246, section 5).
[[nodiscard]] int TlsPrfSha256(std::string_view secret, std::string_view labelAndSeed, int length,
                               ByteString& out);
[[nodiscard]] int TlsPrfSha384(std::string_view secret, std::string_view labelAndSeed, int length,
                               ByteString& out);
