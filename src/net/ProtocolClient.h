// The base of the protocols that send a command and wait for its reply: their operations,
// connecting and closing with a wait, the TLS start modes, and the reply. A wait that fails leaves
// the connection as it is, except for that of a connect or a handshake.
//
// An operation is what a host calls: an upload, a search, a post. It takes all that it is to do
// from the properties before it waits for anything, and works on that copy:
//
//     int Mailer::Send() {
//         return RunOperation(kBusy, [this] { return SendMessage(order_); });
//     }
//     void Mailer::TakeOrder() { order_ = message; }  // what a handler sets now is for the next
//     one
#pragma once

#include <cstdint>
#include <new>
#include <optional>
#include <string>
#include <string_view>

#include "net/tcp/TcpClient.h"

class ProtocolClient : public TcpClient {
public:
    using SslStartMode = ::SslStartMode;

    void Init() override;

    // --- Operations. One runs at a time; handlers get the failure `busy` for another. ---
    bool IsBusy() const { return operation_.has_value(); }
    // Ends the running operation with 301.
    void InterruptOperation();

    // --- Connecting and closing. ---
    // The Connected property: waits for a connect if Timeout or "ConnectionTimeout" is set.
    [[nodiscard]] int SetConnected(bool on) override;
    // 0 at once when connected. Delivery is held until the connection stands, and on afterwards.
    [[nodiscard]] int ConnectAndWait();
    [[nodiscard]] int ConnectTo(const char* host, int port);
    // With a Timeout and Linger on, it first waits until all output is sent, and fails if that is
    // lost.
    [[nodiscard]] int Disconnect();
    // Waits for the peer's close and returns its code.
    [[nodiscard]] int WaitForDisconnect();
    int GetConnectionTimeout() const { return protocol_.connectionTimeoutSeconds; }

    // --- TLS. ---
    SslStartMode GetSSLStartMode() const { return protocol_.sslStartMode; }
    // Automatic and Implicit switch TLS on for the next connect, the others off. An operation goes
    // by the mode that it began with.
    void SetSSLStartMode(SslStartMode mode);
    bool GetSSLEnabled() const { return GetSSLStartMode() != SslStartMode::None; }
    void SetSSLEnabled(bool on);
    // After the server has accepted STARTTLS or the like: StartTls, and the wait for its end.
    [[nodiscard]] int StartTlsCommandUpgrade();

    // --- Commands and replies. A reply is what arrives up to the next end of a line. ---
    // Sends the command, a blank and the argument if there is one, and the line end; without a
    // command it only waits. It does not check them for line ends of their own.
    [[nodiscard]] int SendCommand(std::string_view command, std::string_view argument = {},
                                  std::string_view lineEnd = "\r\n", MaskedCopy masked = {});
    [[nodiscard]] int SendDataAndWait(std::string_view bytes, bool wait, MaskedCopy masked = {});
    // 301 also when the connection is lost.
    [[nodiscard]] int WaitForReply();
    [[nodiscard]] int Send(std::string_view bytes, MaskedCopy masked = {}) override;
    ByteString& Reply() { return reply_; }
    void SetAwaitingReply(bool on);
    // On, as it starts: delivery is held after each reply, until the next one is asked for.
    void SetPauseAfterReply(bool on) { protocol_.pauseAfterReply = on; }
    bool PausesAfterReply() const { return protocol_.pauseAfterReply; }

    // Also ends a wait for a connect or a handshake.
    int SetPendingError(int code, std::string_view text) override;

    // --- Settings that derived classes act on. ---
    virtual bool GetMaskSensitive() const { return protocol_.maskSensitive; }
    bool UsesExtendedDst() const { return protocol_.useExtendedDst; }
    bool ClosesStreamAfterTransfer() const { return protocol_.closeStreamAfterTransfer; }
    ByteString& TransferText() { return transferText_; }

    const SettingTable& GetSettingTable() const override;

protected:
    // Becomes busy, takes the order, and runs `work` to its end. The result is the first failure,
    // with its text; a success leaves none of an earlier one.
    template <class Work>
    [[nodiscard]] int RunOperation(const Failure& busy, Work&& work) {
        if (IsBusy()) {
            return ReportFailure(busy);
        }
        operation_.emplace();
        return ContinueOperation([&] {
            RETURN_IF_ERROR(StartOperation());
            return work();
        });
    }
    // The next piece of work of an operation that went on in the background.
    template <class Work>
    [[nodiscard]] int ContinueOperation(Work&& work) {
        int code = 0;
        try {
            code = work();
        } catch (const std::bad_alloc&) {
            // It may have been in the middle of an exchange, whose rest would answer the next one.
            code = AbortWithoutMemory();
        }
        return code == 0 && WaitsInBackground() ? 0 : EndOperation(code);
    }
    [[nodiscard]] int EndOperation(int code);
    // The first failure counts; each call answers that.
    int Fail(int code, std::string_view text);
    int Fail(const Failure& failure) { return Fail(failure.code, failure.text); }
    bool HasFailed() const { return operation_->failure != 0; }
    // A part of the operation has ended. Its failure is the result, and the operation may still
    // answer it in other words.
    [[nodiscard]] int TakeFailure();
    // After every event and every wait: whether the operation may go on.
    [[nodiscard]] int CheckOperation();

    // Copies or shares what the properties say, before the operation waits for anything.
    virtual void TakeOrder() {}
    // Whether the open connection leads where the order wants it, with its account. Else it is
    // closed before the work begins.
    virtual bool SuitsOrder() { return true; }
    virtual bool WaitsInBackground() const { return false; }
    // Cleans up. The client is still busy, and the result stands, unless this fails the operation.
    virtual void OnOperationEnding(int /*code*/) {}

    void OnConnected(int code) override;
    void OnDisconnected(int code) override;
    void CloseSocket(platform::CloseMode mode) override;
    // Collects the reply. An override calls it for what belongs to the reply.
    int FireDataIn(std::string_view bytes, bool endOfLine) override;

    // Runs before each step of WaitForReply, and ends it with a result other than 0. Who has more
    // to do than waiting calls PostToSelf.
    virtual int PollReply() { return 0; }

    // In the modes Explicit and None a connection starts plain.
    void ApplySslStartMode();

private:
    struct Protocol {
        SslStartMode sslStartMode = SslStartMode::None;
        int connectionTimeoutSeconds = 0;
        bool awaitingReply = false;
        bool pauseAfterReply = true;
        bool maskSensitive = false;
        bool useExtendedDst = true;
        bool closeStreamAfterTransfer = true;
        int disconnectCode = 0;
    };
    // How the connect or handshake that is awaited has ended.
    struct ConnectResult {
        bool known = false;
        int code = 0;
        std::string text;
    };

    struct Operation {
        Operation() {}  // clang 14 finds no default one while the class around it is open

        int failure = 0;
        ByteString failureText;
    };

    int StartOperation();
    int AbortWithoutMemory();
    void StartStep();
    void StartStepClock();
    int StartConnecting();
    int WaitForConnect();

    std::optional<Operation> operation_;
    Protocol protocol_;
    ConnectResult connectResult_;
    std::uint64_t repliesCompleted_ = 0;
    ByteString reply_;
    ByteString transferText_;
};
