// IDEA. One routine serves both directions; the schedule makes the difference.
#pragma once

#include <cstdint>

#include "crypto/symmetric/block/KeySchedule.h"

class Idea {
public:
    static constexpr int kBlockLength = 8;

    // The key has 16 bytes.
    void SetKey(const std::uint8_t* key, int length, KeySchedule schedule);
    void EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const;
    void DecryptBlock(const std::uint8_t* in, std::uint8_t* out) const { EncryptBlock(in, out); }

private:
    void Invert();

    std::uint16_t subkeys_[52];
};
