// Our own engine against the tools of OpenSSL and GnuTLS.
#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include "net/tls/EngineEnd.h"
#include "peers/Server.h"

using namespace std::string_literals;

namespace {

using Words = std::vector<std::string>;

// Masks that allow exactly one version, for tests in which the handshake must not settle on
// another.
constexpr std::uint32_t kMask12 = MaskOfVersion(kTls12), kMask13 = MaskOfVersion(kTls13);
// Local settings change the suites of both tools.
const Words kEnvironment = {"OPENSSL_CONF=/dev/null", "GNUTLS_SYSTEM_PRIORITY_FILE=/dev/null"};
// At its default security level OpenSSL holds back many old suites; level 0 lets the tests reach
// them.
const Words kAnyCipher = {"-cipher", "ALL:@SECLEVEL=0"};

// The left list is taken by value, so it can be extended and returned while the caller's list
// stays as it was. Later words follow earlier ones, which keeps an option next to its argument.
Words operator+(Words left, const Words& right) {
    left.insert(left.end(), right.begin(), right.end());
    return left;
}

// Joins an engine to a socket.
class Wire {
public:
    // Only a reference is kept, so the engine end must outlive the wire.
    explicit Wire(EngineEnd& end) : end_(end) {}
    ~Wire() { close(socket_); }

