// The client of the socket chain, on both engines, against the servers of OpenSSL and GnuTLS.
#include "net/tls/SecureSockets.h"
#include "net/tls/SuiteWithoutCurves.h"
#include "peers/Server.h"

namespace {

// Runs a client against one real server process at a time. A test first calls one of the Start
// methods and then reaches the server through server->Port(); until then the optional is empty and
// must not be dereferenced.
class TlsClientPeerTest : public OnBothEngines {
protected:
    // With -rev it answers each line backwards.
    void StartOpenSsl(std::string_view key, const Words& options) {
        // s_server reads the private key from the -cert file when no -key is given, so that file
        // must hold both. Tests name no fixed port: they pass the @PORT@ mark and ask
        // server->Port() afterwards.
        const Words words{"openssl",          "s_server", "-accept",
                          "127.0.0.1:@PORT@", "-cert",    TlsDataPath(key)};
        // emplace() destroys a server left from an earlier round before it makes the new one, so a
        // test may call this repeatedly. The fatal assertion needs a function that returns void,
        // and it ends just this helper, not the calling test.
        ASSERT_TRUE(server.emplace().Start(
            {.arguments = words + options, .environment = {"OPENSSL_CONF=/dev/null"}}));
    }
    // With --echo the lines come back unchanged, whereas s_server with -rev reverses them, so the
    // expected reply depends on which server was started.
    void StartGnuTls(std::string_view key, const Words& options) {
        const std::string file = TlsDataPath(key);
        const Words words{"gnutls-serv", "--echo",         "-p", "@PORT@", "--x509keyfile",
                          file,          "--x509certfile", file};
        ASSERT_TRUE(server.emplace().Start({.arguments = words + options}));
    }
    // Both pointers are followed without a check, so call this after a handshake that succeeded.
    static std::uint16_t SuiteOf(SecureClient& client) {
        return client.GetTlsChannel()->Session()->suite;
    }
    // What s_server -www says of the connection.
    static std::string StatusPage(SecureClient& client) {
        // Fetches the page over the present connection and then closes it, so that the same client
        // can connect again. The checks are EXPECT because a function that returns a string cannot
        // hold a fatal assertion.
        client.SetPauseAfterReply(false);
        // Lines of an earlier connection would otherwise satisfy the wait for </HTML> at once and
        // end up in the page.
        client.data.clear();
        EXPECT_EQ(client.Send("GET / HTTP/1.0\r\n\r\n"), 0);
        EXPECT_TRUE(client.Until([&] { return CountLines(client.data, "</HTML>") > 0; }));
        EXPECT_EQ(client.Disconnect(), 0);
        // The lines are joined with line feeds so that callers can search for "\nNew, " or
        // "\nReused, " and match only at the start of a line.
        std::string page;
        for (const std::string& line : client.data) {
            page += line + "\n";
        }
        return page;
    }

