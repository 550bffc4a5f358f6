/*
 * Computes modulo the prime 2^448 - 2^224 - 1 with eight limbs of 56 bits. Limb 4 starts at 2^224,
 * so whatever leaves the highest limb comes back at limbs 0 and 4. Sums, differences and products
 * all end in Carry, which leaves limbs that may slightly exceed 56 bits but can be used as factors
 * at once. Only ToBytes makes the unique smallest form, so IsOdd and IsZero are built on it.
 */
#include "crypto/publickey/edwards/Fe448.h"

#include "runtime/ByteOrder.h"

namespace {

constexpr Limb kMask56 = (Limb{1} << 56) - 1;
// All 448 bits set, less 2^224, which is the lowest bit of limb 4.
constexpr Limb kPrime[8] = {kMask56,     kMask56, kMask56, kMask56,
                            kMask56 - 1, kMask56, kMask56, kMask56};

// Passes every carry on by one limb. What leaves the highest is worth 2^224 + 1.
Fe448 Carry(const Limb* sums) {
    // Each carry is taken from the limbs as they came in, so a carry caused by this pass stays in
    // its limb.
    const Limb top = sums[7] >> 56;
    Fe448 result = {{(sums[0] & kMask56) + top}};
    for (int i = 1; i < 8; i++) {
        result.limbs[i] = (sums[i] & kMask56) + (sums[i - 1] >> 56);
    }
    result.limbs[4] += top;
    return result;
}

// Runs the carries through in order and then once more with Carry, as the top can make limbs 0 and
// 4 much larger than 56 bits. Sums must stay below 2^120 for their carries to fit in a limb. The
// array is changed.
Fe448 CarryProducts(WideLimb* sums) {
    Limb limbs[8];
    for (int i = 0; i < 7; i++) {
        limbs[i] = static_cast<Limb>(sums[i]) & kMask56;
        sums[i + 1] += static_cast<Limb>(sums[i] >> 56);
    }
    const auto top = static_cast<Limb>(sums[7] >> 56);
    limbs[7] = static_cast<Limb>(sums[7]) & kMask56;
    limbs[0] += top;
    limbs[4] += top;
    return Carry(limbs);
}

struct HalfProduct {
    WideLimb sums[7];
};
// Entry k collects the products a[i] * b[j] with i + j = k. Nothing is carried or reduced, so
// entries 4 to 6 reach beyond the half and are left to the caller.
inline HalfProduct MultiplyHalves(const Limb* a, const Limb* b) {
    const auto times = [](Limb x, Limb y) { return static_cast<WideLimb>(x) * y; };
    return {{times(a[0], b[0]), times(a[0], b[1]) + times(a[1], b[0]),
             times(a[0], b[2]) + times(a[1], b[1]) + times(a[2], b[0]),
             times(a[0], b[3]) + times(a[1], b[2]) + times(a[2], b[1]) + times(a[3], b[0]),
             times(a[1], b[3]) + times(a[2], b[2]) + times(a[3], b[1]),
             times(a[2], b[3]) + times(a[3], b[2]), times(a[3], b[3])}};
}

Fe448 SquareTimes(Fe448 element, int count) {
    for (int i = 0; i < count; i++) {
        element = Square(element);
    }
    return element;
}

}  // namespace

Fe448 operator+(const Fe448& left, const Fe448& right) {
    Limb sums[8];
    for (int i = 0; i < 8; i++) {
        sums[i] = left.limbs[i] + right.limbs[i];
    }
    return Carry(sums);
}

Fe448 operator-(const Fe448& left, const Fe448& right) {
    Limb sums[8];
    for (int i = 0; i < 8; i++) {
        // Twice the prime is added limb by limb, about 2^57 each, so that no limb falls below
        // zero. This holds as long as the limbs on the right are close to 56 bits, as Carry leaves
        // them.
        sums[i] = left.limbs[i] + 2 * kPrime[i] - right.limbs[i];
    }
    return Carry(sums);
}

// With t = 2^224, whose square is t + 1, the halves of (a + bt)(c + dt) are ac + bd and
// (a + b)(c + d) - ac: three products in place of four.
Fe448 operator*(const Fe448& left, const Fe448& right) {
    Limb leftSum[4], rightSum[4];
    for (int i = 0; i < 4; i++) {
        // The sums aren't carried: limbs of about 57 bits still leave ample room in the wide
        // products.
        leftSum[i] = left.limbs[i] + left.limbs[i + 4];
        rightSum[i] = right.limbs[i] + right.limbs[i + 4];
    }
    const HalfProduct low = MultiplyHalves(left.limbs, right.limbs);
    const HalfProduct high = MultiplyHalves(left.limbs + 4, right.limbs + 4);
    const HalfProduct all = MultiplyHalves(leftSum, rightSum);
    WideLimb sums[8];
#pragma GCC unroll 4
    for (int i = 0; i < 4; i++) {
        sums[i] = low.sums[i] + high.sums[i];
        // This can't become negative, since the limbs of the sums are at least those of the lower
        // halves.
        sums[i + 4] = all.sums[i] - low.sums[i];
    }
#pragma GCC unroll 3
    for (int i = 0; i < 3; i++) {
        // Entries 4 to 6 have the weight of another 2^224. Those of the lower half move up to
        // limbs 4 to 6. Those of the upper half, here `overflow`, stand at 2^448 and count at both
        // places.
        const WideLimb overflow = all.sums[i + 4] - low.sums[i + 4];
        sums[i] += overflow;
        sums[i + 4] += low.sums[i + 4] + high.sums[i + 4] + overflow;
    }
    return CarryProducts(sums);
}

