// One of the certificates in a CMS message (RFC 5652, section 10.2.2).
#pragma once

#include "pki/x509/X509Certificate.h"

// A certificate with attributes, signed once more (PKCS #6).
struct ExtendedCertificate {
    std::int32_t version = 0;
    CertificatePtr certificate;
    ExtensionList attributes;
    AlgorithmIdentifier signatureAlgorithm;
    ByteString signature;
};

int EncodeExtendedCertificateInfo(const ExtendedCertificate& extended, DerWriter& writer);
int EncodeExtendedCertificate(const ExtendedCertificate& extended, DerWriter& writer,
                              std::uint8_t tag = DerTag::kSequence);

// Holds one of the two, or neither when the element is of another kind. Copies share them.
struct CertificateChainEntry {
    CertificatePtr certificate;
    std::shared_ptr<const ExtendedCertificate> extended;

    [[nodiscard]] int Parse(std::string_view der);
    int Encode(DerWriter& writer) const;
};
