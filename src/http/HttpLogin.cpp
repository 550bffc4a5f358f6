/*
 * Keeps the account for a server or proxy and the authorization text made from it, and drops both
 * when they must not go to another server. Changes to the name or password leave that text alone
 * until Refresh, which builds it at once for Basic and marks it stale for the other schemes.
 * Challenges from replies are sorted into the token scheme's data and the Digest state. MakeToken
 * then answers with the next token, so TakeChallenges has to run between two steps of one login.
 */
#include "http/HttpLogin.h"

#include "auth/AuthText.h"
#include "auth/Challenges.h"
#include "runtime/codec/Escapes.h"

namespace {

// What is no code stays as it is.
int DecodePercents(std::string_view text, SecretString& out) {
    out.Wipe();
    // The result is never longer than the text, so this one reservation is enough. "a%40b%zz"
    // becomes "a@b%zz", and a "%4" at the end stays.
    RETURN_IF_ERROR(out.Reserve(std::ssize(text)));
    while (!text.empty()) {
        const int code = text[0] == '%' && text.size() > 2 ? HexPairToByte(text[1], text[2]) : -1;
        RETURN_IF_ERROR(out.AppendChar(code < 0 ? text[0] : static_cast<char>(code)));
        text.remove_prefix(code < 0 ? 1 : 3);
    }
    return 0;
}

}  // namespace

const char* AuthSchemeName(AuthScheme scheme) {
    static constexpr const char* kNames[] = {"Basic",     "Digest", "Proprietary", "None",  "NTLM",
                                             "Negotiate", "OAuth",  "Automatic",   "Values"};
    // Breaks the build when a scheme is added at the end without a name. The check below covers
    // numbers cast from outside the range.
    static_assert(std::size(kNames) == static_cast<std::size_t>(AuthScheme::Values) + 1);
    const auto index = static_cast<std::size_t>(scheme);
    return index < std::size(kNames) ? kNames[index] : "";
}

void HttpAccount::ClearAccount() {
    SetUser("");
    password.Wipe();
    left.password = false;
}

void HttpAccount::SetUser(std::string_view text) {
    // A value that is set anew is no longer a leftover, so the next change of server keeps it.
    user = text;
    left.user = false;
}

int HttpAccount::SetPassword(std::string_view text) {
    left.password = false;
    return password.Replace(text);
}

int HttpAccount::MoveTo(const HttpUrl& next) {
    // Runs before the new server is stored: if dropping fails, the old server stays. Having no
    // server yet counts as a change.
    RETURN_IF_ERROR(server && next.HasServerOf(*server) ? 0 : DropLeft());
    server = HttpUrl(next);  // whole, or not at all
    return 0;
}

// Without an account, NTLM and Negotiate would log in as the user of the process.
int HttpAccount::DropLeft() {
    if (!(left.scheme || left.user || left.password)) {
        return 0;
    }
    // NTLM with both name and password left over falls back to Basic; if just the password is left
    // over, NTLM stays and the password goes.
    if (left.scheme && (IsSetByHost() || (left.user && left.password))) {
        scheme = AuthScheme::Basic;
        authorization.Wipe();
    }
    if (left.user) {
        user.clear();
    }
    if (left.password) {
        password.Wipe();
    }
    left = {};
    return Refresh();
}

int HttpAccount::TakeFromUrl(std::string_view userText, std::string_view passwordText) {
    SecretString userName;
    RETURN_IF_ERROR(DecodePercents(userText, userName));
    SetUser(userName.View());
    left.password = false;
    return DecodePercents(passwordText, password);
}

void HttpAccount::DropAuthorization() {
    authorization.Wipe();
    isStale = true;
}

int HttpAccount::Refresh() {
    // A text that the host has set is not rebuilt from the account.
    if (IsSetByHost()) {
        return 0;
    }
    DropAuthorization();
    if (scheme != AuthScheme::Basic) {
        return 0;
    }
    // Basic without an account is up to date too, with an empty text.
    isStale = false;
    return HasAccount() ? BuildBasic() : 0;
}

int HttpAccount::BuildBasic() {
    SecretString encoded;
    RETURN_IF_ERROR(EncodeBase64Line({user, ":", password.View()}, encoded));
    return SetToken(encoded.View());
}

void HttpLogin::Take(const HttpAccount& account) {
    // Replaces the account part alone; the Digest state and the token provider stay.
    HttpAccount::operator=(account);
    challenge.clear();
    hasRetried = false;
}

int HttpLogin::TakeChallenges(std::string_view value) {
    while (!value.empty()) {
        const AuthChallenge next = TakeChallenge(value);
        // Each round must shorten the value, or the loop would not end. With NTLM chosen, a header
        // that offers NTLM and Digest fills both.
        if (UsesTokens() && EqualsNoCase(next.scheme, AuthSchemeName(scheme))) {
            challenge = next.data;
        } else if (EqualsNoCase(next.scheme, "Digest")) {
            RETURN_IF_ERROR(digest.ParseChallenge(next.data));
        }
    }
    return 0;
}

int HttpLogin::MakeToken(const AuthTokenProvider& settings, std::string_view target,
                         std::string_view serverCertificate, ByteString& token) {
    const char* package = AuthSchemeName(scheme);
    // No challenge means the first step, which sets the credentials; later steps go on with what
    // the provider holds.
    if (challenge.empty()) {
        tokens.CopySettings(settings);
        RETURN_IF_ERROR(tokens.SetCredentials(package, user, password.View()));
    }
    return tokens.GetToken(token, package, target, challenge, serverCertificate);
}

int HttpAccount::SetToken(std::string_view token) {
    authorization.Wipe();
    return JoinParts({AuthSchemeName(scheme), " ", token}, authorization);
}
