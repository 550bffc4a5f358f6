/*
 * Cuts the received bytes into TLS records, opens each one and hands it to the handler of its
 * content type. Bytes enter at Receive and are measured by the record header; a record that is cut
 * waits in remainder_ until later bytes complete it. Start has to come first, because it makes the
 * handshake object that the handlers work with. Start, Receive and Send pass their results through
 * Conclude, which leaves a failure recorded in the record layer, and Receive and OnRemoteClose
 * return that recorded code from then on.
 */
#include "net/tls/engine/TlsEngine.h"

#include <algorithm>
#include <utility>

#include "net/tls/TlsNames.h"
#include "net/tls/engine/TlsErrors.h"
#include "platform/network/socket.h"

// Members are initialised in the order of their declaration, so records_ exists before context_ is
// given it. Only the selector, the identity and the session are moved out of the setup. The
// accepted certificate is kept for a client alone.
TlsEngine::TlsEngine(TlsCallbackAdapter& owner, TlsEngineSetup setup)
    : owner_(owner),
      role_(setup.role),
      selector_(std::move(setup.selector)),
      securityFlags_(setup.settings.securityFlags),
      trustedPem_(setup.settings.caCerts),
      acceptedCertificate_(setup.role == TlsRole::Client ? setup.settings.acceptedCertificate : ""),
      allowedCertificateSignatures_(setup.settings.tls12Signatures),
      records_(owner, setup.settings.logPackets != 0, setup.options.makeCipherState),
      context_{.records = records_,
               .host = *this,
               .policy = TlsPolicy(setup.settings, setup.serverName, setup.options),
               .identity = std::move(setup.identity),
               .savedSession = std::move(setup.session)} {}

int TlsEngine::Start() {
    records_.Log("Socket connection established.");
    return Conclude(StartHandshake());
}

int TlsEngine::Receive(std::span<char> bytes) {
    // A failed connection stays failed: later bytes get the recorded code and are not looked at.
    RETURN_IF_ERROR(records_.FailureCode());
    const int result = ProcessReceived(bytes);
    // Within one call the emptied buffer is kept for the next cut record; between calls it stays
    // only when it holds bytes.
    if (remainder_.IsEmpty()) {
        remainder_.Clear();  // an idle connection holds no buffer
    }
    return Conclude(result);
}

// Makes a failure final that came from below, without an alert or a report of its own.
int TlsEngine::Conclude(int result) {
    if (result == 0) {
        return 0;
    }
    // Lack of memory is reported even when a failure is recorded already. Other codes are added
    // only when none is, because then nothing below has reported them.
    if (result == kOutOfMemory.code) {
        records_.Fail(Alert::InternalError, kOutOfMemory);
    } else if (records_.FailureCode() == 0) {
        // A positive result is kept as the code and a negative one is replaced: 5 stays 5, while
        // -1 becomes kTlsHandshakeFailed.
        const std::string name(AlertName(Alert::InternalError, false));
        records_.Fail(Alert::InternalError,
                      {result > 0 ? result : kTlsHandshakeFailed, name.c_str()});
    }
    if (handshake_ != nullptr) {
        handshake_->LogAfterFailure();
    }
    return records_.FailureCode();
}

int TlsEngine::Send(std::string_view bytes) {
    if (!IsEstablished() || records_.HasStoppedWriting()) {
        return platform::kNotConnected;
    }
    // Most peers refuse data in the middle of a renegotiation.
    if (handshake_ != nullptr || isChangingKeys_) {
        // The caller may try again later. While isChangingKeys_ is set, a Send from within a
        // callback would still use the old keys, after the peer was told that they are done.
        return platform::kWouldBlock;
    }
    return Conclude(records_.WriteRecord(ContentType::ApplicationData, bytes));
}

void TlsEngine::Close() {
    // Without memory for the alert, the close of the connection has to say it all.
    (void)records_.SendAlert(AlertLevel::Warning, Alert::CloseNotify);
}

int TlsEngine::OnRemoteClose(int code) {
    RETURN_IF_ERROR(records_.FailureCode());
    // Before the first handshake is complete, a close is a failure whatever its code, even zero.
    if (!IsEstablished()) {
        return Conclude(records_.Fail(kClosedInHandshake));
    }
    // After close_notify the remainder is what followed it, not a cut record. Without this test,
    // data that breaks off inside a record would look like an orderly end.
    const bool isInsideRecord = !hasPeerClosed_ && !remainder_.IsEmpty();
    return code == 0 && isInsideRecord ? platform::kConnectionReset : code;
}

std::string TlsEngine::TakeBytesAfterCloseNotify() {
    // The bytes are handed over once; a second call finds none.
    std::string bytes(hasPeerClosed_ ? remainder_.View() : "");
    remainder_.Clear();
    return bytes;
}

