// The engine: one action is a loop of requests, each followed by a login, a redirect or the end.
#include <utility>

#include "http/HttpExchange.h"
#include "http/platform/PlatformHttpWorker.h"
#include "runtime/io/FileHelpers.h"

namespace {

constexpr Failure kCannotOpenAttachedFile{302, "Can't open AttachedFile."};
constexpr Failure kWorkerCannotOpenFile{302, "Can't open attached file for reading."};
// What an asynchronous action waits for each step, once it has begun to send.
constexpr int kAsynchronousTimeoutSeconds = 10;

bool IsRequest(HttpAction action) {
    return action != HttpAction::Interrupt && action != HttpAction::Reset &&
           action < HttpAction::Count;
}

// Gives the socket a Timeout to wait with, and takes it back unless a handler has set another.
class LentTimeout {
public:
    explicit LentTimeout(SocketBase& socket)
        : socket_(socket),
          before_(socket.GetTimeout()),
          lent_(kAsynchronousTimeoutSeconds *
                (socket.Settings().timeoutInMilliseconds ? 1000 : 1)) {
        socket.SetTimeout(lent_, false);
        socket.StartTimeoutClock();
    }
    LentTimeout(const LentTimeout&) = delete;
    LentTimeout& operator=(const LentTimeout&) = delete;
    ~LentTimeout() {
        if (socket_.GetTimeout() == lent_) {
            socket_.SetTimeout(before_, true);
        }
    }

private:
    SocketBase& socket_;
    const int before_;
    const int lent_;
};

}  // namespace

int HttpClient::RunAt(std::string_view url, HttpAction action) {
    if (IsBusy()) {
        return ReportFailure(kHttpBusy);
    }
    RETURN_IF_ERROR(SetUrl(url));
    return DoAction(action);
}

int HttpClient::DoAction(HttpAction action) {
    if (action == HttpAction::Interrupt) {
        InterruptAction();
        return 0;
    }
    if (IsBusy()) {
        return ReportFailure(kHttpBusy);
    }
    if (!IsRequest(action)) {
        if (action == HttpAction::Reset) {
            ResetRequest();
        }
        return 0;
    }
    const int result = RunOperation(kHttpBusy, [&] { return RunAction(action); });
    if (!IsBusy()) {
        OnActionEnded(result);
    }
    return result;
}

void HttpClient::TakeOrder() {
    const HttpUrl before = std::move(order_.url);
    changesAccount_ = !order_.serverAccount.IsSameAs(choices_.serverAccount) ||
                      !order_.proxyAccount.IsSameAs(choices_.proxyAccount);
    order_ = choices_;
    choices_.request.cookiesOnce.clear();
    leavesOrigin_ = !order_.url.HasOriginOf(before);
    if (std::exchange(isUrlNew_, false)) {
        if (leavesOrigin_ || !order_.options.reuseDigest) {
            server_.digest.Reset();
        }
        proxy_.digest.Reset();
    }
    movedTo_.Wipe();
    lastLocation_.clear();
}

int HttpClient::RunAction(HttpAction kind, Then then) {
    action_ = Action{.kind = kind, .then = std::move(then)};
    const auto run = [this] {
        RETURN_IF_ERROR(CheckOperation());
        RETURN_IF_ERROR(BeginAction());
        if (UsesWorker()) {
            return RunOnWorker();
        }
        RETURN_IF_ERROR(RefreshLogins());
        return GetTimeout() < 0 ? StartAsynchronously() : RunRequests();
    };
    const int code = run();
    return code == 0 && WaitsInBackground() ? 0 : FinishAction(code);
}

int HttpClient::FinishAction(int code) {
    EndAction(code == 0 ? 0 : Fail(code, LastErrorText()));
    const Then then = std::move(action_->then);
    action_.reset();
    code = TakeFailure();
    return then ? then(code) : code;
}

void HttpClient::InterruptAction() {
    if (!IsBusy()) {
        return;
    }
    if (worker_ != nullptr) {
        return worker_->CloseHandles();
    }
    Fail(kInterrupted);
    if (WaitsInBackground() && (!exchange_ || !exchange_->IsReceiving())) {
        return FinishInBackground(kInterrupted.code);
    }
    Interrupt();
    if (action_) {
        Abort(0);
    }
}

const char* HttpClient::Method() const {
    static constexpr const char* kMethods[] = {"", "GET", "POST", "HEAD", "", "PUT", "DELETE"};
    static_assert(std::size(kMethods) == static_cast<std::size_t>(HttpAction::Count));
    return action_->asksForChallenge ? "HEAD" : kMethods[static_cast<std::size_t>(action_->kind)];
}

bool HttpClient::HasBody() const {
    return action_->kind == HttpAction::Post || action_->kind == HttpAction::Put;
}

