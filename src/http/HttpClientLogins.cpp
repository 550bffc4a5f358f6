// The values of Authorization and Proxy-Authorization. That of Digest is made with the head, since
// it signs the method and the body.
#include "http/HttpClient.h"
#include "http/HttpText.h"
#include "runtime/text/TextHelpers.h"

namespace {

bool IsSetByHost(AuthScheme scheme) {
    return scheme == AuthScheme::Proprietary || scheme == AuthScheme::OAuth;
}

}  // namespace

// --- The server's settings ---

void HttpClient::SetAuthScheme(int number) {
    const auto scheme = static_cast<AuthScheme>(number);
    server_.challenge.clear();
    if (scheme != server_.scheme) {
        server_.ClearAccount();
        server_.DropAuthorization();
    }
    server_.scheme = scheme;
    options_.keepAlive |= server_.UsesTokens();
}

int HttpClient::SetUser(std::string_view text) {
    server_.user = text;
    return OnAccountChanged();
}

int HttpClient::SetPassword(std::string_view text) {
    RETURN_IF_ERROR(server_.password.Replace(text));
    return OnAccountChanged();
}

// A token needs the whole account, and may ask a KDC.
int HttpClient::OnAccountChanged() {
    server_.challenge.clear();
    server_.isStale = true;
    return server_.UsesTokens() ? 0 : UpdateAuthorization(false);
}

int HttpClient::SetAuthorization(std::string_view text) {
    if (!IsSetByHost(server_.scheme)) {
        server_.scheme = AuthScheme::Proprietary;
    }
    return server_.authorization.Replace(text);
}

int HttpClient::ReapplyAuthorization(int scheme, std::string_view user, std::string_view password) {
    // They may be the client's own, which a change of the scheme empties.
    const std::string newUser(user);
    const SecretString newPassword(password);
    SetAuthScheme(scheme);
    RETURN_IF_ERROR(newUser == server_.user ? 0 : SetUser(newUser));
    return newPassword.Equals(server_.password) ? 0 : SetPassword(newPassword.View());
}

// --- The proxy's settings ---

void HttpClient::SetProxyAuthScheme(int number) {
    const auto scheme = static_cast<AuthScheme>(number);
    proxy_.challenge.clear();
    if (scheme != proxy_.scheme) {
        proxy_.DropAuthorization();
        if (scheme == AuthScheme::None) {
            proxy_.ClearAccount();
        }
    }
    proxy_.scheme = scheme;
    options_.keepAlive |= scheme == AuthScheme::Ntlm;
}

int HttpClient::SetProxyUser(std::string_view text) {
    proxy_.user = text;
    return OnProxyAccountChanged();
}

int HttpClient::SetProxyPassword(std::string_view text) {
    RETURN_IF_ERROR(proxy_.password.Replace(text));
    return OnProxyAccountChanged();
}

int HttpClient::OnProxyAccountChanged() {
    proxy_.challenge.clear();
    proxy_.isStale = true;
    return proxy_.UsesTokens() ? 0 : UpdateProxyAuthorization(false);
}

int HttpClient::SetProxyAuthorization(std::string_view text) {
    proxy_.isStale = false;
    return proxy_.authorization.Replace(text);
}

// --- The values ---

// A token serves one action, and the host need not set the URL again for the next.
int HttpClient::RefreshLogins() {
    server_.challenge.clear();
    proxy_.challenge.clear();
    RETURN_IF_ERROR(server_.isStale ? UpdateAuthorization(false) : 0);
    return proxy_.isStale ? UpdateProxyAuthorization(false) : 0;
}

int HttpClient::UpdateAuthorization(bool log) {
    sendsKerberosToken_ = false;
    const AuthScheme scheme = server_.scheme;
    if (IsSetByHost(scheme)) {
        return 0;
    }
    server_.DropAuthorization();
    const bool builds =
        server_.UsesTokens() || (server_.HasAccount() && scheme <= AuthScheme::Digest);
    if (builds && log) {
        LogJoinedVerbose("AuthScheme: ", AuthSchemeName(scheme));
    }
    if (builds && scheme == AuthScheme::Basic) {
        RETURN_IF_ERROR(server_.BuildBasic());
    } else if (scheme == AuthScheme::Ntlm) {
        RETURN_IF_ERROR(BuildToken(server_, NtlmTarget(url_.host), log));
    } else if (scheme == AuthScheme::Negotiate) {
        RETURN_IF_ERROR(BuildNegotiateToken(log));
    }
    server_.isStale = false;
    if (log && Logs(2)) {
        LogJoinedVerbose("Authorization: ", MaskAuthorization(server_.authorization.View()));
    }
    return 0;
}

int HttpClient::UpdateProxyAuthorization(bool log) {
    const AuthScheme scheme = proxy_.scheme;
    if (scheme == AuthScheme::Proprietary) {
        return 0;
    }
    proxy_.DropAuthorization();
    log = log && Logs(2) && (scheme <= AuthScheme::Digest || scheme == AuthScheme::Ntlm);
    if (log) {
        LogJoinedVerbose("Proxy AuthScheme: ", AuthSchemeName(scheme));
    }
    if (scheme == AuthScheme::Basic && proxy_.HasAccount()) {
        RETURN_IF_ERROR(proxy_.BuildBasic());
    } else if (scheme == AuthScheme::Ntlm) {
        if (ChooseRoute() != Route::PlainProxy) {
            return 0;  // a tunnel logs in by itself
        }
        RETURN_IF_ERROR(BuildToken(proxy_, NtlmTarget(proxyServer_), log));
    }
    proxy_.isStale = false;
    if (log) {
        LogJoinedVerbose("Authorization: ", MaskAuthorization(proxy_.authorization.View()));
        Log(2,
            {"Authenticating to Proxy: Server '", proxyServer_, "' on port ",
             std::to_string(proxyPort_), " with AuthScheme ", AuthSchemeName(scheme), ". User:'",
             proxy_.user, "', Password:'", std::string(proxy_.password.View().size(), 'x'), "'"});
    }
    return 0;
}

