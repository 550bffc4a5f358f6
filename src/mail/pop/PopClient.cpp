// The session: login, and the commands without a message.
#include "mail/pop/PopClient.h"

#include <algorithm>
#include <climits>

#include "auth/AuthText.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr MailProtocol kPop{.protocolError = Failure{171, "POP protocol error. "},
                            .busy = Failure{174, kMailBusyText},
                            .plainPorts = {110, 110},
                            .connectingText = "Connecting to mail server.",
                            .connectionErrorCode = 172,
                            .disconnectedText = "Disconnected: ",
                            .namesTimeouts = true,
                            .endsWhenHandlerFails = false};
constexpr Failure kNoTimestamp{175, "APOP timestamp not found."};
constexpr Failure kDeletionsLost{171, "The connection was lost, so no message is deleted."};

// Takes the first word, and the white space around it.
std::string_view TakeWord(std::string_view& text) {
    text = Trimmed(text);
    // Without a blank, find_first_of gives npos, so the word is the whole rest and text ends up
    // empty. "+OK 3 1200" gives "+OK" and leaves "3 1200".
    const std::string_view word = text.substr(0, text.find_first_of(" \t"));
    text = Trimmed(text.substr(word.size()));
    return word;
}

// A negative number becomes 0, so counts and sizes taken from a reply are never below zero.
std::int64_t TakeNumber(std::string_view& text) {
    return std::max<std::int64_t>(StrToInt64(std::string(TakeWord(text)).c_str()), 0);
}

// Cuts only at the top. The callers pass results of TakeNumber, which are not negative.
int ClampToInt(std::int64_t number) {
    return static_cast<int>(std::min<std::int64_t>(number, INT_MAX));
}

// Looks at the first character alone, so a SASL challenge such as "+ abc" has a status too.
bool HasStatus(const ByteString& reply) {
    return reply.StartsWith("+") || reply.StartsWith("-");
}

// "+OK" is no challenge, since a blank or nothing at all must follow the plus sign.
bool IsChallenge(const ByteString& reply) {
    return reply.Equals("+") || reply.StartsWith("+ ");
}

}  // namespace

PopClient::PopClient() : MailClient(kPop) {}

void PopClient::Init() {
    MailClient::Init();
    mailbox_ = {};
    includeHeaders = getsMessageSize_ = false;
    maxLines = 0;
    messageNumber_ = 1;
    messageUid_.clear();
    // The call is virtual, so what a derived class keeps of the message goes as well.
    ClearMessage();
}

// The action works on this copy. A handler may set the properties while it runs without changing
// the message number or the line count halfway.
void PopClient::TakeOrder() {
    asked_ = {messageNumber_, includeHeaders, maxLines, getsMessageSize_};
    MailClient::TakeOrder();
}

int PopClient::RunSession(PopAction action) {
    // An interrupt is meant for the action that is running, so it does not start one of its own.
    if (action == PopAction::Interrupt) {
        InterruptOperation();
        return 0;
    }
    return RunAction([=, this] { return Perform(action); },
                     [=, this] {
                         if (action == PopAction::Disconnect) {
                             KeepSession();
                         }
                         return 0;
                     });
}

int PopClient::Perform(PopAction action) {
    switch (action) {
        case PopAction::Interrupt:
            break;
        case PopAction::Connect:
            // An open connection is kept, and only the login runs on it.
            RETURN_IF_ERROR(IsConnected() ? 0 : ConnectSecure());
            return LogIn();
        case PopAction::Disconnect:
            return Quit();
        case PopAction::Retrieve:
            return Retrieve(asked_.maxLines, asked_.getsMessageSize);
        case PopAction::RetrieveHeaders:
            // One line of the body is asked for, because 0 would make Retrieve choose RETR and
            // fetch the whole message.
            return Retrieve(1, false);
        case PopAction::Delete:
            // Cleared before the command goes out, so that the count and the total size are asked
            // for again even if the exchange fails halfway.
            mailbox_.statDone = false;
            RETURN_IF_ERROR(Exchange(CommandLine("DELE", std::to_string(asked_.messageNumber))));
            // Set only after the server has accepted DELE, as RSET clears it only after
            // acceptance. Quit relies on it to tell whether a lost connection cost any deletions.
            mailbox_.hasDeletions = true;
            return 0;
        case PopAction::ResetMailbox:
            mailbox_.statDone = false;
            RETURN_IF_ERROR(Exchange(CommandLine("RSET")));
            mailbox_.hasDeletions = false;
            return 0;
        case PopAction::ListSizes:
        case PopAction::ListUids:
            return List(action == PopAction::ListUids);
    }
    return 0;
}

