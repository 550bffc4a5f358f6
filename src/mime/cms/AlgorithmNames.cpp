/*
 * Looks algorithms up in the digest table and in the tables below, by name or by identifier. The
 * digest table is asked first both ways, so a row here counts only for what that one lacks.
 * SignatureOidToHashId goes from identifier to digest name to hash id, and DigestAlgorithmNames
 * turns an encoded list into one text.
 */
#include "mime/cms/AlgorithmNames.h"

#include <set>
#include <string>

#include "mime/cms/CmsOids.h"
#include "mime/cms/ContentCipher.h"
#include "mime/cms/MicAlgorithm.h"
#include "pki/asn1/AlgorithmIdentifier.h"
#include "runtime/text/TextHelpers.h"

namespace {

// A name gives an identifier only, no key size: "rc2cbc40" and "rc2cbc128" end up the same, so the
// size has to travel beside it. Plain "aes" means 128 bits.
constexpr struct {
    std::string_view name, oid;
} kShortNames[] = {
    // beside those of the digest table
    {"sha-1", Oid::kSha1},
    {"md2", "1.2.840.113549.2.2"},
    {"md2rsa", "1.2.840.113549.1.1.2"},
    {"md4rsa", "1.2.840.113549.1.1.3"},
    {"md5rsa", "1.2.840.113549.1.1.4"},
    {"sha1rsa", "1.2.840.113549.1.1.5"},
    {"rc2", Oid::kRc2Cbc},
    {"rc2cbc", Oid::kRc2Cbc},
    {"rc2cbc40", Oid::kRc2Cbc},
    {"rc2cbc64", Oid::kRc2Cbc},
    {"rc2cbc128", Oid::kRc2Cbc},
    {"rc4", Oid::kRc4},
    {"des", Oid::kDesCbc},
    {"descbc", Oid::kDesCbc},
    {"3des", Oid::kTripleDesCbc},
    {"3descbc", Oid::kTripleDesCbc},
    {"des_ede3_cbc", Oid::kTripleDesCbc},
    {"aes", Oid::kAes128Cbc},
    {"aescbc128", Oid::kAes128Cbc},
    {"aescbc192", Oid::kAes192Cbc},
    {"aescbc256", Oid::kAes256Cbc},
};

constexpr struct {
    std::string_view oid, hashName;
} kOldSignatures[] = {
    {"1.3.14.3.2.29", "sha1"},
    {"1.2.840.113549.1.1.3", "md4"},
    {"1.2.840.113549.1.1.2", "md2"},
};

std::string_view HashNameOf(std::string_view oid) {
    for (const DigestRow& row : AllDigests()) {
        // Without the check, an empty identifier would match a row whose ECDSA field is empty.
        if (oid == row.oid || oid == row.rsaOid || (oid == row.ecdsaOid && !oid.empty())) {
            return row.name;
        }
    }
    for (const auto& row : kOldSignatures) {
        if (oid == row.oid) {
            return row.hashName;
        }
    }
    return "?";
}

}  // namespace

std::string_view AlgorithmNameToOid(std::string_view name) {
    for (const DigestRow& row : AllDigests()) {
        if (EqualsNoCase(name, row.name) || EqualsNoCase(name, row.micName)) {
            return row.oid;
        }
    }
    for (const auto& row : kShortNames) {
        if (EqualsNoCase(name, row.name)) {
            return row.oid;
        }
    }
    // A dotted identifier comes out as it went in, so a caller may pass either form.
    return name;
}

int SignatureOidToHashId(std::string_view oid) {
    HashObject hash;
    return hash.SetAlgorithmByName(HashNameOf(oid)) == 0 ? hash.Algorithm() : kNoHashId;
}

std::string_view ContentAlgorithmName(std::string_view oid, int keyBits) {
    const ContentAlgorithm* algorithm = FindContentAlgorithm(oid, keyBits);
    return algorithm == nullptr || algorithm->name.empty() ? oid : algorithm->name;
}

const char* EncryptionPaddingSchemeName(bool isOaep) {
    return isOaep ? "RSAES-OAEP" : "RSAES-PKCS1-v1_5";
}

const char* SignatureSchemeName(bool isPss) {
    return isPss ? "RSASSA-PSS" : "RSASSA-PKCS1-v1_5";
}

int DigestAlgorithmNames(std::string_view der, ByteString& names) {
    names.Clear();
    DerReader list;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, list));
    // The set holds copies, because a name may be a view into the identifier of this round, which
    // is gone in the next. Identifiers that share a name count once: sha256, sha1, sha256 gives
    // two names, in the order of their first appearance. A failure leaves the names read so far.
    for (std::set<std::string> seen; !list.AtEnd();) {
        AlgorithmIdentifier algorithm;
        RETURN_IF_ERROR(algorithm.Read(list));
        const std::string_view name = OidToAlgorithmName(algorithm.oid.View());
        if (seen.emplace(name).second) {
            RETURN_IF_ERROR(names.AppendAll({names.IsEmpty() ? "" : ",", name}));
        }
    }
    return 0;
}