    std::optional<peers::Server> server;
};
RUN_ON_BOTH_ENGINES(TlsClientPeerTest);

TEST_P(TlsClientPeerTest, TalksToBothServersInBothVersions) {
    // The key belongs to the server and ownKey to the client; a null ownKey means that the server
    // asks for no certificate. Where the mask allows both TLS 1.2 and 1.3, the expected version is
    // 1.3, the newer one.
    static constexpr struct {
        const char *key, *ownKey;
        int protocols;
        TlsVersion version;
    } kCases[] = {
        {"rsa", nullptr, kUpToTls12, kTls12},     {"rsa", "chained", kUpToTls12, kTls12},
        {"p256", "p256", kUpToTls12, kTls12},     {"rsa", "p256", kTls12And13, kTls13},
        {"p256", nullptr, kTls12And13, kTls13},   {"ed25519", "ed25519", kTls12And13, kTls13},
        {"p256", "chained", kTls12And13, kTls13},
    };
    const std::string root = TlsDataPath("root");
    for (const auto& c : kCases) {
        for (const bool isOpenSsl : {true, false}) {
            SCOPED_TRACE(testing::Message() << c.key << " " << c.protocols << " " << isOpenSsl);
            SecureClient client(GetParam(), c.protocols);
            Words options;
            if (c.ownKey != nullptr) {
                SelectCertificate(client, c.ownKey);
                // Both option sets make the client's certificate compulsory and check it against
                // the root. Without -verify_return_error s_server would go on after a failed
                // check, and the case would prove nothing about the certificate.
                options = isOpenSsl ? Words{"-Verify", "2", "-verify_return_error", "-CAfile", root}
                                    : Words{"-r", "--verify-client-cert", "--x509cafile", root};
            }
            // -rev is added for OpenSSL alone; gnutls-serv already has --echo. Hence "order"
            // returns as "redro" from the one and as "order" from the other.
            isOpenSsl ? StartOpenSsl(c.key, options + Words{"-rev"}) : StartGnuTls(c.key, options);
            ASSERT_EQ(client.Reach(server->Port()), 0) << client.LastErrorText();
            EXPECT_EQ(client.GetTlsChannel()->Session()->version, c.version);
            EXPECT_EQ(client.Ask("order"), isOpenSsl ? "redro" : "order");
            EXPECT_EQ(client.CloseAndWait(), 0);
            // The whole list is compared, so a second connect event or a close with an error code
            // also fails the case.
            EXPECT_EQ(client.events, (Lines{"Connected 0 OK", "Disconnected 0 OK"}));
            EXPECT_EQ(client.errors, Lines{});
        }
    }
}

TEST_P(TlsClientPeerTest, TalksToAServerWithoutCurves) {
    // The suite comes from a function and not from a literal, so its name is recorded in the test
    // report. The server is held to this one suite, and the client keeps its default settings and
    // still has to arrive at the same id.
    const NamedSuite suite = SuiteWithoutCurves();
    RecordProperty("suite", suite.name);
    StartOpenSsl("rsa", {"-rev", "-cipher", suite.name});
    SecureClient client(GetParam());
    ASSERT_EQ(client.Reach(server->Port()), 0) << client.LastErrorText();
    EXPECT_EQ(SuiteOf(client), suite.id);
    EXPECT_EQ(client.Ask("order"), "redro");
}

TEST_P(TlsClientPeerTest, TheMaskDecidesOnTls13) {
    // The server speaks nothing but TLS 1.3, which the default mask of the client leaves out, so
    // the handshake has to fail. The two engines report this with different codes.
    StartOpenSsl("rsa", {"-rev", "-tls1_3"});
    SecureClient usual(GetParam());
    const int code = usual.Reach(server->Port());
    EXPECT_EQ(code, IsPlatform() ? 276 : 286);
    if (IsPlatform()) {
        EXPECT_STREQ(
            usual.LastErrorText(),
            "error during handshake[2]: 0x80090331 (no version, cipher suite or algorithm in "
            "common: tlsv1 alert protocol version)");
        EXPECT_EQ(usual.log.back(), "tlsv1 alert protocol version");
    }
    // The event must carry the same code and text that Reach returned, and it must be the only
    // event: a failed handshake gives no separate disconnect.
    EXPECT_EQ(usual.events,
              Lines{"Connected " + std::to_string(code) + " " + usual.LastErrorText()});

    // This replaces the first server with one held to TLS 1.2. A mask with both versions must
    // still connect, by falling back to the older one.
    StartOpenSsl("rsa", {"-rev", "-tls1_2"});
    SecureClient modern(GetParam(), kTls12And13);
    ASSERT_EQ(modern.Reach(server->Port()), 0);
    EXPECT_EQ(modern.Ask("ab"), "ba");
}

TEST_P(TlsClientPeerTest, FollowsARetryRequestAndAgreesOnAProtocol) {
    // The server accepts just one large group, so a client that sent a key share for another group
    // is asked to try again with this one.
    StartOpenSsl("rsa", {"-rev", "-groups", "ffdhe4096", "-alpn", "http/1.1,h2"});
    SecureClient client(GetParam(), kTls12And13);
    // The empty item and the space must not spoil the list. s_server picks the first of its own
    // protocols that the client also offers: http/1.1 stands first there, so it wins although the
    // client puts h2 first. If the space stayed in the name, h2 would be chosen.
    Configure(client, "ALPNExtension=h2,, http/1.1");
    ASSERT_EQ(client.Reach(server->Port()), 0) << client.LastErrorText();
    EXPECT_EQ(client.GetTlsChannel()->NegotiatedProtocol(), "http/1.1");
    EXPECT_EQ(client.Ask("ab"), "ba");
}

TEST_P(TlsClientPeerTest, GoesOnAfterARenegotiationAndAKeyUpdate) {
    for (const bool isTls13 : {false, true}) {
        // Without -rev or -www, s_server takes commands and text from its input, and -msg prints
        // the handshake messages that the test waits for.
        StartOpenSsl("rsa", {"-msg"});
        SecureClient client(GetParam(), isTls13 ? kTls12And13 : kUpToTls12);
        ASSERT_EQ(client.Reach(server->Port()), 0);
        peers::Process& program = server->Program();
        // The command may be typed only when the server has finished its own side of the
        // handshake, which can be later than the client's.
        ASSERT_TRUE(program.WaitForOutput("CIPHER is"));
        program.Type(isTls13 ? "K\n" : "r\n");
        ASSERT_TRUE(program.WaitForOutput(isTls13 ? "KeyUpdate" : "HelloRequest"));
        // A renegotiation in TLS 1.2 reports a second "Connected 0 OK"; a key update in TLS 1.3
        // reports nothing. So the wait below holds at once for TLS 1.3, and the final check shows
        // that no extra event came later.
        const std::size_t handshakes = isTls13 ? 1 : 2;
        ASSERT_TRUE(client.Until([&] { return client.events.size() == handshakes; }));
        // Text goes both ways after the change, since each direction has its own keys and either
        // could be wrong alone.
        program.Type("first\n");
        ASSERT_EQ(client.WaitForReply(), 0);
        EXPECT_EQ(client.Reply().View(), "first");
        ASSERT_EQ(client.Send("second\n"), 0);
        EXPECT_TRUE(program.WaitForOutput("second\n"));
        EXPECT_EQ(client.events, Lines(handshakes, "Connected 0 OK"));
    }
}

// A protocol client holds delivery while it sends, and the send waits for the handshake.
TEST_P(TlsClientPeerTest, ARenegotiationEndsWhileDeliveryIsHeld) {
    StartOpenSsl("rsa", {});
    SecureClient client(GetParam());
    ASSERT_EQ(client.Reach(server->Port()), 0);
    ASSERT_TRUE(server->Program().WaitForOutput("CIPHER is"));
    server->Program().Type("r\n");
    // The send has to begin while the handshake is still running, so the test stops as soon as the
    // renegotiation is seen, not when it is done.
    ASSERT_TRUE(client.Until([&] { return client.GetTlsChannel()->IsRenegotiating(); }));
    ASSERT_EQ(client.SendDataAndWait("command\n", false), 0);
    EXPECT_TRUE(server->Program().WaitForOutput("command\n"));
}

TEST_P(TlsClientPeerTest, ADataConnectionResumesTheSessionOfItsControlConnection) {
    StartOpenSsl("chained", {"-www", "-cert_chain", TlsDataPath("chained")});
    SecureClient control(GetParam());
    ASSERT_EQ(control.Reach(server->Port()), 0);
    EXPECT_NE(StatusPage(control).find("\nNew, "), std::string::npos);

    // This client uses the platform engine even when the control connection runs on the other one,
    // so the session also has to pass between engines.
    SecureClient data(Engine::Platform);
    // One session is resumed three times, which shows that using it does not spend it. The last
    // round copies the settings without the session and must make a new one.
    for (const bool withSession : {true, true, true, false}) {
        data.CopyTlsSettings(control, withSession);
        ASSERT_EQ(data.ConnectTo("127.0.0.1", server->Port()), 0) << data.LastErrorText();
        EXPECT_NE(StatusPage(data).find(withSession ? "\nReused, " : "\nNew, "), std::string::npos);
        // A resumed TLS 1.2 handshake carries no certificate, so what the client presents here has
        // to come from the copied session.
        EXPECT_EQ(data.Presented(), control.Presented());
    }
    EXPECT_EQ(data.errors, Lines{});
}

TEST_P(TlsClientPeerTest, ReusesItsSessionOnlyWhenAskedAndNothingHasChanged) {
    StartOpenSsl("rsa", {"-www"});
    SecureClient client(GetParam());
    Configure(client, "SSLSecurityFlags=-2147483648");
    // Each call makes one connection and closes it, and thereby also decides which session the
    // next call can find. The order of the checks below therefore matters.
    const auto isReused = [&](const char* host) {
        EXPECT_EQ(client.ConnectTo(host, server->Port()), 0);
        return StatusPage(client).find("\nReused, ") != std::string::npos;
    };
    EXPECT_FALSE(isReused("localhost"));
    // The second connection could have reused the session of the first, but the setting has not
    // asked for it yet.
    EXPECT_FALSE(isReused("localhost"));
    Configure(client, "ReuseSSLSession=True");
    EXPECT_TRUE(isReused("localhost"));
    // The host is compared as text: another name for the same server starts a new session. That
    // session then takes the place of the old one, so the next call with this host reuses it.
    EXPECT_FALSE(isReused("127.0.0.1"));
    EXPECT_TRUE(isReused("127.0.0.1"));
    SelectCertificate(client, "p256");
    EXPECT_FALSE(isReused("127.0.0.1"));
    // The session was made under a waiver, and must not outlive it.
    Configure(client, "SSLSecurityFlags=0");
    // The connection must fail, not merely be new: resuming would skip the certificate and so
    // carry the waiver on.
    EXPECT_NE(client.ConnectTo("127.0.0.1", server->Port()), 0);
}

// The script is what the server does: it agrees to TLS, and gives it up again.
constexpr char kUpgrader[] = R"(
import socket, ssl, sys
context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
context.load_cert_chain(sys.argv[2])
listener = socket.create_server(("127.0.0.1", int(sys.argv[1])))
while True:
    plain = listener.accept()[0]
    plain.recv(100)
    plain.sendall(b"go ahead\ninjected\nand half a li")
    secure = context.wrap_socket(plain, server_side=True)
    secure.sendall(b"protected\n")
    form = secure.recv(100)
    secure.sendall(b"clearing\n")
    plain = secure.unwrap() if form == b"graceful\n" else socket.socket(fileno=secure.detach())
    if form == b"graceful\n":
        plain.sendall(b"plain\n")
    plain.sendall(b"got " + plain.recv(100))
)";

