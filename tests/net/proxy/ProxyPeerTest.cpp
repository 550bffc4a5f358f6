// A client behind real proxies.
#include "auth/GssAcceptor.h"
#include "net/tcp/TcpClient.h"
#include "peers/Apache.h"
#include "peers/ScriptedPeer.h"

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

// The callbacks feed a talk: FireConnected stores the result code, FireDataIn gathers the bytes,
// and TalkAgain waits first for the one and then for the end of the other. One object serves
// several talks of a test. result_ and received_ start anew in each talk, while log keeps growing
// over all of them.
class Client : public TcpClient {
public:
    // What the target said, or code and text of the failure.
    std::string Talk(int type, int proxyPort, const char* password, const char* host, int port) {
        Settings().recordToString = true;
        SetFirewallType(type);
        SetFirewallPort(proxyPort);
        // The bitwise or runs each setter, where || would stop at the first that fails, and the
        // sum is 0 just when each of them returned 0.
        EXPECT_EQ(
            SetFirewallHost("127.0.0.1") | SetFirewallUser("user") | SetFirewallPassword(password),
            0);
        EXPECT_EQ(SetRemoteHost(host) | SetRemotePort(port), 0);
        SetTimeout(peers::kPatienceSeconds, true);
        return TalkAgain();
    }
    // Connects with whatever the last Talk configured, so a test can change one setting in between
    // and see the effect of that alone.
    std::string TalkAgain() {
        StartTimeoutClock();
        // Without this reset the wait below would end at once on the result of the previous talk.
        result_.reset();
        received_.clear();
        EXPECT_EQ(Connect(true), 0);
        EXPECT_EQ(WaitUntil([&] { return result_.has_value(); }), 0);
        // An empty optional also differs from 0, so a connection that never reported a result
        // takes this branch too and comes back as "-1" and the last error text.
        if (result_ != 0) {
            EXPECT_FALSE(IsSocketOpen());
            return std::to_string(result_.value_or(-1)) + " " + LastErrorText();
        }
        EXPECT_EQ(Send("ping\n"), 0);
        // The target closes after it has echoed one line, so the closed socket marks the end of
        // its answer. Returning earlier could lose the part after the greeting.
        EXPECT_EQ(WaitUntil([&] { return !IsSocketOpen(); }), 0);
        return received_;
    }
    std::string Transcript() const { return std::string(RecordedTranscript()); }

    std::string log;

private:
    void OnLog(int /*level*/, const char* message, const char* /*type*/) override {
        log += message;
    }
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
        // With -c, Python puts the first argument after the program text into sys.argv[1], which
        // is where the target reads its port. A failure here is fatal, so the test body does not
        // run without a target.
        ASSERT_TRUE(target_.Start({.arguments = {"python3", "-c", kTarget, "@PORT@"}}));
    }
    std::string Talk(int type, const char* password, const char* host = "127.0.0.1") {
        return client_.Talk(type, proxy_.Port(), password, host, target_.Port());
    }

    // The login's own part of its configuration, as a proxy for the target alone.
    peers::ServerSetup Apache(std::vector<std::string> modules, const std::string& login) {
        modules.insert(modules.end(), {"proxy", "proxy_connect"});
        // Needs a running target_, since its port is the one port that CONNECT may reach. The
        // login text is followed directly by the closing tag and must therefore end in a line
        // feed.
        return peers::ApacheSetup(modules, "ProxyRequests On\nAllowCONNECT " +
                                               std::to_string(target_.Port()) +
                                               "\n<Proxy *>\nAuthName proxy\nRequire valid-user\n" +
                                               login + "</Proxy>\n");
    }
    // Logs and transcripts show the scheme of a login, and nothing of its credentials.
    void ExpectMasked(const std::string& scheme) {
        const std::string transcript = client_.Transcript();
        const std::string start = "Proxy-Authorization: " + scheme + " ";
        EXPECT_NE(transcript.find(start), transcript.npos) << transcript;
        // Looks at each login in the transcript, as a handshake may send several. Moving past the
        // match keeps the search from finding the same place again. The credentials must fill at
        // least 40 characters: a shorter run of x, or a transcript that ends early, fails the
        // comparison.
        for (std::size_t at = 0; (at = transcript.find(start, at)) != transcript.npos;) {
            at += start.size();
            EXPECT_EQ(transcript.substr(at, 40), std::string(40, 'x'));
        }
        // The log of all talks so far may hold nothing but x. An empty log passes as well, so a
        // test that needs a logged login has to check for that itself.
        EXPECT_EQ(client_.log.find_first_not_of('x'), std::string::npos);
    }

    // Members are destroyed in reverse order, so the client goes before the two servers that it
    // may still be connected to.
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
    // "secret2" contains "secret", so this one search covers the password of the refused talk and
    // that of the accepted ones.
    EXPECT_EQ(client_.Transcript().find("secret"), std::string::npos);

    // The target itself is no proxy: it answers with a greeting of its own.
    EXPECT_EQ(client_.Talk(3, target_.Port(), "secret", "127.0.0.1", 1),
              "118 unknown firewall authentication method");
    client_.ProxyExceptionsList() = "127.*";
    // The password is one that the proxy has just refused, so an answer from the target shows that
    // the connection went around the proxy.
    EXPECT_EQ(Talk(3, "secret2"), "hello ping\n");
    // The exception is that of one connection.
    client_.ProxyExceptionsList() = "";
    EXPECT_EQ(client_.GetFirewallType(), 3);
    // TalkAgain still uses "secret2" from the talk above. With the exception gone the proxy is
    // asked again, and its refusal proves it.
    EXPECT_TRUE(client_.TalkAgain().starts_with("118 firewall authentication failed: "));
}

