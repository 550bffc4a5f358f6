// The session: greeting, login, commands and their replies.
#include "mail/smtp/SMTP.h"

#include "mime/headers/HeaderFolding.h"
#include "platform/network/address.h"
#include "platform/system.h"

namespace {

constexpr MailProtocol kSmtp{.protocolError = {161, "SMTP protocol error. "},
                             .busyCode = 166,
                             .plainPorts = {25, 587},
                             .connectingText = "Connecting to mail server.",
                             .connectionErrorCode = 162,
                             .disconnectedText = "Disconnected ",
                             .namesTimeouts = false,
                             .endsWhenHandlerFails = false};
constexpr std::size_t kLongestHello = 99;

}  // namespace

SMTP::SMTP() : MailClient(kSmtp) {
    platform::FillRandom(&queueId_, sizeof queueId_);
}

int SMTP::RunSession(SmtpAction action) {
    if (action == SmtpAction::Interrupt) {
        return Perform(action);
    }
    return RunAction([=, this] { return Perform(action); });
}

int SMTP::Perform(SmtpAction action) {
    switch (action) {
        case SmtpAction::Interrupt:
            InterruptAction();
            break;
        case SmtpAction::Connect:
            return OpenSession();
        case SmtpAction::Disconnect:
            return Quit();
        case SmtpAction::SendMail:
            return SendOnSession("MAIL");
        case SmtpAction::ResetHeaders:
            ResetHeaders();
            break;
        case SmtpAction::Expand:
            return Ask("EXPN");
        case SmtpAction::Verify:
            RETURN_IF_ERROR(Ask("VRFY"));
            return message_.recipients.Add(SmtpReplyLine(Reply().View()).text, {}, {},
                                           kRecipientTo);
        case SmtpAction::SendToTerminalAndMailbox:
            return SendOnSession("SAML");
        case SmtpAction::SendToTerminalOrMailbox:
            return SendOnSession("SOML");
        case SmtpAction::SendToTerminal:
            return SendOnSession("SEND");
    }
    return 0;
}

int SMTP::SetCommand(const char* text) {
    const SecretString command{std::string_view(text)};
    return RunAction([&] {
        RETURN_IF_ERROR(OpenSession());
        const bool answersChallenge = Reply().StartsWith("334");
        RETURN_IF_ERROR(SendUncheckedLine(answersChallenge ? CommandLine(command.View(), {}, 0)
                                                           : RawCommandLine(command.View())));
        return CheckReply();
    });
}

// --- Opening and closing ---

int SMTP::OpenSession() {
    if (IsConnected()) {
        return 0;
    }
    if (hello_.empty()) {
        RETURN_IF_ERROR(ReportSocketError(platform::HostName(&hello_)));
    }
    RETURN_IF_ERROR(OpenConnection());
    BeginExchange();
    const int code = LogIn();
    // Left open, a connection without its login would serve the next call.
    code == 0 ? FinishExchange() : CloseConnection();
    return code;
}

int SMTP::ReadGreeting() {
    RETURN_IF_ERROR(CheckReply());
    return SendHello();
}

int SMTP::RequestTls() {
    return Exchange(CommandLine("STARTTLS"));
}

int SMTP::SendHello() {
    const std::string name = hello_.substr(0, kLongestHello);
    if (options_.useEhlo) {
        ReplyKind kind{};
        RETURN_IF_ERROR(SendLine(CommandLine("EHLO", name)));
        RETURN_IF_ERROR(ReadReply(kind));
        if (kind != ReplyKind::Refused) {
            return 0;
        }
    }
    return Exchange(CommandLine("HELO", name));
}

int SMTP::LogIn() {
    switch (authMechanism) {
        case AuthMechanism::Login:
        case AuthMechanism::CramMd5:
            if (Account().user.IsEmpty() || Account().password.IsEmpty()) {
                return 0;
            }
            [[fallthrough]];
        case AuthMechanism::Ntlm:
        case AuthMechanism::Plain:
        case AuthMechanism::Gssapi:
        case AuthMechanism::Xoauth2:
            return Authenticate("AUTH", ServiceName("smtp/"), true);
        default:
            return 0;
    }
}

