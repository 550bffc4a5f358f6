#include "net/server/DaemonConnection.h"

#include <utility>

#include "net/server/TcpDaemon.h"

namespace {

constexpr int kClosedDuringHandshake = -1;

}  // namespace

DaemonConnection::Hold::~Hold() {
    if (--connection_.holds_ == 0 && !connection_.IsSocketOpen()) {
        connection_.daemon_.ReleaseConnection(connection_.id_);
    }
}

DaemonConnection::DaemonConnection(TcpDaemon& daemon) : daemon_(daemon) {
    SetOwner(daemon);
}

int DaemonConnection::Attach(std::uint32_t uid, platform::Socket& accepted,
                             const platform::Address& peer) {
    uid_ = uid;
    idText_ = std::to_string(id_);
    if (platform::Address local; accepted.LocalAddress(&local) == 0) {
        localAddress_ = platform::AddressText(local);
    }
    return AdoptSocket(accepted, peer);
}

CertStore& DaemonConnection::Certificates() {
    return daemon_.Certificates();
}

int DaemonConnection::SetConnected(bool on) {
    if (!on) {
        return TcpSocket::SetConnected(false);
    }
    return IsSocketOpen() ? ReportFailure(kAlreadyConnected)
                          : ReportSocketError(platform::kNotConnected);
}

void DaemonConnection::HandleMessage(const platform::Message& message) {
    const Hold hold(*this);
    if (message.event == platform::Event::Timer && IsNegotiating() &&
        platform::Ticks() >= handshakeDeadline_) {
        return Abort(kTimedOut.code);
    }
    TcpSocket::HandleMessage(message);
}

void DaemonConnection::StartServerTls(std::uint64_t deadline) {
    handshakeDeadline_ = deadline;
    PostAt(deadline, platform::Event::Timer);
    for (const char* status : {"Socket connection established.", "Waiting for SSL handshake."}) {
        if (IsSocketOpen()) {
            OnSslLog(status);
        }
    }
    if (IsSocketOpen()) {
        BeginTls(TlsRole::Server);
    }
}

void DaemonConnection::OnClose(int code) {
    if (!std::exchange(accepted_, false)) {
        return;
    }
    --daemon_.connectionCount_;
    if (TlsPhaseAtClose() == TlsPhase::Handshaking) {
        return ReportUnfinishedHandshake(code);
    }
    const std::string text = code == 0 ? "OK" : LastErrorText();
    daemon_.OnDisconnected(id_, code, text.c_str());
}

void DaemonConnection::ReportUnfinishedHandshake(int code) {
    ByteString text(LastErrorText());
    // Any other code is the channel's, which has reported it.
    if (code == 0 || code == kTimedOut.code) {
        (void)(code == 0 ? text.Format("[cid %d] error during handshake[1]: 0x%x", id_, 0)
                         : text.Format("[cid %d] error during handshake[1]: Timeout.", id_));
        OnError(kTlsHandshakeFailed, text.Data());
    }
    daemon_.OnConnected(id_, code == 0 ? kClosedDuringHandshake : code, text.Data());
}

void DaemonConnection::OnDataIn(std::string_view bytes, bool endOfLine) {
    daemon_.OnConnectionData(*this, bytes, endOfLine);
}

void DaemonConnection::OnRawData(std::string_view bytes, bool endOfLine) {
    daemon_.FireDataIn(id_, bytes, endOfLine);
}

void DaemonConnection::OnAfterSend() {
    if (accepted_ && !IsSendingFile()) {
        daemon_.FireReadyToSend(id_);
    }
}

void DaemonConnection::OnError(int code, const char* text) {
    daemon_.FireError(id_, code, text);
}

void DaemonConnection::OnSslHandshakeComplete() {
    daemon_.OnConnected(id_, 0, "OK");
    if (IsSocketOpen()) {
        OnAfterSend();
    }
}

void DaemonConnection::OnSslLog(const char* text) {
    daemon_.FireSSLStatus(id_, text);
}

void DaemonConnection::OnServerCertificate(const PeerCertificate& certificate, bool& accept) {
    daemon_.FireSSLClientAuthentication(id_, certificate, accept);
}

void DaemonConnection::OnSslConnectionRequest(CertificateChoice& choice) {
    daemon_.FireSSLConnectionRequest(id_, choice);
}
