// One way of logging in at an HTTP proxy: a challenge in, a Proxy-Authorization value out.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "runtime/SecretString.h"

class ProxyAuthenticator {
public:
    struct Answer {
        SecretString value;     // with the scheme in front; empty for a request without the header
        std::string trace;      // for the log, with its tokens masked
        std::string errorText;  // after a failure
    };

    virtual ~ProxyAuthenticator() = default;

    // Only the Proxy-Authenticate headers of this scheme are its challenges.
    virtual std::string_view Scheme() const = 0;
    // The challenge is what follows the scheme's name; it is empty for the first request.
    [[nodiscard]] virtual int Respond(std::string_view challenge, Answer& answer) = 0;
};

class TcpSocket;

// The login of the socket's FirewallType, with its user and password, for a tunnel to the authority
// ("host:port"); null for a type that is no tunnel.
std::unique_ptr<ProxyAuthenticator> CreateProxyAuthenticator(TcpSocket& socket,
                                                             const std::string& authority);
