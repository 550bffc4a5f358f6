// The base of every object that has a socket or waits for one: the mailbox, the one blocking loop
// with its time-out and interruption, the local address and the transcript.
//
// Nothing blocks in the system. An operation waits with WaitUntil, which delivers messages
// meanwhile, so handlers of this and of other instances run inside it. After a wait or an event,
// anything may have changed: the connection may be gone or another one, and the host may have
// destroyed the instance, whose objects then stay until the outermost call returns (IsAlive).
//
// The frame keeps an old error text, so every failure here sets its own.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "net/BlockPool.h"
#include "net/KeptText.h"
#include "net/Transcript.h"
#include "net/WaitClock.h"
#include "net/tcp/TcpOptions.h"
#include "platform/network/socket.h"
#include "runtime/SocketSettings.h"

class AuthTokenProvider;
class TlsState;
class CertStore;

inline constexpr int kWouldBlock = platform::kWouldBlock;

// The first two start a connection with a handshake; Explicit leaves that to a later command.
enum class SslStartMode : std::uint8_t { Automatic, Implicit, Explicit, None };

// What a network component does when the library is loaded and unloaded.
void SocketLibraryStartup();
void SocketLibraryCleanup();

class SocketBase : public SocketSettings {
public:
    SocketBase();
    ~SocketBase() override;

    void Init() override;

    // --- The instance. ---
    // Makes this a part of the owner's instance: it shares the mailbox and falls silent with it.
    // Call it before the first use. The owner must outlive it.
    void SetOwner(SocketBase& owner) { owner_ = &owner; }
    // False once the host has destroyed the instance: nothing is to wait, read or send any more.
    bool IsAlive() const { return owner_ == nullptr ? KeepsWaiting() : owner_->IsAlive(); }
    std::shared_ptr<platform::Mailbox> SharedMailbox() override;
    platform::Mailbox& GetMailbox();
    [[nodiscard]] int SetUseWindowsMessages(bool on) override;

    // --- Messages. ---
    virtual void HandleMessage(const platform::Message& message);
    // Queues an Own message for HandleMessage; closing the socket drops it.
    void PostToSelf(std::intptr_t value = 0);
    // Leads to HandleMessage: for GetMailbox().Add, where an object needs a further number.
    platform::Receiver& Inbox() { return inbox_; }

    // --- Waiting. ---
    // Delivers messages until the condition holds, which is tested first and after each of them.
    // 301 with "Timeout." or "Interrupted." otherwise. It leaves the clock and the interruption
    // request as it finds them. A condition that waits for a time names it in `wakeAt` (ticks).
    template <class Condition>
    [[nodiscard]] int WaitUntil(Condition&& condition, std::uint64_t wakeAt = kNever) {
        WaitScope scope(*this);
        while (!condition()) {
            RETURN_IF_ERROR(WaitStep(scope, wakeAt));
        }
        return 0;
    }
    // One step of a wait: false after a time-out or an interruption, with its text set.
    bool PumpOnce();
    // Delivers one message, or sleeps for up to SelectWaitMillis. No deadline counts. Always 0.
    virtual int DoEvents();
    // Delivers up to 100 messages that are there now.
    void DrainEvents();

    // Ends the running wait, or the next one unless an operation starts first.
    void Interrupt();
    // How every operation starts.
    void ClearInterruptRequest();
    bool IsInterruptRequested() const { return interruptRequested_; }
    // Whether a wait has ended by the last Interrupt.
    bool WasInterrupted() const { return interrupted_; }

    // In seconds, or in milliseconds with "TimeoutInMilliseconds"; 0: operations do not wait.
    int GetTimeout() const { return clock_.timeout; }
    void SetTimeout(int value, bool restartClock);
    void SetTimeoutProperty(int value) { SetTimeout(value, true); }
    int GetIdleTimeout() const { return clock_.idleTimeout; }
    virtual void SetIdleTimeout(int value);
    void StartTimeoutClock() { clock_.Start(Settings().timeoutInMilliseconds); }
    // Restarts the clock unless "AbsoluteTimeout" is on.
    void NoteTransfer();
    WaitClock& Clock() { return clock_; }

    // --- The socket. ---
    bool IsSocketOpen() const { return socket_.IsOpen(); }
    platform::Socket& GetSocket() { return socket_; }
    const platform::Socket& GetSocket() const { return socket_; }
    platform::Family GetFamily() const;
    // What the next socket gets; the setters of single options also serve an open one.
    TcpOptions& Options() { return options_; }
    const TcpOptions& Options() const { return options_; }
    [[nodiscard]] int SetInBufferSize(int size);
    [[nodiscard]] int SetOutBufferSize(int size);

    // --- Addresses. ---
    // Looks the text up in the family in use, which the automatic mode chooses first.
    [[nodiscard]] int ResolveHost(std::string_view text, platform::Address& address);
    [[nodiscard]] virtual int SetLocalHost(const char* text);
    // LocalHost as an address, or the machine's name when there is none. Valid until the next call.
    const char* GetLocalHost();
    // The same as a numeric address, as far as it can be looked up.
    const char* GetLocalHostAddress();
    virtual const char* GetLocalAddress() { return GetLocalHost(); }
    // What a socket of the family binds to, with the port 0.
    const platform::Address& LocalBinding(platform::Family family) const;

