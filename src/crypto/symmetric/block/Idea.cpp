/*
 * Enciphers 8-byte blocks with IDEA, mixing exclusive or, addition modulo 65536 and multiplication
 * modulo 65537 on 16-bit words. SetKey must come first: it cuts 52 subkeys from the key and, for
 * the inverse schedule, turns them into those that undo the cipher. EncryptBlock then only follows
 * the subkeys it finds, so an object works in the one direction its schedule was made for.
 */
#include "crypto/symmetric/block/Idea.h"

#include <strings.h>

#include <algorithm>

#include "runtime/ByteOrder.h"

namespace {

// The product modulo 65537, where 0 stands for 65536. No branch, since the operands are secret.
std::uint16_t Multiply(std::uint32_t a, std::uint32_t b) {
    // Only for 0 does a - 1 wrap and set the top bit, which adds 65536. The product can reach 2^32
    // and needs 64 bits: 0 times 0 is 65536 * 65536, which leaves 1. A remainder of 65536 becomes
    // 0 again in the cast.
    const std::uint64_t fullA = a + ((a - 1) >> 31 << 16), fullB = b + ((b - 1) >> 31 << 16);
    return static_cast<std::uint16_t>(fullA * fullB % 65537);
}

// x to the power of 65535, which is the inverse since 65537 is prime.
std::uint16_t Invert(std::uint16_t x) {
    std::uint16_t power = x;
    // Each step turns the exponent e into 2e + 1: 1, 3, 7 and so on, up to 65535 after fifteen
    // steps.
    for (int i = 0; i < 15; i++) {
        power = Multiply(Multiply(power, power), x);
    }
    return power;
}

std::uint16_t Negate(std::uint16_t x) {
    return static_cast<std::uint16_t>(-x);
}

}  // namespace

void Idea::SetKey(const std::uint8_t* key, int, KeySchedule schedule) {
    std::uint64_t high = LoadBig<std::uint64_t>(key), low = LoadBig<std::uint64_t>(key + 8);
    for (int i = 0; i < 52; i++) {
        const std::uint64_t half = i % 8 < 4 ? high : low;
        subkeys_[i] = static_cast<std::uint16_t>(half >> (48 - 16 * (i % 4)));
        if (i % 8 == 7) {  // the key turns by 25 bits
            // Both halves need the old value of the other, so the new high half waits until low is
            // done.
            const std::uint64_t turned = high << 25 | low >> 39;
            low = low << 25 | high >> 39;
            high = turned;
        }
    }
    if (schedule == KeySchedule::Inverse) {
        Invert();
    }
}

void Idea::Invert() {
    std::uint16_t inverse[52];
    for (int round = 0; round < 9; round++) {
        // Takes the groups of subkeys from the last to the first, since the last step of the
        // cipher must be undone first.
        const std::uint16_t* from = subkeys_ + 48 - 6 * round;
        std::uint16_t* to = inverse + 6 * round;
        // The middle words change places in every round but the first and the last.
        const int second = round == 0 || round == 8 ? 1 : 2;
        // The :: is needed because the member Invert hides the function.
        to[0] = ::Invert(from[0]);
        to[1] = Negate(from[second]);
        to[2] = Negate(from[3 - second]);
        to[3] = ::Invert(from[3]);
        // The two subkeys of the mixing step are used unchanged, as that step undoes itself. The
        // last group has none, and from[-2] would lie before the array there.
        if (round < 8) {
            to[4] = from[-2];
            to[5] = from[-1];
        }
    }
    std::copy_n(inverse, 52, subkeys_);
    explicit_bzero(inverse, sizeof inverse);
}

void Idea::EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const {
    std::uint16_t x[4];
    for (int i = 0; i < 4; i++) {
        x[i] = LoadBig<std::uint16_t>(in + 2 * i);
    }
    const std::uint16_t* key = subkeys_;
    for (int round = 0; round < 8; round++, key += 6) {
        x[0] = Multiply(x[0], key[0]);
        x[1] = static_cast<std::uint16_t>(x[1] + key[1]);
        x[2] = static_cast<std::uint16_t>(x[2] + key[2]);
        x[3] = Multiply(x[3], key[3]);
        const std::uint16_t first = Multiply(x[0] ^ x[2], key[4]);
        const std::uint16_t second =
            Multiply(static_cast<std::uint16_t>((x[1] ^ x[3]) + first), key[5]);
        const auto sum = static_cast<std::uint16_t>(first + second);
        x[0] ^= second;
        x[3] ^= sum;
        // The middle words change places in each round. The output below takes x[2] before x[1],
        // which takes back the exchange of the eighth round.
        const std::uint16_t middle = x[1] ^ sum;
        x[1] = x[2] ^ second;
        x[2] = middle;
    }
    StoreBig(out, Multiply(x[0], key[0]));
    StoreBig(out + 2, static_cast<std::uint16_t>(x[2] + key[1]));
    StoreBig(out + 4, static_cast<std::uint16_t>(x[1] + key[2]));
    StoreBig(out + 6, Multiply(x[3], key[3]));
}
