#include "net/ProtocolClient.h"

#include "runtime/SecretString.h"
#include "runtime/SettingTable.h"

namespace {

constexpr Failure kReplyTooLarge{200, "Out of memory in DataIn [VemmoMsg]."};

}  // namespace

void ProtocolClient::Init() {
    TcpClient::Init();
    protocol_ = {};
    connectResult_ = {};
    reply_.Clear();
    transferText_.Clear();
}

// --- Operations ---

int ProtocolClient::StartOperation() {
    KeepChoices();
    TakeOrder();
    ReportFailure(0, "");
    ClearInterruptRequest();
    StartTimeoutClock();
    if (IsSocketOpen()) {
        DrainEvents();  // the server may have closed it meanwhile
    }
    if (IsSocketOpen() && !SuitsOrder()) {
        DoClose(0);
    }
    return CheckOperation();
}

int ProtocolClient::EndOperation(int code) {
    if (code != 0) {
        Fail(code, LastErrorText());
    }
    try {
        OnOperationEnding(operation_->failure);
    } catch (const std::bad_alloc&) {
        Fail(AbortWithoutMemory(), kOutOfMemory.text);
    }
    ClearInterruptRequest();
    const Operation ended = std::move(*operation_);
    operation_.reset();
    ForgetChoices();
    return ReportFailure(ended.failure, ended.failureText.View());
}

int ProtocolClient::AbortWithoutMemory() {
    try {
        Abort(0);
    } catch (const std::bad_alloc&) {
        // The socket is closed by now; it is the events of the close that still lack memory.
    }
    return ReportFailure(kOutOfMemory);
}

int ProtocolClient::Fail(int code, std::string_view text) {
    if (operation_->failure == 0) {
        operation_->failure = code;
        (void)operation_->failureText.Assign(text);
    }
    return operation_->failure;
}

int ProtocolClient::TakeFailure() {
    const Operation part = std::exchange(*operation_, {});
    return part.failure == 0 ? 0 : ReportFailure(part.failure, part.failureText.View());
}

int ProtocolClient::CheckOperation() {
    if (IsInterruptRequested() || !IsAlive()) {
        Fail(kInterrupted);
    }
    return operation_->failure == 0
               ? 0
               : ReportFailure(operation_->failure, operation_->failureText.View());
}

void ProtocolClient::InterruptOperation() {
    if (IsBusy()) {
        Fail(kInterrupted);
        Interrupt();
    }
}

// Alone, a step is an operation of its own. Inside one it must not lose an interruption, and shares
// the deadline.
void ProtocolClient::StartStep() {
    if (!IsBusy()) {
        ClearInterruptRequest();
    }
}

void ProtocolClient::StartStepClock() {
    IsBusy() ? NoteTransfer() : StartTimeoutClock();
}

// --- Connecting and closing ---

void ProtocolClient::ApplySslStartMode() {
    const SslStartMode mode = GetSSLStartMode();
    if ((mode == SslStartMode::Explicit || mode == SslStartMode::None) && !IsSocketOpen()) {
        SetSslActive(false);
    }
}

int ProtocolClient::SetConnected(bool on) {
    if (on) {
        ApplySslStartMode();
    }
    if (GetTimeout() == 0 && GetConnectionTimeout() == 0) {
        return on ? StartConnecting() : Connect(false);
    }
    StartTimeoutClock();
    return on ? ConnectAndWait() : Connect(false);
}

// Alone, a connect is an operation of its own, which may go on when the call has returned.
int ProtocolClient::StartConnecting() {
    if (IsBusy() || IsSocketOpen()) {
        return Connect(true);
    }
    KeepChoices();
    const int code = Connect(true);
    if (code != 0 && !IsSocketOpen()) {
        ForgetChoices();
    }
    return code;
}

void ProtocolClient::CloseSocket(platform::CloseMode mode) {
    TcpClient::CloseSocket(mode);
    if (!IsBusy()) {
        ForgetChoices();
    }
}

int ProtocolClient::ConnectTo(const char* host, int port) {
    RETURN_IF_ERROR(SetRemoteHost(host));
    RETURN_IF_ERROR(SetRemotePort(port));
    return ConnectAndWait();
}

