// The logins of the tunnels that answer a challenge. Each has a state of its own, so that nothing
// of it mixes with the socket's login at the server.
#pragma once

#include "auth/AuthTokenProvider.h"
#include "auth/DigestAuthState.h"
#include "net/proxy/ProxyAuthenticator.h"

// NTLM and Negotiate. The socket must outlive it.
class TokenAuthenticator final : public ProxyAuthenticator {
public:
    TokenAuthenticator(TcpSocket& socket, const char* scheme, std::string target);

    std::string_view Scheme() const override { return scheme_; }
    int Respond(std::string_view challenge, Answer& answer) override;

private:
    const std::string_view scheme_;
    const std::string target_;
    const std::string user_;
    const SecretString password_;
    AuthTokenProvider provider_;
};

class DigestAuthenticator final : public ProxyAuthenticator {
public:
    DigestAuthenticator(TcpSocket& socket, const std::string& authority);

    std::string_view Scheme() const override { return "Digest"; }
    int Respond(std::string_view challenge, Answer& answer) override;

private:
    const std::string user_;
    const SecretString password_;
    DigestAuthState digest_;
};
