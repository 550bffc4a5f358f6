// Keys and signatures made here, judged by libcrypto.
#include <openssl/core_names.h>
#include <openssl/dh.h>
#include <openssl/dsa.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>
#include <openssl/rsa.h>

#include <functional>
#include <memory>

#include "crypto/VectorFile.h"
#include "crypto/publickey/dsa/DhGroups.h"
#include "crypto/publickey/dsa/DsaKey.h"
#include "crypto/publickey/rsa/RsaKey.h"

namespace {

using Key = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;
using Context = std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)>;
// Holds only a reference, so the SecretString must outlive the list. The braced lists passed to
// Load last until that call returns, which is long enough.
struct NamedPart {
    const char* name;
    const SecretString& part;
};

// Builds a libcrypto key from raw big-endian numbers, each tagged with the OSSL_PKEY_PARAM name it
// goes by. The numbers become a parameter array, and a context for the given algorithm name
// imports that array. A failed step is recorded but does not stop the caller, since EXPECT lets
// the function go on to return a value.
Key Load(const char* type, std::initializer_list<NamedPart> parts) {
    const std::unique_ptr<OSSL_PARAM_BLD, decltype(&OSSL_PARAM_BLD_free)> builder(
        OSSL_PARAM_BLD_new(), OSSL_PARAM_BLD_free);
    // The builder keeps only pointers to the pushed numbers until OSSL_PARAM_BLD_to_param copies
    // them out, so they have to stay alive that long. Growth of the vector moves the smart
    // pointers, not the BIGNUMs they point to.
    std::vector<std::unique_ptr<BIGNUM, decltype(&BN_free)>> numbers;
    for (const NamedPart& named : parts) {
        numbers.emplace_back(BN_bin2bn(named.part.Bytes(), named.part.Length(), nullptr), BN_free);
        EXPECT_EQ(OSSL_PARAM_BLD_push_BN(builder.get(), named.name, numbers.back().get()), 1);
    }
    const std::unique_ptr<OSSL_PARAM, decltype(&OSSL_PARAM_free)> parameters(
        OSSL_PARAM_BLD_to_param(builder.get()), OSSL_PARAM_free);
    const Context context(EVP_PKEY_CTX_new_from_name(nullptr, type, nullptr), EVP_PKEY_CTX_free);
    EVP_PKEY* key = nullptr;
    EXPECT_EQ(EVP_PKEY_fromdata_init(context.get()), 1);
    EXPECT_EQ(EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_KEYPAIR, parameters.get()), 1);
    return {key, EVP_PKEY_free};
}

// The new context takes its own reference to the key. The caller's Key may therefore be released
// while the context is still in use, which NewDsaKey relies on.
Context ContextOf(const Key& key) {
    return {EVP_PKEY_CTX_new(key.get(), nullptr), EVP_PKEY_CTX_free};
}

bool Passes(const Key& key) {
    return EVP_PKEY_check(ContextOf(key).get()) == 1;
}

// Checks a signature over a digest that is already computed; nothing is hashed here. The configure
// callback runs after EVP_PKEY_verify_init because padding and digest settings belong to an
// initialised operation. Comparing with 1 turns both a wrong signature (0) and an error (negative)
// into false.
bool Verifies(const Key& key, const std::string& hash, const ByteString& signature,
              const std::function<void(EVP_PKEY_CTX*)>& configure) {
    const Context context = ContextOf(key);
    EXPECT_EQ(EVP_PKEY_verify_init(context.get()), 1);
    configure(context.get());
    return EVP_PKEY_verify(context.get(), signature.Bytes(),
                           static_cast<std::size_t>(signature.Length()),
                           reinterpret_cast<const unsigned char*>(hash.data()), hash.size()) == 1;
}

