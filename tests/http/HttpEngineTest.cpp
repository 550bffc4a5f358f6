// Redirects, logins, proxies, interrupts and the asynchronous mode, against a scripted server.
#include "http/HttpTestTools.h"
#include "peers/Kdc.h"

namespace {

const std::string kOk = Reply("200 OK", "Set-Cookie: id=7\r\n", "fine");

std::string Moved(const std::string& location, const std::string& status = "302 Found") {
    return Reply(status, "Set-Cookie: c=crumb\r\nLocation: " + location + "\r\n", "unread");
}

std::string FirstLine(const std::string& request) {
    return request.substr(0, request.find(" HTTP/"));
}

TEST(HttpEngineTest, RedirectsRepeatOrChangeTheMethod) {
    ReplyServer server({Moved("b?t=1:2"), Moved("/c", "303 See Other"), kOk});
    TestClient client;
    client.Set("FollowRedirects=1");
    ASSERT_EQ(client.SetPostData("data"), 0);
    EXPECT_EQ(client.Run(HttpAction::Post, "http://me:pw@" + server.Authority() + "/a/"), "0");
    EXPECT_EQ(FirstLine(server.Request(1)) + " " + BodyOf(server.Request(1)),
              "POST /a/b?t=1:2 data");
    EXPECT_EQ(FirstLine(server.Request(2)), "GET /c");
    EXPECT_TRUE(Contains(server.Request(2), "Authorization: Basic bWU6cHc=\r\n"));
    EXPECT_TRUE(Contains(server.Request(2), "Cookie: c=crumb\r\n"));
    EXPECT_EQ(client.GetUrl() + client.Body(), server.Url("/c") + "fine");
    EXPECT_EQ(client.Events({"Redirect", "EndTransfer"}),
              "EndTransfer(0) Redirect(b?t=1:2,1) EndTransfer(0) Redirect(/c,1) EndTransfer(1) ");
}

TEST(HttpEngineTest, RefusedRedirectLeavesTheUrl) {
    const std::string found = "151 HTTP protocol error. 302 Found.";
    const struct {
        std::vector<std::string> replies;
        std::string setting, result, path;
    } kCases[] = {
        {{Moved("/b")}, "FollowRedirects=0", found, "/"},
        {{Moved("https://127.0.0.1/")}, "FollowRedirects=2", found, "/"},
        {{Moved("/veto")}, "Append=0", found, "/"},
        {{Reply("302 Found")},
         "Append=0",
         "151 HTTP protocol error. Expected header 'redirectlocation' was not found.",
         "/"},
        {{Moved("/b"), Moved("/b")},
         "Append=0",
         "151 Attempting to redirect to identical URL.  Aborting connection.",
         "/b"},
        {{Moved("/b"), Moved("/c"), Moved("/d")},
         "MaxRedirectAttempts=2",
         "310 There were too many redirects.",
         "/c"},
    };
    for (const auto& c : kCases) {
        ReplyServer server(c.replies);
        TestClient client;
        client.Set("FollowRedirects=1");
        client.Set(c.setting);
        client.onEvent = [](std::string_view name, std::span<EventArgument> arguments) {
            if (name == "Redirect" && Contains(arguments[0].Text(), "veto")) {
                arguments[1].StoreNumber(0);
            }
        };
        EXPECT_EQ(client.Run(HttpAction::Get, server.Url()), c.result);
        EXPECT_EQ(client.GetUrl(), server.Url(c.path));
    }
}

TEST(HttpEngineTest, RedirectToAStrangerTakesNoSecretAlong) {
    for (const std::string login :
         {"Append=0", "Authorization=Bearer token", "UseWinInet=True", ""}) {
        ReplyServer stranger({kOk}), server({Moved(stranger.Url())});
        TestClient client;
        client.Set("FollowRedirects=1");
        client.Set(login.empty() ? "Append=0" : login);
        client.Set("OtherHeaders=cookie: own=1;\r\n more=2\r\nHost: own.test\r\nX: kept" +
                   std::string(login.empty() ? "\r\nAUTHORIZATION: Bearer own" : ""));
        EXPECT_EQ(client.Run(HttpAction::Get, "http://me:pw@" + server.Authority()), "0");
        EXPECT_NE(StrIStr(server.Request(0).c_str(), "\nAuthorization: B"), nullptr);
        const std::string request = stranger.Request(0);
        EXPECT_TRUE(Contains(request, "X: kept"));
        for (const char* word : {"authorization", "cookie", "more", "own.test"}) {
            EXPECT_EQ(StrIStr(request.c_str(), word), nullptr) << request;
        }
    }
}

TEST(HttpEngineTest, DigestSignsEachRequestWithItsWholeBody) {
    const std::string challenge =
        Reply("401 No",
              "WWW-Authenticate: Basic realm=\"b\", Digest realm=\"r\", nonce=\"n\", "
              "qop=\"auth-int\", Negotiate\r\n");
    ReplyServer server({challenge, kOk, kOk, challenge, challenge});
    TestClient client;
    client.Set("ReuseDigest=1");
    ASSERT_EQ(client.ReapplyAuthorization(1, "me", "pw"), 0);
    MemoryStream stream(" and stream");
    client.Request().postStream = &stream;
    ASSERT_EQ(client.SetPostData("data"), 0);
    EXPECT_EQ(client.Run(HttpAction::Post, server.Url("/a")), "0");
    EXPECT_EQ(client.Run(HttpAction::Put, server.Url("/b")), "0");
    EXPECT_EQ(BodyOf(server.Request(0)) + "|" + BodyOf(server.Request(1)) + "|" +
                  BodyOf(server.Request(2)),
              "|data and stream|data");
    const char* check = R"py(
import hashlib, re, sys
head, body = sys.stdin.buffer.read().decode().split("\r\n\r\n")
field = lambda name: re.search(" " + name + '="?([^",]*)', head)[1]
md5 = lambda *parts: hashlib.md5(":".join(parts).encode()).hexdigest()
print(field("nc"), field("response") == md5(md5("me:r:pw"), "n", field("nc"), field("cnonce"),
                                           "auth-int", md5(*head.split()[:2], md5(body))))
)py";
    EXPECT_EQ(peers::Run({{"python3", "-c", check}}, server.Request(1)).output, "00000001 True\n");
    EXPECT_EQ(peers::Run({{"python3", "-c", check}}, server.Request(2)).output, "00000002 True\n");
    EXPECT_EQ(client.Run(HttpAction::Get, server.Url()), "151 HTTP protocol error. 401 No.");
    EXPECT_EQ(server.RequestCount(), 5u);
}

