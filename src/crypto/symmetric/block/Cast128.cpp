/*
 * Enciphers eight-byte blocks in 12 or 16 rounds, each with its own mask and rotation. Setting a
 * key pads it to sixteen bytes and transforms them repeatedly, drawing the masks first and the
 * rotations from the state that remains. Decryption uses the same values in reverse order, so a
 * key is set once for both directions.
 */
#include "crypto/symmetric/block/Cast128.h"

#include <strings.h>

#include <bit>
#include <cstring>

#include "runtime/ByteOrder.h"

namespace {

const auto& kBoxes = kCast128Boxes;

// The key schedule turns sixteen bytes x into sixteen bytes z and back, four times in all, and
// takes four subkeys after each turn. Its formulas differ only in the bytes that they name.
struct Turn {
    std::uint8_t words[4];       // the old word that each new word starts from
    std::uint8_t firstBytes[4];  // old bytes that go into the first new word
    std::uint8_t extraByte;      // the lowest of the four old bytes that go into one new word each
};
constexpr Turn kTurns[2] = {{{0, 2, 3, 1}, {13, 15, 12, 14}, 8}, {{2, 0, 1, 3}, {5, 7, 4, 6}, 0}};

// New bytes that go into the later new words.
constexpr std::uint8_t kNewBytes[4][4] = {{}, {0, 2, 1, 3}, {7, 6, 5, 4}, {10, 9, 11, 8}};
// Offsets from extraByte: with extraByte 8, the four new words take the old bytes 8, 10, 9 and 11.
constexpr std::uint8_t kExtraOrder[4] = {0, 2, 1, 3};

// In each row the first four bytes index boxes 4 to 7 in turn, and the fifth indexes box 4 + i %
// 4.
constexpr std::uint8_t kSubkeyBytes[16][5] = {
    {8, 9, 7, 6, 2},   {10, 11, 5, 4, 6},  {12, 13, 3, 2, 9}, {14, 15, 1, 0, 12},
    {3, 2, 12, 13, 8}, {1, 0, 14, 15, 13}, {7, 6, 8, 9, 3},   {5, 4, 10, 11, 7},
    {3, 2, 12, 13, 9}, {1, 0, 14, 15, 12}, {7, 6, 8, 9, 2},   {5, 4, 10, 11, 6},
    {8, 9, 7, 6, 3},   {10, 11, 5, 4, 7},  {12, 13, 3, 2, 8}, {14, 15, 1, 0, 13}};

std::uint32_t MixBytes(const std::uint8_t* bytes, const std::uint8_t* places) {
    return kBoxes[4][bytes[places[0]]] ^ kBoxes[5][bytes[places[1]]] ^ kBoxes[6][bytes[places[2]]] ^
           kBoxes[7][bytes[places[3]]];
}

// Each new word after the first mixes in bytes of the new word just before it, so the words must
// be made in order. The old bytes are needed to the end, hence the separate buffer.
void TurnBytes(const Turn& turn, std::uint8_t* bytes) {
    std::uint8_t next[16];
    for (int i = 0; i < 4; i++) {
        const std::uint32_t mixed =
            i == 0 ? MixBytes(bytes, turn.firstBytes) : MixBytes(next, kNewBytes[i]);
        // The box for the extra byte runs 6, 7, 4, 5 as i goes from 0 to 3.
        const std::uint32_t extra =
            kBoxes[4 + ((i + 2) & 3)][bytes[turn.extraByte + kExtraOrder[i]]];
        StoreBig(next + 4 * i, LoadBig<std::uint32_t>(bytes + 4 * turn.words[i]) ^ mixed ^ extra);
    }
    std::memcpy(bytes, next, sizeof next);
    explicit_bzero(next, sizeof next);
}

// Four turns bring the bytes back to the form x, so a second call can carry on from where the
// first stopped.
void NextSubkeys(std::uint8_t* bytes, std::uint32_t* subkeys) {
    for (int i = 0; i < 16; i++) {
        if (i % 4 == 0) {
            TurnBytes(kTurns[i / 4 % 2], bytes);
        }
        const std::uint8_t* places = kSubkeyBytes[i];
        subkeys[i] = MixBytes(bytes, places) ^ kBoxes[4 + i % 4][bytes[places[4]]];
    }
}

}  // namespace

void Cast128::SetKey(const std::uint8_t* key, int length) {
    std::uint8_t bytes[16] = {};
    // A short key keeps zeros after it; a length above 16 would write past the buffer.
    std::memcpy(bytes, key, static_cast<std::size_t>(length));
    rounds_ = length <= 10 ? 12 : 16;
    std::uint32_t rotations[16];
    NextSubkeys(bytes, masks_);
    // Must follow the masks, because it continues from the bytes that their call left behind.
    NextSubkeys(bytes, rotations);
    for (int i = 0; i < 16; i++) {
        rotations_[i] = rotations[i] & 31;
    }
    explicit_bzero(bytes, sizeof bytes);
    explicit_bzero(rotations, sizeof rotations);
}

// Three kinds of round alternate, differing in how the mask is joined and how the box outputs are
// combined: rounds 0, 3 and 6 add the mask, 1, 4 and 7 xor it, 2, 5 and 8 subtract from it.
inline std::uint32_t Cast128::RoundFunction(int round, std::uint32_t half) const {
    const std::uint32_t mask = masks_[round];
    const int kind = round % 3;
    const std::uint32_t mixed = std::rotl(kind == 0   ? mask + half
                                          : kind == 1 ? mask ^ half
                                                      : mask - half,
                                          rotations_[round]);
    const std::uint32_t a = kBoxes[0][mixed >> 24], b = kBoxes[1][mixed >> 16 & 255];
    const std::uint32_t c = kBoxes[2][mixed >> 8 & 255], d = kBoxes[3][mixed & 255];
    return kind == 0 ? ((a ^ b) - c) + d : kind == 1 ? ((a - b) + c) ^ d : ((a + b) ^ c) - d;
}

void Cast128::EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const {
    auto left = LoadBig<std::uint32_t>(in), right = LoadBig<std::uint32_t>(in + 4);
    // Two rounds per pass save the swap of halves; this works because the round count is even.
    for (int round = 0; round < rounds_; round += 2) {
        left ^= RoundFunction(round, right);
        right ^= RoundFunction(round + 1, left);
    }
    StoreBig(out, right);
    StoreBig(out + 4, left);
}

void Cast128::DecryptBlock(const std::uint8_t* in, std::uint8_t* out) const {
    // Encryption stores the right half first, so it is loaded first here.
    auto right = LoadBig<std::uint32_t>(in), left = LoadBig<std::uint32_t>(in + 4);
    for (int round = rounds_ - 1; round > 0; round -= 2) {
        right ^= RoundFunction(round, left);
        left ^= RoundFunction(round - 1, right);
    }
    StoreBig(out, left);
    StoreBig(out + 4, right);
}
