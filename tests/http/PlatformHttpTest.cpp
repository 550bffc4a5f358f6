// What is special about the path with the worker thread.
#include "TempFolder.h"
#include "http/HttpTestTools.h"

namespace {

struct PlatformClient : TestClient {
    PlatformClient() { Set("UsePlatformHTTPClient=True"); }
};

TEST(PlatformHttpTest, ReportsComeInOrderOnTheCallersThread) {
    ReplyServer server({"HTTP/1.1 100 Go\r\n\r\n" + Reply("404 Not Found", "", Noise(4500))});
    const TempFolder folder;
    PlatformClient client;
    client.Set("LocalFile=" + folder.Put("out", "old"));
    client.Set("Append=True");
    client.Set("MaxTransferredData=1000");
    client.onEvent = [caller = std::this_thread::get_id()](auto name, auto arguments) {
        EXPECT_EQ(std::this_thread::get_id(), caller);
        EXPECT_TRUE(name != "Transfer" || arguments[3].Length() <= 2000);
    };
    EXPECT_EQ(client.Run(HttpAction::Delete, server.Url()), "151 404 Not Found");
    EXPECT_TRUE(server.Request(0).starts_with("DELETE / "));
    EXPECT_FALSE(Contains(server.Request(0), "Accept-Encoding"));
    EXPECT_EQ(
        client.Events({"Connected", "StartTransfer", "EndTransfer", "Header", "Disconnected"}),
        "Connected(0,OK) StartTransfer(0) EndTransfer(0) Header(Content-Length,4500) "
        "StartTransfer(1) EndTransfer(1) Disconnected(0,OK) ");
    EXPECT_TRUE(Contains(client.Events({"Transfer"}), "Transfer(1,4500,100,"));
    const std::string steps = client.Events({"SSLStatus"});
    EXPECT_TRUE(steps.starts_with("SSLStatus(Looking up the IP address) "));
    EXPECT_TRUE(Contains(steps, "(100 level)"));
    EXPECT_TRUE(steps.ends_with("(Successfully closed the connection to the server.) "));
    EXPECT_TRUE(folder.Content("out") == "old" + Noise(4500) &&
                client.Body() == Noise(4500).substr(0, 1000));
}

TEST(PlatformHttpTest, FailuresHaveItsOwnNumbers) {
    const std::string close(ReplyServer::kClose);
    const std::pair<std::string, std::string> kCases[] = {
        {"HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\na" + close,
         "12031 Internet Connection Reset."},
        {"HTTP/1.1 200 OK\r\nContent-Length: x\r\n\r\n", "12152 Http Invalid Server Response."},
        {Reply("302 Found"), "12156 Http Redirect Failed."},
        {Reply("302 Found", "Location: https://127.0.0.1/\r\n"), "151 302 Found"},
        {Reply("200 OK", "L: " + std::string(3960, 'v') + "\r\n"), "0"},
        {Reply("200 OK", "L: " + std::string(3961, 'v') + "\r\n"),
         "122 [122] (no description available)"},
    };
    PlatformClient client;
    client.Set("FollowRedirects=2");
    for (const auto& [reply, result] : kCases) {
        ReplyServer server({reply});
        EXPECT_EQ(client.Run(HttpAction::Get, server.Url()), result);
    }
    EXPECT_EQ(client.Set("TransferredHeaders"), "");
    const peers::Port closed;
    EXPECT_EQ(client.Get("http://127.0.0.1:" + std::to_string(closed.Number())), 12029);
    EXPECT_EQ(client.Get("http://[:]/"), 12007);
    EXPECT_EQ(client.Run(HttpAction::Get, "ftp://h/"), "153 Specified URLScheme is invalid.");

    ReplyServer server({Reply("200 OK")});
    MemoryStream stream("short");
    stream.claimedLength = 6;
    client.Request().postStream = &stream;
    EXPECT_EQ(client.Post(server.Url()), 10);
    client.Set("OtherHeaders=A: b\r\n\r\nC: d");
    EXPECT_EQ(client.Run(HttpAction::Get, server.Url()),
              "151 HTTP protocol error. Invalid request.");
}

// A setting that it ignored sent login and payload in the clear, past the proxy, or to another
// host.
TEST(PlatformHttpTest, ObeysTheSettingsOfTheOtherPath) {
    for (const bool onWorker : {false, true}) {
        ReplyServer proxy({"HTTP/1.1 200 Go on\r\n\r\n", Reply("200 OK")});
        TestClient client;
        for (const std::string setting :
             {"CodePage=1250", "FirewallHost=127.0.0.1", "FirewallType=1", "FirewallUser=fw",
              "Authorization=Key k", "HttpCookies=a=b", "UseChunkedEncoding=True",
              "AllowHTTPCompression=0"}) {
            client.Set(setting);
        }
        client.Firewall().port = proxy.Port();
        client.Request().range = "1-";
        client.Http().useWinInet = onWorker;
        ASSERT_EQ(client.SetPostData("data"), 0);
        EXPECT_EQ(client.Run(HttpAction::Post, "http://a\xB3.example:1/p"), "0") << onWorker;
        EXPECT_TRUE(Contains(proxy.Request(0), "CONNECT xn--a-ela.example:1 "));
        EXPECT_TRUE(Contains(proxy.Request(0), "Proxy-Authorization: Basic Znc6"));  // "fw:"
        const std::string request = proxy.Request(1);
        for (const char* line : {"Authorization: Key k\r\n", "Cookie: a=b\r\n",
                                 "Range: bytes=1-\r\n", "\r\n4\r\ndata\r\n0\r\n\r\n"}) {
            EXPECT_TRUE(Contains(request, line)) << onWorker << request;
        }
    }
}

// The worker has no Timeout, and asked for longer than its caller waited.
TEST(PlatformHttpTest, MessageFollowsAnUnansweredQuestionInTime) {
    ReplyServer server({std::string(), Reply("200 OK")});
    PlatformClient client;
    client.SetTimeout(6, true);  // half is waited
    client.SetAuthScheme(1);
    ASSERT_EQ(client.SetPostData("payload"), 0);
    EXPECT_EQ(client.Run(HttpAction::Post, server.Url()), "0");
    EXPECT_TRUE(server.Request(0).starts_with("HEAD "));
    EXPECT_TRUE(server.Request(1).ends_with("payload"));
}

TEST(PlatformHttpTest, KeepsCookiesOfItsOwnForOneServer) {
    const std::string ok = Reply("200 OK", "Set-Cookie: id=7\r\n");
    ReplyServer server({ok, ok, ok, ok}), other({Reply("200 OK")});
    PlatformClient client;
    EXPECT_EQ(client.Get(server.Url()), 0);
    ASSERT_EQ(client.Cookies().SetValue(0, "ignored"), 0);
    EXPECT_EQ(client.Get(server.Url()), 0);
    EXPECT_TRUE(Contains(server.Request(1), "Cookie: id=7\r\n"));
    client.Set("UseWinInetCookies=False");
    EXPECT_EQ(client.Get(server.Url()), 0);
    client.Set("UseWinInetCookies=True");
    EXPECT_EQ(client.Get(other.Url()), 0);
    EXPECT_EQ(client.Get(server.Url()), 0);
    EXPECT_FALSE(Contains(server.Request(2) + other.Request(0) + server.Request(3), "Cookie"));
}

}  // namespace
