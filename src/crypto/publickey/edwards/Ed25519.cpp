/*
 * Implements the three variants of Ed25519 and the X25519 agreement on top of the group
 * arithmetic. The public functions check lengths and contexts, then hand over to one shared Sign
 * or Verify, and the variants differ in the domain and in whether the message is hashed
 * beforehand. A secret is expanded by SHA-512 into a clamped scalar and a prefix for the secret
 * numbers. Digests become scalars through Reduce, and values derived from secrets are kept in
 * wiping wrappers.
 */
#include "crypto/publickey/edwards/Ed25519.h"

#include "crypto/publickey/KeyParts.h"
#include "crypto/publickey/Wiped.h"
#include "crypto/publickey/curves/PrimeField.h"
#include "crypto/publickey/edwards/Ed25519Group.h"
#include "crypto/publickey/edwards/OctetCurves.h"
#include "crypto/symmetric/hash/HashState.h"
#include "runtime/ByteOrder.h"

namespace {

constexpr std::size_t kKeyLength = 32, kSignatureLength = 64, kDigestLength = 64;
constexpr std::size_t kMaxContextLength = EdDsaDomain::kMaxContextLength;
constexpr std::string_view kDomain = "SigEd25519 no Ed25519 collisions";
constexpr int kSha512 = 4;

struct Digest {
    std::uint8_t bytes[kDigestLength];

    std::string_view View() const { return {reinterpret_cast<const char*>(bytes), kDigestLength}; }
};

// Hashes the parts as if they were joined, which spares copying the message behind its prefixes.
Wiped<Digest> Hash(std::initializer_list<std::string_view> parts) {
    Wiped<HashState> hash;
    Wiped<Digest> digest;
    hash.Start(*FindHashAlgorithm(kSha512));
    for (const std::string_view part : parts) {
        hash.Update(part.data(), static_cast<std::int64_t>(part.size()));
    }
    hash.Final(digest.bytes);
    return digest;
}

// Numbers modulo the order of the base point.
const MontgomeryField<4>& Scalars() {
    static const MontgomeryField<4> scalars(
        {0x5812631A5CF5D3ED, 0x14DEF9DEA2F79CD6, 0, 0x1000000000000000});
    return scalars;
}

Ed25519Scalar LoadScalar(const std::uint8_t* bytes) {
    return {LoadLittle<Limb>(bytes), LoadLittle<Limb>(bytes + 8), LoadLittle<Limb>(bytes + 16),
            LoadLittle<Limb>(bytes + 24)};
}

void StoreScalar(std::uint8_t* out, const Ed25519Scalar& scalar) {
    for (std::size_t i = 0; i < scalar.size(); i++) {
        StoreLittle(out + 8 * i, scalar[i]);
    }
}

// Entering the field multiplies by 2^256, as the upper half of a digest needs it.
Wiped<Ed25519Scalar> Reduce(const Digest& digest) {
    Wiped<Ed25519Scalar> low = {LoadScalar(digest.bytes)};
    Wiped<Ed25519Scalar> high = {LoadScalar(digest.bytes + 32)};
    Scalars().Enter(low, low);
    Scalars().Leave(low, low);
    Scalars().Enter(high, high);
    Scalars().Add(low, low, high);
    return low;
}

// Clamping changes bytes 0 and 31 only, so the second half of the digest remains as it was hashed.
// The scalar must be loaded after clamping.
struct ExpandedKey {
    Ed25519Scalar scalar;
    Digest digest;  // its second half makes the secret numbers of signatures

