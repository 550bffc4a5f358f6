// One handshake, from the first hello to both Finished: what client and server have in common.
// It exists only while it runs; what remains of it goes into the context.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "net/tls/TlsIdentity.h"
#include "net/tls/engine/KeyExchangeParams.h"
#include "net/tls/engine/TlsPolicy.h"
#include "net/tls/engine/TlsRecordLayer.h"
#include "net/tls/engine/TlsServerSessionCache.h"
#include "net/tls/engine/TlsWriter.h"
#include "net/tls/engine/handshake/TlsHandshakeOrder.h"
#include "runtime/ByteReader.h"

// The two questions that a handshake has for the host.
class TlsHandshakeHost {
public:
    // A refusal has been reported, and the peer has its alert.
    [[nodiscard]] virtual int VerifyPeer(std::span<const std::string_view> certificates,
                                         TlsVersion version) = 0;
    // May replace the identity of the context.
    [[nodiscard]] virtual int ChooseIdentity(std::string_view suites, std::string_view schemes) = 0;

protected:
    ~TlsHandshakeHost() = default;
};

// What all handshakes of one connection share.
struct TlsHandshakeContext {
    TlsRecordLayer& records;
    TlsHandshakeHost& host;
    TlsPolicy policy;
    TlsIdentityPtr identity{};     // null without a certificate
    TlsSessionPtr savedSession{};  // of an earlier connection, for a client to offer
    TlsServerSessionCache sessionCache{};

    // Of the last complete handshake. Both arrays are in the order of TlsRole.
    TlsSessionPtr session{};
    std::string protocol{};  // that ALPN chose
    bool hasSecureRenegotiation = false;
    std::string verifyData[2]{};
    SecretString trafficSecrets[2]{};  // of TLS 1.3
};

class TlsHandshake {
public:
    virtual ~TlsHandshake() = default;

    TlsHandshakeState State() const { return state_; }

    // A whole message with its header, of a type that the state expects.
    [[nodiscard]] int DispatchHandshakeMessage(HandshakeType type, std::string_view message);
    void OnChangeCipherSpec();
    void AddToTranscript(std::string_view bytes) { pending_.transcript.append(bytes); }
    // Logs what had to stay unsaid while the peer could still learn from it.
    virtual void LogAfterFailure() {}

protected:
    static constexpr int kExportKeyBits = 512;
    static constexpr std::uint8_t kNamedCurve = 3;

    TlsHandshake(TlsHandshakeContext& context, TlsRole side, TlsHandshakeState state);

    // The message is in the transcript already.
    virtual int OnMessage(HandshakeType type, ByteReader& body) = 0;
    // The peer's Finished was good, and is in the transcript.
    virtual int AnswerFinished() = 0;
    // Whether the peer may sign so, by what we have told it.
    virtual bool HasOffered(const SignatureScheme& scheme) const = 0;

    bool IsTls13() const { return pending_.version == kTls13; }
    bool IsRenegotiation() const { return context_.session != nullptr; }
    const TlsCipherSuite& Suite() const { return *pending_.suite; }
    // Of kind None without a certificate.
    const CertificateKey& OwnKey() const;
    bool NeedsTemporaryRsaKey() const;
    void SetVersion(TlsVersion version);
    void Log(std::string_view line) { records_.Log(line); }
    void LogScheme(std::string_view start, const SignatureScheme& scheme);
    // decode_error unless all of the body was read, and was there.
    int FinishReading(ByteReader& body);

    int SendHandshakeMessage(HandshakeType type, const TlsWriter& body,
                             std::string_view logLine = {});
    int SendChangeCipherSpec();
    int SendFinished();
    // Protects that side's records from now on: with the key block, or with a traffic secret.
    void InstallKeys(TlsRole writer, const TrafficKeys& keys);
    int InstallTrafficKeys(TlsRole writer, std::string_view secret);
    int DeriveTls13HandshakeKeys(std::string_view sharedSecret);
    int ComputeSharedSecret(std::string_view peerValue, SecretString& out);
    int ComputeMasterSecret(std::string_view preMasterSecret);
    int Resume(TlsSessionPtr session);

    // --- TlsHandshakeCertificates.cpp ---
    int SendCertificate();
    int SendCertificateVerify();
    // Reads the chain, and has it checked, now or with its proof, unless it is empty.
    int ReadCertificate(ByteReader& body);
    // Sets `ownScheme_`; to null when our key can make none.
    void ChooseOwnScheme(std::span<const std::uint16_t> peerSchemes);
    // The scheme where the version has one, and the signature.
    int WriteSignature(std::string_view digest, TlsWriter& body);
    // Sets `peerScheme_`; to null for one that doesn't fit, or was not offered.
    int ReadSignature(ByteReader& body, std::string_view& signature);
    int DigestOfParameters(const SignatureScheme& scheme, std::string_view parameters,
                           ByteString& out) const;

    TlsHandshakeContext& context_;
    TlsRecordLayer& records_;
    const TlsPolicy& policy_;
    const TlsRole side_;
    TlsHandshakeState state_;

    TlsConnectionState pending_;
    TlsVersion helloVersion_ = 0;  // that the ClientHello has in its version field
    TlsSessionPtr resumed_;
    bool hasRetried_ = false;
    bool hasSecureRenegotiation_ = false;
    std::string protocol_;

    std::unique_ptr<KeyExchangeParams> exchange_ = std::make_unique<KeyExchangeParams>();
    std::unique_ptr<RsaKey> temporaryRsaKey_;  // of an export suite
    std::vector<std::string> peerChain_;
    CertificateKey peerKey_;
    const SignatureScheme* ownScheme_ = nullptr;
    const SignatureScheme* peerScheme_ = nullptr;
    bool isCertificateRequested_ = false;
    std::string requestContext_;

private:
    int OnCertificateVerify(ByteReader& body);
    int OnFinished(std::string_view verifyData);
    int FinishHandshake();
    int LoadPeerKey();
    bool VerifiesPeerAfterProof() const;
    int VerifyPeer();
    int DigestOfTranscript(const SignatureScheme& scheme, TlsRole signer, ByteString& out) const;
    const CertificateKey& ServerKey() const;
    int KeyExchangeStrength() const;
    std::string DescribeParameters() const;

    std::string verifyData_[2];
};
