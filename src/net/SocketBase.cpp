#include "net/SocketBase.h"

#include <algorithm>
#include <utility>

#include "auth/AuthTokenProvider.h"
#include "net/TlsState.h"
#include "pki/stores/CertStore.h"
#include "runtime/SettingTable.h"
#include "runtime/io/FileHelpers.h"

using platform::Address;
using platform::Event;
using platform::Family;

namespace {

constexpr Failure kMessagesInUse{
    287, "UseWindowsMessages cannot be changed at this time. A connection is in progress."};

}  // namespace

void SocketLibraryStartup() {
    platform::WatchForks();
}

void SocketLibraryCleanup() {}

SocketBase::SocketBase() = default;

SocketBase::~SocketBase() {
    ReleaseSocket(platform::CloseMode::Release);
}

void SocketBase::Init() {
    SocketSettings::Init();
    if (owner_ == nullptr) {
        GetMailbox().SetPrivate(false);
    }
    options_ = {};
    clock_ = {};
    interruptRequested_ = interrupted_ = false;
    localIPv4_ = {};
    localIPv6_ = {.family = Family::IPv6};
    transcript_.reset();
    certificates_.reset();
    tlsState_.reset();
    if (authProvider_ != nullptr) {
        authProvider_->Clear();
    }
}

// --- Mailbox and messages ---

platform::Mailbox& SocketBase::GetMailbox() {
    if (mailbox_ == nullptr) {
        mailbox_ =
            owner_ == nullptr ? std::make_shared<platform::Mailbox>() : owner_->SharedMailbox();
    }
    return *mailbox_;
}

std::shared_ptr<platform::Mailbox> SocketBase::SharedMailbox() {
    return GetMailbox().shared_from_this();
}

int SocketBase::SetUseWindowsMessages(bool on) {
    if (IsSocketOpen()) {
        return ReportFailure(kMessagesInUse);
    }
    if (owner_ == nullptr) {
        GetMailbox().SetPrivate(!on);
    }
    return SocketSettings::SetUseWindowsMessages(on);
}

// The socket object may be gone when its handler returns, and the instance when the delivery ends.
void SocketBase::OwnInbox::HandleMessage(const platform::Message& message) {
    const EventDelivery delivery(socket_.Root().Sink());
    if (socket_.IsAlive()) {
        socket_.HandleMessage(message);
    }
}

void SocketBase::HandleMessage(const platform::Message& /*message*/) {}

std::uint64_t SocketBase::Number() {
    if (number_ == 0) {
        number_ = GetMailbox().Add(inbox_);
    }
    return number_;
}

void SocketBase::Post(Event event) {
    GetMailbox().Post(Number(), {event});
}

void SocketBase::PostAt(std::uint64_t ticks, Event event) {
    GetMailbox().PostAt(ticks, Number(), {event});
}

void SocketBase::PostToSelf(std::intptr_t value) {
    GetMailbox().Post(Number(), {Event::Own, 0, value});
}

int SocketBase::WatchSocket() {
    return ReportSocketError(socket_.Watch(GetMailbox(), Number()));
}

void SocketBase::ReleaseSocket(platform::CloseMode mode) {
    socket_.Close(mode);
    readingPaused_ = false;
    if (number_ != 0) {
        mailbox_->Remove(std::exchange(number_, 0));
    }
}

// --- Waiting ---

SocketBase::WaitScope::~WaitScope() {
    --socket.waits_;
    socket.ResumeReading();
}

bool SocketBase::PausesForInterrupt() {
    const bool pauses = interruptRequested_ && waits_ > 0;
    readingPaused_ |= pauses;
    return pauses;
}

void SocketBase::ResumeReading() {
    if (std::exchange(readingPaused_, false)) {
        Post(Event::Read);
    }
}

void SocketBase::Interrupt() {
    interruptRequested_ = true;
    interrupted_ = false;
}

void SocketBase::ClearInterruptRequest() {
    interruptRequested_ = false;
    ResumeReading();
}

int SocketBase::CheckInterrupt() {
    if (!interruptRequested_ && IsAlive()) {
        return 0;
    }
    ClearInterruptRequest();
    interrupted_ = true;
    return ReportFailure(kInterrupted);
}

bool SocketBase::Pump(int millis) {
    const Values& settings = Root().Settings();
    const bool othersToo = settings.useWindowsMessages && !settings.ignoreOtherWindowEvents;
    return GetMailbox().Pump(number_, othersToo, millis);
}

int SocketBase::WaitStep(WaitScope& scope, std::uint64_t wakeAt) {
    RETURN_IF_ERROR(CheckInterrupt());
    const std::uint64_t now = platform::Ticks();
    if (now >= clock_.deadline) {
        // The answer may have come in time while a slow handler kept us from looking.
        const bool firstLook =
            std::exchange(scope.missedDeadline, clock_.deadline) != clock_.deadline;
        return firstLook && GetMailbox().PumpOnly(number_) ? 0 : ReportFailure(kTimedOut);
    }
    const auto step = static_cast<std::uint64_t>(std::max(Settings().selectWaitMillis, 1));
    Pump(static_cast<int>(std::min({step, clock_.deadline - now, std::max(wakeAt, now) - now})));
    return 0;
}

bool SocketBase::PumpOnce() {
    WaitScope scope(*this);
    scope.missedDeadline = clock_.deadline;
    return WaitStep(scope, kNever) == 0 && CheckInterrupt() == 0;
}

void SocketBase::IdleStep(int millis) {
    if (!IsAlive()) {
        return;
    }
    // The step takes a request that no wait further out is there to take.
    if (waits_ == 0 && interruptRequested_) {
        CheckInterrupt();
    } else {
        Pump(millis);
    }
}

