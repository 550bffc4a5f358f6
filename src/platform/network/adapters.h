// The network adapters of this machine, their neighbours, and whole frames sent through them.
// Results are the numbers of socket.h.
#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "platform/network/address.h"

namespace platform {

using MacAddress = std::array<std::uint8_t, 6>;

// Whether an address may be used: the outcome of the search for duplicates (RFC 4862).
enum class AddressState { Invalid, Tentative, Duplicate, Deprecated, Preferred };

struct AdapterAddress {
    Address address;
    int prefixBits = 0;
    AddressState state = AddressState::Preferred;
};

struct Adapter {
    int index = 0;
    std::string name;
    int type = 1;    // ifType of RFC 2863: 6 is Ethernet, 24 the loopback
    int status = 4;  // its ifOperStatus: 1 is up
    MacAddress mac{};
    std::vector<AdapterAddress> addresses;
    std::vector<Address> gateways;  // of its default routes
};
std::uint32_t ListAdapters(std::vector<Adapter>* adapters);
// The one that has this address; null when none has.
const Adapter* FindOwner(const std::vector<Adapter>& adapters, const Address& address);

// The adapter through which the system sends to the address, and its own address there.
std::uint32_t FindRoute(const Address& destination, Adapter* adapter, Address* source);

// The hardware address of one of our own addresses, or of a neighbour that the system has met;
// `adapterIndex` 0 looks on all adapters.
std::uint32_t FindNeighbour(const Address& address, int adapterIndex, MacAddress* mac);

// Sends an Ethernet frame as it is; 10013 without the right to do so.
std::uint32_t SendFrame(int adapterIndex, std::string_view frame);

struct ResolverSettings {
    std::string domain;
    std::vector<std::string> servers;
};
ResolverSettings ReadResolverSettings();

}  // namespace platform
