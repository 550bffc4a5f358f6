// A selected certificate with all that the system's libraries need to use it. It never changes, so
// connections and threads share it.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "pki/x509/X509Certificate.h"

struct PlatformCertificate {
    CertificatePtr certificate;
    SecretString pkcs8Key;               // DER; empty when the private key is not here
    std::vector<CertificatePtr> others;  // of the same store: candidates for the chain
    std::string keyName;                 // in a store of the user or the machine
    std::string friendlyName;
};

using PlatformCertificatePtr = std::shared_ptr<const PlatformCertificate>;
