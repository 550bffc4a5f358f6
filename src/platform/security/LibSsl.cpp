#include "platform/security/LibSsl.h"

#include <span>

#include "platform/security/SystemLibrary.h"
#include "platform/security/secure_channel.h"

namespace platform {

namespace {

bool Bind(void* library, LibSsl& lib) {
#define BIND_FUNCTION(name) &&BindSymbol(library, #name, lib.name)
    return true LIBSSL_FUNCTIONS(BIND_FUNCTION);
#undef BIND_FUNCTION
}

constinit SystemLibrary<LibSsl> library(kLibSsl, Bind);

struct AlgorithmRow {
    int nid;
    AlgorithmId id;
};

constexpr AlgorithmRow kExchanges[] = {{NID_kx_rsa, algorithm::kRsaExchange},
                                       {NID_kx_dhe, algorithm::kDhEphemeral},
                                       {NID_kx_ecdhe, algorithm::kEcdhEphemeral},
                                       {NID_kx_any, algorithm::kNegotiated}};
constexpr AlgorithmRow kSignatures[] = {{NID_auth_rsa, algorithm::kRsaSignature},
                                        {NID_auth_dss, algorithm::kDssSignature},
                                        {NID_auth_ecdsa, algorithm::kEcdsa},
                                        {NID_auth_any, algorithm::kNegotiated}};
constexpr AlgorithmRow kCiphers[] = {
    {NID_aes_128_cbc, algorithm::kAes128},     {NID_aes_128_gcm, algorithm::kAes128},
    {NID_aes_128_ccm, algorithm::kAes128},     {NID_aes_256_cbc, algorithm::kAes256},
    {NID_aes_256_gcm, algorithm::kAes256},     {NID_aes_256_ccm, algorithm::kAes256},
    {NID_des_ede3_cbc, algorithm::kTripleDes}, {NID_rc4, algorithm::kRc4}};
constexpr AlgorithmRow kHashes[] = {{NID_md5, algorithm::kMd5},
                                    {NID_sha1, algorithm::kSha1},
                                    {NID_sha256, algorithm::kSha256},
                                    {NID_sha384, algorithm::kSha384}};

AlgorithmId Find(std::span<const AlgorithmRow> rows, int nid) {
    for (const AlgorithmRow& row : rows) {
        if (row.nid == nid) {
            return row.id;
        }
    }
    return algorithm::kUnnamed;
}

}  // namespace

const LibSsl* LibSsl::Load() {
    return library.Load();
}

int EmptyErrorQueue::Reason() const {
    const unsigned long error = lib_.ERR_peek_last_error();
    return ERR_GET_LIB(error) == ERR_LIB_SSL ? ERR_GET_REASON(error) : 0;
}

const char* EmptyErrorQueue::ReasonText() const {
    const unsigned long error = lib_.ERR_peek_last_error();
    const char* text = error == 0 ? nullptr : lib_.ERR_reason_error_string(error);
    return text == nullptr ? "" : text;
}

SuiteAlgorithms AlgorithmsOf(const LibSsl& lib, const SSL_CIPHER* suite) {
    int hash = lib.SSL_CIPHER_get_digest_nid(suite);
    if (const EVP_MD* digest = lib.SSL_CIPHER_get_handshake_digest(suite);
        hash == NID_undef && digest != nullptr) {
        hash = lib.EVP_MD_get_type(digest);
    }
    return {.exchange = Find(kExchanges, lib.SSL_CIPHER_get_kx_nid(suite)),
            .signature = Find(kSignatures, lib.SSL_CIPHER_get_auth_nid(suite)),
            .cipher = Find(kCiphers, lib.SSL_CIPHER_get_cipher_nid(suite)),
            .hash = Find(kHashes, hash),
            .cipherBits = lib.SSL_CIPHER_get_bits(suite, nullptr)};
}

}  // namespace platform
