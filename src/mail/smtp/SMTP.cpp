// The session: greeting, login, commands and their replies.
#include "mail/smtp/SMTP.h"

#include "mime/headers/HeaderFolding.h"
#include "platform/network/address.h"
#include "platform/system.h"

namespace {

constexpr MailProtocol kSmtp{.protocolError = Failure{161, "SMTP protocol error. "},
                             .busy = Failure{166, kMailBusyText},
                             .plainPorts = {25, 587},
                             .connectingText = "Connecting to mail server.",
                             .connectionErrorCode = 162,
                             .disconnectedText = "Disconnected ",
                             .namesTimeouts = false,
                             .endsWhenHandlerFails = false};
constexpr std::size_t kLongestHello = 99;

}  // namespace

SMTP::SMTP() : MailClient(kSmtp) {
    // A random start makes it unlikely that two objects begin with the same value.
    platform::FillRandom(&queueId_, sizeof queueId_);
}

int SMTP::RunSession(SmtpAction action) {
    static constexpr std::pair<SmtpAction, std::string_view> kVerbs[] = {
        {SmtpAction::SendMail, "MAIL"},
        {SmtpAction::SendToTerminalAndMailbox, "SAML"},
        {SmtpAction::SendToTerminalOrMailbox, "SOML"},
        {SmtpAction::SendToTerminal, "SEND"}};
    for (const auto& [sending, verb] : kVerbs) {
        if (action == sending) {
            // The second function prepares and the first does the work: Ask, too, fills in its
            // second function what its first one sends. The message is thus composed before a
            // connection is opened.
            return RunAction([this] { return SendOnSession(); },
                             [this, sent = verb] { return ComposeMessage(sent); });
        }
    }
    // Like the POP3 client, this passes by RunAction, since the action to be stopped is the one
    // that is running.
    if (action == SmtpAction::Interrupt) {
        InterruptOperation();
        return 0;
    }
    return RunAction(
        [=, this] { return Perform(action); },
        [=, this] {
            if (action == SmtpAction::Disconnect || action == SmtpAction::ResetHeaders) {
                KeepSession();
            }
            return 0;
        });
}

int SMTP::Perform(SmtpAction action) {
    switch (action) {
        case SmtpAction::Connect:
            return OpenSession();
        case SmtpAction::Disconnect:
            return Quit();
        case SmtpAction::ResetHeaders:
            ResetHeaders();
            return 0;
        default:
            return 0;
    }
}

int SMTP::SetCommand(const char* text) {
    const SecretString command{std::string_view(text)};
    return RunAction([&] {
        // Opens the connection and logs in if need be, so a command may be the first call.
        RETURN_IF_ERROR(OpenSession());
        // Looked at only after OpenSession, whose login replaces the last reply. 334 is the
        // server's request for the next part of an AUTH dialogue, so the text then goes out as an
        // answer and not as a command.
        const bool answersChallenge = Reply().StartsWith("334");
        RETURN_IF_ERROR(SendUncheckedLine(answersChallenge ? CommandLine(command.View(), {}, 0)
                                                           : RawCommandLine(command.View())));
        // No kind is asked for, so a reply that wants more, such as 354 or 334, is a success too.
        return CheckReply();
    });
}

// --- Opening and closing ---

int SMTP::OpenSession() {
    // An open connection has its login behind it, because a failed login closes it below.
    if (IsConnected()) {
        return 0;
    }
    if (options_.hello.empty()) {
        RETURN_IF_ERROR(ReportSocketError(platform::HostName(&options_.hello)));
        // A name that is already in choices_ stays. The host name only fills a gap.
        choices_.hello = choices_.hello.empty() ? options_.hello : choices_.hello;
    }
    RETURN_IF_ERROR(OpenConnection());
    // Spans the whole login, so that the connection does not pass for idle between its steps.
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
    // A longer name is cut: of 120 characters the first 99 are sent.
    const std::string name = options_.hello.substr(0, kLongestHello);
    if (options_.useEhlo) {
        ReplyKind kind{};
        // Sent and read without Exchange, which would report a refusal as an error. Here a refusal
        // only leads on to HELO, while a failure to send or read returns at once.
        RETURN_IF_ERROR(SendLine(CommandLine("EHLO", name)));
        RETURN_IF_ERROR(ReadReply(kind));
        if (kind != ReplyKind::Refused) {
            return 0;
        }
    }
    return Exchange(CommandLine("HELO", name));
}