TEST_F(ProxyPeerTest, PassesAnHttpProxy) {
    ASSERT_TRUE(proxy_.Start(
        {.arguments = {"tinyproxy", "-d", "-c", "conf"},
         .files = {
             {"conf", "Listen 127.0.0.1\nPort @PORT@\nTimeout 600\nBasicAuth user secret\n"}}}));
    const std::string refusal = Talk(1, "wrong");
    EXPECT_TRUE(refusal.starts_with("118 Firewall error. HTTP/1.0 40")) << refusal;
    EXPECT_EQ(Talk(1, "secret"), "hello ping\n");
    // "user:secret" has 11 bytes, which Base64 turns into 16 characters, and the mask shows one x
    // for each.
    EXPECT_NE(client_.Transcript().find("Basic xxxxxxxxxxxxxxxx"), std::string::npos);
    EXPECT_EQ(client_.Transcript().find("dXNlcjpzZWNyZXQ"), std::string::npos);
}

TEST_F(ProxyPeerTest, LogsInWithDigest) {
    peers::ServerSetup setup =
        Apache({"auth_digest", "authn_file"}, "AuthType Digest\nAuthUserFile @FOLDER@/users\n");
    // The users file holds the MD5 of user, realm and password, joined by colons. The realm must
    // equal the AuthName in Apache(), which is "proxy". md5sum prints its 32 hex digits first and
    // a file name after them, hence the cut.
    const std::string digest = peers::Run({{"md5sum"}}, "user:proxy:secret").output.substr(0, 32);
    setup.files["users"] = "user:proxy:" + digest + "\n";
    ASSERT_TRUE(proxy_.Start(setup));
    const std::string refusal = Talk(6, "wrong");
    EXPECT_TRUE(refusal.starts_with("118 Firewall error after digest authentication.")) << refusal;
    EXPECT_EQ(Talk(6, "secret"), "hello ping\n");
    ExpectMasked("Digest");
}

