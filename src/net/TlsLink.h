// A socket's channel, with the adapter through which the channel reaches the socket. Whoever calls
// into the channel holds the link meanwhile, since a handler may make the socket let go of it.
#pragma once

#include <memory>

#include "net/tcp/TcpSocket.h"

class TcpSocket::TlsLink final : public TlsCallbackAdapter {
public:
    TlsLink(TcpSocket& socket, TlsRole role) : socket_(&socket), role_(role) {}
    void Detach() { socket_ = nullptr; }
    bool IsServer() const { return role_ == TlsRole::Server; }

    void ReportError(int code, const char* text) override;
    void Log(const char* text) override;
    void VerifyPeerCertificate(const PeerCertificate& certificate, bool& accept) override;
    int SendRecordData(std::string_view bytes) override { return Output().Append(bytes); }
    int Fail(int code, const char* text) override;
    int FailQuietly(int code, const char* text) override;
    void OnHandshakeComplete() override;
    void DeliverData(std::string_view bytes) override;
    void SelectCertificate(CertificateChoice& choice) override;
    OutputQueue& Output() override { return socket_ == nullptr ? nowhere_ : socket_->output_; }
    bool IsClosed() const override { return socket_ == nullptr || !socket_->IsAlive(); }

    std::unique_ptr<TlsChannel> channel;

private:
    void KeepPresentedCertificate(std::string_view der);

    TcpSocket* socket_;
    const TlsRole role_;
    OutputQueue nowhere_;
};
