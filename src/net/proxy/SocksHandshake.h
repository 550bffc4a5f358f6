// SOCKS 4, 4A and 5 (RFC 1928, with the passwords of RFC 1929).
#pragma once

#include "net/proxy/ProxyHandshake.h"
#include "platform/network/address.h"

// A name of up to 255 bytes for the proxy to resolve, or else an IPv4 address. With neither, the
// handshake fails at its start.
struct SocksTarget {
    std::string name{};
    platform::Address address{};
    std::uint16_t port = 0;
};

// Collects replies, whose lengths follow from their first bytes.
class SocksHandshake : public ProxyHandshake {
public:
    void Start(ProxyStep& step) final;
    void Receive(std::string_view bytes, ProxyStep& step) final;

protected:
    explicit SocksHandshake(SocksTarget target) : target_(std::move(target)) {}

    virtual void SendFirstRequest(ProxyStep& step) = 0;
    // As far as its start tells.
    virtual std::size_t ReplyLength(std::string_view start) const = 0;
    virtual void OnReply(std::string_view reply, ProxyStep& step) = 0;

    const SocksTarget target_;

private:
    std::string reply_;
};

class Socks4Handshake final : public SocksHandshake {
public:
    Socks4Handshake(SocksTarget target, std::string_view user)
        : SocksHandshake(std::move(target)), user_(user) {}

private:
    void SendFirstRequest(ProxyStep& step) override;
    std::size_t ReplyLength(std::string_view /*start*/) const override { return 8; }
    void OnReply(std::string_view reply, ProxyStep& step) override;

    const std::string user_;
};

class Socks5Handshake final : public SocksHandshake {
public:
    // User and password have up to 255 bytes each.
    Socks5Handshake(SocksTarget target, std::string_view user, std::string_view password)
        : SocksHandshake(std::move(target)), user_(user), password_(password) {}

private:
    enum class Awaited : std::uint8_t { Method, Login, Connection };

    void SendFirstRequest(ProxyStep& step) override;
    std::size_t ReplyLength(std::string_view start) const override;
    void OnReply(std::string_view reply, ProxyStep& step) override;
    void OnMethod(char method, ProxyStep& step);
    void SendConnect(ProxyStep& step);

    const std::string user_;
    const SecretString password_;
    Awaited awaited_ = Awaited::Method;
};
