#include "net/proxy/ChallengeAuthenticators.h"

#include "net/tcp/TcpSocket.h"

TokenAuthenticator::TokenAuthenticator(TcpSocket& socket, const char* scheme, std::string target)
    : scheme_(scheme),
      target_(std::move(target)),
      user_(socket.ConnectionProxy().User().View()),
      password_(socket.ConnectionProxy().Password().View()) {
    provider_.CopySettings(socket.GetAuthProvider());
}

int TokenAuthenticator::Respond(std::string_view challenge, Answer& answer) {
    const bool first = challenge.empty();
    SecretString token;
    int code = first ? provider_.SetCredentials(scheme_, user_, password_.View()) : 0;
    code = code != 0 ? code : provider_.GetToken(token, scheme_, target_, challenge);
    if (code != 0) {
        answer.errorText = provider_.ErrorText();
        return code;
    }
    if (first) {
        answer.trace.assign(provider_.TraceText().size(), 'x');
    }
    return JoinParts({scheme_, " ", token.View()}, answer.value);
}

DigestAuthenticator::DigestAuthenticator(TcpSocket& socket, const std::string& authority)
    : user_(socket.ConnectionProxy().User().View()),
      password_(socket.ConnectionProxy().Password().View()) {
    digest_.SetRequest("CONNECT", authority);
}

// The first request goes without the header, since there is no nonce yet.
int DigestAuthenticator::Respond(std::string_view challenge, Answer& answer) {
    RETURN_IF_ERROR(digest_.ParseChallenge(challenge));
    RETURN_IF_ERROR(digest_.SetCredentials(user_, password_.View()));
    const int code = digest_.BuildHeader(answer.value, false);
    answer.errorText = digest_.LastErrorText();
    return code;
}
