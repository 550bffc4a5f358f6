// How a message names the certificate of a signer or a recipient (RFC 5652, sections 5.3, 6.2.1).
#pragma once

#include <string>

#include "pki/x509/X509Certificate.h"

struct CmsPartyId {
    enum class Match {
        None,
        SerialNumber,  // but another issuer: partners spell names in ways that we cannot equate
        Exact,
    };

    // Either these three,
    std::string issuerText;
    std::string issuerDer;
    std::string serialDer;  // the content of the INTEGER
    // or this one.
    std::string subjectKeyId;

    // 198 when the key identifier is wanted and the certificate has none.
    [[nodiscard]] int TakeFrom(const X509Certificate& certificate, bool byKeyIdentifier);
    [[nodiscard]] int Read(DerReader& reader);
    int Encode(DerWriter& writer) const;

    Match Compare(const X509Certificate& certificate) const;
};

// The form in which names are compared and logged; empty for a text that is no name.
std::string NormalizedName(std::string_view text);
