// Resets, the log, the events, and what the socket has to tell.
#include "http/HttpClient.h"

#include <algorithm>
#include <cmath>

#include "http/HttpExchange.h"
#include "http/platform/PlatformHttpWorker.h"

namespace {

constexpr char kDefaultAgent[] = "Quorvel HTTP Component";
constexpr int kDefaultTimeoutSeconds = 60;
constexpr int kDefaultRedirects = 20;
constexpr int kMaxLineLength = 4000;

}  // namespace

HttpClient::HttpClient() {
    ApplyDefaults();
}

HttpClient::~HttpClient() = default;

bool HttpClient::ResetDefaults() {
    InterruptAction();
    if (usesSystemProxy_) {
        UseSystemProxy(false);
    }
    if (ownsTunnel_) {
        SetProxySSLMode(static_cast<int>(ProxySslMode::Automatic));
    }
    std::unique_ptr<FirewallSettings> firewall = ReplaceFirewall(nullptr);
    ProtocolClient::Init();
    ReplaceFirewall(std::move(firewall));
    ApplyDefaults();
    return true;
}

void HttpClient::ApplyDefaults() {
    SetAuthScheme(static_cast<int>(AuthScheme::Basic));
    SetProxyAuthScheme(static_cast<int>(AuthScheme::Basic));
    server_.digest.Reset();
    proxy_.digest.Reset();
    sendsKerberosToken_ = false;
    options_ = {};
    userAgent_ = kDefaultAgent;
    httpVersion_ = "1.1";
    proxyPort_ = HttpUrl().DefaultPort();
    proxySslMode_ = ProxySslMode::Automatic;
    ipv6ModeOfHost_.reset();
    SetMaxRedirectAttempts(kDefaultRedirects);
    request_.postStream = request_.outputStream = nullptr;
    response_.bytesReceived = 0;
    SetTimeout(kDefaultTimeoutSeconds, true);
    (void)SetMaxLineLength(kMaxLineLength);  // only an open socket refuses
    SetWholeBlocks(true);
    kerberos_.SetOwner(*this);
    SetLogLevel(1);
}

void HttpClient::ResetRequest() {
    urlText_.Wipe();
    url_ = {};
    lastLocation_.clear();
    postData_.reset();
    HttpRequest fresh;
    fresh.range = std::move(request_.range);
    fresh.cookiesOnce = std::move(request_.cookiesOnce);
    request_ = std::move(fresh);
    options_.reuseDigest = options_.getOn302Redirect = false;
    for (HttpLogin* login : {&server_, &proxy_}) {
        login->ClearAccount();
        login->DropAuthorization();
        login->digest.Clear();
        login->challenge.clear();
    }
    response_ = {};
    cookies_.Clear();
    platformCookies_.Clear();
}

int HttpClient::SetPostData(std::string_view bytes) {
    ByteString copy;
    RETURN_IF_ERROR(copy.Assign(bytes));
    TakePostData(std::move(copy));
    return 0;
}

void HttpClient::TakePostData(ByteString&& bytes) {
    postData_ = std::make_shared<const ByteString>(std::move(bytes));
}

int HttpClient::SetLocalFile(const char* name) {
    RETURN_IF_ERROR(request_.localFile.SetAnsi(name));
    if (!IsEmptyStr(name)) {
        request_.outputStream = nullptr;
    }
    return 0;
}

// --- The log ---

void HttpClient::SetLogLevel(int level) {
    logLevel_ = level;
    kerberos_.SetLogKerberosPackets(level >= 2);
}

void HttpClient::Log(int level, TextPieces parts, const char* type) {
    if (ByteString text; Logs(level) && text.AppendAll(parts) == 0) {
        OnLog(level, text.Data(), type);
    }
}

void HttpClient::OnLog(int level, const char* message, const char* type) {
    if (Logs(level)) {
        FireLog(level, message, type);
    }
}

int HttpClient::SendRaw(std::string_view bytes, std::string_view masked) {
    if (Logs(1)) {
        Log(1, {PrintableCopy(masked)}, "FirewallRequest");
    }
    return TransferClient::SendRaw(bytes, masked);
}

void HttpClient::OnFirewallResponse(std::string_view bytes) {
    if (Logs(1)) {
        Log(1, {PrintableCopy(bytes)}, "FirewallResponse");
    }
}

void HttpClient::Observe(HttpStep step) {
    if (observer_ != nullptr) {
        observer_->OnStep(step);
    }
}

// --- The socket ---

void HttpClient::OnConnected(int code) {
    TransferClient::OnConnected(code);
    if (!IsBusy() || action_->pending != Pending::Connection) {
        return;
    }
    if (code == 0) {
        ResumeAction();
    } else {
        const int result = EndOperation(Fail(code, DescribeResult(code)));
        OnActionEnded(result);  // the Connected event has told the host
    }
}

