// The body of an "SSH2 ENCRYPTED PRIVATE KEY" block, which despite its name may be plain.
#pragma once

#include <string_view>

#include "crypto/publickey/KeyMaterial.h"
#include "pki/keyfiles/KeyFilePassword.h"

// Takes the bytes or their base64. 280, or the code of the decryption. What follows from the parts
// in the file is not computed.
[[nodiscard]] int ReadSsh2PrivateKey(KeyMaterial& key, std::string_view body,
                                     KeyFilePassword& password);
