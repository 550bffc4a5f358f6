#include "net/server/TcpDaemon.h"

#include "Texts.h"
#include "net/SocketFixture.h"
#include "net/server/ClientFilter.h"
#include "net/server/DaemonEvents.h"

namespace {

TEST(ClientFilterTest, ComparesWholeAddresses) {
    const struct {
        const char* list;
        const char* client;
        bool allowed;
    } kCases[] = {
        {"", "10.0.0.5", true},
        {"10.0.0.*", "10.0.0.5", true},
        {"10.0.0.*", "10.0.1.5", false},
        {"10.0.0.12", "10.0.0.1", false},
        {"1.1.1.1,10.0.0.5", "10.0.0.5", true},
        {"1.1.1.1, 10.0.0.5", "10.0.0.5", false},
        {",", "10.0.0.5", false},
        {"localhost", "127.0.0.1", true},
        {"localhost", "27.0.0.1", false},
        {"10.0.0.*", "::ffff:10.0.0.5", true},
        {"10.0.0.*", "::ffff:10.0.1.5", false},
        {"::ffff:10.*", "::ffff:10.0.0.5", true},
        {"localhost", "::ffff:127.0.0.1", true},
        {"fe80:*", "fe80::1", true},
    };
    for (const auto& c : kCases) {
        platform::Address client;
        const auto family =
            Contains(c.client, ":") ? platform::Family::IPv6 : platform::Family::IPv4;
        ASSERT_EQ(platform::Resolve(c.client, family, &client), 0U);
        EXPECT_EQ(IsClientAllowed(c.list, client), c.allowed) << c.list << " " << c.client;
    }
}

class TcpDaemonTest : public testing::Test, EventSink {
protected:
    TcpDaemonTest() {
        daemon.SetSink(this);
        EXPECT_EQ(daemon.SetLocalHost("127.0.0.1"), 0);
    }
    bool Until(const std::function<bool()>& condition) {
        return StepUntil([&] { daemon.DoEvents(); }, condition);
    }
    RawSocket Join() {
        const int count = daemon.GetConnectionCount();
        RawSocket client = RawSocket::To(daemon.GetLocalPort());
        EXPECT_TRUE(Until([&] { return daemon.GetConnectionCount() > count; }));
        return client;
    }

    int OnEvent(const EventType& type, std::span<EventArgument> arguments) override {
        if (&type == &daemon_events::kConnectionRequest) {
            requests.push_back(arguments[0].Text() +
                               std::string(arguments[2].Number() ? "+" : "-"));
            if (overrules) {
                arguments[2].StoreNumber(1);
            }
        } else if (&type == &daemon_events::kDataIn) {
            const auto id = static_cast<int>(arguments[0].Number());
            EXPECT_EQ(daemon.SendToConnection(id, "<" + std::string(arguments[1].Text()) + ">"), 0);
        }
        return 0;
    }

    TcpDaemon daemon;
    Lines requests;
    bool overrules = false;
};

TEST_F(TcpDaemonTest, UsesTheLowestFreeIdAgainButNeverAUid) {
    ASSERT_EQ(daemon.SetListening(true), 0);
    RawSocket clients[] = {Join(), Join(), Join()};
    clients[1].Close();
    ASSERT_TRUE(Until([&] { return daemon.GetConnectionCount() == 2; }));
    EXPECT_EQ(Configure(daemon, "ConnectionList"), "1 3");
    ASSERT_EQ(daemon.Disconnect(1), 0);
    EXPECT_EQ(daemon.CheckConnectionId(1), 126);
    const RawSocket next = Join();
    EXPECT_EQ(Configure(daemon, "ConnectionList"), "1 3");
    EXPECT_EQ(Configure(daemon, "ConnectionUID[1]"), "16777219");
}

TEST_F(TcpDaemonTest, TheHostHasTheLastWordOnAClient) {
    Configure(daemon, "AllowedClients=127.0.0.1");
    ASSERT_EQ(daemon.SetListening(true), 0);
    // Its address is known although it is gone before it is accepted.
    RawSocket::To(daemon.GetLocalPort(), "127.0.0.3").Reset();
    RawSocket refused = RawSocket::To(daemon.GetLocalPort(), "127.0.0.2");
    refused.Write("hello");
    ASSERT_TRUE(Until([&] { return refused.HasEnded(); }));
    EXPECT_EQ(refused.Received(), "");
    overrules = true;
    RawSocket invited = RawSocket::To(daemon.GetLocalPort(), "127.0.0.2");
    invited.Write("hello");
    EXPECT_TRUE(Until([&] { return invited.Received() == "<hello>"; }));
    EXPECT_EQ(requests, (Lines{"127.0.0.3-", "127.0.0.2-", "127.0.0.2-"}));
}

TEST_F(TcpDaemonTest, ListeningFreezesSettingsUntilAReset) {
    ASSERT_EQ(daemon.SetListening(true), 0);
    EXPECT_EQ(daemon.SetLocalPort(1), 106);
    EXPECT_EQ(daemon.SetLocalHost(""), 107);
    EXPECT_EQ(Configure(daemon, "MaxConnections=5"), "error 108");
    TcpDaemon rival;
    ASSERT_EQ(rival.SetLocalHost("127.0.0.1"), 0);
    ASSERT_EQ(rival.SetLocalPort(daemon.GetLocalPort()), 0);
    EXPECT_EQ(rival.SetListening(true), 10048);

    RawSocket client = Join();
    daemon.Init();
    client.ReadToEnd();
    EXPECT_EQ(rival.SetListening(true), 0);
    EXPECT_EQ(Configure(daemon, "MaxConnections=5"), "");
    EXPECT_EQ(Configure(daemon, "MaxConnections=100001"), "error 108");
}

TEST_F(TcpDaemonTest, ASwitchThatIsANumberAlsoTakesTrue) {
    for (const std::string name : {"Linger", "LogSSLPackets"}) {
        Configure(daemon, name + "=0");
        Configure(daemon, name + "=True");
        EXPECT_EQ(Configure(daemon, name), "1") << name;
    }
}

}  // namespace
