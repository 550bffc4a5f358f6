// Where data connections go: the replies to PASV and EPSV, the arguments of PORT and EPRT (RFC 959,
// RFC 2428), and the list of ports to listen on.
#pragma once

#include <string>
#include <string_view>

struct PassiveAddress {
    std::string host;  // a numeric address; empty when an EPSV reply names none
    int port = 0;
    // Of PASV: an address that means another machine to the client than to the server.
    bool isLocal = false;
};
// False for a reply that has another shape, or no port from 1 to 65535.
bool ReadPasvReply(std::string_view line, PassiveAddress& address);
bool ReadEpsvReply(std::string_view line, PassiveAddress& address);

std::string PortArgument(std::string host, int port);
std::string EprtArgument(std::string_view host, bool isIpv6, int port);

// The port that follows `last` in a list such as "5000-5010,6000", which starts again after its
// end. 0 when it holds none.
int NextPortOfRange(std::string_view list, int last);
