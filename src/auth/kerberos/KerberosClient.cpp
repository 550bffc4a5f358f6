#include "auth/kerberos/KerberosClient.h"

#include "auth/SspiAuthenticator.h"

namespace {

constexpr Failure kBusy{950, "Busy performing other action."};
constexpr Failure kInvalidKdc{202, "Invalid KDC host"};

constexpr int kKdcPort = 88;
constexpr int kTimeoutSeconds = 60;

}  // namespace

KerberosClient::KerberosClient() {
    tcp_.SetOwner(*this);
    Reset();
}

void KerberosClient::Init() {
    UdpSocket::Init();
    tcp_.Init();
    Reset();
    if (busy_) {
        Interrupt();
    }
}

void KerberosClient::Reset() {
    SetTimeout(kTimeoutSeconds, false);
    (void)SetRemotePort(kKdcPort);  // only an open socket refuses
    state_ = std::make_shared<State>();
}

void KerberosClient::SetOwner(SocketBase& owner) {
    owner_ = &owner;
    UdpSocket::SetOwner(owner);
    Init();
}

std::uint32_t KerberosClient::GetCodePage() const {
    return owner_ == nullptr ? UdpSocket::GetCodePage() : owner_->GetCodePage();
}

int KerberosClient::SetPassword(std::string_view text) {
    return state_->profile.password.Replace(text);
}

std::string_view KerberosClient::GetToken() const {
    return (state_->encodeAuthToken ? state_->encodedToken : state_->token).View();
}

// --- The exchange ---

int KerberosClient::Authenticate() {
    if (busy_) {
        return ReportFailure(kBusy);
    }
    const std::shared_ptr<State> state = state_;
    state->token.Wipe();
    state->encodedToken.Wipe();
    SetErrorText("");
    ClearInterruptRequest();
    {
        // Also ends the exchange when memory runs out.
        const auto finish = [this](void*) {
            awaitsDatagram_ = busy_ = false;
            ReleaseSocket(platform::CloseMode::Release);
            (void)tcp_.SetActive(false);
        };
        const std::unique_ptr<void, decltype(finish)> scope(this, finish);
        busy_ = true;
        RETURN_IF_ERROR(state->usePlatform ? AuthenticateWithPlatform(*state)
                                           : RunExchange(*state));
    }
    SetErrorText("");
    RETURN_IF_ERROR(EncodeBase64Line({state->token.View()}, state->encodedToken));
    if (!state->usePlatform) {
        LogInfo("Authentication complete");
    }
    return state == state_ ? 0 : ReportFailure(kInterrupted);
}

int KerberosClient::AuthenticateWithPlatform(State& state) {
    const KerberosProfile& profile = state.profile;
    const std::string account = profile.user.empty() ? "" : profile.realm + '\\' + profile.user;
    SspiAuthenticator system;
    system.SetCodePage(GetCodePage());
    int code = system.SetCredentials("Kerberos", account, profile.password.View());
    code = code != 0 ? code : system.GetToken(state.token, "Kerberos", profile.service, {});
    return code == 0 ? 0 : ReportFailure(code, system.LastErrorText());
}

int KerberosClient::RunExchange(State& state) {
    if (RemoteAddress().IsUnspecified()) {
        return ReportFailure(kInvalidKdc);
    }
    LogStart(state);
    KerberosExchange exchange(state.profile, *this, *this);
    RETURN_IF_ERROR(exchange.Start());
    const bool useTcp = state.useTcp;
    RETURN_IF_ERROR(tcp_.SetActive(true));
    RETURN_IF_ERROR(useTcp ? 0 : SetActive(true));
    while (!exchange.IsComplete()) {
        if (&state != state_.get()) {
            return ReportFailure(kInterrupted);
        }
        const bool overUdp = !useTcp && !exchange.NeedsTcp();
        ByteString reply;
        RETURN_IF_ERROR(overUdp ? AskOverUdp(exchange.Output(), reply)
                                : AskOverTcp(exchange.Output(), reply));
        RETURN_IF_ERROR(exchange.ProcessReply(reply.View(), overUdp));
    }
    return state.token.Assign(exchange.Output());
}

