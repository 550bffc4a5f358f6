// Moving to a new URL, or to the target of a redirect.
#include <algorithm>

#include "http/HttpClient.h"
#include "http/HttpText.h"
#include "runtime/codec/Punycode.h"

namespace {

// The one redirect to another origin that stays with the same party.
bool IsUpgradeToTls(const HttpUrl& from, const HttpUrl& to) {
    return from.IsHttp() && to.IsHttps() && EqualsNoCase(from.host, to.host) &&
           from.port == from.DefaultPort() && to.port == to.DefaultPort();
}

}  // namespace

int HttpClient::SetUrl(std::string_view text) {
    lastLocation_.clear();
    RETURN_IF_ERROR(urlText_.Replace(text));
    if (urlText_.IsEmpty()) {
        url_ = {};
        server_.ClearAccount();
        server_.isStale = true;
        return 0;
    }
    const SecretString copy(urlText_.View());  // a handler may set another
    ParsedUrl parsed;
    RETURN_IF_ERROR(ResolveUrl(copy.View(), false, parsed));
    redirectsLeft_ = maxRedirects_;
    if (!parsed.url.HasServerOf(url_)) {
        PurgeCookies();
    }
    return MoveTo(parsed, !parsed.user.empty() || !parsed.password.empty());
}

int HttpClient::ResolveUrl(std::string_view text, bool isRedirect, ParsedUrl& parsed) {
    parsed = ParseUrl(text, url_, isRedirect);
    HttpUrl& url = parsed.url;
    if (isRedirect ? options_.encodeRedirectLocation : options_.encodeUrl) {
        if (url.path.find('\0') != url.path.npos) {
            return ReportFailure(kHttpBadRequest);  // the encoder would cut the path there
        }
        RETURN_IF_ERROR(EncodeUrlPath(url.path, options_.encodeQueryString));
    }
    return SetHostName(url);
}

int HttpClient::SetHostName(HttpUrl& url) {
    if (options_.useIdns &&
        std::ranges::any_of(url.host, [](unsigned char c) { return c > 127; })) {
        ByteString ascii;
        RETURN_IF_ERROR(AppendIdnHostName(ascii, url.host, GetCodePage()));
        url.host = ascii.View();
    }
    return 0;
}

int HttpClient::MoveTo(const ParsedUrl& target, bool replacesAccount) {
    const bool staysAtOrigin = target.url.HasOriginOf(url_);
    url_ = target.url;
    UseIPv6ForUrl(url_.HasIPv6Host());
    if (!staysAtOrigin || !options_.reuseDigest) {
        server_.digest.Reset();
    }
    proxy_.digest.Reset();
    for (HttpLogin* login : {&server_, &proxy_}) {
        login->challenge.clear();
        login->hasRetried = false;
    }
    if (usesSystemProxy_) {
        UseSystemProxy(true);
    }
    if (replacesAccount) {
        server_.user = target.user;
        RETURN_IF_ERROR(server_.password.Replace(target.password));
    }
    if (!staysAtOrigin) {
        connectedRoute_.clear();
        CloseConnection();
    }
    int code = UpdateAuthorization(true);
    code = code != 0 ? code : UpdateProxyAuthorization(false);
    if (code == 0) {
        return 0;
    }
    const std::string text = LastErrorText();
    CloseConnection();
    return ReportFailure(code, text);
}

int HttpClient::FollowRedirect() {
    const std::string location = response_.location;
    if (location.empty()) {
        return ReportFailure(kHttpNoLocation);
    }
    ParsedUrl target;
    RETURN_IF_ERROR(ResolveUrl(location, true, target));
    const bool isIdentical = !options_.allowIdenticalRedirectUrl &&
                             (urlText_.Equals(location) || location == lastLocation_) &&
                             target.url.HasOriginOf(url_) && target.url.path == url_.path;
    if (isIdentical || redirectsLeft_ <= 0) {
        CloseConnection();
        return ReportFailure(isIdentical ? kHttpIdenticalRedirect : kHttpTooManyRedirects);
    }
    const RedirectMode mode = options_.followRedirects;
    bool accept = mode == RedirectMode::Always || (mode == RedirectMode::SameScheme &&
                                                   EqualsNoCase(target.url.scheme, url_.scheme));
    --redirectsLeft_;
    FireRedirect(location.c_str(), accept);
    RETURN_IF_ERROR(CheckOperation());
    // A GET has no body, so what the server has not taken of ours would be lost for good.
    const bool losesBody = BecomesGet() && !action_->hasSentBody;
    if (!accept || losesBody) {
        return ReportStatus();
    }
    Observe(HttpStep::Redirecting);

    if (BecomesGet()) {
        action_->kind = HttpAction::Get;
        ReleaseBody();
        request_.postStream = nullptr;
    }
    const bool toStranger = !target.url.HasOriginOf(url_) && !IsUpgradeToTls(url_, target.url);
    if (toStranger) {
        ForgetSecretsOfServer();
    }
    lastLocation_ = location;
    RETURN_IF_ERROR(urlText_.Replace(target.url.AbsoluteTarget()));
    const bool namesAccount = !target.user.empty() || !target.password.empty();
    return MoveTo(target, toStranger || namesAccount || mode != RedirectMode::Always);
}

void HttpClient::ForgetSecretsOfServer() {
    server_.scheme = AuthScheme::Basic;
    server_.DropAuthorization();
    PurgeCookies();
    request_.cookiesOnce.clear();
    request_.otherHeaders =
        WithoutHeader(WithoutHeader(request_.otherHeaders, "Authorization"), "Cookie");
}

void HttpClient::PurgeCookies() {
    if (!options_.dontClearCookiesOnUrlChange) {
        cookies_.Purge();
    }
}
