// A data connection that the server may open: it listens for one connection, and adopts it. It can
// also connect like any other client.
#pragma once

#include <cstdint>
#include <optional>

#include "net/tcp/TcpClient.h"

class FtpDataSocket : public TcpClient {
public:
    ~FtpDataSocket() override;

    void Init() override;

    // Listens on the address; the port 0 lets the system choose. With `expectedPeer`, connections
    // from other hosts are closed and the wait goes on. The accepted one is told by OnConnected,
    // under TLS after a handshake in which we are the client.
    [[nodiscard]] int Listen(const platform::Address& local,
                             const std::optional<platform::Address>& expectedPeer);
    void StopListening();
    bool IsListening() const { return listener_.IsOpen(); }
    int GetListeningPort() const;

    void HandleMessage(const platform::Message& message) override;

protected:
    // The reply on the control connection confirms a transfer.
    bool NeedsFarewell() const override { return false; }

private:
    std::uint32_t OpenListener(const platform::Address& local);
    void AcceptConnection();

    platform::Socket listener_;
    std::uint64_t listenerNumber_ = 0;
    std::optional<platform::Address> expectedPeer_;
};
