/*
 * Derives the AES tables at compile time and turns a key into the round words that the round
 * template consumes. The inverse box and both mixed tables are computed from the S-box. Callers
 * set the block length, then the key, then process blocks, since the column count decides the
 * round count and the layout of the schedule. An inverse schedule is a forward one reordered and
 * mixed, which lets both directions share one round loop.
 */
#include "crypto/symmetric/aes/Rijndael.h"

#include <utility>

namespace {

// The argument must fit in a byte, so that x >> 7 is 0 or 1: 0x80 becomes 0x100 ^ 0x11b = 0x1b.
constexpr std::uint32_t Double(std::uint32_t x) {
    return (x << 1 ^ (x >> 7) * 0x11b) & 255;
}

// The S-box: the inverse in the field of 256 elements, then an affine mapping of its bits. 3 is a
// generator of the field, and the two running products are inverse to each other.
constexpr std::array<std::uint8_t, 256> MakeBox() {
    std::array<std::uint8_t, 256> box{};
    std::uint32_t element = 1, inverse = 1;
    do {
        element ^= Double(element);
        inverse ^= inverse << 1;  // divides by 3
        inverse ^= inverse << 2;
        inverse ^= inverse << 4;
        // Cuts off the bits shifted past the byte and folds in 9 if bit 7 is set. From 1 the steps
        // give 3, 15, 255 and then 0xf6, the inverse of 3.
        inverse = (inverse & 255) ^ (inverse >> 7 & 1) * 9;
        // With the byte written twice, a right shift acts as a rotation once the cast keeps the
        // low eight bits.
        const std::uint32_t doubled = inverse | inverse << 8;
        box[element] = static_cast<std::uint8_t>(inverse ^ doubled >> 4 ^ doubled >> 5 ^
                                                 doubled >> 6 ^ doubled >> 7 ^ 0x63);
    } while (element != 1);
    // Zero has no inverse, and the powers of 3 never reach it.
    box[0] = 0x63;
    return box;
}

constexpr std::array<std::uint8_t, 256> Invert(const std::array<std::uint8_t, 256>& box) {
    std::array<std::uint8_t, 256> inverse{};
    for (int i = 0; i < 256; i++) {
        inverse[box[i]] = static_cast<std::uint8_t>(i);
    }
    return inverse;
}

// Twice every byte of a word.
constexpr std::uint32_t DoubleBytes(std::uint32_t word) {
    return (word & 0x7f7f7f7f) << 1 ^ (word >> 7 & 0x01010101) * 0x1b;
}

// The lowest byte comes out as 2*b0 ^ 3*b1 ^ b2 ^ b3; the rotations give the other rows the same
// pattern.
constexpr std::uint32_t MixColumn(std::uint32_t column) {
    const std::uint32_t turned = std::rotr(column, 8);
    return DoubleBytes(column ^ turned) ^ turned ^ std::rotr(column, 16) ^ std::rotr(column, 24);
}

// The inverse matrix is the matrix times a sparse one with the entries 5 and 4.
constexpr std::uint32_t InverseMixColumn(std::uint32_t column) {
    const std::uint32_t quadruple = DoubleBytes(DoubleBytes(column ^ std::rotr(column, 16)));
    return MixColumn(column ^ quadruple);
}

// Each entry is the mixed column of a box byte in row 0 with zeros below; the rounds rotate it for
// the other rows. For byte 0 the box gives 0x63 and kAesMixed holds 0xa56363c6.
template <std::uint32_t (*kMix)(std::uint32_t)>
constexpr RijndaelTable MixBox(const std::array<std::uint8_t, 256>& box) {
    RijndaelTable table{};
    for (int i = 0; i < 256; i++) {
        table[i] = kMix(box[i]);
    }
    return table;
}

template <KeySchedule kDirection>
void RunRounds(const std::uint32_t* words, int columns, int rounds, const std::uint8_t* in,
               std::uint8_t* out) {
    if (columns == 4) {
        RunRijndaelRounds<4, kDirection>(words, rounds, in, out);
    } else if (columns == 6) {
        RunRijndaelRounds<6, kDirection>(words, rounds, in, out);
    } else {
        RunRijndaelRounds<8, kDirection>(words, rounds, in, out);
    }
}

}  // namespace

constexpr std::array<std::uint8_t, 256> kAesBox = MakeBox();
constexpr std::array<std::uint8_t, 256> kAesInverseBox = Invert(kAesBox);
constexpr RijndaelTable kAesMixed = MixBox<MixColumn>(kAesBox);
constexpr RijndaelTable kAesInverseMixed = MixBox<InverseMixColumn>(kAesInverseBox);

std::uint32_t AesSubstituteWord(std::uint32_t word) {
    std::uint32_t result = 0;
    for (int shift = 0; shift < 32; shift += 8) {
        result |= static_cast<std::uint32_t>(kAesBox[word >> shift & 255]) << shift;
    }
    return result;
}

void ExpandRijndaelKey(const std::uint8_t* key, int keyLength, int columns, KeySchedule schedule,
                       SubstituteWord substitute, std::uint32_t* words) {
    const int keyWords = keyLength / 4;
    const int rounds = RijndaelRoundCount(keyLength, columns);
    const int count = columns * (rounds + 1);
    std::uint32_t constant = 1;
    for (int i = 0; i < count; i++) {
        if (i < keyWords) {
            words[i] = LoadLittle<std::uint32_t>(key + 4 * i);
            continue;
        }
        std::uint32_t last = words[i - 1];
        if (i % keyWords == 0) {
            // The first byte of a word is its lowest, so rotating right by 8 moves it to the end,
            // and the constant lands in the new first byte.
            last = substitute(std::rotr(last, 8)) ^ constant;
            constant = Double(constant);
        } else if (keyWords > 6 && i % keyWords == 4) {
            last = substitute(last);
        }
        words[i] = words[i - keyWords] ^ last;
    }
    if (schedule == KeySchedule::Forward) {
        return;
    }
    // Reverses the order of the round keys but keeps the columns within each.
    for (int first = 0, last = rounds; first < last; first++, last--) {
        for (int i = 0; i < columns; i++) {
            std::swap(words[columns * first + i], words[columns * last + i]);
        }
    }
    // The inverse rounds mix before they add the key, so the inner keys must be mixed too. The
    // first and last keys are added without mixing and stay as they are.
    for (int i = columns; i < columns * rounds; i++) {
        words[i] = InverseMixColumn(words[i]);
    }
}

void Rijndael::SetKey(const std::uint8_t* key, int length, KeySchedule schedule) {
    rounds_ = RijndaelRoundCount(length, columns_);
    ExpandRijndaelKey(key, length, columns_, schedule, AesSubstituteWord, words_);
}

void Rijndael::EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const {
    RunRounds<KeySchedule::Forward>(words_, columns_, rounds_, in, out);
}

// Needs a schedule made with KeySchedule::Inverse. The block is read whole before output is
// stored, so in and out may be the same.
void Rijndael::DecryptBlock(const std::uint8_t* in, std::uint8_t* out) const {
    RunRounds<KeySchedule::Inverse>(words_, columns_, rounds_, in, out);
}
