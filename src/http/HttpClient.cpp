// Resets, the log, the events, and what the socket has to tell.
#include "http/HttpClient.h"

#include <algorithm>
#include <cmath>

#include "http/HttpExchange.h"
#include "http/http2/Http2Connection.h"
#include "http/platform/PlatformHttpWorker.h"

namespace {

constexpr char kDefaultAgent[] = "Quorvel HTTP Component";
constexpr int kDefaultTimeoutSeconds = 60;
constexpr int kDefaultRedirects = 20;
constexpr int kMaxLineLength = 4000;
// The record of our close_notify, in TLS 1.2 with AES-CBC and SHA-384. It may follow a request that
// the server has, and who has closed confirms it no more.
constexpr std::size_t kLongestTlsFarewell = 85;

}  // namespace

HttpClient::HttpClient() {
    ApplyDefaults();
}

HttpClient::~HttpClient() = default;

bool HttpClient::ResetDefaults() {
    InterruptAction();
    UseSystemProxy(false);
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
    choices_.options = {};
    choices_.userAgent = kDefaultAgent;
    choices_.version = "1.1";
    choices_.proxyPort = HttpUrl().DefaultPort();
    choices_.proxySslMode = ProxySslMode::Automatic;
    choices_.maxRedirects = kDefaultRedirects;
    choices_.request.postStream = choices_.request.outputStream = nullptr;
    ipv6ModeOfHost_.reset();
    response_.bytesReceived = 0;
    SetTimeout(kDefaultTimeoutSeconds, true);
    (void)SetMaxLineLength(kMaxLineLength);  // only an open socket refuses
    SetWholeBlocks(true);
    kerberos_.SetOwner(*this);
    SetLogLevel(1);
}

void HttpClient::ResetRequest() {
    choices_.urlText.Wipe();
    choices_.url = {};
    movedTo_.Wipe();
    choices_.postData.reset();
    HttpRequest fresh;
    fresh.range = std::move(choices_.request.range);
    fresh.cookiesOnce = std::move(choices_.request.cookiesOnce);
    choices_.request = std::move(fresh);
    choices_.options.reuseDigest = choices_.options.getOn302Redirect = false;
    for (HttpAccount* account : {&choices_.serverAccount, &choices_.proxyAccount}) {
        account->ClearAccount();
        account->DropAuthorization();
    }
    server_.digest.Clear();
    proxy_.digest.Clear();
    response_ = {};
    negotiatedVersion_.clear();
    sentHeaders_.Wipe();
    sentBody_.Clear();
    choices_.cookies.Clear();
    platformCookies_.Clear();
}

int HttpClient::SetPostData(std::string_view bytes) {
    ByteString copy;
    RETURN_IF_ERROR(copy.Assign(bytes));
    TakePostData(std::move(copy));
    return 0;
}

void HttpClient::TakePostData(ByteString&& bytes) {
    choices_.postData = std::make_shared<const ByteString>(std::move(bytes));
}

int HttpClient::SetLocalFile(const char* name) {
    RETURN_IF_ERROR(choices_.request.localFile.SetAnsi(name));
    if (!IsEmptyStr(name)) {
        choices_.request.outputStream = nullptr;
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
        Log(1, {PrintableCopy(MaskHeaderLines(bytes))}, "FirewallResponse");
    }
}

// What we send comes masked.
void HttpClient::RecordData(Direction direction, std::string_view bytes) {
    if (direction == Direction::Sent || !IsRecording()) {
        return TransferClient::RecordData(direction, bytes);
    }
    if (std::exchange(maskedConnection_, ConnectionSerial()) != ConnectionSerial()) {
        transcriptMask_ = {};
    }
    const TlsChannel* tls = GetTlsChannel();
    const bool isHttp2 = tls != nullptr && tls->NegotiatedProtocol() == "h2";
    TransferClient::RecordData(direction, transcriptMask_.Mask(bytes, isHttp2));
}

void HttpClient::Observe(HttpStep step) {
    if (observer_ != nullptr) {
        observer_->OnStep(step);
    }
}

// --- The socket ---

void HttpClient::OnConnected(int code) {
    TransferClient::OnConnected(code);
    if (!IsBusy() || !action_ || action_->pending != Pending::Connection) {
        return;
    }
    if (code == 0) {
        ResumeAction();
    } else {
        FinishInBackground(Fail(code, DescribeResult(code)));
    }
}

void HttpClient::CloseSocket(platform::CloseMode mode) {
    const TlsChannel* tls = GetTlsChannel();
    const bool hasEnded =
        GetSocket().HasEnded() || (tls != nullptr && tls->HasPeerSentCloseNotify());
    closedByPeer_ = hasEnded && !HasUnreadInput();
    const std::size_t farewell = tls != nullptr ? kLongestTlsFarewell : 0;
    const std::size_t queued = UnsentBytes() + (http2_ != nullptr ? http2_->Output().size() : 0);
    isOutputConfirmed_ = GetSocket().UnconfirmedBytes() + queued <= farewell;
    TransferClient::CloseSocket(mode);
    http2_.reset();
    connectionHasLogin_ = false;
    if (WaitsInBackground()) {
        PostToSelf();  // the close has dropped any earlier one
    }
}

void HttpClient::OnDisconnected(int code) {
    if (exchange_ != nullptr) {
        exchange_->OnClosed(code, closedByPeer_, isOutputConfirmed_);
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
        heardAt_ = platform::Ticks();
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
        const bool isOfHost = order_.url.HasServerOf(choices_.url);
        if (isOfHost || choices_.options.dontClearCookiesOnUrlChange) {
            choices_.cookies.Add(cookie);
        }
        order_.cookies.Add(std::move(cookie));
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