int SMTP::LogIn() {
    switch (Mechanism()) {
        case AuthMechanism::Login:
        case AuthMechanism::CramMd5:
            // For these two mechanisms a missing user or password means a session without login,
            // not a failure. The ones below go to Authenticate even then.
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
    // ReadReply has already read past the lines that are not final, so what remains here is a
    // refusal.
    turn = kind == ReplyKind::Done        ? SaslTurn::Accepted
           : kind == ReplyKind::WantsMore ? SaslTurn::Challenge
                                          : SaslTurn::Refused;
    challenge = SmtpReplyLine(Reply().View()).text;
    return 0;
}

int SMTP::Quit() {
    int code = IsConnected() ? Exchange(CommandLine("QUIT")) : 0;
    // An interrupted QUIT counts as done, for the connection closes below in any case. Other
    // failures close it too, but are returned.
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

int SMTP::SendOnSession() {
    // Must be noted before OpenSession. Only a connection made for this mail is closed after it,
    // and one that the host opened stays for the next mail.
    const bool connects = !IsConnected();
    RETURN_IF_ERROR(OpenSession());
    RETURN_IF_ERROR(SendMessage(nullptr));
    if (connects) {
        (void)Quit();  // the server has the message: a failure would have it sent again
    }
    return 0;
}

int SMTP::Ask(SmtpAction action, std::string_view address) {
    ByteString argument;
    // Fills the argument before the work starts, so an address that cannot be read is reported
    // without opening a connection.
    const auto take = [&] {
        AddressList given;
        AddressList asked;
        given.japanese = asked.japanese = message_.IsJapanese();
        RETURN_IF_ERROR(given.Set(address, kRecipientTo));
        for (const MailAddress& recipient : given) {
            // A mailing list or a user may go by a mere word, which passes for a display name.
            const bool isWord = recipient.address.IsEmpty();
            // The word "staff" is parsed as a name without an address, and is added here as an
            // address without a name.
            RETURN_IF_ERROR(asked.Add((isWord ? recipient.name : recipient.address).View(),
                                      isWord ? "" : recipient.name.View(), {}, kRecipientTo));
        }
        ByteString folded;
        RETURN_IF_ERROR(asked.FormatHeader(kRecipientTo, folded));
        // A command is a single line, so the folds that the header form may contain are taken out.
        return AppendUnfolded(argument, folded.View());
    };
    const auto work = [&] {
        RETURN_IF_ERROR(OpenSession());
        // While this is set, ReadReply reports the lines of the answer as events.
        expanding_ = action == SmtpAction::Expand;
        const int code = Exchange(CommandLine(expanding_ ? "EXPN" : "VRFY", argument.View()));
        // Clears the flag after a failure too, or later replies would be reported as expansions.
        // The result is true for VRFY alone: its answer goes into the recipients, while that of
        // EXPN has gone out as events.
        const bool hasAnswer = !std::exchange(expanding_, false);
        return code == 0 && hasAnswer
                   ? message_.recipients.AddAnswer(SmtpReplyLine(Reply().View()).text)
                   : code;
    };
    return RunAction(work, take);
}

int SMTP::Exchange(const CommandLine& line, std::optional<ReplyKind> wanted) {
    RETURN_IF_ERROR(SendLine(line));
    return CheckReply(wanted);
}

int SMTP::CheckReply(std::optional<ReplyKind> wanted) {
    ReplyKind kind{};
    RETURN_IF_ERROR(ReadReply(kind));
    // The server now waits for data that will not come, so the exchange is marked as unfinished
    // although its reply was read. An example is a 354 where a 250 was wanted.
    if (kind == ReplyKind::WantsMore && wanted == ReplyKind::Done) {
        BeginExchange();
    }
    // Without a wanted kind the reply is compared with itself, so anything but a refusal passes.
    return kind != ReplyKind::Refused && kind == wanted.value_or(kind) ? 0 : ReportRefusal();
}

// A server that refuses a message half-way says why before it closes.
int SMTP::SendMessageData(std::string_view bytes) {
    const int code = SendData(bytes);
    if (code == 0 || code == kInterrupted.code) {
        return code;
    }
    // Copied first, because CheckReply may replace the error text.
    const std::string text = LastErrorText();
    const int refusal = CheckReply();
    BeginExchange();  // the message is unfinished all the same
    // A refusal that could still be read explains more than the failed send, so it wins. If there
    // was none, the first failure is reported again with its own text.
    return refusal == kSmtp.protocolError.code ? refusal : ReportFailure(code, text);
}

// Reads on to the last line of a reply, which is the one that Reply() then holds. A refusal also
// returns 0, so the caller must look at the kind.
int SMTP::ReadReply(ReplyKind& kind) {
    do {
        RETURN_IF_ERROR(ReadReplyLine());
        const SmtpReplyLine line(Reply().View());
        kind = line.kind;
        // Reports each line as it comes, before the final one is known: "250-a" and "250 b" give
        // two events.
        if (expanding_ && kind != ReplyKind::Refused && !line.isPreliminary) {
            RETURN_IF_ERROR(Notify(smtp_events::kExpand, ByteString(line.text)));
        }
    } while (kind == ReplyKind::NotFinal);
    FinishExchange();
    if (Reply().StartsWith("421")) {  // the server is closing, and would hear no other command
        // The refusal is reported while the reply is still at hand, before the connection closes.
        // Its code is not 0, so SendHello does not try HELO on a closed connection.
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
