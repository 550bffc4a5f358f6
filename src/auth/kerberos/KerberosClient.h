// Our own Kerberos client: it asks a KDC for the token that logs a user in at a service.
// Set the user, the password or a keytab, the service and the KDC (SetRemoteHost); then
// Authenticate, which waits, and GetToken. The service's answer is not read.
#pragma once

#include "auth/kerberos/KdcTcpTransport.h"
#include "auth/kerberos/KerberosExchange.h"
#include "net/udp/UdpSocket.h"

class KerberosClient : public UdpSocket, public KerberosLog {
public:
    KerberosClient();

    void Init() override;
    // Also runs Init. An Interrupt of the owner ends our waits too, and its code page is ours.
    void SetOwner(SocketBase& owner);
    std::uint32_t GetCodePage() const override;

    // "user@REALM", "REALM/user" or "DOMAIN\user".
    void SetUser(std::string_view text) { state_->profile.SetUser(text); }
    [[nodiscard]] int SetPassword(std::string_view text);
    // As in "HTTP/host". A keytab without keys of the user replaces it with its own principal.
    void SetSpn(std::string_view text) { state_->profile.service = text; }
    bool HasKeytab() const { return !state_->profile.keytab.FileName().empty(); }
    void SetEncodeAuthToken(bool on) { state_->encodeAuthToken = on; }
    void SetLogKerberosPackets(bool on) { state_->logPackets = on; }
    // Names between commas, or "*" for the default.
    [[nodiscard]] int SetEncryptionTypes(std::string_view text);
    [[nodiscard]] int SetUseTcp(bool on);

    [[nodiscard]] int Authenticate();
    // In base64 with "EncodeAuthToken". Valid until the next Authenticate or Init.
    std::string_view GetToken() const;

    void Log(int level, std::string_view text, const char* kind) override;
    void LogMessage(KdcDirection direction, const char* name, std::string_view message) override;
    const SettingTable& GetSettingTable() const override;

protected:
    SocketBase* Owner() const { return owner_; }
    virtual void FireLog(int /*level*/, std::string_view /*text*/, const char* /*kind*/) {}
    virtual void LogPacket(KdcDirection /*direction*/, std::string_view /*text*/) {}

private:
    friend class KdcTcpTransport;

    // What Init forgets.
    struct State {
        KerberosProfile profile;
        bool usePlatform = false;
        bool logPackets = false;
        bool encodeAuthToken = false;
        bool useTcp = false;
        SecretString token, encodedToken;
    };

    int FireDataIn(std::string_view bytes, const char* sourceAddress, int sourcePort) override;
    int FireReadyToSend() override { return 0; }

    void Reset();
    int AuthenticateWithPlatform(State& state);
    void LogStart(const State& state);
    int RunExchange(State& state);
    int AskOverUdp(std::string_view request, ByteString& reply);
    int AskOverTcp(std::string_view request, ByteString& reply);
    int WaitForKdc(const std::function<bool()>& condition, std::uint64_t deadline);

    State& OwnState() { return *state_; }
    int ConfigEncryptionTypes(const ConfigSetting& request, ByteString& reply);
    int ConfigKeytab(const ConfigSetting& request, ByteString& reply);
    int ConfigUseTcp(const ConfigSetting& request, ByteString& reply);
    int ConfigOfSocket(const ConfigSetting& request, ByteString& reply);

    SocketBase* owner_ = nullptr;
    std::shared_ptr<State> state_;  // an exchange holds on to its own: a handler may run Init
    KdcTcpTransport tcp_{*this};
    bool busy_ = false;
    bool awaitsDatagram_ = false;
    std::string datagram_;
};

// The client inside an HTTP client, to whose log it writes.
class As2KerberosClient final : public KerberosClient {
public:
    void Log(int level, std::string_view text, const char* kind) override;

private:
    void LogPacket(KdcDirection direction, std::string_view text) override;
};
