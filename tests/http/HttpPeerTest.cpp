// The client against real servers and proxies.
#include "http/HttpTestTools.h"
#include "peers/Apache.h"
#include "peers/Kdc.h"
#include "peers/Nginx.h"
#include "pki/stores/CertStore.h"

namespace {

const std::string kKeys = TEST_DATA "/tls/";
const peers::ScopedVariable kAnchors("SSL_CERT_FILE", kKeys + "root.pem");

enum NginxPort { Plain, Http2, TlsOnly };

std::string UrlOf(const peers::Server& server, NginxPort port, const std::string& path) {
    return (port == Plain ? "http://localhost:" : "https://localhost:") +
           std::to_string(server.Port(port)) + path;
}

class NginxTest : public testing::Test {
protected:
    void SetUp() override {
        std::string directives =
            "gzip on; gzip_types *; gzip_min_length 1;\n"
            "location /echo { return 200 \"$connection $http_x_n|$http_proxy_authorization\"; }\n"
            "location /small { client_max_body_size 1k; }\n"
            "location /host { return 200 $host; }\n"
            "location /line { return 200 \"$request\"; }\n"
            "location /away { return 302 https://127.0.0.1:$server_port/host; }\n"
            "location /headers { ";
        for (int i = 0; i < 20; ++i) {
            directives +=
                "add_header X-" + std::to_string(i) + " " + std::string(2000, '~') + ";\n";
        }
        ASSERT_TRUE(
            nginx_.Start(peers::NginxSetup(kKeys + "rsa.pem", directives + "return 204; }")));
    }
    std::string Url(NginxPort port, const std::string& path) { return UrlOf(nginx_, port, path); }

