// The properties that do more than hold a value.
#include "ftp/FTP.h"
#include "ftp/FtpEvents.h"
#include "ftp/FtpUrl.h"
#include "runtime/time/DateTime.h"

int FTP::SetRemoteHostOrUrl(const char* text) {
    if (IsBusy()) {
        return ReportFailure(ftp::kBusy);
    }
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
    SetUser(url.user.Data());
    SetPassword(url.password.Data());
    RETURN_IF_ERROR(SetRemotePort(url.port));
    if (url.hasPath) {
        choices.remotePath = RemoteFolder(url.path.View());
        choices.remoteFile = url.file.View();
    }
    if (url.isBinary) {
        choices.transferMode = FtpChoices::kBinary;
    }
    return SetRemoteHost(url.host.Data());
}

int FTP::SetServerPort(int port) {
    return IsBusy() ? ReportFailure(ftp::kBusy) : SetRemotePort(port);
}

void FTP::SetPassword(const char* text) {
    choices.password =
        IsEmptyStr(text) ? nullptr : std::make_shared<const SecretString>(ViewOf(text));
}

// A name takes the place of the streams, and a stream that of the name.
void FTP::SetLocalFile(const char* text) {
    if (!IsEmptyStr(text)) {
        choices.downloadStream = choices.uploadStream = nullptr;
    }
    choices.localFile = ViewOf(text);
}

void FTP::SetDownloadStream(HostStream* stream) {
    choices.downloadStream = stream;
    if (stream != nullptr) {
        choices.localFile.clear();
    }
}

void FTP::SetUploadStream(HostStream* stream) {
    choices.uploadStream = stream;
    if (stream != nullptr) {
        choices.localFile.clear();
    }
}

int FTP::SetTransferMode(int mode) {
    if (IsBusy()) {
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
    const std::string path(ViewOf(text));
    if (IsBusy() || (IsConnected() && !path.empty())) {
        return RunSession(Operation::ChangeRemotePath, path);
    }
    choices.remotePath = RemoteFolder(path);
    return 0;
}

const char* FTP::GetRemotePath() {
    if (IsConnected() && RunSession(Operation::QueryRemotePath) == 0) {
        if (ReadQuotedPath(lastReply_, currentFolder_)) {
            return currentFolder_.c_str();
        }
        ReportFailure(ftp::kUnexpectedReply);
    }
    return choices.remotePath.Text().c_str();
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
    if (!choices.fileTimeFormat.empty() && ParseCompactDateTime(fileTime_.View(), parts) &&
        UtcToLocalTimeParts(parts, UsesExtendedDst())) {
        SetLastErrorCode(FillErrorText(FormatDateTime(fileTime_, choices.fileTimeFormat, parts)));
    }
    return fileTime_.Data();
}

bool FTP::EntryIsSymlink(int /*index*/) {
    SetErrorText("IsSymlink is not supported.");
    return false;
}
