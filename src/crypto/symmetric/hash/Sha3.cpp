/*
 * Absorbs a message into a state of 25 lanes of 64 bits and squeezes a digest of the asked length
 * from it. Update XORs input into the first `rate_` bytes and permutes each time they are full;
 * Final adds the padding and permutes before every portion of output. Between calls `position_`
 * stays below `rate_`, which Update and Final both count on to find the next byte. Final does not
 * reset the state, so Init has to come before another message.
 */
#include "crypto/symmetric/hash/Sha3.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "runtime/ByteOrder.h"

namespace {

constexpr std::uint64_t kRoundConstants[24] = {
    0x0000000000000001, 0x0000000000008082, 0x800000000000808a, 0x8000000080008000,
    0x000000000000808b, 0x0000000080000001, 0x8000000080008081, 0x8000000000008009,
    0x000000000000008a, 0x0000000000000088, 0x0000000080008009, 0x000000008000000a,
    0x000000008000808b, 0x800000000000008b, 0x8000000000008089, 0x8000000000008003,
    0x8000000000008002, 0x8000000000000080, 0x000000000000800a, 0x800000008000000a,
    0x8000000080008081, 0x8000000000008080, 0x0000000080000001, 0x8000000080008008};

constexpr int kRotations[25] = {0,  1,  62, 28, 27, 36, 44, 6,  55, 20, 3,  10, 43,
                                25, 39, 41, 45, 15, 21, 8,  18, 2,  61, 56, 14};

// Keccak-f[1600]: the lane of column x and row y is lanes[x + 5 * y].
void Permute(std::uint64_t* lanes) {
    for (const std::uint64_t constant : kRoundConstants) {
        // `moved` has to be a second array: written in place, the moves below would overwrite
        // lanes that are still to be read.
        std::uint64_t parity[5], moved[25];
#pragma GCC unroll 5
        for (int x = 0; x < 5; x++) {
            parity[x] = lanes[x] ^ lanes[x + 5] ^ lanes[x + 10] ^ lanes[x + 15] ^ lanes[x + 20];
        }
#pragma GCC unroll 25
        for (int i = 0; i < 25; i++) {
            const int x = i % 5, y = i / 5;
            // Each lane takes in the parity of the column before it and that of the column behind
            // it, the latter rotated by one bit.
            const std::uint64_t mixed =
                lanes[i] ^ parity[(x + 4) % 5] ^ std::rotl(parity[(x + 1) % 5], 1);
            // The lane goes to column y and row 2x + 3y. For i = 6, x and y are 1, so it is
            // rotated by 44 and lands at 1 + 5 * (5 % 5) = 1.
            moved[y + 5 * ((2 * x + 3 * y) % 5)] = std::rotl(mixed, kRotations[i]);
        }
#pragma GCC unroll 25
        for (int i = 0; i < 25; i++) {
            const int row = i - i % 5;
            // All three operands come from `moved`, so a row's new lanes do not disturb its
            // remaining ones.
            lanes[i] = moved[i] ^ (~moved[row + (i + 1) % 5] & moved[row + (i + 2) % 5]);
        }
        lanes[0] ^= constant;
    }
}

}  // namespace

void Sha3::Init() {
    std::memset(lanes_, 0, sizeof lanes_);
    position_ = 0;
}

void Sha3::Update(const void* data, std::int64_t length) {
    const auto* from = static_cast<const std::uint8_t*>(data);
    while (length > 0) {
        // Whole lanes are taken only from a lane boundary; otherwise single bytes lead up to the
        // next one. The usual rates, such as 136, are multiples of 8, so a lane does not run past
        // `rate_`.
        const bool wholeLane = position_ % 8 == 0 && length >= 8;
        const int taken = wholeLane ? 8 : 1;
        lanes_[position_ / 8] ^= wholeLane
                                     ? LoadLittle<std::uint64_t>(from)
                                     : static_cast<std::uint64_t>(*from) << (8 * (position_ % 8));
        from += taken;
        length -= taken;
        position_ += taken;
        if (position_ == rate_) {
            Permute(lanes_);
            position_ = 0;
        }
    }
}

void Sha3::Final(std::uint8_t* out, int length) {
    // Update leaves `position_` below `rate_`, so there is room for this byte even if the message
    // filled its last block.
    lanes_[position_ / 8] ^= static_cast<std::uint64_t>(padding_) << (8 * (position_ % 8));
    // Sets the top bit of the last byte of the rate. If only that byte was free, both paddings
    // share it: 0x01 and 0x80 give 0x81.
    lanes_[rate_ / 8 - 1] ^= std::uint64_t{0x80} << 56;
    for (int done = 0; done < length; done += rate_) {
        Permute(lanes_);
        std::uint8_t bytes[200];
        for (int i = 0; i < 25; i++) {
            StoreLittle(bytes + 8 * i, lanes_[i]);
        }
        // The last portion may be shorter: 200 bytes at a rate of 136 come as 136 and 64.
        std::memcpy(out + done, bytes, static_cast<std::size_t>(std::min(rate_, length - done)));
    }
}
