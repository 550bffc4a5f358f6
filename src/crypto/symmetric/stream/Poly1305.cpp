/*
 * Computes a 16-byte tag by treating the message as numbers of 16 bytes, adding each to a running
 * sum and multiplying by r modulo 2^130 - 5. Update collects split blocks in rest_ and gives whole
 * ones to the chosen kernel; Finish takes in the remainder, reduces the sum fully and adds s.
 * SetKey must come first, as it also clears the sum and the waiting bytes.
 */
#include "crypto/symmetric/stream/Poly1305.h"

#include <algorithm>

#include "crypto/symmetric/cpu.h"
#include "runtime/ByteOrder.h"

namespace {

using Wide = unsigned __int128;

inline std::uint64_t High(Wide value) {
    return static_cast<std::uint64_t>(value >> 64);
}

// Multiplies the sum by r.
inline void Multiply(Poly1305State& state) {
    const std::uint64_t h0 = state.sum[0], h1 = state.sum[1], h2 = state.sum[2];
    const std::uint64_t r0 = state.r[0], r1 = state.r[1];
    // The lowest two bits of r1 are clear, so that r1 * 2^128 = 5 / 4 * r1 modulo 2^130 - 5.
    const std::uint64_t folded = r1 + (r1 >> 2);

    // Products are gathered by weight: low at 1, middle at 2^64, high at 2^128. Those with r1 that
    // would land 2^128 higher use `folded` instead.
    const Wide low = static_cast<Wide>(h0) * r0 + static_cast<Wide>(h1) * folded;
    const Wide middle =
        static_cast<Wide>(h0) * r1 + static_cast<Wide>(h1) * r0 + h2 * folded + High(low);
    // This fits in 64 bits because h2 stays in single digits and clamping keeps r0 below 2^60.
    const std::uint64_t high = h2 * r0 + High(middle);

    // What lies above 2^130 comes back five times.
    Wide sum = static_cast<Wide>(static_cast<std::uint64_t>(low)) + (high >> 2) + (high & ~3ull);
    // The two shifted terms make five times high / 4: for high = 13 they are 3 and 12, together
    // 15.
    state.sum[0] = static_cast<std::uint64_t>(sum);
    sum = static_cast<Wide>(static_cast<std::uint64_t>(middle)) + High(sum);
    state.sum[1] = static_cast<std::uint64_t>(sum);
    // At most 3 plus a carry of 1, which keeps the next multiplication within its range.
    state.sum[2] = (high & 3) + High(sum);
}

// Takes in one block, whose 2^128 bit is `top`.
inline void AbsorbBlock(Poly1305State& state, const std::uint8_t* block, std::uint64_t top) {
    Wide sum = static_cast<Wide>(state.sum[0]) + LoadLittle<std::uint64_t>(block);
    state.sum[0] = static_cast<std::uint64_t>(sum);
    sum = static_cast<Wide>(state.sum[1]) + LoadLittle<std::uint64_t>(block + 8) + High(sum);
    state.sum[1] = static_cast<std::uint64_t>(sum);
    state.sum[2] += top + High(sum);
    Multiply(state);
}

}  // namespace

void MultiplyPoly1305(Poly1305State& state) {
    Multiply(state);
}

void Poly1305Blocks(Poly1305State& state, const std::uint8_t* data, std::size_t count) {
    for (; count > 0; count--, data += 16) {
        AbsorbBlock(state, data, 1);
    }
}

void Poly1305::SetKey(const std::uint8_t* key) {
    state_ = {};
    state_.r[0] = LoadLittle<std::uint64_t>(key) & 0x0ffffffc0fffffff;
    // Clearing the lowest two bits makes r1 a multiple of 4, without which r1 >> 2 in Multiply
    // would lose bits.
    state_.r[1] = LoadLittle<std::uint64_t>(key + 8) & 0x0ffffffc0ffffffc;
    s_[0] = LoadLittle<std::uint64_t>(key + 16);
    s_[1] = LoadLittle<std::uint64_t>(key + 24);
    restLength_ = 0;
}

void Poly1305::Update(const std::uint8_t* data, std::size_t length) {
    if (restLength_ > 0) {
        // With 10 bytes waiting and 30 arriving, 6 complete the block, 16 go straight to the
        // kernel and 8 wait.
        const std::size_t count = std::min(length, 16 - restLength_);
        std::copy_n(data, count, rest_ + restLength_);
        restLength_ += count;
        data += count;
        length -= count;
        if (restLength_ < 16) {
            return;
        }
        Poly1305Blocks(state_, rest_, 1);
        restLength_ = 0;
    }
    Kernels().poly1305Blocks(state_, data, length / 16);
    restLength_ = length % 16;
    std::copy_n(data + length - restLength_, restLength_, rest_);
}

void Poly1305::Pad() {
    static constexpr std::uint8_t kZeros[16] = {};
    // The outer remainder makes a full multiple of 16 add nothing instead of a block of zeros.
    Update(kZeros, (16 - restLength_) % 16);
}

void Poly1305::Finish(std::uint8_t* tag) {
    if (restLength_ > 0) {
        // The 1 right behind the data replaces the 2^128 bit of a whole block, hence `top` is 0.
        // It tells a short block from the same bytes followed by zeros.
        rest_[restLength_] = 1;
        std::fill(rest_ + restLength_ + 1, rest_ + 16, std::uint8_t{0});
        AbsorbBlock(state_, rest_, 0);
    }
    // The sum is below twice the modulus: take it off when adding 5 passes 2^130.
    const std::uint64_t* sum = state_.sum;
    Wide next = static_cast<Wide>(sum[0]) + 5;
    const auto reduced0 = static_cast<std::uint64_t>(next);
    next = static_cast<Wide>(sum[1]) + High(next);
    const auto reduced1 = static_cast<std::uint64_t>(next);
    // All ones if the sum reached the modulus, else 0, so the choice below needs no branch on
    // secret data. A sum of 2^130 - 2 becomes 2^130 + 3 and is reduced to 3.
    const std::uint64_t passed = 0 - ((sum[2] + High(next)) >> 2);
    next = static_cast<Wide>((sum[0] & ~passed) | (reduced0 & passed)) + s_[0];
    StoreLittle(tag, static_cast<std::uint64_t>(next));
    // The carry out of this word is dropped, since the tag is taken modulo 2^128.
    next = static_cast<Wide>((sum[1] & ~passed) | (reduced1 & passed)) + s_[1] + High(next);
    StoreLittle(tag + 8, static_cast<std::uint64_t>(next));
}
