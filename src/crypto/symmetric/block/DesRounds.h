// The DES cipher (FIPS 46-3) in its parts: key schedule, initial and final permutation, and the
// sixteen rounds between them. Triple DES runs three schedules between one pair of permutations,
// and the password hash of Unix runs 25 with a salt.
#pragma once

#include <cstdint>

// Sixteen subkeys in the order of use. Each has two words: the bytes of the first go to S-boxes 1,
// 3, 5, 7, those of the second to S-boxes 2, 4, 6, 8.
struct DesSchedule {
    std::uint32_t subkeys[32];
};

enum class DesDirection { Encrypt, Decrypt };

// The lowest bit of every key byte is parity and does not count.
void MakeDesSchedule(const std::uint8_t* key, DesDirection direction, DesSchedule& schedule);

struct DesBlock {
    std::uint32_t left;
    std::uint32_t right;
};

DesBlock LoadDesBlock(const std::uint8_t* in);                 // with the initial permutation
void StoreDesBlock(const DesBlock& block, std::uint8_t* out);  // with the final permutation

// Exchanges bits of the expanded right half before the S-boxes; the default is plain DES.
struct DesSalt {
    std::uint32_t first = 0;   // for S-boxes 1, 3 with 5, 7
    std::uint32_t second = 0;  // for S-boxes 2, 4 with 6, 8
};
// Bit n of the 24-bit number exchanges bits n + 1 and n + 25 of the expansion.
DesSalt MakeDesSalt(std::uint32_t bits);

// All sixteen rounds, with the halves exchanged at the end, ready for the final permutation or for
// the next schedule.
void RunDesRounds(const DesSchedule& schedule, DesBlock& block);
void RunSaltedDesRounds(const DesSchedule& schedule, const DesSalt& salt, DesBlock& block);
