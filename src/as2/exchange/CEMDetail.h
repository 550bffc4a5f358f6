// One certificate of a certificate exchange message (CEM): offered in a request, or answered in a
// response.
#pragma once

#include <string_view>

#include "pki/stores/CertStore.h"
#include "pki/x509/X509Certificate.h"
#include "runtime/SecretString.h"

enum class CemStatus { None, Accepted, Rejected, Count };

struct CEMDetail {
    // Takes the certificates-only data, the issuer and the serial number from the store, which it
    // opens in `selection`. False when that names no certificate.
    bool Prepare(CertStore& selection, bool normalizesIssuer);
    // The same for the issuer and the serial number that are still empty.
    bool PrepareResponse(CertStore& selection, bool normalizesIssuer);

    // Takes a partner's certificates-only data. Null when the certificate that the entry names is
    // not among them.
    CertificatePtr LoadCemCertificate(std::string_view bytes);
    [[nodiscard]] int NameFile(std::string_view path);

    ByteString contentId;  // of its part in a request, without angle brackets
    ByteString issuer;
    ByteString serialNumber;  // decimal

    SecretString store;
    SecretString storePassword;
    StoreType storeType = StoreType::User;
    ByteString subject;
    ByteString certificateData;  // the certificate and its chain, as PKCS#7

    int usage = 0;  // 1 tlsClient, 2 tlsServer, 4 keyEncipherment, 8 digitalSignature
    ByteString respondByDate;
    ByteString responseUrl;

    CemStatus status = CemStatus::None;
    ByteString rejectionReason;
};

// Replaces `out`; the number has no sign.
[[nodiscard]] int SerialHexToDecimal(std::string_view hex, ByteString& out);
