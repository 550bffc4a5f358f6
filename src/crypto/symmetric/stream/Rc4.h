// RC4. The state carries on from call to call.
#pragma once

#include <cstddef>
#include <cstdint>

class Rc4 {
public:
    // Keys of 1 to 256 bytes.
    void SetKey(const std::uint8_t* key, int length);
    // Encrypts and decrypts; in and out may be the same.
    void Crypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length);

private:
    std::uint8_t permutation_[256];
    std::uint8_t i_;
    std::uint8_t j_;
};
