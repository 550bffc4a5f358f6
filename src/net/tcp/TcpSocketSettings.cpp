/*
 * Lets the host read and write the options of a TCP socket by name, as text. A static table ties
 * each name to a field or to a handler, together with its default and a help text, and refers to
 * the TLS table for further settings. A handler gets a request that is either a query, answered in
 * `reply`, or a write. Writes mostly go through the socket's setters, whose result code is passed
 * on, while queries read stored options or getters.
 */
#include <type_traits>

#include "net/tcp/TcpSocket.h"
#include "runtime/SettingTable.h"

namespace {

// What the buffer sizes answer until the host has set them; the system tunes the buffers till then.
constexpr int kNominalInBufferSize = 1048576;
// Has to agree with the default text of OutBufferSize in the table, as the constant above does
// with InBufferSize.
constexpr int kNominalOutBufferSize = 262144;

}  // namespace

// A setting that is also a property.
template <auto kGetter, auto kSetter>
int TcpSocket::ConfigAccessors(const ConfigSetting& request, ByteString& reply) {
    using Value = decltype((this->*kGetter)());
    // Makes both kinds of setter look alike: one that returns nothing counts as a success, one
    // that returns a code has it passed on.
    const auto set = [this](Value value) {
        if constexpr (std::is_void_v<decltype((this->*kSetter)(value))>) {
            (this->*kSetter)(value);
            return 0;
        } else {
            return (this->*kSetter)(value);
        }
    };
    // Text doesn't go through ConfigValue: a query assigns the getter's string to the reply, and a
    // write hands the request's text straight to the setter.
    if constexpr (std::is_same_v<Value, const char*>) {
        return request.isQuery ? reply.AssignStr((this->*kGetter)()) : set(request.value.Data());
    } else {
        // Starts as the present value, which a query needs for its answer. On a write ConfigValue
        // replaces it with the parsed one, and text it refuses returns here, before the setter
        // runs.
        Value value = (this->*kGetter)();
        RETURN_IF_ERROR(ConfigValue(value, request, reply));
        return request.isQuery ? 0 : set(value);
    }
}

