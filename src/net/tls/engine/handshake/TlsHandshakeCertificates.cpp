// Certificates and signatures, which both roles send and receive.
#include "net/tls/engine/TlsErrors.h"
#include "net/tls/engine/handshake/TlsHandshake.h"
#include "net/tls/engine/handshake/TlsHellos.h"
#include "pki/x509/X509Certificate.h"

const CertificateKey& TlsHandshake::OwnKey() const {
    // Lives as long as the program, so a reference can be returned without an identity too and
    // callers needn't test for null.
    static const CertificateKey kNoKey;
    return context_.identity == nullptr ? kNoKey : context_.identity->signingKey;
}

void TlsHandshake::LogScheme(std::string_view start, const SignatureScheme& scheme) {
    if (!scheme.name.empty()) {
        Log(std::string(start).append(scheme.name));
    }
}

// Without an identity the message still goes out, with an empty list. A missing chain is reported,
// but doesn't stop the handshake.
int TlsHandshake::SendCertificate() {
    std::span<const std::string> chain;
    if (context_.identity == nullptr) {
        Log("Client certificate is not specified.");
    } else {
        chain = context_.identity->chain;
        if (context_.identity->isChainMissing) {
            records_.ReportError(kNoOwnChain);
        }
    }
    TlsWriter body;
    if (IsTls13()) {
        body.Field(1, requestContext_);
    }
    // Lengths are nested. One certificate of 1000 bytes makes a list of 1003 and a body of 1006;
    // in TLS 1.3 the two extension bytes and an empty context bring these to 1005 and 1009.
    body.Field(3, [&] {
        for (const std::string& certificate : chain) {
            body.Field(3, certificate);
            if (IsTls13()) {
                body.U16(0);  // no extensions
            }
        }
    });
    return SendHandshakeMessage(HandshakeType::Certificate, body, "Certificate sent to peer");
}

// An empty list succeeds without touching peerChain_ or peerKey_, so success alone doesn't mean
// that the peer has shown a certificate.
int TlsHandshake::ReadCertificate(ByteReader& body) {
    if (IsTls13()) {
        body.Field(1);  // the context of the request
    }
    std::vector<std::string_view> chain;
    for (ByteReader list = body.Open(3); list.HasMore();) {
        if (const std::string_view certificate = list.Field(3); !certificate.empty()) {
            chain.push_back(certificate);
        }
        if (IsTls13()) {
            // Dropped, but they must be read to reach the next certificate.
            ReadExtensions(list);
        }
    }
    RETURN_IF_ERROR(FinishReading(body));
    if (chain.empty()) {
        return 0;
    }
    // The views point into the message, so the chain is copied before that goes away. LoadPeerKey
    // then needs it in place.
    peerChain_.assign(chain.begin(), chain.end());
    RETURN_IF_ERROR(LoadPeerKey());
    return VerifiesPeerAfterProof() ? 0 : VerifyPeer();
}

// A client's data flow on while it renegotiates, and the host would take them for those of anybody
// whose certificate it has sent. A server is checked at once, before we sign anything for it.
bool TlsHandshake::VerifiesPeerAfterProof() const {
    // On a first handshake there is no session yet, so a server too checks in ReadCertificate.
    // When this is true, OnCertificateVerify makes the check instead.
    return side_ == TlsRole::Server && IsRenegotiation();
}

int TlsHandshake::VerifyPeer() {
    const std::vector<std::string_view> chain(peerChain_.begin(), peerChain_.end());
    return context_.host.VerifyPeer(chain, pending_.version);
}

int TlsHandshake::LoadPeerKey() {
    CertificatePtr certificate;
    // The peer's own certificate is the first of the chain, which must not be empty; both callers
    // see to that. One that can't be parsed and a key that can't be loaded get the same alert.
    if (X509Certificate::ParseBytes(peerChain_.front(), certificate) != 0 ||
        peerKey_.Load(certificate->tbs.publicKey.key) != 0) {
        return records_.FailWithAlert(Alert::BadCertificate);
    }
    return 0;
}

// The policy picks from the peer's list first. If nothing fits, the key's default for the version
// is taken, which can be null as well.
void TlsHandshake::ChooseOwnScheme(std::span<const std::uint16_t> peerSchemes) {
    ownScheme_ = policy_.ChooseSignatureScheme(OwnKey(), pending_.version, peerSchemes);
    if (ownScheme_ == nullptr) {
        // Only the key exchange of a server follows the suite's hash with ECDSA.
        const bool takesSha1 = side_ == TlsRole::Client && !IsTls13() &&
                               OwnKey().GetKind() == CertificateKey::Kind::Ecdsa;
        // An ECDSA client in TLS 1.2 thus asks for the default as though the version were TLS 1.1.
        ownScheme_ = OwnKey().DefaultScheme(Suite(), takesSha1 ? kTls11 : pending_.version);
    }
}

