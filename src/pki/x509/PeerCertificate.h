// Decides whether the peer of a TLS connection is who it claims to be. Both TLS engines ask here,
// and then let the host have the last word.
#pragma once

#include "pki/x509/X509Certificate.h"
#include "platform/security/credentials.h"

// The bits of "SSLSecurityFlags": each waives one check, and no other.
namespace SecurityFlag {
inline constexpr std::uint32_t kIgnoreTime = 0x1;
inline constexpr std::uint32_t kIgnoreBasicConstraints = 0x8;
inline constexpr std::uint32_t kIgnoreUntrustedRoot = 0x10;  // not a missing one
inline constexpr std::uint32_t kIgnoreUse = 0x20;
inline constexpr std::uint32_t kIgnoreName = 0x80000000;
}  // namespace SecurityFlag

inline constexpr Failure kPeerAccepted{0, "OK"};
inline constexpr Failure kPeerOutsideValidity{
    static_cast<int>(0x800B0101), "A required certificate is not within its validity period."};
inline constexpr Failure kPeerUntrusted{static_cast<int>(0x800B0109),
                                        "A certification chain processed correctly but terminated "
                                        "in a root certificate not trusted by the trust provider."};
inline constexpr Failure kPeerUnchecked{
    static_cast<int>(0x800B010A),
    "Nothing can be checked: libcrypto has shut down, since the process is ending."};
inline constexpr Failure kPeerTooWeak{static_cast<int>(0x80096004),
                                      "A key or a signature in the certificate chain is too weak."};
inline constexpr Failure kPeerNameMismatch{275, "Server name does not match server certificate"};

struct PeerClaim {
    std::span<const std::string_view> certificates;  // DER, as received: its own comes first
    bool isServer = true;                            // the name of a client is not checked
    std::string_view host = {};
    std::uint32_t securityFlags = 0;
    // Unless this is empty, its certificates are the only anchors, even when it has none.
    std::string_view trustedPem = {};
    platform::ChainStrength strength = {};
};

// All fields are filled, whichever check failed.
struct PeerVerdict {
    Failure status = kPeerUntrusted;  // the first failure: of time, chain or name
    std::uint32_t trustErrors = platform::kTrustOtherError;  // those that no flag waives
    bool nameMatches = false;                                // also when it is not checked
    CertificatePtr leaf;                                     // null when it can't be read
    std::vector<std::string> chain;  // as it was built, in DER, the leaf first
    ByteString chainText;            // what the peer sent, as PEM blocks joined by CR LF
};

[[nodiscard]] PeerVerdict CheckPeerCertificate(const PeerClaim& claim);

// Appends the certificates as PEM blocks, joined by CR LF.
[[nodiscard]] int WriteChainText(std::span<const std::string_view> certificates, ByteString& text);
