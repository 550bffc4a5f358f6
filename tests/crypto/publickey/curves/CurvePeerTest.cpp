// Elliptic-curve keys, signatures and agreements, both ways with libcrypto.
#include <gtest/gtest.h>
#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>

#include <memory>

#include "crypto/publickey/ec/EcKey.h"

namespace {

using Key = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;
using Context = std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)>;

// A null `group` marks the curves that libcrypto knows by their type alone. The test uses it to
// choose how keys are loaded and generated.
constexpr struct {
    CurveId id;
    const char* type;
    const char* group;
} kCurves[] = {{CurveId::P256, "EC", "P-256"},     {CurveId::P384, "EC", "P-384"},
               {CurveId::P521, "EC", "P-521"},     {CurveId::Ed25519, "ED25519", nullptr},
               {CurveId::Ed448, "ED448", nullptr}, {CurveId::X25519, "X25519", nullptr},
               {CurveId::X448, "X448", nullptr}};

// For operations on an existing key. The context holds its own reference to the key, so the two
// can be freed in either order.
Context ContextOf(const Key& key) {
    return {EVP_PKEY_CTX_new(key.get(), nullptr), EVP_PKEY_CTX_free};
}

// Hands our key to libcrypto as named parameters: the group, the encoded public point and the
// private scalar. Both halves are passed on as they are, so a later EVP_PKEY_check can find a pair
// that doesn't match.
Key LoadPrimeKey(const EcKeyParts& parts, const char* group) {
    ByteString point;
    EXPECT_EQ(parts.EncodePublicPoint(false, point), 0);
    const std::unique_ptr<OSSL_PARAM_BLD, decltype(&OSSL_PARAM_BLD_free)> builder(
        OSSL_PARAM_BLD_new(), OSSL_PARAM_BLD_free);
    const std::unique_ptr<BIGNUM, decltype(&BN_free)> scalar(
        BN_bin2bn(parts.D.Bytes(), parts.D.Length(), nullptr), BN_free);
    // The builder only notes where strings and numbers lie until OSSL_PARAM_BLD_to_param copies
    // them, so `point` and `scalar` have to live until then.
    OSSL_PARAM_BLD_push_utf8_string(builder.get(), OSSL_PKEY_PARAM_GROUP_NAME, group, 0);
    OSSL_PARAM_BLD_push_octet_string(builder.get(), OSSL_PKEY_PARAM_PUB_KEY, point.Data(),
                                     point.View().size());
    OSSL_PARAM_BLD_push_BN(builder.get(), OSSL_PKEY_PARAM_PRIV_KEY, scalar.get());
    const std::unique_ptr<OSSL_PARAM, decltype(&OSSL_PARAM_free)> parameters(
        OSSL_PARAM_BLD_to_param(builder.get()), OSSL_PARAM_free);
    // There is no key yet to make a context from, so it is fetched by the name of the algorithm.
    const Context context(EVP_PKEY_CTX_new_from_name(nullptr, "EC", nullptr), EVP_PKEY_CTX_free);
    EVP_PKEY* key = nullptr;
    EXPECT_EQ(EVP_PKEY_fromdata_init(context.get()), 1);
    // The null pointer makes the library allocate the key. Ownership passes to the returned
    // pointer.
    EXPECT_EQ(EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_KEYPAIR, parameters.get()), 1);
    return {key, EVP_PKEY_free};
}

// Reads one number of a libcrypto key into a field of fixed length. It returns nothing because
// ASSERT_EQ leaves by a plain return, which only a void function allows.
void TakeNumber(const Key& key, const char* name, int length, SecretString& part) {
    BIGNUM* number = nullptr;
    // As `number` is null, the library allocates it, and this function has to free it.
    ASSERT_EQ(EVP_PKEY_get_bn_param(key.get(), name, &number), 1);
    ASSERT_EQ(part.SetLength(length), 0);
    // Pads with zeros in front. Without this, a number whose top byte happens to be zero would
    // come out shorter than the curve's length.
    EXPECT_EQ(BN_bn2binpad(number, part.Bytes(), length), length);
    // Wipes the number before freeing it, since it may be the private scalar.
    BN_clear_free(number);
}

// Copies both halves of a libcrypto key. The caller sets parts.curveId first, because the lengths
// and the choice of fields depend on it.
void TakeParts(const Key& key, EcKeyParts& parts) {
    const int length = CurveKeyLength(parts.curveId);
    if (IsPrimeCurve(parts.curveId)) {
        TakeNumber(key, OSSL_PKEY_PARAM_PRIV_KEY, length, parts.D);
        TakeNumber(key, OSSL_PKEY_PARAM_EC_PUB_X, length, parts.X);
        TakeNumber(key, OSSL_PKEY_PARAM_EC_PUB_Y, length, parts.Y);
        return;
    }
    // Goes in as the room in the buffer and comes back as the length written. One variable serves
    // both calls because the private and public octets of these curves are equally long.
    auto size = static_cast<std::size_t>(length);
    ASSERT_EQ(parts.PrivateOctets.SetLength(length), 0);
    ASSERT_EQ(parts.PublicOctets.SetLength(length), 0);
    EXPECT_EQ(EVP_PKEY_get_raw_private_key(key.get(), parts.PrivateOctets.Bytes(), &size), 1);
    EXPECT_EQ(EVP_PKEY_get_raw_public_key(key.get(), parts.PublicOctets.Bytes(), &size), 1);
}

