#include "auth/kerberos/EncryptionTypes.h"

#include "auth/AuthText.h"
#include "auth/kerberos/EncryptionProfile.h"
#include "crypto/symmetric/ConstantTime.h"
#include "crypto/symmetric/Random.h"
#include "crypto/symmetric/hash/HmacObject.h"
#include "runtime/text/TextHelpers.h"

namespace {

struct TypeRow {
    int type;
    const char* name;
    int keyLength;
    int checksumType;
    const EncryptionProfile& profile;
};

constexpr TypeRow kTypes[] = {
    {EncType::kDesCbcMd5, "des-cbc-md5", 8, 1, kDesCbcMd5Profile},
    {EncType::kRc4Hmac, "rc4-hmac", 16, 7, kRc4HmacProfile},
    {EncType::kAes128, "aes128-cts-hmac-sha1-96", 16, 15, kAesCtsProfile},
    {EncType::kAes256, "aes256-cts-hmac-sha1-96", 32, 16, kAesCtsProfile},
};

const TypeRow* FindType(int type) {
    for (const TypeRow& row : kTypes) {
        if (row.type == type) {
            return &row;
        }
    }
    return nullptr;
}

const TypeRow* FindTypeOf(const KerberosKey& key) {
    const TypeRow* const row = FindType(key.type);
    return row != nullptr && row->keyLength == key.bytes.Length() ? row : nullptr;
}

}  // namespace

const char* EncTypeName(int type) {
    const TypeRow* const row = FindType(type);
    return row == nullptr ? "Unknown" : row->name;
}

int EncTypeFromName(std::string_view name) {
    for (const TypeRow& row : kTypes) {
        if (EqualsNoCase(name, row.name)) {
            return row.type;
        }
    }
    return EncType::kNone;
}

int KrbStringToKey(const KeyPassword& password, KerberosKey& key) {
    const TypeRow* const row = FindType(key.type);
    return row == nullptr ? kUnsupportedEncType.code
                          : row->profile.stringToKey(password, row->keyLength, key.bytes);
}

int KrbRandomKey(KerberosKey& key) {
    const TypeRow* const row = FindType(key.type);
    return row == nullptr ? kUnsupportedEncType.code : RandomBytes(row->keyLength, key.bytes);
}

int KrbEncrypt(const KerberosKey& key, KeyUsage usage, std::string_view plain,
               ByteString& cipherText) {
    const TypeRow* const row = FindTypeOf(key);
    if (row == nullptr) {
        return kUnsupportedEncType.code;
    }
    SecretString confounder, data;
    RETURN_IF_ERROR(RandomBytes(row->profile.confounderLength, confounder));
    RETURN_IF_ERROR(JoinParts({confounder.View(), plain}, data));
    return row->profile.encrypt(key.bytes.View(), usage, data.View(), cipherText);
}

int KrbDecrypt(const KerberosKey& key, KeyUsage usage, std::string_view cipherText,
               ByteString& plain) {
    const TypeRow* const row = FindTypeOf(key);
    if (row == nullptr) {
        return kUnsupportedEncType.code;
    }
    const EncryptionProfile& profile = row->profile;
    if (std::ssize(cipherText) < profile.confounderLength + profile.macLength) {
        return kIntegrityError.code;
    }
    SecretString data;
    RETURN_IF_ERROR(profile.decrypt(key.bytes.View(), usage, cipherText, data));
    return plain.Assign(data.View().substr(profile.confounderLength));
}

int KrbChecksum(const KerberosKey& key, KeyUsage usage, std::string_view data, int& checksumType,
                ByteString& checksum) {
    const TypeRow* const row = FindTypeOf(key);
    if (row == nullptr) {
        return kUnsupportedEncType.code;
    }
    checksumType = row->checksumType;
    return row->profile.checksum(key.bytes.View(), usage, data, checksum);
}

int KrbCipher(CipherId algorithm, CipherMode mode, CipherDirection direction, std::string_view key,
              std::string_view in, ByteString& out, std::string_view iv) {
    static constexpr char kZeros[16] = {};
    Cipher cipher;
    RETURN_IF_ERROR(cipher.SetAlgorithm(algorithm));
    cipher.mode = mode;
    cipher.padding = CipherPadding::None;
    RETURN_IF_ERROR(cipher.SetKey(key.data(), static_cast<int>(key.size())));
    RETURN_IF_ERROR(cipher.SetIv(iv.empty() ? kZeros : iv.data(), cipher.BlockBits() / 8));
    RETURN_IF_ERROR(direction == CipherDirection::Encrypt ? cipher.InitEncrypt()
                                                          : cipher.InitDecrypt());
    out.Wipe();
    RETURN_IF_ERROR(out.Reserve(std::ssize(in)));
    return cipher.Transform(in.data(), static_cast<int>(in.size()), out);
}

int KrbHmac(std::string_view hashName, std::string_view key, std::string_view data,
            ByteString& mac) {
    HmacObject hmac;
    hmac.Init(FindHashAlgorithmId(hashName), key.data(), std::ssize(key));
    return hmac.Compute(data.data(), std::ssize(data), mac);
}

int KrbCompareMacs(std::string_view computed, std::string_view received) {
    return computed.size() == received.size() &&
                   EqualConstantTime(computed.data(), received.data(), computed.size())
               ? 0
               : kIntegrityError.code;
}
