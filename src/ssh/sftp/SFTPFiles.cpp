// Paths, folders, listings and attributes.
#include <algorithm>

#include "runtime/text/TextHelpers.h"
#include "ssh/sftp/SFTP.h"
#include "ssh/sftp/SftpEvents.h"
#include "ssh/sftp/SftpTexts.h"

using namespace sftp_message;

namespace {

constexpr Failure kNoAttributes{kSftpBadAttributes,
                                "FileAttributes must be set to a valid value before attempting to "
                                "update remote file properties."};
constexpr Failure kBadOctal{202, "PermissionsOctal contains invalid data."};
constexpr Failure kNoNameToRename{kSftpNoFileName,
                                  "You must set RemoteFile and give a new name before renaming."};
constexpr Failure kNoRenaming{1104, "Server does not support renaming (version 1)."};
constexpr Failure kNoRemotePath{kSftpNoSuchPath,
                                "You must set RemotePath before attempting to list the directory."};

}  // namespace

// --- Paths ---

void SFTP::SetRemoteFile(const char* name) {
    // The attributes belong to the file named before, so they go, together with those the host has
    // written but not yet sent.
    remoteFile_ = ViewOf(name);
    ClearAttributes();
}

// Replaces the path by the server's form of it, and only on success. A status of NoSuchFile is let
// through as an answer, so that the failure can name the path.
int SFTP::ResolvePath(std::string& path) {
    SftpAnswer answer;
    RETURN_IF_ERROR(Transact(RealPathRequest(Version(), path, order_.settings.realPathControl),
                             {"Canonicalize path", kName, SftpStatus::NoSuchFile}, answer));
    if (answer.isStatus) {
        return ReportFailure(kSftpNoSuchPath,
                             {"Cannot resolve path \"", path, "\": path does not exist."});
    }
    answer.fields.U32();  // the count
    const std::string_view resolved = answer.fields.Text();
    RETURN_IF_ERROR(CheckFields(answer));
    // The result ends in one added slash at most: "/home/a" becomes "/home/a/", while "/" stays.
    path = JoinPieces({resolved, resolved.ends_with('/') ? "" : "/"});
    return 0;
}

// Here and below the argument is copied first: it may be one of our own texts, and the logon or a
// handler may replace it.
int SFTP::SetRemotePath(const char* path) {
    const bool inSession = IsConnected();
    return Run(Operation::NeedsNoSession, [this, inSession, name = std::string(ViewOf(path))] {
        // Without a session, a path goes on from the one before it only if no logon has been tried
        // in between: "a" and then "b" lead to b below a, but after a logon attempt "b" starts
        // afresh.
        return ChangePath(name.empty() ? "." : name, inSession ? SuitsOrder() : isPathUntried_);
    });
}

// It goes on from the current folder of a session, or from what was written for the next one.
int SFTP::ChangePath(std::string name, bool goesOn) {
    std::string place;
    if (IsConnected()) {
        std::string path = order_.folder.empty() ? name : JoinPath(name);
        if (!order_.settings.disablesRealPath) {
            path += path.ends_with('/') ? "" : "/";
            // A path that cannot be resolved ends the call here, before folder_, remotePath_ or
            // the listing has changed.
            RETURN_IF_ERROR(ResolvePath(path));
            // Where links are on the way, going up on the server can lead elsewhere than the text
            // suggests, so for an upward name the resolved path is handed on too.
            place = RemoteFolder::IsUpward(name) ? path : "";
        }
        folder_ = path;
    }
    if (!order_.settings.allowsBackslash) {
        std::ranges::replace(name, '\\', '/');
    }
    // A path of "." counts as none, so the new name replaces it instead of being added.
    if (goesOn && remotePath_.Text() != ".") {
        remotePath_.Go(name, place);
    } else {
        remotePath_ = RemoteFolder(name);
    }
    isPathUntried_ = !IsConnected();
    entries_.clear();
    ClearAttributes();
    return 0;
}

// A missing file is an answer here and not a failure. The existence is set only when the result is
// 0.
int SFTP::TestExistence(std::string_view path, Existence& existence) {
    SftpAnswer answer;
    RETURN_IF_ERROR(Transact(StatRequest(Version(), path, true, 0),
                             {sftp_expect::kAttributes.operation, kAttrs, SftpStatus::NoSuchFile},
                             answer));
    SftpAttributes found;
    if (answer.isStatus) {
        existence = Existence::Missing;
    } else if (found.Decode(answer.fields, Version()) && found.IsKnownToBeFile(Version())) {
        existence = Existence::File;
    } else {
        // This also takes in attributes that cannot be decoded or do not tell the type, so it
        // means no more than that something is there which is not known to be a file.
        existence = Existence::Other;
    }
    return 0;
}

