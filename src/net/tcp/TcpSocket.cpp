// Addresses, options, and connecting through to the end of a proxy's negotiation.
#include "net/tcp/TcpSocket.h"

#include <utility>

#include "net/TlsLink.h"
#include "net/tcp/ConnectionChoices.h"
#include "runtime/codec/Punycode.h"
#include "runtime/text/CharacterSets.h"

using platform::Address;
using platform::CloseMode;
using platform::Event;
using platform::Family;

namespace {

constexpr Failure kRemotePortInUse{
    100, "You cannot change the RemotePort at this time. A connection is in progress."};
constexpr Failure kRemoteHostInUse{
    101, "You cannot change the RemoteHost at this time. A connection is in progress."};
constexpr Failure kLocalPortInUse{
    106, "You cannot change the LocalPort at this time. A connection is in progress."};
constexpr Failure kNoRemoteHost{102, "The RemoteHost address is invalid (0.0.0.0)."};
constexpr Failure kNoFirewallHost{102, "The FirewallHost address is invalid (0.0.0.0)."};
constexpr Failure kNoRemotePort{
    116, "RemotePort can't be zero. Please specify a valid service port number."};
constexpr Failure kNoFirewallPort{116, "The FirewallPort is invalid (0)."};

// 0 passes: as a local port it leaves the choice to the system, and ChooseTarget refuses it as a
// target by itself.
bool IsPort(int port) {
    return port >= 0 && port <= UINT16_MAX;
}

}  // namespace

// Both stand here because the unique_ptr to ConnectionChoices needs the complete type, which the
// header only declares.
TcpSocket::TcpSocket() = default;
TcpSocket::~TcpSocket() = default;

void TcpSocket::Init() {
    Abort(0);
    CloseSocket(CloseMode::Orderly);  // a handler may have connected again
    SocketBase::Init();
    remoteHost_.clear();
    remoteAddress_.reset();
    peer_ = {};
    remotePort_ = localPort_ = recordLength_ = 0;
    bindIPv6Address_ = true;
    firewall_.reset();
    SetConnectionProxy(nullptr);
    proxyExceptions_.clear();
    SetSslActive(false);
    gracefulTlsShutdown_.reset();
    input_.rule = {};
}

// --- Addresses ---

int TcpSocket::SetRemoteHost(const char* text) {
    if (IsSocketOpen()) {
        return ReportFailure(kRemoteHostInUse);
    }
    remoteAddress_.reset();
    if (const int code = StoreRemoteHost(ViewOf(text)); code != 0) {
        remoteHost_.clear();  // or the next connect would lead to the last server
        return code;
    }
    // The exception was for the last host. With a proxy set, no look-up is made here; ChooseTarget
    // makes it if this host turns out to be an exception.
    bypassesProxy_ = false;
    return UsesProxy() ? 0 : ResolveRemoteHost();
}

int TcpSocket::ResolveRemoteHost() {
    resolvedAt_ = 0;
    const int code = ResolveHost(RemoteHostName(), remoteAddress_.emplace());
    if (code == 0) {
        resolvedAt_ = platform::Ticks();  // else the next connect looks again
    }
    return code;
}

// The name may lead elsewhere meanwhile. Only a look-up that was made for this connection counts.
bool TcpSocket::IsRemoteHostResolved() {
    constexpr std::uint64_t kFreshMillis = 1000;
    // Taken out with the first use, so a look-up serves one connect. Made at 5000, it is good for
    // a connect at 5600; at 6000, or for a second connect, the name is looked up again.
    const std::uint64_t resolvedAt = std::exchange(resolvedAt_, 0);
    return remoteAddress_ && remoteAddress_->family == GetFamily() && resolvedAt != 0 &&
           platform::Ticks() - resolvedAt < kFreshMillis;
}

