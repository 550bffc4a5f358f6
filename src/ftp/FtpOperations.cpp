// The operations, and those of them that need no data connection.
#include <algorithm>

#include "ftp/FTP.h"
#include "ftp/FtpEvents.h"

namespace {

constexpr std::uint64_t kLongestSilenceMillis = 10'000;  // between the replies to Abort

}  // namespace

struct FTP::OperationRow {
    enum Trait : unsigned {
        kOnRemoteFile = 1,  // else it works on its argument
        kClearsListing = 2,
        kWithoutSession = 4,  // it does not log on, and Abort can only close
        kCountsBytes = 8,     // which depend on the type
    };

    Operation operation;
    int (FTP::*run)(const Request&);
    const char* command;
    unsigned traits;
};

const FTP::OperationRow& FTP::RowOf(Operation operation) {
    constexpr unsigned kFile = OperationRow::kOnRemoteFile, kClears = OperationRow::kClearsListing,
                       kBytes = kFile | OperationRow::kCountsBytes;
    static constexpr OperationRow kRows[] = {
        {Operation::Logon, &FTP::Logon, "", OperationRow::kWithoutSession},
        {Operation::Logoff, &FTP::Logoff, "QUIT", OperationRow::kWithoutSession},
        {Operation::Connect, &FTP::Connect, "", OperationRow::kWithoutSession},
        {Operation::Abort, &FTP::SendAbort, "ABOR", 0},
        {Operation::Download, &FTP::Download, "RETR", kBytes},
        {Operation::Upload, &FTP::Upload, "STOR", kBytes},
        {Operation::Append, &FTP::Upload, "APPE", kBytes},
        {Operation::StoreUnique, &FTP::Upload, "STOU", kBytes},
        {Operation::DeleteFile, &FTP::SendSimple, "DELE", 0},
        {Operation::RenameFile, &FTP::Rename, "RNFR", kFile},
        {Operation::ListDirectory, &FTP::List, "NLST", kFile | kClears},
        {Operation::ListDirectoryLong, &FTP::List, "LIST", kFile | kClears},
        {Operation::MakeDirectory, &FTP::SendSimple, "MKD", kClears},
        {Operation::RemoveDirectory, &FTP::SendSimple, "RMD", kClears},
        {Operation::ChangeRemotePath, &FTP::ChangeRemotePath, "CWD", OperationRow::kWithoutSession},
        {Operation::QueryRemotePath, &FTP::SendSimple, "PWD", 0},
        {Operation::QuerySize, &FTP::SendSimple, "SIZE", kBytes},
        {Operation::QueryTime, &FTP::SendSimple, "MDTM", kFile},
        {Operation::TestExistence, &FTP::TestExistence, "NLST", kBytes},
        {Operation::RawCommand, &FTP::SendRawCommand, "", 0},
        {Operation::SetType, &FTP::SendSimple, "TYPE", 0},
        {Operation::SetModeZ, &FTP::SendSimple, "MODE", 0},
        {Operation::SetModeZLevel, &FTP::SendSimple, "OPTS MODE Z LEVEL", 0},
    };
    static_assert(std::size(kRows) == static_cast<std::size_t>(Operation::Count));
    static_assert(
        std::ranges::is_sorted(kRows, std::ranges::less_equal(), &OperationRow::operation));
    return kRows[static_cast<std::size_t>(operation)];
}

int FTP::RunSession(Operation operation, std::string_view argument) {
    const OperationRow& row = RowOf(operation);
    return RunOperation(ftp::kBusy, [&, text = std::string(argument)] {
        const bool onFile = (row.traits & OperationRow::kOnRemoteFile) != 0;
        const Request request{row.command, onFile ? order_.remoteFile : text, onFile ? text : ""};
        RETURN_IF_ERROR(Prepare(row, request));
        return (this->*row.run)(request);
    });
}

void FTP::TakeOrder() {
    static_cast<FtpChoices&>(order_) = choices;
    order_.host = RemoteHostAsSet();
    order_.port = GetRemotePort();
    order_.startMode = GetSSLStartMode();
    if (!IsSameAccount()) {
        choices.remotePath.ForgetPlaces();
        order_.remotePath = choices.remotePath;
    }
    canAbort_ = wasEnded_ = false;
    data_.ClearInterruptRequest();
}

// A user that the host has wiped names no other account.
bool FTP::IsSameAccount() const {
    const auto isOther = [](const std::string& wanted, const std::string& given) {
        return !wanted.empty() && wanted != given;
    };
    return !isOther(order_.user, session_.user) && !isOther(order_.account, session_.account) &&
           order_.virtualHostName == session_.virtualHostName && order_.host == session_.host &&
           order_.port == session_.port;
}