// The rows are in alphabetical order regardless of case. The default in a row is only text:
// changing it there doesn't change what a new socket starts with, so the two have to be kept in
// step by hand.
const SettingTable& TcpSocket::GetSettingTable() const {
    using T = TcpSocket;
    static constexpr SettingRow kRows[] = {
        FieldSetting<&T::bindIPv6Address_>(
            "BindIPv6Address", "True", "An IPv6 connection is bound to LocalHost and LocalPort"),
        FunctionSetting<&T::ConfigAccessors<&T::GetFirewallAutoDetect, &T::SetFirewallAutoDetect>>(
            "FirewallAutoDetect", "False",
            "Takes the proxy from the environment; either value first clears its host and port"),
        FunctionSetting<&T::ConfigFirewallData>("FirewallData", "", "Ignored"),
        FunctionSetting<&T::ConfigAccessors<&T::GetFirewallHost, &T::SetFirewallHost>>(
            "FirewallHost", "", "Name or IPv4 address of the proxy; answers the address"),
        FunctionSetting<&T::ConfigAccessors<&T::GetFirewallPassword, &T::SetFirewallPassword>>(
            "FirewallPassword", "", "Password for the proxy, cut to 255 bytes"),
        FunctionSetting<&T::ConfigAccessors<&T::GetFirewallPort, &T::SetFirewallPort>>(
            "FirewallPort", "0", "Port of the proxy"),
        FunctionSetting<&T::ConfigAccessors<&T::GetFirewallType, &T::SetFirewallType>>(
            "FirewallType", "0",
            "0 none, 1 HTTP tunnel, 2 SOCKS 4, 3 SOCKS 5, 10 SOCKS 4A; 4, 5 and 6 are tunnels with "
            "NTLM, Negotiate and Digest"),
        FunctionSetting<&T::ConfigAccessors<&T::GetFirewallUser, &T::SetFirewallUser>>(
            "FirewallUser", "", "User for the proxy, cut to 255 bytes"),
        FunctionSetting<&T::ConfigGracefulShutdown>(
            "GracefullyShutDownSSL", "False",
            "Exchanges close_notify with the peer when TLS ends on an open connection"),
        FunctionSetting<&T::ConfigInBufferSize>(
            "InBufferSize", "1048576",
            "Receive buffer of the socket; until it is set, the system tunes it"),
        FunctionSetting<&T::ConfigKeepAliveInterval>(
            "KeepAliveInterval", "0",
            "Milliseconds between keep-alive probes, rounded up to seconds; switches keep-alive "
            "on"),
        FunctionSetting<&T::ConfigKeepAliveTime>("KeepAliveTime", "0",
                                                 "Milliseconds of silence before the first probe, "
                                                 "rounded up to seconds; switches keep-alive on"),
        FunctionSetting<&T::ConfigLinger>("Linger", "1",
                                          "False closes with a reset, and drops what is unsent"),
        FunctionSetting<&T::ConfigLingerTime>(
            "LingerTime", "0",
            "Seconds for which a close may block until all is sent; 0 leaves that to the system"),
        FunctionSetting<&T::ConfigAccessors<&T::GetLocalAddress, &T::SetLocalHost>>(
            "LocalHost", Varies("the machine's name"),
            "Local address to bind to; while connected, answers the one in use"),
        FunctionSetting<&T::ConfigAccessors<&T::GetLocalPort, &T::SetLocalPort>>(
            "LocalPort", "0", "Local port to bind to; while connected, answers the one in use"),
        FunctionSetting<&T::ConfigLogPackets>(
            "LogSSLPackets", "0", "The internal engine reports its records as SSLStatus events"),
        FunctionSetting<&T::ConfigAccessors<&T::GetMaxLineLength, &T::SetMaxLineLength>>(
            "MaxLineLength", "2048", "Longest line or piece of received data, up to 65536"),
        FieldSetting<&T::OwnOptions, &TcpOptions::maxReceiveDataMillis>(
            "MaxReceiveDataTime", "0",
            "Milliseconds after which the delivery of received data lets other messages pass; 0 "
            "for no limit"),
        FieldSetting<&T::OwnOptions, &TcpOptions::maxTransferRate>(
            "MaxTransferRate", "0", "Most bytes a second to send; 0 for no limit"),
        FunctionSetting<&T::ConfigOutBufferSize>(
            "OutBufferSize", "262144",
            "Send buffer of the socket; until it is set, the system tunes it"),
        FieldSetting<&T::proxyExceptions_>(
            "ProxyExceptionsList", "",
            "Hosts, patterns with * and ports that bypass the proxy, separated by semicolons"),
        FieldSetting<&T::OwnOptions, &TcpOptions::shareLocalPort>(
            "ShareLocalPort", "False",
            "Other sockets that share it may bind to the same local port"),
        FunctionSetting<&T::ConfigSocketHandle>("SocketHandle", kReadOnly,
                                                "The descriptor of the socket; -1 without one"),
        FunctionSetting<&T::ConfigSplitLines>(
            "SplitCRLF", "False", "True: CR, LF or both end a received line. False: nothing does"),
        FunctionSetting<&T::ConfigKeepAlive>("TCPKeepAlive", "0", "Sends keep-alive probes"),
        FunctionSetting<&T::ConfigNoDelay>("TcpNoDelay", "False",
                                           "Until you write it, small sends leave at once, as with "
                                           "True. A written False lets them wait for each other"),
    };
    // Built on the first call and then shared by all sockets, so nothing in it may depend on one
    // object. The rows hold member pointers instead, which are applied to the socket at hand.
    static const SettingTable kTable{"TCP connections", kRows, &GetTlsSettingTable()};
    return kTable;
}

// Succeeds for both kinds of request, so a host that still sets this doesn't get an error. A query
// leaves the reply as it was.
int TcpSocket::ConfigFirewallData(const ConfigSetting& /*request*/, ByteString& /*reply*/) {
    return 0;
}

