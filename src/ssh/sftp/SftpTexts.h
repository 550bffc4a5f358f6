// What SFTP makes texts of: its packets for the log, paths, and the times of a listing.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The packet starts at its type. With `dump` its bytes follow the line.
std::string DescribeSftpPacket(std::string_view packet, bool outgoing, bool dump);

// For the versions whose status has no message of its own.
std::string_view DescribeSftpStatus(std::uint32_t status);

std::string FormatFileTime(std::int64_t millis, std::string_view pattern, bool asUtc,
                           bool exactDaylightRules);
