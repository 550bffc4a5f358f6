#include "ftp/FtpDataConnection.h"

#include <utility>

#include "ftp/FtpTransfer.h"
#include "net/NetEvents.h"
#include "net/tls/PeerVerification.h"
#include "net/tls/engine/TlsErrors.h"

void FtpDataConnection::SetSecure(bool on) {
    awaitsAnswer_ = on;
    hasTriedTls_ = false;
    SetSslActive(false);
}

int FtpDataConnection::CreateTlsChannel(TlsRole role, TlsCallbackAdapter& adapter,
                                        std::unique_ptr<TlsChannel>& channel) {
    hasTriedTls_ = true;
    return FtpDataSocket::CreateTlsChannel(role, adapter, channel);
}

// The close is the end of an upload, which the server would not see while a process that the host
// has just forked holds a copy of the descriptor.
void FtpDataConnection::CloseSocket(platform::CloseMode mode) {
    if (mode == platform::CloseMode::Orderly && IsConnected()) {
        GetSocket().EndOutput();
    }
    FtpDataSocket::CloseSocket(mode);
}

void FtpDataConnection::OnAccepted() {
    if (std::exchange(awaitsAnswer_, false)) {
        // Its failure closes the connection, which tells the transfer.
        IsTransportUp() ? void(StartTls()) : SetSslActive(true);
    }
}

void FtpDataConnection::BreakOff() {
    StopListening();
    if (transfer_ != nullptr) {
        transfer_->OnClosed(kInterrupted.code, kInterrupted.text);
    }
    Abort(0, true);
}

bool FtpDataConnection::IsDrainedAfterTls() const {
    const TlsChannel* channel = GetTlsChannel();
    return channel != nullptr && IsConnected() && channel->HasPeerSentCloseNotify() &&
           !HasUnreadInput();
}

int FtpDataConnection::FireConnected(int code, const char* description) {
    if (transfer_ != nullptr && code != 0) {
        transfer_->OnClosed(code, description);
    } else if (transfer_ != nullptr && !awaitsAnswer_) {
        transfer_->OnOpened();
    }
    return 0;
}

int FtpDataConnection::FireDataIn(std::string_view bytes, bool /*endOfLine*/) {
    if (transfer_ != nullptr) {
        transfer_->OnBytes(bytes);
    }
    return 0;
}

int FtpDataConnection::FireDisconnected(int code, const char* description) {
    if (transfer_ != nullptr) {
        transfer_->OnClosed(code, description);
    }
    return 0;
}

int FtpDataConnection::FireError(int code, const char* text) {
    // After these two the handshake may go on: the host can still accept the certificate, and the
    // server may not need our chain.
    if (code == kCertificateRefused) {
        certificateFault_ = text;
    } else if (code != kNoOwnChain.code && transfer_ != nullptr) {
        transfer_->OnClosed(code, text);
    }
    return control_.RaiseEvent(kErrorEvent, code, text);
}

int FtpDataConnection::FireSSLStatus(const char* message) {
    return control_.RaiseEvent(kSslStatusEvent, ("[DI] " + std::string(message)).c_str());
}

int FtpDataConnection::FireSSLServerAuthentication(const PeerCertificate& certificate,
                                                   bool& accept) {
    if (accept) {
        return 0;
    }
    const int result =
        control_.RaiseEvent(kSslServerAuthenticationEvent, certificate.encoded, certificate.subject,
                            certificate.issuer, certificate.status, &accept);
    if (!accept && transfer_ != nullptr) {
        transfer_->OnClosed(kCertificateRefused, certificateFault_);
    }
    return result;
}
