// The system's libssl, loaded when it is first needed and kept until the process ends.
// Only src/platform includes this.
#pragma once

#include <openssl/err.h>
#include <openssl/ssl.h>

namespace platform {

// Those of libcrypto are found through libssl, which needs it.
#define LIBSSL_FUNCTIONS(F)             \
    F(BIO_clear_flags)                  \
    F(BIO_get_data)                     \
    F(BIO_meth_free)                    \
    F(BIO_meth_new)                     \
    F(BIO_meth_set_ctrl)                \
    F(BIO_meth_set_read_ex)             \
    F(BIO_meth_set_write_ex)            \
    F(BIO_new)                          \
    F(BIO_set_data)                     \
    F(BIO_set_flags)                    \
    F(ERR_clear_error)                  \
    F(ERR_peek_error)                   \
    F(ERR_peek_last_error)              \
    F(ERR_reason_error_string)          \
    F(EVP_MD_get_type)                  \
    F(EVP_PKEY_free)                    \
    F(EVP_PKEY_get_bits)                \
    F(OPENSSL_sk_num)                   \
    F(OPENSSL_sk_value)                 \
    F(SSL_CIPHER_get_auth_nid)          \
    F(SSL_CIPHER_get_bits)              \
    F(SSL_CIPHER_get_cipher_nid)        \
    F(SSL_CIPHER_get_digest_nid)        \
    F(SSL_CIPHER_get_handshake_digest)  \
    F(SSL_CIPHER_get_kx_nid)            \
    F(SSL_CIPHER_get_name)              \
    F(SSL_CIPHER_get_protocol_id)       \
    F(SSL_CTX_check_private_key)        \
    F(SSL_CTX_ctrl)                     \
    F(SSL_CTX_free)                     \
    F(SSL_CTX_get_ciphers)              \
    F(SSL_CTX_get_security_level)       \
    F(SSL_CTX_new)                      \
    F(SSL_CTX_set_cert_verify_callback) \
    F(SSL_CTX_set_cipher_list)          \
    F(SSL_CTX_set_ciphersuites)         \
    F(SSL_CTX_set_num_tickets)          \
    F(SSL_CTX_set_options)              \
    F(SSL_CTX_set_verify)               \
    F(SSL_CTX_use_PrivateKey)           \
    F(SSL_CTX_use_certificate)          \
    F(SSL_SESSION_free)                 \
    F(SSL_ctrl)                         \
    F(SSL_do_handshake)                 \
    F(SSL_free)                         \
    F(SSL_get0_alpn_selected)           \
    F(SSL_get0_peer_certificate)        \
    F(SSL_get_certificate)              \
    F(SSL_get_current_cipher)           \
    F(SSL_get_error)                    \
    F(SSL_get_peer_cert_chain)          \
    F(SSL_get_session)                  \
    F(SSL_in_init)                      \
    F(SSL_new)                          \
    F(SSL_read_ex)                      \
    F(SSL_session_reused)               \
    F(SSL_set_accept_state)             \
    F(SSL_set_alpn_protos)              \
    F(SSL_set_bio)                      \
    F(SSL_set_connect_state)            \
    F(SSL_set_msg_callback)             \
    F(SSL_set_session)                  \
    F(SSL_shutdown)                     \
    F(SSL_version)                      \
    F(SSL_write_ex)                     \
    F(TLS_client_method)                \
    F(TLS_server_method)                \
    F(X509_free)                        \
    F(X509_get0_pubkey)                 \
    F(d2i_AutoPrivateKey)               \
    F(d2i_SSL_SESSION)                  \
    F(d2i_X509)                         \
    F(i2d_SSL_SESSION)                  \
    F(i2d_X509)

struct LibSsl {
#define DECLARE_FUNCTION(name) decltype(&::name) name = nullptr;
    LIBSSL_FUNCTIONS(DECLARE_FUNCTION)
#undef DECLARE_FUNCTION

    // Null when the library, or one of the functions, is missing.
    static const LibSsl* Load();
};

// libssl judges a call by the thread's error queue, which the host may use too: the queue is empty
// when this is made, and again when it goes.
class EmptyErrorQueue {
public:
    explicit EmptyErrorQueue(const LibSsl& lib) : lib_(lib) { Empty(); }
    ~EmptyErrorQueue() { Empty(); }
    EmptyErrorQueue(const EmptyErrorQueue&) = delete;
    EmptyErrorQueue& operator=(const EmptyErrorQueue&) = delete;

    // Of the last error: its SSL_R_ number, or 0 if it is not libssl's own, and its text.
    int Reason() const;
    const char* ReasonText() const;

private:
    void Empty() const {
        if (lib_.ERR_peek_error() != 0) {
            lib_.ERR_clear_error();
        }
    }

    const LibSsl& lib_;
};

struct SuiteAlgorithms;
SuiteAlgorithms AlgorithmsOf(const LibSsl& lib, const SSL_CIPHER* suite);

}  // namespace platform
