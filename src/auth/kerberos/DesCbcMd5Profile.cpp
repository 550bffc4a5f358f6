// RFC 3961, section 6.2.1.
#include <algorithm>

#include <zlib.h>

#include "auth/AuthText.h"
#include "auth/NtlmResponses.h"
#include "auth/kerberos/EncryptionProfile.h"
#include "crypto/symmetric/hash/HashObject.h"
#include "runtime/ByteOrder.h"

namespace {

constexpr int kBlock = 8;  // also the confounder, behind which the checksum lies
constexpr int kMd5Length = 16;

// The weak and the semi-weak keys (FIPS 74).
constexpr std::uint64_t kWeakKeys[] = {
    0x0101010101010101, 0xFEFEFEFEFEFEFEFE, 0x1F1F1F1F0E0E0E0E, 0xE0E0E0E0F1F1F1F1,
    0x01FE01FE01FE01FE, 0xFE01FE01FE01FE01, 0x1FE01FE00EF10EF1, 0xE01FE01FF10EF10E,
    0x01E001E001F101F1, 0xE001E001F101F101, 0x1FFE1FFE0EFE0EFE, 0xFE1FFE1FFE0EFE0E,
    0x011F011F010E010E, 0x1F011F010E010E01, 0xE0FEE0FEF1FEF1FE, 0xFEE0FEE0FEF1FEF1,
};

std::uint64_t ReverseBits(std::uint64_t bits) {
    std::uint64_t reversed = 0;
    for (int i = 0; i < 64; i++, bits >>= 1) {
        reversed = reversed << 1 | (bits & 1);
    }
    return reversed;
}

// Seven bits of each byte count; the eighth is left for the parity.
std::uint64_t DesFanFold(std::string_view blocks) {
    std::uint64_t sum = 0;
    for (std::size_t i = 0; i < blocks.size() / kBlock; i++) {
        const auto block = LoadBig<std::uint64_t>(blocks.data() + i * kBlock);
        sum ^= i % 2 == 0 ? block << 1 : ReverseBits(block);
    }
    return sum;
}

// With odd parity, and never a weak one.
int MakeKey(std::uint64_t bits, ByteString& key) {
    RETURN_IF_ERROR(key.SetLength(kBlock));
    StoreBig(key.Data(), bits);
    std::transform(key.Bytes(), key.Bytes() + kBlock, key.Bytes(), WithOddParity);
    if (std::ranges::count(kWeakKeys, LoadBig<std::uint64_t>(key.Data())) != 0) {
        key.Bytes()[kBlock - 1] ^= 0xF0;
    }
    return 0;
}

int DesStringToKey(const KeyPassword& password, int, ByteString& key) {
    constexpr char kZeros[kBlock] = {};
    const std::size_t length = password.text.size() + password.salt.size();
    SecretString blocks, chained;
    RETURN_IF_ERROR(JoinParts(
        {password.text, password.salt, {kZeros, (kBlock - length % kBlock) % kBlock}}, blocks));
    if (blocks.IsEmpty()) {
        return kBadArgument;
    }
    RETURN_IF_ERROR(MakeKey(DesFanFold(blocks.View()), key));
    RETURN_IF_ERROR(KrbCipher(CipherId::Des, CipherMode::Cbc, CipherDirection::Encrypt, key.View(),
                              blocks.View(), chained, key.View()));
    return MakeKey(LoadBig<std::uint64_t>(chained.Data() + chained.Length() - kBlock), key);
}

// Over the message with zeros in the checksum's place.
int Digest(std::string_view confounder, std::string_view rest, ByteString& digest) {
    constexpr char kZeros[kMd5Length] = {};
    SecretString message;
    RETURN_IF_ERROR(JoinParts({confounder, {kZeros, kMd5Length}, rest}, message));
    return Md5Digest(digest, message.Data(), message.Length());
}

int DesCbcMd5Encrypt(std::string_view key, KeyUsage, std::string_view data, ByteString& out) {
    const int count = kBlock - static_cast<int>(data.size() % kBlock);
    const std::string padding(count, static_cast<char>(count % kBlock));
    const std::string_view confounder = data.substr(0, kBlock);
    SecretString rest, digest, message;
    RETURN_IF_ERROR(JoinParts({data.substr(kBlock), padding}, rest));
    RETURN_IF_ERROR(Digest(confounder, rest.View(), digest));
    RETURN_IF_ERROR(JoinParts({confounder, digest.View(), rest.View()}, message));
    return KrbCipher(CipherId::Des, CipherMode::Cbc, CipherDirection::Encrypt, key, message.View(),
                     out);
}

int DesCbcMd5Decrypt(std::string_view key, KeyUsage, std::string_view in, ByteString& data) {
    SecretString message, digest;
    RETURN_IF_ERROR(
        KrbCipher(CipherId::Des, CipherMode::Cbc, CipherDirection::Decrypt, key, in, message));
    const std::string_view confounder = message.View().substr(0, kBlock);
    const std::string_view rest = message.View().substr(kBlock + kMd5Length);
    RETURN_IF_ERROR(Digest(confounder, rest, digest));
    RETURN_IF_ERROR(KrbCompareMacs(digest.View(), message.View().substr(kBlock, kMd5Length)));
    return JoinParts({confounder, rest}, data);
}

// Kerberos leaves out the two inversions of the usual CRC.
int KrbCrc32(std::string_view, KeyUsage, std::string_view data, ByteString& out) {
    const uLong crc = crc32_z(0xFFFFFFFF, reinterpret_cast<const Bytef*>(data.data()), data.size());
    RETURN_IF_ERROR(out.SetLength(4));
    StoreLittle(out.Data(), ~static_cast<std::uint32_t>(crc));
    return 0;
}

}  // namespace

constinit const EncryptionProfile kDesCbcMd5Profile{
    kBlock, kMd5Length, DesStringToKey, DesCbcMd5Encrypt, DesCbcMd5Decrypt, KrbCrc32};
