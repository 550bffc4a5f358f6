// The settings of one connection, in the form in which a handshake asks about them.
#pragma once

#include <algorithm>
#include <span>
#include <string>
#include <vector>

#include "net/tls/engine/CertificateKey.h"
#include "net/tls/engine/TlsCipherState.h"
#include "runtime/TlsSettings.h"

// What no setting reaches.
struct TlsEngineOptions {
    bool allowsWeakParameters = false;  // export suites, and primes below 1024 bits
    // Tests put a null cipher here, to get at the protected messages.
    CipherStateFactory makeCipherState = MakeCipherState;
};

inline bool Holds(std::span<const std::uint16_t> ids, std::uint16_t id) {
    return std::find(ids.begin(), ids.end(), id) != ids.end();
}

// Whether the list has the scheme; an entry of TLS 1.2 may leave a half of its pair open.
bool CoversScheme(std::span<const std::uint16_t> ids, const SignatureScheme& scheme);

struct TlsPolicy {
    TlsPolicy(const TlsSettings& settings, std::string_view host, TlsEngineOptions engineOptions);

    // Both bits of a version must be set. Those of TLS 1.3 admit TLS 1.2 too.
    bool IsVersionEnabled(TlsVersion version) const;
    // For the version field of a hello, so at most TLS 1.2; 0 when there is none.
    TlsVersion MaxEnabledVersion() const;
    bool AllowsSuite(const TlsCipherSuite& suite) const;
    // Whether one of the two lists of signatures has it.
    bool Names(const SignatureScheme& scheme) const;
    // The peer's first scheme that the key can make, the version allows and we name; SHA-1 and MD5
    // only when there is no other. Null without one.
    const SignatureScheme* ChooseSignatureScheme(const CertificateKey& key, TlsVersion version,
                                                 std::span<const std::uint16_t> peerSchemes) const;

    TlsEngineOptions options;
    std::uint32_t protocolMask;
    bool authenticatesClients;
    bool allowsRenegotiation;
    std::string serverName;
    std::string cipherSuites;  // "*" for all
    std::string protocols;     // for ALPN
    std::string tls13SchemeNames;
    std::vector<std::uint16_t> tls12Groups, tls13Groups, keyShareGroups, tls12Pairs, tls13Schemes;
};
