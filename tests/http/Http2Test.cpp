// HPACK and the frames, without a socket.
#include <fstream>
#include <sstream>

#include "http/HttpTestTools.h"
#include "http/ResponseLog.h"
#include "http/http2/Http2Connection.h"
#include "runtime/codec/Escapes.h"

namespace {

using namespace std::string_literals;

// Takes hex with spaces between groups. The argument is a copy because the spaces are erased in
// place.
std::string Bytes(std::string hex) {
    std::erase(hex, ' ');
    ByteString bytes;
    EXPECT_EQ(bytes.AppendHexDecoded(hex.c_str()), 0);
    return std::string(bytes.View());
}

// The order matters: the values are the type numbers on the wire, from 0 for Data to 9 for More,
// which is CONTINUATION. Type(15) in the cases below stands for a type that nobody knows.
enum Type { Data, Headers, Priority, Reset, Settings, Push, Ping, GoAway, Window, More };

// Puts the nine-byte header before the payload: three bytes of length, one of type, one of flags,
// four of stream. The stream's top bit is kept, so that a case can set the reserved bit.
std::string Frame(Type type, int flags, std::uint32_t stream, const std::string& payload = "") {
    return Bytes(FormatText("%06zx%02x%02x%08x", payload.size(), type, flags, stream)) + payload;
}

// A line of the table is either a new limit or the expected block and its fields. Encoder and
// decoder live through all lines, since later blocks refer to entries that earlier ones added; the
// lines cannot be reordered.
TEST(Http2Test, HpackAgreesWithAnotherCoderAcrossEvictions) {
    std::ifstream table(TEST_DATA "/http/hpack.txt");
    HpackEncoder encoder;
    HpackDecoder decoder;
    int blocks = 0;
    for (std::string line, block, word; std::getline(table, line);) {
        std::istringstream words(line);
        if (words >> block; block == "limit") {
            words >> word;
            // The decoder is not told. It has to learn the new size from the block that follows.
            encoder.LimitTable(static_cast<std::uint32_t>(std::stoul(word)));
            continue;
        }
        HpackFields fields, decoded;
        while (words >> word) {
            const std::size_t colon = word.find(':');
            // Name and value are in hex, so the first colon is the separator even for a name such
            // as ":status".
            fields.push_back({Bytes(word.substr(0, colon)), Bytes(word.substr(colon + 1))});
        }
        std::string encoded;
        encoder.Encode(fields, "", encoded);
        ASSERT_EQ(HexText(encoded), block) << blocks;
        std::size_t room = SIZE_MAX;
        ASSERT_EQ(decoder.Decode(Bytes(block), room, decoded), HpackDecoder::Result::Done);
        ASSERT_TRUE(decoded == fields);
        ++blocks;
    }
    // Without this count, a table that could not be opened would pass with no block compared.
    EXPECT_EQ(blocks, 16);
    std::string twice;
    HpackEncoder().Encode({{"authorization", ""}, {"authorization", "a"}, {"authorization", "a"}},
                          "Authorization, cookie", twice);
    // 97 is entry 23 of the static table, the name with an empty value. 0f08 is a literal that
    // must not be indexed, with name 15 + 8 = 23, and 811f is a Huffman-coded "a". The same bytes
    // come twice, so the first value did not enter the dynamic table.
    EXPECT_EQ(twice, Bytes("97 0f08811f 0f08811f"));
}

// A connection with its first request, on stream 1, already started. Without a body the request's
// head also ends the client's side of the stream.
struct Talk {
    explicit Talk(bool hasBody = false, int window = 65535) : connection(window) {
        EXPECT_EQ(connection.StartRequest({{{":method", "GET"}}, "", !hasBody, false}, log), 0);
    }
    std::string TakeOutput() {
        // Copied and then consumed, so that the next call gives just what was written since.
        const std::string output(connection.Output());
        connection.ConsumeOutput(output.size());
        return output;
    }
    // Gives the log on success, otherwise the code and the error text. The log keeps growing over
    // several calls.
    std::string Play(std::string_view frames, std::size_t pieceSize = SIZE_MAX / 2) {
        const int code =
            FeedInPieces(frames, pieceSize, [&](auto piece) { return connection.OnDataIn(piece); });
        return code == 0 ? log.text : std::to_string(code) + " " + connection.ErrorText();
    }