void HttpClient::CloseSocket(platform::CloseMode mode) {
    const TlsChannel* tls = GetTlsChannel();
    const bool hasEnded =
        GetSocket().HasEnded() || (tls != nullptr && tls->HasPeerSentCloseNotify());
    closedByPeer_ = hasEnded && !HasUnreadInput();
    TransferClient::CloseSocket(mode);
    http2_.reset();
    connectionHasLogin_ = false;
    if (IsBusy() && action_->pending != Pending::Nothing) {
        PostToSelf();  // the close has dropped any earlier one
    }
}

void HttpClient::OnDisconnected(int code) {
    if (exchange_ != nullptr) {
        exchange_->OnClosed(code, closedByPeer_);
    }
    TransferClient::OnDisconnected(code);
    ResumeWhenAnswered();
}

// A failure to send shows in the close that follows it.
void HttpClient::OnSend() {
    SendHttp2Output();
}

int HttpClient::FireDataIn(std::string_view bytes, bool /*endOfLine*/) {
    if (exchange_ != nullptr) {
        exchange_->Receive(bytes);
        ResumeWhenAnswered();
    } else if (!TakeIdleBytes(bytes)) {
        Abort(0);  // nobody has asked, and it would spoil the next reply
    }
    SendHttp2Output();
    return 0;
}

void HttpClient::HandleMessage(const platform::Message& message) {
    if (message.event != platform::Event::Own) {
        TransferClient::HandleMessage(message);
    } else if (message.value == PlatformHttpWorker::kMessage) {
        worker_->HandleMessage();
    } else {
        ResumeAction();
    }
}

// --- Events ---

int HttpClient::ProcessResponseHeader(std::string_view name, std::string_view value) {
    if (response_.headers.AddLine(name, value) != 0) {
        return Fail(kOutOfMemory);
    }
    NotifyHeader(std::string(name).c_str(), std::string(value).c_str());
    RETURN_IF_ERROR(CheckOperation());
    if (EqualsNoCase(name, "Content-Type")) {
        response_.contentType = value;
    } else if (EqualsNoCase(name, "Set-Cookie")) {
        ParseSetCookie(value);
    }
    return CheckOperation();
}

void HttpClient::ParseSetCookie(std::string_view value) {
    Cookie cookie = Cookie::Parse(value);
    FireSetCookie(cookie);
    // One that cannot be sent back would make every later request fail.
    if (IsSafeHeaderValue(cookie.name) && IsSafeHeaderValue(cookie.value)) {
        cookies_.Add(std::move(cookie));
    }
}

int HttpClient::OnTransferProgress(std::int64_t bytesSent, int code) {
    FireTransferProgress(kHttpUpload, bytesSent, -1, {});
    return code;
}

int HttpClient::FireTransferProgress(int direction, std::int64_t count, int percent,
                                     std::string_view text) {
    if (direction == kHttpUpload && percent == -1) {
        const auto total = static_cast<double>(std::max(body_.Length(), count));
        const double rounded = std::nearbyint(static_cast<double>(count) / (total / 100 + 1));
        percent = std::min(static_cast<int>(rounded), 99);
    }
    return FireTransfer(direction, count, percent, text);
}

// Hosts may read the text up to a NUL, which the receive buffer lacks.
int HttpClient::FireTransfer(int direction, std::int64_t count, int percent,
                             std::string_view text) {
    if (Sink() == nullptr) {
        return 0;
    }
    const std::string terminated(text);
    return RaiseEvent(kHttpTransferEvent, direction, count, percent, std::string_view(terminated));
}

int HttpClient::FireHeader(const char* field, const char* value) {
    return RaiseEvent(kHttpHeaderEvent, field, value);
}

int HttpClient::FireSetCookie(const Cookie& cookie) {
    return RaiseEvent(kHttpSetCookieEvent, cookie.name.c_str(), cookie.value.c_str(),
                      cookie.expires.c_str(), cookie.domain.c_str(), cookie.path.c_str(),
                      cookie.secure);
}

int HttpClient::FireRedirect(const char* location, bool& accept) {
    return RaiseEvent(kHttpRedirectEvent, location, &accept);
}

int HttpClient::FireStatus(const char* version, int code, const char* description) {
    return RaiseEvent(kHttpStatusEvent, version, code, description);
}

int HttpClient::FireStartTransfer(int direction) {
    return RaiseEvent(kHttpStartTransferEvent, direction);
}

int HttpClient::FireEndTransfer(int direction) {
    return RaiseEvent(kHttpEndTransferEvent, direction);
}

int HttpClient::FireLog(int level, const char* message, const char* type) {
    return RaiseEvent(kLogEvent, level, message, type);
}
