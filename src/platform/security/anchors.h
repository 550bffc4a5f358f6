// Certificates and trusted sets of them in libcrypto's form. Only src/platform includes this.
#pragma once

#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "platform/security/LibCrypto.h"

namespace platform {

using NativeCertificate = std::unique_ptr<X509, decltype(&X509_free)>;
using Anchors = std::shared_ptr<X509_STORE>;

// Null when it is not readable.
NativeCertificate DecodeCertificate(const LibCrypto& crypto, std::string_view der);

struct SystemTrust {
    Anchors anchors;                            // the bundle and the ROOT stores
    std::vector<NativeCertificate> candidates;  // the CA stores
};

// Decoding costs far more than verifying, so the system's trust is kept until a store changes, and
// the latest list for the process. Anchors are null only without memory.
//
// Their verifier asks IsIssuer, which chain.cpp answers.
std::shared_ptr<const SystemTrust> CurrentSystemTrust(const LibCrypto& crypto);
Anchors ListedAnchors(const LibCrypto& crypto, std::span<const std::string_view> certificates);

int IsIssuer(X509_STORE_CTX* context, X509* certificate, X509* issuer);

}  // namespace platform
