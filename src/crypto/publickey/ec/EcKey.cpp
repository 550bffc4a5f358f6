/*
 * Signs, verifies and agrees on secrets with elliptic curve keys, sending each call to the scheme
 * that fits the curve of the stored key. Edwards curves go to EdDSA, which takes the message
 * itself, or its hash if prehashing is on. Other curves go to ECDSA, for which the methods for
 * data compute a digest and hand it to the methods for hashes. Derivations validate the own key,
 * check that the peer's fits, agree on a secret and pass it through a hash, an HMAC or a KDF.
 * Signer and verifier need the same context and prehash setting.
 */
#include "crypto/publickey/ec/EcKey.h"

#include "crypto/publickey/curves/CurveParameters.h"
#include "crypto/publickey/edwards/Ed25519.h"
#include "crypto/publickey/edwards/Ed448.h"
#include "crypto/symmetric/hash/HashObject.h"
#include "crypto/symmetric/hash/HmacObject.h"
#include "crypto/symmetric/kdf/IesKdf.h"
#include "crypto/symmetric/kdf/TlsPrf.h"

namespace {

struct DerivationRow {
    int hashAlgorithm;  // of HashObject
    bool isHmac;
};
constexpr DerivationRow kDerivations[] = {
    // in the order of KeyDerivation, TlsPrf excepted
    {0, false}, {2, false}, {7, false}, {4, false}, {10, false}, {9, false},
    {1, false}, {0, true},  {2, true},  {7, true},  {4, true},   {1, true},
};
// TlsPrf is the last kind, so its number, 12, is the count of those before it. A kind put in there
// without a row stops the compilation.
static_assert(std::size(kDerivations) == static_cast<std::size_t>(KeyDerivation::TlsPrf));

// Anything out of range takes the first row, plain SHA-1, and so does TlsPrf. Kind 8, HmacSha256,
// gives {2, true}.
const DerivationRow& DerivationOf(int kind) {
    return kDerivations[kind >= 0 && kind < std::ssize(kDerivations) ? kind : 0];
}

// The sizes of a TLS 1.0 master secret: a seed of two random values with 32 bytes each, and 48
// bytes of result.
constexpr std::size_t kTlsSeedLength = 64;
constexpr int kTlsSecretLength = 48;
constexpr int kConcatKdfLength = 32;

}  // namespace

// An HMAC kind gives the hash inside it: HmacSha384 and Sha384 both give 7.
int SignatureHashToHashId(int kind) {
    return DerivationOf(kind).hashAlgorithm;
}

// Two EdDSA signatures with different public keys give the private key away, so that these pairs
// are always compared.
int EcKey::SetKeyParts(const EcKeyParts& parts) {
    // The argument is checked before parts_ is touched.
    return parts.Check(validatesFully_ || IsEdwardsCurve(parts.curveId)) ? parts_.CopyAll(parts)
                                                                         : kBadKey;
}

// A private key first gets its public half; a key with just a public half is given as it is; with
// neither, a new pair is made on the curve that is set. The order in the second condition matters:
// GenerateKey must not run, and replace the key, while there is a public half.
int EcKey::GetKeyParts(bool includePrivate, EcKeyParts& out) {
    if (parts_.HasPrivateKey()) {
        RETURN_IF_ERROR(parts_.DerivePublicKey());
    } else if (!parts_.HasPublicKey() && parts_.GenerateKey(parts_.curveId) != 0) {
        return kNotAvailable;
    }
    out.Clear();
    return out.CopyFrom(parts_, includePrivate);
}

// Runs before ECDSA operations and agreements and not just when a key is set, because SetCurve can
// change the curve under parts that were checked with another one. A curve that Find doesn't know
// counts as a bad key.
int EcKey::ValidateKey() const {
    const CurveParameters* curve = CurveParameters::Find(parts_.curveId);
    return curve != nullptr && curve->IsValid() && parts_.Check(validatesFully_) ? 0 : kBadKey;
}

