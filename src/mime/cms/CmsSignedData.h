// A SignedData (RFC 5652, section 5.1). In messages its content flows past this record.
#pragma once

#include "mime/cms/CmsSignerInfo.h"
#include "pki/x509/CertificateChainEntry.h"

struct CmsSignedData {
    static constexpr std::uint8_t kCertificatesTag = DerTag::ContextConstructed(0);
    static constexpr std::uint8_t kCrlsTag = DerTag::ContextConstructed(1);  // passed over

    std::int32_t version = 0;
    std::vector<AlgorithmIdentifier> digestAlgorithms;
    ByteString contentType;
    ByteString content;  // only ParseDer fills it, and it is never written
    std::vector<CertificateChainEntry> certificates;
    std::vector<CmsSignerInfo> signerInfos;

    // From the SEQUENCE in memory, which must have certificates or CRLs.
    [[nodiscard]] int ParseDer(std::string_view der);
    int Encode(DerWriter& writer) const;
    // The fields before the content, and those behind it.
    int EncodeLeadingFields(DerWriter& writer) const;
    int EncodeTrailingFields(DerWriter& writer) const;
    [[nodiscard]] int CopyFrom(const CmsSignedData& source);
};