// A challenge without names: the signature, the type, an empty target, flags and the nonce.
const std::string kNtlmChallenge =
    "NTLM TlRMTVNTUAACAAAAAAAAACgAAAABggAAU3J2Tm9uY2UAAAAAAAAAAA==\r\n";

TEST(HttpEngineTest, NtlmLogsInAtProxyAndServerWithTheirOwnAccounts) {
    ReplyServer proxy({Reply("407 Proxy", "Proxy-Authenticate: Negotiate, " + kNtlmChallenge),
                       Reply("401 Server", "WWW-Authenticate: " + kNtlmChallenge), kOk,
                       Reply("407 Proxy", "Proxy-Authenticate: " + kNtlmChallenge),
                       Reply("407 Proxy")});
    TestClient client;
    for (const char* setting : {"UseSystemSSPI=False", "ProxyServer=127.0.0.1", "ProxyAuthScheme=4",
                                "ProxyUser=proxyuser", "ProxyPassword=a"}) {
        client.Set(setting);
    }
    client.SetProxyPort(proxy.Port());
    ASSERT_EQ(client.ReapplyAuthorization(4, "serveruser", "b"), 0);
    ASSERT_EQ(client.SetPostData("data"), 0);
    EXPECT_EQ(client.Run(HttpAction::Post, "http://[::1]:81/p"), "0");
    const std::string last = proxy.Request(2);
    EXPECT_EQ(FirstLine(last), "POST http://[::1]:81/p");
    EXPECT_EQ(BodyOf(proxy.Request(0)) + BodyOf(proxy.Request(1)) + "|" + BodyOf(last), "|data");
    EXPECT_FALSE(Contains(last, "Proxy-Authorization"));  // the connection is logged in there
    const auto tokenOf = [&](std::size_t index, const std::string& header) {
        const std::string request = proxy.Request(index);
        std::string_view rest =
            std::string_view(request).substr(request.find(header) + header.size());
        ByteString token;
        EXPECT_EQ(DecodeBase64Line(TakeLine(rest), token), 0);
        EXPECT_EQ(token.ReplaceAll({"\0", 1}, ""), 0);
        return std::string(token.View());
    };
    EXPECT_TRUE(Contains(tokenOf(2, "\nAuthorization: NTLM "), "serveruser"));
    EXPECT_TRUE(Contains(tokenOf(1, "Proxy-Authorization: NTLM "), "proxyuser"));
    EXPECT_EQ(client.Result(client.DoAction(HttpAction::Post)),
              "157 Proxy error: HTTP protocol error. 407 Proxy.");
    EXPECT_EQ(proxy.Connections(), 2);  // one for each action
}