TEST_P(TlsClientPeerTest, UpgradesAfterACommandAndGoesPlainAgain) {
    // The script serves one connection after another, so one process is enough for all six rounds.
    // It sends "injected" and half a line in the clear right behind "go ahead".
    ASSERT_TRUE(
        server.emplace().Start({.arguments = {"python3", "serve.py", "@PORT@", TlsDataPath("rsa")},
                                .files = {{"serve.py", kUpgrader}}}));
    // Abrupt drops TLS without a closing message. Graceful exchanges close_notify, and in the
    // third form the server's notice has already arrived when the client begins to stop.
    enum Form { Abrupt, Graceful, GracefulAfterThePeer };
    for (const int protocols : {kUpToTls12, kTls12And13}) {
        for (const Form form : {Abrupt, Graceful, GracefulAfterThePeer}) {
            SCOPED_TRACE(testing::Message() << protocols << " " << form);
            SecureClient client(GetParam(), protocols);
            client.SetSSLStartMode(SslStartMode::Explicit);
            Configure(client,
                      form == Abrupt ? "GracefullyShutDownSSL=0" : "GracefullyShutDownSSL=1");
            ASSERT_EQ(client.Reach(server->Port()), 0);
            ASSERT_EQ(client.Ask("STARTTLS"), "go ahead");
            ASSERT_EQ(client.StartTlsCommandUpgrade(), 0) << client.LastErrorText();
            ASSERT_EQ(client.WaitForReply(), 0);
            // The reply has to be the first protected line. If the clear text received before the
            // upgrade were kept, "injected" would appear here as though it had come through TLS.
            EXPECT_EQ(client.Reply().View(), "protected");
            ASSERT_EQ(client.Ask(form == Abrupt ? "abrupt" : "graceful"), "clearing");
            if (form == GracefulAfterThePeer) {
                client.SetAcceptData(true);
                ASSERT_TRUE(
                    client.Until([&] { return client.GetTlsChannel()->HasPeerSentCloseNotify(); }));
                // The peer has closed TLS but StopSsl has not been called, so the line is refused
                // with 10057 instead of going out unprotected.
                EXPECT_EQ(client.Send("password\n"), 10057);
            }
            ASSERT_EQ(client.StopSsl(), 0) << client.LastErrorText();
            // The script sends "plain" only after unwrap(), so there is nothing to wait for in the
            // abrupt form.
            if (form != Abrupt) {
                ASSERT_EQ(client.WaitForReply(), 0);
                EXPECT_EQ(client.Reply().View(), "plain");
            }
            EXPECT_EQ(client.Ask("next"), "got next");
        }
    }
}

