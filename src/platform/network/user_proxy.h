// The proxies that the user has chosen for all programs, which here means in the environment.
#pragma once

#include <string>

namespace platform {

struct UserProxy {
    // "http=host:port;https=host:port;socks=host:port", each only if there is one.
    std::string servers;
    // Hosts that are reached directly, separated by ";". "*" stands for any run of characters.
    std::string exceptions;
};

// From http_proxy, https_proxy, all_proxy (if that is a SOCKS proxy) and no_proxy, or the same in
// upper case; but never from HTTP_PROXY, which a peer's header sets under CGI. A user and a
// password in them are not taken.
UserProxy ReadUserProxy();

}  // namespace platform
