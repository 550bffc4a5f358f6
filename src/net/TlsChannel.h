// TLS on one connection, without a socket: records in, records out. The socket makes a channel
// when TLS starts, and the channel answers only through its TlsCallbackAdapter.
//
// A handler may close the connection inside any operation of the adapter that raises an event.
// IsClosed is then true and the others do nothing: the channel should stop, and is freed when the
// call into it has returned. It is never entered by Receive twice, but a handler may call Send.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "net/OutputQueue.h"
#include "net/tls/TlsSession.h"
#include "runtime/ByteString.h"

inline constexpr int kTlsHandshakeFailed = 276;
// What a channel keeps behind close_notify: far more than one read brings, so that only a peer that
// goes on talking unheard gets there.
inline constexpr std::int64_t kMostAfterCloseNotify = 1024 * 1024;
// More than sending ever queues: a peer that asks for answers and doesn't read them gets there.
inline constexpr std::size_t kMostQueuedRecords = 4 * OutputQueue::kFull;

enum class TlsRole : std::uint8_t { Client, Server };

// The certificate of the peer, as the certificate events show it.
struct PeerCertificate {
    std::string_view encoded;
    const char* subject;
    const char* issuer;
    const char* status;
    std::string_view der = {};  // of the peer's own certificate alone
};

// What a client offers, and the certificate that the host chooses for it.
struct CertificateChoice {
    const char* supportedCipherSuites = "";
    const char* supportedSignatureAlgorithms = "";
    int storeType = 0;
    ByteString store;
    ByteString password;
    ByteString subject;
    // What "SSLEnabledCipherSuites" holds for this connection when the host has answered.
    std::string enabledCipherSuites = {};
};

class TlsCallbackAdapter {
public:
    // An Error event, and an SSLStatus event.
    virtual void ReportError(int code, const char* text) = 0;
    virtual void Log(const char* text) = 0;
    // The certificate event; the host may change `accept`.
    virtual void VerifyPeerCertificate(const PeerCertificate& certificate, bool& accept) = 0;
    // Takes all the bytes. They leave when the call into the channel returns.
    [[nodiscard]] virtual int SendRecordData(std::string_view bytes) = 0;
    // ReportError, and code and text become those of the running operation. Returns the code.
    virtual int Fail(int code, const char* text) = 0;
    // The same without the Error event.
    virtual int FailQuietly(int code, const char* text) { return Fail(code, text); }
    // The socket tells its owner when Receive has returned.
    virtual void OnHandshakeComplete() = 0;
    // Decrypted bytes. They are copied, and handed on when Receive has returned.
    virtual void DeliverData(std::string_view bytes) = 0;
    // The SSLConnectionRequest event of a listener.
    virtual void SelectCertificate(CertificateChoice& choice) = 0;

    // Where SendRecordData appends: for sealing records in place.
    virtual OutputQueue& Output() = 0;
    virtual bool IsClosed() const = 0;

protected:
    ~TlsCallbackAdapter() = default;
};

// A failure of Start or Receive is final: the channel has queued its alert and called Fail, and
// the socket closes with the code, behind the bytes that were delivered before.
class TlsChannel {
public:
    virtual ~TlsChannel() = default;

    // A client sends its hello.
    [[nodiscard]] virtual int Start() = 0;
    // Takes all the bytes, in any cutting, and may overwrite them.
    [[nodiscard]] virtual int Receive(std::span<char> bytes) = 0;
    // Seals all the bytes, of which the socket gives at most 64 KiB at a time and none while its
    // queue is full; or none of them, with 10035 during a renegotiation and 10057 after an alert.
    [[nodiscard]] virtual int Send(std::string_view bytes) = 0;
    // Queues records that the channel has held back, if it does that.
    [[nodiscard]] virtual int Flush() { return 0; }
    // Queues close_notify, once.
    virtual void Close() = 0;
    // The peer has closed the connection, with a socket error or 0. Returns the code that the close
    // carries: 276 during the first handshake, after Fail; 10054 inside a record.
    virtual int OnRemoteClose(int code) = 0;

    // The first handshake is complete.
    virtual bool IsEstablished() const = 0;
    // A later one is running, and Send waits for the peer.
    virtual bool IsRenegotiating() const { return false; }
    // Of the last complete handshake: its session, with the peer's certificates, and the protocol
    // that the server chose by ALPN. Null and empty before.
    virtual TlsSessionPtr Session() const { return nullptr; }
    virtual std::string_view NegotiatedProtocol() const { return {}; }
    virtual bool HasPeerSentCloseNotify() const = 0;
    // What came behind the peer's close_notify: plain bytes, if the connection goes on without TLS.
    virtual std::string TakeBytesAfterCloseNotify() { return {}; }
    // Whether transcript and debug dump get the plain bytes of this channel.
    virtual bool IsTranscribed() const { return false; }
};
