// What the client sends, and how an upload ends.
#include "TempFolder.h"
#include "http/HttpTestTools.h"

namespace {

// The body "fine" is what later tests look for in an output stream, where exactly this text shows
// that the bytes of no other reply were mixed in.
const std::string kOk = Reply("200 OK", "", "fine");
const std::string kBadRequest = "151 HTTP protocol error. Invalid request.";
// More than the buffers of both sockets hold, so that an early reply is always early.
constexpr std::size_t kHuge = 48 << 20;

// The same client runs twice, first with its defaults and then with the optional fields filled.
// The whole request text is compared, so a header that merely changes its place fails the test.
TEST(HttpRequestTest, HeadHasItsFixedOrder) {
    ReplyServer server({kOk, kOk});
    TestClient client;
    // The fragment "#part" must stay behind, while "%20" goes out as written, neither decoded nor
    // encoded a second time.
    EXPECT_EQ(client.Run(HttpAction::Get, server.Url("/p%20q?a#part")), "0");
    EXPECT_EQ(server.Request(0),
              "GET /p%20q?a HTTP/1.1\r\nHost: " + server.Authority() +
                  "\r\nAccept-Encoding: gzip, deflate\r\n"
                  "User-Agent: Quorvel HTTP Component\r\nConnection: close\r\n\r\n");

    HttpRequest& request = client.Request();
    request.accept = "a", request.from = "f", request.referer = "r", request.pragma = "p";
    request.range = "1-", request.contentType = "t/t";
    // The Host in OtherHeaders must replace the client's own Host line instead of adding a second
    // one. The two line ends behind "X: y" must shrink to one, since an empty line there would end
    // the head before Content-Type and Content-Length.
    for (const char* setting : {"HTTPVersion=1.0", "KeepAlive=True", "UserAgent=u",
                                "HttpCookies=c=1", "IfModifiedSince=i", "AllowHTTPCompression=0",
                                "OtherHeaders=Host: h\r\nX: y\n\n", "TransferredRequest=ON"}) {
        client.Set(setting);
    }
    ASSERT_EQ(client.SetPostData("body"), 0);
    // The URL has no path, so "/" is requested. Its user part leaves the URL and becomes the
    // Authorization line: "me:pw" is "bWU6cHc=" in Base64.
    EXPECT_EQ(client.Run(HttpAction::Put, "http://me:pw@" + server.Authority()), "0");
    EXPECT_EQ(server.Request(1),
              "PUT / HTTP/1.0\r\nAuthorization: Basic bWU6cHc=\r\nAccept: a\r\nFrom: f\r\n"
              "User-Agent: u\r\nIf-Modified-Since: i\r\nReferer: r\r\nPragma: p\r\n"
              "Range: bytes=1-\r\nCookie: c=1\r\nConnection: Keep-Alive\r\nHost: h\r\nX: y\r\n"
              "Content-Type: t/t\r\nContent-Length: 4\r\n\r\nbody");
    // Without "=" the call reads a setting. The head and the body are recorded separately, and
    // joined they must equal what the server received, byte for byte.
    EXPECT_EQ(client.Set("SentHeaders") + client.Set("TransferredRequest"), server.Request(1));
    EXPECT_EQ(client.Set("HttpCookies"), "");
}

TEST(HttpRequestTest, ChunksAndProgressFollowThePieces) {
    ReplyServer server({kOk});
    TestClient client;
    client.Set("UseChunkedEncoding=True");
    client.Set("ChunkSize=500");
    MemoryStream stream("skip" + std::string(994, 's'));
    // Sending starts at the stream's current position: 994 of its 998 bytes count, and with the 6
    // bytes of post data the body has 1000.
    stream.position = 4;
    client.Request().postStream = &stream;
    ASSERT_EQ(client.SetPostData("abcdef"), 0);
    EXPECT_EQ(client.Run(HttpAction::Post, server.Url()), "0");
    // The post data goes first and is not merged with the stream, although a chunk could hold 500
    // bytes. Chunk sizes are hexadecimal: 1f4 is 500, and 1ee is the remaining 494.
    EXPECT_EQ(BodyOf(server.Request(0)), "6\r\nabcdef\r\n1f4\r\n" + std::string(500, 's') +
                                             "\r\n1ee\r\n" + std::string(494, 's') +
                                             "\r\n0\r\n\r\n");
    // The second value of Transfer is the running total without the chunk framing: 6, then 6 +
    // 500, then 1000. The upload ends at 91 percent here, so the percentage is not the plain share
    // of these 1000 bytes.
    EXPECT_EQ(client.Events({"Connected", "StartTransfer", "Transfer", "EndTransfer", "Status",
                             "Header", "Disconnected"}),
              "Connected(0,OK) StartTransfer(0) Transfer(0,6,1,0) Transfer(0,506,46,0) "
              "Transfer(0,1000,91,0) EndTransfer(0) Status(HTTP/1.1,200,OK) "
              "Header(Content-Length,4) StartTransfer(1) Transfer(1,4,100,4) EndTransfer(1) "
              "Disconnected(0,OK) ");
    EXPECT_EQ(stream.closes, 1);
    // The client closes the stream once and then drops the pointer, so a later action must be
    // given a new stream.
    EXPECT_EQ(client.Request().postStream, nullptr);
}

TEST(HttpRequestTest, FaultyRequestsFailBeforeConnecting) {
    ReplyServer server({});
    // A carriage return or line feed inside a value would start another header line, and an empty
    // line would end the head early. "Append=0" only fills the column where the URL is at fault.
    const struct {
        const char* setting;
        std::string url, result;
    } kCases[] = {
        {"UserAgent=a\r\nX: y", server.Url(), kBadRequest},
        {"Authorization=a\nb", server.Url(), kBadRequest},
        {"HttpCookies=a\rb", server.Url(), kBadRequest},
        {"OtherHeaders=A: b\r\n\r\nGET /", server.Url(), kBadRequest},
        {"OtherHeaders=A: b\rC: d", server.Url(), kBadRequest},
        {"Append=0", "http://127.0.0.1 x/", kBadRequest},
        {"Append=0", "http://", "152 No server specified in URL"},
        {"Append=0", "ftp://127.0.0.1/", "153 Specified URLScheme (ftp) is invalid."},
    };
    for (const auto& c : kCases) {
        // A new client for each case keeps a refused setting from causing the next result.
        TestClient client;
        client.Set(c.setting);
        EXPECT_EQ(client.Run(HttpAction::Post, c.url), c.result) << c.setting;
    }
    TestClient client;
    ASSERT_EQ(client.Request().attachedFile.SetAnsi("/no/such/file"), 0);
    EXPECT_EQ(client.Run(HttpAction::Post, server.Url()),
              "302 Can't open AttachedFile. (/no/such/file: No such file or directory)");
    MemoryStream endless;
    endless.claimedLength = -1;
    client.Request().postStream = &endless;
    EXPECT_EQ(client.Run(HttpAction::Post, server.Url()), kBadRequest);
    EXPECT_EQ(client.SetHttpVersion("1.2"), 202);
    EXPECT_EQ(client.DoAction(HttpAction::Get), 202);
    // This covers all the cases above: each fault must be found before a socket is opened.
    EXPECT_EQ(server.Connections(), 0);
}

TEST(HttpRequestTest, ShortSourceGetsNoLastChunk) {
    ReplyServer server({kOk});
    TestClient client;
    client.Set("UseChunkedEncoding=True");
    client.Set("KeepAlive=True");
    MemoryStream stream(std::string(300000, 's'));
    // The stream claims one byte more than it holds, so the shortage shows only after all 300000
    // bytes have been read.
    stream.claimedLength = 300001;
    client.Request().postStream = &stream;
    EXPECT_EQ(client.Post(server.Url()), 10);
    ASSERT_FALSE(client.IsSocketOpen());
    // A last chunk would make the cut body look complete to the receiver. Without it the
    // connection cannot carry another request, so it is closed in spite of KeepAlive.
    EXPECT_FALSE(server.Request(0).ends_with("0\r\n\r\n"));
}

TEST(HttpRequestTest, EarlyReplyIsEvaluatedOnceAfterTheUpload) {
    const std::string early(ReplyServer::kEarly), close(ReplyServer::kClose);
    // A success that comes early does not stop the upload, but a refusal does, and its status is
    // reported even if the server closes at once. An early success followed by a close is a
    // failure, because the body was not delivered.
    const struct {
        std::string reply, result;
        bool sendsAll;
    } kCases[] = {
        {early + kOk, "0", true},
        {early + Reply("413 Too Large"), "151 HTTP protocol error. 413 Too Large.", false},
        {early + Reply("413 Too Large") + close, "151 HTTP protocol error. 413 Too Large.", false},
        {early + kOk + close, "100", false},  // some socket error: the body did not go out
        // The GET that it asks for would succeed without the body.
        {early + Reply("303 See Other", "Location: /b\r\n"),
         "151 HTTP protocol error. 303 See Other.", false},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.reply);
        ReplyServer server({c.reply});
        TestClient client;
        client.Set("KeepAlive=True");
        client.Set("FollowRedirects=1");
        ASSERT_EQ(client.SetPostData(std::string(kHuge, 'b')), 0);
        // Only the beginning is compared, so "100" accepts every result that starts with these
        // digits, whichever socket error the system reports.
        EXPECT_EQ(client.Run(HttpAction::Post, server.Url()).substr(0, c.result.size()), c.result);
        // A body that stops halfway leaves the connection in the middle of a message, so it may
        // stay open only when everything was sent.
        ASSERT_EQ(client.IsConnected(), c.sendsAll);
        EXPECT_EQ(BodyOf(server.Request(0)).size() == kHuge, c.sendsAll);
    }
}