int HttpClient::BeginAction() {
    response_ = {};
    hasFailedByStatus_ = hasNewLogin_ = false;
    redirectsLeft_ = order_.maxRedirects;
    server_.Take(order_.serverAccount);
    proxy_.Take(order_.proxyAccount);
    if (HasBody()) {
        action_->stream = order_.request.postStream;
        RETURN_IF_ERROR(OpenBody(body_));
    }
    return CheckHttpVersion(order_);
}

int HttpClient::OpenBody(RequestBody& body) {
    const int code =
        body.Open(order_.postData, order_.request.postStream, order_.request.attachedFile);
    if (code == kFileCannotOpen) {
        const Failure& failure = UsesWorker() ? kWorkerCannotOpenFile : kCannotOpenAttachedFile;
        return ReportFailure(
            failure.code, DescribeFileFailure(failure.text, order_.request.attachedFile.GetUtf8()));
    }
    return code == 0 ? 0 : ReportFailure(kHttpBadRequest);
}

void HttpClient::ReleaseBody() {
    body_.Close();
    HostStream* stream = std::exchange(action_->stream, nullptr);
    if (stream != nullptr && ClosesStreamAfterTransfer()) {
        ForgetStream(stream);
        stream->Close();
    }
}

// It is closed, or about to be.
void HttpClient::ForgetStream(HostStream* stream) {
    for (HttpRequest* request : {&choices_.request, &order_.request}) {
        for (HostStream** held : {&request->postStream, &request->outputStream}) {
            *held = *held == stream ? nullptr : *held;
        }
    }
}

void HttpClient::OpenOutputStream(ReplyOutput& output) {
    HostStream* const stream = order_.request.outputStream;
    output.OpenStream(stream, ClosesStreamAfterTransfer());
    if (ClosesStreamAfterTransfer()) {
        ForgetStream(stream);
    }
}

int HttpClient::RunRequests() {
    for (bool repeats = true; repeats;) {
        if (exchange_ == nullptr) {  // else an asynchronous action has sent it
            RETURN_IF_ERROR(PrepareRequest());
            RETURN_IF_ERROR(ConnectForRequest());
            RETURN_IF_ERROR(SendRequest());
        }
        RETURN_IF_ERROR(FinishRequest(repeats));
    }
    return 0;
}

// This path has no asynchronous mode.
int HttpClient::RunOnWorker() {
    if (Logs(2)) {
        LogJoinedVerbose("URL: ", MaskUrlPassword(order_.urlText.View()));
    }
    RETURN_IF_ERROR(CheckOperation());
    std::optional<LentTimeout> timeout;
    if (GetTimeout() < 0) {
        timeout.emplace(*this);
    }
    worker_ = std::make_unique<PlatformHttpWorker>(*this);
    return worker_->RunRequest();
}

int HttpClient::StartAsynchronously() {
    RETURN_IF_ERROR(PrepareRequest());
    if (!IsConnected()) {
        RETURN_IF_ERROR(Connect(true));
        SetAcceptData(false);
        RETURN_IF_ERROR(CheckOperation());
        action_->pending = Pending::Connection;
        return 0;
    }
    const LentTimeout timeout(*this);
    RETURN_IF_ERROR(SendRequest());
    action_->pending = Pending::Response;
    ResumeWhenAnswered();
    return 0;
}

// The rest of the action waits, which it cannot do inside the receive loop.
void HttpClient::ResumeWhenAnswered() {
    if (IsBusy() && action_->pending == Pending::Response && exchange_->IsOver()) {
        PostToSelf();
    }
}

void HttpClient::ResumeAction() {
    const bool isConnecting = IsSocketOpen() && !IsConnected();
    if (!IsBusy() || !WaitsInBackground() || isConnecting ||
        (exchange_ != nullptr && (!exchange_->IsOver() || exchange_->IsReceiving()))) {
        return;
    }
    const bool wasSent = std::exchange(action_->pending, Pending::Nothing) == Pending::Response;
    const int result = ContinueOperation([&] {
        const auto run = [&] {
            const LentTimeout timeout(*this);
            RETURN_IF_ERROR(wasSent ? 0 : SendRequest());
            return RunRequests();
        };
        return FinishAction(run());
    });
    if (IsBusy()) {
        return;  // with the next action
    }
    const std::string text = LastErrorText();
    OnActionEnded(result);
    if (result != 0) {
        FireError(result, text.c_str());
    }
}

// The host knows of the failure.
void HttpClient::FinishInBackground(int code) {
    const int result = ContinueOperation([&] { return FinishAction(code); });
    if (!IsBusy()) {
        OnActionEnded(result);
    }
}

void HttpClient::EndAction(int code) {
    action_->pending = Pending::Nothing;
    worker_.reset();
    if (exchange_ != nullptr) {
        exchange_->Finish();
    }
    // It is in the middle of a message, or of its handshake.
    if (code != 0 && (exchange_ != nullptr || !IsConnected())) {
        Abort(0);
    }
    exchange_.reset();
    ReleaseBody();
    if (GetTimeout() >= 0) {
        DrainEvents();
    }
    (void)CheckOperation();
}