// Resolvers, proxies and certificates know an international name only in its ASCII form.
int TcpSocket::StoreRemoteHost(std::string_view host) {
    if (IsSevenBit(host)) {
        remoteHost_ = host;
        return 0;
    }
    // The asterisk is a mark and no part of the name: it is set aside, the rest is converted, as
    // "bücher" to "xn--bcher-kva", and both are joined again.
    const std::size_t start = host.starts_with('*') ? 1 : 0;
    ByteString ascii(host.substr(0, start));
    RETURN_IF_ERROR(AppendIdnHostName(ascii, host.substr(start), GetCodePage()));
    remoteHost_ = ascii.View();
    return 0;
}

std::string_view TcpSocket::RemoteHostName() const {
    return std::string_view(remoteHost_).substr(remoteHost_.starts_with('*') ? 1 : 0);
}

int TcpSocket::SetRemotePort(int port) {
    if (IsSocketOpen()) {
        return ReportFailure(kRemotePortInUse);
    }
    // Not checked for range here: a number such as 70000 is stored, and the connect refuses it.
    remotePort_ = port;
    return 0;
}

int TcpSocket::SetLocalPort(int port) {
    if (IsSocketOpen()) {
        return ReportFailure(kLocalPortInUse);
    }
    localPort_ = port;
    return 0;
}

int TcpSocket::GetLocalPort() const {
    if (!IsSocketOpen()) {
        return localPort_;
    }
    Address address;
    GetSocket().LocalAddress(&address);
    return address.port;
}

const char* TcpSocket::GetRemoteAddressText() {
    if (UsesProxy()) {
        return remoteHost_.c_str();
    }
    if (!remoteAddress_ || remoteAddress_->IsUnspecified()) {
        return kEmptyText;
    }
    return remoteAddressText_.Keep(platform::AddressText(*remoteAddress_));
}

const char* TcpSocket::GetConnectedAddressText() {
    return peer_.IsUnspecified() ? kEmptyText : peerText_.Keep(platform::AddressText(peer_));
}

const char* TcpSocket::GetLocalAddress() {
    Address address;
    if (!link_.connected || GetSocket().LocalAddress(&address) != 0) {
        return GetLocalHost();
    }
    return localText_.Keep(platform::AddressText(address));
}

FirewallSettings& TcpSocket::Firewall() {
    if (firewall_ == nullptr) {
        firewall_ = std::make_unique<FirewallSettings>();
    }
    return *firewall_;
}

bool TcpSocket::UsesProxy() const {
    // The order is: a proxy set for this object's connections, the copy kept for the operation,
    // the host's own settings. firewall_ is read directly, as null just means none.
    const FirewallSettings* proxy = connectionProxy_ != nullptr ? connectionProxy_.get()
                                    : choices_ != nullptr       ? &choices_->firewall
                                                                : firewall_.get();
    return proxy != nullptr && proxy->GetFirewallType() != FirewallType::None && !bypassesProxy_;
}

// --- What an operation has found ---

void TcpSocket::KeepChoices() {
    // Filled on the side and put in place at the end, so that a failure leaves the earlier choices
    // in force.
    auto choices = std::make_unique<ConnectionChoices>();
    // What the copy is to share: made anew, it would be another identity. The connect reports a
    // failure, if it needs the certificate. An open connection without TLS needs none.
    if (!IsSocketOpen() || tls_ != nullptr) {
        (void)Certificates().SelectNamed();
        (void)HasCertificate();
    }
    choices->certificates.SetCodePage(GetCodePage());
    choices->tls = Tls();
    choices->firewall = Firewall();
    choices->proxyExceptions = proxyExceptions_;
    if (choices->certificates.CopyFrom(Certificates()) != 0) {
        throw std::bad_alloc();
    }
    choices_ = std::move(choices);
}

void TcpSocket::ForgetChoices() {
    choices_.reset();
}

// Without kept choices the live settings count, and what the host changes then holds for the next
// connect. The same goes for the three methods that follow.
FirewallSettings& TcpSocket::ChosenFirewall() {
    return choices_ != nullptr ? choices_->firewall : Firewall();
}

const std::string& TcpSocket::ChosenProxyExceptions() const {
    return choices_ != nullptr ? choices_->proxyExceptions : proxyExceptions_;
}