    // --- Certificates (pki/stores/CertStore.h). ---
    // Our own, for TLS. An accepted connection answers that of its listener.
    virtual CertStore& Certificates();
    bool HasCertificate();
    // The SSLCert properties. Encoded bytes and a subject select; the others prepare that.
    [[nodiscard]] int GetSSLCertEncoded(std::string_view& pem);
    [[nodiscard]] int SetSSLCertEncoded(std::string_view bytes);
    int GetSSLCertStore(std::string_view& store);
    [[nodiscard]] int SetSSLCertStore(std::string_view store);
    const char* GetSSLCertStorePassword();
    [[nodiscard]] int SetSSLCertStorePassword(const char* password);
    int GetSSLCertStoreType();
    [[nodiscard]] int SetStoreTypeChecked(int type);
    const char* GetSSLCertSubject();
    [[nodiscard]] int SetSSLCertSubject(const char* subject);
    // The certificate that is taken as the server's without a check: PEM, base64 or DER, or no
    // bytes for none. After a failure there is none.
    [[nodiscard]] virtual int SetPlatformCertificate(std::string_view bytes);
    [[nodiscard]] int GetCertificateBase64(std::string_view& text);
    // The certificate that the server presented last.
    int GetAuxBlob(std::string_view& encoded);

    // --- Logins (auth/AuthTokenProvider.h). ---
    // Made at the first use. Each call gives it "UseSystemSSPI" and "ExtendedProtection" anew.
    AuthTokenProvider& GetAuthProvider();
    const char* GetAuthErrorText();
    // It holds whole tokens: mask it for a log.
    const std::string& GetAuthTokenText();
    [[nodiscard]] int GssWrapBase64(ByteString& output, std::string_view data, bool noEncryption);
    [[nodiscard]] int GssUnwrapBase64(ByteString& output, std::string_view text,
                                      bool& noEncryption);
    [[nodiscard]] int GssSecurityLayerReply(ByteString& output, std::string_view challenge,
                                            std::string_view authorizationId);

    // --- Log, transcript and debug dump. ---
    // Also called by the parts of the instance.
    virtual void OnLog(int /*level*/, const char* /*message*/, const char* /*type*/) {}
    enum class Direction : std::uint8_t { Sent, Received };
    // Empties the transcript and opens its file, if one is named.
    [[nodiscard]] int StartRecording();
    bool IsRecording() const;
    virtual void RecordData(Direction direction, std::string_view bytes);

    const SettingTable& GetSettingTable() const override;

protected:
    // Gives the open socket a new number in the mailbox and asks for its notifications.
    [[nodiscard]] int WatchSocket();
    // Closes it, and drops the messages that are still queued for it.
    void ReleaseSocket(platform::CloseMode mode);
    void Post(platform::Event event);
    void PostAt(std::uint64_t ticks, platform::Event event);

    // DoEvents with another limit.
    void IdleStep(int millis);
    bool IsOutsideOtherCalls() { return waits_ == 0 && !GetMailbox().IsInNestedCall(); }
    // Whether a running wait is about to be interrupted. Who stops reading for that gets a Read
    // message when it is over.
    bool PausesForInterrupt();
    BlockPool& Blocks() { return Root().blocks_; }

    int WriteTranscript(std::string_view text) override;
    std::string_view RecordedTranscript() const override;
    void StopRecording();

    // Made at the first use (net/TlsState.h).
    TlsState& GetTlsState();
    // The tables of the classes that can speak TLS link to this one, which links to SocketBase's.
    const SettingTable& GetTlsSettingTable() const;

private:
    class OwnInbox final : public platform::Receiver {
    public:
        explicit OwnInbox(SocketBase& socket) : socket_(socket) {}
        void HandleMessage(const platform::Message& message) override;

    private:
        SocketBase& socket_;
    };

    struct WaitScope {
        explicit WaitScope(SocketBase& waiter) : socket(waiter) { ++socket.waits_; }
        WaitScope(const WaitScope&) = delete;
        WaitScope& operator=(const WaitScope&) = delete;
        ~WaitScope();

        SocketBase& socket;
        std::uint64_t missedDeadline = kNever;
    };

    SocketBase& Root() { return owner_ == nullptr ? *this : owner_->Root(); }
    std::uint64_t Number();
    int WaitStep(WaitScope& scope, std::uint64_t wakeAt);
    int CheckInterrupt();
    bool Pump(int millis);
    void ResumeReading();
    bool HasTranscript() const;
    int ConfigTimeoutUnit(const ConfigSetting& request, ByteString& reply);

    SocketBase* owner_ = nullptr;
    std::shared_ptr<platform::Mailbox> mailbox_;
    OwnInbox inbox_{*this};
    std::uint64_t number_ = 0;
    platform::Socket socket_;
    TcpOptions options_;
    BlockPool blocks_;

    WaitClock clock_;
    int waits_ = 0;
    bool interruptRequested_ = false;
    bool interrupted_ = false;
    bool readingPaused_ = false;

    platform::Address localIPv4_;
    platform::Address localIPv6_{.family = platform::Family::IPv6};
    KeptText localHostText_;
    std::unique_ptr<Transcript> transcript_;
    std::unique_ptr<CertStore> certificates_;
    KeptText certificateText_;
    std::unique_ptr<TlsState> tlsState_;
    std::unique_ptr<AuthTokenProvider> authProvider_;
};
