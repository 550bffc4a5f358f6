/*
 * Runs the steps of a handshake that client and server share, over one pending connection state
 * and one transcript. An incoming message enters through DispatchHandshakeMessage, which checks it
 * or hands it to the role's OnMessage; an outgoing one passes through SendHandshakeMessage, which
 * adds it to the same transcript. Keys are derived in the pending state and installed in the
 * record layer by the role that writes with them. A good Finished from the peer leads to the
 * role's answer and then to FinishHandshake, which moves the results into the context that
 * outlives this object.
 */
#include "net/tls/engine/handshake/TlsHandshake.h"

#include <cstdio>

#include "crypto/symmetric/ConstantTime.h"
#include "net/tls/engine/TlsErrors.h"

TlsHandshake::TlsHandshake(TlsHandshakeContext& context, TlsRole side, TlsHandshakeState state)
    : context_(context),
      records_(context.records),
      policy_(context.policy),
      side_(side),
      state_(state) {}

int TlsHandshake::DispatchHandshakeMessage(HandshakeType type, std::string_view message) {
    // The message must be at least as long as its header, or substr throws.
    ByteReader body(message.substr(kMessageHeaderLength));
    // These two prove the transcript before them.
    if (type == HandshakeType::CertificateVerify) {
        // Appended only after the check, since the peer signed the transcript without this
        // message. The same holds for the Finished below.
        RETURN_IF_ERROR(OnCertificateVerify(body));
        pending_.transcript.append(message);
        return 0;
    }
    if (type == HandshakeType::Finished) {
        RETURN_IF_ERROR(OnFinished(body.Rest()));
        pending_.transcript.append(message);
        // The peer's Finished must be in the transcript by now: the answer may derive keys from it
        // or compute a Finished that covers it.
        RETURN_IF_ERROR(AnswerFinished());
        return FinishHandshake();
    }
    pending_.transcript.append(message);
    return OnMessage(type, body);
}

void TlsHandshake::SetVersion(TlsVersion version) {
    pending_.version = version;
    records_.SetVersion(version);
}

int TlsHandshake::FinishReading(ByteReader& body) {
    return body.Finish() ? 0 : records_.FailWithAlert(Alert::DecodeError);
}

// Puts the type and a three-byte length before the body: a Finished of 12 bytes becomes 14 00 00
// 0C and the data, 16 bytes in all. What goes into the transcript is this message without any
// record framing.
int TlsHandshake::SendHandshakeMessage(HandshakeType type, const TlsWriter& body,
                                       std::string_view logLine) {
    TlsWriter message;
    message.U8(static_cast<std::uint8_t>(type)).Field(3, [&] { message.Append(body); });
    // Checked before the transcript is touched, so that a message too long for its length fields
    // leaves no trace there.
    if (message.HasOverflowed()) {
        return records_.FailWithAlert(Alert::InternalError);
    }
    pending_.transcript.append(message.View());
    RETURN_IF_ERROR(records_.WriteRecord(ContentType::Handshake, message.View()));
    if (!logLine.empty()) {
        Log(logLine);
    }
    return 0;
}

void TlsHandshake::InstallKeys(TlsRole writer, const TrafficKeys& keys) {
    // Keys are named by who writes with them. On a client those of TlsRole::Server therefore
    // protect reading, on a server writing.
    records_.InstallKeys(writer == side_ ? RecordDirection::Write : RecordDirection::Read, Suite(),
                         keys.View());
}

int TlsHandshake::InstallTrafficKeys(TlsRole writer, std::string_view secret) {
    TrafficKeys keys;
    RETURN_IF_ERROR(DeriveTrafficKeys(Suite(), secret, keys));
    InstallKeys(writer, keys);
    return 0;
}

