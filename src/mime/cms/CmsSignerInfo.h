// One signature of a SignedData, with its attributes (RFC 5652, section 5.3).
#pragma once

#include <vector>

#include "mime/cms/CmsPartyId.h"
#include "mime/cms/MicAlgorithm.h"
#include "runtime/lists/PackedStringList.h"

struct CmsAttribute {
    ByteString type;
    // A content type is a dotted identifier, a signing time "yyyyMMddHHmmss" in UTC, a message
    // digest its bytes; every other value is a whole element.
    PackedStringList values;

    [[nodiscard]] int Parse(std::string_view der);
    int Encode(DerWriter& writer) const;
    [[nodiscard]] int CopyFrom(const CmsAttribute& source);
};

struct SignerOptions {
    MicAlgorithm digest = MicAlgorithm::Sha256;
    bool withAttributes = true;
    bool usePss = false;  // only RSA keys mind it
    bool byKeyIdentifier = false;
};

struct CmsSignerInfo : CmsPartyId {
    // More than any signer needs; a record takes many times the bytes of an empty attribute.
    static constexpr std::size_t kMostAttributes = 256;

    std::int32_t version = 0;
    AlgorithmIdentifier digestAlgorithm;
    std::vector<CmsAttribute> signedAttributes;
    ByteString signedAttributesDer;  // the whole [0] element, which may be empty inside
    AlgorithmIdentifier signatureAlgorithm;
    ByteString signature;
    std::vector<CmsAttribute> unsignedAttributes;  // never written

    // Signs the digest of a content of that type. 194 for a key or digest that cannot sign here.
    [[nodiscard]] int Create(std::string_view contentDigest, std::string_view contentType,
                             const X509Certificate& certificate, const KeyMaterial& key,
                             const SignerOptions& options);
    [[nodiscard]] int Parse(std::string_view der);
    int Encode(DerWriter& writer) const;
    [[nodiscard]] int CopyFrom(const CmsSignerInfo& source);

    // What the signature is made over: the digest of the signed attributes, if there are any.
    [[nodiscard]] int GetSignedHash(std::string_view contentDigest, ByteString& hash) const;

private:
    int AddSignedAttributes(std::string_view contentDigest, std::string_view contentType);
    int SignWithRsa(std::string_view hash, const DigestRow& digest, const KeyMaterial& key,
                    bool usePss);
};

// 194 unless Create can sign with such a key and digest.
[[nodiscard]] int CheckSigningKey(const KeyMaterial& key, MicAlgorithm digest);

// Replaces a list of records that have a CopyFrom.
template <class Record>
[[nodiscard]] int CopyList(const std::vector<Record>& source, std::vector<Record>& target) {
    std::vector<Record> copies(source.size());
    for (std::size_t index = 0; index < source.size(); ++index) {
        RETURN_IF_ERROR(copies[index].CopyFrom(source[index]));
    }
    target = std::move(copies);
    return 0;
}