// --- The transports ---

// A datagram that is lost is not sent again.
int KerberosClient::AskOverUdp(std::string_view request, ByteString& reply) {
    RETURN_IF_ERROR(Send(request));
    StartTimeoutClock();
    awaitsDatagram_ = true;
    RETURN_IF_ERROR(WaitForKdc([&] { return !awaitsDatagram_; }, Clock().deadline));
    return reply.Assign(datagram_);
}

int KerberosClient::FireDataIn(std::string_view bytes, const char* sourceAddress, int sourcePort) {
    // A stranger could choose DES for what we encrypt under the password.
    if (awaitsDatagram_ && sourcePort == GetRemotePort() &&
        sourceAddress == platform::AddressText(RemoteAddress())) {
        datagram_ = bytes;
        awaitsDatagram_ = false;
    }
    return 0;
}

int KerberosClient::AskOverTcp(std::string_view request, ByteString& reply) {
    platform::Address kdc = RemoteAddress();
    kdc.port = static_cast<std::uint16_t>(GetRemotePort());
    tcp_.Settings().timeoutInMilliseconds = Settings().timeoutInMilliseconds;
    tcp_.SetTimeout(GetTimeout(), false);
    const int code = tcp_.Exchange(kdc, request, reply);
    return code == 0 ? 0 : ReportFailure(code, tcp_.LastErrorText());
}

int KerberosClient::WaitForKdc(const std::function<bool()>& condition, std::uint64_t deadline) {
    if (owner_ != nullptr && owner_->GetTimeout() > 0) {
        deadline = std::min(deadline, owner_->Clock().deadline);
    }
    return WaitUntil([&] {
        Clock().deadline = deadline;  // the datagrams of strangers must not move it
        if (owner_ != nullptr && owner_->IsInterruptRequested()) {
            Interrupt();
        }
        return !IsInterruptRequested() && condition();
    });
}

// --- The log ---

void KerberosClient::LogStart(const State& state) {
    const KerberosProfile& profile = state.profile;
    LogInfo(FormatText("Transport Protocol: %s", state.useTcp ? "TCP" : "UDP"));
    LogInfo("Starting authentication");
    LogInfo(FormatText("Authentication Info:\r\n\tKDC: %s:%d\r\n\tSPN: %s\r\n\tUser: %s",
                       RemoteHostAsSet().c_str(), GetRemotePort(), profile.service.c_str(),
                       profile.user.c_str()));
    if (profile.keytab.EntryCount() > 0) {
        LogInfo(FormatText("Using Keytab file (version: %d, entries count: %d)",
                           profile.keytab.Version(), profile.keytab.EntryCount()));
    }
}

void KerberosClient::Log(int level, std::string_view text, const char* kind) {
    if (level <= GetLogLevel()) {
        FireLog(level, text, kind);
    }
}

void KerberosClient::LogMessage(KdcDirection direction, const char* name,
                                std::string_view message) {
    const bool debug = GetLogLevel() >= 3;
    std::string line = name;
    ByteString dump;
    if ((state_->logPackets || debug) &&
        dump.AppendHexDump(message.data(), std::ssize(message)) == 0) {
        line.append("\r\n").append(dump.View());
    }
    LogPacket(direction, line);
    Log(GetLogLevel(), (direction == KdcDirection::Sent ? "Sent " : "Received ") + line,
        debug ? "Debug" : "Info");
}

void As2KerberosClient::Log(int level, std::string_view text, const char* /*kind*/) {
    if (Owner() != nullptr) {
        Owner()->OnLog(level, FormatText("[Kerberos] %s", std::string(text).c_str()).c_str(),
                       "Kerberos");
    }
}

void As2KerberosClient::LogPacket(KdcDirection direction, std::string_view text) {
    if (Owner() != nullptr) {
        const std::string line =
            FormatText("[Kerberos] Direction: %d, Description: ", static_cast<int>(direction))
                .append(text);
        Owner()->OnLog(3, line.c_str(), "Kerberos");
    }
}
