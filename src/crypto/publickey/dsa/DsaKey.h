// DSA for certificates, CMS and SSH: signatures, and new keys with parameters of their own.
//
// Of a hash longer than Q the leftmost bits count. The key owns its parts and wipes them;
// signing takes the same time for every private key and every secret number of a signature.
#pragma once

#include <string_view>

#include "crypto/publickey/AsymmetricKey.h"
#include "crypto/publickey/bignum/BigInt.h"

class DsaKey : public AsymmetricKey {
public:
    static constexpr int kBadKey = 1201;
    static constexpr int kNoHash = 1202;
    static constexpr int kNoParameters = 1203;
    static constexpr int kNoPrivateKey = 1204;
    static constexpr int kNoSignature = 1205;

    DsaKey() : AsymmetricKey(KeyFamily::Dsa) {}

    // Loads P, Q, G and at least one of Y and X. When it fails the old key is gone as well.
    [[nodiscard]] int SetKey(const DsaKeyParts& parts);
    // Gives the key's parts, after making new parameters and a new key of KeyBits() bits if there
    // are none. Method 0 takes the longer Q from 2048 bits on; others build P and Q as FIPS 186-2.
    [[nodiscard]] int Generate(bool includePrivate, DsaKeyParts& out, int method = 0);

    // Whether signatures are DER sequences. Off, they are r and s, each as long as Q.
    void SetDerSignatures(bool enabled) { useDer_ = enabled; }
    // Appends the signature of a hash that the caller computed.
    [[nodiscard]] int Sign(std::string_view hash, ByteString& signature) const;
    // Takes both forms of signatures; a wrong one leaves `verified` false.
    [[nodiscard]] int Verify(std::string_view hash, std::string_view signature,
                             bool& verified) const;

private:
    int GenerateParts(int method);
    int GenerateKeyPair(const BigInt& p, const BigInt& q);
    int AppendSignature(std::string_view r, std::string_view s, ByteString& signature) const;

    DsaKeyParts parts_;
    bool useDer_ = false;
};
