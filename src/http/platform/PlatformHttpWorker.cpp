#include "http/platform/PlatformHttpWorker.h"

#include <algorithm>
#include <system_error>

#include "http/platform/PlatformHttpErrors.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kInvalidScheme{kHttpInvalidScheme, "Specified URLScheme is invalid."};
constexpr Failure kNoKeytab{kHttpProtocolError,
                            "UsePlatformHTTPClient cannot log in with KerberosKeytabFile."};
constexpr char kCannotWrite[] = "Error writing to LocalFile";

// With a NUL behind each line, and one behind the last.
constexpr std::size_t kMostHeadBytes = 3999;
constexpr std::size_t kReportSize = 2000;
constexpr std::size_t kLongestProxyAccount = 99;

}  // namespace

PlatformHttpWorker::~PlatformHttpWorker() {
    if (thread_.joinable()) {
        link_.Stop();
        thread_.join();
    }
    link_.callersBell.Disconnect();
    output_.Close();  // still open only after a failure
}

int PlatformHttpWorker::RunRequest() {
    const HttpUrl& url = client_.order_.url;
    if (!url.IsHttp() && !url.IsHttps()) {
        return client_.Fail(kInvalidScheme);
    }
    if (url.host.empty()) {
        return client_.Fail(kHttpNoServer);
    }
    RETURN_IF_ERROR(CopySettings());
    if (!link_.callersBell.Connect(client_.GetMailbox(), client_.Inbox(), kMessage)) {
        return SetWinInetErrorText(kPlatformInternalError);
    }
    try {
        thread_ = std::thread(&PlatformHttpWorker::ThreadMain, this);
    } catch (const std::system_error&) {
        return SetWinInetErrorText(kPlatformInternalError);
    }
    RETURN_IF_ERROR(WaitForWorker());
    if (job_.result != 0) {
        return job_.errorText.empty() ? SetWinInetErrorText(job_.result)
                                      : client_.Fail(job_.result, job_.errorText);
    }
    return FinishReply();
}

int PlatformHttpWorker::CopySettings() {
    if (client_.kerberos_.HasKeytab()) {
        return client_.Fail(kNoKeytab);
    }
    HttpOrder& order = job_.order = client_.order_;
    job_.action = client_.action_->kind;
    job_.bodyLength = client_.body_.Length();
    order.postData.reset();
    order.request.attachedFile = order.request.localFile = {};
    order.request.outputStream = nullptr;
    job_.tls = client_.ChosenTls();
    CertStore& certificates = client_.ChosenCertificates();
    // A failure goes with it: the worker's connection tells it if the server asks for one.
    if ((certificates.SelectNamed() != 0 || certificates.GetPlatformCertificate() != nullptr) &&
        (job_.certificate = certificates.Clone()) == nullptr) {
        return client_.Fail(kOutOfMemory);
    }
    const std::string_view lines = order.request.otherHeaders;
    job_.usesCookies = order.options.useWinInetCookies && !lines.starts_with("Cookie:") &&
                       lines.find("\nCookie:") == lines.npos;
    const bool knowsServer = order.url.HasServerOf(client_.platformCookiesUrl_);
    order.cookies = job_.usesCookies && knowsServer ? client_.platformCookies_ : CookieTable();
    RETURN_IF_ERROR(TakeProxyAccount());
    return CopySocketSettings();
}

// "*user*password" as the proxy's name asks for the user's own proxy, with that account.
int PlatformHttpWorker::TakeProxyAccount() {
    HttpOrder& order = job_.order;
    if (!order.proxyServer.starts_with('*')) {
        return 0;
    }
    const std::string text = std::exchange(order.proxyServer, {});
    std::string_view password = std::string_view(text).substr(1, kLongestProxyAccount);
    const std::string_view user = TakeUntil(password, '*');
    HttpAccount& account = order.proxyAccount;
    if (account.user.empty()) {
        account.user = user;
    }
    RETURN_IF_ERROR(account.password.IsEmpty() ? account.password.Replace(password) : 0);
    order.usesSystemProxy = true;
    order.TakeSystemProxy();
    return account.Refresh();
}

int PlatformHttpWorker::CopySocketSettings() {
    job_.firewall = client_.ChosenFirewall();
    job_.proxyExceptions = client_.ChosenProxyExceptions();
    if (!client_.LocalBinding(client_.GetFamily()).IsUnspecified()) {
        job_.localHost = client_.GetLocalHost();
    }
    job_.codePage = client_.GetCodePage();
    const SocketSettings::Values& settings = client_.Settings();
    job_.usesSystemSspi = settings.useSystemSspi;
    job_.extendedProtection = settings.extendedProtection;
    job_.ipv6Mode = settings.ipv6Mode;
    return job_.kerberosSpn.Assign(settings.kerberosSpn.View());
}

void PlatformHttpWorker::ThreadMain() {
    try {
        WorkerClient(job_, link_, *this).RunRequest();
    } catch (const std::bad_alloc&) {
        job_.result = kPlatformInternalError;
    }
    link_.SayEnded();
}

int PlatformHttpWorker::WaitForWorker() {
    if (client_.FailWithLastError(client_.WaitUntil([&] { return link_.HasEnded(); })) != 0) {
        CloseHandles();
    }
    thread_.join();
    if (job_.usesCookies) {
        client_.platformCookies_ = std::move(job_.order.cookies);
        client_.platformCookiesUrl_ = job_.order.url;
    }
    return Check();
}

