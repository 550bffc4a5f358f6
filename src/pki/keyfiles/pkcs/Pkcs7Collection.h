// A list of certificates as PKCS#7 signed data: a P7B file, or a "PKCS7" block.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "pki/x509/X509Certificate.h"

class Pkcs7Collection {
public:
    // Takes the bytes or their base64, and is safe for those of peers. Revocation lists and
    // signatures are passed over. 446 for anything but signed data with a certificate.
    [[nodiscard]] int Read(std::string_view bytes);

    const std::vector<CertificatePtr>& Certificates() const { return certificates_; }
    std::string_view Bytes() const { return bytes_.View(); }  // as they were given

private:
    std::vector<CertificatePtr> certificates_;
    ByteString bytes_;
};

// Replaces `out` by the DER of the list.
[[nodiscard]] int WritePkcs7Certificates(std::span<const CertificatePtr> certificates,
                                         ByteString& out);
