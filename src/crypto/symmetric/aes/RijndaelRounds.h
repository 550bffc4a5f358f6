// The rounds of Rijndael for blocks of 4, 6 and 8 columns; AES is the one with 4. A column is one
// word with its first byte lowest, so that a schedule is in memory as the standard prints it, and
// the AES instructions can use it.
#pragma once

#include <array>
#include <bit>
#include <cstdint>

#include "crypto/symmetric/block/KeySchedule.h"
#include "runtime/ByteOrder.h"

inline constexpr int kMaxRijndaelRounds = 14;

using RijndaelTable = std::array<std::uint32_t, 256>;
extern const std::array<std::uint8_t, 256> kAesBox;
extern const std::array<std::uint8_t, 256> kAesInverseBox;
// The S-box and the mixing of columns in one step, for the first byte of a column.
extern const RijndaelTable kAesMixed;
extern const RijndaelTable kAesInverseMixed;

// The S-box on each byte of a word of the key, in a form chosen by the caller.
using SubstituteWord = std::uint32_t (*)(std::uint32_t word);
std::uint32_t AesSubstituteWord(std::uint32_t word);

// Fills the words of a schedule, (rounds + 1) * columns of them; keys of 16, 24 or 32 bytes.
void ExpandRijndaelKey(const std::uint8_t* key, int keyLength, int columns, KeySchedule schedule,
                       SubstituteWord substitute, std::uint32_t* words);

// The rounds depend on the longer of key and block, in words.
constexpr int RijndaelRoundCount(int keyLength, int columns) {
    return 6 + (keyLength / 4 > columns ? keyLength / 4 : columns);
}

// One block. Row n of the state moves by kShift[n] columns, to the right for the inverse cipher.
template <int kColumns, KeySchedule kDirection>
inline void RunRijndaelRounds(const std::uint32_t* key, int rounds, const std::uint8_t* in,
                              std::uint8_t* out) {
    constexpr bool kForward = kDirection == KeySchedule::Forward;
    static constexpr int kShift[4] = {0, 1, kColumns == 8 ? 3 : 2, kColumns == 8 ? 4 : 3};
    const RijndaelTable& mixed = kForward ? kAesMixed : kAesInverseMixed;
    const std::array<std::uint8_t, 256>& box = kForward ? kAesBox : kAesInverseBox;
    std::uint32_t state[kColumns], next[kColumns];
    const auto byteAt = [&state](int column, int row) {
        const int from = column + (kForward ? kShift[row] : kColumns - kShift[row]);
        return state[from % kColumns] >> 8 * row & 255;
    };
    for (int i = 0; i < kColumns; i++) {
        state[i] = LoadLittle<std::uint32_t>(in + 4 * i) ^ *key++;
    }
    for (int round = 1; round < rounds; round++) {
        for (int i = 0; i < kColumns; i++) {
            next[i] = mixed[byteAt(i, 0)] ^ std::rotl(mixed[byteAt(i, 1)], 8) ^
                      std::rotl(mixed[byteAt(i, 2)], 16) ^ std::rotl(mixed[byteAt(i, 3)], 24) ^
                      *key++;
        }
        for (int i = 0; i < kColumns; i++) {
            state[i] = next[i];
        }
    }
    for (int i = 0; i < kColumns; i++) {
        std::uint32_t word = 0;
        for (int row = 0; row < 4; row++) {
            word |= static_cast<std::uint32_t>(box[byteAt(i, row)]) << 8 * row;
        }
        StoreLittle(out + 4 * i, word ^ *key++);
    }
}
