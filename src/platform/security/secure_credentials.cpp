/*
 * Turns a request into one libssl context that many channels can share, or into a status and
 * libssl's reason for refusing. Acquire drives it: the constructor makes the context and the
 * transport method, versions and suites are narrowed next, then our certificates and key are
 * loaded, and the general options come last. Each step writes straight into the context, so after
 * a failed step the half-configured object is dropped instead of handed out. libssl must have
 * loaded before, since the result of Load is dereferenced without a test.
 */
#include "platform/security/LibSsl.h"
#include "platform/security/credentials.h"
#include "platform/security/secure_channel.h"

namespace platform {

namespace {

struct VersionRow {
    std::uint32_t serverBit;  // the client's is the next one
    std::uint64_t switchOff;
};
constexpr VersionRow kVersionsFromNewest[] = {{0x1000, SSL_OP_NO_TLSv1_3},
                                              {0x400, SSL_OP_NO_TLSv1_2},
                                              {0x100, SSL_OP_NO_TLSv1_1},
                                              {0x40, SSL_OP_NO_TLSv1},
                                              {0x10, SSL_OP_NO_SSLv3}};
constexpr std::uint64_t kAllVersionsOff = SSL_OP_NO_SSL_MASK;

// A client can only offer versions without a gap. libssl would keep the oldest ones.
std::uint64_t VersionsOff(const CredentialsRequest& request, std::uint64_t off) {
    // Goes from TLS 1.3 down to SSL 3; a version already in off counts as unwanted. With a client
    // mask of 0x2200, TLS 1.3 (0x1000 << 1) stays on, TLS 1.2 goes off and opens the gap, and TLS
    // 1.1 goes off although 0x200 asks for it. A server mask of 0x1100 keeps both.
    bool hasNewer = false;
    bool isBehindGap = false;
    for (const VersionRow& row : kVersionsFromNewest) {
        const std::uint32_t bit = request.isServer ? row.serverBit : row.serverBit << 1;
        if ((request.protocolMask & bit) != 0 && (off & row.switchOff) == 0 && !isBehindGap) {
            hasNewer = true;
        } else {
            off |= row.switchOff;
            isBehindGap = hasNewer && !request.isServer;
        }
    }
    return off;
}

int AcceptAnyChain(X509_STORE_CTX* /*chain*/, void* /*argument*/) {
    return 1;
}

template <class Object, class Decode>
auto Decoded(std::string_view der, Decode decode, void (*release)(Object*)) {
    // The decoder advances the pointer it is given, so it gets a local copy. Bytes it cannot
    // decode give a null pointer, which callers must test before use.
    const auto* bytes = reinterpret_cast<const unsigned char*>(der.data());
    return std::unique_ptr<Object, void (*)(Object*)>(
        decode(nullptr, &bytes, static_cast<long>(der.size())), release);
}

}  // namespace

bool HasTlsLibrary() {
    return LibSsl::Load() != nullptr;
}

SecureCredentials::SecureCredentials(bool isServer)
    : lib_(*LibSsl::Load()),
      isServer_(isServer),
      context_(lib_.SSL_CTX_new(isServer ? lib_.TLS_server_method() : lib_.TLS_client_method())),
      transport_(SecureChannel::MakeTransport(lib_)) {}

SecureCredentials::~SecureCredentials() {
    if (HasCryptoEnded()) {
        return;
    }
    // Either member may be null when the constructor got only one of them; both functions ignore
    // null.
    lib_.SSL_CTX_free(context_);
    lib_.BIO_meth_free(transport_);
}

int SecureCredentials::SecurityLevel() const {
    return lib_.SSL_CTX_get_security_level(context_);
}

SecurityStatus SecureCredentials::Acquire(const CredentialsRequest& request,
                                          std::shared_ptr<const SecureCredentials>& out,
                                          std::string& reason) {
    // Has to stand before the first libssl call, because ReasonText at the end is to tell of this
    // call's errors.
    const EmptyErrorQueue errors(*LibSsl::Load());
    const auto credentials = std::make_shared<SecureCredentials>(request.isServer);
    SecurityStatus status = 0;
    if (credentials->context_ == nullptr || credentials->transport_ == nullptr) {
        status = kSecurityInternalError;
    } else if (!credentials->SetVersionsAndSuites(request)) {
        status = kNothingInCommon;
    } else if (!credentials->SetIdentity(request)) {
        status = kUnusableOwnKey;
    } else {
        credentials->SetBehaviour(request);
        // Set on success alone: after a failure the caller's pointer still holds what it held
        // before.
        out = credentials;
    }
    reason = status == 0 ? "" : errors.ReasonText();
    return status;
}

void SecureCredentials::SetBehaviour(const CredentialsRequest& request) {
    std::uint64_t options = SSL_OP_CIPHER_SERVER_PREFERENCE;
    options |=
        request.allowsRenegotiation ? SSL_OP_ALLOW_CLIENT_RENEGOTIATION : SSL_OP_NO_RENEGOTIATION;
    // Without SSL_MODE_NO_AUTO_CHAIN libssl would complete a lone certificate from its own store;
    // with it, a peer gets just what SetIdentity added.
    lib_.SSL_CTX_ctrl(context_, SSL_CTRL_MODE, SSL_MODE_RELEASE_BUFFERS | SSL_MODE_NO_AUTO_CHAIN,
                      nullptr);
    lib_.SSL_CTX_set_cert_verify_callback(context_, AcceptAnyChain, nullptr);
    if (isServer_) {
        // Without automatic parameters a server could not agree on finite-field ephemeral
        // Diffie-Hellman in TLS 1.2 and older.
        lib_.SSL_CTX_ctrl(context_, SSL_CTRL_SET_DH_AUTO, 1, nullptr);
        lib_.SSL_CTX_set_num_tickets(context_, 0);
    }
    // A resumed session would not bring the client's chain.
    if (isServer_ && request.asksForCertificate) {
        lib_.SSL_CTX_set_verify(context_, SSL_VERIFY_PEER, nullptr);
        // Older versions resume from the server's cache or from a ticket that the client keeps, so
        // both ways are shut. The last option makes a renegotiation a full handshake too.
        lib_.SSL_CTX_ctrl(context_, SSL_CTRL_SET_SESS_CACHE_MODE, SSL_SESS_CACHE_OFF, nullptr);
        options |= SSL_OP_NO_TICKET | SSL_OP_NO_SESSION_RESUMPTION_ON_RENEGOTIATION;
    }
    lib_.SSL_CTX_set_options(context_, options);
}

// Only narrows what the distribution enables.
bool SecureCredentials::SetVersionsAndSuites(const CredentialsRequest& request) {
    std::string tls13, older;
    // The stack belongs to the context, and setting new suites replaces it. So the names are first
    // collected into two lists, in the order found, because libssl takes TLS 1.3 suites through a
    // call of their own.
    const auto* suites = reinterpret_cast<const OPENSSL_STACK*>(lib_.SSL_CTX_get_ciphers(context_));
    for (int i = 0; i < lib_.OPENSSL_sk_num(suites); ++i) {
        const auto* suite = static_cast<const SSL_CIPHER*>(lib_.OPENSSL_sk_value(suites, i));
        const SuiteAlgorithms algorithms = AlgorithmsOf(lib_, suite);
        const bool hasCertificate = algorithms.signature != algorithm::kUnnamed &&
                                    algorithms.exchange != algorithm::kUnnamed;
        if (hasCertificate && request.allowsSuite(algorithms)) {
            std::string& list = algorithms.exchange == algorithm::kNegotiated ? tls13 : older;
            list.append(list.empty() ? "" : ":").append(lib_.SSL_CIPHER_get_name(suite));
        }
    }
    // A version without a suite must not be offered: no TLS 1.3 suite switches that version off,
    // no older suite switches off the rest. set_options only adds bits, so what was off before
    // stays off.
    const std::uint64_t off =
        VersionsOff(request, (tls13.empty() ? SSL_OP_NO_TLSv1_3 : 0) |
                                 (older.empty() ? kAllVersionsOff & ~SSL_OP_NO_TLSv1_3 : 0));
    lib_.SSL_CTX_set_options(context_, off);
    return off != kAllVersionsOff && lib_.SSL_CTX_set_ciphersuites(context_, tls13.c_str()) == 1 &&
           (older.empty() || lib_.SSL_CTX_set_cipher_list(context_, older.c_str()) == 1);
}

bool SecureCredentials::SetIdentity(const CredentialsRequest& request) {
    if (request.chain.empty()) {
        return !isServer_;
    }
    for (const std::string& der : request.chain) {
        const auto certificate = Decoded(der, lib_.d2i_X509, lib_.X509_free);
        // The first certificate must go in before the others, which libssl attaches to the current
        // one. Both calls take a reference of their own (the 1 asks for it), so the local pointer
        // may release its own.
        const bool isTaken =
            certificate != nullptr &&
            (&der == &request.chain.front()
                 ? lib_.SSL_CTX_use_certificate(context_, certificate.get())
                 : lib_.SSL_CTX_ctrl(context_, SSL_CTRL_CHAIN_CERT, 1, certificate.get())) == 1;
        if (!isTaken) {
            return false;
        }
    }
    const auto key = Decoded(request.privateKey, lib_.d2i_AutoPrivateKey, lib_.EVP_PKEY_free);
    return key != nullptr && lib_.SSL_CTX_use_PrivateKey(context_, key.get()) == 1 &&
           lib_.SSL_CTX_check_private_key(context_) == 1;
}

}  // namespace platform
