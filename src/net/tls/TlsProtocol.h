// The numbers of SSL 3.0 to TLS 1.3 as they are on the wire, and the mask that enables versions.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "runtime/ByteOrder.h"

// A peer may send any value, so versions stay plain numbers.
using TlsVersion = std::uint16_t;
inline constexpr TlsVersion kSsl30 = 0x0300;
inline constexpr TlsVersion kTls10 = 0x0301;
inline constexpr TlsVersion kTls11 = 0x0302;
inline constexpr TlsVersion kTls12 = 0x0303;
inline constexpr TlsVersion kTls13 = 0x0304;

// "SSLEnabledProtocols" has a server bit and a client bit for each version.
constexpr std::uint32_t MaskOfVersion(TlsVersion version) {
    return version >= kSsl30 && version <= kTls13 ? 0x30u << 2 * (version - kSsl30) : 0;
}
constexpr bool HasVersionBits(std::uint32_t mask, TlsVersion version) {
    const std::uint32_t bits = MaskOfVersion(version);
    return bits != 0 && (mask & bits) == bits;
}
inline constexpr std::uint32_t kOnlyTls13Mask = MaskOfVersion(kTls13);

inline constexpr std::size_t kRecordHeaderLength = 5;
inline constexpr std::size_t kSsl2HeaderLength = 2;
inline constexpr std::size_t kMaxRecordContent = 16384;
inline constexpr std::size_t kMessageHeaderLength = 4;
inline constexpr std::size_t kHelloRandomLength = 32;

enum class ContentType : std::uint8_t {
    ChangeCipherSpec = 20,
    Alert = 21,
    Handshake = 22,
    ApplicationData = 23,
};

constexpr bool IsContentType(char byte) {
    return byte >= static_cast<char>(ContentType::ChangeCipherSpec) &&
           byte <= static_cast<char>(ContentType::ApplicationData);
}

enum class HandshakeType : std::uint8_t {
    HelloRequest = 0,
    ClientHello = 1,
    ServerHello = 2,
    NewSessionTicket = 4,
    HelloRetryRequest = 6,  // as a message of its own, which only drafts of TLS 1.3 had
    EncryptedExtensions = 8,
    Certificate = 11,
    ServerKeyExchange = 12,
    CertificateRequest = 13,
    ServerHelloDone = 14,
    CertificateVerify = 15,
    ClientKeyExchange = 16,
    Finished = 20,
    KeyUpdate = 24,
    MessageHash = 254,
};

// The size of a first record in the form of SSL 2.0, from its first five bytes. Only a hello is
// worth waiting for: anything else ends with them.
inline std::size_t MeasureSsl2Hello(std::string_view start) {
    const bool isHello = start[kSsl2HeaderLength] == static_cast<char>(HandshakeType::ClientHello);
    const std::size_t length = isHello ? LoadBig<std::uint16_t>(start.data()) & 0x7FFF : 0;
    return std::max(kRecordHeaderLength, kSsl2HeaderLength + length);
}

enum class ExtensionType : std::uint16_t {
    ServerName = 0,
    MaxFragmentLength = 1,
    SupportedGroups = 10,
    EcPointFormats = 11,
    SignatureAlgorithms = 13,
    UseSrtp = 14,
    Heartbeat = 15,
    Alpn = 16,
    ClientCertificateType = 19,
    PreSharedKey = 41,
    EarlyData = 42,
    SupportedVersions = 43,
    Cookie = 44,
    PskKeyExchangeModes = 45,
    KeyShare = 51,
    RenegotiationInfo = 0xFF01,
};

enum class AlertLevel : std::uint8_t { Warning = 1, Fatal = 2 };

enum class Alert : std::uint8_t {
    CloseNotify = 0,
    EndOfEarlyData = 1,
    UnexpectedMessage = 10,
    BadRecordMac = 20,
    HandshakeFailure = 40,
    BadCertificate = 42,
    CertificateUnknown = 46,
    IllegalParameter = 47,
    DecodeError = 50,
    DecryptError = 51,
    ProtocolVersion = 70,
    InternalError = 80,
    InappropriateFallback = 86,
    NoRenegotiation = 100,
    MissingExtension = 109,
    UnsupportedExtension = 110,
};
