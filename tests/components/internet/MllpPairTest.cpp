// Our client and our server with each other, on one thread.
#include <algorithm>
#include <deque>

#include "TempFolder.h"
#include "components/internet/MllpHosts.h"

namespace {

// The constructor leaves the server with one connection, which the tests address as 1. Connect may
// return before the server has counted the client, so the server's loop runs until Count is 1.
class MllpPairTest : public testing::Test {
protected:
    MllpPairTest() {
        EXPECT_EQ(client.Connect(server.Listen()), 0);
        EXPECT_TRUE(server.Until([&] { return server.Count() == 1; }));
    }

    MllpServerHost server;
    MllpClientHost client;
};

TEST_F(MllpPairTest, TheHostChoosesTheAnswer) {
    // The handler answers by overwriting a parameter slot in place: 1 accepts and 0 refuses, so
    // "fine" makes Send return 0 and "poor" 670. The client's handler below uses slot 0 for the
    // same purpose and refuses whatever the server sends.
    server.on[QUORVELEDI_MLLPSERVER_ON_ACK_OUT] = [&](void** parameters) {
        parameters[1] = QUORVELEDI_INT(server.messages.back() == "fine");
    };
    client.on[QUORVELEDI_MLLPCLIENT_ON_ACK_OUT] = [](void** parameters) {
        parameters[0] = nullptr;
    };
    EXPECT_EQ(client.Send("fine"), 0);
    EXPECT_EQ(client.Send("poor"), 670);
    EXPECT_EQ(server.Send(1, "anything"), 670);
}

TEST_F(MllpPairTest, AReplyFromEndTransferDoesNotWait) {
    server.Echo();
    int answers = 0;
    server.on[QUORVELEDI_MLLPSERVER_ON_ACK_IN] = [&](void** parameters) {
        answers += QUORVELEDI_TO_INT(parameters[1]);
    };
    EXPECT_EQ(client.Send("one"), 0);
    EXPECT_EQ(client.Send("two"), 0);
    EXPECT_EQ(client.messages, (Lines{"re:one", "re:two"}));
    // The client's Send can return before the server has handled the acks for its own two replies,
    // so the loop runs on until both have been added up.
    EXPECT_TRUE(server.Until([&] { return answers == 2; }));
}

TEST_F(MllpPairTest, LargeFramesCrossEachOther) {
    const TempFolder folder;
    const std::string up = LargeText();
    const std::string down = "down" + up;
    client.Set(QUORVELEDI_MLLPCLIENT_INPUT_FILE, folder.Put("up", up));
    // The server starts its own large frame as soon as the client's begins. Both directions are
    // then full at once, and each side has to go on reading while it writes.
    server.on[QUORVELEDI_MLLPSERVER_ON_START_TRANSFER] = [&](void**) {
        EXPECT_EQ(server.Send(1, down), 0);
    };
    int longest = 0;
    client.on[QUORVELEDI_MLLPCLIENT_ON_TRANSFER] = [&](void**) {
        longest = std::max(longest, client.lengths[1]);
    };
    ASSERT_EQ(client.Send(""), 0);
    // A plain comparison inside EXPECT_TRUE keeps a failure from printing the large texts.
    EXPECT_TRUE(server.messages == Lines{up});
    EXPECT_TRUE(client.messages == Lines{down});
    EXPECT_EQ(longest, 2048);
}

// The relay's handler blocks in one client, so the handlers of other senders run inside it.
TEST_F(MllpPairTest, EachSendOfARelayGetsItsOwnAnswer) {
    const auto isFine = [](const std::string& message) { return std::stoi(message) % 3 != 0; };
    server.on[QUORVELEDI_MLLPSERVER_ON_ACK_OUT] = [&](void** parameters) {
        parameters[1] = QUORVELEDI_INT(isFine(server.messages.back()));
    };
    MllpServerHost relay;
    relay.Listen();
    int depth = 0;
    int deepest = 0;
    // While Send waits here, messages of other senders can enter this handler again. The counter
    // goes up before the wait and down after it, so deepest records how many calls were nested at
    // once.
    relay.on[QUORVELEDI_MLLPSERVER_ON_ACK_OUT] = [&](void** parameters) {
        deepest = std::max(deepest, ++depth);
        const int code = client.Send(relay.Output(QUORVELEDI_TO_INT(parameters[0])));
        --depth;
        EXPECT_TRUE(code == 0 || code == 670) << code;
        parameters[1] = QUORVELEDI_INT(code == 0);
    };
    std::deque<RawSocket> senders;
    Lines expected(200);
    for (std::size_t i = 0; i < expected.size(); ++i) {
        senders.push_back(relay.Join());
    }
    // Sender 0 writes 0, 200, 400, 600 and 800. Of these 0 and 600 are divisible by 3, so it
    // expects nak, ack, ack, nak, ack in that order.
    for (std::size_t i = 0; i < 1000; ++i) {
        const std::string message = std::to_string(i);
        senders[i % 200].Write(Frame(message));
        expected[i % 200] += isFine(message) ? kAck : kNak;
    }
    for (std::size_t i = 0; i < expected.size(); ++i) {
        ASSERT_TRUE(
            relay.Until([&] { return senders[i].Received().size() == expected[i].size(); }));
        EXPECT_EQ(senders[i].Received(), expected[i]);
    }
    // More than one level proves that the handlers did nest, without which the test would show
    // little. The upper bound holds the nesting to 32 although 200 senders are waiting.
    EXPECT_GT(deepest, 1);
    EXPECT_LE(deepest, 32);
}

TEST(MllpAddressTest, TheAutomaticModeListensToBothFamilies) {
    MllpServerHost server;
    server.Config("UseIPv6=2");
    const int port = server.Listen("::ffff:127.0.0.1");
    MllpClientHost client;
    ASSERT_EQ(client.Connect(port), 0);
    EXPECT_EQ(client.Send("over IPv4"), 0);
    // The listening address is an IPv6 one, so the IPv4 client shows up in its mapped form.
    EXPECT_EQ(server.Text(QUORVELEDI_MLLPSERVER_REMOTE_HOST, 1), "::ffff:127.0.0.1");
}

}  // namespace
