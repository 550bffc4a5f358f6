/*
 * Enciphers 16-byte blocks with Twofish, doing most of the work in SetKey. That call derives 40
 * subkeys and four tables which join the key-dependent S-boxes with the diffusion matrix, so a
 * round needs just eight lookups, additions and rotations. EncryptBlock and DecryptBlock read the
 * same subkeys and tables and run the rounds in opposite order. SetKey must come before either of
 * them.
 */
#include "crypto/symmetric/block/Twofish.h"

#include <strings.h>

#include <array>
#include <bit>
#include <cstring>
#include <utility>

#include "runtime/ByteOrder.h"

namespace {

// The product in the field of 256 elements with that polynomial.
constexpr std::uint32_t Multiply(std::uint32_t a, std::uint32_t b, std::uint32_t polynomial) {
    // Multiplies by shifting and adding without carries; a must be below 256. The polynomial
    // includes bit 8, so it clears the bit that the shift pushes out: 0x80 times 2 under 0x169 is
    // 0x100 ^ 0x169 = 0x69.
    std::uint32_t product = 0;
    for (; b != 0; b >>= 1) {
        product ^= (b & 1) * a;
        a = a << 1 ^ (a >> 7) * polynomial;
    }
    return product;
}

// The two fixed permutations of bytes, made from permutations of half bytes.
constexpr std::uint8_t kHalfBytes[2][4][16] = {
    {{8, 1, 7, 13, 6, 15, 3, 2, 0, 11, 5, 9, 14, 12, 10, 4},
     {14, 12, 11, 8, 1, 2, 3, 5, 15, 4, 10, 6, 7, 0, 9, 13},
     {11, 10, 5, 14, 6, 13, 9, 0, 12, 8, 15, 3, 2, 4, 7, 1},
     {13, 7, 15, 4, 1, 2, 6, 14, 9, 11, 3, 0, 8, 5, 12, 10}},
    {{2, 8, 11, 13, 15, 7, 6, 14, 3, 1, 9, 4, 0, 10, 12, 5},
     {1, 14, 2, 11, 4, 12, 3, 7, 6, 13, 10, 5, 15, 9, 0, 8},
     {4, 12, 7, 5, 1, 6, 9, 10, 0, 14, 13, 8, 2, 11, 3, 15},
     {11, 9, 5, 1, 12, 3, 13, 14, 6, 4, 7, 15, 2, 0, 8, 10}}};

using BytePermutation = std::array<std::uint8_t, 256>;

constexpr std::array<BytePermutation, 2> kPermutations = [] {
    std::array<BytePermutation, 2> permutations{};
    for (int which = 0; which < 2; which++) {
        for (int x = 0; x < 256; x++) {
            int a = x >> 4, b = x & 15;
            for (int step = 0; step < 4; step += 2) {
                // Must be worked out before a is overwritten. For x = 0 in the first permutation,
                // a and b become 8 and 14, then mixed is 15 and they become 9 and 10, so the
                // result is 0xa9.
                const int mixed = a ^ (b >> 1 | (b & 1) << 3) ^ (a & 1) << 3;
                a = kHalfBytes[which][step][a ^ b];
                b = kHalfBytes[which][step + 1][mixed];
            }
            permutations[which][x] = static_cast<std::uint8_t>(b << 4 | a);
        }
    }
    return permutations;
}();

// Column n says what byte n of the input adds to the four bytes of the result.
constexpr std::uint8_t kDiffusion[4][4] = {{0x01, 0x5b, 0xef, 0xef},
                                           {0xef, 0xef, 0x5b, 0x01},
                                           {0x5b, 0xef, 0x01, 0xef},
                                           {0x5b, 0x01, 0xef, 0x5b}};

// Holds the matrix product for each byte value in each place, with row 0 in the lowest byte. The
// value 1 in column 1 gives 0x015befef. Exclusive or of four entries is then the whole product.
constexpr std::array<std::array<std::uint32_t, 256>, 4> kDiffused = [] {
    std::array<std::array<std::uint32_t, 256>, 4> table{};
    for (int column = 0; column < 4; column++) {
        for (std::uint32_t x = 0; x < 256; x++) {
            for (int row = 0; row < 4; row++) {
                table[column][x] |= Multiply(x, kDiffusion[column][row], 0x169) << 8 * row;
            }
        }
    }
    return table;
}();

// Which permutation each byte passes before the key word 3, 2, 1, 0, and at the end.
constexpr std::uint8_t kOrder[5][4] = {
    {1, 0, 0, 1}, {1, 1, 0, 0}, {0, 1, 0, 1}, {0, 0, 1, 1}, {1, 0, 1, 0}};

// One byte through the permutations and the key words, of which there are 2 to 4, then through the
// matrix.
std::uint32_t SubstituteByte(int place, std::uint32_t x, const std::uint32_t* words, int count) {
    // A shorter key enters the chain later: with two words the loop starts at row 2 of kOrder,
    // with four at row 0.
    for (int i = count - 1; i >= 0; i--) {
        x = kPermutations[kOrder[3 - i][place]][x] ^ (words[i] >> 8 * place & 255);
    }
    // The last permutation is followed by no key word, only by the matrix.
    return kDiffused[place][kPermutations[kOrder[4][place]][x]];
}

// Puts the same byte in all four places, as the subkeys are derived from a counter and not from
// data.
std::uint32_t SubstituteRepeated(std::uint32_t x, const std::uint32_t* words, int count) {
    return SubstituteByte(0, x, words, count) ^ SubstituteByte(1, x, words, count) ^
           SubstituteByte(2, x, words, count) ^ SubstituteByte(3, x, words, count);
}

// The word that eight bytes of the key give to the S-boxes (a Reed-Solomon code).
std::uint32_t BoxWord(const std::uint8_t* key) {
    constexpr std::uint8_t kCode[4][8] = {{0x01, 0xa4, 0x55, 0x87, 0x5a, 0x58, 0xdb, 0x9e},
                                          {0xa4, 0x56, 0x82, 0xf3, 0x1e, 0xc6, 0x68, 0xe5},
                                          {0x02, 0xa1, 0xfc, 0xc1, 0x47, 0xae, 0x3d, 0x19},
                                          {0xa4, 0x55, 0x87, 0x5a, 0x58, 0xdb, 0x9e, 0x03}};
    std::uint32_t word = 0;
    for (int row = 0; row < 4; row++) {
        for (int i = 0; i < 8; i++) {
            // Each row of the code gives one byte of the word, row 0 the lowest. This field has
            // another polynomial than the diffusion matrix.
            word ^= Multiply(key[i], kCode[row][i], 0x14d) << 8 * row;
        }
    }
    return word;
}

}  // namespace

