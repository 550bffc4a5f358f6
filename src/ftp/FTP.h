// The client of the file transfer protocol (RFC 959), with TLS (RFC 4217) and MODE Z.
//
// One operation runs at a time, to its end, on a copy of what the host has chosen; only Abort and
// Interrupt may come from a handler of another. Received bytes are merely kept: the operation that
// waits reads them and raises PITrail, so its handlers can wait for replies too. The engine counts
// the replies that the server owes, and a connection on which they do not come is closed.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "ftp/FtpChoices.h"
#include "ftp/FtpDataConnection.h"
#include "ftp/FtpReplyReader.h"
#include "net/CommandLine.h"
#include "net/ProtocolClient.h"

class FtpTransfer;
struct FtpOutcome;
struct FtpUrl;
struct PassiveAddress;

class FTP : public ProtocolClient {
public:
    enum class Operation : std::uint8_t {
        Logon,
        Logoff,
        Connect,
        Abort,
        Download,
        Upload,
        Append,
        StoreUnique,
        DeleteFile,
        RenameFile,
        ListDirectory,
        ListDirectoryLong,
        MakeDirectory,
        RemoveDirectory,
        ChangeRemotePath,
        QueryRemotePath,
        QuerySize,
        QueryTime,
        TestExistence,
        RawCommand,
        SetType,
        SetModeZ,
        SetModeZLevel,
        Count,
    };

    FTP();

    // Logs on first where the operation needs that.
    [[nodiscard]] int RunSession(Operation operation, std::string_view argument = {});
    template <Operation kOperation>
    [[nodiscard]] int Run() {
        return RunSession(kOperation);
    }
    template <Operation kOperation>
    [[nodiscard]] int RunWith(const char* argument) {
        return RunSession(kOperation, ViewOf(argument));
    }
    // Ends the running operation and keeps the session, unless that is not open yet.
    [[nodiscard]] int AbortOperation();
    // Ends both.
    void InterruptSession();
    [[nodiscard]] int Reset();
    bool IsIdle() const { return !IsBusy(); }

    // --- Properties. ---
    FtpChoices choices;
    [[nodiscard]] int SetConnected(bool on) override;
    // Neither changes while an operation runs: it may be about to connect.
    [[nodiscard]] int SetRemoteHostOrUrl(const char* text);
    [[nodiscard]] int SetServerPort(int port);
    const char* GetAccount() const { return choices.account.c_str(); }
    void SetAccount(const char* text) { choices.account = ViewOf(text); }
    const char* GetUser() const { return choices.user.c_str(); }
    void SetUser(const char* text) { choices.user = ViewOf(text); }
    const char* GetPassword() const {
        return choices.password == nullptr ? kEmptyText : choices.password->Data();
    }
    void SetPassword(const char* text);
    const char* GetRemoteFile() const { return choices.remoteFile.c_str(); }
    void SetRemoteFile(const char* text) { choices.remoteFile = ViewOf(text); }
    const char* GetStartByte() const { return choices.startByte.c_str(); }
    void SetStartByte(const char* text) { choices.startByte = ViewOf(text); }
    const char* GetLocalFile() const { return choices.localFile.c_str(); }
    void SetLocalFile(const char* text);
    void SetDownloadStream(HostStream* stream);
    void SetUploadStream(HostStream* stream);
    bool GetOverwrite() const { return choices.overwrite; }
    void SetOverwrite(bool on) { choices.overwrite = on; }
    bool GetPassive() const { return choices.passive; }
    void SetPassive(bool on) { choices.passive = on; }
    int GetTransferMode() const { return choices.transferMode; }
    [[nodiscard]] int SetTransferMode(int mode);
    const char* GetLastReply() const { return lastReply_.c_str(); }
    // These ask the server; a failure is left as the last error.
    const char* GetRemotePath();
    [[nodiscard]] int SetRemotePath(const char* text);
    bool GetFileExists();
    std::int64_t GetFileSize();
    const char* GetFileTime();

    // --- The last listing. ---
    int EntryCount() const { return static_cast<int>(entries_.size()); }
    const char* EntryLine(int index) const { return entries_[index].line.c_str(); }
    const char* EntryName(int index) const { return entries_[index].name.c_str(); }
    std::int64_t EntrySize(int index) const { return entries_[index].size; }
    const char* EntryTime(int index) const { return entries_[index].time.c_str(); }
    bool EntryIsDirectory(int index) const { return entries_[index].isDirectory; }
    bool EntryIsSymlink(int index);

    bool ShutsTlsDownGracefully() const override {
        return GracefulTlsShutdownSetting().value_or(true);
    }
    void HandleMessage(const platform::Message& message) override;
    const SettingTable& GetSettingTable() const override;

protected:
    void TakeOrder() override;
    bool SuitsOrder() override;
    bool IsSameAccount() const;
    void OnOperationEnding(int code) override;
    void CloseSocket(platform::CloseMode mode) override;
    int FireConnected(int code, const char* description) override;
    int FireDisconnected(int code, const char* description) override;
    int FireSSLServerAuthentication(const PeerCertificate& certificate, bool& accept) override;
    int FireDataIn(std::string_view bytes, bool endOfLine) override;
    bool NeedsFarewell() const override { return false; }  // replies have confirmed everything

private:
    enum class Trail : std::uint8_t { Sent, Received, Information };
    using Found = FtpReplyReader::Found;
    struct OperationRow;
    // What an operation works on, besides the order.
    struct Request {
        const char* command;
        std::string name;  // the remote file, or the argument
        std::string newName;
    };

