// What SMTP, POP and IMAP have in common: one action at a time, the connection in its four TLS
// start modes, command lines with their trace, SASL, and the file of a download.
//
// Received bytes are pulled by the running action, so no event of a protocol is raised from inside
// the socket's receive loop. A handler may interrupt, close, reset or destroy: all of these make
// the next CheckOperation fail. An action that ends with an exchange unfinished closes the
// connection, for whatever came next on it would be taken for something else.
#pragma once

#include <functional>
#include <optional>

#include "mail/LineCutter.h"
#include "mail/MailEvents.h"
#include "mail/SaslClient.h"
#include "mime/AddressList.h"
#include "mime/headers/HeaderList.h"
#include "net/CommandLine.h"
#include "net/TransferClient.h"
#include "runtime/io/DownloadFile.h"
#include "runtime/time/Rfc822DateParser.h"

inline constexpr char kMailBusyText[] = "Busy performing current action.";

struct MailProtocol {
    Failure protocolError;  // its text is the start of others
    Failure busy;           // while another action runs
    int plainPorts[2];  // where the automatic start mode upgrades; the first is the default port
    const char* connectingText;
    // A connection that fails or breaks raises Error with this; 0 for no report at all.
    int connectionErrorCode;
    const char* disconnectedText;
    bool namesTimeouts;         // else every 301 reads "Interrupted."
    bool endsWhenHandlerFails;  // with the handler's result
    int maxLineLength = 2048;
};

class MailClient : public TransferClient {
public:
    // Closes, and gives the socket layer its defaults. The account and the certificate stay.
    void Init() override;

    bool IsIdle() const { return !IsBusy(); }
    // True connects and logs in; false closes without a word to the server.
    [[nodiscard]] int SetConnected(bool on) override;
    [[nodiscard]] virtual int ConnectAndLogIn() = 0;
    // Neither changes while an action runs: it may be about to connect.
    [[nodiscard]] int SetServer(const char* host) {
        return IsBusy() ? ReportBusy() : SetRemoteHost(host);
    }
    [[nodiscard]] int SetServerPort(int port) {
        return IsBusy() ? ReportBusy() : SetRemotePort(port);
    }

    const ByteString& GetLastReply() { return Reply(); }
    const ByteString& GetUser() const { return account_.user; }
    [[nodiscard]] int SetUser(const char* text) { return account_.user.AssignStr(text); }
    const ByteString& GetPassword() const { return account_.password; }
    [[nodiscard]] int SetPassword(const char* text) { return account_.password.Replace(text); }

    // --- The lists of the present message. The indexes must be valid. ---
    virtual AddressList& Recipients() = 0;
    int GetRecipientCount() { return Recipients().Count(); }
    [[nodiscard]] int SetRecipientCount(int count) { return Recipients().SetCount(count); }
    template <auto kField>
    const ByteString& GetRecipientField(int index) {
        return Recipients().At(index)->*kField;
    }
    template <auto kField>
    [[nodiscard]] int SetRecipientField(int index, const char* text) {
        return (Recipients().At(index)->*kField).AssignStr(text);
    }
    int GetRecipientType(int index) { return Recipients().At(index)->kind; }
    void SetRecipientType(int index, int type) { Recipients().At(index)->kind = type; }

    virtual HeaderList& Headers() = 0;
    int GetHeaderCount() { return Headers().Count(); }
    const char* GetHeaderField(int index) { return Headers().GetName(index); }
    const char* GetHeaderValue(int index) { return Headers().GetValue(index); }
    // A line for each header that has a name. No name or value can add another.
    const ByteString& BuildHeadersString();

    [[nodiscard]] int ConvertDateToLocal(const char* date, const char*& localDate);

    const SettingTable& GetSettingTable() const override;

    AuthMechanism authMechanism = AuthMechanism::Login;
    ByteString localFile;

protected:
    enum class SaslTurn { Challenge, Accepted, Refused };

    explicit MailClient(const MailProtocol& protocol);

    // --- Actions. ---
    // Refused while another one runs. `take` copies or composes all that the action works on, and
    // may not wait for anything.
    using Work = std::function<int()>;
    [[nodiscard]] int RunAction(
        const Work& work, const Work& take = [] { return 0; });
    int ReportBusy();
    // Raises an event, and tells whether the action may go on.
    template <class... Arguments>
    [[nodiscard]] int Notify(const EventType& type, Arguments&&... arguments) {
        NoteHandlerResult(RaiseEvent(type, arguments...));
        return CheckOperation();
    }
    void Trace(int direction, std::string_view text);
    // The protocol's error; the parts follow its text.
    int ReportProtocolError(std::string_view first, std::string_view second = {},
                            std::string_view third = {});
    int ReportTooLarge() { return ReportProtocolError("Response too large."); }
    // Runs what cleans up after a failure, and leaves the error text as it was.
    void KeepErrorText(const std::function<void()>& cleanUp);

    void TakeOrder() override;
    bool SuitsOrder() override;
    void OnOperationEnding(int code) override;

