// Inverses modulo an odd number in constant time, after Bernstein and Yang ("Fast constant-time gcd
// computation and modular inversion", 2019): several times faster than a power, and right for any
// odd modulus.
#pragma once

#include <array>

#include "crypto/publickey/Wiped.h"
#include "crypto/publickey/bignum/limbs.h"

// Works on signed numbers in limbs of 62 bits, 59 steps at a time: one batch looks at the lowest
// limbs only, and leaves a matrix that is then applied to the whole numbers.
template <std::size_t kCount>
class ModularInverse {
public:
    using Number = std::array<Limb, kCount>;

    explicit ModularInverse(const Number& modulus)
        : modulus_(Split(modulus)), inverse_(InverseOfOddLimb(modulus[0]) & kMask) {}

    // `out` may be the source, which is below the modulus. Without an inverse the result is 0 or
    // means nothing.
    void Invert(Number& out, const Number& source) const;

private:
    using Signed = std::int64_t;
    __extension__ using WideSigned = __int128;
    static constexpr std::size_t kLimbs = (64 * kCount + 1) / 62 + 1;
    static constexpr Limb kMask = ~Limb{0} >> 2;
    // No number takes more than about 2.31 steps for every bit.
    static constexpr std::size_t kBatches = 64 * kCount * 5 / 2 / 59 + 1;

    struct Wide {
        Signed limbs[kLimbs];
    };
    struct Matrix {
        Signed u, v, q, r;
    };
    struct State {
        Wide f, g;  // the numbers of the Euclidean algorithm, g going to 0 and f to 1 or -1
        Wide d, e;  // source * d = f and source * e = g
    };

    static Wide Split(const Number& number);
    static Signed Step(Signed zeta, Limb f, Limb g, Matrix& matrix);
    static void Apply(const Matrix& m, Wide& f, Wide& g);
    void ApplyModulo(const Matrix& m, Wide& d, Wide& e) const;
    void AddModulusIfNegative(Wide& number) const;
    static void Carry(Wide& number);

    Wide modulus_;
    Limb inverse_;  // of the modulus, modulo 2^62
};

template <std::size_t kCount>
typename ModularInverse<kCount>::Wide ModularInverse<kCount>::Split(const Number& number) {
    Wide wide = {};
    for (std::size_t i = 0; i < kLimbs; i++) {
        const std::size_t index = 62 * i / 64, shift = 62 * i % 64;
        const Limb low = index < kCount ? number[index] >> shift : 0;
        const Limb high = shift > 0 && index + 1 < kCount ? number[index + 1] << (64 - shift) : 0;
        wide.limbs[i] = static_cast<Signed>((low | high) & kMask);
    }
    return wide;
}

// 59 steps on the lowest bits. The matrix is scaled by 2^62, as if there had been 62 of them.
template <std::size_t kCount>
typename ModularInverse<kCount>::Signed ModularInverse<kCount>::Step(Signed zeta, Limb f, Limb g,
                                                                     Matrix& matrix) {
    Limb u = 8, v = 0, q = 0, r = 8;
    for (int i = 3; i < 62; i++) {
        const Limb isSwap = HideFromOptimizer(static_cast<Limb>(zeta >> 63));
        const Limb isOdd = MaskOfBit(g & 1);
        // g += f or g -= f if it is odd, and the same with the rows of the matrix.
        g += ((f ^ isSwap) - isSwap) & isOdd;
        q += ((u ^ isSwap) - isSwap) & isOdd;
        r += ((v ^ isSwap) - isSwap) & isOdd;
        const Limb both = isSwap & isOdd;
        zeta = (zeta ^ static_cast<Signed>(both)) - 1;
        f += g & both;
        u += q & both;
        v += r & both;
        g >>= 1;
        u <<= 1;
        v <<= 1;
    }
    matrix = {static_cast<Signed>(u), static_cast<Signed>(v), static_cast<Signed>(q),
              static_cast<Signed>(r)};
    return zeta;
}

// (f, g) = matrix * (f, g) / 2^62, which leaves no remainder.
template <std::size_t kCount>
void ModularInverse<kCount>::Apply(const Matrix& m, Wide& f, Wide& g) {
    WideSigned sumF = 0, sumG = 0;
    for (std::size_t i = 0; i < kLimbs; i++) {
        const WideSigned limbF = f.limbs[i], limbG = g.limbs[i];
        sumF += m.u * limbF + m.v * limbG;
        sumG += m.q * limbF + m.r * limbG;
        if (i > 0) {
            f.limbs[i - 1] = static_cast<Signed>(static_cast<Limb>(sumF) & kMask);
            g.limbs[i - 1] = static_cast<Signed>(static_cast<Limb>(sumG) & kMask);
        }
        sumF >>= 62;
        sumG >>= 62;
    }
    f.limbs[kLimbs - 1] = static_cast<Signed>(sumF);
    g.limbs[kLimbs - 1] = static_cast<Signed>(sumG);
}