// `digest` is null for the Edwards curves, whose signature scheme does its own hashing and takes
// the message itself.
bool TheyVerify(const Key& key, const char* digest, std::string_view data,
                const ByteString& signature) {
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(),
                                                                          EVP_MD_CTX_free);
    EXPECT_EQ(EVP_DigestVerifyInit_ex(context.get(), nullptr, digest, nullptr, nullptr, key.get(),
                                      nullptr),
              1);
    // Only 1 means a good signature. Both 0 for a mismatch and a negative error have to become
    // false.
    return EVP_DigestVerify(context.get(), signature.Bytes(), signature.View().size(),
                            reinterpret_cast<const unsigned char*>(data.data()), data.size()) == 1;
}

std::string TheySign(const Key& key, const char* digest, std::string_view data) {
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(),
                                                                          EVP_MD_CTX_free);
    EXPECT_EQ(
        EVP_DigestSignInit_ex(context.get(), nullptr, digest, nullptr, nullptr, key.get(), nullptr),
        1);
    // Room for the longest signature here: a DER pair for P-521 takes up to 139 bytes, one of
    // Ed448 takes 114. The length of a DER pair varies, so the call reports the real one and the
    // rest is cut off.
    std::string signature(200, '\0');
    std::size_t length = signature.size();
    EXPECT_EQ(
        EVP_DigestSign(context.get(), reinterpret_cast<unsigned char*>(signature.data()), &length,
                       reinterpret_cast<const unsigned char*>(data.data()), data.size()),
        1);
    return signature.substr(0, length);
}

std::string TheyAgree(const Key& own, const Key& peer) {
    const Context context = ContextOf(own);
    EXPECT_EQ(EVP_PKEY_derive_init(context.get()), 1);
    EXPECT_EQ(EVP_PKEY_derive_set_peer(context.get(), peer.get()), 1);
    // The longest secret is the x coordinate of P-521, whose 521 bits take 66 bytes.
    std::string secret(66, '\0');
    std::size_t length = secret.size();
    EXPECT_EQ(
        EVP_PKEY_derive(context.get(), reinterpret_cast<unsigned char*>(secret.data()), &length),
        1);
    return secret.substr(0, length);
}

// For each curve one key is made on each side and carried across. Then secrets and signatures are
// compared in both directions, as far as the kind of curve allows them.
TEST(CurvePeerTest, KeysSignaturesAndSecretsPassBothWays) {
    for (const auto& curve : kCurves) {
        SCOPED_TRACE(curve.group != nullptr ? curve.group : curve.type);
        EcKeyParts ours, theirParts;
        ASSERT_EQ(ours.GenerateKey(curve.id), 0);
        // A prime curve's key is loaded with both halves. For the other curves libcrypto gets only
        // the private octets and works out the public key itself.
        const Key ourKey = curve.group != nullptr
                               ? LoadPrimeKey(ours, curve.group)
                               : Key(EVP_PKEY_new_raw_private_key_ex(
                                         nullptr, curve.type, nullptr, ours.PrivateOctets.Bytes(),
                                         ours.PrivateOctets.View().size()),
                                     EVP_PKEY_free);
        EXPECT_EQ(EVP_PKEY_check(ContextOf(ourKey).get()), 1);
        // The call takes variable arguments: the type EC needs a group name after it, while the
        // other types take nothing more.
        const Key theirKey(curve.group != nullptr
                               ? EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", curve.group)
                               : EVP_PKEY_Q_keygen(nullptr, nullptr, curve.type),
                           EVP_PKEY_free);
        // Has to come before TakeParts, which reads it.
        theirParts.curveId = curve.id;
        TakeParts(theirKey, theirParts);
        EXPECT_TRUE(theirParts.Check(true));

        // Edwards keys only sign, so they have no part in the agreement.
        if (!IsEdwardsCurve(curve.id)) {
            SecretString secret;
            const SecretString& scalar = IsPrimeCurve(curve.id) ? ours.D : ours.PrivateOctets;
            // We combine our scalar with their point, and they do the reverse. Both reach the same
            // point, as a(bG) = b(aG).
            ASSERT_EQ(EcdhComputeSharedSecret(scalar.View(), theirParts, secret), 0);
            EXPECT_EQ(secret.View(), TheyAgree(theirKey, ourKey));
        }
        if (!IsMontgomeryCurve(curve.id)) {
            // `key` is never told which hash to use, so what it uses by itself on the prime curves
            // has to be SHA-512.
            const char* digest = IsPrimeCurve(curve.id) ? "SHA512" : nullptr;
            EcKey key;
            ByteString signature;
            // libcrypto writes and reads ECDSA signatures as DER, so a plain pair of numbers would
            // not be understood.
            key.SetDerSignatures(true);
            ASSERT_EQ(key.SetKeyParts(ours), 0);
            ASSERT_EQ(key.SignData("data", 4, signature), 0);
            EXPECT_TRUE(TheyVerify(ourKey, digest, "data", signature));
            ASSERT_EQ(key.SetKeyParts(theirParts), 0);
            bool verified = false;
            // The code says only that the check could be carried out. Whether the signature fits
            // is in `verified`, which starts as false so that only the call can make it true.
            EXPECT_EQ(key.VerifyData("data", TheySign(theirKey, digest, "data"), 4, verified), 0);
            EXPECT_TRUE(verified);
        }
    }
}

}  // namespace
