#include "runtime/SocketSettings.h"

#include <algorithm>

#include "runtime/SettingTable.h"
#include "runtime/StandardErrors.h"

namespace {

constexpr Failure kSocketErrors[] = {
    {10004, "Interrupted system call"},
    {10009, "Bad file number"},
    {10013, "Access denied"},
    {10014, "Bad address"},
    {10022, "Invalid argument"},
    {10024, "Too many open files"},
    {10035, "Operation would block"},
    {10036, "Operation now in progress"},
    {10037, "Operation already in progress"},
    {10038, "Socket operation on non-socket"},
    {10039, "Destination address required"},
    {10040, "Message too long"},
    {10041, "Protocol wrong type for socket"},
    {10042, "Bad protocol option"},
    {10043, "Protocol not supported"},
    {10044, "Socket type not supported"},
    {10045, "Operation not supported on socket"},
    {10046, "Protocol family not supported"},
    {10047, "Address family not supported by protocol family"},
    {10048, "Address already in use"},
    {10049, "Can't assign requested address"},
    {10050, "Network is down"},
    {10051, "Network is unreachable"},
    {10052, "Net dropped connection or reset"},
    {10053, "Software caused connection abort"},
    {10054, "Connection reset by peer"},
    {10055, "No buffer space available"},
    {10056, "Socket is already connected"},
    {10057, "Socket is not connected"},
    {10058, "Can't send after socket shutdown"},
    {10059, "Too many references, can't splice"},
    {10060, "Connection timed out"},
    {10061, "Connection refused"},
    {10062, "Too many levels of symbolic links"},
    {10063, "File name too long"},
    {10064, "Host is down"},
    {10065, "No route to host"},
    {10066, "Directory not empt"},  // cut short, and hosts may compare it
    {10067, "Too many processes"},
    {10068, "Too many users"},
    {10069, "Disc Quota Exceeded"},
    {10070, "Stale NFS file handle"},
    {10071, "Too many levels of remote in path"},
    {10091, "Network subsystem is unavailable"},
    {10092, "WINSOCK DLL Version out of range"},
    {10093, "Winsock not loaded yet (WSANOTINITIALISED)"},
    {11001, "Host not found"},
    {11002, "Non-authoritative 'Host not found' (try again or check DNS setup)"},
    {11003, "Non-recoverable errors: FORMERR, REFUSED, NOTIMP"},
    {11004, "Valid name, no data record (check DNS setup)"},
};

constexpr std::string_view kTrafficTypes[] = {"BestEffort", "Background", "ExcellentEffort",
                                              "AudioVideo", "Voice",      "Control"};

constexpr std::uint32_t kTls13Bits = 0x3000;

template <auto kField>
constexpr SettingRow ValueSetting(const char* name, const char* initial, const char* summary) {
    constexpr auto kValues =
        static_cast<SocketSettings::Values& (SocketSettings::*)()>(&SocketSettings::Settings);
    return FieldSetting<kValues, kField>(name, initial, summary);
}

template <auto kField>
constexpr SettingRow TlsSetting(const char* name, const char* initial, const char* summary) {
    return FieldSetting<&SocketSettings::Tls, kField>(name, initial, summary);
}

}  // namespace

const char* DescribeSocketError(int code) {
    const auto* row = std::ranges::find(kSocketErrors, code, &Failure::code);
    return row == std::end(kSocketErrors) ? nullptr : row->text;
}

void SocketSettings::Init() {
    // A handler may have destroyed the instance on the way here, and that must stay known.
    const bool alive = KeepsWaiting();
    ResetState();
    SetWaitFlag(alive);
    values_ = {};
    tls_.reset();
}

TlsSettings& SocketSettings::Tls() {
    if (tls_ == nullptr) {
        tls_ = std::make_unique<TlsSettings>();
    }
    return *tls_;
}

int SocketSettings::SetUseWindowsMessages(bool on) {
    values_.useWindowsMessages = on;
    return 0;
}

int SocketSettings::FillErrorText(int code) {
    if (code == kInterrupted.code) {
        if (ViewOf(LastErrorText()) != kTimedOut.text) {
            SetErrorText(kInterrupted.text);
        }
    } else if (code == kOutOfMemory.code) {
        SetErrorText(kOutOfMemory.text);
    } else if (code != 0 && IsEmptyStr(LastErrorText())) {
        SetWinsockErrorText(code);
    }
    return code;
}

