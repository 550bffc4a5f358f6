// What a handshake has agreed on so far, and every secret and key that follows from it.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "net/TlsChannel.h"
#include "net/tls/engine/TlsCipherState.h"
#include "runtime/SecretString.h"

constexpr TlsRole OtherSide(TlsRole side) {
    return side == TlsRole::Client ? TlsRole::Server : TlsRole::Client;
}

// The keys with which one side writes.
struct TrafficKeys {
    SecretString key, iv, macKey;

    RecordKeys View() const { return {key.View(), iv.View(), macKey.View()}; }
};

// TLS 1.3: the keys of a traffic secret, and the secret that follows it after a KeyUpdate.
[[nodiscard]] int DeriveTrafficKeys(const TlsCipherSuite& suite, std::string_view secret,
                                    TrafficKeys& out);
[[nodiscard]] int AdvanceTrafficSecret(const TlsCipherSuite& suite, SecretString& secret);

class TlsConnectionState {
public:
    TlsVersion version = 0;
    const TlsCipherSuite* suite = nullptr;
    std::string clientRandom, serverRandom, sessionId;
    SecretString masterSecret;
    std::string transcript;  // the messages so far, with their headers

    [[nodiscard]] int TranscriptHash(ByteString& out) const;
    // The body of the Finished that this side has to send now.
    [[nodiscard]] int ComputeFinished(TlsRole sender, ByteString& out) const;

    // --- Up to TLS 1.2 ---
    [[nodiscard]] int ComputeMasterSecret(std::string_view preMasterSecret);
    [[nodiscard]] int DeriveKeys();
    const TrafficKeys& KeysOf(TlsRole writer) const { return keys_[static_cast<int>(writer)]; }
    // MD5, then SHA-1. A CertificateVerify has no sender.
    [[nodiscard]] int Ssl3HandshakeHash(std::string_view sender, ByteString& out) const;

    // --- TLS 1.3 ---
    // The first ClientHello gives way to its hash when a HelloRetryRequest answers it.
    [[nodiscard]] int ReplaceByMessageHash(std::size_t helloLength);
    // After the ServerHello; after the server's Finished.
    [[nodiscard]] int DeriveTls13HandshakeKeys(std::string_view sharedSecret);
    [[nodiscard]] int DeriveTls13ApplicationKeys();
    std::string_view HandshakeSecret(TlsRole writer) const {
        return handshakeSecrets_[static_cast<int>(writer)].View();
    }
    std::string_view ApplicationSecret(TlsRole writer) const {
        return applicationSecrets_[static_cast<int>(writer)].View();
    }
    [[nodiscard]] int Tls13CertificateVerifyContent(TlsRole signer, ByteString& out) const;

private:
    TlsHash PrfHash() const { return suite->PrfHash(version); }
    int PrfWithLabel(std::string_view secret, std::string_view label, std::string_view seed,
                     int length, ByteString& out) const;
    int StretchExportKeys();
    int NextStage(std::string_view input, SecretString& secret) const;
    int DeriveSecrets(std::string_view secret, std::string_view stage,
                      SecretString (&out)[2]) const;

    // In the order of TlsRole.
    TrafficKeys keys_[2];
    SecretString handshakeSecrets_[2], applicationSecrets_[2];
};
