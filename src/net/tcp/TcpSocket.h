// One TCP connection: connecting, directly or through a proxy; receiving, cut into lines; sending,
// with or without waiting; closing.
//
// There is one way in (socket, proxy, TLS, line reader, OnDataIn) and one way out (TLS, output
// queue, socket). The receive loop does not nest: a wait inside OnDataIn gets no bytes of the same
// connection. A close takes effect at once, also from a handler, and the socket is closed before
// OnClose tells of it, so a handler may connect again. Who holds on to a connection across an event
// or a wait compares ConnectionSerial.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "net/ByteQueue.h"
#include "net/OutputQueue.h"
#include "net/RateLimit.h"
#include "net/SocketBase.h"
#include "net/TlsChannel.h"
#include "net/proxy/FirewallSettings.h"
#include "net/proxy/ProxyHandshake.h"
#include "net/tcp/Farewell.h"

inline constexpr Failure kAlreadyConnected{
    104, "Already connected. If you want to reconnect, close the current connection first."};

// What transcript and debug dump get in place of the bytes of a send, where these hold a secret.
using MaskedCopy = std::optional<std::string_view>;

struct ConnectionChoices;

class TcpSocket : public SocketBase {
public:
    TcpSocket();
    ~TcpSocket() override;

    // Closes first, with the usual events, and drops what is unsent.
    void Init() override;

    // --- Addresses. The setters are refused while a socket is open. ---
    // Resolves at once, unless a proxy is set.
    [[nodiscard]] int SetRemoteHost(const char* text);
    const std::string& RemoteHostAsSet() const { return remoteHost_; }
    // Without the "*" that asks a SOCKS 5 proxy to resolve it: the name that TLS checks.
    std::string_view RemoteHostName() const;
    [[nodiscard]] int SetRemotePort(int port);
    int GetRemotePort() const { return remotePort_; }
    [[nodiscard]] int SetLocalPort(int port);
    int GetLocalPort() const;
    // The numeric address; through a proxy, RemoteHost as set.
    const char* GetRemoteAddressText();
    // Where the socket is or was last connected to: the proxy, if there is one.
    const platform::Address& ConnectedAddress() const { return peer_; }
    const char* GetConnectedAddressText();
    const char* GetLocalAddress() override;

    // --- The proxy. ---
    FirewallSettings& Firewall();
    // Whether the connection, or else the next one, goes through a proxy: through that one.
    bool UsesProxy() const;
    FirewallSettings& ConnectionProxy() {
        return connectionProxy_ != nullptr ? *connectionProxy_ : ChosenFirewall();
    }
    std::string& ProxyExceptionsList() { return proxyExceptions_; }
    // --- What counts for a connection: as the operation has found it, or else as it is now. ---
    FirewallSettings& ChosenFirewall();
    const std::string& ChosenProxyExceptions() const;
    const TlsSettings& ChosenTls();
    CertStore& ChosenCertificates();

    // --- The proxy, as the components' properties take and give it. ---
    bool GetFirewallAutoDetect() { return Firewall().GetAutoDetect(); }
    void SetFirewallAutoDetect(bool on) { Firewall().SetAutoDetect(on); }
    int GetFirewallType() { return static_cast<int>(Firewall().GetFirewallType()); }
    void SetFirewallType(int type) { Firewall().SetFirewallType(type); }
    const char* GetFirewallHost();
    [[nodiscard]] int SetFirewallHost(const char* text);
    int GetFirewallPort() { return Firewall().port; }
    void SetFirewallPort(int port) { Firewall().port = port; }
    const char* GetFirewallUser() { return Firewall().User().Data(); }
    [[nodiscard]] int SetFirewallUser(const char* text) { return Firewall().SetUser(text); }
    const char* GetFirewallPassword() { return Firewall().Password().Data(); }
    [[nodiscard]] int SetFirewallPassword(const char* text) { return Firewall().SetPassword(text); }

