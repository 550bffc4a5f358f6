// The server against scripted clients that misbehave, while a good one goes on being served.
#include <fcntl.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "TempFolder.h"
#include "components/internet/MllpHosts.h"

namespace {

// With room for two connections, the good client holds number 1 and the next one to join gets
// kOther. TearDown runs after the body of a test, even one that an ASSERT has cut short, and
// checks that the good client is still answered.
class MllpServerTest : public testing::Test {
protected:
    MllpServerTest() {
        server.Config("MaxConnections=2");
        server.Listen();
        good = server.Join();
    }
    void TearDown() override { ExpectServed(); }

    void ExpectServed() {
        // Old answers are dropped first, or an earlier ack would satisfy the wait at once. The
        // wait also runs the server's loop, so other clients make progress meanwhile, and "good"
        // joins server.messages.
        good.Received().clear();
        good.Write(Frame("good"));
        EXPECT_TRUE(server.Until([&] { return good.Received().ends_with(kAck); }));
    }

    static constexpr int kOther = 2;
    MllpServerHost server;
    RawSocket good;
};

TEST_F(MllpServerTest, KnowsItsConnectionsAndNoOthers) {
    EXPECT_EQ(server.Text(QUORVELEDI_MLLPSERVER_CONNECTION_ID, 1), "1");
    EXPECT_EQ(server.Text(QUORVELEDI_MLLPSERVER_REMOTE_HOST, 1), "127.0.0.1");
    EXPECT_EQ(server.Text(QUORVELEDI_MLLPSERVER_LOCAL_ADDRESS, 1), "127.0.0.1");
    EXPECT_EQ(server.Number(QUORVELEDI_MLLPSERVER_REMOTE_PORT, 1), good.Port());
    // The default is taken over when a connection is made: connection 1 already exists and keeps
    // 0, while the second starts with 30.
    server.SetNumber(QUORVELEDI_MLLPSERVER_DEFAULT_TIMEOUT, 30);
    const RawSocket second = server.Join();
    EXPECT_EQ(server.Number(QUORVELEDI_MLLPSERVER_TIMEOUT, 1), 0);
    EXPECT_EQ(server.Number(QUORVELEDI_MLLPSERVER_TIMEOUT, 2), 30);
    // The ids lie below, just above and far above the valid range of 1 to 2. Reading yields an
    // empty text, setting and checking have codes of their own, and the methods return 126.
    for (const int id : {-1, 0, 3, 100000}) {
        EXPECT_EQ(server.Text(QUORVELEDI_MLLPSERVER_REMOTE_HOST, id), "");
        EXPECT_EQ(server.Set(QUORVELEDI_MLLPSERVER_OUTPUT_FILE, "x", id), 432);
        EXPECT_EQ(server.CheckIndex(QUORVELEDI_MLLPSERVER_CONNECTED, id), 280);
        EXPECT_EQ(server.Disconnect(id), 126);
        EXPECT_EQ(server.CallWith(QUORVELEDI_MLLPSERVER_DO_INTERRUPT, id), 126);
        EXPECT_EQ(server.Send(id, "x"), 126);
        EXPECT_EQ(server.LastError(), "Invalid connection Id.");
    }
    // On an idle connection it must not stop the reading.
    EXPECT_EQ(server.CallWith(QUORVELEDI_MLLPSERVER_DO_INTERRUPT, 1), 0);
}

// A connection counted seconds all the same, and waited a thousand times as long.
TEST_F(MllpServerTest, TheUnitOfTheTimeoutIsThatOfItsConnections) {
    server.Config("TimeoutInMilliseconds=True");
    server.SetNumber(QUORVELEDI_MLLPSERVER_DEFAULT_TIMEOUT, 200);
    const RawSocket silent = server.Join();
    const auto start = std::chrono::steady_clock::now();
    // The silent client sends no ack, so Send ends by its timeout with -1. Counted in seconds, 200
    // would exceed the limit of 100 seconds below; counted in milliseconds it is far under it.
    EXPECT_EQ(server.Send(kOther, "never answered"), -1);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(100));
}

