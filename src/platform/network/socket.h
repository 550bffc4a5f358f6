// Sockets: non-blocking, closed on exec, and without SIGPIPE. Results are 0 or the published
// numbers 10004 to 11004, which hosts read.
//
// A watched socket posts: Connect once; Write after that, and after a send that blocked; Read or
// Accept whenever there may be more; Close behind the last byte, with the first error that any call
// has met, since the system tells of a reset only once and may tell it to a send.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "platform/network/address.h"
#include "platform/network/event_loop.h"

namespace platform {

inline constexpr std::uint32_t kSocketAccessDenied = 10013;
inline constexpr std::uint32_t kSocketInvalidArgument = 10022;
inline constexpr std::uint32_t kTooManySockets = 10024;
inline constexpr std::uint32_t kWouldBlock = 10035;
inline constexpr std::uint32_t kNotASocket = 10038;
inline constexpr std::uint32_t kAddressInUse = 10048;
inline constexpr std::uint32_t kAddressNotAvailable = 10049;
inline constexpr std::uint32_t kConnectionAborted = 10053;
inline constexpr std::uint32_t kConnectionReset = 10054;
inline constexpr std::uint32_t kNoBufferSpace = 10055;
inline constexpr std::uint32_t kNotConnected = 10057;
inline constexpr std::uint32_t kConnectionTimedOut = 10060;
inline constexpr std::uint32_t kConnectionRefused = 10061;
inline constexpr std::uint32_t kHostNotFound = 11001;

// The published number of an errno value that a socket call left; 0 for 0.
std::uint32_t SocketErrorOf(int error);

enum class SocketType : std::uint8_t { Stream, Datagram };

enum class CloseMode : std::uint8_t {
    // Only gives the descriptor back, which is all that a forked child may do with its copy.
    Release,
    // First reads what has arrived: unread bytes would cause a reset, which drops unsent output.
    Orderly,
    Reset,
};

class Socket final : private Source {
public:
    Socket() = default;
    Socket(const Socket&) = delete;
    Socket& operator=(const Socket&) = delete;
    ~Socket() { Close(CloseMode::Release); }

    // An IPv6 socket speaks IPv6 only, until SetDualStack says otherwise.
    std::uint32_t Open(Family family, SocketType type = SocketType::Stream);
    // Takes the descriptor of another stream socket, which is not watched any more.
    void Adopt(Socket& other);
    void Close(CloseMode mode);
    bool IsOpen() const { return descriptor_ >= 0; }
    int Descriptor() const { return descriptor_; }

    // Call it after Connect or Listen. The mailbox must outlive the descriptor.
    std::uint32_t Watch(Mailbox& mailbox, std::uint64_t number);

    // A TCP port that is only held by closed connections is free; a shared one may have other
    // sockets that share it too.
    std::uint32_t Bind(const Address& address, bool shared);
    // 0 when the attempt is under way: Connect tells its end.
    std::uint32_t Connect(const Address& address);
    std::uint32_t Listen(int backlog);
    // When the process is out of descriptors, the client is turned away, with 10024.
    std::uint32_t Accept(Socket* accepted, Address* peer);

    // Sends the pieces, at most kMaxPieces, as one stream of bytes. 10035 when not all was taken.
    static constexpr std::size_t kMaxPieces = 8;
    std::uint32_t Send(std::span<const std::string_view> pieces, std::size_t* sent);
    // 0 received bytes are the end of the stream; 10035 when there is nothing now.
    std::uint32_t Receive(std::span<char> buffer, std::size_t* received);
    // False when Receive is known to have nothing.
    bool MayHaveInput() const { return state_.readable; }
    std::size_t UnreadBytes() const;
    // The peer has closed, or the connection has failed; bytes may still be unread.
    bool HasEnded() const { return state_.ended; }
    // The same, asked of the system: nobody may have pumped the mailbox for long.
    bool HasPeerClosed() const;
    // The first error that a call has met, after which nothing can be sent; else 0.
    std::uint32_t Failure() const { return state_.firstError; }
    // The same, but asks the system first.
    std::uint32_t CheckFailure();
    // Tells the peer that nothing more will come, behind what was sent.
    void EndOutput();
    // What the peer's system has not confirmed of all that was sent. A failure leaves it as it is.
    std::size_t UnconfirmedBytes() const;

    // Without `to` it goes where the socket is connected to; `from` chooses an IPv4 source address.
    std::uint32_t SendDatagram(std::string_view bytes, const Address* to, const Address* from);
    struct Datagram {
        std::size_t size = 0;
        Address source;
        Address destination;  // after SetReportDestination, for IPv4
    };
    // 10035 when there is none, 10040 for one that the buffer cuts, and after SetReportRefusals
    // 10054 when an earlier one met a closed port.
    std::uint32_t ReceiveDatagram(std::span<char> buffer, Datagram* datagram);

    std::uint32_t LocalAddress(Address* address) const;

    std::uint32_t SetDualStack(bool on);
    std::uint32_t SetNoDelay(bool on);
    std::uint32_t SetOobInline(bool on);
    // On with 0 seconds makes the close a reset; with more, the close may block that long.
    std::uint32_t SetLinger(bool on, int seconds);
    std::uint32_t SetKeepAlive(bool on);
    // Times are rounded up to seconds.
    std::uint32_t SetKeepAliveTime(int millis);
    std::uint32_t SetKeepAliveInterval(int millis);
    std::uint32_t SetKeepAliveProbes(int count);
    // These two end the system's own tuning of the buffer.
    std::uint32_t SetReceiveBuffer(int bytes);
    std::uint32_t SetSendBuffer(int bytes);

    std::uint32_t SetReportRefusals();
    std::uint32_t SetReportDestination();
    std::uint32_t SetBroadcast(bool on);
    std::uint32_t SetDontFragment();
    std::uint32_t SetTimeToLive(int hops);
    std::uint32_t SetTypeOfService(int value);

private:
    struct State {
        SocketType type = SocketType::Stream;
        bool connecting = false;
        bool listening = false;
        bool readable = false;
        bool blocked = false;
        bool ended = false;
        bool sawUrgent = false;  // a read stops at urgent data, so a short one is not the last
        bool closePosted = false;
        bool outputEnded = false;
        std::uint32_t firstError = 0;
    };

    void OnReady(const Readiness& readiness) override;
    void FinishConnect();
    void Post(Event event, std::uint32_t error = 0);
    std::uint32_t NoteFailure(std::uint32_t error);
    std::uint32_t TurnClientAway();
    void DiscardUnread();
    std::uint32_t SetOption(int level, int name, int value);
    std::uint32_t SetIpOption(int ipv4Name, int ipv6Name, int value);

    int descriptor_ = -1;
    int spare_ = -1;  // a listener's reserve for the time when there are no descriptors
    Mailbox* mailbox_ = nullptr;
    std::uint64_t number_ = 0;
    State state_;
};

}  // namespace platform
