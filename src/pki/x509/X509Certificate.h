// A parsed certificate (RFC 5280). It never changes, so lists, stores and threads share it through
// a CertificatePtr, and a copy of the pointer is a copy of the certificate.
//
// Getters replace the content of the caller's string; what the certificate lacks is the empty text.
#pragma once

#include <memory>

#include "pki/x509/TbsCertificate.h"

struct X509Certificate;
using CertificatePtr = std::shared_ptr<const X509Certificate>;

struct X509Certificate {
    enum class Validity { NotBefore, NotAfter };

    ByteString encoded;           // all views, those of `tbs` too, point into this
    std::string_view tbsEncoded;  // what the signature covers
    TbsCertificate tbs;
    AlgorithmIdentifier signatureAlgorithm;
    std::string_view signature;

    // From DER, which is copied; bytes behind the certificate are left out. 446 or 447 for a bad
    // structure, 434 for a bad name, 1401 for a bad key; `certificate` stays as it is then.
    [[nodiscard]] static int ParseBytes(std::string_view der, CertificatePtr& certificate);
    [[nodiscard]] static int ParseFromDer(const ByteString& der, CertificatePtr& certificate) {
        return ParseBytes(der.View(), certificate);
    }

    // In lower-case hex, for "MD5", "SHA1" or "SHA256" in any case; else empty.
    [[nodiscard]] int Thumbprint(std::string_view hashName, ByteString& text) const;
    // In lower-case hex, with the sign byte.
    [[nodiscard]] int SerialNumberText(ByteString& text) const;
    // As local time.
    [[nodiscard]] int ValidityText(Validity which, std::string_view format, ByteString& text) const;
    bool IsOutsideValidity() const;

    // The first extension of that kind, or null.
    const X509Extension* FindExtension(std::string_view oid) const;
    int ReadKeyUsageBits() const;
    // A malformed extension gives its code and the empty text.
    [[nodiscard]] int SubjectAltNamesText(bool withPrefixes, ByteString& text) const;
    [[nodiscard]] int ExtendedKeyUsageText(ByteString& text) const;
    [[nodiscard]] int SubjectKeyIdentifierText(ByteString& text) const;

private:
    int Parse();
};

inline int EncodeCertificate(const X509Certificate& certificate, DerWriter& writer) {
    return writer.Append(certificate.encoded.View());
}

// The frame of certificates and requests: something signed, the algorithm and the signature.
[[nodiscard]] int ReadSignedFields(DerReader fields, std::string_view& signedPart,
                                   AlgorithmIdentifier& algorithm, std::string_view& signature);