const TlsSettings& TcpSocket::ChosenTls() {
    return choices_ != nullptr ? choices_->tls : Tls();
}

CertStore& TcpSocket::ChosenCertificates() {
    return choices_ != nullptr ? choices_->certificates : Certificates();
}

const char* TcpSocket::GetFirewallHost() {
    return firewallHostText_.Keep(Firewall().GetHost());
}

int TcpSocket::SetFirewallHost(const char* text) {
    return ReportSocketError(Firewall().SetHost(ViewOf(text)));
}

// --- Options ---

int TcpSocket::ApplyOptions() {
    // Without a socket the value is just stored, and OpenAndConnect applies it. With one, the
    // whole record is applied again, so a setter may return the error of another option.
    return IsSocketOpen() ? ReportSocketError(ApplyTcpOptions(Options(), GetSocket())) : 0;
}

int TcpSocket::SetLinger(bool on) {
    Options().linger = on;
    return ApplyOptions();
}

int TcpSocket::SetLingerTime(int seconds) {
    Options().lingerSeconds = seconds;
    return ApplyOptions();
}

int TcpSocket::SetKeepAlive(bool on) {
    Options().keepAlive = on;
    return ApplyOptions();
}

int TcpSocket::SetKeepAliveTime(int millis) {
    Options().keepAliveTimeMillis = millis;
    // Before the options are applied, so that keep-alive is on with them. Setting 0 later does not
    // switch it off.
    Options().NoteKeepAliveNumbers();
    return ApplyOptions();
}

int TcpSocket::SetKeepAliveInterval(int millis) {
    Options().keepAliveIntervalMillis = millis;
    Options().NoteKeepAliveNumbers();
    return ApplyOptions();
}

int TcpSocket::SetTcpNoDelay(bool on) {
    Options().noDelay = on;
    return ApplyOptions();
}

int TcpSocket::SetOobInline(bool on) {
    Options().oobInline = on;
    return ApplyOptions();
}

void TcpSocket::SetIdleTimeout(int value) {
    SocketBase::SetIdleTimeout(value);
    WatchIdleTime();
}

void TcpSocket::WatchIdleTime() {
    if (link_.connected && Clock().idleDeadline != kNever) {
        PostAt(Clock().idleDeadline, Event::Timer);
    }
}

void TcpSocket::OnIdleTimer() {
    // A timer is not moved with the deadline. If one set for 10000 fires when the deadline is
    // 14000, it is posted again for 14000.
    if (platform::Ticks() < Clock().idleDeadline) {
        WatchIdleTime();
    } else if (IsNegotiating()) {
        // A negotiation under way does not count as idle: the timeout is set again and the
        // connection stays.
        SetIdleTimeout(GetIdleTimeout());
    } else {
        DoClose(0);
    }
}

// --- Connecting ---

bool TcpSocket::IsConnected() const {
    // With TLS wanted but no channel yet, TCP is up and the handshake still to begin, so this is
    // false.
    return IsTransportUp() && (tls_ == nullptr ? !sslActive_ : tls_->channel->IsEstablished());
}

bool TcpSocket::IsNegotiating() const {
    return link_.connected &&
           (proxy_ != nullptr || (tls_ != nullptr && !tls_->channel->IsEstablished()));
}

int TcpSocket::SetConnected(bool on) {
    return on ? StartConnect() : CloseInOrder();
}

int TcpSocket::StartConnect() {
    // An old error text would otherwise be taken for this connect's, as by
    // TcpClient::DescribeResult.
    ReportFailure(0, "");
    if (IsSocketOpen()) {
        return ReportFailure(kAlreadyConnected);
    }
    std::unique_ptr<ProxyHandshake> handshake;
    RETURN_IF_ERROR(ChooseTarget(handshake));
    if (const int code = OpenAndConnect(); code != 0) {
        CloseSocket(CloseMode::Release);
        return code;
    }
    proxy_ = std::move(handshake);
    link_.connecting = true;
    ++serial_;
    return 0;
}

