// The options of a TCP socket: one record for clients, accepted connections and data connections.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include "platform/network/socket.h"

struct TcpOptions {
    // These are empty until the host sets them. A buffer size then ends the system's own tuning,
    // and Nagle's rule is off unless the host asks for it.
    std::optional<int> inBufferSize;
    std::optional<int> outBufferSize;
    std::optional<bool> noDelay;

    bool linger = true;
    int lingerSeconds = 0;
    bool keepAlive = false;
    int keepAliveTimeMillis = 0;
    int keepAliveIntervalMillis = 0;
    int keepAliveProbes = 0;
    bool shareLocalPort = false;
    bool oobInline = true;
    int maxReceiveDataMillis = 0;
    std::int64_t maxTransferRate = 0;

    // Giving one of the three numbers switches keep-alive on.
    void NoteKeepAliveNumbers() {
        keepAlive |= keepAliveTimeMillis > 0 || keepAliveIntervalMillis > 0 || keepAliveProbes > 0;
    }
};

// Applies all options and returns the first error. `onFailure` hears of each one that fails, with
// the option's name as the listener's messages spell it.
using OptionFailure = std::function<void(const char* option, std::uint32_t error)>;
std::uint32_t ApplyTcpOptions(const TcpOptions& options, platform::Socket& socket,
                              const OptionFailure& onFailure = {});
