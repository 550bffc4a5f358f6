/*
 * Makes our key pair, combines it with the server's public value and derives the session keys by
 * hashing. The calls build on each other: a key pair first, then ComputeSharedSecret, then
 * ComputeExchangeHash and DeriveKey. Both public values and the secret are kept in their wire
 * encoding, because the hashes cover them in that form.
 */
#include "ssh/transport/SshKeyAgreement.h"

#include "crypto/publickey/dsa/DhGroups.h"
#include "crypto/publickey/ec/Ecdsa.h"
#include "crypto/symmetric/Random.h"
#include "crypto/symmetric/hash/HashObject.h"
#include "runtime/text/TextHelpers.h"
#include "ssh/SshSettings.h"

namespace {

// Appends the digest rather than replacing what `out` holds. A piece may be a view of `out`
// itself, since nothing is written before the last piece has been hashed.
int HashPieces(std::string_view hashName, TextPieces pieces, ByteString& out) {
    HashObject hash;
    RETURN_IF_ERROR(hash.SetAlgorithmByName(hashName));
    for (const std::string_view piece : pieces) {
        RETURN_IF_ERROR(hash.Update(piece.data(), std::ssize(piece)));
    }
    RETURN_IF_ERROR(hash.Final());
    return out.AppendString(hash.digest);
}

}  // namespace

int SshKeyAgreement::MakeKeyPair() {
    if (method_.kind == SshKexAlgorithm::Kind::FixedGroup) {
        prime_ = BigInt::FromText(FindDhGroup(DhFamily::Modp, method_.groupBits).prime, 16);
        generator_ = BigInt::FromInt64(2);
        return MakeGroupPair();
    }
    RETURN_IF_ERROR(curveKey_.GenerateKey(method_.curve));
    ByteString point;
    RETURN_IF_ERROR(IsPrimeCurve(method_.curve) ? curveKey_.EncodePublicPoint(false, point)
                                                : point.AssignString(curveKey_.PublicOctets));
    publicField_.Text(point.View());
    return 0;
}

// The server chose these numbers, so size, oddness and generator are checked before any power is
// computed with them.
int SshKeyAgreement::MakeDhKeyPair(std::string_view prime, std::string_view generator) {
    prime_ = BigInt::FromUnsignedBytes(prime);
    generator_ = BigInt::FromUnsignedBytes(generator);
    const auto bits = static_cast<std::uint32_t>(GroupBits());
    if (bits < SshSettings::kSmallestGroupBits || bits > SshSettings::kLargestGroupBits ||
        !prime_.IsOdd() || !IsInsideGroup(generator_)) {
        return kBadValue;
    }
    return MakeGroupPair();
}

// Admits 2 to p - 2. With p = 23, both 1 and 22 are refused: their powers are only 1 and 22,
// whatever the exponent.
bool SshKeyAgreement::IsInsideGroup(const BigInt& value) const {
    return value.CompareTo(BigInt::One()) > 0 &&
           value.CompareTo(prime_.Subtract(BigInt::One())) < 0;
}

int SshKeyAgreement::MakeGroupPair() {
    SecretString random;
    // As many random bits as the prime has, so 256 bytes for a group of 2048 bits.
    RETURN_IF_ERROR(RandomBytes(GroupBits() / 8, random));
    exponent_ = BigInt::FromUnsignedBytes(random);
    BigInt power;
    ByteString bytes;
    RETURN_IF_ERROR(generator_.ModPow(exponent_, prime_, power));
    RETURN_IF_ERROR(power.ToUnsignedBytes(bytes));
    publicField_.Mpint(bytes.View());
    return 0;
}

int SshKeyAgreement::AgreeInGroup(std::string_view serverValue, SecretString& secret) const {
    const BigInt value = BigInt::FromUnsignedBytes(serverValue);
    BigInt power;
    RETURN_IF_ERROR(IsInsideGroup(value) ? value.ModPow(exponent_, prime_, power) : kBadValue);
    return power.ToUnsignedBytes(secret);
}

int SshKeyAgreement::AgreeOnCurve(std::string_view serverValue, SecretString& secret) const {
    EcKeyParts peer;
    peer.curveId = method_.curve;
    const bool isPrime = IsPrimeCurve(method_.curve);
    RETURN_IF_ERROR(isPrime ? peer.DecodePublicPoint(serverValue)
                            : peer.PublicOctets.Assign(serverValue));
    return EcdhComputeSharedSecret((isPrime ? curveKey_.D : curveKey_.PrivateOctets).View(), peer,
                                   secret);
}

// The fields are appended to, so one object serves one agreement. Every failure to agree becomes
// kBadValue.
int SshKeyAgreement::ComputeSharedSecret(std::string_view serverValue) {
    const bool onCurve = method_.kind == SshKexAlgorithm::Kind::Curve;
    SecretString secret;
    if ((onCurve ? AgreeOnCurve(serverValue, secret) : AgreeInGroup(serverValue, secret)) != 0) {
        return kBadValue;
    }
    onCurve ? serverField_.Text(serverValue) : serverField_.Mpint(serverValue);
    secretField_.Mpint(secret.View());
    return 0;
}

// The order is fixed by the protocol: our public value, the server's, then the secret. The server
// signs the same hash, so any change here makes its signature fail.
int SshKeyAgreement::ComputeExchangeHash(std::string_view start, ByteString& hash) const {
    hash.Clear();
    return HashPieces(method_.hash,
                      {start, publicField_.View(), serverField_.View(), secretField_.View()}, hash);
}

// The first digest covers the letter and the session id; each further one covers all the bytes so
// far instead. With SHA-1 and a length of 32, the stream grows from 20 to 40 bytes and is cut to
// 32.
int SshKeyAgreement::DeriveKey(std::string_view exchangeHash, char letter,
                               std::string_view sessionId, int length, SecretString& key) const {
    SecretString stream;
    // The loop appends only while the stream is shorter than `length`, so one digest beyond that
    // is the most it can need.
    RETURN_IF_ERROR(stream.Reserve(length + kMaxDigestLength));
    RETURN_IF_ERROR(HashPieces(
        method_.hash, {secretField_.View(), exchangeHash, {&letter, 1}, sessionId}, stream));
    while (stream.Length() < length) {
        RETURN_IF_ERROR(
            HashPieces(method_.hash, {secretField_.View(), exchangeHash, stream.View()}, stream));
    }
    return key.Replace(stream.View().substr(0, static_cast<std::size_t>(length)));
}
