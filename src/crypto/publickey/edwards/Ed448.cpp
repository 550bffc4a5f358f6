/*
 * Makes and checks Ed448 signatures, plain or prehashed, and computes X448 agreements. The public
 * functions check lengths and choose the domain, and the internal Sign and Verify rely on those
 * checks. ExpandedKey hashes an Ed448 secret into a clamped scalar and a half that feeds the
 * secret numbers of signatures. Reduce turns hashes into scalars, on which the signature equation
 * is computed modulo the order of the base point. X448 doesn't hash its key, but shares the
 * clamping and, for the base point, the multiplication with the signatures.
 */
#include "crypto/publickey/edwards/Ed448.h"

#include "crypto/publickey/KeyParts.h"
#include "crypto/publickey/Wiped.h"
#include "crypto/publickey/edwards/Ed448Group.h"
#include "crypto/publickey/edwards/OctetCurves.h"
#include "crypto/symmetric/hash/Sha3.h"
#include "runtime/ByteOrder.h"

namespace {

constexpr std::size_t kKeyLength = 57, kSignatureLength = 114, kPrehashLength = 64;
constexpr std::size_t kOctets = 56;  // of X448, and of scalars
constexpr std::size_t kMaxContextLength = EdDsaDomain::kMaxContextLength;
constexpr std::string_view kDomain = "SigEd448";

struct Digest {
    std::uint8_t bytes[114];
};

// Absorbs the parts one after the other without separators, so their order matters. Only the first
// `length` bytes of the digest are written.
Wiped<Digest> Hash(std::initializer_list<std::string_view> parts, std::size_t length = 114) {
    Wiped<Shake> shake;
    Wiped<Digest> digest;
    for (const std::string_view part : parts) {
        shake.Update(part.data(), static_cast<std::int64_t>(part.size()));
    }
    shake.Final(digest.bytes, static_cast<int>(length));
    return digest;
}

std::string_view ViewOf(const std::uint8_t* bytes, std::size_t length) {
    return {reinterpret_cast<const char*>(bytes), length};
}

// Takes 56 bytes as they are, without reducing them. Verify depends on that, since it has to see
// whether a number reaches the order.
Ed448Scalar LoadScalar(const std::uint8_t* bytes) {
    Ed448Scalar scalar;
    for (std::size_t i = 0; i < scalar.size(); i++) {
        scalar[i] = LoadLittle<Limb>(bytes + 8 * i);
    }
    return scalar;
}

// Entering the field multiplies by 2^448: once for the second 56 bytes, twice for the last two.
Wiped<Ed448Scalar> Reduce(const Digest& digest) {
    const auto& scalars = Ed448Point::Scalars();
    Wiped<Ed448Scalar> sum = {LoadScalar(digest.bytes)};
    Wiped<Ed448Scalar> middle = {LoadScalar(digest.bytes + 56)};
    // The last two bytes, little-endian: 0x34 and 0x12 give 0x1234.
    Wiped<Ed448Scalar> high = {{digest.bytes[112] | Limb{digest.bytes[113]} << 8}};
    // Entering and leaving cancel each other out, which leaves the remainder of the first 56
    // bytes. They can hold any number below 2^448, while the order is below 2^446.
    scalars.Enter(sum, sum);
    scalars.Leave(sum, sum);
    scalars.Enter(middle, middle);
    scalars.Enter(high, high);
    scalars.Enter(high, high);
    scalars.Add(sum, sum, middle);
    scalars.Add(sum, sum, high);
    return sum;
}

struct ExpandedKey {
    Ed448Scalar scalar;
    Digest digest;  // its second half makes the secret numbers of signatures

