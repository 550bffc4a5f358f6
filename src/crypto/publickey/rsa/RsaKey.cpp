/*
 * Loads, makes and applies the numbers of an RSA key. SetKey checks the public sizes, stores the
 * parts without leading zeros and lets StorePrivateParts fill in D and the CRT parts; a key from
 * GenerateParts takes the same path. The outcome is canUsePrimes_, by which PrivateOperation
 * chooses between the primes and plain D. The two operations are raw powers modulo N on a padded
 * block, so padding has to be put on before and taken off after them.
 */
#include "crypto/publickey/rsa/RsaKey.h"

#include "crypto/publickey/bignum/primes.h"
#include "crypto/publickey/rsa/RsaPrimes.h"

namespace {

constexpr int kMaxModulusBytes = BigInt::kMaxModulusBits / 8;

// Copies a number without the zero bytes in front.
int Store(std::string_view number, SecretString& part) {
    return part.Replace(SignificantBytes(number));
}

int Store(const BigInt& value, SecretString& part) {
    part.Wipe();
    return value.ToUnsignedBytes(part);
}

// Works only on a number without leading zeros: 00 01 would differ from the text "\x01" and pass
// as above one.
bool IsOddAboveOne(const ByteString& number) {
    return !number.IsEmpty() && (number.Bytes()[number.Length() - 1] & 1) != 0 &&
           number.View() != "\x01";
}

BigInt MinusOne(const BigInt& value) {
    return value.Subtract(BigInt::One());
}

}  // namespace

// The old key is cleared before the first check, so each early return leaves no usable key behind.
// The views point into the caller's parts and are copied by Store further down.
int RsaKey::SetKey(const RsaKeyParts& parts) {
    parts_.Clear();
    canUsePrimes_ = false;
    if (parts.N.IsEmpty()) {
        return kNoModulus;
    }
    const std::string_view modulus = SignificantBytes(parts.N.View());
    const std::string_view exponent = SignificantBytes(parts.E.View());
    const std::string_view p = SignificantBytes(parts.P.View());
    const std::string_view q = SignificantBytes(parts.Q.View());
    // An N made up of zero bytes ends here, while an absent one was reported as kNoModulus. E and
    // D are told apart in the same way below.
    if (modulus.empty()) {
        return kZeroModulus;
    }
    // Such keys come from certificates and peers, and would keep the processor busy for hours.
    if (modulus.size() > kMaxModulusBytes ||
        std::max({exponent.size(), p.size(), q.size()}) > modulus.size()) {
        return kBadKeySize;
    }
    // One exponent is enough: E alone makes a public key, D alone still allows private operations.
    if (parts.E.IsEmpty() && parts.D.IsEmpty()) {
        return kNoExponent;
    }
    if (!parts.E.IsEmpty() && exponent.empty()) {
        return kZeroPublicExponent;
    }
    if (!parts.D.IsEmpty() && SignificantBytes(parts.D.View()).empty()) {
        return kZeroPrivateExponent;
    }
    RETURN_IF_ERROR(Store(modulus, parts_.N));
    RETURN_IF_ERROR(Store(exponent, parts_.E));
    // Counts from the highest set bit, not in whole bytes: an N of 01 00 01 has 17 bits.
    keyBits_ = BigInt::FromUnsignedBytes(parts_.N).BitLength();
    return StorePrivateParts(parts);
}

