// RFC 3962, on the simplified profile of RFC 3961.
#include <array>
#include <numeric>
#include <string>

#include "auth/kerberos/EncryptionProfile.h"
#include "crypto/symmetric/kdf/PasswordKdf.h"
#include "runtime/ByteOrder.h"

namespace {

constexpr int kBlock = 16;
constexpr int kMacLength = 12;
constexpr std::uint32_t kDefaultIterations = 4096;
constexpr std::uint32_t kMaxIterations = 1'000'000;  // the KDC chooses, and we block meanwhile

enum class KeyPurpose : std::uint8_t { Checksum = 0x99, Encryption = 0xAA, Integrity = 0x55 };

// Copies of the input, each rotated 13 bits further to the right, are cut into blocks, and these
// are added with an end-around carry.
std::array<char, kBlock> KrbNFold(std::string_view input) {
    const int bits = 8 * static_cast<int>(input.size());
    std::array<unsigned, kBlock> sums{};
    for (int at = 0; at < std::lcm(8 * kBlock, bits); at++) {
        const int source = (at + bits - 13 * (at / bits) % bits) % bits;
        const unsigned bit = input[source / 8] >> (7 - source % 8) & 1;
        sums[at / 8 % kBlock] += bit << (7 - at % 8);
    }
    unsigned carry = 0;
    do {
        for (int i = kBlock - 1; i >= 0; i--) {
            sums[i] += carry;
            carry = sums[i] >> 8;
            sums[i] &= 0xFF;
        }
    } while (carry != 0);
    std::array<char, kBlock> folded;
    std::copy(sums.begin(), sums.end(), folded.begin());
    return folded;
}

// Each block is the encryption of the one before, which CBC does for the constant and zeros.
int KrbDeriveRandom(std::string_view baseKey, std::string_view constant, ByteString& key) {
    std::string blocks(KrbNFold(constant).data(), kBlock);
    blocks.resize(baseKey.size());
    return KrbCipher(CipherId::Aes, CipherMode::Cbc, CipherDirection::Encrypt, baseKey, blocks,
                     key);
}

int AesDeriveKey(std::string_view baseKey, KeyUsage usage, KeyPurpose purpose, ByteString& key) {
    char constant[5];
    StoreBig(constant, static_cast<std::uint32_t>(usage));
    constant[4] = static_cast<char>(purpose);
    return KrbDeriveRandom(baseKey, {constant, sizeof constant}, key);
}

int AesStringToKey(const KeyPassword& password, int keyLength, ByteString& key) {
    std::uint32_t iterations = kDefaultIterations;
    if (!password.parameters.empty()) {
        char count[4] = {};
        password.parameters.copy(count, sizeof count);
        iterations = LoadBig<std::uint32_t>(count);
    }
    if (iterations < 1 || iterations > kMaxIterations) {
        return kUnsupportedEncType.code;
    }
    SecretString stretched;
    RETURN_IF_ERROR(Pbkdf2Sha1(password.text, password.salt, static_cast<int>(iterations),
                               keyLength, stretched));
    return KrbDeriveRandom(stretched.View(), "kerberos", key);
}

int Mac(std::string_view baseKey, KeyUsage usage, KeyPurpose purpose, std::string_view data,
        ByteString& mac) {
    SecretString key;
    RETURN_IF_ERROR(AesDeriveKey(baseKey, usage, purpose, key));
    RETURN_IF_ERROR(KrbHmac("SHA1", key.View(), data, mac));
    return mac.SetLength(kMacLength);
}

int Crypt(std::string_view baseKey, KeyUsage usage, CipherDirection direction, std::string_view in,
          ByteString& out) {
    SecretString key;
    RETURN_IF_ERROR(AesDeriveKey(baseKey, usage, KeyPurpose::Encryption, key));
    const CipherMode mode = in.size() == kBlock ? CipherMode::Cbc : CipherMode::CbcCts;
    return KrbCipher(CipherId::Aes, mode, direction, key.View(), in, out);
}

int AesCtsEncrypt(std::string_view key, KeyUsage usage, std::string_view data, ByteString& out) {
    ByteString mac;
    RETURN_IF_ERROR(Mac(key, usage, KeyPurpose::Integrity, data, mac));
    RETURN_IF_ERROR(Crypt(key, usage, CipherDirection::Encrypt, data, out));
    return out.AppendString(mac);
}

int AesCtsDecrypt(std::string_view key, KeyUsage usage, std::string_view in, ByteString& data) {
    const std::size_t length = in.size() - kMacLength;
    ByteString mac;
    RETURN_IF_ERROR(Crypt(key, usage, CipherDirection::Decrypt, in.substr(0, length), data));
    RETURN_IF_ERROR(Mac(key, usage, KeyPurpose::Integrity, data.View(), mac));
    return KrbCompareMacs(mac.View(), in.substr(length));
}

int AesChecksum(std::string_view key, KeyUsage usage, std::string_view data, ByteString& out) {
    return Mac(key, usage, KeyPurpose::Checksum, data, out);
}

}  // namespace

constinit const EncryptionProfile kAesCtsProfile{kBlock,        kMacLength,    AesStringToKey,
                                                 AesCtsEncrypt, AesCtsDecrypt, AesChecksum};
