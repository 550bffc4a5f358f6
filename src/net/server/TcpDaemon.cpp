#include "net/server/TcpDaemon.h"

#include <climits>

#include "net/TlsState.h"
#include "net/server/ClientFilter.h"
#include "net/server/DaemonEvents.h"

using platform::CloseMode;

namespace {

constexpr int kHandshakeSeconds = 30;
constexpr Failure kAlreadyListening{104, "The server is already listening."};
constexpr Failure kPortInUse{106, "Cannot change LocalPort when the server is listening."};
constexpr Failure kHostInUse{107, "Cannot change LocalHost when the server is listening."};
constexpr Failure kTableInUse{108, "Can't change MaxConnections after setting Listening to True."};
constexpr Failure kBadTableSize{108, "MaxConnections must be between 1 and 100,000."};
constexpr Failure kUnknownId{126, "Invalid ConnectionId."};
constexpr Failure kTableFull{200, "Out of connection slots."};
constexpr Failure kNoConnectionObject{200, "Can't allocate new connection."};
constexpr Failure kNoCertificate{
    282, "A valid certificate is required before the server can be activated."};
constexpr Failure kOutputUnsent{
    kWouldBlock, "Operation would block. (To force disconnection, set Linger false)."};

}  // namespace

void TcpDaemon::Init() {
    ReleaseSocket(CloseMode::Release);
    for (int id = 1; id <= table_.HighestId(); ++id) {
        if (DaemonConnection* connection = table_.Find(id)) {
            const DaemonConnection::Hold hold(*connection);
            connection->Abort(0);
        }
    }
    ReleaseSocket(CloseMode::Release);  // a handler may have started it again
    SocketBase::Init();
    listener_ = {};
}

// --- Listening ---

bool TcpDaemon::StartsTlsOnAccept() const {
    return GetSSLStartMode() == SslStartMode::Automatic ||
           GetSSLStartMode() == SslStartMode::Implicit;
}

void TcpDaemon::SetSSLEnabled(bool on) {
    if (on != GetSSLEnabled()) {
        SetSSLStartMode(on ? SslStartMode::Automatic : SslStartMode::None);
    }
}

int TcpDaemon::PrepareTls() {
    const int selected = GetTlsState().SelectIdentity(Certificates(), Tls());
    if (selected != 0 || !HasCertificate()) {
        return ReportFailure(kNoCertificate);
    }
    TlsState::Refusal refusal;
    int code = TlsState::CheckSuiteNames(Tls(), refusal);
    if (code == 0) {
        code = GetTlsState().AcquireCredentials(TlsRole::Server, Tls(), refusal);
    }
    if (!refusal.reason.empty()) {
        FireSSLStatus(0, refusal.reason.c_str());
    }
    return code == 0 ? 0 : ReportFailure(code, refusal.text);
}

void TcpDaemon::LendTls(DaemonConnection& connection) {
    TlsState& state = GetTlsState();
    // If changed settings are refused, the connection finds that too, and reports it.
    (void)state.SelectIdentity(Certificates(), Tls());
    TlsState::Refusal refusal;
    (void)state.AcquireCredentials(TlsRole::Server, Tls(), refusal);
    connection.Tls() = Tls();
    connection.GetTlsState().BorrowFrom(state);
}

int TcpDaemon::SetListening(bool on) {
    if (on == IsListening()) {
        return 0;
    }
    int code = 0;
    if (on) {
        RETURN_IF_ERROR(GetSSLEnabled() ? PrepareTls() : 0);
        if (IsListening()) {  // a handler of the check has started it
            return ReportFailure(kAlreadyListening);
        }
        code = Listen();
    }
    if (!on || code != 0) {
        ReleaseSocket(CloseMode::Release);
    }
    return code;
}

int TcpDaemon::Listen() {
    listener_.hasListened = true;
    if (listener_.localPort < 0 || listener_.localPort > UINT16_MAX) {
        return ReportSocketError(platform::kSocketInvalidArgument);
    }
    platform::Address local = LocalBinding(GetFamily());
    local.port = static_cast<std::uint16_t>(listener_.localPort);
    platform::Socket& socket = GetSocket();
    RETURN_IF_ERROR(ReportSocketError(socket.Open(local.family)));
    if (Settings().ipv6InUse && Settings().ipv6Mode == IPv6Mode::Automatic) {
        RETURN_IF_ERROR(ReportSocketError(socket.SetDualStack(true)));
    }
    RETURN_IF_ERROR(ReportSocketError(socket.Bind(local, Options().shareLocalPort)));
    RETURN_IF_ERROR(ReportSocketError(socket.Listen(INT_MAX)));
    return WatchSocket();
}

void TcpDaemon::Shutdown() {
    ReleaseSocket(CloseMode::Release);
    for (int id = 1; id <= table_.HighestId(); ++id) {
        if (DaemonConnection* connection = table_.Find(id)) {
            const DaemonConnection::Hold hold(*connection);
            connection->DoClose(0);
        }
    }
}

