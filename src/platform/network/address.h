// Internet addresses, and the look-up of names. Results are the numbers of socket.h.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

enum class Family : std::uint8_t { IPv4, IPv6 };

struct Address {
    Family family = Family::IPv4;
    std::uint16_t port = 0;
    std::uint32_t scope = 0;               // the interface of a link-local IPv6 address
    std::array<std::uint8_t, 16> bytes{};  // in network order; IPv4 uses the first four

    std::size_t Length() const { return family == Family::IPv6 ? 16 : 4; }
    // 0.0.0.0 or ::, which stands for "any" and for "none".
    bool IsUnspecified() const { return bytes == decltype(bytes){}; }
    bool IsSameHost(const Address& other) const {
        return family == other.family && bytes == other.bytes;
    }
};

// The addresses of a name or a numeric text, at least one; the empty text is the unspecified
// address. "%" and a number behind an IPv6 text give the scope. A name blocks for as long as the
// system's resolver takes.
std::uint32_t ResolveAll(std::string_view text, Family family, std::vector<Address>* addresses);
// The first of them; the unspecified address after a failure.
std::uint32_t Resolve(std::string_view text, Family family, Address* address);

// The numeric text, without the port.
std::string AddressText(const Address& address);

std::uint32_t HostName(std::string* name);

}  // namespace platform
