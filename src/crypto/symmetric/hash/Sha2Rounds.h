// What the SHA-2 kernels share: the functions of FIPS 180-4, section 4.1, and one round.
#pragma once

#include <bit>
#include <cstdint>

#include "crypto/symmetric/hash/RoundVariables.h"

// The 32-bit functions, for SHA-224 and SHA-256. Sha2Round uses the two Sum functions; the two
// Sigma functions belong to the message schedule.
struct Sha256Functions {
    using Word = std::uint32_t;
    static constexpr int kRounds = 64;

    static constexpr Word Sum0(Word x) {
        return std::rotr(x, 2) ^ std::rotr(x, 13) ^ std::rotr(x, 22);
    }
    static constexpr Word Sum1(Word x) {
        return std::rotr(x, 6) ^ std::rotr(x, 11) ^ std::rotr(x, 25);
    }
    // The last term is a shift, not a rotation, and >> binds tighter than ^.
    static constexpr Word Sigma0(Word x) { return std::rotr(x, 7) ^ std::rotr(x, 18) ^ x >> 3; }
    static constexpr Word Sigma1(Word x) { return std::rotr(x, 17) ^ std::rotr(x, 19) ^ x >> 10; }
};

struct Sha512Functions {
    using Word = std::uint64_t;
    static constexpr int kRounds = 80;

    static constexpr Word Sum0(Word x) {
        return std::rotr(x, 28) ^ std::rotr(x, 34) ^ std::rotr(x, 39);
    }
    static constexpr Word Sum1(Word x) {
        return std::rotr(x, 14) ^ std::rotr(x, 18) ^ std::rotr(x, 41);
    }
    static constexpr Word Sigma0(Word x) { return std::rotr(x, 1) ^ std::rotr(x, 8) ^ x >> 7; }
    static constexpr Word Sigma1(Word x) { return std::rotr(x, 19) ^ std::rotr(x, 61) ^ x >> 6; }
};

template <class Functions>
using Sha2Variables = RoundVariables<typename Functions::Word, 8>;

// `input` is the word of the schedule plus the round constant.
template <class Functions, int kRound>
[[gnu::always_inline]] inline void Sha2Round(Sha2Variables<Functions>& variables,
                                             typename Functions::Word input) {
    const auto at = [&](int index) -> auto& {
        // The type of `variables` depends on Functions, hence the word `template`.
        return variables.template At<kRound>(index);
    };
    const auto a = at(0), b = at(1), c = at(2), e = at(4), f = at(5), g = at(6);
    // The last term takes f where e is 1 and g where e is 0.
    const auto sum = at(7) + input + Functions::Sum1(e) + (g ^ (e & (f ^ g)));
    // Just two variables change, d and h. The next round names them one place further: d becomes
    // its e and h its a. In round 0 they are words_[3] and words_[7].
    at(3) += sum;
    at(7) = sum + Functions::Sum0(a) + ((a & b) | (c & (a | b)));
}
