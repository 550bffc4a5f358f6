// AS2Sender through the shared library, beside openssl and curl: SHA-256 and AES-256, to a server
// that drops what it gets. It needs three times the payload, 1 GB or AS2_BENCH_GB, in the folder
// for temporary files; the run with logs one time more.
#include <sys/socket.h>

#include <cstdio>

#include "as2/sender/SenderHost.h"
#include "bench/As2Bench.h"
#include "peers/ScriptedPeer.h"

namespace {

// Plays the server for one request: reads the head, counts the body down by its Content-Length
// without keeping it, then answers 200 with an empty body.
void DropRequest(peers::ScriptedPeer::Connection& connection) {
    const std::string head = connection.ReadThrough("\r\n\r\n");
    std::vector<char> block(1 << 20);
    // The 15 is the length of "Content-Length:", so the header must come in this spelling; stoll
    // skips the space and stops at the line end. The count covers the whole body, so the read
    // above must not go past the blank line.
    for (std::int64_t left = std::stoll(head.substr(head.find("Content-Length:") + 15));
         left > 0;) {
        const ssize_t count = recv(connection.descriptor, block.data(), block.size(), 0);
        // recv gives 0 when the client closes early and -1 on an error; both end here without an
        // answer.
        ASSERT_GT(count, 0);
        left -= count;
    }
    connection.Send("HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n");
}

class As2SendingBench : public testing::Test {
protected:
    // The payload is written anew for each test, before its body and so outside every timing.
    As2SendingBench() { WritePayload(payload_); }

    double Send(const std::function<void(SenderHost&)>& prepare = [](SenderHost&) {}) {
        SenderHost sender(url_);
        sender.handler = [](int, void**) { return 0; };
        sender.Protect("sign,encrypt");
        sender.Set(SENDER(ENCRYPTION_ALGORITHM), "AESCBC256");
        // DropRequest answers with an empty body, so no receipt could come back.
        sender.Set(SENDER(MDN_TO), "");
        sender.Set(SENDER(EDI_INPUT_FILE), payload_);
        // Comes last, so that a test can replace the settings above.
        prepare(sender);
        return Seconds([&] { EXPECT_EQ(sender.Post(), "0"); });
    }

    double SendWithPeers() {
        // With pipefail a failure of the signing command counts too, though it is not the last in
        // its pipe. The empty Expect header keeps curl from waiting for a 100 Continue that the
        // sink never sends.
        constexpr char kScript[] =
            "set -e -o pipefail; openssl cms -sign -stream -nodetach -binary -md sha256 -outform "
            "DER "
            "-signer $1 -in $3 | openssl cms -encrypt -stream -binary -aes256 -outform DER -out "
            "$3.p7m "
            "$2; curl -sS -H Expect: -T $3.p7m $4";
        const double seconds = Seconds([&] {
            // The "-" fills $0, so that the key, the certificate, the payload and the URL become
            // $1 to $4.
            const peers::Result result =
                peers::Run({{"bash", "-c", kScript, "-", partner::KeyFile("us.pem"),
                             partner::KeyFile("partner.crt"), payload_, url_}});
            EXPECT_EQ(result.exitCode, 0) << result.errors;
        });
        std::filesystem::remove(payload_ + ".p7m");
        return seconds;
    }

    const TempFolder folder_;
    const std::string payload_ = folder_.At("payload");
    // Must stand before url_, which asks it for its port.
    const peers::ScriptedPeer sink_{{.onConnection = DropRequest}};
    const std::string url_ = "http://127.0.0.1:" + std::to_string(sink_.Port()) + "/as2";
};

TEST_F(As2SendingBench, BesideOpensslAndCurl) {
    double ours = 1e9, theirs = 1e9;
    for (int round = 0; round < 3; ++round) {
        ours = std::min(ours, Send());
        theirs = std::min(theirs, SendWithPeers());
    }
    Print("signed and encrypted", ours);
    std::printf("openssl and curl: %.2f s; we take %.2f of that (the goal: 0.75)\n", theirs,
                ours / theirs);
}

TEST_F(As2SendingBench, Memory) {
    Print("compressed", Send([](SenderHost& sender) { sender.Protect("compress"); }));
    Print("as an attachment", Send([&](SenderHost& sender) {
              // Emptied so that the payload goes out once, as the attachment, and not as the main
              // document too.
              sender.Set(SENDER(EDI_INPUT_FILE), "");
              sender.SetNumber(SENDER(ATTACHMENT_COUNT), 1);
              sender.Set(SENDER(ATTACHMENT_FILE), payload_);
          }));
    Print("with logs",
          Send([&](SenderHost& sender) { sender.Set(SENDER(LOG_DIRECTORY), folder_.Path()); }));
}

}  // namespace