bool FTP::SuitsOrder() {
    const bool isOtherPassword = order_.password != nullptr && session_.password != nullptr &&
                                 order_.password->View() != session_.password->View();
    return !cannotResume_ && IsSameAccount() && !isOtherPassword &&
           order_.startMode == session_.startMode && !HasOtherCertificate();
}

void FTP::OnOperationEnding(int code) {
    if (code != 0) {
        data_.BreakOff();
        SettleReplies();
    }
    order_.password.reset();
    canAbort_ = wasEnded_ = false;
}

int FTP::Prepare(const OperationRow& row, const Request& request) {
    RETURN_IF_ERROR(CheckArguments({request.name, request.newName}));
    if (row.run == &FTP::Download || row.run == &FTP::Upload || row.run == &FTP::List) {
        RETURN_IF_ERROR(
            CheckArguments({order_.startByte, order_.activeModeIp, order_.activeModePortAddress}));
    }
    if ((row.traits & OperationRow::kWithoutSession) == 0) {
        RETURN_IF_ERROR(IsConnected() ? 0 : Logon(request));
        canAbort_ = true;
    }
    if ((row.traits & OperationRow::kCountsBytes) != 0 && type_ == 0) {
        RETURN_IF_ERROR(SendType());
    }
    if ((row.traits & OperationRow::kClearsListing) != 0) {
        entries_.clear();
    }
    return 0;
}

// --- Opening a session. After any failure it is closed: a half-open one may be unprotected. ---

int FTP::SetConnected(bool on) {
    if (on) {
        return IsConnected() ? 0 : RunSession(Operation::Connect);
    }
    IsBusy() ? InterruptSession() : DoClose(0);
    return 0;
}

int FTP::CheckLoginArguments() {
    return CheckArguments({order_.user, PasswordText(), order_.account, order_.virtualHostName,
                           order_.remotePath.Place()});
}

int FTP::Connect(const Request& /*request*/) {
    RETURN_IF_ERROR(CheckLoginArguments());
    RETURN_IF_ERROR(AbortAfterFailure(ConnectAndNegotiate()));
    return AbortAfterFailure(loggedInEarly_ ? ApplyTransferChoices() : 0);
}

int FTP::Logon(const Request& /*request*/) {
    RETURN_IF_ERROR(CheckLoginArguments());
    FirePITrail(Trail::Information, "Connecting to FTP server at " +
                                        std::string(GetRemoteAddressText()) + ":" +
                                        std::to_string(GetRemotePort()) + ".");
    std::string folder;
    bool isRepeated = IsConnected() && isInRemotePath_;
    const auto steps = [&] {
        RETURN_IF_ERROR(SetKeepAlive(true));
        RETURN_IF_ERROR(isRepeated ? AskForFolder(folder) : 0);
        if (isRepeated && folder.empty()) {  // nobody could tell where the second login leads
            Abort(0);
            isRepeated = false;
        }
        RETURN_IF_ERROR(IsConnected() ? 0 : ConnectAndNegotiate());
        RETURN_IF_ERROR(loggedInEarly_ ? 0 : LogIn());
        RETURN_IF_ERROR(ApplyTransferChoices());
        RETURN_IF_ERROR(ApplyProtection());
        if (order_.remotePath.Text().empty()) {
            return 0;
        }
        entries_.clear();
        if (isRepeated) {
            return ReturnTo(folder);
        }
        isInRemotePath_ = true;
        return ChangeDirectory({"CWD", order_.remotePath.Place(), ""});
    };
    return AbortAfterFailure(steps());
}

// With some servers a second login starts at home again.
int FTP::ReturnTo(const std::string& folder) {
    std::string present;
    RETURN_IF_ERROR(AskForFolder(present));
    return present == folder ? 0 : ChangeDirectory({"CWD", folder, ""});
}

int FTP::ConnectAndNegotiate() {
    Abort(0);  // a change of the start mode leaves an open connection unusable
    RETURN_IF_ERROR(CheckGoesOn());
    const SslStartMode mode = order_.startMode;
    const bool isExplicit = mode == SslStartMode::Explicit ||
                            (mode == SslStartMode::Automatic && GetRemotePort() == 21);
    SetSslActive(mode != SslStartMode::None && !isExplicit);
    replies_ = {};
    repliesOwed_ = 0;
    type_ = 0;
    mayKeepOffset_ = answersLate_ = cannotResume_ = false;
    RETURN_IF_ERROR(ConnectAndWait());
    session_ = order_;
    PrepareDataConnections();
    RETURN_IF_ERROR(SendCommand(""));  // the greeting
    return isExplicit ? NegotiateExplicitTls() : SendHost();
}

