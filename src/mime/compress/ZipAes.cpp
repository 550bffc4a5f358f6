/*
 * Turns a password and a salt into the keys of an encrypted zip entry, and runs AES over data in
 * counter mode or CBC. The key class cuts its keys out of one derived block, so they can be read
 * only after a derivation that succeeded. Both cipher states need Start first and then carry their
 * position, the counter or the CBC chain, from call to call, so the pieces of a message must come
 * in order.
 */
#include "mime/compress/ZipAes.h"

#include <algorithm>
#include <cstring>
#include <functional>

#include "crypto/symmetric/Random.h"
#include "crypto/symmetric/cipher/CipherErrors.h"
#include "crypto/symmetric/kdf/PasswordKdf.h"

namespace {

constexpr int kIterations = 1000;
constexpr int kVerificationLength = 2;
constexpr std::size_t kBlockLength = 16;

}  // namespace

int ZipAesKeys::SetPassword(std::string_view password, int saltLength, int keyLength) {
    ByteString salt;
    RETURN_IF_ERROR(RandomBytes(saltLength, salt));
    return Derive(password, salt.View(), keyLength);
}

int ZipAesKeys::Derive(std::string_view password, std::string_view salt, int keyLength) {
    if (keyLength != 16 && keyLength != 24 && keyLength != 32) {
        return kCipherKeySize;
    }
    const auto length = static_cast<std::size_t>(keyLength);
    // The iterations are the costly part, so the same password, salt and key length reuse the keys
    // at hand.
    if (length == keyLength_ && salt_.Equals(salt) && password_.Equals(password)) {
        return 0;
    }
    // Zero marks the keys as unusable until every step below has succeeded. No accepted length
    // equals it, so a call after a failure cannot take the shortcut above.
    keyLength_ = 0;
    derived_.Wipe();
    RETURN_IF_ERROR(password_.Replace(password));
    RETURN_IF_ERROR(salt_.Assign(salt));
    // One derivation gives all three parts: for a 32-byte key 66 bytes, of which 0 to 31 are the
    // AES key, 32 to 63 the HMAC key and the last two the password verification.
    RETURN_IF_ERROR(Pbkdf2Sha1(password_.View(), salt_.View(), kIterations,
                               2 * keyLength + kVerificationLength, derived_));
    keyLength_ = length;
    return 0;
}

int AesCtrState::Start(std::string_view key) {
    counter_ = {1};
    // ECB encrypts only the counter block; the XOR in Crypt makes counter mode of it.
    cipher_.mode = CipherMode::Ecb;
    RETURN_IF_ERROR(cipher_.SetKey(key.data(), static_cast<int>(key.size())));
    return cipher_.InitEncrypt();
}

int AesCtrState::Crypt(std::span<char> data) {
    SecretString stream;
    RETURN_IF_ERROR(stream.SetLength(kBlockLength));
    while (!data.empty()) {
        RETURN_IF_ERROR(cipher_.EncryptBlock(counter_.data(), stream.Data(), kBlockLength));
        // Adds one with carry from the lowest byte up: FF 00 becomes 00 01, while 01 becomes 02
        // and ends the loop at once.
        for (std::size_t at = 0; at < counter_.size() && ++counter_[at] == 0; ++at) {
        }
        const std::span<char> block = data.first(std::min(data.size(), kBlockLength));
        std::transform(block.begin(), block.end(), stream.Data(), block.begin(),
                       std::bit_xor<char>());
        data = data.subspan(block.size());
    }
    return 0;
}

int AesCbcState::Start(std::string_view key, std::string_view iv) {
    return cipher_.StartDecrypt(key.data(), static_cast<int>(key.size()), iv.data(),
                                static_cast<int>(iv.size()));
}

int AesCbcState::DecryptBlocks(std::span<char> data, std::size_t& done) {
    constexpr std::size_t kStep = 65536;
    SecretString plain;
    for (done = 0; data.size() - done >= kBlockLength;) {
        auto length = static_cast<int>(std::min(data.size() - done, kStep));
        RETURN_IF_ERROR(plain.SetLength(0));
        RETURN_IF_ERROR(cipher_.Update(data.data() + done, length, plain));
        std::memcpy(data.data() + done, plain.Data(), plain.View().size());
        done += static_cast<std::size_t>(length);
    }
    return 0;
}

int AesCbcState::DecryptBlock(char* block, int& dataBytes) {
    std::size_t done = 0;
    RETURN_IF_ERROR(DecryptBlocks({block, kBlockLength}, done));
    const std::size_t padding = static_cast<std::uint8_t>(block[kBlockLength - 1]);
    // The last byte alone decides: 4 leaves 12 bytes of data, 16 leaves none, and 0 or 17 gives
    // -1.
    dataBytes =
        padding >= 1 && padding <= kBlockLength ? static_cast<int>(kBlockLength - padding) : -1;
    return 0;
}

int AesCbcState::DecryptPadded(std::string_view data, ByteString& output) {
    if (data.empty() || data.size() % kBlockLength != 0) {
        return kCipherDataLength;
    }
    SecretString plain;
    RETURN_IF_ERROR(plain.Assign(data));
    std::size_t done = 0;
    int dataBytes = 0;
    // The check above guarantees at least one block, so the subtraction cannot wrap. For 32 bytes
    // that end in a 5, done is 16 and dataBytes 11, so 27 bytes are appended.
    RETURN_IF_ERROR(DecryptBlocks({plain.Data(), data.size() - kBlockLength}, done));
    RETURN_IF_ERROR(DecryptBlock(plain.Data() + done, dataBytes));
    return dataBytes < 0
               ? kCipherPadding
               : output.Append(plain.View().substr(0, done + static_cast<std::size_t>(dataBytes)));
}
