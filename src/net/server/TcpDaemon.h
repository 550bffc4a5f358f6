// The listening server: it accepts clients, screens them, gives each an id and the listener's
// options, and reports what happens to them. No step of it walks all connections.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "net/SocketBase.h"
#include "net/server/ConnectionTable.h"

class TcpDaemon : public SocketBase {
public:
    // Closes the listener and all connections first, and drops what is unsent.
    void Init() override;

    // --- Listening. ---
    bool IsListening() const { return IsSocketOpen(); }
    // Accepted connections stay open when it stops.
    [[nodiscard]] int SetListening(bool on);
    // Stops listening and closes all connections, dropping what is unsent.
    void Shutdown();
    [[nodiscard]] int SetLocalHost(const char* text) override;
    [[nodiscard]] int SetLocalPort(int port);
    // With the port 0, while listening: the one that the system chose.
    int GetLocalPort() const;
    [[nodiscard]] int SetMaxConnections(int count);

    // --- What new connections get. ---
    int GetDefaultTimeout() const { return listener_.defaultTimeout; }
    void SetDefaultTimeout(int seconds) { listener_.defaultTimeout = seconds; }
    bool GetKeepAlive() const { return Options().keepAlive; }
    void SetKeepAlive(bool on) { Options().keepAlive = on; }
    SslStartMode GetSSLStartMode() const { return listener_.sslStartMode; }
    void SetSSLStartMode(SslStartMode mode) { listener_.sslStartMode = mode; }
    bool GetSSLEnabled() const { return GetSSLStartMode() != SslStartMode::None; }
    void SetSSLEnabled(bool on);
    bool GetSSLAuthenticateClients() { return Tls().authenticateClients; }
    void SetSSLAuthenticateClients(bool on) { Tls().authenticateClients = on; }
    virtual bool GetMaskSensitive() const { return listener_.maskSensitive; }

    // --- Connections. A closed one keeps its id while an operation on it is under way. ---
    int GetConnectionCount() const { return connectionCount_; }
    bool HasConnection(int id) const { return table_.Find(id) != nullptr; }
    // Null for an id that names none. Hold it across events and waits.
    DaemonConnection* FindConnection(int id) const { return table_.Find(id); }
    int HighestConnectionId() const { return table_.HighestId(); }
    [[nodiscard]] int CheckConnectionId(int id);
    // Connected, and past the handshake if there is one.
    bool IsConnectionReady(int id) const;

    // These answer 126 for an id that names no connection.
    [[nodiscard]] int SetConnected(int id, bool on);
    // While Linger is on and output is unsent, it waits if the connection has a Timeout, and
    // answers 10035 otherwise.
    [[nodiscard]] int Disconnect(int id) { return SetConnected(id, false); }
    [[nodiscard]] int InterruptConnection(int id);
    // TcpSocket::Send of the connection; the first answers 703 while a file is being sent.
    [[nodiscard]] int SendToConnection(int id, std::string_view bytes);
    [[nodiscard]] int SendInternal(int id, std::string_view bytes);

    void HandleMessage(const platform::Message& message) override;
    const SettingTable& GetSettingTable() const override;

protected:
    virtual std::unique_ptr<DaemonConnection> CreateConnection();
    // Checks that the listener can speak TLS, before it starts.
    [[nodiscard]] virtual int PrepareTls();

    virtual void OnConnected(int id, int code, const char* text) { FireConnected(id, code, text); }
    virtual void OnDisconnected(int id, int code, const char* text) {
        FireDisconnected(id, code, text);
    }
    virtual void OnConnectionData(DaemonConnection& connection, std::string_view bytes,
                                  bool endOfLine);

    // They raise the events of DaemonEvents.h.
    int FireConnected(int id, int code, const char* text);
    int FireConnectionRequest(const char* address, int port, bool& accept);
    int FireDataIn(int id, std::string_view bytes, bool endOfLine);
    int FireDisconnected(int id, int code, const char* text);
    int FireError(int id, int code, const char* text);
    int FireListenerError(int code, const char* text) { return FireError(0, code, text); }
    int FireReadyToSend(int id);
    int FireSSLClientAuthentication(int id, const PeerCertificate& certificate, bool& accept);
    int FireSSLStatus(int id, const char* message);
    int FireSSLConnectionRequest(int id, CertificateChoice& choice);

    // Runs an operation while it holds the connection, whose failure becomes the listener's.
    template <class Operation>
    int OnConnection(int id, Operation operation) {
        DaemonConnection* connection = table_.Find(id);
        if (connection == nullptr) {
            return ReportFailure(kInvalidId);
        }
        const DaemonConnection::Hold hold(*connection);
        const int code = operation(*connection);
        return code == 0 ? 0 : ReportFailure(code, connection->LastErrorText());
    }

private:
    friend class DaemonConnection;

    static constexpr Failure kInvalidId{126, "Invalid ConnectionId"};

    struct Listener {
        int localPort = 0;
        int maxConnections = 1000;
        int maxLineLength = ByteQueue::kDefaultCapacity;
        int defaultTimeout = 0;
        int handshakeTimeoutSeconds = 0;
        std::int8_t linger = 1;
        bool hasListened = false;
        bool maskSensitive = false;
        SslStartMode sslStartMode = SslStartMode::None;
        std::string allowedClients = "*";
    };

    bool StartsTlsOnAccept() const;
    int Listen();
    void AcceptConnection();
    int AddConnection();
    void Admit(DaemonConnection& connection, platform::Socket& accepted,
               const platform::Address& peer);
    bool Screen(DaemonConnection& connection);
    void Configure(DaemonConnection& connection);
    void LendTls(DaemonConnection& connection);
    void OnAccepted(DaemonConnection& connection);
    std::uint64_t HandshakeDeadline(const DaemonConnection& connection) const;
    void ReleaseConnection(int id) { table_.Remove(id); }
    int Close(DaemonConnection& connection);

    template <auto kField>
    int ConfigKeepAliveNumber(const ConfigSetting& request, ByteString& reply);
    template <auto kField>
    int ConfigOptional(const ConfigSetting& request, ByteString& reply);
    int ConfigBindExclusively(const ConfigSetting& request, ByteString& reply);
    int ConfigCipherSuites(const ConfigSetting& request, ByteString& reply);
    int ConfigConnectionList(const ConfigSetting& request, ByteString& reply);
    int ConfigConnectionUid(const ConfigSetting& request, ByteString& reply);
    int ConfigLinger(const ConfigSetting& request, ByteString& reply);
    int ConfigLogPackets(const ConfigSetting& request, ByteString& reply);
    int ConfigMaskSensitive(const ConfigSetting& request, ByteString& reply);
    int ConfigMaxConnections(const ConfigSetting& request, ByteString& reply);
    int ConfigSocketHandle(const ConfigSetting& request, ByteString& reply);
    DaemonConnection* FindForSetting(const ConfigSetting& request);
    TcpOptions& OwnOptions() { return Options(); }

    Listener listener_;
    ConnectionTable table_;
    int connectionCount_ = 0;
    std::uint32_t lastUid_ = 0xFFFFFF;
};
