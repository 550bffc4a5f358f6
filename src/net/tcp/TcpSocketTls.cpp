// Starting and stopping TLS on a connection, and what the channel has to say.
#include <utility>

#include "net/TlsLink.h"
#include "net/TlsState.h"
#include "net/tcp/TcpSocket.h"
#include "pki/keyfiles/Pem.h"

// Chooses the certificate and gets credentials for it. A server can't do without its certificate,
// so a failed choice ends here; a client may go on, because many servers never ask for one.
int TcpSocket::PrepareTls(TlsRole role) {
    TlsState::Refusal refusal;
    CertStore& selection = ChosenCertificates();
    TlsState& state = GetTlsState();
    const int selected = state.SelectIdentity(selection, ChosenTls());
    if (selected != 0 && role == TlsRole::Client) {
        // Keeps the code and the text of the failed choice with the state, as the connection goes
        // on without the identity.
        state.SetIdentityAside(selected, selection.LastErrorText());
    } else if (selected != 0) {
        return ReportResultOf(*this, selection, selected);
    }
    int code = state.AcquireCredentials(role, ChosenTls(), refusal);
    const std::string missingKey = selection.Selection().MissingKeyNote();
    // A second try without a certificate is for clients whose choice succeeded but whose
    // credentials failed, and then only if the selection took any certificate of a store or the
    // identity itself was refused. Other failures are reported as they are.
    if (code != 0 && selected == 0 && role == TlsRole::Client &&
        (selection.TakesAnyOfStore() || state.IsIdentityRefused())) {
        code = state.AcquireWithoutIdentity(ChosenTls(), code, refusal.text + missingKey, refusal);
    }
    if (code == 0) {
        return 0;
    }
    if (!refusal.reason.empty()) {
        OnSslLog(refusal.reason.c_str());  // whose handler may connect anew, with other choices
    }
    return ReportFailure(code, {refusal.text, missingKey});
}

bool TcpSocket::HasOtherCertificate() {
    return tls_ != nullptr && GetTlsState().IsOtherCertificate(ChosenCertificates());
}

int TcpSocket::CreateTlsChannel(TlsRole role, TlsCallbackAdapter& adapter,
                                std::unique_ptr<TlsChannel>& channel) {
    TlsState::Refusal refusal;
    // Checked before any certificate is opened, so a bad suite name is what gets reported first.
    if (const int code = TlsState::CheckSuiteNames(ChosenTls(), refusal); code != 0) {
        return ReportFailure(code, refusal.text);
    }
    RETURN_IF_ERROR(PrepareTls(role));
    if (role == TlsRole::Client) {
        GetTlsState().AdoptTrust(ChosenTls());
    }
    channel = GetTlsState().CreateChannel(adapter, {.role = role,
                                                    .settings = ChosenTls(),
                                                    .selection = ChosenCertificates(),
                                                    .remoteHost = RemoteHostName(),
                                                    .connectionId = ConnectionId()});
    // The log handlers below can close or reconnect the socket; the second message is left out if
    // one did.
    const std::uint64_t serial = serial_;
    const bool usesOwnEngine = TlsState::UsesOwnEngine(ChosenTls());
    if (role == TlsRole::Client) {
        adapter.Log(usesOwnEngine ? "Using internal security API."
                                  : "Using platform security API.");
    }
    if (role == TlsRole::Client && !usesOwnEngine && serial == serial_ && !link_.upgraded) {
        adapter.Log("Socket connection established.");
    }
    return 0;
}

// The settings are copied before the loan, and `withSession` decides whether the other's session
// comes along, so that a handshake can resume it.
void TcpSocket::CopyTlsSettings(TcpSocket& other, bool withSession) {
    Tls() = other.ChosenTls();
    // Where the other has a connection, that has reported a failure.
    (void)other.GetTlsState().SelectIdentity(other.ChosenCertificates(), other.ChosenTls());
    BorrowTls(other, withSession);
}

void TcpSocket::BorrowTls(TcpSocket& other, bool withSession) {
    TlsState& lender = other.GetTlsState();
    GetTlsState().BorrowFrom(lender, other.RemoteHostName(),
                             withSession ? lender.Session() : nullptr);
}

// The channel still belongs to the link: the pointer is good only until TLS ends.
TlsChannel* TcpSocket::GetTlsChannel() const {
    return tls_ == nullptr ? nullptr : tls_->channel.get();
}

int TcpSocket::UpgradeToTls(TlsRole role) {
    // Plain text that arrived before the upgrade is dropped. BeginTls would otherwise feed it to
    // the channel as the first records.
    input_.Clear();
    record_.clear();
    link_.upgraded = true;
    SetAcceptData(true);
    return BeginTls(role);
}

