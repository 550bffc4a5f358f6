/*
 * Loads DSA keys, and signs and verifies hashes. A key from outside has to pass checks of
 * presence, size and order before it is stored. Signing sets up the arithmetic for P and Q once
 * and then draws secret numbers until both halves of the signature are as long as Q. Verifying
 * handles public numbers alone and therefore uses plain BigInt arithmetic; there a malformed
 * signature is a result and not an error, and the error codes are left for missing input and
 * failed arithmetic.
 */
#include "crypto/publickey/dsa/DsaKey.h"

#include "crypto/publickey/DerIntegers.h"
#include "crypto/publickey/bignum/Montgomery.h"
#include "platform/system.h"

namespace {

// A key whose numbers don't fit together may never give a signature.
constexpr int kMostDraws = 128;

// The count of limbs depends on the length of the string and not on the value, so that a private
// key with leading zeros is handled like any other of its length.
LimbVector LimbsOf(const ByteString& number) {
    const auto length = static_cast<std::size_t>(number.Length());
    LimbVector limbs(LimbsForBytes(length));
    LimbsFromBytes(limbs.data(), limbs.size(), number.Bytes(), length);
    return limbs;
}

Montgomery ArithmeticOf(const BigInt& modulus) {
    return Montgomery(modulus.Limbs().data(), modulus.Limbs().size(), Montgomery::Modulus::Public);
}

// The leftmost bits of the hash, as many as Q has (FIPS 186-4, section 4.6).
BigInt LeftmostBits(std::string_view hash, const BigInt& q) {
    // The hash is cut to whole bytes first, and what is still too much is shifted out. With a Q of
    // 160 bits, 20 of 32 bytes stay and the surplus is 0; with 161 bits, 21 bytes stay and 168 -
    // 161 = 7 bits go. A hash shorter than Q gives a negative surplus and is used whole.
    hash = hash.substr(0, static_cast<std::size_t>(q.BitLength() + 7) / 8);
    const int surplus = static_cast<int>(hash.size()) * 8 - q.BitLength();
    return BigInt::FromUnsignedBytes(hash).ShiftRight(std::max(surplus, 0));
}

// Signs one hash, each time with another secret number k. P, Q and r are public; what depends on k
// and X stays in arrays of limbs, whose handling takes the same time for all values.
class DsaSigner {
public:
    DsaSigner(const DsaKeyParts& key, std::string_view hash, const BigInt& p, const BigInt& q)
        : q_(q),
          modP_(ArithmeticOf(p)),
          modQ_(ArithmeticOf(q)),
          generator_(BigInt::FromUnsignedBytes(key.G).Remainder(p).Limbs()),
          privateKey_(Count()),
          hash_(LeftmostBits(hash, q).Remainder(q).Limbs()) {
        // X may be written with more bytes than Q has. It is reduced in limbs, without passing
        // through a BigInt.
        const LimbVector x = LimbsOf(key.X);
        modQ_.Reduce(privateKey_.data(), x.data(), x.size());
        // A BigInt may have fewer limbs than the modulus, while the arithmetic works on as many as
        // the modulus has. The missing ones are added at the end, where the highest limbs are.
        generator_.resize(modP_.Count());
        hash_.resize(Count());
    }

    // Computes r = (G^k mod P) mod Q and s = (hash + X * r) / k mod Q. With P = 23, Q = 11, G = 4,
    // X = 3, k = 5 and a hash of 6: 4^5 mod 23 is 12, so r is 1; 3 * 1 + 6 is 9, the inverse of 5
    // is 9, and s is 81 mod 11 = 4.
    void Sign(BigInt& r, BigInt& s) const {
        const LimbVector k = DrawSecret();
        LimbVector power(modP_.Count());
        modP_.Exp(power.data(), generator_.data(), k.data(), Count());
        r = BigInt::FromLimbs(power.data(), power.size()).Remainder(q_);
        // r is below Q, so that resizing adds limbs and cuts none off.
        LimbVector sum = r.Limbs();
        sum.resize(Count());
        modQ_.Multiply(sum.data(), sum.data(), privateKey_.data());
        AddModulo(sum.data(), sum.data(), hash_.data(), modQ_.ModulusLimbs(), Count());
        modQ_.Multiply(sum.data(), sum.data(), InverseOf(k).data());
        s = BigInt::FromLimbs(sum.data(), Count());
    }

private:
    std::size_t Count() const { return modQ_.Count(); }