    // Commands and replies (FTP.cpp).
    void SetDefaults();
    int SendCommand(std::string_view command, std::string_view argument = {},
                    bool acceptPreliminary = false);
    int SendLine(const CommandLine& line);
    int ReadReplies(bool acceptPreliminary);
    template <class Condition>
    int ReadLineOr(Condition&& otherwise, Found& found, std::uint64_t wakeAt = kNever);
    bool PollLine(Found& found, std::string& line);
    int TakeLine(Found found, const std::string& line);
    int CheckReply(bool acceptPreliminary = false);
    void NoteType(std::string_view line);
    bool IsBinary() const { return type_ == 'I' || type_ == 'L'; }
    int RequireCompletion();
    int CheckGoesOn();
    int CheckArguments(std::initializer_list<std::string_view> arguments);
    void SettleReplies();
    void FirePITrail(Trail direction, const std::string& message);

    // Operations (FtpOperations.cpp).
    static const OperationRow& RowOf(Operation operation);
    int Prepare(const OperationRow& row, const Request& request);
    int Connect(const Request& request);
    int Logon(const Request& request);
    int CheckLoginArguments();
    int ConnectAndNegotiate();
    int NegotiateExplicitTls();
    int LogIn();
    int SendHost();
    int ProtectData(const char* level);
    int ApplyTransferChoices();
    int ApplyProtection();
    int Logoff(const Request& request);
    int SendAbort(const Request& request);
    int SendSimple(const Request& request);
    int SendRawCommand(const Request& request);
    int Rename(const Request& request);
    int ChangeDirectory(const Request& request);
    int ChangeRemotePath(const Request& request);
    int AskForFolder(std::string& folder);
    int ReturnTo(const std::string& folder);
    std::string_view PasswordText() const {
        return order_.password == nullptr ? std::string_view() : order_.password->View();
    }
    int SendType();
    int TestExistence(const Request& request);

    // Data connections (FtpDataSetup.cpp).
    bool IsIpv6() const;
    int OpenDataConnection();
    void NameDataTranscript(int port);
    int OpenActive();
    int ListenForServer();
    int OpenPassive();
    int AskForPassiveAddress(PassiveAddress& address);
    int ConnectData(const std::string& host, int port);
    void PrepareDataConnections();
    int ReportDataFailure(int code);

    // Transfers (FtpTransfers.cpp).
    int Download(const Request& request);
    int Upload(const Request& request);
    int List(const Request& request);
    int CountNames(const Request& request);
    std::string_view FactLine() const;
    int RunTransfer(FtpTransfer& transfer, const char* command, std::string_view name);
    int CompleteTransfer(FtpTransfer& transfer, const char* command, std::string_view name);
    int StartTransfer(FtpTransfer& transfer, const char* command, std::string_view name);
    int AwaitTransfer(FtpTransfer& transfer);
    int LocalFileName(ByteString& name);
    void ForgetStartByte();
    int FetchFileTime(std::string_view remoteName, std::string_view localName);
    int SendFileTime(std::string_view remoteName, std::string_view localName);
    void ParseListingLine(std::string_view line, ListingForm form);

    // Properties and settings.
    int ApplyUrl(const FtpUrl& url);
    TcpOptions& DataOptions() { return data_.Options(); }
    int ConfigData(const ConfigSetting& request, ByteString& reply);
    int ConfigDataBufferSize(const ConfigSetting& request, ByteString& reply);
    int ConfigOutBufferSize(const ConfigSetting& request, ByteString& reply);
    int ConfigIgnoreEntries(const ConfigSetting& request, ByteString& reply);
    int ConfigPortRange(const ConfigSetting& request, ByteString& reply);
    int ConfigUseModeZ(const ConfigSetting& request, ByteString& reply);
    int ConfigModeZLevel(const ConfigSetting& request, ByteString& reply);
    int ConfigGracefulShutdown(const ConfigSetting& request, ByteString& reply);

    struct Order : FtpChoices {
        std::string host;
        int port = 0;
        SslStartMode startMode = SslStartMode::None;
    };

    Order order_;    // of the running operation
    Order session_;  // with which the open session began, or the last one
    FtpDataConnection data_{*this};
    FtpReplyReader replies_;
    std::string lastReply_;
    int repliesOwed_ = 0;
    char type_ = 0;               // that of the last TYPE, in upper case; 0 for the server's own
    bool loggedInEarly_ = false;  // during the negotiation of explicit TLS
    bool isInRemotePath_ = false;
    bool mayKeepOffset_ = false;  // of REST: the command behind it was refused
    bool answersLate_ = false;    // to a transfer: after the TLS handshake on its data connection
    bool cannotResume_ = false;   // the server may have forgotten the TLS session

    bool canAbort_ = false;  // else Abort can only end the session
    bool wasEnded_ = false;  // the running operation, by Abort or Interrupt
    bool isTurnOfTransfer_ = true;
    std::string announcement_;  // of the running transfer: its 1xx reply

    std::vector<ListingEntry> entries_;
    ByteString fileTime_;
    std::string currentFolder_;
    bool fileExists_ = false;
};

// Waits for the next line of a reply, or for the condition, and raises PITrail with the line.
template <class Condition>
int FTP::ReadLineOr(Condition&& otherwise, Found& found, std::uint64_t wakeAt) {
    std::string line;
    found = Found::Nothing;
    RETURN_IF_ERROR(WaitUntil(
        [&] {
            return wasEnded_ || PollLine(found, line) || otherwise() ||
                   (repliesOwed_ > 0 && !IsSocketOpen());
        },
        wakeAt));
    if (found != Found::Nothing) {
        RETURN_IF_ERROR(TakeLine(found, line));
    } else if (repliesOwed_ > 0 && !IsSocketOpen()) {
        return ReportFailure(kInterrupted);
    }
    return CheckGoesOn();
}
