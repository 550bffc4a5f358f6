// The client of SSH: the logon with its host key and its user, and automatic reconnection. Its
// operations log on as the properties said when they began.
#pragma once

#include "ssh/SshTransport.h"
#include "ssh/auth/SshCredentials.h"
#include "ssh/keys/SshHostKey.h"

class SshClient : public SshTransport {
public:
    // Also forgets user, password and the accepted host key.
    void Reset() override;

    // A failure leaves the connection closed.
    [[nodiscard]] int Logon();
    // With "AutoReconnect" 2, DoEvents goes on trying after a failure.
    [[nodiscard]] int LogonTo(const char* host, int port);
    void Logoff();
    [[nodiscard]] int SetConnected(bool on) override;
    // Also connects again, when that is due.
    int DoEvents() override;

    // --- Properties. ---

    ByteString sshHost;
    int sshPort = 22;

    const char* GetUser() const { return credentials_.user.c_str(); }
    void SetUser(const char* text) { credentials_.user = ViewOf(text); }
    const char* GetPassword() const { return credentials_.password.Data(); }
    [[nodiscard]] int SetPassword(const char* text) {
        return credentials_.password.Replace(ViewOf(text));
    }
    SshCredentials::Mode GetAuthMode() const { return credentials_.mode; }
    void SetAuthMode(SshCredentials::Mode mode) { credentials_.mode = mode; }
    const char* GetCompressionAlgorithms() { return Ssh().lists.compression.c_str(); }
    [[nodiscard]] int SetCompressionAlgorithms(const char* list);
    const char* GetEncryptionAlgorithms() { return Ssh().lists.encryption.c_str(); }
    [[nodiscard]] int SetEncryptionAlgorithms(const char* list);

    [[nodiscard]] int GetAcceptedHostKey(std::string_view& encoded);
    [[nodiscard]] int SetAcceptedHostKey(std::string_view encoded);
    [[nodiscard]] int GetCertEncoded(std::string_view& encoded);
    [[nodiscard]] int SetCertEncoded(std::string_view encoded);
    int GetCertStore(std::string_view& store) const { return credentials_.key.GetCertStore(store); }
    [[nodiscard]] int SetCertStore(std::string_view store);
    const char* GetCertStorePassword() const { return credentials_.key.GetCertStorePassword(); }
    [[nodiscard]] int SetCertStorePassword(const char* text) {
        return credentials_.key.SetCertStorePassword(text);
    }
    StoreType GetCertStoreType() const { return credentials_.key.GetCertStoreType(); }
    void SetCertStoreType(StoreType type) { credentials_.key.SetCertStoreType(type); }
    const char* GetCertSubject() { return credentials_.key.GetCertSubject(); }
    [[nodiscard]] int SetCertSubject(const char* subject);

    const SettingTable& GetSettingTable() const override;

protected:
    // An operation, or 143 where nothing can wait.
    template <class Work>
    [[nodiscard]] int RunSshOperation(Work&& work) {
        return CanWait() ? RunOperation(kSshBusy, work) : ReportFailure(kSshBusy);
    }
    // The whole way from no socket to a connection that serves the derived class, in an operation.
    [[nodiscard]] virtual int Connect();
    void TakeOrder() override;
    bool SuitsOrder() override;
    void OnOperationEnding(int code) override;
    void CloseSocket(platform::CloseMode mode) override;
    // By the server, while the host was away.
    void NoticeClose();
    int Dispatch(std::string_view payload) override;

    struct ReconnectAttempt {
        std::int64_t number;  // from 1
        std::int64_t left;    // -1 without a limit
    };
    // False ends the reconnection.
    virtual bool OnReconnecting(const ReconnectAttempt& /*attempt*/) { return true; }
    virtual void OnReconnected() {}

private:
    struct Reconnection {
        std::uint32_t mode = 0;
        std::uint32_t maxAttempts = 0;
        std::uint32_t intervalSeconds = 5;
        std::uint32_t attempts = 0;
        std::uint64_t nextAttemptTicks = 0;
        bool wanted = false;  // from a logon to a logoff
        bool running = false;

        bool IsExhausted() const { return maxAttempts > 0 && attempts >= maxAttempts; }
    };

    struct Order {
        std::string host;
        int port = 0;
        SshCredentials credentials;
        SshHostKeyPolicy policy;
    };
    // Where the open session leads, or the last one did.
    struct Target {
        std::string host;
        int port = 0;
        std::string user;
        SecretString password;
        std::string publicKey;
        SecretString keyStore;
    };

    bool HasOtherKey() const;
    bool AcceptsHostKey(const SshHostKey& key) override;
    int ConnectAndAuthenticate();
    int Authenticate();
    void Reconnect();
    void AttemptReconnection();
    template <auto kList, auto kFind, const char* kKind>
    int ConfigList(const ConfigSetting& request, ByteString& reply);
    int ConfigAuthority(const ConfigSetting& request, ByteString& reply);
    int ConfigGroupBits(const ConfigSetting& request, ByteString& reply);
    int ConfigTerminalSize(const ConfigSetting& request, ByteString& reply);

    SshCredentials credentials_;
    SshHostKeyPolicy policy_;
    Order order_;
    Target target_;
    CertManager acceptedHostKey_;
    Reconnection reconnection_;
    std::string authModeList_;
    bool kerberosDelegation_ = true;
};
