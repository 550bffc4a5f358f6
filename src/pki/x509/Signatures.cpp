/*
 * Signs and verifies with whatever kind of key is given, by loading its parts into an RsaKey,
 * DsaKey or EcKey for the one operation. Data is hashed first for RSA, DSA and prime curves, while
 * Edwards keys get it whole. The checks of certificates end in VerifySignature too, with the
 * issuer's key and the signed bytes exactly as they were parsed. The functions that take a
 * finished hash treat every key that is neither RSA nor DSA as a prime curve, so the kind must be
 * checked before them.
 */
#include "pki/x509/Signatures.h"

#include "crypto/publickey/dsa/DsaKey.h"
#include "crypto/publickey/ec/EcKey.h"
#include "crypto/publickey/rsa/RsaKey.h"
#include "crypto/symmetric/hash/HashObject.h"
#include "pki/keyfiles/Pem.h"

namespace {

using Kind = KeyMaterial::Kind;

constexpr int kNoHashAlgorithm = 0;  // EdDSA has its own

// A key may come with its private part alone, so the public one is derived on a copy before
// loading.
int LoadKey(const EcKeyParts& parts, EcKey& key) {
    EcKeyParts whole;
    RETURN_IF_ERROR(whole.CopyAll(parts));
    RETURN_IF_ERROR(whole.DerivePublicKey());
    key.SetDerSignatures(true);
    return key.SetKeyParts(whole);
}

// The kind alone is not enough, since X25519 and X448 share it and can't sign.
bool IsEdwardsKey(const KeyMaterial& key) {
    return key.kind == Kind::OctetCurve && IsEdwardsCurve(key.okp.curveId);
}

bool SignsHashes(const KeyMaterial& key) {
    return key.kind == Kind::Rsa || key.kind == Kind::Dsa || key.kind == Kind::PrimeCurve;
}

// Only RSA uses the name of the hash, which is part of what a PKCS #1 v1.5 signature covers.
int VerifyHash(std::string_view hash, std::string_view signature, std::string_view hashName,
               const KeyMaterial& key, bool& verified) {
    if (key.kind == Kind::Rsa) {
        RsaKey rsa;
        RETURN_IF_ERROR(rsa.SetKey(key.rsa));
        return rsa.Verify(hash, hashName, signature, verified);
    }
    if (key.kind == Kind::Dsa) {
        DsaKey dsa;
        RETURN_IF_ERROR(dsa.SetKey(key.dsa));
        return dsa.Verify(hash, signature, verified);
    }
    EcKey ec;
    RETURN_IF_ERROR(LoadKey(key.ec, ec));
    return ec.VerifyHash(hash, signature, verified);
}

int ReadCertificate(std::string_view pemOrDer, CertificatePtr& certificate) {
    ByteString der;
    RETURN_IF_ERROR(DecodePemText(der, "CERTIFICATE", pemOrDer, "", false));
    return X509Certificate::ParseFromDer(der, certificate);
}

}  // namespace

int SignHash(std::string_view hash, std::string_view hashName, const KeyMaterial& key,
             ByteString& signature) {
    if (key.kind == Kind::Rsa) {
        RsaKey rsa;
        RETURN_IF_ERROR(rsa.SetKey(key.rsa));
        return rsa.Sign(hash, hashName, signature);
    }
    if (key.kind == Kind::Dsa) {
        DsaKey dsa;
        RETURN_IF_ERROR(dsa.SetKey(key.dsa));
        // Set for signing only; EcKey gets the same setting in LoadKey.
        dsa.SetDerSignatures(true);
        return dsa.Sign(hash, signature);
    }
    EcKey ec;
    RETURN_IF_ERROR(LoadKey(key.ec, ec));
    return ec.SignHash(hash, signature);
}

int SignData(std::string_view data, std::string_view hashName, const KeyMaterial& key,
             ByteString& signature) {
    // Cleared before the kind is looked at, so a key that can't sign doesn't leave an older
    // signature behind. SignHash also counts on it being empty.
    signature.Clear();
    if (IsEdwardsKey(key)) {
        EcKey edwards;
        RETURN_IF_ERROR(LoadKey(key.okp, edwards));
        return edwards.SignData(data, kNoHashAlgorithm, signature);
    }
    if (!SignsHashes(key)) {
        return kSignatureFailed;
    }
    ByteString hash;
    RETURN_IF_ERROR(HashBufferByName(data.data(), std::ssize(data), hashName, hash));
    return SignHash(hash.View(), hashName, key, signature);
}

int VerifySignature(std::string_view data, std::string_view signature, std::string_view hashName,
                    const KeyMaterial& key) {
    // Stays false for a key that neither branch takes, which then ends as kSignatureFailed.
    bool verified = false;
    if (IsEdwardsKey(key)) {
        EcKey edwards;
        RETURN_IF_ERROR(LoadKey(key.okp, edwards));
        RETURN_IF_ERROR(edwards.VerifyData(data, signature, kNoHashAlgorithm, verified));
    } else if (SignsHashes(key)) {
        ByteString hash;
        // With a name the data is hashed here; without one it is used unchanged, and RSA gets the
        // empty name as well.
        RETURN_IF_ERROR(hashName.empty()
                            ? hash.Assign(data)
                            : HashBufferByName(data.data(), std::ssize(data), hashName, hash));
        RETURN_IF_ERROR(VerifyHash(hash.View(), signature, hashName, key, verified));
    }
    return verified ? 0 : kSignatureFailed;
}

int VerifyCertificateSignature(const X509Certificate& certificate, const X509Certificate& issuer) {
    const KeyMaterial& key = issuer.tbs.publicKey.key;
    if (!SignsHashes(key)) {
        return kUnsupportedIssuerKey;
    }
    // A DSA key means SHA-1 whatever the certificate's algorithm says. For the others the hash
    // follows from the signature's OID, so sha256WithRSAEncryption leads to SHA-256.
    const std::string_view hashName =
        key.kind == Kind::Dsa ? "SHA1"
                              : SignatureOidToHashName(certificate.signatureAlgorithm.oid.View());
    return VerifySignature(certificate.tbsEncoded, certificate.signature, hashName, key);
}

int VerifyIssuedBy(std::string_view certificate, std::string_view issuer) {
    CertificatePtr issued, authority;
    // Both are decoded before any checking, so an unreadable one gives its parsing error and not
    // kSignatureFailed.
    RETURN_IF_ERROR(ReadCertificate(certificate, issued));
    RETURN_IF_ERROR(ReadCertificate(issuer, authority));
    return VerifyCertificateSignature(*issued, *authority);
}