    // The scalar comes from the first 57 bytes of the hash, of which LoadScalar reads 56. It is
    // set in the body because it is declared before the digest it is read from.
    explicit ExpandedKey(std::string_view secret) : digest(Hash({secret})) {
        ClampX448(digest.bytes);
        scalar = LoadScalar(digest.bytes);
    }
};

int Sign(const EdDsaDomain& domain, std::string_view message, std::string_view publicKey,
         std::string_view secret, ByteString& signature) {
    // The secret number `once` depends on the key, the domain and the message alone, so equal
    // input gives equal signatures and no random source is needed. Using one such number for two
    // different messages would give away the key.
    const Wiped<ExpandedKey> key = {ExpandedKey(secret)};
    const Wiped<Ed448Scalar> once =
        Reduce(Hash({domain.View(), ViewOf(key.digest.bytes + 57, 57), message}));
    std::uint8_t out[kSignatureLength] = {};
    Ed448Point::MultiplyBase(once).Encode(out);
    Ed448Scalar sum = Reduce(Hash({domain.View(), ViewOf(out, kKeyLength), publicKey, message}));
    const auto& scalars = Ed448Point::Scalars();
    // Entering puts on a factor of 2^448 that Multiply takes off again. The product is thus an
    // ordinary number, to which `once` can be added without a conversion.
    scalars.Enter(sum, sum);
    scalars.Multiply(sum, sum, key.scalar);
    scalars.Add(sum, sum, once);
    // The seven limbs fill bytes 57 to 112. Byte 113 keeps its initial 0, which Verify demands.
    for (std::size_t i = 0; i < sum.size(); i++) {
        StoreLittle(out + kKeyLength + 8 * i, sum[i]);
    }
    return signature.Assign(out, sizeof out);
}

// 4 * sum * base = 4 * (point + factor * key), so that parts of small order don't count.
bool Verify(const EdDsaDomain& domain, std::string_view message, std::string_view publicKey,
            std::string_view signature) {
    // The caller must have checked the lengths, as the offsets below are fixed.
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(signature.data());
    const Ed448Scalar sum = LoadScalar(bytes + kKeyLength);
    Ed448Point key, point;
    // A sum from the order on is refused: adding the order gives the same multiple of the base
    // point, and so a second signature for the same message.
    if (bytes[kSignatureLength - 1] != 0 ||
        CompareLimbs(sum.data(), Ed448Point::Scalars().Prime().data(), sum.size()) >= 0 ||
        !Ed448Point::Decode(reinterpret_cast<const std::uint8_t*>(publicKey.data()), key) ||
        !Ed448Point::Decode(bytes, point)) {
        return false;
    }
    const Ed448Scalar factor =
        Reduce(Hash({domain.View(), signature.substr(0, kKeyLength), publicKey, message}));
    // Equality is tested as a difference: the right side is negated and added to the left. The two
    // doublings supply the factor 4, after which only the neutral point may remain.
    return Ed448Point::MultiplyBase(sum)
        .Add(key.MultiplyPublic(factor).Add(point).Negate())
        .Double()
        .Double()
        .IsNeutral();
}

// Gives 0 if all lengths fit. A wrong key length is reported ahead of a wrong context length.
int CheckForSigning(std::string_view publicKey, std::string_view secret, std::string_view context) {
    if (publicKey.size() != kKeyLength || secret.size() != kKeyLength) {
        return EdDsaCodes::kBadKeyLength;
    }
    return context.size() > kMaxContextLength ? EdDsaCodes::kBadContextLength : 0;
}

bool HasRightLengths(std::string_view publicKey, std::string_view signature,
                     std::string_view context) {
    return publicKey.size() == kKeyLength && signature.size() == kSignatureLength &&
           context.size() <= kMaxContextLength;
}

}  // namespace

// Clearing the two lowest bits makes the number a multiple of 4, which removes parts of small
// order. Setting bit 447 fixes its highest digit. So 0xFF in byte 0 becomes 0xFC, and 0x00 in byte
// 55 becomes 0x80.
void ClampX448(std::uint8_t* scalar) {
    scalar[0] &= 0xFC;
    scalar[55] |= 0x80;
}

int Ed448PublicKey(std::string_view secret, ByteString& out) {
    if (secret.size() != kKeyLength) {
        return EdDsaCodes::kBadKeyLength;
    }
    const Wiped<ExpandedKey> key = {ExpandedKey(secret)};
    // The string needs its full length first, because Encode writes 57 bytes straight into it.
    RETURN_IF_ERROR(out.SetLength(kKeyLength));
    Ed448Point::MultiplyBase(key.scalar).Encode(out.Bytes());
    return 0;
}

