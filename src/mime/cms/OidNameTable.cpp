// The names under which logs show identifiers.
#include <algorithm>

#include "mime/cms/AlgorithmNames.h"
#include "mime/cms/MicAlgorithm.h"
#include "pki/asn1/Oids.h"

namespace {

struct OidName {
    std::string_view oid, name;
};

constexpr OidName kMessageNames[] = {
    // beside those of the digest table and of certificates
    {"1.2.840.113549.2.2", "md2"},          {"2.16.840.1.101.3.4.3.2", "dsa-with-sha256"},
    {"2.16.840.1.101.3.4.1", "ALG_AES"},    {"2.16.840.1.101.3.4.1.2", "AES_128"},
    {"2.16.840.1.101.3.4.1.22", "AES_192"}, {"2.16.840.1.101.3.4.1.42", "AES_256"},
};

// These identifiers stay numbers in messages: hosts may compare the texts.
constexpr std::string_view kCurveArc = "1.2.840.10045.";

}  // namespace

std::string_view OidToAlgorithmName(std::string_view oid) {
    if (const DigestRow* digest = FindDigest(MicAlgorithmFromOid(oid))) {
        return digest->name;
    }
    const auto* row = std::ranges::find(kMessageNames, oid, &OidName::oid);
    if (row != std::end(kMessageNames)) {
        return row->name;
    }
    return oid.starts_with(kCurveArc) ? oid : OidToName(oid);
}
