// MLLPServer and MLLPClient through the shared library, beside python3-hl7 in the same run.
// The sides take turns, and each figure is the best of its rounds.
#include <sys/epoll.h>
#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <stdexcept>
#include <vector>

#include "bench/NetBenchHosts.h"
#include "net/RawSocket.h"
#include "peers/Server.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr int kRounds = 5;
const std::string kMessage(1024, 'm');

// Follows the same rule as Serve, so that both servers do the same work: a block of up to 4096
// bytes goes back as it came, a longer one is answered with "ok". The limit of 1 << 29 bytes
// leaves room for the frame of 256 MiB, which the reader has to hold whole.
constexpr char kPythonServer[] = R"(
import asyncio, sys
from hl7.mllp import start_hl7_server

async def serve(reader, writer):
    try:
        while True:
            block = await reader.readblock()
            writer.writeblock(block if len(block) <= 4096 else b"ok")
            await writer.drain()
    except (asyncio.IncompleteReadError, ConnectionError):
        writer.close()

async def main():
    server = await start_hl7_server(serve, "127.0.0.1", int(sys.argv[1]), limit=1 << 29)
    await server.serve_forever()

asyncio.run(main())
)";

constexpr char kPythonClient[] = R"(
import sys, time
from hl7.client import MLLPClient

count, message = int(sys.argv[2]), b"m" * 1024
with MLLPClient("127.0.0.1", int(sys.argv[1])) as client:
    start = time.perf_counter()
    for _ in range(count):
        client.send_message(message)
    print(count / (time.perf_counter() - start))
)";

double SecondsSince(Clock::time_point start) {
    return std::chrono::duration<double>(Clock::now() - start).count();
}

// The exception ends the whole run: main catches it, prints the text and returns 1.
void Require(bool condition, const char* what) {
    if (!condition) {
        throw std::runtime_error(what);
    }
}

// Adds three bytes to the content, one before and two after it, so a message of 1024 bytes makes a
// frame of 1027. Exchange counts on this when it takes a reply apart.
std::string Frame(const std::string& content) {
    return "\x0B" + content + "\x1C\r";
}

// Uses a connection of its own for one frame, and takes the reply from a single recv, so it suits
// only short answers. For "ok" 5 bytes arrive, and 5 - 3 = 2 of them are returned, from the second
// on.
std::string Exchange(int port, const std::string& frame) {
    RawSocket client = RawSocket::To(port);
    Require(send(client.Descriptor(), frame.data(), frame.size(), 0) == std::ssize(frame), "send");
    char reply[64];
    const ssize_t count = recv(client.Descriptor(), reply, sizeof reply, 0);
    // This also catches a closed connection (0), an error (-1) and a frame without content (3),
    // for which the subtraction below would give nothing useful.
    Require(count > 3, "no reply");
    return {reply + 1, static_cast<std::size_t>(count - 3)};
}

// Replies a second, with one message under way on each of 100 connections.
double MeasureBusy(int port) {
    const std::string frame = Frame(kMessage);
    const RawSocket epoll(epoll_create1(0));
    std::vector<RawSocket> clients;
    // Bytes of the current reply that each connection has so far. The servers send a message of
    // this size back unchanged, so a reply is complete at the length of the frame, 1027 bytes.
    std::vector<std::size_t> received(100);
    for (std::size_t i = 0; i < received.size(); ++i) {
        clients.push_back(RawSocket::To(port));
        // The event carries the index, which finds both the socket and its count in received.
        epoll_event event{EPOLLIN, {.u64 = i}};
        epoll_ctl(epoll.Descriptor(), EPOLL_CTL_ADD, clients[i].Descriptor(), &event);
        clients[i].Write(frame);
    }
    double replies = 0;
    const auto start = Clock::now();
    while (SecondsSince(start) < 1) {
        epoll_event events[100];
        // The wait ends after 100 ms even without a reply, so that the loop looks at the clock
        // again. A result of 0 or -1 skips the body.
        for (int i = epoll_wait(epoll.Descriptor(), events, 100, 100); i-- > 0;) {
            const std::size_t which = events[i].data.u64;
            char buffer[2048];
            const ssize_t count = recv(clients[which].Descriptor(), buffer, sizeof buffer, 0);
            Require(count > 0, "the server has closed");
            // A reply may come in pieces, such as 1000 and 27 bytes. The sum can't pass the
            // frame's length, because the next message is written only after the whole reply to
            // the last one.
            if ((received[which] += static_cast<std::size_t>(count)) == frame.size()) {
                received[which] = 0;
                ++replies;
                clients[which].Write(frame);
            }
        }
    }
    // Divides by the time that has really passed, as the last wait may end after the full second.
    return replies / SecondsSince(start);
}

void Compare(const char* what, const char* goal, const std::function<double()>& ours,
             const std::function<double()>& theirs) {
    // Both are rates, where more is better, so they start at 0 and keep the maximum. The goal is
    // only printed beside the ratio; missing it does not fail the run.
    double best[2] = {};
    for (int round = 0; round < kRounds; ++round) {
        best[0] = std::max(best[0], ours());
        best[1] = std::max(best[1], theirs());
    }
    std::printf("%-46s %9.0f against %9.0f: %5.2f (goal %s)\n", what, best[0], best[1],
                best[0] / best[1], goal);
}

