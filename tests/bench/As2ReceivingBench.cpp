// AS2Receiver through the shared library, beside openssl: SHA-256 and AES-256. It needs three times
// the payload, 1 GB or AS2_BENCH_GB, in the folder for temporary files; the run with logs one more.
#include <unistd.h>

#include <cstdio>

#include "as2/receiver/ReceiverHost.h"
#include "as2/sender/SenderHost.h"
#include "bench/As2Bench.h"

namespace {

using Preparation = std::function<void(SenderHost&)>;

// The -e ends the script at the first command that fails. A nonzero exit marks the test as failed
// but does not stop it: the caller still gets the output.
std::string Shell(const std::string& script, const std::string& folder) {
    const peers::Result result = peers::Run({{"bash", "-ec", script}, {}, folder}, {}, 3600);
    EXPECT_EQ(result.exitCode, 0) << result.errors;
    return result.output;
}

// Each test first writes payload_; WriteRequest lets a sender turn it into the file request_, and
// Receive processes that file and compares what was stored with payload_. Receive therefore needs
// a WriteRequest before it.
class As2ReceivingBench : public testing::Test {
protected:
    // From us to us. A message that comes again is read twice, so each round needs a new one.
    void WriteRequest(const Preparation& prepare = [](SenderHost&) {}) {
        SenderHost sender("http://127.0.0.1/");
        sender.Protect("sign,encrypt");
        sender.SetBytes(SENDER(RECIPIENT_CERT_ENCODED), ReadFile(partner::KeyFile("us.crt")));
        sender.Set(SENDER(ENCRYPTION_ALGORITHM), "AESCBC256");
        sender.Set(SENDER(EDI_INPUT_FILE), payload_);
        // Runs after the defaults, so that a test can replace them, as the attachment run does
        // with the input file.
        prepare(sender);
        EXPECT_EQ(sender.Config("PostToFile=" + request_), "");
        // Flushes the request to disk now, so that writing it back does not fall into the time
        // that Receive measures.
        sync();
    }

    // Only the call that processes the request is timed; setting up the receiver and comparing the
    // result stay outside.
    double Receive(bool logs = false) {
        ReceiverHost receiver("us");
        receiver.handler = [](int, void**) { return 0; };
        receiver.Set(RECEIVER(LOG_DIRECTORY), logs ? receiver.folder.At("logs") : "");
        receiver.Config("RequestFile=" + request_);
        const double seconds =
            Seconds([&] { EXPECT_EQ(receiver.Call(RECEIVER(DO_PROCESS_REQUEST)), 0); });
        // The payload lands under another property when it was sent as an attachment, so the count
        // decides which path to compare.
        const bool isAttached = receiver.Number(RECEIVER(ATTACHMENT_COUNT)) > 0;
        const int stored = isAttached ? RECEIVER(ATTACHMENT_FILE) : RECEIVER(EDI_FILE);
        // cmp exits with 1 at the first difference, which Shell turns into a failure. The bare
        // name payload works because the script runs in folder_.
        Shell("cmp payload '" + receiver.Text(stored) + "'", folder_.Path());
        return seconds;
    }

