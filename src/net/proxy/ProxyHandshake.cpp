#include "net/proxy/ProxyHandshake.h"

#include <algorithm>

#include "net/proxy/ProxyExceptions.h"
#include "net/proxy/SocksHandshake.h"
#include "net/proxy/TunnelHandshake.h"
#include "net/tcp/TcpSocket.h"

namespace {

constexpr Failure kUnfitHost{102, "The RemoteHost is invalid for a firewall request."};
constexpr Failure kUnknownType{kProxyFailed, "The FirewallType is not supported."};

constexpr std::size_t kLongestHost = 255;
constexpr std::size_t kLongestSocks4Request = 500;

// The name goes into the request as it is, where a line end would begin a header of its own.
bool FitsRequest(std::string_view host, const FirewallSettings& proxy) {
    const auto isBlankOrControl = [](unsigned char c) { return c <= ' ' || c == 0x7F; };
    const std::size_t socks4Length = 10 + proxy.User().View().size() + host.size();
    return !host.empty() && host.size() <= kLongestHost &&
           std::ranges::none_of(host, isBlankOrControl) &&
           (proxy.GetFirewallType() != FirewallType::Socks4A ||
            socks4Length <= kLongestSocks4Request);
}

SocksTarget MakeSocksTarget(const TcpSocket& socket, bool proxyResolves) {
    SocksTarget target{.port = static_cast<std::uint16_t>(socket.GetRemotePort())};
    if (proxyResolves) {
        target.name = socket.RemoteHostName();
    } else {
        platform::Resolve(socket.RemoteHostName(), platform::Family::IPv4, &target.address);
    }
    return target;
}

std::unique_ptr<ProxyHandshake> MakeHandshake(TcpSocket& socket, const FirewallSettings& proxy) {
    const FirewallType type = proxy.GetFirewallType();
    if (type == FirewallType::Socks4 || type == FirewallType::Socks4A) {
        return std::make_unique<Socks4Handshake>(
            MakeSocksTarget(socket, type == FirewallType::Socks4A), proxy.User().View());
    }
    if (type == FirewallType::Socks5) {
        return std::make_unique<Socks5Handshake>(
            MakeSocksTarget(socket, socket.RemoteHostAsSet().starts_with('*')), proxy.User().View(),
            proxy.Password().View());
    }
    const std::string authority = TunnelAuthority(socket.RemoteHostName(), socket.GetRemotePort());
    std::unique_ptr<ProxyAuthenticator> authenticator = CreateProxyAuthenticator(socket, authority);
    if (authenticator == nullptr) {
        return nullptr;
    }
    return std::make_unique<TunnelHandshake>(type, authority, proxy.agent,
                                             std::move(authenticator));
}

void AddToRequest(ProxyStep& step, std::string_view bytes) {
    constexpr int kUsualLength = 2048;  // growing would leave a copy of the password behind
    if (step.request.Reserve(kUsualLength) != 0 || step.request.Append(bytes) != 0) {
        step.Fail(kOutOfMemory.text);
    }
}

}  // namespace

void ProxyStep::Send(std::string_view bytes) {
    AddToRequest(*this, bytes);
    maskedRequest += bytes;
}

void ProxyStep::SendSecret(std::string_view bytes) {
    AddToRequest(*this, bytes);
    maskedRequest.append(bytes.size(), 'x');
}

void ProxyStep::Fail(std::string_view text, std::string_view textOfEvent) {
    if (outcome != Outcome::Failed) {
        outcome = Outcome::Failed;
        errorText = text;
        eventText = textOfEvent;
    }
}

bool IsProxyBypassed(TcpSocket& socket) {
    const std::string_view host = socket.RemoteHostName();
    const int port = socket.GetRemotePort();
    return (socket.ConnectionProxy().GetAutoDetect() && IsSystemProxyBypassed(host, port)) ||
           IsProxyException(socket.ChosenProxyExceptions(), host, port, {}, socket.GetCodePage());
}

int CreateProxyHandshake(TcpSocket& socket, std::unique_ptr<ProxyHandshake>& handshake) {
    if (!FitsRequest(socket.RemoteHostName(), socket.ConnectionProxy())) {
        return socket.ReportFailure(kUnfitHost);
    }
    handshake = MakeHandshake(socket, socket.ConnectionProxy());
    return handshake == nullptr ? socket.ReportFailure(kUnknownType) : 0;
}
