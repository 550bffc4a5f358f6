/*
 * Keeps the numbers of RSA and DSA keys in shape: it copies and wipes them, computes parts that
 * follow from others and gives them fixed widths. Lists of pointers to members drive the loops, so
 * that a part is named once and not in each method. Widths are measured without zero bytes in
 * front, because the same number may arrive with a sign byte or with its leading zeros cut off.
 */
#include "crypto/publickey/KeyParts.h"

#include <algorithm>

#include "crypto/publickey/bignum/BigInt.h"

namespace {

struct SizeRule {
    int minimum, maximum, step;
};
// With a step of 8, RSA accepts 1032 bits but not 1028; with a step of 64, DSA accepts 1088 but
// not 1032.
constexpr SizeRule kSizeRules[] = {
    // in the order of KeyFamily
    {384, 4096, 8},
    {512, 4096, 64},
    {512, 4096, 64},
    {128, 128, 1},
};
// The family is the index into the table, so one without a row would read past its end.
static_assert(std::size(kSizeRules) == static_cast<std::size_t>(KeyFamily::Count));

int Pad(SecretString& part, int width) {
    // A missing part stays empty; filled with zeros it would pass for one that is there.
    if (part.IsEmpty()) {
        return 0;
    }
    // The result needs a string of its own, since LeftPadBytes clears its output before it appends
    // the number.
    SecretString padded;
    RETURN_IF_ERROR(LeftPadBytes(part.View(), width, padded));
    return part.Replace(padded.View());
}

int SignificantLength(const ByteString& number) {
    return static_cast<int>(SignificantBytes(number.View()).size());
}

template <class Parts>
using PartOf = SecretString Parts::*;
// A new part must be added here as well, or Clear and CopyFrom pass it over.
constexpr PartOf<RsaKeyParts> kRsaParts[] = {
    &RsaKeyParts::E,  &RsaKeyParts::N,  &RsaKeyParts::P,        &RsaKeyParts::Q,
    &RsaKeyParts::DP, &RsaKeyParts::DQ, &RsaKeyParts::InverseQ, &RsaKeyParts::D};
// The private parts that are about half as long as the modulus; D is as long as the modulus and is
// handled apart.
constexpr PartOf<RsaKeyParts> kRsaHalves[] = {&RsaKeyParts::P, &RsaKeyParts::DP, &RsaKeyParts::Q,
                                              &RsaKeyParts::DQ, &RsaKeyParts::InverseQ};
constexpr PartOf<DsaKeyParts> kDsaParts[] = {&DsaKeyParts::P, &DsaKeyParts::Q, &DsaKeyParts::G,
                                             &DsaKeyParts::Y, &DsaKeyParts::J, &DsaKeyParts::X};

// A number as its value / 8 + 1 bytes, the form in which formats with signed integers keep it.
int Store(const BigInt& value, SecretString& part) {
    part.Wipe();
    return value.ToSignedBytes(part);
}

}  // namespace

bool IsKeySizeAllowed(KeyFamily family, int bits) {
    const SizeRule& rule = kSizeRules[static_cast<int>(family)];
    return bits >= rule.minimum && bits <= rule.maximum && bits % rule.step == 0;
}

std::string_view SignificantBytes(std::string_view number) {
    // With nothing but zeros the search gives npos, which substr would reject with an exception;
    // the minimum turns it into an empty result.
    return number.substr(std::min(number.find_first_not_of('\0'), number.size()));
}

int LeftPadBytes(std::string_view bytes, int width, ByteString& out) {
    const std::string_view number = SignificantBytes(bytes);
    const auto length = static_cast<std::int64_t>(number.size());
    // Reserving comes before clearing, so `out` keeps its contents if memory runs out here.
    RETURN_IF_ERROR(out.Reserve(std::max<std::int64_t>(length, width)));
    out.Clear();
    RETURN_IF_ERROR(out.AppendRepeat(width - length, '\0'));
    return out.Append(number);
}

void RsaKeyParts::Clear() {
    for (const auto part : kRsaParts) {
        (this->*part).Wipe();
    }
}

int RsaKeyParts::CopyFrom(const RsaKeyParts& other) {
    for (const auto part : kRsaParts) {
        RETURN_IF_ERROR((this->*part).Replace((other.*part).View()));
    }
    return 0;
}

void RsaKeyParts::ClearPrivateParts() {
    for (const auto part : kRsaHalves) {
        (this->*part).Wipe();
    }
    D.Wipe();
}