TEST_F(MllpServerTest, AFrameMayBeCutAtEveryByte) {
    RawSocket other = server.Join();
    const std::string frame = Frame("MSH|cut");
    // The frame has 7 bytes of content and 3 of framing, so the cut moves from 1 to 9. That covers
    // a cut right after the start byte and one between the two end bytes.
    for (std::size_t cut = 1; cut < frame.size(); ++cut) {
        other.Write(frame.substr(0, cut));
        // Serving the good client in between makes the loop run while the frame is incomplete.
        // Without it both parts could arrive in one read.
        ExpectServed();
        other.Write(frame.substr(cut));
        // Answers add up over the rounds, one ack for each frame: after the third cut there must
        // be exactly three.
        ASSERT_TRUE(server.Until([&] { return other.Received().size() == cut * kAck.size(); }));
        EXPECT_EQ(server.messages.back(), "MSH|cut");
    }
    EXPECT_EQ(server.errors, Lines{});
}

TEST_F(MllpServerTest, JunkIsReportedAndAMissingEolIsRefused) {
    RawSocket other = server.Join();
    // Three bytes stand before the start byte, and "GET" is 47 45 54 in hexadecimal. The end byte
    // 0x1C is followed by a question mark where a carriage return belongs, so the message is
    // refused with a nak.
    other.Write("GET\x0Bmessage\x1C?");
    ASSERT_TRUE(server.Until([&] { return server.errors.size() == 3; }));
    EXPECT_TRUE(server.errors[0].ends_with("(HexEncoded Data: 474554)."));
    EXPECT_TRUE(server.errors[1].starts_with("671 An EOL character was not received"));
    EXPECT_TRUE(server.Until([&] { return other.Received() == kNak; }));
}

// An answer that names no message is a message like any other.
TEST_F(MllpServerTest, ARefusalWithoutAnIdIsAcknowledged) {
    RawSocket other = server.Join();
    // The first message carries an MSA segment with the code AR and an empty id, the second has no
    // MSA at all. Each must bring exactly one ack, hence the clearing before each frame.
    const Lines messages = {"MSH|^~\\&|||||||ACK|1|P|2.5\rMSA|AR|", "MSH|^~\\&|||||||ADT|2|P|2.5"};
    for (const std::string& message : messages) {
        other.Received().clear();
        other.Write(Frame(message));
        EXPECT_TRUE(server.Until([&] { return other.Received() == kAck; })) << message;
    }
}

TEST_F(MllpServerTest, AResetInMidFrameCutsTheFile) {
    const TempFolder folder;
    RawSocket other = server.Join();
    server.Set(QUORVELEDI_MLLPSERVER_OUTPUT_FILE, folder.At("out"), kOther);
    // The frame has a start byte but no end. After the reset the part that came stays in the file,
    // one error and one disconnection are reported, and no message is.
    other.Write("\x0Bhalf");
    other.Reset();
    ASSERT_TRUE(server.Until([&] { return server.Count() == 1; }));
    EXPECT_EQ(server.errors,
              Lines{"672 A network interruption forced the closure of the file stream."});
    EXPECT_EQ(server.disconnections, Lines{"10054 [10054] Connection reset by peer"});
    EXPECT_EQ(folder.Content("out"), "half");
    EXPECT_EQ(server.messages, Lines{});
}

