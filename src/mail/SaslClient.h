// The client's side of one SASL login: a challenge in, a response out, both in base64. How they
// travel is the protocol's matter.
#pragma once

#include <string>

#include "auth/DigestMd5State.h"
#include "net/tcp/TcpSocket.h"
#include "runtime/SecretString.h"

// Hosts know them by these numbers. POP and IMAP have commands of their own for the first.
enum class AuthMechanism { Login, CramMd5, Ntlm, Apop, Plain, DigestMd5, Gssapi, Xoauth2, Count };

struct MailAccount {
    ByteString user;
    SecretString password;
    SecretString authorizationIdentity;  // for XOAUTH2, the token
};

class SaslClient {
public:
    // The result for a challenge that the mechanism does not expect or accept.
    static constexpr int kBadChallenge = DigestMd5State::kRefused;

    // The socket lends its token provider, and gets the texts of its failures. The service is a
    // name such as "imap/host". Socket and account must outlive the client.
    SaslClient(TcpSocket& socket, AuthMechanism mechanism, const MailAccount& account,
               std::string service)
        : socket_(socket), mechanism_(mechanism), account_(account), service_(std::move(service)) {}

    AuthMechanism Mechanism() const { return mechanism_; }
    std::string_view Name() const;
    // Whether the first response needs no challenge, and so may travel with the command.
    bool SpeaksFirst() const;

    // The response must be empty when it is passed.
    [[nodiscard]] int Respond(std::string_view challenge, SecretString& response);
    int ResponseCount() const { return responseCount_; }
    bool IsLastResponseSecret() const {
        return mechanism_ != AuthMechanism::Login || responseCount_ != 1;
    }
    // While this holds, a server that accepts the login has not shown that it knows the password.
    bool AwaitsProof() const {
        return mechanism_ == AuthMechanism::DigestMd5 && responseCount_ < 2;
    }
    // XOAUTH2 is refused by a challenge; this is its decoded text.
    const std::optional<std::string>& Refusal() const { return refusal_; }

private:
    int RespondFirst(std::string_view challenge, SecretString& response);
    int RespondSecond(std::string_view challenge, SecretString& response);
    int StartTokens(const char* package, std::string_view server, SecretString& response);

    TcpSocket& socket_;
    const AuthMechanism mechanism_;
    const MailAccount& account_;
    const std::string service_;
    int responseCount_ = 0;
    DigestMd5State digest_;
    std::optional<std::string> refusal_;
};
