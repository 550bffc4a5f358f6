/*
 * Signs and verifies hashes with ECDSA and computes shared secrets. Each function looks up the
 * arithmetic by the key's curve, reads the key's octets into numbers, and writes results back at
 * fixed length. Signing and verifying must turn a hash into a number in the same way, so both go
 * through HashToNumber and need the same choice of reduction.
 */
#include "crypto/publickey/ec/Ecdsa.h"

#include "crypto/publickey/DerIntegers.h"
#include "crypto/publickey/bignum/BigInt.h"
#include "crypto/publickey/curves/PrimeCurve.h"
#include "crypto/publickey/edwards/Ed25519.h"
#include "crypto/publickey/edwards/Ed448.h"

namespace {

constexpr int kBadKey = EcKeyParts::kBadCurveOrKey;

// A broken source of random numbers may not keep the caller for ever.
constexpr int kMostDraws = 128;

PrimeCurve::Number HashToNumber(const PrimeCurve& curve, std::string_view hash, bool reduce) {
    // Starts as zero because a remainder may have fewer limbs than the number; the upper ones then
    // stay zero.
    PrimeCurve::Number number = {};
    if (reduce) {
        const BigInt order = BigInt::FromLimbs(curve.Order().data(), curve.Order().size());
        const BigInt rest = BigInt::FromUnsignedBytes(hash).Remainder(order);
        std::copy(rest.Limbs().begin(), rest.Limbs().end(), number.begin());
        return number;
    }
    hash = hash.substr(0, static_cast<std::size_t>(curve.OrderLength()));
    PrimeCurve::Read(hash, curve.OrderLength(), number);
    // Only whole bytes were cut off so far. For P-521, 66 bytes hold 528 bits, so 7 more must go;
    // a SHA-512 hash has 512 bits and stays whole, as do the 256 bits left for P-256.
    if (hash.size() * 8 > curve.OrderBits()) {
        ShiftLimbsRight(number.data(), number.size(), hash.size() * 8 - curve.OrderBits());
    }
    return number;
}

}  // namespace

int EcdsaSign(const EcKeyParts& key, std::string_view hash, EcdsaForm form, ByteString& signature) {
    const PrimeCurve* curve = PrimeCurve::Find(key.curveId);
    PrimeCurve::SecretNumber privateKey, once;
    if (curve == nullptr || key.D.IsEmpty() ||
        !PrimeCurve::Read(key.D.View(), curve->FieldLength(), privateKey)) {
        return kBadKey;
    }
    const PrimeCurve::Number number = HashToNumber(*curve, hash, form.reduceHash);
    PrimeCurve::Signature numbers;
    int draws = 0;
    do {
        if (++draws > kMostDraws) {
            return kBadKey;
        }
        // Each attempt needs a fresh secret number: using one for two different hashes would
        // reveal the private key.
        curve->DrawScalar(once);
    } while (!curve->Sign(numbers, number, privateKey, once));
    ByteString r, s;
    RETURN_IF_ERROR(PrimeCurve::Write(numbers.r, curve->OrderLength(), r));
    RETURN_IF_ERROR(PrimeCurve::Write(numbers.s, curve->OrderLength(), s));
    // The hash has been read by now, so it may lie in `signature`. Failures before this point
    // leave the old content in place.
    signature.Clear();
    if (form.der) {
        return DerWriteIntegerPair(r.View(), s.View(), signature);
    }
    RETURN_IF_ERROR(signature.AppendString(r));
    return signature.AppendString(s);
}

int EcdsaVerify(const EcKeyParts& key, std::string_view hash, std::string_view signature,
                bool reduceHash, bool& verified) {
    // Set first, so that each early return leaves a refusal. An error code is kept for a missing
    // curve or public key; numbers that can't be read just count as a wrong signature.
    verified = false;
    const PrimeCurve* curve = PrimeCurve::Find(key.curveId);
    if (curve == nullptr || key.X.IsEmpty() || key.Y.IsEmpty()) {
        return kBadKey;
    }
    std::string_view r, s;
    // What doesn't parse as DER is split at the length of the order, 32 bytes for P-256. If it is
    // shorter than that, `s` is empty.
    if (!DerReadIntegerPair(signature, r, s)) {
        r = signature.substr(0, static_cast<std::size_t>(curve->OrderLength()));
        s = signature.substr(r.size());
    }
    PrimeCurve::Signature numbers;
    PrimeCurve::Point point;
    if (!PrimeCurve::Read(r, curve->OrderLength(), numbers.r) ||
        !PrimeCurve::Read(s, curve->OrderLength(), numbers.s) ||
        !curve->ReadPoint(key.X.View(), key.Y.View(), point)) {
        return 0;
    }
    verified = curve->Verify(numbers, HashToNumber(*curve, hash, reduceHash), point);
    return 0;
}

int EcdhComputeSharedSecret(std::string_view ownScalar, const EcKeyParts& peer, ByteString& out) {
    if (peer.curveId == CurveId::X25519) {
        return X25519(ownScalar, peer.PublicOctets.View(), out);
    }
    if (peer.curveId == CurveId::X448) {
        return X448(ownScalar, peer.PublicOctets.View(), out);
    }
    const PrimeCurve* curve = PrimeCurve::Find(peer.curveId);
    PrimeCurve::SecretNumber scalar;
    Wiped<PrimeCurve::Point> point;
    // A foreign point off the curve could lie in a small group and reveal the scalar bit by bit,
    // so Contains must come before Multiply.
    if (curve == nullptr || !PrimeCurve::Read(ownScalar, curve->FieldLength(), scalar) ||
        !curve->ReadPoint(peer.X.View(), peer.Y.View(), point) || !curve->Contains(point) ||
        !curve->Multiply(point, point, scalar)) {
        return kBadKey;
    }
    // The secret is the x coordinate alone, with its leading zeros kept so that both sides get the
    // same bytes.
    return PrimeCurve::Write(point.x, curve->FieldLength(), out);
}
