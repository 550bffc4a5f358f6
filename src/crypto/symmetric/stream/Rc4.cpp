/*
 * Sets up the RC4 permutation from a key and XORs data with the keystream drawn from it, so SetKey
 * must come before the first Crypt.
 */
#include "crypto/symmetric/stream/Rc4.h"

#include <numeric>
#include <utility>

void Rc4::SetKey(const std::uint8_t* key, int length) {
    std::iota(permutation_, permutation_ + 256, std::uint8_t{0});
    i_ = j_ = 0;
    std::uint8_t j = 0;
    for (int i = 0; i < 256; i++) {
        // A short key repeats: with 5 bytes, i = 7 takes key[2].
        j = static_cast<std::uint8_t>(j + permutation_[i] + key[i % length]);
        std::swap(permutation_[i], permutation_[j]);
    }
}

void Rc4::Crypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length) {
    std::uint8_t i = i_, j = j_;
    for (std::size_t n = 0; n < length; n++) {
        // i is 8 bits wide, so 255 steps to 0.
        const std::uint8_t a = permutation_[++i];
        j = static_cast<std::uint8_t>(j + a);
        const std::uint8_t b = permutation_[j];
        permutation_[i] = b;
        permutation_[j] = a;
        out[n] = in[n] ^ permutation_[static_cast<std::uint8_t>(a + b)];
    }
    i_ = i;
    j_ = j;
}
