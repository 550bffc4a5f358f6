// The system's libcrypto, loaded when it is first needed and kept until the process ends.
// Only src/platform includes this.
#pragma once

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

namespace platform {

#define LIBCRYPTO_FUNCTIONS(F)          \
    F(ASN1_STRING_get0_data)            \
    F(ASN1_STRING_length)               \
    F(BIO_free)                         \
    F(BIO_new_file)                     \
    F(ERR_peek_last_error)              \
    F(ERR_pop_to_mark)                  \
    F(ERR_set_mark)                     \
    F(GENERAL_NAMES_free)               \
    F(NAME_CONSTRAINTS_free)            \
    F(OPENSSL_init_crypto)              \
    F(OPENSSL_sk_free)                  \
    F(OPENSSL_sk_new_null)              \
    F(OPENSSL_sk_num)                   \
    F(OPENSSL_sk_push)                  \
    F(OPENSSL_sk_value)                 \
    F(PEM_read_bio_X509_AUX)            \
    F(X509_EXTENSION_get_data)          \
    F(X509_NAME_entry_count)            \
    F(X509_REQ_free)                    \
    F(X509_REQ_get0_pubkey)             \
    F(X509_REQ_verify)                  \
    F(X509_STORE_CTX_free)              \
    F(X509_STORE_CTX_get0_chain)        \
    F(X509_STORE_CTX_get0_param)        \
    F(X509_STORE_CTX_get_current_cert)  \
    F(X509_STORE_CTX_get_error)         \
    F(X509_STORE_CTX_get_error_depth)   \
    F(X509_STORE_CTX_get_ex_data)       \
    F(X509_STORE_CTX_get_verify)        \
    F(X509_STORE_CTX_init)              \
    F(X509_STORE_CTX_new)               \
    F(X509_STORE_CTX_set_depth)         \
    F(X509_STORE_CTX_set_ex_data)       \
    F(X509_STORE_CTX_set_flags)         \
    F(X509_STORE_CTX_set_purpose)       \
    F(X509_STORE_CTX_set_time)          \
    F(X509_STORE_CTX_set_verify)        \
    F(X509_STORE_CTX_set_verify_cb)     \
    F(X509_STORE_add_cert)              \
    F(X509_STORE_free)                  \
    F(X509_STORE_new)                   \
    F(X509_STORE_set_check_issued)      \
    F(X509_VERIFY_PARAM_set_auth_level) \
    F(X509_check_ca)                    \
    F(X509_check_issued)                \
    F(X509_cmp_timeframe)               \
    F(X509_free)                        \
    F(X509_get_default_cert_file)       \
    F(X509_get_ext)                     \
    F(X509_get_ext_by_NID)              \
    F(X509_get_ext_d2i)                 \
    F(X509_get_extended_key_usage)      \
    F(X509_get_extension_flags)         \
    F(X509_get_key_usage)               \
    F(X509_get_signature_info)          \
    F(X509_get_subject_name)            \
    F(X509_getm_notAfter)               \
    F(X509_getm_notBefore)              \
    F(X509_verify_cert)                 \
    F(d2i_X509)                         \
    F(d2i_X509_REQ)                     \
    F(i2d_X509)

struct LibCrypto {
#define DECLARE_FUNCTION(name) decltype(&::name) name = nullptr;
    LIBCRYPTO_FUNCTIONS(DECLARE_FUNCTION)
#undef DECLARE_FUNCTION

    // Null when the library, or one of the functions, is missing.
    static const LibCrypto* Load();
};

// The host may use libcrypto too: errors that are queued while this lives are taken back.
class ErrorQueueMark {
public:
    explicit ErrorQueueMark(const LibCrypto& crypto) : crypto_(crypto) { crypto.ERR_set_mark(); }
    ~ErrorQueueMark() { crypto_.ERR_pop_to_mark(); }
    ErrorQueueMark(const ErrorQueueMark&) = delete;
    ErrorQueueMark& operator=(const ErrorQueueMark&) = delete;

private:
    const LibCrypto& crypto_;
};

}  // namespace platform
