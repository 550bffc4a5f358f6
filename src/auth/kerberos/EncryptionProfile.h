// What one encryption type is made of. EncryptionTypes.cpp checks the lengths, adds and removes the
// confounder, and does all else that the types share.
#pragma once

#include "auth/kerberos/EncryptionTypes.h"
#include "crypto/symmetric/cipher/Cipher.h"

struct EncryptionProfile {
    int confounderLength;
    int macLength;
    int (*stringToKey)(const KeyPassword& password, int keyLength, ByteString& key);
    // The data begin with the confounder.
    int (*encrypt)(std::string_view key, KeyUsage usage, std::string_view data, ByteString& out);
    int (*decrypt)(std::string_view key, KeyUsage usage, std::string_view in, ByteString& data);
    int (*checksum)(std::string_view key, KeyUsage usage, std::string_view data, ByteString& out);
};

extern const EncryptionProfile kDesCbcMd5Profile;
extern const EncryptionProfile kRc4HmacProfile;
extern const EncryptionProfile kAesCtsProfile;

enum class CipherDirection { Encrypt, Decrypt };

// A whole message without padding; the IV is zero when none is given. `out` is replaced.
[[nodiscard]] int KrbCipher(CipherId algorithm, CipherMode mode, CipherDirection direction,
                            std::string_view key, std::string_view in, ByteString& out,
                            std::string_view iv = {});
[[nodiscard]] int KrbHmac(std::string_view hashName, std::string_view key, std::string_view data,
                          ByteString& mac);
// 953 unless they are the same.
[[nodiscard]] int KrbCompareMacs(std::string_view computed, std::string_view received);
