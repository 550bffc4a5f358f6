/*
 * Picks random ports until one has no socket in the kernel's tables and its name can be claimed.
 * The claim binds a name, not the port, which stays free for the server to bind. It lasts as long
 * as claim_ is open.
 */
#include "peers/Port.h"

#include <cstdio>
#include <fstream>
#include <random>
#include <string>

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>

#include "peers/Process.h"

namespace peers {

namespace {

// Outgoing connections get their ports from 32768 on.
constexpr int kFirstPort = 12000;
constexpr int kLastPort = 32000;
constexpr int kAttempts = 1000;

// States in the system's tables of sockets.
constexpr unsigned kAnyState = 0;
// The client has closed its side, and the server has not yet closed its own.
constexpr unsigned kPeerHasClosed = 0x08;
constexpr unsigned kListening = 0x0A;

bool HasSocket(const std::string& protocol, int port, unsigned wantedState) {
    for (const char* family : {"", "6"}) {
        std::ifstream table("/proc/net/" + protocol + family);
        for (std::string row; std::getline(table, row);) {
            unsigned localPort = 0;
            unsigned state = 0;
            // Ports and states are hexadecimal: "0: 0100007F:2EE0 00000000:0000 0A" gives port
            // 12000, listening. The heading has no number in front, so it never matches.
            if (std::sscanf(row.c_str(), "%*d: %*[0-9A-F]:%x %*s %x", &localPort, &state) == 2 &&
                static_cast<int>(localPort) == port &&
                (wantedState == kAnyState || state == wantedState)) {
                return true;
            }
        }
    }
    return false;
}

// An abstract socket name has one owner on the machine, and is gone with its process.
bool Claim(int socket, int port) {
    sockaddr_un name{};
    name.sun_family = AF_UNIX;
    // The first byte stays zero, which makes the name abstract. The zeros behind the text belong
    // to the name too, so the size must be the same for each claim.
    std::snprintf(name.sun_path + 1, sizeof(name.sun_path) - 1, "quorveledi-test-port-%d", port);
    return bind(socket, reinterpret_cast<const sockaddr*>(&name), sizeof(name)) == 0;
}

}  // namespace

Port::Port() : claim_(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    std::random_device random;
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
        const int port = std::uniform_int_distribution(kFirstPort, kLastPort)(random);
        // The claim comes last: a socket that has got a name cannot take another, while a failed
        // bind leaves it fit for the next attempt.
        if (!HasSocket("tcp", port, kAnyState) && !HasSocket("udp", port, kAnyState) &&
            Claim(claim_.Get(), port)) {
            number_ = port;
            return;
        }
    }
    ADD_FAILURE() << "No port is free.";
}

bool Port::IsServed(Transport transport) const {
    // UDP knows no listening, so there a socket in whatever state will do. TcpAndUdp needs both
    // halves.
    return (transport == Transport::Udp || HasSocket("tcp", number_, kListening)) &&
           (transport == Transport::Tcp || HasSocket("udp", number_, kAnyState));
}

void AwaitEndOfClosedClients(int port) {
    EXPECT_TRUE(WaitUntil([&] { return !HasSocket("tcp", port, kPeerHasClosed); }));
}

}  // namespace peers
