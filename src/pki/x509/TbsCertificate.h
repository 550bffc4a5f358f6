// The part of a certificate that its issuer signs (RFC 5280, section 4.1.2).
// The views point into the bytes that were parsed.
#pragma once

#include "pki/x509/PublicKeyInfo.h"
#include "pki/x509/X509Extension.h"

struct TbsCertificate {
    std::int32_t version = 0;  // 2 stands for version 3
    std::string_view serialElement;
    ByteString serialHex;  // in lower case, without the sign byte
    AlgorithmIdentifier signatureAlgorithm;
    ByteString issuer, subject;
    std::string_view issuerDer, subjectDer;
    ByteString notBefore, notAfter;  // "yyyyMMddHHmmss" in UTC
    PublicKeyInfo publicKey;
    std::string_view publicKeyDer;
    ExtensionList extensions;

    [[nodiscard]] int Parse(std::string_view der);
};

// Serial number, names and key are taken from their encoded forms.
int EncodeTbsCertificate(const TbsCertificate& tbs, DerWriter& writer);
// With NULL for its parameters where the algorithm is one of RSA, and only there.
int EncodeSignatureAlgorithm(const AlgorithmIdentifier& algorithm, DerWriter& writer);
