#include "ftp/FTP.h"
#include "runtime/SettingTable.h"
#include "runtime/lists/PackedStringList.h"

namespace {

constexpr int kFallbackBlockSize = 65536;

}  // namespace

const SettingTable& FTP::GetSettingTable() const {
    using C = FtpChoices;
    constexpr auto kChoices = &FTP::choices;
    static constexpr SettingRow kRows[] = {
        FieldSetting<kChoices, &C::activeModeIp>(
            "ActiveModeIP", "",
            "The address that PORT and EPRT announce in place of the local one"),
        FieldSetting<kChoices, &C::activeModePortAddress>("ActiveModePORTAddress", "",
                                                          "The whole argument of PORT or EPRT"),
        FieldSetting<kChoices, &C::appendToLocalFile>("AppendToLocalFile", "False",
                                                      "Downloads add to the end of LocalFile"),
        FieldSetting<kChoices, &C::autoSelectDataIp>(
            "AutoSelectDataIP", "True",
            "The server's own address replaces a private, loopback or link-local one in a PASV "
            "reply, and any in an EPSV reply"),
        FieldSetting<kChoices, &C::blockConnectOnPasv>(
            "BlockConnectOnPASV", "False",
            "Waits for a passive data connection before the command is sent"),
        FlagSetting<kChoices, &C::calculatePercentDone>(
            "CalculatePercentDone", "1",
            "Asks SIZE before a download, for PercentDone; servers without SIZE need 0, or "
            "TransferMode 1"),
        FieldSetting<kChoices, &C::listingFilter, &ListingFilter::checkTotalEntry>(
            "CheckTotalEntry", "True", "Skips the \"total\" line of a long listing"),
        FunctionSetting<&FTP::ConfigDataBufferSize>(
            "DIDataBufferSize", "0",
            "Bytes between two Transfer events of an upload: 16000 until this is set; 0 takes "
            "OutBufferSize"),
        FlagSetting<&FTP::DataOptions, &TcpOptions::linger>("DILinger", "1",
                                                            "Linger of data connections"),
        FieldSetting<&FTP::DataOptions, &TcpOptions::lingerSeconds>(
            "DILingerTime", "0", "LingerTime of data connections"),
        FieldSetting<kChoices, &C::dataLocalPort>("DILocalPort", "0",
                                                  "Local port of data connections; 0 for any"),
        FieldSetting<kChoices, &C::fileTimeFormat>(
            "FileTimeFormat", "M/d/yyyy hh:mm:ss tt",
            "Pattern of the property FileTime; empty for the server's text"),
        FunctionSetting<&FTP::ConfigGracefulShutdown>(
            "GracefullyShutDownSSL", "True", "Exchanges close_notify with the server after CCC"),
        FunctionSetting<&FTP::ConfigIgnoreEntries>(
            "IgnoreEntries", "",
            "Listing lines that begin with one of these, separated by commas, are skipped"),
        FunctionSetting<&FTP::ConfigData>(
            "InBufferSize", "1048576",
            "Receive buffer of data connections; until it is set, the system tunes it"),
        FunctionSetting<&FTP::ConfigData>("MaxLineLength", "2048",
                                          "Longest listing line; 65536 bytes are always allowed"),
        FunctionSetting<&FTP::ConfigData>("MaxTransferRate", "0",
                                          "Most bytes a second of an upload; 0 for no limit"),
        FunctionSetting<&FTP::ConfigModeZLevel>("ModeZCompressionLevel", "7",
                                                "Level of MODE Z, on both sides"),
        FunctionSetting<&FTP::ConfigOutBufferSize>(
            "OutBufferSize", "262144",
            "Send buffer of data connections; until it is set, the system tunes it"),
        FunctionSetting<&FTP::ConfigPortRange>("PortRange", "",
                                               "Ports for active mode, as in 5000-5010,6000"),
        FieldSetting<kChoices, &C::portRangeLastPort>("PortRangeLastPort", "0",
                                                      "The one that was taken last"),
        FlagSetting<kChoices, &C::preserveFileTime>(
            "PreserveFileTime", "0",
            "Copies the time of a file: MDTM after a download, MFMT after an upload"),
        FlagSetting<kChoices, &C::realTimeUpload>("RealTimeUpload", "0",
                                                  "Goes on sending a file while it grows"),
        FieldSetting<kChoices, &C::realTimeAgeLimitSeconds>(
            "RealTimeUploadAgeLimit", "1", "Seconds without growth that end such an upload"),
        FieldSetting<kChoices, &C::reuseControlSession>(
            "ReusePISSLSessionInDI", "True",
            "Data connections resume the TLS session of the control connection, while the next is "
            "on too"),
        FieldSetting<kChoices, &C::reuseDataSessions>("ReuseSSLSessionInDI", "True",
                                                      "Data connections resume TLS sessions"),
        FieldSetting<kChoices, &C::singleLineCommandResponse>(
            "SingleLineCommandResponse", "False",
            "A raw command ends with a 1xx reply; an empty one then reads the next"),
        FieldSetting<kChoices, &C::useClearChannel>(
            "UseClearChannel", "False", "Ends TLS on the control connection after the logon (CCC)"),
        FieldSetting<kChoices, &C::useClearDataChannel>(
            "UseClearDataChannel", "False", "Data connections are not protected (PROT C)"),
        FieldSetting<kChoices, &C::useEprt>("UseEPRT", "False",
                                            "EPRT in place of PORT; always so over IPv6"),
        FieldSetting<kChoices, &C::useEpsv>("UseEPSV", "False",
                                            "EPSV in place of PASV; always so over IPv6"),
        FieldSetting<kChoices, &C::useMlsd>("UseMLSD", "False", "Both listings use MLSD"),
        FieldSetting<kChoices, &C::useMlst>("UseMLST", "False",
                                            "Both listings use MLST, unless UseMLSD is on"),
        FunctionSetting<&FTP::ConfigUseModeZ>("UseModeZ", "FALSE",
                                              "Compresses transfers and listings (MODE Z)"),
        FieldSetting<kChoices, &C::useOldAuthSsl>(
            "UseOldAUTHSSL", "False", "AUTH SSL in place of AUTH TLS, and the login after PROT"),
        FieldSetting<kChoices, &C::useProtWhenImplicit>(
            "UseProtWhenImplicit", "True",
            "Sends PBSZ and PROT P after the logon in the start modes 0 and 1"),
        FieldSetting<kChoices, &C::useRemoteHostAddressForPassive>(
            "UseRemoteHostAddressForPassive", "False",
            "With AutoSelectDataIP off, passive data connections always go to the server's own "
            "address"),
        FieldSetting<kChoices, &C::virtualHostName>("VirtualHostName", "",
                                                    "Sent with HOST before the login"),
    };
    static const SettingTable kTable{"FTP", kRows, &ProtocolClient::GetSettingTable()};
    return kTable;
}

