// The values of Authorization and Proxy-Authorization. That of Digest is made with the head, since
// it signs the method and the body.
#include "http/HttpClient.h"
#include "http/HttpText.h"
#include "runtime/text/TextHelpers.h"

// --- The server's settings ---

void HttpClient::SetAuthScheme(int number) {
    HttpAccount& account = choices_.serverAccount;
    const auto scheme = static_cast<AuthScheme>(number);
    if (scheme != account.scheme) {
        account.ClearAccount();
        account.DropAuthorization();
    }
    account.scheme = scheme;
    account.left.scheme = false;
    choices_.options.keepAlive |= account.UsesTokens();
}

int HttpClient::SetUser(std::string_view text) {
    choices_.serverAccount.SetUser(text);
    return choices_.serverAccount.Refresh();
}

int HttpClient::SetPassword(std::string_view text) {
    RETURN_IF_ERROR(choices_.serverAccount.SetPassword(text));
    return choices_.serverAccount.Refresh();
}

int HttpClient::SetAuthorization(std::string_view text) {
    HttpAccount& account = choices_.serverAccount;
    if (!account.IsSetByHost()) {
        account.scheme = AuthScheme::Proprietary;
    }
    account.left.scheme = false;
    return account.authorization.Replace(text);
}

int HttpClient::ReapplyAuthorization(int scheme, std::string_view user, std::string_view password) {
    // They may be the client's own, which a change of the scheme empties.
    const std::string newUser(user);
    const SecretString newPassword(password);
    SetAuthScheme(scheme);
    RETURN_IF_ERROR(newUser == GetUser() ? 0 : SetUser(newUser));
    return newPassword.Equals(GetPassword()) ? 0 : SetPassword(newPassword.View());
}

// --- The proxy's settings ---

void HttpClient::SetProxyAuthScheme(int number) {
    HttpAccount& account = choices_.proxyAccount;
    const auto scheme = static_cast<AuthScheme>(number);
    if (scheme != account.scheme) {
        account.DropAuthorization();
        if (scheme == AuthScheme::None) {
            account.ClearAccount();
        }
    }
    account.scheme = scheme;
    choices_.options.keepAlive |= scheme == AuthScheme::Ntlm;
}

int HttpClient::SetProxyUser(std::string_view text) {
    choices_.proxyAccount.user = text;
    return choices_.proxyAccount.Refresh();
}

int HttpClient::SetProxyPassword(std::string_view text) {
    RETURN_IF_ERROR(choices_.proxyAccount.password.Replace(text));
    return choices_.proxyAccount.Refresh();
}

int HttpClient::SetProxyAuthorization(std::string_view text) {
    choices_.proxyAccount.isStale = false;
    return choices_.proxyAccount.authorization.Replace(text);
}

// A login that the handler writes is for the server that it has been shown. Behind a new URL, which
// may bring one, it is for the next action.
int HttpClient::FireSSLServerAuthentication(const PeerCertificate& certificate, bool& accept) {
    const HttpAccount before = choices_.serverAccount;
    const CopiedSecret url = choices_.urlText;
    const int result = TransferClient::FireSSLServerAuthentication(certificate, accept);
    if (IsBusy() && choices_.urlText.Equals(url.View()) &&
        !choices_.serverAccount.IsSameAs(before)) {
        order_.serverAccount = choices_.serverAccount;
        server_.Take(order_.serverAccount);
        hasNewLogin_ = true;
    }
    return result;
}

// --- The values ---

// A token serves one action.
int HttpClient::RefreshLogins() {
    RETURN_IF_ERROR(UpdateAuthorization(true));
    return proxy_.isStale ? UpdateProxyAuthorization(false) : 0;
}

