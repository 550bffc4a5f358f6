/*
 * Enciphers blocks with TEA, XTEA and XXTEA, which add shifted and keyed mixtures of some words to
 * others while a running sum changes from cycle to cycle. SetKey must come before the block calls,
 * and Xxtea also needs SetBlockLength, as its cycle count depends on the length. Decryption starts
 * from the sum at which encryption ended and subtracts the same mixtures in reverse order, so both
 * sides must agree on the cycles and, for Xtea, on the mixing.
 */
#include "crypto/symmetric/block/Tea.h"

#include <cstring>

#include "runtime/ByteOrder.h"

namespace {

constexpr std::uint32_t kDelta = 0x9e3779b9;

// Reads 16 bytes whatever length the caller of SetKey gives.
TeaKey LoadKey(const std::uint8_t* key) {
    TeaKey loaded;
    for (int i = 0; i < 4; i++) {
        loaded.words[i] = LoadBig<std::uint32_t>(key + 4 * i);
    }
    return loaded;
}

std::uint32_t TeaMix(std::uint32_t half, std::uint32_t sum, std::uint32_t a, std::uint32_t b) {
    return ((half << 4) + a) ^ ((half >> 5) + b) ^ (sum + half);
}

std::uint32_t XxteaMix(std::uint32_t before, std::uint32_t after, std::uint32_t sum,
                       std::uint32_t keyWord) {
    return ((before >> 5 ^ after << 2) + (after >> 3 ^ before << 4)) ^
           ((sum ^ after) + (keyWord ^ before));
}

}  // namespace

void Tea::SetKey(const std::uint8_t* key, int) {
    key_ = LoadKey(key);
}

void Tea::EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const {
    const std::uint32_t* k = key_.words;
    auto y = LoadBig<std::uint32_t>(in), z = LoadBig<std::uint32_t>(in + 4);
    std::uint32_t sum = 0;
    for (int i = 0; i < cycles_; i++) {
        sum += kDelta;
        y += TeaMix(z, sum, k[0], k[1]);
        // Uses the y just changed, so decryption has to restore z before y.
        z += TeaMix(y, sum, k[2], k[3]);
    }
    StoreBig(out, y);
    StoreBig(out + 4, z);
}

void Tea::DecryptBlock(const std::uint8_t* in, std::uint8_t* out) const {
    const std::uint32_t* k = key_.words;
    auto y = LoadBig<std::uint32_t>(in), z = LoadBig<std::uint32_t>(in + 4);
    // The product wraps modulo 2^32 just as the repeated additions do, so it equals the final sum
    // of EncryptBlock.
    std::uint32_t sum = kDelta * static_cast<std::uint32_t>(cycles_);
    for (int i = 0; i < cycles_; i++) {
        z -= TeaMix(y, sum, k[2], k[3]);
        y -= TeaMix(z, sum, k[0], k[1]);
        sum -= kDelta;
    }
    StoreBig(out, y);
    StoreBig(out + 4, z);
}

void Xtea::SetKey(const std::uint8_t* key, int) {
    key_ = LoadKey(key);
}

inline std::uint32_t Xtea::Mix(std::uint32_t half, std::uint32_t sum, int keyWord) const {
    const std::uint32_t key = sum + key_.words[keyWord];
    // The two forms differ once the addition carries. For a half of 0x11 the published one gives
    // 0x110 + 0x11 = 0x121, the other 0x11 ^ 0x110 = 0x101, before the key comes in.
    return mixing_ == Mixing::Published ? ((half << 4 ^ half >> 5) + half) ^ key
                                        : key ^ ((half >> 5) + half) ^ half << 4;
}

void Xtea::EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const {
    auto y = LoadBig<std::uint32_t>(in), z = LoadBig<std::uint32_t>(in + 4);
    std::uint32_t sum = 0;
    for (int i = 0; i < cycles_; i++) {
        // The sum chooses the key word, by its lowest bits before the step and by bits 11 and 12
        // after it. The first cycle thus takes word 0 and then word 3.
        y += Mix(z, sum, sum & 3);
        sum += kDelta;
        z += Mix(y, sum, sum >> 11 & 3);
    }
    StoreBig(out, y);
    StoreBig(out + 4, z);
}

void Xtea::DecryptBlock(const std::uint8_t* in, std::uint8_t* out) const {
    auto y = LoadBig<std::uint32_t>(in), z = LoadBig<std::uint32_t>(in + 4);
    std::uint32_t sum = kDelta * static_cast<std::uint32_t>(cycles_);
    for (int i = 0; i < cycles_; i++) {
        z -= Mix(y, sum, sum >> 11 & 3);
        sum -= kDelta;
        y -= Mix(z, sum, sum & 3);
    }
    StoreBig(out, y);
    StoreBig(out + 4, z);
}

void Xxtea::SetKey(const std::uint8_t* key, int) {
    key_ = LoadKey(key);
}

// The words stay in the output block between the cycles, whatever the length.
void Xxtea::EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const {
    const int count = blockLength_ / 4;
    // Allows in and out to be the same or to overlap.
    std::memmove(out, in, static_cast<std::size_t>(blockLength_));
    const auto word = [out](int i) { return out + 4 * static_cast<std::ptrdiff_t>(i); };
    auto before = LoadBig<std::uint32_t>(word(count - 1));
    std::uint32_t sum = 0;
    // Short blocks get more cycles: 32 for two words, 19 for four, and 6 from 53 words up.
    for (int cycle = 6 + 52 / count; cycle > 0; cycle--) {
        sum += kDelta;
        for (int i = 0; i < count; i++) {
            // The block is a ring: the last word has the first as its neighbour, already changed
            // in this cycle.
            const auto after = LoadBig<std::uint32_t>(word(i + 1 == count ? 0 : i + 1));
            before = LoadBig<std::uint32_t>(word(i)) +
                     XxteaMix(before, after, sum, key_.words[(i & 3) ^ (sum >> 2 & 3)]);
            StoreBig(word(i), before);
        }
    }
}

void Xxtea::DecryptBlock(const std::uint8_t* in, std::uint8_t* out) const {
    const int count = blockLength_ / 4;
    std::memmove(out, in, static_cast<std::size_t>(blockLength_));
    const auto word = [out](int i) { return out + 4 * static_cast<std::ptrdiff_t>(i); };
    auto after = LoadBig<std::uint32_t>(word(0));
    const int cycles = 6 + 52 / count;
    std::uint32_t sum = kDelta * static_cast<std::uint32_t>(cycles);
    for (int cycle = cycles; cycle > 0; cycle--) {
        // Goes backwards so that both neighbours hold the values they had when encryption changed
        // this word.
        for (int i = count - 1; i >= 0; i--) {
            const auto before = LoadBig<std::uint32_t>(word(i == 0 ? count - 1 : i - 1));
            after = LoadBig<std::uint32_t>(word(i)) -
                    XxteaMix(before, after, sum, key_.words[(i & 3) ^ (sum >> 2 & 3)]);
            StoreBig(word(i), after);
        }
        sum -= kDelta;
    }
}