    // --- Options. They also apply to an open socket. ---
    [[nodiscard]] int SetLinger(bool on);
    [[nodiscard]] int SetLingerTime(int seconds);
    bool GetKeepAlive() const { return Options().keepAlive; }
    [[nodiscard]] int SetKeepAlive(bool on);
    [[nodiscard]] int SetKeepAliveTime(int millis);
    [[nodiscard]] int SetKeepAliveInterval(int millis);
    [[nodiscard]] int SetTcpNoDelay(bool on);
    [[nodiscard]] int SetOobInline(bool on);
    void SetShareLocalPort(bool on) { Options().shareLocalPort = on; }
    // The connection closes by itself after so long without a transfer.
    void SetIdleTimeout(int value) override;

    // --- The connection. ---
    // True starts a connect, whose end OnSocketConnected tells; false is DoClose(0).
    [[nodiscard]] virtual int SetConnected(bool on);
    // Delivers what has arrived, if delivery is on, says close_notify under TLS, and closes. With
    // the code 0 and Linger on, the peer can still take all that was sent: see Farewell.
    void DoClose(int code) { (void)Close(code); }
    // DoClose(0), which then waits until the peer has everything, if there is a Timeout and nothing
    // waits further out. It fails if that stays open.
    [[nodiscard]] int CloseInOrder();
    // The end of an upload: waits until all output is sent and, under TLS, for the peer's answer to
    // close_notify; then closes. After a failure the connection is left as it is.
    [[nodiscard]] int CloseAndWait();
    // Closes without delivering or sending anything more. With `reset`, so that the peer sees it.
    void Abort(int code, bool reset = false);
    // Abort for an operation that has failed. Its result and text stay; success closes nothing.
    int AbortAfterFailure(int result, int closeCode = 0);
    // Ready for data: the proxy is passed, and the TLS handshake is complete.
    bool IsConnected() const;
    // TCP and the proxy alone.
    bool IsTransportUp() const { return link_.connected && proxy_ == nullptr; }
    bool IsConnecting() const { return link_.connecting; }
    // The proxy's negotiation or the first TLS handshake is under way.
    bool IsNegotiating() const;
    // Changes whenever a socket is opened or closed.
    std::uint64_t ConnectionSerial() const { return serial_; }
    // Outside any other call it also ends a connection that the peer has closed behind bytes which
    // AcceptData holds back.
    int DoEvents() override;

    // --- Receiving. ---
    // False holds the bytes back, and the peer's close behind them. A close switches it on again.
    void SetAcceptData(bool on);
    bool GetAcceptData() const { return link_.acceptData; }
    // The terminator of lines; without one, bytes are delivered as they come, each piece as a line.
    void SetEol(std::string_view terminator);
    // On: CR, LF or both end a line. Off: no terminator.
    void SetLineMode(bool on);
    // Without a terminator, pieces are as large as the reads and not cut to MaxLineLength.
    void SetWholeBlocks(bool on) { input_.rule.wholeBlocks = on; }
    [[nodiscard]] int SetMaxLineLength(int length);
    int GetMaxLineLength() const { return input_.rule.capacity; }
    // Above 0, SplitRecords cuts records of that length.
    void SetRecordLength(int length) { recordLength_ = length; }
    int GetRecordLength() const { return recordLength_; }
    // Whether the receive loop of this connection is running, further out in the stack.
    bool IsReceiving() const { return link_.receiving; }
    // Whether bytes have arrived that are not delivered yet.
    bool HasUnreadInput() const;
    // Whether DeliverArrived would have something to tell that a send should know: the peer's
    // close, or under TLS what may be one.
    bool MayHaveBeenClosed() const;
    // Delivers what has arrived by now, and then the peer's close, which is its result. Not for the
    // receive loop.
    [[nodiscard]] int DeliverArrived();

