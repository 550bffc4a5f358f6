// ChaCha20 (RFC 8439), also with the older nonce of 8 bytes.
#pragma once

#include <cstddef>
#include <cstdint>

#include "crypto/symmetric/stream/KeystreamBlock.h"

class ChaCha20 {
public:
    // 3001 unless the key has 32 bytes; 3000 unless the nonce has 8 or 12. The keystream starts at
    // block `first` with the long nonce; with the short one, `first` is the high word of the block
    // number and `second` the low one.
    [[nodiscard]] int SetKey(const std::uint8_t* key, int keyLength, const std::uint8_t* nonce,
                             int nonceLength, std::uint32_t first = 0, std::uint32_t second = 0);
    // Encrypts and decrypts; in and out may be the same. Pieces of a message may have any length.
    void Crypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length);

private:
    std::uint32_t state_[16];
    KeystreamBlock rest_;
};

// Whole blocks of 64 bytes, in all forms; cpu.h chooses one. Word 12 of the state counts them and
// never carries into word 13.
void ChaCha20Blocks(std::uint32_t* state, const std::uint8_t* in, std::uint8_t* out,
                    std::size_t count);
#if defined(__x86_64__)
void ChaCha20BlocksAvx2(std::uint32_t* state, const std::uint8_t* in, std::uint8_t* out,
                        std::size_t count);
void ChaCha20BlocksAvx512(std::uint32_t* state, const std::uint8_t* in, std::uint8_t* out,
                          std::size_t count);
#endif
