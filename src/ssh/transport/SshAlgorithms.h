// The algorithms that SSH negotiates, one row each.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "crypto/publickey/KeyMaterial.h"
#include "crypto/symmetric/cipher/Cipher.h"

inline constexpr char kDefaultSshKeyExchanges[] =
    "curve25519-sha256,curve25519-sha256@libssh.org,diffie-hellman-group14-sha1,"
    "diffie-hellman-group14-sha256,diffie-hellman-group1-sha1,"
    "diffie-hellman-group-exchange-sha256,diffie-hellman-group-exchange-sha1,"
    "diffie-hellman-group16-sha512,diffie-hellman-group18-sha512,ecdh-sha2-nistp256,"
    "ecdh-sha2-nistp384,ecdh-sha2-nistp521";
inline constexpr char kDefaultSshHostKeys[] =
    "ssh-ed25519,ecdsa-sha2-nistp256,ecdsa-sha2-nistp384,ecdsa-sha2-nistp521,rsa-sha2-512,"
    "rsa-sha2-256,ssh-rsa,ssh-dss,x509v3-sign-rsa,x509v3-sign-dss";
inline constexpr char kDefaultSshCiphers[] =
    "aes256-ctr,aes192-ctr,aes128-ctr,aes256-cbc,aes192-cbc,aes128-cbc,3des-ctr,3des-cbc,"
    "blowfish-cbc,arcfour256,arcfour128,arcfour,cast128-cbc,aes256-gcm@openssh.com,"
    "aes128-gcm@openssh.com,chacha20-poly1305@openssh.com";
inline constexpr char kDefaultSshMacs[] =
    "hmac-sha2-256,hmac-sha2-512,hmac-sha1,hmac-md5,hmac-ripemd160,hmac-sha1-96,hmac-md5-96,"
    "hmac-sha2-256-96,hmac-sha2-512-96,hmac-ripemd160-96,hmac-sha2-256-etm@openssh.com,"
    "hmac-sha2-512-etm@openssh.com";

struct SshKexAlgorithm {
    enum class Kind : std::uint8_t { FixedGroup, GroupExchange, Curve };
    std::string_view name;
    Kind kind;
    std::string_view hash;
    int groupBits = 0;
    CurveId curve = CurveId::Unknown;
};

struct SshCipherAlgorithm {
    enum class Kind : std::uint8_t { Ctr, Cbc, Stream, Gcm, ChaCha };
    std::string_view name;
    Kind kind;
    CipherId id;
    int keyLength;
    int ivLength;
    int blockLength;
    int discardedBytes = 0;  // of the key stream, as RFC 4345 asks

    bool IsAead() const { return kind == Kind::Gcm || kind == Kind::ChaCha; }
};

struct SshMacAlgorithm {
    std::string_view name;
    std::string_view hash;
    int keyLength;
    int macLength;
    const char* debugLine;  // may be null
    bool encryptThenMac = false;
    int bugCompatibleKeyLength = keyLength;
};

struct SshCompressionAlgorithm {
    enum class Start : std::uint8_t { Never, WithKeys, AfterLogon };
    std::string_view name;
    Start start;
};

// Of host keys and user keys alike.
struct SshKeyAlgorithm {
    enum class Form : std::uint8_t { Plain, Certificate, X509 };
    std::string_view name;
    KeyMaterial::Kind kind;
    std::string_view hash;  // empty where the data are signed as they are
    CurveId curve = CurveId::Unknown;
    Form form = Form::Plain;
    std::string_view signatureName = name;
    std::uint32_t agentFlags = 0;
    unsigned long tokenMechanism = 0;  // of PKCS#11

    bool Fits(const KeyMaterial& key) const;
};

// In any case of letters; null for an unknown name.
const SshKexAlgorithm* FindSshKex(std::string_view name);
const SshCipherAlgorithm* FindSshCipher(std::string_view name);
const SshMacAlgorithm* FindSshMac(std::string_view name);
const SshCompressionAlgorithm* FindSshCompression(std::string_view name);
const SshKeyAlgorithm* FindSshKeyAlgorithm(std::string_view name);
// The row that presents an OpenSSH certificate and signs like this one, or null.
const SshKeyAlgorithm* FindSshCertificateForm(const SshKeyAlgorithm& plain);

// Whether a name in the list, also one of a certificate, makes such signatures.
bool ListSignsAs(std::string_view hostKeyList, const SshKeyAlgorithm& plain);

// The list without the names of OpenSSH certificates or, if they are wanted, with those in front
// that sign as the other names do; if none does, with those of SHA-2.
std::string WithCertificateNames(std::string_view hostKeyList, bool wanted);
// The list with the names in front that this key can serve.
std::string WithNamesOfKeyFirst(std::string_view hostKeyList, const KeyMaterial& key);