int RsaKey::StorePrivateParts(const RsaKeyParts& parts) {
    RETURN_IF_ERROR(Store(parts.D.View(), parts_.D));
    RETURN_IF_ERROR(Store(parts.P.View(), parts_.P));
    RETURN_IF_ERROR(Store(parts.Q.View(), parts_.Q));
    RETURN_IF_ERROR(Store(parts.DP.View(), parts_.DP));
    RETURN_IF_ERROR(Store(parts.DQ.View(), parts_.DQ));
    RETURN_IF_ERROR(Store(parts.InverseQ.View(), parts_.InverseQ));
    // Without both primes the work ends here with success and canUsePrimes_ still false. Private
    // operations then need D.
    if (parts_.P.IsEmpty() || parts_.Q.IsEmpty()) {
        return 0;
    }
    if (parts_.D.IsEmpty()) {
        RETURN_IF_ERROR(DerivePrivateExponent());
    }
    RETURN_IF_ERROR(parts_.CompleteCrtParts());
    // Stripping the zeros again turns a part of value zero into an empty one, which the test below
    // then rejects.
    for (SecretString* part : {&parts_.DP, &parts_.DQ, &parts_.InverseQ}) {
        RETURN_IF_ERROR(Store(part->View(), *part));
    }
    // Montgomery arithmetic needs odd moduli, so an even or trivial prime switches the shortcut
    // off. The key still loads and falls back on D.
    canUsePrimes_ = IsOddAboveOne(parts_.P) && IsOddAboveOne(parts_.Q) && !parts_.DP.IsEmpty() &&
                    !parts_.DQ.IsEmpty() && !parts_.InverseQ.IsEmpty();
    return 0;
}

// Leaves D empty when E has no inverse: the key is then a public one.
int RsaKey::DerivePrivateExponent() {
    // D is the inverse of E modulo (p-1)(q-1). With p = 11, q = 3 and E = 3 that is 3 modulo 20,
    // giving 7, since 3 * 7 = 21. SetKey has ensured that E is present when D is not.
    const BigInt p = BigInt::FromUnsignedBytes(parts_.P), q = BigInt::FromUnsignedBytes(parts_.Q);
    BigInt exponent;
    if (BigInt::FromUnsignedBytes(parts_.E).ModInverse(MinusOne(p).Multiply(MinusOne(q)),
                                                       exponent) != 0) {
        return 0;
    }
    return Store(exponent, parts_.D);
}

// A key that is already loaded is handed out again and not replaced; the method has no effect
// then.
int RsaKey::Generate(bool includePrivate, RsaKeyParts& out, int method) {
    if (parts_.N.IsEmpty()) {
        RETURN_IF_ERROR(GenerateParts(method));
    }
    RETURN_IF_ERROR(out.CopyFrom(parts_));
    if (!includePrivate) {
        out.ClearPrivateParts();
    }
    return 0;
}

int RsaKey::GenerateParts(int method) {
    const int half = keyBits_ / 2;
    const BigInt e = BigInt::FromInt64(65537);
    // From the square root of 2 on, so that the product is rarely a bit short.
    const BigInt lower = BigInt::FromInt64(182).ShiftLeft(half - 8);
    // With half = 1024 the range runs from 182 * 2^1016 to 2^1024 - 1. 182/256 is about 0.711 and
    // its square about 0.505, so two primes from this range always give a product of full length.
    const BigInt upper = MinusOne(BigInt::One().ShiftLeft(half));
    BigInt p, n, d;
    if (method != 0) {
        p = LargePrime(half, 100);
    } else if (!RandomPrimeInRange(lower, upper, BigInt::Zero(), BigInt::One(), p)) {
        return BigInt::kNoInverse;  // can't happen: half of all numbers in the range are tried
    }
    while (true) {
        BigInt q = LargePrime(half, 100);
        // Keeps p the larger prime. As p lives outside the loop, a failed round draws just a new q
        // and goes on with the larger of the two.
        if (p.CompareTo(q) < 0) {
            std::swap(p, q);
        }
        n = p.Multiply(q);
        // E has no inverse when p-1 or q-1 is a multiple of 65537. Equal primes are refused
        // because (p-1)(q-1) would be the wrong group order for p * p. Methods other than 0 also
        // refuse a D whose first byte has its top bit set.
        if (n.BitLength() != keyBits_ || p.Equals(q) ||
            e.ModInverse(MinusOne(p).Multiply(MinusOne(q)), d) != 0 ||
            (method != 0 && d.BitLength() % 8 == 0)) {
            continue;
        }
        // SetKey clears parts_ first, so the new numbers are gathered in a separate object. It
        // then adds the CRT parts.
        RsaKeyParts parts;
        RETURN_IF_ERROR(Store(e, parts.E));
        RETURN_IF_ERROR(Store(n, parts.N));
        RETURN_IF_ERROR(Store(p, parts.P));
        RETURN_IF_ERROR(Store(q, parts.Q));
        RETURN_IF_ERROR(Store(d, parts.D));
        return SetKey(parts);
    }
}

