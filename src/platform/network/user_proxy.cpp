#include "platform/network/user_proxy.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>

namespace platform {
namespace {

constexpr struct {
    const char* key;
    const char* variable;
    const char* otherVariable;
    bool isSocks;
} kServers[] = {
    {"http", "http_proxy", nullptr, false},
    {"https", "https_proxy", "HTTPS_PROXY", false},
    {"socks", "all_proxy", "ALL_PROXY", true},
};

std::string_view Variable(const char* name, const char* otherName) {
    const char* value = std::getenv(name);
    if (value == nullptr && otherName != nullptr) {
        value = std::getenv(otherName);
    }
    return value == nullptr ? "" : value;
}

void AddEntry(std::string& list, const std::string& entry) {
    list += (list.empty() ? "" : ";") + entry;
}

// "host:port" of "scheme://user:password@host:port/"; empty for a proxy of another kind.
std::string ServerOf(std::string_view url, bool isSocks) {
    const std::size_t schemeEnd = url.find("://");
    if (schemeEnd != url.npos) {
        if (!url.starts_with(isSocks ? "socks" : "http:")) {
            return {};
        }
        url.remove_prefix(schemeEnd + 3);
    }
    url.remove_prefix(url.rfind('@') + 1);  // nothing without one
    url = url.substr(0, url.find('/'));
    if (url.empty()) {
        return {};
    }
    return std::string(url) + (url.find(':') != url.npos ? "" : isSocks ? ":1080" : ":80");
}

// There a name stands for itself and for all names below it.
std::string ExceptionsOf(std::string_view list) {
    std::string exceptions;
    while (!list.empty()) {
        std::string_view name = list.substr(0, list.find_first_of(", "));
        list.remove_prefix(std::min(name.size() + 1, list.size()));
        name.remove_prefix(name.starts_with("*.") ? 2 : name.starts_with('.') ? 1 : 0);
        if (!name.empty()) {
            AddEntry(exceptions, std::string(name) + ";*." + std::string(name));
        }
    }
    return exceptions;
}

}  // namespace

UserProxy ReadUserProxy() {
    UserProxy proxy;
    for (const auto& row : kServers) {
        const std::string server = ServerOf(Variable(row.variable, row.otherVariable), row.isSocks);
        if (!server.empty()) {
            AddEntry(proxy.servers, row.key + ("=" + server));
        }
    }
    proxy.exceptions = ExceptionsOf(Variable("no_proxy", "NO_PROXY"));
    return proxy;
}

}  // namespace platform