int ProtocolClient::ConnectAndWait() {
    StartStep();
    if (IsConnected()) {
        return 0;
    }
    reply_.Clear();
    connectResult_ = {};
    RETURN_IF_ERROR(StartConnecting());
    SetAcceptData(false);
    if (GetConnectionTimeout() <= 0) {
        StartStepClock();
        return WaitForConnect();
    }
    const WaitClock before = Clock();
    const std::int64_t unit = Settings().timeoutInMilliseconds ? 1000 : 1;
    SetTimeout(static_cast<int>(std::min<std::int64_t>(GetConnectionTimeout() * unit, INT32_MAX)),
               true);
    const int lent = GetTimeout();
    StartTimeoutClock();
    if (IsBusy() && Settings().absoluteTimeout) {
        Clock().deadline = std::min(Clock().deadline, before.deadline);
    }
    const int code = WaitForConnect();
    if (GetTimeout() == lent) {  // else a handler has set it meanwhile
        SetTimeout(before.timeout, false);
    }
    Clock().deadline = before.deadline;
    NoteTransfer();
    return code;
}

int ProtocolClient::WaitForConnect() {
    const std::uint64_t serial = ConnectionSerial();
    int code = WaitUntil([&] { return connectResult_.known || serial != ConnectionSerial(); });
    if (code == 0 && !connectResult_.known) {
        code = ReportFailure(kInterrupted);  // a handler has closed it
    }
    if (code != 0) {
        connectResult_ = {true, code, LastErrorText()};
    }
    const ConnectResult result = connectResult_;
    if (result.code == 0) {
        SetAcceptData(true);
        return 0;
    }
    if (serial == ConnectionSerial()) {
        Abort(0);
    }
    return ReportFailure(result.code, result.text);
}

int ProtocolClient::Disconnect() {
    StartStep();
    const std::uint64_t serial = ConnectionSerial();
    if (IsConnected() && GetTimeout() != 0 && Options().linger) {
        NoteTransfer();
        RETURN_IF_ERROR(SendRemainingOutput());
        RETURN_IF_ERROR(FinishSending());
    }
    return IsSocketOpen() && serial == ConnectionSerial() ? Connect(false) : 0;
}

int ProtocolClient::WaitForDisconnect() {
    const std::uint64_t serial = ConnectionSerial();
    protocol_.disconnectCode = 0;
    NoteTransfer();
    RETURN_IF_ERROR(WaitUntil([&] { return !IsSocketOpen() || serial != ConnectionSerial(); }));
    return protocol_.disconnectCode;
}

void ProtocolClient::OnConnected(int code) {
    connectResult_ = {true, code, DescribeResult(code)};
    TcpClient::OnConnected(code);
}

void ProtocolClient::OnDisconnected(int code) {
    protocol_.disconnectCode = code;
    TcpClient::OnDisconnected(code);
}

int ProtocolClient::SetPendingError(int code, std::string_view text) {
    if (code != 0) {
        connectResult_ = {true, code, std::string(text)};
    }
    return TcpClient::SetPendingError(code, text);
}

// --- TLS ---

void ProtocolClient::SetSSLStartMode(SslStartMode mode) {
    protocol_.sslStartMode = mode;
    // A running operation may be about to connect, and would do so in the clear.
    if (!IsBusy()) {
        SetSslActive(mode == SslStartMode::Automatic || mode == SslStartMode::Implicit);
    }
}

void ProtocolClient::SetSSLEnabled(bool on) {
    if (on != GetSSLEnabled()) {
        SetSSLStartMode(on ? SslStartMode::Automatic : SslStartMode::None);
    }
}

int ProtocolClient::StartTlsCommandUpgrade() {
    if (GetTlsChannel() != nullptr && IsConnected()) {
        return 0;
    }
    StartStep();
    reply_.Clear();
    connectResult_ = {};
    NoteTransfer();
    RETURN_IF_ERROR(StartTls());
    // What the server says first under TLS waits for the next WaitForReply.
    SetAcceptData(false);
    return WaitForConnect();
}

// --- Commands and replies ---

