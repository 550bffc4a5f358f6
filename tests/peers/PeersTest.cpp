/*
 * Tries out Run, Process and Server on small shell, Python and openssl programs, from a single
 * tool with its exit code to servers that lose their port or their test. The last test forks: the
 * child starts a server and ends in a chosen way, while the parent looks for what is left. The two
 * share no memory after the fork, so the child reports through files in a folder of notes.
 */
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <sstream>

#include <gtest/gtest-spi.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "Texts.h"
#include "peers/Server.h"

namespace {

using peers::Server;
using peers::Transport;

// Leaves its own number and that of a helper, which has left its session and lost its parent.
const peers::ServerSetup kTlsServer = {
    .arguments = {"@FOLDER@/start"},
    .files = {{"start", R"(#!/bin/sh
        (setsid sleep 1000 & echo $! $$ >processes)
        exec openssl s_server -www -accept 127.0.0.1:@PORT@ -cert cert -key key)"}},
    .preparation = {{"openssl", "req", "-x509", "-newkey", "ed25519", "-nodes", "-subj", "/CN=peer",
                     "-keyout", "key", "-out", "cert"}},
    .readyText = "ACCEPT",
};

TEST(PeersTest, RunGivesExitCodeOutputAndErrors) {
    const std::string input(1 << 20, '\0');  // more than a pipe holds
    // Input and output both pass through memory files, so cat can write its 1048576 bytes although
    // Run reads none of them before the end.
    const peers::Result result = peers::Run(
        {.arguments = {"sh", "-c", "cat; echo $WORD >&2; exit 3"}, .environment = {"WORD=a b"}},
        input);
    EXPECT_EQ(result.exitCode, 3);
    EXPECT_TRUE(result.output == input);
    EXPECT_EQ(result.errors, "a b\n");
}

TEST(PeersTest, AMissingOrEndlessProgramFailsTheTest) {
    EXPECT_NONFATAL_FAILURE(peers::Run({{"no-such-tool"}}), "no-such-tool is missing");
    // Even with no time to spare the condition is asked once, so this sees a running program and
    // then stops it.
    EXPECT_NONFATAL_FAILURE(peers::Run({{"sleep", "1000"}}, "", 0), "did not end in time");
    Server server;
    EXPECT_NONFATAL_FAILURE(EXPECT_FALSE(server.Start({{"no-such-server"}})), "is missing");
    EXPECT_FALSE(server.Start({{"sh", "-c", "echo bad line >&2; exit 1"}}));
    EXPECT_EQ(server.Log(), "bad line\n");
}

TEST(PeersTest, AProcessTakesInputWhileItRuns) {
    peers::Process process(peers::Command{{"cat"}});
    process.Type("one\n");
    EXPECT_TRUE(process.WaitForOutput("one\n"));
    process.CloseInput();
    // cat ends when its input is closed, so this returns then instead of using up the 120 seconds.
    EXPECT_FALSE(process.WaitForOutput("two"));
    EXPECT_EQ(process.Wait(), 0);
}

TEST(PeersTest, AServerAnswersOnceItIsStarted) {
    Server server;
    ASSERT_TRUE(server.Start(kTlsServer));
    const std::vector<std::string> client = {"openssl", "s_client", "-quiet", "127.0.0.1:@PORT@"};
    EXPECT_TRUE(Contains(server.Run(client, "GET / HTTP/1.0\r\n\r\n").output, "200 ok"));
    server.Stop();
    EXPECT_NE(server.Run(client).exitCode, 0);
}

TEST(PeersTest, AServerWhosePortWasTakenGetsOthers) {
    Server server;
    // The first run leaves "tried" and fails; the second must find that file, so it needs the same
    // folder. It prints before it opens the TCP port, so a server that listens has already logged
    // its line.
    ASSERT_TRUE(server.Start({
        .arguments = {"python3", "server.py"},
        .files = {{"server.py", R"(
import os, signal, socket
if not os.path.exists('tried'):
    open('tried', 'w').close()
    raise OSError('Address already in use')
udp = socket.socket(type=socket.SOCK_DGRAM)
udp.bind(('127.0.0.1', @PORT2@))
print(os.getuid(), @UID@)
tcp = socket.create_server(('127.0.0.1', @PORT@))
signal.pause()
)"}},
        .ports = {Transport::Tcp, Transport::Udp},
        .ordinaryUser = true,
    }));
    // Full equality also shows that the first run's error is no longer in the log.
    EXPECT_EQ(server.Log(), server.Expand("@UID@ @UID@\n"));
    EXPECT_NE(server.Expand("@UID@"), "0");
}

// Runs in a process of its own, which it ends in the given way.
void StartServerAndEnd(const TempFolder& notes, void (*end)()) {
    // A group of its own keeps kill(0, SIGKILL) from hitting the parent as well.
    setpgid(0, 0);
    dup2(STDERR_FILENO, STDOUT_FILENO);
    {
        Server server;
        if (server.Start(kTlsServer)) {
            // Written before the end, since two of the three ways never return. The inner block
            // lets the server's destructor run in the one that does.
            notes.Put("left", server.Folder().Content("processes") + server.Folder().Path());
            end();
        }
    }
    // Skips the exit handlers and the destructors of objects copied by the fork, such as the
    // parent's notes.
    _exit(1);
}

TEST(PeersTest, NothingIsLeftOfAServerHoweverTheTestEnds) {
    void (*const ends[])() = {
        [] { ADD_FAILURE(); },
        [] { std::abort(); },
        [] { kill(0, SIGKILL); },
    };
    for (const auto end : ends) {
        const TempFolder notes;
        const std::string errors = notes.At("errors");
        const pid_t test = fork();
        if (test == 0) {
            ASSERT_NE(std::freopen(errors.c_str(), "w", stderr), nullptr);
            StartServerAndEnd(notes, end);
        }
        ASSERT_EQ(waitpid(test, nullptr, 0), test);
        // The log comes last.
        ASSERT_TRUE(peers::WaitUntil([&] { return Contains(notes.Content("errors"), "ACCEPT"); }));

        pid_t helper = 0;
        pid_t openssl = 0;
        std::string folder;
        std::istringstream left(notes.Content("left"));
        // With "71 70" and then "/tmp/x" the helper is 71 and openssl 70, for exec keeps the
        // shell's number. std::ws skips the line break before the path is read.
        ASSERT_TRUE(std::getline(left >> helper >> openssl >> std::ws, folder));
        // Signal 0 only asks whether the process exists. A zombie still would, so both must have
        // been reaped too.
        EXPECT_NE(kill(helper, 0), 0);
        EXPECT_NE(kill(openssl, 0), 0);
        EXPECT_FALSE(std::filesystem::exists(folder));
    }
}

}  // namespace
