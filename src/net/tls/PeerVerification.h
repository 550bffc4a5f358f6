// What our own engine adds to CheckPeerCertificate: the strength of the chain, the test of the
// certificate's own signature algorithm, and the last word of the host.
#pragma once

#include <string>
#include <string_view>

#include "net/TlsChannel.h"
#include "pki/x509/PeerCertificate.h"

inline constexpr int kBadSignatureAlgorithm = 275;
inline constexpr int kCertificateRefused = 280;

inline const char* PeerLabel(bool isServer) {
    return isServer ? "Server" : "Client";
}

// Why "TLS12SignatureAlgorithms" doesn't admit the certificate; empty when it does, or is empty.
std::string CheckSignatureAlgorithm(const X509Certificate& certificate, std::string_view allowed);

// What our own engine asks of a peer's whole chain: keys of 80 bits, as RSA has them with 1024, and
// SHA-1 only where the list names it.
platform::ChainStrength RequiredStrength(std::string_view allowed);

// Reports a bad status, raises the certificate event, and tells whether the peer is accepted.
bool VerifyPeerCertificate(TlsCallbackAdapter& owner, const PeerVerdict& verdict, bool isServer);
