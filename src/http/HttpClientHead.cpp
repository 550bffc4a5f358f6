// The head of a request, in its fixed order.
#include <algorithm>
#include <utility>

#include "http/HttpClient.h"

// In their order, up to the cookies. The value of Range lacks its unit.
HttpClient::HeaderLines HttpClient::ListStandardHeaders() {
    // Anywhere else the proxy's password would reach the server.
    const bool toProxy = ChooseRoute() == Route::PlainProxy;
    return {{
        {"Authorization", server_.authorization.View()},
        {"Proxy-Authorization", toProxy ? proxy_.authorization.View() : ""},
        {"Accept", order_.request.accept},
        {"Accept-Encoding",
         order_.options.allowCompression ? order_.options.acceptEncoding.c_str() : ""},
        {"From", order_.request.from},
        {"User-Agent", order_.userAgent},
        {"If-Modified-Since", order_.request.ifModifiedSince},
        {"Referer", order_.request.referer},
        {"Pragma", order_.request.pragma},
        {"Range", order_.request.range},
    }};
}

int HttpClient::CheckRequest() {
    NormalizeHeaderBlockEnd(order_.request.otherHeaders);
    const bool isSafe =
        IsSafeHeaderBlock(order_.request.otherHeaders) &&
        IsSafeHeaderValue(order_.request.contentType) &&
        IsSafeHeaderValue(order_.request.cookiesOnce) &&
        IsSafeHeaderValue(order_.cookies.HeaderValue()) &&
        std::ranges::all_of(ListStandardHeaders(), IsSafeHeaderValue, &HeaderLine::value);
    return isSafe ? 0 : ReportFailure(kHttpBadRequest);
}

std::string HttpClient::RequestTarget() const {
    return order_.options.absoluteUri ? order_.url.AbsoluteTarget() : order_.url.Target();
}

int HttpClient::BuildRequestHead(std::string_view method, bool withBody, bool endOfHead,
                                 ByteString& out) {
    // A server behind a tunnel may compare the target with that of a Digest answer.
    const bool isAbsolute = ChooseRoute() == Route::PlainProxy;
    const bool isNegotiated = action_ && !negotiatedVersion_.empty();
    constexpr int kUsualLength = 4096;  // growing would leave copies of the credentials behind
    RETURN_IF_ERROR(out.Reserve(std::int64_t{out.Length()} + kUsualLength));
    RETURN_IF_ERROR(
        out.AppendAll({method, " ", isAbsolute ? order_.url.AbsoluteTarget() : RequestTarget(),
                       " HTTP/", isNegotiated ? negotiatedVersion_ : order_.version}));
    RETURN_IF_ERROR(BuildRequestHeaders(withBody, out));
    return out.Append(endOfHead && !withBody ? "\r\n" : "");
}

int HttpClient::BuildRequestHeaders(bool withBody, ByteString& out) {
    if (!action_) {  // a head that is not sent
        server_.Take(order_.serverAccount);
        proxy_.Take(order_.proxyAccount);
    }
    RETURN_IF_ERROR(SignWithDigest(server_));
    RETURN_IF_ERROR(SignWithDigest(proxy_));
    RETURN_IF_ERROR(CheckRequest());  // handlers have run since the check before the connect
    if (action_ && action_->asksForChallenge) {  // at the same site, but without the message
        const std::string site = OnlyHeader(order_.request.otherHeaders, "Host");
        RETURN_IF_ERROR(AppendStandardHeaders(site, out));
        return out.Append(site);
    }
    RETURN_IF_ERROR(AppendStandardHeaders(order_.request.otherHeaders, out));
    RETURN_IF_ERROR(AddCustomHeaders(out));
    RETURN_IF_ERROR(out.Append(order_.request.otherHeaders));
    return withBody ? AppendBodyHeaders(out) : 0;
}

// What the host writes itself, in `others`, replaces ours.
int HttpClient::AppendStandardHeaders(std::string_view others, ByteString& out) {
    const auto append = [&](std::string_view name, std::string_view value) {
        const char* unit = name == "Range" ? "bytes=" : "";
        return value.empty() || HasHeader(others, name)
                   ? 0
                   : out.AppendAll({"\r\n", name, ": ", unit, value});
    };
    RETURN_IF_ERROR(append("Host", order_.url.Authority(order_.url.DefaultPort())));
    for (const HeaderLine& header : ListStandardHeaders()) {
        RETURN_IF_ERROR(append(header.name, header.value));
    }
    const std::string& once = order_.request.cookiesOnce;
    RETURN_IF_ERROR(append("Cookie", once.empty() ? order_.cookies.HeaderValue() : once));
    const char* keeps = order_.version == "1.0" ? "Keep-Alive" : "";
    RETURN_IF_ERROR(append("Connection", order_.options.keepAlive ? keeps : "close"));
    return out.Append("\r\n");
}

int HttpClient::AppendBodyHeaders(ByteString& out) {
    if (!order_.request.contentType.empty()) {
        RETURN_IF_ERROR(out.AppendAll({"Content-Type: ", order_.request.contentType, "\r\n"}));
    }
    if (order_.options.useChunkedEncoding) {
        return out.Append("Transfer-Encoding: chunked\r\n\r\n");
    }
    RequestBody unsent;
    RETURN_IF_ERROR(action_ ? 0 : OpenBody(unsent));
    const std::int64_t length = (action_ ? body_ : unsent).Length();
    return out.AppendAll({"Content-Length: ", std::to_string(length), "\r\n\r\n"});
}