    explicit ExpandedKey(std::string_view secret) : digest(Hash({secret})) {
        ClampX25519(digest.bytes);
        scalar = LoadScalar(digest.bytes);
    }
};

int Sign(const EdDsaDomain& domain, std::string_view message, std::string_view publicKey,
         std::string_view secret, ByteString& signature) {
    if (publicKey.size() != kKeyLength || secret.size() != kKeyLength) {
        return EdDsaCodes::kBadKeyLength;
    }
    const Wiped<ExpandedKey> key = {ExpandedKey(secret)};
    // The secret number comes from the key and the message instead of a random source, so the same
    // input gives the same signature. Repeating it for another message would reveal the private
    // key.
    const Wiped<Ed25519Scalar> once =
        Reduce(Hash({domain.View(), key.digest.View().substr(32), message}));
    std::uint8_t out[kSignatureLength];
    Ed25519Point::MultiplyBase(once).Encode(out);
    const std::string_view point(reinterpret_cast<const char*>(out), 32);
    Ed25519Scalar sum = Reduce(Hash({domain.View(), point, publicKey, message}));
    // Computes once + sum * scalar modulo the order. Only one factor enters the field: the product
    // takes out one 2^256, so the result is an ordinary number and can be added to `once`
    // directly.
    Scalars().Enter(sum, sum);
    Scalars().Multiply(sum, sum, key.scalar);
    Scalars().Add(sum, sum, once);
    StoreScalar(out + 32, sum);
    return signature.Assign(out, sizeof out);
}

// Callers must have checked both lengths, as the pointers are read without further tests. Variable
// time is acceptable here because key, message and signature are public.
bool Verify(const EdDsaDomain& domain, std::string_view message, std::string_view publicKey,
            std::string_view signature) {
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(signature.data());
    const Ed25519Scalar sum = LoadScalar(bytes + 32);
    Ed25519Point key;
    // A sum of the order or more is refused. Otherwise adding the order to a valid one would give
    // a second signature for the same message.
    if (CompareLimbs(sum.data(), Scalars().Prime().data(), 4) >= 0 ||
        !Ed25519Point::Decode(reinterpret_cast<const std::uint8_t*>(publicKey.data()), key)) {
        return false;
    }
    const Ed25519Scalar factor =
        Reduce(Hash({domain.View(), signature.substr(0, 32), publicKey, message}));
    std::uint8_t point[32];
    // Computes sum * base - factor * key, which is the signature's first point if the signature is
    // right. Comparing encodings spares decoding that point.
    Ed25519Point::CombinePublic(factor, key.Negate(), sum).Encode(point);
    return std::memcmp(point, bytes, sizeof point) == 0;
}

bool HasRightLengths(std::string_view publicKey, std::string_view signature) {
    return publicKey.size() == kKeyLength && signature.size() == kSignatureLength;
}

}  // namespace

// Makes the scalar a multiple of 8, which cancels components of low order, and fixes bit 254 as
// the highest. 32 bytes of 0xFF become 0xF8 in front and 0x7F at the end; zeros become 0x00 and
// 0x40.
void ClampX25519(std::uint8_t* scalar) {
    scalar[0] &= 0xF8;
    scalar[31] = static_cast<std::uint8_t>((scalar[31] & 0x3F) | 0x40);
}

int Ed25519PublicKey(std::string_view secret, ByteString& out) {
    if (secret.size() != kKeyLength) {
        return EdDsaCodes::kBadKeyLength;
    }
    const Wiped<ExpandedKey> key = {ExpandedKey(secret)};
    RETURN_IF_ERROR(out.SetLength(kKeyLength));
    Ed25519Point::MultiplyBase(key.scalar).Encode(out.Bytes());
    return 0;
}

int Ed25519Sign(std::string_view message, std::string_view publicKey, std::string_view secret,
                ByteString& signature) {
    return Sign(EdDsaDomain(), message, publicKey, secret, signature);
}

int Ed25519ctxSign(std::string_view message, std::string_view publicKey, std::string_view secret,
                   std::string_view context, ByteString& signature) {
    if (context.empty() || context.size() > kMaxContextLength) {
        return EdDsaCodes::kBadContextLength;
    }
    return Sign(EdDsaDomain(kDomain, false, context), message, publicKey, secret, signature);
}

