#include "net/server/ClientFilter.h"

#include <algorithm>
#include <string>
#include <vector>

#include "runtime/text/TextHelpers.h"

namespace {

bool IsHostName(std::string_view entry) {
    return entry.find(':') == entry.npos &&
           std::ranges::any_of(entry, [](char c) { return IsAsciiLetter(c) || c == '-'; });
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
    const std::string address = platform::AddressText(client);
    for (std::size_t start = 0; start < allowedClients.size();) {
        const std::size_t end = std::min(allowedClients.find(',', start), allowedClients.size());
        const std::string_view entry = allowedClients.substr(start, end - start);
        if (WildcardMatch(address, entry, true) ||
            (IsHostName(entry) && HasAddress(entry, client))) {
            return true;
        }
        start = end + 1;
    }
    return false;
}
