// The operations that move data.
#include "ftp/FTP.h"
#include "ftp/FtpDownload.h"
#include "ftp/FtpEvents.h"
#include "ftp/FtpUpload.h"
#include "net/tls/PeerVerification.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/time/DateTime.h"

namespace {

constexpr Failure kNoLocalFile{145, "Please specify a local file for upload."};
constexpr Failure kNoRemoteFile{146, "Please specify a remote file for upload."};
constexpr Failure kFileExists{148, "LocalFile already exists and Overwrite is False."};
constexpr Failure kNoFileTime{kFileCannotOpen,
                              "The time of the local file could not be read or set."};
// Some servers answer a command only after the TLS handshake on its data connection.
constexpr std::uint64_t kPatienceMillis = 2000;

}  // namespace

// --- One transfer ---

int FTP::RunTransfer(FtpTransfer& transfer, const char* command, std::string_view name) {
    try {
        return CompleteTransfer(transfer, command, name);
    } catch (const std::bad_alloc&) {
        transfer.Finish(false);
        throw;
    }
}

// The result is the first local failure, else the server's refusal, else the connection's failure.
int FTP::CompleteTransfer(FtpTransfer& transfer, const char* command, std::string_view name) {
    int code = transfer.LocalFailure().code == 0 ? StartTransfer(transfer, command, name) : 0;
    const bool isAsked = code == 0 && repliesOwed_ > 0;
    announcement_.clear();
    code = isAsked ? AwaitTransfer(transfer) : code;
    mayKeepOffset_ &= announcement_.empty();
    FtpOutcome result = transfer.LocalFailure();
    result.Note(code, LastErrorText());
    if (isAsked && code == 0) {
        transfer.CheckSize(announcement_);
    }
    FtpOutcome connection = transfer.ConnectionFailure();
    const bool mayDoWithoutData = transfer.MayDoWithoutData();

    data_.BreakOff();
    SettleReplies();
    if (isAsked && repliesOwed_ == 0 && !wasEnded_) {
        const int refusal = RequireCompletion();
        result.Note(refusal, LastErrorText());
        if (mayDoWithoutData && announcement_.empty()) {
            connection = {};  // the server had no use for it, and dropped it before its reply
        }
    }
    result.Note(connection.code, connection.text);
    // Servers forget the session of a connection that broke off, and many accept no other one on
    // the next: that takes a new control connection. A refused certificate came without it, and
    // after Abort they know it still.
    cannotResume_ |= connection.code != 0 && connection.code != kCertificateRefused && !wasEnded_ &&
                     data_.HasTriedTls() && order_.ResumesControlSession();
    transfer.Finish(result.code == 0);
    result.Note(transfer.LocalFailure().code, transfer.LocalFailure().text);
    return ReportFailure(result.code, result.text);
}

// Sends no command for a data connection that has failed already.
int FTP::StartTransfer(FtpTransfer& transfer, const char* command, std::string_view name) {
    RETURN_IF_ERROR(OpenDataConnection());
    if (transfer.ConnectionFailure().code != 0) {
        return CheckGoesOn();
    }
    const std::int64_t offset = transfer.RestartOffset();
    if (offset < 0 && !mayKeepOffset_) {
        return SendLine(CommandLine(command, name));
    }
    // An offset that is left with the server would count for the next transfer, so from here until
    // the command is out, Abort closes the connection.
    canAbort_ = false;
    const int code = SendCommand("REST", std::to_string(std::max<std::int64_t>(offset, 0)));
    RETURN_IF_ERROR(code == ftp::kProtocolError && offset >= 0 ? code : AbortAfterFailure(code));
    mayKeepOffset_ = offset > 0;
    RETURN_IF_ERROR(SendLine(CommandLine(command, name)));
    canAbort_ = true;
    return 0;
}

