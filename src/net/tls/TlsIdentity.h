// Who we are in a handshake: our key, and the certificates that are sent for it. It is prepared
// once for each selection of a certificate and never changes, so connections share it.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "crypto/publickey/KeyMaterial.h"
#include "net/tls/engine/CertificateKey.h"

struct TlsIdentity;
using TlsIdentityPtr = std::shared_ptr<const TlsIdentity>;

struct TlsIdentity {
    // In DER, ours first. A root that signed itself is left out, unless it is ours.
    std::vector<std::string> chain;
    bool isChainMissing = false;  // it could not be built, and our certificate stands alone
    KeyMaterial key;
    CertificateKey signingKey;
    // Why the certificate that a client's host has named cannot serve; the rest is empty then. Only
    // a server that asks for one will miss it.
    int failure = 0;
    std::string failureText;

    // The chain is not empty, and may end with its root.
    [[nodiscard]] static int Make(std::vector<std::string> chain, bool isChainMissing,
                                  const KeyMaterial& key, TlsIdentityPtr& out);
};