bool RsaKeyParts::HasPrivateKey() const {
    return !N.IsEmpty() && (!D.IsEmpty() || (!P.IsEmpty() && !Q.IsEmpty()));
}

int RsaKeyParts::PadToModulusLength() {
    // A modulus of 257 bytes with a zero in front gives 256, and halves of 128. One of 130
    // significant bytes would round down to 128, so the larger value counts.
    const int width = std::max(ModulusByteLength(), SignificantLength(N));
    int half = (width + 1) / 2;
    for (const auto part : kRsaHalves) {
        // With primes of unequal length the longest part sets the width for all five.
        half = std::max(half, SignificantLength(this->*part));
    }
    RETURN_IF_ERROR(Pad(N, width));
    RETURN_IF_ERROR(Pad(D, width));
    for (const auto part : kRsaHalves) {
        RETURN_IF_ERROR(Pad(this->*part, half));
    }
    return 0;
}

int RsaKeyParts::CompleteCrtParts() {
    // Without all three there is nothing to compute from, which is no error.
    if (D.IsEmpty() || P.IsEmpty() || Q.IsEmpty()) {
        return 0;
    }
    const BigInt d = BigInt::FromUnsignedBytes(D);
    const BigInt p = BigInt::FromUnsignedBytes(P), q = BigInt::FromUnsignedBytes(Q);
    BigInt value;
    if (DP.IsEmpty()) {
        // For p = 11, q = 3 and d = 7 this gives DP = 7 mod 10 = 7, DQ = 7 mod 2 = 1 and InverseQ
        // = 4, as 3 * 4 = 12 leaves 1 modulo 11.
        RETURN_IF_ERROR(d.Mod(p.Subtract(BigInt::One()), value));
        RETURN_IF_ERROR(Store(value, DP));
    }
    if (DQ.IsEmpty()) {
        RETURN_IF_ERROR(d.Mod(q.Subtract(BigInt::One()), value));
        RETURN_IF_ERROR(Store(value, DQ));
    }
    if (InverseQ.IsEmpty()) {
        RETURN_IF_ERROR(q.ModInverse(p, value));
        RETURN_IF_ERROR(Store(value, InverseQ));
    }
    return 0;
}

void DsaKeyParts::Clear() {
    for (const auto part : kDsaParts) {
        (this->*part).Wipe();
    }
}

int DsaKeyParts::CopyFrom(const DsaKeyParts& other) {
    for (const auto part : kDsaParts) {
        RETURN_IF_ERROR((this->*part).Replace((other.*part).View()));
    }
    return 0;
}

bool DsaKeyParts::HasPublicKey() const {
    return !P.IsEmpty() && !Q.IsEmpty() && !G.IsEmpty() && !Y.IsEmpty();
}

bool DsaKeyParts::HasPrivateKey() const {
    return !P.IsEmpty() && !Q.IsEmpty() && !G.IsEmpty() && !X.IsEmpty();
}

int DsaKeyParts::PadToSize() {
    // Lengths of 127, 128 and 129 bytes all give 1024 bits.
    const int bits = (P.Length() * 8 + 8) / 64 * 64;
    int subgroupBits = bits < 2048 ? 160 : 256;
    // At 2048 bits Q may have 224 or 256 bits, so its length decides; 31 to 33 bytes leave room
    // for a lost zero or a sign byte around 32.
    if (bits >= 2048 && bits < 3072 && (Q.Length() < 31 || Q.Length() > 33)) {
        subgroupBits = 224;
    }
    const int width = std::max(bits / 8, SignificantLength(P));
    const int subgroupWidth = std::max(subgroupBits / 8, SignificantLength(Q));
    RETURN_IF_ERROR(Pad(P, width));
    RETURN_IF_ERROR(Pad(G, width));
    RETURN_IF_ERROR(Pad(Q, subgroupWidth));
    RETURN_IF_ERROR(Pad(Y, width));
    return Pad(X, subgroupWidth);
}

int DsaKeyParts::DerivePublicKey() {
    // A public part that is already there is kept and not compared with X.
    if (!HasPrivateKey() || !Y.IsEmpty()) {
        return 0;
    }
    BigInt value;
    // Y is G to the power of X modulo P: with G = 4, X = 3 and P = 23, 64 leaves 18.
    RETURN_IF_ERROR(BigInt::FromUnsignedBytes(G).ModPow(BigInt::FromUnsignedBytes(X),
                                                        BigInt::FromUnsignedBytes(P), value));
    return value.ToUnsignedBytes(Y);
}
