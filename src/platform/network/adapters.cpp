#include "platform/network/adapters.h"

#include <net/if.h>
#include <net/if_arp.h>
#include <netpacket/packet.h>
#include <sys/socket.h>

#include <linux/rtnetlink.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fstream>
#include <map>
#include <sstream>

#include "platform/files/NativePath.h"
#include "platform/network/socket.h"

namespace platform {
namespace {

constexpr std::uint32_t kHostUnreachable = 10065;

// One row of a table of the kernel: a fixed head, and attributes by their type.
template <class Head>
struct Row {
    Head head;
    std::map<int, std::string> attributes;

    template <class Value>
    Value Get(int type) {
        Value value{};
        const std::string& bytes = attributes[type];
        std::memcpy(&value, bytes.data(), std::min(bytes.size(), sizeof value));
        return value;
    }
    Address GetAddress(int type) {
        return {.family = attributes[type].size() == 16 ? Family::IPv6 : Family::IPv4,
                .bytes = Get<decltype(Address::bytes)>(type)};
    }
};

template <class Head>
Row<Head> ReadRow(const nlmsghdr* message) {
    Row<Head> row{};
    std::memcpy(&row.head, NLMSG_DATA(message), sizeof(Head));
    int left = static_cast<int>(NLMSG_PAYLOAD(message, sizeof(Head)));
    const char* first = reinterpret_cast<const char*>(message) + NLMSG_SPACE(sizeof(Head));
    for (auto* at = reinterpret_cast<const rtattr*>(first); RTA_OK(at, left);
         at = RTA_NEXT(at, left)) {
        row.attributes[at->rta_type].assign(static_cast<const char*>(RTA_DATA(at)),
                                            RTA_PAYLOAD(at));
    }
    return row;
}

// Calls `each` with every row of the table that the request asks for.
template <class Head, class Each>
std::uint32_t ReadTable(std::uint16_t requestType, Each each) {
    const Descriptor link(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE));
    const struct {
        nlmsghdr header;
        Head head;
    } request{{sizeof request, requestType, NLM_F_REQUEST | NLM_F_DUMP, 1, 0}, {}};
    if (link.Get() < 0 || send(link.Get(), &request, sizeof request, 0) < 0) {
        return SocketErrorOf(errno);
    }
    std::vector<nlmsghdr> buffer(65536 / sizeof(nlmsghdr));
    for (;;) {
        ssize_t left = recv(link.Get(), buffer.data(), buffer.size() * sizeof(nlmsghdr), 0);
        if (left < 0 && errno != EINTR) {
            return SocketErrorOf(errno);
        }
        for (nlmsghdr* at = buffer.data(); NLMSG_OK(at, left); at = NLMSG_NEXT(at, left)) {
            if (at->nlmsg_type == NLMSG_DONE || at->nlmsg_type == NLMSG_ERROR) {
                return at->nlmsg_type == NLMSG_DONE ? 0 : kSocketInvalidArgument;
            }
            each(ReadRow<Head>(at));
        }
    }
}

int TypeOf(int hardware) {
    static constexpr std::pair<int, int> kTypes[] = {
        {ARPHRD_ETHER, 6},     {ARPHRD_IEEE802_TR, 9}, {ARPHRD_FDDI, 15},  {ARPHRD_PPP, 23},
        {ARPHRD_LOOPBACK, 24}, {ARPHRD_SLIP, 28},      {ARPHRD_ATM, 37},   {ARPHRD_IEEE80211, 71},
        {ARPHRD_TUNNEL, 131},  {ARPHRD_SIT, 131},      {ARPHRD_NONE, 131}, {ARPHRD_IEEE1394, 144}};
    const auto* row = std::ranges::find(kTypes, hardware, &std::pair<int, int>::first);
    return row == std::end(kTypes) ? 1 : row->second;
}

int StatusOf(std::uint8_t state, unsigned flags) {
    static constexpr int kStatuses[] = {4, 6, 2, 7, 3, 5, 1};  // in the order of IF_OPER_...
    // Drivers without a state of their own, that of the loopback for one, only set the flag.
    return (flags & IFF_RUNNING) != 0 ? 1 : state < std::size(kStatuses) ? kStatuses[state] : 4;
}

AddressState StateOf(unsigned flags) {
    if ((flags & IFA_F_DADFAILED) != 0) {
        return AddressState::Duplicate;
    }
    if ((flags & IFA_F_TENTATIVE) != 0) {
        return AddressState::Tentative;
    }
    return (flags & IFA_F_DEPRECATED) != 0 ? AddressState::Deprecated : AddressState::Preferred;
}

}  // namespace

const Adapter* FindOwner(const std::vector<Adapter>& adapters, const Address& address) {
    for (const Adapter& adapter : adapters) {
        for (const AdapterAddress& own : adapter.addresses) {
            if (own.address.IsSameHost(address)) {
                return &adapter;
            }
        }
    }
    return nullptr;
}