int EcKey::SignHash(std::string_view hash, ByteString& signature) const {
    if (IsEdwardsCurve(parts_.curveId)) {
        // The true says that the caller has hashed already; hashing once more would sign something
        // else.
        return usesPrehash_ ? SignEdDsa(hash, true, signature) : kNeedsPrehash;
    }
    if (hash.empty()) {
        return kNoHash;
    }
    // Asked before ValidateKey, so that a missing half gets a code of its own instead of the
    // general kBadKey.
    if (parts_.X.IsEmpty() || parts_.Y.IsEmpty()) {
        return kNoPublicKey;
    }
    if (parts_.D.IsEmpty()) {
        return kNoPrivateKey;
    }
    RETURN_IF_ERROR(ValidateKey());
    return EcdsaSign(parts_, hash, ecdsa_, signature);
}

int EcKey::VerifyHash(std::string_view hash, std::string_view signature, bool& verified) const {
    verified = false;
    if (IsEdwardsCurve(parts_.curveId)) {
        // Without prehashing a hash can't be checked, and `verified` stays false beside the error.
        verified = usesPrehash_ && VerifyEdDsa(hash, true, signature);
        return usesPrehash_ ? 0 : kNeedsPrehash;
    }
    if (hash.empty()) {  // would count as 0, for which anybody can make a signature
        return kNoHash;
    }
    RETURN_IF_ERROR(ValidateKey());
    // The DER setting isn't passed on; it concerns signing alone.
    return EcdsaVerify(parts_, hash, signature, ecdsa_.reduceHash, verified);
}

// Edwards curves ignore hashAlgorithm, as the hash is a fixed part of EdDSA. For the others the
// result is that of SignHash for a digest made with this algorithm, with the same checks of the
// key.
int EcKey::SignData(std::string_view data, int hashAlgorithm, ByteString& signature) const {
    if (IsEdwardsCurve(parts_.curveId)) {
        return SignEdDsa(data, false, signature);
    }
    HashObject hash;
    ByteString digest;
    hash.SetAlgorithm(hashAlgorithm);
    RETURN_IF_ERROR(hash.Digest(data.data(), static_cast<std::int64_t>(data.size()), digest));
    return SignHash(digest.View(), signature);
}

int EcKey::VerifyData(std::string_view data, std::string_view signature, int hashAlgorithm,
                      bool& verified) const {
    // Set here as well, since the digest can fail before VerifyHash is reached.
    verified = false;
    if (IsEdwardsCurve(parts_.curveId)) {
        verified = VerifyEdDsa(data, false, signature);
        return 0;
    }
    HashObject hash;
    ByteString digest;
    hash.SetAlgorithm(hashAlgorithm);
    RETURN_IF_ERROR(hash.Digest(data.data(), static_cast<std::int64_t>(data.size()), digest));
    return VerifyHash(digest.View(), signature, verified);
}

int EcKey::SignEdDsa(std::string_view message, bool isHashed, ByteString& signature) const {
    const std::string_view secret = parts_.PrivateOctets.View(), key = parts_.PublicOctets.View();
    const std::string_view context = context_.View();
    // The public key goes into an EdDSA signature, so signing needs both halves. As the secret
    // isn't empty, comparing the sizes also catches a missing public key; both have 32 bytes for
    // Ed25519 and 57 for Ed448.
    if (secret.empty() || secret.size() != key.size()) {
        return kBadKey;
    }
    if (parts_.curveId == CurveId::Ed448) {
        // Ed448 has a context by definition, and an empty one is the normal case, so no variant
        // without it is needed.
        return usesPrehash_ ? Ed448phSign(message, context, key, secret, isHashed, signature)
                            : Ed448Sign(message, context, key, secret, signature);
    }
    if (usesPrehash_) {
        return Ed25519phSign(message, key, secret, context, isHashed, signature);
    }
    // Ed25519 without a context is a scheme of its own, whose signatures differ from those of
    // Ed25519ctx. An empty context has to choose it, or ordinary Ed25519 verifiers would refuse
    // the signature.
    return context.empty() ? Ed25519Sign(message, key, secret, signature)
                           : Ed25519ctxSign(message, key, secret, context, signature);
}