int TcpSocket::ChooseTarget(std::unique_ptr<ProxyHandshake>& handshake) {
    // UsesProxy answers false while this is on, so the exception of the last connect has to go
    // before the question is asked anew.
    bypassesProxy_ = false;
    bypassesProxy_ = UsesProxy() && IsProxyBypassed(*this);
    const bool viaProxy = UsesProxy();
    if (!viaProxy && !IsRemoteHostResolved()) {
        RETURN_IF_ERROR(ResolveRemoteHost());
    }
    // Direct, remoteAddress_ has a value here, since a look-up was just made or is still fresh.
    // Through a proxy it may be empty and is not touched.
    peer_ = viaProxy ? ConnectionProxy().AddressForConnect() : *remoteAddress_;
    const int port = viaProxy ? ConnectionProxy().port : remotePort_;
    if (peer_.IsUnspecified()) {
        return ReportFailure(viaProxy ? kNoFirewallHost : kNoRemoteHost);
    }
    if (port == 0) {
        return ReportFailure(viaProxy ? kNoFirewallPort : kNoRemotePort);
    }
    // Cut to 16 bits, a number would name some other service.
    if (!IsPort(port) || !IsPort(remotePort_) || !IsPort(localPort_)) {
        // 65616, for one, would become port 80. The remote port is checked through a proxy too,
        // though the socket itself then connects to another.
        return ReportSocketError(platform::kSocketInvalidArgument);
    }
    peer_.port = static_cast<std::uint16_t>(port);
    return viaProxy ? CreateProxyHandshake(*this, handshake) : 0;
}

int TcpSocket::OpenAndConnect() {
    // The order matters: the local address is bound and the buffer sizes are set before the
    // connect, as TCP agrees on its window scale with the first packets. StartConnect closes the
    // socket if a step fails.
    RETURN_IF_ERROR(ReportSocketError(GetSocket().Open(peer_.family)));
    Address local = LocalBinding(peer_.family);
    local.port = static_cast<std::uint16_t>(localPort_);
    // An unspecified address with port 0 asks for nothing, so the system chooses. With
    // bindIPv6Address_ off, an IPv6 connection is not bound at all, even where a local port is
    // set.
    const bool binds = (local.port != 0 || !local.IsUnspecified()) &&
                       (local.family == Family::IPv4 || bindIPv6Address_);
    if (binds) {
        RETURN_IF_ERROR(ReportSocketError(GetSocket().Bind(local, Options().shareLocalPort)));
    }
    RETURN_IF_ERROR(ApplyOptions());
    RETURN_IF_ERROR(ReportSocketError(GetSocket().Connect(peer_)));
    return WatchSocket();
}

int TcpSocket::AdoptSocket(platform::Socket& accepted, const Address& peer) {
    CloseSocket(CloseMode::Orderly);
    GetSocket().Adopt(accepted);
    remoteAddress_ = peer_ = peer;
    remotePort_ = peer.port;
    Settings().ipv6InUse = peer.family == Family::IPv6;
    if (const int code = WatchSocket(); code != 0) {
        CloseSocket(CloseMode::Release);
        return code;
    }
    // Set before the timeout, because WatchIdleTime posts no timer for a connection that is not
    // up.
    link_.connected = true;
    SetIdleTimeout(GetIdleTimeout());
    return 0;
}

void TcpSocket::FinishConnect(int code) {
    // Taken now, because the handshake goes with the close.
    const bool viaProxy = proxy_ != nullptr;
    if (code != 0) {
        // Closed before anyone is told, so a handler can connect again; the error text is set
        // after the close.
        CloseSocket(CloseMode::Release);
        ReportSocketError(code);
    } else {
        link_.connecting = false;
        link_.connected = true;
        SetIdleTimeout(GetIdleTimeout());
        if (StartRecording() != 0) {
            WriteDebugLog("The file of RecordToFile could not be opened.");
        }
    }
    // Taken after the close above, which changes the serial, so that a difference means a
    // handler's doing.
    const std::uint64_t serial = serial_;
    if (viaProxy) {
        OnConnectionStatus(
            code == 0 ? "Firewall connection complete." : "Firewall connection failed.", code);
    }
    if (serial != serial_) {
        return;
    }
    // A direct connection, or a failed one. Otherwise the proxy's negotiation comes first, and
    // OnSocketConnected waits for its end.
    if (proxy_ == nullptr) {
        return OnSocketConnected(code);
    }
    ProxyStep step;
    proxy_->Start(step);
    RunProxyStep(step);
}

