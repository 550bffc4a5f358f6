// Rijndael with blocks of 16, 24 or 32 bytes.
#pragma once

#include <cstdint>

#include "crypto/symmetric/aes/RijndaelRounds.h"

class Rijndael {
public:
    // Before SetKey; the schedule depends on it.
    void SetBlockLength(int length) { columns_ = length / 4; }
    int BlockLength() const { return 4 * columns_; }
    void SetKey(const std::uint8_t* key, int length, KeySchedule schedule);
    void EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const;
    void DecryptBlock(const std::uint8_t* in, std::uint8_t* out) const;

private:
    std::uint32_t words_[8 * (kMaxRijndaelRounds + 1)];
    int columns_;
    int rounds_;
};