int Ed25519phSign(std::string_view message, std::string_view publicKey, std::string_view secret,
                  std::string_view context, bool isHashed, ByteString& signature) {
    if (context.size() > kMaxContextLength) {
        return EdDsaCodes::kBadContextLength;
    }
    if (isHashed && message.size() != kDigestLength) {
        return EdDsaCodes::kBadDigestLength;
    }
    const EdDsaDomain domain(kDomain, true, context);
    // The temporary digest lives until the end of the full expression, so its view stays valid
    // throughout the call of Sign.
    return isHashed ? Sign(domain, message, publicKey, secret, signature)
                    : Sign(domain, Hash({message}).View(), publicKey, secret, signature);
}

bool Ed25519Verify(std::string_view message, std::string_view publicKey,
                   std::string_view signature) {
    return HasRightLengths(publicKey, signature) &&
           Verify(EdDsaDomain(), message, publicKey, signature);
}

int Ed25519ctxVerify(std::string_view message, std::string_view publicKey,
                     std::string_view signature, std::string_view context, bool& verified) {
    // Set before the length checks, so a caller that ignores the code still sees a refusal.
    verified = false;
    if (publicKey.size() != kKeyLength) {
        return EdDsaCodes::kBadPublicKeyLength;
    }
    if (signature.size() != kSignatureLength) {
        return EdDsaCodes::kBadSignatureLength;
    }
    if (context.empty() || context.size() > kMaxContextLength) {
        return EdDsaCodes::kBadContextLength;
    }
    verified = Verify(EdDsaDomain(kDomain, false, context), message, publicKey, signature);
    return 0;
}

bool Ed25519phVerify(std::string_view message, std::string_view publicKey,
                     std::string_view signature, std::string_view context, bool isHashed) {
    // Bad lengths, contexts and digests all answer false here, without a code to tell them apart
    // from a wrong signature.
    if (!HasRightLengths(publicKey, signature) || context.size() > kMaxContextLength ||
        (isHashed && message.size() != kDigestLength)) {
        return false;
    }
    const EdDsaDomain domain(kDomain, true, context);
    return isHashed ? Verify(domain, message, publicKey, signature)
                    : Verify(domain, Hash({message}).View(), publicKey, signature);
}

int X25519(std::string_view scalar, std::string_view u, ByteString& out) {
    if (scalar.size() != kKeyLength || u.size() != kKeyLength) {
        return EdDsaCodes::kBadOperandLength;
    }
    struct Bytes {
        std::uint8_t bytes[kKeyLength];
    };
    Wiped<Bytes> clamped;
    std::memcpy(clamped.bytes, scalar.data(), kKeyLength);
    // Clamps a copy, so callers may pass any 32 bytes and their own scalar isn't changed.
    ClampX25519(clamped.bytes);
    const Wiped<Ed25519Scalar> number = {LoadScalar(clamped.bytes)};
    Wiped<Fe25519> result;
    // For the base point, the precomputed table of the Edwards curve replaces the ladder, and the
    // result is mapped to the Montgomery coordinate. The branch depends on `u`, not on the scalar.
    if (IsBasePoint(u, 9)) {
        static_cast<Fe25519&>(result) = Ed25519Point::MultiplyBase(number).MontgomeryU();
    } else {
        const auto* bytes = reinterpret_cast<const std::uint8_t*>(u.data());
        // 121665 is (486662 - 2) / 4, from the coefficient of the Montgomery curve.
        static_cast<Fe25519&>(result) =
            MultiplyOnLadder(number.data(), 255, Fe25519::FromBytes(bytes), 121665);
    }
    RETURN_IF_ERROR(out.SetLength(kKeyLength));
    result.ToBytes(out.Bytes());
    // A clamped scalar sends points of low order to zero. Such a result doesn't depend on the
    // private key, so it is reported as a failure although `out` has been written.
    return result.IsZero() ? EdDsaCodes::kZeroSecret : 0;
}

int X25519PublicFromPrivate(std::string_view privateKey, ByteString& out) {
    if (privateKey.size() != kKeyLength) {
        return EcKeyParts::kBadCurveOrKey;
    }
    // The number 9 in little-endian order, with zeros behind it. X25519 recognizes it and takes
    // the path with the table.
    constexpr char kBase[kKeyLength] = {9};
    return X25519(privateKey, {kBase, kKeyLength}, out);
}
