/*
 * Starts and closes a client's connection, and turns what the socket layer reports into the host's
 * events. Without TLS, OnSocketConnected leads straight to OnConnected; with TLS it begins the
 * handshake, and OnSslHandshakeComplete leads there. An event runs host code that may close or
 * reconnect, so these two compare ConnectionSerial before they go on. For the same reason a
 * result's text is copied before the event is raised.
 */
#include "net/tcp/TcpClient.h"

#include "net/NetEvents.h"
#include "runtime/SettingTable.h"

namespace {

constexpr Failure kOutputUnsent{
    kWouldBlock, "Operation would block (to force disconnection, set Linger to FALSE)."};
constexpr Failure kNoHandshake{kTlsHandshakeFailed, "Peer disconnected during SSL handshake"};

}  // namespace

int TcpClient::Connect(bool on, int code) {
    if (on) {
        // Certificate trouble is thus returned before a socket is opened. With one open,
        // SetConnected refuses the call itself.
        if (IsSslActive() && !IsSocketOpen()) {
            RETURN_IF_ERROR(PrepareTls(TlsRole::Client));
            OnSSLStatus("Attempting to connect to server.");
        }
        return TcpSocket::SetConnected(true);
    }
    if (code != 0) {
        Abort(code);
        return 0;
    }
    // IsOutputBlocked stands last because it makes another attempt to send. If bytes remain, the
    // connection stays open and the caller can try again later.
    const bool isBlocked = IsConnected() && Options().linger && IsOutputBlocked();
    return isBlocked ? ReportFailure(kOutputUnsent) : CloseInOrder();
}

int TcpClient::StartTls() {
    if (!IsSocketOpen()) {
        SetSslActive(true);
        return Connect(true);
    }
    // A connect is still under way. The flag is enough, for OnSocketConnected reads it when TCP
    // and the proxy are through.
    if (!IsTransportUp()) {
        SetSslActive(true);
        return 0;
    }
    return GetTlsChannel() != nullptr ? 0 : UpgradeToTls(TlsRole::Client);
}

int TcpClient::StartTlsAndWait() {
    ClearInterruptRequest();
    NoteTransfer();
    RETURN_IF_ERROR(StartTls());
    // Taken after StartTls, since a connect raises the serial: an earlier value would look like a
    // lost connection at once.
    const std::uint64_t serial = ConnectionSerial();
    const int code = WaitUntil([&] { return IsConnected() || serial != ConnectionSerial(); });
    // Tested before the code, which may be 0 when the wait ended because the connection went.
    if (serial != ConnectionSerial()) {
        return ReportFailure(kNoHandshake);
    }
    return AbortAfterFailure(code);
}

std::string TcpClient::DescribeResult(int code) {
    if (code == 0) {
        return "OK";
    }
    // A text set with the failure, such as the proxy's, is kept; the system's text for the code
    // stands in for a missing one.
    if (IsEmptyStr(LastErrorText())) {
        SetWinsockErrorText(code);
    }
    return LastErrorText();
}

void TcpClient::OnSocketConnected(int code) {
    const std::uint64_t serial = ConnectionSerial();
    OnConnectionStatus(
        code == 0 ? "Remote host connection complete." : "Remote host connection failed.", code);
    if (code != 0 && IsSslActive()) {
        OnConnectionStatus("Connection to host failed.", code);
    }
    if (code != 0) {
        // The status handler may have closed the connection or started TLS itself. In the second
        // case OnSslHandshakeComplete tells the end.
        OnConnected(code);
    } else if (serial == ConnectionSerial() && GetTlsChannel() == nullptr) {
        if (IsSslActive()) {
            BeginTls(TlsRole::Client);
        } else {
            OnConnected(0);
        }
    }
}

void TcpClient::OnSslHandshakeComplete() {
    const std::uint64_t serial = ConnectionSerial();
    OnConnectionStatus("SSL handshake complete.", 0);
    if (serial == ConnectionSerial()) {
        OnConnected(0);
    }
    // Connected comes before this ReadyToSend, and a handler of Connected that closes gets none.
    if (serial == ConnectionSerial()) {
        OnAfterSend();
    }
}

void TcpClient::OnClose(int code) {
    // Read before the first event, whose handler may connect again.
    const TlsPhase phase = TlsPhaseAtClose();
    OnConnectionStatus("Remote host disconnected.", code);
    // A failed handshake is the result of the connect or of StartTls, so OnConnected tells it, and
    // OnDisconnected does not follow.
    if (phase == TlsPhase::Handshaking && code != 0) {
        OnConnectionStatus("SSL handshake failed.", code);
        return OnConnected(code);
    }
    if (phase != TlsPhase::None) {
        OnConnectionStatus("SSL connection terminated.", code);
    }
    OnDisconnected(code);
}

void TcpClient::OnConnectionStatus(const char* event, int code) {
    const std::string description = DescribeResult(code);
    FireConnectionStatus(event, code, description.c_str());
    if (code != 0) {
        SetErrorText(description);  // for the events that follow, whatever the handler has called
    }
}

void TcpClient::OnConnected(int code) {
    FireConnected(code, DescribeResult(code).c_str());
}

void TcpClient::OnDisconnected(int code) {
    FireDisconnected(code, DescribeResult(code).c_str());
}

int TcpClient::FireConnected(int code, const char* description) {
    return RaiseEvent(kConnectedEvent, code, description);
}

int TcpClient::FireDisconnected(int code, const char* description) {
    return RaiseEvent(kDisconnectedEvent, code, description);
}

int TcpClient::FireError(int code, const char* text) {
    return RaiseEvent(kErrorEvent, code, text);
}

int TcpClient::FireReadyToSend() {
    return RaiseEvent(kReadyToSendEvent);
}

int TcpClient::FireConnectionStatus(const char* event, int code, const char* description) {
    return RaiseEvent(kConnectionStatusEvent, event, code, description);
}

int TcpClient::FireSSLStatus(const char* message) {
    return RaiseEvent(kSslStatusEvent, message);
}

int TcpClient::FireSSLServerAuthentication(const PeerCertificate& certificate, bool& accept) {
    return RaiseEvent(kSslServerAuthenticationEvent, certificate.encoded, certificate.subject,
                      certificate.issuer, certificate.status, &accept);
}

const SettingTable& TcpClient::GetSettingTable() const {
    static constexpr SettingRow kRows[] = {
        FieldSetting<&SocketSettings::Tls, &TlsSettings::parseServerCert>(
            "ParseSSLServerCert", "False",
            "On the system's TLS, the library reads the server's certificate itself"),
        FunctionSetting<&TcpClient::ConfigRemoteHostName>("RemoteHostName", kReadOnly,
                                                          "The remote host as it was given"),
    };
    // The qualified call gets the base's table; a virtual one would come back here.
    static const SettingTable kTable{"TCP clients", kRows, &TcpSocket::GetSettingTable()};
    return kTable;
}

// A query gets the name with its asterisk, and an international one in its ASCII form. An attempt
// to set it is answered like an unknown setting.
int TcpClient::ConfigRemoteHostName(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.Assign(RemoteHostAsSet()) : ReportUnknownSetting(reply);
}
