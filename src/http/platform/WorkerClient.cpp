#include "http/platform/WorkerClient.h"

#include <cstdio>

#include "http/platform/PlatformHttpErrors.h"
#include "pki/x509/PeerCertificate.h"

namespace {

constexpr std::intptr_t kStopMessage = 1;
constexpr int kFirstTlsError = 270, kLastTlsError = 286;

// In the order of HttpStep.
constexpr const char* kStepTexts[] = {
    "Looking up the IP address",
    "Successfully found the IP address",
    "Connecting to the socket address",
    "Successfully connected to",
    "Sending the information request to the server.",
    "Successfully sent the information request to the server.",
    "Waiting for the server to respond to the request.",
    "Successfully received a response from the server.",
    "Closing the connection to the server.",
    "Successfully closed the connection to the server.",
    "An HTTP request is about to automatically redirect the request to",
    "Received an intermediate (100 level) status code message from the server.",
};
static_assert(std::size(kStepTexts) == static_cast<std::size_t>(HttpStep::Count));

// On this path more bits of "SSLSecurityFlags" waive each check. Those for revocation lift the
// check of the name too: hosts are used to that.
constexpr struct {
    std::uint32_t bits, waives;
} kWaivers[] = {
    {0x00000007, SecurityFlag::kIgnoreTime},
    {0x0000C410, SecurityFlag::kIgnoreUntrustedRoot},
    {0x00000020, SecurityFlag::kIgnoreUse},
    {0x80000F00, SecurityFlag::kIgnoreName},
};

std::uint32_t TranslateSecurityFlags(std::uint32_t flags) {
    std::uint32_t waived = 0;
    for (const auto& row : kWaivers) {
        waived |= (flags & row.bits) != 0 ? row.waives : 0;
    }
    return waived;
}

// By the number that either TLS engine puts before its verdict.
int ClassifyCertificateStatus(std::string_view status) {
    static constexpr struct {
        std::string_view number;
        int error;
    } kVerdicts[] = {
        {"[0x800b0101]", kPlatformCertificateDate},  {"[0x800b010f]", kPlatformCertificateName},
        {"[0x113]", kPlatformCertificateName},       {"[0x800b0109]", kPlatformUnknownAuthority},
        {"[0x800b010a]", kPlatformUnknownAuthority},
    };
    for (const auto& row : kVerdicts) {
        if (EqualsNoCase(status.substr(0, row.number.size()), row.number)) {
            return row.error;
        }
    }
    return kPlatformTlsFailed;
}

bool IsFailure(const Failure& failure, int code, std::string_view text) {
    return code == failure.code && text == failure.text;
}

}  // namespace

WorkerClient::WorkerClient(WorkerJob& job, WorkerLink& link, WorkerHost& host)
    : job_(job), link_(link), host_(host) {
    SetObserver(this);
}

WorkerClient::~WorkerClient() {
    link_.workersBell.Disconnect();
}

void WorkerClient::RunRequest() {
    if (!link_.workersBell.Connect(GetMailbox(), Inbox(), kStopMessage)) {
        job_.result = kPlatformInternalError;
        return;
    }
    int code = TakeSettings();
    code = code != 0 ? code : DoAction(job_.action);
    if (HasFailedByStatus()) {
        code = hasReportedHead_ ? 0 : OnLastHead();  // that of a redirect which was not allowed
    }
    job_.result = TranslateFailure(code);
    if (job_.result == code && code < kPlatformInternalError) {
        job_.errorText = LastErrorText();
    }
    if (code == 0) {
        CloseConnection();
    }
    job_.order = Order();
}

int WorkerClient::TakeSettings() {
    SetTimeout(0, true);  // the caller's wait has the deadline
    SetLogLevel(0);
    SetCodePage(job_.codePage);
    Choices() = job_.order;
    Http().keepAlive = true;
    Http().allowCompression = false;
    Http().useWinInet = Http().usePlatformClient = false;
    Request().postStream = job_.bodyLength > 0 ? this : nullptr;

    Tls() = job_.tls;
    Tls().securityFlags = TranslateSecurityFlags(job_.tls.securityFlags);
    RETURN_IF_ERROR(job_.certificate != nullptr ? Certificates().CopyFrom(*job_.certificate) : 0);

    Firewall() = job_.firewall;
    ProxyExceptionsList() = job_.proxyExceptions;
    Values& settings = Settings();
    settings.useSystemSspi = job_.usesSystemSspi;
    settings.extendedProtection = job_.extendedProtection;
    settings.ipv6Mode = job_.ipv6Mode;
    settings.ipv6InUse = job_.ipv6Mode != IPv6Mode::Off;
    RETURN_IF_ERROR(settings.kerberosSpn.Assign(job_.kerberosSpn.View()));
    return ReportSocketError(SetLocalHost(job_.localHost.c_str()));
}

