// What a server does only in TLS 1.3.
#include "net/tls/engine/handshake/TlsServerHandshake.h"

int TlsServerHandshake::AnswerTls13Hello(const ClientHello& hello) {
    pending_.sessionId = hello.sessionId;
    for (const KeyShare& share : hello.keyShares) {
        if (Holds(candidateGroups_, share.group)) {
            return SendTls13Flight(share);
        }
    }
    if (hasRetried_ || candidateGroups_.empty()) {
        return records_.FailWithAlert(Alert::DecodeError, "Invalid key share for DHE group");
    }
    return SendHelloRetryRequest();
}

int TlsServerHandshake::SendHelloRetryRequest() {
    hasRetried_ = true;
    RETURN_IF_ERROR(pending_.ReplaceByMessageHash(pending_.transcript.size()));
    TlsWriter extensions;
    extensions.Extension(ExtensionType::KeyShare,
                         [&] { extensions.U16(candidateGroups_.front()); });
    extensions.Extension(ExtensionType::SupportedVersions, [&] { extensions.U16(kTls13); });
    RETURN_IF_ERROR(
        SendServerHello(kHelloRetryRandom, extensions, "HelloRetryRequest message sent"));
    return SootheMiddleboxes();
}

// Behind our first message, for a client that wants the handshake to look like an older one.
int TlsServerHandshake::SootheMiddleboxes() {
    return pending_.sessionId.empty() ? 0
                                      : records_.WriteRecord(ContentType::ChangeCipherSpec, "\1");
}

int TlsServerHandshake::SendTls13Flight(const KeyShare& share) {
    Log("Selected Group: " + GroupName(share.group));
    RETURN_IF_ERROR(exchange_->SetUpGroup(*FindGroup(share.group)));
    SecretString secret;
    RETURN_IF_ERROR(ComputeSharedSecret(share.key, secret));
    TlsWriter extensions;
    extensions.Extension(ExtensionType::KeyShare,
                         [&] { extensions.U16(share.group).Field(2, exchange_->PublicBytes()); });
    extensions.Extension(ExtensionType::SupportedVersions, [&] { extensions.U16(kTls13); });
    RETURN_IF_ERROR(SendServerHello(pending_.serverRandom, extensions, "ServerHello message sent"));
    RETURN_IF_ERROR(hasRetried_ ? 0 : SootheMiddleboxes());
    RETURN_IF_ERROR(DeriveTls13HandshakeKeys(secret.View()));

    RETURN_IF_ERROR(SendHandshakeMessage(HandshakeType::EncryptedExtensions, TlsWriter().U16(0),
                                         "Encrypted Extensions message sent"));
    state_ = TlsHandshakeState::AwaitFinished;
    if (policy_.authenticatesClients) {
        RETURN_IF_ERROR(SendCertificateRequest13());
    }
    RETURN_IF_ERROR(SendCertificate());
    RETURN_IF_ERROR(SendCertificateVerify());
    RETURN_IF_ERROR(SendFinished());
    // The client reads with these keys from now on, also an alert about its certificate.
    RETURN_IF_ERROR(pending_.DeriveTls13ApplicationKeys());
    return InstallTrafficKeys(TlsRole::Server, pending_.ApplicationSecret(TlsRole::Server));
}

int TlsServerHandshake::SendCertificateRequest13() {
    TlsWriter body;
    body.Field(1, requestContext_).Field(2, [&] {
        body.Extension(ExtensionType::SignatureAlgorithms,
                       [&] { body.U16List(2, policy_.tls13Schemes); });
    });
    state_ = TlsHandshakeState::AwaitPeerCertificate;
    return SendHandshakeMessage(HandshakeType::CertificateRequest, body,
                                "CertificateRequest message sent");
}
