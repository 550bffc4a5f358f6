/*
 * Holds one key and tells which suites and signature schemes it fits, then signs or verifies with
 * it. Load fills the member for the key's algorithm and sets `kind_`, by which the later calls
 * branch; while that is None, nothing fits and nothing verifies. A scheme that passed FitsScheme
 * or came from DefaultScheme goes first to Digest and then, with the result, to Sign or
 * VerifySignature. It must be the same scheme in both steps, as Digest returns the whole message
 * for EdDSA and a hash otherwise.
 */
#include "net/tls/engine/CertificateKey.h"

#include "net/tls/engine/TlsPrimitives.h"

int CertificateKey::Load(const KeyMaterial& key) {
    // Cleared first and set only after the parts are in place, so a failed reload doesn't leave
    // the old kind beside half-replaced keys.
    kind_ = Kind::None;
    switch (key.kind) {
        case KeyMaterial::Kind::Rsa:
            RETURN_IF_ERROR(rsa_.SetKey(key.rsa));
            kind_ = Kind::Rsa;
            return 0;
        case KeyMaterial::Kind::Dsa:
            // TLS carries DSA and ECDSA signatures as DER, not as two bare numbers.
            dsa_.SetDerSignatures(true);
            RETURN_IF_ERROR(dsa_.SetKey(key.dsa));
            kind_ = Kind::Dsa;
            return 0;
        case KeyMaterial::Kind::PrimeCurve:
            return LoadEcKey(key.ec);
        case KeyMaterial::Kind::OctetCurve:
            // Keys of X25519 and X448 only agree on secrets. They load without an error, but the
            // kind stays None, so success alone doesn't mean that the key can sign.
            return IsEdwardsCurve(key.okp.curveId) ? LoadEcKey(key.okp) : 0;
        default:
            return 0;
    }
}

int CertificateKey::LoadEcKey(const EcKeyParts& parts) {
    RETURN_IF_ERROR(ecParts_.CopyAll(parts));
    // The copy gets its public part before `ec_` takes it. It is kept besides, because the choice
    // of schemes reads its curve.
    RETURN_IF_ERROR(ecParts_.DerivePublicKey());
    ec_.SetDerSignatures(true);
    RETURN_IF_ERROR(ec_.SetKeyParts(ecParts_));
    kind_ = IsEdwardsCurve(parts.curveId) ? Kind::EdDsa : Kind::Ecdsa;
    return 0;
}

bool CertificateKey::FitsSuite(const TlsCipherSuite& suite, TlsVersion version) const {
    const bool isEcdheEcdsa = suite.keyExchange == KeyExchange::EcdheEcdsa;
    switch (kind_) {
        case Kind::Rsa:
            // Suites of TLS 1.3 don't name a signature algorithm, so there the scheme alone
            // decides.
            return version == kTls13 || suite.IsRsaAuthenticated();
        case Kind::Dsa:
            return suite.IsDss();
        case Kind::Ecdsa:
            return version == kTls13 || isEcdheEcdsa || suite.IsFixedEcdh();
        case Kind::EdDsa:
            // EdDSA has no suites of its own: in TLS 1.2 it goes under those of ECDHE with ECDSA.
            return version == kTls13 || (version == kTls12 && isEcdheEcdsa);
        default:
            return false;
    }
}

bool CertificateKey::FitsScheme(const SignatureScheme& scheme, TlsVersion version) const {
    const bool isOfCurve = scheme.curve == ecParts_.curveId;
    switch (scheme.kind) {
        case SignatureKind::RsaPkcs1:
            return kind_ == Kind::Rsa && version < kTls13;
        case SignatureKind::RsaPss:  // with room for the hash, a salt of its length, and two bytes
            // For SHA-512 the bound is 8 * (2 * 64 + 1) + 1 = 1033 bits, so a key of 1024 bits is
            // too small; for SHA-256 it is 521.
            return kind_ == Kind::Rsa &&
                   rsa_.KeyBits() > 8 * (2 * DigestLength(scheme.hash) + 1) + 1;
        case SignatureKind::Dsa:
            return kind_ == Kind::Dsa && version < kTls13;
        case SignatureKind::Ecdsa:
            // Before TLS 1.3 an ECDSA scheme fixes just the hash, so a P-384 key may sign with
            // SHA-256. From then on it fixes the curve too.
            return kind_ == Kind::Ecdsa && (version < kTls13 || isOfCurve);
        default:
            return kind_ == Kind::EdDsa && isOfCurve;
    }
}

const SignatureScheme* CertificateKey::DefaultScheme(const TlsCipherSuite& suite,
                                                     TlsVersion version) const {
    // In TLS 1.3 a peer has to list its schemes, so there is nothing to fall back on.
    if (version == kTls13) {
        return nullptr;
    }
    const TlsHash hash = suite.PrfHash(version);
    switch (kind_) {
        case Kind::Rsa:
            return FindSignatureScheme(SignatureKind::RsaPkcs1, hash);
        case Kind::Dsa:
            return FindSignatureScheme(SignatureKind::Dsa, TlsHash::Sha1);
        case Kind::Ecdsa:
            return FindSignatureScheme(SignatureKind::Ecdsa,
                                       version < kTls12 ? TlsHash::Sha1 : hash);
        case Kind::EdDsa:
            return version < kTls12 ? nullptr
                                    : SignatureSchemeFromName(
                                          ecParts_.curveId == CurveId::Ed448 ? "ed448" : "ed25519");
        default:
            return nullptr;
    }
}

int CertificateKey::Digest(const SignatureScheme& scheme, std::string_view message,
                           ByteString& out) {
    // EdDSA does its own hashing over the full message, so that must reach the key unhashed.
    return scheme.kind == SignatureKind::EdDsa ? out.Assign(message)
                                               : HashData(scheme.hash, {message}, out);
}

int CertificateKey::Sign(const SignatureScheme& scheme, std::string_view digest,
                         ByteString& signature) const {
    switch (kind_) {
        case Kind::Rsa:
            return rsa_.Sign(digest, HashName(scheme.hash), signature,
                             scheme.kind == SignatureKind::RsaPss);
        case Kind::Dsa:
            return dsa_.Sign(digest, signature);
        case Kind::Ecdsa:
            return ec_.SignHash(digest, signature);
        // A key of kind None would also end up here, hence the need for a fitting scheme.
        default:
            return ec_.SignData(digest, static_cast<int>(scheme.hash), signature);
    }
}

bool CertificateKey::VerifySignature(const SignatureScheme& scheme, std::string_view digest,
                                     std::string_view signature) const {
    bool isVerified = false;
    // Stays -1 for a key of kind None. Errors and wrong signatures alike come out as false, so a
    // caller cannot tell them apart.
    int result = -1;
    if (kind_ == Kind::Rsa) {
        result = rsa_.Verify(digest, HashName(scheme.hash), signature, isVerified,
                             scheme.kind == SignatureKind::RsaPss);
    } else if (kind_ == Kind::Dsa) {
        result = dsa_.Verify(digest, signature, isVerified);
    } else if (kind_ == Kind::Ecdsa) {
        result = ec_.VerifyHash(digest, signature, isVerified);
    } else if (kind_ == Kind::EdDsa) {
        result = ec_.VerifyData(digest, signature, static_cast<int>(scheme.hash), isVerified);
    }
    return result == 0 && isVerified;
}
