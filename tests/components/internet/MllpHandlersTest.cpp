// What a host may do to an instance from inside its events.
#include <sys/wait.h>

#include "Texts.h"
#include "components/internet/MllpHosts.h"

namespace {

enum class Action { Destroy, Disconnect, Reset };
enum class Transport { Plain, PlatformTls, OwnTls };

void Secure(MllpServerHost& server, MllpClientHost& client, Transport transport) {
    if (transport == Transport::Plain) {
        return;
    }
    const char* engine = transport == Transport::OwnTls ? "UseInternalSecurityAPI=True"
                                                        : "UseInternalSecurityAPI=False";
    server.Config(engine);
    client.Config(engine);
    server.SetNumber(QUORVELEDI_MLLPSERVER_SSL_ENABLED, 1);
    client.SetNumber(QUORVELEDI_MLLPCLIENT_SSL_ENABLED, 1);
    static const std::string key = ReadFile(TEST_DATA "/tls/p256.pem");
    ASSERT_EQ(server.SetBytes(QUORVELEDI_MLLPSERVER_SSL_CERT_ENCODED, key), 0);
    ASSERT_EQ(client.SetBytes(QUORVELEDI_MLLPCLIENT_SSL_ACCEPT_SERVER_CERT_ENCODED,
                              server.Bytes(QUORVELEDI_MLLPSERVER_SSL_CERT_ENCODED)),
              0);
}

// One whole conversation, in which the n-th event of one side acts. Most events are delivered by
// the waits of the other side. False when there were fewer events.
bool Converse(Transport transport, bool onServer, Action action, int n) {
    MllpServerHost server;
    MllpClientHost client;
    server.Config("LogLevel=2");
    client.Config("LogLevel=2");
    Secure(server, client, transport);
    const int port = server.Listen();
    MllpHost& actor = onServer ? static_cast<MllpHost&>(server) : client;
    int count = 0;
    bool destroyed = false;
    const auto act = [&](void**) {
        EXPECT_FALSE(destroyed);
        if (++count != n) {
            return;
        }
        if (action == Action::Destroy) {
            destroyed = true;
            actor.Destroy();
        } else if (action == Action::Reset) {
            EXPECT_EQ(actor.CallWith(onServer ? int{QUORVELEDI_MLLPSERVER_DO_RESET}
                                              : int{QUORVELEDI_MLLPCLIENT_DO_RESET}),
                      0);
        } else {
            EXPECT_EQ(onServer ? server.Disconnect(1) : client.Disconnect(), 0);
        }
    };
    for (int event = 1; event <= 13; ++event) {
        actor.on[event] = act;
    }
    // Every step may fail once the host has acted, but none may hang.
    const auto expectDone = [&](int code) {
        EXPECT_TRUE(code == 0 || count >= n) << code;
        EXPECT_TRUE(destroyed ||
                    (client.LastError() != "Timeout." && server.LastError() != "Timeout."));
    };
    expectDone(client.Connect(port));
    expectDone(client.Send("up"));
    server.SetNumber(QUORVELEDI_MLLPSERVER_TIMEOUT, 100, 1);
    expectDone(server.Send(1, "down"));
    client.Config("StartBlockChar=1");  // so that the server has an error
    client.SetNumber(QUORVELEDI_MLLPCLIENT_VERSION, 1);
    expectDone(client.Send("junk"));
    expectDone(client.Disconnect());
    EXPECT_TRUE(server.Until([&] { return server.Count() == 0; }));
    return count >= n;
}

class MllpTransportTest : public testing::TestWithParam<Transport> {};
INSTANTIATE_TEST_SUITE_P(, MllpTransportTest,
                         testing::Values(Transport::Plain, Transport::PlatformTls,
                                         Transport::OwnTls));

TEST_P(MllpTransportTest, DestroyDisconnectAndResetWorkInEveryEvent) {
    const auto descriptors = CountDescriptors();
    for (const bool onServer : {false, true}) {
        for (const Action action : {Action::Destroy, Action::Disconnect, Action::Reset}) {
            int n = 0;
            for (bool acted = true; acted;) {
                SCOPED_TRACE(testing::Message() << onServer << " " << int(action) << " " << ++n);
                acted = Converse(GetParam(), onServer, action, n);
            }
            EXPECT_GT(n, 20);
        }
    }
    EXPECT_EQ(CountDescriptors(), descriptors);
}

TEST(MllpHandlersTest, ADestroyedServerAcknowledgesNoMore) {
    MllpServerHost server;
    server.Listen();
    RawSocket client = server.Join();
    server.on[QUORVELEDI_MLLPSERVER_ON_END_TRANSFER] = [&](void**) { server.Destroy(); };
    client.Write(Frame("one") + Frame("two"));
    ASSERT_TRUE(server.Until([&] { return !server.messages.empty(); }));
    EXPECT_EQ(client.ReadToEnd(), "");
}

TEST(MllpHandlersTest, AHandlerMayConnectAnewAndTheOldBytesAreForgotten) {
    RawSocket listener = RawSocket::Listener();
    MllpClientHost client(1);
    ASSERT_EQ(client.Connect(listener.Port()), 0);
    RawSocket first = listener.Accept();
    RawSocket second;
    client.on[QUORVELEDI_MLLPCLIENT_ON_END_TRANSFER] = [&](void**) {
        client.on.clear();
        ASSERT_EQ(client.Disconnect(), 0);
        ASSERT_EQ(client.Connect(listener.Port()), 0);
        second = listener.Accept();
        second.Write(Frame("new"));
        ASSERT_TRUE(client.Until([&] { return client.messages.size() == 2; }));
    };
    first.Write(Frame("old") + Frame("forgotten"));
    ASSERT_TRUE(client.Until([&] { return client.messages.size() >= 2; }));
    EXPECT_EQ(client.messages, (Lines{"old", "new"}));
}

TEST(MllpHandlersTest, AForkedChildNeitherServesNorHarmsWhatItInherits) {
    MllpServerHost server;
    server.Listen();
    RawSocket client = server.Join();
    client.Write(Frame("for the parent"));
    const pid_t child = fork();
    if (child == 0) {
        MllpClientHost own;
        own.DoEvents();
        server.Destroy();
        _exit(server.messages.empty() ? 0 : 1);
    }
    int status = -1;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
    EXPECT_TRUE(server.Until([&] { return client.Received() == kAck; }));
    server.Join();
}

// Without its acknowledgement, the sender would repeat a message that has been taken.
TEST(MllpHandlersTest, AMessageIsAcknowledgedBeforeTheCloseThatItsHandlerAsksFor) {
    for (const Transport transport : {Transport::Plain, Transport::OwnTls}) {
        for (int row = 0; row < 5; ++row) {
            SCOPED_TRACE(row);
            MllpServerHost server;
            MllpClientHost client;
            Secure(server, client, transport);
            ASSERT_EQ(client.Connect(server.Listen()), 0);
            ASSERT_TRUE(server.Until([&] { return server.lastId == 1; }));
            const struct {
                MllpHost* receiver;
                int event;
                std::function<int()> close;
            } kCases[] = {
                {&server, QUORVELEDI_MLLPSERVER_ON_END_TRANSFER,
                 [&] { return server.Disconnect(1); }},
                {&server, QUORVELEDI_MLLPSERVER_ON_ACK_OUT, [&] { return server.Disconnect(1); }},
                {&server, QUORVELEDI_MLLPSERVER_ON_END_TRANSFER,
                 [&] { return server.CallWith(QUORVELEDI_MLLPSERVER_DO_SHUTDOWN); }},
                {&client, QUORVELEDI_MLLPCLIENT_ON_END_TRANSFER,
                 [&] { return client.Disconnect(); }},
                {&client, QUORVELEDI_MLLPCLIENT_ON_ACK_OUT,
                 [&] { return client.SetNumber(QUORVELEDI_MLLPCLIENT_CONNECTED, 0); }},
            };
            const auto& c = kCases[row];
            const auto sendFrom = [&](bool fromServer) {
                return fromServer ? server.Send(1, "message") : client.Send("message");
            };
            c.receiver->on[c.event] = [&](void**) {
                EXPECT_EQ(c.close(), 0);
                EXPECT_EQ(sendFrom(c.receiver == &server), 1117);
            };
            EXPECT_EQ(sendFrom(c.receiver != &server), 0);
            EXPECT_EQ(c.receiver->disconnections, Lines{"0 OK"});
        }
    }
}

TEST(MllpHandlersTest, TheHandlerOfConnectedMaySend) {
    MllpServerHost server;
    MllpClientHost client;
    int code = 1;
    client.on[QUORVELEDI_MLLPCLIENT_ON_CONNECTED] = [&](void**) { code = client.Send("hello"); };
    EXPECT_EQ(client.Connect(server.Listen()), 0);
    EXPECT_EQ(code, 0);
}

// With the last one our own engine seemed ready, and Send waited until its Timeout.
TEST_P(MllpTransportTest, ASendInSslStatusIsRefusedAtOnce) {
    MllpServerHost server;
    MllpClientHost client;
    Secure(server, client, GetParam());
    client.on[QUORVELEDI_MLLPCLIENT_ON_SSL_STATUS] = [&](void**) {
        EXPECT_EQ(client.Send("too early"), 1117);
    };
    EXPECT_EQ(client.Connect(server.Listen()), 0);
    EXPECT_EQ(client.Send("in time"), 0);
}

TEST(MllpHandlersTest, AHandlerOfThePacketLogCannotChangeWhatIsBeingSent) {
    MllpServerHost server;
    MllpClientHost client;
    Secure(server, client, Transport::OwnTls);
    client.Config("LogSSLPackets=True");
    ASSERT_EQ(client.Connect(server.Listen()), 0);
    const std::string text = LargeText(100000);
    client.on[QUORVELEDI_MLLPCLIENT_ON_SSL_STATUS] = [&](void**) {
        client.SetBytes(QUORVELEDI_MLLPCLIENT_INPUT_DATA, std::string(2 * text.size(), 'x'));
    };
    EXPECT_EQ(client.Send(text), 0);
    EXPECT_TRUE(server.messages == Lines{text});
}

TEST(MllpHandlersTest, ClientsCannotChooseHowDeepConnectedNests) {
    MllpServerHost server;
    const int port = server.Listen();
    int depth = 0;
    int deepest = 0;
    server.on[QUORVELEDI_MLLPSERVER_ON_CONNECTED] = [&](void**) {
        deepest = std::max(deepest, ++depth);
        for (int step = 0; step < 3; ++step) {
            server.DoEvents();
        }
        --depth;
    };
    server.Config("SelectWaitMillis=0");
    std::vector<RawSocket> clients;
    for (int i = 0; i < 100; ++i) {
        clients.push_back(RawSocket::To(port));
    }
    ASSERT_TRUE(server.Until([&] { return server.Count() == 100; }));
    EXPECT_LE(deepest, 32);
}

TEST_P(MllpTransportTest, TheMessagesOfAClientThatHasLeftArriveThoughTheRepliesFail) {
    MllpServerHost server(1);
    MllpClientHost client(1);
    Secure(server, client, GetParam());
    ASSERT_EQ(client.Connect(server.Listen()), 0);
    ASSERT_TRUE(server.Until([&] { return server.lastId == 1; }));
    server.on[QUORVELEDI_MLLPSERVER_ON_END_TRANSFER] = [&](void**) { server.Send(1, "reply"); };
    const Lines messages{"one", "two", "three", "four"};
    for (const std::string& message : messages) {
        ASSERT_EQ(client.Send(message), 0);
    }
    ASSERT_EQ(client.Disconnect(), 0);
    ASSERT_TRUE(server.Until([&] { return server.Count() == 0; }));
    EXPECT_EQ(server.messages, messages);
}

// No wait inside a data event sees the close, so none may wait for it.
TEST_P(MllpTransportTest, AHandlerDisconnectsFromAServerThatHasGone) {
    MllpServerHost server(1);
    MllpClientHost client(1);
    Secure(server, client, GetParam());
    server.Config("Linger=0");
    server.Echo();
    int code = 1;
    client.on[QUORVELEDI_MLLPCLIENT_ON_END_TRANSFER] = [&](void**) {
        server.Destroy();
        code = client.Disconnect();
    };
    ASSERT_EQ(client.Connect(server.Listen()), 0);
    ASSERT_EQ(client.Send("last"), 0);
    ASSERT_TRUE(client.Until([&] { return !client.IsConnected(); }));
    EXPECT_EQ(code, 0);
}

}  // namespace
