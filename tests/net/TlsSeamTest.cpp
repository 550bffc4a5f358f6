// What the socket does around a channel, shown with a toy: its handshake is "H" each way, it sends
// letters in capitals, "!" is its close_notify, and "?" a damaged record.
#include "net/SocketFixture.h"

namespace {

class ToyChannel final : public TlsChannel {
public:
    explicit ToyChannel(TlsCallbackAdapter& adapter) : adapter_(adapter) {}

    int Start() override { return adapter_.SendRecordData("H"); }
    int Receive(std::span<char> bytes) override {
        for (const char byte : bytes) {
            if (closed_) {
                rest_ += byte;
            } else if (byte == '?' || (!established_ && byte != 'H')) {
                return adapter_.Fail(established_ ? 286 : 276, "damaged");
            } else if (!std::exchange(established_, true)) {
                adapter_.OnHandshakeComplete();
            } else if (!(closed_ = byte == '!')) {
                adapter_.DeliverData(std::string(1, ToLowerAscii(byte)));
            }
        }
        return 0;
    }
    int Send(std::string_view bytes) override {
        ByteString record(bytes);
        record.ToUpper();
        return adapter_.SendRecordData(record.View());
    }
    void Close() override { (void)adapter_.SendRecordData(std::exchange(closing_, "")); }
    int OnRemoteClose(int code) override { return established_ ? code : adapter_.Fail(276, "cut"); }
    bool IsEstablished() const override { return established_; }
    bool HasPeerSentCloseNotify() const override { return closed_; }
    std::string TakeBytesAfterCloseNotify() override { return rest_; }

private:
    TlsCallbackAdapter& adapter_;
    bool established_ = false;
    bool closed_ = false;
    std::string_view closing_ = "!";
    std::string rest_;
};

class ToyClient : public Recorded<ProtocolClient> {
    int CreateTlsChannel(TlsRole, TlsCallbackAdapter& adapter,
                         std::unique_ptr<TlsChannel>& channel) override {
        channel = std::make_unique<ToyChannel>(adapter);
        return 0;
    }
};

class TlsSeamTest : public SocketFixture<ToyClient> {
protected:
    TlsSeamTest() { client.SetEol("\n"); }
    void ConnectSecurely() {
        client.SetSSLEnabled(true);
        StartConnect();
        peer.Write("H");
        ASSERT_TRUE(client.Until([&] { return !client.events.empty(); }));
    }
};

TEST_F(TlsSeamTest, AnUpgradeDropsWhatCameUnprotected) {
    Connect();
    peer.Write("go ahead\ninjected\n");
    ASSERT_EQ(client.WaitForReply(), 0);
    WhileWaiting([&] {
        if (std::exchange(peer.Received(), "") == "H") {
            peer.Write("HSAFE\n");
        }
    });
    ASSERT_EQ(client.StartTlsCommandUpgrade(), 0);
    ASSERT_EQ(client.WaitForReply(), 0);
    EXPECT_EQ(client.data, (Lines{"go ahead", "safe"}));
}

TEST_F(TlsSeamTest, TheHandlerOfConnectedCanWaitForAReply) {
    client.onConnected = [&] {
        peer.Write("HELLO\n");
        EXPECT_EQ(client.WaitForReply(), 0);
    };
    ConnectSecurely();
    EXPECT_EQ(client.data, Lines{"hello"});
}

TEST_F(TlsSeamTest, AFailureClosesBehindTheGoodBytes) {
    ConnectSecurely();
    peer.Write("GOOD\n?BAD\n");
    ASSERT_TRUE(client.Until([&] { return !client.IsSocketOpen(); }));
    EXPECT_EQ(client.data, Lines{"good"});
    EXPECT_EQ(client.events, (Lines{"Connected 0 OK", "Disconnected 286 damaged"}));
}

TEST_F(TlsSeamTest, ACloseDuringTheHandshakeFailsTheConnect) {
    client.SetSSLEnabled(true);
    StartConnect();
    EXPECT_EQ(client.Send("early"), 10057);
    peer.Close();
    ASSERT_TRUE(client.Until([&] { return !client.IsSocketOpen(); }));
    EXPECT_EQ(client.events, Lines{"Connected 276 cut"});
}

TEST_F(TlsSeamTest, QueuedRecordsAreBoundedAndLeaveBeforeTheClose) {
    // Together they never take as much as we queue.
    constexpr int kSystemBuffer = 32 * 1024;
    listener.SetOption(SOL_SOCKET, SO_RCVBUF, kSystemBuffer);
    ConnectSecurely();
    ASSERT_EQ(client.SetOutBufferSize(kSystemBuffer), 0);
    ASSERT_EQ(client.Send(std::string(16 << 20, 'x')), 10035);
    const std::size_t count = client.LastSendCount();
    EXPECT_EQ(client.Disconnect(), 10035);
    client.SetTimeout(100, true);
    WhileWaiting([&] { peer.Received(); });
    ASSERT_EQ(client.Disconnect(), 0);
    EXPECT_TRUE(peer.ReadToEnd() == "H" + std::string(count, 'X') + "!");
}

TEST_F(TlsSeamTest, OnlyStopSslMakesTheConnectionPlain) {
    ConnectSecurely();
    client.SetSSLEnabled(false);
    ASSERT_EQ(client.Send("a"), 0);
    Configure(client, "GracefullyShutDownSSL=True");
    peer.Write("!Plain\n");
    ASSERT_EQ(client.StopSsl(), 0);
    ASSERT_EQ(client.SendDataAndWait("b", true), 0);
    EXPECT_EQ(client.Reply().View(), "Plain");
    ASSERT_EQ(client.Disconnect(), 0);
    EXPECT_EQ(peer.ReadToEnd(), "HA!b");
}

}  // namespace
