#include <type_traits>

#include "http/HttpClient.h"
#include "runtime/SettingTable.h"

// A text or a number behind a getter and a setter.
template <auto kGetter, auto kSetter>
int HttpClient::ConfigAccessors(const ConfigSetting& request, ByteString& reply) {
    constexpr bool kIsNumber = std::is_same_v<decltype((this->*kGetter)()), int>;
    const auto set = [&](auto value) {
        if constexpr (std::is_void_v<decltype((this->*kSetter)(value))>) {
            (this->*kSetter)(value);
            return 0;
        } else {
            return (this->*kSetter)(value);
        }
    };
    if constexpr (kIsNumber) {
        return request.isQuery ? reply.AssignInt64((this->*kGetter)()) : set(request.GetInt());
    } else {
        return request.isQuery ? reply.AssignStr((this->*kGetter)()) : set(request.value.View());
    }
}

// With a value, the name is unknown.
template <auto... kPath>
int HttpClient::ConfigResult(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? setting_rows::ApplyField<kPath...>(*this, request, reply)
                           : ConfigFrom(TransferClient::GetSettingTable(), request, reply);
}

const SettingTable& HttpClient::GetSettingTable() const {
    using Self = HttpClient;
    using Http = HttpOptions;
    constexpr auto kHttp = &Self::Http;
    constexpr auto kRequest = &Self::Request;
    constexpr auto kChoices = &Self::choices_;
    constexpr auto kResponse = &Self::response_;
    static constexpr SettingRow kRows[] = {
        FieldSetting<kHttp, &Http::absoluteUri>("AbsoluteURI", "False",
                                                "Sends the whole URL as the target"),
        FieldSetting<kHttp, &Http::acceptEncoding>("AcceptEncoding", "gzip, deflate",
                                                   "The Accept-Encoding header"),
        FlagSetting<kHttp, &Http::allowCompression>(
            "AllowHTTPCompression", "1",
            "Sends Accept-Encoding, and inflates gzip and deflate replies"),
        FieldSetting<kHttp, &Http::allowFallback>(
            "AllowHTTPFallback", "True", "Speaks HTTP/1.1 to a server that declines HTTP/2"),
        FieldSetting<kHttp, &Http::allowIdenticalRedirectUrl>("AllowIdenticalRedirectURL", "False",
                                                              "Follows a redirect to the same URL"),
        FieldSetting<kHttp, &Http::alwaysFireStartTransfer>(
            "AlwaysFireStartTransfer", "False",
            "Fires StartTransfer and EndTransfer for a request without a body"),
        FieldSetting<kHttp, &Http::append>("Append", "False", "Appends the reply to LocalFile"),
        FunctionSetting<&Self::ConfigAccessors<&Self::GetAuthorization, &Self::SetAuthorization>>(
            "Authorization", "",
            "The Authorization header; setting it makes AuthScheme 2, unless that is 6"),
        FunctionSetting<&Self::ConfigResult<kResponse, &HttpResponse::bytesReceived>>(
            "BytesTransferred", kReadOnly, "Bytes of the last reply's body, as they travelled"),
        FieldSetting<kHttp, &Http::chunkSize>("ChunkSize", "16384",
                                              "Bytes in each chunk of post data"),
        FieldSetting<kHttp, &Http::createLocalFileAttributes>(
            "CreateLocalFileAttributes", "0", "Attributes of a new LocalFile; 1 is read-only"),
        FieldSetting<kHttp, &Http::debugTrace>(
            "DebugTrace", "False",
            "Shows head and post data in Transfer events, credentials included"),
        FieldSetting<kHttp, &Http::dontClearCookiesOnUrlChange>(
            "DontClearCookiesOnUrlChange", "False",
            "Keeps the cookies for another host or port, also after a redirect"),
        FieldSetting<kHttp, &Http::encodeQueryString>("EncodeQueryString", "True",
                                                      "Where a URL is encoded, its query is too"),
        FieldSetting<kHttp, &Http::encodeRedirectLocation>(
            "EncodeRedirectLocation", "False", "Percent-encodes the target of a redirect"),
        FieldSetting<kHttp, &Http::encodeUrl>("EncodeURL", "False",
                                              "Percent-encodes the path of a URL that is set"),
        FieldSetting<kHttp, &Http::followRedirects>(
            "FollowRedirects", "0", "0 never, 1 always, 2 while the scheme stays the same"),
        FlagSetting<kHttp, &Http::getOn302Redirect>(
            "GetOn302Redirect", "0", "A POST that is answered with 302 goes on as a GET"),
        FieldSetting<kChoices, &HttpOrder::http2Unindexed>(
            "HTTP2HeadersWithoutIndexing", "",
            "Headers that stay out of the HPACK table, separated by commas"),
        FieldSetting<kChoices, &HttpOrder::http2WindowSize>(
            "HTTP2LocalWindowSize", "65535", "Bytes that an HTTP/2 server may send ahead"),
        FieldSetting<kRequest, &HttpRequest::cookiesOnce>(
            "HttpCookies", "",
            "The Cookie header of the next request alone, with its login and redirects, in place "
            "of the stored cookies"),
        FunctionSetting<&Self::ConfigAccessors<&Self::GetHttpVersion, &Self::SetHttpVersion>>(
            "HTTPVersion", "1.1", "1.0, 1.1 or 2.0"),
        FieldSetting<kRequest, &HttpRequest::ifModifiedSince>("IfModifiedSince", "",
                                                              "The If-Modified-Since header"),
        FieldSetting<kHttp, &Http::keepAlive>("KeepAlive", "False",
                                              "Keeps the connection for the next request"),
        FieldSetting<kChoices, &HttpOrder::kerberosKdc>(
            "KerberosKDC", "",
            "The KDC of the library's own Kerberos client; empty for the host of the URL"),
        FunctionSetting<&Self::ConfigKeytab>(
            "KerberosKeytabFile", "",
            "Keys in place of the password, for the library's own Kerberos client"),
        FunctionSetting<&Self::ConfigKerberosToken>("KerberosToken", kWriteOnly,
                                                    "A Negotiate token that the host has made"),
        FunctionSetting<&Self::ConfigLocalFile>(
            "LocalFile", "", "The file that takes the body of a successful reply"),
        FunctionSetting<&Self::ConfigAccessors<&Self::GetLogLevel, &Self::SetLogLevel>>(
            "Loglevel", "1", "1 information, 2 verbose, 3 with headers and bodies"),
        FunctionSetting<
            &Self::ConfigAccessors<&Self::GetMaxRedirectAttempts, &Self::SetMaxRedirectAttempts>>(
            "MaxRedirectAttempts", "20", "Redirects that one request may follow"),
        FunctionSetting<&Self::ConfigDataLimit>(
            "MaxTransferredData", "0",
            "Bytes of a reply that are kept in memory; the rest is dropped; 0 for all"),
        FunctionSetting<&Self::ConfigResult<&Self::negotiatedVersion_>>(
            "NegotiatedHTTPVersion", kReadOnly, "The version of the last request"),
        FieldSetting<kRequest, &HttpRequest::otherHeaders>("OtherHeaders", "",
                                                           "Further header lines"),
        FieldSetting<kHttp, &Http::postDataAfterNegotiate>(
            "PostDataAfterNegotiate", "True",
            "Asks a server for the challenge of Digest, NTLM or Negotiate (with HEAD) before it "
            "gets the body; off, the body goes at once, and again if it is refused"),
        FunctionSetting<
            &Self::ConfigAccessors<&Self::GetProxyAuthorization, &Self::SetProxyAuthorization>>(
            "ProxyAuthorization", "", "The Proxy-Authorization header"),
        FunctionSetting<
            &Self::ConfigAccessors<&Self::GetProxyAuthScheme, &Self::SetProxyAuthScheme>>(
            "ProxyAuthScheme", "0", kProxyAuthSchemes),
        FunctionSetting<&Self::ConfigAccessors<&Self::GetProxyPassword, &Self::SetProxyPassword>>(
            "ProxyPassword", "", "The password for the HTTP proxy"),
        FunctionSetting<&Self::ConfigAccessors<&Self::GetProxyPort, &Self::SetProxyPort>>(
            "ProxyPort", "80", "Its port"),
        FunctionSetting<&Self::ConfigAccessors<&Self::GetProxyServer, &Self::SetProxyServer>>(
            "ProxyServer", "", "Its host"),
        FunctionSetting<&Self::ConfigAccessors<&Self::GetProxyUser, &Self::SetProxyUser>>(
            "ProxyUser", "", "The user for it"),
        FieldSetting<kHttp, &Http::readContentLength>(
            "ReadContentLength", "False",
            "Only stored: no more than the announced length is ever read"),
        FunctionSetting<&Self::ConfigResetData>("ResetTransferredData", kAction,
                                                "Empties TransferredData"),
        FlagSetting<kHttp, &Http::reuseDigest>(
            "ReuseDigest", "0", "Keeps the Digest challenge for the next URL of the same server"),
        FunctionSetting<&Self::ConfigResult<&Self::sentHeaders_>>(
            "SentHeaders", kReadOnly,
            "The last head that was sent; in HTTP/1.x only with TransferredRequest"),
        FunctionSetting<&Self::ConfigSingleLineMode>("SingleLineMode", "1",
                                                     "Only stored; every reply clears it"),
        FunctionSetting<&Self::ConfigResult<kResponse, &HttpResponse::statusLine>>(
            "StatusLine", kReadOnly, "The last status line"),
        FunctionSetting<&Self::ConfigResult<kResponse, &HttpResponse::data>>(
            "TransferredData", kReadOnly, "The body of the last reply, unless a file took it"),
        FunctionSetting<&Self::ConfigDataLimit>("TransferredDataLimit", "0",
                                                "The same as MaxTransferredData"),
        FunctionSetting<&Self::ConfigResult<kResponse, &HttpResponse::headerText>>(
            "TransferredHeaders", kReadOnly, "The header lines of the last reply"),
        FunctionSetting<&Self::ConfigTranscript>(
            "TransferredRequest", "",
            "Set to \"on\", it keeps each request; it answers the last body"),
        FieldSetting<kHttp, &Http::useChunkedEncoding>("UseChunkedEncoding", "False",
                                                       "Sends bodies in chunks"),
        FlagSetting<kHttp, &Http::useIdns>(
            "UseIDNs", "0",
            "Requests name an international host in its ASCII form, as servers expect"),
        FlagSetting<kHttp, &Http::useInternalKerberos>(
            "UseInternalKerberos", "0", "Negotiate uses the library's own Kerberos client"),
        FieldSetting<kHttp, &Http::usePlatformClient>("UsePlatformHTTPClient", "False",
                                                      "Runs each request on a worker thread"),
        FunctionSetting<&Self::ConfigAccessors<&Self::GetUserAgent, &Self::SetUserAgent>>(
            "UserAgent", "Quorvel HTTP Component", "The User-Agent header"),
        FieldSetting<kHttp, &Http::useWinInet>("UseWinInet", "False",
                                               "The same as UsePlatformHTTPClient"),
        FieldSetting<kHttp, &Http::useWinInetCookies>("UseWinInetCookies", "True",
                                                      "The worker keeps cookies of its own"),
    };
    static const SettingTable kTable{"HTTP clients", kRows, &TransferClient::GetSettingTable()};
    return kTable;
}

