#include "platform/network/address.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "platform/network/NativeAddress.h"
#include "platform/network/socket.h"

namespace platform {
namespace {

std::uint32_t FromResolverError(int error) {
    switch (error) {
        case EAI_AGAIN:
            return 11002;
        case EAI_FAIL:
            return 11003;
        case EAI_NODATA:
            return 11004;
        case EAI_MEMORY:
            return kNoBufferSpace;
        case EAI_SYSTEM:
            return errno == 0 ? kHostNotFound : SocketErrorOf(errno);
        default:
            return kHostNotFound;
    }
}

}  // namespace

NativeAddress::NativeAddress(const Address& address) {
    if (address.family == Family::IPv6) {
        sockaddr_in6 native{};
        native.sin6_family = AF_INET6;
        native.sin6_port = htons(address.port);
        native.sin6_scope_id = address.scope;
        std::memcpy(&native.sin6_addr, address.bytes.data(), sizeof native.sin6_addr);
        std::memcpy(&storage, &native, length = sizeof native);
    } else {
        sockaddr_in native{};
        native.sin_family = AF_INET;
        native.sin_port = htons(address.port);
        std::memcpy(&native.sin_addr, address.bytes.data(), sizeof native.sin_addr);
        std::memcpy(&storage, &native, length = sizeof native);
    }
}

Address FromNative(const sockaddr* native) {
    Address address;
    if (native->sa_family == AF_INET6) {
        sockaddr_in6 copy;
        std::memcpy(&copy, native, sizeof copy);
        address.family = Family::IPv6;
        address.port = ntohs(copy.sin6_port);
        address.scope = copy.sin6_scope_id;
        std::memcpy(address.bytes.data(), &copy.sin6_addr, sizeof copy.sin6_addr);
    } else {
        sockaddr_in copy;
        std::memcpy(&copy, native, sizeof copy);
        address.port = ntohs(copy.sin_port);
        std::memcpy(address.bytes.data(), &copy.sin_addr, sizeof copy.sin_addr);
    }
    return address;
}

std::uint32_t ResolveAll(std::string_view text, Family family, std::vector<Address>* addresses) {
    addresses->clear();
    if (text.empty()) {
        addresses->push_back({.family = family});
        return 0;
    }
    std::string name(text);
    std::uint32_t scope = 0;
    if (const auto percent = name.find('%'); family == Family::IPv6 && percent != name.npos) {
        scope = static_cast<std::uint32_t>(std::strtoul(name.c_str() + percent + 1, nullptr, 10));
        if (scope != 0) {  // else it is the name of an interface, which the resolver reads
            name.resize(percent);
        }
    }
    addrinfo hints{};
    hints.ai_family = family == Family::IPv6 ? AF_INET6 : AF_INET;
    hints.ai_socktype = SOCK_STREAM;
    addrinfo* list = nullptr;
    if (const int error = getaddrinfo(name.c_str(), nullptr, &hints, &list); error != 0) {
        return FromResolverError(error);
    }
    const std::unique_ptr<addrinfo, void (*)(addrinfo*)> owner(list, freeaddrinfo);
    for (const addrinfo* entry = list; entry != nullptr; entry = entry->ai_next) {
        addresses->push_back(FromNative(entry->ai_addr));
        if (scope != 0) {
            addresses->back().scope = scope;
        }
    }
    return 0;
}

std::uint32_t Resolve(std::string_view text, Family family, Address* address) {
    std::vector<Address> addresses;
    const std::uint32_t error = ResolveAll(text, family, &addresses);
    *address = error == 0 ? addresses.front() : Address{.family = family};
    return error;
}

std::string AddressText(const Address& address) {
    char text[INET6_ADDRSTRLEN] = "";
    inet_ntop(address.family == Family::IPv6 ? AF_INET6 : AF_INET, address.bytes.data(), text,
              sizeof text);
    return address.scope == 0 ? text : text + ("%" + std::to_string(address.scope));
}

std::uint32_t HostName(std::string* name) {
    char text[256] = "";
    const bool found = gethostname(text, sizeof text - 1) == 0;
    const std::uint32_t error = found ? 0 : SocketErrorOf(errno);
    *name = text;
    return error;
}

}  // namespace platform
