/*
 * Runs DES on a block held as two 32-bit halves, with the S-boxes and the round permutation merged
 * into one table at compile time. MakeDesSchedule spreads a key into subkeys laid out the way the
 * round function splits its half block. LoadDesBlock permutes the input, RunDesRounds or
 * RunSaltedDesRounds works on the halves, and StoreDesBlock undoes the first permutation. Several
 * schedules can run in a row on one loaded block, because a run leaves the halves in the order the
 * next one expects. Nothing is kept between calls: schedule, salt and block belong to the caller.
 */
#include "crypto/symmetric/block/DesRounds.h"

#include <array>
#include <bit>
#include <utility>

#include "runtime/ByteOrder.h"

namespace {

// The tables of the standard. They count bits from 1 at the most significant end.
constexpr std::uint8_t kKeyChoice1[56] = {57, 49, 41, 33, 25, 17, 9,  1,  58, 50, 42, 34, 26, 18,
                                          10, 2,  59, 51, 43, 35, 27, 19, 11, 3,  60, 52, 44, 36,
                                          63, 55, 47, 39, 31, 23, 15, 7,  62, 54, 46, 38, 30, 22,
                                          14, 6,  61, 53, 45, 37, 29, 21, 13, 5,  28, 20, 12, 4};

constexpr std::uint8_t kKeyChoice2[48] = {
    14, 17, 11, 24, 1,  5,  3,  28, 15, 6,  21, 10, 23, 19, 12, 4,  26, 8,  16, 7,  27, 20, 13, 2,
    41, 52, 31, 37, 47, 55, 30, 40, 51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32};

// The shifts add up to 28, so after the last round both key halves are back where they started.
constexpr std::uint8_t kKeyShifts[16] = {1, 1, 2, 2, 2, 2, 2, 2, 1, 2, 2, 2, 2, 2, 2, 1};

constexpr std::uint8_t kRoundPermutation[32] = {16, 7, 20, 21, 29, 12, 28, 17, 1,  15, 23,
                                                26, 5, 18, 31, 10, 2,  8,  24, 14, 32, 27,
                                                3,  9, 19, 13, 30, 6,  22, 11, 4,  25};

constexpr std::uint8_t kSubstitution[8][64] = {
    {14, 4,  13, 1, 2,  15, 11, 8, 3, 10, 6, 12, 5,  9,  0,  7,  0,  15, 7,  4,  14, 2,
     13, 1,  10, 6, 12, 11, 9,  5, 3, 8,  4, 1,  14, 8,  13, 6,  2,  11, 15, 12, 9,  7,
     3,  10, 5,  0, 15, 12, 8,  2, 4, 9,  1, 7,  5,  11, 3,  14, 10, 0,  6,  13},
    {15, 1,  8,  14, 6,  11, 3,  4, 9,  7,  2, 13, 12, 0,  5,  10, 3,  13, 4,  7, 15, 2,
     8,  14, 12, 0,  1,  10, 6,  9, 11, 5,  0, 14, 7,  11, 10, 4,  13, 1,  5,  8, 12, 6,
     9,  3,  2,  15, 13, 8,  10, 1, 3,  15, 4, 2,  11, 6,  7,  12, 0,  5,  14, 9},
    {10, 0,  9,  14, 6, 3,  15, 5,  1,  13, 12, 7, 11, 4,  2,  8,  13, 7, 0,  9, 3, 4,
     6,  10, 2,  8,  5, 14, 12, 11, 15, 1,  13, 6, 4,  9,  8,  15, 3,  0, 11, 1, 2, 12,
     5,  10, 14, 7,  1, 10, 13, 0,  6,  9,  8,  7, 4,  15, 14, 3,  11, 5, 2,  12},
    {7, 13, 14, 3, 0, 6,  9, 10, 1,  2, 8,  5, 11, 12, 4,  15, 13, 8,  11, 5, 6, 15,
     0, 3,  4,  7, 2, 12, 1, 10, 14, 9, 10, 6, 9,  0,  12, 11, 7,  13, 15, 1, 3, 14,
     5, 2,  8,  4, 3, 15, 0, 6,  10, 1, 13, 8, 9,  4,  5,  11, 12, 7,  2,  14},
    {2,  12, 4, 1,  7,  10, 11, 6, 8, 5,  3, 15, 13, 0,  14, 9,  14, 11, 2,  12, 4,  7,
     13, 1,  5, 0,  15, 10, 3,  9, 8, 6,  4, 2,  1,  11, 10, 13, 7,  8,  15, 9,  12, 5,
     6,  3,  0, 14, 11, 8,  12, 7, 1, 14, 2, 13, 6,  15, 0,  9,  10, 4,  5,  3},
    {12, 1,  10, 15, 9,  2,  6, 8,  0, 13, 3,  4,  14, 7,  5, 11, 10, 15, 4, 2, 7, 12,
     9,  5,  6,  1,  13, 14, 0, 11, 3, 8,  9,  14, 15, 5,  2, 8,  12, 3,  7, 0, 4, 10,
     1,  13, 11, 6,  4,  3,  2, 12, 9, 5,  15, 10, 11, 14, 1, 7,  6,  0,  8, 13},
    {4, 11, 2,  14, 15, 0,  8,  13, 3, 12, 9,  7, 5,  10, 6,  1,  13, 0,  11, 7,  4, 9,
     1, 10, 14, 3,  5,  12, 2,  15, 8, 6,  1,  4, 11, 13, 12, 3,  7,  14, 10, 15, 6, 8,
     0, 5,  9,  2,  6,  11, 13, 8,  1, 4,  10, 7, 9,  5,  0,  15, 14, 2,  3,  12},
    {13, 2, 8,  4, 6, 15, 11, 1,  10, 9,  3, 14, 5,  0,  12, 7,  1,  15, 13, 8, 10, 3,
     7,  4, 12, 5, 6, 11, 0,  14, 9,  2,  7, 11, 4,  1,  9,  12, 14, 2,  0,  6, 10, 13,
     15, 3, 5,  8, 2, 1,  14, 7,  4,  10, 8, 13, 15, 12, 9,  0,  3,  5,  6,  11}};

// S-box n with its four result bits already where the round permutation puts them.
using SubstitutionTable = std::array<std::array<std::uint32_t, 64>, 8>;

// Entry n of the table names the input bit that ends up at place n, so the result is built from
// its top bit down.
constexpr std::uint32_t PermuteRoundResult(std::uint32_t value) {
    std::uint32_t permuted = 0;
    for (const int bit : kRoundPermutation) {
        permuted = permuted << 1 | (value >> (32 - bit) & 1);
    }
    return permuted;
}

// The permutation only moves bits, so it can be applied to each S-box alone and the eight results
// joined by exclusive or afterwards.
constexpr SubstitutionTable kPermutedSubstitution = [] {
    SubstitutionTable table{};
    for (int box = 0; box < 8; box++) {
        for (int input = 0; input < 64; input++) {
            // The outer two bits choose the row.
            const int row = (input >> 4 & 2) | (input & 1);
            // The middle four bits choose the column. For box 0 and input 45 (101101) the row is 3
            // and the column 6, so entry 54 gives 1. Shifted to the top four bits and permuted,
            // that becomes 0x00000002.
            const std::uint32_t result = kSubstitution[box][16 * row + (input >> 1 & 15)];
            table[box][input] = PermuteRoundResult(result << (28 - 4 * box));
        }
    }
    return table;
}();

// Exchanges the bits of `high` under the mask with those of `low` that lie `distance` higher.
inline void ExchangeBits(std::uint32_t& high, std::uint32_t& low, int distance,
                         std::uint32_t mask) {
    // The difference has to be taken before either write, which also lets both arguments be the
    // same word if the mask and its shifted copy do not overlap. With distance 4 and mask 0x0f,
    // high 0x05 and low 0x30 differ by 0x06 and become 0x03 and 0x50.
    const std::uint32_t difference = (low >> distance ^ high) & mask;
    high ^= difference;
    low ^= difference << distance;
}

template <bool kSalted>
inline std::uint32_t RoundFunction(std::uint32_t half, const std::uint32_t* subkey,
                                   const DesSalt& salt) {
    // The expansion repeats the outer bits of neighbouring groups of four. Two rotations bring all
    // eight groups of six to the bottom of a byte.
    std::uint32_t first = std::rotr(half, 3) & 0x3f3f3f3f;
    std::uint32_t second = std::rotl(half, 1) & 0x3f3f3f3f;
    // Decided at compile time, so plain DES does not pay for the exchange. It must come before the
    // subkey, since the salt changes the expansion and not the key.
    if constexpr (kSalted) {
        ExchangeBits(first, first, 16, salt.first);
        ExchangeBits(second, second, 16, salt.second);
    }
    first ^= subkey[0];
    second ^= subkey[1];
    const SubstitutionTable& table = kPermutedSubstitution;
    // The shift by 24 needs no mask: the top two bits of each byte are clear in the expanded half
    // and in the subkey, and the salt exchanges only the six bits below them.
    return table[0][first >> 24] ^ table[2][first >> 16 & 63] ^ table[4][first >> 8 & 63] ^
           table[6][first & 63] ^ table[1][second >> 24] ^ table[3][second >> 16 & 63] ^
           table[5][second >> 8 & 63] ^ table[7][second & 63];
}

template <bool kSalted>
inline void RunRounds(const DesSchedule& schedule, const DesSalt& salt, DesBlock& block) {
    const std::uint32_t* subkey = schedule.subkeys;
    // Two rounds per pass with the halves in swapped roles save the exchange after each round; a
    // pass uses two subkeys, which are four words.
    for (int round = 0; round < 16; round += 2, subkey += 4) {
        block.left ^= RoundFunction<kSalted>(block.right, subkey, salt);
        block.right ^= RoundFunction<kSalted>(block.left, subkey + 2, salt);
    }
    // The halves now stand as left 16 and right 16, but the cipher puts out the right one first.
    std::swap(block.left, block.right);
}

// Turns a 28-bit number, whose top four bits must be clear on entry. 0x08000001 turned by 1 gives
// 3: the top bit comes back at the bottom and the mask drops its shifted copy.
std::uint32_t RotateKeyHalf(std::uint32_t half, int count) {
    return (half << count | half >> (28 - count)) & 0x0fffffff;
}

}  // namespace