    // --- The connection. ---
    // The running action only closes the session, whoever it belongs to.
    void KeepSession() { order_->suitsAnySession = true; }
    // Connects, reads the greeting, and starts TLS as SSLStartMode says. A failure closes.
    [[nodiscard]] int OpenConnection();
    [[nodiscard]] virtual int ReadGreeting() = 0;
    [[nodiscard]] virtual int RequestTls() = 0;
    [[nodiscard]] virtual int GreetUnderTls() { return 0; }
    void CloseConnection();
    void CloseIfUnfinished() {
        if (unfinished_) {
            CloseConnection();
        }
    }

    // --- Commands and replies. ---
    // Traces and sends. The exchange is then unfinished until FinishExchange.
    [[nodiscard]] int SendLine(const CommandLine& line);
    // The same for a line that may carry data, without the check for line breaks.
    [[nodiscard]] int SendUncheckedLine(const CommandLine& line);
    [[nodiscard]] int SendData(std::string_view bytes, MaskedCopy masked = {});
    [[nodiscard]] int CheckLine(const CommandLine& line);
    int ReportLineBreak() {
        return ReportFailure(protocol_.protocolError.code, kLineBreakInCommand);
    }
    // A command of the host, with what looks like a login masked.
    static CommandLine RawCommandLine(std::string_view text, std::string_view prefix = {});
    void BeginExchange() { unfinished_ = true; }
    void FinishExchange() { unfinished_ = false; }
    // Into Reply(), and traced.
    [[nodiscard]] int ReadReplyLine();

    // Waits until Unread() has bytes; readers take theirs from its front.
    [[nodiscard]] int Receive();
    // The same without waiting; false when there are none.
    bool TakeArrived();
    std::string_view& Unread() { return unread_; }
    int FireDataIn(std::string_view bytes, bool endOfLine) override;
    int FireConnected(int code, const char* description) override;
    int FireDisconnected(int code, const char* description) override;
    int FireSSLServerAuthentication(const PeerCertificate& certificate, bool& accept) override;

    // --- Logging in. ---
    const MailAccount& Account() const { return order_->account; }
    AuthMechanism Mechanism() const { return order_->mechanism; }
    // As in "imap/" and the name of the server.
    std::string ServiceName(std::string_view prefix) const;
    // Runs the exchange of `authMechanism`, which starts with the command and its name.
    [[nodiscard]] int Authenticate(std::string_view command, std::string service,
                                   bool withFirstResponse);
    [[nodiscard]] virtual int ReadSaslReply(SaslTurn& turn, std::string& challenge) = 0;
    // Reply() is the refusal.
    virtual int ReportRefusedLogin(const SaslClient& sasl) = 0;
    int ReportFailedSasl(const SaslClient& sasl);

    // --- The file of a download. Failures also raise Error. ---
    bool HasLocalFile() const { return !order_->localFile.IsEmpty(); }
    [[nodiscard]] int OpenLocalFile(DownloadFile::Mode mode);
    // Replaces the file that this action has finished, whatever LocalFile has become since.
    [[nodiscard]] int ReopenLocalFile();
    bool IsLocalFileOpen() const { return file_.IsOpen(); }
    // Both do nothing without an open file. One that an action leaves open counts as failed.
    [[nodiscard]] int WriteLocalFile(std::string_view bytes);
    [[nodiscard]] int FinishLocalFile();
    // Into the instance's code page. A text in an unknown charset stays, and the trace tells.
    [[nodiscard]] int ConvertFromCharset(ByteString& text, std::string_view charset);
    void TraceUnknownCharset(std::string_view charset);

private:
    // What every action takes from the properties.
    struct Order {
        Order() {}  // clang 14 finds no default one while the class around it is open
        // As whom the login acts, if not as the user.
        std::string_view Identity() const {
            const bool counts =
                mechanism == AuthMechanism::Plain || mechanism == AuthMechanism::DigestMd5;
            return counts ? account.authorizationIdentity.View() : std::string_view();
        }

        MailAccount account;
        AuthMechanism mechanism = AuthMechanism::Login;
        SslStartMode startMode = SslStartMode::None;
        ByteString localFile;
        bool suitsAnySession = false;
    };
    // As whom, and how, the present session was opened.
    struct Session {
        SecretString password;
        std::string user, identity;
        SslStartMode startMode = SslStartMode::None;
    };

    void ApplyDefaults();
    void NoteHandlerResult(int code) {
        if (code != 0 && protocol_.endsWhenHandlerFails && IsBusy()) {
            Fail(code, EventErrorText());
        }
    }
    int ConnectAndGreet();
    void DiscardInput();
    int AnswerChallenge(SaslClient& sasl, std::string_view challenge);
    int FlushLocalFile();
    int ReportFileFailure(int code, const char* text);
    void AbandonLocalFile();

    const MailProtocol& protocol_;
    MailAccount account_;

    const Work* take_ = nullptr;
    std::optional<Order> order_;  // while an action runs
    Session session_;
    bool unfinished_ = false;

    // The peer's close leaves these, since its last reply may come with it.
    std::string arrived_;
    std::string block_;
    std::string_view unread_;  // the end of the block

    DownloadFile file_;
    ByteString filePath_;
    std::string fileBuffer_;
    ByteString headersString_;
    Rfc822DateParser dateParser_;
};