TEST(HttpEngineTest, EarlyNtlmChallengeLetsTheUploadFinish) {
    ReplyServer server(
        {std::string(ReplyServer::kEarly) + Reply("401 No", "WWW-Authenticate: " + kNtlmChallenge),
         kOk});
    TestClient client;
    client.Set("UseSystemSSPI=False");
    client.Set("PostDataAfterNegotiate=False");
    ASSERT_EQ(client.ReapplyAuthorization(4, "me", "pw"), 0);
    ASSERT_EQ(client.SetPostData(std::string(24 << 20, 'b')), 0);
    EXPECT_EQ(client.Run(HttpAction::Post, server.Url()), "0");
    EXPECT_EQ(server.Connections(), 1);
}

// The server may be closing it, and would confirm a message all the same. Only the answer to a
// challenge belongs to the connection that has brought it.
TEST(HttpEngineTest, NoMessageGoesOutOnASilentConnection) {
    const std::string digest = "Digest realm=\"a\", nonce=\"b\"\r\n";
    const struct {
        HttpAction action;
        const char* slowEvent;  // of the second request; without one, the pause is before it
        std::string challenge;
        int connections;
    } kCases[] = {
        {HttpAction::Post, "", "", 2},
        {HttpAction::Post, "StartTransfer", "", 2},
        {HttpAction::Post, "Status", kNtlmChallenge, 2},  // another login leaves the first
        {HttpAction::Post, "Status", digest, 2},
        {HttpAction::Post, "StartTransfer", digest, 2},
        {HttpAction::Get, "", "", 1}};
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.slowEvent);
        const bool logsIn = !c.challenge.empty();
        ReplyServer server(
            {kOk, logsIn ? Reply("401 No", "WWW-Authenticate: " + c.challenge) : kOk, kOk});
        TestClient client;
        client.Set("KeepAlive=True");
        client.Set("UseSystemSSPI=False");
        ASSERT_EQ(client.SetPostData("order"), 0);
        ASSERT_EQ(client.Run(HttpAction::Get, server.Url()), "0");
        bool isSlow = true;
        const auto pauseOnce = [&](std::string_view name, auto) {
            if (name == c.slowEvent && std::exchange(isSlow, false)) {
                std::this_thread::sleep_for(std::chrono::milliseconds(1100));
            }
        };
        pauseOnce("", 0);
        client.onEvent = pauseOnce;
        if (logsIn) {
            ASSERT_EQ(client.ReapplyAuthorization(c.challenge == digest ? 1 : 4, "me", "pw"), 0);
        }
        EXPECT_EQ(client.Run(c.action, server.Url()), "0");
        EXPECT_EQ(server.Connections(), c.connections);
    }
}

