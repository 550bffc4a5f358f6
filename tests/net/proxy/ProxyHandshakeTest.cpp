#include <dlfcn.h>
#include <netdb.h>

#include <thread>

#include <gtest/gtest.h>

#include "net/proxy/ProxyExceptions.h"
#include "net/proxy/ProxyScript.h"
#include "net/tcp/TcpSocket.h"

using namespace std::string_literals;

namespace {
const char* addressOfMover = "127.0.0.2";
}

// The library's own look-ups come here, ahead of the C library.
extern "C" int getaddrinfo(const char* node, const char* service, const addrinfo* hints,
                           addrinfo** out) {
    static const auto next =
        reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    const bool moves = node != nullptr && node == "mover.test"s;
    return next(moves ? addressOfMover : node, service, hints, out);
}

namespace {

int Create(int type, const std::string& host, const std::string& user,
           std::unique_ptr<ProxyHandshake>& handshake) {
    TcpSocket socket;
    socket.SetFirewallType(type);
    EXPECT_EQ(
        socket.SetFirewallUser(user.c_str()) | socket.SetFirewallPassword(user.empty() ? "" : "pw"),
        0);
    EXPECT_EQ(socket.SetRemoteHost(host.c_str()) | socket.SetRemotePort(0x1234), 0);
    return CreateProxyHandshake(socket, handshake);
}

TEST(ProxyHandshakeTest, SpeaksSocksAndBasicInAnyCutting) {
    const std::string granted = "\0\x5a\0\0\0\0\0\0"s,
                      toAddress = "\5\1\0\5\1\0\1\x0a\0\0\7\x12\x34"s;
    const struct {
        int type;
        const char *host, *user;
        std::string replies, sent, end;
    } kCases[] = {
        {2, "10.0.0.7", "u", granted + "hi", "\4\1\x12\x34\x0a\0\0\7u\0"s, "up:hi"},
        {10, "host", "", granted, "\4\1\x12\x34\0\0\0\1\0host\0"s, "up:"},
        {10, "host", "", "\0\x5b\0\0\0\0\0\0"s, "", "firewall request rejected or failed"},
        {10, "host", "", "\0\xfe\0\0\0\0\0\0"s, "", "unknown firewall error: -2"},
        {3, "10.0.0.7", "", "\5\0\5\0\0\1addrPPhi"s, toAddress, "up:hi"},
        {3, "10.0.0.7", "", "\5\0\5\0\0\4sixteen byte addPPhi"s, toAddress, "up:hi"},
        {3, "*host", "u", "\5\2\1\0\5\0\0\3\4namePPhi"s, "\5\2\0\2\1\1u\2pw\5\1\0\3\4host\x12\x34"s,
         "up:hi"},
        {3, "*host", "u", "\5\2\1\1", "", "firewall authentication failed: 1"},
        {3, "*host", "", "\5\xff", "", "no acceptable firewall authentication methods"},
        {3, "*host", "", "\5\0\5\5"s, "", "connection refused"},
        {3, "*host", "", "\4\0"s, "", "firewall replied in another version: 4"},
        {3, "*host", "", "\5\0\4\0\0\1addrPP"s, "", "firewall replied in another version: 4"},
        {1, "host", "", "HTTP/1.1 2000 OK\r\n", "", "Firewall error. HTTP/1.1 2000 OK."},
        {1, "::1", "", "HTTP/1.0 200 OK\nContent-Length: 2\n\nhi",
         "CONNECT [::1]:4660 HTTP/1.0\r\n\r\n", "up:hi"},
        {1, "host", "u", "HTTP/1.1 407 Log in\r\n",
         "CONNECT host:4660 HTTP/1.0\r\nProxy-Authorization: Basic dTpwdw==\r\n\r\n",
         "Firewall error. HTTP/1.1 407 Log in."},
        {1, "host", "", "HTTP/1.1 200 OK\r\n" + std::string(65536, 'h'), "",
         "Firewall error. The reply is malformed or too long."},
    };
    for (const auto& c : kCases) {
        for (const std::size_t pieceLength : {1, 3, 100000}) {
            SCOPED_TRACE(testing::Message() << "case " << &c - kCases << " in " << pieceLength);
            std::unique_ptr<ProxyHandshake> handshake;
            ASSERT_EQ(Create(c.type, c.host, c.user, handshake), 0);
            const ProxyTalk talk = PlayProxy(*handshake, c.replies, pieceLength);
            EXPECT_EQ(talk.end, c.end);
            EXPECT_EQ(talk.sent, c.sent.empty() ? talk.sent : c.sent);
            EXPECT_EQ(talk.logged.size(), talk.sent.size());
            EXPECT_EQ(talk.logged.find("pw"), std::string::npos);
        }
    }
}

TEST(ProxyHandshakeTest, AnswersOneChallengeOfItsOwnScheme) {
    const std::string challenge =
        "HTTP/1.1 407 No\r\nProxy-Authenticate: Digest c0\r\n"
        "proxy-authenticate: Basic realm=\"a\", NTLM c1, Digest c2, Negotiate\r\n";
    const std::string open = "HTTP/1.1 200 OK\r\nVia: p\r\n\r\nhi";
    const std::string ntlm =
        "CONNECT h:7 HTTP/1.0\r\nProxy-Authorization: NTLM <c1>\r\nProxy-Connection: "
        "Keep-Alive\r\nConnection: Keep-Alive\r\n\r\n";
    const std::string digest =
        "CONNECT h:7 HTTP/1.0\r\nHost: h:7\r\nContent-Length: 0\r\nProxy-Connection: "
        "Keep-Alive\r\nConnection: Keep-Alive\r\nPragma: no-cache\r\nProxy-Authorization: Digest "
        "<c2>\r\n\r\n";
    const struct {
        FirewallType type;
        std::string replies, lastSent, end;
    } kCases[] = {
        {FirewallType::NtlmTunnel, challenge + "\r\n" + open, ntlm, "up:hi"},
        {FirewallType::NtlmTunnel, challenge + "Content-Length: 5\r\n\r\n\r\n\r\nx" + open, ntlm,
         "up:hi"},
        {FirewallType::DigestTunnel,
         challenge +
             "Transfer-Encoding: chunked\r\n\r\nA;x\r\n0\r\n\r\n12345\r\n0\r\nT: t\r\n\r\n" + open,
         digest, "up:hi"},
        {FirewallType::DigestTunnel, open, "no-cache\r\n\r\n", "up:hi"},
        {FirewallType::DigestTunnel, challenge + "\r\n" + challenge, digest,
         "Firewall error after digest authentication. Expected a status code beginning with 2 but "
         "got: 407 No"},
        {FirewallType::NtlmTunnel, "HTTP/1.1 503 Too busy\r\n", "",
         "Firewall error while attempting NTLM authentication. Expected 401 or 407 but got: 503 "
         "Too busy"},
        {FirewallType::NtlmTunnel, challenge + "Content-Length: -1\r\n", "",
         "Firewall error. The reply is malformed or too long."},
    };
    for (const auto& c : kCases) {
        for (const std::size_t pieceLength : {1, 7, 1000}) {
            SCOPED_TRACE(testing::Message() << "case " << &c - kCases << " in " << pieceLength);
            const ProxyTalk talk = PlayProxy(*MakeEchoTunnel(c.type), c.replies, pieceLength);
            EXPECT_EQ(talk.end, c.end);
            EXPECT_TRUE(talk.sent.ends_with(c.lastSent)) << talk.sent;
            EXPECT_EQ(talk.logged.find('<'), std::string::npos);
        }
    }
}

TEST(ProxyHandshakeTest, RefusesHostsThatWouldChangeTheRequest) {
    std::unique_ptr<ProxyHandshake> handshake;
    for (const std::string& host : {"a\r\nX-Header: 1"s, "a b"s, ""s, std::string(256, 'h')}) {
        EXPECT_EQ(Create(1, host, "", handshake), 102) << host;
    }
    EXPECT_EQ(Create(10, std::string(235, 'h'), std::string(255, 'u'), handshake), 0);
    EXPECT_EQ(Create(10, std::string(236, 'h'), std::string(255, 'u'), handshake), 102);
    EXPECT_EQ(Create(7, "host", "", handshake), 118);
}

// Whoever had the old address by then got the login.
TEST(FirewallSettingsTest, ALaterConnectionLooksTheProxyUpAgain) {
    FirewallSettings proxy;
    ASSERT_EQ(proxy.SetHost("mover.test"), 0);
    EXPECT_EQ(proxy.GetHost(), "127.0.0.2");
    addressOfMover = "127.0.0.3";
    std::this_thread::sleep_for(std::chrono::milliseconds(1001));
    EXPECT_EQ(platform::AddressText(proxy.AddressForConnect()), "127.0.0.3");
    EXPECT_EQ(proxy.ForEveryHost("127.0.0.2").GetHost(), "127.0.0.2");
}

TEST(ProxyExceptionsTest, MatchesSchemesPortsAndPatterns) {
    const char* list =
        " *.Example.com ; 10.0.0.1;8080;;FTP://;a*b*a;[::1];"
        "*.bücher.Test;xn--mller-kva.test;*straße.test";
    static constexpr struct {
        const char* host;
        int port;
        const char* scheme;
        bool matches;
    } kCases[] = {
        {"WWW.EXAMPLE.COM", 1, "", true},
        {"example.com", 1, "", false},
        {"www.example.com.evil", 1, "", false},
        {"10.0.0.1", 1, "", true},
        {"10.0.0.12", 10, "", false},  // an address is no port
        {"other", 8080, "", true},
        {"other", 1, "ftp", true},
        {"abba", 1, "", true},
        {"ab", 1, "", false},
        {"[::1]", 1, "", true},
        {"1", 1, "", false},
        {"www.xn--bcher-kva.test", 1, "", true},  // as a socket knows the name
        {"müller.TEST", 1, "", true},
        {"große.straße.test", 1, "", true},
        {"", 0, "", true},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(IsProxyException(list, c.host, c.port, c.scheme), c.matches) << c.host;
    }
    EXPECT_FALSE(IsProxyException(" ; ", "", 0));
}

TEST(ProxyExceptionsTest, TakesTheUsersProxyFromTheEnvironment) {
    const auto detect = [](const char* https, const char* all) {
        setenv("https_proxy", https, 1);
        setenv("all_proxy", all, 1);
        FirewallSettings proxy;
        proxy.SetAutoDetect(true);
        return std::to_string(static_cast<int>(proxy.GetFirewallType())) + " " + proxy.GetHost() +
               " " + std::to_string(proxy.port);
    };
    EXPECT_EQ(detect("http://u:p@127.0.0.2:3128/", "socks5://127.0.0.3"), "1 127.0.0.2 3128");
    EXPECT_EQ(detect("", "socks5h://127.0.0.3"), "3 127.0.0.3 1080");
    EXPECT_EQ(detect("", "http://127.0.0.3:1"), "0  0");

    setenv("no_proxy", "localhost, .example.com", 1);
    EXPECT_TRUE(IsSystemProxyBypassed("example.com", 1) &&
                IsSystemProxyBypassed("a.example.com", 1));
    EXPECT_FALSE(IsSystemProxyBypassed("badexample.com", 1));
}

}  // namespace
