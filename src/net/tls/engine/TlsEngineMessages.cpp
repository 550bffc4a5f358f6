// From handshake records to messages, and the messages that belong to no handshake.
#include "net/tls/engine/TlsEngine.h"
#include "net/tls/engine/handshake/TlsClientHandshake.h"
#include "net/tls/engine/handshake/TlsServerHandshake.h"

TlsHandshakeState TlsEngine::State() const {
    return handshake_ == nullptr ? TlsHandshakeState::Established : handshake_->State();
}

int TlsEngine::StartHandshake() {
    // A server waits for the client's hello, while a client has to speak first. A renegotiation
    // comes through here too and goes on with the same context_.
    if (role_ == TlsRole::Server) {
        handshake_ = std::make_unique<TlsServerHandshake>(context_);
        return 0;
    }
    handshake_ = std::make_unique<TlsClientHandshake>(context_);
    return static_cast<TlsClientHandshake&>(*handshake_).BeginClientHandshake();
}

// Only as the first record of a server.
int TlsEngine::OnSsl2Record(std::string_view message) {
    // MeasureRecord lets such a record through only to a server that has received nothing yet, so
    // handshake_ is still the one made by Start and the cast holds.
    return static_cast<TlsServerHandshake&>(*handshake_).OnSsl2Record(message);
}

int TlsEngine::ProcessHandshakeRecord(std::string_view content) {
    std::string joined = std::move(reassembly_);
    reassembly_.clear();
    // Without a stored start, the messages are read from the record itself. Otherwise rest points
    // into joined, which must not change during the loop.
    std::string_view rest = joined.empty() ? content : joined.append(content);
    while (rest.size() >= kMessageHeaderLength && !owner_.IsClosed()) {
        // One byte of type, then three of length: 14 00 00 0C announces 12 bytes, so the message
        // has 16.
        const std::size_t length = ByteReader(rest.substr(1)).Number(3);
        // Tested as soon as the header is there, so that an oversized message is never collected.
        if (length > kMaxMessageLength) {
            return records_.FailWithAlert(Alert::DecodeError);
        }
        if (length > rest.size() - kMessageHeaderLength) {
            break;
        }
        // Messages can call for answers. A peer that sends but does not read would otherwise make
        // our output grow without end.
        if (owner_.Output().Size() > kMostQueuedRecords) {
            return records_.FailWithAlert(Alert::InternalError);
        }
        const std::uint64_t epoch = records_.ReadEpoch();
        RETURN_IF_ERROR(DispatchHandshakeMessage(rest.substr(0, kMessageHeaderLength + length)));
        rest.remove_prefix(kMessageHeaderLength + length);
        // A message that changes the read keys must end its record, because what follows it there
        // came under the old keys.
        if (!rest.empty() && epoch != records_.ReadEpoch()) {
            return records_.FailWithAlert(Alert::UnexpectedMessage);
        }
        if (handshake_ != nullptr && State() == TlsHandshakeState::Established) {
            // Dropped only after its own method has returned, and before the owner hears of it,
            // since Send refuses data while handshake_ is set.
            handshake_.reset();
            owner_.OnHandshakeComplete();
        }
    }
    // A message that goes on growing is not copied again for every record.
    reassembly_ = rest.size() == joined.size() && rest.data() == joined.data() ? std::move(joined)
                                                                               : std::string(rest);
    return 0;
}

int TlsEngine::DispatchHandshakeMessage(std::string_view message) {
    ByteReader reader(message);
    const auto type = static_cast<HandshakeType>(reader.U8());
    ByteReader body = reader.Open(3);
    if (type == HandshakeType::NewSessionTicket) {
        return SkipNewSessionTicket(body);
    }
    if (type == HandshakeType::HelloRequest) {
        return OnHelloRequest();
    }
    const HandshakeMessageKind* const kind = FindMessageKind(type, records_.IsTls13());
    // An unknown type is dropped and never reaches the handshake object.
    if (kind == nullptr) {
        records_.Log("Unexpected Handshake message: " + std::to_string(static_cast<int>(type)));
        return 0;
    }
    if (kind->isLoggedOnArrival) {
        records_.Log(std::string(kind->name) + " message received");
    }
    if (!IsMessageExpected(role_, records_.IsTls13(), State(), type)) {
        return records_.FailUnexpectedMessage(kind->name);
    }
    if (type == HandshakeType::KeyUpdate) {
        return OnKeyUpdate(body);
    }
    // Renegotiate may refuse with a mere warning. Then handshake_ stays null, the hello is dropped
    // and the connection goes on.
    if (handshake_ == nullptr) {  // a client wants to renegotiate
        RETURN_IF_ERROR(Renegotiate());
        if (handshake_ == nullptr) {
            return 0;
        }
    }
    return handshake_->DispatchHandshakeMessage(type, message);
}

