#include "mail/SaslClient.h"

#include "auth/AuthText.h"
#include "auth/AuthTokenProvider.h"
#include "auth/Sasl.h"
#include "mime/CramMd5.h"

std::string_view SaslClient::Name() const {
    static constexpr std::string_view kNames[] = {"LOGIN", "CRAM-MD5",   "NTLM",   "",
                                                  "PLAIN", "DIGEST-MD5", "GSSAPI", "XOAUTH2"};
    static_assert(std::size(kNames) == static_cast<std::size_t>(AuthMechanism::Count));
    return kNames[static_cast<int>(mechanism_)];
}

bool SaslClient::SpeaksFirst() const {
    return mechanism_ != AuthMechanism::Login && mechanism_ != AuthMechanism::CramMd5 &&
           mechanism_ != AuthMechanism::DigestMd5;
}

int SaslClient::Respond(std::string_view challenge, SecretString& response) {
    if (responseCount_ >= 2) {
        return kBadChallenge;
    }
    RETURN_IF_ERROR(responseCount_ == 0 ? RespondFirst(challenge, response)
                                        : RespondSecond(challenge, response));
    ++responseCount_;
    return 0;
}

int SaslClient::RespondFirst(std::string_view challenge, SecretString& response) {
    const std::string_view user = account_.user.View();
    const std::string_view password = account_.password.View();
    const std::string_view identity = account_.authorizationIdentity.View();
    switch (mechanism_) {
        case AuthMechanism::Login:
            return EncodeBase64Line({user}, response);
        case AuthMechanism::CramMd5:
            return CramMd5Response(challenge, user, password, response);
        case AuthMechanism::Ntlm:
            return StartTokens("NTLM", service_, response);
        case AuthMechanism::Plain:
            return SaslPlainResponse(user, password, identity, response);
        case AuthMechanism::DigestMd5:
            digest_.SetDigestUri(service_);
            RETURN_IF_ERROR(digest_.ParseChallenge(challenge));
            return digest_.BuildResponse(user, password, identity, response);
        case AuthMechanism::Gssapi: {
            const ByteString& chosen = socket_.Settings().kerberosSpn;
            return StartTokens("Kerberos", chosen.IsEmpty() ? service_ : chosen.View(), response);
        }
        case AuthMechanism::Xoauth2:
            return SaslXoauth2Response(user, identity, response);
        default:
            return kBadChallenge;
    }
}

int SaslClient::StartTokens(const char* package, std::string_view server, SecretString& response) {
    AuthTokenProvider& provider = socket_.GetAuthProvider();
    RETURN_IF_ERROR(
        provider.SetCredentials(package, account_.user.View(), account_.password.View()));
    return provider.GetToken(response, package, server);
}

int SaslClient::RespondSecond(std::string_view challenge, SecretString& response) {
    switch (mechanism_) {
        case AuthMechanism::Login:
            return EncodeBase64Line({account_.password.View()}, response);
        case AuthMechanism::Ntlm:
            return socket_.GetAuthProvider().GetToken(response, "NTLM", service_, challenge);
        case AuthMechanism::DigestMd5:
            return digest_.ParseChallenge(challenge);
        case AuthMechanism::Gssapi:
            return socket_.GssSecurityLayerReply(response, challenge,
                                                 AccountName(account_.user.View()).user);
        case AuthMechanism::Xoauth2: {
            ByteString text;
            RETURN_IF_ERROR(DecodeBase64Line(challenge, text));
            refusal_ = text.View();
            return 0;
        }
        default:
            return kBadChallenge;
    }
}
