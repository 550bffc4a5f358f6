/*
 * Enciphers eight-byte blocks with a 16-round network whose subkeys and S-boxes are themselves
 * produced by that network. Setting a key loads the fixed start values, mixes the key into the
 * subkeys, then replaces the whole state with successive encipherings. Blocks can be processed
 * only after that, and both directions read the same state.
 */
#include "crypto/symmetric/block/Blowfish.h"

#include <algorithm>

#include "runtime/ByteOrder.h"

void Blowfish::InitState() {
    std::copy_n(kBlowfishStart, 18, subkeys_);
    std::copy_n(kBlowfishStart + 18, 4 * 256, boxes_[0]);
}

// Reads big-endian and leaves position at the next byte, so successive calls continue the stream.
// A key of bytes 0, 1, 2 gives the words 0 1 2 0, then 1 2 0 1.
std::uint32_t Blowfish::StreamToWord(const std::uint8_t* data, int length, int& position) {
    std::uint32_t word = 0;
    for (int i = 0; i < 4; i++) {
        word = word << 8 | data[position];
        position = position + 1 == length ? 0 : position + 1;
    }
    return word;
}

void Blowfish::ExpandKey(const std::uint8_t* key, int keyLength, const std::uint8_t* salt,
                         int saltLength) {
    int position = 0;
    for (std::uint32_t& subkey : subkeys_) {
        subkey ^= StreamToWord(key, keyLength, position);
    }
    const bool salted = salt != nullptr && saltLength > 0;
    position = 0;
    // The halves are carried from pair to pair and from the subkeys into the boxes, 9 + 4 * 128 =
    // 521 encipherings in all.
    std::uint32_t left = 0, right = 0;
    const auto replace = [&](std::uint32_t* words, int count) {
        for (int i = 0; i < count; i += 2) {
            if (salted) {
                left ^= StreamToWord(salt, saltLength, position);
                right ^= StreamToWord(salt, saltLength, position);
            }
            // Runs on the state being replaced, so each stored pair affects the next one; the
            // order of the writes is part of the result.
            EncipherWords(left, right);
            words[i] = left;
            words[i + 1] = right;
        }
    };
    replace(subkeys_, 18);
    for (auto& box : boxes_) {
        replace(box, 256);
    }
}

void Blowfish::SetKey(const std::uint8_t* key, int length) {
    InitState();
    ExpandKey(key, length);
}

inline std::uint32_t Blowfish::Substitute(std::uint32_t half) const {
    return ((boxes_[0][half >> 24] + boxes_[1][half >> 16 & 255]) ^ boxes_[2][half >> 8 & 255]) +
           boxes_[3][half & 255];
}

// Each pass does two rounds without swapping the halves, which is why they cross over at the end.
void Blowfish::EncipherWords(std::uint32_t& left, std::uint32_t& right) const {
    std::uint32_t a = left, b = right;
    for (int round = 0; round < 16; round += 2) {
        a ^= subkeys_[round];
        b ^= Substitute(a) ^ subkeys_[round + 1];
        a ^= Substitute(b);
    }
    left = b ^ subkeys_[17];
    right = a ^ subkeys_[16];
}

// The same network with the subkeys taken from 17 down to 0; the boxes are used unchanged.
void Blowfish::DecipherWords(std::uint32_t& left, std::uint32_t& right) const {
    std::uint32_t a = left, b = right;
    for (int round = 17; round > 1; round -= 2) {
        a ^= subkeys_[round];
        b ^= Substitute(a) ^ subkeys_[round - 1];
        a ^= Substitute(b);
    }
    left = b ^ subkeys_[0];
    right = a ^ subkeys_[1];
}

void Blowfish::EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const {
    auto left = LoadBig<std::uint32_t>(in), right = LoadBig<std::uint32_t>(in + 4);
    EncipherWords(left, right);
    StoreBig(out, left);
    StoreBig(out + 4, right);
}

void Blowfish::DecryptBlock(const std::uint8_t* in, std::uint8_t* out) const {
    auto left = LoadBig<std::uint32_t>(in), right = LoadBig<std::uint32_t>(in + 4);
    DecipherWords(left, right);
    StoreBig(out, left);
    StoreBig(out + 4, right);
}
