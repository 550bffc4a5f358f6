// Both components with SSLEnabled, on both engines: with each other, and with python3-hl7.
#include <algorithm>

#include "Texts.h"
#include "components/internet/MllpHosts.h"
#include "peers/Server.h"

namespace {

// The tenth header field holds the control id 77, which the Python server must repeat in its
// acknowledgement as MSA|AA|77.
const std::string kMessage =
    "MSH|^~\\&|LAB|HERE|WARD|THERE|20240101120000||ORU^R01|77|P|2.4\rPID|||5";

std::string PathOf(const std::string& name) {
    return TEST_DATA "/tls/" + name + ".pem";
}

std::string Read(const std::string& name) {
    return ReadFile(PathOf(name));
}

// The system's anchors are read once in a process, and local settings would change libssl's suites.
const bool kIsEnvironmentSet = setenv("SSL_CERT_FILE", PathOf("root").c_str(), 1) == 0 &&
                               setenv("OPENSSL_CONF", "/dev/null", 1) == 0;

// Runs each of its tests once per engine: the parameter is true for the internal one and false for
// that of the platform. Both hosts start with TLS on, at version 1, and the server shows the p256
// certificate and echoes what it gets, so a test sets only what differs from that.
class MllpTlsTest : public testing::TestWithParam<bool> {
protected:
    MllpTlsTest() {
        for (MllpHost* host : std::initializer_list<MllpHost*>{&server, &client}) {
            host->Config(GetParam() ? "UseInternalSecurityAPI=True"
                                    : "UseInternalSecurityAPI=False");
        }
        client.SetNumber(QUORVELEDI_MLLPCLIENT_SSL_ENABLED, 1);
        server.SetNumber(QUORVELEDI_MLLPSERVER_SSL_ENABLED, 1);
        EXPECT_EQ(server.SetBytes(QUORVELEDI_MLLPSERVER_SSL_CERT_ENCODED, Read("p256")), 0);
        server.Echo();
    }
    // Sends one message and steps the client until the echo is there. The list is emptied first,
    // since otherwise an answer to an earlier message would end the wait at once. A failed ASSERT
    // leaves just this helper, and the calling test goes on.
    void ExpectEcho(const std::string& content) {
        client.messages.clear();
        ASSERT_EQ(client.Send(content), 0) << client.LastError();
        ASSERT_TRUE(client.Until([&] { return !client.messages.empty(); }));
        EXPECT_TRUE(client.messages[0] == "re:" + content);
    }