    // --- Sending. ---
    // One attempt with up to platform::Socket::kMaxPieces pieces, as one stream of bytes. 10035,
    // the one result without an error text, when only `sent` of them were taken: the rest stays the
    // caller's, and OnAfterSend tells when to go on. It obeys "MaxTransferRate".
    [[nodiscard]] int SendOnce(std::span<const std::string_view> pieces, std::size_t& sent,
                               MaskedCopy masked = {});
    // Waits until the system has all the bytes. With `notify`, OnTransfer hears the count after
    // each wait; with `chunked`, BeforeSendChunk and AfterSendChunk run around the bytes.
    [[nodiscard]] int SendBytes(std::string_view bytes, bool notify = false, bool chunked = false,
                                MaskedCopy masked = {});
    // SendBytes with a Timeout, else one attempt, whose count LastSendCount tells.
    [[nodiscard]] virtual int Send(std::string_view bytes, MaskedCopy masked = {});
    std::size_t LastSendCount() const { return link_.lastSendCount; }
    // False from a send that blocked until OnAfterSend.
    bool IsReadyToSend() const { return link_.readyToSend; }
    // Asks for an OnAfterSend behind the messages that are queued: for who sends in turns.
    void PostWritable() { Post(platform::Event::Write); }
    // Whether bytes that count as sent have not reached the system yet.
    virtual bool HasUnsentOutput() const { return !output_.IsEmpty(); }
    std::size_t UnsentBytes() const { return output_.Size(); }
    // Offers them to the system once more: true while some remain and the socket is sound.
    bool IsOutputBlocked();
    // Waits until there are none, or the connection is gone.
    [[nodiscard]] int WaitUntilSent();
    // The same, but it is a failure when the connection goes first.
    [[nodiscard]] int SendRemainingOutput();
    // The socket has failed, and no wait will see its close: that is up to the receive loop, which
    // is running further out.
    bool HasFailedWhileReceiving() const { return link_.receiving && GetSocket().Failure() != 0; }
    // The same before a close: under TLS it goes on until close_notify is sent too.
    [[nodiscard]] int FinishSending();

    // --- TLS. ---
    // Whether connections start with a handshake. It never ends TLS on an open one.
    void SetSslActive(bool on) { sslWanted_ = sslActive_ = on; }
    bool IsSslActive() const { return sslActive_; }
    // Null on a plain connection.
    TlsChannel* GetTlsChannel() const;
    // Ends TLS and leaves the connection open and plain. With "GracefullyShutDownSSL" it exchanges
    // close_notify with the peer first, and waits for that.
    [[nodiscard]] int StopSsl();
    // Empty until the host sets it; a derived class may choose what holds until then.
    std::optional<bool> GracefulTlsShutdownSetting() const { return gracefulTlsShutdown_; }
    virtual bool ShutsTlsDownGracefully() const { return gracefulTlsShutdown_.value_or(false); }
    // For a data connection, which is to speak TLS like its control connection: the settings, the
    // server's name, our certificate and the accepted one. It offers the other's session if asked;
    // else its own last one, if Tls().reuseSession is on. All this holds until Init.
    void CopyTlsSettings(TcpSocket& other, bool withSession = false);
    // Without the settings: as the other's latest connection was made.
    void BorrowTls(TcpSocket& other, bool withSession);

    // Makes code and text those of the running operation, and returns the code.
    virtual int SetPendingError(int code, std::string_view text) {
        return ReportFailure(code, text);
    }

    void HandleMessage(const platform::Message& message) override;
    void HandleEvent(const platform::Message& message);
    const SettingTable& GetSettingTable() const override;

protected:
    enum class TlsPhase : std::uint8_t { None, Handshaking, Established };

    // --- Notifications. With a code other than 0, the error text says why. ---
    // TCP and the proxy are through, or have failed.
    virtual void OnSocketConnected(int /*code*/) {}
    // A connection that had come about is closed.
    virtual void OnClose(int /*code*/) {}
    // The bytes are valid during the call, whatever it does to the connection.
    virtual void OnDataIn(std::string_view /*bytes*/, bool /*endOfLine*/) {}
    // A record of SplitRecords.
    virtual void OnRawData(std::string_view /*bytes*/, bool /*endOfLine*/) {}
    // There is room for output, and none is queued.
    virtual void OnAfterSend() {}
    virtual void OnError(int /*code*/, const char* /*text*/) {}
    virtual void OnConnectionStatus(const char* /*event*/, int /*code*/) {}
    virtual void OnFirewallResponse(std::string_view /*bytes*/) {}
    virtual void OnSslHandshakeComplete() {}
    virtual void OnSslLog(const char* /*text*/) {}
    virtual void OnSslError(int code, const char* text) { OnError(code, text); }
    virtual void OnServerCertificate(const PeerCertificate& /*certificate*/, bool& /*accept*/) {}
    virtual void OnSslConnectionRequest(CertificateChoice& /*choice*/) {}
    // These three belong to SendBytes, which ends with a result other than 0.
    virtual int OnTransfer(std::int64_t /*bytesSent*/) { return 0; }
    virtual int BeforeSendChunk(std::string_view /*bytes*/) { return 0; }
    virtual int AfterSendChunk(std::string_view /*bytes*/) { return 0; }