    peers::Server nginx_;
};

TEST_F(NginxTest, EveryMethodAndSourceInEveryVersion) {
    const std::string payload = Noise(600000), file = nginx_.Folder().Put("source", payload);
    const struct {
        NginxPort port;
        std::vector<const char*> settings;
    } kWays[] = {
        {Plain, {"HTTPVersion=1.0"}},
        {Plain, {"KeepAlive=True"}},
        {Plain, {"UseChunkedEncoding=True", "ChunkSize=1000"}},
        {Plain, {"UseWinInet=True"}},
        {Http2, {"HTTPVersion=1.0", "KeepAlive=True"}},
        {Http2, {"UseInternalSecurityAPI=True"}},
        {Http2, {"UseWinInet=True"}},
        {Http2, {"HTTPVersion=2.0"}},
        {Http2, {"HTTPVersion=2.0", "UseWinInet=True"}},
        {Http2, {"HTTPVersion=2.0", "UseInternalSecurityAPI=True", "KeepAlive=True"}},
    };
    for (const auto& way : kWays) {
        SCOPED_TRACE(&way - kWays);
        TestClient client;
        for (const char* setting : way.settings) {
            client.Set(setting);
        }
        const std::string url = Url(way.port, "/file");
        const auto expectStored = [&](const std::string& expected) {
            ASSERT_EQ(client.Run(HttpAction::Put, url), "0");
            EXPECT_TRUE(nginx_.Folder().Content("www/file") == expected);
        };
        expectStored("");
        MemoryStream stream(payload);
        client.Request().postStream = &stream;
        expectStored(payload);
        ASSERT_EQ(client.SetPostData(payload), 0);
        expectStored(payload);
        ASSERT_EQ(client.SetPostData("first"), 0);
        ASSERT_EQ(client.Request().attachedFile.SetAnsi(file.c_str()), 0);
        expectStored("first" + payload);

        EXPECT_EQ(client.Run(HttpAction::Get, url), "0");
        EXPECT_TRUE(client.Body() == "first" + payload);
        EXPECT_EQ(client.Fetch(HttpAction::Head, url), "");
        EXPECT_EQ(client.Run(HttpAction::Delete, url), "0");
        EXPECT_TRUE(Contains(client.Run(HttpAction::Get, url), "404 Not Found"));
        EXPECT_TRUE(Contains(client.Run(HttpAction::Put, Url(way.port, "/small")), "413 Request"));
        EXPECT_EQ(client.DoAction(HttpAction::Reset), 0);
        EXPECT_EQ(client.Run(HttpAction::Post, Url(way.port, "/echo")), "0");
    }
}

TEST_F(NginxTest, Http2KeepsOneConnectionInStep) {
    TestClient client;
    client.Set("HTTPVersion=2.0");
    client.Set("KeepAlive=True");
    client.SetSink(nullptr);
    std::string connection;
    for (int i = 0; i < 3000; ++i) {
        const std::string value = std::to_string(i * 7919) + " \xE4";
        client.Request().otherHeaders = "X-N: " + std::to_string(i * 7919) + "\r\n\t\xE4";
        ASSERT_EQ(client.Run(HttpAction::Get, Url(Http2, "/echo")), "0") << i;
        connection = i == 0 ? client.Body().substr(0, client.Body().find(' ')) : connection;
        ASSERT_EQ(client.Body(), connection + " " + value + "|");
    }
    EXPECT_TRUE(client.Response().inflated && client.Response().contentLength < 0);
    EXPECT_EQ(client.Set("StatusLine"), "HTTP/2.0 200 OK");
    EXPECT_EQ(client.Run(HttpAction::Get, Url(Http2, "/headers")), "0");
    EXPECT_EQ(client.Response().FindValue("x-19"), std::string(2000, '~'));

    // It answers 200 and resets the stream without having taken the body.
    ASSERT_EQ(client.SetPostData(Noise(600000)), 0);
    EXPECT_EQ(
        client.Run(HttpAction::Post, Url(Http2, "/echo")),
        "151 Cannot upload PostData: PROTOCOL_ERROR: Send Data Frame with error state CLOSED.");
}

// A second name beside :authority would let two servers see two hosts.
TEST_F(NginxTest, Http2NamesTheHostOnce) {
    TestClient client;
    for (const char* setting : {"HTTPVersion=2.0", "FollowRedirects=1", "Loglevel=3"}) {
        client.Set(setting);
    }
    EXPECT_EQ(client.Fetch(HttpAction::Get, Url(Http2, "/host")), "localhost");
    client.Set("OtherHeaders=hOST: other.test");
    EXPECT_EQ(client.Fetch(HttpAction::Get, Url(Http2, "/host")), "other.test");
    EXPECT_FALSE(Contains(client.Events({"Log"}), "Log(3,host:"));
    // It was the name of the first server alone.
    client.onEvent = [](std::string_view name, std::span<EventArgument> arguments) {
        if (name == "SSLServerAuthentication") {
            arguments.back().StoreNumber(1);  // the certificate is for localhost
        }
    };
    EXPECT_EQ(client.Fetch(HttpAction::Get, Url(Http2, "/away")), "127.0.0.1");
}

// A server of both versions, whose status counts the messages that it has read. It keeps a
// connection behind the first one, and ends it as it is told.
bool StartKeepingServer(peers::Server& server, const char* ending) {
    const char* const kScript = R"(
import re, socket, ssl, struct, sys, time
context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
context.load_cert_chain(sys.argv[2])
context.set_alpn_protocols(["h2"])
listener = context.wrap_socket(socket.create_server(("127.0.0.1", int(sys.argv[1]))))
ending = sys.argv[3]
status = 200
def frame(kind, flags, stream, content):
    return len(content).to_bytes(3, "big") + bytes([kind, flags]) + stream + content
def read_message():
    global status
    status += 1
    if not connection.selected_alpn_protocol():
        head = b""
        while not head.endswith(b"\r\n\r\n"):
            head += input.readline() or sys.exit()
        input.read(int(re.search(rb'Content-Length: (\d+)', head)[1]))
        return b"HTTP/1.1 %d OK\r\nContent-Length: 0\r\n\r\n" % status
    kind, flags = 1, 0
    while kind != 0 or not flags & 1:
        head = input.read(9) or sys.exit()
        kind, flags = head[3:5]
        input.read(int.from_bytes(head[:3], "big"))
    return frame(1, 5, head[5:], b"\x08\x03%d" % status)
while True:
    connection, _ = listener.accept()
    input = connection.makefile("rb")
    if connection.selected_alpn_protocol():
        input.read(24)
        connection.sendall(frame(4, 0, bytes(4), struct.pack(">HI", 4, 1 << 20)) +
                           frame(8, 0, bytes(4), struct.pack(">I", 1 << 20)))
    connection.sendall(read_message())
    if ending == "ping":
        time.sleep(0.3)
        connection.sendall(frame(6, 0, bytes(4), bytes(8)))
        input.read()
    elif ending == "reset":
        input.read(1)
        connection.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
    else:
        reply = read_message()
        connection.sendall(reply if ending == "reply" else b"")
    input.close()
    connection.close()
)";
    return server.Start(
        {.arguments = {"python3", "-c", kScript, "@PORT@", kKeys + "rsa.pem", ending}});
}