// Must choose the variant in the same way as SignEdDsa, because a signature of one variant doesn't
// pass in another. isHashed matters with prehashing alone; the other variants take the message
// itself.
bool EcKey::VerifyEdDsa(std::string_view message, bool isHashed, std::string_view signature) const {
    const std::string_view key = parts_.PublicOctets.View(), context = context_.View();
    if (parts_.curveId == CurveId::Ed448) {
        return usesPrehash_ ? Ed448phVerify(message, context, key, signature, isHashed)
                            : Ed448Verify(message, context, key, signature);
    }
    if (usesPrehash_) {
        return Ed25519phVerify(message, key, signature, context, isHashed);
    }
    // Ed25519ctxVerify reports errors and the outcome separately, and both have to be good.
    bool verified = false;
    return context.empty()
               ? Ed25519Verify(message, key, signature)
               : Ed25519ctxVerify(message, key, signature, context, verified) == 0 && verified;
}

int EcKey::CheckAgreementInputs(const EcKeyParts& peer) const {
    if (!parts_.HasPrivateKey()) {
        return kNoPrivateKey;
    }
    if (!peer.HasPublicKey()) {
        return kNoPublicKey;
    }
    // A scalar and a point of different curves have no secret in common.
    return peer.curveId == parts_.curveId ? 0 : kOtherCurve;
}

int EcKey::Agree(const EcKeyParts& peer, ByteString& secret) const {
    // Prime curves keep the scalar in D, the others in PrivateOctets. The reference avoids one
    // more copy of the secret.
    const SecretString& scalar = IsPrimeCurve(parts_.curveId) ? parts_.D : parts_.PrivateOctets;
    return EcdhComputeSharedSecret(scalar.View(), peer, secret);
}

int EcKey::DeriveKey(const EcKeyParts& peer, KeyDerivation kind, std::string_view prepend,
                     std::string_view append, std::string_view hmacKey, ByteString& out) const {
    const bool isTls = kind == KeyDerivation::TlsPrf;
    // The seed must have exactly 64 bytes and the label at least one; both are checked before the
    // costly agreement.
    if (isTls && append.size() != kTlsSeedLength) {
        return kBadSeed;
    }
    if (isTls && prepend.empty()) {
        return kNoLabel;
    }
    RETURN_IF_ERROR(ValidateKey());
    RETURN_IF_ERROR(CheckAgreementInputs(peer));
    SecretString secret, input;
    RETURN_IF_ERROR(Agree(peer, secret));
    if (isTls) {
        // Here the shared secret is the key of the PRF and isn't joined with the texts, which
        // serve as label and seed.
        return TlsPrfWithLabel(secret.View(), prepend, append, kTlsSecretLength, out);
    }
    // Joined in this order and without separators, so the other side must pass the same two texts.
    // hmacKey counts for the HMAC kinds alone.
    RETURN_IF_ERROR(input.AppendAll({prepend, secret.View(), append}));
    const DerivationRow& row = DerivationOf(static_cast<int>(kind));
    if (row.isHmac) {
        HmacObject hmac;
        hmac.Init(row.hashAlgorithm, hmacKey.data(), static_cast<std::int64_t>(hmacKey.size()));
        return hmac.Compute(input.Data(), input.Length(), out);
    }
    HashObject hash;
    hash.SetAlgorithm(row.hashAlgorithm);
    return hash.Digest(input.Data(), input.Length(), out);
}

int EcKey::DeriveConcatKdf(const EcKeyParts& peer, std::string_view hashName,
                           const ConcatKdfInfo& info, ByteString& out) const {
    RETURN_IF_ERROR(ValidateKey());
    RETURN_IF_ERROR(CheckAgreementInputs(peer));
    // The algorithm and both parties are required; the two supplementary fields may be empty.
    if (info.algorithmId.empty()) {
        return kNoAlgorithmId;
    }
    if (info.partyUInfo.empty()) {
        return kNoPartyUInfo;
    }
    if (info.partyVInfo.empty()) {
        return kNoPartyVInfo;
    }
    SecretString secret, otherInfo;
    RETURN_IF_ERROR(Agree(peer, secret));
    // The fields are joined as they are. RFC 7518 puts a length of 32 bits before the algorithm
    // and the party fields, and the caller has to supply it as part of them.
    RETURN_IF_ERROR(otherInfo.AppendAll(
        {info.algorithmId, info.partyUInfo, info.partyVInfo, info.suppPubInfo, info.suppPrivInfo}));
    // With SHA-256, one round of the KDF gives the 32 bytes.
    return ConcatKdf(secret.View(), hashName.empty() ? "SHA256" : hashName, kConcatKdfLength,
                     otherInfo.View(), out);
}