int HttpClient::ConfigDataLimit(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.AssignInt64(static_cast<std::int32_t>(choices_.options.maxTransferredData));
    }
    choices_.options.maxTransferredData = request.GetInt();
    return 0;
}

int HttpClient::ConfigKerberosToken(const ConfigSetting& request, ByteString& /*reply*/) {
    if (request.isQuery) {
        return 0;
    }
    SetAuthScheme(static_cast<int>(AuthScheme::Proprietary));
    SecretString value;
    RETURN_IF_ERROR(JoinParts({"Negotiate ", request.value.View()}, value));
    return SetAuthorization(value.View());
}

int HttpClient::ConfigKeytab(const ConfigSetting& request, ByteString& reply) {
    const int code = kerberos_.Config(request, reply);
    return code == 0 ? 0 : ReportFailure(code, kerberos_.LastErrorText());
}

int HttpClient::ConfigLocalFile(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.AssignStr(choices_.request.localFile.GetAnsi(GetCodePage()))
                           : SetLocalFile(request.value.Data());
}

int HttpClient::ConfigResetData(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery) {
        return ConfigFrom(TransferClient::GetSettingTable(), request, reply);
    }
    response_.data.Clear();
    return 0;
}

int HttpClient::ConfigSingleLineMode(const ConfigSetting& request, ByteString& reply) {
    bool on = PausesAfterReply();
    RETURN_IF_ERROR(ConfigFlag(on, request, reply));
    SetPauseAfterReply(on);
    return 0;
}

int HttpClient::ConfigTranscript(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.AssignString(sentBody_);
    }
    choices_.options.keepsTranscript = request.value.EqualsNoCase("on");
    return 0;
}
