// Commands and replies.
#include "ftp/FTP.h"

#include "ftp/FtpEvents.h"

namespace {

constexpr int kConnectionFailed = 142;
constexpr int kDefaultTimeoutSeconds = 60;
constexpr std::size_t kMostUnread = 65536;  // beyond it the socket is not read until a wait asks

constexpr std::string_view kLoginCommands[] = {"PASS"};  // which may also come as raw commands

}  // namespace

FTP::FTP() {
    SetDefaults();
}

void FTP::SetDefaults() {
    SetTimeout(kDefaultTimeoutSeconds, true);
    (void)SetRemotePort(21);
    SetWholeBlocks(true);
    data_.SetWholeBlocks(true);
}

int FTP::Reset() {
    if (IsBusy() || IsSocketOpen()) {
        return ReportFailure(ftp::kBusy);
    }
    data_.Init();
    Init();
    choices = {};
    order_ = session_ = {};
    entries_.clear();
    lastReply_.clear();
    SetDefaults();
    return 0;
}

// --- Notifications ---

void FTP::FirePITrail(Trail direction, const std::string& message) {
    RaiseEvent(ftp::kPiTrailEvent, static_cast<int>(direction), message.c_str());
}

int FTP::FireConnected(int code, const char* description) {
    if (code != 0) {
        return FireError(kConnectionFailed,
                         ("Failed to connect: " + std::string(description)).c_str());
    }
    FirePITrail(Trail::Information, "Connected.");
    return 0;
}

int FTP::FireDisconnected(int code, const char* description) {
    if (code != 0) {
        return FireError(kConnectionFailed, ("Disconnected: " + std::string(description)).c_str());
    }
    FirePITrail(Trail::Information, "Disconnected.");
    return 0;
}

int FTP::FireDataIn(std::string_view bytes, bool /*endOfLine*/) {
    replies_.Add(bytes);
    SetAcceptData(replies_.UnreadBytes() < kMostUnread);
    return 0;
}

void FTP::CloseSocket(platform::CloseMode mode) {
    loggedInEarly_ = isInRemotePath_ = false;
    session_.password.reset();
    ProtocolClient::CloseSocket(mode);
}

void FTP::HandleMessage(const platform::Message& message) {
    isTurnOfTransfer_ |= message.event == platform::Event::Own;
    ProtocolClient::HandleMessage(message);
}

// --- Sending ---

int FTP::CheckGoesOn() {
    return wasEnded_ || !IsAlive() ? ReportFailure(kInterrupted) : 0;
}

int FTP::CheckArguments(std::initializer_list<std::string_view> arguments) {
    return std::ranges::any_of(arguments, HasLineBreak)
               ? ReportFailure(ftp::kProtocolError, kLineBreakInCommand)
               : 0;
}

int FTP::SendLine(const CommandLine& line) {
    if (line.HasLineBreak()) {
        return ReportFailure(ftp::kProtocolError, kLineBreakInCommand);
    }
    RETURN_IF_ERROR(CheckGoesOn());
    FirePITrail(Trail::Sent, line.Trace());
    RETURN_IF_ERROR(CheckGoesOn());
    const int code = SendBytes(line.Bytes(), false, false, line.MaskedBytes());
    if (code != 0) {
        return AbortAfterFailure(code);  // some of the line may be out
    }
    ++repliesOwed_;
    return 0;
}

// Without a command it only reads a reply.
int FTP::SendCommand(std::string_view command, std::string_view argument, bool acceptPreliminary) {
    const CommandLine line(command, argument, CommandLine::FindSecret(command, kLoginCommands));
    if (command.empty()) {
        repliesOwed_ = std::max(repliesOwed_, 1);
    } else {
        RETURN_IF_ERROR(SendLine(line));
    }
    RETURN_IF_ERROR(ReadReplies(acceptPreliminary));
    RETURN_IF_ERROR(CheckReply(acceptPreliminary));
    NoteType(line.Trace());
    return 0;
}

// The host may send it too, as a raw command.
void FTP::NoteType(std::string_view line) {
    constexpr std::string_view kCommand = "TYPE ";
    if (line.size() > kCommand.size() && EqualsNoCase(line.substr(0, kCommand.size()), kCommand)) {
        type_ = ToUpperAscii(line[kCommand.size()]);
    }
}

// --- Replies ---

// A line that comes when none is owed waits for the next command, which it may explain: "421".
bool FTP::PollLine(Found& found, std::string& line) {
    if (repliesOwed_ == 0) {
        return false;
    }
    found = replies_.Next(line);
    if (found == Found::Nothing) {
        SetAcceptData(true);
    }
    return found != Found::Nothing;
}

int FTP::TakeLine(Found found, const std::string& line) {
    if (found == Found::TooLong) {
        return AbortAfterFailure(ReportFailure(ftp::kUnexpectedReply));
    }
    repliesOwed_ -= found == Found::Final ? 1 : 0;
    lastReply_ = line;
    if (found == Found::Preliminary) {
        announcement_ = line;
    }
    FirePITrail(Trail::Received, line);
    NoteTransfer();
    return 0;
}

// Up to the reply to the last command; earlier ones may still be owed theirs.
int FTP::ReadReplies(bool acceptPreliminary) {
    Found found = Found::Nothing;
    while (repliesOwed_ > 1 ||
           (repliesOwed_ == 1 && !(acceptPreliminary && found == Found::Preliminary))) {
        RETURN_IF_ERROR(ReadLineOr([] { return false; }, found));
    }
    return 0;
}

int FTP::CheckReply(bool acceptPreliminary) {
    const char kind = lastReply_.c_str()[0];
    if (kind == '2' || kind == '3' || (kind == '1' && acceptPreliminary)) {
        return 0;
    }
    return RequireCompletion();
}

int FTP::RequireCompletion() {
    return lastReply_.starts_with('2')
               ? 0
               : ReportFailure(ftp::kProtocolError, {"FTP protocol error: ", lastReply_});
}

// After a failure: what the server still owes must not answer the next command.
void FTP::SettleReplies() {
    if (repliesOwed_ == 0 || !IsSocketOpen() || !IsAlive()) {
        return;
    }
    StartTimeoutClock();
    if (ReadReplies(false) != 0 && repliesOwed_ > 0 && IsAlive()) {
        Abort(0);
    }
}
