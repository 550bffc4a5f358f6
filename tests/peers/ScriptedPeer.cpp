/*
 * Plays a server by handing connections and datagrams to the callbacks of a script. One thread
 * polls the two sockets and an eventfd, through which the destructor tells it to stop. Callbacks
 * run on that thread one at a time, so one that waits for its client holds up the others and the
 * destructor too. Receiving ends after kPatienceSeconds, which keeps a silent client from blocking
 * the test for good.
 */
#include "peers/ScriptedPeer.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

#include "peers/Process.h"

namespace peers {
namespace {

// The length field of UDP has 16 bits, so no datagram is cut off.
constexpr std::size_t kLargestDatagram = 65536;

// It adds no members, so its size is that of sockaddr_in and system calls can fill it. Port 0 lets
// the system choose when binding.
struct Loopback : sockaddr_in {
    explicit Loopback(int port)
        : sockaddr_in{
              AF_INET, htons(static_cast<std::uint16_t>(port)), {htonl(INADDR_LOOPBACK)}, {}} {}
    sockaddr* Pointer() { return reinterpret_cast<sockaddr*>(this); }
};

// Connections inherit the time-out of their listener.
int OpenSocket(int type, int port) {
    const int descriptor = socket(AF_INET, type | SOCK_CLOEXEC, 0), on = 1;
    const timeval patience{kPatienceSeconds, 0};
    setsockopt(descriptor, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    if (type == SOCK_STREAM) {
        // Lets TCP bind while old connections of the port linger. For UDP it could let two sockets
        // share the port, and hide a clash.
        setsockopt(descriptor, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    }
    EXPECT_EQ(bind(descriptor, Loopback(port).Pointer(), sizeof(Loopback)), 0);
    return descriptor;
}

void SendDatagram(int descriptor, int port, std::string_view bytes) {
    sendto(descriptor, bytes.data(), bytes.size(), 0, Loopback(port).Pointer(), sizeof(Loopback));
}

ScriptedPeer::Datagram ReceiveDatagram(int descriptor) {
    std::string bytes(kLargestDatagram, '\0');
    Loopback source(0);
    socklen_t size = sizeof source;
    const ssize_t count =
        recvfrom(descriptor, bytes.data(), bytes.size(), 0, source.Pointer(), &size);
    // When receiving fails, count is -1: the bytes are then empty and the source port is 0.
    return {descriptor, ntohs(source.sin_port), bytes.substr(0, std::max<ssize_t>(count, 0))};
}

}  // namespace

std::string ScriptedPeer::Connection::Read(std::size_t count) const {
    std::string bytes(count, '\0');
    // MSG_WAITALL collects the full count unless the client closes or time runs out: Read(10)
    // gives 4 bytes if only 4 came. A failure gives none.
    bytes.resize(std::max<ssize_t>(recv(descriptor, bytes.data(), count, MSG_WAITALL), 0));
    return bytes;
}

std::string ScriptedPeer::Connection::ReadThrough(std::string_view end) const {
    std::string bytes, next;
    // Going byte by byte leaves whatever follows the end unread for the next call.
    while (!bytes.ends_with(end) && !(next = Read(1)).empty()) {
        bytes += next;
    }
    return bytes;
}

void ScriptedPeer::Connection::Send(std::string_view bytes) const {
    // Without the flag, a client that has already closed could end the whole test program by
    // SIGPIPE.
    send(descriptor, bytes.data(), bytes.size(), MSG_NOSIGNAL);
}

void ScriptedPeer::Datagram::Answer(std::string_view answer) const {
    SendDatagram(descriptor, sourcePort, answer);
}

void ScriptedPeer::Datagram::AnswerFromAnotherPort(std::string_view answer) const {
    const platform::Descriptor other(OpenSocket(SOCK_DGRAM, 0));
    SendDatagram(other.Get(), sourcePort, answer);
}

void ScriptedPeer::Datagram::AnswerFromAnotherAddress(std::string_view answer) const {
    Loopback address(0);
    socklen_t size = sizeof address;
    getsockname(descriptor, address.Pointer(), &size);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK + 1);
    const platform::Descriptor other(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    EXPECT_EQ(bind(other.Get(), address.Pointer(), size), 0);
    SendDatagram(other.Get(), sourcePort, answer);
}

// The fresh socket gets the server's answer, which therefore cannot mix with the clients'
// datagrams. Without an answer in time the result is empty.
std::string ScriptedPeer::Datagram::Forward(int port) const {
    const platform::Descriptor other(OpenSocket(SOCK_DGRAM, 0));
    SendDatagram(other.Get(), port, bytes);
    return ReceiveDatagram(other.Get()).bytes;
}

// The order of the members matters: port_ must exist before the sockets are bound to it, and the
// thread starts when all else is ready.
ScriptedPeer::ScriptedPeer(Script script)
    : script_(std::move(script)),
      tcp_(OpenSocket(SOCK_STREAM, Port())),
      udp_(OpenSocket(SOCK_DGRAM, Port())),
      stop_(eventfd(0, EFD_CLOEXEC)) {
    // Without onConnection the port is bound but does not listen, so TCP clients are refused.
    EXPECT_EQ(script_.onConnection ? listen(tcp_.Get(), 8) : 0, 0);
    thread_ = std::thread([this] { Serve(); });
}

ScriptedPeer::~ScriptedPeer() {
    eventfd_write(stop_.Get(), 1);
    thread_.join();
}

void ScriptedPeer::Serve() const {
    // poll skips negative descriptors and reports nothing for them, so a callback that is not set
    // is never called.
    pollfd watched[] = {{stop_.Get(), POLLIN, 0},
                        {script_.onConnection ? tcp_.Get() : -1, POLLIN, 0},
                        {script_.onDatagram ? udp_.Get() : -1, POLLIN, 0}};
    // The stop signal is looked at between rounds, so what arrived in the same round is still
    // served.
    while (watched[0].revents == 0) {
        if (poll(watched, std::size(watched), -1) <= 0) {
            continue;
        }
        if (watched[1].revents != 0) {
            const platform::Descriptor accepted(
                accept4(tcp_.Get(), nullptr, nullptr, SOCK_CLOEXEC));
            Connection connection{accepted.Get()};
            script_.onConnection(connection);
        }
        if (watched[2].revents != 0) {
            script_.onDatagram(ReceiveDatagram(udp_.Get()));
        }
    }
}

}  // namespace peers