Fe448 operator*(const Fe448& left, std::uint32_t right) {
    WideLimb sums[8];
    for (int i = 0; i < 8; i++) {
        sums[i] = static_cast<WideLimb>(left.limbs[i]) * right;
    }
    return CarryProducts(sums);
}

// Fills `out` even when it gives false for a number from the prime on, which X448 makes use of.
bool Fe448::FromBytes(const std::uint8_t* bytes, Fe448& out) {
    for (int i = 0; i < 7; i++) {
        out.limbs[i] = LoadLittle<Limb>(bytes + 7 * i) & kMask56;
    }
    // Reading at byte 49 would pass the end of the 56 bytes, so the last limb is read one byte
    // earlier and shifted.
    out.limbs[7] = LoadLittle<Limb>(bytes + 48) >> 8;
    return CompareLimbs(out.limbs, kPrime, 8) < 0;
}

void Fe448::ToBytes(std::uint8_t* out) const {
    // Below twice the prime after this, and every limb but the highest below 2^56.
    Limb t[8];
    std::copy(limbs, limbs + 8, t);
    // The first pass may push limbs 0 and 4 over 56 bits again by adding the top, so a second one
    // follows.
    for (int pass = 0; pass < 2; pass++) {
        for (int i = 0; i < 7; i++) {
            t[i + 1] += t[i] >> 56;
            t[i] &= kMask56;
        }
        const Limb top = t[7] >> 56;
        t[7] &= kMask56;
        t[0] += top;
        t[4] += top;
    }
    // Subtracts the prime, and adds it again if that was too much.
    std::int64_t carry = 0;
    for (int i = 0; i < 8; i++) {
        // The shift of the signed carry keeps its sign, so a borrow travels on as -1. At the end
        // the carry is -1 if the number was below the prime, and 0 otherwise.
        carry += static_cast<std::int64_t>(t[i] - kPrime[i]);
        t[i] = static_cast<Limb>(carry) & kMask56;
        carry >>= 56;
    }
    const Limb tooMuch = HideFromOptimizer(static_cast<Limb>(carry));
    Limb sum = 0;
    for (int i = 0; i < 8; i++) {
        // With a final carry of -1 the mask is all ones and the prime is added back. For 0, the
        // subtraction borrows 2^448, the prime is added, and the carry beyond the last limb is
        // dropped, which leaves 0.
        sum += t[i] + (kPrime[i] & tooMuch);
        for (int j = 0; j < 7; j++) {
            out[7 * i + j] = static_cast<std::uint8_t>(sum >> (8 * j));
        }
        sum >>= 56;
    }
}

Limb Fe448::IsOdd() const {
    std::uint8_t bytes[56];
    ToBytes(bytes);
    return bytes[0] & 1;
}

bool Fe448::IsZero() const {
    std::uint8_t bytes[56], all = 0;
    ToBytes(bytes);
    // Gathers all bytes without stopping early, so the time doesn't depend on the value.
    for (const std::uint8_t byte : bytes) {
        all |= byte;
    }
    return all == 0;
}

// x^(2^446 - 2^222 - 1), made of powers with exponents 2^n - 1.
Fe448 Fe448::PowPMinus3Over4() const {
    const Fe448& x = *this;
    // Squaring n times and multiplying appends n ones to the exponent: x^3, then x^7, whose
    // exponent is binary 111.
    const Fe448 ones3 = Square(Square(x) * x) * x;
    const Fe448 ones9 = SquareTimes(SquareTimes(ones3, 3) * ones3, 3) * ones3;
    const Fe448 ones18 = SquareTimes(ones9, 9) * ones9;
    const Fe448 ones37 = Square(SquareTimes(ones18, 18) * ones18) * x;
    const Fe448 ones111 = SquareTimes(SquareTimes(ones37, 37) * ones37, 37) * ones37;
    const Fe448 ones222 = SquareTimes(ones111, 111) * ones111;
    const Fe448 ones223 = Square(ones222) * x;
    // The exponent is (2^223 - 1) * 2^223 + 2^222 - 1 = 2^446 - 2^222 - 1.
    return SquareTimes(ones223, 223) * ones222;
}

// x^(2^448 - 2^224 - 3).
Fe448 Fe448::Invert() const {
    // Four times the exponent above plus 1 is the prime less 2. Zero gives 0, so MontgomeryU is 0
    // for a point with x = 0.
    return SquareTimes(PowPMinus3Over4(), 2) * *this;
}