bool SFTP::FileExists() {
    Existence existence{};
    // The order of the tests matters: without a session nothing is asked, and RequireSession must
    // come before JoinPath because it renews the folder when the component is idle.
    return HasSftpSession() && RequireSession() == 0 &&
           TestExistence(JoinPath(remoteFile_), existence) == 0 && existence != Existence::Missing;
}

// --- Handles ---

// The first failure is the result. After a time-out the close is not waited for.
int SFTP::WithHandle(const SshWriter& open, const SftpExpectation& expected, bool closeMatters,
                     const std::function<int(const std::string&)>& work) {
    SftpAnswer answer;
    RETURN_IF_ERROR(Transact(open, expected, answer));
    const std::string handle(answer.fields.Text());
    RETURN_IF_ERROR(CheckFields(answer));
    const int code = work(handle);
    // Kept across the close, which may fail with an error of its own; the last line puts back the
    // code and text of the work.
    const std::string text = LastErrorText();
    SshWriter close(kClose);
    close.Text(handle);
    // A listing stopped by InterruptOperation ends with this code as well, so its handle is closed
    // in the same way.
    if (code == kInterrupted.code) {
        SendRequest(close.View());
        Flush();
    } else if (const int closed = Transact(close, sftp_expect::kClosed);
               closeMatters && code == 0) {
        // The close has been sent and answered whatever the condition says. Its failure counts
        // only if the caller asked for that and the work went well: a server may report only at
        // the close that written data was lost.
        return closed;
    }
    return ReportFailure(code, text);
}

int SFTP::WithRemoteFile(const std::string& name, SftpOpenMode mode,
                         const std::function<int(const std::string&)>& work) {
    if (name.empty()) {
        return ReportFailure(kNoRemoteFile);
    }
    if (mode == SftpOpenMode::CreateNew) {
        Existence existence{};
        const int code = TestExistence(JoinPath(name), existence);
        // A server that refuses to tell does not prevent the creation; the request to open then
        // decides. Other failures end the call.
        RETURN_IF_ERROR(code == kSftpRefused ? 0 : code);
        RETURN_IF_ERROR(
            code == 0 && existence != Existence::Missing ? ReportFailure(kRemoteFileExists) : 0);
    }
    return WithHandle(OpenRequest(Version(), JoinPath(name), mode, false), sftp_expect::kOpened,
                      mode != SftpOpenMode::Read, work);
}

// --- Files and folders ---

int SFTP::CreateFile(const char* name) {
    return Run(Operation::Other, [this, file = std::string(ViewOf(name))] {
        DropOldAttributes();
        // Opening already creates or empties the file, so the work does nothing and WithHandle
        // just closes it again.
        return WithRemoteFile(file,
                              order_.overwrites ? SftpOpenMode::Replace : SftpOpenMode::CreateNew,
                              [](const std::string&) { return 0; });
    });
}

int SFTP::DeleteFile(const char* name) {
    return Run(Operation::Other, [this, file = std::string(ViewOf(name))] {
        DropOldAttributes();
        return Transact(SshWriter(kRemove).Text(JoinPath(file)), {"File delete"});
    });
}

int SFTP::RenameFile(const char* newName) {
    return Run(Operation::Other, [this, file = std::string(ViewOf(newName))] {
        if (Version() < 2) {
            return ReportFailure(kNoRenaming);
        }
        if (order_.remoteFile.empty() || file.empty()) {
            return ReportFailure(kNoNameToRename);  // it would be the folder that moves
        }
        // Comes after the checks, so a call that is turned down leaves the attributes as they
        // were.
        DropOldAttributes();
        return Transact(RenameRequest(Version(), JoinPath(order_.remoteFile), JoinPath(file)),
                        {"File rename"});
    });
}

