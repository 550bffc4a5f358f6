#include "net/udp/UdpSocket.h"

#include <unistd.h>

#include "net/udp/RawFrame.h"
#include "peers/Server.h"

namespace {

// Answers with the datagram, its source address and its type of service.
constexpr char kEcho[] = R"(
import socket, sys
s = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
s.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
s.setsockopt(socket.IPPROTO_IP, socket.IP_RECVTOS, 1)
s.bind(("127.0.0.1", int(sys.argv[1])))
while True:
    data, control, _, source = s.recvmsg(9000, 100)
    s.sendto(b"%s %s %d" % (data, source[0].encode(), control[0][2][0]), source)
)";

// Says of the frame that it is given, or of the first one with the marked address on the loopback,
// whether its two checksums are right, and what it carries.
constexpr char kFrameChecker[] = R"(
import socket, struct, sys
def is_right(data):
    data += b"\0" * (len(data) % 2)
    return sum(struct.unpack("!%dH" % (len(data) // 2), data)) % 0xFFFF == 0
if sys.argv[1] == "capture":
    s = socket.socket(socket.AF_PACKET, socket.SOCK_RAW, socket.htons(0x0800))
    s.bind(("lo", 0x0800))
    print("ready", flush=True)
    while (frame := s.recv(2000))[6:12] != bytes.fromhex("02005e100001"): pass
else:
    frame = sys.stdin.buffer.read()
ip, udp = frame[14:34], frame[34:]
print(is_right(ip), is_right(ip[12:20] + b"\0\x11" + udp[4:6] + udp), socket.inet_ntoa(ip[12:16]), udp[8:].decode())
)";

class Udp : public UdpSocket {
public:
    Udp(int port, std::initializer_list<const char*> settings) {
        EXPECT_EQ(SetRemoteHost("127.0.0.1") | SetRemotePort(port) | SetLocalHost("127.0.0.1"), 0);
        for (const char* setting : settings) {
            EXPECT_EQ(Ask(setting), "") << setting;
        }
        SetTimeout(peers::kPatienceSeconds, true);
        EXPECT_EQ(SetActive(true), 0);
    }
    std::string Ask(const char* request) {
        const char* reply = nullptr;
        const int code = ConfigText(request, reply);
        return code == 0 ? reply : std::to_string(code);
    }
    std::string Exchange(std::string_view bytes) {
        heard_.clear();
        EXPECT_EQ(Send(bytes), 0);
        EXPECT_EQ(WaitUntil([&] { return !heard_.empty(); }), 0);
        return heard_;
    }
    bool closesInHandler = false;

private:
    int FireDataIn(std::string_view bytes, const char* /*sourceAddress*/, int sourcePort) override {
        EXPECT_EQ(sourcePort, GetRemotePort());
        EXPECT_EQ(closesInHandler ? SetActive(false) : 0, 0);
        heard_ = bytes;
        return 0;
    }
    int FireError(int code, const char* text) override {
        heard_ = std::to_string(code) + " " + text;
        return 0;
    }

    std::string heard_;
};

TEST(UdpSocketTest, ExchangesDatagramsAndTellsOfAClosedPort) {
    peers::Server echo;
    ASSERT_TRUE(echo.Start(
        {.arguments = {"python3", "-c", kEcho, "@PORT@"}, .ports = {peers::Transport::Udp}}));
    Udp plain(echo.Port(), {"MaxPacketSize=30", "CaptureIPPacketInfo=True", "QOSFlags=16"});
    EXPECT_EQ(plain.Exchange("one"), "one 127.0.0.1 16");
    EXPECT_EQ(plain.Ask("DestinationAddress"), "127.0.0.1");
    EXPECT_EQ(plain.Exchange(std::string(30, 'x')), "10040 Winsock error in recv()");
    EXPECT_EQ(plain.Ask("MaxPacketSize=9") + plain.Ask("LocalPort=9") + plain.Ask("SocketHandle=1"),
              "112106-1");

    Udp chosen(echo.Port(), {"LocalHost=", "SourceIPAddress=127.0.0.5"});
    chosen.closesInHandler = true;
    EXPECT_EQ(chosen.Exchange("two"), "two 127.0.0.5 0");
    EXPECT_EQ(chosen.Send("late"), 109);

    Udp connected(echo.Port(), {"UseConnection=True", "QOSDSCPValue=10"});
    EXPECT_EQ(connected.Exchange("three"), "three 127.0.0.1 40");
    EXPECT_EQ(connected.SetRemotePort(1), 115);

    // The system would take an address of zeros for this machine.
    Udp nowhere(echo.Port(), {});
    EXPECT_EQ(nowhere.SetRemoteHost(""), 0);
    EXPECT_EQ(nowhere.Send("astray"), 10049);

    echo.Stop();
    for (Udp* socket : {&plain, &plain, &connected}) {
        EXPECT_EQ(socket->Exchange("lost"),
                  "10054 Destination unreachable (service unavailable?).");
    }
}

TEST(UdpSocketTest, RawFramesHaveRightChecksums) {
    const FrameEnd from{{}, {.port = 65535, .bytes = {250, 251, 252, 253}}},
        to{{}, {.port = 9, .bytes = {127, 0, 0, 1}}};
    EXPECT_EQ(
        peers::Run({{"python3", "-c", kFrameChecker, "input"}}, BuildRawFrame(from, to, "odd"))
            .output,
        "True True 250.251.252.253 odd\n");

    Udp raw(9, {"SourceMACAddress=02005E100001"});
    EXPECT_EQ(raw.Send(std::string(1473, 'x')), 1);
    if (geteuid() != 0) {
        EXPECT_EQ(raw.Send("even"), 118);
        return;
    }
    peers::Process capture({{"python3", "-c", kFrameChecker, "capture"}});
    ASSERT_TRUE(capture.WaitForOutput("ready"));
    // A busy loopback may lose a frame.
    ASSERT_TRUE(peers::WaitUntil([&] {
        EXPECT_EQ(raw.Send("even"), 0);
        return !capture.IsRunning();
    }));
    EXPECT_EQ(capture.Wait(), 0);
    EXPECT_EQ(capture.Output(), "ready\nTrue True 127.0.0.1 even\n");
}

}  // namespace
