#include "net/tcp/TcpSocket.h"

#include "TempFolder.h"
#include "net/FramedMessageClient.h"
#include "net/SocketFixture.h"

namespace {

using TcpSocketTest = SocketFixture<Recorded<TcpClient>>;

int OptionOf(TcpSocket& socket, int level, int name) {
    int value = -1;
    socklen_t length = sizeof value;
    getsockopt(socket.GetSocket().Descriptor(), level, name, &value, &length);
    return value;
}

TEST_F(TcpSocketTest, RefusesWhatCannotBeDoneNow) {
    EXPECT_EQ(client.Connect(true), 102);
    EXPECT_STREQ(client.LastErrorText(), "The RemoteHost address is invalid (0.0.0.0).");
    ASSERT_EQ(client.SetRemoteHost("localhost"), 0);
    EXPECT_STREQ(client.GetRemoteAddressText(), "127.0.0.1");
    EXPECT_EQ(client.Connect(true), 116);
    ASSERT_EQ(client.SetRemotePort(65536 + listener.Port()), 0);
    EXPECT_EQ(client.Connect(true), 10022);
    EXPECT_EQ(client.Send("x"), 10057);
    Connect();
    EXPECT_EQ(client.Connect(true), 104);
    EXPECT_EQ(client.SetRemotePort(1), 100);
    EXPECT_EQ(client.SetRemoteHost("a"), 101);
    EXPECT_EQ(Configure(client, "LocalPort=1"), "error 106");
    EXPECT_EQ(Configure(client, "MaxLineLength=1"), "error 112");
    EXPECT_EQ(Configure(client, "UseWindowsMessages=False"), "error 287");
}

TEST_F(TcpSocketTest, TellsOfARefusalAndMayConnectAgainFromTheHandler) {
    const RawSocket deaf = RawSocket::Open();
    ASSERT_EQ(client.SetRemoteHost("127.0.0.1"), 0);
    ASSERT_EQ(client.SetRemotePort(deaf.Port()), 0);
    client.onConnected = [&] {
        client.onConnected = nullptr;
        StartConnect();
    };
    ASSERT_EQ(client.Connect(true), 0);
    ASSERT_TRUE(client.Until([&] { return client.IsConnected(); }));
    EXPECT_EQ(client.events,
              (Lines{"Connected 10061 [10061] Connection refused", "Connected 0 OK"}));
}

TEST_F(TcpSocketTest, TheAutomaticModeChoosesTheFamilyAtEachLookUp) {
    Configure(client, "UseIPv6=2");
    ASSERT_EQ(client.SetRemoteHost("fe80::1%1"), 0);
    EXPECT_EQ(Configure(client, "UseIPv6"), "True");
    EXPECT_STREQ(client.GetRemoteAddressText(), "fe80::1%1");
    Configure(client, "LocalHost=127.0.0.2");
    Connect();
    EXPECT_EQ(Configure(client, "UseIPv6"), "False");
    EXPECT_STREQ(client.GetLocalAddress(), "127.0.0.2");
}

TEST_F(TcpSocketTest, OptionsReachTheSocket) {
    Configure(client, "KeepAliveTime=1500");
    Connect();
    EXPECT_EQ(OptionOf(client, SOL_SOCKET, SO_KEEPALIVE), 1);
    EXPECT_EQ(OptionOf(client, IPPROTO_TCP, TCP_KEEPIDLE), 2);
    EXPECT_EQ(OptionOf(client, IPPROTO_TCP, TCP_KEEPINTVL), 1);
    EXPECT_EQ(OptionOf(client, IPPROTO_TCP, TCP_NODELAY), 1);
    Configure(client, "TcpNoDelay=False");
    EXPECT_EQ(OptionOf(client, IPPROTO_TCP, TCP_NODELAY), 0);
    Configure(client, "Linger=False");
    ASSERT_EQ(client.Connect(false), 0);
    peer.ReadToEnd();
    EXPECT_TRUE(peer.WasReset());
}

TEST_F(TcpSocketTest, AnOrderlyCloseIsNoResetThoughBytesAreUnread) {
    Connect();
    client.SetAcceptData(false);
    peer.Write("unread");
    ASSERT_TRUE(client.Until([&] { return client.HasUnreadInput(); }));
    ASSERT_EQ(client.Send("last"), 0);
    ASSERT_EQ(client.Connect(false), 0);
    EXPECT_EQ(peer.ReadToEnd(), "last");
    EXPECT_FALSE(peer.WasReset());
}

TEST_F(TcpSocketTest, ThePeersCloseComesBehindItsLastByte) {
    client.SetEol("\n");
    Connect();
    peer.Write("one\ntwo");
    peer.Reset();
    ASSERT_TRUE(client.Until([&] { return !client.events.empty(); }));
    EXPECT_EQ(client.data, (Lines{"one", "two..."}));
    EXPECT_EQ(client.events, Lines{"Disconnected 10054 [10054] Connection reset by peer"});
}

TEST_F(TcpSocketTest, HeldBytesKeepTheCloseBackUntilAnOuterDoEvents) {
    Connect();
    client.SetAcceptData(false);
    peer.Write("held");
    peer.Close();
    ASSERT_EQ(client.WaitUntil([&] { return client.GetSocket().HasEnded(); }), 0);
    client.DrainEvents();
    EXPECT_TRUE(client.IsConnected());
    client.DoEvents();
    EXPECT_EQ(client.events, Lines{"Disconnected 0 OK"});
    EXPECT_EQ(client.data, Lines{});
}

TEST_F(TcpSocketTest, AnInterruptionStopsReadingOnlyDuringAWait) {
    client.SetEol("\n");
    Connect();
    client.onData = [&] { client.Interrupt(); };
    peer.Write("a\nb\nc\n");
    EXPECT_EQ(client.WaitUntil([] { return false; }), 301);
    EXPECT_STREQ(client.LastErrorText(), "Interrupted.");
    EXPECT_EQ(client.data, Lines{"a"});
    EXPECT_TRUE(client.Until([&] { return client.data.size() == 3; }));
}

TEST_F(TcpSocketTest, ASendThatBlocksTellsItsCountAndThenOfRoom) {
    Connect();
    const std::string text = LargeText();
    ASSERT_EQ(client.Send(text), 10035);
    EXPECT_FALSE(client.IsReadyToSend());
    const std::size_t count = client.LastSendCount();
    ASSERT_TRUE(
        client.Until([&] { return peer.Received().size() == count && client.IsReadyToSend(); }));

    WhileWaiting([&] { peer.Received(); });
    ASSERT_EQ(client.SendBytes(std::string_view(text).substr(count)), 0);
    ASSERT_EQ(client.Connect(false), 0);
    EXPECT_TRUE(peer.ReadToEnd() == text);
}

TEST_F(TcpSocketTest, ABlockedSendEndsByItsTimeOutOrWithTheConnection) {
    Connect();
    Configure(client, "TimeoutInMilliseconds=True");
    client.SetTimeout(30, true);
    EXPECT_EQ(client.FillErrorText(client.Send(LargeText())), 301);
    EXPECT_STREQ(client.LastErrorText(), "Timeout.");
    client.SetTimeout(0, true);
    WhileWaiting([&] { peer.Reset(); });
    EXPECT_EQ(client.SendBytes(LargeText()), 10054);
}

TEST_F(TcpSocketTest, TheRateLimitSpreadsASend) {
    Configure(client, "MaxTransferRate=10000");
    Connect();
    const std::uint64_t start = platform::Ticks();
    ASSERT_EQ(client.SendBytes(std::string(3000, 'x')), 0);
    EXPECT_GE(platform::Ticks() - start, 200U);
    ASSERT_EQ(client.Connect(false), 0);
    EXPECT_EQ(peer.ReadToEnd().size(), 3000U);
}

TEST_F(TcpSocketTest, AnIdleConnectionClosesByItself) {
    Connect();
    Configure(client, "TimeoutInMilliseconds=True");
    client.SetIdleTimeout(20);
    ASSERT_TRUE(client.Until([&] { return !client.IsConnected(); }));
    EXPECT_EQ(client.events, Lines{"Disconnected 0 OK"});
}

TEST_F(TcpSocketTest, TranscriptAndDumpShowTheMaskedCopy) {
    const TempFolder folder;
    Configure(client, "RecordToString=on");
    Configure(client, "RecordToFile=" + folder.At("script"));
    Configure(client, "LogDebugFile=" + folder.At("dump"));
    Configure(client, "LogDebugOption=1");
    Connect();
    ASSERT_EQ(client.SendBytes("PASS secret", false, false, "PASS xxxxxx"), 0);
    peer.Write("[ok]\x01");
    ASSERT_TRUE(client.Until([&] { return !client.data.empty(); }));
    const std::string script =
        "\r\nexpect -exact \"PASS xxxxxx\"\r\n\r\nsend -nonewline \"\\[ok\\]\\001\"\r\n";
    EXPECT_EQ(Configure(client, "RecordToString"), script);
    EXPECT_EQ(folder.Content("script"), script);
    EXPECT_NE(folder.Content("dump").find("PASS xxxxxx"), std::string::npos);
    EXPECT_EQ(folder.Content("dump").find("secret"), std::string::npos);
    EXPECT_TRUE(client.Until([&] { return peer.Received() == "PASS secret"; }));
}

TEST_F(TcpSocketTest, AWaitServesTheOtherInstancesOfItsThreadUnlessToldNotTo) {
    for (const std::string setting : {"", "IgnoreOtherWindowEvents=True", "UseWindowsMessages=0"}) {
        Recorded<TcpClient> waiter;
        Recorded<TcpClient> other;
        Configure(setting.starts_with("Use") ? other : waiter, setting);
        bool served = false;
        other.onOwnMessage = [&] { served = true; };
        other.PostToSelf();
        waiter.DoEvents();
        EXPECT_EQ(served, setting.empty()) << setting;
    }
}

TEST(TranscriptTest, HexRowsHave32Bytes) {
    ByteString text;
    ASSERT_EQ(AppendHexRows(std::string(33, '\xAB'), text), 0);
    EXPECT_EQ(text.View().substr(90), "AB AB\r\nAB ");
}

TEST(SocketSettingsTest, AFailureWithoutTextGetsItsDescription) {
    SocketSettings settings;
    settings.FillErrorText(11001);
    EXPECT_STREQ(settings.LastErrorText(), "[11001] Host not found");
    settings.FillErrorText(301);
    EXPECT_STREQ(settings.LastErrorText(), "Interrupted.");
    EXPECT_EQ(settings.SetWinsockErrorText(7), 1);
    EXPECT_STREQ(settings.LastErrorText(), "[7] (no description available)");
}

TEST(SocketSettingsTest, Tls13ChoosesTheInternalEngine) {
    SocketSettings settings;
    Configure(settings, "SSLEnabledProtocols=15360");
    EXPECT_EQ(Configure(settings, "UseInternalSecurityAPI"), "True");
    Configure(settings, "SSLEnabledProtocols=0x2C00");
    EXPECT_EQ(Configure(settings, "UseInternalSecurityAPI"), "False");
}

using FramedMessageClientTest = SocketFixture<Recorded<FramedMessageClient>>;

TEST_F(FramedMessageClientTest, HandsRecordsToItsConsumer) {
    struct : FramedMessageClient::Consumer {
        int OnMessageData(std::string_view bytes, const char* address, int) override {
            records.push_back(std::string(bytes) + " " + address);
            return 0;
        }
        Lines records;
    } consumer;
    client.SetConsumer(&consumer);
    client.SetRecordLength(4);
    Connect();
    peer.Write("aaaabbbbcc");
    ASSERT_TRUE(client.Until([&] { return consumer.records.size() == 2; }));
    peer.Write("cc");
    ASSERT_TRUE(client.Until([&] { return consumer.records.size() == 3; }));
    EXPECT_EQ(consumer.records, (Lines{"aaaa 127.0.0.1", "bbbb 127.0.0.1", "cccc 127.0.0.1"}));
}

}  // namespace
