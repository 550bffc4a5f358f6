// The second connection of an FTP session, opened anew for each transfer. Its bytes go to the
// transfer that is attached, and its events are raised as those of the control connection.
#pragma once

#include <memory>
#include <string>

#include "net/server/FtpDataSocket.h"

class FtpTransfer;

class FtpDataConnection final : public FtpDataSocket {
public:
    explicit FtpDataConnection(SocketBase& control) : control_(control) { SetOwner(control); }

    // Null for none.
    void Attach(FtpTransfer* transfer) { transfer_ = transfer; }
    // Whether the next connection speaks TLS. Its handshake waits for the server's answer to the
    // command: some servers lose a hello that comes before.
    void SetSecure(bool on);
    bool AwaitsAnswer() const { return awaitsAnswer_; }
    // Whether the latest connection has got as far as a handshake.
    bool HasTriedTls() const { return hasTriedTls_; }
    // The server has answered the command without refusing it, or seems to wait for the handshake.
    void OnAccepted();
    // Stops listening and ends the connection with a reset, without close_notify: after an orderly
    // close a server takes a short upload for complete.
    void BreakOff();
    // The server has ended TLS behind its last byte, and may wait for our close before it replies.
    bool IsDrainedAfterTls() const;

private:
    int CreateTlsChannel(TlsRole role, TlsCallbackAdapter& adapter,
                         std::unique_ptr<TlsChannel>& channel) override;
    void CloseSocket(platform::CloseMode mode) override;
    int FireConnected(int code, const char* description) override;
    int FireDataIn(std::string_view bytes, bool endOfLine) override;
    int FireDisconnected(int code, const char* description) override;
    int FireError(int code, const char* text) override;
    int FireSSLStatus(const char* message) override;
    int FireSSLServerAuthentication(const PeerCertificate& certificate, bool& accept) override;

    SocketBase& control_;
    FtpTransfer* transfer_ = nullptr;
    bool awaitsAnswer_ = false;  // before the handshake
    bool hasTriedTls_ = false;
    std::string certificateFault_;
};