// The memory may have run out in the middle of an action.
void HttpClient::OnOperationEnding(int code) {
    if (action_) {
        EndAction(code);
        action_.reset();
    }
}

int HttpClient::SendRequest() {
    RETURN_IF_ERROR(CheckOperation());
    if (!IsConnected()) {  // a handler may have closed it
        Abort(0);
        return Fail(kHttpConnectionClosed);
    }
    RETURN_IF_ERROR(std::exchange(hasNewLogin_, false) ? UpdateAuthorization(true) : 0);
    if (const int code = body_.Rewind(); code != 0) {
        return Fail(code, RequestBody::Describe(code));
    }
    action_->asksForChallenge = HasBody() && !action_->hasNoChallenge && IsHandshakeUnfinished();
    const bool answersProxy = proxy_.UsesTokens() && !proxy_.challenge.empty();
    for (HttpLogin* login : {&server_, &proxy_}) {
        connectionHasLogin_ |= login->UsesTokens() && !login->challenge.empty();
        login->challenge.clear();
        login->isStale |= login->UsesTokens();
    }
    RETURN_IF_ERROR(CreateExchange());
    RETURN_IF_ERROR(exchange_->Send());
    if (answersProxy) {
        // The connection is logged in, and Apache refuses a repetition.
        proxy_.authorization.Wipe();
    }
    LogJoinedVerbose("Request Sent");
    return 0;
}

int HttpClient::FinishRequest(bool& repeats) {
    RETURN_IF_ERROR(exchange_->WaitForResponse());
    if (exchange_->IsUnheard()) {
        LogJoinedInfo("The server has not replied. Trying again on a new connection.");
        action_->hasNoChallenge |= action_->asksForChallenge;
        exchange_.reset();
        return RefreshLogins();
    }
    action_->hasSentBody = exchange_->IsSent();
    isKeptByWord_ = exchange_->OffersKeepAlive();
    const bool isReusable = exchange_->Finish();
    exchange_.reset();
    if (!isReusable || !order_.options.keepAlive) {
        if (order_.options.keepAlive && HasToken(response_.FindValue("Connection"), "close")) {
            LogJoinedInfo(
                "Received header 'Connection: close', waiting for the connection to close.");
        }
        CloseConnection();
    }
    keptConnection_ = ConnectionSerial();
    LogJoinedVerbose("Transfer Complete");
    Log(1, {"Response: ", response_.statusLine, ", ", std::to_string(response_.bytesReceived),
            " Bytes Transferred"});
    RETURN_IF_ERROR(CheckOperation());

    const Sequel sequel = ChooseSequel();
    repeats = sequel != Sequel::None;
    switch (sequel) {
        case Sequel::Body:
            action_->hasNoChallenge = true;
            return 0;
        case Sequel::ServerLogin:
            server_.hasRetried = true;
            return UpdateAuthorization(true);
        case Sequel::ProxyLogin:
            proxy_.hasRetried = true;
            return UpdateProxyAuthorization(true);
        case Sequel::Redirect:
            return FollowRedirect();
        case Sequel::None:
            break;
    }
    // Nobody else speaks another protocol then.
    const bool switches =
        response_.statusCode == 101 && HasHeader(order_.request.otherHeaders, "Upgrade");
    return response_.IsSuccess() || switches ? 0 : ReportStatus();
}

bool HttpClient::BecomesGet() const {
    const int status = response_.statusCode;
    return action_->kind == HttpAction::Post &&
           (status == 303 || (status == 302 && order_.options.getOn302Redirect));
}

HttpClient::Sequel HttpClient::ChooseSequel() const {
    const int status = response_.statusCode;
    if (status == 401 && server_.CanRetry()) {
        return Sequel::ServerLogin;
    }
    if (status == 407 && proxy_.CanRetry()) {
        return Sequel::ProxyLogin;
    }
    if (action_->asksForChallenge) {
        return status == 407 ? Sequel::None : Sequel::Body;
    }
    const RedirectMode mode = order_.options.followRedirects;
    const bool isPlainAction =
        action_->kind != HttpAction::Put && action_->kind != HttpAction::Delete;
    const bool follows =
        mode == RedirectMode::Always || (mode != RedirectMode::Never && isPlainAction);
    const bool moves = status >= 300 && status <= 399 && status != 304 && status != 305;
    return follows && moves ? Sequel::Redirect : Sequel::None;
}

int HttpClient::ReportStatus() {
    hasFailedByStatus_ = true;
    const bool ofProxy = response_.statusCode == 407;
    return ReportFailure(ofProxy && proxy_.hasRetried ? kHttpProxyLoginFailed : kHttpProtocolError,
                         {ofProxy ? "Proxy error: " : "", "HTTP protocol error. ",
                          std::to_string(response_.statusCode), " ", response_.reason,
                          response_.reason.ends_with('.') ? "" : ".",
                          response_.statusCode == 401 && LacksTicket() ? kLacksTicket : ""});
}