TEST_F(ProxyPeerTest, LogsInWithATicketForTheProxy) {
    peers::Kdc kdc;
    // The service carries the proxy's address, while the talks below name their target
    // "localhost". A ticket requested for the target instead of the proxy would find no such
    // service here.
    ASSERT_TRUE(kdc.Start({.users = {{"user", "secret"}}, .services = {"HTTP/127.0.0.1"}}));
    peers::ServerSetup setup =
        Apache({"auth_gssapi"}, "AuthType GSSAPI\nGssapiCredStore keytab:@FOLDER@/keytab\n");
    // The proxy accepts tickets with the key that the KDC wrote, so the KDC must have started
    // before its files are copied into the proxy's folder.
    setup.files["keytab"] = kdc.Folder().Content("keytab");
    setup.files["krb5.conf"] = kdc.Folder().Content("krb5.conf");
    setup.environment = {"KRB5_CONFIG=@FOLDER@/krb5.conf", "KRB5RCACHEDIR=@FOLDER@"};
    ASSERT_TRUE(proxy_.Start(setup));
    const std::string refusal = Talk(5, "wrong", "localhost");
    EXPECT_TRUE(refusal.starts_with("118 ")) << refusal;
    EXPECT_EQ(Talk(5, "secret", "localhost"), "hello ping\n");
    ExpectMasked("Negotiate");
    // ExpectMasked accepts an empty log, so this makes sure that there was something to mask.
    EXPECT_FALSE(client_.log.empty());
}

// This proxy names itself in its challenge, and the system's client compares that with its target.
TEST_F(ProxyPeerTest, LogsInWithNtlmAtAProxyThatNamesItself) {
    peers::ServerSetup setup =
        Apache({"auth_gssapi"},
               "AuthType GSSAPI\nGssapiAllowedMech ntlmssp\nGssapiAcceptorName HTTP@127.0.0.1\n"
               "GssapiConnectionBound On\n");
    // The field before the first colon is the domain, left empty here, followed by the user and
    // the password.
    setup.files["users"] = ":user:secret\n";
    setup.environment = {"NTLM_USER_FILE=@FOLDER@/users"};
    ASSERT_TRUE(proxy_.Start(setup));
    EXPECT_EQ(Talk(4, "secret", "localhost"), "hello ping\n") << proxy_.Log();
}

// Handles one connection with one acceptor, because the login takes several requests that build on
// each other. Each round reads a request's header and hands its token to the acceptor, until that
// names a client or refuses.
void ServeAsNtlmProxy(peers::ScriptedPeer::Connection& client) {
    GssAcceptor acceptor;
    do {
        const std::string request = client.ReadThrough("\r\n\r\n");
        const std::size_t start = request.find("NTLM ") + 5;
        const std::string challenge =
            acceptor.Accept(FromBase64(request.substr(start, request.find('\r', start) - start)));
        // A refusal leaves the client's name empty too, so a wrong password is also answered with
        // a 407, after which the loop ends. The client's error text quotes that status.
        if (acceptor.Client().empty()) {
            client.Send("HTTP/1.1 407 Who\r\nProxy-Authenticate: NTLM " + Base64(challenge) +
                        "\r\n\r\n");
        }
    } while (acceptor.Client().empty() && acceptor.Refusal().empty());
    if (acceptor.Refusal().empty()) {
        // The greeting goes out together with the reply's header, so the client has to hand on
        // bytes that arrive behind the end of the handshake.
        client.Send("HTTP/1.1 200 OK\r\n\r\nhello ");
        client.Send(client.ReadThrough("\n"));
    }
}

TEST_F(ProxyPeerTest, LogsInWithEitherNtlmClient) {
    const NtlmUsers users(":user:secret\n");
    for (const bool useSystem : {true, false}) {
        const peers::ScopedVariable versions("LM_COMPAT_LEVEL", useSystem ? "5" : "2");
        const peers::ScriptedPeer proxy({.onConnection = ServeAsNtlmProxy});
        client_.Settings().useSystemSspi = useSystem;
        // No host called "target" has to exist: the name goes to the scripted proxy, which plays
        // the target itself once it has accepted the login.
        EXPECT_EQ(client_.Talk(4, proxy.Port(), "wrong", "target", 1),
                  "118 Firewall error after NTLM authentication. Expected a status code beginning "
                  "with 2 but got: 407 Who");
        EXPECT_EQ(client_.Talk(4, proxy.Port(), "secret", "target", 1), "hello ping\n");
        ExpectMasked("NTLM");
        EXPECT_EQ(client_.GetAuthTokenText(), "");  // the socket's own login is untouched
    }
}

}  // namespace