void MakeDesSchedule(const std::uint8_t* key, DesDirection direction, DesSchedule& schedule) {
    const std::uint64_t keyBits = LoadBig<std::uint64_t>(key);
    std::uint64_t chosen = 0;
    for (const int bit : kKeyChoice1) {
        chosen = chosen << 1 | (keyBits >> (64 - bit) & 1);
    }
    auto left = static_cast<std::uint32_t>(chosen >> 28);
    auto right = static_cast<std::uint32_t>(chosen & 0x0fffffff);
    for (int round = 0; round < 16; round++) {
        left = RotateKeyHalf(left, kKeyShifts[round]);
        right = RotateKeyHalf(right, kKeyShifts[round]);
        const std::uint64_t halves = static_cast<std::uint64_t>(left) << 28 | right;
        // Decryption is the same sixteen rounds with the subkeys backwards, so the subkey of round
        // 0 goes to place 15, words 30 and 31.
        const int place = direction == DesDirection::Encrypt ? round : 15 - round;
        std::uint32_t* subkey = &schedule.subkeys[2 * place];
        // The bits are only or-ed in below, so whatever the schedule held before must go first.
        subkey[0] = subkey[1] = 0;
        for (int i = 0; i < 48; i++) {
            const int box = i / 6;
            const auto bit = static_cast<std::uint32_t>(halves >> (56 - kKeyChoice2[i]) & 1);
            // Six bits go to each S-box, first bit highest, in the byte where RoundFunction looks
            // them up. Bit 13 belongs to box 2, so it lands in the first word at 24 - 8 + 5 - 1 =
            // 20.
            subkey[box & 1] |= bit << (24 - 8 * (box / 2) + 5 - i % 6);
        }
    }
}

