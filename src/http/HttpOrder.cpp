#include "http/HttpOrder.h"

#include "http/HttpText.h"
#include "platform/network/user_proxy.h"
#include "runtime/text/TextHelpers.h"

namespace {

// "host:port" of the user's proxy for the scheme; empty when there is none.
std::string FindSystemProxy(std::string_view scheme) {
    const std::string all = platform::ReadUserProxy().servers;
    for (std::string_view servers = all; !servers.empty();) {
        std::string_view entry = TakeUntil(servers, ';');
        if (EqualsNoCase(TakeUntil(entry, '='), scheme)) {
            return std::string(entry);
        }
    }
    return {};
}

}  // namespace

void HttpOrder::TakeSystemProxy() {
    const std::string found = usesSystemProxy ? FindSystemProxy(url.scheme) : "";
    std::string_view entry = found;
    proxyServer = TakeUntil(entry, ':');
    const int port = LeadingNumber(entry);
    proxyPort = port != 0 ? port : url.DefaultPort();
    proxySslMode = !found.empty() && url.IsHttps() ? ProxySslMode::Tunnel : ProxySslMode::Automatic;
}
