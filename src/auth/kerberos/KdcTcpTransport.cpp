#include "auth/kerberos/KdcTcpTransport.h"

#include "auth/kerberos/KerberosClient.h"
#include "runtime/ByteOrder.h"

namespace {

constexpr std::size_t kLengthSize = 4;
constexpr int kConnectSeconds = 60;

}  // namespace

void KdcTcpTransport::Init() {
    FramedMessageClient::Init();
    active_ = false;
    received_.clear();
}

int KdcTcpTransport::SetActive(bool on) {
    if (on && active_) {
        return kAlreadyConnected.code;
    }
    active_ = on;
    received_.clear();
    return 0;
}

int KdcTcpTransport::Exchange(const platform::Address& kdc, std::string_view request,
                              ByteString& reply) {
    const bool reused =
        IsConnected() && ConnectedAddress().IsSameHost(kdc) && ConnectedAddress().port == kdc.port;
    int code = reused ? SendAndWait(request) : 0;
    // Many KDCs close after each reply, and we may not have heard of it yet.
    if (!reused || (code != 0 && code != kInterrupted.code && received_.empty())) {
        code = ConnectToKdc(kdc);
        code = code != 0 ? code : SendAndWait(request);
    }
    RETURN_IF_ERROR(AbortAfterFailure(code));
    return reply.Assign(std::string_view(received_).substr(kLengthSize, AnnouncedLength()));
}

int KdcTcpTransport::ConnectToKdc(const platform::Address& kdc) {
    Abort(0);
    Settings().ipv6Mode = IPv6Mode::Automatic;
    RETURN_IF_ERROR(SetRemoteHost(platform::AddressText(kdc).c_str()));
    RETURN_IF_ERROR(SetRemotePort(kdc.port));
    connectionCode_ = 0;
    RETURN_IF_ERROR(Connect(true));
    RETURN_IF_ERROR(
        Wait([&] { return !IsConnecting(); }, WaitClock::After(kConnectSeconds, false)));
    return IsConnected() ? 0 : ReportLostConnection();
}

int KdcTcpTransport::SendAndWait(std::string_view request) {
    std::string framed(kLengthSize, '\0');
    StoreBig(framed.data(), static_cast<std::uint32_t>(request.size()));
    received_.clear();
    StartTimeoutClock();
    awaitsReply_ = true;
    int code = SendBytes(framed.append(request));
    code =
        code != 0 ? code : Wait([&] { return !awaitsReply_ || !IsConnected(); }, Clock().deadline);
    awaitsReply_ = false;
    RETURN_IF_ERROR(code);
    if (AnnouncedLength() > kMaxReplyLength) {
        return ReportFailure(kErrorResponse);
    }
    return HasWholeReply() ? 0 : ReportLostConnection();
}

void KdcTcpTransport::OnMessageData(std::string_view bytes, bool /*endOfLine*/) {
    if (!awaitsReply_) {
        return Abort(0);  // nobody asked for this
    }
    received_ += bytes;
    awaitsReply_ = !HasWholeReply() && AnnouncedLength() <= kMaxReplyLength;
}

int KdcTcpTransport::Wait(const std::function<bool()>& condition, std::uint64_t deadline) {
    const int code = client_.WaitForKdc(condition, deadline);
    return code == 0 ? 0 : ReportFailure(code, client_.LastErrorText());
}

int KdcTcpTransport::ReportLostConnection() {
    return ReportSocketError(connectionCode_ != 0 ? connectionCode_ : platform::kConnectionReset);
}

std::uint32_t KdcTcpTransport::AnnouncedLength() const {
    return received_.size() < kLengthSize ? 0 : LoadBig<std::uint32_t>(received_.data());
}

bool KdcTcpTransport::HasWholeReply() const {
    return received_.size() >= kLengthSize + AnnouncedLength();
}
