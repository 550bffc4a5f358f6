// RSA and DSA private keys as the little-endian PRIVATEKEYBLOB that key containers import.
#pragma once

#include <string_view>

#include "crypto/publickey/KeyMaterial.h"

// Appends the blob, or nothing for a key of another kind. Missing parts become zeros. 1424 for a
// part that is longer than its field.
[[nodiscard]] int WritePrivateKeyBlob(const KeyMaterial& key, SecretString& out);

// Appends the low `width` bytes of a big-endian number. A shorter one is filled up when `pad` says
// so.
[[nodiscard]] int AppendLittleEndian(ByteString& out, std::string_view number, int width, bool pad);
