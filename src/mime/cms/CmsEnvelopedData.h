// An EnvelopedData with recipients of key transport (RFC 5652, sections 6.1 and 6.2.1). In messages
// its content flows past this record.
#pragma once

#include <vector>

#include "crypto/publickey/rsa/RsaKey.h"
#include "mime/cms/CmsPartyId.h"

struct KeyTransRecipientInfo : CmsPartyId {
    std::int32_t version = 0;
    AlgorithmIdentifier keyEncryptionAlgorithm;
    ByteString encryptedKey;
    // What the parameters of OAEP say.
    AlgorithmIdentifier oaepHashAlgorithm{ByteString(Oid::kSha1), {}};
    AlgorithmIdentifier oaepMaskHashAlgorithm{ByteString(Oid::kSha1), {}};
    ByteString oaepLabel;

    bool IsOaep() const;
    OaepParameters GetOaepParameters() const;  // views of the record
    [[nodiscard]] int Parse(std::string_view der);
    // The parameters of OAEP are made of the fields.
    int Encode(DerWriter& writer) const;
    [[nodiscard]] int CopyFrom(const KeyTransRecipientInfo& source);

private:
    int ParseOaepParameters();
    void EncodeOaepAlgorithm(DerWriter& writer) const;
};

struct CmsEnvelopedData {
    std::int32_t version = 0;
    std::vector<KeyTransRecipientInfo> recipientInfos;
    bool hasOtherRecipients = false;  // of kinds that are passed over
    ByteString contentType;
    AlgorithmIdentifier contentEncryptionAlgorithm;
    ByteString encryptedContent;  // only ParseDer fills it

    // From the SEQUENCE in memory, which must have just three elements.
    [[nodiscard]] int ParseDer(std::string_view der);
    [[nodiscard]] int AddRecipient(std::string_view der);
};