// Whole records are opened where they lie; only one that is cut is copied.
int TlsEngine::ProcessReceived(std::span<char> bytes) {
    while (!bytes.empty() && !hasPeerClosed_ && !owner_.IsClosed()) {
        std::size_t size = 0;
        // With a remainder waiting, size stays 0 and the new bytes go there first. Otherwise 3
        // bytes measure as the 5 of a header, which is more than there are, so they are copied
        // too.
        if (remainder_.IsEmpty()) {
            RETURN_IF_ERROR(MeasureRecord(bytes, size));
        }
        if (size == 0 || size > bytes.size()) {
            RETURN_IF_ERROR(CompleteRemainder(bytes));
        } else {
            RETURN_IF_ERROR(ProcessRecord(bytes.first(size)));
            bytes = bytes.subspan(size);
        }
        RETURN_IF_ERROR(records_.FailureCode());  // of a handler's Send
    }
    // The limit covers all calls together, since remainder_ keeps what earlier ones brought.
    // Exactly as many bytes as the limit still pass.
    if (hasPeerClosed_ && std::ssize(bytes) > kMostAfterCloseNotify - remainder_.Length()) {
        return records_.Fail(kNotTls);
    }
    return hasPeerClosed_ ? remainder_.Append(bytes.data(), std::ssize(bytes)) : 0;
}

// Takes from the bytes what the header lacks, or else what the record lacks.
int TlsEngine::CompleteRemainder(std::span<char>& bytes) {
    std::size_t size = 0;
    RETURN_IF_ERROR(MeasureRecord(remainder_.View(), size));
    // The remainder is always shorter than size here, so the difference cannot wrap. With 3 bytes
    // waiting and 100 new ones, the first pass takes 2 to fill the header; if that announces 50,
    // the next pass takes 50.
    const std::size_t taken = std::min(size - remainder_.View().size(), bytes.size());
    RETURN_IF_ERROR(remainder_.Reserve(static_cast<std::int64_t>(size)));
    RETURN_IF_ERROR(remainder_.Append(bytes.data(), static_cast<std::int64_t>(taken)));
    bytes = bytes.subspan(taken);
    // Measured again, because the header may have become whole and now tells the real size. A
    // record without content is complete at once.
    RETURN_IF_ERROR(MeasureRecord(remainder_.View(), size));
    if (remainder_.View().size() < size) {
        return 0;
    }
    // Moved to a local, so that a handler that clears remainder_ cannot take away the bytes that
    // are being processed.
    ByteString record = std::move(remainder_);
    RETURN_IF_ERROR(ProcessRecord({record.Data(), size}));
    remainder_ = std::move(record);  // its room serves the next one
    return remainder_.SetLength(0);
}

// The size of a header, until that is whole.
int TlsEngine::MeasureRecord(std::span<const char> start, std::size_t& size) {
    size = kRecordHeaderLength;
    if (start.size() < kRecordHeaderLength) {
        return 0;
    }
    if (IsContentType(start[0])) {
        // The length is big-endian in bytes 3 and 4: 02 00 gives 512, so the record has 517 bytes
        // in all. Two bytes keep it from exceeding 65535.
        size += LoadBig<std::uint16_t>(&start[3]);
        return 0;
    }
    if (role_ == TlsRole::Client) {
        return records_.Fail(kNotTls);
    }
    // An SSL 2.0 hello can only open a connection. Later, such a first byte means that the stream
    // is out of step.
    if (hasReceivedRecord_) {
        return records_.Fail(kUnknownContentType);
    }
    size = MeasureSsl2Hello({start.data(), start.size()});
    return 0;
}

int TlsEngine::ProcessRecord(std::span<char> bytes) {
    // Only the first record asks whether a version is enabled. The same flag stops MeasureRecord
    // from accepting an SSL 2.0 hello afterwards.
    if (!std::exchange(hasReceivedRecord_, true) && context_.policy.MaxEnabledVersion() == 0) {
        return records_.Fail(kNoVersionEnabled);
    }
    const std::string_view text(bytes.data(), bytes.size());
    if (!IsContentType(bytes[0])) {
        return OnSsl2Record(text.substr(kSsl2HeaderLength));
    }
    TlsRecord record;
    RETURN_IF_ERROR(records_.DecryptRecord(bytes, record));
    // Checked after decryption, because TLS 1.3 hides the real type inside the protected part.
    RETURN_IF_ERROR(CheckPlace(record));
    // They cost their sender little, and bring nothing.
    constexpr int kMostIdleRecords = 32;
    const bool isIdle = record.content.empty() || record.type == ContentType::Alert ||
                        record.type == ContentType::ChangeCipherSpec;
    // A record with handshake bytes or data sets the count back to 0. In a row, 32 idle records
    // pass and the 33rd ends the connection.
    idleRecords_ = isIdle ? idleRecords_ + 1 : 0;
    if (idleRecords_ > kMostIdleRecords) {
        return records_.FailWithAlert(Alert::UnexpectedMessage);
    }
    switch (record.type) {
        case ContentType::ApplicationData:
            return DeliverApplicationData(record.content);
        case ContentType::Handshake:
            return ProcessHandshakeRecord(record.content);
        case ContentType::ChangeCipherSpec:
            return OnChangeCipherSpec(record.content);
        case ContentType::Alert:
            return HandleAlert(record);
        default:
            return records_.Fail(kUnknownContentType);
    }
}

