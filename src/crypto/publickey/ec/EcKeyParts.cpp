/*
 * Holds and completes the parts of one elliptic-curve key. curveId decides which parts count: the
 * prime curves use the numbers D, X and Y, the Edwards and Montgomery curves the strings
 * PrivateOctets and PublicOctets. It must therefore be set before the parts are tested, derived or
 * decoded. A missing public half is computed from the private one, and the full check uses the
 * same computation to prove that both halves belong together.
 */
#include "crypto/publickey/KeyParts.h"
#include "crypto/publickey/curves/CurveParameters.h"
#include "crypto/publickey/curves/PrimeCurve.h"
#include "crypto/publickey/edwards/Ed25519.h"
#include "crypto/publickey/edwards/Ed448.h"
#include "platform/system.h"

namespace {

// Both coordinates get the full length of the field, leading zeros included, so a P-521 coordinate
// takes 66 bytes even when its value is small.
int WritePublicPoint(const PrimeCurve& curve, const PrimeCurve::Point& point, EcKeyParts& key) {
    RETURN_IF_ERROR(PrimeCurve::Write(point.x, curve.FieldLength(), key.X));
    return PrimeCurve::Write(point.y, curve.FieldLength(), key.Y);
}

}  // namespace

void EcKeyParts::Clear() {
    curveId = CurveId::P256;
    for (SecretString* part : {&D, &X, &Y, &PrivateOctets, &PublicOctets}) {
        part->Wipe();
    }
}

// The parts are replaced one after another, with curveId first. After a failure the key can be a
// mixture of both keys and must not be used.
int EcKeyParts::CopyFrom(const EcKeyParts& other, bool withPrivate) {
    curveId = other.curveId;
    RETURN_IF_ERROR(PublicOctets.Replace(other.PublicOctets.View()));
    RETURN_IF_ERROR(X.Replace(other.X.View()));
    RETURN_IF_ERROR(Y.Replace(other.Y.View()));
    if (!withPrivate) {
        ClearPrivateParts();  // they would belong to another key
        return 0;
    }
    RETURN_IF_ERROR(D.Replace(other.D.View()));
    return PrivateOctets.Replace(other.PrivateOctets.View());
}

void EcKeyParts::ClearPrivateParts() {
    D.Wipe();
    PrivateOctets.Wipe();
}

// One coordinate alone doesn't count as a public key of a prime curve.
bool EcKeyParts::HasPublicKey() const {
    return IsPrimeCurve(curveId) ? !X.IsEmpty() && !Y.IsEmpty() : !PublicOctets.IsEmpty();
}

bool EcKeyParts::HasPrivateKey() const {
    return IsPrimeCurve(curveId) ? !D.IsEmpty() : !PrivateOctets.IsEmpty();
}

// An OID that isn't known still replaces curveId, with Unknown, while the other parts stay as they
// are.
int EcKeyParts::SetCurveByOid(std::string_view oid) {
    curveId = CurveIdFromOid(oid);
    return curveId == CurveId::Unknown ? -1 : 0;
}

// Without `full`, a prime curve only needs one half to be present, whereas the other curves have
// their lengths compared as well.
bool EcKeyParts::Check(bool full) const {
    if (!IsPrimeCurve(curveId)) {
        return IsKnownCurve(curveId) && CheckOctets(full);
    }
    return (HasPublicKey() || HasPrivateKey()) && (!full || CheckNumbers());
}

// Needs a prime curve, since the result of Find is used without a test; Check makes sure of that.
bool EcKeyParts::CheckNumbers() const {
    const PrimeCurve& curve = *PrimeCurve::Find(curveId);
    PrimeCurve::Point point, derived;
    PrimeCurve::SecretNumber scalar;
    if (HasPublicKey() && (!curve.ReadPoint(X.View(), Y.View(), point) || !curve.Contains(point))) {
        return false;
    }
    if (!HasPrivateKey()) {
        return true;
    }
    if (!PrimeCurve::Read(D.View(), curve.OrderLength(), scalar) || !curve.IsScalar(scalar)) {
        return false;
    }
    // `point` was filled above only if there is a public key, so that test has to come first. A
    // private key alone passes once its scalar is in range.
    return !HasPublicKey() ||
           (curve.MultiplyBase(derived, scalar) && derived.x == point.x && derived.y == point.y);
}

