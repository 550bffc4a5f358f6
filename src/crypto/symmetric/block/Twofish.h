// Twofish, with the S-boxes of a key and the diffusion matrix folded into four tables.
#pragma once

#include <cstdint>

class Twofish {
public:
    static constexpr int kBlockLength = 16;

    // Keys of 16 to 32 bytes; one between 16, 24 and 32 counts as if zeros filled it up.
    void SetKey(const std::uint8_t* key, int length);
    void EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const;
    void DecryptBlock(const std::uint8_t* in, std::uint8_t* out) const;

private:
    std::uint32_t Substitute(std::uint32_t word) const;

    std::uint32_t subkeys_[40];
    std::uint32_t boxes_[4][256];
};
