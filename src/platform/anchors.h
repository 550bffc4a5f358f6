// Certificates and trusted sets of them in libcrypto's form. Only src/platform includes this.
#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "platform/LibCrypto.h"

namespace platform {

using NativeCertificate = std::unique_ptr<X509, decltype(&X509_free)>;
using Anchors = std::shared_ptr<X509_STORE>;

// Null when it is not readable.
NativeCertificate DecodeCertificate(const LibCrypto& crypto, std::string_view der);

// Decoding costs far more than verifying, so the bundle and the latest list are kept for the
// process. Both are null only without memory.
Anchors SystemAnchors(const LibCrypto& crypto);
Anchors ListedAnchors(const LibCrypto& crypto, std::span<const std::string_view> certificates);

}  // namespace platform
