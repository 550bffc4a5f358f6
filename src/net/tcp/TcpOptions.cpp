/*
 * Applies each option by itself, so one that fails does not keep the rest from the socket; the
 * caller gets the first error.
 */
#include "net/tcp/TcpOptions.h"

std::uint32_t ApplyTcpOptions(const TcpOptions& options, platform::Socket& socket,
                              const OptionFailure& onFailure) {
    constexpr int kDefaultKeepAliveTime = 7200000;
    constexpr int kDefaultKeepAliveInterval = 1000;

    std::uint32_t first = 0;
    const auto check = [&](const char* option, std::uint32_t error) {
        first = first == 0 ? error : first;
        if (error != 0 && onFailure) {
            onFailure(option, error);
        }
    };
    // An unset size and a size of 0 both leave the system's buffer as it is.
    if (options.inBufferSize.value_or(0) != 0) {
        check("InBufferSize", socket.SetReceiveBuffer(*options.inBufferSize));
    }
    if (options.outBufferSize.value_or(0) != 0) {
        check("OutBufferSize", socket.SetSendBuffer(*options.outBufferSize));
    }
    // Linger off gives (true, 0), which drops unsent bytes at the close; on with 0 seconds gives
    // (false, 0), an ordinary close; on with 5 gives (true, 5).
    const int seconds = options.linger && options.lingerSeconds > 0 ? options.lingerSeconds : 0;
    check("Linger", socket.SetLinger(!options.linger || seconds > 0, seconds));

    if (options.keepAliveProbes > 0) {
        check("SetKeepAliveProbes", socket.SetKeepAliveProbes(options.keepAliveProbes));
    }
    const int interval = options.keepAliveIntervalMillis;
    const int time = options.keepAliveTimeMillis;
    // One number alone brings the default of the other: a time of 60000 goes with an interval of
    // 1000.
    if (interval > 0 || time > 0) {
        check("SetKeepAliveInterval",
              socket.SetKeepAliveInterval(interval > 0 ? interval : kDefaultKeepAliveInterval));
        check("SetKeepAliveTime", socket.SetKeepAliveTime(time > 0 ? time : kDefaultKeepAliveTime));
    }
    check("KeepAlive", socket.SetKeepAlive(options.keepAlive));
    check("SO_OOBINLINE", socket.SetOobInline(options.oobInline));
    check("TCP_NODELAY", socket.SetNoDelay(options.noDelay.value_or(true)));
    return first;
}