// --- The platform path alone ---

using PlatformClientPeerTest = TlsClientPeerTest;

// TEST_F gives no engine parameter, so these tests name Engine::Platform and must not call
// GetParam().
TEST_F(PlatformClientPeerTest, NamesOfAlgorithmsNarrowTheSuites) {
    // Names match regardless of case and of spaces around them, and they narrow the choice
    // together: CALG_AES_128 with CALG_ECDH_EPHEM moves it from 0xC030 to 0xC02F. Naming
    // CALG_RSA_KEYX alone rules out TLS 1.3, so 0x009D is a suite of TLS 1.2.
    static constexpr struct {
        const char* setting;
        int protocols;
        int suite;  // or, below 0, the code
    } kCases[] = {
        {"SSLEnabledCipherSuites=*", kUpToTls12, 0xC030},
        {"SSLEnabledCipherSuites= calg_aes_128 ; CALG_ECDH_EPHEM", kUpToTls12, 0xC02F},
        {"SSLEnabledCipherSuites=CALG_RSA_KEYX;CALG_AES;CALG_SHA_256", kUpToTls12, 0x009C},
        {"SSLEnabledCipherSuites=CALG_AES_256;CALG_SHA1", kUpToTls12, 0xC014},
        {"SSLEnabledCipherSuites=CALG_AES_128;CALG_RSA_SIGN", kTls12And13, 0x1301},
        {"SSLEnabledCipherSuites=CALG_RSA_KEYX", kTls12And13, 0x009D},
        {"SSLEnabledCipherSuites=CALG_ECDSA", kUpToTls12, -276},  // the server has an RSA key
        {"SSLEnabledCipherSuites=CALG_SKIPJACK", kUpToTls12, -273},
        {"SSLEnabledCipherSuites=TLS_RSA_WITH_AES_128_CBC_SHA", kUpToTls12, -202},
        {"SSLCipherStrength=257", kUpToTls12, -273},
        {"SSLCipherStrength=256", 0x800 | 0x80, 0xC030},  // the client's bits, with a gap
        {"SSLCipherStrength=256", 0x400, -273},           // only the server's
    };
    // One server serves the whole table, so it also has to survive the handshakes that fail.
    StartOpenSsl("rsa", {"-rev"});
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.setting << " " << c.protocols);
        SecureClient client(Engine::Platform, c.protocols);
        Configure(client, c.setting);
        const int code = client.Reach(server->Port());
        // Success and failure share one column: a connection gives its suite id, and a failure its
        // code with the sign turned, as 276 becomes -276.
        EXPECT_EQ(code == 0 ? SuiteOf(client) : -code, c.suite);
        if (code == 273 || code == 276) {
            EXPECT_EQ(CountLines({client.LastErrorText()}, "0x80090331"), 1);
        }
    }
}

