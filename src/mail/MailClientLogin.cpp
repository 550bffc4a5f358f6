// The rounds of a SASL login.
#include "mail/MailClient.h"
#include "runtime/text/TextHelpers.h"

namespace {

// With its blank and its line end; servers need not take a longer one. Later lines may be longer.
constexpr std::size_t kLongestCommand = 512;

}  // namespace

std::string MailClient::ServiceName(std::string_view prefix) const {
    return std::string(prefix).append(RemoteHostName());
}

int MailClient::Authenticate(std::string_view command, std::string service,
                             bool withFirstResponse) {
    SaslClient sasl(*this, Mechanism(), Account(), std::move(service));
    SecretString first;
    RETURN_IF_ERROR(withFirstResponse && sasl.SpeaksFirst() ? sasl.Respond({}, first) : 0);
    const std::string start = std::string(command).append(" ").append(sasl.Name());
    // A ticket or a token may have to wait until the server asks for it.
    bool holdsFirst = start.size() + first.View().size() + 3 > kLongestCommand;
    RETURN_IF_ERROR(
        SendLine(CommandLine::WithSecretArgument(start, holdsFirst ? "" : first.View())));

    SaslTurn turn{};
    for (std::string challenge;;) {
        RETURN_IF_ERROR(ReadSaslReply(turn, challenge));
        if (turn != SaslTurn::Challenge) {
            break;
        }
        BeginExchange();
        if (std::exchange(holdsFirst, false)) {
            RETURN_IF_ERROR(SendLine(CommandLine(first.View(), {}, 0)));
            continue;
        }
        RETURN_IF_ERROR(AnswerChallenge(sasl, Trimmed(challenge)));
    }
    if (turn == SaslTurn::Accepted && sasl.AwaitsProof()) {
        BeginExchange();
        return ReportFailedSasl(sasl);
    }
    FinishExchange();
    if (sasl.Refusal()) {
        return ReportProtocolError("Invalid SASL XOAUTH2 credentials. ", *sasl.Refusal(), ".");
    }
    return turn == SaslTurn::Accepted ? 0 : ReportRefusedLogin(sasl);
}

int MailClient::AnswerChallenge(SaslClient& sasl, std::string_view challenge) {
    SecretString response;
    if (const int code = sasl.Respond(challenge, response); code != 0) {
        return code == SaslClient::kBadChallenge ? ReportFailedSasl(sasl) : code;
    }
    return SendLine(
        CommandLine(response.View(), {}, sasl.IsLastResponseSecret() ? 0 : CommandLine::kNoSecret));
}

int MailClient::ReportFailedSasl(const SaslClient& sasl) {
    const std::string lead = "SASL " + std::string(sasl.Name()) + " authentication failed. ";
    return ReportProtocolError(lead, Reply().View(), ".");
}