    ResponseLog log;
    Http2Connection connection;
};

// Flag 4 ends the header block and flag 1 the stream, so this head leaves the body open until
// kEnd, an empty DATA frame, closes it.
const std::string kHead = Frame(Headers, 4, 1, "\x88");  // status 200
const std::string kEnd = Frame(Data, 1, 1);

TEST(Http2Test, FramesFollowTheirRulesWholeAndByteByByte) {
    const std::string ok = "[:status=200]<body>", protocol = "1 PROTOCOL_ERROR";
    const std::string badReply = "151 HTTP protocol error. Invalid response.";
    const std::string reset = "162 HTTP/2 Protocol Error: Stream reset. ";
    // 5c is name 28 of the static table, content-length, and its value is "1". The cases follow it
    // with no byte and with two, and both must fail.
    const std::string lengthOfOne = Frame(Headers, 4, 1, Bytes("88 5c0131"));
    std::string emptyFragments, pings;
    for (int i = 0; i < 30000; ++i) {
        emptyFragments += Frame(More, 0, 1);
        // The fragments carry no header bytes, so a limit on header size alone would not stop
        // them. A ping asks for an answer, and nothing here consumes the output, so the answers
        // pile up.
        pings += i < 4000 ? Frame(Ping, 0, 0, "12345678") : "";
    }
    // Byte be is index 62, the newest entry of the dynamic table, so it repeats the last field
    // that was added. In the case with 2,000 of them, each byte stands for a field of 127
    // characters, some 254,000 in all, which has to be refused. In the first case, 3 is the
    // padding length: "ab" is the data and the three zeros are dropped.
    const std::pair<std::string, std::string> kCases[] = {
        {kHead + Frame(Data, 8, 1, "\3ab\0\0\0"s) + Frame(Type(15), 0, 1, "x") +
             Frame(Data, 0, 0x80000001, "c"),
         ok + "abc"},
        // An interim reply; a padded head whose field spans two frames; trailers.
        {Frame(Headers, 4, 1, "\x08\003103") + Frame(Headers, 0x28, 1, "\1prior\x88\x40\1a\0"s) +
             Frame(More, 4, 1, "\1b") + Frame(Headers, 5, 1, "\xbe"),
         "<interim>[:status=200][a=b]<body><end>"},
        // Another stream only changes the table.
        {Frame(Headers, 5, 7, "\x40\1a\1b") + Frame(Data, 1, 7, "x") + Frame(Reset, 0, 7, "code") +
             Frame(Headers, 5, 1, "\x88\xbe"),
         "[:status=200][a=b]<body><end>"},
        {kHead + Frame(GoAway, 0, 0, Bytes("00000001 00000000")) + kEnd +
             Frame(Reset, 0, 1, Bytes("00000000")),
         ok + "<end>"},
        {kHead + Frame(Reset, 0, 1, Bytes("00000008")),
         reset + "The stream was no longer needed. Error code 0x8 (CANCEL)."},
        {Frame(GoAway, 0, 0, Bytes("00000000 00000000")),
         reset + "The endpoint encountered an unexpected internal error. Error code 0x0 "
                 "(INTERNAL_ERROR)."},
        {lengthOfOne + kEnd, badReply},
        {lengthOfOne + Frame(Data, 0, 1, "ab"), badReply},
        {Frame(Data, 1, 1, "no head"), badReply},
        {Frame(Headers, 4, 1, "\x88\x40\1a\3b\nc"), badReply},
        {Frame(Headers, 0, 1) + emptyFragments, badReply},
        {Frame(Headers, 4, 1,
               "\x88\x40\1a\x7e" + std::string(126, 'v') + std::string(2000, '\xbe')),
         badReply},
        {Frame(Headers, 4, 1, "\x80"), protocol},
        {Frame(Headers, 4, 1, "\xbe"), protocol},
        {Frame(Headers, 4, 1, Bytes("ff ffffffffff 01")), protocol},
        {Frame(Headers, 4, 1, Bytes("48 05 32")), protocol},        // a cut string
        {Frame(Headers, 4, 1, Bytes("48 81 1e")), protocol},        // padding with a zero
        {Frame(Headers, 4, 1, Bytes("48 84 ffffffff")), protocol},  // the end-of-string code
        {Frame(Headers, 4, 1, Bytes("3f e21f")), protocol},         // a table of 4,097 bytes
        {Frame(Headers, 0, 1) + kEnd, protocol},
        {Frame(Settings, 0, 0, Bytes("0005 00000000")), protocol},
        {Frame(Settings, 0, 0, Bytes("0004 80000000")), protocol},
        {Frame(Window, 0, 0, Bytes("7fffffff")), protocol},
        {pings, protocol},
        {kHead + Frame(Data, 8, 1, "\012123456789"),
         protocol + ": Receive Data Frame with PadLength 10 more than dataLen -1."},
        {Frame(Window, 0, 1, Bytes("00000000")),
         protocol + ": Receive WindowUpdata Frame with WindowIncrement is 0."},
        {Frame(Push, 4, 1, "1234"),
         protocol + ": Receive PushPromise Frame, but enable accept PushPromise ia false."},
        {Frame(Ping, 0, 0, "123456"),
         "6 FRAME_SIZE_ERROR: Receive Ping Frame with PadLen 6 differet "
         "from Ping Frame PadLen should be 8."},
        {Frame(GoAway, 0, 0, "1234"),
         "6 FRAME_SIZE_ERROR: Receive GoAway Frame with too short a payload."},
    };
    for (const auto& [frames, expected] : kCases) {
        // Shortened, as some cases are hundreds of thousands of bytes long.
        SCOPED_TRACE(HexText(frames.substr(0, 40)));
        EXPECT_EQ(Talk().Play(frames), expected);
        // A new connection again, now fed byte by byte, so that every frame header and field is
        // cut. The outcome must not change.
        EXPECT_EQ(Talk().Play(frames, 1), expected);
    }
}

TEST(Http2Test, SendsPrefaceAnswersAndOnlyNeededResets) {
    Talk talk(false, 10);
    // The settings switch push off (2), allow 100 streams (3) and set a stream's window to 10 (4).
    // The preface and these have to come before the request.
    EXPECT_EQ(talk.TakeOutput(),
              "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n" +
                  Frame(Settings, 0, 0, Bytes("0002 00000000 0003 00000064 0004 0000000a")) +
                  Frame(Window, 0, 0, Bytes("0000000a")) + Frame(Headers, 5, 1, "\x82"));
    // The 4 bytes and the 1 are given back to the stream in a single update of 5. The server then
    // ends the stream, so closing it needs no reset.
    talk.Play(kHead + Frame(Data, 0, 1, "1234") + Frame(Data, 0, 1, "5") + kEnd);
    talk.connection.CloseStream();
    talk.Play(Frame(Settings, 0, 0) + Frame(Ping, 0, 0, "12345678") +
              Frame(Data, 0, 1, std::string(65535, 'x')));
    EXPECT_EQ(talk.TakeOutput(), Frame(Window, 0, 1, Bytes("00000005")) + Frame(Settings, 1, 0) +
                                     Frame(Ping, 1, 0, "12345678") +
                                     Frame(Window, 0, 0, Bytes("00000005")));
    // The second request gets stream 3, as a client's streams have odd numbers. Its body is still
    // open, so closing it sends a reset with code 8, CANCEL, and the connection stays usable.
    ASSERT_EQ(talk.connection.StartRequest({{}, "", false, false}, talk.log), 0);
    talk.connection.CloseStream();
    EXPECT_EQ(talk.TakeOutput(), Frame(Headers, 4, 3) + Frame(Reset, 0, 3, Bytes("00000008")));
    EXPECT_TRUE(talk.connection.IsReusable());
    talk.Play(Frame(GoAway, 0, 0, Bytes("00000003 00000000")));
    EXPECT_FALSE(talk.connection.IsReusable());
}

TEST(Http2Test, SendsWhatBothWindowsAllow) {
    Talk talk(true);
    const auto sendAll = [&] {
        std::size_t sent = 0;
        // The allowance is asked for anew after every piece, because sending uses it up.
        for (std::size_t size; (size = talk.connection.SendAllowance()) > 0; sent += size) {
            EXPECT_LE(size, 16384u);
            EXPECT_EQ(talk.connection.SendData(std::string(size, 'x'), false), 0);
        }
        return sent;
    };
    // No body may go out before the server's settings have arrived.
    EXPECT_EQ(sendAll(), 0u);
    // Both the frame size and the stream's window become 1,048,576, but settings do not touch the
    // connection's window, which stays at 65,535. Pieces still hold at most 16,384 bytes.
    talk.Play(Frame(Settings, 0, 0, Bytes("0005 00100000 0004 00100000")));
    EXPECT_EQ(sendAll(), 65535u);
    // The connection now has room, but the lower initial window also counts for what was sent:
    // 65,520 - 65,535 leaves the stream at -15.
    talk.Play(Frame(Window, 0, 0, Bytes("00100000")) +
              Frame(Settings, 0, 0, Bytes("0004 0000fff0")));
    EXPECT_EQ(sendAll(), 0u);
    // -15 + 16 leaves room for one byte.
    talk.Play(Frame(Window, 0, 1, Bytes("00000010")));
    EXPECT_EQ(sendAll(), 1u);
}

}  // namespace