// Nothing may interrupt a message, and under the keys of TLS 1.3 little may be plain.
int TlsEngine::CheckPlace(const TlsRecord& record) {
    bool isAllowed = reassembly_.empty() || record.type == ContentType::Handshake;
    if (records_.IsTls13() && record.type == ContentType::ChangeCipherSpec) {
        isAllowed &= !record.wasProtected && !IsEstablished();
    } else if (records_.IsTls13() && records_.ReadEpoch() > 0 && !record.wasProtected) {
        // The peer may fail before it has keys, so a plain alert can pass during the handshake if
        // it ends the connection. Level 2 does so with any description, level 1 only with
        // description 0, close_notify.
        ByteReader alert(record.content);
        const bool isFatal = static_cast<AlertLevel>(alert.U8()) == AlertLevel::Fatal;
        const bool isLast = isFatal || static_cast<Alert>(alert.U8()) == Alert::CloseNotify;
        isAllowed &= record.type == ContentType::Alert && isLast && !IsEstablished();
    }
    return isAllowed ? 0 : records_.FailWithAlert(Alert::UnexpectedMessage);
}

int TlsEngine::OnChangeCipherSpec(std::string_view content) {
    if (content != "\1" ||
        (!records_.IsTls13() && State() != TlsHandshakeState::AwaitChangeCipherSpec)) {
        return records_.FailUnexpectedMessage("ChangeCipherSpec");
    }
    // State() is Established when there is no handshake, so the check above also proves that
    // handshake_ is not null here.
    if (!records_.IsTls13()) {  // where it only soothes middleboxes
        handshake_->OnChangeCipherSpec();
    }
    return 0;
}

int TlsEngine::HandleAlert(const TlsRecord& record) {
    ByteReader reader(record.content);
    const auto level = static_cast<AlertLevel>(reader.U8());
    const auto description = static_cast<Alert>(reader.U8());
    // An alert is exactly two bytes; a shorter or longer one is refused.
    if (!reader.Finish()) {
        return records_.FailWithAlert(Alert::DecodeError);
    }
    if (description == Alert::EndOfEarlyData && records_.IsTls13() && handshake_ != nullptr) {
        // Drafts of TLS 1.3 counted it as a message. Repeated, it would fill our memory.
        if (std::exchange(hasEndedEarlyData_, true)) {
            return records_.FailWithAlert(Alert::UnexpectedMessage);
        }
        TlsWriter plain;
        // The transcript gets the record as it would look unprotected: 15 03 03 00 02, then the
        // two bytes of the alert.
        plain.U8(static_cast<std::uint8_t>(record.type)).U16(kTls12).Field(2, record.content);
        handshake_->AddToTranscript(plain.View());
    }
    // Tested before the level, so a close_notify marked as fatal is still an ordinary close.
    if (description == Alert::CloseNotify) {
        return OnCloseNotify();
    }
    const std::string name(AlertName(description, records_.IsTls13()));
    if (level == AlertLevel::Fatal) {
        return records_.Fail(Failure{kTlsRecordRefused, ("Received fatal alert: " + name).c_str()});
    }
    records_.Log("Warning Alert: " + name);
    // Only while we wait for the ServerHello can the attempt be dropped. Otherwise the warning is
    // just logged.
    if (description == Alert::NoRenegotiation && IsEstablished() &&
        State() == TlsHandshakeState::ClientAwaitServerHello) {
        handshake_.reset();  // the old keys stay, and sending goes on
    }
    return 0;
}

int TlsEngine::OnCloseNotify() {
    // Only a close after the first handshake counts as orderly. An earlier one is answered as
    // well, but then fails.
    hasPeerClosed_ = IsEstablished();
    records_.Log("Received ALERT_CLOSE_NOTIFY, closing SSL connection");
    RETURN_IF_ERROR(records_.SendAlert(AlertLevel::Warning, Alert::CloseNotify));
    return IsEstablished() ? 0 : records_.Fail(kClosedInHandshake);
}

int TlsEngine::DeliverApplicationData(std::string_view content) {
    // In a renegotiation, data may still arrive under the old keys. Once the keys have changed, it
    // has to wait until Finished confirms them.
    if (!IsEstablished() || State() == TlsHandshakeState::AwaitFinished) {
        return records_.FailWithAlert(Alert::UnexpectedMessage);
    }
    if (!content.empty()) {
        owner_.DeliverData(content);
    }
    return 0;
}