// A receiver could take an empty message for the real one.
TEST(HttpRequestTest, HeldBackBodyFollowsWhateverAnswersTheQuestion) {
    const std::string close(ReplyServer::kClose);
    // The question may be answered by success, a redirect, a refusal, a closed connection or
    // silence. In each case the body must follow to the original address; the redirect to "/done"
    // is not taken.
    for (const std::string& reply : {Reply("200 OK"), Reply("303 See Other", "Location: /done\r\n"),
                                     Reply("405 No HEAD here"), close, std::string()}) {
        ReplyServer server({reply, kOk});
        TestClient client;
        client.SetTimeout(reply.empty() ? 6 : peers::kPatienceSeconds, true);  // half is waited
        client.Set("FollowRedirects=1");
        client.Set("OtherHeaders=Message-Id: 1\r\nHost: partner.test");
        client.Set("HttpCookies=a=b");
        client.SetAuthScheme(1);
        MemoryStream output;
        client.Request().outputStream = &output;
        ASSERT_EQ(client.SetPostData("payload"), 0);
        EXPECT_EQ(client.Run(HttpAction::Post, server.Url()), "0");
        const std::string question = server.Request(0), message = server.Request(1);
        EXPECT_TRUE(question.starts_with("HEAD / "));
        EXPECT_FALSE(Contains(question, "Message-Id"));
        for (const std::string& request : {question, message}) {
            EXPECT_TRUE(Contains(request, "Host: partner.test\r\n"));
            EXPECT_FALSE(Contains(request, "Host: 127"));
        }
        EXPECT_TRUE(Contains(message, "Message-Id: 1\r\n") && Contains(message, "Cookie: a=b\r\n"));
        EXPECT_EQ(BodyOf(message), "payload");
        // The output holds the reply to the message alone, nothing from the question.
        EXPECT_EQ(output.bytes, "fine");
    }
}

