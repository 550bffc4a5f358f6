// Our own TLS, from SSL 3.0 to TLS 1.3 and in both roles, for one connection.
//
// The engine cuts the received bytes into records and messages, and lets through only what may
// come at that point. The record layer protects; a handshake object, while there is one, agrees on
// the keys. The settings are copied when the engine is made. The owner is borrowed.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "net/TlsChannel.h"
#include "net/tls/RenegotiationLimit.h"
#include "net/tls/engine/handshake/TlsHandshake.h"

// How a server lets the host choose another certificate for one client.
struct TlsIdentitySelector {
    // The selection that stands, with which the event starts.
    std::function<int(CertificateChoice& choice)> describe;
    std::function<int(const CertificateChoice& choice, TlsIdentityPtr& identity)> load;
};

struct TlsEngineSetup {
    TlsRole role;
    const TlsSettings& settings;
    std::string_view serverName = {};  // a client sends it, and checks the certificate against it
    TlsIdentityPtr identity = {};
    TlsSessionPtr session = {};  // a client offers it, if it was made with that server name
    TlsIdentitySelector selector = {};
    TlsEngineOptions options = {};
};

class TlsEngine final : public TlsChannel, private TlsHandshakeHost {
public:
    static constexpr std::size_t kMaxMessageLength = 128 * 1024;

    TlsEngine(TlsCallbackAdapter& owner, TlsEngineSetup setup);

    int Start() override;
    int Receive(std::span<char> bytes) override;
    int Send(std::string_view bytes) override;
    void Close() override;
    int OnRemoteClose(int code) override;

    bool IsEstablished() const override { return context_.session != nullptr; }
    bool IsRenegotiating() const override {
        return IsEstablished() && handshake_ != nullptr && !hasPeerClosed_;
    }
    TlsSessionPtr Session() const override { return context_.session; }
    std::string_view NegotiatedProtocol() const override { return context_.protocol; }
    bool HasPeerSentCloseNotify() const override { return hasPeerClosed_; }
    std::string TakeBytesAfterCloseNotify() override;

private:
    // --- TlsEngine.cpp: records ---
    int Conclude(int result);
    int ProcessReceived(std::span<char> bytes);
    int CompleteRemainder(std::span<char>& bytes);
    int MeasureRecord(std::span<const char> start, std::size_t& size);
    int ProcessRecord(std::span<char> bytes);
    int CheckPlace(const TlsRecord& record);
    int OnChangeCipherSpec(std::string_view content);
    int HandleAlert(const TlsRecord& record);
    int OnCloseNotify();
    int DeliverApplicationData(std::string_view content);

    // --- TlsEngineMessages.cpp ---
    TlsHandshakeState State() const;
    int StartHandshake();
    int OnSsl2Record(std::string_view message);
    int ProcessHandshakeRecord(std::string_view content);
    int DispatchHandshakeMessage(std::string_view message);
    int OnHelloRequest();
    // Or refuses to, and goes on.
    int Renegotiate();
    int SkipNewSessionTicket(ByteReader& body);
    int OnKeyUpdate(ByteReader& body);
    int UpdateKeys(TlsRole writer);

    // --- TlsEngineCertificates.cpp ---
    int VerifyPeer(std::span<const std::string_view> certificates, TlsVersion version) override;
    int ChooseIdentity(std::string_view suites, std::string_view schemes) override;

    TlsCallbackAdapter& owner_;
    const TlsRole role_;
    const TlsIdentitySelector selector_;
    const std::uint32_t securityFlags_;
    const std::string trustedPem_, acceptedCertificate_, allowedCertificateSignatures_;

    TlsRecordLayer records_;
    TlsHandshakeContext context_;
    std::unique_ptr<TlsHandshake> handshake_;
    RenegotiationLimit renegotiations_;
    int idleRecords_ = 0;     // in a row
    ByteString remainder_;    // the start of a record; after close_notify, all that followed
    std::string reassembly_;  // the start of a handshake message
    bool hasReceivedRecord_ = false;
    bool hasEndedEarlyData_ = false;
    bool hasPeerClosed_ = false;
    bool isChangingKeys_ = false;  // our KeyUpdate is out, and being logged
};
