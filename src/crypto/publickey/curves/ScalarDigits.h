// The digits of scalars with which all curves multiply points. Signed digits halve the tables, as
// the negative of a point costs nothing.
#pragma once

#include <array>

#include "crypto/publickey/bignum/limbs.h"

// The 64 bits of a number from any position on; behind its end there are zeros.
inline Limb BitsFrom(const Limb* number, std::size_t count, std::size_t position) {
    const std::size_t index = position / 64, shift = position % 64;
    const Limb low = index < count ? number[index] >> shift : 0;
    const Limb high = shift > 0 && index + 1 < count ? number[index + 1] << (64 - shift) : 0;
    return low | high;
}

// For secrets: one digit between -2^(width - 1) and 2^(width - 1) for every `width` bits. The last
// window must reach a bit beyond the scalar; WindowCount says how many it takes.
struct WindowDigit {
    Limb magnitude;
    Limb negative;  // a mask

    WindowDigit(const Limb* scalar, std::size_t count, std::size_t position, std::size_t width) {
        // The bit below the window adds 1 to it: there the digit below was negative.
        const Limb bits = position == 0 ? scalar[0] << 1 : BitsFrom(scalar, count, position - 1);
        const Limb all = (Limb{2} << width) - 1;
        const Limb window = bits & all;
        negative = MaskOfBit(window >> width);
        const Limb folded = Select(negative, all - window, window);
        magnitude = (folded >> 1) + (folded & 1);
    }
};

constexpr std::size_t WindowCount(std::size_t bits, std::size_t width) {
    return bits / width + 1;
}

// The multiple of a point that belongs to a digit: entry `magnitude` - 1, and zeros for 0. All of
// the table is read. Entries are nothing but limbs.
template <class Entry>
void ReadSecretEntry(Entry& out, const Entry* table, std::size_t size, Limb magnitude) {
    using Block = Limb __attribute__((vector_size(16)));
    using Lanes = std::int32_t __attribute__((vector_size(16)));
    constexpr std::size_t kBlocks = sizeof(Entry) / sizeof(Block);
    constexpr bool kHasRest = sizeof(Entry) % sizeof(Block) != 0;
    const Lanes wanted = Lanes{} + static_cast<std::int32_t>(magnitude);
    Lanes current = {};
    Block found[kBlocks] = {};
    Limb rest = 0;
    for (std::size_t i = 0; i < size; i++) {
        current += 1;
        const Block mask = reinterpret_cast<Block>(current == wanted);
        const auto* entry = reinterpret_cast<const char*>(table + i);  // aligned for limbs only
#pragma GCC unroll 16
        for (std::size_t j = 0; j < kBlocks; j++) {
            Block block;
            std::memcpy(&block, entry + j * sizeof block, sizeof block);
            found[j] |= block & mask;
        }
        if constexpr (kHasRest) {
            Limb last;
            std::memcpy(&last, entry + sizeof found, sizeof last);
            rest |= last & mask[0];
        }
    }
    std::memcpy(&out, found, sizeof found);
    if constexpr (kHasRest) {
        std::memcpy(reinterpret_cast<char*>(&out) + sizeof found, &rest, sizeof rest);
    }
}

// For public scalars: odd digits between -15 and 15, with at least four zeros behind each.
template <std::size_t kBits>
class SparseDigits {
public:
    SparseDigits(const Limb* scalar, std::size_t count) {
        Limb carry = 0;
        for (std::size_t i = 0; i <= kBits;) {
            const Limb window = BitsFrom(scalar, count, i) & 31;
            if ((window & 1) == carry) {
                i++;
                continue;
            }
            const int digit = static_cast<int>(window + carry);
            carry = digit > 16 ? 1 : 0;
            digits_[i] = static_cast<std::int8_t>(carry != 0 ? digit - 32 : digit);
            length_ = i + 1;
            i += 5;
        }
    }

    std::size_t Length() const { return length_; }
    int operator[](std::size_t index) const { return digits_[index]; }

private:
    std::array<std::int8_t, kBits + 1> digits_{};
    std::size_t length_ = 0;
};