TEST(HttpEngineTest, SystemProxyAndItsExceptions) {
    ReplyServer proxy({kOk, kOk}), direct({kOk, kOk});
    const peers::ScopedVariable proxies("http_proxy", proxy.Url()),
        tunnels("https_proxy", proxy.Url()), exceptions("no_proxy", "127.0.0.1");
    TestClient client;
    client.UseSystemProxy(true);
    client.Set("ProxyUser=me");
    client.Set("AbsoluteURI=True");
    EXPECT_EQ(client.Run(HttpAction::Get, "http://u:p@far.test/a"), "0");
    EXPECT_EQ(FirstLine(proxy.Request(0)), "GET http://far.test/a");
    EXPECT_TRUE(Contains(proxy.Request(0), "Proxy-Authorization: Basic bWU6\r\n"));
    EXPECT_EQ(client.Run(HttpAction::Get, direct.Url()), "0");
    EXPECT_FALSE(Contains(direct.Request(0), "Proxy-"));
    client.Set("UseWinInet=True");
    EXPECT_EQ(client.Run(HttpAction::Get, direct.Url()), "0");

    // One that the host names ends it, with the tunnel that it has chosen for https.
    ReplyServer named({kOk});
    ASSERT_EQ(client.SetUrl("https://far.test/"), 0);
    client.Set("UseWinInet=False");
    client.Set("ProxyServer=127.0.0.1");
    client.SetProxyPort(named.Port());
    EXPECT_EQ(client.Run(HttpAction::Get, "http://far.test/b"), "0");
    EXPECT_EQ(FirstLine(named.Request(0)), "GET http://far.test/b");
    EXPECT_FALSE(client.GetUseSystemProxy());

    TestClient worker;
    worker.Set("UseWinInet=True");
    worker.Set("ProxyServer=*me*pw");
    EXPECT_EQ(worker.Run(HttpAction::Get, "http://far.test/"), "0");
    EXPECT_TRUE(Contains(proxy.Request(1), "Proxy-Authorization: Basic bWU6cHc=\r\n"));
}

TEST(HttpEngineTest, NoLogHoldsASecret) {
    ReplyServer proxy({kOk});
    TestClient client;
    for (const char* setting : {"Loglevel=3", "RecordToString=on", "ProxyServer=127.0.0.1",
                                "ProxyUser=p", "ProxyPassword=secret"}) {
        client.Set(setting);
    }
    client.SetProxyPort(proxy.Port());
    EXPECT_EQ(client.Run(HttpAction::Get, "http://u:secret@h/"), "0");
    const std::string log = client.Events({"Log"}) + client.Set("RecordToString");
    EXPECT_TRUE(Contains(log,
                         "Log(1,Sending Request: GET (HTTP 1.1) to http://u:xxxxxx@h/ via proxy "
                         "server '" +
                             proxy.Authority() + "' with credentials 'p\\xxxxxx' (Basic),Info)"));
    EXPECT_TRUE(Contains(log, "\r\nAuthorization: Basic xxxxxxxxxxxx\r\n"));
    EXPECT_TRUE(Contains(log, "Log(3,fine,ResponseBody)"));
    EXPECT_TRUE(Contains(log, "Set-Cookie: xxxx\r\nContent-Length"));
    EXPECT_FALSE(Contains(log, "secret") || Contains(log, "OnNlY3JldA") ||
                 Contains(log, "pzZWNyZXQ"))
        << log;
}

