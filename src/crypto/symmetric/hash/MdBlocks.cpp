/*
 * Mixes 64-byte blocks into the chaining state of MD4, MD5 and RIPEMD-160. For each block the
 * state is copied into RoundVariables, the steps run on the copy, and the outcome is added to the
 * old state. The step number is a template argument, so phase, variable places and table positions
 * are constants and the steps unroll. The step counts 48, 64 and 80 are multiples of the 4 or 5
 * variables; this brings each variable back to its own place, as the final additions require.
 */
#include "crypto/symmetric/hash/MdBlocks.h"

#include <bit>
#include <utility>

#include "crypto/symmetric/hash/RoundVariables.h"
#include "runtime/ByteOrder.h"

namespace {

using Word = std::uint32_t;

// Lowest byte first; index 15 reads bytes 60 to 63, the end of the block.
inline Word BlockWord(const std::uint8_t* data, int index) {
    return LoadLittle<Word>(data + 4 * index);
}

constexpr Word kMd4Constants[3] = {0, 0x5a827999, 0x6ed9eba1};
// The message word for each step. Each run of 16 steps uses all 16 words once.
constexpr std::uint8_t kMd4Words[48] = {0, 1, 2, 3,  4, 5,  6, 7,  8, 9, 10, 11, 12, 13, 14, 15,
                                        0, 4, 8, 12, 1, 5,  9, 13, 2, 6, 10, 14, 3,  7,  11, 15,
                                        0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5,  13, 3,  11, 7,  15};
constexpr std::uint8_t kMd4Shifts[3][4] = {{3, 7, 11, 19}, {3, 5, 9, 13}, {3, 9, 11, 15}};

// Step 17, for example, is in phase 1: a is words_[3], the message word is 4 and the rotation 5.
// The result stays in words_[3], which step 18 names b.
template <int kStep>
[[gnu::always_inline]] inline void Md4Step(RoundVariables<Word, 4>& variables,
                                           const std::uint8_t* data) {
    constexpr int kPhase = kStep / 16;
    Word& a = variables.At<kStep>(0);
    const Word b = variables.At<kStep>(1), c = variables.At<kStep>(2), d = variables.At<kStep>(3);
    a += BlockWord(data, kMd4Words[kStep]) + kMd4Constants[kPhase];
    if constexpr (kPhase == 0) {
        // Takes the bit of c where b is 1 and the bit of d where b is 0.
        a += d ^ (b & (c ^ d));
    } else if constexpr (kPhase == 1) {
        // Each bit is the majority of b, c and d.
        a += (b & c) | (d & (b | c));
    } else {
        a += b ^ c ^ d;
    }
    a = std::rotl(a, kMd4Shifts[kPhase][kStep % 4]);
}

// The integer part of 2^32 * |sin(step + 1)|.
constexpr Word kMd5Constants[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391,
};
constexpr std::uint8_t kMd5Shifts[4][4] = {
    {7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

template <int kStep>
[[gnu::always_inline]] inline void Md5Step(RoundVariables<Word, 4>& variables,
                                           const std::uint8_t* data) {
    constexpr int kPhase = kStep / 16;
    // The remainder by 16 is taken where the index is used: step 17 is in phase 1 and reads word
    // (5 * 17 + 1) % 16 = 6.
    constexpr int kIndex[4] = {kStep, 5 * kStep + 1, 3 * kStep + 5, 7 * kStep};
    Word& a = variables.At<kStep>(0);
    const Word b = variables.At<kStep>(1), c = variables.At<kStep>(2), d = variables.At<kStep>(3);
    a += BlockWord(data, kIndex[kPhase] % 16) + kMd5Constants[kStep];
    if constexpr (kPhase == 0) {
        a += d ^ (b & (c ^ d));
    } else if constexpr (kPhase == 1) {
        // Two sums in place of "or": only the second one has to wait for b.
        a += c & ~d;
        // This term needs d set and the other needs it clear, so they share no bit. Adding them
        // makes no carry and equals the "or".
        a += b & d;
    } else if constexpr (kPhase == 2) {
        a += b ^ (c ^ d);
    } else {
        a += c ^ (b | ~d);
    }
    // Unlike in MD4, b is added after the rotation.
    a = std::rotl(a, kMd5Shifts[kPhase][kStep % 4]) + b;
}

// One of the two lines of RIPEMD-160. The second takes the five mixing functions in reverse.
struct RipemdLine {
    bool reversed;
    // One for each phase of 16 steps.
    Word constants[5];
    // The message word for each step, 0 to 15.
    std::uint8_t words[80];
    std::uint8_t shifts[80];
};

constexpr RipemdLine kLeftLine = {
    false,
    {0, 0x5a827999, 0x6ed9eba1, 0x8f1bbcdc, 0xa953fd4e},
    {0,  1, 2,  3, 4,  5,  6, 7,  8, 9,  10, 11, 12, 13, 14, 15, 7,  4,  13, 1,
     10, 6, 15, 3, 12, 0,  9, 5,  2, 14, 11, 8,  3,  10, 14, 4,  9,  15, 8,  1,
     2,  7, 0,  6, 13, 11, 5, 12, 1, 9,  11, 10, 0,  8,  12, 4,  13, 3,  7,  15,
     14, 5, 6,  2, 4,  0,  5, 9,  7, 12, 2,  10, 14, 1,  3,  8,  11, 6,  15, 13},
    {11, 14, 15, 12, 5, 8,  7,  9,  11, 13, 14, 15, 6,  7,  9,  8,  7,  6,  8,  13,
     11, 9,  7,  15, 7, 12, 15, 9,  11, 7,  13, 12, 11, 13, 6,  7,  14, 9,  13, 15,
     14, 8,  13, 6,  5, 12, 7,  5,  11, 12, 14, 15, 14, 15, 9,  8,  9,  14, 5,  6,
     8,  6,  5,  12, 9, 15, 5,  11, 6,  8,  13, 12, 5,  12, 13, 14, 11, 8,  5,  6}};

// Step 0 uses mixing function 4, word 5 and rotation 8 here, but function 0, word 0 and rotation
// 11 in the left line.
constexpr RipemdLine kRightLine = {
    true,
    {0x50a28be6, 0x5c4dd124, 0x6d703ef3, 0x7a6d76e9, 0},
    {5,  14, 7,  0,  9,  2,  11, 4,  13, 6, 15, 8, 1,  10, 3,  12, 6, 11, 3, 7,
     0,  13, 5,  10, 14, 15, 8,  12, 4,  9, 1,  2, 15, 5,  1,  3,  7, 14, 6, 9,
     11, 8,  12, 2,  10, 0,  4,  13, 8,  6, 4,  1, 3,  11, 15, 0,  5, 12, 2, 13,
     9,  7,  10, 14, 12, 15, 10, 4,  1,  5, 8,  7, 6,  2,  13, 14, 0, 3,  9, 11},
    {8,  9,  9,  11, 13, 15, 15, 5, 7,  7,  8,  11, 14, 14, 12, 6,  9,  13, 15, 7,
     12, 8,  9,  11, 7,  7,  12, 7, 6,  15, 13, 11, 9,  7,  15, 11, 8,  6,  6,  14,
     12, 13, 5,  14, 13, 13, 7,  5, 15, 5,  8,  11, 14, 14, 6,  14, 6,  9,  12, 9,
     12, 5,  15, 8,  8,  5,  12, 9, 12, 5,  14, 6,  8,  13, 6,  5,  15, 13, 11, 11}};

// Functions 1 and 3 are selections: 1 takes c or d by the bits of b, 3 takes b or c by the bits of
// d.
template <int kFunction>
[[gnu::always_inline]] inline Word RipemdMix(Word b, Word c, Word d) {
    if constexpr (kFunction == 0) {
        return b ^ c ^ d;
    } else if constexpr (kFunction == 1) {
        return d ^ (b & (c ^ d));
    } else if constexpr (kFunction == 2) {
        return (b | ~c) ^ d;
    } else if constexpr (kFunction == 3) {
        return c ^ (d & (b ^ c));
    } else {
        return b ^ (c | ~d);
    }
}

template <const RipemdLine& kLine, int kStep>
[[gnu::always_inline]] inline void RipemdStep(RoundVariables<Word, 5>& variables,
                                              const std::uint8_t* data) {
    constexpr int kPhase = kStep / 16;
    const auto at = [&](int index) -> Word& { return variables.At<kStep>(index); };
    // The conditional is the template argument of RipemdMix, and the > after kPhase closes it.
    // Step 20 is in phase 1, so the left line calls function 1 and the right line function 3.
    const Word sum = at(0) + RipemdMix < kLine.reversed
                         ? 4 - kPhase
                         : kPhase > (at(1), at(2), at(3)) + BlockWord(data, kLine.words[kStep]) +
                                        kLine.constants[kPhase];
    at(0) = std::rotl(sum, kLine.shifts[kStep]) + at(4);
    // This follows the sum, which needs c unrotated; the next step reads the rotated value as d.
    at(2) = std::rotl(at(2), 10);
}

// The lines do not depend on each other, so their steps alternate.
template <int... kStep>
[[gnu::always_inline]] inline void RipemdSteps(RoundVariables<Word, 5>& left,
                                               RoundVariables<Word, 5>& right,
                                               const std::uint8_t* data,
                                               std::integer_sequence<int, kStep...>) {
    ((RipemdStep<kLeftLine, kStep>(left, data), RipemdStep<kRightLine, kStep>(right, data)), ...);
}

// The comma fold keeps the steps in order, which matters because each reads what earlier ones
// wrote.
template <int... kStep>
[[gnu::always_inline]] inline void Md4Steps(RoundVariables<Word, 4>& variables,
                                            const std::uint8_t* data,
                                            std::integer_sequence<int, kStep...>) {
    (Md4Step<kStep>(variables, data), ...);
}

template <int... kStep>
[[gnu::always_inline]] inline void Md5Steps(RoundVariables<Word, 4>& variables,
                                            const std::uint8_t* data,
                                            std::integer_sequence<int, kStep...>) {
    (Md5Step<kStep>(variables, data), ...);
}

}  // namespace

// `state` has 4 words and `data` 64 * count bytes. A count of 0 changes nothing.
void Md4Blocks(std::uint32_t* state, const std::uint8_t* data, std::size_t count) {
    for (; count > 0; count--, data += 64) {
        RoundVariables<Word, 4> variables(state);
        Md4Steps(variables, data, std::make_integer_sequence<int, 48>());
        variables.AddTo(state);
    }
}

void Md5Blocks(std::uint32_t* state, const std::uint8_t* data, std::size_t count) {
    for (; count > 0; count--, data += 64) {
        RoundVariables<Word, 4> variables(state);
        Md5Steps(variables, data, std::make_integer_sequence<int, 64>());
        variables.AddTo(state);
    }
}

void Ripemd160Blocks(std::uint32_t* state, const std::uint8_t* data, std::size_t count) {
    for (; count > 0; count--, data += 64) {
        // Both lines start from the same chaining state and meet again in the sums below.
        RoundVariables<Word, 5> left(state), right(state);
        RipemdSteps(left, right, data, std::make_integer_sequence<int, 80>());
        // AddTo does not fit here, since each sum joins three different places: new word 1 is old
        // word 2 plus the left d and the right e. New word 0 is worked out before state[1]
        // changes, and waits in `first` because state[4] still needs the old state[0].
        const Word first = state[1] + left.At<0>(2) + right.At<0>(3);
        state[1] = state[2] + left.At<0>(3) + right.At<0>(4);
        state[2] = state[3] + left.At<0>(4) + right.At<0>(0);
        state[3] = state[4] + left.At<0>(0) + right.At<0>(1);
        state[4] = state[0] + left.At<0>(1) + right.At<0>(2);
        state[0] = first;
    }
}
