// RFC 4757, without its export variant.
#include "auth/AuthText.h"
#include "auth/NtlmResponses.h"
#include "auth/kerberos/EncryptionProfile.h"
#include "crypto/publickey/Wiped.h"
#include "crypto/symmetric/hash/HashObject.h"
#include "crypto/symmetric/stream/Rc4.h"
#include "runtime/ByteOrder.h"

namespace {

constexpr int kMacLength = 16;

int Rc4HmacStringToKey(const KeyPassword& password, int, ByteString& key) {
    return NtlmNtHash(password.text, password.codePage, key);
}

int DeriveUsageKey(std::string_view key, KeyUsage usage, ByteString& usageKey) {
    // Both replies of the KDC go by one number here.
    char number[4];
    StoreLittle(number, static_cast<std::uint32_t>(usage == KeyUsage::AsReply ? KeyUsage::TgsReply
                                                                              : usage));
    return KrbHmac("MD5", key, {number, sizeof number}, usageKey);
}

int Crypt(std::string_view usageKey, std::string_view mac, std::string_view in, ByteString& out) {
    SecretString key;
    RETURN_IF_ERROR(KrbHmac("MD5", usageKey, mac, key));
    RETURN_IF_ERROR(out.Assign(in));
    Wiped<Rc4> rc4;
    rc4.SetKey(key.Bytes(), key.Length());
    rc4.Crypt(out.Bytes(), out.Bytes(), in.size());
    return 0;
}

int Rc4HmacEncrypt(std::string_view key, KeyUsage usage, std::string_view data, ByteString& out) {
    SecretString usageKey;
    ByteString mac, encrypted;
    RETURN_IF_ERROR(DeriveUsageKey(key, usage, usageKey));
    RETURN_IF_ERROR(KrbHmac("MD5", usageKey.View(), data, mac));
    RETURN_IF_ERROR(Crypt(usageKey.View(), mac.View(), data, encrypted));
    return JoinParts({mac.View(), encrypted.View()}, out);
}

int Rc4HmacDecrypt(std::string_view key, KeyUsage usage, std::string_view in, ByteString& data) {
    const std::string_view received = in.substr(0, kMacLength);
    SecretString usageKey;
    ByteString mac;
    RETURN_IF_ERROR(DeriveUsageKey(key, usage, usageKey));
    RETURN_IF_ERROR(Crypt(usageKey.View(), received, in.substr(kMacLength), data));
    RETURN_IF_ERROR(KrbHmac("MD5", usageKey.View(), data.View(), mac));
    return KrbCompareMacs(mac.View(), received);
}

int Md5Checksum(std::string_view, KeyUsage, std::string_view data, ByteString& out) {
    return Md5Digest(out, data.data(), std::ssize(data));
}

}  // namespace

constinit const EncryptionProfile kRc4HmacProfile{
    8, kMacLength, Rc4HmacStringToKey, Rc4HmacEncrypt, Rc4HmacDecrypt, Md5Checksum};
