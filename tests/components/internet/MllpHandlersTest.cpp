// What a host may do to an instance from inside its events.
#include <sys/wait.h>

#include "components/internet/MllpHosts.h"

namespace {

enum class Action { Destroy, Disconnect, Reset };

// One whole conversation, in which the n-th event of one side acts. Most events are delivered by
// the waits of the other side. False when there were fewer events.
bool Converse(bool onServer, Action action, int n) {
    MllpServerHost server;
    MllpClientHost client;
    server.Config("LogLevel=2");
    client.Config("LogLevel=2");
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

TEST(MllpHandlersTest, DestroyDisconnectAndResetWorkInEveryEvent) {
    const auto descriptors = CountDescriptors();
    for (const bool onServer : {false, true}) {
        for (const Action action : {Action::Destroy, Action::Disconnect, Action::Reset}) {
            int n = 0;
            for (bool acted = true; acted;) {
                SCOPED_TRACE(testing::Message() << onServer << " " << int(action) << " " << ++n);
                acted = Converse(onServer, action, n);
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

}  // namespace