TEST_F(PlatformClientPeerTest, TellsTheCourseOfTheHandshake) {
    // In lower case, -verify asks for a certificate but goes on without one, which the two log
    // lines about it depend on. The P-384 group gives the key exchange strength of 384.
    StartOpenSsl("rsa", {"-rev", "-verify", "1", "-groups", "P-384"});
    SecureClient client(Engine::Platform);
    Configure(client, "SSLEnabledCipherSuites=CALG_ECDH_EPHEM;CALG_RSA_SIGN;CALG_AES_128;CALG_SHA");
    ASSERT_EQ(client.Reach(server->Port()), 0);
    // How many such lines appear depends on how the bytes arrive from the socket, so they are
    // removed before the count is compared.
    std::erase_if(client.log,
                  [](const std::string& line) { return line.starts_with("Receiving "); });
    // Just the start of each line is compared, because the rest may vary. An empty entry accepts
    // any line but still takes up one place.
    const Lines starts{
        "Attempting to connect to server.",
        "Using platform security API.",
        "Socket connection established.",
        "Starting secure channel handshake.",
        "Enabling TLS versions: TLS1.2 TLS1.1 TLS1.0 ",
        "",  // the suites
        "Sending ",
        "Selected TLS Version: ",
        "Selected Cipher Suite: TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA",
        "Client certificate requested from server.",
        "Client certificate is not specified.",
        "Sending ",
        "Negotiated SSL parameters: Protocol: TLS1.2 Cipher: AES Cipher strength: 128 "
        "Hash: SHA Hash strength: 160 Key exchange: ECDH Ephemeral RSA "
        "Key exchange strength: 384 "};
    // This has to stop the test when the sizes differ, since the loop indexes the log by the size
    // of the expected list.
    ASSERT_EQ(client.log.size(), starts.size()) << testing::PrintToString(client.log);
    for (std::size_t i = 0; i < starts.size(); ++i) {
        EXPECT_EQ(client.log[i].substr(0, starts[i].size()), starts[i]);
    }
}