int Ed448Sign(std::string_view message, std::string_view context, std::string_view publicKey,
              std::string_view secret, ByteString& signature) {
    RETURN_IF_ERROR(CheckForSigning(publicKey, secret, context));
    // The domain is a temporary that lives until Sign returns, so views of it stay valid
    // throughout.
    return Sign(EdDsaDomain(kDomain, false, context), message, publicKey, secret, signature);
}

int Ed448phSign(std::string_view message, std::string_view context, std::string_view publicKey,
                std::string_view secret, bool isHashed, ByteString& signature) {
    RETURN_IF_ERROR(CheckForSigning(publicKey, secret, context));
    // A message that is already hashed has to be as long as the digest made below, because it
    // takes its place.
    if (isHashed && message.size() != kPrehashLength) {
        return EdDsaCodes::kBadDigestLength;
    }
    const Wiped<Digest> digest = Hash({message}, kPrehashLength);
    return Sign(EdDsaDomain(kDomain, true, context),
                isHashed ? message : ViewOf(digest.bytes, kPrehashLength), publicKey, secret,
                signature);
}

bool Ed448Verify(std::string_view message, std::string_view context, std::string_view publicKey,
                 std::string_view signature) {
    return HasRightLengths(publicKey, signature, context) &&
           Verify(EdDsaDomain(kDomain, false, context), message, publicKey, signature);
}

bool Ed448phVerify(std::string_view message, std::string_view context, std::string_view publicKey,
                   std::string_view signature, bool isHashed) {
    if (!HasRightLengths(publicKey, signature, context) ||
        (isHashed && message.size() != kPrehashLength)) {
        return false;
    }
    const Wiped<Digest> digest = Hash({message}, kPrehashLength);
    return Verify(EdDsaDomain(kDomain, true, context),
                  isHashed ? message : ViewOf(digest.bytes, kPrehashLength), publicKey, signature);
}

int X448(std::string_view scalar, std::string_view u, ByteString& out) {
    if (scalar.size() != kOctets || u.size() != kOctets) {
        return EdDsaCodes::kBadOperandLength;
    }
    struct Bytes {
        std::uint8_t bytes[kOctets];
    };
    Wiped<Bytes> clamped;
    std::memcpy(clamped.bytes, scalar.data(), kOctets);
    ClampX448(clamped.bytes);
    const Wiped<Ed448Scalar> number = {LoadScalar(clamped.bytes)};
    Wiped<Fe448> result;
    // For u = 5 the table of the base point replaces the ladder. MontgomeryU then carries the
    // result over to the curve of X448.
    if (IsBasePoint(u, 5)) {
        static_cast<Fe448&>(result) = Ed448Point::MultiplyBase(number).MontgomeryU();
    } else {
        // The result of FromBytes is dropped on purpose: RFC 7748 accepts coordinates from the
        // prime on and counts them by their remainder. The limbs are filled in either case.
        Fe448 coordinate;
        (void)Fe448::FromBytes(reinterpret_cast<const std::uint8_t*>(u.data()), coordinate);
        // 39081 is (156326 - 2) / 4, where 156326 is the coefficient of the curve in RFC 7748.
        static_cast<Fe448&>(result) = MultiplyOnLadder(number.data(), 448, coordinate, 39081);
    }
    RETURN_IF_ERROR(out.SetLength(kOctets));
    result.ToBytes(out.Bytes());
    // Points of small order, such as u = 0, lead to 0 whatever the scalar is, so the secret would
    // be known to everybody. The bytes are written even then, and only the code tells.
    return result.IsZero() ? EdDsaCodes::kZeroSecret : 0;
}

int X448PublicKey(std::string_view privateKey, ByteString& out) {
    if (privateKey.size() != kOctets) {
        return EcKeyParts::kBadCurveOrKey;
    }
    // The coordinate 5 in little-endian form, which sends X448 down the path of the base point.
    constexpr char kBase[kOctets] = {5};
    return X448(privateKey, {kBase, kOctets}, out);
}
