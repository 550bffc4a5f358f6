// Our half of one Diffie-Hellman agreement, on a curve or modulo a prime.
#pragma once

#include <string>
#include <string_view>

#include "crypto/publickey/KeyParts.h"
#include "crypto/publickey/bignum/BigInt.h"
#include "crypto/publickey/dsa/DhGroups.h"
#include "net/tls/TlsGroups.h"
#include "net/tls/TlsProtocol.h"

class KeyExchangeParams {
public:
    static constexpr int kBadPeerValue = -1;
    static constexpr int kMaxPrimeBits = 8192;

    // Each of these makes our key.
    [[nodiscard]] int SetUpGroup(const TlsGroup& group);
    [[nodiscard]] int SetUpDhGroup(const DhGroup& group);
    // kBadPeerValue for a prime that is even or too long, and a generator outside 2 to p - 2.
    [[nodiscard]] int SetUpPeersDhGroup(std::string_view prime, std::string_view generator);
    // Takes the key of our certificate instead.
    [[nodiscard]] int UseFixedKey(const EcKeyParts& key);

    const TlsGroup* Group() const { return group_; }  // null for a prime without a name
    int KeyBits() const { return keyBits_; }
    const BigInt& Prime() const { return prime_; }
    // An uncompressed point, or a number as long as the prime.
    std::string_view PublicBytes() const { return publicBytes_.View(); }

    // kBadPeerValue for a value that is not of the group, or would fix the secret. Below TLS 1.3 a
    // secret modulo a prime loses the zero bytes at its front; all others have their full width.
    [[nodiscard]] int SharedSecret(std::string_view peerValue, TlsVersion version,
                                   SecretString& out) const;

private:
    int GenerateKey(BigInt prime, const BigInt& generator, bool isSafePrime);
    int EcSharedSecret(std::string_view peerValue, SecretString& out) const;
    bool IsInRange(const BigInt& value) const;

    const TlsGroup* group_ = nullptr;
    int keyBits_ = 0;
    ByteString publicBytes_;
    BigInt prime_, exponent_;
    SecretString scalar_;
};