int SocketBase::DoEvents() {
    IdleStep(Settings().selectWaitMillis);
    return 0;
}

void SocketBase::DrainEvents() {
    for (int step = 0; step < 100 && IsAlive() && Pump(0); ++step) {
    }
}

void SocketBase::SetTimeout(int value, bool restartClock) {
    clock_.timeout = std::min(value, WaitClock::kLongestTimeout);
    if (restartClock) {
        clock_.RenewDeadline(Settings().timeoutInMilliseconds);
    }
}

void SocketBase::SetIdleTimeout(int value) {
    clock_.idleTimeout = std::min(value, WaitClock::kLongestTimeout);
    clock_.idleDeadline =
        WaitClock::After(std::max(clock_.idleTimeout, 0), Settings().timeoutInMilliseconds);
}

void SocketBase::NoteTransfer() {
    if (!Settings().absoluteTimeout) {
        StartTimeoutClock();
    }
}

// --- Options and addresses ---

int SocketBase::SetInBufferSize(int size) {
    options_.inBufferSize = size;
    return size == 0 || !IsSocketOpen() ? 0 : ReportSocketError(socket_.SetReceiveBuffer(size));
}

int SocketBase::SetOutBufferSize(int size) {
    options_.outBufferSize = size;
    return size == 0 || !IsSocketOpen() ? 0 : ReportSocketError(socket_.SetSendBuffer(size));
}

Family SocketBase::GetFamily() const {
    return Settings().ipv6InUse ? Family::IPv6 : Family::IPv4;
}

int SocketBase::ResolveHost(std::string_view text, Address& address) {
    if (Settings().ipv6Mode == IPv6Mode::Automatic) {
        Settings().ipv6InUse = platform::Resolve(text, Family::IPv6, &address) == 0;
        if (Settings().ipv6InUse) {
            return 0;
        }
    }
    return ReportSocketError(platform::Resolve(text, GetFamily(), &address));
}

int SocketBase::SetLocalHost(const char* text) {
    if (IsEmptyStr(text)) {
        localIPv4_ = {};
        localIPv6_ = {.family = Family::IPv6};
        return 0;
    }
    Address address;
    RETURN_IF_ERROR(ResolveHost(text, address));
    (address.family == Family::IPv6 ? localIPv6_ : localIPv4_) = address;
    return 0;
}

const Address& SocketBase::LocalBinding(Family family) const {
    return family == Family::IPv6 ? localIPv6_ : localIPv4_;
}

const char* SocketBase::GetLocalHost() {
    if (const Address& address = LocalBinding(GetFamily()); !address.IsUnspecified()) {
        return localHostText_.Keep(platform::AddressText(address));
    }
    std::string name;
    ReportSocketError(platform::HostName(&name));
    return localHostText_.Keep(std::move(name));
}

const char* SocketBase::GetLocalHostAddress() {
    Address address = localIPv6_;
    if (!Settings().ipv6InUse && platform::Resolve(GetLocalHost(), Family::IPv4, &address) != 0) {
        return GetLocalHost();
    }
    return localHostText_.Keep(platform::AddressText(address));
}

// --- Transcript ---

int SocketBase::StartRecording() {
    transcript_.reset();
    if (Settings().recordToFile.IsEmpty()) {
        return 0;
    }
    ByteString path;
    RETURN_IF_ERROR(PathToUtf8(Settings().recordToFile.View(), GetCodePage(), path));
    transcript_ = std::make_unique<Transcript>();
    return transcript_->Start(path.View());
}

void SocketBase::StopRecording() {
    if (transcript_ != nullptr) {
        transcript_->CloseFile();
    }
}

bool SocketBase::HasTranscript() const {
    return Settings().recordToString || (transcript_ != nullptr && transcript_->HasFile());
}

bool SocketBase::IsRecording() const {
    return HasTranscript() || (LogDebugOption() & 1) != 0;
}

// A failure to record must not disturb the connection.
void SocketBase::RecordData(Direction direction, std::string_view bytes) {
    if (bytes.empty()) {
        return;
    }
    const bool sent = direction == Direction::Sent;
    if ((LogDebugOption() & 1) != 0) {
        WriteDebugDump(sent ? "SEND" : "RECEIVE", bytes.data(), std::ssize(bytes));
    }
    if (HasTranscript()) {
        // The script plays the peer: it expects what we sent.
        WriteTranscript(sent ? "\r\nexpect -exact \"" : "\r\nsend -nonewline \"");
        AppendEscapedLogData(bytes);
        WriteTranscript("\"\r\n");
    }
}

int SocketBase::WriteTranscript(std::string_view text) {
    if (transcript_ == nullptr) {
        transcript_ = std::make_unique<Transcript>();
    }
    return transcript_->Write(text, Settings().recordToString);
}

std::string_view SocketBase::RecordedTranscript() const {
    return transcript_ == nullptr ? std::string_view() : transcript_->Text();
}

// --- Settings ---

const SettingTable& SocketBase::GetSettingTable() const {
    static constexpr SettingRow kRows[] = {
        FunctionSetting<&SocketBase::ConfigTimeoutUnit>(
            "TimeoutInMilliseconds", "False",
            "Timeout counts milliseconds; its number stays as it is"),
    };
    static const SettingTable kTable{"Sockets", kRows, &SocketSettings::GetSettingTable()};
    return kTable;
}

int SocketBase::ConfigTimeoutUnit(const ConfigSetting& request, ByteString& reply) {
    RETURN_IF_ERROR(ConfigValue(Settings().timeoutInMilliseconds, request, reply));
    if (!request.isQuery) {
        clock_.RenewDeadline(Settings().timeoutInMilliseconds);
    }
    return 0;
}
