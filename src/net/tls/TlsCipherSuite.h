// The cipher suites that our own engine can run. Every parameter follows from the name.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "crypto/symmetric/cipher/CipherEngines.h"
#include "net/tls/TlsProtocol.h"

// The values are the algorithm ids of HashObject.
enum class TlsHash {
    Sha1 = 0,
    Md5 = 1,
    Sha256 = 2,
    Sha224 = 3,
    Sha512 = 4,
    Sha384 = 7,
    Md5Sha1 = 11
};

std::string_view HashName(TlsHash hash);
int DigestLength(TlsHash hash);

enum class KeyExchange {
    None,  // a suite of TLS 1.3
    Rsa,
    RsaExport,
    DhDss,
    DhRsa,
    DheDss,
    DheDssExport,
    DheRsa,
    DheRsaExport,
    DhAnon,
    DhAnonExport,
    EcdheEcdsa,
    EcdheRsa,
    EcdhEcdsa,
    EcdhRsa,
    EcdhAnon,
};

// How records are protected. MakeCipherState has a state for each.
enum class RecordProtection {
    Rc4Md5,
    Rc4Sha1,
    CbcSha1,
    CbcSha256,
    CbcSha384,
    Tls12Gcm,
    Tls13Gcm,
    Tls13ChaCha
};

struct TlsCipherSuite {
    std::uint16_t id;
    std::string_view name;
    KeyExchange keyExchange;
    CipherId cipher;
    int keyLength;  // in bytes, as taken from the key block
    TlsHash macHash;
    RecordProtection protection;
    TlsVersion minimumVersion;

    bool IsAead() const;
    bool IsEcdh() const { return keyExchange >= KeyExchange::EcdheEcdsa; }
    bool IsEcdhe() const;
    // The server's certificate holds the key of the exchange.
    bool IsFixedEcdh() const;
    bool IsFixedDh() const;
    // The client encrypts the secret for the server's RSA key.
    bool IsRsaExchange() const;
    bool IsAnonymous() const;
    bool IsRsaAuthenticated() const;
    bool IsDss() const;
    bool IsExport() const;
    bool FitsVersion(TlsVersion version) const;
    // The list holds names in upper case; only a whole name counts.
    bool IsNamedIn(std::string_view list) const;

    std::string CipherName() const;
    std::string_view KeyExchangeName() const;
    std::string_view MacName() const { return HashName(macHash); }
    // The name and the id, as events show them.
    std::string Label() const;

    // 12 for TLS 1.3, else the block length of the cipher; 0 for a stream cipher.
    int RecordIvLength() const;
    // The length of the key that the cipher gets: an export suite stretches its 40 bits.
    int ExportKeyLength() const { return IsExport() ? 8 : keyLength; }
    // The hash of the pseudo-random function and of the transcript.
    TlsHash PrfHash(TlsVersion version) const;
};

// All suites; and those that a client can offer, which is all but the anonymous ones, the most
// preferred first.
std::span<const TlsCipherSuite> KnownCipherSuites();
std::span<const TlsCipherSuite> DefaultCipherSuites();

// Among all suites; null for another id.
const TlsCipherSuite* FindCipherSuiteById(std::uint32_t id);
// Among the default suites, in any letter case; null for another name.
const TlsCipherSuite* FindCipherSuiteByName(std::string_view name);

// The ids that a client offers: the names of the list in their order, or all for a list with "*".
std::vector<std::uint16_t> BuildCipherSuiteList(std::string_view list, TlsVersion highestVersion,
                                                bool allowsWeak, std::uint32_t protocolMask);
