/*
 * Encrypts and decrypts by XORing data with a keystream made in blocks of 64 bytes from sixteen
 * words of state. Init must succeed first, as it fills the state from the key, the nonce and the
 * block number. Crypt passes its data through rest_, which gets whole blocks from CryptBlocks.
 * Each block moves the counter on, so the pieces of a message must come in order.
 */
#include "crypto/symmetric/stream/Salsa20.h"

#include <strings.h>

#include <bit>
#include <cstring>

#include "crypto/symmetric/cipher/CipherErrors.h"
#include "runtime/ByteOrder.h"

namespace {

inline void QuarterRound(std::uint32_t* x, int a, int b, int c, int d) {
    x[b] ^= std::rotl(x[a] + x[d], 7);
    x[c] ^= std::rotl(x[b] + x[a], 9);
    x[d] ^= std::rotl(x[c] + x[b], 13);
    x[a] ^= std::rotl(x[d] + x[c], 18);
}

void RunRounds(std::uint32_t* x, int rounds) {
    // One pass is two rounds, four calls on columns and then four on rows, so 20 rounds make 10
    // passes.
    for (int round = 0; round < rounds; round += 2) {
        QuarterRound(x, 0, 4, 8, 12);
        QuarterRound(x, 5, 9, 13, 1);
        QuarterRound(x, 10, 14, 2, 6);
        QuarterRound(x, 15, 3, 7, 11);
        QuarterRound(x, 0, 1, 2, 3);
        QuarterRound(x, 5, 6, 7, 4);
        QuarterRound(x, 10, 11, 8, 9);
        QuarterRound(x, 15, 12, 13, 14);
    }
}

}  // namespace

int Salsa20::Init(const std::uint8_t* key, int keyLength, const std::uint8_t* nonce,
                  int nonceLength, Nonce form, int rounds, std::uint64_t firstBlock) {
    const bool extended = form == Nonce::Extended;
    if (rounds != 8 && rounds != 12 && rounds != 20) {
        return kStreamRounds;
    }
    if (keyLength != 32 && (extended || keyLength != 16)) {
        return kStreamKeyLength;
    }
    if (nonceLength != (extended ? 24 : 8)) {
        return kStreamNonceLength;
    }
    // Nothing is stored until the arguments have passed, so a refused call leaves the earlier
    // state as it was.
    rounds_ = rounds;
    rest_ = KeystreamBlock();
    std::uint8_t input[16] = {};  // the nonce and the count of blocks
    if (extended) {
        ExtendNonce(key, nonce);
        for (int i = 0; i < 2; i++) {
            state_[6 + i] = LoadLittle<std::uint32_t>(nonce + 16 + 4 * i);
        }
    } else {
        std::memcpy(input, nonce, 8);
        SetState(key, keyLength, input);
    }
    // This must follow both branches, since SetState fills words 6 to 9 from its input and would
    // overwrite the counter.
    state_[8] = static_cast<std::uint32_t>(firstBlock);
    state_[9] = static_cast<std::uint32_t>(firstBlock >> 32);
    return 0;
}

// A key of 16 bytes serves twice.
void Salsa20::SetState(const std::uint8_t* key, int keyLength, const std::uint8_t* input) {
    const char* constant = keyLength == 32 ? "expand 32-byte k" : "expand 16-byte k";
    for (int i = 0; i < 4; i++) {
        state_[5 * i] = LoadLittle<std::uint32_t>(constant + 4 * i);
        state_[1 + i] = LoadLittle<std::uint32_t>(key + 4 * i);
        state_[6 + i] = LoadLittle<std::uint32_t>(input + 4 * i);
        state_[11 + i] = LoadLittle<std::uint32_t>(key + keyLength - 16 + 4 * i);
    }
}

// HSalsa20 makes a key of its own from the key and the first 16 bytes of the nonce.
void Salsa20::ExtendNonce(const std::uint8_t* key, const std::uint8_t* nonce) {
    SetState(key, 32, nonce);
    // The subkey takes 20 rounds even when rounds_ is 8 or 12, and its words are used without
    // adding the starting state, unlike in CryptBlocks.
    RunRounds(state_, 20);
    std::uint8_t subkey[32];
    for (int i = 0; i < 4; i++) {
        StoreLittle(subkey + 4 * i, state_[5 * i]);
        StoreLittle(subkey + 16 + 4 * i, state_[6 + i]);
    }
    const std::uint8_t input[16] = {};
    SetState(subkey, 32, input);
    // A plain memset of an array that is about to go out of scope could be optimized away.
    explicit_bzero(subkey, sizeof subkey);
}

void Salsa20::CryptBlocks(const std::uint8_t* in, std::uint8_t* out, std::size_t count) {
    std::uint32_t x[16];
    for (; count > 0; count--, in += 64, out += 64) {
        std::memcpy(x, state_, sizeof x);
        RunRounds(x, rounds_);
        for (int i = 0; i < 16; i++) {
            StoreLittle(out + 4 * i, LoadLittle<std::uint32_t>(in + 4 * i) ^ (x[i] + state_[i]));
        }
        // Words 8 and 9 form one counter of 64 bits: after 0xFFFFFFFF word 8 becomes 0 and word 9
        // takes the carry.
        if (++state_[8] == 0) {
            state_[9]++;
        }
    }
    explicit_bzero(x, sizeof x);
}

void Salsa20::Crypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length) {
    rest_.Crypt(in, out, length,
                [this](const std::uint8_t* from, std::uint8_t* to, std::size_t count) {
                    CryptBlocks(from, to, count);
                });
}