int FTP::NegotiateExplicitTls() {
    const bool isOld = order_.useOldAuthSsl;
    RETURN_IF_ERROR(SendCommand(isOld ? "AUTH SSL" : "AUTH TLS"));
    replies_ = {};  // anybody may have put something behind the last unprotected reply
    RETURN_IF_ERROR(StartTlsCommandUpgrade());
    lastReply_.clear();  // it would tell whether the server wants a password
    PrepareDataConnections();
    RETURN_IF_ERROR(SendHost());
    if (!isOld) {
        RETURN_IF_ERROR(LogIn());
        loggedInEarly_ = true;
    }
    return order_.useClearDataChannel ? 0 : ProtectData("P");
}

// A login that the handler writes is for the server that it has been shown.
int FTP::FireSSLServerAuthentication(const PeerCertificate& certificate, bool& accept) {
    const FtpChoices before = choices;
    const int result = ProtocolClient::FireSSLServerAuthentication(certificate, accept);
    for (Order* order : {&order_, &session_}) {
        order->user = choices.user == before.user ? order->user : choices.user;
        order->password = choices.password == before.password ? order->password : choices.password;
        order->account = choices.account == before.account ? order->account : choices.account;
    }
    return result;
}

int FTP::SendHost() {
    return order_.virtualHostName.empty() ? 0 : SendCommand("HOST", order_.virtualHostName);
}

int FTP::LogIn() {
    RETURN_IF_ERROR(CheckLoginArguments());  // a handler may have written others
    RETURN_IF_ERROR(order_.user.empty() ? 0 : SendCommand("USER", order_.user));
    const bool sendsPassword = !PasswordText().empty() || lastReply_.starts_with("331");
    RETURN_IF_ERROR(sendsPassword ? SendCommand("PASS", PasswordText()) : 0);
    RETURN_IF_ERROR(order_.account.empty() ? 0 : SendCommand("ACCT", order_.account));
    return order_.user.empty() && !sendsPassword && order_.account.empty() ? 0
                                                                           : RequireCompletion();
}

int FTP::ProtectData(const char* level) {
    RETURN_IF_ERROR(SendCommand("PBSZ 0"));
    return SendCommand("PROT", level);
}

int FTP::SendType() {
    return SendCommand("TYPE", order_.transferMode == FtpChoices::kAscii ? "A" : "I");
}

int FTP::ApplyTransferChoices() {
    const int mode = order_.transferMode;
    if (mode == FtpChoices::kAscii || mode == FtpChoices::kBinary) {
        RETURN_IF_ERROR(SendType());
    }
    if (!order_.useModeZ) {
        return 0;
    }
    RETURN_IF_ERROR(SendCommand("MODE", "Z"));
    return SendCommand("OPTS MODE Z LEVEL", std::to_string(order_.modeZLevel));
}

int FTP::ApplyProtection() {
    const SslStartMode mode = order_.startMode;
    if (order_.useClearDataChannel) {
        RETURN_IF_ERROR(ProtectData("C"));
    } else if (order_.useProtWhenImplicit &&
               (mode == SslStartMode::Automatic || mode == SslStartMode::Implicit)) {
        RETURN_IF_ERROR(ProtectData("P"));
    }
    if (!order_.useClearChannel) {
        return 0;
    }
    RETURN_IF_ERROR(SendCommand("CCC"));
    return StopSsl();
}

// --- Ending ---

int FTP::Logoff(const Request& request) {
    int code = IsConnected() ? SendCommand(request.command) : 0;
    code = code == kInterrupted.code ? 0 : code;  // the server has closed first, or is silent
    const std::string text = LastErrorText();
    if (code != 0) {
        FirePITrail(Trail::Information, "Forcing disconnection from FTP server.");
    }
    DoClose(0);
    return ReportFailure(code, text);
}

void FTP::InterruptSession() {
    wasEnded_ = IsBusy();
    Interrupt();
    data_.BreakOff();
    Abort(0);
}

int FTP::AbortOperation() {
    if (!IsBusy()) {
        return RunSession(Operation::Abort);
    }
    if (wasEnded_) {
        return 0;
    }
    // Inside the receive loop of the control connection no reply could be read.
    if (!canAbort_ || !IsConnected() || IsReceiving()) {
        InterruptSession();
        return 0;
    }
    StartTimeoutClock();
    const int code = SendAbort({"ABOR", "", ""});
    wasEnded_ = true;
    return code;
}

