// The texts in which the platform path describes a connection.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/security/secure_channel.h"

// As "0x%x".
std::string StatusText(std::uint32_t status);

// What it means, with libssl's own reason if there is one, for the end of a message: " (nothing in
// common: tlsv1 alert protocol version)".
std::string StatusDetail(std::uint32_t status, std::string_view reason = {});

// TLS 1.3 has no word in either: the first leaves it out, the second shows its bit.
std::string DescribeProtocols(std::uint32_t protocolMask);
std::string DescribeConnection(const platform::ConnectionInfo& info);
