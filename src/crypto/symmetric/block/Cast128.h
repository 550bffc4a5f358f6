// CAST-128, also called CAST5 (RFC 2144).
#pragma once

#include <cstdint>

class Cast128 {
public:
    static constexpr int kBlockLength = 8;

    // Keys of 1 to 16 bytes; those up to 80 bits run 12 rounds in place of 16.
    void SetKey(const std::uint8_t* key, int length);
    void EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const;
    void DecryptBlock(const std::uint8_t* in, std::uint8_t* out) const;

private:
    std::uint32_t RoundFunction(int round, std::uint32_t half) const;

    std::uint32_t masks_[16];
    std::uint8_t rotations_[16];
    int rounds_;
};

extern const std::uint32_t kCast128Boxes[8][256];
