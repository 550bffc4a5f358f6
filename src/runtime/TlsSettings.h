// What a host has said about TLS on one socket object. A channel reads it when TLS starts; an
// accepted connection and a data connection start with a copy of their owner's.
#pragma once

#include <cstdint>
#include <string>

inline constexpr char kDefaultSslProvider[] = "Microsoft Unified Security Protocol Provider";
inline constexpr char kDefaultTls12Groups[] = "ecdhe_secp256r1,ecdhe_secp384r1,ecdhe_secp521r1";
inline constexpr char kDefaultTls13Groups[] =
    "ecdhe_x25519,ecdhe_x448,ecdhe_secp256r1,ecdhe_secp384r1,ecdhe_secp521r1,ffdhe_2048,"
    "ffdhe_3072,ffdhe_4096,ffdhe_6144,ffdhe_8192";
inline constexpr char kDefaultTls13KeyShares[] =
    "ecdhe_x25519,ecdhe_secp256r1,ecdhe_secp384r1,ffdhe_2048,ffdhe_3072";
inline constexpr char kDefaultTls12Signatures[] =
    "sha1-rsa,sha1-dsa,sha1-ecdsa,sha224-rsa,sha224-dsa,sha224-ecdsa,sha256-rsa,sha256-dsa,"
    "sha256-ecdsa,sha384-rsa,sha384-dsa,sha384-ecdsa,sha512-rsa,sha512-dsa,sha512-ecdsa";
inline constexpr char kDefaultTls13Signatures[] =
    "rsa_pss_sha256,rsa_pss_sha384,rsa_pss_sha512,rsa_pkcs1_sha256,rsa_pkcs1_sha384,"
    "rsa_pkcs1_sha512,ecdsa_secp256r1_sha256,ecdsa_secp384r1_sha384,ecdsa_secp521r1_sha512,"
    "ed25519,ed448";

struct TlsSettings {
    // Bits of engineSelector: any of them chooses our own engine in place of the system's.
    static constexpr std::uint32_t kEngineBySetting = 1;
    static constexpr std::uint32_t kEngineForTls13 = 2;
    static constexpr std::uint32_t kEngineForHttp2 = 4;

    std::uint32_t engineSelector = 0;
    std::uint32_t enabledProtocols = 4032;
    std::uint32_t securityFlags = 0;
    int cipherStrength = 40;
    int logPackets = 0;
    bool enableRenegotiation = true;
    bool useDefaultCredentials = false;
    bool reuseSession = false;
    bool includeCertChain = false;
    bool parseServerCert = false;
    bool authenticateClients = false;
    std::string provider = kDefaultSslProvider;
    std::string enabledCipherSuites;
    std::string tls12Groups = kDefaultTls12Groups;
    std::string tls13Groups = kDefaultTls13Groups;
    std::string tls13KeyShares = kDefaultTls13KeyShares;
    std::string tls12Signatures = kDefaultTls12Signatures;
    std::string tls13Signatures = kDefaultTls13Signatures;
    std::string caCerts;
    std::string alpnProtocols;
    // As DER: the certificate that is taken as the server's without a check, and the one that the
    // server presented last.
    std::string acceptedCertificate;
    std::string presentedCertificate;
    // That one as PEM; with "SSLIncludeCertChain" its chain, if an event has shown that.
    std::string presentedCertificateText;
};