TEST_F(MllpServerTest, MessagesOfTwoClientsStayWholeInOneFile) {
    // The short length and the one of three million bytes must behave alike, whatever amount of an
    // unfinished message has to be kept back.
    for (const std::size_t length : {std::size_t{20}, std::size_t{3'000'000}}) {
        const TempFolder folder;
        RawSocket other = server.Join();
        for (const int id : {1, kOther}) {
            server.Set(QUORVELEDI_MLLPSERVER_OUTPUT_FILE, folder.At("out"), id);
        }
        good.Received().clear();
        int transfers = 0;
        server.on[QUORVELEDI_MLLPSERVER_ON_TRANSFER] = [&](void**) { ++transfers; };
        good.Write("\x0B" + std::string(length / 2, 'a'));
        // The first half of the good client's message must have reached the server before the
        // other client writes, or the two would not overlap.
        ASSERT_TRUE(server.Until([&] { return transfers > 0; }));
        other.Write(Frame(std::string(length, 'b')) + "\x0B" + "cut");
        ASSERT_TRUE(server.Until([&] { return other.Received() == kAck; }));
        // The file holds only the finished message. The half from the good client is not in it
        // yet, although it came first.
        EXPECT_EQ(folder.Content("out"), std::string(length, 'b'));
        good.Write(std::string(length / 2, 'a') + "\x1C\r");
        ASSERT_TRUE(server.Until([&] { return good.Received() == kAck; }));
        other.Close();
        ASSERT_TRUE(server.Until([&] { return server.Count() == 1; }));
        // Messages enter the file in the order in which they end: first the b's, then the a's. The
        // unfinished "cut" follows only when its connection closes.
        EXPECT_TRUE(folder.Content("out") ==
                    std::string(length, 'b') + std::string(length, 'a') + "cut");
        // Connection 1 outlives the round, but the folder does not. The path is therefore taken
        // back, and the handler goes too because it refers to a counter local to the round.
        server.Set(QUORVELEDI_MLLPSERVER_OUTPUT_FILE, "", 1);
        server.on.clear();
    }
}

TEST_F(MllpServerTest, AFileThatIsTakenAwayTakesNoUnfinishedMessageAlong) {
    const TempFolder folder;
    RawSocket other = server.Join();
    for (const int id : {1, kOther}) {
        server.Set(QUORVELEDI_MLLPSERVER_OUTPUT_FILE, folder.At("out"), id);
    }
    Lines taken;
    // The handler reads and removes the file after each message, as a program that collects
    // messages would.
    server.on[QUORVELEDI_MLLPSERVER_ON_END_TRANSFER] = [&](void**) {
        taken.push_back(folder.Content("out"));
        std::filesystem::remove(folder.At("out"));
    };
    int transfers = 0;
    server.on[QUORVELEDI_MLLPSERVER_ON_TRANSFER] = [&](void**) { ++transfers; };
    other.Write("\x0Bone");
    ASSERT_TRUE(server.Until([&] { return transfers > 0; }));
    // The good client's whole message ends while "one" of the other is still open. The file
    // removed at that point must hold "good" alone, and the later one must hold "one half"
    // complete.
    ExpectServed();
    other.Write(" half\x1C\r");
    ASSERT_TRUE(server.Until([&] { return other.Received() == kAck; }));
    EXPECT_EQ(taken, (Lines{"good", "one half"}));
    // TearDown sends one more message, which must reach neither the removed folder nor the
    // handlers with their references to locals.
    server.Set(QUORVELEDI_MLLPSERVER_OUTPUT_FILE, "", 1);
    server.on.clear();
}

TEST_F(MllpServerTest, ADestroyedServerLeavesWhatHasComeInTheFile) {
    const TempFolder folder;
    {
        // A server of its own, because it has to be destroyed in the middle of a frame while the
        // fixture's server lives on.
        MllpServerHost second;
        second.Listen();
        RawSocket client = second.Join();
        second.Set(QUORVELEDI_MLLPSERVER_OUTPUT_FILE, folder.At("out"), 1);
        bool hasCome = false;
        second.on[QUORVELEDI_MLLPSERVER_ON_TRANSFER] = [&](void**) { hasCome = true; };
        client.Write("\x0Bhalf");
        ASSERT_TRUE(second.Until([&] { return hasCome; }));
    }
    EXPECT_EQ(folder.Content("out"), "half");
}

