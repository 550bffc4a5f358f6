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
        {"Accept", request_.accept},
        {"Accept-Encoding", options_.allowCompression ? options_.acceptEncoding.c_str() : ""},
        {"From", request_.from},
        {"User-Agent", userAgent_},
        {"If-Modified-Since", request_.ifModifiedSince},
        {"Referer", request_.referer},
        {"Pragma", request_.pragma},
        {"Range", request_.range},
    }};
}

int HttpClient::CheckRequest() {
    NormalizeHeaderBlockEnd(request_.otherHeaders);
    const bool isSafe =
        url_.IsSafe() && IsSafeHeaderBlock(request_.otherHeaders) &&
        IsSafeHeaderValue(request_.contentType) && IsSafeHeaderValue(request_.cookiesOnce) &&
        IsSafeHeaderValue(cookies_.HeaderValue()) &&
        std::ranges::all_of(ListStandardHeaders(), IsSafeHeaderValue, &HeaderLine::value);
    return isSafe ? 0 : ReportFailure(kHttpBadRequest);
}

std::string HttpClient::RequestTarget() const {
    return options_.absoluteUri ? url_.AbsoluteTarget() : url_.Target();
}

int HttpClient::BuildRequestHead(std::string_view method, bool withBody, bool endOfHead,
                                 ByteString& out) {
    // Also inside the tunnel that the automatic mode chooses: servers must take that form.
    const bool isAbsolute = ChooseRoute() != Route::Direct && proxySslMode_ != ProxySslMode::Tunnel;
    const bool isNegotiated = IsBusy() && !negotiatedVersion_.empty();
    constexpr int kUsualLength = 4096;  // growing would leave copies of the credentials behind
    RETURN_IF_ERROR(out.Reserve(std::int64_t{out.Length()} + kUsualLength));
    RETURN_IF_ERROR(
        out.AppendAll({method, " ", isAbsolute ? url_.AbsoluteTarget() : RequestTarget(), " HTTP/",
                       isNegotiated ? negotiatedVersion_ : httpVersion_}));
    RETURN_IF_ERROR(BuildRequestHeaders(withBody, out));
    return out.Append(endOfHead && !withBody ? "\r\n" : "");
}

int HttpClient::BuildRequestHeaders(bool withBody, ByteString& out) {
    RETURN_IF_ERROR(SignWithDigest(server_));
    RETURN_IF_ERROR(SignWithDigest(proxy_));
    RETURN_IF_ERROR(CheckRequest());  // handlers have run since the check before the connect
    RETURN_IF_ERROR(AppendStandardHeaders(out));
    RETURN_IF_ERROR(AddCustomHeaders(out));
    RETURN_IF_ERROR(out.Append(request_.otherHeaders));
    return withBody ? AppendBodyHeaders(out) : 0;
}

int HttpClient::AppendStandardHeaders(ByteString& out) {
    const auto append = [&](std::string_view name, std::string_view value) {
        const char* unit = name == "Range" ? "bytes=" : "";
        return value.empty() ? 0 : out.AppendAll({"\r\n", name, ": ", unit, value});
    };
    if (!options_.absoluteUri && !request_.otherHeaders.starts_with("Host:")) {
        RETURN_IF_ERROR(append("Host", url_.Authority(url_.DefaultPort())));
    }
    for (const HeaderLine& header : ListStandardHeaders()) {
        RETURN_IF_ERROR(append(header.name, header.value));
    }
    const std::string once = std::exchange(request_.cookiesOnce, {});
    RETURN_IF_ERROR(append("Cookie", once.empty() ? cookies_.HeaderValue() : once));
    const char* keeps = httpVersion_ == "1.0" ? "Keep-Alive" : "";
    RETURN_IF_ERROR(append("Connection", options_.keepAlive ? keeps : "close"));
    return out.Append("\r\n");
}

int HttpClient::AppendBodyHeaders(ByteString& out) {
    if (!request_.contentType.empty()) {
        RETURN_IF_ERROR(out.AppendAll({"Content-Type: ", request_.contentType, "\r\n"}));
    }
    const bool heldBack = IsBusy() && action_->holdsBodyBack;
    if (options_.useChunkedEncoding && !heldBack) {
        return out.Append("Transfer-Encoding: chunked\r\n\r\n");
    }
    RequestBody unsent;
    RETURN_IF_ERROR(IsBusy() ? 0 : OpenBody(unsent));
    const std::int64_t length = heldBack ? 0 : (IsBusy() ? body_ : unsent).Length();
    return out.AppendAll({"Content-Length: ", std::to_string(length), "\r\n\r\n"});
}
