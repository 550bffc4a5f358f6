/*
 * Runs one TLS connection between the bytes of the network and the callbacks of its owner. Receive
 * cuts the input into records, keeps an unfinished one in remainder_ and gives each whole one to
 * ProcessRecord, which leads to the handshake step, to OnCloseNotify or through DecryptStep to the
 * owner. Send hands plain bytes to the channel. A failure is stored in failureCode_, which later
 * calls of Receive return again, and hasClosed_ turns away later calls of Send.
 */
#include "net/tls/platform/TlsSspi.h"

#include <utility>

#include "net/tls/TlsSettingLists.h"
#include "net/tls/platform/SspiTexts.h"
#include "platform/network/socket.h"
#include "platform/security/credentials.h"
#include "runtime/ByteOrder.h"

namespace {

constexpr int kEncryptionFailed = 283;
constexpr int kDecryptionFailed = 284;

}  // namespace

// Later initialisers read credentials_ and isClient_, so the class must declare those two ahead of
// the members that use them. The policy describes the peer, hence isServer is true for a client.
TlsSspi::TlsSspi(TlsCallbackAdapter& owner, TlsSspiSetup setup)
    : owner_(owner),
      credentials_(std::move(setup.credentials)),
      isClient_(credentials_->parameters.role == TlsRole::Client),
      connectionId_(setup.connectionId),
      policy_{.isServer = isClient_,
              .serverName = std::string(isClient_ ? setup.serverName : ""),
              .securityFlags = setup.settings.securityFlags,
              .includesChain = setup.settings.includeCertChain,
              .trustedPem = setup.settings.caCerts,
              .strength = {.securityLevel = credentials_->handle->SecurityLevel()}},
      acceptedCertificate_(isClient_ ? setup.settings.acceptedCertificate : ""),
      offeredProtocols_(isClient_ ? BuildAlpnList(setup.settings.alpnProtocols) : ""),
      parsesServerCertificate_(isClient_ && setup.settings.parseServerCert),
      channel_(credentials_->handle, *this) {
    // A session made for another server name is not offered.
    if (isClient_ && setup.session != nullptr && setup.session->serverName == setup.serverName) {
        offeredSession_ = std::move(setup.session);
    }
}

bool TlsSspi::TakeRecords(std::string_view bytes) noexcept {
    return owner_.SendRecordData(bytes) == 0;
}

int TlsSspi::Receive(std::span<char> bytes) {
    RETURN_IF_ERROR(failureCode_);
    if (platform::HasCryptoEnded()) {
        return Fail(kSecurityLibraryEnded.code, kSecurityLibraryEnded.text);
    }
    if (isHandshaking_) {
        LogReceived(bytes.size());
    }
    const int code = ReceiveRecords({bytes.data(), bytes.size()});
    if (remainder_.IsEmpty()) {
        remainder_.Clear();  // an idle connection holds no buffer
    }
    // A code without a stored failure comes from a step that has not called Fail, such as growing
    // remainder_, and is reported as lack of memory.
    if (code != 0 && failureCode_ == 0) {
        return Fail(kOutOfMemory.code,
                    isClient_ ? "Out of memory. Aborting connection..."
                              : "Out of memory (" + ConnectionText() + " code " +
                                    StatusText(platform::kSecurityInternalError) + ").");
    }
    return failureCode_;
}