// Both columns are our own server here. The crowded one is a second process, so its idle
// connections don't weigh on the plain one. With the 100 of MeasureBusy it holds 10,000, within
// the 20,000 that Serve allows.
void CompareBesideIdle(const std::string& self, int plainPort) {
    peers::Server crowded;
    Require(crowded.Start({.arguments = {self, "serve", "@PORT@"}}), "our second server");
    std::vector<RawSocket> idle;
    for (int i = 0; i < 9900; ++i) {
        idle.push_back(RawSocket::To(crowded.Port()));
        idle.back().Write(Frame(kMessage));  // each has been at work once
    }
    Compare(
        "beside 9,900 idle ones, against none", "0.8", [&] { return MeasureBusy(crowded.Port()); },
        [&] { return MeasureBusy(plainPort); });
    // Asked for after the rounds, so that the peak covers them as well as the idle connections.
    std::printf("  its memory: %.1f MB (goal 64)\n",
                std::stod(Exchange(crowded.Port(), Frame("peak"))));
    for (RawSocket& client : idle) {
        client.Reset();  // leaves no port waiting
    }
}

void MeasureFile(const std::string& self) {
    constexpr std::uintmax_t kSize = 1 << 30;
    peers::Server server;
    const std::string input = server.Folder().Put("in", "");
    // Grows the empty file to 1 GiB without the bytes passing through this process.
    std::filesystem::resize_file(input, kSize);
    Require(server.Start({.arguments = {self, "serve", "@PORT@", "@FOLDER@/out"}}), "file server");
    const auto start = Clock::now();
    const peers::Result client = server.Run({self, "send", "@PORT@", input});
    const double seconds = SecondsSince(start);
    Require(client.exitCode == 0 && std::filesystem::file_size(server.Folder().At("out")) == kSize,
            "the file has not arrived");
    const std::string log = server.Program().Output();
    // The client prints just its number. The server's line is "peak " and a number, so 5
    // characters are skipped, and stod stops at the end of the line.
    std::printf("a file of 1 GiB: %.1f s; client %.1f MB, server %.1f MB (goal 16 each)\n", seconds,
                std::stod(client.output), std::stod(log.substr(log.find("peak ") + 5)));
}

void Measure(const std::string& self) {
    peers::Server ours;
    peers::Server python;
    Require(ours.Start({.arguments = {self, "serve", "@PORT@"}}), "our server");
    Require(python.Start({.arguments = {"python3", "server.py", "@PORT@"},
                          .files = {{"server.py", kPythonServer}, {"client.py", kPythonClient}}}),
            "the Python server");
    Compare(
        "server, 100 busy connections, replies/s", "1.5", [&] { return MeasureBusy(ours.Port()); },
        [&] { return MeasureBusy(python.Port()); });
    CompareBesideIdle(self, ours.Port());

    constexpr int kCount = 10000;
    Compare(
        "client, round trips/s", "0.9",
        [&] { return MeasureClient(ours.Port(), kMessage, kCount); },
        [&] {
            // Runs in the folder of the Python server, where client.py lies, but talks to our
            // server, as the other side does. Only the clients differ.
            return std::stod(python
                                 .Run({"python3", "client.py", std::to_string(ours.Port()),
                                       std::to_string(kCount)})
                                 .output);
        });

    // Built once, outside the timing, which covers connecting, sending and waiting for the "ok".
    const std::string large = Frame(std::string(256 << 20, 'x'));
    const auto megabytesPerSecond = [&](int port) {
        const auto start = Clock::now();
        Require(Exchange(port, large) == "ok", "the large frame has not arrived");
        return 256 / SecondsSince(start);
    };
    Compare(
        "server, a frame of 256 MiB, MiB/s", "3", [&] { return megabytesPerSecond(ours.Port()); },
        [&] { return megabytesPerSecond(python.Port()); });
    MeasureFile(self);
}

}  // namespace

int main(int count, char** arguments) {
    rlimit descriptors{};
    getrlimit(RLIMIT_NOFILE, &descriptors);
    // Nearly 10,000 sockets are open at once in this process and in the crowded server, more than
    // the usual soft limit allows. It is raised before the roles part, so the hosts get it too.
    descriptors.rlim_cur = descriptors.rlim_max;
    setrlimit(RLIMIT_NOFILE, &descriptors);
    // Measure starts this same program again in these roles: "serve" with a port and perhaps a
    // file, or "send" with a port and a file.
    if (count >= 3) {
        const std::string file = count > 3 ? arguments[3] : "";
        const int port = std::stoi(arguments[2]);
        return std::string_view(arguments[1]) == "serve" ? Serve(port, file) : SendFile(port, file);
    }
    try {
        Measure(std::filesystem::read_symlink("/proc/self/exe"));
    } catch (const std::exception& failure) {
        std::fprintf(stderr, "failed: %s\n", failure.what());
        return 1;
    }
    return 0;
}
