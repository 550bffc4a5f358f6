// The texts in which the platform path describes a connection.
#pragma once

#include <cstdint>
#include <string>

#include "platform/security/secure_channel.h"

// As "0x%x".
std::string StatusText(std::uint32_t status);

// TLS 1.3 has no word in either: the first leaves it out, the second shows its bit.
std::string DescribeProtocols(std::uint32_t protocolMask);
std::string DescribeConnection(const platform::ConnectionInfo& info);
