/*
 * Derives each suite's parameters from its name at compile time and answers questions about them
 * at run time. Suite() splits a name into an exchange prefix and a record cipher, and kSuites
 * keeps the results in order of preference with the anonymous suites at the end. The default
 * suites are therefore simply the front part of that table. Lookups by name and the offered list
 * see only this part, while the lookup by id searches the whole table. Pointers and spans handed
 * out refer to this constant table and never expire.
 */
#include "net/tls/TlsCipherSuite.h"

#include <algorithm>
#include <cstdio>
#include <initializer_list>
#include <optional>

#include "crypto/symmetric/hash/HashState.h"
#include "net/tls/TlsSettingLists.h"
#include "runtime/text/TextHelpers.h"

namespace {

struct ExchangeRow {
    std::string_view prefix;
    KeyExchange kind;
};
// Matched in order and by letter case. "TLS_" fits every name, so it must stay last, or all suites
// would pass for TLS 1.3. DH_anon and DH_ANON both have rows because kSuites uses both spellings.
constexpr ExchangeRow kExchanges[] = {
    {"TLS_RSA_WITH_", KeyExchange::Rsa},
    {"TLS_RSA_EXPORT_WITH_", KeyExchange::RsaExport},
    {"TLS_DH_DSS_WITH_", KeyExchange::DhDss},
    {"TLS_DH_RSA_WITH_", KeyExchange::DhRsa},
    {"TLS_DHE_DSS_WITH_", KeyExchange::DheDss},
    {"TLS_DHE_DSS_EXPORT_WITH_", KeyExchange::DheDssExport},
    {"TLS_DHE_RSA_WITH_", KeyExchange::DheRsa},
    {"TLS_DHE_RSA_EXPORT_WITH_", KeyExchange::DheRsaExport},
    {"TLS_DH_anon_WITH_", KeyExchange::DhAnon},
    {"TLS_DH_ANON_WITH_", KeyExchange::DhAnon},
    {"TLS_DH_anon_EXPORT_WITH_", KeyExchange::DhAnonExport},
    {"TLS_ECDHE_ECDSA_WITH_", KeyExchange::EcdheEcdsa},
    {"TLS_ECDHE_RSA_WITH_", KeyExchange::EcdheRsa},
    {"TLS_ECDH_ECDSA_WITH_", KeyExchange::EcdhEcdsa},
    {"TLS_ECDH_RSA_WITH_", KeyExchange::EcdhRsa},
    {"TLS_ECDH_ANON_WITH_", KeyExchange::EcdhAnon},
    {"TLS_", KeyExchange::None},
};

// With the protection of records up to TLS 1.2, and in TLS 1.3.
struct RecordCipher {
    std::string_view name;
    CipherId cipher;
    // Of the key taken from the key block, so DES40 has 40 here and not the 64 bits that DES works
    // with.
    int keyBits;
    TlsHash hash;
    // Empty where the cipher can't serve those versions; Suite() then fails to compile for such a
    // name.
    std::optional<RecordProtection> usual, inTls13 = {};
};
using enum RecordProtection;
constexpr RecordCipher kRecordCiphers[] = {
    {"RC4_128_MD5", CipherId::Rc4, 128, TlsHash::Md5, Rc4Md5},
    {"RC4_128_SHA", CipherId::Rc4, 128, TlsHash::Sha1, Rc4Sha1},
    {"DES40_CBC_SHA", CipherId::Des, 40, TlsHash::Sha1, CbcSha1},
    {"DES_CBC_SHA", CipherId::Des, 64, TlsHash::Sha1, CbcSha1},
    {"3DES_EDE_CBC_SHA", CipherId::TripleDes, 192, TlsHash::Sha1, CbcSha1},
    {"AES_128_CBC_SHA", CipherId::Aes, 128, TlsHash::Sha1, CbcSha1},
    {"AES_256_CBC_SHA", CipherId::Aes, 256, TlsHash::Sha1, CbcSha1},
    {"AES_128_CBC_SHA256", CipherId::Aes, 128, TlsHash::Sha256, CbcSha256},
    {"AES_256_CBC_SHA256", CipherId::Aes, 256, TlsHash::Sha256, CbcSha256},
    {"AES_256_CBC_SHA384", CipherId::Aes, 256, TlsHash::Sha384, CbcSha384},
    {"AES_128_GCM_SHA256", CipherId::AesGcm, 128, TlsHash::Sha256, Tls12Gcm, Tls13Gcm},
    {"AES_256_GCM_SHA384", CipherId::AesGcm, 256, TlsHash::Sha384, Tls12Gcm, Tls13Gcm},
    {"CHACHA20_POLY1305_SHA256", CipherId::ChaCha20Poly1305, 256, TlsHash::Sha256, {}, Tls13ChaCha},
};

// A name whose parts are not listed, or whose records nobody can protect, does not compile.
consteval TlsCipherSuite Suite(std::uint16_t id, std::string_view name) {
    const ExchangeRow* exchange = kExchanges;
    // Neither search tests for the end of its table. Running past it is no constant expression,
    // and that is what stops the build for an unlisted name.
    while (!name.starts_with(exchange->prefix)) {
        ++exchange;
    }
    const RecordCipher* row = kRecordCiphers;
    // The whole remainder must be equal, so AES_128_CBC_SHA isn't taken for AES_128_CBC_SHA256,
    // whichever row comes first.
    while (row->name != name.substr(exchange->prefix.size())) {
        ++row;
    }
    const bool isTls13 = exchange->kind == KeyExchange::None;
    // Suites with an MD5 or SHA-1 MAC go back to SSL 3.0; those with SHA-256 or SHA-384 need TLS
    // 1.2.
    const bool isOld = row->hash == TlsHash::Md5 || row->hash == TlsHash::Sha1;
    const TlsVersion leastVersion = isOld ? kSsl30 : kTls12;
    // For example, TLS_RSA_EXPORT_WITH_DES40_CBC_SHA splits into RsaExport and DES40_CBC_SHA,
    // which gives 40 / 8 = 5 key bytes, CbcSha1 and SSL 3.0 as the least version. The call of
    // value() on an empty protection would throw, which a consteval function can't do, so the
    // build stops there too.
    return {id,
            name,
            exchange->kind,
            row->cipher,
            row->keyBits / 8,
            row->hash,
            (isTls13 ? row->inTls13 : row->usual).value(),
            isTls13 ? kTls13 : leastVersion};
}

// The order is the order of preference that a list with "*" offers, so moving a row changes what
// clients send. A new suite that isn't anonymous belongs above the first anonymous one.
constexpr TlsCipherSuite kSuites[] = {
    Suite(0x1302, "TLS_AES_256_GCM_SHA384"),
    Suite(0x1303, "TLS_CHACHA20_POLY1305_SHA256"),
    Suite(0x1301, "TLS_AES_128_GCM_SHA256"),
    Suite(0xC02C, "TLS_ECDHE_ECDSA_WITH_AES_256_GCM_SHA384"),
    Suite(0xC02B, "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256"),
    Suite(0xC02F, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256"),
    Suite(0xC030, "TLS_ECDHE_RSA_WITH_AES_256_GCM_SHA384"),
    Suite(0xC02E, "TLS_ECDH_ECDSA_WITH_AES_256_GCM_SHA384"),
    Suite(0x009D, "TLS_RSA_WITH_AES_256_GCM_SHA384"),
    Suite(0x009C, "TLS_RSA_WITH_AES_128_GCM_SHA256"),
    Suite(0xC02D, "TLS_ECDH_ECDSA_WITH_AES_128_GCM_SHA256"),
    Suite(0x00A3, "TLS_DHE_DSS_WITH_AES_256_GCM_SHA384"),
    Suite(0x009F, "TLS_DHE_RSA_WITH_AES_256_GCM_SHA384"),
    Suite(0xC032, "TLS_ECDH_RSA_WITH_AES_256_GCM_SHA384"),
    Suite(0xC031, "TLS_ECDH_RSA_WITH_AES_128_GCM_SHA256"),
    Suite(0x009E, "TLS_DHE_RSA_WITH_AES_128_GCM_SHA256"),
    Suite(0x00A2, "TLS_DHE_DSS_WITH_AES_128_GCM_SHA256"),
    Suite(0x00A0, "TLS_DH_RSA_WITH_AES_128_GCM_SHA256"),
    Suite(0x00A1, "TLS_DH_RSA_WITH_AES_256_GCM_SHA384"),
    Suite(0x00A4, "TLS_DH_DSS_WITH_AES_128_GCM_SHA256"),
    Suite(0x00A5, "TLS_DH_DSS_WITH_AES_256_GCM_SHA384"),
    Suite(0xC024, "TLS_ECDHE_ECDSA_WITH_AES_256_CBC_SHA384"),
    Suite(0xC023, "TLS_ECDHE_ECDSA_WITH_AES_128_CBC_SHA256"),
    Suite(0xC026, "TLS_ECDH_ECDSA_WITH_AES_256_CBC_SHA384"),
    Suite(0x006A, "TLS_DHE_DSS_WITH_AES_256_CBC_SHA256"),
    Suite(0x003D, "TLS_RSA_WITH_AES_256_CBC_SHA256"),
    Suite(0xC028, "TLS_ECDHE_RSA_WITH_AES_256_CBC_SHA384"),
    Suite(0xC02A, "TLS_ECDH_RSA_WITH_AES_256_CBC_SHA384"),
    Suite(0x006B, "TLS_DHE_RSA_WITH_AES_256_CBC_SHA256"),
    Suite(0x0067, "TLS_DHE_RSA_WITH_AES_128_CBC_SHA256"),
    Suite(0xC027, "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA256"),
    Suite(0x003C, "TLS_RSA_WITH_AES_128_CBC_SHA256"),
    Suite(0xC025, "TLS_ECDH_ECDSA_WITH_AES_128_CBC_SHA256"),
    Suite(0xC029, "TLS_ECDH_RSA_WITH_AES_128_CBC_SHA256"),
    Suite(0x0040, "TLS_DHE_DSS_WITH_AES_128_CBC_SHA256"),
    Suite(0x0035, "TLS_RSA_WITH_AES_256_CBC_SHA"),
    Suite(0xC00A, "TLS_ECDHE_ECDSA_WITH_AES_256_CBC_SHA"),
    Suite(0xC014, "TLS_ECDHE_RSA_WITH_AES_256_CBC_SHA"),
    Suite(0xC005, "TLS_ECDH_ECDSA_WITH_AES_256_CBC_SHA"),
    Suite(0x0039, "TLS_DHE_RSA_WITH_AES_256_CBC_SHA"),
    Suite(0xC00F, "TLS_ECDH_RSA_WITH_AES_256_CBC_SHA"),
    Suite(0x0038, "TLS_DHE_DSS_WITH_AES_256_CBC_SHA"),
    Suite(0x002F, "TLS_RSA_WITH_AES_128_CBC_SHA"),
    Suite(0xC013, "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA"),
    Suite(0xC009, "TLS_ECDHE_ECDSA_WITH_AES_128_CBC_SHA"),
    Suite(0xC004, "TLS_ECDH_ECDSA_WITH_AES_128_CBC_SHA"),
    Suite(0xC00E, "TLS_ECDH_RSA_WITH_AES_128_CBC_SHA"),
    Suite(0x0033, "TLS_DHE_RSA_WITH_AES_128_CBC_SHA"),
    Suite(0x0032, "TLS_DHE_DSS_WITH_AES_128_CBC_SHA"),
    Suite(0xC008, "TLS_ECDHE_ECDSA_WITH_3DES_EDE_CBC_SHA"),
    Suite(0xC012, "TLS_ECDHE_RSA_WITH_3DES_EDE_CBC_SHA"),
    Suite(0xC003, "TLS_ECDH_ECDSA_WITH_3DES_EDE_CBC_SHA"),
    Suite(0xC00D, "TLS_ECDH_RSA_WITH_3DES_EDE_CBC_SHA"),
    Suite(0x0016, "TLS_DHE_RSA_WITH_3DES_EDE_CBC_SHA"),
    Suite(0x0013, "TLS_DHE_DSS_WITH_3DES_EDE_CBC_SHA"),
    Suite(0x000A, "TLS_RSA_WITH_3DES_EDE_CBC_SHA"),
    Suite(0x0009, "TLS_RSA_WITH_DES_CBC_SHA"),
    Suite(0x0015, "TLS_DHE_RSA_WITH_DES_CBC_SHA"),
    Suite(0x0012, "TLS_DHE_DSS_WITH_DES_CBC_SHA"),
    Suite(0x0004, "TLS_RSA_WITH_RC4_128_MD5"),
    Suite(0x0005, "TLS_RSA_WITH_RC4_128_SHA"),
    Suite(0x0011, "TLS_DHE_DSS_EXPORT_WITH_DES40_CBC_SHA"),
    Suite(0x0014, "TLS_DHE_RSA_EXPORT_WITH_DES40_CBC_SHA"),
    Suite(0x0008, "TLS_RSA_EXPORT_WITH_DES40_CBC_SHA"),
    Suite(0x00A7, "TLS_DH_anon_WITH_AES_256_GCM_SHA384"),
    Suite(0x00A6, "TLS_DH_anon_WITH_AES_128_GCM_SHA256"),
    Suite(0x006D, "TLS_DH_ANON_WITH_AES_256_CBC_SHA256"),
    Suite(0xC019, "TLS_ECDH_ANON_WITH_AES_256_CBC_SHA"),
    Suite(0x003A, "TLS_DH_ANON_WITH_AES_256_CBC_SHA"),
    Suite(0x006C, "TLS_DH_ANON_WITH_AES_128_CBC_SHA256"),
    Suite(0xC018, "TLS_ECDH_ANON_WITH_AES_128_CBC_SHA"),
    Suite(0x0034, "TLS_DH_ANON_WITH_AES_128_CBC_SHA"),
    Suite(0xC017, "TLS_ECDH_ANON_WITH_3DES_EDE_CBC_SHA"),
    Suite(0x001B, "TLS_DH_ANON_WITH_3DES_EDE_CBC_SHA"),
    Suite(0x001A, "TLS_DH_ANON_WITH_DES_CBC_SHA"),
    Suite(0x0019, "TLS_DH_anon_EXPORT_WITH_DES40_CBC_SHA"),
    Suite(0x0018, "TLS_DH_anon_WITH_RC4_128_MD5"),
};

constexpr bool IsOneOf(KeyExchange kind, std::initializer_list<KeyExchange> kinds) {
    return std::find(kinds.begin(), kinds.end(), kind) != kinds.end();
}

// These stand behind all others.
constexpr bool IsAnonymousExchange(KeyExchange kind) {
    return IsOneOf(kind, {KeyExchange::DhAnon, KeyExchange::DhAnonExport, KeyExchange::EcdhAnon});
}
// The end of the default suites. The search looks at the keyExchange member of each row.
constexpr auto kFirstAnonymous =
    std::ranges::find_if(kSuites, IsAnonymousExchange, &TlsCipherSuite::keyExchange);
// Guards the cut: an authenticated suite placed behind an anonymous one would silently drop out of
// the defaults, so it breaks the build instead.
static_assert(std::all_of(kFirstAnonymous, std::end(kSuites), [](const TlsCipherSuite& suite) {
    return IsAnonymousExchange(suite.keyExchange);
}));

// Bounds the offer even when a list is very long or repeats names.
constexpr std::size_t kMaxOfferedSuites = 256;

}  // namespace

using enum KeyExchange;

std::string_view HashName(TlsHash hash) {
    // Relies on the values of TlsHash being algorithm ids. The row is used without a null test, so
    // a new value needs a row there first.
    return FindHashAlgorithm(static_cast<int>(hash))->names[0];
}

int DigestLength(TlsHash hash) {
    return HashDigestLength(static_cast<int>(hash));
}

bool TlsCipherSuite::IsAead() const {
    // Asks the cipher's engine instead of a list of ids: a suite is AEAD when its cipher has a
    // stream engine with a finish step.
    const StreamEngine* const stream = FindCipher(cipher)->stream;
    return stream != nullptr && stream->finish != nullptr;
}

bool TlsCipherSuite::IsEcdhe() const {
    // Narrower than IsEcdh(), which also takes in the fixed and the anonymous exchanges on curves.
    return IsOneOf(keyExchange, {EcdheEcdsa, EcdheRsa});
}

bool TlsCipherSuite::IsFixedEcdh() const {
    return IsOneOf(keyExchange, {EcdhEcdsa, EcdhRsa});
}

bool TlsCipherSuite::IsFixedDh() const {
    return IsOneOf(keyExchange, {DhDss, DhRsa});
}

bool TlsCipherSuite::IsRsaExchange() const {
    return IsOneOf(keyExchange, {Rsa, RsaExport});
}

bool TlsCipherSuite::IsAnonymous() const {
    return IsAnonymousExchange(keyExchange);
}

bool TlsCipherSuite::IsRsaAuthenticated() const {
    // DhRsa counts here but EcdhRsa doesn't. A suite of TLS 1.3 gives false as well, since its
    // name says nothing of authentication.
    return IsOneOf(keyExchange, {Rsa, RsaExport, DhRsa, DheRsa, DheRsaExport, EcdheRsa});
}

bool TlsCipherSuite::IsDss() const {
    return IsOneOf(keyExchange, {DhDss, DheDss, DheDssExport});
}

bool TlsCipherSuite::IsExport() const {
    // DhAnonExport is both anonymous and export, so these groups overlap.
    return IsOneOf(keyExchange, {RsaExport, DheDssExport, DheRsaExport, DhAnonExport});
}

bool TlsCipherSuite::FitsVersion(TlsVersion version) const {
    // The least version alone isn't enough: TLS_RSA_WITH_AES_128_GCM_SHA256 asks for TLS 1.2 and
    // would pass for TLS 1.3. The second test ties TLS 1.3 to the suites without an exchange, in
    // both directions.
    return version >= minimumVersion && (version == kTls13) == (keyExchange == None);
}

bool TlsCipherSuite::IsNamedIn(std::string_view list) const {
    // Any other character separates names, so commas, semicolons and spaces all work.
    const auto isOfName = [](char c) { return IsAsciiLetter(c) || IsAsciiDigit(c) || c == '_'; };
    for (auto start = list.begin(); start != list.end();) {
        const auto end = std::find_if_not(start, list.end(), isOfName);
        // Comparing whole words keeps a listed name that ends in _SHA256 from admitting the suite
        // that ends in _SHA. Letter case is ignored because some names in the table contain a
        // lower-case "anon". A separator at the front only yields an empty word, which matches
        // nothing.
        if (EqualsNoCase(name, {start, end})) {
            return true;
        }
        start = std::find_if(end, list.end(), isOfName);
    }
    return false;
}

std::string TlsCipherSuite::CipherName() const {
    return UpperCased(FindCipher(cipher)->names[0]);
}

std::string_view TlsCipherSuite::KeyExchangeName() const {
    if (keyExchange == None) {
        return "";
    }
    if (IsRsaExchange()) {
        return "RSA";
    }
    if (IsFixedDh() || IsFixedEcdh()) {
        return "DH";
    }
    // Ephemeral is whatever the tests above leave over, so a new KeyExchange value would be called
    // that unless it gets its own case. Curves and finite fields share these words.
    return IsAnonymous() ? "DH Anonymous" : "DH Ephemeral";
}

std::string TlsCipherSuite::Label() const {
    // The longest text, " (0xFFFF)", takes 10 characters with its terminator. The id isn't padded:
    // 0x002F shows as 0x2F.
    char number[16];
    std::snprintf(number, sizeof number, " (0x%X)", id);
    return std::string(name) + number;
}

int TlsCipherSuite::RecordIvLength() const {
    if (keyExchange == None) {
        return 12;
    }
    const CipherRow& row = *FindCipher(cipher);
    // A cipher without block functions counts as a stream cipher. Otherwise bits become bytes, so
    // a block of 128 bits gives 16.
    return row.blocks == nullptr ? 0 : row.blockBits / 8;
}

TlsHash TlsCipherSuite::PrfHash(TlsVersion version) const {
    // Before TLS 1.2 the function is fixed to MD5 and SHA-1 together, whatever the suite names.
    if (version < kTls12) {
        return TlsHash::Md5Sha1;
    }
    // The MAC's hash isn't simply passed on: a suite with SHA-1 or MD5, such as
    // TLS_RSA_WITH_AES_128_CBC_SHA, still uses SHA-256 here.
    return macHash == TlsHash::Sha384 ? TlsHash::Sha384 : TlsHash::Sha256;
}

std::span<const TlsCipherSuite> KnownCipherSuites() {
    return kSuites;
}

std::span<const TlsCipherSuite> DefaultCipherSuites() {
    return {std::begin(kSuites), kFirstAnonymous};
}

// The parameter is wider than a suite's id, so a value above 0xFFFF finds nothing instead of being
// cut down to some other suite.
const TlsCipherSuite* FindCipherSuiteById(std::uint32_t id) {
    for (const TlsCipherSuite& suite : kSuites) {
        if (suite.id == id) {
            return &suite;
        }
    }
    return nullptr;
}

// Because the anonymous suites aren't searched, naming one gives null, and a host's list can't
// bring it into an offer.
const TlsCipherSuite* FindCipherSuiteByName(std::string_view name) {
    for (const TlsCipherSuite& suite : DefaultCipherSuites()) {
        if (EqualsNoCase(suite.name, name)) {
            return &suite;
        }
    }
    return nullptr;
}

std::vector<std::uint16_t> BuildCipherSuiteList(std::string_view list, TlsVersion highestVersion,
                                                bool allowsWeak, std::uint32_t protocolMask) {
    std::vector<std::uint16_t> ids;
    const auto offer = [&](const TlsCipherSuite& suite) {
        // Only export suites count as weak here; RC4 and DES pass without allowsWeak. With TLS 1.1
        // as the highest version, the GCM suites drop out and those with a SHA-1 MAC remain. The
        // mask matters only when it allows nothing but TLS 1.3. Suites beyond the limit are
        // dropped silently.
        if ((allowsWeak || !suite.IsExport()) && suite.minimumVersion <= highestVersion &&
            (protocolMask != kOnlyTls13Mask || suite.minimumVersion == kTls13) &&
            ids.size() < kMaxOfferedSuites) {
            ids.push_back(suite.id);
        }
    };
    // A star anywhere in the list overrides the names beside it, and the table's order applies.
    if (list.find('*') != std::string_view::npos) {
        std::for_each(DefaultCipherSuites().begin(), DefaultCipherSuites().end(), offer);
        return ids;
    }
    for (const std::string_view name : ListItems(list, ';')) {
        // Unknown names are skipped without an error, so the result may be empty, and the caller
        // has to be ready for that.
        if (const TlsCipherSuite* suite = FindCipherSuiteByName(name)) {
            offer(*suite);
        }
    }
    return ids;
}