void TcpSocket::HandleMessage(const platform::Message& message) {
    try {
        HandleEvent(message);
    } catch (const std::bad_alloc&) {
        // Bytes are lost with it, so nothing that follows them would be whole.
        Abort(kOutOfMemory.code);
        throw;
    }
}

void TcpSocket::HandleEvent(const platform::Message& message) {
    const auto code = static_cast<int>(message.error);
    switch (message.event) {
        case Event::Connect:
            return FinishConnect(code);
        case Event::Read:
            return ProcessReceived(false);
        case Event::Write:
            return OnWritable();
        case Event::Close:
            // The first close decides the code, and a later one does not change it. The connection
            // is not dropped on the spot: its end stands behind the bytes that are queued.
            if (!std::exchange(link_.inputEnded, true)) {
                link_.closeCode = code;
            }
            return ProcessReceived(false);
        case Event::Timer:
            return OnIdleTimer();
        default:
            return SocketBase::HandleMessage(message);
    }
}

// --- The proxy's negotiation ---

void TcpSocket::RunProxyStep(ProxyStep& step) {
    // The trace handler and the send can both end the connection, so the serial is compared after
    // each.
    const std::uint64_t serial = serial_;
    if (!step.trace.empty()) {
        OnLog(2, step.trace.c_str(), "Info");
    }
    if (serial != serial_) {
        return;
    }
    if (step.outcome == ProxyStep::Outcome::Failed) {
        return FailProxy(step.errorText, step.eventText.empty() ? step.errorText : step.eventText);
    }
    if (!step.request.IsEmpty() && SendRaw(step.request.View(), step.maskedRequest) != 0 &&
        serial == serial_) {
        const std::string text = GetSocket().HasEnded() ? kFirewallGone : LastErrorText();
        FailProxy(text, text);
    }
}

// The handshake stays until the close, so that the connection never counts as up.
void TcpSocket::FailProxy(const std::string& errorText, const std::string& eventText) {
    const std::uint64_t serial = serial_;
    link_.receiving = true;  // and nothing more is read, whatever the handlers wait for
    OnError(kProxyFailed, eventText.c_str());
    // Set after OnError, whose handler may have changed the text that OnSocketConnected goes by.
    ReportFailure(kProxyFailed, errorText);
    if (serial == serial_) {
        OnSocketConnected(kProxyFailed);
    }
    if (serial == serial_) {
        Abort(0);
    }
}

void TcpSocket::ReceiveFromProxy(std::string_view bytes) {
    const std::uint64_t serial = serial_;
    ProxyStep step;
    proxy_->Receive(bytes, step);
    const bool tunnelUp = step.outcome == ProxyStep::Outcome::TunnelUp;
    // What follows the reply already belongs to the tunnel: of 100 bytes with 39 consumed, 39 go
    // to OnFirewallResponse and 61 to the input queue below.
    const std::string_view reply = tunnelUp ? bytes.substr(0, step.consumed) : bytes;
    RecordData(Direction::Received, bytes);
    OnFirewallResponse(reply);
    if (serial == serial_) {
        RunProxyStep(step);
    }
    if (serial == serial_ && tunnelUp) {
        // From here IsTransportUp is true. OnSocketConnected is not called from inside the receive
        // loop; the notice has it told when that ends.
        proxy_.reset();
        input_.Append(bytes.substr(reply.size()), Blocks());
        link_.notice = Notice::TunnelUp;
    }
}
