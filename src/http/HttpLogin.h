// One login of the HTTP client, at the server or at the proxy: the account, the last challenge and
// the value of the header that answers it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "auth/AuthTokenProvider.h"
#include "auth/DigestAuthState.h"

// Other numbers are stored too, and build nothing.
enum class AuthScheme : std::uint8_t {
    Basic,
    Digest,
    Proprietary,
    None,
    Ntlm,
    Negotiate,
    OAuth,
    Automatic,
    Values,
};

const char* AuthSchemeName(AuthScheme scheme);

struct HttpLogin {
    AuthScheme scheme = AuthScheme::Basic;
    std::string user;
    SecretString password;
    SecretString authorization;
    std::string challenge;    // of NTLM or Negotiate
    bool hasRetried = false;  // the one retry of this request is used up
    bool isStale = false;     // the next action must build the value anew
    DigestAuthState digest;
    AuthTokenProvider tokens;

    bool HasAccount() const { return !user.empty() || !password.IsEmpty(); }
    // Whether the login belongs to one connection and takes tokens.
    bool UsesTokens() const {
        return scheme == AuthScheme::Ntlm || scheme == AuthScheme::Negotiate;
    }
    bool CanRetry() const { return !hasRetried && (UsesTokens() || scheme == AuthScheme::Digest); }
    void ClearAccount();
    // The value is empty until it is built again.
    void DropAuthorization();

    [[nodiscard]] int BuildBasic();
    // The first token, or the answer to the challenge. `settings` is the provider of the socket,
    // to which a failure is reported.
    [[nodiscard]] int MakeToken(const AuthTokenProvider& settings, std::string_view target,
                                std::string_view serverCertificate, ByteString& token);
    // The scheme's name and the token become the value.
    [[nodiscard]] int SetToken(std::string_view token);
};