void PlatformHttpWorker::HandleMessage() {
    link_.RunTask();
    client_.NoteTransfer();
}

int PlatformHttpWorker::FinishReply() {
    if (const int code = output_.Close(); code != 0) {
        return client_.Fail(code, output_.DescribeFailure(kCannotWrite));
    }
    client_.FireEndTransfer(kHttpDownload);
    RETURN_IF_ERROR(Check());
    client_.FireDisconnected(0, "OK");
    RETURN_IF_ERROR(Check());
    std::string_view status = client_.response_.statusLine;
    TakeUntil(status, ' ');
    return client_.response_.IsSuccess() ? 0 : client_.Fail(kHttpProtocolError, status);
}

// After every event: whether the action may go on.
int PlatformHttpWorker::Check() {
    RETURN_IF_ERROR(client_.CheckOperation());
    return link_.IsStopped() ? SetWinInetErrorText(kPlatformCancelled) : 0;
}

int PlatformHttpWorker::SetWinInetErrorText(int code) {
    return client_.Fail(code, DescribePlatformHttpError(code));
}

// --- For the worker ---

int PlatformHttpWorker::OnStatus(const char* text) {
    client_.FireSSLStatus(text);
    return Check();
}

int PlatformHttpWorker::OnHead(const HttpResponse& response) {
    client_.FireConnected(0, "OK");
    RETURN_IF_ERROR(Check());
    client_.FireStartTransfer(kHttpUpload);
    RETURN_IF_ERROR(Check());
    const auto lineCount = static_cast<std::size_t>(std::ranges::count(response.headerText, '\n'));
    if (response.statusLine.size() + response.headerText.size() - lineCount + 2 > kMostHeadBytes) {
        return SetWinInetErrorText(kPlatformHeadersTooLong);
    }
    client_.FireEndTransfer(kHttpUpload);
    RETURN_IF_ERROR(Check());
    HttpResponse& own = client_.response_;
    own.statusLine = response.statusLine;
    own.version = response.version;
    own.statusCode = response.statusCode;
    own.reason = response.reason;
    own.contentLength = response.contentLength;
    RETURN_IF_ERROR(TakeHeaders(response.headerText));
    client_.FireStartTransfer(kHttpDownload);
    return Check();
}

int PlatformHttpWorker::TakeHeaders(std::string_view lines) {
    while (!lines.empty()) {
        const std::string_view line = TakeLine(lines);
        if (line.starts_with(':')) {
            continue;  // the status of HTTP/2
        }
        client_.response_.headerText.append(line).append("\r\n");
        const HeaderLine header = SplitHttpHeader(line);
        RETURN_IF_ERROR(client_.ProcessResponseHeader(header.name, header.value));
        RETURN_IF_ERROR(Check());
    }
    return 0;
}

int PlatformHttpWorker::OnBody(std::string_view bytes) {
    RETURN_IF_ERROR(Write(bytes));
    HttpResponse& response = client_.response_;
    while (!bytes.empty()) {
        const std::string_view piece = bytes.substr(0, kReportSize);
        bytes.remove_prefix(piece.size());
        if (const int code = response.KeepData(piece, client_.order_.options.maxTransferredData);
            code != 0) {
            client_.FireError(code, kHttpCannotKeepData);
            // With an output that has it all, the copy in memory is a courtesy.
            RETURN_IF_ERROR(output_.IsOpen() ? 0 : client_.Fail(code, kHttpCannotKeepData));
        }
        response.bytesReceived += std::ssize(piece);
        client_.FireTransfer(kHttpDownload, response.bytesReceived, response.PercentDone(), piece);
        RETURN_IF_ERROR(Check());
    }
    return 0;
}

int PlatformHttpWorker::Write(std::string_view bytes) {
    HttpRequest& request = client_.order_.request;
    if (!output_.IsOpen() && request.outputStream != nullptr) {
        client_.OpenOutputStream(output_);
    } else if (!output_.IsOpen() && request.localFile.Length() > 0 &&
               output_.OpenFile(request.localFile, client_.order_.options.append,
                                client_.order_.options.createLocalFileAttributes) != 0) {
        return client_.Fail(kHttpCannotOpenLocalFile.code,
                            output_.DescribeFailure(kHttpCannotOpenLocalFile.text));
    }
    const int code = output_.IsOpen() ? output_.Write(bytes) : 0;
    return code == 0 ? 0 : client_.Fail(code, output_.DescribeFailure(kCannotWrite));
}

int PlatformHttpWorker::ReadBody(std::span<char> buffer, std::size_t& count) {
    if (const int code = unreadBody_.empty() ? client_.body_.Next(unreadBody_) : 0; code != 0) {
        return client_.Fail(code, RequestBody::Describe(code));
    }
    count = unreadBody_.copy(buffer.data(), buffer.size());
    unreadBody_.remove_prefix(count);
    return Check();
}

int PlatformHttpWorker::RewindBody() {
    unreadBody_ = {};
    const int code = client_.body_.Rewind();
    return code == 0 ? 0 : client_.Fail(code, RequestBody::Describe(code));
}
