/*
 * Wraps a non-blocking descriptor and turns its readiness into mailbox messages. After Watch,
 * OnReady records in state_ what epoll tells and posts, while Send and Receive move the data and
 * arm the next message: epoll tells of a change once, so Receive posts another Read while there
 * may be more, and Send notes that it was blocked. The first failure is kept and is the one that
 * Close reports, after the remaining data has been read. System errors become result numbers
 * through one table.
 */
#include "platform/network/socket.h"

#include <fcntl.h>
#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "platform/forks.h"
#include "platform/network/NativeAddress.h"
#include "platform/system.h"

namespace platform {
namespace {

constexpr struct {
    int error;
    std::uint32_t number;
} kErrors[] = {
    {0, 0},
    {EINTR, 10004},
    {EBADF, 10038},
    {EACCES, 10013},
    {EPERM, 10013},
    {EFAULT, 10014},
    {EMFILE, 10024},
    {ENFILE, 10024},
    {EAGAIN, 10035},
    {EINPROGRESS, 10036},
    {EALREADY, 10037},
    {ENOTSOCK, 10038},
    {EDESTADDRREQ, 10039},
    {EMSGSIZE, 10040},
    {EPROTOTYPE, 10041},
    {ENOPROTOOPT, 10042},
    {EPROTONOSUPPORT, 10043},
    {ESOCKTNOSUPPORT, 10044},
    {EOPNOTSUPP, 10045},
    {EPFNOSUPPORT, 10046},
    {EAFNOSUPPORT, 10047},
    {EADDRINUSE, 10048},
    {EADDRNOTAVAIL, 10049},
    {ENETDOWN, 10050},
    {ENETUNREACH, 10051},
    {ENETRESET, 10052},
    {ECONNABORTED, 10053},
    {EPIPE, 10053},
    {ECONNRESET, 10054},
    {ENOBUFS, 10055},
    {ENOMEM, 10055},
    {ENOSPC, 10055},
    {EISCONN, 10056},
    {ENOTCONN, 10057},
    {ESHUTDOWN, 10058},
    {ETIMEDOUT, 10060},
    {ECONNREFUSED, 10061},
    {EHOSTDOWN, 10064},
    {EHOSTUNREACH, 10065},
};

constexpr std::uint64_t kNextTryMillis = 1000;

std::uint32_t ResultOf(int result) {
    return result < 0 ? SocketErrorOf(errno) : 0;
}

// Rounds up to whole seconds: 1 and 1000 give 1, 1001 gives 2, and 0 is raised to 1.
int KeepAliveSeconds(int millis) {
    constexpr int kLongest = 32767;
    return std::clamp((millis - 1) / 1000 + 1, 1, kLongest);
}

int OpenSpare() {
    return open("/", O_PATH | O_CLOEXEC);
}

}  // namespace

std::uint32_t SocketErrorOf(int error) {
    for (const auto& row : kErrors) {
        if (row.error == error) {
            return row.number;
        }
    }
    return kSocketInvalidArgument;
}

std::uint32_t Socket::Open(Family family, SocketType type) {
    Close(CloseMode::Release);
    const int kind = type == SocketType::Stream ? SOCK_STREAM : SOCK_DGRAM;
    descriptor_ =
        socket(family == Family::IPv6 ? AF_INET6 : AF_INET, kind | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (descriptor_ < 0) {
        return SocketErrorOf(errno);
    }
    state_.type = type;
    return family == Family::IPv6 ? SetDualStack(false) : 0;
}

// The epoll registration stays with the descriptor, so the new owner must call Watch to get its
// events; until then they go to the old number, which has no source any more.
void Socket::Adopt(Socket& other) {
    Close(CloseMode::Release);
    if (other.mailbox_ != nullptr) {
        std::exchange(other.mailbox_, nullptr)->Unwatch(other.number_);
    }
    descriptor_ = std::exchange(other.descriptor_, -1);
    other.state_ = {};
}

void Socket::Close(CloseMode mode) {
    if (descriptor_ < 0) {
        return;
    }
    // A reset and the reading of leftovers would affect the connection itself, which other copies
    // of the descriptor share; a release just closes this one.
    if (CopyRemoval::IsUnderWay()) {
        mode = CloseMode::Release;
    }
    if (mode == CloseMode::Reset) {
        // Lingering for 0 seconds makes close drop unsent data and reset the connection.
        SetLinger(true, 0);
    } else if (mode == CloseMode::Orderly && state_.type == SocketType::Stream) {
        // Linux answers a close with unread input by a reset, which could cost the peer data that
        // is still on its way.
        DiscardUnread();
    }
    if (mailbox_ != nullptr) {
        std::exchange(mailbox_, nullptr)->Unwatch(number_);
    }
    close(std::exchange(descriptor_, -1));
    if (spare_ >= 0) {
        close(std::exchange(spare_, -1));
    }
    state_ = {};
}

// Only what is there now: a peer that never stops must not keep us here.
void Socket::DiscardUnread() {
    char buffer[16384];
    // With 20000 bytes there, a read of 16384 and one of at least 3616 end the loop; end of input
    // or an error ends it at once.
    for (auto left = static_cast<ssize_t>(UnreadBytes()); left > 0;) {
        const ssize_t count = recv(descriptor_, buffer, sizeof buffer, 0);
        left = count > 0 ? left - count : 0;
    }
}

std::uint32_t Socket::Watch(Mailbox& mailbox, std::uint64_t number) {
    if (const int error = mailbox.Watch(descriptor_, number, *this); error != 0) {
        return SocketErrorOf(error);
    }
    mailbox_ = &mailbox;
    number_ = number;
    state_.blocked = !state_.listening;  // so that the first Write is told
    return 0;
}

std::uint32_t Socket::Bind(const Address& address, bool shared) {
    std::uint32_t error = 0;
    if (shared || state_.type == SocketType::Stream) {
        error = SetOption(SOL_SOCKET, SO_REUSEADDR, 1);
    }
    if (error == 0 && shared) {
        error = SetOption(SOL_SOCKET, SO_REUSEPORT, 1);
    }
    NativeAddress native(address);
    return error != 0 ? error : ResultOf(bind(descriptor_, native.Get(), native.length));
}

std::uint32_t Socket::Connect(const Address& address) {
    NativeAddress native(address);
    if (connect(descriptor_, native.Get(), native.length) != 0) {
        // A refusal at once is stored and reported by the Connect message, since FinishConnect
        // posts firstError; the call itself succeeds.
        if (errno == ECONNREFUSED) {
            state_.firstError = kConnectionRefused;  // told like a refusal from afar
        } else if (errno != EINPROGRESS && errno != EINTR) {
            return SocketErrorOf(errno);
        }
    }
    state_.connecting = state_.type == SocketType::Stream;
    return 0;
}

std::uint32_t Socket::Listen(int backlog) {
    if (listen(descriptor_, backlog) != 0 || (spare_ = OpenSpare()) < 0) {
        return SocketErrorOf(errno);
    }
    state_.listening = true;
    return 0;
}

std::uint32_t Socket::Accept(Socket* accepted, Address* peer) {
    accepted->Close(CloseMode::Release);
    if (spare_ < 0) {
        spare_ = OpenSpare();
    }
    NativeAddress native;
    accepted->descriptor_ =
        accept4(descriptor_, native.Get(), &native.length, SOCK_NONBLOCK | SOCK_CLOEXEC);
    const std::uint32_t error = ResultOf(accepted->descriptor_);
    if (error == kTooManySockets) {
        return TurnClientAway();
    }
    if (error == 0) {
        *peer = FromNative(native.Get());
    }
    // One announcement may stand for several clients and a call takes one, so Accept is posted
    // again until a call finds nobody.
    if (error == 0 || error == kConnectionAborted) {
        Post(Event::Accept);
    }
    return error;
}

// Left in the backlog, the client would wait without an answer and never be announced again.
std::uint32_t Socket::TurnClientAway() {
    // Giving up the spare descriptor frees the slot in which the client is accepted, to be closed
    // at once; then the spare is opened again.
    if (spare_ >= 0) {
        close(spare_);
    }
    const int client = accept4(descriptor_, nullptr, nullptr, SOCK_CLOEXEC);
    // Read now, before close, Post or open can change errno.
    const bool nobodyWaited = client < 0 && errno == EAGAIN;
    if (client >= 0) {
        close(client);
        Post(Event::Accept);
    } else if (!nobodyWaited && mailbox_ != nullptr) {  // another thread has taken the spare one
        // No client was taken, so posting at once would spin; the next try comes a second later.
        mailbox_->PostAt(Ticks() + kNextTryMillis, number_, {Event::Accept});
    }
    spare_ = OpenSpare();
    return nobodyWaited ? kWouldBlock : kTooManySockets;
}

std::uint32_t Socket::Send(std::span<const std::string_view> pieces, std::size_t* sent) {
    *sent = 0;
    if (pieces.size() > kMaxPieces) {
        return kSocketInvalidArgument;
    }
    // Until the system says that it is full: only then does it promise to tell when there is room.
    for (;;) {
        iovec rest[kMaxPieces];
        msghdr header{};
        header.msg_iov = rest;
        // Rebuilds what is left after a partial write. With pieces of 5 and 10 bytes and 8 sent,
        // the first is skipped, skip falls to 3, and the second goes from its byte 3 on with 7
        // bytes.
        std::size_t skip = *sent;
        for (const std::string_view piece : pieces) {
            if (piece.size() > skip) {
                rest[header.msg_iovlen++] = {const_cast<char*>(piece.data()) + skip,
                                             piece.size() - skip};
            }
            skip -= std::min(skip, piece.size());
        }
        if (header.msg_iovlen == 0) {
            return 0;
        }
        const ssize_t count = sendmsg(descriptor_, &header, MSG_NOSIGNAL);
        if (count >= 0) {
            *sent += static_cast<std::size_t>(count);
        } else if (errno == EAGAIN) {
            // Lets OnReady post Write when there is room; *sent already holds what did go out.
            state_.blocked = true;
            return kWouldBlock;
        } else if (errno != EINTR) {
            // The reader is woken too, since Receive is what posts Close, once the remaining input
            // is used up.
            const std::uint32_t error = NoteFailure(SocketErrorOf(errno));
            state_.readable = true;
            Post(Event::Read);
            return error;
        }
    }
}

std::uint32_t Socket::Receive(std::span<char> buffer, std::size_t* received) {
    *received = 0;
    ssize_t count = 0;
    do {
        count = recv(descriptor_, buffer.data(), buffer.size(), 0);
    } while (count < 0 && errno == EINTR);
    if (count > 0) {
        *received = static_cast<std::size_t>(count);
        // After a short read, whatever arrives is announced anew.
        state_.readable = *received == buffer.size() || state_.ended || state_.sawUrgent;
        // A full buffer may have left bytes behind: 4096 of 4096 asks for another Read, 1000 does
        // not. After an end no further edge may come, and a receive stops short at the urgent
        // mark, so in these cases a short read proves nothing.
        if (state_.readable) {
            Post(Event::Read);
        }
        return 0;
    }
    state_.readable = false;
    if (count < 0 && errno == EAGAIN) {
        return kWouldBlock;
    }
    const std::uint32_t error = count < 0 ? SocketErrorOf(errno) : 0;
    NoteFailure(error);
    // Close goes out once, however often the caller reads on.
    if (!std::exchange(state_.closePosted, true)) {
        Post(Event::Close, state_.firstError);
    }
    return error;
}

std::size_t Socket::UnreadBytes() const {
    int count = 0;
    return ioctl(descriptor_, FIONREAD, &count) == 0 ? static_cast<std::size_t>(count) : 0;
}

bool Socket::HasPeerClosed() const {
    pollfd look{descriptor_, POLLRDHUP, 0};
    return poll(&look, 1, 0) > 0;
}

std::uint32_t Socket::CheckFailure() {
    int error = 0;
    socklen_t length = sizeof error;
    getsockopt(descriptor_, SOL_SOCKET, SO_ERROR, &error, &length);
    // Reading SO_ERROR clears it in the system, so it is noted here or lost.
    return error == 0 ? Failure() : NoteFailure(SocketErrorOf(error));
}

void Socket::EndOutput() {
    state_.outputEnded = shutdown(descriptor_, SHUT_WR) == 0;
}

std::size_t Socket::UnconfirmedBytes() const {
    int count = 0;
    if (ioctl(descriptor_, SIOCOUTQ, &count) != 0) {
        return 0;
    }
    // After EndOutput, 101 means 100 bytes and the end mark; once that is confirmed, 0 - 1 is
    // raised to 0.
    const int endMark = state_.outputEnded ? 1 : 0;  // it counts like a byte
    return static_cast<std::size_t>(std::max(count - endMark, 0));
}

std::uint32_t Socket::NoteFailure(std::uint32_t error) {
    state_.ended = true;
    // After 10054 a later 10053 changes nothing, and the caller gets 10054 again.
    if (state_.firstError == 0) {
        state_.firstError = error;
    }
    return state_.firstError;
}

void Socket::OnReady(const Readiness& readiness) {
    if (state_.listening) {
        return Post(Event::Accept);
    }
    // While connecting, nothing but room to write or an end settles the matter; other readiness is
    // ignored.
    if (state_.connecting) {
        if (!readiness.writable && !readiness.ended) {
            return;
        }
        FinishConnect();
    }
    state_.ended |= readiness.ended && state_.type == SocketType::Stream;
    state_.sawUrgent |= readiness.urgent;
    // epoll tells of room along with other changes, so Write is posted just if a send was blocked
    // or Watch asked for the first one.
    if (readiness.writable && std::exchange(state_.blocked, false)) {
        Post(Event::Write);
    }
    // An end is announced as a Read too, so that the remaining bytes are fetched before Close.
    if (readiness.readable || readiness.ended) {
        state_.readable = true;
        Post(Event::Read);
    }
}

void Socket::FinishConnect() {
    state_.connecting = false;
    int error = 0;
    socklen_t length = sizeof error;
    getsockopt(descriptor_, SOL_SOCKET, SO_ERROR, &error, &length);
    if (error != 0) {
        NoteFailure(SocketErrorOf(error));
    }
    // These two end a connection that did stand, and its bytes are still to be read.
    const bool stood = error == ECONNRESET || error == EPIPE;
    // After ECONNRESET, Connect reports 0, and the 10054 stays in firstError for the later Close.
    Post(Event::Connect, stood ? 0 : state_.firstError);
}

void Socket::Post(Event event, std::uint32_t error) {
    if (mailbox_ != nullptr) {
        mailbox_->Post(number_, {event, error});
    }
}

std::uint32_t Socket::LocalAddress(Address* address) const {
    NativeAddress native;
    const std::uint32_t error = ResultOf(getsockname(descriptor_, native.Get(), &native.length));
    *address = error == 0 ? FromNative(native.Get()) : Address();
    return error;
}

std::uint32_t Socket::SetOption(int level, int name, int value) {
    return ResultOf(setsockopt(descriptor_, level, name, &value, sizeof value));
}

std::uint32_t Socket::SetDualStack(bool on) {
    // The option means IPv6 alone, hence the reversed value.
    return SetOption(IPPROTO_IPV6, IPV6_V6ONLY, on ? 0 : 1);
}

std::uint32_t Socket::SetNoDelay(bool on) {
    return SetOption(IPPROTO_TCP, TCP_NODELAY, on ? 1 : 0);
}

std::uint32_t Socket::SetOobInline(bool on) {
    return SetOption(SOL_SOCKET, SO_OOBINLINE, on ? 1 : 0);
}

std::uint32_t Socket::SetLinger(bool on, int seconds) {
    const linger value{on ? 1 : 0, seconds};
    return ResultOf(setsockopt(descriptor_, SOL_SOCKET, SO_LINGER, &value, sizeof value));
}

std::uint32_t Socket::SetKeepAlive(bool on) {
    return SetOption(SOL_SOCKET, SO_KEEPALIVE, on ? 1 : 0);
}

std::uint32_t Socket::SetKeepAliveTime(int millis) {
    return SetOption(IPPROTO_TCP, TCP_KEEPIDLE, KeepAliveSeconds(millis));
}

std::uint32_t Socket::SetKeepAliveInterval(int millis) {
    return SetOption(IPPROTO_TCP, TCP_KEEPINTVL, KeepAliveSeconds(millis));
}

std::uint32_t Socket::SetKeepAliveProbes(int count) {
    constexpr int kMost = 127;
    // Clamped, since the system refuses counts outside 1 to 127.
    return SetOption(IPPROTO_TCP, TCP_KEEPCNT, std::clamp(count, 1, kMost));
}

std::uint32_t Socket::SetReceiveBuffer(int bytes) {
    // Linux doubles this value to cover its own bookkeeping.
    return SetOption(SOL_SOCKET, SO_RCVBUF, bytes);
}

std::uint32_t Socket::SetSendBuffer(int bytes) {
    return SetOption(SOL_SOCKET, SO_SNDBUF, bytes);
}

}  // namespace platform
