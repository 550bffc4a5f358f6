/*
 * Serves the named settings of an SFTP client: a table binds each name to a plain field or to a
 * handler, and the handlers deal with the cases where storing a value is not enough. A handler
 * gets a request, whose isQuery tells reading from writing, fills the reply and returns 0 or a
 * failure code. Some handlers are actions that ask the server and wait for it, so other code of
 * the program can run in between. Names that are not found here belong to the table of SshClient,
 * to which this one is chained.
 */
#include <algorithm>

#include "runtime/SettingTable.h"
#include "runtime/codec/Escapes.h"
#include "ssh/sftp/SFTP.h"

// Goes through an int, because the setting is a number outside and a bool inside. The range is
// checked before anything is stored: 2 ends with code 202 and the mode stays as it was, while a
// query skips the check.
int SFTP::ConfigTransferMode(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery && request.GetInt64() != 0 && request.GetInt64() != 1) {
        return ReportFailure(202, "TransferMode must be either tmBinary or tmASCII.");
    }
    int mode = Sftp().textMode ? 1 : 0;
    RETURN_IF_ERROR(ConfigValue(mode, request, reply));
    // A failure of ConfigValue has returned by now, so textMode changes only after success.
    Sftp().textMode = mode == 1;
    return 0;
}

int SFTP::ConfigMaxFileData(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.AssignInt64(Sftp().maxFileData);
    }
    // Zero leaves the old size in place. Other values are clamped while still 64 bits wide, so the
    // cast cannot lose anything: 1000 becomes 4096, and 4294967297, which would shrink to 1 if it
    // were cast first, becomes 131072.
    if (const std::int64_t size = request.GetInt64(); size != 0) {
        Sftp().maxFileData = static_cast<int>(std::clamp<std::int64_t>(size, 4096, 131072));
    }
    return 0;
}

int SFTP::ConfigMaxOutstanding(const ConfigSetting& request, ByteString& reply) {
    RETURN_IF_ERROR(ConfigValue(Sftp().maxOutstanding, request, reply));
    // The cap follows the store, so a greater number is not refused but lowered to
    // kMostOutstanding, and the caller sees success.
    Sftp().maxOutstanding = std::min(Sftp().maxOutstanding, SftpSettings::kMostOutstanding);
    return 0;
}

int SFTP::ConfigSymlinkAttributes(const ConfigSetting& request, ByteString& reply) {
    // Must come before ConfigValue, which overwrites the old choice that is compared here.
    // Attributes fetched under the other choice may describe the link instead of its target, or
    // the reverse, so they are dropped; writing the same value again keeps them.
    if (!request.isQuery && request.GetBool() != Sftp().getsSymlinkAttributes) {
        ClearAttributes();
    }
    return ConfigValue(Sftp().getsSymlinkAttributes, request, reply);
}

int SFTP::ConfigNegotiatedVersion(const ConfigSetting& request, ByteString& reply) {
    // A write is answered like an unknown name, since the version comes out of the negotiation in
    // Connect.
    return request.isQuery ? reply.AssignInt64(Version()) : ReportUnknownSetting(reply);
}

// The four that ask the server fill the reply last, since their handlers may call Config.

int SFTP::ConfigReadLink(const ConfigSetting& request, ByteString& reply) {
    // The path arrives as the value of a write, so a query has nothing to resolve.
    if (request.isQuery) {
        return ReportUnknownSetting(reply);
    }
    RETURN_IF_ERROR(RequireSession());
    if (Version() < 3) {
        return ReportFailure(kSftpRefused,
                             {"Not supported for SFTP version ", std::to_string(Version())});
    }
    const std::string_view path = request.value.View();
    SftpAnswer answer;
    // NoSuchFile is passed as the accepted status: Transact then returns 0 with isStatus set, and
    // the message below can name the path. Another refusal has already returned as a failure, and
    // so has an Ok status, because a name was expected.
    RETURN_IF_ERROR(Transact(SshWriter(sftp_message::kReadLink).Text(path),
                             {"Read link.", sftp_message::kName, SftpStatus::NoSuchFile}, answer));
    if (answer.isStatus) {
        return ReportFailure(kSftpNoSuchPath, {"Cannot resolve symbol link \"", path,
                                               "\": link target does not exist."});
    }
    answer.fields.U32();  // the count
    // The view points into the bytes that answer holds, so answer has to live until the reply is
    // assigned.
    const std::string_view target = answer.fields.Text();
    // One check after both reads is enough, because it asks whether the reader has failed at any
    // of them. It must precede the use of target.
    RETURN_IF_ERROR(CheckFields(answer));
    return reply.Assign(target);
}