int PopClient::SetCommand(const char* text) {
    const SecretString command{std::string_view(text)};
    return RunAction([&] {
        // The last reply decides what the text is. After "+" or "+ abc" it answers that challenge,
        // else it goes out as a raw command line.
        RETURN_IF_ERROR(SendLine(IsChallenge(Reply()) ? CommandLine(command.View(), {}, 0)
                                                      : RawCommandLine(command.View())));
        RETURN_IF_ERROR(ReadReplyLine());
        FinishExchange();
        // Only one line is read for a command, so the rest of a longer answer stays behind. After
        // "LIST" the reply is "+OK", and the next command may read "1 120", which has no status
        // and sets the flag. It stays set until ConnectSecure starts a new Mailbox, and Exchange
        // refuses to work meanwhile.
        mailbox_.isOutOfStep |= !HasStatus(Reply());
        // After a QUIT from the host nothing is pending, whatever the reply, so a later Quit does
        // not report lost deletions.
        mailbox_.hasDeletions &= !EqualsNoCase(command.View(), "QUIT");
        // An empty command accepts any line, which lets the host read on through an answer of
        // several lines.
        return command.IsEmpty() || Reply().StartsWith("+") ? 0 : ReportRefusal();
    });
}

void PopClient::SetMessageNumber(int number) {
    messageNumber_ = number;
    // A message that is arriving would lose its start, and still count as whole.
    if (IsIdle()) {
        ClearMessage();
    }
}

int PopClient::GetMessage(std::string_view& bytes) const {
    // The view points into messageText_, so it holds only until that text is cleared or grows.
    bytes = messageText_.View();
    return 0;
}

// --- Opening and closing ---

int PopClient::ConnectSecure() {
    // Counts, sizes and pending deletions belong to one connection. This also ends the state of
    // being out of step.
    mailbox_ = {};
    apopTimestamp_.clear();
    return OpenConnection();
}

int PopClient::ReadGreeting() {
    RETURN_IF_ERROR(CheckReply());
    const std::string_view greeting = Reply().View();
    // Without a "<" the position is npos, which min turns into the length, so the timestamp
    // becomes empty and LogInByApop reports it. "+OK ready <7.8@host>" leaves "<7.8@host>".
    apopTimestamp_ = greeting.substr(std::min(greeting.find('<'), greeting.size()));
    return 0;
}

int PopClient::LogIn() {
    switch (Mechanism()) {
        case AuthMechanism::Login: {
            const auto password =
                CommandLine::WithSecretArgument("PASS", Account().password.View());
            // The PASS line is checked before USER is sent, so a password that cannot go into a
            // line stops the login before the server hears of it.
            RETURN_IF_ERROR(CheckLine(password));
            RETURN_IF_ERROR(Exchange(CommandLine("USER", Account().user.View())));
            return Exchange(password);
        }
        case AuthMechanism::Apop:
            return LogInByApop();
        case AuthMechanism::CramMd5:
        case AuthMechanism::Ntlm:
        case AuthMechanism::Plain:
        case AuthMechanism::DigestMd5:
        case AuthMechanism::Gssapi:
            return Authenticate("AUTH", ServiceName("pop/"), false);
        // Any other mechanism means no login, and that counts as success.
        default:
            return 0;
    }
}

int PopClient::LogInByApop() {
    if (apopTimestamp_.empty()) {
        return ReportFailure(kNoTimestamp);
    }
    SecretString secret;
    SecretString digest;
    // APOP digests the timestamp, with its angle brackets, directly followed by the password. The
    // server does the same, so the order must not change.
    RETURN_IF_ERROR(JoinParts({apopTimestamp_, Account().password.View()}, secret));
    RETURN_IF_ERROR(Md5Hex({secret.View()}, digest));
    return Exchange(CommandLine::WithSecretArgument("APOP " + std::string(Account().user.View()),
                                                    digest.View()));
}

int PopClient::ReadSaslReply(SaslTurn& turn, std::string& challenge) {
    RETURN_IF_ERROR(ReadReplyLine());
    // The challenge is tested first, because "+ abc" starts with "+" too and would pass for an
    // acceptance.
    turn = IsChallenge(Reply())      ? SaslTurn::Challenge
           : Reply().StartsWith("+") ? SaslTurn::Accepted
                                     : SaslTurn::Refused;
    challenge = Reply().PtrAt(1);
    return 0;
}

// Messages are deleted only by a QUIT that the server accepts.
int PopClient::Quit() {
    // Taking the flag and clearing it in one step has the loss reported once, and a second Quit
    // without a connection succeeds.
    const bool hasDeletions = std::exchange(mailbox_.hasDeletions, false);
    if (!IsConnected()) {
        return hasDeletions ? ReportFailure(kDeletionsLost) : 0;
    }
    const int code = Exchange(CommandLine("QUIT"));
    if (code != 0) {
        KeepErrorText([this] {
            Trace(mail_events::kInformation, "Forcing disconnection from mail server.");
        });
    }
    // The connection closes whether or not the server accepted QUIT, but the code still tells the
    // caller that the deletions may not have happened.
    CloseConnection();
    return code;
}

