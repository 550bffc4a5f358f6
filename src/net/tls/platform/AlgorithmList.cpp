/*
 * Turns a semicolon-separated list of algorithm names into numbers and decides whether a cipher
 * suite fits that list. BuildAlgorithmList looks the names up in kNames; IsSuiteListed then tests
 * a suite's exchange, signature, cipher and hash through IsListed, one class at a time, and Covers
 * settles whether a single listed number admits the one in use. No state is kept between calls.
 */
#include "net/tls/platform/AlgorithmList.h"

#include "net/tls/TlsSettingLists.h"
#include "runtime/text/TextHelpers.h"

using namespace platform::algorithm;
using platform::AlgorithmId;

namespace {

// Caps the entries kept, not the names read: an unknown name takes no place, while a repeated one
// takes a place each time.
constexpr std::size_t kMostAlgorithms = 32;
constexpr AlgorithmId kAnyAes = 0x6611, kAnyAgreedKey = 0xAA03, kEcdh = 0xAA05;

// The top bits of a number tell its class.
constexpr AlgorithmId kClassBits = 0xFFFFE000;
constexpr AlgorithmId kSignatureClass = 0x2000, kCipherClass = 0x6000, kHashClass = 0x8000,
                      kExchangeClass = 0xA000;

constexpr struct {
    std::string_view name;
    AlgorithmId id;
} kNames[] = {
    {"CALG_3DES", kTripleDes},
    {"CALG_3DES_112", 0x6609},
    {"CALG_AES", kAnyAes},
    {"CALG_AES_128", kAes128},
    {"CALG_AES_192", 0x660F},
    {"CALG_AES_256", kAes256},
    {"CALG_AGREEDKEY_ANY", kAnyAgreedKey},
    {"CALG_CYLINK_MEK", 0x660C},
    {"CALG_DES", 0x6601},
    {"CALG_DESX", 0x6604},
    {"CALG_DH_EPHEM", kDhEphemeral},
    {"CALG_DH_SF", 0xAA01},
    {"CALG_DSS_SIGN", kDssSignature},
    {"CALG_ECDH", kEcdh},
    {"CALG_ECDH_EPHEM", kEcdhEphemeral},
    {"CALG_ECDSA", kEcdsa},
    {"CALG_ECMQV", 0xA001},
    {"CALG_HASH_REPLACE_OWF", 0x800B},
    {"CALG_HUGHES_MD5", 0xA003},
    {"CALG_HMAC", 0x8009},
    {"CALG_KEA_KEYX", 0xAA04},
    {"CALG_MAC", 0x8005},
    {"CALG_MD2", 0x8001},
    {"CALG_MD4", 0x8002},
    {"CALG_MD5", kMd5},
    {"CALG_NO_SIGN", 0x2000},
    {"CALG_OID_INFO_CNG_ONLY", 0xFFFFFFFF},
    {"CALG_OID_INFO_PARAMETERS", 0xFFFFFFFE},
    {"CALG_PCT1_MASTER", 0x4C04},
    {"CALG_RC2", 0x6602},
    {"CALG_RC4", kRc4},
    {"CALG_RC5", 0x660D},
    {"CALG_RSA_KEYX", kRsaExchange},
    {"CALG_RSA_SIGN", kRsaSignature},
    {"CALG_SCHANNEL_ENC_KEY", 0x4C07},
    {"CALG_SCHANNEL_MAC_KEY", 0x4C03},
    {"CALG_SCHANNEL_MASTER_HASH", 0x4C02},
    {"CALG_SEAL", 0x6802},
    {"CALG_SHA", kSha1},
    {"CALG_SHA1", kSha1},
    {"CALG_SHA_256", kSha256},
    {"CALG_SHA_384", kSha384},
    {"CALG_SHA_512", 0x800E},
    {"CALG_SKIPJACK", 0x660A},
    {"CALG_SSL2_MASTER", 0x4C05},
    {"CALG_SSL3_MASTER", 0x4C01},
    {"CALG_SSL3_SHAMD5", 0x8008},
    {"CALG_TEK", 0x660B},
    {"CALG_TLS1_MASTER", 0x4C06},
    {"CALG_TLS1PRF", 0x800A},
};

bool Covers(AlgorithmId listed, AlgorithmId used) {
    if (used == kNegotiated) {  // TLS 1.3: any signature, and an ephemeral exchange
        // IsListed has sorted by class already, so here a listed signature admits the suite at
        // once, while a listed exchange must cover one of the ephemeral ones: kAnyAgreedKey does,
        // kRsaExchange does not.
        return (listed & kClassBits) == kSignatureClass || Covers(listed, kDhEphemeral) ||
               Covers(listed, kEcdhEphemeral);
    }
    switch (listed) {
        case kAnyAes:
            return used == kAes128 || used == kAes256;
        case kAnyAgreedKey:
            return used == kDhEphemeral || used == kEcdhEphemeral;
        case kEcdh:
            return used == kEcdhEphemeral;
        default:
            return used == listed;
    }
}

// True at the first entry of the class that covers the number in use, and also when the list has
// no entry of that class, so an empty list admits every suite.
bool IsListed(std::span<const AlgorithmId> list, AlgorithmId algorithmClass, AlgorithmId used) {
    bool isClassNamed = false;
    for (const AlgorithmId listed : list) {
        // 0x660F masks to 0x6000, the cipher class. 0x4C01 masks to 0x4000, which is none of the
        // four, so that name narrows nothing.
        if ((listed & kClassBits) == algorithmClass) {
            if (Covers(listed, used)) {
                return true;
            }
            // Set even by an entry that no suite uses: it still closes its class to other numbers.
            isClassNamed = true;
        }
    }
    return !isClassNamed;
}

}  // namespace

// Leaves id as it was when the name is unknown.
bool AlgorithmIdFromName(std::string_view name, AlgorithmId& id) {
    for (const auto& row : kNames) {
        if (EqualsNoCase(row.name, name)) {
            id = row.id;
            return true;
        }
    }
    return false;
}

bool IsAlgorithmName(std::string_view name) {
    AlgorithmId id = 0;
    return AlgorithmIdFromName(name, id);
}

std::vector<AlgorithmId> BuildAlgorithmList(std::string_view text) {
    std::vector<AlgorithmId> list;
    for (const std::string_view name : ListItems(text, ';')) {
        // The size is tested first, so lookups stop once the list is full. Unknown names are
        // dropped without an error.
        if (AlgorithmId id = 0; list.size() < kMostAlgorithms && AlgorithmIdFromName(name, id)) {
            list.push_back(id);
        }
    }
    return list;
}

bool IsSuiteListed(std::span<const AlgorithmId> list, const platform::SuiteAlgorithms& suite) {
    return IsListed(list, kExchangeClass, suite.exchange) &&
           IsListed(list, kSignatureClass, suite.signature) &&
           IsListed(list, kCipherClass, suite.cipher) && IsListed(list, kHashClass, suite.hash);
}
