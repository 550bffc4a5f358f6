// The way to the server: version, proxy, and the connection that is kept or made.
#include "http/HttpClient.h"
#include "http/HttpText.h"
#include "net/proxy/ProxyExceptions.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kBadVersion{
    202, "Invalid HTTP version. Please use a supported HTTP version (1.0, 1.1, 2.0)."};
constexpr Failure kUnknownProxyScheme{153, "Unknown proxy authentication scheme."};
constexpr Failure kNoTlsInTls{
    161,
    "An https URL needs a tunnel, which a proxy with TLS of its own (ProxySSL 1) cannot give."};
constexpr char kHttp2Offer[] = "h2,http/1.1";
constexpr std::uint64_t kLongestSilenceMillis = 1000;

FirewallType TunnelTypeOf(AuthScheme scheme) {
    switch (scheme) {
        case AuthScheme::Basic:
        case AuthScheme::None:
            return FirewallType::Tunnel;
        case AuthScheme::Digest:
            return FirewallType::DigestTunnel;
        case AuthScheme::Ntlm:
            return FirewallType::NtlmTunnel;
        case AuthScheme::Negotiate:
            return FirewallType::NegotiateTunnel;
        default:
            return FirewallType::None;
    }
}

std::string DescribeAccount(std::string_view user, const ByteString& password, AuthScheme scheme) {
    return std::string(" with credentials '").append(user).append("\\") +
           std::string(password.View().size(), 'x') + "' (" + AuthSchemeName(scheme) + ")";
}

std::string DescribeProxy(const std::string& host, int port) {
    return " via proxy server '" + host + ":" + std::to_string(port) + "'";
}

}  // namespace

int HttpClient::CheckHttpVersion(const HttpOrder& order) {
    const std::string& version = order.version;
    const bool isKnown = version == "1.0" || version == "1.1" || version == "2.0";
    return isKnown ? 0 : ReportFailure(kBadVersion);
}

int HttpClient::SetHttpVersion(std::string_view text) {
    choices_.version = text;
    if (std::string& offer = Tls().alpnProtocols; choices_.version == "2.0") {
        offer = kHttp2Offer;
    } else if (offer == kHttp2Offer) {
        offer.clear();
    }
    return CheckHttpVersion(choices_);
}

void HttpClient::UseSystemProxy(bool on) {
    if (on || choices_.usesSystemProxy) {
        Firewall().SetAutoDetect(on);
        choices_.usesSystemProxy = on;
        choices_.TakeSystemProxy();
    }
}

// A proxy that is named ends the search for the user's own, and takes the tunnel back that this has
// chosen for an https URL: those have one anyway.
void HttpClient::SetProxyServer(std::string_view text) {
    const bool endsSearch = !text.empty() && std::exchange(choices_.usesSystemProxy, false);
    if (endsSearch && choices_.url.IsHttps() && choices_.proxySslMode == ProxySslMode::Tunnel) {
        choices_.proxySslMode = ProxySslMode::Automatic;
    }
    choices_.proxyServer = text;
}

HttpClient::Route HttpClient::ChooseRoute() {
    if (order_.proxyServer.empty() ||
        (order_.usesSystemProxy && IsSystemProxyBypassed(order_.url.host, order_.url.port,
                                                         order_.url.scheme, GetCodePage())) ||
        IsProxyException(ChosenProxyExceptions(), order_.url.host, order_.url.port,
                         order_.url.scheme, GetCodePage())) {
        return Route::Direct;
    }
    // Else the proxy would read the message, and nobody would check the server's certificate.
    const bool tunnels = order_.proxySslMode == ProxySslMode::Tunnel || order_.url.IsHttps();
    return tunnels ? Route::Tunnel : Route::PlainProxy;
}

int HttpClient::PrepareRequest() {
    if (Logs(2)) {
        LogJoinedVerbose("URL: ", MaskUrlPassword(order_.urlText.View()));
    }
    NoteTransfer();
    if (IsSocketOpen()) {
        DrainEvents();  // the server may have closed it meanwhile
    }
    RETURN_IF_ERROR(CheckOperation());
    response_ = {};
    negotiatedVersion_ = order_.version;
    if (order_.url.host.empty()) {
        return ReportFailure(kHttpNoServer);
    }
    const Route route = ChooseRoute();
    if (route != Route::PlainProxy && !order_.url.IsHttp() && !order_.url.IsHttps()) {
        return ReportFailure(kHttpInvalidScheme,
                             {"Specified URLScheme (", order_.url.scheme, ") is invalid."});
    }
    if (route == Route::Tunnel && order_.proxySslMode == ProxySslMode::Always) {
        return ReportFailure(kNoTlsInTls);
    }
    RETURN_IF_ERROR(CheckRequest());
    RETURN_IF_ERROR(ApplyRoute(route));
    LogRequest(route);
    return CheckOperation();
}