std::uint32_t ListAdapters(std::vector<Adapter>* adapters) {
    std::map<int, Adapter> byIndex;
    const auto addLink = [&](Row<ifinfomsg> row) {
        Adapter& adapter = byIndex[row.head.ifi_index];
        adapter.index = row.head.ifi_index;
        adapter.name = row.attributes[IFLA_IFNAME].c_str();
        adapter.type = TypeOf(row.head.ifi_type);
        adapter.status = StatusOf(row.Get<std::uint8_t>(IFLA_OPERSTATE), row.head.ifi_flags);
        adapter.mac = row.Get<MacAddress>(IFLA_ADDRESS);
    };
    const auto addAddress = [&](Row<ifaddrmsg> row) {
        // On a link between two points IFA_ADDRESS is the other end.
        Address address =
            row.GetAddress(row.attributes.contains(IFA_LOCAL) ? IFA_LOCAL : IFA_ADDRESS);
        if (address.family == Family::IPv6 && row.head.ifa_scope == RT_SCOPE_LINK) {
            address.scope = row.head.ifa_index;
        }
        byIndex[static_cast<int>(row.head.ifa_index)].addresses.push_back(
            {address, row.head.ifa_prefixlen, StateOf(row.head.ifa_flags)});
    };
    const auto addGateway = [&](Row<rtmsg> row) {
        if (row.head.rtm_dst_len == 0 && row.attributes.contains(RTA_GATEWAY)) {
            byIndex[row.Get<int>(RTA_OIF)].gateways.push_back(row.GetAddress(RTA_GATEWAY));
        }
    };
    std::uint32_t error = ReadTable<ifinfomsg>(RTM_GETLINK, addLink);
    error = error != 0 ? error : ReadTable<ifaddrmsg>(RTM_GETADDR, addAddress);
    error = error != 0 ? error : ReadTable<rtmsg>(RTM_GETROUTE, addGateway);
    adapters->clear();
    for (auto& [index, adapter] : byIndex) {
        if (adapter.index != 0) {  // else it came between two of the tables
            adapters->push_back(std::move(adapter));
        }
    }
    return error;
}

std::uint32_t FindRoute(const Address& destination, Adapter* adapter, Address* source) {
    // Connecting a datagram socket chooses the route and sends nothing.
    Socket probe;
    std::vector<Adapter> adapters;
    std::uint32_t error = probe.Open(destination.family, SocketType::Datagram);
    error = error != 0 ? error : probe.SetBroadcast(true);
    error = error != 0 ? error : probe.Connect(destination);
    error = error != 0 ? error : probe.LocalAddress(source);
    error = error != 0 ? error : ListAdapters(&adapters);
    const Adapter* owner = FindOwner(adapters, *source);
    if (error != 0 || owner == nullptr) {
        return error != 0 ? error : kHostUnreachable;
    }
    *adapter = *owner;
    return 0;
}

std::uint32_t FindNeighbour(const Address& address, int adapterIndex, MacAddress* mac) {
    std::vector<Adapter> adapters;
    if (const std::uint32_t error = ListAdapters(&adapters); error != 0) {
        return error;
    }
    if (const Adapter* owner = FindOwner(adapters, address)) {
        *mac = owner->mac;
        return 0;
    }
    bool found = false;
    const std::uint32_t error = ReadTable<ndmsg>(RTM_GETNEIGH, [&](Row<ndmsg> row) {
        if ((adapterIndex == 0 || row.head.ndm_ifindex == adapterIndex) &&
            row.attributes.contains(NDA_LLADDR) && row.GetAddress(NDA_DST).IsSameHost(address)) {
            *mac = row.Get<MacAddress>(NDA_LLADDR);
            found = true;
        }
    });
    return error != 0 || found ? error : kHostUnreachable;
}

std::uint32_t SendFrame(int adapterIndex, std::string_view frame) {
    const Descriptor link(socket(AF_PACKET, SOCK_RAW | SOCK_CLOEXEC, 0));
    sockaddr_ll to{};
    to.sll_family = AF_PACKET;
    to.sll_ifindex = adapterIndex;
    const bool sent = link.Get() >= 0 && sendto(link.Get(), frame.data(), frame.size(), 0,
                                                reinterpret_cast<sockaddr*>(&to), sizeof to) >= 0;
    return sent ? 0 : SocketErrorOf(errno);
}

ResolverSettings ReadResolverSettings() {
    ResolverSettings settings;
    std::ifstream file("/etc/resolv.conf");
    for (std::string line; std::getline(file, line);) {
        std::string key, value;
        std::istringstream(line) >> key >> value;
        if (key == "nameserver") {
            settings.servers.push_back(value);
        } else if (key == "domain" || key == "search") {
            settings.domain = value;
        }
    }
    return settings;
}

}  // namespace platform
