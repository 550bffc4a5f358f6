/*
 * Reads host and port out of passive replies, builds the arguments for active mode and picks the
 * next port to listen on. The readers consume a view from the front, so each step starts where the
 * one before stopped. They fill the address before their last check, so it counts only when they
 * return true.
 */
#include "ftp/FtpAddresses.h"

#include <algorithm>
#include <charconv>

#include "ftp/FtpReplyReader.h"
#include "platform/network/IpAddress.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr int kLastPort = 65535;

// Takes the digits at the front; -1 for none, or too many.
int TakeNumber(std::string_view& text) {
    int number = -1;
    if (!text.empty() && IsAsciiDigit(text[0])) {
        // On overflow from_chars leaves the number at -1 but still moves its pointer past all the
        // digits.
        const char* end = std::from_chars(text.data(), text.data() + text.size(), number).ptr;
        text.remove_prefix(static_cast<std::size_t>(end - text.data()));
    }
    return number;
}

bool IsLocal(int first, int second) {
    return first == 0 || first == 10 || first == 127 || (first == 169 && second == 254) ||
           (first == 172 && second >= 16 && second <= 31) || (first == 192 && second == 168);
}

}  // namespace

bool ReadPasvReply(std::string_view line, PassiveAddress& address) {
    std::string_view text = ReplyText(line);
    text.remove_prefix(std::min(text.find_first_of("0123456789"), text.size()));
    int numbers[6];
    for (int& number : numbers) {
        number = TakeNumber(text);
        if (number < 0 || number > 255) {
            return false;
        }
        text.remove_prefix(text.empty() ? 0 : 1);
    }
    // "192,168,1,5,19,137" gives port 19 * 256 + 137 = 5001 and a local address.
    address = {platform::FormatIpAddress(std::string(numbers, numbers + 4)),
               numbers[4] * 256 + numbers[5], IsLocal(numbers[0], numbers[1])};
    return address.port != 0;
}

bool ReadEpsvReply(std::string_view line, PassiveAddress& address) {
    TakeUntil(line, '(');
    if (!line.starts_with('|') || line.find(')') == line.npos) {
        return false;
    }
    // From "|||5001|)" this leaves "||5001|"; two empty fields and the number are then taken, and
    // exactly "|" must remain.
    line = line.substr(1, line.find(')') - 1);
    const std::string_view protocol = TakeUntil(line, '|'), host = TakeUntil(line, '|');
    address = {std::string(protocol.empty() ? "" : host), TakeNumber(line)};
    return line == "|" && address.port > 0 && address.port <= kLastPort &&
           (address.host.empty() || !platform::ParseIpAddress(address.host).empty());
}

std::string PortArgument(std::string host, int port) {
    std::ranges::replace(host, '.', ',');
    return host + "," + std::to_string(port / 256) + "," + std::to_string(port % 256);
}

std::string EprtArgument(std::string_view host, bool isIpv6, int port) {
    return (isIpv6 ? "|2|" : "|1|") + std::string(TakeUntil(host, '%')) + "|" +
           std::to_string(port) + "|";
}

int NextPortOfRange(std::string_view list, int last) {
    int lowest = 0, next = 0;
    while (!list.empty()) {
        std::string_view range = TakeUntil(list, ',');
        std::string_view from = Trimmed(TakeUntil(range, '-')), to = Trimmed(range);
        const int first = TakeNumber(from);
        // A single port has no second number, so the -1 gives way to `first`; "5000-70000" ends at
        // 65535.
        const int end = std::min(std::max(TakeNumber(to), first), kLastPort);
        if (first <= 0 || first > end) {
            continue;
        }
        lowest = lowest == 0 ? first : std::min(lowest, first);
        // With "5000-5010,6000", 5010 is followed by 6000, and 6000 by the lowest port, 5000. The
        // ranges need not be sorted.
        if (last < end) {
            const int candidate = std::max(first, last + 1);
            next = next == 0 ? candidate : std::min(next, candidate);
        }
    }
    return next != 0 ? next : lowest;
}