// Lets a caller send a packet of its own making. The four id bytes in the input are dropped and
// SendRequest puts in a fresh id, without which the answer could not be matched. The answer comes
// back as hex whatever its type, so a status that tells of a refusal still gives code 0.
int SFTP::ConfigRawPacket(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return ReportUnknownSetting(reply);
    }
    RETURN_IF_ERROR(RequireSession());
    ByteString bytes;
    RETURN_IF_ERROR(bytes.AppendHexDecoded(request.value.Data()));
    ByteReader packet(bytes.View());
    const std::uint8_t type = packet.U8();
    // An init packet has no id, so nothing is skipped for it. For the input 04 00000000 00000001
    // 41 the type is 4, four bytes are dropped, and the five bytes from 00000001 on are sent as
    // fields.
    packet.Bytes(type == sftp_message::kInit ? 0 : 4);  // the place for the id
    // Catches empty input as well as a packet that ends within the id, before anything is sent.
    if (packet.HasFailed()) {
        return ReportFailure(kSshShortMessage.code, "The packet needs a type and room for its id.");
    }
    const SftpRequest sent = SendRequest(SshWriter(type).Raw(packet.Rest()).View());
    RETURN_IF_ERROR(WaitResponse(sent));
    // CheckAnswer, which logs the answers of ordinary requests, is not used here, so the answer is
    // logged by hand.
    LogSftpPacket(sent.Answer(), false);
    return reply.Assign(HexText(sent.Answer()));
}

// An action that is started by a query, unlike ReadLink, which needs a value. The outcome lies in
// the return code alone.
int SFTP::ConfigCheckHash(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery) {
        return ReportUnknownSetting(reply);
    }
    const int code = Run(Operation::Other, [this] {
        return WithRemoteFile(order_.remoteFile, SftpOpenMode::Read,
                              [this](const std::string& handle) { return CompareHashes(handle); });
    });
    // Cleared after Run and not before, since a handler that runs meanwhile may have put something
    // into the same reply.
    reply.Clear();
    return code;
}

int SFTP::ConfigSpaceInfo(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery) {
        return ReportUnknownSetting(reply);
    }
    // The numbers do not come back in the reply; they are read afterwards through FreeSpace and
    // TotalSpace.
    const int code = Run(Operation::Other, [this] { return QuerySpace(); });
    reply.Clear();
    return code;
}

int SFTP::ConfigRemotePath(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.Assign(Folder());
    }
    // Nothing is sent to the server here. The folder is stored first because remotePath_ is
    // derived from it, and a path set without a connection is marked as untried.
    folder_ = request.value.View();
    remotePath_ = RemoteFolder(folder_);
    isPathUntried_ = !IsConnected();
    return 0;
}

// What a server announces holds for its session.
int SFTP::ConfigServerEol(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.Assign(ServerEol());
    }
    // Drops the line end that NegotiateVersion took from the server, so that it no longer stands
    // beside the one set here. A later Connect can fill it again. A query has returned above and
    // leaves it alone.
    announcedEol_.clear();
    return ConfigValue(Sftp().serverEol, request, reply);
}

