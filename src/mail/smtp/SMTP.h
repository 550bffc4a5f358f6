// Sends mail, at once or through a queue folder. A new object has its defaults:
//
//     SMTP smtp;
//     smtp.SetRemoteHost(server), smtp.SetFrom(...), smtp.SetRecipients<kRecipientTo>(...),
//     smtp.SetOtherHeaders(...), smtp.SetMessageText(...) or SetMessageBytes(wireForm);
//     code = smtp.RunSession(SmtpAction::SendMail);  // connects, sends and disconnects
//
// The result 0 of a send means that the server has accepted the message.
#pragma once

#include <memory>
#include <vector>

#include "mail/MailClient.h"
#include "mail/smtp/MessageWriter.h"
#include "mail/smtp/SmtpText.h"
#include "mime/MailMessage.h"

class ChunkFileReader;
class PendingFile;

inline constexpr int kRecipientBcc = 2;

enum class SmtpAction {
    Interrupt,
    Connect,
    Disconnect,
    SendMail,
    ResetHeaders,
    Expand,
    Verify,
    SendToTerminalAndMailbox,
    SendToTerminalOrMailbox,
    SendToTerminal,
};

namespace smtp_events {
using mail_events::Kind;
inline constexpr EventType kExpand{"Expand", {{"Address", Kind::Text}}};
inline constexpr EventType kTransfer{"Transfer",
                                     {{"Direction", Kind::Integer},
                                      {"BytesTransferred", Kind::Int64},
                                      {"PercentDone", Kind::Integer}}};
}  // namespace smtp_events

struct SmtpOptions {
    bool useEhlo = true;
    bool allowEmptyTo = false;
    bool keepQueue = false;
    bool stopOnToErrors = true;
    bool stopOnCcErrors = true;
    bool stopOnBccErrors = false;
    bool sendRset = true;
    std::string hello;
};

// Time and name.
using QueuedFiles = std::vector<std::pair<std::int64_t, std::string>>;

class SMTP : public MailClient {
public:
    SMTP();
    // Closes, and restores the options. Account, recipients and the texts of the message stay.
    virtual void Reset();

    // --- Actions. ---
    [[nodiscard]] int RunSession(SmtpAction action);
    template <SmtpAction kAction>
    [[nodiscard]] int Run() {
        return RunSession(kAction);
    }
    // The server's answer stands among the recipients until the next message, which does not go
    // there.
    template <SmtpAction kAction>
    [[nodiscard]] int AskAbout(const char* address) {
        return Ask(kAction, address);
    }
    [[nodiscard]] int ConnectAndLogIn() override { return RunSession(SmtpAction::Connect); }
    [[nodiscard]] int SetCommand(const char* text);
    // The path is valid until the next call.
    [[nodiscard]] int QueueMessage(const char* folder, const char*& path);
    [[nodiscard]] int ProcessQueue(const char* folder);

    // --- The message. ---
    AddressList& Recipients() override { return message_.recipients; }
    HeaderList& Headers() override { return message_.headers; }
    template <int kType>
    const char* GetRecipientText() {
        return FormatRecipients(kType);
    }
    template <int kType>
    [[nodiscard]] int SetRecipients(const char* list) {
        return message_.recipients.Set(list, kType);
    }
    template <auto kField>
    const auto& GetField() const {
        return message_.*kField;
    }
    template <auto kField>
    [[nodiscard]] int SetText(const char* text) {
        return (message_.*kField).AssignStr(text);
    }
    template <auto kField>
    void SetNumber(int number) {
        message_.*kField = number;
    }
    [[nodiscard]] int SetFrom(const char* text) { return message_.EncodeHeaderText(text); }
    [[nodiscard]] int SetReplyTo(const char* text);
    [[nodiscard]] int SetSubject(const char* text);
    const char* GetMessageDate() const;
    [[nodiscard]] int SetMessageDate(const char* text);
    const char* GetMessageId() const;
    virtual const ByteString& GetOtherHeaders() const { return message_.extraHeaders; }
    [[nodiscard]] virtual int SetOtherHeaders(const char* text);
    const char* GetHeadersString();
    [[nodiscard]] int SetMessageText(const char* text) { return StoreText(text); }
    // The body as it travels: with CR LF, and with doubled full stops.
    [[nodiscard]] int GetMessageBytes(std::string_view& bytes) const;
    [[nodiscard]] int SetMessageBytes(std::string_view bytes);

