// The properties that do more than hold a value.
#include "ftp/FTP.h"
#include "ftp/FtpEvents.h"
#include "ftp/FtpUrl.h"
#include "runtime/time/DateTime.h"

int FTP::SetRemoteHostOrUrl(const char* text) {
    if (!FtpUrl::IsUrl(ViewOf(text))) {
        return SetRemoteHost(text);
    }
    FtpUrl url;
    RETURN_IF_ERROR(url.Parse(text));
    return ApplyUrl(url);
}

// The host comes last: a name that cannot be resolved now must not leave the rest as it was.
int FTP::ApplyUrl(const FtpUrl& url) {
    if (IsSocketOpen()) {
        return SetRemoteHost(url.host.Data());  // which refuses
    }
    if (url.isSecure) {
        SetSSLEnabled(true);
    }
    if (url.isIpv6) {
        Settings().ipv6Mode = IPv6Mode::On;
        Settings().ipv6InUse = true;
    }
    RETURN_IF_ERROR(SetUser(url.user.Data()));
    RETURN_IF_ERROR(SetPassword(url.password.Data()));
    RETURN_IF_ERROR(SetRemotePort(url.port));
    if (url.hasPath) {
        RETURN_IF_ERROR(choices.remotePath.AssignString(url.path));
        RETURN_IF_ERROR(choices.remoteFile.AssignString(url.file));
    }
    if (url.isBinary) {
        choices.transferMode = FtpChoices::kBinary;
    }
    return SetRemoteHost(url.host.Data());
}

int FTP::SetLocalFile(const char* text) {
    if (!IsEmptyStr(text)) {
        choices.uploadStream = nullptr;
    }
    return choices.localFile.AssignStr(text);
}

void FTP::SetDownloadStream(HostStream* stream) {
    choices.downloadStream = stream;
    if (stream != nullptr) {
        choices.localFile.Clear();
    }
}

void FTP::SetUploadStream(HostStream* stream) {
    choices.uploadStream = stream;
    if (stream != nullptr) {
        choices.localFile.Clear();
    }
}

int FTP::SetTransferMode(int mode) {
    if (isBusy_) {
        return ReportFailure(ftp::kBusy);
    }
    if (mode != choices.transferMode) {
        type_ = 0;  // until the next transfer at the latest
    }
    choices.transferMode = mode;
    const bool isType = mode == FtpChoices::kAscii || mode == FtpChoices::kBinary;
    return isType && IsConnected()
               ? RunSession(Operation::SetType, mode == FtpChoices::kAscii ? "A" : "I")
               : 0;
}

int FTP::SetRemotePath(const char* text) {
    if (isBusy_) {
        return ReportFailure(ftp::kBusy);
    }
    ByteString before(choices.remotePath.View());
    RETURN_IF_ERROR(choices.remotePath.AssignStr(text));
    if (!IsConnected() || choices.remotePath.IsEmpty()) {
        return 0;
    }
    const int code = RunSession(Operation::ChangeRemotePath, choices.remotePath.View());
    // Every logon goes there, and would fail as well; but before the login no folder is known.
    if (code == ftp::kProtocolError && !lastReply_.starts_with("530")) {
        choices.remotePath = std::move(before);
    }
    return code;
}

const char* FTP::GetRemotePath() {
    if (std::string path; IsConnected() && RunSession(Operation::QueryRemotePath) == 0) {
        if (ReadQuotedPath(lastReply_, path)) {
            choices.remotePath = ByteString(path);
        } else {
            ReportFailure(ftp::kUnexpectedReply);
        }
    }
    return choices.remotePath.Data();
}

bool FTP::GetFileExists() {
    return RunSession(Operation::TestExistence) == 0 && fileExists_;
}

std::int64_t FTP::GetFileSize() {
    return RunSession(Operation::QuerySize) == 0
               ? StrToInt64(std::string(ReplyText(lastReply_)).c_str())
               : 0;
}

const char* FTP::GetFileTime() {
    if (RunSession(Operation::QueryTime) != 0) {
        return kEmptyText;
    }
    fileTime_ = ByteString(ReplyText(lastReply_));
    DateTimeParts parts;
    if (!choices.fileTimeFormat.IsEmpty() && ParseCompactDateTime(fileTime_.View(), parts) &&
        UtcToLocalTimeParts(parts, UsesExtendedDst())) {
        SetLastErrorCode(
            FillErrorText(FormatDateTime(fileTime_, choices.fileTimeFormat.View(), parts)));
    }
    return fileTime_.Data();
}

bool FTP::EntryIsSymlink(int /*index*/) {
    SetErrorText("IsSymlink is not supported.");
    return false;
}
