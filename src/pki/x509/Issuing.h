// New certificates and certificate requests (PKCS #10).
//
// Only RSA keys mind the name of the hash (2001 for an unknown one): DSA signs with SHA-1, and a
// curve with the hash of its size. A key of a kind that can't sign gives -1.
#pragma once

#include "pki/x509/X509Certificate.h"

inline constexpr int kNoSigningKey = 272;

// Everything is borrowed. Where there is a choice, the DER counts if it is given.
struct CertificateOrder {
    std::string_view subject = {};
    std::string_view subjectDer = {};
    const KeyMaterial* subjectKey = nullptr;
    std::string_view publicKeyDer = {};  // a SubjectPublicKeyInfo

    // Without either name the subject signs, with its own key. For an issuer that has a certificate
    // give its `tbs.subjectDer`: verifiers look for the very same bytes.
    std::string_view issuer = {};
    std::string_view issuerDer = {};
    const KeyMaterial* issuerKey = nullptr;
    // As its certificate states it. Else it is made from the key.
    std::string_view issuerKeyIdentifier = {};

    std::uint32_t serial = 1;
    std::int64_t notBeforeDays = 0;  // both from now
    std::int64_t notAfterDays = 365;
    // The identifiers of both keys are added where they are missing (RFC 5280, section 4.2.1).
    std::span<const X509Extension> extensions = {};
    std::string_view hashName = "SHA256";
};

[[nodiscard]] int IssueCertificate(const CertificateOrder& order, CertificatePtr& certificate);

// The certificate "CN=pem_cert" in which a bare key is shown and exported. For a public key it is
// signed by a key that is thrown away.
[[nodiscard]] int MakeKeyCertificate(const KeyMaterial& key, CertificatePtr& certificate);

struct RequestAttribute {
    std::string_view oid;
    std::string_view value;  // encoded
};

// The subject is `subjectDer`, if that is given.
[[nodiscard]] int BuildCertificateRequest(const KeyMaterial& key, std::string_view subject,
                                          std::string_view hashName,
                                          std::span<const RequestAttribute> attributes,
                                          ByteString& out, std::string_view subjectDer = {});