int SMTP::ReadSaslReply(SaslTurn& turn, std::string& challenge) {
    ReplyKind kind{};
    RETURN_IF_ERROR(ReadReply(kind));
    turn = kind == ReplyKind::Done        ? SaslTurn::Accepted
           : kind == ReplyKind::WantsMore ? SaslTurn::Challenge
                                          : SaslTurn::Refused;
    challenge = SmtpReplyLine(Reply().View()).text;
    return 0;
}

int SMTP::Quit() {
    int code = IsConnected() ? Exchange(CommandLine("QUIT")) : 0;
    if (code == kInterrupted.code) {
        code = 0;
    } else if (code != 0) {
        KeepErrorText([this] {
            Trace(mail_events::kInformation, "Forcing disconnection from mail server.");
        });
    }
    CloseConnection();
    return code;
}

// --- Commands ---

int SMTP::SendOnSession(std::string_view verb) {
    const bool connects = !IsConnected();
    RETURN_IF_ERROR(OpenSession());
    RETURN_IF_ERROR(SendMessage(verb, nullptr));
    if (connects) {
        (void)Quit();  // the server has the message: a failure would have it sent again
    }
    return 0;
}

int SMTP::Ask(std::string_view verb) {
    AddressList asked;
    asked.japanese = message_.IsJapanese();
    for (const MailAddress& recipient : message_.recipients) {
        // A mailing list or a user may go by a mere word, which passes for a display name.
        const bool isWord = recipient.address.IsEmpty();
        RETURN_IF_ERROR(recipient.kind != kRecipientTo
                            ? 0
                            : asked.Add((isWord ? recipient.name : recipient.address).View(),
                                        isWord ? "" : recipient.name.View(), {}, kRecipientTo));
    }
    ByteString folded;
    ByteString addresses;
    RETURN_IF_ERROR(asked.FormatHeader(kRecipientTo, folded));
    RETURN_IF_ERROR(AppendUnfolded(addresses, folded.View()));
    RETURN_IF_ERROR(OpenSession());
    expanding_ = verb == "EXPN";
    const int code = Exchange(CommandLine(verb, addresses.View()));
    expanding_ = false;
    return code;
}

int SMTP::Exchange(const CommandLine& line, std::optional<ReplyKind> wanted) {
    RETURN_IF_ERROR(SendLine(line));
    return CheckReply(wanted);
}

int SMTP::CheckReply(std::optional<ReplyKind> wanted) {
    ReplyKind kind{};
    RETURN_IF_ERROR(ReadReply(kind));
    if (kind == ReplyKind::WantsMore && wanted == ReplyKind::Done) {
        BeginExchange();
    }
    return kind != ReplyKind::Refused && kind == wanted.value_or(kind) ? 0 : ReportRefusal();
}

// A server that refuses a message half-way says why before it closes.
int SMTP::SendMessageData(std::string_view bytes) {
    const int code = SendData(bytes);
    if (code == 0 || code == kInterrupted.code) {
        return code;
    }
    const std::string text = LastErrorText();
    const int refusal = CheckReply();
    BeginExchange();  // the message is unfinished all the same
    return refusal == kSmtp.protocolError.code ? refusal : ReportFailure(code, text);
}

int SMTP::ReadReply(ReplyKind& kind) {
    do {
        RETURN_IF_ERROR(ReadReplyLine());
        const SmtpReplyLine line(Reply().View());
        kind = line.kind;
        if (expanding_ && kind != ReplyKind::Refused && !line.isPreliminary) {
            RETURN_IF_ERROR(Notify(smtp_events::kExpand, ByteString(line.text)));
        }
    } while (kind == ReplyKind::NotFinal);
    FinishExchange();
    if (Reply().StartsWith("421")) {  // the server is closing, and would hear no other command
        const int code = ReportRefusal();
        CloseConnection();
        return code;
    }
    return 0;
}

int SMTP::ReportRefusal() {
    return ReportProtocolError(Reply().View(), ".");
}

// 421 is about the connection, not about the message.
bool SMTP::WasRefused(int code) {
    return code == kSmtp.protocolError.code && !Reply().StartsWith("421");
}