int TcpSocket::ConfigGracefulShutdown(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        // The answer is the same one that StopSsl acts on, not the bare field that a write sets.
        bool graceful = ShutsTlsDownGracefully();
        return ConfigValue(graceful, request, reply);
    }
    gracefulTlsShutdown_ = request.GetBool();
    return 0;
}

// The option stays empty until a write, which tells "never set" from a size that happens to equal
// the nominal one. A query doesn't ask the socket: before any write it answers 1048576, whatever
// size the system has chosen.
int TcpSocket::ConfigInBufferSize(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery
               ? reply.AssignInt64(Options().inBufferSize.value_or(kNominalInBufferSize))
               : SetInBufferSize(request.GetInt());
}

// Works as for the receive buffer: an empty option answers 262144, and a write goes to the setter.
int TcpSocket::ConfigOutBufferSize(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery
               ? reply.AssignInt64(Options().outBufferSize.value_or(kNominalOutBufferSize))
               : SetOutBufferSize(request.GetInt());
}

// The query reads the stored flag, while a write has to go through the setter, so that its result
// code reaches the host. The handlers for the probe times and for lingering below follow the same
// pattern.
int TcpSocket::ConfigKeepAlive(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? ConfigFlag(Options().keepAlive, request, reply)
                           : SetKeepAlive(request.GetBool());
}

// Answers the stored milliseconds. The unit matters to callers: 1500 is one and a half seconds
// here, and the help text promises rounding up, so the probes start after 2 seconds.
int TcpSocket::ConfigKeepAliveTime(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.AssignInt64(Options().keepAliveTimeMillis)
                           : SetKeepAliveTime(request.GetInt());
}

// Like KeepAliveTime, this is in milliseconds, although the system's option counts whole seconds.
int TcpSocket::ConfigKeepAliveInterval(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.AssignInt64(Options().keepAliveIntervalMillis)
                           : SetKeepAliveInterval(request.GetInt());
}

// Whether a close lingers at all; for how long is the separate setting below.
int TcpSocket::ConfigLinger(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? ConfigFlag(Options().linger, request, reply)
                           : SetLinger(request.GetBool());
}

// Whole seconds, unlike the keep-alive times, which are in milliseconds.
int TcpSocket::ConfigLingerTime(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.AssignInt64(Options().lingerSeconds)
                           : SetLingerTime(request.GetInt());
}

// A write stores only 1 or 0, so a query afterwards gives one of these and not the text that was
// written. The value lives with the TLS settings, which CopyTlsSettings hands on to another
// socket.
int TcpSocket::ConfigLogPackets(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.AssignInt64(Tls().logPackets);
    }
    Tls().logPackets = request.GetBool() ? 1 : 0;
    return 0;
}

int TcpSocket::ConfigNoDelay(const ConfigSetting& request, ByteString& reply) {
    // There are three states behind a yes or no: an option never written answers False, just like
    // a written False, yet only the written one lets small sends wait for each other. Writing back
    // the value just read can therefore change how the socket behaves.
    bool noDelay = Options().noDelay.value_or(false);
    return request.isQuery ? ConfigValue(noDelay, request, reply)
                           : SetTcpNoDelay(request.GetBool());
}

int TcpSocket::ConfigSocketHandle(const ConfigSetting& request, ByteString& reply) {
    // A write is answered as if the name were unknown, which is how this setting stays read-only.
    return request.isQuery ? reply.AssignInt64(GetSocket().Descriptor())
                           : ReportUnknownSetting(reply);
}

int TcpSocket::ConfigSplitLines(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        // Read straight from the rule that splits the input, so the answer also follows changes
        // made to the line mode by other means.
        return ConfigValue(input_.rule.anyLineEnd, request, reply);
    }
    // The mode is changed through SetLineMode and not by setting the flag that the query reads.
    SetLineMode(request.GetBool());
    return 0;
}