int SFTP::MakeDirectory(const char* path) {
    return Run(Operation::Other, [this, levels = std::string(ViewOf(path))]() mutable {
        std::string folder = levels.starts_with('/') ? "/" : order_.folder;
        if (!order_.settings.allowsBackslash) {
            std::ranges::replace(levels, '\\', '/');
        }
        // With "/srv" as the folder, "a//b" is split into "a", "" and "b"; the empty level is
        // passed over, and "/srv/a" and "/srv/a/b" are looked at in turn.
        for (const std::string_view level : SplitList(levels, "/")) {
            if (level.empty()) {
                continue;
            }
            folder = JoinRemotePath(folder, level, !order_.settings.allowsBackslash);
            Existence existence{};
            // Asking first lets a path begin with folders that exist. If a level fails the loop
            // ends, and the folders made before it remain.
            RETURN_IF_ERROR(TestExistence(folder, existence));
            if (existence != Existence::Other) {  // over a file the server refuses it
                RETURN_IF_ERROR(
                    Transact(MakeDirectoryRequest(Version(), folder), {"Make directory"}));
            }
        }
        return 0;
    });
}

int SFTP::RemoveDirectory(const char* path) {
    return Run(Operation::Other, [this, folder = std::string(ViewOf(path))] {
        return Transact(SshWriter(kRmDir).Text(JoinPath(folder)), {"Remove directory"});
    });
}

// --- The listing ---

int SFTP::ListDirectory() {
    // This kind of operation keeps its connection when interrupted: only isAborted_ is set, and
    // ReadEntries stops when it next looks.
    return Run(Operation::StopsInOrder, [this] {
        if (order_.folder.empty()) {
            return ReportFailure(kNoRemotePath);
        }
        entries_.clear();
        const std::string folder = order_.folder;
        return WithHandle(SshWriter(kOpenDir).Text(folder), {"Open remote directory", kHandle},
                          false, [&](const std::string& handle) {
                              const int code = ReadEntries(handle, folder);
                              // TakeEntry leaves the attributes of the last entry behind. On every
                              // way out of ReadEntries they must go, or they would pass for those
                              // of RemoteFile.
                              ClearAttributes();
                              return code;
                          });
    });
}

int SFTP::ReadEntries(const std::string& handle, const std::string& folder) {
    // Here RemoteFile serves as a list of masks: with ";" as the delimiter, "*.txt;*.log" gives
    // two, and a name has to match one of them.
    const std::vector<std::string_view> masks =
        SplitList(order_.remoteFile, order_.settings.fileMaskDelimiter);
    Raise(sftp_events::kStartTransfer, sftp_events::kDownload, "", folder.c_str());
    while (!isAborted_) {
        SftpAnswer answer;
        RETURN_IF_ERROR(Transact(SshWriter(kReadDir).Text(handle),
                                 {"Read remote directory", kName, SftpStatus::EndOfFile}, answer));
        // The one status that Transact lets through here is the end of the folder, which then
        // counts as an answer without entries.
        std::uint32_t count = answer.isStatus ? 0 : answer.fields.U32();
        RETURN_IF_ERROR(CheckFields(answer));
        if (count == 0) {  // some servers have no other end
            // Cleared before the event, so that its handler does not take the last entry's
            // attributes for those of RemoteFile.
            ClearAttributes();
            Raise(sftp_events::kEndTransfer, sftp_events::kDownload, "", folder.c_str());
            return 0;
        }
        // The flag is tested between entries too, because a handler of the event in TakeEntry may
        // interrupt the listing in the middle of an answer.
        for (; count > 0 && !isAborted_; --count) {
            RETURN_IF_ERROR(TakeEntry(answer, masks));
        }
        RETURN_IF_ERROR(CheckFields(answer));
    }
    return ReportFailure(kInterrupted);
}

// During the event the attribute properties show this entry.
int SFTP::TakeEntry(SftpAnswer& answer, const std::vector<std::string_view>& masks) {
    const SftpSettings& settings = order_.settings;
    const std::string name(answer.fields.Text());
    // From version 4 on no long name is read from the answer, and the name serves for both.
    const std::string longName(Version() < 4 ? answer.fields.Text() : name);
    // Decoded before the masks are tried, even for an entry that will be dropped: the entries
    // follow one another in the answer, and the next one begins where these fields end.
    attributes_.Decode(answer.fields, Version());
    RETURN_IF_ERROR(CheckFields(answer));
    const auto matches = [&](std::string_view mask) {
        return WildcardMatch(name, mask, settings.masksIgnoreCase);
    };
    if (!masks.empty() && std::ranges::none_of(masks, matches)) {
        return 0;
    }
    const std::string time = FormatFileTime(attributes_.modifiedTime, settings.fileTimeFormat,
                                            settings.usesServerFileTime, UsesExtendedDst());
    const auto size = static_cast<std::int64_t>(attributes_.size);
    // Added before the event, so that its handler already finds the entry at the end of the
    // listing.
    entries_.push_back({ByteString(longName), ByteString(name), ByteString(time), size,
                        attributes_.IsDirectory(), attributes_.IsSymlink()});
    Raise(sftp_events::kDirList, longName.c_str(), name.c_str(), attributes_.IsDirectory(), size,
          time.c_str(), attributes_.IsSymlink());
    return 0;
}

