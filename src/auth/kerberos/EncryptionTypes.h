// The four encryption types of our Kerberos client (RFC 3961, 3962 and 4757).
// Operations answer 954 for another type, or for a key of another length than the type's.
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/SecretString.h"

inline constexpr Failure kIntegrityError{953, "Integrity check error."};
inline constexpr Failure kUnsupportedEncType{954, "Unsupported encryption type."};

namespace EncType {
inline constexpr int kNone = -1, kDesCbcMd5 = 3, kAes128 = 17, kAes256 = 18, kRc4Hmac = 23;
}

// "Unknown", and EncType::kNone, for what is not among the four. Names match in any case.
const char* EncTypeName(int type);
int EncTypeFromName(std::string_view name);

// RFC 4120, section 7.5.1.
enum class KeyUsage : std::uint32_t {
    Timestamp = 1,
    AsReply = 3,
    TgsRequestChecksum = 6,
    TgsAuthenticator = 7,
    TgsReply = 8,
    ServiceAuthenticator = 11,
};

struct KerberosKey {
    int type = EncType::kNone;
    SecretString bytes;
};

struct KeyPassword {
    std::string_view text;
    std::string_view salt;
    std::string_view parameters{};  // the iteration count of AES: 954 outside 1 to 1,000,000
    std::uint32_t codePage = 0;     // of the text
};

// Both fill the bytes of a key whose type is set.
[[nodiscard]] int KrbStringToKey(const KeyPassword& password, KerberosKey& key);
[[nodiscard]] int KrbRandomKey(KerberosKey& key);

[[nodiscard]] int KrbEncrypt(const KerberosKey& key, KeyUsage usage, std::string_view plain,
                             ByteString& cipherText);
// 953 for a text that was changed or is too short. The padding of DES stays at the end.
[[nodiscard]] int KrbDecrypt(const KerberosKey& key, KeyUsage usage, std::string_view cipherText,
                             ByteString& plain);
[[nodiscard]] int KrbChecksum(const KerberosKey& key, KeyUsage usage, std::string_view data,
                              int& checksumType, ByteString& checksum);