// Needs ownScheme_ to be set. With an RSA signature of 256 bytes the body grows by 260 bytes in
// TLS 1.2, and by 258 before it, where no scheme is named.
int TlsHandshake::WriteSignature(std::string_view digest, TlsWriter& body) {
    ByteString signature;
    RETURN_IF_ERROR(OwnKey().Sign(*ownScheme_, digest, signature));
    if (pending_.version >= kTls12) {
        body.U16(ownScheme_->id);
    }
    body.Field(2, signature.View());
    return 0;
}

// A scheme that can't be accepted is no error here: 0 is returned with peerScheme_ null, and the
// caller must test it before use. The signature is a view into the message.
int TlsHandshake::ReadSignature(ByteReader& body, std::string_view& signature) {
    peerScheme_ = pending_.version >= kTls12 ? FindSignatureScheme(body.U16())
                                             : peerKey_.DefaultScheme(Suite(), pending_.version);
    signature = body.Field(2);
    // What we offered counts only from TLS 1.2 on, as before that the scheme comes from the key
    // and the suite and not from the peer.
    if (peerScheme_ != nullptr && (!peerKey_.FitsScheme(*peerScheme_, pending_.version) ||
                                   (pending_.version >= kTls12 && !HasOffered(*peerScheme_)))) {
        peerScheme_ = nullptr;
    }
    return FinishReading(body);
}

int TlsHandshake::DigestOfParameters(const SignatureScheme& scheme, std::string_view parameters,
                                     ByteString& out) const {
    // The client's random comes first, whoever signs. The sum is a temporary, so appending to it
    // leaves the pending state unchanged.
    return CertificateKey::Digest(
        scheme, (pending_.clientRandom + pending_.serverRandom).append(parameters), out);
}

int TlsHandshake::DigestOfTranscript(const SignatureScheme& scheme, TlsRole signer,
                                     ByteString& out) const {
    if (IsTls13()) {
        ByteString content;
        // The signer's role is part of the content, so a signature by one side can't pass for one
        // by the other.
        RETURN_IF_ERROR(pending_.Tls13CertificateVerifyContent(signer, content));
        return CertificateKey::Digest(scheme, content.View(), out);
    }
    if (pending_.version > kSsl30) {
        return CertificateKey::Digest(scheme, pending_.transcript, out);
    }
    RETURN_IF_ERROR(pending_.Ssl3HandshakeHash({}, out));
    // SSL 3.0 hashes to 36 bytes, 16 of MD5 and then 20 of SHA-1. A scheme with SHA-1 alone drops
    // 36 - 20 = 16 from the left; one over both halves drops none.
    out.DeleteLeft(out.Length() - DigestLength(scheme.hash));  // only RSA signs the MD5 half
    return 0;
}

int TlsHandshake::SendCertificateVerify() {
    // Without a certificate there is nothing to prove, and the message is left out.
    if (ownScheme_ == nullptr) {
        return 0;
    }
    ByteString digest;
    TlsWriter body;
    // The digest has to include our Certificate but not this message, so it is taken after the one
    // is sent and before the other.
    RETURN_IF_ERROR(DigestOfTranscript(*ownScheme_, side_, digest));
    RETURN_IF_ERROR(WriteSignature(digest.View(), body));
    return SendHandshakeMessage(HandshakeType::CertificateVerify, body);
}

// Proves that the peer holds the key that ReadCertificate loaded. An unacceptable scheme and a
// wrong signature get different alerts but the same log line.
int TlsHandshake::OnCertificateVerify(ByteReader& body) {
    constexpr std::string_view kRefusal = "Could not validate client certificate verify message";
    std::string_view signature;
    RETURN_IF_ERROR(ReadSignature(body, signature));
    if (peerScheme_ == nullptr) {
        Log(kRefusal);
        return records_.Fail(Alert::IllegalParameter, kBadCertificateVerify);
    }
    if (IsTls13()) {
        LogScheme("Selected Tls13_PeerSignatureScheme:", *peerScheme_);
    }
    ByteString digest;
    // The signer is the other side, whose role is needed for the content in TLS 1.3.
    RETURN_IF_ERROR(DigestOfTranscript(*peerScheme_, OtherSide(side_), digest));
    if (!peerKey_.VerifySignature(*peerScheme_, digest.View(), signature)) {
        Log(kRefusal);
        return records_.Fail(Alert::DecryptError, kBadCertificateVerify);
    }
    state_ =
        IsTls13() ? TlsHandshakeState::AwaitFinished : TlsHandshakeState::AwaitChangeCipherSpec;
    // The host's check that ReadCertificate put off is made here, now that the signature is known
    // to be good.
    return VerifiesPeerAfterProof() ? VerifyPeer() : 0;
}
