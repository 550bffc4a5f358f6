#include "net/server/ClientFilter.h"

#include <algorithm>
#include <array>
#include <string>
#include <vector>

#include "runtime/text/TextHelpers.h"

namespace {

bool IsHostName(std::string_view entry) {
    return entry.find(':') == entry.npos &&
           std::ranges::any_of(entry, [](char c) { return IsAsciiLetter(c) || c == '-'; });
}

// A listener for both families sees an IPv4 client as ::ffff:10.0.0.5.
platform::Address WithoutMapping(const platform::Address& client) {
    constexpr std::array<std::uint8_t, 12> kPrefix = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};
    if (client.family == platform::Family::IPv4 ||
        !std::equal(kPrefix.begin(), kPrefix.end(), client.bytes.begin())) {
        return client;
    }
    platform::Address address;
    std::copy(client.bytes.begin() + kPrefix.size(), client.bytes.end(), address.bytes.begin());
    return address;
}

bool HasAddress(std::string_view name, const platform::Address& client) {
    std::vector<platform::Address> addresses;
    return platform::ResolveAll(name, client.family, &addresses) == 0 &&
           std::ranges::any_of(addresses, [&](const auto& one) { return one.IsSameHost(client); });
}

}  // namespace

bool IsClientAllowed(std::string_view allowedClients, const platform::Address& client) {
    if (allowedClients.empty() || allowedClients == "*") {
        return true;
    }
    const platform::Address own = WithoutMapping(client);
    const std::string texts[] = {platform::AddressText(own), platform::AddressText(client)};
    for (std::size_t start = 0; start < allowedClients.size();) {
        const std::size_t end = std::min(allowedClients.find(',', start), allowedClients.size());
        const std::string_view entry = allowedClients.substr(start, end - start);
        if (WildcardMatch(texts[0], entry, true) || WildcardMatch(texts[1], entry, true) ||
            (IsHostName(entry) && HasAddress(entry, own))) {
            return true;
        }
        start = end + 1;
    }
    return false;
}
