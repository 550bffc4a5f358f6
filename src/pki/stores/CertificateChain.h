// The issuers of one of our own certificates, as far as they can be found.
#pragma once

#include "pki/stores/PlatformCertificate.h"

inline constexpr Failure kNoCertificateForChain{
    272, "A certificate must be specified prior to this operation."};
inline constexpr Failure kChainNotBuilt{275, "Cannot get certificate chain"};

struct CertificateChain {
    std::vector<std::string> certificates;  // DER, from the certificate towards its root
    std::uint32_t status = 0;               // the platform::kTrust bits of the whole chain
};

struct ChainOptions {
    // "SSLSecurityFlags": those for the time and an untrusted root take their bit from the status.
    std::uint32_t securityFlags = 0;
    std::string_view furtherPem = {};  // candidates beside the other certificates of the store
};

// An incomplete or untrusted chain is no failure. 275 when the chain engine is missing or can't
// read the certificate.
[[nodiscard]] int CollectChain(const PlatformCertificate& leaf, const ChainOptions& options,
                               CertificateChain& chain);
