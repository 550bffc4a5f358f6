// Our half of one Diffie-Hellman agreement, in a group or on a curve, and the keys that follow from
// it (RFC 4253, sections 7.2 and 8).
#pragma once

#include <string_view>

#include "crypto/publickey/bignum/BigInt.h"
#include "runtime/SecretString.h"
#include "ssh/SshWire.h"
#include "ssh/transport/SshAlgorithms.h"

class SshKeyAgreement {
public:
    static constexpr int kBadValue = 1120;

    explicit SshKeyAgreement(const SshKexAlgorithm& method) : method_(method) {}

    // For the methods that name their group or curve.
    [[nodiscard]] int MakeKeyPair();
    // For a group that the server chose; kBadValue outside the sizes that we ask for.
    [[nodiscard]] int MakeDhKeyPair(std::string_view prime, std::string_view generator);
    int GroupBits() const { return prime_.BitLength(); }
    // With its length, as it goes into a message.
    std::string_view PublicField() const { return publicField_.View(); }

    // kBadValue for a value outside the group or the curve.
    [[nodiscard]] int ComputeSharedSecret(std::string_view serverValue);
    // `start` is all that the hash covers before the two public values.
    [[nodiscard]] int ComputeExchangeHash(std::string_view start, ByteString& hash) const;
    [[nodiscard]] int DeriveKey(std::string_view exchangeHash, char letter,
                                std::string_view sessionId, int length, SecretString& key) const;

private:
    int MakeGroupPair();
    int AgreeInGroup(std::string_view serverValue, SecretString& secret) const;
    int AgreeOnCurve(std::string_view serverValue, SecretString& secret) const;
    bool IsInsideGroup(const BigInt& value) const;

    const SshKexAlgorithm& method_;
    BigInt prime_, generator_, exponent_;
    EcKeyParts curveKey_;
    SshWriter publicField_, serverField_, secretField_;
};
