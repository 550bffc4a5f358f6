// A tunnel through an HTTP proxy (CONNECT). With Basic there is one request; the other logins may
// answer one challenge, on the same connection.
#pragma once

#include "net/proxy/FirewallSettings.h"
#include "net/proxy/ProxyAuthenticator.h"
#include "net/proxy/ProxyHandshake.h"
#include "net/proxy/TunnelReplyReader.h"

// "host:port", with an IPv6 address in brackets.
std::string TunnelAuthority(std::string_view host, int port);

class TunnelHandshake final : public ProxyHandshake {
public:
    TunnelHandshake(FirewallType type, std::string authority, std::string agent,
                    std::unique_ptr<ProxyAuthenticator> authenticator);

    void Start(ProxyStep& step) override { SendRequest("", step); }
    void Receive(std::string_view bytes, ProxyStep& step) override;

private:
    void SendRequest(std::string_view challenge, ProxyStep& step);
    void CheckStatus(std::string_view unread, ProxyStep& step);
    void AnswerChallenge(ProxyStep& step);
    void FailLogin(ProxyStep& step);

    const FirewallType type_;
    const std::string authority_;
    std::string agent_;
    const std::unique_ptr<ProxyAuthenticator> authenticator_;
    TunnelReplyReader reply_;
    bool answered_ = false;
    std::string challenge_;
};
