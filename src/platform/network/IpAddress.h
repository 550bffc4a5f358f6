// Addresses of IPv4 and IPv6 as texts, and as their 4 or 16 bytes in network order.
#pragma once

#include <string>
#include <string_view>

namespace platform {

// Empty for a text that is no address in the standard form: no brackets, no zone, four numbers.
std::string ParseIpAddress(std::string_view text);
// Empty for any other number of bytes.
std::string FormatIpAddress(std::string_view bytes);

}  // namespace platform
