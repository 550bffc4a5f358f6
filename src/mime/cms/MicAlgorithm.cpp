/*
 * Maps digests between identifiers, names and ids through one table, and picks a digest out of
 * free text. The lookups go through FindRow and give null, None or an empty text when no row fits;
 * the two pickers search lower-case copies for names and return views of the table or the caller's
 * default.
 */
#include "mime/cms/MicAlgorithm.h"

#include <algorithm>

#include "mime/cms/AlgorithmNames.h"
#include "mime/cms/CmsErrors.h"

namespace {

// Compared apart from the table, whose rows have no column for DSA signatures.
constexpr std::string_view kDsaWithSha256 = "2.16.840.1.101.3.4.3.2";

// The lengths all differ and no name begins another, so the order of the rows does not affect what
// the pickers choose.
constexpr DigestRow kDigests[] = {
    {MicAlgorithm::Sha1, "1.3.14.3.2.26", "sha1", "sha1", 20, "1.2.840.113549.1.1.5",
     "1.2.840.10045.4.1"},
    {MicAlgorithm::Md5, "1.2.840.113549.2.5", "md5", "md5", 16, "1.2.840.113549.1.1.4", ""},
    {MicAlgorithm::Sha224, "2.16.840.1.101.3.4.2.4", "sha224", "sha-224", 28,
     "1.2.840.113549.1.1.14", "1.2.840.10045.4.3.1"},
    {MicAlgorithm::Sha256, "2.16.840.1.101.3.4.2.1", "sha256", "sha-256", 32,
     "1.2.840.113549.1.1.11", "1.2.840.10045.4.3.2"},
    {MicAlgorithm::Sha384, "2.16.840.1.101.3.4.2.2", "sha384", "sha-384", 48,
     "1.2.840.113549.1.1.12", "1.2.840.10045.4.3.3"},
    {MicAlgorithm::Sha512, "2.16.840.1.101.3.4.2.3", "sha512", "sha-512", 64,
     "1.2.840.113549.1.1.13", "1.2.840.10045.4.3.4"},
};

template <class Predicate>
const DigestRow* FindRow(Predicate predicate) {
    const auto* row = std::find_if(std::begin(kDigests), std::end(kDigests), predicate);
    return row == std::end(kDigests) ? nullptr : row;
}

// Where the lower-case text names the digest, with or without its hyphen.
std::size_t FindName(std::string_view text, const DigestRow& row) {
    // The SHA-1 row has "sha1" in both columns, so its hyphenated form is given here. A name that
    // is not found yields npos, the largest value, and the minimum then takes the other one.
    const std::string_view otherName = row.id == MicAlgorithm::Sha1 ? "sha-1" : row.name;
    return std::min(text.find(row.micName), text.find(otherName));
}

// The dot check keeps 2.16.840.1.101.3.4.2.10 out of the arc 2.16.840.1.101.3.4.2.1, although the
// text begins the same.
bool IsInArc(std::string_view oid, std::string_view arc) {
    return oid.starts_with(arc) && (oid.size() == arc.size() || oid[arc.size()] == '.');
}

}  // namespace

std::span<const DigestRow> AllDigests() {
    return kDigests;
}

const DigestRow* FindDigest(MicAlgorithm id) {
    return FindRow([id](const DigestRow& row) { return row.id == id; });
}

const DigestRow* FindSignedDataDigest(std::string_view oid) {
    if (oid == kDsaWithSha256) {
        return FindDigest(MicAlgorithm::Sha256);
    }
    return FindRow(
        [oid](const DigestRow& row) { return IsInArc(oid, row.oid) || oid == row.rsaOid; });
}

MicAlgorithm MicAlgorithmFromOid(std::string_view oid) {
    // Exact match only: 1.2.840.113549.1.1.11 gives None here, while FindSignedDataDigest takes it
    // as SHA-256.
    const DigestRow* found = FindRow([oid](const DigestRow& row) { return row.oid == oid; });
    return found == nullptr ? MicAlgorithm::None : found->id;
}

MicAlgorithm MicAlgorithmFromName(std::string_view name) {
    return MicAlgorithmFromOid(AlgorithmNameToOid(name));
}

std::string_view HashIdToDigestOid(MicAlgorithm id) {
    const DigestRow* row = FindDigest(id);
    return row == nullptr ? "" : row->oid;
}

std::string_view MicNameFromOid(std::string_view oid) {
    const DigestRow* row = FindDigest(MicAlgorithmFromOid(oid));
    return row == nullptr ? "" : row->micName;
}

std::string_view PickMicAlgorithm(std::string_view text, std::string_view defaultName) {
    ByteString lower(text);
    lower.ToLower();
    std::string_view picked = defaultName;
    std::size_t first = std::string_view::npos;
    for (const DigestRow& row : kDigests) {
        // In "optional, sha-512, md5" the MD5 row comes first and matches at 19, then SHA-512 at
        // 10 replaces it. A missing name is npos and never less than first.
        if (const std::size_t at = FindName(lower.View(), row); at < first) {
            first = at;
            picked = row.micName;
        }
    }
    return picked;
}

std::string_view PickStrongestMicAlgorithm(std::string_view text, std::string_view allowed,
                                           std::string_view defaultName) {
    ByteString lowerText(text), lowerAllowed(allowed);
    lowerText.ToLower();
    lowerAllowed.ToLower();
    const DigestRow* strongest = nullptr;
    for (const DigestRow& row : kDigests) {
        // Length stands for strength. With the text "sha1, sha-256, sha512" and "sha256, sha1"
        // allowed, SHA-1 (20) gives way to SHA-256 (32), and SHA-512 is passed over. Without a
        // common digest the default is returned, whether allowed or not.
        const bool isAllowed =
            allowed.empty() || FindName(lowerAllowed.View(), row) != std::string_view::npos;
        if (isAllowed && FindName(lowerText.View(), row) != std::string_view::npos &&
            (strongest == nullptr || row.length > strongest->length)) {
            strongest = &row;
        }
    }
    return strongest == nullptr ? defaultName : strongest->micName;
}

int DigestBitLength(const HashObject& hash) {
    return 8 * HashDigestLength(hash.Algorithm());
}

int DigestWithOid(std::string_view data, std::string_view oid, ByteString& out) {
    const DigestRow* row = FindSignedDataDigest(oid);
    return row == nullptr ? kCmsUnknownAlgorithm
                          : HashBufferByName(data.data(), std::ssize(data), row->name, out);
}
