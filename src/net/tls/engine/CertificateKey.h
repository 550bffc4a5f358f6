// The key of a certificate, ours or the peer's, ready for the signatures of a handshake.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "crypto/publickey/KeyMaterial.h"
#include "crypto/publickey/dsa/DsaKey.h"
#include "crypto/publickey/ec/EcKey.h"
#include "crypto/publickey/rsa/RsaKey.h"
#include "net/tls/SignatureScheme.h"

class CertificateKey {
public:
    // None also stands for keys that cannot sign.
    enum class Kind { None, Rsa, Dsa, Ecdsa, EdDsa };

    // Public or private. After a failure the kind is None.
    [[nodiscard]] int Load(const KeyMaterial& key);

    Kind GetKind() const { return kind_; }
    const RsaKey& Rsa() const { return rsa_; }
    const EcKeyParts& EcParts() const { return ecParts_; }
    // Whether it is of the kind by which the server of such a suite proves itself.
    bool FitsSuite(const TlsCipherSuite& suite, TlsVersion version) const;
    bool FitsScheme(const SignatureScheme& scheme, TlsVersion version) const;
    // The one scheme of a version below TLS 1.2; in TLS 1.2, the one for a peer that names none.
    // Null when the key cannot sign in that version.
    const SignatureScheme* DefaultScheme(const TlsCipherSuite& suite, TlsVersion version) const;

    // What is signed of a message: its hash, or for EdDSA all of it.
    [[nodiscard]] static int Digest(const SignatureScheme& scheme, std::string_view message,
                                    ByteString& out);
    // The scheme must fit. `signature` must be empty.
    [[nodiscard]] int Sign(const SignatureScheme& scheme, std::string_view digest,
                           ByteString& signature) const;
    bool VerifySignature(const SignatureScheme& scheme, std::string_view digest,
                         std::string_view signature) const;

private:
    int LoadEcKey(const EcKeyParts& parts);

    Kind kind_ = Kind::None;
    RsaKey rsa_;
    DsaKey dsa_;
    EcKey ec_;
    EcKeyParts ecParts_;
};
