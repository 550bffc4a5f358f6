// Certificates with their private keys: the content of a PKCS#12 file (RFC 7292), or of a PEM text
// that holds both. A key belongs to every certificate with the same public key.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "pki/keyfiles/KeyCompletion.h"
#include "pki/keyfiles/KeyFilePassword.h"
#include "pki/x509/X509Certificate.h"

class Pkcs12Container {
public:
    struct Item {
        CertificatePtr certificate;
        KeyPtr key;                // null when its private key is not here
        std::string friendlyName;  // UTF-8
    };

    // Into an empty container, which the caller discards after a failure.
    // 500 for a wrong password: a MAC that doesn't match, or a bag that doesn't decrypt. 271 for an
    // unknown algorithm or too many iterations. Else the codes of the DER codec: 447 also for a
    // file without a certificate or key.
    [[nodiscard]] int Load(std::string_view bytes, KeyFilePassword& password);
    // Names the structure at which Load failed, where it has a name.
    const ByteString& ErrorText() const { return errorText_; }

    // For containers that are made in memory, in any order. Keys must be complete.
    void AddCertificate(CertificatePtr certificate, std::string friendlyName = {});
    void AddKey(KeyPtr key);

    // Both in the order of the file.
    const std::vector<Item>& Items() const { return items_; }
    const std::vector<KeyPtr>& Keys() const { return keys_; }
    // The file as it was read; empty for a container that was made in memory.
    std::string_view Bytes() const { return bytes_.View(); }

private:
    std::vector<Item> items_;
    std::vector<KeyPtr> keys_;
    SecretString bytes_;
    ByteString errorText_;
};
