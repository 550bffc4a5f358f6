// The certificates of tests/data/pki/x509, by the names that make.py gives them.
#pragma once

#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>

#include "pki/keyfiles/Pem.h"
#include "pki/x509/X509Certificate.h"

inline std::string CertificateDer(const std::string& name) {
    std::ifstream file(TEST_DATA "/pki/x509/" + name + ".der", std::ios::binary);
    // A misspelled name must stop the test here, since an empty string could pass where a test
    // expects failure.
    if (!file) {
        throw std::runtime_error("no certificate " + name);
    }
    return {std::istreambuf_iterator<char>(file), {}};
}

// The bytes need not be a certificate; some tests wrap damaged ones on purpose.
inline std::string PemOf(std::string_view der, std::string_view tag = "CERTIFICATE") {
    ByteString pem;
    if (WritePem(der, tag, pem) != 0) {
        throw std::bad_alloc();
    }
    return pem.Data();
}

inline CertificatePtr Parsed(std::string_view der) {
    CertificatePtr certificate;
    // Throwing lets callers dereference the result without a check of their own.
    if (const int code = X509Certificate::ParseBytes(der, certificate); code != 0) {
        throw std::runtime_error("the certificate gives " + std::to_string(code));
    }
    return certificate;
}
