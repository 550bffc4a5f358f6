// Replies: the parser alone, then what the client makes of them.
#include "TempFolder.h"
#include "http/HttpTestTools.h"
#include "http/ResponseLog.h"
#include "http/reply/ResponseParser.h"
#include "http/reply/TranscriptMask.h"

using namespace std::string_literals;

namespace {

const std::string kClose(ReplyServer::kClose);
const std::string kChunked = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n";
const std::string kCannotInflate = "151 Could not decompress content.";

// What the expression makes of the bytes `text` in Python.
std::string Python(const std::string& expression) {
    // The bytes go through stdout.buffer because Python's text output would encode them. A failure
    // is noted with EXPECT, as ASSERT cannot be used in a function that returns a value.
    const peers::Result result = peers::Run(
        {{"python3", "-c",
          "import sys, gzip, zlib; text = b'hello'; sys.stdout.buffer.write(" + expression + ")"}});
    EXPECT_EQ(result.exitCode, 0) << result.errors;
    return result.output;
}

// Turns a parser run into one comparable string: the logged events, with "+" for bytes left behind
// the reply, or just the error code, in which case the events logged so far are dropped.
std::string Parse(std::string_view bytes, std::size_t pieceSize) {
    ResponseLog log;
    ResponseParser parser(log, false);
    const int code = FeedInPieces(bytes, pieceSize, [&](auto piece) { return parser.Feed(piece); });
    return code != 0 ? std::to_string(code) : log.text + (parser.HasSurplus() ? "+" : "");
}

TEST(HttpResponseTest, TranscriptMasksSecretsWholeAndByteByByte) {
    // In a cookie header the value is masked, folded line included, while spaces and line ends
    // stay. The fold under "X" stays readable, and so does "12:34" behind the empty line, which
    // only looks like a header. In the HTTP/2 case "abc" and "f" are masked and the data "de" is
    // not; the lengths never change.
    const struct {
        bool isHttp2;
        std::string bytes, shown;
    } kCases[] = {
        {false, "HTTP/1.1 200 OK\r\nset-cookie : a=b; c\r\n\td\r\nX: e\r\n f\r\n\r\n12:34",
         "HTTP/1.1 200 OK\r\nset-cookie : xxxx x\r\n\tx\r\nX: e\r\n f\r\n\r\n12:34"},
        // SETTINGS, HEADERS, DATA and CONTINUATION.
        {true, "\0\0\0\4\0\0\0\0\0\0\0\3\1\4\0\0\0\1abc\0\0\2\0\0\0\0\0\1de\0\0\1\11\4\0\0\0\1f"s,
         "\0\0\0\4\0\0\0\0\0\0\0\3\1\4\0\0\0\1xxx\0\0\2\0\0\0\0\0\1de\0\0\1\11\4\0\0\0\1x"s},
    };
    for (const auto& c : kCases) {
        // Single bytes split every name, line end and frame head, so the mask must carry its state
        // from one call to the next.
        for (const std::size_t pieceSize : {c.bytes.size(), std::size_t{1}}) {
            TranscriptMask mask;
            std::string shown;
            EXPECT_EQ(FeedInPieces(c.bytes, pieceSize,
                                   [&](auto piece) {
                                       shown += mask.Mask(piece, c.isHttp2);
                                       return 0;
                                   }),
                      0);
            EXPECT_EQ(shown, c.shown);
        }
    }
}

TEST(HttpResponseTest, ParserReadsWholeAndByteByByte) {
    const std::string chunkedHead = "HTTP/1.1|200|OK[Transfer-Encoding=chunked]<body>";
    const std::string longValue(9000, 'v');
    std::string manyInterim;
    // Each interim reply is small and valid by itself. Only their sum passes the limit, so the
    // parser must count header bytes across them.
    while (manyInterim.size() <= kMostHeaderBytes) {
        manyInterim += "HTTP/1.1 100 Continue\r\n\r\n";
    }
    // Bare line feeds are accepted, and a folded line is logged with an empty name. Equal lengths
    // given twice are fine, but 1 beside 2 is an error. Chunk size "A" is 10, which covers "1234",
    // the line end and "7890"; the extension and the trailer are not logged. The size with 17
    // hexadecimal digits is 2 to the power of 64, one more than 64 bits hold. Statuses 204 and 304
    // end without a body, whatever length is announced.
    const std::pair<std::string, std::string> kCases[] = {
        {"HTTP/1.1 103 Early\r\nHint: x\r\n\r\nHTTP/1.0 204 No Content\nA:\t b\n c\n\n",
         "<interim>HTTP/1.0|204|No Content[A=b][=c]<body><end>"},
        {Reply("200 OK", "Content-Length: 2\r\nL: " + longValue + "\r\n", "ab") + "c",
         "HTTP/1.1|200|OK[Content-Length=2][L=" + longValue + "][Content-Length=2]<body>ab<end>+"},
        {"HTTP/1.1 200 OK\r\nContent-Length : 2\r\n\r\nab",
         "HTTP/1.1|200|OK[Content-Length=2]<body>ab<end>"},
        {kChunked + "A;x=y\r\n1234\r\n7890\r\n0\r\nT: v\r\n\r\n",
         chunkedHead + "1234\r\n7890<end>"},
        {"HTTP/1.1 304 Same\r\nContent-Length: 9\r\n\r\n",
         "HTTP/1.1|304|Same[Content-Length=9]<body><end>"},
        {"no status\r\n", "no status\r\n"},
        {kChunked + "x\r\n", "151"},
        {kChunked + "\r\n", "151"},
        {kChunked + "-1\r\n", "151"},
        {kChunked + "10000000000000000\r\n", "151"},
        {kChunked + "1\r\nab\r\n", "151"},
        {kChunked + "0\r\nT: " + std::string(kMostHeaderBytes, 'v'), "151"},
        {Reply("200 OK", "Content-Length: 1\r\n", "ab"), "151"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 2x\r\n", "151"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: gzip, chunked\r\n", "151"},
        {manyInterim, "151"},
    };
    for (const auto& [bytes, expected] : kCases) {
        EXPECT_EQ(Parse(bytes, bytes.size()), expected) << bytes.substr(0, 80);
        EXPECT_EQ(Parse(bytes, 1), expected) << bytes.substr(0, 80);
    }
}

TEST(HttpResponseTest, ContentCodingsAreCheckedToTheirEnd) {
    const std::string gzip = Python("gzip.compress(text)"), zlib = Python("zlib.compress(text)");
    std::string damaged = gzip;
    // A gzip stream ends with a four-byte checksum and a four-byte length. The fifth byte from the
    // end is the last of the checksum, so the text still unpacks and only the final check can
    // fail.
    damaged[damaged.size() - 5] ^= 1;
    const struct {
        std::string coding, bytes, result, body;
    } kCases[] = {
        {"GZIP", gzip, "0", "hello"},
        {"x-gzip", gzip, "0", "hello"},
        {"deflate", zlib, "0", "hello"},
        {"deflate", zlib.substr(2, zlib.size() - 6), "0", "hello"},
        {"gzip", "", "0", ""},
        {"gzip", gzip.substr(0, gzip.size() - 1), kCannotInflate, "hello"},
        {"gzip", damaged, kCannotInflate, "hello"},
        {"deflate", "x", kCannotInflate, ""},
        {"gzip", "this is not gzip", "102 The GZIP header is invalid.", ""},
    };
    for (const auto& c : kCases) {
        const std::string reply =
            Reply("200 OK", "Content-Encoding: " + c.coding + "\r\n", c.bytes);
        ReplyServer server({reply});
        TestClient client;
        EXPECT_EQ(client.Run(HttpAction::Get, server.Url()), c.result);
        // Text that was unpacked before the fault appeared has already been handed on, so a body
        // may be there although the action failed.
        EXPECT_EQ(client.Body(), c.body);
        EXPECT_TRUE(client.Response().inflated);
        EXPECT_EQ(Parse(reply, 1).ends_with(c.body + "<end>"), c.result == "0");
    }
    // The limit applies to the unpacked size: "hello" has five bytes, so 5 is just enough and 4 is
    // refused.
    for (const int limit : {4, 5}) {
        ContentDecoder decoder(ContentCoding::Gzip, limit);
        EXPECT_EQ(decoder.Feed(gzip, [](auto) { return 0; }), limit == 5 ? 0 : 151);
    }
}

TEST(HttpResponseTest, CutReplyFailsUnlessOnlyTheCloseEndsIt) {
    const std::string untilClose = "HTTP/1.0 200 OK\r\n\r\n";
    for (const std::string& whole :
         {Reply("200 OK", "", "body"), kChunked + "2\r\nab\r\n0\r\n\r\n", untilClose + "body"}) {
        std::vector<std::string> replies;
        // Cuts the reply at every position, from nothing at all up to the full text, and closes
        // the connection there.
        for (std::size_t cut = 0; cut <= whole.size(); ++cut) {
            replies.push_back(whole.substr(0, cut) + kClose);
        }
        ReplyServer server(replies);
        TestClient client;
        for (const std::string& reply : replies) {
            // With neither a length nor chunks, the close is the only end mark. Any cut behind the
            // complete head then counts as whole, even with an empty body.
            const bool isWhole = reply == whole + kClose || reply.starts_with(untilClose);
            EXPECT_EQ(client.Run(HttpAction::Get, server.Url()),
                      isWhole ? "0" : "10057 Connection closed.")
                << reply;
        }
    }
}

TEST(HttpResponseTest, OwnCloseDoesNotEndAReply) {
    ReplyServer server({"HTTP/1.0 200 OK\r\n\r\nthe start"});
    TestClient client;
    client.onEvent = [&](std::string_view name, auto) {
        if (name == "Transfer") {
            // This reply also lasts until the connection closes, but here the client closes it
            // itself in the middle. Taking that for the server's end would report "the start" as a
            // complete body.
            client.DoClose(0);
        }
    };
    EXPECT_EQ(client.Get(server.Url()), 10057);
}

TEST(HttpResponseTest, OnlySuccessfulBodiesReachFileAndStream) {
    const std::string ok = Reply("200 OK", "", "0123456789"), empty = Reply("200 OK"),
                      none = "HTTP/1.1 204 No Content\r\n\r\n";
    // The order must match the calls below: three for the 404, the first write and the append,
    // then twice empty, 204 and HEAD, and three for the local failures.
    ReplyServer server({Reply("404 Not Found", "", "0123456789"), ok, ok, empty, none, empty, empty,
                        none, empty, ok, ok, ok});
    const TempFolder folder;
    TestClient client;
    client.Set("LocalFile=" + folder.At("out"));
    client.Set("MaxTransferredData=4");
    EXPECT_EQ(client.Run(HttpAction::Get, server.Url()), "151 HTTP protocol error. 404 Not Found.");
    // The limit of 4 shortens only the text that is kept; the count still covers all ten bytes.
    EXPECT_EQ(client.Set("TransferredData") + "|" + client.Set("BytesTransferred"), "0123|10");
    EXPECT_FALSE(std::filesystem::exists(folder.At("out")));
    EXPECT_EQ(client.Get(server.Url()), 0);
    client.Set("Append=True");
    EXPECT_EQ(client.Get(server.Url()), 0);
    // The file must hold both bodies, twenty characters in all. Joining the client's own body to
    // it shows that this stays empty while a file is written.
    EXPECT_EQ(folder.Content("out") + client.Body(), "01234567890123456789");
    client.Set("Append=False");
    for (const char* path : {"UseWinInet=True", "UseWinInet=False"}) {
        client.Set(path);
        for (const HttpAction action : {HttpAction::Get, HttpAction::Get, HttpAction::Head}) {
            folder.Put("out", "old");
            EXPECT_EQ(client.Run(action, server.Url()), "0");
            // A successful GET without content still replaces the old file with an empty one,
            // while HEAD, which asks for no content, must leave it alone.
            EXPECT_EQ(folder.Content("out"), action == HttpAction::Head ? "old" : "");
        }
    }

    client.Set("LocalFile=" + folder.At("no/folder"));
    const std::string unopened = "Can't open local file for writing. (" + folder.At("no/folder") +
                                 ": No such file or directory)";
    EXPECT_EQ(client.Run(HttpAction::Get, server.Url()), "302 " + unopened);
    // This device can be opened, but each write to it fails for lack of space, so the error
    // differs from the 302 of a file that cannot be opened.
    client.Set("LocalFile=/dev/full");
    const std::string unwritten =
        "Error writing to LocalFile. (/dev/full: No space left on device)";
    EXPECT_EQ(client.Run(HttpAction::Get, server.Url()), "7 " + unwritten);
    client.Set("LocalFile=");
    MemoryStream broken;
    broken.isBroken = true;
    client.Request().outputStream = &broken;
    EXPECT_EQ(client.Get(server.Url()), 7);
    EXPECT_EQ(broken.closes, 1);
    // The expected list holds the three local failures and no entry for the 404 at the start,
    // which shows only in the result of its action.
    EXPECT_EQ(client.Events({"Error"}), "Error(302," + unopened + ") Error(7," + unwritten +
                                            ") "
                                            "Error(7,Error writing to LocalFile.) ");
}

// A server without end kept us reading for ever.
TEST(HttpResponseTest, ReplyBeyondTheLimitIsRefused) {
    // One chunk of five bytes and then nothing, not even a last chunk. The refusal must come from
    // the size alone, since the end of the reply never arrives.
    const std::string endless = "Transfer-Encoding: chunked\r\n\r\n5\r\nabcde\r\n";
    // The body of a redirect is limited as well, although the client would not hand it on.
    for (const std::string status : {"200 OK\r\n", "302 On\r\nLocation: /b\r\n"}) {
        for (const char* setting : {"UseWinInet=False", "UseWinInet=True", "LocalFile=/dev/null"}) {
            ReplyServer server({"HTTP/1.1 " + status + endless, Reply("200 OK", "", "four")});
            TestClient client;
            client.Set("FollowRedirects=1");
            client.Set(setting);
            client.Http().maxTransferredData = 4;
            client.Http().refusesLongReplies = true;
            EXPECT_EQ(client.Run(HttpAction::Get, server.Url()),
                      "151 HTTP protocol error. The response is too large.");
            client.Set("LocalFile=");
            // Exactly four bytes are still allowed. Receiving them also shows that the redirect
            // was not followed, because that would have used up this reply.
            EXPECT_EQ(client.Fetch(HttpAction::Get, server.Url()), "four");
        }
    }
}

TEST(HttpResponseTest, ConnectionIsKeptOnlyWhenItIsClean) {
    // HTTP/1.1 keeps a connection unless told otherwise, while HTTP/1.0 must ask for it. Trailers
    // have to be read to their end first. Surplus bytes rule out a second use, as the next reply
    // would seem to begin with them.
    const std::pair<std::string, bool> kCases[] = {
        {Reply("404 Not Found", "", "a"), true},
        {kChunked + "0\r\nTrailer: v\r\n\r\n", true},
        {"HTTP/1.0 200 OK\r\nConnection: Keep-Alive\r\nContent-Length: 0\r\n\r\n", true},
        {"HTTP/1.0 200 OK\r\nContent-Length: 0\r\n\r\n", false},
        {Reply("404 Not Found", "Connection: close\r\n"), false},
        {Reply("200 OK", "", "a") + "surplus", false},
        {Reply("101 Switching"), false},
    };
    for (const auto& [reply, isKept] : kCases) {
        ReplyServer server({reply, Reply("200 OK", "", "second")});
        TestClient client;
        client.Set("KeepAlive=True");
        client.Run(HttpAction::Get, server.Url());
        EXPECT_EQ(client.Fetch(HttpAction::Get, server.Url()), "second") << reply;
        EXPECT_EQ(server.Connections(), isKept ? 1 : 2) << reply;
    }
}

// It closes as the next request sets out, which is then sent again: a partner would not get it.
// Once it has begun to answer, or has the whole body, nobody knows what it has done with it.
TEST(HttpResponseTest, RequestOutlivesTheEndOfAKeptConnection) {
    const struct {
        std::string answer;
        bool isRepeated;
    } kCases[] = {{kClose, true}, {"HTTP/1.1 2" + kClose, false}};
    const std::string body(8 << 20, 'b');  // more than the server's system takes for it
    for (const HttpAction action : {HttpAction::Get, HttpAction::Post}) {
        // With -1 the action may still be running when Run returns, so the results are read only
        // after the wait below.
        for (const int timeout : {peers::kPatienceSeconds, -1}) {
            for (const auto& [answer, isRepeated] : kCases) {
                SCOPED_TRACE(answer + std::to_string(timeout));
                ReplyServer server({Reply("200 OK"), answer, Reply("200 OK", "", "heard")});
                TestClient client;
                client.Set("KeepAlive=True");
                // The first exchange leaves a kept connection behind; only on such a connection
                // may a request be repeated.
                ASSERT_EQ(client.Get(server.Url()), 0);
                client.SetTimeout(timeout, true);
                ASSERT_EQ(client.SetPostData(body), 0);
                client.Run(action, server.Url());
                ASSERT_TRUE(
                    peers::WaitUntil([&] { return client.DoEvents() == 0 && !client.IsBusy(); }));
                EXPECT_EQ(client.Body(), isRepeated ? "heard" : "");
                EXPECT_EQ(server.Connections(), isRepeated ? 2 : 1);
                EXPECT_EQ(client.endedActions.back() == 0, isRepeated);
                if (isRepeated && action == HttpAction::Post) {
                    // The repeated request must carry the body from its beginning, not just the
                    // part that the first attempt left unsent.
                    EXPECT_EQ(BodyOf(server.Request(2)).size(), body.size());
                }
            }
        }
    }
    // Here the server takes the entire request and closes without a word. The third reply would
    // let a repeat succeed, so the count of two shows that the order was not sent twice, whether
    // it is small or large.
    for (const std::string& order : {std::string("order"), body}) {
        ReplyServer taking({Reply("200 OK"), std::string(ReplyServer::kTaken), Reply("200 OK")});
        TestClient client;
        client.Set("KeepAlive=True");
        ASSERT_EQ(client.Get(taking.Url()), 0);
        ASSERT_EQ(client.SetPostData(order), 0);
        EXPECT_EQ(client.Run(HttpAction::Post, taking.Url()), "10057 Connection closed.");
        EXPECT_EQ(taking.RequestCount(), 2u);
    }
    // On a new connection the close is a plain failure: the request is not repeated, although a
    // good reply is waiting.
    ReplyServer server({kClose, Reply("200 OK")});
    TestClient client;
    EXPECT_NE(client.Get(server.Url()), 0);
}

}  // namespace