// --- Commands ---

int PopClient::Exchange(const CommandLine& line) {
    // Nothing is sent in this state, since the next line read would belong to an earlier command.
    // The exchange is begun and left unfinished, as in CheckReply.
    if (mailbox_.isOutOfStep) {
        BeginExchange();
        return ReportProtocolError("Command has left a part of its answer.");
    }
    RETURN_IF_ERROR(SendLine(line));
    return CheckReply();
}

// A line without a status is left of the answer to a command of the host. The replies behind it
// would pass for those of later commands, and a wrong message be read, so the connection closes.
int PopClient::CheckReply() {
    RETURN_IF_ERROR(ReadReplyLine());
    // A "-ERR" finishes the exchange as well: the command has failed, but the replies are still in
    // step and the session can go on.
    if (HasStatus(Reply())) {
        FinishExchange();
    }
    return Reply().StartsWith("+") ? 0 : ReportRefusal();
}

int PopClient::ReportRefusal() {
    return ReportFailure(kPop.protocolError.code, Reply().View());
}

// The answer is what follows "+OK" and the number.
int PopClient::AskAboutMessage(std::string_view command, std::string_view& answer) {
    RETURN_IF_ERROR(Exchange(CommandLine(command, std::to_string(asked_.messageNumber))));
    // The answer is a view into the reply, so it must be used or copied before the next line is
    // read.
    answer = Reply().View();
    TakeWord(answer);
    TakeWord(answer);
    return 0;
}

// An action for a property, whose read has no result.
bool PopClient::Query(const std::function<int()>& work) {
    // Without a connection no command is sent and the query counts as a success, so the properties
    // then give what was last read.
    const int code = IsConnected() ? FillErrorText(RunAction(work)) : 0;
    SetLastErrorCode(code);
    return code == 0;
}

bool PopClient::EnsureStat() {
    // One STAT serves both the count and the total size, until DELE or RSET clears statDone. "+OK
    // 3 1200" gives 3 messages and 1200 bytes.
    return mailbox_.statDone || Query([this] {
               RETURN_IF_ERROR(Exchange(CommandLine("STAT")));
               std::string_view answer = Reply().View();
               TakeWord(answer);
               mailbox_.messageCount = ClampToInt(TakeNumber(answer));
               mailbox_.totalSize = TakeNumber(answer);
               mailbox_.statDone = true;
               return 0;
           });
}

int PopClient::FetchSize() {
    const int number = asked_.messageNumber;
    // The size is kept for one message at a time. 0 stands for no known size, so it is never taken
    // from memory.
    if (number == 0 || number != mailbox_.sizedMessage) {
        std::string_view answer;
        RETURN_IF_ERROR(AskAboutMessage("LIST", answer));
        mailbox_.messageSize = TakeNumber(answer);
        // Set after the size, so a failed LIST leaves the former number and size together.
        mailbox_.sizedMessage = number;
    }
    return 0;
}

int PopClient::GetMessageSize() {
    // A known size is given at once, without starting an action.
    const bool isKnown = messageNumber_ != 0 && messageNumber_ == mailbox_.sizedMessage;
    return isKnown || Query([this] { return FetchSize(); }) ? ClampToInt(mailbox_.messageSize) : 0;
}

const char* PopClient::GetMessageUid() {
    const bool succeeded = Query([this] {
        std::string_view answer;
        RETURN_IF_ERROR(AskAboutMessage("UIDL", answer));
        // Copied into a member, because the caller gets a pointer that must outlive the reply. It
        // holds until the next successful call changes the text.
        messageUid_ = answer;
        return 0;
    });
    return succeeded ? messageUid_.c_str() : kEmptyText;
}

int PopClient::List(bool uids) {
    RETURN_IF_ERROR(Exchange(CommandLine(uids ? "UIDL" : "LIST")));
    // Exchange has finished with "+OK", but the entries are still to come. Begun again, the
    // exchange stays unfinished if reading or a handler fails before the final full stop.
    BeginExchange();
    for (;;) {
        RETURN_IF_ERROR(ReadReplyLine());
        if (Reply().StartsWith(".")) {
            FinishExchange();
            return 0;
        }
        std::string_view entry = Reply().View();
        const int number = ClampToInt(TakeNumber(entry));
        // What follows the number is the UID or the size: "2 abc" after UIDL gives message 2 with
        // UID "abc", and "2 120" after LIST gives message 2 with size 120.
        const ByteString uid(uids ? entry : "");
        const int size = uids ? 0 : ClampToInt(TakeNumber(entry));
        RETURN_IF_ERROR(Notify(pop_events::kMessageList, number, uid, size));
    }
}
