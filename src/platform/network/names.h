// What the system's databases know about hosts and services, beyond the addresses of address.h.
// Look-ups block. Results are the numbers of socket.h.
#pragma once

#include <string>
#include <vector>

#include "platform/network/address.h"

namespace platform {

struct HostEntry {
    std::string name;  // the official one
    std::vector<std::string> aliases;
    std::vector<Address> addresses;
};
std::uint32_t LookUpName(const std::string& name, HostEntry* entry);  // with its IPv4 addresses
std::uint32_t LookUpAddress(const Address& address, HostEntry* entry);

struct ServiceEntry {
    std::string name;
    std::vector<std::string> aliases;
    int port = 0;
};
// The protocol is "tcp", "udp", or empty for any.
std::uint32_t LookUpService(const std::string& name, const std::string& protocol,
                            ServiceEntry* entry);
std::uint32_t LookUpPort(int port, const std::string& protocol, ServiceEntry* entry);

}  // namespace platform
