// One login of the HTTP client, at the server or at the proxy: the account as the host has set it,
// the last challenge and the value of the header that answers it.
#pragma once

#include <cstdint>
#include <new>
#include <optional>
#include <string>
#include <string_view>

#include "auth/AuthTokenProvider.h"
#include "auth/DigestAuthState.h"
#include "http/HttpUrl.h"
#include "runtime/CopiedSecret.h"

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

// For the reference pages: what hosts can choose.
inline constexpr char kAuthSchemes[] =
    "Login at the server: 0 Basic, 1 Digest, 2 and 6 the host's own header, 3 none, 4 NTLM, "
    "5 Negotiate; set it first";
inline constexpr char kProxyAuthSchemes[] =
    "Login at the HTTP proxy: 0 Basic, 1 Digest, 2 the host's own header, 3 none, 4 NTLM, "
    "5 Negotiate (in a tunnel); set it first";

const char* AuthSchemeName(AuthScheme scheme);

struct HttpAccount {
    AuthScheme scheme = AuthScheme::Basic;
    std::string user;
    CopiedSecret password;
    CopiedSecret authorization;
    bool isStale = false;  // an action must build the value first
    // That of the last URL which was taken: a refused or an empty one leaves it.
    std::optional<HttpUrl> server;
    // What a reset has left for that server alone, and the host has not written since.
    struct {
        bool scheme = false, user = false, password = false;
    } left;

    bool HasAccount() const { return !user.empty() || !password.IsEmpty(); }
    // Whether the login belongs to one connection and takes tokens.
    bool UsesTokens() const {
        return scheme == AuthScheme::Ntlm || scheme == AuthScheme::Negotiate;
    }
    // Whether the host writes the value.
    bool IsSetByHost() const {
        return scheme == AuthScheme::Proprietary || scheme == AuthScheme::OAuth;
    }
    bool IsSameAs(const HttpAccount& other) const {
        return scheme == other.scheme && user == other.user &&
               password.Equals(other.password.View()) &&
               (!IsSetByHost() || authorization.Equals(other.authorization.View()));
    }
    void ClearAccount();
    void SetUser(std::string_view text);
    [[nodiscard]] int SetPassword(std::string_view text);
    // The URL is that one now: what a reset has left for another server goes.
    [[nodiscard]] int MoveTo(const HttpUrl& next);
    [[nodiscard]] int DropLeft();
    // They may be percent-encoded.
    [[nodiscard]] int TakeFromUrl(std::string_view userText, std::string_view passwordText);
    // The value is empty until it is built again.
    void DropAuthorization();
    // After a change of the account: only the value of Basic needs no server.
    [[nodiscard]] int Refresh();
    [[nodiscard]] int BuildBasic();
    // The scheme's name and the token become the value.
    [[nodiscard]] int SetToken(std::string_view token);
};

struct HttpLogin : HttpAccount {
    std::string challenge;    // of NTLM or Negotiate
    bool hasRetried = false;  // the one retry of this request is used up
    DigestAuthState digest;
    AuthTokenProvider tokens;

    // A new action logs in with this account.
    void Take(const HttpAccount& account);
    // From the header of a reply: those of Digest, and the token of the chosen scheme.
    [[nodiscard]] int TakeChallenges(std::string_view value);
    bool CanRetry() const { return !hasRetried && (UsesTokens() || scheme == AuthScheme::Digest); }
    // The first token, or the answer to the challenge. `settings` is the provider of the socket,
    // to which a failure is reported.
    [[nodiscard]] int MakeToken(const AuthTokenProvider& settings, std::string_view target,
                                std::string_view serverCertificate, ByteString& token);
};
