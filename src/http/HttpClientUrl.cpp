// Moving to a new URL, or to the target of a redirect.
#include <algorithm>

#include "http/HttpClient.h"
#include "http/HttpText.h"
#include "runtime/codec/Punycode.h"
#include "runtime/text/CharacterSets.h"

namespace {

// The one redirect to another origin that stays with the same party.
bool IsUpgradeToTls(const HttpUrl& from, const HttpUrl& to) {
    return from.IsHttp() && to.IsHttps() && EqualsNoCase(from.host, to.host) &&
           from.port == from.DefaultPort() && to.port == to.DefaultPort();
}

// Whatever fails, also for want of memory: the next message must not go to the last server.
struct LastUrl {
    ~LastUrl() {
        if (!isReplaced) {
            order.urlText.Wipe();
            order.url = {};
        }
    }
    HttpOrder& order;
    bool isReplaced = false;
};

}  // namespace

int HttpClient::SetUrl(std::string_view text) {
    LastUrl last{choices_};
    const SecretString copy(text);  // it may be the present one
    movedTo_.Wipe();
    RETURN_IF_ERROR(PutUrl(copy.View(), true, choices_));
    last.isReplaced = isUrlNew_ = true;
    if (!IsBusy()) {
        UseIPv6ForUrl(choices_.url.HasIPv6Host());
    }
    return 0;
}

int HttpClient::OrderUrl(std::string_view text, bool isByHost) {
    const HttpUrl before = order_.url;
    RETURN_IF_ERROR(PutUrl(text, isByHost, order_));
    if (!order_.url.HasOriginOf(before)) {
        server_.digest.Reset();
        CloseConnection();
    }
    return 0;
}

int HttpClient::PutUrl(std::string_view text, bool isByHost, HttpOrder& order) {
    text = Trimmed(text);
    HttpAccount& account = order.serverAccount;
    if (text.empty()) {
        RETURN_IF_ERROR(account.DropLeft());
        order.urlText.Wipe();
        order.url = {};
        account.ClearAccount();
        return account.Refresh();
    }
    SecretString unambiguous;
    RETURN_IF_ERROR(isByHost ? EncodeLogin(text, unambiguous) : unambiguous.Replace(text));
    ParsedUrl parsed;
    RETURN_IF_ERROR(ResolveUrl(unambiguous.View(), false, order, parsed));
    RETURN_IF_ERROR(order.urlText.Replace(text));
    if (!parsed.url.HasServerOf(order.url) && !order.options.dontClearCookiesOnUrlChange) {
        order.cookies.Purge();
    }
    order.url = parsed.url;
    RETURN_IF_ERROR(account.MoveTo(order.url));
    if (order.usesSystemProxy) {
        order.TakeSystemProxy();
    }
    if (parsed.user.empty() && parsed.password.empty()) {
        return 0;
    }
    RETURN_IF_ERROR(account.TakeFromUrl(parsed.user, parsed.password));
    return account.Refresh();
}

int HttpClient::ResolveUrl(std::string_view text, bool isRedirect, const HttpOrder& order,
                           ParsedUrl& parsed) {
    parsed = ParseUrl(text, order.url, isRedirect);
    HttpUrl& url = parsed.url;
    const HttpOptions& options = order.options;
    if (isRedirect ? options.encodeRedirectLocation : options.encodeUrl) {
        if (url.path.find('\0') != url.path.npos) {
            return ReportFailure(kHttpBadRequest);  // the encoder would cut the path there
        }
        RETURN_IF_ERROR(EncodeUrlPath(url.path, options.encodeQueryString));
    }
    if (options.useIdns && !IsSevenBit(url.host)) {
        ByteString ascii;
        RETURN_IF_ERROR(AppendIdnHostName(ascii, url.host, GetCodePage()));
        url.host = ascii.View();
    }
    // Blanks in the path go as their code, as do those that servers write into a Location.
    const auto isControl = [](char c) { return c != ' ' && IsBlankOrControl(c); };
    const bool isSafe = url.IsSafe() && (isRedirect || std::ranges::none_of(url.path, isControl));
    return isSafe ? 0 : ReportFailure(kHttpBadRequest);
}

int HttpClient::MoveTo(const ParsedUrl& target, bool replacesAccount) {
    const bool staysAtOrigin = target.url.HasOriginOf(order_.url);
    order_.url = target.url;
    if (order_.usesSystemProxy) {
        order_.TakeSystemProxy();
    }
    if (!staysAtOrigin || !order_.options.reuseDigest) {
        server_.digest.Reset();
    }
    proxy_.digest.Reset();
    for (HttpLogin* login : {&server_, &proxy_}) {
        login->challenge.clear();
        login->hasRetried = false;
    }
    if (replacesAccount) {
        RETURN_IF_ERROR(server_.TakeFromUrl(target.user, target.password));
    }
    order_.serverAccount = server_;
    if (!staysAtOrigin) {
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
    RETURN_IF_ERROR(ResolveUrl(location, true, order_, target));
    const bool isIdentical = !order_.options.allowIdenticalRedirectUrl &&
                             (order_.urlText.Equals(location) || location == lastLocation_) &&
                             target.url.HasOriginOf(order_.url) &&
                             target.url.path == order_.url.path;
    if (isIdentical || redirectsLeft_ <= 0) {
        CloseConnection();
        return ReportFailure(isIdentical ? kHttpIdenticalRedirect : kHttpTooManyRedirects);
    }
    const RedirectMode mode = order_.options.followRedirects;
    bool accept =
        mode == RedirectMode::Always ||
        (mode == RedirectMode::SameScheme && EqualsNoCase(target.url.scheme, order_.url.scheme));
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
    }
    const bool toStranger =
        !target.url.HasOriginOf(order_.url) && !IsUpgradeToTls(order_.url, target.url);
    if (toStranger) {
        ForgetServer();
    }
    lastLocation_ = location;
    RETURN_IF_ERROR(order_.urlText.Replace(target.url.AbsoluteTarget()));
    RETURN_IF_ERROR(movedTo_.Replace(order_.urlText.View()));
    const bool namesAccount = !target.user.empty() || !target.password.empty();
    return MoveTo(target, toStranger || namesAccount || mode != RedirectMode::Always);
}

void HttpClient::ForgetServer() {
    server_.scheme = AuthScheme::Basic;
    server_.DropAuthorization();
    if (!order_.options.dontClearCookiesOnUrlChange) {
        order_.cookies.Purge();
    }
    order_.request.cookiesOnce.clear();
    for (const char* name : {"Authorization", "Cookie", "Host"}) {
        order_.request.otherHeaders = WithoutHeader(order_.request.otherHeaders, name);
    }
}