TEST_F(MllpServerTest, AClientMayGoWhileSendWaits) {
    // With the small content Send is waiting for the ack when the client goes. The large one is
    // meant to catch it while it is still writing. Both must end with the same code.
    for (const std::string& content : {std::string("small"), LargeText()}) {
        RawSocket other = server.Join();
        server.SetNumber(QUORVELEDI_MLLPSERVER_TIMEOUT, 100, kOther);
        // The good client's message arrives inside the wait, and its handler lets the other go.
        server.on[QUORVELEDI_MLLPSERVER_ON_END_TRANSFER] = [&](void**) { other.Reset(); };
        // The message is written before Send is called but read only by the loop inside Send, so
        // the handler resets the other client during the wait.
        good.Write(Frame("now"));
        EXPECT_EQ(server.Send(kOther, content), 1120);
        EXPECT_EQ(server.LastError(), "Connection dropped by remote host.");
        EXPECT_EQ(server.Config("ConnectionList"), "1");
        server.on.clear();
    }
    RawSocket other = server.Join();
    // The log handler lets the client answer and close as soon as Send begins. The ack was sent
    // before the close, so Send must count it and return 0.
    server.on[QUORVELEDI_MLLPSERVER_ON_LOG] = [&](void** parameters) {
        if (std::string_view(static_cast<char*>(parameters[2])).starts_with("Beginning")) {
            other.Write(kAck);
            other.Close();
        }
    };
    EXPECT_EQ(server.Send(kOther, "answered before the close"), 0);
    server.on.clear();
}

TEST_F(MllpServerTest, AClientThatNeverReadsIsNotReadUntilItDoes) {
    server.Config("OutBufferSize=4096");
    RawSocket small = RawSocket::Open();
    // The small receive buffer is set before connecting, since the window offered to the server
    // depends on it. Together with the small output buffer it makes the acks pile up early.
    small.SetOption(SOL_SOCKET, SO_RCVBUF, 4096);
    RawSocket other = server.Join(std::move(small));
    constexpr std::size_t kCount = 20000;
    std::string frames;
    for (std::size_t i = 0; i < kCount; ++i) {
        frames += Frame("m");
    }
    std::string_view rest = frames;
    // Offer returns how many bytes the socket took, and only those are removed from the rest. The
    // good client must be answered in each of the 200 rounds although the other one is stuck.
    for (int round = 0; round < 200; ++round) {
        rest.remove_prefix(other.Offer(rest));
        ExpectServed();
    }
    // Fewer than half of the messages were delivered, so the server stopped reading instead of
    // collecting acks without limit. The count even includes the good client's 200.
    EXPECT_LT(server.messages.size(), kCount / 2);
    // The acks that could not be written keep the connection open, so Disconnect reports that it
    // would block.
    EXPECT_EQ(server.Disconnect(kOther), 10035);
    // Once the client takes its acks, the server reads on. All 20,000 answers must arrive, so the
    // pause has lost nothing.
    EXPECT_TRUE(server.Until([&] {
        rest.remove_prefix(other.Offer(rest));
        return other.Received().size() == kCount * kAck.size();
    }));
}

TEST_F(MllpServerTest, UnsentOutputKeepsAConnectionUntilLingerIsOff) {
    const TempFolder folder;
    RawSocket other = server.Join();
    // In version 1 Send returns without waiting for an ack, which leaves the large file on its
    // way. The next Send finds it unfinished and gets 703.
    server.SetNumber(QUORVELEDI_MLLPSERVER_VERSION, 1);
    const std::string text = LargeText();
    server.Set(QUORVELEDI_MLLPSERVER_INPUT_FILE, folder.Put("large", text), kOther);
    ASSERT_EQ(server.Send(kOther, ""), 0);
    EXPECT_EQ(server.Send(kOther, ""), 703);
    ASSERT_TRUE(server.Until([&] { return other.Received().ends_with("\x1C\r"); }));
    EXPECT_TRUE(other.Received() == Frame(text));

    // The file is sent a second time so that there is unsent output again. With Linger on,
    // Disconnect refuses with 10035; with Linger off it drops the rest and succeeds.
    ASSERT_EQ(server.Send(kOther, ""), 0);
    EXPECT_EQ(server.Disconnect(kOther), 10035);
    EXPECT_EQ(server.LastError(),
              "Operation would block. (To force disconnection, set Linger false).");
    server.Config("Linger=0");
    EXPECT_EQ(server.Disconnect(kOther), 0);
    // TearDown waits for an ack, which belongs to version 2.
    server.SetNumber(QUORVELEDI_MLLPSERVER_VERSION, 2);
}

