#include "net/proxy/FirewallSettings.h"

#include "platform/network/user_proxy.h"
#include "platform/system.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::size_t kLongestCredential = 255;

int UsualPort(FirewallType type) {
    switch (type) {
        case FirewallType::Tunnel:
        case FirewallType::NtlmTunnel:
        case FirewallType::NegotiateTunnel:
        case FirewallType::DigestTunnel:
            return 80;
        case FirewallType::Socks4:
        case FirewallType::Socks4A:
        case FirewallType::Socks5:
            return 1080;
        default:
            return 0;
    }
}

}  // namespace

void FirewallSettings::SetFirewallType(int type) {
    type_ = static_cast<FirewallType>(type & 0xFF);
    if (port == 0 || UsualPort(type_) == 0) {
        port = UsualPort(type_);
    }
}

int FirewallSettings::SetHost(std::string_view text) {
    host_ = text;
    return LookUpHost();
}

int FirewallSettings::LookUpHost() {
    const std::uint32_t error = platform::Resolve(host_, platform::Family::IPv4, &address_);
    resolvedAt_ = error == 0 ? platform::Ticks() : 0;
    return static_cast<int>(error);
}

const platform::Address& FirewallSettings::AddressForConnect() {
    constexpr std::uint64_t kFreshMillis = 1000;
    if (resolvedAt_ == 0 || platform::Ticks() - resolvedAt_ >= kFreshMillis) {
        (void)LookUpHost();  // a failure leaves no address
    }
    return address_;
}

std::string FirewallSettings::GetHost() const {
    return address_.IsUnspecified() ? std::string() : platform::AddressText(address_);
}

int FirewallSettings::SetUser(std::string_view text) {
    return user_.Assign(text.substr(0, kLongestCredential));
}

int FirewallSettings::SetPassword(std::string_view text) {
    return password_.Replace(text.substr(0, kLongestCredential));
}

void FirewallSettings::SetAutoDetect(bool on) {
    autoDetect_ = on;
    host_.clear();
    address_ = {};
    port = 0;
    if (on) {
        const std::string servers = platform::ReadUserProxy().servers;
        if (!TakeUserProxy(servers, "https=", FirewallType::Tunnel)) {
            TakeUserProxy(servers, "socks=", FirewallType::Socks5);
        }
    }
}

bool FirewallSettings::TakeUserProxy(const std::string& servers, std::string_view key,
                                     FirewallType type) {
    const std::size_t start = servers.find(key);
    if (start == servers.npos) {
        return false;
    }
    const std::size_t host = start + key.size(), colon = servers.find(':', host);
    type_ = type;
    // A name that cannot be resolved fails the connect, which must not go past the proxy.
    (void)SetHost(servers.substr(host, colon - host));
    port = StrToInt(servers.c_str() + colon + 1);
    return true;
}
