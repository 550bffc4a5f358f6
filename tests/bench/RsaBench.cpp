/*
 * Times RSA signatures over a SHA-256 hash, by RsaKey and by libcrypto with the same key. For each
 * size AddRows has libcrypto make a key, carries its numbers over with LoadKey, and adds one row
 * for signing and one for verifying. Both sides verify a signature that RsaKey has made, so the
 * libcrypto column also checks it. The rows run later, and share the keys, contexts and signature
 * through shared pointers.
 */
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>
#include <openssl/rsa.h>

#include <memory>

#include "bench/CryptoBench.h"
#include "bench/Measuring.h"
#include "crypto/publickey/rsa/RsaKey.h"

namespace {

using TheirKey = std::shared_ptr<EVP_PKEY>;

TheirKey MakeKey(int bits) {
    return {EVP_RSA_gen(static_cast<unsigned>(bits)), EVP_PKEY_free};
}

void CopyPart(const TheirKey& key, const char* name, SecretString& part) {
    // Null, so that libcrypto allocates the number; it is ours to free, and is wiped because it
    // may be a private part.
    BIGNUM* number = nullptr;
    Require(EVP_PKEY_get_bn_param(key.get(), name, &number) == 1);
    // BN_bn2bin writes just this many bytes, big-endian and without leading zeros, so the room
    // must exist first. The exponent 65537 takes three: 01 00 01.
    Require(part.SetLength(BN_num_bytes(number)) == 0);
    BN_bn2bin(number, part.Bytes());
    BN_clear_free(number);
}

std::shared_ptr<RsaKey> LoadKey(const TheirKey& key) {
    // Only the two primes and the three main numbers are handed over, without the CRT values that
    // libcrypto's key also has.
    RsaKeyParts parts;
    CopyPart(key, OSSL_PKEY_PARAM_RSA_E, parts.E);
    CopyPart(key, OSSL_PKEY_PARAM_RSA_N, parts.N);
    CopyPart(key, OSSL_PKEY_PARAM_RSA_D, parts.D);
    CopyPart(key, OSSL_PKEY_PARAM_RSA_FACTOR1, parts.P);
    CopyPart(key, OSSL_PKEY_PARAM_RSA_FACTOR2, parts.Q);
    const auto ours = std::make_shared<RsaKey>();
    Require(ours->SetKey(parts) == 0);
    return ours;
}

// The given init function makes the context one for signing or for verifying. It must run before
// the digest is set, which belongs to the operation.
std::shared_ptr<EVP_PKEY_CTX> StartContext(const TheirKey& key, int (*start)(EVP_PKEY_CTX*)) {
    const std::shared_ptr<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(key.get(), nullptr),
                                                EVP_PKEY_CTX_free);
    Require(start(context.get()) == 1);
    Require(EVP_PKEY_CTX_set_signature_md(context.get(), EVP_sha256()) == 1);
    return context;
}

void AddRows(int bits, std::vector<CryptoBenchRow>& rows) {
    // Already as long as a SHA-256 hash, and the same bytes as digest below, so no hashing is
    // timed.
    const std::string hash(32, 'h'), name = "RSA-" + std::to_string(bits);
    const auto* digest = reinterpret_cast<const unsigned char*>("hhhhhhhhhhhhhhhhhhhhhhhhhhhhhhhh");
    const TheirKey theirKey = MakeKey(bits);
    const std::shared_ptr<RsaKey> key = LoadKey(theirKey);
    const auto signature = std::make_shared<ByteString>();
    Require(key->Sign(hash, "SHA256", *signature) == 0);
    const auto signer = StartContext(theirKey, EVP_PKEY_sign_init);
    const auto verifier = StartContext(theirKey, EVP_PKEY_verify_init);
    rows.push_back({name + " sign", 0,
                    [=] {
                        ByteString out;
                        Require(key->Sign(hash, "SHA256", out) == 0);
                    },
                    [=] {
                        // Enough for the largest key, whose signature has 4096 / 8 = 512 bytes.
                        // The length goes in as the room and comes out as the size, so it is set
                        // anew in each run.
                        unsigned char out[1024];
                        std::size_t length = sizeof out;
                        Require(EVP_PKEY_sign(signer.get(), out, &length, digest, 32) == 1);
                    }});
    rows.push_back({name + " verify", 0,
                    [=] {
                        bool verified = false;
                        Require(key->Verify(hash, "SHA256", signature->View(), verified) == 0);
                        Require(verified);
                    },
                    [=] {
                        Require(EVP_PKEY_verify(verifier.get(), signature->Bytes(),
                                                static_cast<std::size_t>(signature->Length()),
                                                digest, 32) == 1);
                    }});
}

}  // namespace

std::vector<CryptoBenchRow> RsaBenchRows() {
    std::vector<CryptoBenchRow> rows;
    for (const int bits : {2048, 3072, 4096}) {
        AddRows(bits, rows);
    }
    return rows;
}
