// Public keys of SSH: the blob of the protocol, the line of OpenSSH and the file of RFC 4716.
// Writers replace `out`. Readers answer 280 for anything but a whole key of a known type.
#pragma once

#include <optional>
#include <string_view>

#include "crypto/publickey/KeyMaterial.h"

// For the bytes of peers: nothing but the blob is tried.
[[nodiscard]] int ReadSshKeyBlob(std::string_view blob, KeyMaterial& key);
// 280 without a key, 1424 for a curve that SSH doesn't sign with.
[[nodiscard]] int WriteSshKeyBlob(const KeyMaterial& key, ByteString& out);

// A blob or an OpenSSH line. The comment is not kept.
[[nodiscard]] int ReadSshPublicKey(std::string_view bytes, KeyMaterial& key);

enum class SshPublicKeyForm { OpenSshLine, Ssh2File };
// The line length is that of the file, in which even an empty comment brings an empty line.
[[nodiscard]] int WriteSshPublicKey(const KeyMaterial& key, SshPublicKeyForm form, int lineLength,
                                    std::optional<std::string_view> comment, ByteString& out);

// The digest of the blob, as "0a:1b:...". Empty without a key, and for other hash names than "MD5",
// "SHA1" and "SHA256"; 280 for a curve that SSH doesn't sign with.
[[nodiscard]] int SshFingerprint(const KeyMaterial& key, ByteString& out,
                                 std::string_view hashName);
// The same of any bytes, with any hash.
[[nodiscard]] int SshBlobFingerprint(std::string_view blob, ByteString& out,
                                     std::string_view hashName);