// Whole records go to libssl from where they lie; only one that is cut is copied.
int TlsSspi::ReceiveRecords(std::string_view bytes) {
    // Tested again after each record, since a record can bring the peer's close_notify or lead the
    // owner to close.
    while (!bytes.empty() && !hasPeerClosed_ && !owner_.IsClosed()) {
        const std::size_t kept = remainder_.View().size();
        // With 3 bytes kept, the size is 5 and 2 more are taken. If that header announces 100
        // bytes, the next round measures 105 and takes up to 100. What is kept is always shorter
        // than the size, because a complete record is processed at once.
        const std::size_t size = MeasureRecord(kept == 0 ? bytes : remainder_.View());
        const std::string_view piece = bytes.substr(0, size - kept);
        bytes.remove_prefix(piece.size());
        // Equal only when nothing was kept and the whole record lies in the input.
        if (piece.size() == size) {
            RETURN_IF_ERROR(ProcessRecord(piece));
            continue;
        }
        RETURN_IF_ERROR(remainder_.Reserve(static_cast<std::int64_t>(size)));
        RETURN_IF_ERROR(remainder_.Append(piece));
        if (remainder_.View().size() == MeasureRecord(remainder_.View())) {
            // Moved out first, so that remainder_ is free for the next record while this one is
            // processed.
            const ByteString record = std::move(remainder_);
            RETURN_IF_ERROR(ProcessRecord(record.View()));
        }
    }
    // Only a client keeps what follows the close_notify, for TakeBytesAfterCloseNotify; a server
    // drops it.
    if (!hasPeerClosed_ || !isClient_) {
        return 0;
    }
    // Subtracting what is already held makes the limit apply to the total over several calls.
    if (std::ssize(bytes) > kMostAfterCloseNotify - remainder_.Length()) {
        return DecryptStep({.failure = platform::kBadRecord}, {});
    }
    return remainder_.Append(bytes);
}

// The size of a header, until that is whole; and of what is no record, for libssl to refuse.
std::size_t TlsSspi::MeasureRecord(std::string_view start) const {
    if (start.size() < kRecordHeaderLength) {
        return kRecordHeaderLength;
    }
    if (IsContentType(start[0])) {
        // Length bytes 0x01 0x02 mean 258, so the record measures 263 with its header.
        return kRecordHeaderLength + LoadBig<std::uint16_t>(&start[3]);
    }
    // The SSL 2 form of a hello is accepted only as the first record that a server receives.
    const bool mayBeSsl2 = !isClient_ && !hasReceivedRecord_ && (start[0] & 0x80) != 0;
    return mayBeSsl2 ? MeasureSsl2Hello(start) : kRecordHeaderLength;
}

int TlsSspi::ProcessRecord(std::string_view record) {
    // Checked before the channel runs, because a record may add answers to a queue that is not
    // draining.
    if (owner_.Output().Size() > kMostQueuedRecords) {
        return DecryptStep({.failure = platform::kSecurityOutOfMemory}, {});
    }
    char plain[platform::SecureChannel::kMaxPlainLength];
    // Marks where the output ends now, so that whatever this record adds can be cut out as the
    // flight.
    const std::size_t queued = owner_.Output().Size();
    const Step step = channel_.Receive(record, plain);
    hasReceivedRecord_ = true;
    // A failure leaves libssl handshaking for good.
    if (step.failure == 0 && !step.hasPeerClosed && channel_.IsHandshaking()) {
        const bool isNew = !std::exchange(isHandshaking_, true);
        // Asked once for each renegotiation, not for each of its records. TLS 1.3 has no
        // renegotiation to count.
        if (isNew && channel_.Version() != kTls13 && !renegotiations_.AllowsOneMore()) {
            return Fail(kTlsHandshakeFailed, RenegotiationLimit::kExceeded);
        }
    }
    if (step.hasPeerClosed) {
        return OnCloseNotify();
    }
    // Uses the member and not the channel's state: the record that completes a handshake must
    // still pass through HandshakeStep.
    if (isHandshaking_) {
        flight_ = owner_.Output().View().substr(queued);
        RETURN_IF_ERROR(HandshakeStep(step, record));
    }
    return DecryptStep(step, {plain, step.plainLength});
}