// What has no number of its own on this path, such as a failed login, keeps code and text.
int WorkerClient::TranslateFailure(int code) const {
    const std::string_view text = LastErrorText();
    if (code == 0 || IsFailure(kHttpBadRequest, code, text) || code == kOutOfMemory.code) {
        return code;
    }
    if (code == kInterrupted.code || code == kPlatformCancelled) {
        return kPlatformCancelled;
    }
    if (code == kHttpTooManyRedirects.code || IsFailure(kHttpIdenticalRedirect, code, text) ||
        IsFailure(kHttpNoLocation, code, text) || (hasRedirected_ && code == kHttpInvalidScheme)) {
        return kPlatformRedirectFailed;
    }
    if (code >= static_cast<int>(platform::kHostNotFound) && DescribeSocketError(code) != nullptr) {
        return kPlatformUnknownHost;
    }
    if (step_ == HttpStep::Connecting) {
        const int tlsError = certificateError_ != 0 ? certificateError_ : kPlatformTlsFailed;
        return isInHandshake_ ? tlsError : kPlatformCannotConnect;
    }
    if (DescribeSocketError(code) != nullptr) {
        return kPlatformConnectionReset;
    }
    if (IsFailure(kHttpBadReply, code, text) || text.starts_with("PROTOCOL_ERROR") ||
        text.starts_with("FRAME_SIZE_ERROR")) {
        return kPlatformBadReply;
    }
    if (code == kHttp2StreamReset) {
        return kPlatformConnectionReset;
    }
    return code >= kFirstTlsError && code <= kLastTlsError ? kPlatformTlsFailed : code;
}

int WorkerClient::Ask(const WorkerLink::Task& task) {
    const int code = link_.Ask(task);
    if (code != 0) {
        Interrupt();  // the caller knows why
    }
    return code;
}

std::uint64_t WorkerClient::CallersDeadline() {
    std::uint64_t deadline = kNever;
    Ask([&] {
        deadline = host_.Deadline();
        return 0;
    });
    return deadline;
}

void WorkerClient::HandleMessage(const platform::Message& message) {
    if (message.event == platform::Event::Own && message.value == kStopMessage) {
        Interrupt();
    } else {
        HttpClient::HandleMessage(message);
    }
}

void WorkerClient::OnSocketConnected(int code) {
    isInHandshake_ = code == 0;
    HttpClient::OnSocketConnected(code);
}

// The socket's own flag waives a root that is not trusted; this path also one that is missing.
int WorkerClient::FireSSLServerAuthentication(const PeerCertificate& certificate, bool& accept) {
    certificateError_ = accept ? 0 : ClassifyCertificateStatus(certificate.status);
    const std::uint32_t flags = Tls().securityFlags;
    if (certificateError_ != kPlatformUnknownAuthority ||
        (flags & SecurityFlag::kIgnoreUntrustedRoot) == 0) {
        return 0;
    }
    const PeerVerdict verdict = CheckPeerCertificate({.certificates = {&certificate.der, 1},
                                                      .host = RemoteHostName(),
                                                      .securityFlags = flags,
                                                      .trustedPem = Tls().caCerts});
    if (verdict.trustErrors == platform::kTrustNoRoot) {
        accept = verdict.nameMatches || (flags & SecurityFlag::kIgnoreName) != 0;
        certificateError_ = accept ? 0 : kPlatformCertificateName;
    }
    return 0;
}

void WorkerClient::OnStep(HttpStep step) {
    if (step != HttpStep::Closing && step != HttpStep::Closed) {
        step_ = step;
    }
    hasRedirected_ |= step == HttpStep::Redirecting;
    if (step == HttpStep::Connecting) {
        isInHandshake_ = false;
    }
    if (step == HttpStep::Sending && !job_.usesCookies) {
        Order().cookies.Clear();
    }
    Ask([&] { return host_.OnStatus(kStepTexts[static_cast<std::size_t>(step)]); });
}

int WorkerClient::OnLastHead() {
    hasReportedHead_ = true;
    return Ask([&] { return host_.OnHead(Response()); });
}

int WorkerClient::OnLastBody(std::string_view bytes) {
    return Ask([&] { return host_.OnBody(bytes); });
}

std::int64_t WorkerClient::Read(void* buffer, std::int64_t count) {
    const std::span room(static_cast<char*>(buffer), static_cast<std::size_t>(count));
    std::size_t got = 0;
    return Ask([&] { return host_.ReadBody(room, got); }) == 0 ? static_cast<std::int64_t>(got)
                                                               : -1;
}

// It is only asked where it stands at first, and to go back there.
std::int64_t WorkerClient::Seek(std::int64_t /*offset*/, int origin) {
    return origin == SEEK_CUR || Ask([&] { return host_.RewindBody(); }) == 0 ? 0 : -1;
}