// Servers answer the transfer and ABOR with any two codes, in any order. Some leave one out, and as
// it might only be late, and answer the next command, the connection is closed then.
int FTP::SendAbort(const Request& request) {
    canAbort_ = false;
    bool isAnswered = false, isConfirmed = false;
    const auto steps = [&] {
        RETURN_IF_ERROR(SetOobInline(true));
        RETURN_IF_ERROR(SendBytes("\xFF\xF4\xFF\xF2"));  // Telnet: interrupt, and the data mark
        data_.BreakOff();
        RETURN_IF_ERROR(SendLine(CommandLine(request.command)));
        for (Found found = Found::Nothing; repliesOwed_ > 0;) {
            const std::uint64_t silentAt = platform::Ticks() + kLongestSilenceMillis;
            const auto isSilent = [&] { return isAnswered && platform::Ticks() >= silentAt; };
            RETURN_IF_ERROR(ReadLineOr(isSilent, found, isAnswered ? silentAt : kNever));
            if (found == Found::Nothing) {
                Abort(0);
                isConfirmed = true;
                return 0;
            }
            isAnswered = true;
            isConfirmed |= found == Found::Final &&
                           (lastReply_.starts_with('2') || lastReply_.starts_with("426"));
        }
        return 0;
    };
    RETURN_IF_ERROR(AbortAfterFailure(steps()));
    return isConfirmed ? 0 : RequireCompletion();
}

// --- Single commands ---

int FTP::SendSimple(const Request& request) {
    RETURN_IF_ERROR(SendCommand(request.command, request.name));
    return RequireCompletion();
}

int FTP::SendRawCommand(const Request& request) {
    return SendCommand(request.name, "", order_.singleLineCommandResponse);
}

int FTP::Rename(const Request& request) {
    RETURN_IF_ERROR(SendCommand(request.command, request.name));
    return SendSimple({"RNTO", request.newName, ""});
}

int FTP::ChangeDirectory(const Request& request) {
    return SendSimple(request.name == ".." ? Request{"CDUP", "", ""} : request);
}

// If the open session was another account's, it is closed now, and the next logon goes there.
int FTP::ChangeRemotePath(const Request& request) {
    if (!IsConnected() && !IsSameAccount()) {
        choices.remotePath = RemoteFolder(request.name);
        return 0;
    }
    RETURN_IF_ERROR(IsConnected() ? 0 : Logon(request));
    entries_.clear();
    const int code = ChangeDirectory(request);
    // Every logon goes there, and would fail as well; but before the login no folder is known.
    if (code == 0 || lastReply_.starts_with("530")) {
        std::string folder;
        RETURN_IF_ERROR(code == 0 && RemoteFolder::IsUpward(request.name) ? AskForFolder(folder)
                                                                          : 0);
        if (!isInRemotePath_) {
            choices.remotePath = {};  // it never led anywhere in this session
        }
        isInRemotePath_ |= code == 0;
        choices.remotePath.Go(request.name, folder);
    }
    return code;
}

// Empty where the server does not tell. The last reply stays.
int FTP::AskForFolder(std::string& folder) {
    const std::string reply = lastReply_;
    const int code = SendSimple({"PWD", "", ""});
    if (code != 0 || !ReadQuotedPath(lastReply_, folder)) {
        folder.clear();
    }
    lastReply_ = reply;
    return code == ftp::kProtocolError ? 0 : code;
}

// Many servers refuse to list a file; for a folder or a mask, the listing decides.
int FTP::TestExistence(const Request& request) {
    fileExists_ = false;
    if (request.name.empty() || request.name.find_first_of("*?[") != std::string::npos) {
        return CountNames(request);
    }
    if (const int code = SendSimple({"MLST", request.name, ""}); code == 0) {
        fileExists_ = !::ParseListingLine(FactLine(), ListingForm::Facts).isDirectory;
    } else if (code != ftp::kProtocolError || TellsOfMissingFile(lastReply_, true)) {
        return code == ftp::kProtocolError ? 0 : code;
    } else {
        const int refusal = SendSimple({"SIZE", request.name, ""});
        fileExists_ = refusal == 0;
        RETURN_IF_ERROR(refusal == ftp::kProtocolError ? 0 : refusal);
    }
    return fileExists_ ? 0 : CountNames(request);
}