    // Queues a request to the proxy whole, past TLS. Only the masked copy may be logged.
    [[nodiscard]] virtual int SendRaw(std::string_view bytes, std::string_view masked);
    // Our identity and, on the platform path, the credentials: 270 or 273.
    [[nodiscard]] int PrepareTls(TlsRole role);
    // By which a listener's texts name it.
    virtual int ConnectionId() const { return 0; }
    // The engine that Tls() chooses.
    [[nodiscard]] virtual int CreateTlsChannel(TlsRole role, TlsCallbackAdapter& adapter,
                                               std::unique_ptr<TlsChannel>& channel);
    // Starts the handshake on the open connection. A failure closes it, with that code.
    int BeginTls(TlsRole role);
    // The same for a connection that was plain so far: bytes that came unprotected are dropped.
    int UpgradeToTls(TlsRole role);
    // In OnClose: how far TLS had come.
    TlsPhase TlsPhaseAtClose() const { return tlsPhaseAtClose_; }

    // Whether the open connection has another client certificate than what counts for a new one.
    bool HasOtherCertificate();
    // From now on connections are made as the host has chosen by now, until it is forgotten.
    void KeepChoices();
    void ForgetChoices();
    // For a reset that is to keep the proxy record: puts one in, or none, and returns the old one.
    std::unique_ptr<FirewallSettings> ReplaceFirewall(std::unique_ptr<FirewallSettings> other) {
        firewall_.swap(other);
        return other;
    }
    // False where the protocol has confirmed before the close that everything has arrived.
    virtual bool NeedsFarewell() const { return true; }
    // In place of ChosenFirewall() from the next connection on; null for that again.
    void SetConnectionProxy(std::unique_ptr<FirewallSettings> proxy) {
        connectionProxy_ = std::move(proxy);
        bypassesProxy_ = false;
    }
    // Asked by DoClose(0). With true the derived class has a last word to say, and closes after it.
    virtual bool PostponesClose() { return false; }
    // Off, until the connection closes: the protocol itself calls NoteTransfer, for what belongs to
    // its operation.
    void SetBytesRestartClock(bool on) { link_.bytesRestartClock = on; }
    // Forgets the connection without a notification. Who keeps state of one extends it.
    virtual void CloseSocket(platform::CloseMode mode);
    // Makes an accepted socket this object's connection.
    [[nodiscard]] int AdoptSocket(platform::Socket& accepted, const platform::Address& peer);
    // Hands the bytes to OnRawData in records, and keeps what is short of one.
    void SplitRecords(std::string_view bytes);
    // The last part of DoEvents.
    void FinishHeldClose();

private:
    class TlsLink;
    // Told when the receive loop has ended, so that their handlers can wait for bytes.
    enum class Notice : std::uint8_t { None, TunnelUp, TlsEstablished };

    // What a close forgets.
    struct Link {
        bool connecting = false;
        bool connected = false;
        bool acceptData = true;
        bool receiving = false;
        bool readyToSend = true;
        bool upgraded = false;  // it was plain before TLS
        bool stoppingTls = false;
        bool inputEnded = false;  // the close is due, behind what is queued
        bool endedByTls = false;
        bool bytesRestartClock = true;
        Notice notice = Notice::None;
        int closeCode = 0;
        std::string closeText;  // of TLS; the handlers before the close may change the error text
        std::size_t lastSendCount = 0;
    };

