/*
 * Holds a key whose family is known only at run time: `kind` selects which of the four sets of
 * parts counts, and the methods pass the work on to that set. The Get methods check the kind,
 * complete the key in place and then copy it, so a part that was computed once is there for later
 * calls. Attributes live in two lists in which equal positions belong together.
 */
#include "crypto/publickey/KeyMaterial.h"

// Copies all four sets, whatever the kind. The kind goes first, so after a failure it may name
// parts that haven't arrived.
int KeyMaterial::CopyFrom(const KeyMaterial& source) {
    kind = source.kind;
    RETURN_IF_ERROR(rsa.CopyFrom(source.rsa));
    RETURN_IF_ERROR(dsa.CopyFrom(source.dsa));
    RETURN_IF_ERROR(ec.CopyAll(source.ec));
    RETURN_IF_ERROR(okp.CopyAll(source.okp));
    RETURN_IF_ERROR(attributeNames_.Assign(source.attributeNames_));
    return attributeValues_.Assign(source.attributeValues_);
}

int KeyMaterial::CompletePublicParts() {
    switch (kind) {
        case Kind::Rsa:
            // For RSA the parts that follow from others are DP, DQ and InverseQ; E and N are not
            // computed.
            return rsa.CompleteCrtParts();
        case Kind::Dsa:
            return dsa.DerivePublicKey();
        case Kind::PrimeCurve:
            return ec.DerivePublicKey();
        case Kind::OctetCurve:
            return okp.DerivePublicKey();
        default:
            return 0;
    }
}

bool KeyMaterial::HasPrivateKey() const {
    switch (kind) {
        case Kind::Rsa:
            return rsa.HasPrivateKey();
        case Kind::Dsa:
            return dsa.HasPrivateKey();
        case Kind::PrimeCurve:
            return !ec.D.IsEmpty();
        case Kind::OctetCurve:
            return !okp.PrivateOctets.IsEmpty();
        default:
            return false;
    }
}

int KeyMaterial::GetKeyLength() const {
    switch (kind) {
        case Kind::Rsa:
            return rsa.ModulusByteLength();
        case Kind::Dsa:
            // Rounds to the nearest multiple of 8: 129 bytes with a zero in front count as 128,
            // and so do 127.
            return (dsa.P.Length() + 4) / 8 * 8;
        case Kind::PrimeCurve:
            return CurveKeyLength(ec.curveId);
        case Kind::OctetCurve:
            return CurveKeyLength(okp.curveId);
        default:
            return 0;
    }
}

int KeyMaterial::GetRsaParts(RsaKeyParts& out, bool publicOnly) {
    if (kind != Kind::Rsa) {
        return kOtherKind;
    }
    // Must precede the copy, so that `out` receives the computed parts too.
    RETURN_IF_ERROR(CompletePublicParts());
    RETURN_IF_ERROR(out.CopyFrom(rsa));
    if (publicOnly) {
        out.ClearPrivateParts();
    }
    return 0;
}

int KeyMaterial::GetDsaParts(DsaKeyParts& out, bool publicOnly) {
    if (kind != Kind::Dsa) {
        return kOtherKind;
    }
    RETURN_IF_ERROR(CompletePublicParts());
    RETURN_IF_ERROR(out.CopyFrom(dsa));
    if (publicOnly) {
        out.X.Wipe();
    }
    return 0;
}

int KeyMaterial::GetEcParts(EcKeyParts& out, bool publicOnly) {
    if (!IsEllipticCurve()) {
        return kOtherKind;
    }
    // With publicOnly the private part is wiped from the copy, so a public part that depends on it
    // has to be computed before.
    RETURN_IF_ERROR(CompletePublicParts());
    RETURN_IF_ERROR(out.CopyAll(kind == Kind::PrimeCurve ? ec : okp));
    if (publicOnly) {
        out.ClearPrivateParts();
    }
    return 0;
}

int KeyMaterial::AddAttribute(std::string_view name, std::string_view value) {
    RETURN_IF_ERROR(attributeNames_.Add(name));
    if (const int failed = attributeValues_.Add(value); failed != 0) {
        (void)attributeNames_.RemoveLast();  // the lists stay parallel
        return failed;
    }
    return 0;
}

int KeyMaterial::SetAttribute(std::string_view name, std::string_view value) {
    const int index = attributeNames_.IndexOf(name);
    // Replaces the value of the first equal name and leaves later ones alone.
    return index < 0 ? AddAttribute(name, value) : attributeValues_.SetAt(index, value);
}

std::string_view KeyMaterial::GetAttribute(std::string_view name) const {
    return attributeValues_.ViewAt(attributeNames_.IndexOf(name));
}

int NamedKey::CopyFrom(const NamedKey& source) {
    id = source.id;
    RETURN_IF_ERROR(name.AssignString(source.name));
    return key.CopyFrom(source.key);
}