TEST(KeyPeerTest, LibcryptoTakesRsaKeysSignaturesAndMessages) {
    // Stands in directly for a SHA-256 digest, hence 32 bytes. Both sides get it as the finished
    // hash.
    const std::string hash(32, 'h');
    // 1032 bits are 129 bytes and 16.125 limbs of 64 bits, so this size shows errors that
    // whole-limb moduli would hide.
    for (const int bits : {1024, 1032, 2048}) {
        SCOPED_TRACE(bits);
        RsaKey ours;
        RsaKeyParts parts;
        ASSERT_EQ(ours.SetKeyBits(bits), 0);
        ASSERT_EQ(ours.Generate(true, parts), 0);
        const Key theirs = Load("RSA", {{OSSL_PKEY_PARAM_RSA_N, parts.N},
                                        {OSSL_PKEY_PARAM_RSA_E, parts.E},
                                        {OSSL_PKEY_PARAM_RSA_D, parts.D},
                                        {OSSL_PKEY_PARAM_RSA_FACTOR1, parts.P},
                                        {OSSL_PKEY_PARAM_RSA_FACTOR2, parts.Q},
                                        {OSSL_PKEY_PARAM_RSA_EXPONENT1, parts.DP},
                                        {OSSL_PKEY_PARAM_RSA_EXPONENT2, parts.DQ},
                                        {OSSL_PKEY_PARAM_RSA_COEFFICIENT1, parts.InverseQ}});
        EXPECT_TRUE(Passes(theirs));
        // For libcrypto, -1 means a salt as long as the digest, here 32 bytes. The same number
        // goes to Sign and to the verifier, so the two sides must agree on its meaning.
        for (const int saltLength : {-1, 0, 20}) {
            ByteString signature;
            ASSERT_EQ(ours.Sign(hash, "SHA256", signature, true, saltLength), 0);
            EXPECT_TRUE(Verifies(theirs, hash, signature, [&](EVP_PKEY_CTX* context) {
                EVP_PKEY_CTX_set_rsa_padding(context, RSA_PKCS1_PSS_PADDING);
                EVP_PKEY_CTX_set_signature_md(context, EVP_sha256());
                EVP_PKEY_CTX_set_rsa_pss_saltlen(context, saltLength);
            })) << saltLength;
        }
        for (const bool useOaep : {false, true}) {
            // The two digests differ on purpose: libcrypto is told SHA-256 for the label and SHA-1
            // for the mask, so exchanging them in Encrypt would make decryption fail.
            const OaepParameters oaep = {{}, "SHA256", "SHA1"};
            ByteString encrypted;
            ASSERT_EQ(ours.Encrypt("message", encrypted, useOaep ? &oaep : nullptr), 0);
            const Context context = ContextOf(theirs);
            ASSERT_EQ(EVP_PKEY_decrypt_init(context.get()), 1);
            // Without OAEP nothing is set, because PKCS #1 v1.5 is what libcrypto uses for RSA by
            // default.
            if (useOaep) {
                EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_OAEP_PADDING);
                EVP_PKEY_CTX_set_rsa_oaep_md(context.get(), EVP_sha256());
                EVP_PKEY_CTX_set_rsa_mgf1_md(context.get(), EVP_sha1());
            }
            // RSA decryption wants room for a whole modulus, not just for the short message: 256
            // bytes for the 2048-bit key. The length goes in as the capacity and comes back as the
            // size of the message.
            unsigned char message[512];
            std::size_t length = sizeof message;
            ASSERT_EQ(EVP_PKEY_decrypt(context.get(), message, &length, encrypted.Bytes(),
                                       static_cast<std::size_t>(encrypted.Length())),
                      1);
            EXPECT_EQ(std::string(message, message + length), "message");
        }
    }
}

// Copies one number out of a libcrypto key as big-endian bytes. BN_num_bytes counts without
// leading zeros, so a part may be shorter than its nominal size. The length has to be set before
// BN_bn2bin, which writes that many bytes without checking the room. A failed ASSERT leaves only
// this helper, and the calling test goes on with the old content of the part.
void TakePart(const Key& key, const char* name, SecretString& part) {
    BIGNUM* number = nullptr;
    ASSERT_EQ(EVP_PKEY_get_bn_param(key.get(), name, &number), 1);
    EXPECT_EQ(part.SetLength(BN_num_bytes(number)), 0);
    BN_bn2bin(number, part.Bytes());
    BN_free(number);
}

// Signs with libcrypto's defaults: DER for DSA, and for RSA PKCS #1 v1.5 padding around the bare
// hash, since no digest is named. DER signatures vary in length, so the result is cut to the
// length that EVP_PKEY_sign reports.
std::string SignatureOf(const Key& key, const std::string& hash) {
    const Context context = ContextOf(key);
    unsigned char signature[512];
    std::size_t length = sizeof signature;
    EXPECT_EQ(EVP_PKEY_sign_init(context.get()), 1);
    EXPECT_EQ(EVP_PKEY_sign(context.get(), signature, &length,
                            reinterpret_cast<const unsigned char*>(hash.data()), hash.size()),
              1);
    return {signature, signature + length};
}