int TcpDaemon::SetLocalHost(const char* text) {
    return IsListening() ? ReportFailure(kHostInUse) : SocketBase::SetLocalHost(text);
}

int TcpDaemon::SetLocalPort(int port) {
    if (IsListening()) {
        return ReportFailure(kPortInUse);
    }
    listener_.localPort = port;
    return 0;
}

int TcpDaemon::GetLocalPort() const {
    platform::Address address;
    const bool chosen = listener_.localPort == 0 && IsListening();
    return chosen && GetSocket().LocalAddress(&address) == 0 ? address.port : listener_.localPort;
}

int TcpDaemon::SetMaxConnections(int count) {
    if (listener_.hasListened) {
        return ReportFailure(kTableInUse);
    }
    if (count < 1 || count > 100000) {
        return ReportFailure(kBadTableSize);
    }
    listener_.maxConnections = count;
    return 0;
}

// --- Accepting ---

void TcpDaemon::HandleMessage(const platform::Message& message) {
    if (message.event == platform::Event::Accept) {
        AcceptConnection();
    }
}

std::unique_ptr<DaemonConnection> TcpDaemon::CreateConnection() {
    return std::make_unique<DaemonConnection>(*this);
}

void TcpDaemon::AcceptConnection() {
    platform::Socket accepted;
    platform::Address peer;
    const auto error = static_cast<int>(GetSocket().Accept(&accepted, &peer));
    if (error == kWouldBlock) {
        return;
    }
    if (error != 0) {
        SetWinsockErrorText(error);
        FireListenerError(error, (std::string("ACCEPT: ") + LastErrorText()).c_str());
        return;
    }
    const bool isFull = table_.Count() >= listener_.maxConnections;
    const int id = isFull ? 0 : AddConnection();
    if (id == 0) {
        accepted.Close(CloseMode::Orderly);
        const Failure& failure = isFull ? kTableFull : kNoConnectionObject;
        FireListenerError(failure.code, failure.text);
        return;
    }
    DaemonConnection& connection = *table_.Find(id);
    connection.id_ = id;
    const DaemonConnection::Hold hold(connection);
    try {
        Admit(connection, accepted, peer);
    } catch (const std::bad_alloc&) {
        connection.Abort(0);  // else its client would wait for ever
        throw;
    }
}

void TcpDaemon::Admit(DaemonConnection& connection, platform::Socket& accepted,
                      const platform::Address& peer) {
    lastUid_ = lastUid_ == UINT32_MAX ? 1 : lastUid_ + 1;
    connection.SetSslActive(StartsTlsOnAccept());
    (void)connection.SetMaxLineLength(listener_.maxLineLength);  // it has no socket yet
    if (const int code = connection.Attach(lastUid_, accepted, peer); code != 0) {
        FireListenerError(code, "Error attaching new connection (WSAAsyncSelect).");
        return;
    }
    connection.SetAcceptData(false);
    if (Screen(connection)) {
        Configure(connection);
        OnAccepted(connection);
    } else {
        connection.Abort(0);
    }
}

// The new id; 0 when memory runs out.
int TcpDaemon::AddConnection() {
    try {
        return table_.Insert(CreateConnection());
    } catch (const std::bad_alloc&) {
        return 0;
    }
}

bool TcpDaemon::Screen(DaemonConnection& connection) {
    bool accept = IsClientAllowed(listener_.allowedClients, connection.ConnectedAddress());
    FireConnectionRequest(connection.GetRemoteHost(), connection.GetRemotePort(), accept);
    return accept && connection.IsSocketOpen();
}

void TcpDaemon::Configure(DaemonConnection& connection) {
    const auto onFailure = [&](const char* option, std::uint32_t error) {
        const std::string text =
            std::string("Error setting ") + option + " option for new connection.";
        if (connection.IsSocketOpen()) {
            FireListenerError(static_cast<int>(error), text.c_str());
        }
    };
    connection.Options() = Options();
    connection.Settings().timeoutInMilliseconds = Settings().timeoutInMilliseconds;
    connection.Settings().absoluteTimeout = Settings().absoluteTimeout;
    connection.SetTimeout(listener_.defaultTimeout, true);
    connection.SetCodePage(GetCodePage());
    connection.SetLogDebugFile(LogDebugFile().View());
    connection.SetLogDebugOption(LogDebugOption());
    ApplyTcpOptions(connection.Options(), connection.GetSocket(), onFailure);
    if (const ByteString& path = Settings().recordToFile; !path.IsEmpty()) {
        const std::string own = std::string(path.View()) + "_" + connection.IdText();
        if (const int code = connection.Settings().recordToFile.Assign(own); code != 0) {
            onFailure("RecordFileName", static_cast<std::uint32_t>(code));
        } else if (const int failed = connection.StartRecording(); failed != 0) {
            onFailure("StartRecording", static_cast<std::uint32_t>(failed));
        }
    }
}