void Twofish::SetKey(const std::uint8_t* key, int length) {
    // Shorter keys are filled up with zeros to the next multiple of eight: 20 bytes count as 24
    // and give three words. More than 32 would overrun the array, and 9 to 32 give the 2 to 4
    // words that SubstituteByte expects.
    std::uint8_t bytes[32] = {};
    std::memcpy(bytes, key, static_cast<std::size_t>(length));
    const int count = (length + 7) / 8;
    std::uint32_t even[4], odd[4], box[4];
    for (int i = 0; i < count; i++) {
        even[i] = LoadLittle<std::uint32_t>(bytes + 8 * i);
        odd[i] = LoadLittle<std::uint32_t>(bytes + 8 * i + 4);
        // The words for the S-boxes are kept in reverse, so that the one from the first eight key
        // bytes is the first that SubstituteByte applies.
        box[count - 1 - i] = BoxWord(bytes + 8 * i);
    }
    for (std::uint32_t i = 0; i < 40; i += 2) {
        // Even counters go with the even key words and odd ones with the odd. The two results are
        // then mixed as a + b and a + 2b modulo 2^32, the same way as in a round.
        const std::uint32_t a = SubstituteRepeated(i, even, count);
        const std::uint32_t b = std::rotl(SubstituteRepeated(i + 1, odd, count), 8);
        subkeys_[i] = a + b;
        subkeys_[i + 1] = std::rotl(a + 2 * b, 9);
    }
    // Runs each byte value through the keyed chain once, so that the block calls need not walk
    // through it again.
    for (int place = 0; place < 4; place++) {
        for (std::uint32_t x = 0; x < 256; x++) {
            boxes_[place][x] = SubstituteByte(place, x, box, count);
        }
    }
    // Wipes the copies of the key in a way the compiler may not drop, as it could a plain memset
    // before the return.
    explicit_bzero(bytes, sizeof bytes);
    explicit_bzero(even, sizeof even);
    explicit_bzero(odd, sizeof odd);
    explicit_bzero(box, sizeof box);
}

inline std::uint32_t Twofish::Substitute(std::uint32_t word) const {
    return boxes_[0][word & 255] ^ boxes_[1][word >> 8 & 255] ^ boxes_[2][word >> 16 & 255] ^
           boxes_[3][word >> 24];
}

void Twofish::EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const {
    std::uint32_t r[4];
    for (int i = 0; i < 4; i++) {
        // Subkeys 0 to 3 are mixed into the input, 4 to 7 into the output, and the rounds take two
        // each from 8 to 39.
        r[i] = LoadLittle<std::uint32_t>(in + 4 * i) ^ subkeys_[i];
    }
    for (int round = 0; round < 16; round++) {
        const std::uint32_t a = Substitute(r[0]), b = Substitute(std::rotl(r[1], 8));
        // One word is rotated after the exclusive or and the other before it, so DecryptBlock has
        // to turn both the opposite way and in the opposite order.
        r[2] = std::rotr(r[2] ^ (a + b + subkeys_[8 + 2 * round]), 1);
        r[3] = std::rotl(r[3], 1) ^ (a + 2 * b + subkeys_[9 + 2 * round]);
        std::swap(r[0], r[2]);
        std::swap(r[1], r[3]);
    }
    for (int i = 0; i < 4; i++) {
        // The index i ^ 2 takes the words in the order 2, 3, 0, 1, which undoes the exchange of
        // the last round.
        StoreLittle(out + 4 * i, r[i ^ 2] ^ subkeys_[4 + i]);
    }
}

void Twofish::DecryptBlock(const std::uint8_t* in, std::uint8_t* out) const {
    std::uint32_t r[4];
    for (int i = 0; i < 4; i++) {
        // Puts the words back where the last round of EncryptBlock left them. The block is read in
        // full before anything is written, so in and out may be the same.
        r[i ^ 2] = LoadLittle<std::uint32_t>(in + 4 * i) ^ subkeys_[4 + i];
    }
    for (int round = 15; round >= 0; round--) {
        // The exchange ended the round in encryption, so it comes first here. It brings back the
        // r[0] and r[1] from which a and b were made, and these can then be computed again and
        // removed.
        std::swap(r[0], r[2]);
        std::swap(r[1], r[3]);
        const std::uint32_t a = Substitute(r[0]), b = Substitute(std::rotl(r[1], 8));
        r[2] = std::rotl(r[2], 1) ^ (a + b + subkeys_[8 + 2 * round]);
        r[3] = std::rotr(r[3] ^ (a + 2 * b + subkeys_[9 + 2 * round]), 1);
    }
    for (int i = 0; i < 4; i++) {
        StoreLittle(out + 4 * i, r[i] ^ subkeys_[i]);
    }
}