// Works in two stages, as libcrypto needs: the first context generates the domain parameters P, Q
// and G, the second draws a key pair over them. The sizes can only be set between paramgen_init
// and paramgen.
Key NewDsaKey(int bits, int subgroupBits) {
    const Context context(EVP_PKEY_CTX_new_from_name(nullptr, "DSA", nullptr), EVP_PKEY_CTX_free);
    EVP_PKEY *parameters = nullptr, *key = nullptr;
    EVP_PKEY_paramgen_init(context.get());
    EVP_PKEY_CTX_set_dsa_paramgen_bits(context.get(), bits);
    EVP_PKEY_CTX_set_dsa_paramgen_q_bits(context.get(), subgroupBits);
    EXPECT_EQ(EVP_PKEY_paramgen(context.get(), &parameters), 1);
    // The temporary Key frees its reference at the end of this statement; the parameters live on
    // through the one held by the context.
    const Context ofParameters = ContextOf({parameters, EVP_PKEY_free});
    EVP_PKEY_keygen_init(ofParameters.get());
    EXPECT_EQ(EVP_PKEY_keygen(ofParameters.get(), &key), 1);
    return {key, EVP_PKEY_free};
}

void ExpectDsaBothWays(DsaKey& ours, const Key& theirs) {
    // libcrypto reads and writes DSA signatures as DER, so ours must use that form too.
    ours.SetDerSignatures(true);
    // Hashes may be longer than the subgroup order, and then only their leftmost bits count: with
    // a 160-bit Q, a 64-byte hash is used up to its 20th byte.
    for (const std::size_t length : {20, 28, 32, 48, 64}) {
        SCOPED_TRACE(length);
        // The high first byte makes the number exceed Q in nearly every case where hash and Q are
        // equally long, so reduction is exercised. The different last byte shows whether a long
        // hash was cut at the wrong end.
        const std::string hash = "\xfe" + std::string(length - 2, 'h') + "\x01";
        ByteString signature;
        ASSERT_EQ(ours.Sign(hash, signature), 0);
        EXPECT_TRUE(Verifies(theirs, hash, signature, [](EVP_PKEY_CTX*) {}));
        bool verified = false;
        EXPECT_EQ(ours.Verify(hash, SignatureOf(theirs, hash), verified), 0);
        EXPECT_TRUE(verified);
    }
}

TEST(KeyPeerTest, DsaWorksBothWaysWithEveryHash) {
    DsaKey ours;
    DsaKeyParts parts;
    ASSERT_EQ(ours.Generate(true, parts), 0);
    ExpectDsaBothWays(ours, Load("DSA", {{OSSL_PKEY_PARAM_FFC_P, parts.P},
                                         {OSSL_PKEY_PARAM_FFC_Q, parts.Q},
                                         {OSSL_PKEY_PARAM_FFC_G, parts.G},
                                         {OSSL_PKEY_PARAM_PUB_KEY, parts.Y},
                                         {OSSL_PKEY_PARAM_PRIV_KEY, parts.X}}));
    // Now the other direction: libcrypto makes the key and ours takes it over. The parts object is
    // reused, and TakePart sets each length anew.
    for (const int subgroupBits : {160, 224, 256}) {
        SCOPED_TRACE(subgroupBits);
        const Key theirs = NewDsaKey(subgroupBits == 160 ? 1024 : 2048, subgroupBits);
        TakePart(theirs, OSSL_PKEY_PARAM_FFC_P, parts.P);
        TakePart(theirs, OSSL_PKEY_PARAM_FFC_Q, parts.Q);
        TakePart(theirs, OSSL_PKEY_PARAM_FFC_G, parts.G);
        TakePart(theirs, OSSL_PKEY_PARAM_PUB_KEY, parts.Y);
        TakePart(theirs, OSSL_PKEY_PARAM_PRIV_KEY, parts.X);
        // Q has its top bit set, so its byte count gives its size exactly. This also stops a later
        // round whose TakePart for Q failed: the 20 bytes of the first round would give 160, not
        // 224.
        ASSERT_EQ(parts.Q.Length() * 8, subgroupBits);
        ASSERT_EQ(ours.SetKey(parts), 0);
        ExpectDsaBothWays(ours, theirs);
    }
}

