// Salsa20, and XSalsa20 with its nonce of 24 bytes.
#pragma once

#include <cstddef>
#include <cstdint>

#include "crypto/symmetric/stream/KeystreamBlock.h"

class Salsa20 {
public:
    enum class Nonce { Plain, Extended };

    // 3002 unless there are 8, 12 or 20 rounds; 3001 for a key and 3000 for a nonce of the wrong
    // length. The plain form takes 16 or 32 bytes of key and 8 of nonce, the extended 32 and 24.
    [[nodiscard]] int Init(const std::uint8_t* key, int keyLength, const std::uint8_t* nonce,
                           int nonceLength, Nonce form = Nonce::Extended, int rounds = 20,
                           std::uint64_t firstBlock = 0);
    // Encrypts and decrypts; in and out may be the same. Pieces of a message may have any length.
    void Crypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length);

private:
    void SetState(const std::uint8_t* key, int keyLength, const std::uint8_t* input);
    void ExtendNonce(const std::uint8_t* key, const std::uint8_t* nonce);
    void CryptBlocks(const std::uint8_t* in, std::uint8_t* out, std::size_t count);

    std::uint32_t state_[16];
    KeystreamBlock rest_;
    int rounds_;
};
