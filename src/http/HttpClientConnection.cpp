// The way to the server: version, proxy, and the connection that is kept or made.
#include "http/HttpClient.h"
#include "http/HttpText.h"
#include "net/proxy/ProxyExceptions.h"
#include "platform/network/user_proxy.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kBadVersion{
    202, "Invalid HTTP version. Please use a supported HTTP version (1.0, 1.1, 2.0)."};
constexpr Failure kUnknownProxyScheme{153, "Unknown proxy authentication scheme."};
constexpr char kHttp2Offer[] = "h2,http/1.1";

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

// "host:port" of the user's proxy for the scheme; empty when there is none.
std::string FindSystemProxy(std::string_view scheme) {
    const std::string all = platform::ReadUserProxy().servers;
    for (std::string_view servers = all; !servers.empty();) {
        std::string_view entry = TakeUntil(servers, ';');
        if (EqualsNoCase(TakeUntil(entry, '='), scheme)) {
            return std::string(entry);
        }
    }
    return {};
}

std::string DescribeAccount(std::string_view user, const ByteString& password, AuthScheme scheme) {
    return std::string(" with credentials '").append(user).append("\\") +
           std::string(password.View().size(), 'x') + "' (" + AuthSchemeName(scheme) + ")";
}

std::string DescribeProxy(const std::string& host, int port) {
    return " via proxy server '" + host + ":" + std::to_string(port) + "'";
}

}  // namespace

int HttpClient::CheckHttpVersion() {
    const bool isKnown = httpVersion_ == "1.0" || httpVersion_ == "1.1" || httpVersion_ == "2.0";
    return isKnown ? 0 : ReportFailure(kBadVersion);
}

int HttpClient::SetHttpVersion(std::string_view text) {
    httpVersion_ = text;
    if (std::string& offer = Tls().alpnProtocols; httpVersion_ == "2.0") {
        offer = kHttp2Offer;
    } else if (offer == kHttp2Offer) {
        offer.clear();
    }
    return CheckHttpVersion();
}

void HttpClient::SetProxySSLMode(int mode) {
    proxySslMode_ = static_cast<ProxySslMode>(mode);
    ownsTunnel_ = proxySslMode_ == ProxySslMode::Tunnel;
    SetFirewallType(static_cast<int>(ownsTunnel_ ? FirewallType::Tunnel : FirewallType::None));
}

void HttpClient::UseSystemProxy(bool on) {
    if (usesSystemProxy_) {
        SetProxySSLMode(static_cast<int>(ProxySslMode::Automatic));  // what it chose last time
    }
    usesSystemProxy_ = on;
    proxyServer_.clear();
    proxyPort_ = url_.DefaultPort();
    Firewall().SetAutoDetect(on);
    const std::string found = on ? FindSystemProxy(url_.scheme) : "";
    if (found.empty()) {
        return;
    }
    std::string_view entry = found;
    proxyServer_ = TakeUntil(entry, ':');
    if (const int port = LeadingNumber(entry); port != 0) {
        proxyPort_ = port;
    }
    SetProxySSLMode(
        static_cast<int>(url_.IsHttps() ? ProxySslMode::Tunnel : ProxySslMode::Automatic));
}

HttpClient::Route HttpClient::ChooseRoute() {
    if (proxyServer_.empty() ||
        (usesSystemProxy_ && IsSystemProxyBypassed(url_.host, url_.port, url_.scheme)) ||
        IsProxyException(ProxyExceptionsList(), url_.host, url_.port, url_.scheme)) {
        return Route::Direct;
    }
    const bool tunnels = proxySslMode_ == ProxySslMode::Tunnel ||
                         (proxySslMode_ == ProxySslMode::Automatic && url_.IsHttps());
    return tunnels ? Route::Tunnel : Route::PlainProxy;
}

