// Starting and stopping TLS on a connection, and what the channel has to say.
#include <utility>

#include "net/TcpSocket.h"
#include "net/TlsLink.h"

namespace {

constexpr Failure kNoSecurityLibrary{270, "The security library could not be loaded"};

}  // namespace

int TcpSocket::CreateTlsChannel(TlsRole /*role*/, TlsCallbackAdapter& /*adapter*/,
                                std::unique_ptr<TlsChannel>& /*channel*/) {
    return ReportFailure(kNoSecurityLibrary);
}

TlsChannel* TcpSocket::GetTlsChannel() const {
    return tls_ == nullptr ? nullptr : tls_->channel.get();
}

int TcpSocket::UpgradeToTls(TlsRole role) {
    input_.Clear();
    record_.clear();
    SetAcceptData(true);
    return BeginTls(role);
}

int TcpSocket::BeginTls(TlsRole role) {
    const std::uint64_t serial = serial_;
    sslActive_ = true;
    const auto tls = std::make_shared<TlsLink>(*this);
    int code = CreateTlsChannel(role, *tls, tls->channel);
    if (code == 0 && serial == serial_) {
        tls_ = tls;
        code = tls->channel->Start();
    }
    if (serial != serial_) {
        return code != 0 ? code : ReportSocketError(platform::kNotConnected);
    }
    const std::string text = LastErrorText();
    FlushOutput();  // if that fails, the close follows
    if (code != 0) {
        ReportFailure(code, text);
        Abort(code);
        return ReportFailure(code, text);
    }
    Post(platform::Event::Read);
    // Only bytes that came behind a proxy's reply can be here.
    if (std::string early(input_.TakeRest()); !early.empty()) {
        ReceiveRecords(early);
    }
    return 0;
}

void TcpSocket::ReceiveRecords(std::span<char> bytes) {
    const std::shared_ptr tls = tls_;
    const int code = tls->channel->Receive(bytes);
    if (tls->IsClosed()) {
        return;
    }
    const std::string text = code == 0 ? "" : LastErrorText();
    FlushOutput();
    output_.ReleaseIfEmpty();
    if (code != 0) {
        ReportFailure(code, text);
        link_.inputEnded = link_.endedByTls = true;
        link_.closeCode = code;
    }
}

int TcpSocket::CloseAndWait() {
    const std::uint64_t serial = serial_;
    NoteTransfer();
    RETURN_IF_ERROR(WaitUntilSent());
    if (serial != serial_ || !IsConnected()) {
        return ReportSocketError(platform::kNotConnected);
    }
    if (const std::shared_ptr tls = tls_) {
        tls->channel->Close();
        FlushOutput();
        link_.stoppingTls = !tls->IsClosed();
        Post(platform::Event::Read);
        RETURN_IF_ERROR(WaitUntil([&] {
            return tls->IsClosed() ||
                   (tls->channel->HasPeerSentCloseNotify() && !HasUnsentOutput());
        }));
    }
    if (serial != serial_) {
        return lastCloseCode_;
    }
    Abort(0);
    return 0;
}

int TcpSocket::StopSsl() {
    const std::shared_ptr tls = tls_;
    if (tls == nullptr) {
        sslActive_ = false;
        return 0;
    }
    if (ShutsTlsDownGracefully()) {
        tls->channel->Close();
        FlushOutput();
        link_.stoppingTls = !tls->IsClosed();
        Post(platform::Event::Read);
        NoteTransfer();
        const int code =
            WaitUntil([&] { return tls->IsClosed() || tls->channel->HasPeerSentCloseNotify(); });
        if (code != 0 && !tls->IsClosed()) {
            const std::string text = LastErrorText();
            Abort(code);  // neither protected nor plain
            return ReportFailure(code, text);
        }
        if (tls->IsClosed()) {
            return ReportSocketError(platform::kNotConnected);
        }
    }
    link_.stoppingTls = sslActive_ = false;
    tls->Detach();
    tls_.reset();
    input_.Append(tls->channel->TakeBytesAfterCloseNotify(), Blocks());
    Post(platform::Event::Read);
    return 0;
}

void TcpSocket::TlsLink::ReportError(int code, const char* text) {
    if (!IsClosed()) {
        socket_->FlushOutput();
        socket_->OnSslError(code, text);
    }
}

void TcpSocket::TlsLink::Log(const char* text) {
    if (!IsClosed()) {
        socket_->OnSslLog(text);
    }
}

void TcpSocket::TlsLink::VerifyPeerCertificate(const PeerCertificate& certificate, bool& accept) {
    if (!IsClosed()) {
        socket_->OnServerCertificate(certificate, accept);
    }
}

int TcpSocket::TlsLink::Fail(int code, const char* text) {
    ReportError(code, text);
    return IsClosed() ? code : socket_->SetPendingError(code, text);
}

void TcpSocket::TlsLink::OnHandshakeComplete() {
    if (!IsClosed()) {
        socket_->link_.notice = Notice::TlsEstablished;
    }
}

void TcpSocket::TlsLink::DeliverData(std::string_view bytes) {
    if (IsClosed()) {
        return;
    }
    socket_->input_.Append(bytes, socket_->Blocks());
    if (channel->IsTranscribed()) {
        socket_->RecordData(Direction::Received, bytes);
    }
}

void TcpSocket::TlsLink::SelectCertificate(CertificateChoice& choice) {
    if (!IsClosed()) {
        socket_->OnSslConnectionRequest(choice);
    }
}