TEST_F(MllpServerTest, AClientThatNeverStopsStarvesNobody) {
    RawSocket other = server.Join();
    server.Set(QUORVELEDI_MLLPSERVER_OUTPUT_FILE, "/dev/null", kOther);
    const std::string more(4096, 'x');
    // It sends faster than it is read, from inside the reading.
    server.on[QUORVELEDI_MLLPSERVER_ON_TRANSFER] = [&](void**) { other.Offer(more); };
    other.Write("\x0B" + more);
    for (int round = 0; round < 20; ++round) {
        ExpectServed();
    }
    // The handler refers to locals of this test, and TearDown still runs the loop after they are
    // gone.
    server.on.clear();
}

TEST_F(MllpServerTest, AClientThatTricklesTooSlowlyLosesItsFrame) {
    RawSocket other = server.Join();
    server.Config("ReceiveTimeout=1");
    other.Write("\x0Bslow");
    ASSERT_TRUE(server.Until([&] { return !server.errors.empty(); }));
    EXPECT_TRUE(server.errors[0].starts_with("671 Receive Timeout. Client failed"));
    // The frame that ran out of time is dropped together with its content. A new frame on the same
    // connection starts afresh, so the only message is "fresh" and no second error follows.
    other.Write(Frame("fresh"));
    ASSERT_TRUE(server.Until([&] { return other.Received() == kAck; }));
    EXPECT_EQ(server.messages, Lines{"fresh"});
    EXPECT_EQ(server.errors.size(), 1U);
}

TEST_F(MllpServerTest, NothingIsSentBeforeTheClientIsAccepted) {
    int code = 0;
    // The handler runs while the request is still being decided. The connection already has its
    // number, but Send must fail with 1117 and put nothing on the wire.
    server.on[QUORVELEDI_MLLPSERVER_ON_CONNECTION_REQUEST] = [&](void**) {
        code = server.Send(kOther, "early");
    };
    RawSocket other = server.Join();
    EXPECT_EQ(code, 1117);
    EXPECT_EQ(other.Received(), "");
}

TEST_F(MllpServerTest, AFullTableTurnsClientsAway) {
    const RawSocket second = server.Join();
    // Both places are taken by now. The third client can still connect at the level of TCP, so the
    // refusal shows as the end of its connection and as error 200.
    RawSocket third = RawSocket::To(server.Port());
    ASSERT_TRUE(server.Until([&] { return third.HasEnded(); }));
    EXPECT_EQ(server.errors, Lines{"200 Out of connection slots."});
}

TEST_F(MllpServerTest, WithoutDescriptorsClientsAreTurnedAway) {
    const auto descriptors = CountDescriptors();
    // The sanitizers need descriptors when they first meet a type, so let them meet all before.
    {
        const RawSocket second = server.Join();
        RawSocket third = RawSocket::To(server.Port());
        ASSERT_TRUE(server.Until([&] { return third.HasEnded(); }));
        ExpectServed();
        ASSERT_EQ(server.Disconnect(kOther), 0);
        server.errors.clear();
    }
    // The loop ends the connection once the client has closed it.
    ASSERT_TRUE(server.Until([&] { return CountDescriptors() == descriptors; }));
    // The clients connect before the limit is lowered because their own sockets need descriptors.
    // The system completes the connections, and they wait there until the server accepts them.
    RawSocket clients[] = {RawSocket::To(server.Port()), RawSocket::To(server.Port())};
    rlimit usual{};
    getrlimit(RLIMIT_NOFILE, &usual);
    // open returns the lowest free number, and the limit is one above the highest number allowed.
    // If 12 is the lowest free one, a limit of 12 permits 0 to 11, which are all in use.
    const int firstFree = open("/dev/null", O_RDONLY);
    close(firstFree);
    const rlimit exhausted{static_cast<rlim_t>(firstFree), usual.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &exhausted), 0);
    // The result is only stored here, because an ASSERT that failed now would leave the whole
    // process with the lowered limit.
    const bool turnedAway =
        server.Until([&] { return clients[0].HasEnded() && clients[1].HasEnded(); });
    setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_TRUE(turnedAway);
    EXPECT_EQ(server.errors, Lines(2, "10024 ACCEPT: [10024] Too many open files"));
    // With the usual limit back, the server must accept clients again.
    server.Join();
}