int RsaKey::PublicOperation(const BigInt& message, ByteString& out) const {
    if (parts_.N.IsEmpty() || parts_.E.IsEmpty()) {
        return kNoPublicKey;
    }
    BigInt result;
    RETURN_IF_ERROR(message.ModPow(BigInt::FromUnsignedBytes(parts_.E),
                                   BigInt::FromUnsignedBytes(parts_.N), result));
    return result.ToBytes(out, ModulusLength());
}

namespace {

// Whether power^E is the message again. An attacker who gets a signature with one half wrong could
// compute the primes from it.
__attribute__((noinline)) bool IsRootOfMessage(const Montgomery& modulus, const LimbVector& power,
                                               const ByteString& e, const LimbVector& message) {
    LimbVector exponent(LimbsForBytes(static_cast<std::size_t>(e.Length())));
    LimbsFromBytes(exponent.data(), exponent.size(), e.Bytes(),
                   static_cast<std::size_t>(e.Length()));
    LimbVector raised(modulus.Count());
    // An E of 65537 takes 3 bytes, hence one limb, and goes through ExpPublic. Longer exponents
    // need the general Exp.
    if (exponent.size() == 1) {
        modulus.ExpPublic(raised.data(), power.data(), exponent[0]);
    } else {
        modulus.Exp(raised.data(), power.data(), exponent.data(), exponent.size());
    }
    Limb difference = 0;
    // Reads as many limbs of the message as the modulus has, so the caller must have widened it to
    // that count.
    for (std::size_t i = 0; i < raised.size(); i++) {
        difference |= raised[i] ^ message[i];
    }
    return difference == 0;
}

}  // namespace

// Raises the message to D modulo N, through the primes if possible. If E is known, that result is
// tested, and a wrong one is overwritten by the plain power with D. Without E it is taken as it
// is.
int RsaKey::PrivateOperation(std::string_view message, SecretString& out) const {
    if (!canUsePrimes_ && parts_.D.IsEmpty()) {
        return kNoPrivateKey;
    }
    const BigInt n = BigInt::FromUnsignedBytes(parts_.N);
    if (!n.IsOdd() || n.Equals(BigInt::One())) {
        return BigInt::kBadModulus;
    }
    const BigInt number = BigInt::FromUnsignedBytes(message);
    if (number.CompareTo(n) >= 0) {  // reduced, it would be another form of a smaller one
        return kMessageTooLong;
    }
    const Montgomery modulus(n.Limbs().data(), n.Limbs().size(), Montgomery::Modulus::Public);
    // A small number has fewer limbs than the modulus. It is below N, so resizing adds limbs and
    // never cuts one off.
    LimbVector base = number.Limbs();
    base.resize(modulus.Count());
    LimbVector power(modulus.Count());
    if (canUsePrimes_) {
        PowerThroughPrimes(parts_, base, power);
    }
    if (!canUsePrimes_ ||
        (!parts_.E.IsEmpty() && !IsRootOfMessage(modulus, power, parts_.E, base))) {
        // Reached without D when the primes gave a wrong result: an error is returned and the
        // result is dropped.
        if (parts_.D.IsEmpty()) {
            return kNoPrivateKey;
        }
        LimbVector exponent(LimbsForBytes(static_cast<std::size_t>(parts_.D.Length())));
        LimbsFromBytes(exponent.data(), exponent.size(), parts_.D.Bytes(),
                       static_cast<std::size_t>(parts_.D.Length()));
        modulus.Exp(power.data(), base.data(), exponent.data(), exponent.size());
    }
    // The result is below N and so fits; a shorter one keeps its zeros in front, as the padding
    // code counts positions from the start of the block.
    RETURN_IF_ERROR(out.SetLength(ModulusLength()));
    BytesFromLimbs(out.Bytes(), static_cast<std::size_t>(out.Length()), power.data(), power.size());
    return 0;
}
