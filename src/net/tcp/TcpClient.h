// The connection that a component uses. What happens to it arrives in two stages: a notification
// (On...) prepares the arguments and calls a hook (Fire...). The hooks raise the events of
// NetEvents.h, which reach the host where the component lists them; a protocol overrides the hooks
// that drive it.
#pragma once

#include <string_view>

#include "net/tcp/TcpSocket.h"

class TcpClient : public TcpSocket {
public:
    // Starts a connect, or closes, without waiting. A close with the code 0 is in order: it answers
    // 10035 and stays open while output is unsent and Linger is on. Another code aborts.
    [[nodiscard]] int Connect(bool on, int code = 0);
    // Starts TLS on the open connection, or connects with it. OnConnected tells the end.
    [[nodiscard]] int StartTls();
    // The same, and waits for that. After a failure the connection is closed.
    [[nodiscard]] int StartTlsAndWait();

    const SettingTable& GetSettingTable() const override;

protected:
    void OnSocketConnected(int code) override;
    void OnClose(int code) override;
    void OnDataIn(std::string_view bytes, bool endOfLine) override { FireDataIn(bytes, endOfLine); }
    void OnAfterSend() override { OnSend(); }
    void OnError(int code, const char* text) override { FireError(code, text); }
    void OnConnectionStatus(const char* event, int code) override;
    void OnSslHandshakeComplete() override;
    void OnSslLog(const char* text) override { FireSSLStatus(text); }
    void OnServerCertificate(const PeerCertificate& certificate, bool& accept) override {
        OnSSLServerAuthentication(certificate, accept);
    }

    // Once for each connect: when the connection is ready for data, or has failed.
    virtual void OnConnected(int code);
    virtual void OnDisconnected(int code);
    virtual void OnSend() { FireReadyToSend(); }
    virtual void OnSSLStatus(const char* text) { FireSSLStatus(text); }
    virtual void OnSSLServerAuthentication(const PeerCertificate& certificate, bool& accept) {
        FireSSLServerAuthentication(certificate, accept);
    }

    // Their results are those of the handlers, and the socket goes on whatever they are.
    virtual int FireConnected(int code, const char* description);
    virtual int FireDataIn(std::string_view /*bytes*/, bool /*endOfLine*/) { return 0; }
    virtual int FireDisconnected(int code, const char* description);
    virtual int FireError(int code, const char* text);
    virtual int FireReadyToSend();
    virtual int FireConnectionStatus(const char* event, int code, const char* description);
    virtual int FireSSLStatus(const char* message);
    virtual int FireSSLServerAuthentication(const PeerCertificate& certificate, bool& accept);

    // "OK" for 0, else a copy of the error text, which a handler may replace.
    std::string DescribeResult(int code);

private:
    int ConfigRemoteHostName(const ConfigSetting& request, ByteString& reply);
};
