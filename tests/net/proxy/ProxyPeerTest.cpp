// A client behind real proxies.
#include "net/TcpClient.h"
#include "peers/Server.h"

namespace {

// Greets, so that its first bytes may come with the proxy's reply, and then echoes.
constexpr char kTarget[] = R"(
import socketserver, sys
class Echo(socketserver.StreamRequestHandler):
    def handle(self):
        self.wfile.write(b"hello ")
        self.wfile.write(self.rfile.readline())
socketserver.ThreadingTCPServer.allow_reuse_address = True
socketserver.ThreadingTCPServer(("127.0.0.1", int(sys.argv[1])), Echo).serve_forever()
)";

class Client : public TcpClient {
public:
    // What the target said, or code and text of the failure.
    std::string Talk(int type, int proxyPort, const char* password, const char* host, int port) {
        Settings().recordToString = true;
        SetFirewallType(type);
        SetFirewallPort(proxyPort);
        EXPECT_EQ(
            SetFirewallHost("127.0.0.1") | SetFirewallUser("user") | SetFirewallPassword(password),
            0);
        EXPECT_EQ(SetRemoteHost(host) | SetRemotePort(port), 0);
        SetTimeout(peers::kPatienceSeconds, true);
        StartTimeoutClock();
        result_.reset();
        received_.clear();
        EXPECT_EQ(Connect(true), 0);
        EXPECT_EQ(WaitUntil([&] { return result_.has_value(); }), 0);
        if (result_ != 0) {
            EXPECT_FALSE(IsSocketOpen());
            return std::to_string(result_.value_or(-1)) + " " + LastErrorText();
        }
        EXPECT_EQ(Send("ping\n"), 0);
        EXPECT_EQ(WaitUntil([&] { return !IsSocketOpen(); }), 0);
        return received_;
    }
    std::string Transcript() const { return std::string(RecordedTranscript()); }

private:
    int FireConnected(int code, const char* /*description*/) override {
        result_ = code;
        return 0;
    }
    int FireDataIn(std::string_view bytes, bool /*endOfLine*/) override {
        received_ += bytes;
        return 0;
    }

    std::optional<int> result_;
    std::string received_;
};

class ProxyPeerTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(target_.Start({.arguments = {"python3", "-c", kTarget, "@PORT@"}}));
    }
    std::string Talk(int type, const char* password, const char* host = "127.0.0.1") {
        return client_.Talk(type, proxy_.Port(), password, host, target_.Port());
    }

    peers::Server target_, proxy_;
    Client client_;
};

TEST_F(ProxyPeerTest, PassesASocksProxy) {
    ASSERT_TRUE(proxy_.Start({.arguments = {"microsocks", "-i", "127.0.0.1", "-p", "@PORT@", "-u",
                                            "user", "-P", "secret"}}));
    EXPECT_TRUE(Talk(3, "secret2").starts_with("118 firewall authentication failed: "));
    EXPECT_EQ(Talk(3, "secret"), "hello ping\n");
    EXPECT_EQ(Talk(3, "secret", "*127.0.0.1"), "hello ping\n");
    EXPECT_NE(client_.Transcript().find("xxxxxx"), std::string::npos);
    EXPECT_EQ(client_.Transcript().find("secret"), std::string::npos);

    // The target itself is no proxy: it answers with a greeting of its own.
    EXPECT_EQ(client_.Talk(3, target_.Port(), "secret", "127.0.0.1", 1),
              "118 unknown firewall authentication method");
    client_.ProxyExceptionsList() = "127.*";
    EXPECT_EQ(Talk(3, "secret2"), "hello ping\n");
    EXPECT_EQ(client_.GetFirewallType(), 0);
}

TEST_F(ProxyPeerTest, PassesAnHttpProxy) {
    ASSERT_TRUE(proxy_.Start(
        {.arguments = {"tinyproxy", "-d", "-c", "conf"},
         .files = {
             {"conf", "Listen 127.0.0.1\nPort @PORT@\nTimeout 600\nBasicAuth user secret\n"}}}));
    const std::string refusal = Talk(1, "wrong");
    EXPECT_TRUE(refusal.starts_with("118 Firewall error. HTTP/1.0 40")) << refusal;
    EXPECT_EQ(Talk(1, "secret"), "hello ping\n");
    EXPECT_NE(client_.Transcript().find("Basic xxxxxxxxxxxxxxxx"), std::string::npos);
    EXPECT_EQ(client_.Transcript().find("dXNlcjpzZWNyZXQ"), std::string::npos);
}

}  // namespace