int HttpClient::ApplyRoute(Route route) {
    const bool toProxy = route == Route::PlainProxy;
    const std::string host = toProxy ? order_.proxyServer : order_.url.host;
    const int port = toProxy ? order_.proxyPort : order_.url.port;
    const bool secure =
        toProxy ? order_.proxySslMode == ProxySslMode::Always : order_.url.IsHttps();
    std::string description = host + ' ' + std::to_string(port) + (secure ? " TLS" : "") +
                              (order_.version == "2.0" ? " h2" : "");
    if (route == Route::Tunnel) {
        description += DescribeProxy(order_.proxyServer, order_.proxyPort);
    } else if (const FirewallSettings& proxy = ChosenFirewall();
               route == Route::Direct && proxy.GetFirewallType() != FirewallType::None) {
        description += DescribeProxy(proxy.HostAsSet(), proxy.port) +
                       std::to_string(static_cast<int>(proxy.GetFirewallType()));
    }
    // Some proxies, such as Tinyproxy, close behind each reply without a word. A message that comes
    // too late for them must not go out again: nobody could tell that it was not read.
    const bool mayBeClosing = toProxy && HasBody() && !isKeptByWord_ && http2_ == nullptr &&
                              !server_.UsesTokens() && !proxy_.UsesTokens();
    if (CanReuseConnection() && !mayBeClosing && description == connectedRoute_) {
        return 0;
    }
    connectedRoute_ = std::move(description);
    CloseConnection();
    RETURN_IF_ERROR(CheckOperation());
    RETURN_IF_ERROR(ChooseProxy(route));
    UseIPv6ForUrl(host.find(':') != host.npos);
    SetSslActive(secure);
    Observe(HttpStep::Resolving);
    RETURN_IF_ERROR(SetRemoteHost(host.c_str()));
    Observe(HttpStep::Resolved);
    return SetRemotePort(port);
}

// What the host has set for the socket holds where there is no HTTP proxy.
int HttpClient::ChooseProxy(Route route) {
    std::unique_ptr<FirewallSettings> proxy;
    if (route != Route::Direct) {
        proxy = std::make_unique<FirewallSettings>();
    }
    if (route == Route::Tunnel) {
        const FirewallType type = TunnelTypeOf(proxy_.scheme);
        if (type == FirewallType::None) {
            return ReportFailure(kUnknownProxyScheme);
        }
        proxy->SetFirewallType(static_cast<int>(type));
        proxy->port = order_.proxyPort;
        RETURN_IF_ERROR(ReportSocketError(proxy->SetHost(order_.proxyServer)));
        RETURN_IF_ERROR(proxy->SetUser(proxy_.user));
        RETURN_IF_ERROR(proxy->SetPassword(proxy_.password.View()));
    }
    SetConnectionProxy(std::move(proxy));
    if (UsesProxy()) {
        ConnectionProxy().agent = order_.userAgent;
    }
    return 0;
}

void HttpClient::LogRequest(Route route) {
    LogJoinedVerbose("HTTP Method: ", Method());
    LogJoinedVerbose("HTTP Version: ", order_.version);
    if (!Logs(1)) {
        return;
    }
    std::string proxy;
    if (route != Route::Direct) {
        proxy = DescribeProxy(order_.proxyServer, order_.proxyPort);
        if (!proxy_.user.empty()) {
            proxy += DescribeAccount(proxy_.user, proxy_.password, proxy_.scheme);
        }
    }
    if (UsesProxy()) {
        const FirewallSettings& record = ConnectionProxy();
        proxy += DescribeProxy(record.GetHost(), record.port) +
                 DescribeAccount(record.User().View(), record.Password(), proxy_.scheme);
    }
    Log(1, {"Sending Request: ", Method(), " (HTTP ", order_.version, ") to ",
            MaskUrlPassword(order_.urlText.View()), proxy});
}

int HttpClient::ConnectForRequest() {
    if (IsConnected()) {
        return 0;
    }
    Observe(HttpStep::Connecting);
    RETURN_IF_ERROR(CheckOperation());
    RETURN_IF_ERROR(ConnectAndWait());
    SetAcceptData(false);  // until there is a request that it could answer
    Observe(HttpStep::Connected);
    return 0;
}

void HttpClient::CloseConnection() {
    if (IsSocketOpen()) {
        Observe(HttpStep::Closing);
        SetAcceptData(false);
        DoClose(0);
        Observe(HttpStep::Closed);
    }
}

// The answer to a challenge may count nowhere else, however long a handler has taken.
bool HttpClient::IsSilent() const {
    return !IsLoggingIn() && platform::Ticks() - heardAt_ > kLongestSilenceMillis;
}

// An address in brackets switches IPv6 on, and the next name gets the host's own choice back.
void HttpClient::UseIPv6ForUrl(bool on) {
    Values& settings = Settings();
    if (on) {
        ipv6ModeOfHost_ = ipv6ModeOfHost_.value_or(settings.ipv6Mode);
        settings.ipv6Mode = IPv6Mode::On;
    } else if (ipv6ModeOfHost_) {
        settings.ipv6Mode = *std::exchange(ipv6ModeOfHost_, std::nullopt);
    } else {
        return;
    }
    settings.ipv6InUse = settings.ipv6Mode != IPv6Mode::Off;
}