int SocketSettings::SetWinsockErrorText(int code) {
    const char* description = DescribeSocketError(code);
    const char* standard = StandardErrorText(code);
    ByteString text;
    (void)text.Format("[%d] %s", code,
                      description != nullptr ? description
                      : standard != nullptr  ? standard
                                             : "(no description available)");
    SetErrorText(text.View());
    return description == nullptr ? 1 : 0;
}

int SocketSettings::ReportSocketError(std::int64_t code) {
    if (code != 0) {
        SetWinsockErrorText(static_cast<int>(code));
        SetLastErrorCode(static_cast<int>(code));
    }
    return static_cast<int>(code);
}

const SettingTable& SocketSettings::GetSettingTable() const {
    static constexpr SettingRow kRows[] = {
        ValueSetting<&Values::absoluteTimeout>(
            "AbsoluteTimeout", "False",
            "Timeout bounds a whole operation, and not only the silence between two transfers"),
        ValueSetting<&Values::extendedProtection>(
            "ExtendedProtection", "True",
            "Binds a login through the system's mechanisms to the TLS connection"),
        ValueSetting<&Values::ignoreExternalEvents>("IgnoreExternalEvents", "False", "Only stored"),
        ValueSetting<&Values::ignoreOtherWindowEvents>(
            "IgnoreOtherWindowEvents", "False",
            "The waits of this instance do not serve the other instances of the thread"),
        ValueSetting<&Values::kerberosSpn>("KerberosSPN", "",
                                           "Service principal name for Kerberos"),
        ValueSetting<&Values::qosDscpValue>(
            "QOSDSCPValue", "0", "DSCP value of datagrams; 0 takes that of the traffic type"),
        FunctionSetting<&SocketSettings::ConfigTrafficType>(
            "QOSTrafficType", "0",
            "Traffic type of datagrams: 0 to 5, or BestEffort, Background, ExcellentEffort, "
            "AudioVideo, Voice, Control"),
        ValueSetting<&Values::recordToFile>(
            "RecordToFile", "",
            "File for a transcript of the next connection, as an expect script; a listener adds _ "
            "and the ConnectionId"),
        FunctionSetting<&SocketSettings::ConfigRecordToString>(
            "RecordToString", "",
            "\"on\" keeps the transcript in memory; a query answers the transcript"),
        TlsSetting<&TlsSettings::reuseSession>("ReuseSSLSession", "False",
                                               "Resumes the last TLS session"),
        ValueSetting<&Values::selectWaitMillis>(
            "SelectWaitMillis", "20", "Longest sleep of one waiting step that has nothing to do"),
        TlsSetting<&TlsSettings::enabledCipherSuites>("SSLAlgorithmList", "",
                                                      "Another name of SSLEnabledCipherSuites"),
        TlsSetting<&TlsSettings::cipherStrength>("SSLCipherStrength", "40",
                                                 "Least key length, in bits, on the system's TLS"),
        TlsSetting<&TlsSettings::enabledCipherSuites>(
            "SSLEnabledCipherSuites", "",
            "Names of cipher suites, separated by semicolons; empty or * for all"),
        FunctionSetting<&SocketSettings::ConfigEnabledProtocols>(
            "SSLEnabledProtocols", "4032",
            "Sum of 48 (SSL 3.0), 192 (TLS 1.0), 768 (TLS 1.1), 3072 (TLS 1.2) and 12288 (TLS 1.3, "
            "which chooses the internal engine)"),
        TlsSetting<&TlsSettings::enableRenegotiation>(
            "SSLEnableRenegotiation", "True", "Lets the peer renegotiate, ten times a minute"),
        TlsSetting<&TlsSettings::includeCertChain>(
            "SSLIncludeCertChain", "False",
            "The certificate events of the system's TLS show the whole chain"),
        TlsSetting<&TlsSettings::provider>("SSLProvider", kDefaultSslProvider, "Only stored"),
        TlsSetting<&TlsSettings::securityFlags>(
            "SSLSecurityFlags", "0",
            "Waives checks of the peer's certificate: 1 its validity period, 0x80000000 its name"),
        ValueSetting<&Values::timeoutInMilliseconds>(
            "TimeoutInMilliseconds", "False",
            "Timeout counts milliseconds; its number stays as it is"),
        TlsSetting<&TlsSettings::useDefaultCredentials>("UseDefaultCredentials", "False",
                                                        "Only stored"),
        ValueSetting<&Values::useGetAddrInfo>("UseGetAddrInfo", "True", "Only stored"),
        FunctionSetting<&SocketSettings::ConfigInternalSecurity>(
            "UseInternalSecurityAPI", "False",
            "Uses the library's own TLS engine in place of the system's"),
        FunctionSetting<&SocketSettings::ConfigUseIPv6>(
            "UseIPv6", "False",
            "True, False, or 2 for IPv6 whenever the name has such an address; answers whether it "
            "is in use"),
        ValueSetting<&Values::useSystemSspi>("UseSystemSSPI", "True",
                                             "NTLM and Negotiate use the system's mechanisms"),
        FunctionSetting<&SocketSettings::ConfigUseWindowsMessages>(
            "UseWindowsMessages", "1",
            "False: only the instance's own calls serve it, and they serve no other; for thread "
            "pools"),
        FunctionSetting<&SocketSettings::ConfigWinsockStatus>("WinsockStatus", kReadOnly,
                                                              "Always 0"),
        FunctionSetting<&SocketSettings::ConfigWinsockVersion>("WinsockVersion", kReadOnly,
                                                               "Always 2.2"),
    };
    static const SettingTable kTable{"Network components", kRows, &ObjectBase::GetSettingTable()};
    return kTable;
}

