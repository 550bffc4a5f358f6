#include "ssh/auth/SshUserAuth.h"

#include "runtime/codec/Escapes.h"
#include "runtime/text/TextHelpers.h"
#include "ssh/SshEvents.h"

using namespace ssh_message;

namespace {

constexpr char kNoMethod[] = "Cannot authenticate with provided credentials.";

}  // namespace

int SshUserAuth::Authenticate() {
    RETURN_IF_ERROR(TakeFirstKey());
    const int code = RunRounds();
    // The server could have taken the user without that key, or asked him. So this is the cause.
    return code == kSshNotAuthenticated && firstKeyCode_ != 0
               ? transport_.ReportFailure(firstKeyCode_, firstKeyText_)
               : code;
}

int SshUserAuth::RunRounds() {
    RETURN_IF_ERROR(transport_.RequestService("ssh-userauth"));
    transport_.Status({"Authenticating user for service \"", service_, "\"."});
    SshWriter first = Request(credentials_.usesNone ? "none" : "");
    if (!credentials_.usesNone) {
        first.Flag(false);
    }
    transport_.Status({"Requesting user's authentication mechanism list from SSH host."});
    RETURN_IF_ERROR(Ask(first));
    serverMethods_ = ReplyFields().Text();
    while (!ReplyIs(kAuthSuccess)) {
        RETURN_IF_ERROR(RunRound());
    }
    transport_.Status({"Successfully authenticated user for service \"", service_, "\"."});
    return 0;
}

SshWriter SshUserAuth::Request(std::string_view method) const {
    SshWriter request(kAuthRequest);
    request.Text(credentials_.user).Text(service_).Text(method);
    return request;
}

int SshUserAuth::Ask(const SshWriter& message, std::uint8_t otherAnswer) {
    return transport_.SendAndWait(message.View(), reply_,
                                  {kAuthSuccess, kAuthFailure, otherAnswer});
}

int SshUserAuth::RunRound() {
    if (credentials_.mode == SshCredentials::Mode::Custom) {
        RETURN_IF_ERROR(RunCustom());
        return Judge("anonymous");
    }
    for (Method& method : methods_) {
        if (!method.tried && ListHolds(serverMethods_, method.name) && (this->*method.applies)()) {
            const int code = Run(method);
            if (!FailedWithFirstKey(method, code)) {
                return code;
            }
            firstKeyCode_ = code;
            firstKeyText_ = transport_.LastErrorText();
            transport_.Status({firstKeyText_});
            method.tried = true;
            return 0;
        }
    }
    return Refuse({kNoMethod});
}

int SshUserAuth::Run(Method& method) {
    RETURN_IF_ERROR((this->*method.run)());
    if (std::exchange(agentFailed_, false)) {
        method.tried = true;
        return 0;
    }
    method.tried = credentials_.triesMethodsOnce;
    return Judge(method.label);
}

int SshUserAuth::Judge(std::string_view label) {
    bool hasSucceeded = ReplyIs(kAuthSuccess);
    if (ReplyIs(kAuthFailure)) {
        ByteReader reader = ReplyFields();
        serverMethods_ = reader.Text();
        hasSucceeded = reader.Flag();  // in part: the server wants another method as well
    }
    if (!hasSucceeded) {
        return Refuse({label, " authentication failed."});
    }
    transport_.Status({label, " authentication succeeded."});
    return 0;
}

int SshUserAuth::Refuse(TextPieces why) {
    return transport_.ReportFailure(
        kSshNotAuthenticated,
        {JoinPieces(why), " The following authentication methods are available for this user: ",
         serverMethods_, "."});
}

// --- Custom ---

int SshUserAuth::RunCustom() {
    transport_.Status({"Attempting custom authentication."});
    do {
        SecretString hex(HexText(reply_));
        SecretString payload;
        transport_.Raise(kSshCustomAuthEvent, static_cast<ByteString*>(&hex));
        RETURN_IF_ERROR(payload.AppendHexDecoded(hex.Data()));
        // Without an answer of the host, the server and we would return its message for ever.
        if (payload.IsEmpty() || payload.View() == reply_) {
            return Refuse({kNoMethod});
        }
        RETURN_IF_ERROR(transport_.SendAndWait(payload.View(), reply_, {}));
    } while (!ReplyIs(kAuthSuccess) && !ReplyIs(kAuthFailure));
    return 0;
}

// --- Password ---

int SshUserAuth::RunPassword() {
    transport_.Status({"Attempting password authentication."});
    RETURN_IF_ERROR(
        Ask(Request("password").Flag(false).Text(credentials_.password.View()), kAuthContinue));
    return ReplyIs(kAuthContinue) ? ChangePassword() : 0;
}

// A request for a change that is left in `reply_` counts as a refusal.
int SshUserAuth::ChangePassword() {
    transport_.Status({"SSHHost has requested that the user change their password."});
    SecretString fresh;
    transport_.Raise(kSshKeyboardInteractiveEvent, "", "Please enter a new password.",
                     "New password: ", static_cast<ByteString*>(&fresh), false);
    if (fresh.IsEmpty()) {
        return 0;
    }
    transport_.Status({"Requesting new user password."});
    RETURN_IF_ERROR(
        Ask(Request("password").Flag(true).Text(credentials_.password.View()).Text(fresh.View()),
            kAuthContinue));
    return ReplyIs(kAuthSuccess) ? credentials_.password.Replace(fresh.View()) : 0;
}

// --- Keyboard-interactive (RFC 4256) ---

int SshUserAuth::RunKeyboardInteractive() {
    transport_.Status({"Attempting keyboard-interactive authentication."});
    RETURN_IF_ERROR(Ask(Request("keyboard-interactive").Text("").Text(""), kAuthContinue));
    while (ReplyIs(kAuthContinue)) {
        SshWriter answers(kAuthResponse);
        RETURN_IF_ERROR(AnswerPrompts(answers));
        RETURN_IF_ERROR(Ask(answers, kAuthContinue));
    }
    return 0;
}

int SshUserAuth::AnswerPrompts(SshWriter& answers) {
    ByteReader reader = ReplyFields();
    const std::string name(reader.Text());
    const std::string instruction(reader.Text());
    reader.Text();  // the language
    const std::uint32_t count = reader.U32();
    answers.U32(count);
    // Without prompts the host still hears name and instruction.
    for (std::uint32_t i = 0; i < std::max(count, 1U) && transport_.HasSession(); ++i) {
        const std::string prompt(count == 0 ? "" : reader.Text());
        const bool echoes = count > 0 && reader.Flag();
        if (reader.HasFailed()) {
            return transport_.ReportFailure(kSshShortMessage);
        }
        const std::string& pattern = credentials_.passwordPrompt;
        const bool wantsPassword =
            count > 0 && !pattern.empty() && WildcardMatch(Trimmed(prompt), pattern, true);
        SecretString answer(wantsPassword ? credentials_.password.View() : "");
        if (const int code =
                transport_.Raise(kSshKeyboardInteractiveEvent, name.c_str(), instruction.c_str(),
                                 prompt.c_str(), static_cast<ByteString*>(&answer), echoes)) {
            return transport_.ReportFailure(code, transport_.EventErrorText());
        }
        if (count > 0) {
            answers.Text(answer.View());
            hasAnswered_ |= !answer.IsEmpty();
        }
    }
    // The host may only have named a wrong key. An empty answer would count as a wrong password,
    // and some servers lock the user out after a few.
    return count > 0 && !hasAnswered_ && firstKeyCode_ != 0
               ? transport_.ReportFailure(firstKeyCode_, firstKeyText_)
               : 0;
}