    // Must stay the first member: the two paths below are initialized from it, in order of
    // declaration.
    const TempFolder folder_;
    const std::string payload_ = folder_.At("payload");
    const std::string request_ = folder_.At("request");
};

TEST_F(As2ReceivingBench, BesideOpenssl) {
    // openssl takes both in hex: 64 digits are the 32 bytes of an AES-256 key, 32 digits the 16
    // bytes of an IV.
    const std::string cipher =
        "openssl enc -aes-256-cbc -K " + std::string(64, '1') + " -iv " + std::string(32, '2');
    WritePayload(payload_);
    Shell(cipher + " -in payload -out encrypted", folder_.Path());
    double ours = 1e9, theirs = 1e9;
    for (int round = 0; round < 3; ++round) {
        WriteRequest();
        ours = std::min(ours, Receive());
        // The peer decrypts, hashes in a second pass over the result, and syncs it, so its time
        // includes the writing to disk.
        theirs = std::min(theirs, Seconds([&] {
                              Shell(cipher +
                                        " -d -in encrypted -out result; "
                                        "openssl dgst -sha256 result; sync result",
                                    folder_.Path());
                          }));
        std::filesystem::remove(folder_.At("result"));
    }
    Print("signed and encrypted", ours);
    std::printf("openssl and sync: %.2f s; we take %.2f of that (the goal: 1)\n", theirs,
                ours / theirs);
}

// The memory printed is the highest so far in the process, so a later figure can only repeat or
// exceed an earlier one. It tells something about its own run only when it rises.
TEST_F(As2ReceivingBench, Memory) {
    WritePayload(payload_);
    WriteRequest();
    Print("with logs", Receive(true));
    WriteRequest([](SenderHost& sender) { sender.SetNumber(SENDER(COMPRESSION_FORMAT), 1); });
    Print("compressed", Receive());
    WriteRequest([&](SenderHost& sender) {
        sender.Set(SENDER(EDI_INPUT_FILE), "");
        sender.SetNumber(SENDER(ATTACHMENT_COUNT), 1);
        sender.Set(SENDER(ATTACHMENT_FILE), payload_);
    });
    Print("as an attachment", Receive());
}

// Without a label they are hashed in both forms.
TEST_F(As2ReceivingBench, TextWithBareLineFeeds) {
    std::string lines;
    while (lines.size() < 256 << 20) {
        lines += "LIN+1++4711:EN'QTY+21:100'PRI+AAA:2.50'MOA+203:250.00'\n";
    }
    // The temporary stream is closed at the end of this statement, so the file is complete before
    // a sender reads it.
    std::ofstream(payload_, std::ios::binary) << lines;
    for (const char* label : {"1", "0"}) {
        double seconds = 1e9;
        for (int round = 0; round < 3; ++round) {
            WriteRequest([&](SenderHost& sender) {
                sender.Config(std::string("SendContentTransferEncoding=") + label);
            });
            seconds = std::min(seconds, Receive());
        }
        Print(*label == '1' ? "256 MB of lines, binary" : "256 MB of lines, no label", seconds);
    }
}

// With signed receipts and folders in memory. As a host would, it takes each file away.
TEST_F(As2ReceivingBench, SmallMessages) {
    constexpr int kMessages = 2000;
    folder_.Put("payload", Noise(4096));
    // One request is enough here: it is read into memory and processed 2000 times a round, so no
    // reading of a request file is timed.
    WriteRequest();
    const std::string request = ReadFile(request_);
    const std::string incoming = "/dev/shm/as2-bench-" + std::to_string(getpid());
    ReceiverHost receiver("us");
    receiver.handler = [](int, void**) { return 0; };
    receiver.Set(RECEIVER(INCOMING_DIRECTORY), incoming);
    const auto receiveAll = [&] {
        // An ASSERT that fails leaves only this lambda; the test counts as failed, but the rounds
        // go on.
        for (int count = 0; count < kMessages; ++count) {
            ASSERT_EQ(receiver.Process(request), 0);
            ASSERT_PRED2(Has, receiver.Receipt().headers, "multipart/signed");
            // Without this, three rounds would leave 6000 files in memory, and the folder could
            // not be removed at the end.
            std::filesystem::remove(receiver.Text(RECEIVER(EDI_FILE)));
        }
    };
    double ours = 0, theirs = 0;
    for (int round = 0; round < 3; ++round) {
        // These are rates, so the best is the largest: 2000 messages in 0.5 s make 4000 a second.
        ours = std::max(ours, kMessages / Seconds(receiveAll));
        // With -mr openssl prints fields between colons; the fourth of the +F2 line is the rate of
        // signing. Empty output would make stod throw and so fail the test.
        const std::string rate =
            Shell("openssl speed -elapsed -mr -seconds 1 rsa2048 | grep ^+F2 | cut -d: -f4", "/");
        theirs = std::max(theirs, std::stod(rate));
    }
    // This removes only an empty folder and throws for any other, so each received file must be
    // gone by now.
    std::filesystem::remove(incoming);
    std::printf("%.0f messages and %.0f signatures of openssl a second: 1 to %.1f (the goal: 6)\n",
                ours, theirs, theirs / ours);
}

}  // namespace
