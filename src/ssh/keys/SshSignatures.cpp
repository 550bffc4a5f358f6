/*
 * Checks and makes the signatures of SSH keys. VerifySignature unwraps the signature, matches its
 * name and the key's type with the algorithm, and loads the key into a LoadedKey, which hashes the
 * data where needed and hands it to the RSA, DSA or EC code. For signing, SignWithClientKey gives
 * the raw signature and BuildPublicKeySignature wraps it in the form that goes over the wire.
 */
#include "ssh/keys/SshSignatures.h"

#include "crypto/publickey/dsa/DsaKey.h"
#include "crypto/publickey/ec/EcKey.h"
#include "crypto/publickey/rsa/RsaKey.h"
#include "crypto/symmetric/hash/HashObject.h"
#include "pki/keyfiles/ssh/SshKeyFields.h"
#include "pki/keyfiles/ssh/SshPublicKey.h"
#include "runtime/text/TextHelpers.h"
#include "ssh/SshProtocol.h"

namespace {

using Kind = KeyMaterial::Kind;

constexpr Failure kOtherAlgorithm{1010,
                                  "Cannot verify signature: found unexpected public key algorithm "
                                  "while parsing signature blob"};
constexpr Failure kBadRsaKey{kSshBadKey, "Could not import RSA public key"};
constexpr Failure kBadDsaKey{kSshBadKey, "Could not import DSA public key"};
constexpr Failure kBadEcKey{kSshBadKey, "Invalid EC public key"};
constexpr Failure kNotVerified{1013, "Could not verify the signature"};

// A key of any of the four kinds, ready for the work of one algorithm.
class LoadedKey {
public:
    explicit LoadedKey(const SshKeyAlgorithm& algorithm) : algorithm_(algorithm) {}

    // Must succeed before Sign or Verify. The algorithm, not the key, chooses the object, so
    // callers match the two first; both curve kinds share `ec_`.
    int Load(const KeyMaterial& key) {
        switch (algorithm_.kind) {
            case Kind::Rsa:
                return rsa_.SetKey(key.rsa);
            case Kind::Dsa:
                return dsa_.SetKey(key.dsa);
            default:
                return ec_.SetKeyParts(key.kind == Kind::PrimeCurve ? key.ec : key.okp);
        }
    }

    int Sign(std::string_view data, ByteString& signature) {
        // Keys of this kind sign the data itself, so it must not be hashed beforehand; Verify
        // makes the same choice.
        if (algorithm_.kind == Kind::OctetCurve) {
            return ec_.SignData(data, 0, signature);
        }
        RETURN_IF_ERROR(Hash(data));
        switch (algorithm_.kind) {
            case Kind::Rsa:
                return rsa_.Sign(hash_.View(), algorithm_.hash, signature);
            case Kind::Dsa:
                return dsa_.Sign(hash_.View(), signature);
            default:
                return ec_.SignHash(hash_.View(), signature);
        }
    }

    int Verify(std::string_view data, std::string_view signature, bool& verified) {
        if (algorithm_.kind == Kind::OctetCurve) {
            return ec_.VerifyData(data, signature, 0, verified);
        }
        RETURN_IF_ERROR(Hash(data));
        switch (algorithm_.kind) {
            case Kind::Rsa:
                return rsa_.Verify(hash_.View(), algorithm_.hash, signature, verified);
            case Kind::Dsa:
                return dsa_.Verify(hash_.View(), signature, verified);
            default:
                return VerifyEcdsa(signature, verified);
        }
    }

private:
    int Hash(std::string_view data) {
        return HashBufferByName(data.data(), std::ssize(data), algorithm_.hash, hash_);
    }

    int VerifyEcdsa(std::string_view signature, bool& verified) const {
        const int width = CurveKeyLength(algorithm_.curve);
        ByteReader reader(signature);
        ByteString r, s;
        // On the wire r and s are numbers without a fixed length, while VerifyHash gets them
        // joined at full width. With a width of 32, an r of 31 bytes gets one zero in front, and a
        // number that does not come out at 32 fails the check below.
        RETURN_IF_ERROR(LeftPadBytes(reader.Text(), width, r));
        RETURN_IF_ERROR(LeftPadBytes(reader.Text(), width, s));
        if (r.Length() != width || s.Length() != width) {
            return kNotVerified.code;
        }
        return ec_.VerifyHash(hash_.View(), JoinPieces({r.View(), s.View()}), verified);
    }

    // Held by reference, so the algorithm must outlive this object.
    const SshKeyAlgorithm& algorithm_;
    RsaKey rsa_;
    DsaKey dsa_;
    EcKey ec_;
    ByteString hash_;
};

// The exponents bound the time that a peer's key can cost us.
bool HasModestExponents(const KeyMaterial& key) {
    // In bytes. The common RSA exponent 65537 takes 3, and a DSA Q of 256 bits takes 32.
    constexpr int kLongestExponent = 65;
    return key.rsa.E.Length() <= kLongestExponent && key.dsa.Q.Length() <= kLongestExponent;
}

}  // namespace

const Failure* VerifySignature(const SshKeyAlgorithm& algorithm, std::string_view keyBlob,
                               std::string_view data, std::string_view signature, bool isRaw) {
    // Unless raw, the signature holds a name and then the bytes. The name must be exactly that of
    // the algorithm, so a signature made with another hash is turned away before any key is read.
    if (!isRaw) {
        ByteReader reader(signature);
        if (reader.Text() != algorithm.signatureName) {
            return &kOtherAlgorithm;
        }
        signature = reader.Text();
    }
    const SshKeyType* type = FindSshKeyType(ByteReader(keyBlob).Text());
    if (type == nullptr || type->kind != algorithm.kind) {
        return &kOtherAlgorithm;
    }
    KeyMaterial key;
    LoadedKey loaded(algorithm);
    // The order matters: the key is parsed, then held against the algorithm and the length limits,
    // and loaded last. The first failure stops the rest, and the message depends on the key's
    // type.
    if (ReadSshKeyBlob(keyBlob, key) != 0 || !algorithm.Fits(key) || !HasModestExponents(key) ||
        loaded.Load(key) != 0) {
        return type->kind == Kind::Rsa   ? &kBadRsaKey
               : type->kind == Kind::Dsa ? &kBadDsaKey
                                         : &kBadEcKey;
    }
    bool verified = false;
    // An error during the check and a signature that does not match give the same failure; null
    // means verified.
    return loaded.Verify(data, signature, verified) == 0 && verified ? nullptr : &kNotVerified;
}

int SignWithClientKey(const SshKeyAlgorithm& algorithm, const KeyMaterial& key,
                      std::string_view data, ByteString& signature) {
    LoadedKey loaded(algorithm);
    RETURN_IF_ERROR(loaded.Load(key));
    return loaded.Sign(data, signature);
}

SshWriter BuildPublicKeySignature(const SshKeyAlgorithm& algorithm, std::string_view signature) {
    SshWriter numbers;
    // The signature comes as r and s in two equal halves, so 64 bytes split into 32 and 32, and
    // SSH wants them as two numbers. `numbers` is declared outside the block because `signature`
    // points into it until the blob is written.
    if (algorithm.kind == Kind::PrimeCurve) {
        const std::size_t half = signature.size() / 2;
        signature = numbers.Mpint(signature.substr(0, half)).Mpint(signature.substr(half)).View();
    }
    SshWriter blob;
    blob.Text(algorithm.signatureName).Text(signature);
    return blob;
}
