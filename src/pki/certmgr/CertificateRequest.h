// A certificate request (PKCS #10) as somebody else wrote it.
#pragma once

#include <vector>

#include "pki/x509/Issuing.h"

namespace Oid {
inline constexpr std::string_view kExtensionRequest = "1.2.840.113549.1.9.14";
}

// The views point into the request's own copy of the bytes, so it stays where it is.
struct CertificateRequest {
    struct Attribute {
        ByteString oid;
        std::string_view value;  // the first one, encoded
    };

    CertificateRequest() = default;
    CertificateRequest(CertificateRequest&&) = delete;

    ByteString encoded;
    std::string_view signedPart;
    std::int32_t version = 0;
    std::string_view subjectDer;
    ByteString subject;
    std::string_view publicKeyDer;
    PublicKeyInfo publicKey;
    std::vector<Attribute> attributes;
    ExtensionList extensions;  // those that the attributes ask for
    AlgorithmIdentifier signatureAlgorithm;
    std::string_view signature;

    // Once, from PEM, base64 or DER. The codes are those of a certificate's parser.
    [[nodiscard]] int Parse(std::string_view text);
    // Whether the signature shows that the sender holds the key.
    bool IsSigned() const;

private:
    int ParseSignedPart();
    int ParseAttribute(DerReader fields);
};

// The text for people that ReadCSR answers.
[[nodiscard]] int DumpRequest(const CertificateRequest& request, ByteString& out);

inline constexpr int kBadSubjectPairs = 285;
// From "2.5.4.3=value, ...".
[[nodiscard]] int BuildNameFromOidPairs(std::string_view pairs, ByteString& der);