const SettingTable& SFTP::GetSettingTable() const {
    // Rows for the nested settings name this accessor and then a field, so the table refers to no
    // particular object and one table serves all clients.
    constexpr auto kSftp = &SftpClient::Sftp;
    // The rows are sorted by name without regard to case; put new ones in their place.
    // FunctionSetting leads to the handlers above, where a write needs a check or has a side
    // effect, or where the name is an action.
    static constexpr SettingRow kRows[] = {
        FlagSetting<kSftp, &SftpSettings::allowsBackslash>(
            "AllowBackslashInName", "0", "A backslash in a remote name does not separate folders"),
        FieldSetting<kSftp, &SftpSettings::pipelines>(
            "AsyncTransfer", "True", "Transfers keep MaxOutstandingPackets requests under way"),
        FunctionSetting<&SFTP::ConfigCheckHash>(
            "CheckFileHash", kAction,
            "Compares LocalFile with the server's hash of RemoteFile; 1109 when they differ"),
        FlagSetting<kSftp, &SftpSettings::disablesRealPath>(
            "DisableRealPath", "0", "RemotePath is not resolved by the server"),
        FieldSetting<kSftp, &SftpSettings::fileMaskDelimiter>(
            "FileMaskDelimiter", "", "Separates several masks in the RemoteFile of a listing"),
        FieldSetting<kSftp, &SftpSettings::fileTimeFormat>(
            "FileTimeFormat", "", "Of the times in a listing; empty for MM/dd/yyyy HH:mm:ss"),
        FieldSetting<&SFTP::freeSpace_>("FreeSpace", kReadOnly, "In bytes, after GetSpaceInfo"),
        FunctionSetting<&SFTP::ConfigSpaceInfo>("GetSpaceInfo", kAction,
                                                "Asks for the space at RemotePath"),
        FunctionSetting<&SFTP::ConfigSymlinkAttributes>(
            "GetSymLinkAttrs", "False", "The attributes of a link are its own, not its target's"),
        FlagSetting<kSftp, &SftpSettings::masksIgnoreCase>("IgnoreFileMaskCasing", "1",
                                                           "Masks match in any case of letters"),
        FieldSetting<kSftp, &SftpSettings::localEol>("LocalEOL", Varies("CR LF"),
                                                     "The line end of local files in text mode"),
        FunctionSetting<&SFTP::ConfigMaxFileData>("MaxFileData", "32768",
                                                  "Bytes in one read or write, 4096 to 131072"),
        FunctionSetting<&SFTP::ConfigMaxOutstanding>("MaxOutstandingPackets", "8",
                                                     "Requests under way for each file, 1 to 128"),
        FunctionSetting<&SFTP::ConfigNegotiatedVersion>("NegotiatedProtocolVersion", kReadOnly,
                                                        "The version of the last session"),
        FieldSetting<kSftp, &SftpSettings::preservesFileTime>(
            "PreserveFileTime", "False", "A transferred file gets the times of its original"),
        FieldSetting<kSftp, &SftpSettings::protocolVersion>("ProtocolVersion", "3",
                                                            "The highest version to use, up to 6"),
        FunctionSetting<&SFTP::ConfigReadLink>("ReadLink", kAction,
                                               "ReadLink=path answers the target of that link"),
        FieldSetting<kSftp, &SftpSettings::realPathControl>(
            "RealPathControlFlag", "1",
            "Whether a resolved path must exist, in version 6: 1 no check, 2 look, 3 it must"),
        FieldSetting<kSftp, &SftpSettings::uploadsInRealTime>(
            "RealTimeUpload", "False", "An upload waits for its file to grow"),
        FieldSetting<kSftp, &SftpSettings::realTimeAgeSeconds>(
            "RealTimeUploadAgeLimit", "1", "Seconds without new data that end such an upload"),
        FunctionSetting<&SFTP::ConfigRemotePath>("ResetRemotePath", ".",
                                                 "RemotePath, which is set just as it is given"),
        FunctionSetting<&SFTP::ConfigRawPacket>(
            "SendSFTPPacket", kAction,
            "Sends a packet in hex (type, four bytes for the id, fields) and answers the reply"),
        FunctionSetting<&SFTP::ConfigServerEol>("ServerEOL",
                                                Varies("CR LF, or what the server announces"),
                                                "The line end of remote files in text mode"),
        FieldSetting<kSftp, &SftpSettings::simultaneousTransfers>(
            "SimultaneousTransferLimit", "5", "Files of the queue that move at once"),
        InheritedSetting("SSHCompressionAlgorithms", "none,zlib"),
        FieldSetting<&SFTP::startByte>("StartByte", "0", "The property of that name"),
        FieldSetting<&SFTP::totalSpace_>("TotalSpace", kReadOnly, "In bytes, after GetSpaceInfo"),
        FunctionSetting<&SFTP::ConfigTransferMode>("TransferMode", "0",
                                                   "0 binary, 1 text with its line ends converted"),
        FieldSetting<kSftp, &SftpSettings::transferredDataLimit>(
            "TransferredDataLimit", "0", "The most bytes of the next download; 0 for all"),
        FieldSetting<kSftp, &SftpSettings::usesServerFileTime>(
            "UseServerFileTime", "False", "The times of a listing are UTC, not local"),
    };
    // Built once, at the first call, and alive until the program ends, so the returned reference
    // stays valid. The qualified call picks the table of the base class; without the qualifier it
    // would enter this method again while kTable is still being built.
    static const SettingTable kTable{"SFTP", kRows, &SshClient::GetSettingTable()};
    return kTable;
}
