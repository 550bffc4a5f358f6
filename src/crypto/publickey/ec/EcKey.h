// The key object of every elliptic curve: ECDSA and ECDH with the NIST curves, EdDSA with Ed25519
// and Ed448, agreements with X25519.
//
// The key owns its parts and wipes them.
#pragma once

#include "crypto/publickey/AsymmetricKey.h"
#include "crypto/publickey/ec/Ecdsa.h"

// How an agreement becomes a key: a hash or an HMAC of the text before, the shared secret and the
// text behind; or the PRF of TLS 1.0 with these texts as label and seed.
enum class KeyDerivation {  // any other number counts as the first
    Sha1,
    Sha256,
    Sha384,
    Sha512,
    Md2,
    Md4,
    Md5,
    HmacSha1,
    HmacSha256,
    HmacSha384,
    HmacSha512,
    HmacMd5,
    TlsPrf
};
// The id in HashObject of the hash of such a kind.
int SignatureHashToHashId(int kind);

class EcKey : public AsymmetricKey {
public:
    static constexpr int kNeedsPrehash = 1400;  // EdDSA signs messages, not their hashes
    static constexpr int kBadKey = EcKeyParts::kBadCurveOrKey;
    static constexpr int kNoHash = 1402;
    static constexpr int kNoPublicKey = 1403;
    static constexpr int kNoPrivateKey = 1404;
    static constexpr int kBadSeed = 1407;
    static constexpr int kNoLabel = 1408;
    static constexpr int kNotAvailable = EcKeyParts::kNoGeneration;
    static constexpr int kNoAlgorithmId = 1411;
    static constexpr int kNoPartyUInfo = 1412;
    static constexpr int kNoPartyVInfo = 1413;
    static constexpr int kOtherCurve = 1414;

    EcKey() : AsymmetricKey(KeyFamily::EllipticCurve) {}

    // 1401 for a key that doesn't pass the checks; the old one stays then.
    [[nodiscard]] int SetKeyParts(const EcKeyParts& parts);
    // Gives the key's parts, after making a new key if there is none. The curve of an empty key is
    // chosen with SetCurve.
    [[nodiscard]] int GetKeyParts(bool includePrivate, EcKeyParts& out);
    void SetCurve(CurveId curve) { parts_.curveId = curve; }

    // Settings, all off or empty at first.
    void SetDerSignatures(bool enabled) { ecdsa_.der = enabled; }
    void SetReduceHash(bool enabled) { ecdsa_.reduceHash = enabled; }  // see EcdsaForm
    void SetFullValidation(bool enabled) { validatesFully_ = enabled; }
    // With EdDSA, hashes are signed only this way.
    void SetPrehash(bool enabled) { usesPrehash_ = enabled; }
    [[nodiscard]] int SetContext(std::string_view context) { return context_.Assign(context); }

    // The result replaces `signature`. A wrong signature leaves `verified` false.
    [[nodiscard]] int SignHash(std::string_view hash, ByteString& signature) const;
    [[nodiscard]] int VerifyHash(std::string_view hash, std::string_view signature,
                                 bool& verified) const;
    // Hash the data first, with an algorithm of HashObject, unless the curve signs data themselves.
    [[nodiscard]] int SignData(std::string_view data, int hashAlgorithm,
                               ByteString& signature) const;
    [[nodiscard]] int VerifyData(std::string_view data, std::string_view signature,
                                 int hashAlgorithm, bool& verified) const;

    [[nodiscard]] int DeriveKey(const EcKeyParts& peer, KeyDerivation kind,
                                std::string_view prepend, std::string_view append,
                                std::string_view hmacKey, ByteString& out) const;
    // 32 bytes in the way of ECDH-ES (RFC 7518, section 4.6).
    struct ConcatKdfInfo {
        std::string_view algorithmId, partyUInfo, partyVInfo;
        std::string_view suppPubInfo, suppPrivInfo;
    };
    [[nodiscard]] int DeriveConcatKdf(const EcKeyParts& peer, std::string_view hashName,
                                      const ConcatKdfInfo& info, ByteString& out) const;

private:
    int ValidateKey() const;
    int CheckAgreementInputs(const EcKeyParts& peer) const;
    int Agree(const EcKeyParts& peer, ByteString& secret) const;
    int SignEdDsa(std::string_view message, bool isHashed, ByteString& signature) const;
    bool VerifyEdDsa(std::string_view message, bool isHashed, std::string_view signature) const;

    EcKeyParts parts_;
    EcdsaForm ecdsa_;
    bool validatesFully_ = false, usesPrehash_ = false;
    ByteString context_;
};