    // True means that the TLS handshake is complete, not merely that the socket is connected.
    bool Connect(int port) {
        const sockaddr_in address = Loopback(port);
        return connect(socket_, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
               Shake();
    }
    bool Listen(int port) {
        const sockaddr_in address = Loopback(port);
        const int on = 1;
        // Lets the port be bound although an earlier connection on it may still be lingering in
        // the system.
        setsockopt(socket_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
        return bind(socket_, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
               listen(socket_, 1) == 0;
    }
    bool Accept() {
        // The wait is bounded, so a client that never comes makes the test fail instead of hang.
        const int accepted = IsReadable() ? accept4(socket_, nullptr, nullptr, SOCK_CLOEXEC) : -1;
        // The accepted connection takes the place of the listening socket, which is closed. A wire
        // therefore serves a single client, and after a timeout socket_ is -1.
        close(std::exchange(socket_, accepted));
        return accepted >= 0 && Shake();
    }

    // False when the connection ends before.
    bool RunUntil(const std::function<bool()>& condition) {
        // The order of each round matters: send what the engine has ready, test the condition, and
        // only then block for input. Were the condition tested first, the last handshake flight
        // could stay in the engine while the peer waits for it.
        for (;;) {
            const std::string output = end_.TakeOutput();
            // With MSG_NOSIGNAL a peer that has gone gives an error here; the default signal would
            // end the whole test program.
            send(socket_, output.data(), output.size(), MSG_NOSIGNAL);
            if (condition()) {
                return true;
            }
            char bytes[20000];
            // A failed engine, a timeout, a closed connection and a read error all give a count of
            // 0 or less and end the loop. An alert from a failed engine has already gone out at
            // the top of this round.
            const ssize_t count =
                end_.failureCode == 0 && IsReadable() ? recv(socket_, bytes, sizeof bytes, 0) : 0;
            if (count <= 0) {
                return false;
            }
            end_.Receive(std::string(bytes, static_cast<std::size_t>(count)));
        }
    }
    bool Await(std::string_view text) {
        // The search covers everything received since the start and consumes nothing, so text that
        // came earlier matches at once. A second exchange therefore needs a new word.
        return RunUntil([&] { return end_.data.find(text) != std::string::npos; });
    }
    bool Send(std::string_view text) {
        // The engine only queues the text. RunUntil with a condition that is already true sends it
        // and returns without reading.
        return end_.engine->Send(text) == 0 && RunUntil([] { return true; });
    }
    // The page in which `s_server -www` describes the connection.
    bool FetchPage() { return Send("GET / HTTP/1.0\r\n\r\n") && Await("</HTML>"); }
    // With a peer that shows what it gets, and sends what is typed.
    bool Chat(peers::Process& peer, const std::string& word = "hello") {
        // Checks both directions: with "hello" the peer types "their hello" and must then show
        // "our hello". The different first words keep an echo from passing for an answer.
        peer.Type("their " + word + "\n");
        return Await("their " + word) && Send("our " + word + "\n") &&
               peer.WaitForOutput("our " + word);
    }

private:
    static sockaddr_in Loopback(int port) {
        return {AF_INET, htons(static_cast<std::uint16_t>(port)), {htonl(INADDR_LOOPBACK)}, {}};
    }
    bool IsReadable() const {
        // poll() also returns 1 when the peer hangs up; the recv() that follows then gives 0 and
        // ends the loop.
        pollfd entry{socket_, POLLIN, 0};
        return poll(&entry, 1, peers::kPatienceSeconds * 1000) == 1;
    }
    bool Shake() {
        // RunUntil sends before it tests, so when this returns true the engine's last handshake
        // message has already been handed to the socket.
        return end_.Start() == 0 && RunUntil([&] { return end_.handshakes > 0; });
    }

    EngineEnd& end_;
    // The tests start other programs. Without SOCK_CLOEXEC these could inherit the socket and keep
    // the connection open after the wire has closed it.
    int socket_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
};

// Serves s_server and s_client alike. An empty name means no certificate of one's own, but the
// peer is still checked against the root. "chained" also has to send the rest of its chain, which
// -cert alone does not do.
Words OpenSslKey(const std::string& name) {
    const Words chain = name == "chained" ? Words{"-cert_chain", TlsDataPath(name)} : Words{};
    return Words{"-CAfile", TlsDataPath("root"), "-verify_return_error"} + chain +
           (name.empty() ? Words{} : Words{"-cert", TlsDataPath(name)});
}
// The same conventions for the GnuTLS tools, which want the key named separately even though it is
// in the same file.
Words GnuTlsKey(const std::string& name) {
    const std::string path = TlsDataPath(name);
    return Words{"--x509cafile", TlsDataPath("root")} +
           (name.empty() ? Words{} : Words{"--x509certfile", path, "--x509keyfile", path});
}

peers::ServerSetup OpenSslServer(const std::string& key, const Words& options) {
    return {Words{"openssl", "s_server", "-accept", "127.0.0.1:@PORT@"} + OpenSslKey(key) + options,
            kEnvironment};
}
peers::ServerSetup GnuTlsServer(const std::string& key, const Words& options) {
    return {Words{"gnutls-serv", "--echo", "-p", "@PORT@"} + GnuTlsKey(key) + options,
            kEnvironment};
}
// The address stands as one word that ends in @PORT@, the form that Visit looks for when it fills
// in the port.
Words OpenSslClient(const std::string& key) {
    return Words{"openssl", "s_client", "-connect", "127.0.0.1:@PORT@"} + OpenSslKey(key);
}
Words GnuTlsClient(const std::string& key) {
    // The connection goes to an address, but the certificate is checked for the name localhost.
    return Words{"gnutls-cli", "--verify-hostname", "localhost", "127.0.0.1:@PORT@"} +
           GnuTlsKey(key);
}

// Our server, and a client that comes to it.
struct Visit {
    Visit(EngineEnd& end, Words command) : wire(end) {
        // Listening has to come before the client starts, since it connects at once. The system
        // holds the connection until Chat or Accept takes it.
        EXPECT_TRUE(wire.Listen(port.Number()));
        for (std::string& word : command) {
            if (word.ends_with("@PORT@")) {
                word.replace(word.find('@'), word.size(), std::to_string(port.Number()));
            }
        }
        client.emplace(peers::Command{command, kEnvironment});
    }
    // The output of the client goes into the failure message, because the reason for a refusal is
    // often known only there.
    testing::AssertionResult Chat() {
        return wire.Accept() && wire.Chat(*client)
                   ? testing::AssertionSuccess()
                   : testing::AssertionFailure() << client->Output();
    }

    // The order of the members counts: the port is there before the constructor listens on it, and
    // on the way out the client process goes first, then the socket, then the port.
    peers::Port port;
    Wire wire;
    std::optional<peers::Process> client;
};

// The mask is that of our engine. An empty clientKey means that the server does not ask for a
// certificate.
struct Pairing {
    std::uint32_t mask;
    const char *serverKey, *clientKey;
};
// Against peers at their defaults, 4032 has to end in TLS 1.2 and 15360 in TLS 1.3, and the tests
// derive the expected version from that.
constexpr Pairing kPairings[] = {
    {4032, "rsa", ""},           {4032, "p256", ""},         {4032, "chained", "chained"},
    {4032, "p384", "rsa"},       {15360, "rsa", ""},         {15360, "p256", ""},
    {15360, "ed25519", ""},      {15360, "chained", "p256"}, {15360, "p521", "chained"},
    {15360, "ed448", "ed25519"},
};

std::string Describe(const Pairing& pairing) {
    return std::to_string(pairing.mask) + " " + pairing.serverKey + " " + pairing.clientKey;
}

// Our suites that OpenSSL has too: the id and its name for them.
std::map<std::uint16_t, std::string> OpenSslSuites() {
    // Asks the installed program, since builds of OpenSSL differ in the suites they contain.
    std::istringstream lines(
        peers::Run({{"openssl", "ciphers", "-V", "ALL:@SECLEVEL=0"}, kEnvironment}).output);
    std::map<std::uint16_t, std::string> suites;
    for (std::string line; std::getline(lines, line);) {
        unsigned high = 0, low = 0;
        char name[80];
        // A line begins like "0xC0,0x2F - NAME", which gives the id 0xC02F. The width of 79 leaves
        // room in the buffer for the closing zero. Suites that our table does not know are left
        // out.
        if (std::sscanf(line.c_str(), " 0x%x,0x%x - %79s", &high, &low, name) == 3 &&
            FindCipherSuiteById(high << 8 | low) != nullptr) {
            suites[static_cast<std::uint16_t>(high << 8 | low)] = name;
        }
    }
    // The tests that loop over this map would pass without testing anything if the output could
    // not be read, so a short list is itself a failure.
    EXPECT_GT(suites.size(), 20u);
    return suites;
}

}  // namespace

TEST(TlsEnginePeerTest, OurClientTalksToBothServersAtTheirDefaults) {
    for (const Pairing& pairing : kPairings) {
        const bool asks = *pairing.clientKey != 0;
        peers::Server openSsl, gnuTls;
        // Where the client has a key, both servers insist on a certificate, so a client that sends
        // none cannot connect.
        ASSERT_TRUE(openSsl.Start(OpenSslServer(
            pairing.serverKey, asks ? Words{"-www", "-Verify", "3"} : Words{"-www"})));
        ASSERT_TRUE(gnuTls.Start(
            GnuTlsServer(pairing.serverKey, asks ? Words{"-r", "--verify-client-cert"} : Words{})));
        for (const peers::Server* server : {&openSsl, &gnuTls}) {
            SCOPED_TRACE(Describe(pairing) + (server == &openSsl ? " OpenSSL" : " GnuTLS"));
            EngineEnd client(TlsRole::Client, pairing.mask, pairing.clientKey);
            Wire wire(client);
            ASSERT_TRUE(wire.Connect(server->Port())) << client.errors;
            EXPECT_EQ(client.engine->Session()->version, pairing.mask == 4032 ? kTls12 : kTls13);
            // s_server with -www answers a request with a page, while gnutls-serv repeats a line;
            // either way data has passed in both directions.
            EXPECT_TRUE(server == &openSsl ? wire.FetchPage()
                                           : wire.Send("echo\n") && wire.Await("echo"));
            EXPECT_EQ(client.errors, "");
        }
    }
}

TEST(TlsEnginePeerTest, BothClientsTalkToOurServerAtTheirDefaults) {
    for (const Pairing& pairing : kPairings) {
        for (const auto command : {OpenSslClient, GnuTlsClient}) {
            // The first word of the command is the name of the program, which tells the two
            // clients apart in the trace.
            SCOPED_TRACE(Describe(pairing) + " " + command("")[0]);
            EngineEnd server(TlsRole::Server, pairing.mask, pairing.serverKey);
            server.settings.authenticateClients = *pairing.clientKey != 0;
            Visit visit(server, command(pairing.clientKey));
            ASSERT_TRUE(visit.Chat()) << server.errors;
            EXPECT_EQ(server.engine->Session()->version, pairing.mask == 4032 ? kTls12 : kTls13);
            // At the end of its input the client closes the session in the proper way, and our
            // engine must notice this without reporting an error.
            visit.client->CloseInput();
            EXPECT_TRUE(
                visit.wire.RunUntil([&] { return server.engine->HasPeerSentCloseNotify(); }));
            EXPECT_EQ(server.errors, "");
        }
    }
}

// Such a server signs with PSS or EdDSA, since our hello names the schemes of TLS 1.3.
TEST(TlsEnginePeerTest, AHelloOfTls13ReachesServersHeldToTls12) {
    for (const std::string key : {"rsa", "p256", "ed25519"}) {
        for (const auto& setup : {OpenSslServer(key, {"-rev", "-tls1_2", "-Verify", "3"}),
                                  GnuTlsServer(key, {"-r", "--priority", "NORMAL:-VERS-TLS1.3"})}) {
            peers::Server server;
            ASSERT_TRUE(server.Start(setup));
            // The mask allows TLS 1.3 as well, so the hello is a modern one while the server can
            // only answer with TLS 1.2.
            EngineEnd client(TlsRole::Client, 15360, key);
            Wire wire(client);
            ASSERT_TRUE(wire.Connect(server.Port())) << key << client.errors;
            EXPECT_EQ(client.engine->Session()->version, kTls12);
            // "level" reads the same backwards, so one check fits both the reversing s_server and
            // the echoing gnutls-serv.
            EXPECT_TRUE(wire.Send("level\n") && wire.Await("level"));
        }
    }
}

TEST(TlsEnginePeerTest, OurClientRunsEverySuiteOfOpenSslInEveryVersion) {
    std::map<std::string, peers::Server> servers;
    // There is one server for each kind of key, and all of them stay up for the whole loop, so no
    // suite needs a server of its own.
    for (const std::string key : {"rsa", "dsa", "p256"}) {
        ASSERT_TRUE(servers[key].Start(OpenSslServer(key, kAnyCipher + Words{"-www"})));
    }
    for (const auto& [id, name] : OpenSslSuites()) {
        const TlsCipherSuite& suite = *FindCipherSuiteById(id);
        for (TlsVersion version = kTls10; version <= kTls13; version++) {
            // Anonymous suites are skipped here; the test with our own server covers them.
            if (suite.FitsVersion(version) && !suite.IsAnonymous()) {
                SCOPED_TRACE(name + " " + std::to_string(version - kSsl30));
                // With a single version and a single suite on offer, the handshake either uses
                // exactly these or fails.
                EngineEnd client(TlsRole::Client, MaskOfVersion(version));
                client.settings.enabledCipherSuites = suite.name;
                Wire wire(client);
                const char* key = suite.IsDss()                ? "dsa"
                                  : suite.IsRsaAuthenticated() ? "rsa"
                                                               : "p256";
                ASSERT_TRUE(wire.Connect(servers[key].Port()) && wire.FetchPage()) << client.errors;
                // The line feed belongs to the search: without it "AES128-SHA" would also be found
                // in "AES128-SHA256".
                EXPECT_NE(client.data.find("Cipher is " + name + "\n"), std::string::npos);
            }
        }
    }
}

TEST(TlsEnginePeerTest, OurServerRunsEverySuiteOfOpenSslInAnOldVersion) {
    for (const auto& [id, name] : OpenSslSuites()) {
        SCOPED_TRACE(name);
        const TlsCipherSuite& suite = *FindCipherSuiteById(id);
        const char* key = suite.IsDss() ? "dsa" : suite.IsRsaAuthenticated() ? "rsa" : "p256";
        // The parity of the id spreads the older suites over TLS 1.0 and 1.1, but never below what
        // a suite requires: 0xC014 is even and runs in 1.0, 0x002F is odd and runs in 1.1, and
        // 0xC030 runs in 1.2.
        const TlsVersion version = std::max(suite.minimumVersion, id % 2 == 0 ? kTls10 : kTls11);
        EngineEnd server(TlsRole::Server, MaskOfVersion(version), suite.IsAnonymous() ? "" : key);
        // TLS forbids a server that is itself anonymous to ask the client for a certificate.
        server.settings.authenticateClients = !suite.IsAnonymous();
        // OpenSSL sets the suites of TLS 1.3 with an option of their own; -cipher has no effect on
        // them.
        Visit visit(server, OpenSslClient(suite.IsDss() ? "dsa" : "rsa") +
                                (version == kTls13 ? Words{"-ciphersuites", name}
                                                   : Words{"-cipher", name + ":@SECLEVEL=0"}));
        ASSERT_TRUE(visit.Chat()) << server.errors;
        EXPECT_EQ(server.engine->Session()->suite, id);
    }
}

// Some builds of OpenSSL have no DHE suites, and none has these ciphers any more.
TEST(TlsEnginePeerTest, GnuTlsRunsDheAndTheOldCiphersInBothRoles) {
    // Adds what NORMAL leaves out: old ciphers, DSS and anonymous key exchange, and signatures
    // that GnuTLS would otherwise refuse as broken.
    const Words priority = {
        "--priority",
        "NORMAL:+3DES-CBC:+ARCFOUR-128:+MD5:+SHA256:+DHE-DSS:+ANON-DH:+SIGN-DSA-SHA1:"
        "+SIGN-DSA-SHA256:%VERIFY_ALLOW_BROKEN"};
    static constexpr struct {
        std::uint16_t suite;
        TlsVersion version;
        const char* key;
    } kCases[] = {
        {0x009E, kTls12, "rsa"}, {0x009F, kTls12, "rsa"}, {0x006B, kTls12, "rsa"},
        {0x0033, kTls11, "rsa"}, {0x0016, kTls10, "rsa"}, {0x000A, kTls12, "rsa"},
        {0x0004, kTls10, "rsa"}, {0x0005, kTls12, "rsa"}, {0x00A2, kTls12, "dsa"},
        {0x0038, kTls12, "dsa"}, {0x00A6, kTls12, ""},    {0x0034, kTls10, ""},
    };
    for (const auto& c : kCases) {
        const TlsCipherSuite& suite = *FindCipherSuiteById(c.suite);
        SCOPED_TRACE(suite.name);
        EngineEnd server(TlsRole::Server, MaskOfVersion(c.version), c.key);
        // The priority string lets GnuTLS use many suites, so it is our side that forces the one
        // under test, here and in the client below.
        server.settings.enabledCipherSuites = suite.name;
        server.settings.authenticateClients = !suite.IsAnonymous();
        // The Visit is a temporary: its client and its socket are gone before the roles are
        // exchanged.
        EXPECT_TRUE(Visit(server, GnuTlsClient(c.key) + priority).Chat()) << server.errors;
        // Anonymous suites are tried with our engine as the server only.
        if (suite.IsAnonymous()) {
            continue;
        }
        peers::Server gnuTls;
        ASSERT_TRUE(gnuTls.Start(GnuTlsServer(c.key, priority + Words{"-r"})));
        EngineEnd client(TlsRole::Client, MaskOfVersion(c.version), c.key);
        client.settings.enabledCipherSuites = suite.name;
        Wire wire(client);
        EXPECT_TRUE(wire.Connect(gnuTls.Port()) && wire.Send("echo\n") && wire.Await("echo"))
            << client.errors;
    }
}

TEST(TlsEnginePeerTest, OpenSslTakesOurHelloOfSsl2) {
    peers::Server openSsl;
    ASSERT_TRUE(openSsl.Start(OpenSslServer("rsa", kAnyCipher + Words{"-www"})));
    // This mask is 4032 with the bits 0x30 added, and the engine then opens with a hello in the
    // SSL2 format.
    EngineEnd client(TlsRole::Client, 0xFF0);
    Wire wire(client);
    ASSERT_TRUE(wire.Connect(openSsl.Port()) && wire.FetchPage()) << client.errors;
    EXPECT_TRUE(client.HasLogged("ClientHello (SSL2) message sent"));
    // A hello in that format has no room for extensions, so support for secure renegotiation has
    // to be signalled by a value in its list of ciphers.
    EXPECT_NE(client.data.find("Secure Renegotiation IS supported"), std::string::npos);
}

TEST(TlsEnginePeerTest, HelloRetryRequestsGoBothWays) {
    // Each pair names one group twice, first as OpenSSL spells it and then as our settings and log
    // do. The first pair is made of std::string so that the others convert to the same type.
    for (const auto& [theirs, ours] : {std::pair{"ffdhe4096"s, "ffdhe_4096"s},
                                       {"X448", "ecdhe_x448"},
                                       {"P-521", "ecdhe_secp521r1"}}) {
        peers::Server openSsl;
        ASSERT_TRUE(openSsl.Start(OpenSslServer("rsa", {"-www", "-groups", theirs})));
        EngineEnd client(TlsRole::Client, kMask13);
        Wire wire(client);
        EXPECT_TRUE(wire.Connect(openSsl.Port()) && wire.FetchPage()) << client.errors;
        EXPECT_TRUE(client.HasLogged("Selected Group: " + ours));

        EngineEnd server(TlsRole::Server, kMask13, "rsa");
        // Now our server is held to the group, and the client sends its hello at its defaults. The
        // log shows that our side asked it for another one.
        server.settings.tls13Groups = ours;
        EXPECT_TRUE(Visit(server, OpenSslClient("")).Chat()) << server.errors;
        EXPECT_TRUE(server.HasLogged("HelloRetryRequest message sent"));
    }
}

TEST(TlsEnginePeerTest, NameAndProtocolsReachTheServer) {
    peers::Server server;
    // s_server shows the p256 certificate only to a client that asks for localhost, and the rsa
    // one otherwise.
    ASSERT_TRUE(server.Start(
        OpenSslServer("rsa", {"-www", "-alpn", "h2,http/1.1", "-servername", "localhost", "-cert2",
                              TlsDataPath("p256"), "-key2", TlsDataPath("p256")})));
    peers::Server plain;
    ASSERT_TRUE(plain.Start(OpenSslServer("rsa", {"-www", "-alpn", "h2,http/1.1"})));
    for (const std::uint32_t mask : {kMask12, kMask13}) {
        EngineEnd named(TlsRole::Client, mask), speaking(TlsRole::Client, mask);
        ASSERT_TRUE(Wire(named).Connect(server.Port())) << named.errors;
        // Receiving p256 proves that the name arrived. The wire is already closed here, but the
        // session stays with the engine.
        EXPECT_EQ(named.engine->Session()->peerChain[0], LoadIdentity("p256")->chain[0]);
        // The client does not offer h2, the server's first choice, and the server does not know
        // spdy, so http/1.1 is all they have in common.
        speaking.settings.alpnProtocols = "spdy, http/1.1";
        ASSERT_TRUE(Wire(speaking).Connect(plain.Port())) << speaking.errors;
        EXPECT_EQ(speaking.engine->NegotiatedProtocol(), "http/1.1");
    }
}

TEST(TlsEnginePeerTest, ASessionIsResumedAgainAndAgainButOnlyUnderItsName) {
    peers::Server openSsl;
    ASSERT_TRUE(openSsl.Start(OpenSslServer("rsa", {"-www", "-tls1_2"})));
    TlsSessionPtr session;
    // Round 0 makes the session, rounds 1 to 3 resume it, and round 4 offers it under another name
    // and must get a new one.
    for (int round = 0; round < 5; round++) {
        // Odd rounds also allow TLS 1.3, so the TLS 1.2 session has to be offered in a modern
        // hello too.
        EngineEnd client(TlsRole::Client, round % 2 == 0 ? 4032 : 15360);
        client.setup.session = session;
        client.setup.serverName = round < 4 ? "localhost" : "elsewhere";
        client.settings.acceptedCertificate = LoadIdentity("rsa")->chain[0];
        Wire wire(client);
        ASSERT_TRUE(wire.Connect(openSsl.Port()) && wire.FetchPage()) << client.errors;
        EXPECT_EQ(client.data.find("\nReused, ") != std::string::npos, round > 0 && round < 4)
            << round;
        // In the resumed rounds the server sends no certificate, so the chain has to come from the
        // session.
        EXPECT_EQ(client.engine->Session()->peerChain[0], LoadIdentity("rsa")->chain[0]);
        // The session of round 0 is kept and not replaced by a later one, so the same session is
        // used several times.
        session = round == 0 ? client.engine->Session() : session;
    }
}

TEST(TlsEnginePeerTest, AServerRenegotiatesOrUpdatesItsKeys) {
    // "R" also asks for a certificate, and so for a full handshake.
    for (const auto& [mask, command] :
         {std::pair{kMask12, "r\n"}, {kMask12, "R\n"}, {kMask13, "K\n"}}) {
        SCOPED_TRACE(command);
        peers::Server server;
        ASSERT_TRUE(server.Start(OpenSslServer("rsa", {})));
        EngineEnd client(TlsRole::Client, mask, "p256");
        // The answer to a key update raises no event and is seen only in the packet log, so that
        // log has to be on.
        client.settings.logPackets = 1;
        Wire wire(client);
        ASSERT_TRUE(wire.Connect(server.Port()) && wire.Chat(server.Program())) << client.errors;
        server.Program().Type(command);
        // A renegotiation counts as a second handshake, and a key update does not. For the latter
        // the test looks for our own outgoing message of type 24, the KeyUpdate of TLS 1.3.
        ASSERT_TRUE(wire.RunUntil([&] {
            return client.handshakes == 2 ||
                   client.HasLogged("Outgoing Handshake Protocol: Unknown (24)");
        })) << client.errors;
        // The word must be new: "their hello" is still in the received data and would match
        // without any traffic under the new keys.
        EXPECT_TRUE(wire.Chat(server.Program(), "second")) << client.errors;
    }
}

TEST(TlsEnginePeerTest, AClientRenegotiatesOrUpdatesItsKeys) {
    for (const auto& [mask, command] : {std::pair{kMask12, "R\n"}, {kMask13, "K\n"}}) {
        EngineEnd server(TlsRole::Server, mask, "rsa");
        server.settings.logPackets = 1;
        Visit visit(server, OpenSslClient(""));
        ASSERT_TRUE(visit.Chat());
        visit.client->Type(command);
        // As with our client: either a second handshake or our own key update in the log shows
        // that the request was answered.
        ASSERT_TRUE(visit.wire.RunUntil([&] {
            return server.handshakes == 2 ||
                   server.HasLogged("Outgoing Handshake Protocol: Unknown (24)");
        })) << server.errors;
        EXPECT_TRUE(visit.wire.Chat(*visit.client, "second")) << server.errors;
    }
}

TEST(TlsEnginePeerTest, APeerWithoutSecureRenegotiationConnectsButCannotRenegotiate) {
    // TLS 1.3 has no renegotiation, so it is switched off. The last word keeps GnuTLS from
    // announcing the secure kind.
    const Words unsafe = {"--priority", "NORMAL:-VERS-TLS1.3:%DISABLE_SAFE_RENEGOTIATION"};
    const std::string refusal = "Renegotiate is disabled. Send NO_RENEGOTIATION alert message.";
    EngineEnd server(TlsRole::Server, kMask12, "rsa");
    Visit visit(server, GnuTlsClient("") + unsafe + Words{"--rehandshake"});
    // The client asks for a new handshake right after the first, so the test accepts it without a
    // chat and waits for the refusal.
    ASSERT_TRUE(visit.wire.Accept());
    EXPECT_TRUE(visit.wire.RunUntil([&] { return server.HasLogged(refusal); }));
    EXPECT_EQ(server.errors, "");

    peers::Server gnuTls;
    ASSERT_TRUE(gnuTls.Start(GnuTlsServer("rsa", unsafe)));
    EngineEnd client(TlsRole::Client, kMask12);
    Wire wire(client);
    // gnutls-serv takes this line as a command to start a new handshake and does not echo it.
    ASSERT_TRUE(wire.Connect(gnuTls.Port()) && wire.Send("**REHANDSHAKE**\n"));
    EXPECT_TRUE(wire.RunUntil([&] { return client.HasLogged(refusal); }));
    // Turning the request down is a warning and not a failure, so the engine reports no error.
    EXPECT_EQ(client.errors, "");
}