void TcpDaemon::OnAccepted(DaemonConnection& connection) {
    if (!connection.IsSocketOpen()) {
        return;
    }
    connection.accepted_ = true;
    ++connectionCount_;
    connection.SetAcceptData(true);
    if (!connection.IsSslActive()) {
        return OnConnected(connection.Id(), 0, "OK");
    }
    LendTls(connection);
    connection.StartServerTls(HandshakeDeadline(connection));
}

// Silent clients must not take all places for ever.
std::uint64_t TcpDaemon::HandshakeDeadline(const DaemonConnection& connection) const {
    const int seconds = listener_.handshakeTimeoutSeconds;
    if (seconds <= 0 && connection.GetTimeout() > 0) {
        return WaitClock::After(connection.GetTimeout(),
                                connection.Settings().timeoutInMilliseconds);
    }
    return WaitClock::After(seconds > 0 ? seconds : kHandshakeSeconds, false);
}

// --- Connections ---

int TcpDaemon::CheckConnectionId(int id) {
    return HasConnection(id) ? 0 : ReportFailure(kUnknownId);
}

bool TcpDaemon::IsConnectionReady(int id) const {
    return HasConnection(id) && table_.Find(id)->IsConnected();
}

int TcpDaemon::SetConnected(int id, bool on) {
    return OnConnection(id, [&](DaemonConnection& connection) {
        if (!on) {
            return Close(connection);
        }
        return connection.IsSslActive() ? 0 : connection.SetConnected(true);
    });
}

int TcpDaemon::Close(DaemonConnection& connection) {
    // The host has no other way to switch it off for a connection that it wants to be rid of.
    if (connection.Options().linger != Options().linger) {
        RETURN_IF_ERROR(connection.SetLinger(Options().linger));
    }
    connection.StartTimeoutClock();
    if (Options().linger && connection.IsConnected() && connection.IsOutputBlocked()) {
        if (connection.GetTimeout() == 0) {
            return connection.ReportFailure(kOutputUnsent);
        }
        connection.ClearInterruptRequest();
        RETURN_IF_ERROR(connection.SendRemainingOutput());
        RETURN_IF_ERROR(connection.FinishSending());
    }
    return connection.SetConnected(false);
}

int TcpDaemon::InterruptConnection(int id) {
    return OnConnection(id, [](DaemonConnection& connection) {
        connection.Interrupt();
        return 0;
    });
}

int TcpDaemon::SendToConnection(int id, std::string_view bytes) {
    const bool busy = HasConnection(id) && table_.Find(id)->IsSendingFile();
    return busy ? ReportFailure(kBusySendingFile) : SendInternal(id, bytes);
}

int TcpDaemon::SendInternal(int id, std::string_view bytes) {
    return OnConnection(id, [&](DaemonConnection& connection) {
        return connection.IsAccepted() ? connection.Send(bytes)
                                       : connection.ReportSocketError(platform::kNotConnected);
    });
}

void TcpDaemon::OnConnectionData(DaemonConnection& connection, std::string_view bytes,
                                 bool endOfLine) {
    if (connection.GetRecordLength() > 0) {
        connection.SplitRecords(bytes);
    } else {
        FireDataIn(connection.Id(), bytes, endOfLine);
    }
}

// --- Events ---

int TcpDaemon::FireConnected(int id, int code, const char* text) {
    return RaiseEvent(daemon_events::kConnected, id, code, text);
}

int TcpDaemon::FireConnectionRequest(const char* address, int port, bool& accept) {
    return RaiseEvent(daemon_events::kConnectionRequest, address, port, &accept);
}

int TcpDaemon::FireDataIn(int id, std::string_view bytes, bool endOfLine) {
    // Hosts may read it as a text, up to its NUL.
    return RaiseEvent(daemon_events::kDataIn, id, ByteString(bytes), endOfLine);
}

int TcpDaemon::FireDisconnected(int id, int code, const char* text) {
    return RaiseEvent(daemon_events::kDisconnected, id, code, text);
}

int TcpDaemon::FireError(int id, int code, const char* text) {
    return RaiseEvent(daemon_events::kError, id, code, text);
}

int TcpDaemon::FireReadyToSend(int id) {
    return RaiseEvent(daemon_events::kReadyToSend, id);
}

int TcpDaemon::FireSSLClientAuthentication(int id, const PeerCertificate& certificate,
                                           bool& accept) {
    return RaiseEvent(daemon_events::kSslClientAuthentication, id, certificate.encoded,
                      certificate.subject, certificate.issuer, certificate.status, &accept);
}

int TcpDaemon::FireSSLStatus(int id, const char* message) {
    return RaiseEvent(daemon_events::kSslStatus, id, message);
}

int TcpDaemon::FireSSLConnectionRequest(int id, CertificateChoice& choice) {
    return RaiseEvent(daemon_events::kSslConnectionRequest, id, choice.supportedCipherSuites,
                      choice.supportedSignatureAlgorithms, &choice.storeType, &choice.store,
                      &choice.password, &choice.subject);
}
