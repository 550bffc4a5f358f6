#include "net/proxy/FirewallSettings.h"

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
    return static_cast<int>(platform::Resolve(host_, platform::Family::IPv4, &address_));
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
}

void FirewallSettings::Bypass() {
    type_ = FirewallType::None;
    host_.clear();
    address_ = {};
}