// From the first event, then from the second, and so on.
TEST(HttpEngineTest, InterruptFromEachEventEndsTheRequest) {
    for (const bool onWorker : {false, true}) {
        for (std::size_t target = 1;; ++target) {
            ReplyServer server({Moved("/b"), kOk, kOk}), next({kOk});
            TestClient client;
            client.Http().useWinInet = onWorker;
            client.Set("Loglevel=3");
            client.Set("FollowRedirects=1");
            ASSERT_EQ(client.SetPostData("data"), 0);
            ASSERT_EQ(client.SetUrl(server.Url()), 0);
            client.events.clear();
            client.onEvent = [&](auto, auto) {
                if (client.events.size() == target) {
                    EXPECT_EQ(client.DoAction(HttpAction::Get), 143);
                    EXPECT_EQ(client.DoAction(HttpAction::Interrupt), 0);
                }
            };
            const std::string result = client.Result(client.DoAction(HttpAction::Post));
            if (client.events.size() < target) {
                ASSERT_GT(target, 25u);
                break;
            }
            const bool beforeWorker = client.events[target - 1].starts_with("Log(");
            ASSERT_EQ(result, onWorker && !beforeWorker ? "12017 Internet Operation Cancelled."
                                                        : "301 Interrupted.")
                << client.events[target - 1];
            client.onEvent = nullptr;
            ASSERT_EQ(client.Fetch(HttpAction::Get, next.Url()), "fine");
        }
    }
}

// In every mode, a handler pulls away whatever the request stands on.
TEST(HttpEngineTest, HandlersMayChangeAnything) {
    const std::function<void(TestClient&)> kMischiefs[] = {
        [](TestClient& client) { client.ResetDefaults(); },
        [](TestClient& client) { (void)client.DoAction(HttpAction::Interrupt); },
        [](TestClient& client) { (void)client.SetUrl("http://127.0.0.1:1/"); },
        [](TestClient& client) { client.TakePostData({}); },
        [](TestClient& client) { client.DrainEvents(); },
    };
    for (const auto& mischief : kMischiefs) {
        for (const std::string_view mode : {"blocking", "connecting", "connected", "worker"}) {
            for (std::size_t target = 1, count = 1; target <= count; ++target) {
                SCOPED_TRACE(testing::Message() << &mischief - kMischiefs << mode << target);
                ReplyServer server({kOk, kOk});
                TestClient client;
                client.Set("KeepAlive=True");
                ASSERT_EQ(mode == "connected" ? client.Get(server.Url()) : 0, 0);
                ASSERT_EQ(client.SetPostData(Noise(100)), 0);
                client.Http().useWinInet = mode == "worker";
                client.SetTimeout(mode.starts_with("connect") ? -1 : 0, true);
                client.events.clear();
                client.endedActions.clear();
                client.onEvent = [&](auto, auto) {
                    if (client.events.size() == target) {
                        mischief(client);
                    }
                };
                (void)client.Post(server.Url());
                while (client.IsBusy()) {
                    client.DoEvents();
                }
                ASSERT_EQ(client.endedActions.size(), 1u);
                if (client.endedActions[0] == 0) {
                    EXPECT_EQ(client.Body(), "fine");
                    EXPECT_EQ(BodyOf(server.Request(mode == "connected" ? 1 : 0)), Noise(100));
                }
                count = std::max(client.events.size(), std::size_t{20});
            }
        }
    }
}

TEST(HttpEngineTest, TimeOutEndsTheRequest) {
    for (const bool onWorker : {false, true}) {
        ReplyServer silent({"HTTP/1.1 200 OK\r\n"}), next({kOk});
        TestClient client;
        client.Http().usePlatformClient = onWorker;
        client.Set("TimeoutInMilliseconds=True");
        client.SetTimeout(50, true);
        EXPECT_EQ(client.Run(HttpAction::Get, silent.Url()), "301 Timeout.");
        client.SetTimeout(0, true);
        EXPECT_EQ(client.Run(HttpAction::Get, next.Url()), "0");
    }
}