// What a server says behind its reply is read only when the next message sets out, and doesn't tell
// when it came.
TEST(Http2PeerTest, NoMessageGoesOutOnASilentConnection) {
    peers::Server server;
    ASSERT_TRUE(StartKeepingServer(server, "ping"));
    TestClient client;
    client.Set("HTTPVersion=2.0");
    client.Set("KeepAlive=True");
    ASSERT_EQ(client.SetPostData("order"), 0);
    const std::string url = "https://localhost:" + std::to_string(server.Port());
    for (const int status : {201, 202}) {
        EXPECT_EQ(client.Run(HttpAction::Post, url), "0");
        EXPECT_EQ(client.Response().statusCode, status);
        std::this_thread::sleep_for(std::chrono::milliseconds(1100));
    }
}

// Another instance of the thread, whose handler works until the condition holds.
class Neighbour : public SocketBase {
public:
    explicit Neighbour(std::function<bool()> isDone) : isDone_(std::move(isDone)) {}

private:
    void HandleMessage(const platform::Message&) override {
        EXPECT_TRUE(peers::WaitUntil([this] { return DoEvents() == 0 && isDone_(); }));
    }

    const std::function<bool()> isDone_;
};

// While it works, the last bytes of a message leave, and the reply and the close come.
TEST(HttpPeerTest, ANeighboursWorkNeitherDoublesNorFailsAMessage) {
    const struct {
        const char* ending;
        const char* result;
    } kCases[] = {{"reply", "0"}, {"silence", "10057"}, {"reset", "0"}};
    for (const char* version : {"1.1", "2.0"}) {
        for (const auto& c : kCases) {
            SCOPED_TRACE(std::string(version) + " " + c.ending);
            peers::Server server;
            ASSERT_TRUE(StartKeepingServer(server, c.ending));
            const std::string url = "https://localhost:" + std::to_string(server.Port());
            TestClient client;
            client.Set(std::string("HTTPVersion=") + version);
            client.Set("KeepAlive=True");
            ASSERT_EQ(client.SetOutBufferSize(4096), 0);
            ASSERT_EQ(client.SetPostData(Noise(250000)), 0);
            ASSERT_EQ(client.Run(HttpAction::Post, url), "0");

            Neighbour neighbour([&] { return !client.IsConnected(); });
            bool isFirst = true;
            client.onEvent = [&](std::string_view name, auto) {
                if (name == "StartTransfer" && std::exchange(isFirst, false)) {
                    neighbour.PostToSelf();
                }
            };
            EXPECT_EQ(client.Run(HttpAction::Post, url).substr(0, 5), c.result);
            EXPECT_EQ(client.Run(HttpAction::Post, url), "0");
            EXPECT_EQ(client.Response().statusCode, 203);
        }
    }
}

TEST_F(NginxTest, Http2FallsBackOrFails) {
    TestClient client;
    client.Set("HTTPVersion=2.0");
    EXPECT_EQ(client.Run(HttpAction::Get, Url(TlsOnly, "/echo")), "0");
    EXPECT_EQ(client.Set("NegotiatedHTTPVersion"), "1.1");
    EXPECT_TRUE(Contains(client.Events({"SSLStatus"}), "Falling back to HTTP/1.1"));
    EXPECT_EQ(client.Run(HttpAction::Get, Url(Plain, "/echo")),
              "161 Plaintext URLs are not supported over HTTP/2.");
    client.Set("AllowHTTPFallback=False");
    EXPECT_EQ(client.Run(HttpAction::Get, Url(TlsOnly, "/echo")),
              "161 Server does not support HTTP/2 and AllowHTTPFallback is False.");
    client.Set("KeepAlive=True");
    EXPECT_EQ(client.Run(HttpAction::Get, Url(Http2, "/echo")), "0");
    client.Set("HTTPVersion=1.1");
    EXPECT_EQ(client.Run(HttpAction::Get, Url(Http2, "/echo")), "0");
    EXPECT_EQ(client.Response().version, "HTTP/1.1");
}

