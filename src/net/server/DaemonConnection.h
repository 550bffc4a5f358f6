// One connection that a listener has accepted. It has no sink: what happens to it goes to the
// listener's hooks, with its id.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "net/tcp/TcpSocket.h"

class TcpDaemon;

inline constexpr Failure kBusySendingFile{703, "Component is busy."};

class DaemonConnection : public TcpSocket {
public:
    // Every delivery and every operation holds the connection, which keeps the object and its id.
    // The last hold of a closed connection deletes it.
    class Hold {
    public:
        explicit Hold(DaemonConnection& connection) : connection_(connection) {
            ++connection_.holds_;
        }
        Hold(const Hold&) = delete;
        Hold& operator=(const Hold&) = delete;
        ~Hold();

    private:
        DaemonConnection& connection_;
    };

    explicit DaemonConnection(TcpDaemon& daemon);

    int Id() const { return id_; }
    const char* IdText() const { return idText_.c_str(); }
    // Unlike the id, it is not used again.
    std::uint32_t Uid() const { return uid_; }
    // These stay after the close.
    const char* GetRemoteHost() { return GetConnectedAddressText(); }
    const char* GetLocalAddress() override { return localAddress_.c_str(); }
    CertStore& Certificates() override;
    virtual bool IsSendingFile() const { return false; }
    // False in ConnectionRequest, where nothing can be sent yet.
    bool IsAccepted() const { return accepted_; }

    // It can only be closed.
    [[nodiscard]] int SetConnected(bool on) override;
    void HandleMessage(const platform::Message& message) override;

protected:
    int ConnectionId() const override { return id_; }
    void OnClose(int code) override;
    void OnDataIn(std::string_view bytes, bool endOfLine) override;
    void OnRawData(std::string_view bytes, bool endOfLine) override;
    void OnAfterSend() override;
    void OnError(int code, const char* text) override;
    void OnSslHandshakeComplete() override;
    void OnSslLog(const char* text) override;
    void OnServerCertificate(const PeerCertificate& certificate, bool& accept) override;
    void OnSslConnectionRequest(CertificateChoice& choice) override;

private:
    friend class TcpDaemon;

    [[nodiscard]] int Attach(std::uint32_t uid, platform::Socket& accepted,
                             const platform::Address& peer);
    void StartServerTls(std::uint64_t deadline);
    void ReportUnfinishedHandshake(int code);

    TcpDaemon& daemon_;
    int id_ = 0;
    std::uint32_t uid_ = 0;
    int holds_ = 0;
    bool accepted_ = false;  // the host has not refused it, and it is counted
    std::uint64_t handshakeDeadline_ = kNever;
    std::string idText_;
    std::string localAddress_;
};