int SocketSettings::ConfigWinsockStatus(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.Assign("0") : 0;
}

int SocketSettings::ConfigWinsockVersion(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.Assign("2.2") : 0;
}

int SocketSettings::ConfigTrafficType(const ConfigSetting& request, ByteString& reply) {
    const auto* named = std::ranges::find_if(
        kTrafficTypes, [&](std::string_view name) { return request.value.EqualsNoCase(name); });
    if (request.isQuery || named == std::end(kTrafficTypes)) {
        return ConfigValue(values_.qosTrafficType, request, reply);
    }
    values_.qosTrafficType = static_cast<int>(named - kTrafficTypes);
    return 0;
}

int SocketSettings::ConfigUseWindowsMessages(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? ConfigFlag(values_.useWindowsMessages, request, reply)
                           : SetUseWindowsMessages(request.GetBool());
}

int SocketSettings::ConfigEnabledProtocols(const ConfigSetting& request, ByteString& reply) {
    TlsSettings& tls = Tls();
    RETURN_IF_ERROR(ConfigValue(tls.enabledProtocols, request, reply));
    if (!request.isQuery) {
        tls.engineSelector &= ~TlsSettings::kEngineForTls13;
        if ((tls.enabledProtocols & kTls13Bits) == kTls13Bits) {
            tls.engineSelector |= TlsSettings::kEngineForTls13;
        }
    }
    return 0;
}

int SocketSettings::ConfigUseIPv6(const ConfigSetting& request, ByteString& reply) {
    RETURN_IF_ERROR(ConfigValue(values_.ipv6InUse, request, reply));
    if (request.isQuery) {
        return 0;
    }
    values_.ipv6Mode = values_.ipv6InUse ? IPv6Mode::On : IPv6Mode::Off;
    if (request.value.Equals("2")) {
        values_.ipv6Mode = IPv6Mode::Automatic;
        values_.ipv6InUse = true;
    }
    return 0;
}

int SocketSettings::ConfigRecordToString(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.Assign(RecordedTranscript());
    }
    values_.recordToString = request.value.EqualsNoCase("on");
    return 0;
}

int SocketSettings::ConfigInternalSecurity(const ConfigSetting& request, ByteString& reply) {
    bool internal = Tls().engineSelector != 0;
    RETURN_IF_ERROR(ConfigValue(internal, request, reply));
    if (!request.isQuery) {
        Tls().engineSelector = internal ? TlsSettings::kEngineBySetting : 0;
    }
    return 0;
}
