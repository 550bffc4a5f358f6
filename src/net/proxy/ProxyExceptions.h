// Which targets are reached without the proxy.
#pragma once

#include <cstdint>
#include <string_view>

// The list has entries between ";", in any case: a scheme with "://", a port, or a host in which
// "*" stands for any run of characters. Scheme and port may be left out (empty, 0); an empty host
// matches every list that has an entry. The code page is that of list and host.
bool IsProxyException(std::string_view list, std::string_view host, int port,
                      std::string_view scheme = {}, std::uint32_t codePage = 0);

// The same with the user's own list (platform/network/user_proxy.h).
bool IsSystemProxyBypassed(std::string_view host, int port, std::string_view scheme = {},
                           std::uint32_t codePage = 0);