// Waits for the final reply and for the end of the data, in either order. It gives 0 as well when
// the transfer has failed on its own, and may leave the reply owed then.
int FTP::AwaitTransfer(FtpTransfer& transfer) {
    const auto isOver = [&] {
        return transfer.LocalFailure().code != 0 || transfer.ConnectionFailure().code != 0 ||
               (repliesOwed_ == 0 && transfer.HasEnded());
    };
    const auto mayWork = [&] {
        return (isTurnOfTransfer_ || !IsSocketOpen()) && transfer.HasWork();
    };
    const std::uint64_t helloAt = platform::Ticks() + (answersLate_ ? 0 : kPatienceMillis);
    const auto isHelloDue = [&] { return data_.AwaitsAnswer() && platform::Ticks() >= helloAt; };
    bool isHelloEarly = false;
    isTurnOfTransfer_ = true;
    while (!isOver()) {
        Found found = Found::Nothing;
        RETURN_IF_ERROR(
            ReadLineOr([&] { return isOver() || mayWork() || isHelloDue(); }, found,
                       std::min(transfer.WakeAt(), data_.AwaitsAnswer() ? helloAt : kNever)));
        if (found == Found::Final) {
            RETURN_IF_ERROR(RequireCompletion());
            if (announcement_.empty() && transfer.MayDoWithoutData()) {
                transfer.Waive();
            }
        }
        const bool isAnswered = found == Found::Preliminary || found == Found::Final;
        answersLate_ |= found == Found::Preliminary && isHelloEarly && data_.IsConnected();
        if (isAnswered || isHelloDue()) {
            isHelloEarly = !isAnswered;
            data_.OnAccepted();
        }
        if (isAnswered) {
            transfer.OnAccepted();
        } else if (mayWork()) {
            // Between two blocks, replies and the other instances get their turn.
            isTurnOfTransfer_ = false;
            PostToSelf();
            transfer.Work();
        }
    }
    return CheckGoesOn();
}

// --- Files ---

int FTP::LocalFileName(ByteString& name) {
    const int code = PathToUtf8(order_.localFile, GetCodePage(), name);
    return code == 0 ? 0
                     : ReportFailure(code, DescribeFileFailure("Error opening local file.",
                                                               order_.localFile));
}

// It is for one file, unless a handler has set it for the next.
void FTP::ForgetStartByte() {
    if (choices.startByte == order_.startByte) {
        choices.startByte.clear();
    }
}

int FTP::Download(const Request& request) {
    ByteString localName;
    RETURN_IF_ERROR(LocalFileName(localName));
    if (!order_.overwrite && !order_.appendToLocalFile && !localName.IsEmpty() &&
        PathExists(localName.View())) {
        return ReportFailure(kFileExists);
    }
    std::optional<std::int64_t> size;
    if (order_.calculatePercentDone) {
        const int code = SendCommand("SIZE", request.name);
        // Some servers give no size for a text, since they would have to convert it first.
        const bool isExcused = code == ftp::kProtocolError &&
                               order_.transferMode == FtpChoices::kAscii && IsConnected();
        RETURN_IF_ERROR(isExcused ? 0 : code);
        if (code == 0) {
            size = StrToInt64(std::string(ReplyText(lastReply_)).c_str());
        }
    }
    FtpDownload download({*this, data_, order_}, size, IsBinary());
    download.Open(localName.View());
    RETURN_IF_ERROR(RunTransfer(download, request.command, request.name));
    ForgetStartByte();
    return order_.preserveFileTime && !localName.IsEmpty()
               ? FetchFileTime(request.name, localName.View())
               : 0;
}

int FTP::FetchFileTime(std::string_view remoteName, std::string_view localName) {
    RETURN_IF_ERROR(SendCommand("MDTM", remoteName));
    DateTimeParts parts;
    std::int64_t millis = 0;
    if (ParseCompactDateTime(ReplyText(lastReply_), parts) &&
        PartsToUnixMillis(parts, millis) == 0 &&
        SetFileTimesByName(localName, millis, millis, millis) != 0) {
        return ReportFailure(kNoFileTime.code, DescribeFileFailure(kNoFileTime.text, localName));
    }
    return 0;
}

