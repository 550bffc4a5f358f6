// The server's side of a handshake, in every version.
#pragma once

#include "net/tls/engine/handshake/TlsHandshake.h"
#include "net/tls/engine/handshake/TlsHellos.h"

class TlsServerHandshake final : public TlsHandshake {
public:
    explicit TlsServerHandshake(TlsHandshakeContext& context);

    // The first message in the format of SSL 2.0, without its length.
    [[nodiscard]] int OnSsl2Record(std::string_view message);
    void LogAfterFailure() override;

private:
    int OnMessage(HandshakeType type, ByteReader& body) override;
    int AnswerFinished() override;
    bool HasOffered(const SignatureScheme& scheme) const override;

    // --- TlsServerHandshake.cpp: the choices ---
    int OnClientHello(ByteReader& body);
    int OnClientHelloV2(ByteReader& body);
    int NegotiateServerVersion(const ClientHello& hello);
    int CheckRenegotiationInfo(const ClientHello& hello);
    int AskForCertificate(const ClientHello& hello);
    int AnswerHello(const ClientHello& hello);
    void FindCandidateGroups(const ClientHello& hello);
    TlsSessionPtr FindResumableSession(const ClientHello& hello) const;
    const TlsCipherSuite* SelectCipherSuite(const ClientHello& hello) const;
    bool CanRun(const TlsCipherSuite& suite) const;
    const TlsGroup* GroupOf(const TlsCipherSuite& suite) const;
    int SendServerHello(std::string_view random, const TlsWriter& extensions,
                        std::string_view logLine);
    int OnCertificate(ByteReader& body);

    // --- TlsServerHandshake12.cpp: up to TLS 1.2 ---
    int SendServerFlight(const ClientHello& hello, TlsSessionPtr session);
    int SendOlderServerHello(const ClientHello& hello);
    int SendServerKeyExchange();
    int SendRsaServerKeyExchange();
    int SendDheServerKeyExchange();
    int SendEcdheServerKeyExchange();
    int SignKeyExchange(TlsWriter& parameters, std::string_view logLine);
    int SendCertificateRequest();
    int OnRsaClientKeyExchange(ByteReader& body);
    int OnDhClientKeyExchange(ByteReader& body);

    // --- TlsServerHandshake13.cpp ---
    int AnswerTls13Hello(const ClientHello& hello);
    int SendHelloRetryRequest();
    int SootheMiddleboxes();
    int SendTls13Flight(const KeyShare& share);
    int SendCertificateRequest13();

    std::vector<std::uint16_t> candidateGroups_;  // that both sides name, in the client's order
    std::uint64_t isPreMasterGood_ = ~std::uint64_t{0};
};