// Else the old certificate would speak for us, or a server go unchecked.
TEST_F(NginxTest, KeptConnectionGoesWithItsCertificateRules) {
    TestClient client;
    client.Set("KeepAlive=True");
    const std::string url = Url(TlsOnly, "/echo"), first = client.Fetch(HttpAction::Get, url);
    EXPECT_EQ(client.Fetch(HttpAction::Get, url), first);
    client.Set("SSLSecurityFlags=0x80000000");
    const std::string second = client.Fetch(HttpAction::Get, url);
    EXPECT_NE(second, first);
    ASSERT_EQ(client.Certificates().Load(kKeys + "rsa.pem", "", "*", StoreType::PemFile), 0);
    const std::string third = client.Fetch(HttpAction::Get, url);
    EXPECT_NE(third, second);
    EXPECT_EQ(client.Fetch(HttpAction::Get, url), third);
}

TEST_F(NginxTest, InterruptFromEachEventOfHttp2) {
    TestClient client;
    for (const char* setting : {"HTTPVersion=2.0", "Loglevel=3", "RecordToString=on"}) {
        client.Set(setting);
    }
    ASSERT_EQ(client.SetPostData(Noise(70000)), 0);
    ASSERT_EQ(
        client.SetUrl("https://me:secret@localhost:" + std::to_string(nginx_.Port(Http2)) + "/f"),
        0);
    for (std::size_t target = 1;; ++target) {
        client.events.clear();
        client.onEvent = [&](auto, auto) {
            EXPECT_EQ(client.events.size() == target ? client.DoAction(HttpAction::Interrupt) : 0,
                      0);
        };
        const std::string result = client.Result(client.DoAction(HttpAction::Put));
        if (client.events.size() < target) {
            EXPECT_EQ(result, "0");
            break;
        }
        ASSERT_EQ(result, "301 Interrupted.") << client.events[target - 1];
    }
    EXPECT_TRUE(Contains(client.Events({"Log"}), "authorization:Basic xxxxxxxxxxxx,"));
}

TEST_F(NginxTest, ProxiesPassPlainAndTunnelledRequests) {
    peers::Server tinyproxy, apache, ntlmProxy;
    ASSERT_TRUE(tinyproxy.Start(
        {.arguments = {"tinyproxy", "-d", "-c", "conf"},
         .files = {{"conf", "Listen 127.0.0.1\nPort @PORT@\nBasicAuth user secret\n"}}}));
    peers::ServerSetup setup = peers::ApacheSetup(
        {"proxy", "proxy_connect", "proxy_http", "auth_digest", "authn_file"},
        "ProxyRequests On\nAllowCONNECT 1-65535\n<Proxy *>\nAuthName proxy\nAuthType Digest\n"
        "AuthUserFile @FOLDER@/users\nRequire valid-user\n</Proxy>\n");
    setup.files["users"] =
        "user:proxy:" + peers::Run({{"md5sum"}}, "user:proxy:secret").output.substr(0, 32) + "\n";
    ASSERT_TRUE(apache.Start(setup));
    setup = peers::ApacheSetup(
        {"proxy", "proxy_connect", "proxy_http", "auth_gssapi"},
        "ProxyRequests On\nAllowCONNECT 1-65535\n<Proxy *>\nAuthName proxy\nAuthType GSSAPI\n"
        "GssapiAllowedMech ntlmssp\nGssapiAcceptorName HTTP@localhost\n"
        "GssapiConnectionBound On\nRequire valid-user\n</Proxy>\n");
    setup.files["ntlm"] = "DOMAIN:user:secret\n";
    setup.environment = {"NTLM_USER_FILE=@FOLDER@/ntlm", "LM_COMPAT_LEVEL=2"};
    ASSERT_TRUE(ntlmProxy.Start(setup));
    const struct {
        int scheme;
        const peers::Server& proxy;
        const char* user;
    } kProxies[] = {{0, tinyproxy, "user"}, {1, apache, "user"}, {4, ntlmProxy, "DOMAIN\\user"}};
    for (const auto& [scheme, proxy, user] : kProxies) {
        for (const bool onWorker : {false, true}) {
            SCOPED_TRACE(testing::Message() << scheme << " " << onWorker);
            TestClient client;
            client.Http().useWinInet = onWorker;
            client.Set("KeepAlive=True");
            client.SetProxyServer("localhost");
            client.SetProxyPort(proxy.Port());
            client.SetProxyAuthScheme(scheme);
            ASSERT_EQ(client.SetProxyUser(user), 0);
            ASSERT_EQ(client.SetProxyPassword("secret"), 0);
            ASSERT_EQ(client.SetPostData("data"), 0);
            for (const NginxPort port : {Plain, TlsOnly, Plain, Plain}) {
                EXPECT_EQ(client.Run(HttpAction::Post, Url(port, "/echo?a=b")), "0") << port;
                EXPECT_TRUE(client.Body().ends_with("|")) << client.Body();
            }
            // Digest answers name that target, and some servers compare the two.
            EXPECT_EQ(client.Fetch(HttpAction::Get, Url(TlsOnly, "/line")), "GET /line HTTP/1.1");
            // The server does not ask for this login, so the held-back body takes a second request.
            ASSERT_EQ(client.ReapplyAuthorization(1, "me", "pw"), 0);
            EXPECT_EQ(client.Run(HttpAction::Post, Url(Plain, "/echo")), "0");
            const std::string log = client.Events({"Log"});
            EXPECT_EQ(Contains(log, ",FirewallRequest)"), !onWorker);
            EXPECT_FALSE(Contains(log, "secret") || Contains(log, "dXNlcjpz") ||
                         Contains(log, "response="));
            EXPECT_EQ(client.Run(HttpAction::Get, Url(TlsOnly, "/echo")), "0");
            ASSERT_EQ(client.SetProxyPassword("wrong"), 0);  // the kept tunnel is another user's
            EXPECT_NE(client.Get(Url(TlsOnly, "/echo")), 0);
            EXPECT_NE(client.Get(Url(Plain, "/echo")), 0);
        }
    }
}

