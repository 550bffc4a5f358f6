// The tables of SFTP.
#include "component/ComponentType.h"
#include "component/Exports.h"
#include "components/internet/SocketRows.h"
#include "net/NetEvents.h"
#include "ssh/SshEvents.h"
#include "ssh/sftp/SFTP.h"
#include "ssh/sftp/SftpEvents.h"

namespace {

namespace rows = socket_rows;
using Attributes = SftpAttributes;
using Entry = SFTP::DirEntry;

// The table is a constant but the number of entries isn't, so the range holds the member function
// that gives it, the same one that DirListCount reads. Six rows share this range, so that an index
// outside the listing meets the same message and the same error code in each of them.
constexpr IndexRange kEntries =
    Range<&SFTP::GetEntryCount>("Invalid DirListIndex", kBadArgument, false);

// Makes the row for one field of a listed entry. With `auto` the pointer may be to a member of
// whatever type, so names, the size and the yes-or-no fields go through one helper. No setter is
// passed on, which leaves these rows read-only: they show what the last listing delivered.
template <auto kField>
constexpr PropertyRow EntryRow(int id, const char* name, const char* summary) {
    // The field travels on as a template argument, not as a value, so each row has a getter of its
    // own and nothing has to be looked up by number at run time.
    return IndexedProperty<&SFTP::GetEntryField<kField>>(id, name, kEntries, summary);
}

// The read-only form. It shares its name and its parameters with the form below, and the template
// arguments alone decide between them: a row that gives just the field can only mean this one,
// because a flag and a value type can't be deduced, and a row that gives three arguments can only
// mean the other.
template <auto kField>
constexpr PropertyRow AttributeRow(int id, const char* name, const char* summary) {
    // There is no index range here, unlike in EntryRow: these rows speak of one file at a time,
    // not of a list.
    return Property<&SFTP::GetAttribute<kField>>(id, name, summary);
}

// One that the host may write, and the flag under which it is sent then.
template <auto kField, std::uint32_t kFlag, class Value>
constexpr PropertyRow AttributeRow(int id, const char* name, const char* summary) {
    // `Value` is the type in which the host hands over the new value: a 64-bit integer for times,
    // a text for names and the ACL, an int for the mode. Owner and group pass the same flag, so
    // the flag alone doesn't tell which of the two was written.
    return Property<&SFTP::GetAttribute<kField>, &SFTP::SetAttribute<kField, kFlag, Value>>(
        id, name, summary);
}

// Takes the row that socket components share and changes only the text. Number, name and accessors
// stay as the shared helper made them, so a change there reaches this component too.
constexpr PropertyRow TimeoutRow(int id) {
    PropertyRow row = rows::Timeout(id);
    // `row` is a copy, so other components keep their own wording. The text is a literal and lives
    // as long as the table that refers to it.
    row.summary = "Seconds of silence that end an operation; with 0 it waits for ever";
    return row;
}

// Shared by the times of access and of modification; the creation time has a text of its own,
// since it adds a condition on the version. A value of 1000 is one second past midnight on 1
// January 1970.
constexpr char kTime[] = "Milliseconds since 1970, UTC";

// Each row gives the accessors as template arguments, then number, name and summary; one accessor
// makes a property read-only, two make it writable. Overwrite, SSHHost, SSHPort and StartByte name
// the same member twice and so are read and written directly, without a function that could check
// the value. The numbers run from 1 to 52 without a gap and stand in the rows themselves, so
// moving a row doesn't renumber it. FileAttrPermissions and FileAttrPermissionsOctal show one mode
// in two ways: 420 in the first is 644 in the second, as 6 * 64 + 4 * 8 + 4.
constexpr PropertyRow kProperties[] = {
    rows::Connected(1),
    Property<&SFTP::GetEntryCount>(2, "DirListCount", "Number of entries of the last listing"),
    EntryRow<&Entry::longName>(3, "DirListDirEntry",
                               "The server's line for the entry; from version 4 on, its name"),
    EntryRow<&Entry::fileName>(
        4, "DirListFileName", "The name as the server sent it: check it before it is a local path"),
    EntryRow<&Entry::size>(5, "DirListFileSize", "In bytes"),
    EntryRow<&Entry::timeText>(6, "DirListFileTime", "Of the last change, in FileTimeFormat"),
    EntryRow<&Entry::isDirectory>(7, "DirListIsDir", "Whether it is a folder"),
    EntryRow<&Entry::isSymlink>(8, "DirListIsSymlink", "Whether it is a symbolic link"),
    AttributeRow<&Attributes::accessTime, Attributes::kAccessTime, std::int64_t>(
        9, "FileAttrAccessTime", kTime),
    AttributeRow<&Attributes::acl, Attributes::kAcl, const char*>(10, "FileAttrACL",
                                                                  "From version 4 on"),
    AttributeRow<&Attributes::allocationSize>(11, "FileAttrAllocationSize",
                                              "Bytes on the disk, in version 6"),
    AttributeRow<&Attributes::attributeBits>(12, "FileAttrAttributeBits", "From version 5 on"),
    AttributeRow<&Attributes::attributeBitsValid>(13, "FileAttrAttributeBitsValid",
                                                  "Which of those count, in version 6"),
    AttributeRow<&Attributes::creationTime, Attributes::kCreateTime, std::int64_t>(
        14, "FileAttrCreationTime", "Milliseconds since 1970, UTC; from version 4 on"),
    AttributeRow<&Attributes::type>(
        15, "FileAttrFileType",
        "1 file, 2 folder, 3 link, 4 special, 5 unknown, 6 socket, 7 and 8 devices, 9 pipe"),
    AttributeRow<&Attributes::group, Attributes::kOwnerGroup, const char*>(
        16, "FileAttrGroup", "A name; below version 4, a number"),
    AttributeRow<&Attributes::IsDirectory>(17, "FileAttrIsDir", "Whether RemoteFile is a folder"),
    AttributeRow<&Attributes::IsSymlink>(18, "FileAttrIsSymlink",
                                         "Whether it is a link, with GetSymLinkAttrs"),
    AttributeRow<&Attributes::modifiedTime, Attributes::kModifyTime, std::int64_t>(
        19, "FileAttrModifiedTime", kTime),
    AttributeRow<&Attributes::owner, Attributes::kOwnerGroup, const char*>(
        20, "FileAttrOwner", "A name; below version 4, a number"),
    AttributeRow<&Attributes::permissions, Attributes::kPermissions, int>(21, "FileAttrPermissions",
                                                                          "The POSIX mode"),
    Property<&SFTP::GetPermissionsOctal, &SFTP::SetPermissionsOctal>(22, "FileAttrPermissionsOctal",
                                                                     "The same in octal digits"),
    AttributeRow<&Attributes::size>(23, "FileAttrSize", "In bytes"),
    Property<&SFTP::FileExists>(24, "FileExists",
                                "Whether RemoteFile exists; False also without a connection"),
    rows::FirewallAutoDetect(25),
    rows::FirewallType(26),
    rows::FirewallHost(27),
    rows::FirewallPassword(28),
    rows::FirewallPort(29),
    rows::FirewallUser(30),
    Property<&SFTP::IsIdle>(31, "Idle", "No operation is running"),
    Property<&SFTP::GetLocalFile, &SFTP::SetLocalFile>(
        32, "LocalFile", "Of transfers; a download without one goes to the Transfer event alone"),
    rows::LocalHost(33),
    rows::LocalPort(34),
    Property<&SFTP::overwrite, &SFTP::overwrite>(35, "Overwrite",
                                                 "Transfers may replace a file that exists"),
    Property<&SFTP::GetRemoteFile, &SFTP::SetRemoteFile>(
        36, "RemoteFile", "Of transfers, renaming and attributes; the mask of a listing"),
    Property<&SFTP::GetRemotePath, &SFTP::SetRemotePath>(
        37, "RemotePath", "The current folder; writing a relative path moves on from there"),
    Property<&SFTP::GetAcceptedHostKey, &SFTP::SetAcceptedHostKey>(
        38, "SSHAcceptServerHostKeyEncoded", "A host key to trust, as a key line or a certificate"),
    Property<&SFTP::GetAuthMode, &SFTP::SetAuthMode>(
        39, "SSHAuthMode",
        "5 allows GSS-API, 6 leaves all to SSHCustomAuth; others change nothing"),
    Property<&SFTP::GetCertEncoded, &SFTP::SetCertEncoded>(40, "SSHCertEncoded",
                                                           "The user's key or certificate itself"),
    Property<&SFTP::GetCertStore, &SFTP::SetCertStore>(
        41, "SSHCertStore", "Name, path or content of the store with the user's key"),
    Property<&SFTP::GetCertStorePassword, &SFTP::SetCertStorePassword>(42, "SSHCertStorePassword",
                                                                       "Its password or PIN"),
    Property<&SFTP::GetCertStoreType, &SFTP::SetCertStoreType>(43, "SSHCertStoreType",
                                                               "Its type, as in CertMgr"),
    Property<&SFTP::GetCertSubject, &SFTP::SetCertSubject>(
        44, "SSHCertSubject", "Writing opens the store and selects the key; \"*\" takes the first"),
    Property<&SFTP::GetCompressionAlgorithms, &SFTP::SetCompressionAlgorithms>(
        45, "SSHCompressionAlgorithms", "Of none, zlib and zlib@openssh.com, the best first"),
    Property<&SFTP::GetEncryptionAlgorithms, &SFTP::SetEncryptionAlgorithms>(
        46, "SSHEncryptionAlgorithms", "The ciphers, the best first"),
    Property<&SFTP::sshHost, &SFTP::sshHost>(47, "SSHHost", "Name or address of the server"),
    Property<&SFTP::GetPassword, &SFTP::SetPassword>(48, "SSHPassword", "The user's password"),
    Property<&SFTP::sshPort, &SFTP::sshPort>(49, "SSHPort", "Port of the server"),
    Property<&SFTP::GetUser, &SFTP::SetUser>(50, "SSHUser", "The user's name"),
    Property<&SFTP::startByte, &SFTP::startByte>(51, "StartByte",
                                                 "Where the next transfer resumes, in both files"),
    TimeoutRow(52),
};

// A member function's type doesn't hold the names of its parameters, so each row spells them out
// in the order of the function; empty braces mean that there are none. The name for the host is
// separate from the C++ one: Interrupt calls InterruptOperation and SSHLogon calls LogonTo, so
// renaming a member leaves the host's name alone. Numbers run from 2 to 26 here. In the packet and
// SSH parameter rows the last parameter stands for the result: EncodePacket turns the byte 0x1F
// into the text 1f. QueueFile comes before the Download, Upload or Append that is to use the
// queue.
constexpr MethodRow kMethods[] = {
    Method<&SFTP::Append>(2, "Append", {}, "Adds LocalFile to the end of RemoteFile"),
    rows::Config(3),
    Method<&SFTP::CreateFile>(4, "CreateFile", {"fileName"}, "Creates an empty remote file"),
    Method<&SFTP::DecodePacket>(5, "DecodePacket", {"hex", "packet"}, "The bytes of a hex text"),
    Method<&SFTP::DeleteFile>(6, "DeleteFile", {"fileName"}, "Deletes a remote file"),
    rows::DoEvents(7),
    Method<&SFTP::Download>(8, "Download", {}, "Fetches RemoteFile, or the files of the queue"),
    Method<&SFTP::EncodePacket>(9, "EncodePacket", {"packet", "hex"}, "Bytes as lower-case hex"),
    Method<&SFTP::GetSshParam>(10, "GetSSHParam", {"payload", "field", "value"},
                               "A field of an SSH message, by name or by a format such as %s,i"),
    Method<&SFTP::GetSshParamBytes>(11, "GetSSHParamBytes", {"payload", "field", "value"},
                                    "The same, as bytes"),
    Method<&SFTP::InterruptOperation>(12, "Interrupt", {},
                                      "From a handler: ends a download, upload or listing; any "
                                      "other operation with its connection"),
    Method<&SFTP::ListDirectory>(13, "ListDirectory", {},
                                 "Lists RemotePath, with RemoteFile as the mask"),
    Method<&SFTP::MakeDirectory>(14, "MakeDirectory", {"path"},
                                 "Creates a folder, and those above it that are missing"),
    Method<&SFTP::QueueFile>(15, "QueueFile", {"localFile", "remoteFile"},
                             "Adds a file to the next Download, Upload or Append"),
    Method<&SFTP::RemoveDirectory>(16, "RemoveDirectory", {"path"}, "Removes an empty folder"),
    Method<&SFTP::RenameFile>(17, "RenameFile", {"newName"}, "Gives RemoteFile a new name"),
    Method<&SFTP::Reset>(18, "Reset", {},
                         "Forgets user, files and lists, and turns Overwrite on; stays connected"),
    Method<&SFTP::ResetQueue>(19, "ResetQueue", {}, "Empties the queue"),
    Method<&SFTP::SetDownloadStream>(20, "SetDownloadStream", {"stream"},
                                     "Takes downloads in place of LocalFile"),
    Method<&SFTP::SetSshParam>(21, "SetSSHParam", {"payload", "fieldType", "fieldValue", "result"},
                               "The message with a further field of type s, sb, l, i, b or f"),
    Method<&SFTP::SetUploadStream>(22, "SetUploadStream", {"stream"},
                                   "Gives uploads in place of LocalFile"),
    Method<&SFTP::Logoff>(23, "SSHLogoff", {}, "Closes the connection"),
    Method<&SFTP::LogonTo>(24, "SSHLogon", {"host", "port"},
                           "Connects, checks the host key and authenticates"),
    Method<&SFTP::UpdateFileAttributes>(25, "UpdateFileAttributes", {},
                                        "Sends the FileAttr properties that were written"),
    Method<&SFTP::Upload>(26, "Upload", {},
                          "Stores LocalFile as RemoteFile, or those of the queue"),
};

// Holds pointers, so the events of connections, logging and SSH remain the single objects that
// their own headers declare, and only the five from sftp_events belong to this protocol. Unlike
// properties and methods, the entries carry no number here. Their place is the only order that the
// table gives them, and an event put in the middle moves those behind it.
constexpr const EventType* kEvents[] = {
    &kConnectedEvent,
    &kConnectionStatusEvent,
    &sftp_events::kDirList,
    &kDisconnectedEvent,
    &sftp_events::kEndTransfer,
    &sftp_events::kError,
    &kLogEvent,
    &kSshCustomAuthEvent,
    &kSshKeyboardInteractiveEvent,
    &kSshServerAuthenticationEvent,
    &kSshStatusEvent,
    &sftp_events::kStartTransfer,
    &sftp_events::kTransfer,
};

}  // namespace

// Ties the three tables to the function that creates an SFTP object and to the start and end of
// the socket library. Those functions are only handed over here, not called. Constants at
// namespace scope are private to their source file by default, so `extern` is needed to make this
// one visible to others; the tables themselves stay hidden and are reached through it. The values
// are matched by position and must keep the order of ComponentType.
extern constexpr ComponentType kSFTP{"SFTP",  CreateEngine<SFTP>,   kProperties,         kMethods,
                                     kEvents, SocketLibraryStartup, SocketLibraryCleanup};
// Stands last and outside the unnamed namespace, because it refers to kSFTP, which has to be
// declared by then.
EXPORT_COMPONENT(SFTP, kSFTP)
