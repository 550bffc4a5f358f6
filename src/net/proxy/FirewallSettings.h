// The proxy ("firewall") that a connection goes through. A socket makes the record when it is
// first asked for. A proxy is always reached over IPv4.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/network/address.h"
#include "runtime/CopiedSecret.h"

// Other values are stored as well; a connect with one fails.
enum class FirewallType : std::uint8_t {
    None = 0,
    Tunnel = 1,
    Socks4 = 2,
    Socks5 = 3,
    NtlmTunnel = 4,
    NegotiateTunnel = 5,
    DigestTunnel = 6,
    Socks4A = 10,
};

class FirewallSettings {
public:
    int port = 0;
    std::string agent;  // the User-Agent of tunnel requests; none when empty

    FirewallType GetFirewallType() const { return type_; }
    // Keeps the low byte. Without a port, the type's usual one is set; no proxy has the port 0.
    void SetFirewallType(int type);

    // Resolves at once; a socket error when that fails, and the address is then unspecified.
    [[nodiscard]] int SetHost(std::string_view text);
    // The dotted address; empty when there is none.
    std::string GetHost() const;
    const std::string& HostAsSet() const { return host_; }
    // The name may lead elsewhere by now, so it is looked up again.
    const platform::Address& AddressForConnect();

    // Both keep the first 255 bytes.
    [[nodiscard]] int SetUser(std::string_view text);
    [[nodiscard]] int SetPassword(std::string_view text);
    const ByteString& User() const { return user_; }
    const ByteString& Password() const { return password_; }

    // Clears host and port. On, it then takes the user's proxy for HTTPS, or else that for SOCKS.
    void SetAutoDetect(bool on);
    bool GetAutoDetect() const { return autoDetect_; }
    // The same proxy, but without the user's exceptions: for connections that go with another one,
    // which has reached it at this address.
    FirewallSettings ForEveryHost(std::string_view address) const {
        FirewallSettings same = *this;
        same.autoDetect_ = false;
        (void)same.SetHost(address);
        return same;
    }

private:
    int LookUpHost();
    bool TakeUserProxy(const std::string& servers, std::string_view key, FirewallType type);

    FirewallType type_ = FirewallType::None;
    bool autoDetect_ = false;
    std::string host_;
    platform::Address address_;
    std::uint64_t resolvedAt_ = 0;
    CopiedSecret user_;
    CopiedSecret password_;
};