// nginx answers an absolute target as a proxy would.
TEST_F(NginxTest, TlsToTheProxy) {
    for (const bool onWorker : {false, true}) {
        TestClient client;
        client.Http().useWinInet = onWorker;
        client.SetProxyServer("localhost");
        client.SetProxyPort(nginx_.Port(TlsOnly));
        client.SetProxySSLMode(1);
        ASSERT_EQ(client.SetProxyUser("me"), 0);
        EXPECT_EQ(client.Run(HttpAction::Get, "http://far.test/echo"), "0");
        EXPECT_TRUE(client.Body().ends_with("|Basic bWU6"));
        // The proxy would read it all.
        EXPECT_EQ(client.Get("https://far.test/echo"), 161);
        client.SetProxyPort(nginx_.Port(Plain));
        client.SetProxySSLMode(2);
        EXPECT_NE(client.Get("https://far.test/echo"), 0);  // nginx gives no tunnel
        EXPECT_EQ(client.Body(), "");
    }
}

TEST(HttpPeerTest, WorkerChecksCertificatesAsItsFlagsSay) {
    const struct {
        const char *certificate, *host;
        int error;
        const char* waiver;
    } kCases[] = {
        {"expired.pem", "localhost", 12037, "0x4"},
        {"rsa.pem", "127.0.0.2", 12038, "0x100"},
        {"untrusted.pem", "localhost", 12045, "0x4000"},
        {"../as2/keys/partner.pem", "localhost", 12045, "0x410"},
    };
    for (const auto& c : kCases) {
        peers::Server nginx;
        ASSERT_TRUE(nginx.Start(
            peers::NginxSetup(kKeys + c.certificate, "listen 127.0.0.2:@PORT3@ ssl; return 204;")));
        const std::string url = "https://" + (c.host + (":" + std::to_string(nginx.Port(TlsOnly))));
        for (const std::string own : {"False", "True"}) {
            SCOPED_TRACE(c.certificate + own);
            TestClient client;
            client.Set("UseWinInet=True");
            client.Set("UseInternalSecurityAPI=" + own);
            EXPECT_EQ(client.Get(url), c.error);
            client.Set("SSLSecurityFlags=" + std::string(c.waiver));
            EXPECT_EQ(client.Run(HttpAction::Get, url), "0");
            EXPECT_EQ(client.Get("https://localhost:" + std::to_string(nginx.Port(Plain))), 12157);
        }
    }
}

