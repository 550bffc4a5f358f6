#include "net/server/TcpDaemon.h"
#include "runtime/SettingTable.h"

namespace {

// A number, but "True" must not read as 0 and switch it off.
template <class Number>
int ConfigSwitch(Number& value, const ConfigSetting& request, ByteString& reply) {
    RETURN_IF_ERROR(ConfigValue(value, request, reply));
    if (!request.isQuery && request.GetBool()) {
        value = 1;
    }
    return 0;
}

}  // namespace

template <auto kField>
int TcpDaemon::ConfigKeepAliveNumber(const ConfigSetting& request, ByteString& reply) {
    RETURN_IF_ERROR(ConfigValue(Options().*kField, request, reply));
    if (!request.isQuery) {
        Options().NoteKeepAliveNumbers();
    }
    return 0;
}

// An option that remembers whether the host has set it.
template <auto kField>
int TcpDaemon::ConfigOptional(const ConfigSetting& request, ByteString& reply) {
    auto value = (Options().*kField).value_or(0);
    RETURN_IF_ERROR(ConfigValue(value, request, reply));
    if (!request.isQuery) {
        Options().*kField = value;
    }
    return 0;
}

const SettingTable& TcpDaemon::GetSettingTable() const {
    using T = TcpDaemon;
    constexpr auto kProbes = &T::ConfigKeepAliveNumber<&TcpOptions::keepAliveProbes>;
    static constexpr SettingRow kRows[] = {
        FieldSetting<&T::listener_, &Listener::allowedClients>(
            "AllowedClients", "*",
            "Patterns of addresses and names of hosts, separated by commas; blanks count, and "
            "names are looked up for each client"),
        FunctionSetting<&T::ConfigBindExclusively>("BindExclusively", "True",
                                                   "The inverse of ShareLocalPort"),
        FunctionSetting<&T::ConfigSocketHandle>("ClientSocketHandle[i]", kReadOnly,
                                                "The descriptor of a connection"),
        FunctionSetting<&T::ConfigConnectionList>("ConnectionList", kReadOnly,
                                                  "The ids in use, separated by blanks"),
        FunctionSetting<&T::ConfigConnectionUid>(
            "ConnectionUID[i]", kReadOnly,
            "A number of a connection that, unlike its id, is not used again"),
        FieldSetting<&T::listener_, &Listener::handshakeTimeoutSeconds>(
            "DefaultConnectionTimeout", "0",
            "Seconds that a client may take for its TLS handshake; with 0, the connection's "
            "Timeout or, where that is 0 too, 30"),
        FieldSetting<&T::Tls, &TlsSettings::enabledCipherSuites>(
            "DefaultSSLEnabledCipherSuites", "", "Another name of SSLEnabledCipherSuites"),
        FunctionSetting<&T::ConfigOptional<&TcpOptions::inBufferSize>>(
            "InBufferSize", "0", "Receive buffer of new connections; 0 lets the system tune it"),
        FlagSetting<&T::OwnOptions, &TcpOptions::keepAlive>(
            "KeepAlive", "0", "New connections send keep-alive probes"),
        FunctionSetting<&T::ConfigKeepAliveNumber<&TcpOptions::keepAliveIntervalMillis>>(
            "KeepAliveInterval", "0",
            "Milliseconds between the probes, rounded up to seconds; switches KeepAlive on"),
        FunctionSetting<kProbes>("KeepAliveProbes", "0",
                                 "Unanswered probes that end a connection; switches KeepAlive on"),
        FunctionSetting<kProbes>("KeepAliveRetryCount", "0", "Another name of KeepAliveProbes"),
        FunctionSetting<&T::ConfigKeepAliveNumber<&TcpOptions::keepAliveTimeMillis>>(
            "KeepAliveTime", "0",
            "Milliseconds of silence before the first probe, rounded up to seconds; switches "
            "KeepAlive on"),
        FunctionSetting<&T::ConfigLinger>(
            "Linger", "1", "0 closes connections with a reset, and drops what is unsent"),
        FunctionSetting<&T::ConfigLogPackets>(
            "LogSSLPackets", "0", "The internal engine reports its records as SSLStatus events"),
        FunctionSetting<&T::ConfigMaskSensitive>("MaskSensitive", "0",
                                                 "Only stored: passwords are masked anyway"),
        FunctionSetting<&T::ConfigMaxConnections>(
            "MaxConnections", "1000",
            "Most connections at a time, up to 100000; fixed once Listening has been set"),
        FieldSetting<&T::listener_, &Listener::maxLineLength>(
            "MaxLineLength", "2048",
            "Longest line or piece of received data on new connections, up to 65536"),
        FieldSetting<&T::OwnOptions, &TcpOptions::maxReceiveDataMillis>(
            "MaxReceiveDataTime", "0",
            "Milliseconds after which the delivery of one connection's data lets the others pass; "
            "0 for no limit"),
        FieldSetting<&T::OwnOptions, &TcpOptions::maxTransferRate>(
            "MaxTransferRate", "0",
            "Most bytes a second that each new connection sends; 0 for no limit"),
        FieldSetting<&T::Tls, &TlsSettings::enabledCipherSuites>(
            "OpenSSLCipherList", "", "Another name of SSLEnabledCipherSuites"),
        FunctionSetting<&T::ConfigOptional<&TcpOptions::outBufferSize>>(
            "OutBufferSize", "0", "Send buffer of new connections; 0 lets the system tune it"),
        FieldSetting<&T::OwnOptions, &TcpOptions::shareLocalPort>(
            "ShareLocalPort", "False", "Other listeners that share it may have the same port"),
        FunctionSetting<&T::ConfigCipherSuites>(
            "SSLEnabledCipherSuites", "",
            "Names of cipher suites, separated by semicolons; empty or * for all. With [i], those "
            "of one connection on the internal engine"),
        FunctionSetting<&T::ConfigOptional<&TcpOptions::noDelay>>(
            "TcpNoDelay", "False",
            "Until you write it, small sends leave at once, as with True. A written False lets "
            "them wait for each other"),
    };
    static const SettingTable kTable{"Listeners", kRows, &GetTlsSettingTable()};
    return kTable;
}

