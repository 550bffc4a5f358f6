/*
 * Makes new keys by algorithm name and tells the name and size of existing ones. kKeyAlgorithms
 * joins each name to its kind and curve and is searched both ways, so a row added there serves
 * generation and naming alike.
 */
#include "pki/keyfiles/KeyGeneration.h"

#include "crypto/publickey/dsa/DsaKey.h"
#include "crypto/publickey/rsa/RsaKey.h"
#include "crypto/symmetric/hash/HashState.h"
#include "runtime/text/TextHelpers.h"

namespace {

using Kind = KeyMaterial::Kind;

struct KeyAlgorithm {
    std::string_view name;
    Kind kind;
    CurveId curve;
};
constexpr KeyAlgorithm kKeyAlgorithms[] = {
    {"RSA", Kind::Rsa, CurveId::Unknown},
    {"DSA", Kind::Dsa, CurveId::Unknown},
    {"ECDSA_P256", Kind::PrimeCurve, CurveId::P256},
    {"ECDSA_P384", Kind::PrimeCurve, CurveId::P384},
    {"ECDSA_P521", Kind::PrimeCurve, CurveId::P521},
    {"Ed25519", Kind::OctetCurve, CurveId::Ed25519},
    {"Ed448", Kind::OctetCurve, CurveId::Ed448},
};

template <class Key, class Parts>
int GenerateSized(int bits, Parts& parts) {
    Key key;
    RETURN_IF_ERROR(key.SetKeyBits(bits));
    return key.Generate(true, parts);
}

// `bits` matters only to RSA and DSA; for the other kinds the curve fixes the size and `bits` is
// ignored.
int GenerateParts(const KeyAlgorithm& algorithm, int bits, KeyMaterial& key) {
    switch (algorithm.kind) {
        case Kind::Rsa:
            return GenerateSized<RsaKey>(bits, key.rsa);
        case Kind::Dsa:
            return GenerateSized<DsaKey>(bits, key.dsa);
        case Kind::PrimeCurve:
            return key.ec.GenerateKey(algorithm.curve);
        default:
            return key.okp.GenerateKey(algorithm.curve);
    }
}

}  // namespace

int GenerateKeyByName(std::string_view algorithm, int bits, KeyMaterial& key) {
    for (const KeyAlgorithm& row : kKeyAlgorithms) {
        if (EqualsNoCase(row.name, algorithm)) {
            RETURN_IF_ERROR(GenerateParts(row, bits, key));
            // Set only after success, so a failed call leaves the kind as it was.
            key.kind = row.kind;
            return 0;
        }
    }
    return kUnknownAlgorithm;
}

std::string_view KeyAlgorithmNameOf(const KeyMaterial& key) {
    const CurveId curve = key.kind == Kind::OctetCurve ? key.okp.curveId : key.ec.curveId;
    for (const KeyAlgorithm& row : kKeyAlgorithms) {
        // RSA and DSA match by kind alone. A curve without a row, such as X25519, falls through to
        // the empty name.
        if (row.kind == key.kind && (!key.IsEllipticCurve() || row.curve == curve)) {
            return row.name;
        }
    }
    return "";
}

int KeySizeInBits(const KeyMaterial& key) {
    if (key.kind == Kind::Rsa || key.kind == Kind::Dsa) {
        const ByteString& modulus = key.kind == Kind::Rsa ? key.rsa.N : key.dsa.P;
        // A modulus of 257 bytes with one zero in front counts as 256, which gives 2048.
        return static_cast<int>(SignificantBytes(modulus.View()).size()) * 8;
    }
    const bool isP521 = key.kind == Kind::PrimeCurve && key.ec.curveId == CurveId::P521;
    // A P-521 coordinate takes 66 bytes, which would come out as 528 bits.
    return isP521 ? 521 : key.GetKeyLength() * 8;
}