TEST(HttpPeerTest, PostFromAStreamLogsInWithEveryScheme) {
    peers::Kdc kdc;
    ASSERT_TRUE(kdc.Start({.users = {{"alice", "secret"}}, .services = {"HTTP/localhost"}}));
    const auto place = [](const std::string& name, const std::string& login) {
        return "<Location /" + name + ">\nAuthName r\nRequire valid-user\n" + login +
               "</Location>\n";
    };
    peers::ServerSetup setup = peers::ApacheSetup(
        {"auth_basic", "auth_digest", "authn_file", "auth_gssapi", "cgi", "alias"},
        "ScriptAliasMatch .* @FOLDER@/echo\n" +
            place("0", "AuthType Basic\nAuthUserFile @FOLDER@/basic\n") +
            place("1", "AuthType Digest\nAuthUserFile @FOLDER@/digest\n") +
            place("4",
                  "AuthType GSSAPI\nGssapiAllowedMech ntlmssp\n"
                  "GssapiAcceptorName HTTP@localhost\nGssapiConnectionBound On\n") +
            place("5",
                  "AuthType GSSAPI\nGssapiAllowedMech krb5\nGssapiConnectionBound On\n"
                  "GssapiCredStore keytab:@FOLDER@/keytab\n"));
    setup.files["echo"] = "#!/bin/sh\nprintf 'Content-Type: text/plain\\n\\n'\nexec /bin/cat\n";
    setup.files["basic"] = "alice:" + peers::Run({{"openssl", "passwd", "-apr1", "secret"}}).output;
    setup.files["digest"] =
        "alice:r:" + peers::Run({{"md5sum"}}, "alice:r:secret").output.substr(0, 32) + "\n";
    setup.files["ntlm"] = "DOMAIN:alice:secret\n";
    setup.files["keytab"] = kdc.Folder().Content("keytab");
    setup.files["krb5.conf"] = kdc.Folder().Content("krb5.conf");
    setup.environment = {"NTLM_USER_FILE=@FOLDER@/ntlm", "KRB5_CONFIG=@FOLDER@/krb5.conf",
                         "KRB5RCACHEDIR=@FOLDER@", "LM_COMPAT_LEVEL=2"};
    peers::Server apache;
    ASSERT_TRUE(apache.Start(setup));
    const struct {
        int scheme;
        const char *user, *setting;
    } kLogins[] = {
        {0, "alice", "Append=0"},
        {1, "alice", "Append=0"},
        {1, "alice", "UseWinInet=True"},
        {4, "DOMAIN\\alice", "UseSystemSSPI=True"},
        {4, "DOMAIN\\alice", "UseSystemSSPI=False"},
        {4, "DOMAIN\\alice", "UseWinInet=True"},
        {5, "alice@EXAMPLE.TEST", "UseInternalKerberos=0"},
        {5, "EXAMPLE\\alice", "UseInternalKerberos=0"},
        {5, "alice@EXAMPLE.TEST", "UseInternalKerberos=1"},
        {5, "alice@EXAMPLE.TEST", "UseWinInet=True"},
    };
    for (const auto& login : kLogins) {
        SCOPED_TRACE(testing::Message() << login.scheme << " " << login.setting);
        const std::string url = UrlOf(apache, Plain, "/" + std::to_string(login.scheme));
        TestClient client;
        client.Set(login.setting);
        ASSERT_EQ(client.Kerberos().SetRemotePort(kdc.Port()), 0);
        ASSERT_EQ(client.ReapplyAuthorization(login.scheme, login.user, "secret"), 0);
        ASSERT_EQ(client.SetUrl(url), 0) << client.LastErrorText();
        for (int round = 0; round < 2; ++round) {  // the second without setting the URL again
            MemoryStream stream(Noise(20000));
            client.Request().postStream = &stream;
            EXPECT_EQ(client.Result(client.DoAction(HttpAction::Post)), "0") << round;
            EXPECT_TRUE(client.Body() == stream.bytes);
        }
        client.SetAuthScheme(3);  // the kept connection is still logged in
        EXPECT_NE(client.Post(url), 0);
        ASSERT_EQ(client.ReapplyAuthorization(login.scheme, login.user, "wrong"), 0);
        EXPECT_NE(client.Post(url), 0);
        const bool fallsBack =
            login.scheme == 5 && login.setting != std::string_view("UseInternalKerberos=1");
        EXPECT_EQ(Contains(client.LastErrorText(), "no Kerberos ticket"), fallsBack)
            << client.LastErrorText();
    }
    // Without a ticket, Negotiate falls back to NTLM.
    const std::string refusal = Reply("401 No", "WWW-Authenticate: Negotiate\r\n");
    ReplyServer kerberosOnly({refusal, refusal});
    TestClient client;
    ASSERT_EQ(client.ReapplyAuthorization(5, "OTHER\\alice", "secret"), 0);
    EXPECT_EQ(client.Run(HttpAction::Post, kerberosOnly.Url()),
              "151 HTTP protocol error. 401 No. Negotiate got no Kerberos ticket for the user, who "
              "must be written with the realm: user@EXAMPLE.COM.");
}

}  // namespace