int TlsSspi::DecryptStep(const Step& step, std::string_view plain) {
    if (step.failure != 0) {
        // Set before anything is logged, so that a Send made from there is turned away.
        hasClosed_ = true;
        LogReason(step);
        const std::string status = StatusText(step.failure);
        return Fail(kDecryptionFailed, isClient_
                                           ? "error decrypting data (error " + status + ")"
                                           : "Error decrypting data from " + ConnectionText() +
                                                 " (code " + status + ").");
    }
    if (step.hasRefusedRenegotiation) {
        Log("Renegotiate is disabled. Send NO_RENEGOTIATION alert message.");
    }
    if (!plain.empty()) {
        owner_.DeliverData(plain);
    }
    return failureCode_;  // of a handler's Send
}

int TlsSspi::OnCloseNotify() {
    // A close_notify before the handshake is complete counts as a disconnect.
    if (!IsEstablished()) {
        return OnRemoteClose(0);
    }
    hasPeerClosed_ = true;
    // The client answers with its own close; a server may go on sending. Close must come before
    // the line that sets hasClosed_, as it does nothing once that is true.
    if (isClient_) {
        Close();
    }
    // A renegotiation that is broken off leaves libssl unable to send.
    hasClosed_ |= std::exchange(isHandshaking_, false);
    Log(isClient_ ? "Server signaled end of session." : "Client signaled end of session.");
    return 0;
}

// Before the handshake and after closing this gives kNotConnected, during a renegotiation
// kWouldBlock. Neither stores a failure, so a blocked call can be repeated.
int TlsSspi::Send(std::string_view bytes) {
    if (!IsEstablished() || hasClosed_) {
        return platform::kNotConnected;
    }
    if (isHandshaking_) {
        return platform::kWouldBlock;
    }
    if (platform::HasCryptoEnded()) {
        hasClosed_ = true;
        failureCode_ = kSecurityLibraryEnded.code;
        return owner_.FailQuietly(failureCode_, kSecurityLibraryEnded.text);
    }
    const Step step = bytes.empty() ? Step() : channel_.Send(bytes);
    if (step.failure == 0) {
        return 0;
    }
    hasClosed_ = true;
    LogReason(step);
    // A client shows hex, a server signed decimal: 0x80000001 reads -2147483647 there.
    const std::string status =
        isClient_ ? StatusText(step.failure) : std::to_string(static_cast<int>(step.failure));
    failureCode_ = kEncryptionFailed;
    return owner_.FailQuietly(kEncryptionFailed, ("error encrypting data " + status + ".").c_str());
}

void TlsSspi::Close() {
    // The exchange lets Shutdown run at most once. Before the connection is established nothing is
    // marked as closed.
    if (IsEstablished() && !std::exchange(hasClosed_, true) && !platform::HasCryptoEnded()) {
        channel_.Shutdown();
    }
}

int TlsSspi::OnRemoteClose(int code) {
    RETURN_IF_ERROR(failureCode_);
    if (!IsEstablished()) {
        // No step has failed, which is what the status says in both texts.
        return isClient_ ? Fail(kTlsHandshakeFailed,
                                "Server disconnected before handshake completion [0xffffffff].")
                         : EndUnfinishedHandshake(0);
    }
    // After a close_notify, remainder_ holds trailing bytes and not a cut record, so it does not
    // count here.
    const bool isInsideRecord = !hasPeerClosed_ && !remainder_.IsEmpty();
    // An orderly end in the middle of a record becomes a reset, since data is missing; any other
    // code passes through.
    return code == 0 && isInsideRecord ? platform::kConnectionReset : code;
}

std::string TlsSspi::TakeBytesAfterCloseNotify() {
    // Before a close_notify the remainder is part of a record and is not handed out. It is cleared
    // in both cases, so a second call gives nothing.
    std::string bytes(hasPeerClosed_ ? remainder_.View() : "");
    remainder_.Clear();
    return bytes;
}

// The state is set before the owner is told, so that calls made from its handler already find the
// connection failed.
int TlsSspi::Fail(int code, const std::string& text) {
    failureCode_ = code;
    hasClosed_ = true;
    return owner_.Fail(code, text.c_str());
}

void TlsSspi::LogReason(const Step& step) {
    if (*step.reason != '\0') {
        owner_.Log(step.reason);
    }
}