int FTP::ConfigData(const ConfigSetting& request, ByteString& reply) {
    return ReportDataFailure(data_.Config(request, reply));
}

int FTP::ConfigGracefulShutdown(const ConfigSetting& request, ByteString& reply) {
    bool on = ShutsTlsDownGracefully();
    return request.isQuery ? ConfigValue(on, request, reply)
                           : ConfigFrom(ProtocolClient::GetSettingTable(), request, reply);
}

int FTP::ConfigDataBufferSize(const ConfigSetting& request, ByteString& reply) {
    RETURN_IF_ERROR(ConfigValue(choices.dataBufferSize, request, reply));
    if (!request.isQuery) {
        const int size = choices.dataBufferSize != 0 ? choices.dataBufferSize
                                                     : DataOptions().outBufferSize.value_or(0);
        choices.uploadBlockSize = size > 0 ? size : kFallbackBlockSize;
    }
    return 0;
}

int FTP::ConfigOutBufferSize(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery && !GetSSLEnabled() && choices.dataBufferSize == 0) {
        choices.uploadBlockSize = request.GetInt() > 0 ? request.GetInt() : kFallbackBlockSize;
    }
    return ConfigData(request, reply);
}

int FTP::ConfigIgnoreEntries(const ConfigSetting& request, ByteString& reply) {
    std::vector<std::string>& prefixes = choices.listingFilter.ignoredPrefixes;
    if (request.isQuery) {
        for (const std::string& prefix : prefixes) {
            RETURN_IF_ERROR(reply.AppendAll({reply.IsEmpty() ? "" : ",", prefix}));
        }
        return 0;
    }
    PackedStringList pieces;
    RETURN_IF_ERROR(SplitAtByte(request.value.View(), ',', pieces));
    prefixes.clear();
    for (int i = 0; i < pieces.Count(); ++i) {
        prefixes.emplace_back(pieces.GetAt(i));
    }
    return 0;
}

int FTP::ConfigPortRange(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery) {
        choices.portRangeLastPort = 0;
    }
    return ConfigValue(choices.portRange, request, reply);
}

// What the server has refused stays as it was: the two sides must agree.
int FTP::ConfigUseModeZ(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.Assign(choices.useModeZ ? "TRUE" : "FALSE");
    }
    if (IsBusy() || IsConnected()) {
        RETURN_IF_ERROR(RunSession(Operation::SetModeZ, request.GetBool() ? "Z" : "S"));
    }
    choices.useModeZ = request.GetBool();
    return 0;
}

int FTP::ConfigModeZLevel(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery && (IsBusy() || IsConnected())) {
        RETURN_IF_ERROR(RunSession(Operation::SetModeZLevel, std::to_string(request.GetInt())));
    }
    return ConfigValue(choices.modeZLevel, request, reply);
}