int FTP::Upload(const Request& request) {
    const std::string_view command = request.command;
    if (request.name.empty() && command != "STOU") {
        return ReportFailure(kNoRemoteFile);
    }
    if (order_.localFile.empty() && order_.uploadStream == nullptr) {
        return ReportFailure(kNoLocalFile);
    }
    ByteString localName;
    RETURN_IF_ERROR(LocalFileName(localName));
    FtpUpload upload({*this, data_, order_});
    upload.Open(localName.View());
    RETURN_IF_ERROR(RunTransfer(upload, request.command, request.name));
    ForgetStartByte();
    if (command == "STOU" && announcement_.find("FILE:") != std::string::npos) {
        lastReply_ = announcement_;  // which has the name
    }
    const bool keepsTime = order_.preserveFileTime && command == "STOR" && !localName.IsEmpty();
    return keepsTime ? SendFileTime(request.name, localName.View()) : 0;
}

int FTP::SendFileTime(std::string_view remoteName, std::string_view localName) {
    std::int64_t modified = 0, accessed = 0, created = 0;
    if (GetFileTimesByName(localName, modified, accessed, created) != 0) {
        return ReportFailure(kNoFileTime.code, DescribeFileFailure(kNoFileTime.text, localName));
    }
    DateTimeParts parts;
    UnixMillisToParts(modified, parts);
    int code = 0;
    for (const char* form : {"yyyyMMddHHmmss.fff ", "yyyyMMddHHmmss "}) {
        ByteString argument;
        RETURN_IF_ERROR(FormatDateTime(argument, form, parts));
        RETURN_IF_ERROR(argument.Append(remoteName));
        code = SendCommand("MFMT", argument.View());
        if (code != ftp::kProtocolError) {  // else the server may know whole seconds only
            break;
        }
    }
    return code;
}

// --- Listings ---

int FTP::List(const Request& request) {
    if (order_.useMlst && !order_.useMlsd) {
        RETURN_IF_ERROR(SendSimple({"MLST", request.name, ""}));
        if (const std::string line(FactLine()); !line.empty()) {
            ParseListingLine(line, ListingForm::Facts);
        }
        return 0;
    }
    const std::string_view command = order_.useMlsd ? "MLSD" : request.command;
    const ListingForm form = command == "MLSD"   ? ListingForm::Facts
                             : command == "LIST" ? ListingForm::Long
                                                 : ListingForm::Names;
    FtpListingTransfer listing({*this, data_, order_},
                               [&](std::string_view line) { ParseListingLine(line, form); });
    return RunTransfer(listing, command.data(), request.name);
}

// In the reply to MLST.
std::string_view FTP::FactLine() const {
    const std::string_view text = replies_.InnerText();
    return text.size() > 3 && text.starts_with(' ') ? text.substr(1, text.find("\r\n") - 1) : "";
}

// Leaves the last listing as it is.
int FTP::CountNames(const Request& request) {
    FtpListingTransfer listing({*this, data_, order_}, [&](std::string_view line) {
        fileExists_ |= !order_.listingFilter.Skips(line, ListingForm::Names);
    });
    const int code = RunTransfer(listing, request.command, request.name);
    return code == ftp::kProtocolError && TellsOfMissingFile(lastReply_) ? 0 : code;
}

void FTP::ParseListingLine(std::string_view line, ListingForm form) {
    if (!order_.listingFilter.Skips(line, form)) {
        // No handler can empty the store: that takes an operation.
        const ListingEntry& entry = entries_.emplace_back(::ParseListingLine(line, form));
        RaiseEvent(ftp::kDirListEvent, entry.line.c_str(), entry.name.c_str(), entry.isDirectory,
                   entry.size, entry.time.c_str());
    }
}
