// What the SHA-2 kernels share: the functions of FIPS 180-4, section 4.1, and one round.
#pragma once

#include <bit>
#include <cstdint>

struct Sha256Functions {
    using Word = std::uint32_t;
    static constexpr int kRounds = 64;

    static constexpr Word Sum0(Word x) {
        return std::rotr(x, 2) ^ std::rotr(x, 13) ^ std::rotr(x, 22);
    }
    static constexpr Word Sum1(Word x) {
        return std::rotr(x, 6) ^ std::rotr(x, 11) ^ std::rotr(x, 25);
    }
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

// The working variables a to h. They never move: each round names them one place further on.
template <class Functions>
struct Sha2Working {
    using Word = typename Functions::Word;

    // `input` is the word of the schedule plus the round constant.
    template <int kRound>
    [[gnu::always_inline]] void Round(Word input) {
        const Word a = At<kRound>(0), b = At<kRound>(1), c = At<kRound>(2);
        const Word e = At<kRound>(4), f = At<kRound>(5), g = At<kRound>(6);
        const Word sum = At<kRound>(7) + input + Functions::Sum1(e) + (g ^ (e & (f ^ g)));
        At<kRound>(3) += sum;
        At<kRound>(7) = sum + Functions::Sum0(a) + ((a & b) | (c & (a | b)));
    }

    template <int kRound>
    [[gnu::always_inline]] Word& At(int index) {
        return words[(index - kRound) & 7];
    }

    Word words[8];
};
