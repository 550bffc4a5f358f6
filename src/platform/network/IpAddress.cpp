#include "platform/network/IpAddress.h"

#include <arpa/inet.h>

namespace platform {

std::string ParseIpAddress(std::string_view text) {
    const bool isV6 = text.find(':') != std::string_view::npos;
    std::string bytes(isV6 ? 16 : 4, '\0');
    if (text.find('\0') != std::string_view::npos ||
        inet_pton(isV6 ? AF_INET6 : AF_INET, std::string(text).c_str(), bytes.data()) != 1) {
        return {};
    }
    return bytes;
}

std::string FormatIpAddress(std::string_view bytes) {
    char text[INET6_ADDRSTRLEN] = "";
    if (bytes.size() == 4 || bytes.size() == 16) {
        inet_ntop(bytes.size() == 4 ? AF_INET : AF_INET6, bytes.data(), text, sizeof text);
    }
    return text;
}

}  // namespace platform