int TlsEngine::OnHelloRequest() {
    records_.Log("HelloRequest message received; server wants to renegotiate connection");
    if (IsMessageExpected(role_, records_.IsTls13(), State(), HandshakeType::HelloRequest)) {
        return Renegotiate();
    }
    // A HelloRequest may cross a hello of ours, so outside an established TLS 1.3 connection an
    // untimely one is ignored.
    return records_.IsTls13() && IsEstablished() ? records_.FailUnexpectedMessage("HelloRequest")
                                                 : 0;
}

int TlsEngine::Renegotiate() {
    // Without RFC 5746 nothing binds the new handshake to this connection.
    if (!context_.hasSecureRenegotiation || !context_.policy.allowsRenegotiation) {
        records_.Log("Renegotiate is disabled. Send NO_RENEGOTIATION alert message.");
        return records_.SendAlert(AlertLevel::Warning, Alert::NoRenegotiation);
    }
    return renegotiations_.AllowsOneMore()
               ? StartHandshake()
               : records_.FailWithAlert(Alert::HandshakeFailure, RenegotiationLimit::kExceeded);
}

// Nothing of the ticket is kept. It is read through only to see that its parts fill the message
// exactly.
int TlsEngine::SkipNewSessionTicket(ByteReader& body) {
    body.Bytes(8);  // lifetime, and what disguises the age
    body.Field(1);  // nonce
    body.Field(2);  // ticket
    ReadExtensions(body);
    return body.Finish() ? 0 : records_.FailWithAlert(Alert::DecodeError);
}

// RFC 8446, section 4.6.3.
int TlsEngine::OnKeyUpdate(ByteReader& body) {
    const std::uint8_t isAnswerWanted = body.U8();
    if (!body.Finish()) {
        return records_.FailWithAlert(Alert::DecodeError);
    }
    if (isAnswerWanted > 1) {
        return records_.FailWithAlert(Alert::IllegalParameter);
    }
    // The peer's next record already uses its new keys, so the read side changes first.
    RETURN_IF_ERROR(UpdateKeys(OtherSide(role_)));
    if (isAnswerWanted == 0) {
        return 0;
    }
    TlsWriter answer;
    // The answer is 18 00 00 01 00. Its last byte asks for nothing in return, or both sides would
    // go on answering each other.
    answer.U8(static_cast<std::uint8_t>(HandshakeType::KeyUpdate)).Field(3, [&] { answer.U8(0); });
    isChangingKeys_ = true;
    RETURN_IF_ERROR(records_.WriteRecord(ContentType::Handshake, answer.View()));
    isChangingKeys_ = false;
    // Our KeyUpdate itself has to go out under the old keys, so the write side changes only after
    // it.
    return UpdateKeys(role_);
}

int TlsEngine::UpdateKeys(TlsRole writer) {
    const TlsCipherSuite& suite = *FindCipherSuiteById(context_.session->suite);
    // Each direction has its own secret, found by the role that writes with it.
    SecretString& secret = context_.trafficSecrets[static_cast<int>(writer)];
    TrafficKeys keys;
    // The secret is replaced in place before the keys are derived, so each update builds on the
    // one before.
    RETURN_IF_ERROR(AdvanceTrafficSecret(suite, secret));
    RETURN_IF_ERROR(DeriveTrafficKeys(suite, secret.View(), keys));
    records_.InstallKeys(writer == role_ ? RecordDirection::Write : RecordDirection::Read, suite,
                         keys.View());
    return 0;
}
