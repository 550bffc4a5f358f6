// Uploads and downloads beside OpenSSH's sftp, against one sshd: on loopback, and through a relay
// that adds 40 ms to each round trip. Logons are not counted; each figure is the best of several
// runs.
//
// usage: sftp_bench [megabytes, 512] [pattern for the rows, such as 'tuned.*upload']
#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <deque>
#include <regex>
#include <thread>

#include "bench/Measuring.h"
#include "components/sftp/SftpHost.h"
#include "peers/ScriptedPeer.h"

namespace {

using Clock = std::chrono::steady_clock;

// One direction of the relay: it reads without pause, and writes each block 20 ms later.
void Delay(int from, int to) {
    std::mutex mutex;
    std::condition_variable arrived;
    std::deque<std::pair<Clock::time_point, std::string>> blocks;
    std::thread reader([&] {
        std::string buffer(1 << 18, '\0');
        // The count starts at 1 only to enter the loop. The end of the stream and an error both
        // become 0, and leave one empty block as the mark for the writer. The notification comes
        // after the body, when the lock has been released.
        for (ssize_t count = 1; count > 0; arrived.notify_one()) {
            count = std::max<ssize_t>(read(from, buffer.data(), buffer.size()), 0);
            std::string block = buffer.substr(0, static_cast<std::size_t>(count));
            const std::lock_guard lock(mutex);
            // The time is fixed on arrival, so blocks that come close together also leave close
            // together. With 20 ms in each direction, a round trip gains 40 ms.
            blocks.emplace_back(Clock::now() + std::chrono::milliseconds(20), std::move(block));
        }
    });
    for (bool hasMore = true; hasMore;) {
        std::unique_lock lock(mutex);
        arrived.wait(lock, [&] { return !blocks.empty(); });
        // Moved out of the queue, so that it can be used without the lock. The reader has to go on
        // during the sleep, or the relay would limit the rate and not just add delay.
        const auto [due, bytes] = std::move(blocks.front());
        blocks.pop_front();
        lock.unlock();
        std::this_thread::sleep_until(due);
        // Without the flag, a peer that has closed would end the whole process with SIGPIPE.
        send(to, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        hasMore = !bytes.empty();
    }
    // Passes on only the end of this direction; the other may still have data to carry. The reader
    // has queued its last block by now, so the join is short, and it must come before the locals
    // go away.
    shutdown(to, SHUT_WR);
    reader.join();
}

void Relay(int client, int port) {
    const platform::Descriptor server(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const sockaddr_in address{
        AF_INET, htons(static_cast<std::uint16_t>(port)), {htonl(INADDR_LOOPBACK)}, {}};
    if (connect(server.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
        std::abort();
    }
    const int on = 1;
    // Otherwise TCP could hold small packets back, and add waits of its own to the 20 ms.
    for (const int descriptor : {client, server.Get()}) {
        setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    }
    // One direction runs in a thread of its own and the other in this one. Both must end before
    // the server's descriptor is closed on return.
    std::thread back(Delay, server.Get(), client);
    Delay(client, server.Get());
    back.join();
}

struct Case {
    const char* name;
    std::string cipher;
    // A tuned case gives our side larger settings and leaves sftp at its own defaults; otherwise
    // sftp is held to smaller ones and we keep our defaults. A distant case goes through the
    // relay.
    bool isTuned, isDistant;
    std::size_t megabytes;
};

double TimeSftp(const Case& c, int port, const TempFolder& folder, const std::string& command) {
    // The batch comes from standard input, where nobody can answer a question, so the options keep
    // sftp from asking about the host key. Cipher, MAC and key exchange are fixed, so that the two
    // programs don't differ by what they would choose.
    std::vector<std::string> arguments{"sftp",
                                       "-b",
                                       "-",
                                       "-S",
                                       peers::PackagesFolder() + "/usr/bin/ssh",
                                       "-c",
                                       c.cipher,
                                       "-oMACs=hmac-sha2-256",
                                       "-oKexAlgorithms=curve25519-sha256",
                                       "-oStrictHostKeyChecking=no",
                                       "-oUserKnownHostsFile=/dev/null",
                                       "-i",
                                       SshKeys().At("user_ed25519"),
                                       "-P",
                                       std::to_string(port)};
    if (!c.isTuned) {
        // Eight requests of 32768 bytes make 256 KiB under way at most.
        arguments.insert(arguments.end(), {"-R", "8", "-B", "32768"});
    }
    arguments.push_back("tester@127.0.0.1");
    // The two marks run after the logon, and print the time.
    const peers::Result result = peers::Run({.arguments = arguments, .folder = folder.Path()},
                                            "@!date +%s.%N\n@" + command + "\n@!date +%s.%N\n");
    // The @ before each command keeps sftp from echoing it, so the output should be just the two
    // times, each on its own line.
    double start = 0, end = 0;
    if (result.exitCode != 0 || std::sscanf(result.output.c_str(), "%lf %lf", &start, &end) != 2) {
        std::fprintf(stderr, "sftp has failed: %s%s\n", result.output.c_str(),
                     result.errors.c_str());
        std::exit(1);
    }
    return end - start;
}

double TimeUs(const Case& c, const peers::Server& server, int port, const TempFolder& folder,
              bool uploads) {
    SftpHost host(server, {"SSHEncryptionAlgorithms=" + c.cipher});
    // Answers every event with 0, without doing any work of its own.
    host.handler = [](int, void**) { return 0; };
    if (c.isTuned) {
        // 128 packets of 131072 bytes are 16 MiB under way, which fits in the window of 64 MiB.
        // Over a round trip of 40 ms that allows about 419 MB/s.
        for (const char* setting :
             {"MaxOutstandingPackets=128", "MaxFileData=131072", "MaxWindowSize=67108864"}) {
            host.Config(setting);
        }
    }
    host.Set(SFTP_PROP(LOCAL_FILE), folder.At(uploads ? "source" : "copy"));
    host.Set(SFTP_PROP(REMOTE_FILE), "remote");
    // Outside the timing, as the first mark of sftp also comes after its logon.
    Require(host.CallWith(SFTP_DO(SSH_LOGON), "127.0.0.1", port) == 0);
    return Seconds([&] { Require(host.Call(uploads ? SFTP_DO(UPLOAD) : SFTP_DO(DOWNLOAD)) == 0); });
}

void WriteNoise(const std::string& path, std::size_t megabytes) {
    // A million bytes, not 1 << 20, so the rates are in decimal megabytes. The same block is
    // repeated through the file.
    const std::string megabyte = Noise(1000000);
    std::ofstream file(path);
    for (std::size_t i = 0; i < megabytes; ++i) {
        file << megabyte;
    }
    // Must come before sync, which can't write out what is still in the stream's buffer.
    file.close();
    sync();  // or the system writes it out during a run
}

void Compare(const Case& c, const peers::Server& server, int port, bool uploads) {
    const TempFolder folder;
    const std::string local = folder.At(uploads ? "source" : "copy");
    const std::string remote = server.Folder().At("remote");
    // The noise goes to the side that is read: the local file for an upload, the remote one for a
    // download.
    WriteNoise(uploads ? local : remote, c.megabytes);
    const std::string& target = uploads ? remote : local;
    // Times, where less is better, so they start higher than any run will take and keep the
    // minimum.
    double ours = 1e9, theirs = 1e9;
    for (int run = 0; run < (c.isDistant ? 1 : 5); ++run) {
        // Removed before each run, so that both programs create the file and neither writes over
        // the other's.
        std::filesystem::remove(target);
        theirs = std::min(
            theirs, TimeSftp(c, port, folder, uploads ? "put source remote" : "get remote copy"));
        std::filesystem::remove(target);
        ours = std::min(ours, TimeUs(c, server, port, folder, uploads));
    }
    // The server's folder serves all the rows, so the file would otherwise stay there during the
    // next one.
    std::filesystem::remove(remote);
    const auto size = static_cast<double>(c.megabytes);
    // The ratio is their time over ours, so above 1 we are the faster: 2 s against 3 s prints
    // 1.50.
    std::printf("%-28s %-8s %7.1f MB/s, sftp %7.1f MB/s: %.2f\n", c.name,
                uploads ? "upload" : "download", size / ours, size / theirs, theirs / ours);
    std::fflush(stdout);
}

}  // namespace

int main(int count, char** arguments) {
    const std::size_t size = count > 1 ? std::stoul(arguments[1]) : 512;
    const std::regex rows(count > 2 ? arguments[2] : "");
    peers::Server server;
    if (!StartOpenSsh(server)) {
        return 1;
    }
    // Each connection to the relay opens one of its own to the server. The handler refers to
    // server, which is declared earlier and so outlives the relay.
    const peers::ScriptedPeer relay(
        {.onConnection = [&](auto& client) { Relay(client.descriptor, server.Port()); }});
    // The distant case with defaults is kept at 32 MB, because 256 KiB for each 40 ms lets sftp
    // reach only about 6.6 MB/s. That takes some 5 s, where 512 MB would take well over a minute.
    const Case cases[] = {
        {"defaults", "aes256-ctr", false, false, size},
        {"tuned", "aes256-ctr", true, false, size},
        {"tuned, AES-GCM", "aes256-gcm@openssh.com", true, false, size},
        {"tuned, ChaCha20", "chacha20-poly1305@openssh.com", true, false, size},
        {"defaults, 40 ms", "aes256-ctr", false, true, 32},
        {"tuned, 40 ms", "aes256-ctr", true, true, size},
    };
    // The peak of this process alone, in which our side runs; sftp is a process of its own.
    const long before = PeakKilobytes();
    for (const Case& c : cases) {
        for (const bool uploads : {true, false}) {
            // The pattern is searched for in the name and direction together, such as "tuned, 40
            // ms upload", so 'tuned.*upload' picks the uploads of the tuned cases.
            if (std::regex_search(c.name + std::string(uploads ? " upload" : " download"), rows)) {
                Compare(c, server, c.isDistant ? relay.Port() : server.Port(), uploads);
            }
        }
        // True for the first case only. A peak never falls, so after later cases the growth could
        // not be told apart from that of the earlier ones.
        if (&c == cases) {
            std::printf("%-28s memory grew by %ld kB\n", c.name, PeakKilobytes() - before);
        }
    }
}