// The system's mechanism refuses a challenge that names another service than its target.
std::string HttpClient::NtlmTarget(const std::string& host) const {
    return Settings().useSystemSspi ? "HTTP/" + host : host;
}

int HttpClient::BuildToken(HttpLogin& login, std::string_view target, bool log) {
    // Behind a plain proxy, TLS ends at the proxy.
    const bool isPeer = (&login == &proxy_) == (ChooseRoute() == Route::PlainProxy);
    const std::string_view certificate =
        isPeer && GetTlsChannel() != nullptr ? std::string_view(Tls().presentedCertificate) : "";
    SecretString token;
    RETURN_IF_ERROR(login.MakeToken(GetAuthProvider(), target, certificate, token));
    if (&login == &server_ && login.challenge.empty()) {
        sendsKerberosToken_ = IsKerberosNegotiateToken(token.View());
    }
    RETURN_IF_ERROR(login.SetToken(token.View()));
    if (log && Logs(2)) {
        LogJoinedVerbose(std::string(login.tokens.TraceText().size(), 'x'));
    }
    return 0;
}

int HttpClient::BuildNegotiateToken(bool log) {
    const ByteString& spn = Settings().kerberosSpn;
    const std::string target = spn.IsEmpty() ? "HTTP/" + url_.host : std::string(spn.View());
    if (!options_.useInternalKerberos && !kerberos_.HasKeytab()) {
        return BuildToken(server_, target, log);
    }
    kerberos_.SetSpn(target);
    kerberos_.SetUser(server_.user);
    kerberos_.SetEncodeAuthToken(true);
    int code = kerberos_.HasKeytab() ? 0 : kerberos_.SetPassword(server_.password.View());
    const std::string& kdc = kerberosKdc_.empty() ? url_.host : kerberosKdc_;
    code = code != 0 ? code : kerberos_.SetRemoteHost(kdc.c_str());
    code = code != 0 ? code : kerberos_.Authenticate();
    if (code != 0) {
        return ReportFailure(code, kerberos_.LastErrorText());
    }
    sendsKerberosToken_ = IsKerberosNegotiateToken(kerberos_.GetToken());
    return server_.SetToken(kerberos_.GetToken());
}

int HttpClient::SignWithDigest(HttpLogin& login) {
    if (login.scheme != AuthScheme::Digest || !login.digest.HasNonce() || !IsBusy()) {
        return 0;
    }
    DigestAuthState& digest = login.digest;
    RETURN_IF_ERROR(digest.SetCredentials(login.user, login.password.View()));
    digest.SetRequest(Method(), url_.Target(), [this](Md5Context& hash) {
        const int code = HashBody(hash);
        return code == 0 ? 0 : Fail(code, RequestBody::Describe(code));
    });
    if (digest.BuildHeader(login.authorization, &login == &server_) != 0) {
        return ReportFailure(kHttpProtocolError, digest.LastErrorText());
    }
    return 0;
}

int HttpClient::HashBody(Md5Context& hash) {
    while (!action_->holdsBodyBack && !body_.IsAtEnd()) {
        std::string_view block;
        RETURN_IF_ERROR(body_.Next(block));
        hash.Update(block.data(), block.size());
    }
    return body_.Rewind();
}

// --- Challenges ---

int HttpClient::TakeServerChallenge(std::string_view value) {
    if (!IsSetByHost(server_.scheme)) {
        server_.DropAuthorization();
    }
    const std::string_view word = TakeUntil(value, ' ');
    if (server_.UsesTokens() && EqualsNoCase(word, AuthSchemeName(server_.scheme))) {
        server_.challenge = value;
    }
    return EqualsNoCase(word, "Digest") ? server_.digest.ParseChallenge(value) : 0;
}

int HttpClient::TakeProxyChallenge(std::string_view value) {
    if (proxy_.scheme != AuthScheme::Proprietary) {
        proxy_.DropAuthorization();
    }
    const std::string_view word = TakeUntil(value, ' ');
    if (word == "NTLM") {
        proxy_.challenge = value;
    }
    return EqualsNoCase(word, "Digest") ? proxy_.digest.ParseChallenge(value) : 0;
}

// Whether the next request is bound to be answered with a challenge, so that its body is wasted.
bool HttpClient::IsHandshakeUnfinished() {
    const AuthScheme scheme = server_.scheme;
    const bool atServer = scheme == AuthScheme::Ntlm ||
                          (scheme == AuthScheme::Negotiate && !sendsKerberosToken_) ||
                          (scheme == AuthScheme::Digest && !server_.digest.HasNonce());
    const bool atProxy = proxy_.scheme == AuthScheme::Ntlm && !proxy_.hasRetried &&
                         ChooseRoute() == Route::PlainProxy;
    return options_.postDataAfterNegotiate && ((atServer && !server_.hasRetried) || atProxy);
}