// A server that ends each connection behind its first reply was asked again and again.
TEST(HttpRequestTest, TheQuestionIsAskedOnce) {
    // The replies continue across connections: the first answers the question, the second ends the
    // connection under the next request, and the third must meet the repeated POST, not another
    // question.
    ReplyServer server({Reply("200 OK"), std::string(ReplyServer::kClose), kOk});
    TestClient client;
    client.Set("UseSystemSSPI=False");
    ASSERT_EQ(client.ReapplyAuthorization(4, "me", "pw"), 0);
    ASSERT_EQ(client.SetPostData("payload"), 0);
    EXPECT_EQ(client.Run(HttpAction::Post, server.Url()), "0");
    EXPECT_TRUE(server.Request(2).starts_with("POST "));
}

TEST(HttpRequestTest, StreamIsRewoundForARedirectOrTheActionFails) {
    const std::string moved = Reply("307 Moved", "Location: /b\r\n");
    ReplyServer server({moved, kOk, moved});
    TestClient client;
    client.Set("FollowRedirects=1");
    MemoryStream stream("skip the rest"), broken("once");
    stream.position = 5;
    client.Request().postStream = &stream;
    EXPECT_EQ(client.Run(HttpAction::Post, server.Url()), "0");
    // Rewinding means going back to position 5, where the upload began, and not to the start of
    // the stream.
    EXPECT_EQ(BodyOf(server.Request(1)), "the rest");
    EXPECT_EQ(stream.closes, 1);

    broken.isBroken = true;
    client.Request().postStream = &broken;
    EXPECT_EQ(client.Post(server.Url()), 8);
    // Two requests belong to the first action and one to the second. No fourth one follows the
    // redirect with a body that could not be read again.
    EXPECT_EQ(server.RequestCount(), 3u);
}

}  // namespace