int HttpClient::UpdateAuthorization(bool log) {
    sendsKerberosToken_ &= !server_.challenge.empty();
    const AuthScheme scheme = server_.scheme;
    if (server_.IsSetByHost()) {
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
        RETURN_IF_ERROR(BuildToken(server_, NtlmTarget(order_.url.host), log));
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
        RETURN_IF_ERROR(BuildToken(proxy_, NtlmTarget(order_.proxyServer), log));
    }
    proxy_.isStale = false;
    if (log) {
        LogJoinedVerbose("Authorization: ", MaskAuthorization(proxy_.authorization.View()));
        Log(2, {"Authenticating to Proxy: Server '", order_.proxyServer, "' on port ",
                std::to_string(order_.proxyPort), " with AuthScheme ", AuthSchemeName(scheme),
                ". User:'", proxy_.user, "', Password:'",
                std::string(proxy_.password.View().size(), 'x'), "'"});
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
    const int code = login.MakeToken(GetAuthProvider(), target, certificate, token);
    if (code != 0 && &login == &server_ && !login.challenge.empty() && LacksTicket()) {
        const std::string reason = LastErrorText();
        return ReportFailure(code, {reason, reason.ends_with('.') ? "" : ".", kLacksTicket});
    }
    RETURN_IF_ERROR(code);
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
    const std::string target = spn.IsEmpty() ? "HTTP/" + order_.url.host : std::string(spn.View());
    if (!order_.options.useInternalKerberos && !kerberos_.HasKeytab()) {
        return BuildToken(server_, target, log);
    }
    kerberos_.SetSpn(target);
    kerberos_.SetUser(server_.user);
    kerberos_.SetEncodeAuthToken(true);
    int code = kerberos_.HasKeytab() ? 0 : kerberos_.SetPassword(server_.password.View());
    const std::string& kdc = order_.kerberosKdc.empty() ? order_.url.host : order_.kerberosKdc;
    code = code != 0 ? code : kerberos_.SetRemoteHost(kdc.c_str());
    code = code != 0 ? code : kerberos_.Authenticate();
    if (code != 0) {
        return ReportFailure(code, kerberos_.LastErrorText());
    }
    sendsKerberosToken_ = IsKerberosNegotiateToken(kerberos_.GetToken());
    return server_.SetToken(kerberos_.GetToken());
}

int HttpClient::SignWithDigest(HttpLogin& login) {
    if (login.scheme != AuthScheme::Digest || !login.digest.HasNonce() || !action_) {
        return 0;
    }
    DigestAuthState& digest = login.digest;
    RETURN_IF_ERROR(digest.SetCredentials(login.user, login.password.View()));
    digest.SetRequest(Method(), order_.url.Target(), [this](Md5Context& hash) {
        const int code = HashBody(hash);
        return code == 0 ? 0 : Fail(code, RequestBody::Describe(code));
    });
    if (digest.BuildHeader(login.authorization, &login == &server_) != 0) {
        return ReportFailure(kHttpProtocolError, digest.LastErrorText());
    }
    return 0;
}

int HttpClient::HashBody(Md5Context& hash) {
    while (!action_->asksForChallenge && !body_.IsAtEnd()) {
        std::string_view block;
        RETURN_IF_ERROR(body_.Next(block));
        hash.Update(block.data(), block.size());
    }
    return body_.Rewind();
}

// --- Challenges ---

int HttpClient::TakeServerChallenges(std::string_view value) {
    if (!server_.IsSetByHost()) {
        server_.DropAuthorization();
    }
    return server_.TakeChallenges(value);
}

int HttpClient::TakeProxyChallenges(std::string_view value) {
    if (proxy_.scheme != AuthScheme::Proprietary) {
        proxy_.DropAuthorization();
    }
    return proxy_.TakeChallenges(value);
}

// Whether the next request is bound to be answered with a challenge, so that its body is wasted.
bool HttpClient::IsHandshakeUnfinished() {
    const AuthScheme scheme = server_.scheme;
    const bool atServer = scheme == AuthScheme::Ntlm ||
                          (scheme == AuthScheme::Negotiate && !sendsKerberosToken_) ||
                          (scheme == AuthScheme::Digest && !server_.digest.HasNonce());
    const bool atProxy = proxy_.scheme == AuthScheme::Ntlm && !proxy_.hasRetried &&
                         ChooseRoute() == Route::PlainProxy;
    return order_.options.postDataAfterNegotiate && ((atServer && !server_.hasRetried) || atProxy);
}
