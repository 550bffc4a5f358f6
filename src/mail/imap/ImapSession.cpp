// Connecting, logging in, and the two forms of IDLE.
#include "mail/imap/IMAP.h"
#include "runtime/text/CharacterSets.h"

namespace {

constexpr Failure kNoIdle{kImapRefused, "The IMAP server doesn't support IDLE command."};
constexpr Failure kPasswordNeedsTls{
    kImapRefused, "The IMAP server takes no password without TLS. Set SSLStartMode."};
constexpr Failure kIdleNotStarted{kImapRefused, "The IDLE is not started."};
constexpr std::string_view kDone = "DONE\r\n";

using Step = ImapResponseReader::Step;

// Built in place, so that no copy of the password is left behind.
int QuotePassword(std::string_view password, SecretString& quoted) {
    RETURN_IF_ERROR(quoted.Reserve(2 * std::ssize(password) + 2));
    RETURN_IF_ERROR(quoted.AppendChar('"'));
    for (const char c : password) {
        RETURN_IF_ERROR(quoted.AppendAll({c == '"' || c == '\\' ? "\\" : "", {&c, 1}}));
    }
    return quoted.AppendChar('"');
}

}  // namespace

// --- Connecting ---

int IMAP::OpenAndLogIn() {
    message_.parts.clear();
    if (!IsConnected()) {
        reader_ = {};
        tagCounter_ = 0;
        selected_ = false;
        openIdleTag_.clear();
        RETURN_IF_ERROR(OpenConnection());
    }
    // A server takes one login, and refuses a second.
    RETURN_IF_ERROR(loggedIn_ ? 0 : LogIn());
    loggedIn_ = true;
    return 0;
}

int IMAP::ReadGreeting() {
    RETURN_IF_ERROR(ReadResponse(Takes::Nothing));
    const Untagged greeting(reader_.Response());
    loggedIn_ = greeting.keyword.Is("PREAUTH");
    takesPassword_ = reader_.Response().find("LOGINDISABLED") == std::string_view::npos;
    return greeting.keyword.Is("BYE") ? ReportFailure(kImapRefused, greeting.text) : 0;
}

// Anybody on the way may have written a greeting that spares the login.
int IMAP::GreetUnderTls() {
    loggedIn_ = false;
    return 0;
}

int IMAP::LogIn() {
    switch (Mechanism()) {
        case AuthMechanism::Login:
            return LogInByPassword(Account().user.View(), Account().password.View());
        case AuthMechanism::DigestMd5:
            return Authenticate(NextTag() + "AUTHENTICATE",
                                std::string("imap/") + GetRemoteAddressText(), false);
        case AuthMechanism::CramMd5:
        case AuthMechanism::Ntlm:
        case AuthMechanism::Plain:
        case AuthMechanism::Gssapi:
        case AuthMechanism::Xoauth2:
            return Authenticate(NextTag() + "AUTHENTICATE", ServiceName("imap/"),
                                Mechanism() == AuthMechanism::Xoauth2);
        default:
            return 0;
    }
}

int IMAP::LogInByPassword(std::string_view user, std::string_view password) {
    if (!takesPassword_ && GetTlsChannel() == nullptr) {
        return ReportFailure(kPasswordNeedsTls);  // sent all the same, anybody could read it
    }
    const std::string start = NextTag() + "LOGIN ";
    if (HasHighBitBytes(user) || HasHighBitBytes(password)) {
        RETURN_IF_ERROR(SendUpToLiteral(start, user.size(), Takes::Nothing));
        RETURN_IF_ERROR(SendUpToLiteral(std::string(user) + " ", password.size(), Takes::Nothing));
        return SendTagged(CommandLine(password, {}, 0), Takes::Nothing);
    }
    SecretString quoted;
    RETURN_IF_ERROR(QuotePassword(password, quoted));
    return SendTagged(CommandLine::WithSecretArgument(start + QuoteImapString(user), quoted.View()),
                      Takes::Nothing);
}

int IMAP::ReadSaslReply(SaslTurn& turn, std::string& challenge) {
    RETURN_IF_ERROR(ReadUntilAnswer(Takes::Nothing, true));
    turn = IsContinuation()      ? SaslTurn::Challenge
           : IsCompletedWithOk() ? SaslTurn::Accepted
                                 : SaslTurn::Refused;
    challenge = reader_.Response().substr(1);
    return 0;
}

int IMAP::ReportRefusedLogin(const SaslClient& sasl) {
    const bool isDigest = sasl.Mechanism() == AuthMechanism::DigestMd5;
    if (isDigest && sasl.ResponseCount() == 1) {
        return ReportFailedSasl(sasl);
    }
    if (sasl.ResponseCount() > 0 && (isDigest || sasl.Mechanism() == AuthMechanism::Plain)) {
        return ReportProtocolError(reader_.Response(), ".");
    }
    return ReportFailure(kImapRefused, reader_.Response());
}

