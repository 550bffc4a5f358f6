#include "net/proxy/ProxyExceptions.h"

#include <string>

#include "platform/network/user_proxy.h"
#include "runtime/codec/Punycode.h"
#include "runtime/text/CharacterSets.h"
#include "runtime/text/TextHelpers.h"

namespace {

// Either side may have an international name in its ASCII form. A "*" is no part of a label.
std::string ComparableName(std::string_view text, std::uint32_t codePage) {
    std::string name;
    while (true) {
        const std::size_t star = text.find('*');
        const std::string_view part = text.substr(0, star);
        ByteString ascii;
        const bool isPlain = IsSevenBit(part) || AppendIdnHostName(ascii, part, codePage) != 0;
        name += isPlain ? part : ascii.View();
        if (star == text.npos) {
            return LowerCased(name);
        }
        name += '*';
        text.remove_prefix(star + 1);
    }
}

// Not WildcardMatch: the brackets of an IPv6 address are no set.
bool MatchesHost(std::string_view pattern, std::string_view host) {
    std::size_t star = pattern.find('*');
    if (star == pattern.npos || !host.starts_with(pattern.substr(0, star))) {
        return pattern == host;
    }
    host.remove_prefix(star);
    pattern.remove_prefix(star + 1);
    while ((star = pattern.find('*')) != pattern.npos) {
        const std::size_t found = host.find(pattern.substr(0, star));
        if (found == host.npos) {
            return false;
        }
        host.remove_prefix(found + star);
        pattern.remove_prefix(star + 1);
    }
    return host.ends_with(pattern);
}

bool MatchesPort(std::string_view entry, int port) {
    std::uint64_t number = 0;
    return port > 0 && ParseDecimalU64(entry, number) && number == static_cast<std::uint64_t>(port);
}

}  // namespace

bool IsProxyException(std::string_view list, std::string_view host, int port,
                      std::string_view scheme, std::uint32_t codePage) {
    const std::string name = ComparableName(Trimmed(host), codePage);
    std::string prefix = LowerCased(Trimmed(scheme));
    if (!prefix.empty() && !prefix.ends_with("://")) {
        prefix += "://";
    }
    while (!list.empty()) {
        const std::string entry = ComparableName(Trimmed(TakeUntil(list, ';')), codePage);
        if (!entry.empty() && (entry == prefix || MatchesPort(entry, port) || name.empty() ||
                               MatchesHost(entry, name))) {
            return true;
        }
    }
    return false;
}

bool IsSystemProxyBypassed(std::string_view host, int port, std::string_view scheme,
                           std::uint32_t codePage) {
    return IsProxyException(platform::ReadUserProxy().exceptions, ComparableName(host, codePage),
                            port, scheme);
}
