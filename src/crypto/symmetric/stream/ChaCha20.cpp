/*
 * Turns a key, a nonce and a starting block number into a keystream and XORs it into data. SetKey
 * lays out the 16 words of state and must come before Crypt. Crypt leaves split blocks to rest_
 * and hands whole ones to the kernel chosen for the processor, which also advances the counter in
 * the state. ChaCha20Blocks is the portable kernel.
 */
#include "crypto/symmetric/stream/ChaCha20.h"

#include <strings.h>

#include <bit>
#include <cstring>

#include "crypto/symmetric/cipher/CipherErrors.h"
#include "crypto/symmetric/cpu.h"
#include "runtime/ByteOrder.h"

int ChaCha20::SetKey(const std::uint8_t* key, int keyLength, const std::uint8_t* nonce,
                     int nonceLength, std::uint32_t first, std::uint32_t second) {
    if (keyLength != 32) {
        return kStreamKeyLength;
    }
    if (nonceLength != 8 && nonceLength != 12) {
        return kStreamNonceLength;
    }
    static constexpr char kConstant[] = "expand 32-byte k";
    for (int i = 0; i < 4; i++) {
        state_[i] = LoadLittle<std::uint32_t>(kConstant + 4 * i);
    }
    for (int i = 0; i < 8; i++) {
        state_[4 + i] = LoadLittle<std::uint32_t>(key + 4 * i);
    }
    state_[12] = nonceLength == 12 ? first : second;
    // A nonce of 12 bytes fills words 13 to 15 and so overwrites this one; a nonce of 8 fills only
    // 14 and 15 and leaves `first` as the high counter word.
    state_[13] = first;
    for (int i = 0; i < nonceLength / 4; i++) {
        state_[16 - nonceLength / 4 + i] = LoadLittle<std::uint32_t>(nonce + 4 * i);
    }
    // Drops keystream left from an earlier key or nonce, which would otherwise encrypt the start
    // of the new message.
    rest_ = KeystreamBlock();
    return 0;
}

void ChaCha20::Crypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length) {
    rest_.Crypt(in, out, length,
                [this](const std::uint8_t* from, std::uint8_t* to, std::size_t count) {
                    Kernels().chaCha20Blocks(state_, from, to, count);
                });
}

namespace {

inline void QuarterRound(std::uint32_t* x, int a, int b, int c, int d) {
    x[a] += x[b];
    x[d] = std::rotl(x[d] ^ x[a], 16);
    x[c] += x[d];
    x[b] = std::rotl(x[b] ^ x[c], 12);
    x[a] += x[b];
    x[d] = std::rotl(x[d] ^ x[a], 8);
    x[c] += x[d];
    x[b] = std::rotl(x[b] ^ x[c], 7);
}

}  // namespace

void ChaCha20Blocks(std::uint32_t* state, const std::uint8_t* in, std::uint8_t* out,
                    std::size_t count) {
    std::uint32_t x[16];
    for (; count > 0; count--, in += 64, out += 64) {
        std::memcpy(x, state, sizeof x);
        for (int i = 0; i < 10; i++) {
            for (int column = 0; column < 4; column++) {
                QuarterRound(x, column, 4 + column, 8 + column, 12 + column);
            }
            for (int column = 0; column < 4; column++) {
                // The same step on the diagonals: column 1 mixes words 1, 6, 11 and 12. Ten passes
                // of both kinds make the 20 rounds.
                QuarterRound(x, column, 4 + ((column + 1) & 3), 8 + ((column + 2) & 3),
                             12 + ((column + 3) & 3));
            }
        }
        for (int i = 0; i < 16; i++) {
            // Adding the starting state keeps the rounds from being run backwards. Each word is
            // read before it is written, so in and out may be the same.
            StoreLittle(out + 4 * i, LoadLittle<std::uint32_t>(in + 4 * i) ^ (x[i] + state[i]));
        }
        state[12]++;
    }
    explicit_bzero(x, sizeof x);
}
