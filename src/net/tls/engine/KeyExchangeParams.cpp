/*
 * Makes our half of a key exchange, over a prime or a curve, and joins it with the peer's value
 * into the shared secret. One of the set-up calls must come first: it leaves the public value in
 * `publicBytes_` and the private one in `exponent_` or `scalar_`. SharedSecret follows the curve
 * path only if `group_` is a curve. The two set-ups that take a bare prime don't touch `group_`,
 * so they need an object without a curve.
 */
#include "net/tls/engine/KeyExchangeParams.h"

#include <algorithm>

#include "crypto/publickey/ec/Ecdsa.h"

namespace {

// Twice the strength of the largest group, and more. Only a safe prime allows a short exponent.
constexpr int kShortExponentBits = 512;

BigInt PrimeOf(const DhGroup& group) {
    return BigInt::FromText(group.prime, 16);
}

// Compares with the named groups of the same bit length only. A safe prime outside them counts as
// unknown, which costs time but no strength.
bool IsKnownSafePrime(const BigInt& prime) {
    const int bits = prime.BitLength();
    return PrimeOf(FindDhGroup(DhFamily::Ffdhe, bits)).Equals(prime) ||
           PrimeOf(FindDhGroup(DhFamily::Modp, bits)).Equals(prime);
}

int ByteLength(const BigInt& number) {
    // Rounds up: 1025 bits need 129 bytes.
    return (number.BitLength() + 7) / 8;
}

}  // namespace

int KeyExchangeParams::SetUpGroup(const TlsGroup& group) {
    // Only the address is kept, so the group must outlive this object.
    group_ = &group;
    if (!group.IsEcGroup()) {
        return SetUpDhGroup(FindDhGroup(DhFamily::Ffdhe, group.primeBits));
    }
    EcKeyParts key;
    RETURN_IF_ERROR(key.GenerateKey(group.curve));
    return UseFixedKey(key);
}

int KeyExchangeParams::UseFixedKey(const EcKeyParts& key) {
    group_ = CurveToGroup(key.curveId);
    keyBits_ = 8 * CurveKeyLength(key.curveId);
    if (!IsPrimeCurve(key.curveId)) {
        RETURN_IF_ERROR(scalar_.Replace(key.PrivateOctets.View()));
        return publicBytes_.AssignString(key.PublicOctets);
    }
    RETURN_IF_ERROR(scalar_.Replace(key.D.View()));
    return key.EncodePublicPoint(false, publicBytes_);
}

int KeyExchangeParams::SetUpDhGroup(const DhGroup& group) {
    // The named groups have safe primes and the generator 2, which is what permits the short
    // exponent.
    return GenerateKey(PrimeOf(group), BigInt::FromInt64(2), true);
}

int KeyExchangeParams::SetUpPeersDhGroup(std::string_view prime, std::string_view generator) {
    prime_ = BigInt::FromUnsignedBytes(prime);
    const BigInt base = BigInt::FromUnsignedBytes(generator);
    // IsInRange reads `prime_`, so that is set before the check. The limit on bits bounds the cost
    // of the powers that a peer can make us compute.
    if (!prime_.IsOdd() || prime_.BitLength() > kMaxPrimeBits || !IsInRange(base)) {
        return kBadPeerValue;
    }
    return GenerateKey(prime_, base, IsKnownSafePrime(prime_));
}

// `prime` is taken by value because SetUpPeersDhGroup passes `prime_` itself, which is assigned
// here.
int KeyExchangeParams::GenerateKey(BigInt prime, const BigInt& generator, bool isSafePrime) {
    prime_ = std::move(prime);
    keyBits_ = 8 * ByteLength(prime_);
    const int fullBits = prime_.BitLength() - 1;
    exponent_ =
        BigInt::FromRandomBits(isSafePrime ? std::min(kShortExponentBits, fullBits) : fullBits);
    BigInt value;
    RETURN_IF_ERROR(generator.ModPow(exponent_, prime_, value));
    return value.ToBytes(publicBytes_, ByteLength(prime_));
}

bool KeyExchangeParams::IsInRange(const BigInt& value) const {
    // Accepts 2 to p - 2, so 2 to 21 for p = 23. With 0, 1 or p - 1 the secret could take only one
    // or two values, whatever our exponent.
    return value.CompareTo(BigInt::One()) > 0 && value.Add(BigInt::One()).CompareTo(prime_) < 0;
}

int KeyExchangeParams::SharedSecret(std::string_view peerValue, TlsVersion version,
                                    SecretString& out) const {
    if (group_ != nullptr && group_->IsEcGroup()) {
        return EcSharedSecret(peerValue, out);
    }
    const BigInt value = BigInt::FromUnsignedBytes(peerValue);
    if (!IsInRange(value)) {
        return kBadPeerValue;
    }
    BigInt secret;
    RETURN_IF_ERROR(value.ModPow(exponent_, prime_, secret));
    // TLS 1.3 keeps leading zeros up to the length of the prime, and older versions drop them. A
    // secret that starts with one zero byte under a 2048-bit prime has 256 bytes or 255; the wrong
    // form would give the two sides different keys.
    return version == kTls13 ? secret.ToBytes(out, ByteLength(prime_))
                             : secret.ToUnsignedBytes(out);
}

int KeyExchangeParams::EcSharedSecret(std::string_view peerValue, SecretString& out) const {
    EcKeyParts peer;
    peer.curveId = group_->curve;
    int result = IsPrimeCurve(peer.curveId) ? peer.DecodePublicPoint(peerValue)
                                            : peer.PublicOctets.Assign(peerValue);
    if (result == 0) {
        result = EcdhComputeSharedSecret(scalar_.View(), peer, out);
    }
    // Running out of memory is our own failure and keeps its code. Everything else is put down to
    // the peer's value.
    return result == 0 || result == kOutOfMemory.code ? result : kBadPeerValue;
}