bool EcKeyParts::CheckOctets(bool full) const {
    const int length = CurveKeyLength(curveId);
    if ((!HasPublicKey() && !HasPrivateKey()) ||
        (HasPublicKey() && PublicOctets.Length() != length) ||
        (HasPrivateKey() && PrivateOctets.Length() != length)) {
        return false;
    }
    // With one half missing there is nothing to compare, so the lengths must suffice.
    if (!full || !HasPublicKey() || !HasPrivateKey()) {
        return true;
    }
    ByteString derived;
    return DerivePublicOctets(derived) == 0 && derived.Equals(PublicOctets);
}

int EcKeyParts::GenerateKey(CurveId curve) {
    // Parts of an earlier key must go first: a D left from P-256 would otherwise survive beside
    // new X25519 octets.
    Clear();
    curveId = curve;
    if (IsPrimeCurve(curve)) {
        const PrimeCurve& arithmetic = *PrimeCurve::Find(curve);
        PrimeCurve::SecretNumber scalar;
        arithmetic.DrawScalar(scalar);
        RETURN_IF_ERROR(PrimeCurve::Write(scalar, arithmetic.OrderLength(), D));
        return DerivePublicPoint();
    }
    if (!IsKnownCurve(curve)) {
        return kNoGeneration;
    }
    RETURN_IF_ERROR(PrivateOctets.SetLength(CurveKeyLength(curve)));
    platform::FillRandom(PrivateOctets.Data(), static_cast<std::size_t>(PrivateOctets.Length()));
    // The others clamp what they hash or compute with.
    if (curve == CurveId::X25519) {
        ClampX25519(PrivateOctets.Bytes());
    } else if (curve == CurveId::X448) {
        ClampX448(PrivateOctets.Bytes());
    }
    return DerivePublicOctets(PublicOctets);
}

// Returns 0 also when there is nothing to derive or to derive from, so success doesn't promise a
// public key.
int EcKeyParts::DerivePublicKey() {
    if (HasPublicKey() || !HasPrivateKey() || !IsKnownCurve(curveId)) {
        return 0;
    }
    return IsPrimeCurve(curveId) ? DerivePublicPoint() : DerivePublicOctets(PublicOctets);
}

int EcKeyParts::DerivePublicPoint() {
    if (D.IsEmpty()) {
        return kNoPrivateScalar;
    }
    const PrimeCurve& curve = *PrimeCurve::Find(curveId);
    PrimeCurve::SecretNumber scalar;
    PrimeCurve::Point point;
    if (!PrimeCurve::Read(D.View(), curve.FieldLength(), scalar) ||
        !curve.MultiplyBase(point, scalar)) {
        return kBadCurveOrKey;
    }
    return WritePublicPoint(curve, point, *this);
}

// X448 is the default case, so callers must rule out prime and unknown curves beforehand.
int EcKeyParts::DerivePublicOctets(ByteString& out) const {
    switch (curveId) {
        case CurveId::Ed25519:
            return Ed25519PublicKey(PrivateOctets.View(), out);
        case CurveId::Ed448:
            return Ed448PublicKey(PrivateOctets.View(), out);
        case CurveId::X25519:
            return X25519PublicFromPrivate(PrivateOctets.View(), out);
        default:
            return X448PublicKey(PrivateOctets.View(), out);
    }
}

int EcKeyParts::EncodePublicPoint(bool compressed, ByteString& out) const {
    const CurveParameters* curve = CurveParameters::Find(curveId);
    return curve == nullptr ? kBadCurveOrKey
                            : EncodePoint(X.View(), Y.View(), *curve, compressed, false, out);
}

// The curve must be known already. Decoding goes to a local point, so octets that are refused
// leave X and Y untouched.
int EcKeyParts::DecodePublicPoint(std::string_view octets) {
    const PrimeCurve* curve = PrimeCurve::Find(curveId);
    PrimeCurve::Point point;
    if (curve == nullptr || !curve->Decode(octets, point)) {
        return kBadCurveOrKey;
    }
    return WritePublicPoint(*curve, point, *this);
}
