#include "component/Exports.h"
#include "components/internet/SocketRows.h"
#include "ftp/FTP.h"
#include "ftp/FtpEvents.h"
#include "net/NetEvents.h"

namespace {

namespace rows = socket_rows;
using Operation = FTP::Operation;

constexpr IndexRange kEntries = Range<&FTP::EntryCount>("Invalid index (EntryIndex).");

constexpr PropertyRow kProperties[] = {
    Property<&FTP::GetAccount, &FTP::SetAccount>(1, "Account", "Sent with ACCT"),
    WriteOnlyProperty<&FTP::RunWith<Operation::RawCommand>>(
        2, "Command", "Writing sends a raw command; its reply is in LastReply"),
    rows::Connected(3),
    Property<&FTP::EntryCount>(4, "DirListCount", "Entries of the last listing"),
    IndexedProperty<&FTP::EntryLine>(5, "DirListEntry", kEntries, "The whole line"),
    IndexedProperty<&FTP::EntryName>(6, "DirListFileName", kEntries,
                                     "The name, as the server wrote it"),
    IndexedProperty<&FTP::EntrySize>(7, "DirListFileSize", kEntries,
                                     "0 when the line has no size; a rounded 1.2K gives 1228"),
    IndexedProperty<&FTP::EntryTime>(8, "DirListFileTime", kEntries,
                                     "The time, as the server wrote it"),
    IndexedProperty<&FTP::EntryIsDirectory>(9, "DirListIsDir", kEntries, "Whether it is a folder"),
    IndexedProperty<&FTP::EntryIsSymlink>(10, "DirListIsSymlink", kEntries, "Always false"),
    Property<&FTP::GetFileExists>(11, "FileExists",
                                  "Reading asks the server whether there is a RemoteFile"),
    Property<&FTP::GetFileSize>(12, "FileSize", "Reading asks for the size of RemoteFile"),
    Property<&FTP::GetFileTime>(
        13, "FileTime", "Reading asks for the time of RemoteFile; local time, in FileTimeFormat"),
    rows::FirewallAutoDetect(14),
    rows::FirewallType(15),
    rows::FirewallHost(16),
    rows::FirewallPassword(17),
    rows::FirewallPort(18),
    rows::FirewallUser(19),
    Property<&FTP::IsIdle>(20, "Idle", "No operation is running"),
    Property<&FTP::GetLastReply>(21, "LastReply", "The last line from the server"),
    Property<&FTP::GetLocalFile, &FTP::SetLocalFile>(
        22, "LocalFile", "The local file of a transfer; a name drops the streams"),
    rows::LocalHost(23),
    Property<&FTP::GetOverwrite, &FTP::SetOverwrite>(
        24, "Overwrite", "A download may write to a LocalFile that exists"),
    Property<&FTP::GetPassive, &FTP::SetPassive>(
        25, "Passive", "The client opens data connections, as it starts; else the server does"),
    Property<&FTP::GetPassword, &FTP::SetPassword>(26, "Password", "Sent with PASS"),
    Property<&FTP::GetRemoteFile, &FTP::SetRemoteFile>(27, "RemoteFile",
                                                       "The file or folder of the next operation"),
    Property<&TcpSocket::GetRemoteAddressText, &FTP::SetRemoteHostOrUrl>(
        28, "RemoteHost",
        "Name or address of the server, or an ftp:// or ftps:// URL; reads as the address"),
    Property<&FTP::GetRemotePath, &FTP::SetRemotePath>(
        29, "RemotePath",
        "The current folder; while connected, reading asks for it and writing changes it"),
    Property<&TcpSocket::GetRemotePort, &FTP::SetServerPort>(30, "RemotePort",
                                                             "Port of the server"),
    rows::SslAcceptServerCertEncoded(31),
    rows::SslCertEncoded(32),
    rows::SslCertStore(33),
    rows::SslCertStorePassword(34),
    rows::SslCertStoreType(35),
    rows::SslCertSubject(36),
    rows::SslEnabled(37),
    rows::SslServerCertEncoded(38),
    rows::SslStartMode(39),
    Property<&FTP::GetStartByte, &FTP::SetStartByte>(
        40, "StartByte", "Where transfers start, in decimal (REST); empty again after a success"),
    rows::Timeout(41),
    Property<&FTP::GetTransferMode, &FTP::SetTransferMode>(
        42, "TransferMode", "1 text, whose line ends the server converts; 0 and 2 binary"),
    Property<&FTP::GetUser, &FTP::SetUser>(43, "User", "Sent with USER"),
};

constexpr MethodRow kMethods[] = {
    Method<&FTP::AbortOperation>(
        2, "Abort", {}, "From a handler: ends the running operation and keeps the session"),
    Method<&FTP::Run<Operation::Append>>(3, "Append", {}, "As Upload, to the end of RemoteFile"),
    rows::Config(4),
    Method<&FTP::RunWith<Operation::DeleteFile>>(5, "DeleteFile", {"fileName"},
                                                 "Deletes a remote file"),
    rows::DoEvents(6),
    Method<&FTP::Run<Operation::Download>>(
        7, "Download", {},
        "Fetches RemoteFile into LocalFile, else the download stream, else Transfer events"),
    Method<&FTP::InterruptSession>(8, "Interrupt", {},
                                   "Ends the running operation and the session at once"),
    Method<&FTP::Run<Operation::ListDirectory>>(
        9, "ListDirectory", {}, "Lists the names in RemoteFile, or in the current folder"),
    Method<&FTP::Run<Operation::ListDirectoryLong>>(10, "ListDirectoryLong", {},
                                                    "The same with sizes, times and kinds"),
    Method<&FTP::Run<Operation::Logoff>>(11, "Logoff", {}, "Says QUIT and closes"),
    Method<&FTP::Run<Operation::Logon>>(
        12, "Logon", {}, "Connects and logs in; other operations do so when they must"),
    Method<&FTP::RunWith<Operation::MakeDirectory>>(13, "MakeDirectory", {"name"},
                                                    "Makes a remote folder"),
    Method<&FTP::RunWith<Operation::RemoveDirectory>>(14, "RemoveDirectory", {"name"},
                                                      "Removes a remote folder"),
    Method<&FTP::RunWith<Operation::RenameFile>>(15, "RenameFile", {"newName"},
                                                 "Renames RemoteFile"),
    Method<&FTP::Reset>(16, "Reset", {},
                        "While not connected: gives every property and setting its default"),
    Method<&FTP::SetDownloadStream>(17, "SetDownloadStream", {"stream"},
                                    "Downloads go there; a stream empties LocalFile"),
    Method<&FTP::SetUploadStream>(18, "SetUploadStream", {"stream"},
                                  "Uploads come from there; a stream empties LocalFile"),
    Method<&FTP::Run<Operation::StoreUnique>>(19, "StoreUnique", {},
                                              "As Upload, under a name that the server chooses"),
    Method<&FTP::Run<Operation::Upload>>(20, "Upload", {},
                                         "Stores LocalFile or the upload stream as RemoteFile"),
};

constexpr const EventType* kEvents[] = {
    &kConnectionStatusEvent, &ftp::kDirListEvent,
    &ftp::kEndTransferEvent, &kErrorEvent,
    &ftp::kPiTrailEvent,     &kSslServerAuthenticationEvent,
    &kSslStatusEvent,        &ftp::kStartTransferEvent,
    &ftp::kTransferEvent,
};

}  // namespace

extern constexpr ComponentType kFTP{"FTP",   CreateEngine<FTP>,    kProperties,         kMethods,
                                    kEvents, SocketLibraryStartup, SocketLibraryCleanup};
EXPORT_COMPONENT(FTP, kFTP)