    // The argument is the protocol version. A test that wants version 2 sets it on both hosts
    // before they connect.
    MllpServerHost server{1};
    MllpClientHost client{1};
};
INSTANTIATE_TEST_SUITE_P(, MllpTlsTest, testing::Bool(),
                         [](const auto& row) { return row.param ? "Own" : "Platform"; });

TEST_P(MllpTlsTest, EachEndIsShownTheCertificateOfTheOther) {
    Lines shown;
    // Reads subject, issuer and status at the indices of the client's event. The server's event
    // has one more parameter in front, hence p + 1 below.
    const auto note = [&](void** parameters) {
        shown.push_back(static_cast<const char*>(parameters[1]) + std::string(" by ") +
                        static_cast<const char*>(parameters[2]) + ": " +
                        static_cast<const char*>(parameters[3]));
    };
    client.on[QUORVELEDI_MLLPCLIENT_ON_SSL_SERVER_AUTHENTICATION] = note;
    server.on[QUORVELEDI_MLLPSERVER_ON_SSL_CLIENT_AUTHENTICATION] = [&](void** p) { note(p + 1); };
    // Without this the server asks for no certificate, and just one of the two expected lines
    // would be shown.
    server.SetNumber(QUORVELEDI_MLLPSERVER_SSL_AUTHENTICATE_CLIENTS, 1);
    server.SetNumber(QUORVELEDI_MLLPSERVER_VERSION, 2);
    client.SetNumber(QUORVELEDI_MLLPCLIENT_VERSION, 2);
    ASSERT_EQ(client.SetBytes(QUORVELEDI_MLLPCLIENT_SSL_CERT_ENCODED, Read("chained")), 0);
    // With no handler there is no echo, so the result of Send below rests on the acknowledgement
    // of version 2 alone.
    server.on.erase(QUORVELEDI_MLLPSERVER_ON_END_TRANSFER);

    ASSERT_EQ(client.Connect(server.Listen(), "localhost"), 0) << client.LastError();
    const std::string large = LargeText(3 << 20);
    ASSERT_EQ(client.Send(large), 0) << client.LastError();
    // Nothing steps the server between Send and this check: a Send that returns 0 at version 2
    // means that the whole text, made with 3 << 20 = 3145728, has already arrived.
    EXPECT_TRUE(server.messages == Lines{large});
    // The test doesn't depend on which end is told first. Sorted, "O=chained" comes before
    // "O=p256".
    std::ranges::sort(shown);
    EXPECT_EQ(shown, (Lines{"O=chained, CN=localhost by CN=Test Intermediate: OK",
                            "O=p256, CN=localhost by CN=Test Root: OK"}));
    EXPECT_EQ(client.Bytes(QUORVELEDI_MLLPCLIENT_SSL_SERVER_CERT_ENCODED),
              server.Bytes(QUORVELEDI_MLLPSERVER_SSL_CERT_ENCODED));
    ASSERT_EQ(client.Disconnect(), 0);
    // The server learns of the end of the connection while it handles events, so it must be
    // stepped before its count and its list of disconnections are looked at.
    ASSERT_TRUE(server.Until([&] { return server.Count() == 0; }));
    EXPECT_EQ(server.disconnections, Lines{"0 OK"});
}

TEST_P(MllpTlsTest, AConnectGoesByWhatWasSetWhenItBegan) {
    constexpr int kAccepted = QUORVELEDI_MLLPCLIENT_SSL_ACCEPT_SERVER_CERT_ENCODED;
    ASSERT_EQ(server.SetBytes(QUORVELEDI_MLLPSERVER_SSL_CERT_ENCODED, Read("untrusted")), 0);
    ASSERT_EQ(client.SetBytes(kAccepted, Read("untrusted")), 0);
    // The status event comes while Connect is running. Taking back the accepted certificate there
    // must not disturb the connect under way, which still ends with 0, but the next one on the
    // same port finds it gone and fails.
    client.on[QUORVELEDI_MLLPCLIENT_ON_CONNECTION_STATUS] = [&](void**) {
        client.SetBytes(kAccepted, "");
    };
    const int port = server.Listen();
    EXPECT_EQ(client.Connect(port, "localhost"), 0) << client.LastError();
    client.Disconnect();
    EXPECT_NE(client.Connect(port, "localhost"), 0);
}

TEST_P(MllpTlsTest, AConnectThatFailsCostsNoLaterOneTheCertificate) {
    server.SetNumber(QUORVELEDI_MLLPSERVER_SSL_AUTHENTICATE_CLIENTS, 1);
    std::string shown;
    server.on[QUORVELEDI_MLLPSERVER_ON_SSL_CLIENT_AUTHENTICATION] = [&](void** parameters) {
        shown = static_cast<const char*>(parameters[2]);
    };
    constexpr int kPemKeyFile = 6;
    client.SetNumber(QUORVELEDI_MLLPCLIENT_SSL_CERT_STORE_TYPE, kPemKeyFile);
    // With this store type the property holds the path of a file, not the PEM text that the
    // encoded properties take.
    client.SetBytes(QUORVELEDI_MLLPCLIENT_SSL_CERT_STORE, PathOf("rsa"));
    const int port = server.Listen();
    // The order puts a success behind each failure and then one behind a success. On the
    // platform's engine the results are 273, 0, 273, 0, 0; on our own all five connect, and the
    // server must see the rsa certificate each time.
    for (const bool fails : {true, false, true, false, false}) {
        client.Config(fails ? "SSLCipherStrength=1000" : "SSLCipherStrength=0");
        const bool isRefused = fails && !GetParam();  // our own engine doesn't know it
        ASSERT_EQ(client.Connect(port, "localhost"), isRefused ? 273 : 0) << client.LastError();
        // The exchange empties the subject as it reads it, so a round can't pass with what an
        // earlier one has left.
        EXPECT_EQ(std::exchange(shown, ""), isRefused ? "" : "O=rsa, CN=localhost");
        client.Disconnect();
    }
}

// That is told while the connect still has use for what it began with.
TEST(MllpTlsClientTest, AHandlerMayConnectAnewWhenLibsslRefusesTheCertificate) {
    MllpClientHost client;
    client.SetNumber(QUORVELEDI_MLLPCLIENT_SSL_ENABLED, 1);
    ASSERT_EQ(client.SetBytes(QUORVELEDI_MLLPCLIENT_SSL_CERT_ENCODED, Read("small")), 0);
    Lines told;
    // The event arrives inside Connect, and the handler calls Connect again from there. The inner
    // call is refused too and tells a second time, which the check for size 1 keeps from going
    // deeper. Then the inner call returns 273, and after it the outer one, which leaves two equal
    // lines.
    client.on[QUORVELEDI_MLLPCLIENT_ON_SSL_STATUS] = [&](void** parameters) {
        told.push_back(static_cast<const char*>(parameters[0]));
        if (told.size() == 1) {
            EXPECT_EQ(client.Connect(1), 273);
        }
    };
    EXPECT_EQ(client.Connect(1), 273);
    EXPECT_EQ(told, Lines(2, "ee key too small"));
}

TEST_P(MllpTlsTest, OnlyAClientThatStallsInTheHandshakeIsDropped) {
    server.Config("DefaultConnectionTimeout=1");
    const int port = server.Listen();
    // On a busy machine an honest handshake may miss the deadline too.
    ASSERT_TRUE(StepUntil(
        [&] { client.IsConnected() ? server.DoEvents() : (void)client.Connect(port, "localhost"); },
        [&] { return client.IsConnected() && server.Count() == 1; }));
    // Attempts that missed the deadline above may have left errors of their own, and exactly one
    // is expected from here on.
    server.errors.clear();
    RawSocket staller = RawSocket::To(port);
    // These are the first three bytes of a TLS handshake record, whose header takes five. The
    // server therefore keeps waiting for the rest until its deadline passes.
    staller.Write("\x16\3\1");
    ASSERT_TRUE(server.Until([&] { return staller.HasEnded(); }));
    ASSERT_EQ(server.errors.size(), 1U);
    EXPECT_TRUE(server.errors[0].ends_with("] error during handshake[1]: Timeout."));
    // The client that finished its handshake has outlived the same deadline and is still served.
    ExpectEcho(kMessage);
}

TEST_P(MllpTlsTest, OnlyTheOwnEngineLetsTheHostChooseACertificate) {
    const std::string store = Read("rsa");
    std::string subject;
    server.on[QUORVELEDI_MLLPSERVER_ON_SSL_CONNECTION_REQUEST] = [&](void** parameters) {
        constexpr int kPemBlob = 7;
        parameters[3] = QUORVELEDI_INT(kPemBlob);
        // The store goes back as a bare pointer with its length at the same index, so the string
        // lives outside the handler and stays valid after it returns.
        parameters[4] = const_cast<char*>(store.data());
        const_cast<int*>(server.lengths)[4] = static_cast<int>(store.size());
        QuorvelEDI_EvtStr(parameters[5], 1, "a password that nothing needs", 1);
        QuorvelEDI_EvtStr(parameters[6], 1, "*", 1);
    };
    client.on[QUORVELEDI_MLLPCLIENT_ON_SSL_SERVER_AUTHENTICATION] = [&](void** parameters) {
        subject = static_cast<const char*>(parameters[1]);
    };
    ASSERT_EQ(client.Connect(server.Listen(), "localhost"), 0) << client.LastError();
    // Our own engine follows the handler and shows the rsa certificate. The platform's keeps the
    // p256 one that the fixture has set.
    EXPECT_EQ(subject, GetParam() ? "O=rsa, CN=localhost" : "O=p256, CN=localhost");
}

// Under TLS 1.2 the server is the first to know that the handshake is complete.
TEST_P(MllpTlsTest, AServerMaySendFromConnectedToAClientOfItsThread) {
    client.Config("SSLEnabledProtocols=3072");
    client.SetNumber(QUORVELEDI_MLLPCLIENT_VERSION, 2);
    server.SetNumber(QUORVELEDI_MLLPSERVER_VERSION, 2);
    // It starts at a value other than 0, so the test also fails if the event never comes.
    int code = 1;
    // This runs while the client, on the same thread, is still inside Connect. Send can succeed
    // only if the client gets on with its part meanwhile, and the message is there as soon as
    // Connect returns.
    server.on[QUORVELEDI_MLLPSERVER_ON_CONNECTED] = [&](void**) { code = server.Send(1, "hello"); };
    ASSERT_EQ(client.Connect(server.Listen(), "localhost"), 0) << client.LastError();
    EXPECT_EQ(code, 0) << server.LastError();
    EXPECT_EQ(client.messages, Lines{"hello"});
}

TEST_P(MllpTlsTest, ARenewedCertificateServesTheNextClient) {
    std::string subject;
    client.on[QUORVELEDI_MLLPCLIENT_ON_SSL_SERVER_AUTHENTICATION] = [&](void** parameters) {
        subject = static_cast<const char*>(parameters[1]);
    };
    const int port = server.Listen();
    for (const std::string name : {"p256", "rsa"}) {
        // The certificate is replaced while the server is listening, and no new Listen follows.
        // The connect after it must already be shown the new one.
        ASSERT_EQ(server.SetBytes(QUORVELEDI_MLLPSERVER_SSL_CERT_ENCODED, Read(name)), 0);
        ASSERT_EQ(client.Connect(port, "localhost"), 0) << client.LastError();
        EXPECT_EQ(subject, "O=" + name + ", CN=localhost");
        ASSERT_EQ(client.Disconnect(), 0);
    }
}

// One script for both roles, which takes role, port, file and, as a client, the message. The file
// is certificate and key for the server, but the trusted root for the client. The server runs
// until it is stopped. The client prints the answer and then waits for the close, and if that
// doesn't come in time, the exception gives an exit code other than 0.
constexpr char kPeer[] = R"(
import asyncio, hl7, ssl, sys
from hl7.mllp import open_hl7_connection, start_hl7_server
role, port, file = sys.argv[1], int(sys.argv[2]), sys.argv[3]

async def serve(reader, writer):
    writer.writemessage((await reader.readmessage()).create_ack())
    await writer.drain()

async def main():
    if role == "server":
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(file)
        await (await start_hl7_server(serve, "127.0.0.1", port, ssl=context)).serve_forever()
    reader, writer = await open_hl7_connection(
        "127.0.0.1", port, ssl=ssl.create_default_context(cafile=file), server_hostname="localhost")
    writer.writemessage(hl7.parse(sys.argv[4]))
    print((await reader.readblock()).decode())
    writer.close()  # says close_notify, and waits for ours
    await asyncio.wait_for(writer.wait_closed(), 100)

asyncio.run(main())
)";

