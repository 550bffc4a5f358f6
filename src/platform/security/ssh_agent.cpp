/*
 * Talks to the agent over a non-blocking Unix socket, in messages that each follow their length as
 * four bytes in network order. Connect must succeed before Ask, which sends the request and reads
 * the answer through Send and Receive. Those two call WaitFor when the socket is not ready, and
 * one absolute deadline covers the whole exchange.
 */
#include "platform/security/ssh_agent.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "platform/system.h"

namespace platform {

bool SshAgent::Connect() {
    socket_.reset();
    const char* path = secure_getenv("SSH_AUTH_SOCK");
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    // Equal length is refused too, because strcpy below also writes the closing zero.
    if (path == nullptr || *path == '\0' || std::strlen(path) >= sizeof address.sun_path) {
        return false;
    }
    std::strcpy(address.sun_path, path);
    socket_.emplace(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (connect(socket_->Get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
        socket_.reset();
    }
    return socket_.has_value();
}

// After a call that has failed: whether it is worth another try.
bool SshAgent::WaitFor(short events, std::uint64_t deadline) const {
    // Reads the errno of the caller's failed send or recv, so nothing that changes it may come
    // between. A poll that times out still returns true: with 90 s left it waits 60 s, then 30 s,
    // and the next failed call finds the deadline passed.
    const std::uint64_t now = Ticks();
    if ((errno != EAGAIN && errno != EINTR) || now >= deadline) {
        return false;
    }
    pollfd entry{socket_->Get(), events, 0};
    const auto millis = static_cast<int>(std::min<std::uint64_t>(deadline - now, 60000));
    return poll(&entry, 1, millis) >= 0 || errno == EINTR;
}

bool SshAgent::Send(std::string_view bytes, std::uint64_t deadline) const {
    while (!bytes.empty()) {
        // MSG_NOSIGNAL turns a closed connection into an error here instead of a SIGPIPE that
        // could end the process.
        const ssize_t count = send(socket_->Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (count >= 0) {
            bytes.remove_prefix(static_cast<std::size_t>(count));
        } else if (!WaitFor(POLLOUT, deadline)) {
            return false;
        }
    }
    return true;
}

bool SshAgent::Receive(std::size_t count, std::uint64_t deadline, std::string* bytes) const {
    bytes->resize(count);
    for (std::size_t done = 0; done < count;) {
        const ssize_t got = recv(socket_->Get(), bytes->data() + done, count - done, 0);
        if (got > 0) {
            done += static_cast<std::size_t>(got);
        } else if (got == 0 || !WaitFor(POLLIN, deadline)) {
            return false;
        }
    }
    return true;
}

bool SshAgent::Ask(std::string_view request, std::uint64_t deadline, std::string* answer) {
    constexpr std::uint32_t kLongestAnswer = 256 * 1024;
    std::uint32_t length = htonl(static_cast<std::uint32_t>(request.size()));
    if (socket_ && Send({reinterpret_cast<char*>(&length), sizeof length}, deadline) &&
        Send(request, deadline) && Receive(sizeof length, deadline, answer)) {
        std::memcpy(&length, answer->data(), sizeof length);
        // Checked before Receive resizes the string, so a wrong length cannot demand up to 4 GiB.
        if (ntohl(length) <= kLongestAnswer && Receive(ntohl(length), deadline, answer)) {
            return true;
        }
    }
    // Bytes of a late answer would otherwise be read as the start of the next one.
    socket_.reset();
    answer->clear();
    return false;
}

}  // namespace platform
