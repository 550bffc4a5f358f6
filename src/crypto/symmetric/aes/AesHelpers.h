// AES in one call, for archives and for keys that need no Cipher. Keys have 128, 192 or 256 bits,
// and all work is done in place.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "crypto/symmetric/aes/Gcm.h"

// Full-block CFB; the last block may be partial.
void AesCfbEncryptInPlace(std::uint8_t* buffer, std::size_t length, const std::uint8_t* key,
                          int keyBits, const std::uint8_t* iv);
void AesCfbDecryptInPlace(std::uint8_t* buffer, std::size_t length, const std::uint8_t* key,
                          int keyBits, const std::uint8_t* iv);

// ECB with PKCS#7 padding. Encrypting adds 1 to 16 bytes, for which the buffer must have room.
void AesEcbEncryptPadded(std::uint8_t* buffer, std::size_t& length, const std::uint8_t* key,
                         int keyBits);
// A last byte that cannot be padding leaves the length.
void AesEcbDecryptPadded(std::uint8_t* buffer, std::size_t& length, const std::uint8_t* key,
                         int keyBits);

void AesDecryptBlock(std::uint8_t* block, const std::uint8_t* key, int keyBits);

// A whole message under the key that the object has. In and out may be the same.
struct GcmMessage {
    std::string_view iv;
    std::string_view additionalData;
    const std::uint8_t* in;
    std::uint8_t* out;
    std::size_t length;
};
[[nodiscard]] int GcmEncryptOneShot(Gcm& gcm, const GcmMessage& message, std::uint8_t* tag,
                                    int tagLength);
// 1000 for a wrong tag, and then the output is all zeros.
[[nodiscard]] int GcmDecryptOneShot(Gcm& gcm, const GcmMessage& message, const std::uint8_t* tag,
                                    int tagLength);
