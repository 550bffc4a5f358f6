/*
 * Pairs the library's hashes and PBKDF2 with their OpenSSL counterparts as rows for the crypto
 * benchmark. A row carries a name, a length and two closures, ours and then theirs, which do the
 * same work and end the program if it fails. What the hash closures need is set up once, outside
 * them, and is shared by pointer, so it lives as long as the row.
 */
#include <openssl/evp.h>

#include <memory>

#include "bench/CryptoBench.h"
#include "bench/Measuring.h"
#include "crypto/symmetric/hash/HashObject.h"
#include "crypto/symmetric/kdf/PasswordKdf.h"

namespace {

CryptoBenchRow HashRow(const std::string& name, const char* theirName) {
    const auto message = std::make_shared<std::string>(kCryptoBenchLength, 'm');
    const auto hash = std::make_shared<HashObject>();
    Require(hash->SetAlgorithmByName(name) == 0);
    const std::shared_ptr<EVP_MD_CTX> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    const EVP_MD* theirs = EVP_get_digestbyname(theirName);
    return {name, kCryptoBenchLength,
            [=] {
                // The object is reused from run to run, so it has to be reset before new data.
                // EVP_DigestInit_ex does the same for the other side.
                hash->Reset();
                Require(hash->Update(message->data(), kCryptoBenchLength) == 0);
                Require(hash->Final() == 0);
            },
            [=] {
                unsigned char digest[EVP_MAX_MD_SIZE];
                EVP_DigestInit_ex(context.get(), theirs, nullptr);
                EVP_DigestUpdate(context.get(), message->data(), kCryptoBenchLength);
                Require(EVP_DigestFinal_ex(context.get(), digest, nullptr) == 1);
            }};
}

CryptoBenchRow Pbkdf2Row() {
    constexpr int kIterations = 2048;
    // The length is 0 because the cost lies in the iterations, not in a message. A key of 20 bytes
    // is exactly one SHA-1 output, so the 2048 iterations run once; a 21st byte would double them.
    return {"PBKDF2-SHA-1, 2048 times", 0,
            [] {
                ByteString key;
                Require(Pbkdf2Sha1("password", "saltsalt", kIterations, 20, key) == 0);
            },
            [] {
                unsigned char key[20];
                const auto* salt = reinterpret_cast<const unsigned char*>("saltsalt");
                Require(PKCS5_PBKDF2_HMAC("password", 8, salt, 8, kIterations, EVP_sha1(), 20,
                                          key) == 1);
            }};
}

}  // namespace

std::vector<CryptoBenchRow> HashBenchRows() {
    return {HashRow("MD5", "md5"),           HashRow("SHA-1", "sha1"),
            HashRow("SHA-256", "sha256"),    HashRow("SHA-512", "sha512"),
            HashRow("RIPEMD-160", "rmd160"), Pbkdf2Row()};
}
