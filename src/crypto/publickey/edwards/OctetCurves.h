// What Curve25519 and Curve448 have in common: the text in front of what EdDSA hashes, and the
// ladder of X25519 and X448.
#pragma once

#include <cstdint>
#include <iterator>
#include <string_view>

#include "crypto/publickey/Wiped.h"
#include "crypto/publickey/bignum/limbs.h"

// RFC 8032, section 2. Empty for plain Ed25519.
class EdDsaDomain {
public:
    static constexpr std::size_t kMaxContextLength = 255;

    EdDsaDomain() = default;
    // The name has up to 32 characters.
    EdDsaDomain(std::string_view name, bool prehash, std::string_view context) {
        length_ = name.copy(text_, 32);
        text_[length_++] = prehash ? 1 : 0;
        text_[length_++] = static_cast<char>(context.size());
        length_ += context.copy(text_ + length_, kMaxContextLength);
    }
    std::string_view View() const { return {text_, length_}; }

private:
    char text_[34 + kMaxContextLength];
    std::size_t length_ = 0;
};

// Whether the octets are this small number, the u of the base point.
inline bool IsBasePoint(std::string_view u, char base) {
    return u[0] == base && u.find_first_not_of('\0', 1) == std::string_view::npos;
}

template <class Field>
void SwapIf(Limb mask, Field& left, Field& right) {
    for (std::size_t i = 0; i < std::size(left.limbs); i++) {
        const Limb difference = mask & (left.limbs[i] ^ right.limbs[i]);
        left.limbs[i] ^= difference;
        right.limbs[i] ^= difference;
    }
}

template <class Field>
struct LadderPoints {
    Field x2, z2, x3, z3;
};

// RFC 7748, section 5, with its constant a24. The lowest bit of the scalar is 0.
template <class Field>
Field MultiplyOnLadder(const Limb* scalar, std::size_t bits, const Field& u, std::uint32_t a24) {
    Wiped<LadderPoints<Field>> p = {{{{1}}, {{0}}, u, {{1}}}};
    Limb swapped = 0;
    for (std::size_t i = bits; i-- > 0;) {
        const Limb bit = scalar[i / 64] >> (i % 64) & 1;
        const Limb mask = MaskOfBit(bit ^ swapped);
        SwapIf(mask, p.x2, p.x3);
        SwapIf(mask, p.z2, p.z3);
        swapped = bit;
        const Field a = p.x2 + p.z2, b = p.x2 - p.z2;
        const Field da = (p.x3 - p.z3) * a, cb = (p.x3 + p.z3) * b;
        const Field aa = Square(a), bb = Square(b), e = aa - bb;
        p.x3 = Square(da + cb);
        p.z3 = Square(da - cb) * u;
        p.x2 = aa * bb;
        p.z2 = e * (aa + e * a24);
    }
    return p.x2 * p.z2.Invert();
}