int ProtocolClient::SendCommand(std::string_view command, std::string_view argument,
                                std::string_view lineEnd, MaskedCopy masked) {
    if (command.empty()) {
        return WaitForReply();
    }
    SecretString line;
    if (line.AppendAll({command, argument.empty() ? "" : " ", argument, lineEnd}) != 0) {
        return ReportFailure(kOutOfMemory);
    }
    return SendDataAndWait(line.View(), true, masked);
}

int ProtocolClient::SendDataAndWait(std::string_view bytes, bool wait, MaskedCopy masked) {
    protocol_.awaitingReply = true;
    reply_.Recycle();
    SetAcceptData(false);
    if (const int code = SendBytes(bytes, true, false, masked); code != 0) {
        protocol_.awaitingReply = false;
        SetAcceptData(true);
        return code;
    }
    return wait ? WaitForReply() : 0;
}

int ProtocolClient::WaitForReply() {
    StartStep();
    reply_.Recycle();
    protocol_.awaitingReply = true;
    SetAcceptData(true);
    NoteTransfer();
    const std::uint64_t serial = ConnectionSerial();
    const auto isLost = [&] { return serial != ConnectionSerial() || !IsSocketOpen(); };
    const std::uint64_t replies = repliesCompleted_;
    // Init clears the flag as well, and that is no reply.
    const auto isAnswered = [&] {
        return !protocol_.awaitingReply && (replies != repliesCompleted_ || !isLost());
    };
    int polled = 0;
    RETURN_IF_ERROR(WaitUntil(
        [&] { return isAnswered() || isLost() || (polled = PollReply()) != 0 || isAnswered(); }));
    RETURN_IF_ERROR(polled);
    if (!isAnswered()) {
        return ReportFailure(kInterrupted);
    }
    NoteTransfer();
    return 0;
}

void ProtocolClient::SetAwaitingReply(bool on) {
    protocol_.awaitingReply = on;
    repliesCompleted_ += on ? 0 : 1;
}

int ProtocolClient::Send(std::string_view bytes, MaskedCopy masked) {
    const int code = TcpClient::Send(bytes, masked);
    if (GetTimeout() != 0 && !protocol_.pauseAfterReply) {
        SetAcceptData(true);
    }
    return code;
}

int ProtocolClient::FireDataIn(std::string_view bytes, bool endOfLine) {
    if (reply_.Append(bytes) != 0) {
        // What is left of the reply must not pass for all of it.
        const std::uint64_t serial = ConnectionSerial();
        FireError(kReplyTooLarge.code, kReplyTooLarge.text);
        if (serial == ConnectionSerial()) {
            Abort(ReportFailure(kReplyTooLarge));
        }
        return kReplyTooLarge.code;
    }
    if (endOfLine) {
        SetAwaitingReply(false);
        if (protocol_.pauseAfterReply) {
            SetAcceptData(false);
        }
    }
    return 0;
}

const SettingTable& ProtocolClient::GetSettingTable() const {
    constexpr auto kProtocol = &ProtocolClient::protocol_;
    static constexpr SettingRow kRows[] = {
        FieldSetting<&SocketSettings::Tls, &TlsSettings::alpnProtocols>(
            "ALPNExtension", "", "Protocols that a TLS hello offers, separated by commas"),
        FieldSetting<kProtocol, &Protocol::closeStreamAfterTransfer>(
            "CloseStreamAfterTransfer", kWriteOnly,
            "True, as it starts: a stream of the host is closed after its transfer"),
        FieldSetting<kProtocol, &Protocol::connectionTimeoutSeconds>(
            "ConnectionTimeout", "0", "Seconds that a connect may take; 0 leaves that to Timeout"),
        FlagSetting<kProtocol, &Protocol::maskSensitive>(
            "MaskSensitive", "0", "Only stored: passwords are masked anyway"),
        FieldSetting<&ProtocolClient::transferText_>("TransferText", kReadOnly,
                                                     "The text of the last transfer"),
        FlagSetting<kProtocol, &Protocol::useExtendedDst>(
            "UseExtendedDST", "1",
            "Local times follow the daylight saving rules of their own date"),
    };
    static const SettingTable kTable{"Protocol clients", kRows, &TcpClient::GetSettingTable()};
    return kTable;
}
