// The choice between the versions, and what an HTTP/2 connection needs between two requests.
#include "http/Http1Exchange.h"
#include "http/http2/Http2Exchange.h"
#include "net/TlsState.h"

namespace {

constexpr Failure kFallbackForbidden{
    161, "Server does not support HTTP/2 and AllowHTTPFallback is False."};
constexpr Failure kPlainHttp2{161, "Plaintext URLs are not supported over HTTP/2."};

}  // namespace

int HttpClient::CreateExchange() {
    if (negotiatedVersion_ == "2.0") {
        RETURN_IF_ERROR(NegotiateHttp2());
    }
    if (negotiatedVersion_ != "2.0") {
        exchange_ = std::make_unique<Http1Exchange>(*this, Method() == std::string_view("HEAD"));
        return 0;
    }
    if (http2_ == nullptr) {
        http2_ = std::make_shared<Http2Connection>(order_.http2WindowSize);
    }
    exchange_ = std::make_unique<Http2Exchange>(*this, http2_);
    return 0;
}

int HttpClient::NegotiateHttp2() {
    const TlsChannel* tls = GetTlsChannel();
    const std::string chosen(tls != nullptr ? tls->NegotiatedProtocol() : "");
    if (!chosen.empty()) {
        LogJoinedVerbose("Received ALPN: ", chosen);
    }
    if (!HasToken(chosen, "h2")) {
        if (!order_.options.allowFallback || !order_.url.IsHttps()) {
            CloseConnection();
            return ReportFailure(order_.options.allowFallback ? kPlainHttp2 : kFallbackForbidden);
        }
        FireSSLStatus("Server does not support ALPN protocol h2. Falling back to HTTP/1.1");
        negotiatedVersion_ = "1.1";
    }
    RETURN_IF_ERROR(CheckOperation());
    return IsConnected() ? 0 : ReportFailure(kHttpConnectionClosed);
}

// One attempt; OnSend comes back for the rest.
int HttpClient::SendHttp2Output(MaskedCopy masked) {
    const std::shared_ptr connection = http2_;
    if (connection == nullptr || connection->Output().empty()) {
        return 0;
    }
    const std::string_view output = connection->Output();
    std::size_t sent = 0;
    const int code = SendOnce({&output, 1}, sent, masked);
    connection->ConsumeOutput(sent);
    return code == kWouldBlock ? 0 : code;
}

bool HttpClient::TakeIdleBytes(std::string_view bytes) {
    return http2_ != nullptr && http2_->OnDataIn(bytes) == 0;
}

// After a 101 delivery is held: the connection speaks something else. Each request logs in anew,
// which Apache refuses on a connection that has finished a login with NTLM. Under TLS the host may
// have chosen another certificate since, or other rules for the server's.
bool HttpClient::CanReuseConnection() {
    return IsConnected() && GetAcceptData() && (!connectionHasLogin_ || IsLoggingIn()) &&
           !(HasBody() && IsSilent()) &&
           (GetTlsChannel() == nullptr ||
            GetTlsState().IsUnchanged(ChosenCertificates(), ChosenTls())) &&
           (http2_ == nullptr || http2_->IsReusable());
}
