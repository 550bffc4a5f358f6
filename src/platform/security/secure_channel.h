// The system's TLS: libssl on memory buffers, one record at a time.
//
// It verifies no certificate: the caller does, whenever a handshake is complete. It never lowers
// the distribution's security level. Certificates and keys are DER.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct bio_st;
struct bio_method_st;
struct ssl_ctx_st;
struct ssl_st;

namespace platform {

struct LibSsl;
class EmptyErrorQueue;

// Failures, as the numbers that hosts read.
using SecurityStatus = std::uint32_t;
inline constexpr SecurityStatus kSecurityOutOfMemory = 0x80090300;
inline constexpr SecurityStatus kSecurityInternalError = 0x80090304;
inline constexpr SecurityStatus kUnusableOwnKey = 0x8009030D;
inline constexpr SecurityStatus kNoPeerCertificate = 0x8009030E;
inline constexpr SecurityStatus kIllegalMessage = 0x80090326;
inline constexpr SecurityStatus kBadRecord = 0x80090330;
inline constexpr SecurityStatus kNothingInCommon = 0x80090331;

// Algorithms, likewise.
using AlgorithmId = std::uint32_t;
namespace algorithm {
inline constexpr AlgorithmId kUnnamed = 0;     // there is no number for it, as for ChaCha20
inline constexpr AlgorithmId kNegotiated = 1;  // a suite of TLS 1.3 leaves it open
inline constexpr AlgorithmId kRsaExchange = 0xA400, kDhEphemeral = 0xAA02, kEcdhEphemeral = 0xAE06;
inline constexpr AlgorithmId kDssSignature = 0x2200, kEcdsa = 0x2203, kRsaSignature = 0x2400;
inline constexpr AlgorithmId kTripleDes = 0x6603, kAes128 = 0x660E, kAes256 = 0x6610, kRc4 = 0x6801;
inline constexpr AlgorithmId kMd5 = 0x8003, kSha1 = 0x8004, kSha256 = 0x800C, kSha384 = 0x800D;
}  // namespace algorithm

struct SuiteAlgorithms {
    AlgorithmId exchange = 0, signature = 0, cipher = 0;
    AlgorithmId hash = 0;  // of the MAC; without one, of the handshake
    int cipherBits = 0;
};

// Loads libssl at the first call. Nothing else here may be used when this is false.
bool HasTlsLibrary();

struct CredentialsRequest {
    bool isServer = false;
    std::uint32_t protocolMask = 0;  // only the role's own bits count
    std::function<bool(const SuiteAlgorithms&)> allowsSuite;
    bool allowsRenegotiation = true;
    bool asksForCertificate = false;          // a client may still send none
    std::span<const std::string> chain = {};  // ours first; a client may have none
    std::string_view privateKey = {};         // PKCS#8
};

// What many channels share, on any threads. A server's holds its sessions.
class SecureCredentials {
public:
    [[nodiscard]] static SecurityStatus Acquire(const CredentialsRequest& request,
                                                std::shared_ptr<const SecureCredentials>& out,
                                                std::string& reason);
    explicit SecureCredentials(bool isServer);
    ~SecureCredentials();
    SecureCredentials(const SecureCredentials&) = delete;
    SecureCredentials& operator=(const SecureCredentials&) = delete;

    // The distribution's. libssl holds only our own certificate to it: the peer's is ours to judge.
    int SecurityLevel() const;

private:
    friend class SecureChannel;

    void SetBehaviour(const CredentialsRequest& request);
    bool SetVersionsAndSuites(const CredentialsRequest& request);
    bool SetIdentity(const CredentialsRequest& request);

    const LibSsl& lib_;
    const bool isServer_;
    ssl_ctx_st* const context_;
    bio_method_st* const transport_;
};

struct ConnectionInfo {
    std::uint32_t protocolBit = 0;  // of the mask
    std::uint16_t suite = 0;
    SuiteAlgorithms algorithms;
    int exchangeBits = 0;  // 0 in a resumed session, which has no exchange
};

class SecureChannel {
public:
    // Gets all that is to be sent. It is called inside libssl, so it must do nothing else.
    class Sink {
    public:
        virtual bool TakeRecords(std::string_view bytes) noexcept = 0;

    protected:
        ~Sink() = default;
    };

    // What one call has brought. A failure is final.
    struct Step {
        SecurityStatus failure = 0;
        const char* reason = "";  // libssl's own words for it
        std::size_t plainLength = 0;
        bool hasCompletedHandshake = false;
        bool isCertificateRequested = false;
        bool hasRefusedRenegotiation = false;
        bool hasPeerClosed = false;
    };

    // What a client puts into its hello; each may be empty.
    struct Offer {
        std::string serverName = {};
        std::string_view protocols = {};  // for ALPN, each name behind its length
        std::string_view session = {};    // from ExportSession
    };

    static constexpr std::size_t kMaxPlainLength = 16384;
    using PlainBuffer = std::span<char, kMaxPlainLength>;

    SecureChannel(std::shared_ptr<const SecureCredentials> credentials, Sink& sink);
    ~SecureChannel();
    SecureChannel(const SecureChannel&) = delete;
    SecureChannel& operator=(const SecureChannel&) = delete;

    // First of all. A client writes its hello.
    [[nodiscard]] Step Start(const Offer& offer);
    // One whole record, so that no step both completes a handshake and yields plain bytes.
    [[nodiscard]] Step Receive(std::string_view record, PlainBuffer plain);
    // Seals all the bytes. Not while IsHandshaking.
    [[nodiscard]] Step Send(std::string_view bytes);
    // Writes close_notify. Inside a handshake libssl has none to give.
    void Shutdown();

    // Also in a renegotiation, and between the pieces of a later message of TLS 1.3.
    bool IsHandshaking() const;
    std::uint16_t Version() const;

    // Of a complete handshake.
    bool IsResumed() const;
    ConnectionInfo Info() const;
    std::string_view Protocol() const;
    // As sent, the peer's own first. A session that was imported has lost all but that one.
    std::vector<std::string> PeerChain() const;
    // The session with its secret, written only if it fits. Returns its length; 0 under TLS 1.3.
    std::size_t ExportSession(std::span<char> room) const;

private:
    friend class SecureCredentials;

    static bio_method_st* MakeTransport(const LibSsl& lib);
    static int ReadInput(bio_st* transport, char* buffer, std::size_t room, std::size_t* count);
    static int WriteOutput(bio_st* transport, const char* bytes, std::size_t size,
                           std::size_t* count);
    static void NoteMessage(int isSent, int version, int contentType, const void* bytes,
                            std::size_t size, ssl_st* connection, void* channel);

    bool Create();
    bool ApplyOffer(const Offer& offer);
    Step Conclude(int result, bool wasHandshaking, const EmptyErrorQueue& errors);
    SecurityStatus StatusOf(int reason, bool wasHandshaking) const;

    const std::shared_ptr<const SecureCredentials> credentials_;
    const LibSsl& lib_;
    Sink& sink_;
    ssl_st* connection_ = nullptr;
    std::string_view input_;
    Step step_;  // of the running call
    bool hasServerHello_ = false;
    bool hasPeerFinished_ = false;  // in the handshake that is running
    bool isEstablished_ = false;
};

}  // namespace platform