TEST_F(MllpServerTest, AFullDiskGetsNoAck) {
    RawSocket other = server.Join();
    // Every write to this device fails for lack of space, so the message cannot be stored and must
    // be refused.
    server.Set(QUORVELEDI_MLLPSERVER_OUTPUT_FILE, "/dev/full", kOther);
    other.Write(Frame(std::string(10000, 'x')));
    ASSERT_TRUE(server.Until([&] { return !other.Received().empty(); }));
    EXPECT_EQ(other.Received(), kNak);
    EXPECT_EQ(server.errors, Lines{"673 An error occured while writing to the output file. "
                                   "(/dev/full: No space left on device)"});
}

// The next one would run on from it.
TEST_F(MllpServerTest, AMessageThatFillsTheDiskLeavesNoHalf) {
    constexpr int kMayNotMount = 77;
    const TempFolder folder;
    // The small disk is mounted in a child with a mount namespace of its own, so the rest of the
    // system does not see it and it vanishes with the child.
    const pid_t child = fork();
    if (child == 0) {
        // The mounts are made private first, or the new one could spread to the parent's
        // namespace. Any step may fail for want of rights, which the exit code 77 tells the
        // parent.
        if (unshare(CLONE_NEWNS) != 0 ||
            mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
            mount("none", folder.Path().c_str(), "tmpfs", 0, "size=64k") != 0) {
            _exit(kMayNotMount);
        }
        MllpServerHost second;
        second.Listen();
        RawSocket client = second.Join();
        second.Set(QUORVELEDI_MLLPSERVER_OUTPUT_FILE, folder.At("out"), 1);
        // The disk holds 65,536 bytes. The first message leaves 25,536, so the second cannot fit
        // and gets a nak. What it had written must be taken back: the third then fits, and the
        // file ends with 40,000 + 10 bytes.
        for (const auto& [length, answer] : {std::pair{40'000, kAck}, {40'000, kNak}, {10, kAck}}) {
            client.Received().clear();
            client.Write(Frame(std::string(static_cast<std::size_t>(length), 'x')));
            EXPECT_TRUE(second.Until([&, &answer = answer] { return client.Received() == answer; }))
                << length;
        }
        EXPECT_EQ(folder.Content("out").size(), 40'010u);
        // Failed expectations in the child do not reach the parent, so they travel as the exit
        // code. _exit also keeps the child from running destructors that would touch the folder
        // and sockets inherited from the parent.
        _exit(HasFailure() ? 1 : 0);
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    if (WIFEXITED(status) && WEXITSTATUS(status) == kMayNotMount) {
        GTEST_SKIP() << "This user may not mount.";
    }
    // Zero means a normal exit with code 0. A child killed by a signal gives another status as
    // well.
    EXPECT_EQ(status, 0);
}

TEST_F(MllpServerTest, MessagesOfAClientThatHasLeftAreStillDelivered) {
    RawSocket other = server.Join();
    // All three frames are on their way before the close, so the server can see the end of the
    // connection while messages are still unread.
    other.Write(Frame("one") + Frame("two") + Frame("three"));
    other.Close();
    ASSERT_TRUE(server.Until([&] { return server.Count() == 1; }));
    EXPECT_EQ(server.messages, (Lines{"one", "two", "three"}));
}

TEST_F(MllpServerTest, AReplyThatFailsDoesNotCostTheMessagesBehindIt) {
    // The large one meets the reset while it waits.
    for (const std::string& reply : {std::string("small"), LargeText()}) {
        server.messages.clear();
        RawSocket other = server.Join();
        server.SetNumber(QUORVELEDI_MLLPSERVER_TIMEOUT, 100, kOther);
        int failures = 0;
        // The small reply finds the client already gone, because the handler resets it before
        // Send. For the large one the log handler does so once Send has begun.
        server.on[QUORVELEDI_MLLPSERVER_ON_END_TRANSFER] = [&](void**) {
            reply == "small" ? other.Reset() : void();
            failures += server.Send(kOther, reply) != 0 ? 1 : 0;
        };
        server.on[QUORVELEDI_MLLPSERVER_ON_LOG] = [&](void** parameters) {
            if (std::string_view(static_cast<char*>(parameters[2])).starts_with("Beginning")) {
                other.Reset();
            }
        };
        other.Write(Frame("one") + Frame("two") + Frame("three"));
        ASSERT_TRUE(server.Until([&] { return server.Count() == 1; }));
        // The failed replies end the connection, but the handler must still have been called for
        // the messages that came before the reset.
        EXPECT_EQ(server.messages, (Lines{"one", "two", "three"}));
        EXPECT_GE(failures, 2);
        EXPECT_EQ(server.disconnections.back(), "10054 [10054] Connection reset by peer");
        server.on.clear();
    }
}

TEST_F(MllpServerTest, DisconnectTellsWhenTheOutputThatItWaitsForIsLost) {
    RawSocket other = server.Join();
    server.SetNumber(QUORVELEDI_MLLPSERVER_VERSION, 1);
    // Under version 1 Send returns while the large text is still going out, so there is output for
    // Disconnect to wait for.
    ASSERT_EQ(server.Send(kOther, LargeText()), 0);
    server.SetNumber(QUORVELEDI_MLLPSERVER_VERSION, 2);
    server.SetNumber(QUORVELEDI_MLLPSERVER_TIMEOUT, 100, kOther);
    other.Reset();
    // The client is gone before it has taken everything. Disconnect must report the reset instead
    // of a success that would hide the loss.
    EXPECT_EQ(server.Disconnect(kOther), 10054);
}

TEST_F(MllpServerTest, AFileThatCannotBeClosedGetsNoAck) {
    const TempFolder folder;
    RawSocket other = server.Join();
    server.Set(QUORVELEDI_MLLPSERVER_OUTPUT_FILE, folder.At("out"), kOther);
    other.Write("\x0Bwhole\x1C");
    // The end byte has come but the carriage return has not, so the content is in the file and the
    // file is still open.
    ASSERT_TRUE(server.Until([&] { return folder.Content("out") == "whole"; }));
    // Client and server share this process, so the test can close the server's descriptor itself.
    // The server then fails when it closes the file, and the final carriage return must bring a
    // nak.
    close(DescriptorOf(folder.At("out")));
    other.Write("\r");
    ASSERT_TRUE(server.Until([&] { return !other.Received().empty(); }));
    EXPECT_EQ(other.Received(), kNak);
    EXPECT_EQ(server.errors, Lines{"673 An error occured while writing to the output file. (" +
                                   folder.At("out") + ": Input/output error)"});
}

TEST_F(MllpServerTest, AFileThatFailsHalfWayNeverEndsItsFrame) {
    const TempFolder folder;
    const std::string path = folder.Put("large", LargeText());
    server.SetNumber(QUORVELEDI_MLLPSERVER_VERSION, 1);
    bool becomesShorter = false;
    // The log handler breaks the file while it is being sent, in one of two ways. Either it cuts
    // the file to 1 MiB, so that it ends too early, or it puts a descriptor opened only for
    // writing in place of the server's, so that reading fails.
    server.on[QUORVELEDI_MLLPSERVER_ON_LOG] = [&](void**) {
        if (becomesShorter) {
            return DescriptorOf(path) < 0 ? void() : std::filesystem::resize_file(path, 1 << 20);
        }
        const int unreadable = open("/dev/null", O_WRONLY);
        dup2(unreadable, DescriptorOf(path));
        close(unreadable);
    };
    // Round one fails by reading with Send waiting, round two by reading after Send has returned
    // 0, and round three by the shortened file with Send waiting. The flag turns true after the
    // round with timeout 0.
    for (const int timeout : {100, 0, 100}) {
        RawSocket other = server.Join();
        server.SetNumber(QUORVELEDI_MLLPSERVER_TIMEOUT, timeout, kOther);
        server.Set(QUORVELEDI_MLLPSERVER_INPUT_FILE, path, kOther);
        // Send blocks this thread, so the client has to be read on another one. It is joined
        // before its data is looked at.
        std::thread reader([&] { other.ReadToEnd(); });
        EXPECT_EQ(server.Send(kOther, "") != 0, timeout != 0);
        EXPECT_TRUE(server.Until([&] { return server.Count() == 1; }));
        reader.join();
        // Without the end of the frame the client cannot take the part that came for a whole
        // message.
        EXPECT_FALSE(other.Received().ends_with("\x1C\r"));
        const std::string cause = becomesShorter ? ")" : ": Input/output error)";
        EXPECT_TRUE(
            server.disconnections.back().ends_with(" Error reading file. (" + path + cause));
        becomesShorter = timeout == 0;
    }
    // Only the round with timeout 0 adds an error, since its Send had already returned and had no
    // code left to carry the failure. The other two report through the result of Send.
    ASSERT_EQ(server.errors.size(), 1U);
    EXPECT_TRUE(server.errors[0].ends_with(" [2] Error reading/sending file data. (" + path +
                                           ": Input/output error)"))
        << server.errors[0];
    server.on.clear();
    server.SetNumber(QUORVELEDI_MLLPSERVER_VERSION, 2);
}

TEST_F(MllpServerTest, ASendThatFindsTheClientGoneDeliversAllThatItHasLeft) {
    RawSocket other = server.Join();
    // More than one read takes, where the system grants the room.
    const std::string frame = Frame(std::string(997, 'm'));
    // The server's descriptor is in this process, so its receive buffer can be enlarged from here.
    const int descriptor = std::stoi(server.Config("ClientSocketHandle[2]"));
    const int room = 4 << 20;
    setsockopt(descriptor, SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
    std::string frames;
    for (int count = 0; count < 1000; ++count) {
        frames += frame;
    }
    std::string_view rest = frames;  // the window opens only with use
    // A first batch is exchanged completely so that the second can leave much unread data behind.
    // It is the second that counts, hence the clearing afterwards.
    ASSERT_TRUE(server.Until([&] {
        rest.remove_prefix(other.Offer(rest));
        return other.Received().size() == 1000 * kAck.size();
    }));
    server.messages.clear();
    other.Offer(frames);
    other.Reset();
    // The server's loop does not run here, so the data stays unread. poll waits until the end of
    // the connection has arrived, and only then is the number of unread bytes final.
    pollfd ended{descriptor, POLLRDHUP, 0};
    ASSERT_EQ(poll(&ended, 1, -1), 1);
    int unread = 0;
    ASSERT_EQ(ioctl(descriptor, FIONREAD, &unread), 0);
    EXPECT_EQ(server.Send(kOther, "too late"), 10054);
    // A frame is 997 + 3 = 1000 bytes, so 250,500 unread bytes would mean 250 messages; the half
    // frame at the end is not delivered. Send has to deliver them before it returns the reset.
    EXPECT_EQ(server.messages.size(), static_cast<std::size_t>(unread) / frame.size());
    EXPECT_EQ(server.disconnections, Lines{"10054 [10054] Connection reset by peer"});
}

}  // namespace
