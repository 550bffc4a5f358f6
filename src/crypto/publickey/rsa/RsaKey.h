// RSA for certificates, CMS, TLS and SSH: signatures with PKCS#1 v1.5 or PSS, encryption with
// PKCS#1 v1.5 or OAEP (RFC 8017), and new keys.
//
// The key owns its parts and wipes them. Private operations take the same time for every value of
// key and message, and a slip of the processor never leaves through a signature: where E is known,
// the result is checked and computed again without the primes if it is wrong.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "crypto/publickey/AsymmetricKey.h"
#include "crypto/publickey/bignum/BigInt.h"

struct OaepParameters {
    std::string_view label;
    std::string_view hashName;  // empty names mean SHA-1
    std::string_view mgfHashName;
};

class RsaKey : public AsymmetricKey {
public:
    static constexpr int kNoModulus = 1101;
    static constexpr int kZeroModulus = 1102;
    static constexpr int kNoExponent = 1103;
    static constexpr int kZeroPublicExponent = 1104;
    static constexpr int kZeroPrivateExponent = 1105;
    static constexpr int kUnknownHash = 1106;
    static constexpr int kNoHash = 1107;
    static constexpr int kNoSignature = 1108;
    static constexpr int kBadHashLength = 1109;
    static constexpr int kNoPublicKey = 1110;
    static constexpr int kNoPrivateKey = 1111;
    static constexpr int kModulusTooShort = 1112;
    static constexpr int kNoData = 1113;
    static constexpr int kBadOaepBlock = 1114;
    static constexpr int kBadBlockType = 1115;
    static constexpr int kPaddingTooShort = 1116;
    static constexpr int kPaddingWithoutEnd = 1117;
    static constexpr int kMessageTooLong = 1118;
    static constexpr int kBadPssSignature = 1119;

    RsaKey() : AsymmetricKey(KeyFamily::Rsa) {}

    // Loads a public or private key and computes the parts that private operations need. When it
    // fails the old key is gone as well.
    [[nodiscard]] int SetKey(const RsaKeyParts& parts);
    // Gives the key's parts, after making a new key of KeyBits() bits if there is none. Method 0
    // draws the larger prime from the upper part of its range; others draw both alike.
    [[nodiscard]] int Generate(bool includePrivate, RsaKeyParts& out, int method = 0);

    // Both work on a hash that the caller computed; signatures are appended. A negative salt length
    // means that of the hash.
    [[nodiscard]] int Sign(std::string_view hash, std::string_view hashName, ByteString& signature,
                           bool usePss = false, int saltLength = -1) const;
    // A wrong signature leaves `verified` false; for PSS the result is 1119 besides. Without
    // checkDigestInfo the name of the hash inside a v1.5 signature may be another one.
    [[nodiscard]] int Verify(std::string_view hash, std::string_view hashName,
                             std::string_view signature, bool& verified, bool usePss = false,
                             int saltLength = -1, bool checkDigestInfo = true) const;

    // Both append the result. Without OAEP parameters the padding is that of PKCS#1 v1.5; its
    // errors tell an attacker about the message, so peers must never see them apart.
    [[nodiscard]] int Encrypt(std::string_view data, ByteString& out,
                              const OaepParameters* oaep = nullptr) const;
    [[nodiscard]] int Decrypt(std::string_view data, ByteString& out,
                              const OaepParameters* oaep = nullptr) const;

    // The premaster secret of a TLS handshake: 48 bytes that start with the version. On entry
    // `secret` holds 48 random bytes, and they stay there if anything is wrong with the message,
    // without a visible difference. The answer is all ones for a good message and 0 otherwise: look
    // at it only after the handshake.
    static constexpr std::size_t kPremasterLength = 48;
    Limb DecryptOr(std::string_view data, std::uint16_t version,
                   std::uint8_t (&secret)[kPremasterLength]) const;
    // The same for a secret of any length and form, such as the content key of CMS.
    Limb DecryptOr(std::string_view data, std::span<std::uint8_t> secret) const;

private:
    int ModulusLength() const { return parts_.N.Length(); }
    int StorePrivateParts(const RsaKeyParts& parts);
    int DerivePrivateExponent();
    int GenerateParts(int method);
    // Both fill `out` with as many bytes as the modulus has.
    int PublicOperation(const BigInt& message, ByteString& out) const;
    int PrivateOperation(std::string_view message, SecretString& out) const;

    // The block that a signature of PKCS#1 v1.5 holds.
    int EncodePkcs1(std::string_view hash, std::string_view hashName, ByteString& block) const;
    int VerifyPkcs1(std::string_view hash, std::string_view hashName, const BigInt& signature,
                    bool checkDigestInfo, bool& verified) const;
    int VerifyPss(std::string_view hash, std::string_view hashName, const BigInt& signature,
                  int saltLength, bool& verified) const;

    RsaKeyParts parts_;  // without zero bytes in front
    bool canUsePrimes_ = false;
};