    bool GetUseEhlo() const { return choices_.useEhlo; }
    void SetUseEhlo(bool on) { choices_.useEhlo = on; }
    const SettingTable& GetSettingTable() const override;

    ByteString returnPath;

protected:
    // Composes the whole message: the first part of each action that sends or queues one, before
    // it waits for anything. What a handler sets later belongs to the next message.
    [[nodiscard]] int ComposeMessage(std::string_view verb = "MAIL");
    // The second part.
    [[nodiscard]] int SendOnSession();
    [[nodiscard]] int WriteQueueFile(std::string_view folder, const char*& path);
    void TakeOrder() override;
    void OnOperationEnding(int code) override;
    virtual void ResetHeaders();
    [[nodiscard]] int StoreText(std::string_view text);

    int OnTransferProgress(std::int64_t fileBytesSent, int code) override;

    MailMessage message_;
    ByteString preamble_;                              // goes before a body that is not empty
    std::shared_ptr<const PendingFile> attachedFile_;  // its bytes follow the body

private:
    using ReplyKind = SmtpReplyLine::Kind;
    struct EnvelopeLine {
        std::string text;
        bool refusalStops;
    };

    // --- SMTP.cpp: the session. ---
    int ReadGreeting() override;
    int RequestTls() override;
    int GreetUnderTls() override { return SendHello(); }
    int ReadSaslReply(SaslTurn& turn, std::string& challenge) override;
    int ReportRefusedLogin(const SaslClient& /*sasl*/) override { return ReportRefusal(); }
    int Perform(SmtpAction action);
    int OpenSession();
    int SendHello();
    int LogIn();
    int Quit();
    int Ask(SmtpAction action, std::string_view address);
    // Without `wanted`, 2xx and 3xx will do.
    int Exchange(const CommandLine& line, std::optional<ReplyKind> wanted = {});
    int CheckReply(std::optional<ReplyKind> wanted = {});
    int SendMessageData(std::string_view bytes);
    int ReadReply(ReplyKind& kind);
    int ReportRefusal();
    bool WasRefused(int code);

    // --- SmtpTransaction.cpp. Without a queue file the lines go to the server. ---
    int BuildEnvelope(std::string_view verb);
    int ComposeHeaders();
    int SendMessage(PendingFile* queueFile);
    int SendEnvelope();
    int QueueEnvelope(MessageWriter& writer);
    int SendContent(MessageWriter& writer, bool reports);
    int SendBody(MessageWriter& writer);
    int SendFileBody(MessageWriter& writer, std::int64_t size);
    int NotifyTransfer(const EventType& event);
    int FireTransfer(std::int64_t bytesSent);
    const ByteString& BodyInTransit() const {
        return replacedBody_ ? *replacedBody_ : message_.body;
    }
    void ReplaceBody(ByteString body);

    // --- SmtpQueue.cpp ---
    struct QueueClaim;
    std::string NextQueueName();
    int SendQueuedFiles(const std::string& folder, const QueuedFiles& files);
    int SendQueuedFile(const std::string& path, std::int64_t newest);
    int Replay(QueueClaim& claim);
    int ReplayCommands(ChunkFileReader& reader, QueueClaim& claim);
    void RetireQueueFile(const std::string& base);

    // --- SmtpSettings.cpp ---
    const char* FormatRecipients(int type);
    int ConfigCharsetMode(const ConfigSetting& request, ByteString& reply);
    int ConfigHeaderLength(const ConfigSetting& request, ByteString& reply);
    int ConfigHeadersString(const ConfigSetting& request, ByteString& reply);
    int ConfigOtherHeaders(const ConfigSetting& request, ByteString& reply);

    SmtpOptions choices_;
    SmtpOptions options_;  // those of the running action
    std::array<ByteString, 3> recipientTexts_;
    bool expanding_ = false;

    // The message of the running action. Its body may be large, and stays where it is until the
    // host sets another.
    struct Order {
        std::vector<EnvelopeLine> envelope{};
        std::string headers{};
        std::optional<TransferEncoding> bodyEncoding{};
        std::shared_ptr<const PendingFile> file{};  // its bytes follow the body
    };
    Order composed_;
    bool bodyInUse_ = false;
    std::optional<ByteString> replacedBody_;
    bool transferring_ = false;
    std::int64_t totalBytes_ = 1;

    std::string queuePath_;
    std::uint32_t queueId_ = 0;
    std::int64_t queueMillis_ = 0;
    int queueNamesUsed_ = 0;  // in that millisecond
};