int TlsHandshake::ComputeSharedSecret(std::string_view peerValue, SecretString& out) {
    const int result = exchange_->SharedSecret(peerValue, pending_.version, out);
    // Only a bad value from the peer earns an alert here; other errors are passed on as they came.
    return result == KeyExchangeParams::kBadPeerValue
               ? records_.FailWithAlert(Alert::IllegalParameter)
               : result;
}

int TlsHandshake::ComputeMasterSecret(std::string_view preMasterSecret) {
    RETURN_IF_ERROR(pending_.ComputeMasterSecret(preMasterSecret));
    Log("Master Secret Key generated");
    return pending_.DeriveKeys();
}

int TlsHandshake::DeriveTls13HandshakeKeys(std::string_view sharedSecret) {
    RETURN_IF_ERROR(pending_.DeriveTls13HandshakeKeys(sharedSecret));
    for (const TlsRole writer : {TlsRole::Client, TlsRole::Server}) {
        RETURN_IF_ERROR(InstallTrafficKeys(writer, pending_.HandshakeSecret(writer)));
    }
    return 0;
}

// Takes the master secret and the peer's chain from an earlier session, so no key exchange or
// certificate message is needed. The key block is still new, as DeriveKeys runs on the pending
// state of this handshake.
int TlsHandshake::Resume(TlsSessionPtr session) {
    resumed_ = std::move(session);
    // A copy, because FinishHandshake moves peerChain_ away while the old session may still be in
    // use. LoadPeerKey reads the first certificate, hence the test for an empty chain.
    peerChain_ = resumed_->peerChain;
    if (!peerChain_.empty()) {
        RETURN_IF_ERROR(LoadPeerKey());
    }
    state_ = TlsHandshakeState::AwaitChangeCipherSpec;
    RETURN_IF_ERROR(pending_.masterSecret.Replace(resumed_->secret.View()));
    return pending_.DeriveKeys();
}

int TlsHandshake::SendChangeCipherSpec() {
    RETURN_IF_ERROR(records_.WriteRecord(ContentType::ChangeCipherSpec, "\1"));
    // Must follow the write: the ChangeCipherSpec itself still goes out under the old protection.
    InstallKeys(side_, pending_.KeysOf(side_));
    Log("ChangeCipherSpec message sent. Switching write context");
    return 0;
}

void TlsHandshake::OnChangeCipherSpec() {
    InstallKeys(OtherSide(side_), pending_.KeysOf(OtherSide(side_)));
    state_ = TlsHandshakeState::AwaitFinished;
    Log("ChangeCipherSpec message received. Switching read context");
}

int TlsHandshake::SendFinished() {
    ByteString verifyData;
    // Computed before sending, because SendHandshakeMessage adds the Finished to the transcript
    // and it can't cover itself.
    RETURN_IF_ERROR(pending_.ComputeFinished(side_, verifyData));
    verifyData_[static_cast<int>(side_)] = verifyData.View();
    return SendHandshakeMessage(HandshakeType::Finished, TlsWriter().Bytes(verifyData.View()),
                                "Finished message sent");
}

int TlsHandshake::OnFinished(std::string_view verifyData) {
    SecretString expected;
    RETURN_IF_ERROR(pending_.ComputeFinished(OtherSide(side_), expected));
    // The comparison takes one length for both sides, so the sizes have to agree first. It runs in
    // constant time so as not to show how many leading bytes were right.
    if (verifyData.size() != expected.View().size() ||
        !EqualConstantTime(verifyData.data(), expected.Data(), verifyData.size())) {
        return records_.Fail(Alert::HandshakeFailure, kBadFinished);
    }
    verifyData_[static_cast<int>(OtherSide(side_))] = verifyData;
    Log("Finished message received and verified successfully");
    return 0;
}

