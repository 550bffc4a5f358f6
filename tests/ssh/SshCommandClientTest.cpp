// The connection layer beyond what SFTP uses, against OpenSSH.
#include "ssh/SshCommandClient.h"

#include <gtest/gtest.h>

#include "peers/ScriptedPeer.h"
#include "runtime/codec/Escapes.h"
#include "ssh/SshServers.h"

namespace {

class Client : public SshCommandClient {
public:
    std::string output, errors, exitStatus, tunnelled;
    int readyCount = 0;
    bool handlesEventsInLog = false;
    SshChannelPtr accepted;

    std::string Set(const std::string& request) {
        const char* reply = nullptr;
        EXPECT_EQ(ConfigText(request.c_str(), reply), 0) << LastErrorText();
        return reply;
    }

private:
    void OnStdOut(std::string_view bytes) override { output += bytes; }
    void OnStdErr(std::string_view bytes) override { errors += bytes; }
    void OnChannelReady(SshChannel&) override { ++readyCount; }
    void OnLogLine(int /*level*/, const std::string& text) override {
        if (text.starts_with("[SSH] Incoming packet type (99)")) {
            handlesEventsInLog = false;
        }
        while (text.starts_with("[SSH] Outgoing packet type (98)") && handlesEventsInLog) {
            DoEvents();
        }
    }
    bool AcceptsChannel(std::string_view, std::string_view type, std::string_view) override {
        return type == "forwarded-tcpip";
    }
    void OnChannelOpened(SshChannel& channel) override {
        if (channel.type == "forwarded-tcpip") {
            EXPECT_EQ(FindChannel(channel.id, accepted), 0);
        }
    }
    void OnChannelRequestAnswered(SshChannel&, std::string_view,
                                  std::string_view payload) override {
        exitStatus = HexText(payload.substr(payload.size() - 4));
    }
    int OnChannelData(SshChannel& channel, std::string_view bytes) override {
        if (channel.type == "session") {
            return SshCommandClient::OnChannelData(channel, bytes);
        }
        tunnelled.append(bytes) += '|';
        return 0;
    }
};

class SshCommandClientTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(StartOpenSsh(server_));
        client_.SetTimeout(peers::kPatienceSeconds, true);
        client_.Set("SSHAcceptAnyServerHostKey=1");
        client_.SetUser("tester");
        ASSERT_EQ(client_.SetPassword("secret"), 0);
        ASSERT_EQ(client_.LogonTo("127.0.0.1", server_.Port()), 0) << client_.LastErrorText();
    }

    peers::Server server_;
    Client client_;
};

TEST_F(SshCommandClientTest, RunsACommandWithAFileAsItsInput) {
    const TempFolder folder;
    folder.Put("\u00E9", std::string(3000000, 'x'));
    client_.Set("CodePage=1252");
    client_.Set("StdInFile=" + std::string(folder.At("\xE9")));
    client_.Set("DisconnectOnChannelClose=True");
    client_.filtersEscapes = true;
    ASSERT_EQ(client_.Start(R"(head -c 3000000 | wc -c; printf '\033[1mbad' >&2; exit 3)"), 0)
        << client_.LastErrorText();
    ASSERT_EQ(client_.WaitForEnd(), 0);
    EXPECT_EQ(client_.output, "3000000\n");
    EXPECT_EQ(client_.errors, "bad");
    EXPECT_EQ(client_.exitStatus, "00000003");
    EXPECT_FALSE(client_.IsConnected());
    EXPECT_EQ(client_.SendStdIn("late"), 1001);
}

TEST_F(SshCommandClientTest, AnAnswerMayComeWhileItsRequestIsLogged) {
    client_.Set("LogLevel=2");
    client_.handlesEventsInLog = true;
    client_.SetTimeout(100, true);  // a server on a busy machine takes its time
    EXPECT_EQ(client_.Start("exit 0"), 0) << client_.LastErrorText();
}

TEST_F(SshCommandClientTest, ATerminalHasItsModesAndSize) {
    client_.Set("TerminalModes=53=0,skipped,0=1,54=1");
    EXPECT_EQ(client_.Set("EncodedTerminalModes"), "350000000000");
    EXPECT_EQ(client_.Set("TerminalModes"), "53=0");
    client_.terminalType = "vt100";
    ASSERT_EQ(client_.Start("read line; stty size"), 0) << client_.LastErrorText();
    client_.Set("UpdateTerminalSize=0,100,40,false");
    ASSERT_EQ(client_.SendStdIn("not echoed\n"), 0);
    ASSERT_EQ(client_.WaitForEnd(), 0);
    EXPECT_EQ(client_.output, "40 100\r\n");
}

TEST_F(SshCommandClientTest, ATunnelTakesSendsThatDoNotWait) {
    const std::string bytes(5000000, 'x');  // more than the server's window
    const peers::ScriptedPeer peer({.onConnection = [&](auto& connection) {
        connection.Send(connection.Read(bytes.size() + 3).substr(bytes.size() - 2));
    }});
    SshChannelPtr channel;
    EXPECT_EQ(client_.OpenDirectTcpipChannel("127.0.0.1", 1, "", 0, channel), 1020);
    ASSERT_EQ(client_.OpenDirectTcpipChannel("127.0.0.1", static_cast<std::uint32_t>(peer.Port()),
                                             "127.0.0.1", 1, channel),
              0);
    channel->receiveBlockSize = 2;
    client_.SetTimeout(0, true);
    int refusals = 0;
    for (std::string_view rest = bytes; !rest.empty();) {
        std::size_t sent = 0;
        const int code = client_.SendToChannel(channel->id, rest, sent);
        const int ready = client_.readyCount;
        rest.remove_prefix(sent);
        if (code != 0) {
            ASSERT_EQ(code, 10035);
            ++refusals;
            ASSERT_EQ(client_.Await([&] { return client_.readyCount > ready; }), 0);
        }
    }
    EXPECT_GT(refusals, 0);
    ASSERT_EQ(client_.WriteChannelBuffered(channel->id, "end"), 0);
    ASSERT_EQ(client_.Await([&] { return client_.tunnelled.size() >= 8; }), 0);
    EXPECT_EQ(client_.tunnelled, "xx|en|d|");
    ASSERT_EQ(client_.CloseChannel(channel), 0);
    ASSERT_EQ(client_.Await([&] { return channel->freed; }), 0);
    EXPECT_FALSE(client_.ChannelCanSend(channel->id));
}

TEST_F(SshCommandClientTest, AnAcceptedChannelClosesWhenItIsIdle) {
    client_.Set("DefaultChannelIdleTimeout=1");
    const peers::Port port;
    const auto number = static_cast<std::uint32_t>(port.Number());
    SshWriter forward(ssh_message::kGlobalRequest);
    forward.Text("tcpip-forward").Flag(true).Text("127.0.0.1").U32(number);
    std::string reply;
    ASSERT_EQ(client_.SendAndWait(forward.View(), reply, {81}), 0);
    SshChannelPtr outgoing;
    ASSERT_EQ(client_.OpenDirectTcpipChannel("127.0.0.1", number, "127.0.0.1", 1, outgoing), 0);
    ASSERT_TRUE(peers::WaitUntil([&] {
        client_.DoEvents();
        return client_.accepted != nullptr && client_.accepted->freed;
    }));
    EXPECT_TRUE(client_.IsConnected());
    EXPECT_EQ(client_.Disconnect(11, "Good bye"), 0);
    EXPECT_TRUE(server_.Program().WaitForOutput("11: Good bye"));
}

}  // namespace
