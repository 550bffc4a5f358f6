// RC2 (RFC 2268) with every bit of the key in effect.
#pragma once

#include <cstdint>

class Rc2 {
public:
    static constexpr int kBlockLength = 8;

    // Keys of 1 to 128 bytes.
    void SetKey(const std::uint8_t* key, int length);
    void EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const;
    void DecryptBlock(const std::uint8_t* in, std::uint8_t* out) const;

private:
    std::uint16_t subkeys_[64];
};