TEST(HttpEngineTest, OneDeadlineHoldsForLoginsAndRedirects) {
    const auto start = std::chrono::steady_clock::now();
    const peers::ScriptedPeer kdc({.onDatagram = [](const auto&) {}});
    ReplyServer server({});
    TestClient client;
    client.Set("UseInternalKerberos=1");
    client.SetTimeout(1, true);
    ASSERT_EQ(client.ReapplyAuthorization(5, "alice@EXAMPLE.TEST", "secret"), 0);
    ASSERT_EQ(client.Kerberos().SetRemotePort(kdc.Port()), 0);
    EXPECT_EQ(client.Run(HttpAction::Get, server.Url()), "301 Timeout.");
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(50));  // KDCs get 60

    // Twenty of these take longer than the operation may.
    const peers::ScriptedPeer slow({.onConnection = [](auto& connection) {
        connection.ReadThrough("\r\n\r\n");
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        connection.Send("HTTP/1.1 302 On\r\nLocation: /a\r\nContent-Length: 0\r\n\r\n");
    }});
    client.SetAuthScheme(0);
    for (const char* setting :
         {"AbsoluteTimeout=True", "FollowRedirects=1", "AllowIdenticalRedirectURL=True"}) {
        client.Set(setting);
    }
    EXPECT_EQ(client.Run(HttpAction::Get, "http://127.0.0.1:" + std::to_string(slow.Port())),
              "301 Timeout.");
}

TEST(HttpEngineTest, AsynchronousActionsGoOnInsideDoEvents) {
    ReplyServer server({kOk, Reply("500 Sorry")});
    TestClient client;
    client.Set("KeepAlive=True");
    client.SetTimeout(-1, true);
    const auto finish = [&] {
        return peers::WaitUntil([&] { return client.DoEvents() == 0 && !client.IsBusy(); });
    };
    MemoryStream stream("from a stream");
    client.Request().postStream = &stream;
    EXPECT_EQ(client.Post(server.Url()), 0);
    EXPECT_EQ(client.Post(server.Url()), 143);
    ASSERT_TRUE(finish());
    EXPECT_EQ(BodyOf(server.Request(0)) + client.Body(), "from a streamfine");

    EXPECT_EQ(client.Get(server.Url()), 0);  // on the open connection it leaves at once
    EXPECT_TRUE(Contains(server.Request(1), "Cookie: id=7"));
    ASSERT_TRUE(finish());
    EXPECT_EQ(client.Events({"Error"}), "Error(151,HTTP protocol error. 500 Sorry.) ");

    const peers::Port closed;
    const std::string nowhere = "http://127.0.0.1:" + std::to_string(closed.Number());
    EXPECT_EQ(client.Get(nowhere), 0);
    ASSERT_TRUE(finish());
    EXPECT_EQ(client.Get(server.Url()), 0);
    EXPECT_EQ(client.DoAction(HttpAction::Interrupt), 0);
    EXPECT_EQ(client.endedActions, (std::vector{0, 151, 10061, 301}));
    EXPECT_EQ(client.GetTimeout(), -1);
}

TEST(HttpEngineTest, TheTwoResetsLeaveDifferentThings) {
    TestClient client;
    for (const char* setting :
         {"FirewallType=3", "ProxyServer=p", "OtherHeaders=A: b", "UserAgent=u", "HTTPVersion=2.0",
          "KerberosToken=t", "ChunkSize=1"}) {
        client.Set(setting);
    }
    const auto state = [&] {
        std::string text;
        for (const char* name : {"FirewallType", "ProxyServer", "OtherHeaders", "UserAgent",
                                 "ALPNExtension", "Authorization", "ChunkSize"}) {
            text += client.Set(name) + "|";
        }
        return text;
    };
    EXPECT_EQ(state(), "3|p|A: b|u|h2,http/1.1|Negotiate t|1|");
    EXPECT_EQ(client.DoAction(HttpAction::Reset), 0);
    EXPECT_EQ(state(), "3|p||u|h2,http/1.1||1|");
    EXPECT_TRUE(client.ResetDefaults());
    EXPECT_EQ(state(), "3|p||Quorvel HTTP Component|||16384|");
}

}  // namespace