    // Between 1 and Q - 1. That a number was refused says nothing about the next one.
    LimbVector DrawSecret() const {
        const auto bits = static_cast<std::size_t>(q_.BitLength());
        LimbVector k(Count());
        // A number that is too large is drawn again and not reduced, since reducing would make
        // small values of k likelier, and many signatures with an uneven k give the private key
        // away.
        do {
            platform::FillRandom(k.data(), k.size() * sizeof(Limb));
            // Clears the bits above Q's highest one: for 160 bits in three limbs, the upper 192 -
            // 160 = 32 bits of the last limb. As Q's own top bit is set, about half of the draws
            // or more then pass.
            k.back() &= ~Limb{0} >> (Count() * 64 - bits);
        } while ((MaskIfLess(k.data(), modQ_.ModulusLimbs(), Count()) &
                  ~MaskIfZero(k.data(), Count())) == 0);
        return k;
    }

    // k^(Q - 2), since Q is a prime.
    LimbVector InverseOf(const LimbVector& k) const {
        // This is Fermat's theorem: with Q = 11, 5^9 mod 11 is 9, and 5 * 9 = 45 leaves 1. The
        // exponent is public; the secret k is the base.
        const LimbVector exponent = q_.Subtract(BigInt::FromInt64(2)).Limbs();
        LimbVector inverse(Count());
        modQ_.Exp(inverse.data(), k.data(), exponent.data(), exponent.size());
        return inverse;
    }

    // The order counts: members are initialized as they are declared here, and Count(), which
    // sizes the private key, reads modQ_.
    const BigInt q_;
    const Montgomery modP_, modQ_;
    LimbVector generator_, privateKey_, hash_;
};

// Excludes 0 and the limit itself. An s of 0 has no inverse, and an r of 0 would take the public
// key out of the check, since its exponent is a multiple of r.
bool IsBetween1And(const BigInt& limit, const BigInt& value) {
    return value.Sign() > 0 && value.CompareTo(limit) < 0;
}

// Raw signatures are cut after as many bytes as Q has. False for a sequence whose length is not
// written in one byte.
bool SplitSignature(std::string_view signature, std::size_t length, std::string_view& r,
                    std::string_view& s) {
    // The length byte must cover exactly the two numbers and their headers of 2 bytes each:
    // numbers of 20 and 21 bytes need 45 there.
    if (DerReadIntegerPair(signature, r, s)) {
        return r.size() + s.size() + 4 == static_cast<unsigned char>(signature[1]);
    }
    r = signature.substr(0, length);
    // Starting at r.size() and not at `length` stays within a short signature: of 10 bytes with a
    // length of 20, r takes all and s is empty, where substr(20) would throw.
    s = signature.substr(r.size());
    return true;
}

}  // namespace

int DsaKey::SetKey(const DsaKeyParts& parts) {
    parts_.Clear();
    // One half of the key pair is enough, since Y follows from X; the last step below derives it.
    if (parts.P.IsEmpty() || parts.Q.IsEmpty() || parts.G.IsEmpty() ||
        (parts.Y.IsEmpty() && parts.X.IsEmpty())) {
        return kBadKey;
    }
    const BigInt p = BigInt::FromUnsignedBytes(parts.P);
    const BigInt q = BigInt::FromUnsignedBytes(parts.Q);
    // Leading zeros don't make a number longer. A P of 0 is left to the next check, so that it
    // counts as a bad key and not as a bad size.
    const bool isQLonger =
        SignificantBytes(parts.Q.View()).size() > SignificantBytes(parts.P.View()).size();
    if (p.Limbs().size() > BigInt::kMaxModulusBits / 64 || (isQLonger && !p.IsZero())) {
        return kBadKeySize;  // would keep the processor busy for hours
    }
    // Q divides P - 1.
    if (p.IsZero() || q.IsZero() || q.CompareTo(p) >= 0) {
        return kBadKey;
    }
    keyBits_ = p.BitLength();
    RETURN_IF_ERROR(parts_.CopyFrom(parts));
    parts_.J.Wipe();
    return parts_.DerivePublicKey();
}