int HttpClient::PrepareRequest() {
    if (Logs(2)) {
        LogJoinedVerbose("URL: ", MaskUrlPassword(urlText_.View()));
    }
    StartTimeoutClock();
    if (IsSocketOpen()) {
        DrainEvents();  // the server may have closed it meanwhile
    }
    RETURN_IF_ERROR(CheckOperation());
    response_ = {};
    negotiatedVersion_ = httpVersion_;
    if (url_.host.empty()) {
        return ReportFailure(kHttpNoServer);
    }
    const Route route = ChooseRoute();
    if (route != Route::PlainProxy && !url_.IsHttp() && !url_.IsHttps()) {
        return ReportFailure(kHttpInvalidScheme,
                             {"Specified URLScheme (", url_.scheme, ") is invalid."});
    }
    RETURN_IF_ERROR(CheckRequest());
    RETURN_IF_ERROR(ApplyRoute(route));
    LogRequest(route);
    return CheckOperation();
}

int HttpClient::ApplyRoute(Route route) {
    const bool toProxy = route == Route::PlainProxy;
    const std::string host = toProxy ? proxyServer_ : url_.host;
    const int port = toProxy ? proxyPort_ : url_.port;
    const bool overruled =
        toProxy && (proxySslMode_ == ProxySslMode::Always || proxySslMode_ == ProxySslMode::Never);
    const bool secure = overruled ? proxySslMode_ == ProxySslMode::Always : url_.IsHttps();
    std::string description = host + ' ' + std::to_string(port) + (secure ? " TLS" : "") +
                              (httpVersion_ == "2.0" ? " h2" : "");
    if (route == Route::Tunnel) {
        description += DescribeProxy(proxyServer_, proxyPort_);
    }
    if (CanReuseConnection() && description == connectedRoute_) {
        return 0;
    }
    connectedRoute_ = std::move(description);
    CloseConnection();
    RETURN_IF_ERROR(CheckOperation());
    if (route == Route::Tunnel) {
        RETURN_IF_ERROR(SetUpTunnel());
    } else if (toProxy || ownsTunnel_) {
        ownsTunnel_ = false;
        SetFirewallType(static_cast<int>(FirewallType::None));
    }
    if (UsesProxy()) {
        Firewall().agent = userAgent_;
    }
    UseIPv6ForUrl(host.find(':') != host.npos);
    SetSslActive(secure);
    Observe(HttpStep::Resolving);
    RETURN_IF_ERROR(SetRemoteHost(host.c_str()));
    Observe(HttpStep::Resolved);
    return SetRemotePort(port);
}

int HttpClient::SetUpTunnel() {
    const FirewallType type = TunnelTypeOf(proxy_.scheme);
    if (type == FirewallType::None) {
        return ReportFailure(kUnknownProxyScheme);
    }
    ownsTunnel_ = true;
    SetFirewallType(static_cast<int>(type));
    SetFirewallPort(proxyPort_);
    RETURN_IF_ERROR(SetFirewallHost(proxyServer_.c_str()));
    RETURN_IF_ERROR(Firewall().SetUser(proxy_.user));
    return Firewall().SetPassword(proxy_.password.View());
}

void HttpClient::LogRequest(Route route) {
    LogJoinedVerbose("HTTP Method: ", Method());
    LogJoinedVerbose("HTTP Version: ", httpVersion_);
    if (!Logs(1)) {
        return;
    }
    std::string proxy;
    if (route != Route::Direct) {
        proxy = DescribeProxy(proxyServer_, proxyPort_);
        if (!proxy_.user.empty()) {
            proxy += DescribeAccount(proxy_.user, proxy_.password, proxy_.scheme);
        }
    }
    if (UsesProxy()) {
        const FirewallSettings& record = Firewall();
        proxy += DescribeProxy(record.GetHost(), record.port) +
                 DescribeAccount(record.User().View(), record.Password(), proxy_.scheme);
    }
    Log(1, {"Sending Request: ", Method(), " (HTTP ", httpVersion_, ") to ",
            MaskUrlPassword(urlText_.View()), proxy});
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