// --- Attributes ---

void SFTP::ClearAttributes() {
    // The three belong together: without the mark of presence the next NeedAttributes fetches
    // again, and a flag in writtenAttributes_ must not outlive the value that it would send.
    attributes_ = {};
    writtenAttributes_ = 0;
    shownAttributes_.clear();
}

// Who reads a field again wants to know whether it has changed: a file may grow.
int SFTP::AttributesFor(const char* field) {
    // In these cases nothing may be thrown away: during a listing the attributes are those of the
    // current entry, and written values would be lost by fetching again.
    if (IsBusy() || writtenAttributes_ != 0) {
        return NeedAttributes();
    }
    // Reading the size and then the permissions takes one fetch. Reading the size once more finds
    // its mark in the list, clears everything and fetches anew. Without a connection the old
    // values stay.
    if (IsConnected() && std::ranges::count(shownAttributes_, field) > 0) {
        ClearAttributes();
    }
    const int code = NeedAttributes();
    // Added only now, because the fetch in QueryAttributes empties the list.
    shownAttributes_.push_back(field);
    return code;
}

// After a change of files they may be wrong. Those that the host has written wait for the update.
void SFTP::DropOldAttributes() {
    if (writtenAttributes_ == 0) {
        ClearAttributes();
    }
}

int SFTP::NeedAttributes() {
    return attributes_.present ? 0 : Run(Operation::Other, [this] { return QueryAttributes(); });
}

int SFTP::QueryAttributes() {
    ClearAttributes();
    SftpAnswer answer;
    RETURN_IF_ERROR(Transact(
        StatRequest(Version(), JoinPath(order_.remoteFile), !order_.settings.getsSymlinkAttributes),
        sftp_expect::kAttributes, answer));
    // A failed decoding may have filled some fields, so all are cleared and the attributes count
    // as absent; CheckFields then gives the result.
    if (!attributes_.Decode(answer.fields, Version())) {
        ClearAttributes();
    }
    return CheckFields(answer);
}

const char* SFTP::GetPermissionsOctal() {
    (void)octalText_.Format("%o", GetAttribute<&SftpAttributes::permissions>());
    return octalText_.Data();
}

int SFTP::SetPermissionsOctal(const char* digits) {
    std::uint32_t permissions = 0;
    for (const char digit : ViewOf(digits)) {
        if (digit < '0' || digit > '7') {
            return ReportFailure(kBadOctal);
        }
        // "644" goes through 6 and 52 to 420. An empty text gives 0, and a wrong digit ends the
        // call before an attribute is touched.
        permissions = permissions * 8 + static_cast<std::uint32_t>(digit - '0');
    }
    return SetAttribute<&SftpAttributes::permissions, SftpAttributes::kPermissions>(permissions);
}

int SFTP::UpdateFileAttributes() {
    return Run(Operation::Other, [this] {
        // The order's copy is also empty when Connect has found that the session did not suit the
        // order and has dropped the attributes.
        if (!order_.attributes.present) {
            return ReportFailure(kNoAttributes);
        }
        const int code = SendAttributes(order_.attributes, order_.writtenAttributes);
        if (code == kInterrupted.code) {
            return code;
        }
        // Saved because the query may set an error of its own; the result remains that of the
        // sending. The query also clears the written flags, so after a refusal the host has to
        // write its values again.
        const std::string text = LastErrorText();
        (void)QueryAttributes();  // or else the next use of a property does
        return ReportFailure(code, text);
    });
}

int SFTP::SendAttributes(const SftpAttributes& attributes, std::uint32_t written) {
    const auto send = [&](const std::string& handle) {
        SshWriter request = SetAttributesRequest(Version(), JoinPath(order_.remoteFile), handle);
        // Only the attributes marked in written go into the request. If they cannot be encoded,
        // the request is not sent.
        const Failure* failure = attributes.Encode(written, Version(), request);
        return failure == nullptr ? Transact(request, sftp_expect::kAttributesSet)
                                  : ReportFailure(*failure);
    };
    // Below version 4 the request is made with an empty handle. From 4 on the file is opened for
    // it, so an empty RemoteFile is refused and a failing close counts as a failure of the update.
    return Version() < 4 ? send({})
                         : WithRemoteFile(order_.remoteFile, SftpOpenMode::WriteExisting, send);
}