int IMAP::LogOut() {
    if (const int code = IsConnected() ? SendTaggedCommand("LOGOUT") : 0;
        code != 0 && code != kInterrupted.code) {
        Trace(mail_events::kInformation, "Forcing disconnection from IMAP server.");
    }
    CloseConnection();
    return 0;
}

int IMAP::SetConnected(bool on) {
    if (!on) {
        LeaveBackgroundIdle();
    }
    return MailClient::SetConnected(on);
}

// --- Blocking IDLE ---

int IMAP::IdleBlocking() {
    struct Scope {
        IMAP& imap;
        int timeout;
        ~Scope() {
            imap.idling_ = Idling::No;
            imap.SetTimeout(imap.GetTimeout() == 0 ? timeout : imap.GetTimeout(), true);
        }
    } const scope{*this, GetTimeout()};
    SetTimeout(0, true);
    idling_ = Idling::BlockingSoon;
    RETURN_IF_ERROR(SendLine(CommandLine(NextTag() + "IDLE")));
    if (std::exchange(idling_, Idling::Blocking) == Idling::BlockingEnds) {
        RETURN_IF_ERROR(EndBlockingIdle());
    }
    return AwaitCompletion(Takes::MailboxState);
}

// DONE goes out once, and not before IDLE has, nor behind its completion.
int IMAP::EndBlockingIdle() {
    const bool isDue = std::exchange(idling_, Idling::BlockingEnds) == Idling::Blocking;
    return isDue && !Reply().StartsWith(tag_) ? SendData(kDone) : 0;
}

// --- IDLE in the background ---

int IMAP::StartIdle() {
    if (IsBusy()) {
        return ReportBusy();
    }
    disconnectsAfterIdle_ = !IsConnected();
    const int code = RunConnected([this] {
        RETURN_IF_ERROR(SendIdle());
        idling_ = Idling::InBackground;
        return 0;
    });
    if (code != 0 && disconnectsAfterIdle_) {
        CloseConnection();
    }
    if (code == 0) {
        PostToSelf();
    }
    return code;
}

int IMAP::SendIdle() {
    capabilities_.clear();
    RETURN_IF_ERROR(SendTaggedCommand("CAPABILITY", Takes::Capability));
    if (capabilities_.find("IDLE") == capabilities_.npos) {
        return ReportFailure(kNoIdle);
    }
    RETURN_IF_ERROR(Select("SELECT"));
    RETURN_IF_ERROR(SendLine(CommandLine(NextTag() + "IDLE")));
    FinishExchange();
    openIdleTag_ = tag_;
    return 0;
}

int IMAP::StopIdle() {
    if (idling_ != Idling::InBackground) {
        return IsBusy() ? ReportFailure(kIdleNotStarted) : 0;
    }
    return ContinueOperation([this] {
        idling_ = Idling::No;
        StartTimeoutClock();
        RETURN_IF_ERROR(IsConnected() ? SendData(kDone) : 0);
        disconnectsAfterIdle_ ? CloseConnection() : FinishExchange();
        return 0;
    });
}

void IMAP::LeaveBackgroundIdle() {
    if (idling_ == Idling::InBackground) {
        idling_ = Idling::No;
        (void)EndOperation(0);
    }
}

// The events come with a message of their own: inside the receive loop, a handler that stops IDLE
// and fetches would get no answer.
int IMAP::FireDataIn(std::string_view bytes, bool endOfLine) {
    if (idling_ == Idling::InBackground) {
        PostToSelf();
    }
    return MailClient::FireDataIn(bytes, endOfLine);
}

void IMAP::HandleMessage(const platform::Message& message) {
    if (message.event == platform::Event::Own) {
        DeliverIdleInfo();
    } else {
        MailClient::HandleMessage(message);
    }
}

int IMAP::FireDisconnected(int code, const char* description) {
    DeliverIdleInfo();
    if (!IsConnected()) {
        LeaveBackgroundIdle();
    }
    return MailClient::FireDisconnected(code, description);
}

void IMAP::DeliverIdleInfo() {
    while (idling_ == Idling::InBackground && IsAlive()) {
        TakeArrived();
        const Step step = reader_.Next(Unread());
        if (step == Step::NeedsInput && !TakeArrived()) {
            return SetAcceptData(true);
        }
        if (step == Step::TooLarge) {
            (void)SetConnected(false);
            FireError(ReportTooLarge(), std::string(LastErrorText()).c_str());
        } else if (step == Step::Response) {
            NotifyIdleInfo();
        }
    }
}

void IMAP::NotifyIdleInfo() {
    const ByteString response(reader_.Response());
    HandleMailboxUpdate(Untagged(response.View()));
    if (response.StartsWith(tag_)) {  // the server has refused or ended it
        openIdleTag_.clear();
        LeaveBackgroundIdle();
    }
    bool cancels = false;
    const int code = RaiseEvent(imap_events::kIdleInfo, response, &cancels);
    if ((cancels || code != 0) && idling_ == Idling::InBackground) {
        (void)StopIdle();  // a failure closes the connection, which the host is told
    }
}
