// The texts of the packet log.
#pragma once

#include <string>
#include <string_view>

// One line, and with `dump` the bytes below it, in which passwords and answers are masked.
std::string DescribeSshPacket(std::string_view payload, bool outgoing, bool dump);

// What stands between the number of a type and its name, so that names line up.
inline std::string_view PaddingAfterType(int type) {
    return type < 10 ? "  " : type < 100 ? " " : "";
}

// CR LF and the bytes in hex.
void AppendPacketDump(std::string_view bytes, std::string& line);
