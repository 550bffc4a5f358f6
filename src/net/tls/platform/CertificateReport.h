// How the platform path judges a peer's certificate, and the texts in which the host is shown it.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "net/TlsChannel.h"
#include "platform/security/credentials.h"

struct CertificateReport {
    std::uint32_t result = 0;  // 0 when it passes; else 274, 285 or the code of the policy
    std::string der, text, subject, issuer;
    std::string reason;  // in words
    std::string status;  // the same behind its number

    PeerCertificate ForEvent() const {
        return {text, subject.c_str(), issuer.c_str(), status.c_str(), der};
    }
};

struct ChainPolicy {
    bool isServer = true;  // the peer
    std::string serverName = {};
    std::uint32_t securityFlags = 0;
    bool includesChain = false;   // in the text
    std::string trustedPem = {};  // unless empty, the only anchors
    platform::ChainStrength strength = {};
};

// The chain is as it was sent, and not empty.
CertificateReport VerifyCertificateChain(std::span<const std::string> chain,
                                         const ChainPolicy& policy);

// For "ParseSSLServerCert": the certificate in a record of the server, unchecked and as bare
// base64. False when there is none that can be read.
bool ParseServerCertificate(std::string_view record, CertificateReport& report);
