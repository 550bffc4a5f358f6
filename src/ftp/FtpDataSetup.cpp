// Opening a data connection, passive or active.
#include "ftp/FTP.h"
#include "ftp/FtpAddresses.h"
#include "ftp/FtpEvents.h"
#include "runtime/time/DateTime.h"

using platform::Address;
using platform::Family;

namespace {

constexpr Failure kBadEpsvReply{ftp::kProtocolError,
                                "FTP protocol error: invalid server response to EPSV command."};
constexpr char kTryingAnyInterface[] =
    "Could not open a connection bound to a specific interface, trying INADDR_ANY";

}  // namespace

bool FTP::IsIpv6() const {
    return ConnectedAddress().family == Family::IPv6;
}

int FTP::ReportDataFailure(int code) {
    return code == 0 ? 0 : ReportFailure(code, data_.LastErrorText());
}

// They go the way of the control connection, whatever a handler has set since.
void FTP::PrepareDataConnections() {
    data_.CopyTlsSettings(*this);
    // The host is not asked again about the certificate of the control connection.
    data_.Tls().acceptedCertificate = Tls().presentedCertificate;
    data_.Firewall() = UsesProxy() ? ConnectionProxy().ForEveryHost(GetConnectedAddressText())
                                   : FirewallSettings();
}

int FTP::OpenDataConnection() {
    data_.SetTimeout(GetTimeout(), true);
    data_.Settings().timeoutInMilliseconds = Settings().timeoutInMilliseconds;
    data_.Settings().absoluteTimeout = Settings().absoluteTimeout;
    data_.Clock().deadline = Clock().deadline;
    data_.SetCodePage(GetCodePage());
    data_.SetLogDebugFile(LogDebugFile().View());
    data_.SetLogDebugOption(LogDebugOption());
    const bool isSecure = session_.startMode != SslStartMode::None && !session_.useClearDataChannel;
    data_.SetSecure(isSecure);
    if (isSecure) {
        data_.BorrowTls(*this, order_.ResumesControlSession());
    }
    return order_.passive ? OpenPassive() : OpenActive();
}

void FTP::NameDataTranscript(int port) {
    std::string name(Settings().recordToFile.View());
    if (!name.empty()) {
        // A dot in the name of a folder does not count.
        const std::size_t dot = name.find_last_of("./\\");
        name.insert(dot != name.npos && name[dot] == '.' ? dot : name.size(),
                    "_" + std::to_string(port) + "_" + std::to_string(GetUnixTimeMillis()));
    }
    data_.Settings().recordToFile = ByteString(name);
}

// --- Active ---

int FTP::OpenActive() {
    RETURN_IF_ERROR(ReportDataFailure(ListenForServer()));
    const int port = data_.GetListeningPort();
    NameDataTranscript(port);
    const bool isExtended = order_.useEprt || IsIpv6();
    const std::string host =
        order_.activeModeIp.empty() ? GetLocalAddress() : order_.activeModeIp.c_str();
    std::string argument(order_.activeModePortAddress);
    if (argument.empty()) {
        argument = isExtended ? EprtArgument(host, IsIpv6(), port) : PortArgument(host, port);
    }
    return SendCommand(isExtended ? "EPRT" : "PORT", argument);
}

int FTP::ListenForServer() {
    Address local;
    RETURN_IF_ERROR(data_.ReportSocketError(GetSocket().LocalAddress(&local)));
    // Behind a proxy the server's address is unknown.
    const auto server = data_.UsesProxy() ? std::nullopt : std::optional(ConnectedAddress());
    const auto listenOn = [&](int port) {
        local.port = static_cast<std::uint16_t>(port);
        return local.port == port ? data_.Listen(local, server)
                                  : data_.ReportSocketError(platform::kSocketInvalidArgument);
    };
    if (order_.portRange.empty()) {
        return listenOn(order_.dataLocalPort);
    }
    const int first = NextPortOfRange(order_.portRange, order_.portRangeLastPort);
    int port = first, code = 0;
    do {
        // A list without a port must not open one outside it.
        code = listenOn(port == 0 ? -1 : port);
        choices.portRangeLastPort = port;
        port = NextPortOfRange(order_.portRange, port);
    } while ((code == platform::kAddressInUse || code == platform::kSocketAccessDenied) &&
             port != first);
    return code;
}

// --- Passive ---

int FTP::OpenPassive() {
    PassiveAddress address;
    RETURN_IF_ERROR(AskForPassiveAddress(address));
    if (address.host.empty()) {
        // A name may have several addresses, and only this one is known to be our server.
        address.host = data_.UsesProxy() ? RemoteHostAsSet() : GetConnectedAddressText();
    }
    NameDataTranscript(address.port);
    RETURN_IF_ERROR(ConnectData(address.host, address.port));
    if (!order_.blockConnectOnPasv) {
        return 0;
    }
    RETURN_IF_ERROR(WaitUntil([&] { return data_.IsTransportUp() || !data_.IsSocketOpen(); }));
    return CheckGoesOn();
}

// The host is left empty where that of the control connection is to be used.
int FTP::AskForPassiveAddress(PassiveAddress& address) {
    const bool isExtended = order_.useEpsv || IsIpv6();
    RETURN_IF_ERROR(SendCommand(isExtended ? "EPSV" : "PASV"));
    if (!lastReply_.starts_with("22") || (!isExtended && !ReadPasvReply(lastReply_, address))) {
        FireError(ftp::kUnexpectedReply.code, ftp::kUnexpectedReply.text);
        return ReportFailure(ftp::kUnexpectedReply);
    }
    if (isExtended && !ReadEpsvReply(lastReply_, address)) {
        return ReportFailure(kBadEpsvReply);
    }
    if (order_.autoSelectDataIp ? isExtended || address.isLocal
                                : order_.useRemoteHostAddressForPassive) {
        address.host.clear();
    }
    return 0;
}

int FTP::ConnectData(const std::string& host, int port) {
    const bool isIpv6 = !data_.UsesProxy() && host.find(':') != host.npos;
    data_.Settings().ipv6InUse = isIpv6;
    RETURN_IF_ERROR(ReportDataFailure(data_.SetRemoteHost(host.c_str())));
    RETURN_IF_ERROR(ReportDataFailure(data_.SetRemotePort(port)));
    RETURN_IF_ERROR(ReportDataFailure(data_.SetLocalPort(order_.dataLocalPort)));
    const Address& local = LocalBinding(isIpv6 ? Family::IPv6 : Family::IPv4);
    const std::string localHost = local.IsUnspecified() ? "" : platform::AddressText(local);
    RETURN_IF_ERROR(ReportDataFailure(data_.SetLocalHost(localHost.c_str())));
    const int code = data_.Connect(true);
    // One that fails for a lack in our system may stand at the server, which would take it, and not
    // another, for the transfer's.
    if (code == 0 || code == platform::kNoBufferSpace || code == platform::kTooManySockets) {
        return ReportDataFailure(code);
    }
    FireError(code, kTryingAnyInterface);
    RETURN_IF_ERROR(CheckGoesOn());
    RETURN_IF_ERROR(ReportDataFailure(data_.SetLocalHost("")));
    return ReportDataFailure(data_.Connect(true));
}