// Five exchanges of bit groups between the halves give the whole initial permutation without
// moving bits one by one. Their order matters.
DesBlock LoadDesBlock(const std::uint8_t* in) {
    DesBlock block{LoadBig<std::uint32_t>(in), LoadBig<std::uint32_t>(in + 4)};
    ExchangeBits(block.right, block.left, 4, 0x0f0f0f0f);
    ExchangeBits(block.right, block.left, 16, 0x0000ffff);
    ExchangeBits(block.left, block.right, 2, 0x33333333);
    ExchangeBits(block.left, block.right, 8, 0x00ff00ff);
    ExchangeBits(block.right, block.left, 1, 0x55555555);
    return block;
}

// Each exchange is its own inverse, so the same five in reverse order undo LoadDesBlock. They work
// on copies and leave the block as it was.
void StoreDesBlock(const DesBlock& block, std::uint8_t* out) {
    std::uint32_t left = block.left, right = block.right;
    ExchangeBits(right, left, 1, 0x55555555);
    ExchangeBits(left, right, 8, 0x00ff00ff);
    ExchangeBits(left, right, 2, 0x33333333);
    ExchangeBits(right, left, 16, 0x0000ffff);
    ExchangeBits(right, left, 4, 0x0f0f0f0f);
    StoreBig(out, left);
    StoreBig(out + 4, right);
}

DesSalt MakeDesSalt(std::uint32_t bits) {
    DesSalt salt;
    for (int i = 0; i < 24; i++) {
        const int box = i / 6;
        std::uint32_t& mask = box % 2 == 0 ? salt.first : salt.second;
        // The masks stay in the lower 16 bits, as RoundFunction exchanges them with the bits 16
        // higher. Bit 0 sets bit 13 of the first mask, the top input bit of S-box 5, which changes
        // places with that of S-box 1. Bits from 24 up are ignored.
        mask |= (bits >> i & 1) << (8 - 8 * (box / 2) + 5 - i % 6);
    }
    return salt;
}

void RunDesRounds(const DesSchedule& schedule, DesBlock& block) {
    RunRounds<false>(schedule, DesSalt(), block);
}

void RunSaltedDesRounds(const DesSchedule& schedule, const DesSalt& salt, DesBlock& block) {
    RunRounds<true>(schedule, salt, block);
}