// The same modulo the modulus: multiples of it clear the lowest 62 bits first, and keep the results
// between -2 * modulus and the modulus.
template <std::size_t kCount>
void ModularInverse<kCount>::ApplyModulo(const Matrix& m, Wide& d, Wide& e) const {
    const Signed dIsNegative = d.limbs[kLimbs - 1] >> 63, eIsNegative = e.limbs[kLimbs - 1] >> 63;
    Signed timesD = (m.u & dIsNegative) + (m.v & eIsNegative);
    Signed timesE = (m.q & dIsNegative) + (m.r & eIsNegative);
    const auto lowest = [&](Signed x, Signed y) {
        return static_cast<Limb>(x) * static_cast<Limb>(d.limbs[0]) +
               static_cast<Limb>(y) * static_cast<Limb>(e.limbs[0]);
    };
    const Limb lowD = inverse_ * lowest(m.u, m.v), lowE = inverse_ * lowest(m.q, m.r);
    timesD -= static_cast<Signed>((lowD + static_cast<Limb>(timesD)) & kMask);
    timesE -= static_cast<Signed>((lowE + static_cast<Limb>(timesE)) & kMask);
    WideSigned sumD = 0, sumE = 0;
    for (std::size_t i = 0; i < kLimbs; i++) {
        const WideSigned limbD = d.limbs[i], limbE = e.limbs[i], limb = modulus_.limbs[i];
        sumD += m.u * limbD + m.v * limbE + timesD * limb;
        sumE += m.q * limbD + m.r * limbE + timesE * limb;
        if (i > 0) {
            d.limbs[i - 1] = static_cast<Signed>(static_cast<Limb>(sumD) & kMask);
            e.limbs[i - 1] = static_cast<Signed>(static_cast<Limb>(sumE) & kMask);
        }
        sumD >>= 62;
        sumE >>= 62;
    }
    d.limbs[kLimbs - 1] = static_cast<Signed>(sumD);
    e.limbs[kLimbs - 1] = static_cast<Signed>(sumE);
}

template <std::size_t kCount>
void ModularInverse<kCount>::AddModulusIfNegative(Wide& number) const {
    const Signed isNegative = number.limbs[kLimbs - 1] >> 63;
    for (std::size_t i = 0; i < kLimbs; i++) {
        number.limbs[i] += modulus_.limbs[i] & isNegative;
    }
}

template <std::size_t kCount>
void ModularInverse<kCount>::Carry(Wide& number) {
    for (std::size_t i = 0; i + 1 < kLimbs; i++) {
        number.limbs[i + 1] += number.limbs[i] >> 62;
        number.limbs[i] &= static_cast<Signed>(kMask);
    }
}

template <std::size_t kCount>
void ModularInverse<kCount>::Invert(Number& out, const Number& source) const {
    Wiped<State> state = {{modulus_, Split(source), {}, {{1}}}};
    Wiped<Matrix> matrix;
    Signed zeta = -1;
    for (std::size_t i = 0; i < kBatches; i++) {
        zeta = Step(zeta, static_cast<Limb>(state.f.limbs[0]), static_cast<Limb>(state.g.limbs[0]),
                    matrix);
        ApplyModulo(matrix, state.d, state.e);
        Apply(matrix, state.f, state.g);
    }
    // Now source * d is 1 or -1.
    AddModulusIfNegative(state.d);
    const Signed isNegative = state.f.limbs[kLimbs - 1] >> 63;
    for (Signed& limb : state.d.limbs) {
        limb = (limb ^ isNegative) - isNegative;
    }
    Carry(state.d);
    AddModulusIfNegative(state.d);
    Carry(state.d);
    for (std::size_t i = 0; i < kCount; i++) {
        const std::size_t index = 64 * i / 62, shift = 64 * i % 62;
        const auto limb = [&](std::size_t at) {
            return at < kLimbs ? static_cast<Limb>(state.d.limbs[at]) : 0;
        };
        out[i] = limb(index) >> shift | limb(index + 1) << (62 - shift);
    }
}