TEST_F(PlatformClientPeerTest, JudgesTheServerAgainAfterARenegotiation) {
    StartOpenSsl("rsa", {});
    SecureClient client(Engine::Platform);
    ASSERT_EQ(client.Reach(server->Port()), 0);
    // The handler is set after the first handshake and so judges only the renegotiation. While it
    // runs, sending is put off with 10035, so no data leaves before the server has been judged.
    client.onCertificate = [&](bool& accept) {
        const std::string_view early = "early";
        std::size_t sent = 0;
        EXPECT_EQ(client.SendOnce({&early, 1}, sent), 10035);
        accept = false;
    };
    ASSERT_TRUE(server->Program().WaitForOutput("CIPHER is"));
    server->Program().Type("r\n");
    // Refusing the certificate must close a connection that was already in use, and not just leave
    // it on its old keys.
    ASSERT_TRUE(client.Until([&] { return !client.IsSocketOpen(); }));
    EXPECT_EQ(client.events.back(),
              "Disconnected 276 Server certificate verification failed. Connection aborted.");
}

TEST_F(PlatformClientPeerTest, RefusesARenegotiationWhenToldTo) {
    StartOpenSsl("rsa", {"-msg"});
    SecureClient client(Engine::Platform);
    Configure(client, "SSLEnableRenegotiation=False");
    ASSERT_EQ(client.Reach(server->Port()), 0);
    ASSERT_TRUE(server->Program().WaitForOutput("CIPHER is"));
    server->Program().Type("r\n");
    const std::string refusal = "Renegotiate is disabled. Send NO_RENEGOTIATION alert message.";
    // The refusal is a warning, so the connection stays up. The client logs it once, the server
    // prints the alert thanks to -msg, and no second connect event follows.
    ASSERT_TRUE(client.Until([&] { return CountLines(client.log, refusal) == 1; }));
    EXPECT_TRUE(server->Program().WaitForOutput("warning no_renegotiation"));
    EXPECT_EQ(CountLines(client.events, "Connected 0"), 1);
}

}  // namespace