int TcpDaemon::ConfigBindExclusively(const ConfigSetting& request, ByteString& reply) {
    bool exclusive = !Options().shareLocalPort;
    RETURN_IF_ERROR(ConfigValue(exclusive, request, reply));
    Options().shareLocalPort = !exclusive;
    return 0;
}

// A query about an id that names no connection succeeds, and leaves the error text.
DaemonConnection* TcpDaemon::FindForSetting(const ConfigSetting& request) {
    DaemonConnection* connection = table_.Find(request.index);
    if (connection == nullptr) {
        SetErrorText(kInvalidId.text);
    }
    return connection;
}

int TcpDaemon::ConfigSocketHandle(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery) {
        return ReportUnknownSetting(reply);
    }
    const DaemonConnection* connection = FindForSetting(request);
    return reply.AssignInt64(connection == nullptr ? 0 : connection->GetSocket().Descriptor());
}

int TcpDaemon::ConfigConnectionUid(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery) {
        return ReportUnknownSetting(reply);
    }
    const DaemonConnection* connection = FindForSetting(request);
    return reply.AssignInt64(connection == nullptr ? 0 : connection->Uid());
}

int TcpDaemon::ConfigCipherSuites(const ConfigSetting& request, ByteString& reply) {
    if (request.index < 0) {
        return ConfigValue(Tls().enabledCipherSuites, request, reply);
    }
    DaemonConnection* connection = FindForSetting(request);
    if (connection == nullptr) {
        return request.isQuery ? 0 : ReportFailure(kInvalidId);
    }
    TlsSettings& tls = connection->Tls();
    return tls.engineSelector == 0 ? 0 : ConfigValue(tls.enabledCipherSuites, request, reply);
}

int TcpDaemon::ConfigConnectionList(const ConfigSetting& request, ByteString& reply) {
    for (int id = 1; request.isQuery && id <= table_.HighestId(); ++id) {
        if (HasConnection(id)) {
            RETURN_IF_ERROR(reply.AppendFormat(reply.IsEmpty() ? "%d" : " %d", id));
        }
    }
    return 0;
}

int TcpDaemon::ConfigLinger(const ConfigSetting& request, ByteString& reply) {
    RETURN_IF_ERROR(ConfigSwitch(listener_.linger, request, reply));
    Options().linger = listener_.linger != 0;
    return 0;
}

int TcpDaemon::ConfigLogPackets(const ConfigSetting& request, ByteString& reply) {
    return ConfigSwitch(Tls().logPackets, request, reply);
}

int TcpDaemon::ConfigMaskSensitive(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.AssignInt64(GetMaskSensitive() ? 1 : 0)
                           : ConfigFlag(listener_.maskSensitive, request, reply);
}

int TcpDaemon::ConfigMaxConnections(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.AssignInt64(listener_.maxConnections)
                           : SetMaxConnections(request.GetInt());
}