// Gathers the session first and sets context_.session near the end. From then on IsRenegotiation
// is true for the next handshake on this connection.
int TlsHandshake::FinishHandshake() {
    auto session = std::make_shared<TlsSession>();
    session->serverName = policy_.serverName;
    session->version = pending_.version;
    session->suite = Suite().id;
    // Leaves peerChain_ empty; nothing after this may rely on it.
    session->peerChain = std::move(peerChain_);
    if (!IsTls13()) {
        session->id = pending_.sessionId;
        RETURN_IF_ERROR(session->secret.Replace(pending_.masterSecret.View()));
    }
    for (const TlsRole side : {TlsRole::Client, TlsRole::Server}) {
        const int place = static_cast<int>(side);
        // Stored by role and not by direction, so client and server keep the same order.
        context_.verifyData[place] = verifyData_[place];
        RETURN_IF_ERROR(context_.trafficSecrets[place].Replace(pending_.ApplicationSecret(side)));
    }
    // A resumed session isn't added a second time. This has to precede the move of `session`
    // below.
    if (side_ == TlsRole::Server && resumed_ == nullptr) {
        context_.sessionCache.Add(session);
    }
    // While its handler runs nothing could be sent, so the connection must not seem to stand.
    Log(DescribeParameters());
    context_.session = std::move(session);
    context_.protocol = protocol_;
    context_.hasSecureRenegotiation = hasSecureRenegotiation_;
    state_ = TlsHandshakeState::Established;
    return 0;
}

const CertificateKey& TlsHandshake::ServerKey() const {
    return side_ == TlsRole::Server ? OwnKey() : peerKey_;
}

bool TlsHandshake::NeedsTemporaryRsaKey() const {
    // An export suite may not use a longer RSA key for the exchange: with a server key of 1024
    // bits a temporary one is needed, with 512 bits it isn't.
    return Suite().keyExchange == KeyExchange::RsaExport &&
           ServerKey().GetKind() == CertificateKey::Kind::Rsa &&
           ServerKey().Rsa().KeyBits() > kExportKeyBits;
}

int TlsHandshake::KeyExchangeStrength() const {
    // Bits of an ephemeral exchange come first. Without one, an export suite with a 2048-bit
    // server key counts as 512, plain RSA with that key as 2048, and a key of another kind as 0.
    if (exchange_->KeyBits() != 0) {
        return exchange_->KeyBits();
    }
    if (NeedsTemporaryRsaKey()) {
        return kExportKeyBits;
    }
    return ServerKey().GetKind() == CertificateKey::Kind::Rsa ? ServerKey().Rsa().KeyBits() : 0;
}

std::string TlsHandshake::DescribeParameters() const {
    static constexpr std::string_view kProtocols[] = {"SSL3", "TLS1", "TLS1.1", "TLS1.2", "TLS1.3"};
    const auto nameOf = [](const SignatureScheme* scheme) {
        return scheme == nullptr ? "None" : scheme->name;
    };
    std::string line = "Negotiated SSL parameters:";
    // The names are in the order of the version numbers: TLS 1.2 is 0x0303, less 0x0300 gives 3,
    // the fourth name. A new version needs an entry here.
    line.append(" Protocol: ").append(kProtocols[pending_.version - kSsl30]);
    line.append(" Cipher: ").append(Suite().CipherName());
    line.append(" Cipher strength: ").append(std::to_string(8 * Suite().keyLength));
    if (!Suite().IsAead()) {
        char strength[16];
        // The length is in bytes and printed in hexadecimal, so SHA-1 with its 20 bytes shows as
        // 0x14.
        std::snprintf(strength, sizeof strength, "0x%x", DigestLength(Suite().macHash));
        line.append(" Hash: ")
            .append(Suite().MacName())
            .append(" Hash Strength: ")
            .append(strength);
    }
    line.append(" Key exchange: ")
        .append(IsTls13() ? exchange_->Group()->name : Suite().KeyExchangeName());
    line.append(" Key exchange strength: ").append(std::to_string(KeyExchangeStrength()));
    if (IsTls13()) {
        line.append(" Local Signature scheme: ").append(nameOf(ownScheme_));
        line.append(" Remote Signature scheme: ").append(nameOf(peerScheme_));
    }
    return line;
}