int DsaKey::Sign(std::string_view hash, ByteString& signature) const {
    if (hash.empty()) {
        return kNoHash;
    }
    if (parts_.G.IsEmpty()) {
        return kNoParameters;
    }
    if (parts_.X.IsEmpty()) {
        return kNoPrivateKey;
    }
    const BigInt p = BigInt::FromUnsignedBytes(parts_.P), q = BigInt::FromUnsignedBytes(parts_.Q);
    const int length = q.BitLength() / 8;
    // Montgomery arithmetic needs odd moduli, so this has to come before the signer is set up. A Q
    // of less than 8 bits gives a length of 0.
    if (!p.IsOdd() || !q.IsOdd() || length == 0) {
        return kBadKey;  // these can't be primes
    }
    // One signer serves all draws, as only k changes between them.
    const DsaSigner signer(parts_, hash, p, q);
    for (int i = 0; i < kMostDraws; i++) {
        BigInt r, s;
        signer.Sign(r, s);
        ByteString first, second;
        RETURN_IF_ERROR(r.ToUnsignedBytes(first));
        RETURN_IF_ERROR(s.ToUnsignedBytes(second));
        // Raw signatures have no separator, so both halves must fill their length. With a Q of 160
        // bits, an r below 2^152 has at most 19 bytes, and a new k is drawn instead of a zero
        // being put in front.
        if (first.Length() == length && second.Length() == length) {
            return AppendSignature(first.View(), second.View(), signature);
        }
    }
    return kBadKey;
}

int DsaKey::AppendSignature(std::string_view r, std::string_view s, ByteString& signature) const {
    if (useDer_) {
        return DerWriteIntegerPair(r, s, signature);
    }
    RETURN_IF_ERROR(signature.Append(r));
    return signature.Append(s);
}

int DsaKey::Verify(std::string_view hash, std::string_view signature, bool& verified) const {
    // Set first, so that no early return leaves an old true behind.
    verified = false;
    if (hash.empty()) {
        return kNoHash;
    }
    if (signature.empty()) {
        return kNoSignature;
    }
    if (parts_.G.IsEmpty()) {
        return kNoParameters;
    }
    const BigInt p = BigInt::FromUnsignedBytes(parts_.P), q = BigInt::FromUnsignedBytes(parts_.Q);
    std::string_view first, second;
    if (!SplitSignature(signature, static_cast<std::size_t>(q.BitLength() / 8), first, second)) {
        return 0;
    }
    const BigInt r = BigInt::FromUnsignedBytes(first), s = BigInt::FromUnsignedBytes(second);
    BigInt w;
    if (!IsBetween1And(q, r) || !IsBetween1And(q, s) || s.ModInverse(q, w) != 0) {
        return 0;
    }
    // The factor Y^(r * w) doesn't depend on the hash and serves both checks below.
    BigInt right;
    RETURN_IF_ERROR(
        BigInt::FromUnsignedBytes(parts_.Y).ModPow(r.Multiply(w).Remainder(q), p, right));
    // Multiplies by G^(number * w) and compares with r. In the example at DsaSigner::Sign, w is 3,
    // the inverse of 4, and Y is 4^3 mod 23 = 18. Then 18^3 gives 13, 4^(18 mod 11) = 4^7 gives 8,
    // and 8 * 13 mod 23 is 12, which mod 11 is the r of 1.
    const auto check = [&](const BigInt& number) {
        BigInt left;
        RETURN_IF_ERROR(
            BigInt::FromUnsignedBytes(parts_.G).ModPow(number.Multiply(w).Remainder(q), p, left));
        verified = left.Multiply(right).Remainder(p).Remainder(q).Equals(r);
        return 0;
    };
    // The two can differ if the hash is longer than Q: of 32 bytes with a Q of 160 bits, `cut` has
    // the first 20. The second check runs if the first one failed and the numbers differ.
    const BigInt cut = LeftmostBits(hash, q), whole = BigInt::FromUnsignedBytes(hash);
    RETURN_IF_ERROR(check(cut));
    // Stored signatures may have been made over all of a longer hash.
    return verified || whole.Equals(cut) ? 0 : check(whole);
}
