#include "ssh/sftp/SFTP.h"

#include "runtime/codec/Escapes.h"
#include "ssh/sftp/SftpEvents.h"
#include "ssh/sftp/SftpTexts.h"

SFTP::SFTP() {
    Ssh().dumpsChannelData = false;  // the log shows the packets of SFTP instead
    Ssh().lists.compression = "none,zlib";
    SetTimeout(60, true);
}

void SFTP::Reset() {
    InterruptOperation();
    SftpClient::Reset();
    Sftp().maxFileData = SftpSettings::kDefaultFileData;
    Sftp().getsSymlinkAttributes = false;
    remotePath_.clear();
    remoteFile_.clear();
    localFile.Clear();
    overwrite = true;
    ClearAttributes();
    entries_.clear();
    queue_.clear();
    freeSpace_ = totalSpace_ = 0;
    downloadStream_ = uploadStream_ = nullptr;
}

int SFTP::FireError(int code, const char* text) {
    return Raise(sftp_events::kError, code, text, "", "");
}

// --- Operations ---

int SFTP::RunOperation(Operation operation, const std::function<int()>& work) {
    NoticeClose();
    if (!IsIdle() || !CanWait()) {
        return ReportFailure(kSshBusy);
    }
    struct Scope {
        SFTP& self;
        ~Scope() {
            self.transfers_.clear();
            self.operation_ = Operation::None;
            self.isAborted_ = false;
        }
    } const scope{*this};
    StartTimeoutClock();
    if (operation > Operation::ChangePath && !IsConnected()) {
        operation_ = Operation::Connect;
        RETURN_IF_ERROR(StartSession());
    }
    operation_ = operation;
    return work();
}

void SFTP::InterruptOperation() {
    if (IsIdle() || !IsConnected() || std::exchange(isAborted_, true)) {
        return;
    }
    if (operation_ != Operation::StopsInOrder) {
        return RequestClose(kInterrupted);
    }
    for (const auto& transfer : transfers_) {
        transfer->Interrupt();
    }
}

int SFTP::Connect() {
    return RunOperation(Operation::Connect, [this] { return StartSession(); });
}

int SFTP::StartSession() {
    const int code = SftpClient::Connect();
    if (code != 0 || Sftp().disablesRealPath) {
        return code != 0 && isAborted_ ? ReportFailure(kInterrupted) : code;
    }
    std::string path = remotePath_.empty() ? "." : remotePath_;
    path += path.ends_with('/') ? "" : "/";
    if (const int failed = ResolvePath(path); failed != 0) {
        const std::string why = LastErrorText();
        return AbortAfterFailure(
            ReportFailure(failed, {"Could not resolve initial remote path \"", path, "\": ", why}));
    }
    remotePath_ = path;
    return 0;
}

std::string SFTP::JoinPath(std::string_view name) {
    return JoinRemotePath(remotePath_, name, !Sftp().allowsBackslash);
}

// For the requests that are no operation: a handler may send them while one runs.
int SFTP::RequireSession() {
    if (IsIdle()) {
        StartTimeoutClock();
    }
    if (!HasSftpSession()) {
        return ReportFailure(kSshNotConnected);
    }
    return CanWait() ? 0 : ReportFailure(kSshBusy);
}

// --- Packets ---

int SFTP::DecodePacket(const char* hex, std::string_view& bytes) {
    ByteString decoded;
    RETURN_IF_ERROR(decoded.AppendHexDecoded(hex));
    bytes = packetResult_ = decoded.View();
    return 0;
}

void SFTP::EncodePacket(std::string_view bytes, const char*& hex) {
    packetResult_ = HexText(bytes);
    hex = packetResult_.c_str();
}

int SFTP::GetSshParamBytes(std::string_view payload, const char* field, std::string_view& value) {
    const Failure* failure = paramCodec_.ReadField(payload, ViewOf(field));
    value = failure == nullptr ? std::string_view(paramCodec_.Result()) : "";
    return failure == nullptr ? 0 : ReportFailure(*failure);
}

int SFTP::GetSshParam(std::string_view payload, const char* field, const char*& value) {
    std::string_view bytes;
    const int code = GetSshParamBytes(payload, field, bytes);
    value = bytes.data();
    return code;
}

int SFTP::SetSshParam(std::string_view payload, const char* type, const char* value,
                      std::string_view& result) {
    const Failure* failure = paramCodec_.AppendField(payload, ViewOf(type), value);
    result = failure == nullptr ? std::string_view(paramCodec_.Result()) : "";
    return failure == nullptr ? 0 : ReportFailure(*failure);
}
