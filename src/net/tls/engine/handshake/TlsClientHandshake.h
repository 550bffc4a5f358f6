// The client's side of a handshake, in every version.
#pragma once

#include "net/tls/engine/handshake/TlsHandshake.h"
#include "net/tls/engine/handshake/TlsHellos.h"

// Drives the client from its hello to its last flight. The base class delivers messages through
// OnMessage, handlers move state_ on to what may come next, and the members below carry the offer
// and the server's key value from one message to a later one.
class TlsClientHandshake final : public TlsHandshake {
public:
    explicit TlsClientHandshake(TlsHandshakeContext& context);

    // Sends the hello.
    [[nodiscard]] int BeginClientHandshake();

private:
    int OnMessage(HandshakeType type, ByteReader& body) override;
    int AnswerFinished() override;
    bool HasOffered(const SignatureScheme& scheme) const override;

    // --- TlsClientHandshake.cpp: the hellos ---
    void ChooseOfferedSession();
    void LogOffer();
    int SendClientHello();
    int SendClientHelloV2();
    void BuildClientHelloExtensions(TlsWriter& out) const;
    void WriteTls12Extensions(TlsWriter& out) const;
    // Says whether the server may use the group, for its certificate's curve as well as for its
    // temporary key.
    bool HasOffered(const TlsGroup& group) const;
    int OnServerHello(ByteReader& body);
    int TakeVersion(const ServerHello& hello);
    int TakeSuite(const ServerHello& hello);
    int ReadServerHelloAlpn(std::string_view data);
    // Runs before the version is known, so the rule is the same for every version.
    int CheckWasOffered(ExtensionType type);
    int CheckRenegotiationInfo(const ServerHello& hello);
    int OnOlderServerHello(const ServerHello& hello);

    // --- TlsClientHandshake12.cpp: up to TLS 1.2 ---
    int OnCertificate(ByteReader& body);
    int OnServerKeyExchange(ByteReader& body);
    int OnRsaServerKeyExchange(ByteReader& body);
    int OnDheServerKeyExchange(ByteReader& body);
    int OnEcdheServerKeyExchange(ByteReader& body);
    // To be called when the body stands right after the parameters, with `start` being the rest of
    // the body before they were read.
    int VerifyKeyExchangeSignature(std::string_view start, ByteReader& body);
    int OnCertificateRequest(ByteReader& body);
    int OnServerHelloDone(ByteReader& body);
    int SendRsaClientKeyExchange();
    int SendDhClientKeyExchange();

    // --- TlsClientHandshake13.cpp ---
    int MakeKeyShares(std::span<const std::uint16_t> groups);
    void WriteTls13Extensions(TlsWriter& out) const;
    int OnTls13ServerHello(const ServerHello& hello);
    int OnHelloRetryRequest(const ServerHello& hello);
    int OnHelloRetryRequestMessage(ByteReader& body);
    int RetryWithGroup(std::string_view keyShareData, std::string_view unknownGroupText);
    int OnEncryptedExtensions(ByteReader& body);
    int OnEncryptedExtension(const TlsExtension& extension);
    int OnCertificateRequest13(ByteReader& body);
    // Returns the failure that the identity carries, or 0 if there is none or no identity is set.
    int CheckIdentity();
    int AnswerTls13Finished();

    const bool offersTls13_;
    // Set once in BeginClientHandshake. Sessions to resume and the server's choice of suite are
    // both held against it.
    std::vector<std::uint16_t> offeredSuites_;
    std::vector<ExtensionType> offered_;  // in the last hello
    // Null if no stored session fits the offer, and then the server's id cannot mean a resumption.
    TlsSessionPtr offeredSession_;
    std::size_t helloLength_ = 0;  // of the first one, in the transcript
    std::vector<std::unique_ptr<KeyExchangeParams>> keyShares_;
    std::string cookie_;
    // Filled from the certificate when the suite has a fixed ECDH key, else by the server's key
    // exchange message, and read when the client computes the shared secret.
    std::string serverValue_;  // the server's half of the agreement
};