// Starts TLS on an open connection. The link is built first because the channel needs it for its
// callbacks, but it becomes tls_ only once the channel exists and the connection is still the
// same.
int TcpSocket::BeginTls(TlsRole role) {
    const std::uint64_t serial = serial_;
    sslActive_ = true;
    const auto tls = std::make_shared<TlsLink>(*this, role);
    // Nothing is read until the channel has started, whatever its handlers wait for.
    const bool wasReceiving = std::exchange(link_.receiving, true);
    int code = CreateTlsChannel(role, *tls, tls->channel);
    if (code == 0 && serial == serial_) {
        tls_ = tls;
        code = tls->channel->Start();
    }
    // The link state now belongs to another connection, so the receiving flag isn't put back.
    if (serial != serial_) {
        return code != 0 ? code : ReportSocketError(platform::kNotConnected);
    }
    link_.receiving = wasReceiving;
    // Saved because the flush and the close below can replace the last error.
    const std::string text = LastErrorText();
    FlushOutput();  // if that fails, the close follows
    if (code != 0) {
        // Reported before the close, so that its handlers find the right text, and again after it,
        // in case they left another error behind.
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

// Feeds received bytes to the channel, which delivers the plain text through the link's callbacks.
// Those may close the socket, so tls->IsClosed() is asked before anything of the socket is
// touched.
void TcpSocket::ReceiveRecords(std::span<char> bytes) {
    const std::shared_ptr tls = tls_;
    const bool wasRenegotiating = tls->channel->IsRenegotiating();
    const int code = tls->channel->Receive(bytes);
    if (tls->IsClosed()) {
        return;
    }
    const std::string text = code == 0 ? "" : LastErrorText();
    // Also after a failure: what the channel has queued, such as an alert, should still reach the
    // peer.
    FlushOutput();
    output_.ReleaseIfEmpty();
    if (code != 0) {
        ReportFailure(code, text);
        EndByTls(code);
    } else if (tls->IsServer() && tls->channel->HasPeerSentCloseNotify() && !link_.stoppingTls) {
        link_.inputEnded = true;  // many clients wait for our answer before they close
    } else if (wasRenegotiating && !tls->channel->IsRenegotiating() &&
               link_.notice == Notice::None) {
        PostWritable();  // it has ended without a handshake, and a sender may be waiting
    }
}

// The close follows behind what is still to be delivered.
void TcpSocket::EndByTls(int code) {
    // Only notes the end and does not close. It has to run while the last error is still that of
    // the failure, as its text is copied here.
    link_.inputEnded = link_.endedByTls = true;
    link_.closeCode = code;
    link_.closeText = LastErrorText();
}

void TcpSocket::SendCloseNotify() {
    if (const std::shared_ptr tls = tls_; tls != nullptr && IsConnected()) {
        tls->channel->Close();
        FlushOutput();
    }
}

int TcpSocket::FinishSending() {
    const std::uint64_t serial = serial_;
    // The handlers that run during the wait may end the connection or TLS; then there is no
    // close_notify left to send, which counts as a success.
    RETURN_IF_ERROR(WaitUntilSent());
    if (serial != serial_ || tls_ == nullptr) {
        return 0;
    }
    if (MayDeliver()) {
        ProcessReceived(true);  // while its handlers can still answer
    }
    if (serial != serial_) {
        return 0;
    }
    try {
        SendCloseNotify();
        return WaitUntilSent();
    } catch (const std::bad_alloc&) {
        Abort(kOutOfMemory.code);  // else it would stand, and never send again
        throw;
    }
}

// Closes in order: output first, then close_notify, then a wait for the peer's answer, and the
// socket last.
int TcpSocket::CloseAndWait() {
    const std::uint64_t serial = serial_;
    NoteTransfer();
    RETURN_IF_ERROR(WaitUntilSent());
    if (serial != serial_ || !IsConnected()) {
        return ReportSocketError(platform::kNotConnected);
    }
    if (const std::shared_ptr tls = tls_) {
        SendCloseNotify();
        // Keeps ReceiveRecords from treating the peer's close_notify as the end of input on a
        // server, as it is the answer awaited here.
        link_.stoppingTls = !tls->IsClosed();
        Post(platform::Event::Read);
        RETURN_IF_ERROR(WaitUntil([&] {
            return tls->IsClosed() ||
                   (tls->channel->HasPeerSentCloseNotify() && !HasUnsentOutput());
        }));
    }
    if (serial != serial_) {
        // The connection went away during the wait; the result is how it closed, so 0 if that was
        // in order.
        return lastCloseCode_;
    }
    Abort(0);
    return 0;
}

// Ends TLS but keeps the connection, which carries plain text afterwards. Without the graceful
// setting neither side is told.
int TcpSocket::StopSsl() {
    const std::shared_ptr tls = tls_;
    if (tls == nullptr) {
        sslActive_ = false;
        return 0;
    }
    if (ShutsTlsDownGracefully()) {
        SendCloseNotify();
        link_.stoppingTls = !tls->IsClosed();
        Post(platform::Event::Read);
        NoteTransfer();
        const int code =
            WaitUntil([&] { return tls->IsClosed() || tls->channel->HasPeerSentCloseNotify(); });
        if (code != 0 && !tls->IsClosed()) {
            return AbortAfterFailure(code, code);  // neither protected nor plain
        }
        // The wait also ends when the connection is lost, and then there is nothing to go on with
        // in plain text.
        if (tls->IsClosed()) {
            return ReportSocketError(platform::kNotConnected);
        }
    }
    link_.stoppingTls = sslActive_ = false;
    // Detached before it is let go, so that late callbacks find the link closed. The local pointer
    // keeps the channel alive for the bytes taken from it below.
    tls->Detach();
    tls_.reset();
    // The peer may send plain text right behind its close_notify. The channel has read those bytes
    // already, so they are moved to the input here or would be lost.
    input_.Append(tls->channel->TakeBytesAfterCloseNotify(), Blocks());
    Post(platform::Event::Read);
    return 0;
}

void TcpSocket::TlsLink::ReportError(int code, const char* text) {
    if (!IsClosed()) {
        // Queued records leave before the handler runs, which may take long or close the socket.
        socket_->FlushOutput();
        socket_->OnSslError(code, text);
    }
}

void TcpSocket::TlsLink::Log(const char* text) {
    if (!IsClosed()) {
        socket_->OnSslLog(text);
    }
}

// On a closed link `accept` stays as it was, so the caller has to ask IsClosed() itself before it
// relies on the verdict.
void TcpSocket::TlsLink::VerifyPeerCertificate(const PeerCertificate& certificate, bool& accept) {
    if (IsClosed()) {
        return;
    }
    // Before the verdict, so that a host can look at one that was refused.
    if (role_ == TlsRole::Client) {
        KeepPresentedCertificate(certificate.der);
        // Replaces the PEM text of the single certificate, stored just before, with the text of
        // the chain.
        if (socket_->ChosenTls().includeCertChain && !certificate.encoded.empty()) {
            socket_->Tls().presentedCertificateText = certificate.encoded;
        }
    }
    socket_->OnServerCertificate(certificate, accept);
}

void TcpSocket::TlsLink::KeepPresentedCertificate(std::string_view der) {
    ByteString pem;
    const bool isWritten = !der.empty() && WritePem(der, "CERTIFICATE", pem) == 0;
    socket_->Tls().presentedCertificate = der;
    // Without a certificate, or if it can't be written as PEM, the text is cleared, so it never
    // belongs to an earlier one.
    socket_->Tls().presentedCertificateText = isWritten ? pem.View() : "";
}

// Tells the handler and then sets the pending error. The second step asks again whether the link
// is closed, since the handler may have closed it.
int TcpSocket::TlsLink::Fail(int code, const char* text) {
    ReportError(code, text);
    return FailQuietly(code, text);
}

int TcpSocket::TlsLink::FailQuietly(int code, const char* text) {
    return IsClosed() ? code : socket_->SetPendingError(code, text);
}

void TcpSocket::TlsLink::OnHandshakeComplete() {
    if (IsClosed()) {
        return;
    }
    socket_->link_.notice = Notice::TlsEstablished;
    const TlsSessionPtr session = channel->Session();
    if (role_ == TlsRole::Client && session != nullptr) {
        socket_->GetTlsState().KeepSession(session);
        const std::string_view der =
            session->peerChain.empty() ? std::string_view() : session->peerChain.front();
        // Skipped for the certificate already kept, because storing it again would replace the
        // text of its chain with that of the single certificate.
        if (der != socket_->Tls().presentedCertificate) {
            KeepPresentedCertificate(der);
        }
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
    if (!IsClosed()) {
        // Read after the handler, so that suites it has just set apply to this handshake, and only
        // if it didn't close the socket.
        choice.enabledCipherSuites = socket_->Tls().enabledCipherSuites;
    }
}
