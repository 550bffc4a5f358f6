/*
 * Asks the system's resolver and service databases and copies the answers into entries of its own.
 * The four look-ups choose a reentrant function and the key; two templates supply the buffer, make
 * the call and translate the result. The record that comes back points into that buffer, so the
 * copying has to be finished before the template returns. On failure the entry is left as it was.
 */
#include "platform/network/names.h"

#include <arpa/inet.h>
#include <netdb.h>

#include <cstring>

#include "platform/network/socket.h"

namespace platform {
namespace {

constexpr std::size_t kEntrySize = 65536;  // no answer of a name server is longer
constexpr std::uint32_t kNoData = 11004;

std::vector<std::string> Texts(char** list) {
    std::vector<std::string> texts;
    for (; *list != nullptr; ++list) {
        texts.emplace_back(*list);
    }
    return texts;
}

// `ask` is one of the reentrant functions, without its first arguments.
template <class Ask>
std::uint32_t AskForHost(Ask ask, HostEntry* entry) {
    std::vector<char> buffer(kEntrySize);
    hostent record{};
    hostent* found = nullptr;
    int error = 0;
    ask(&record, buffer.data(), buffer.size(), &found, &error);
    // HOST_NOT_FOUND is 1 and NO_DATA is 4, so they give 11001 and 11004; anything else, such as
    // an internal failure, counts as an unknown host.
    if (found == nullptr) {
        // The published numbers follow those of the resolver.
        return error >= HOST_NOT_FOUND && error <= NO_DATA ? 11000 + error : kHostNotFound;
    }
    *entry = {record.h_name, Texts(record.h_aliases), {}};
    for (char** bytes = record.h_addr_list; *bytes != nullptr; ++bytes) {
        Address& address = entry->addresses.emplace_back();
        // The family is set before Length() is asked how many bytes to copy.
        address.family = record.h_addrtype == AF_INET6 ? Family::IPv6 : Family::IPv4;
        std::memcpy(address.bytes.data(), *bytes, address.Length());
    }
    return 0;
}

template <class Ask, class Key>
std::uint32_t AskForService(Ask ask, Key key, const std::string& protocol, ServiceEntry* entry) {
    std::vector<char> buffer(kEntrySize);
    servent record{};
    servent* found = nullptr;
    // A null protocol accepts any. The port comes back in network byte order: on a little-endian
    // machine 80 arrives as 20480, and ntohs below restores it.
    ask(key, protocol.empty() ? nullptr : protocol.c_str(), &record, buffer.data(), buffer.size(),
        &found);
    if (found == nullptr) {
        return kNoData;
    }
    *entry = {record.s_name, Texts(record.s_aliases),
              ntohs(static_cast<std::uint16_t>(record.s_port))};
    return 0;
}

}  // namespace

std::uint32_t LookUpName(const std::string& name, HostEntry* entry) {
    return AskForHost([&](auto... rest) { gethostbyname2_r(name.c_str(), AF_INET, rest...); },
                      entry);
}

std::uint32_t LookUpAddress(const Address& address, HostEntry* entry) {
    const int family = address.family == Family::IPv6 ? AF_INET6 : AF_INET;
    const auto length = static_cast<socklen_t>(address.Length());
    return AskForHost(
        [&](auto... rest) { gethostbyaddr_r(address.bytes.data(), length, family, rest...); },
        entry);
}

std::uint32_t LookUpService(const std::string& name, const std::string& protocol,
                            ServiceEntry* entry) {
    return AskForService(getservbyname_r, name.c_str(), protocol, entry);
}

std::uint32_t LookUpPort(int port, const std::string& protocol, ServiceEntry* entry) {
    return AskForService(getservbyport_r, htons(static_cast<std::uint16_t>(port)), protocol, entry);
}

}  // namespace platform
