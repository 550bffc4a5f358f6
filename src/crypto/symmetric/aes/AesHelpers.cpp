/*
 * Encrypts and decrypts buffers with an AES schedule that is built for one call and wiped at its
 * end, and takes a whole GCM message through an object that already has its key. The CFB and ECB
 * functions hand the raw key to a TemporaryAes and overwrite the buffer. The GCM functions call
 * Start, then Encrypt or Decrypt, then Finish, the order that Gcm demands, and stop at the first
 * error.
 */
#include "crypto/symmetric/aes/AesHelpers.h"

#include <strings.h>

#include <algorithm>
#include <cstring>

#include "crypto/symmetric/ByteHelpers.h"
#include "crypto/symmetric/ConstantTime.h"
#include "crypto/symmetric/cipher/CipherErrors.h"
#include "runtime/Errors.h"

namespace {

// A schedule that does not outlive the call.
struct TemporaryAes : Aes {
    TemporaryAes(const std::uint8_t* key, int keyBits, KeySchedule schedule) {
        SetKey(key, keyBits / 8, schedule);
    }
    // A plain memset just before the object dies could be dropped as a dead store; explicit_bzero
    // is not.
    ~TemporaryAes() { explicit_bzero(this, sizeof *this); }
};

// CFB encrypts the previous ciphertext block to get the keystream, so both directions need the
// forward schedule.
template <bool kEncrypting>
void CryptCfb(std::uint8_t* buffer, std::size_t length, const std::uint8_t* key, int keyBits,
              const std::uint8_t* iv) {
    const TemporaryAes aes(key, keyBits, KeySchedule::Forward);
    std::uint8_t last[16], keystream[16];
    std::memcpy(last, iv, 16);
    for (std::size_t done = 0; done < length; done += 16) {
        const std::size_t count = std::min(length - done, std::size_t{16});
        aes.EncryptBlocks(last, keystream, 1);
        // The next keystream comes from ciphertext, which the XOR below overwrites when decrypting
        // and produces when encrypting; hence one copy before it and one after.
        if (!kEncrypting) {
            std::memcpy(last, buffer + done, count);
        }
        XorBytes(buffer + done, keystream, count);
        if (kEncrypting) {
            std::memcpy(last, buffer + done, count);
        }
    }
    explicit_bzero(keystream, sizeof keystream);
}

// The plaintext is in message.out before the tag is compared, so the caller must clear it on
// failure.
int DecryptAndCheck(Gcm& gcm, const GcmMessage& message, const std::uint8_t* tag, int tagLength) {
    RETURN_IF_ERROR(gcm.Start(message.iv, message.additionalData));
    RETURN_IF_ERROR(gcm.Decrypt(message.in, message.out, message.length));
    std::uint8_t computed[Gcm::kTagLength];
    RETURN_IF_ERROR(gcm.Finish(computed));
    // A length outside 1 to 16 counts as a wrong tag, and the comparison never reads past
    // `computed`.
    const bool matches = tagLength >= 1 && tagLength <= Gcm::kTagLength &&
                         EqualConstantTime(tag, computed, static_cast<std::size_t>(tagLength));
    explicit_bzero(computed, sizeof computed);
    return matches ? 0 : kGcmTagWrong;
}

}  // namespace

void AesCfbEncryptInPlace(std::uint8_t* buffer, std::size_t length, const std::uint8_t* key,
                          int keyBits, const std::uint8_t* iv) {
    CryptCfb<true>(buffer, length, key, keyBits, iv);
}

void AesCfbDecryptInPlace(std::uint8_t* buffer, std::size_t length, const std::uint8_t* key,
                          int keyBits, const std::uint8_t* iv) {
    CryptCfb<false>(buffer, length, key, keyBits, iv);
}

void AesEcbEncryptPadded(std::uint8_t* buffer, std::size_t& length, const std::uint8_t* key,
                         int keyBits) {
    // A length of 20 gets 12 bytes of value 12; a length of 32 gets 16 more, so there is always
    // padding to take off.
    const std::size_t count = 16 - length % 16;
    std::fill_n(buffer + length, count, static_cast<std::uint8_t>(count));
    length += count;
    TemporaryAes(key, keyBits, KeySchedule::Forward).EncryptBlocks(buffer, buffer, length / 16);
}

void AesEcbDecryptPadded(std::uint8_t* buffer, std::size_t& length, const std::uint8_t* key,
                         int keyBits) {
    TemporaryAes(key, keyBits, KeySchedule::Inverse).DecryptBlocks(buffer, buffer, length / 16);
    // With 32 bytes, a last byte of 5 leaves 27, while 0 or 17 leaves 32. An empty buffer is not
    // read.
    const std::size_t count = length > 0 ? buffer[length - 1] : 0;
    if (count <= 16 && count <= length) {
        length -= count;
    }
}

void AesDecryptBlock(std::uint8_t* block, const std::uint8_t* key, int keyBits) {
    TemporaryAes(key, keyBits, KeySchedule::Inverse).DecryptBlocks(block, block, 1);
}

int GcmEncryptOneShot(Gcm& gcm, const GcmMessage& message, std::uint8_t* tag, int tagLength) {
    RETURN_IF_ERROR(gcm.Start(message.iv, message.additionalData));
    RETURN_IF_ERROR(gcm.Encrypt(message.in, message.out, message.length));
    std::uint8_t computed[Gcm::kTagLength];
    RETURN_IF_ERROR(gcm.Finish(computed));
    // A shorter tag is the first bytes of the full one.
    std::copy_n(computed, std::clamp(tagLength, 0, Gcm::kTagLength), tag);
    return 0;
}

int GcmDecryptOneShot(Gcm& gcm, const GcmMessage& message, const std::uint8_t* tag, int tagLength) {
    const int code = DecryptAndCheck(gcm, message, tag, tagLength);
    // Any error clears the output, not only a wrong tag. When in and out are the same, the
    // ciphertext is gone too.
    if (code != 0) {
        std::fill_n(message.out, message.length, std::uint8_t{0});
    }
    return code;
}
