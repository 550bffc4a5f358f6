/*
 * Converts elements of the field modulo 2^255 - 19 from and to bytes, and computes their long
 * powers. Tests of parity and zero go through ToBytes, because limbs can hold the same number in
 * several forms. Inversion and the power for square roots share one chain of squarings.
 */
#include "crypto/publickey/edwards/Fe25519.h"

#include "runtime/ByteOrder.h"

namespace {

Fe25519 SquareTimes(Fe25519 element, int count) {
    for (int i = 0; i < count; i++) {
        element = Square(element);
    }
    return element;
}

// x^(2^250 - 1), with which both long powers begin, and x^11.
struct CommonPowers {
    Fe25519 power250, power11;

    // Squaring x^(2^a - 1) b times and multiplying by x^(2^b - 1) gives x^(2^(a + b) - 1). The
    // chain starts with 22 + 9 = 31 = 2^5 - 1.
    explicit CommonPowers(const Fe25519& x) {
        const Fe25519 power2 = Square(x);
        const Fe25519 power9 = SquareTimes(power2, 2) * x;
        power11 = power9 * power2;
        const Fe25519 ones5 = Square(power11) * power9;  // x^(2^5 - 1)
        const Fe25519 ones10 = SquareTimes(ones5, 5) * ones5;
        const Fe25519 ones20 = SquareTimes(ones10, 10) * ones10;
        const Fe25519 ones40 = SquareTimes(ones20, 20) * ones20;
        const Fe25519 ones50 = SquareTimes(ones40, 10) * ones10;
        const Fe25519 ones100 = SquareTimes(ones50, 50) * ones50;
        const Fe25519 ones200 = SquareTimes(ones100, 100) * ones100;
        power250 = SquareTimes(ones200, 50) * ones50;
    }
};

}  // namespace

Fe25519 Fe25519::FromBytes(const std::uint8_t* bytes) {
    // The limbs start at bits 0, 51, 102, 153 and 204. The second, for instance, is read from byte
    // 6, bit 48, and shifted by 3. The last read ends exactly at byte 32.
    return {{LoadLittle<Limb>(bytes) & kMask51, LoadLittle<Limb>(bytes + 6) >> 3 & kMask51,
             LoadLittle<Limb>(bytes + 12) >> 6 & kMask51,
             LoadLittle<Limb>(bytes + 19) >> 1 & kMask51,
             LoadLittle<Limb>(bytes + 24) >> 12 & kMask51}};
}

void Fe25519::ToBytes(std::uint8_t* out) const {
    // After this the value is below twice the prime.
    Fe25519 t = *this * 1;
    // Whether it is the prime or more: then adding 19 carries out of the highest limb.
    Limb carry = 19;
    for (const Limb limb : t.limbs) {
        carry = (limb + carry) >> 51;
    }
    carry *= 19;
    // Adding 19 and dropping bit 255 subtracts the prime. The prime itself becomes 2^255 and then
    // 0.
    for (Limb& limb : t.limbs) {
        limb += carry;
        carry = limb >> 51;
        limb &= kMask51;
    }
    const Limb* l = t.limbs;
    StoreLittle(out, l[0] | l[1] << 51);
    StoreLittle(out + 8, l[1] >> 13 | l[2] << 38);
    StoreLittle(out + 16, l[2] >> 26 | l[3] << 25);
    StoreLittle(out + 24, l[3] >> 39 | l[4] << 12);
}

Limb Fe25519::IsOdd() const {
    std::uint8_t bytes[32];
    ToBytes(bytes);
    return bytes[0] & 1;
}

bool Fe25519::IsZero() const {
    std::uint8_t bytes[32], all = 0;
    ToBytes(bytes);
    for (const std::uint8_t byte : bytes) {
        all |= byte;
    }
    return all == 0;
}

// x^(2^255 - 21).
Fe25519 Fe25519::Invert() const {
    // The exponent is (2^250 - 1) * 2^5 + 11 = 2^255 - 21, the prime less 2.
    const CommonPowers powers(*this);
    return SquareTimes(powers.power250, 5) * powers.power11;
}

// x^(2^252 - 3).
Fe25519 Fe25519::PowPMinus5Over8() const {
    // (2^250 - 1) * 4 + 1 is 2^252 - 3.
    return SquareTimes(CommonPowers(*this).power250, 2) * *this;
}
