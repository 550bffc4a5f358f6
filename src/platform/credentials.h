// Whom the system trusts: the chain engine, over the verifier of libcrypto.
// Certificates are DER. Revocation is not checked, and nothing is fetched.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

// What is wrong with a chain, as the bits that hosts read.
inline constexpr std::uint32_t kTrustBadTime = 0x1;
inline constexpr std::uint32_t kTrustBadSignature = 0x8;
inline constexpr std::uint32_t kTrustWrongUse = 0x10;
inline constexpr std::uint32_t kTrustUntrustedRoot = 0x20;
inline constexpr std::uint32_t kTrustOtherError = 0x100;
inline constexpr std::uint32_t kTrustBasicConstraints = 0x400;
inline constexpr std::uint32_t kTrustNoRoot = 0x10000;

enum class CertificateUse { Any, Server, Client };

struct ChainRequest {
    std::string_view leaf;
    // Untrusted, in any order. Those that are not needed or not readable do no harm.
    std::span<const std::string_view> candidates = {};
    // The only anchors, self-signed or not. Without a list they are the distribution's bundle, or
    // the file that SSL_CERT_FILE names, as it was when the process first needed it.
    std::optional<std::span<const std::string_view>> trusted = {};
    CertificateUse use = CertificateUse::Any;
    std::int64_t timeMillis = 0;
};

struct Chain {
    // The leaf first. Empty when the leaf is not readable, or there is no libcrypto.
    std::vector<std::string> certificates;
    // All that is wrong, not only the first. The chain is good when no bit is set.
    std::uint32_t trustErrors = kTrustOtherError;
    bool hasNameConstraints = false;
};

// Any thread may call it, and finds its libcrypto error queue as it was.
Chain BuildChain(const ChainRequest& request);

}  // namespace platform