TEST(KeyPeerTest, RsaKeysMayHaveALongerQOrNoP) {
    const Key theirs(EVP_RSA_gen(1025), EVP_PKEY_free);  // with primes of 513 and 512 bits
    RsaKeyParts parts;
    TakePart(theirs, OSSL_PKEY_PARAM_RSA_N, parts.N);
    TakePart(theirs, OSSL_PKEY_PARAM_RSA_E, parts.E);
    // The factors are stored crosswise, so that Q gets the 513-bit prime (65 bytes) and P the
    // 512-bit one (64 bytes). DP, DQ and InverseQ stay unset throughout this test.
    TakePart(theirs, OSSL_PKEY_PARAM_RSA_FACTOR1, parts.Q);
    TakePart(theirs, OSSL_PKEY_PARAM_RSA_FACTOR2, parts.P);
    ASSERT_GT(parts.Q.Length(), parts.P.Length());
    // 36 bytes are an MD5 digest (16) followed by a SHA-1 digest (20). This pair is signed without
    // a digest identifier, which is just what SignatureOf produces, and v1.5 padding has no
    // randomness, so the signatures can be compared byte for byte.
    const std::string hash(36, 'h');
    TakePart(theirs, OSSL_PKEY_PARAM_RSA_D, parts.D);
    // Without E no check could hide a fault in the work with the primes.
    for (const auto missing : {&RsaKeyParts::D, &RsaKeyParts::E, &RsaKeyParts::P}) {
        // A fresh copy each round, so that exactly one of the five parts is missing.
        RsaKeyParts given;
        ASSERT_EQ(given.CopyFrom(parts), 0);
        (given.*missing).Wipe();
        RsaKey ours;
        ByteString signature;
        ASSERT_EQ(ours.SetKey(given), 0);
        ASSERT_EQ(ours.Sign(hash, "MD5SHA1", signature), 0);
        EXPECT_EQ(ToHex(signature), ToHex(SignatureOf(theirs, hash)));
    }
}

TEST(KeyPeerTest, GroupsAreThoseOfTheStandards) {
    static constexpr struct {
        DhFamily family;
        int bits;
        const char* name;
    } kCases[] = {
        {DhFamily::Modp, 1536, "modp_1536"},  {DhFamily::Modp, 2048, "modp_2048"},
        {DhFamily::Modp, 3072, "modp_3072"},  {DhFamily::Modp, 4096, "modp_4096"},
        {DhFamily::Modp, 6144, "modp_6144"},  {DhFamily::Modp, 8192, "modp_8192"},
        {DhFamily::Ffdhe, 2048, "ffdhe2048"}, {DhFamily::Ffdhe, 3072, "ffdhe3072"},
        {DhFamily::Ffdhe, 4096, "ffdhe4096"}, {DhFamily::Ffdhe, 6144, "ffdhe6144"},
        {DhFamily::Ffdhe, 8192, "ffdhe8192"},
    };
    // Takes ownership of the prime and frees it. BN_bn2hex writes upper-case digits, so the group
    // table has to hold upper case too. The deleter is a lambda because OPENSSL_free is a macro.
    const auto check = [](DhFamily family, int bits, BIGNUM* prime) {
        const std::unique_ptr<char, void (*)(char*)> digits(BN_bn2hex(prime),
                                                            [](char* text) { OPENSSL_free(text); });
        EXPECT_EQ(FindDhGroup(family, bits).prime, digits.get());
        BN_free(prime);
    };
    // libcrypto has no group name for this size, so the prime comes from its own function, which
    // allocates a new BIGNUM when given null.
    check(DhFamily::Modp, 1024, BN_get_rfc2409_prime_1024(nullptr));
    for (const auto& c : kCases) {
        const Context context(EVP_PKEY_CTX_new_from_name(nullptr, "DH", nullptr),
                              EVP_PKEY_CTX_free);
        // A size of 0 lets libcrypto measure the string itself. The parameter type has no const
        // pointer, hence the cast, and the end marker is needed because the array carries no
        // count.
        OSSL_PARAM parameters[] = {OSSL_PARAM_construct_utf8_string(OSSL_PKEY_PARAM_GROUP_NAME,
                                                                    const_cast<char*>(c.name), 0),
                                   OSSL_PARAM_construct_end()};
        EVP_PKEY* group = nullptr;
        ASSERT_EQ(EVP_PKEY_fromdata_init(context.get()), 1);
        ASSERT_EQ(EVP_PKEY_fromdata(context.get(), &group, EVP_PKEY_KEY_PARAMETERS, parameters), 1);
        // Starting from null makes libcrypto allocate a separate number, which is why the group
        // can be freed before the prime is checked.
        BIGNUM* prime = nullptr;
        ASSERT_EQ(EVP_PKEY_get_bn_param(group, OSSL_PKEY_PARAM_FFC_P, &prime), 1);
        EVP_PKEY_free(group);
        check(c.family, c.bits, prime);
    }
}

}  // namespace
