/*
 * Runs the operations of the component one at a time, on a copy of what the host has set.
 * TakeOrder fills order_ with that copy; Run logs on through Connect if a session is needed,
 * renews order_.folder and calls the work handed to it. InterruptOperation reaches a running
 * operation through operation_, isAborted_ and transfers_, of which OnOperationEnding clears the
 * last two. The packet functions at the end take no part in this and share two result buffers.
 */
#include "ssh/sftp/SFTP.h"

#include "runtime/codec/Escapes.h"
#include "ssh/sftp/SftpEvents.h"
#include "ssh/sftp/SftpTexts.h"

namespace {

constexpr char kCompression[] = "none,zlib";

}  // namespace

SFTP::SFTP() {
    Ssh().dumpsChannelData = false;  // the log shows the packets of SFTP instead
    Ssh().lists.compression = kCompression;
    SetTimeout(60, true);
}

void SFTP::Reset() {
    InterruptOperation();
    SftpClient::Reset();
    Ssh().lists.compression = kCompression;
    Sftp().maxFileData = SftpSettings::kDefaultFileData;
    Sftp().getsSymlinkAttributes = false;
    Sftp().transferredDataLimit = startByte = 0;
    remotePath_ = RemoteFolder();
    isPathUntried_ = false;
    folder_.clear();
    remoteFile_.clear();
    localFile_.clear();
    overwrite = true;
    ClearAttributes();
    entries_.clear();
    ResetQueue();
    freeSpace_ = totalSpace_ = 0;
    downloadStream_ = uploadStream_ = nullptr;
}

int SFTP::FireError(int code, const char* text) {
    return Raise(sftp_events::kError, code, text, "", "");
}

// --- Operations ---

void SFTP::TakeOrder() {
    SftpClient::TakeOrder();
    // Places are paths that a server has resolved, so if the session does not suit the order they
    // must go before Place is read into it.
    if (!SuitsOrder()) {
        remotePath_.ForgetPlaces();
    }
    order_ = {.localFile = localFile_,
              .remoteFile = remoteFile_,
              .folder = remotePath_.Place(),
              .startByte = startByte,
              .overwrites = overwrite,
              .closesStream = ClosesStreamAfterTransfer(),
              .downloadStream = downloadStream_,
              .uploadStream = uploadStream_,
              .settings = Sftp(),
              .attributes = attributes_,
              .writtenAttributes = writtenAttributes_};
    // Until Run names the operation it counts as a logon, so an interrupt then closes the
    // connection.
    operation_ = Operation::Connect;
    isAborted_ = false;
}

void SFTP::OnOperationEnding(int code) {
    transfers_.clear();
    isAborted_ = false;
    SftpClient::OnOperationEnding(code);
}

int SFTP::Run(Operation operation, const std::function<int()>& work) {
    return RunSshOperation([&] {
        if (operation != Operation::NeedsNoSession && !IsConnected()) {
            RETURN_IF_ERROR(Connect());
        }
        operation_ = operation;
        // Taken again after the logon, when Folder gives the path that Connect has settled;
        // JoinPath builds on it.
        order_.folder = Folder();
        return work();
    });
}

void SFTP::InterruptOperation() {
    // The exchange stands last, so the flag is set only for a running operation with an open
    // socket; a second interrupt finds it set and returns.
    if (IsIdle() || !IsSocketOpen() || std::exchange(isAborted_, true)) {
        return;
    }
    if (operation_ != Operation::StopsInOrder) {
        return RequestClose(kInterrupted);
    }
    // A listing has no transfers to tell; ReadEntries looks at isAborted_ itself.
    for (const auto& transfer : transfers_) {
        transfer->Interrupt();
    }
}

int SFTP::Connect() {
    if (!SuitsOrder()) {
        ClearAttributes();  // of somebody else's file
        // TakeOrder has made its copy already, so clearing the host's set alone would leave the
        // old values in the order.
        order_.attributes = {};
    }
    // Folder reads this as soon as IsConnected holds, and it stays as it is when the real path is
    // not asked for.
    folder_ = order_.folder;
    isPathUntried_ = false;
    const int code = SftpClient::Connect();
    if (code != 0 || order_.settings.disablesRealPath) {
        // An interrupted logon fails with whatever error the closing brings, so the interrupt is
        // reported in its place.
        return code != 0 && isAborted_ ? ReportFailure(kInterrupted) : code;
    }
    // An empty folder becomes "./", and "/srv" becomes "/srv/".
    std::string path = order_.folder.empty() ? "." : order_.folder;
    path += path.ends_with('/') ? "" : "/";
    if (const int failed = ResolvePath(path); failed != 0) {
        const std::string why = LastErrorText();
        return AbortAfterFailure(
            ReportFailure(failed, {"Could not resolve initial remote path \"", path, "\": ", why}));
    }
    folder_ = path;
    return 0;
}

std::string SFTP::JoinPath(std::string_view name) const {
    return JoinRemotePath(order_.folder, name, !order_.settings.allowsBackslash);
}

// A handler may send such requests while an operation runs.
int SFTP::RequireSession() {
    if (IsIdle() && CanWait()) {
        // The empty run also renews order_.folder, on which FileExists relies when it calls
        // JoinPath.
        RETURN_IF_ERROR(Run(Operation::NeedsNoSession, [] { return 0; }));  // at the right server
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
    // After a failure this is an empty text, not null.
    value = bytes.data();
    return code;
}

int SFTP::SetSshParam(std::string_view payload, const char* type, const char* value,
                      std::string_view& result) {
    const Failure* failure = paramCodec_.AppendField(payload, ViewOf(type), value);
    result = failure == nullptr ? std::string_view(paramCodec_.Result()) : "";
    return failure == nullptr ? 0 : ReportFailure(*failure);
}
