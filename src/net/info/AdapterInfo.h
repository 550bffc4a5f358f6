// A network adapter in words. Lists have blanks between their entries. The system tells nothing of
// leases or WINS.
#pragma once

#include <string>

#include "platform/network/adapters.h"

struct AdapterInfo {
    std::string name, type, status, macAddress;
    // The first address of each kind, and the state of the search for its duplicates.
    std::string address, mask, dadState;
    std::string ipv6Address, ipv6DadState;
    int ipv6PrefixBits = 0;
    std::string linkLocalAddress;
    std::string otherAddresses, otherDadStates;
    std::string gateways, dnsServers;
};

// All but the DNS servers, which belong to the machine.
AdapterInfo DescribeAdapter(const platform::Adapter& adapter);

// "02-00-5E-10-00-01"
std::string MacAddressText(const platform::MacAddress& mac);

inline void AddToList(std::string& list, const std::string& entry) {
    list += list.empty() ? entry : " " + entry;
}
