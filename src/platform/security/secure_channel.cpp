/*
 * Runs one TLS connection through libssl without a socket: records are read from a view that the
 * caller lends, and written to a sink. Start comes first, since it makes the connection that the
 * other methods use; a client also sends its hello there, while a server waits for Receive.
 * Receive takes one record at a time, drives the handshake with it until that is complete, and
 * decrypts data afterwards. The callbacks run inside the calls to libssl and leave what they
 * notice in step_, which Conclude takes, resets and turns into the answer to the caller. The
 * methods at the end report what was agreed.
 */
#include "platform/security/secure_channel.h"

#include <algorithm>
#include <new>
#include <utility>

#include "platform/security/LibSsl.h"
#include "platform/security/credentials.h"

namespace platform {

namespace {

// StatusOf answers kNothingInCommon for these. Some are found on our side and some are alerts from
// the peer, and their order does not matter.
constexpr int kMismatchReasons[] = {SSL_R_LEGACY_SIGALG_DISALLOWED_OR_UNSUPPORTED,
                                    SSL_R_NO_CIPHERS_AVAILABLE,
                                    SSL_R_NO_PROTOCOLS_AVAILABLE,
                                    SSL_R_NO_SHARED_CIPHER,
                                    SSL_R_NO_SHARED_GROUPS,
                                    SSL_R_NO_SHARED_SIGNATURE_ALGORITHMS,
                                    SSL_R_NO_SUITABLE_KEY_SHARE,
                                    SSL_R_NO_SUITABLE_SIGNATURE_ALGORITHM,
                                    SSL_R_TLSV1_ALERT_INSUFFICIENT_SECURITY,
                                    SSL_R_TLSV1_ALERT_PROTOCOL_VERSION,
                                    SSL_R_UNSUPPORTED_PROTOCOL,
                                    SSL_R_VERSION_TOO_HIGH,
                                    SSL_R_VERSION_TOO_LOW,
                                    SSL_R_WRONG_SSL_VERSION};

// libssl flushes after it has written handshake messages and takes anything but a positive answer
// as a failure. There is nothing to flush, as WriteOutput passes its bytes on at once.
long AnswerControl(BIO* /*transport*/, int command, long /*number*/, void* /*pointer*/) {
    return command == BIO_CTRL_FLUSH ? 1 : 0;
}

std::string EncodeCertificate(const LibSsl& lib, const X509* certificate) {
    // The first call only measures, and an error, which is negative, becomes a length of 0. The
    // second call moves the pointer that it is given past the end, hence the separate variable.
    // The result is empty if either call fails.
    std::string der(static_cast<std::size_t>(std::max(lib.i2d_X509(certificate, nullptr), 0)), 0);
    auto* bytes = reinterpret_cast<unsigned char*>(der.data());
    return !der.empty() && lib.i2d_X509(certificate, &bytes) > 0 ? der : "";
}

}  // namespace

// --- What libssl calls ---

// It belongs to the credentials, so nothing of ours stays in libssl when we are unloaded.
BIO_METHOD* SecureChannel::MakeTransport(const LibSsl& lib) {
    BIO_METHOD* transport = lib.BIO_meth_new(BIO_TYPE_SOURCE_SINK, "records");
    if (transport != nullptr) {
        lib.BIO_meth_set_read_ex(transport, ReadInput);
        lib.BIO_meth_set_write_ex(transport, WriteOutput);
        lib.BIO_meth_set_ctrl(transport, AnswerControl);
    }
    return transport;
}

// Hands out as much of the lent record as fits: with 105 bytes left and room for 5, libssl gets 5
// and the next call starts at the sixth.
int SecureChannel::ReadInput(BIO* transport, char* buffer, std::size_t room, std::size_t* count) {
    const LibSsl& lib = *LibSsl::Load();
    std::string_view& input = static_cast<SecureChannel*>(lib.BIO_get_data(transport))->input_;
    *count = input.copy(buffer, room);
    input.remove_prefix(*count);
    if (*count == 0) {
        // An empty input is no end of the stream. With these flags SSL_get_error answers
        // SSL_ERROR_WANT_READ, which Conclude takes as success until the next record; without them
        // it would be a failure.
        lib.BIO_set_flags(transport, BIO_FLAGS_READ | BIO_FLAGS_SHOULD_RETRY);
        return 0;
    }
    lib.BIO_clear_flags(transport, BIO_FLAGS_RWS | BIO_FLAGS_SHOULD_RETRY);
    return 1;
}

int SecureChannel::WriteOutput(BIO* transport, const char* bytes, std::size_t size,
                               std::size_t* count) {
    const LibSsl& lib = *LibSsl::Load();
    auto& channel = *static_cast<SecureChannel*>(lib.BIO_get_data(transport));
    lib.BIO_clear_flags(transport, BIO_FLAGS_RWS | BIO_FLAGS_SHOULD_RETRY);
    if (!channel.sink_.TakeRecords({bytes, size})) {
        // libssl cannot carry our status, so it waits in step_ for Conclude or Send. As no retry
        // flag is set, libssl reports an error and not a wish to try again.
        channel.step_.failure = kSecurityOutOfMemory;
        return 0;
    }
    *count = size;
    return 1;
}

// libssl calls this for each protocol message, in plain text. The first byte of a handshake
// message is its type; an alert is two bytes, the level and the description. What is noted in
// step_ goes out with the next step, while the flags of the channel outlast it.
void SecureChannel::NoteMessage(int isSent, int /*version*/, int contentType, const void* bytes,
                                std::size_t size, SSL* /*connection*/, void* argument) {
    auto& channel = *static_cast<SecureChannel*>(argument);
    const auto* message = static_cast<const unsigned char*>(bytes);
    if (contentType == SSL3_RT_HANDSHAKE && size > 0 && isSent == 0) {
        channel.hasServerHello_ |= message[0] == SSL3_MT_SERVER_HELLO;
        channel.hasPeerFinished_ |= message[0] == SSL3_MT_FINISHED;
        channel.step_.isCertificateRequested |= message[0] == SSL3_MT_CERTIFICATE_REQUEST;
    } else if (contentType == SSL3_RT_ALERT && size == 2 && isSent != 0) {
        channel.step_.hasRefusedRenegotiation |=
            message[0] == SSL3_AL_WARNING && message[1] == SSL_AD_NO_RENEGOTIATION;
    }
}

// --- Steps ---

SecureChannel::SecureChannel(std::shared_ptr<const SecureCredentials> credentials, Sink& sink)
    : credentials_(std::move(credentials)), lib_(credentials_->lib_), sink_(sink) {}

SecureChannel::~SecureChannel() {
    if (HasCryptoEnded()) {
        return;  // the process gives the memory back
    }
    const EmptyErrorQueue errors(lib_);
    // This also frees the transport, which the connection has owned since SSL_set_bio.
    lib_.SSL_free(connection_);
}

SecureChannel::Step SecureChannel::Start(const Offer& offer) {
    const EmptyErrorQueue errors(lib_);
    if (!Create() || !ApplyOffer(offer)) {
        return {.failure = kSecurityInternalError, .reason = errors.ReasonText()};
    }
    if (credentials_->isServer_) {
        lib_.SSL_set_accept_state(connection_);
        return {};
    }
    lib_.SSL_set_connect_state(connection_);
    // The client's hello goes to the sink within this call. Then libssl finds no input, so the
    // usual result is SSL_ERROR_WANT_READ, which is no failure.
    return Conclude(lib_.SSL_do_handshake(connection_), true, errors);
}

bool SecureChannel::Create() {
    connection_ = lib_.SSL_new(credentials_->context_);
    BIO* transport = connection_ == nullptr ? nullptr : lib_.BIO_new(credentials_->transport_);
    if (transport == nullptr) {
        return false;
    }
    // Both callbacks find the channel through this raw pointer, so the channel must stay at its
    // address as long as the connection lives.
    lib_.BIO_set_data(transport, this);
    // Given the same BIO for both directions, SSL_set_bio takes over just one reference, so it
    // must not be freed here as well.
    lib_.SSL_set_bio(connection_, transport, transport);
    lib_.SSL_set_msg_callback(connection_, NoteMessage);
    lib_.SSL_ctrl(connection_, SSL_CTRL_SET_MSG_CALLBACK_ARG, 0, this);
    return true;
}

bool SecureChannel::ApplyOffer(const Offer& offer) {
    if (!offer.session.empty()) {
        const auto* bytes = reinterpret_cast<const unsigned char*>(offer.session.data());
        SSL_SESSION* session =
            lib_.d2i_SSL_SESSION(nullptr, &bytes, static_cast<long>(offer.session.size()));
        const bool isSet = session != nullptr && lib_.SSL_set_session(connection_, session) == 1;
        // SSL_set_session takes a reference of its own, so ours is given up whether it worked or
        // not; freeing null does nothing. A session that cannot be read or set makes Start fail
        // and does not lead to a full handshake.
        lib_.SSL_SESSION_free(session);
        if (!isSet) {
            return false;
        }
    }
    // libssl wants the names in wire format, each behind a byte with its length: "h2" is the three
    // bytes 2, 'h', '2'.
    const auto* protocols = reinterpret_cast<const unsigned char*>(offer.protocols.data());
    const auto length = static_cast<unsigned>(offer.protocols.size());
    // Of the two calls, only the first answers 0 for success.
    return (length == 0 || lib_.SSL_set_alpn_protos(connection_, protocols, length) == 0) &&
           (offer.serverName.empty() ||
            lib_.SSL_ctrl(connection_, SSL_CTRL_SET_TLSEXT_HOSTNAME, TLSEXT_NAMETYPE_host_name,
                          const_cast<char*>(offer.serverName.c_str())) == 1);
}

SecureChannel::Step SecureChannel::Receive(std::string_view record, PlainBuffer plain) {
    const EmptyErrorQueue errors(lib_);
    // Asked before libssl sees the record, because the call may change the answer, and StatusOf
    // judges an error by the state in which the record arrived.
    const bool wasHandshaking = IsHandshaking();
    input_ = record;
    const int result = isEstablished_ ? lib_.SSL_read_ex(connection_, plain.data(), plain.size(),
                                                         &step_.plainLength)
                                      : lib_.SSL_do_handshake(connection_);
    // This comes before the check for leftover input, since a failed call may well leave some
    // behind, and its own error must win.
    Step step = Conclude(result, wasHandshaking, errors);
    // Then it was not one record to libssl, and the rest would be lost without a word.
    if (!std::exchange(input_, {}).empty() && step.failure == 0) {
        step = {.failure = kIllegalMessage};
    }
    return step;
}

SecureChannel::Step SecureChannel::Send(std::string_view bytes) {
    const EmptyErrorQueue errors(lib_);
    std::size_t count = 0;
    if (lib_.SSL_write_ex(connection_, bytes.data(), bytes.size(), &count) == 1) {
        return {};
    }
    // WriteOutput has set a failure if the sink refused the records. Taking it out with exchange
    // keeps it from showing up in a later step.
    const SecurityStatus status = std::exchange(step_, {}).failure;
    return {.failure = status != 0 ? status : kSecurityInternalError,
            .reason = errors.ReasonText()};
}

void SecureChannel::Shutdown() {
    const EmptyErrorQueue errors(lib_);
    // SSL_shutdown fails during a handshake, so nothing is sent then. A result of 0 is fine: our
    // close_notify is out and the peer's has not come yet.
    if (!IsHandshaking() && lib_.SSL_shutdown(connection_) < 0) {
        throw std::bad_alloc();  // else we would wait for the answer to what has not been sent
    }
}

SecureChannel::Step SecureChannel::Conclude(int result, bool wasHandshaking,
                                            const EmptyErrorQueue& errors) {
    Step step = std::exchange(step_, {});
    // SSL_get_error also looks at the thread's error queue, so an old entry would spoil its
    // answer. That is why each caller makes its EmptyErrorQueue before it calls libssl.
    const int error = result > 0 ? SSL_ERROR_NONE : lib_.SSL_get_error(connection_, result);
    if (error == SSL_ERROR_ZERO_RETURN) {
        step.hasPeerClosed = true;
    } else if (error != SSL_ERROR_NONE && error != SSL_ERROR_WANT_READ) {
        // A failure noted by a callback is more exact than what libssl makes of it, so it goes
        // first.
        step.failure = step.failure != 0 ? step.failure : StatusOf(errors.Reason(), wasHandshaking);
        step.reason = errors.ReasonText();
    } else if (hasPeerFinished_ && IsHandshaking()) {
        // The record of Finished has started another handshake, during which libssl hands out data
        // under the keys of a peer that the caller has never been shown.
        step = {.failure = kIllegalMessage};
    } else if (hasPeerFinished_) {
        // Cleared so that the Finished of a later handshake is reported as a completed one again,
        // while isEstablished_ stays set and Receive goes on reading data.
        hasPeerFinished_ = false;
        isEstablished_ = step.hasCompletedHandshake = true;
    }
    return step;
}

// Reasons from SSL_AD_REASON_OFFSET, 1000, upwards are alerts of the peer: 1040 is alert 40,
// handshake_failure. That one means nothing in common only to a client that has not seen a server
// hello. A record that fails decryption is a bad record at any time; other errors are so only
// outside a handshake, and alerts not listed above are illegal messages.
SecurityStatus SecureChannel::StatusOf(int reason, bool wasHandshaking) const {
    // A server has no better alert for a hello of which it can use nothing.
    const bool isHelloRefused = reason == SSL_R_SSLV3_ALERT_HANDSHAKE_FAILURE &&
                                !credentials_->isServer_ && !hasServerHello_;
    if (isHelloRefused || std::ranges::count(kMismatchReasons, reason) > 0) {
        return kNothingInCommon;
    }
    const bool isAlert = reason >= SSL_AD_REASON_OFFSET;
    const bool isDamaged = reason == SSL_R_DECRYPTION_FAILED_OR_BAD_RECORD_MAC;
    return isDamaged || (!wasHandshaking && !isAlert) ? kBadRecord : kIllegalMessage;
}

// --- What was agreed ---

bool SecureChannel::IsHandshaking() const {
    return lib_.SSL_in_init(connection_) != 0;
}

std::uint16_t SecureChannel::Version() const {
    return static_cast<std::uint16_t>(lib_.SSL_version(connection_));
}

bool SecureChannel::IsResumed() const {
    return lib_.SSL_session_reused(connection_) != 0;
}

ConnectionInfo SecureChannel::Info() const {
    const EmptyErrorQueue errors(lib_);
    const bool isServer = credentials_->isServer_;
    const SSL_CIPHER* suite = lib_.SSL_get_current_cipher(connection_);
    // Each version moves the bit by two places, as client and server have one each. TLS 1.2 is
    // 0x303, three above SSL3_VERSION, so the shift is 6: 0x800 for a client and 0x400 for a
    // server.
    ConnectionInfo info{.protocolBit = (isServer ? 0x10u : 0x20u) << 2 * (Version() - SSL3_VERSION),
                        .suite = lib_.SSL_CIPHER_get_protocol_id(suite),
                        .algorithms = AlgorithmsOf(lib_, suite)};
    EVP_PKEY* share = nullptr;
    if (lib_.SSL_ctrl(connection_, SSL_CTRL_GET_PEER_TMP_KEY, 0, &share) == 1) {
        info.exchangeBits = lib_.EVP_PKEY_get_bits(share);
        // The control call hands over a reference, unlike the get0 calls below, whose results are
        // borrowed and must not be freed.
        lib_.EVP_PKEY_free(share);
    } else if (info.algorithms.exchange == algorithm::kRsaExchange && !IsResumed()) {
        // In an RSA exchange the secret is encrypted to the server's key, so its size counts on
        // both sides: a server looks at its own certificate, a client at the peer's. A resumed
        // session had no such exchange.
        const X509* server = isServer ? lib_.SSL_get_certificate(connection_)
                                      : lib_.SSL_get0_peer_certificate(connection_);
        info.exchangeBits = lib_.EVP_PKEY_get_bits(lib_.X509_get0_pubkey(server));
    }
    if (info.algorithms.exchange == algorithm::kNegotiated) {
        // Where the suite leaves the exchange open, the size of the share decides. The smallest
        // finite-field group of TLS 1.3 has 2048 bits, while the largest of its classic curves,
        // P-521, has 521.
        constexpr int kSmallestFfdheBits = 2048;
        info.algorithms.exchange = info.exchangeBits >= kSmallestFfdheBits
                                       ? algorithm::kDhEphemeral
                                       : algorithm::kEcdhEphemeral;
    }
    return info;
}

// Empty if no protocol was agreed. The view points into the connection's memory and must not
// outlive it.
std::string_view SecureChannel::Protocol() const {
    const unsigned char* name = nullptr;
    unsigned length = 0;
    lib_.SSL_get0_alpn_selected(connection_, &name, &length);
    return {reinterpret_cast<const char*>(name), length};
}

std::vector<std::string> SecureChannel::PeerChain() const {
    const EmptyErrorQueue errors(lib_);
    const X509* own = lib_.SSL_get0_peer_certificate(connection_);
    if (own == nullptr) {
        return {};
    }
    std::vector<std::string> chain{EncodeCertificate(lib_, own)};
    // Only a client finds the peer's own certificate in this list too.
    const auto* sent =
        reinterpret_cast<const OPENSSL_STACK*>(lib_.SSL_get_peer_cert_chain(connection_));
    // If there is no list, OPENSSL_sk_num answers -1 and the loop does not run.
    for (int i = credentials_->isServer_ ? 0 : 1; i < lib_.OPENSSL_sk_num(sent); ++i) {
        chain.push_back(
            EncodeCertificate(lib_, static_cast<const X509*>(lib_.OPENSSL_sk_value(sent, i))));
    }
    return chain;
}

std::size_t SecureChannel::ExportSession(std::span<char> room) const {
    const EmptyErrorQueue errors(lib_);
    const SSL_SESSION* session = lib_.SSL_get_session(connection_);
    // In TLS 1.3 a session can be resumed only with a ticket that arrives after the handshake, so
    // none is exported.
    if (session == nullptr || Version() >= TLS1_3_VERSION) {
        return 0;
    }
    int length = lib_.i2d_SSL_SESSION(session, nullptr);
    // If the room is too small nothing is written, but the length needed is still returned: 1200
    // for a session of 1200 bytes and room for 1000. The caller must compare the result with its
    // room before using the bytes.
    if (length > 0 && length <= std::ssize(room)) {
        auto* bytes = reinterpret_cast<unsigned char*>(room.data());
        length = lib_.i2d_SSL_SESSION(session, &bytes);
    }
    return static_cast<std::size_t>(std::max(length, 0));
}

}  // namespace platform
