// The derivation that protects private keys in OpenSSH's own format.
#pragma once

#include <string_view>

#include "runtime/ByteString.h"

// Derives a key of 32 bytes and an IV of 16. A file names its derivation: for any other name than
// "bcrypt" nothing happens, and the key is not encrypted. The file also chooses the rounds, which
// may take long: 2001 below 1 and above 65,536.
[[nodiscard]] int BcryptPbkdf(std::string_view passphrase, std::string_view kdfName,
                              std::string_view salt, std::uint32_t rounds, ByteString& key,
                              ByteString& iv);
