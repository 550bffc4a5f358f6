// The hello messages and their extensions, read but not yet judged. All views are of the message.
#pragma once

#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "net/tls/TlsProtocol.h"
#include "runtime/ByteReader.h"

// The random of a ServerHello that is a HelloRetryRequest (RFC 8446, section 4.1.3).
inline constexpr std::string_view kHelloRetryRandom{
    "\xCF\x21\xAD\x74\xE5\x9A\x61\x11\xBE\x1D\x8C\x02\x1E\x65\xB8\x91"
    "\xC2\xA2\x11\x16\x7A\xBB\x8C\x5E\x07\x9E\x09\xE2\xC8\xA8\x33\x9C",
    kHelloRandomLength};
// How the random of a server ends that could have spoken TLS 1.3.
constexpr std::string_view DowngradeMark(TlsVersion version) {
    return {version == kTls12 ? "DOWNGRD\1" : "DOWNGRD\0", 8};
}

// Stands for an empty renegotiation_info (RFC 5746, section 3.3).
inline constexpr std::uint16_t kRenegotiationSignalSuite = 0x00FF;
// A client repeats its hello with less than it can (RFC 7507).
inline constexpr std::uint16_t kFallbackSignalSuite = 0x5600;
inline constexpr std::size_t kSessionIdLength = 32;
inline constexpr std::size_t kSsl2ChallengeLength = 16;

struct TlsExtension {
    ExtensionType type;
    std::string_view data;
};
// The list behind its length.
std::vector<TlsExtension> ReadExtensions(ByteReader& reader);
// The first of that type, or null.
const TlsExtension* FindExtension(std::span<const TlsExtension> extensions, ExtensionType type);

struct KeyShare {
    std::uint16_t group;
    std::string_view key;
};

struct ClientHello {
    TlsVersion version = 0;
    std::string_view random;  // or the challenge of SSL 2.0
    std::string_view sessionId;
    std::vector<std::uint32_t> suites;
    bool allowsNoCompression = true;
    std::optional<std::vector<TlsVersion>> supportedVersions;
    std::vector<std::uint16_t> groups, signatureSchemes;
    std::vector<KeyShare> keyShares;
    std::optional<std::string_view> renegotiationInfo;
    bool hasPointFormats = false;

    // False for a malformed one.
    bool Read(ByteReader& body);
    bool ReadSsl2(ByteReader& body);
    bool Offers(std::uint32_t suite) const;

private:
    bool ReadExtension(const TlsExtension& extension);
};

struct ServerHello {
    TlsVersion version = 0;
    std::string_view random, sessionId;
    std::uint16_t suite = 0;
    std::uint8_t compression = 0;
    std::optional<TlsVersion> selectedVersion;
    std::vector<TlsExtension> extensions;

    bool Read(ByteReader& body);
};