TEST_P(MllpTlsTest, TheServerAnswersPython) {
    peers::Process peer({{"python3", "-c", kPeer, "client", std::to_string(server.Listen()),
                          PathOf("root"), kMessage}});
    // The server works only while this thread steps it, so the wait for the process has to go
    // through Until. A plain Wait would leave the peer without an answer.
    ASSERT_TRUE(server.Until([&] { return !peer.IsRunning(); }));
    EXPECT_EQ(peer.Wait(), 0);
    EXPECT_TRUE(peer.Output().starts_with("re:" + kMessage)) << peer.Output();
}

TEST_P(MllpTlsTest, PythonAnswersTheClientAlsoThroughAProxy) {
    peers::Server peer, proxy;
    ASSERT_TRUE(
        peer.Start({.arguments = {"python3", "-c", kPeer, "server", "@PORT@", PathOf("rsa")}}));
    ASSERT_TRUE(proxy.Start({.arguments = {"tinyproxy", "-d", "-c", "@FOLDER@/conf"},
                             .files = {{"conf", "Listen 127.0.0.1\nPort @PORT@\n"}}}));
    // Type 0 connects directly, type 1 asks the proxy for a tunnel. The peer answers in the same
    // way in both rounds, so the proxy's log has to show that the tunnel was used.
    for (const int firewallType : {0, 1}) {
        client.SetNumber(QUORVELEDI_MLLPCLIENT_FIREWALL_TYPE, firewallType);
        client.Set(QUORVELEDI_MLLPCLIENT_FIREWALL_HOST, "127.0.0.1");
        client.SetNumber(QUORVELEDI_MLLPCLIENT_FIREWALL_PORT, proxy.Port());
        client.messages.clear();
        ASSERT_EQ(client.Connect(peer.Port(), "localhost"), 0) << client.LastError();
        ASSERT_EQ(client.Send(kMessage), 0);
        ASSERT_TRUE(client.Until([&] { return !client.messages.empty(); }));
        EXPECT_NE(client.messages[0].find("MSA|AA|77"), std::string::npos);
        ASSERT_EQ(client.Disconnect(), 0);
    }
    EXPECT_NE(proxy.Log().find("CONNECT localhost:"), std::string::npos) << proxy.Log();
}

}  // namespace
