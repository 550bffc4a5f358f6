/*
 * Builds the benchmark rows for ciphers: for each entry of a table, one function that runs our
 * Cipher and one that runs EVP over the same 16384 bytes. Algorithm and key are set once while the
 * row is built, and each timed call starts a new message from the IV. The functions own their
 * cipher, context and buffers through shared pointers, so they stay usable after the builders
 * return.
 */
#include <openssl/evp.h>

#include <memory>

#include "bench/CryptoBench.h"
#include "bench/Measuring.h"
#include "crypto/symmetric/cipher/Cipher.h"

namespace {

// Every call is a message of its own under the same key, as a record of TLS or SSH is.
struct Row {
    const char* name;
    CipherId id;
    CipherMode mode;
    // The getter and not its result, since a cipher pointer obtained at run time could not stand
    // in a constexpr table.
    const EVP_CIPHER* (*theirs)();
    int keyLength;
    int ivLength;
    // Chooses the direction on both sides, and whether the message is finished: only encryption
    // is.
    bool encrypting;
};
constexpr Row kRows[] = {
    {"AES-128-CBC encrypt", CipherId::Aes, CipherMode::Cbc, EVP_aes_128_cbc, 16, 16, true},
    {"AES-128-CBC decrypt", CipherId::Aes, CipherMode::Cbc, EVP_aes_128_cbc, 16, 16, false},
    {"AES-128-CTR", CipherId::Aes, CipherMode::Ctr, EVP_aes_128_ctr, 16, 16, true},
    {"AES-128-GCM encrypt", CipherId::AesGcm, CipherMode::Gcm, EVP_aes_128_gcm, 16, 12, true},
    {"AES-256-GCM encrypt", CipherId::AesGcm, CipherMode::Gcm, EVP_aes_256_gcm, 32, 12, true},
    {"AES-256-GCM decrypt", CipherId::AesGcm, CipherMode::Gcm, EVP_aes_256_gcm, 32, 12, false},
    {"ChaCha20-Poly1305", CipherId::ChaCha20Poly1305, CipherMode::Cbc, EVP_chacha20_poly1305, 32,
     12, true},
};

// 16384 is 1024 blocks of 16 bytes, so CBC works without padding. Both sides read this one copy.
const std::string& Message() {
    static const std::string message(kCryptoBenchLength, 'm');
    return message;
}

std::function<void()> OurWork(const Row& row) {
    const auto cipher = std::make_shared<Cipher>();
    const std::string key(static_cast<std::size_t>(row.keyLength), 'k');
    const std::string iv(static_cast<std::size_t>(row.ivLength), 'i');
    Require(cipher->SetAlgorithm(row.id) == 0);
    cipher->mode = row.mode;
    Require(cipher->SetKey(key.data(), row.keyLength) == 0);
    Require(cipher->SetIv(iv.data(), row.ivLength) == 0);
    const auto output = std::make_shared<ByteString>();
    // Copies the row and the shared pointers, so nothing refers to the caller's loop variable or
    // to locals of this function.
    return [=] {
        int length = kCryptoBenchLength;
        (void)output->SetLength(0);
        if (row.encrypting) {
            Require(cipher->InitEncrypt() == 0);
            Require(cipher->Transform(Message().data(), length, *output) == 0);
        } else {  // without the end, since the tag would be wrong
            Require(cipher->InitDecrypt() == 0);
            Require(cipher->Update(Message().data(), length, *output) == 0);
        }
    };
}

// The cipher and key are given here with a null IV; the call in the timed function passes null for
// both, which keeps them and sets only the IV.
std::function<void()> TheirWork(const Row& row) {
    const std::shared_ptr<EVP_CIPHER_CTX> context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    const std::string key(static_cast<std::size_t>(row.keyLength), 'k');
    Require(EVP_CipherInit_ex(context.get(), row.theirs(), nullptr,
                              reinterpret_cast<const unsigned char*>(key.data()), nullptr,
                              row.encrypting) == 1);
    // With padding, CBC would add a whole block and write 16400 bytes into a buffer of 16384.
    EVP_CIPHER_CTX_set_padding(context.get(), 0);
    const auto output = std::make_shared<std::string>(kCryptoBenchLength, '\0');
    return [=] {
        // Long enough for both IV lengths in the table: where 12 bytes are needed, only the first
        // 12 are read.
        const unsigned char iv[16] = {1};
        auto* out = reinterpret_cast<unsigned char*>(output->data());
        int length = 0;
        EVP_CipherInit_ex(context.get(), nullptr, nullptr, nullptr, iv, row.encrypting);
        Require(EVP_CipherUpdate(context.get(), out, &length,
                                 reinterpret_cast<const unsigned char*>(Message().data()),
                                 kCryptoBenchLength) == 1);
        // For GCM and ChaCha20-Poly1305 this computes the tag, so it belongs to the work. With
        // whole blocks and no padding it writes no data, so passing the start of the buffer
        // overwrites nothing. Decryption stops before it, since no tag was set to check.
        if (row.encrypting) {
            Require(EVP_CipherFinal_ex(context.get(), out, &length) == 1);
        }
    };
}

}  // namespace

// Each row is set up here, also those that the arguments then leave out, so a failing setup shows
// in every run.
std::vector<CryptoBenchRow> CipherBenchRows() {
    std::vector<CryptoBenchRow> rows;
    for (const Row& row : kRows) {
        rows.push_back({row.name, kCryptoBenchLength, OurWork(row), TheirWork(row)});
    }
    return rows;
}
