// The digest formats of the Encoder: MD5, SHA-1, SHA-256 and HMAC.
#include <algorithm>

#include "runtime/encoder/Encoder.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kNoDigests{702, "This functionality is not yet implemented."};
constexpr Failure kBadHmacAlgorithm{500, "Invalid HMACAlgorithm."};

struct HmacRow {
    std::string_view name;
    int algorithm;
};
// Searched by prefix, and the first match wins. No name here begins with another; a new one that
// does must stand before the shorter one.
constexpr HmacRow kHmacAlgorithms[] = {
    {"SHA1", 0},    {"MD5", 1},     {"SHA-224", 3},   {"SHA-256", 2},
    {"SHA-384", 7}, {"SHA-512", 4}, {"RIPEMD160", 8},
};

// Writes a raw digest as the settings ask for it.
class DigestWriter : public Codec {
public:
    DigestWriter(std::unique_ptr<Codec> digest, bool asHex, bool upperCase, int mostBytes)
        : digest_(std::move(digest)), asHex_(asHex), upperCase_(upperCase), mostBytes_(mostBytes) {}

    int Update(std::string_view input, bool last, ByteString& output) override {
        ByteString raw;
        RETURN_IF_ERROR(digest_->Update(input, last, raw));
        // The cut applies to each call, so it counts on the digest coming out in one piece. A
        // limit of 12 keeps the first 12 of 20 bytes, which would be 24 hex digits.
        const int length = std::min(raw.Length(), mostBytes_);
        if (!asHex_) {
            return output.Append(raw.Data(), length);
        }
        ByteString hex;
        RETURN_IF_ERROR(hex.AppendHexLower(raw.Data(), length));
        if (upperCase_) {
            hex.ToUpper();
        }
        return output.AppendString(hex);
    }

private:
    std::unique_ptr<Codec> digest_;
    bool asHex_;
    bool upperCase_;
    int mostBytes_;
};

}  // namespace

std::unique_ptr<Codec> Encoder::MakeDigest(int algorithm) {
    if (digestMaker_ == nullptr) {
        ReportFailure(kNoDigests);
        return nullptr;
    }
    return std::make_unique<DigestWriter>(digestMaker_(algorithm, nullptr), encodeHash,
                                          upperCaseHash, INT32_MAX);
}

std::unique_ptr<Codec> Encoder::MakeHmac() {
    const auto* row = std::find_if(
        std::begin(kHmacAlgorithms), std::end(kHmacAlgorithms),
        [this](const HmacRow& candidate) { return hmacAlgorithm.StartsWith(candidate.name); });
    if (row == std::end(kHmacAlgorithms)) {
        ReportFailure(kBadHmacAlgorithm);
        return nullptr;
    }
    if (digestMaker_ == nullptr) {
        ReportFailure(kNoDigests);
        return nullptr;
    }
    ByteString key;
    // "0x6B6579" gives the 3 bytes "key"; without the prefix the characters themselves are the
    // key.
    const int result = hmacKey.StartsWith("0x") ? key.AppendHexDecoded(hmacKey.PtrAt(2))
                                                : key.AssignString(hmacKey);
    if (result != 0) {
        ReportFailure(kOutOfMemory);
        return nullptr;
    }
    // A length of 0 would leave nothing to check.
    const auto nameLength = static_cast<std::int64_t>(row->name.size());
    // Skips the name and one separator of any kind: "SHA1-96" reads 96 and keeps 12 bytes. Lengths
    // below 8 bits come to 0 bytes and leave the MAC whole.
    const int bytes = StrToInt(hmacAlgorithm.PtrAt(nameLength + 1)) / 8;
    // The MAC is written raw, whatever `encodeHash` says. The codec must take what it needs from
    // `key` while it is being made, because the local copy is wiped and gone right after.
    auto writer = std::make_unique<DigestWriter>(digestMaker_(row->algorithm, &key), false, false,
                                                 bytes > 0 ? bytes : INT32_MAX);
    key.Wipe();
    return writer;
}