    void NoteBytes() {
        if (link_.bytesRestartClock) {
            NoteTransfer();
        }
    }
    int ResolveRemoteHost();
    bool IsRemoteHostResolved();
    int StartConnect();
    int ChooseTarget(std::unique_ptr<ProxyHandshake>& handshake);
    int OpenAndConnect();
    void FinishConnect(int code);
    int ApplyOptions();
    std::shared_ptr<Farewell> Close(int code);
    int AwaitFarewell(Farewell& farewell);
    void EndConnection(int code, platform::CloseMode mode);
    void WatchIdleTime();
    void OnIdleTimer();

    void RunProxyStep(ProxyStep& step);
    void FailProxy(const std::string& errorText, const std::string& eventText);

    void ProcessReceived(bool beforeClose);
    void DeliverBeforeClose(bool everything);
    bool MayDeliver() const;
    bool MayRead() const;
    bool DeliverQueued(std::uint64_t serial, std::uint64_t until, bool restToo);
    void ReadBlock();
    std::size_t ReadInto(std::span<char> buffer);
    void ReceiveFromProxy(std::string_view bytes);
    void ReceiveRecords(std::span<char> bytes);
    void EndByTls(int code);
    void SendCloseNotify();
    void TellNotice();
    void CloseAfterPeer();

    int SendPlain(std::span<const std::string_view> pieces, std::size_t& sent);
    int SendThroughTls(std::span<const std::string_view> pieces, std::size_t& sent);
    void RecordSent(std::span<const std::string_view> pieces, std::size_t sent, MaskedCopy masked);
    int FlushOutput();
    void OnWritable();
    int WaitUntilWritable(std::uint64_t serial);
    int ReportLostConnection();

    template <auto kGetter, auto kSetter>
    int ConfigAccessors(const ConfigSetting& request, ByteString& reply);
    int ConfigFirewallData(const ConfigSetting& request, ByteString& reply);
    int ConfigGracefulShutdown(const ConfigSetting& request, ByteString& reply);
    int ConfigInBufferSize(const ConfigSetting& request, ByteString& reply);
    int ConfigOutBufferSize(const ConfigSetting& request, ByteString& reply);
    int ConfigKeepAlive(const ConfigSetting& request, ByteString& reply);
    int ConfigKeepAliveTime(const ConfigSetting& request, ByteString& reply);
    int ConfigKeepAliveInterval(const ConfigSetting& request, ByteString& reply);
    int ConfigLinger(const ConfigSetting& request, ByteString& reply);
    int ConfigLingerTime(const ConfigSetting& request, ByteString& reply);
    int ConfigLogPackets(const ConfigSetting& request, ByteString& reply);
    int StoreRemoteHost(std::string_view host);
    int ConfigNoDelay(const ConfigSetting& request, ByteString& reply);
    int ConfigSocketHandle(const ConfigSetting& request, ByteString& reply);
    int ConfigSplitLines(const ConfigSetting& request, ByteString& reply);
    TcpOptions& OwnOptions() { return Options(); }

    std::string remoteHost_;
    std::optional<platform::Address> remoteAddress_;  // empty until a look-up was tried
    std::uint64_t resolvedAt_ = 0;                    // 0: a connection has used it
    platform::Address peer_;
    int remotePort_ = 0;
    int localPort_ = 0;
    bool bindIPv6Address_ = true;
    KeptText remoteAddressText_;
    KeptText peerText_;
    KeptText localText_;
    KeptText firewallHostText_;

    std::unique_ptr<FirewallSettings> firewall_;
    std::unique_ptr<FirewallSettings> connectionProxy_;
    std::string proxyExceptions_;
    std::unique_ptr<ConnectionChoices> choices_;
    bool bypassesProxy_ = false;             // the latest connection, as an exception
    std::unique_ptr<ProxyHandshake> proxy_;  // from the connect until the tunnel is up

    bool sslWanted_ = false;  // for the next connection
    bool sslActive_ = false;  // on this one, where an upgrade or StopSsl may have changed it
    TlsPhase tlsPhaseAtClose_ = TlsPhase::None;
    std::optional<bool> gracefulTlsShutdown_;
    std::shared_ptr<TlsLink> tls_;

    Link link_;
    std::uint64_t serial_ = 0;
    int lastCloseCode_ = 0;
    ByteQueue input_;
    int recordLength_ = 0;
    std::string record_;
    OutputQueue output_;
    RateLimit rate_;
};
