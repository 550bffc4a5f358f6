// The listener, on both engines, against the clients of OpenSSL and GnuTLS.
#include "net/tls/SecureSockets.h"
#include "net/tls/SuiteWithoutCurves.h"
#include "peers/Process.h"

namespace {

// Lets the command line clients of OpenSSL and GnuTLS connect as child processes to a listener
// inside the test. A test sets up the listener first, because StartOpenSsl and StartGnuTls also
// start it to learn its port. Echoes then types a line into the client and waits for it to come
// back, and Shows keeps the listener working until a text appears in the client's output. Both
// need a started client. Afterwards the tests read the connection, the events, the certificates
// and the log on the listener's side.
class TlsListenerPeerTest : public OnBothEngines {
protected:
    void StartOpenSsl(SecureListener& listener, const Words& options) {
        // Without -verify_return_error the client would go on after a certificate that it could
        // not verify, and the tests would not notice.
        const Words words{"openssl",
                          "s_client",
                          "-connect",
                          "127.0.0.1:" + std::to_string(listener.Start()),
                          "-CAfile",
                          TlsDataPath("root"),
                          "-verify_return_error"};
        // A client from an earlier round is destroyed before the new one starts. The empty
        // configuration keeps the settings of the machine from changing what OpenSSL offers.
        client.emplace(peers::Command{words + options, {"OPENSSL_CONF=/dev/null"}});
    }
    void StartGnuTls(SecureListener& listener, const Words& options) {
        // The client connects to an address, while the certificate is made out to a name, so the
        // name to check is given separately.
        const Words words{"gnutls-cli",
                          "-p",
                          std::to_string(listener.Start()),
                          "--x509cafile",
                          TlsDataPath("root"),
                          "--verify-hostname",
                          "localhost"};
        client.emplace(peers::Command{words + options + Words{"127.0.0.1"}});
    }
    testing::AssertionResult Shows(SecureListener& listener, std::string_view text) {
        const auto isShown = [&] { return client->Output().find(text) != std::string::npos; };
        // The wait also ends when the client exits, or a failed handshake would last until the
        // timeout. That is why the text is looked for once more afterwards.
        if (listener.Until([&] { return isShown() || !client->IsRunning(); }) && isShown()) {
            return testing::AssertionSuccess();
        }
        return testing::AssertionFailure() << client->Output();
    }
    // The search covers the whole output since the start, so each call on one client needs a line
    // of its own. A repeated line would be found in the earlier echo.
    testing::AssertionResult Echoes(SecureListener& listener, const std::string& line) {
        client->Type(line);
        return Shows(listener, line);
    }

    std::optional<peers::Process> client;
};
RUN_ON_BOTH_ENGINES(TlsListenerPeerTest);

TEST_P(TlsListenerPeerTest, TalksToBothClientsInBothVersions) {
    // Without a client key the listener does not ask for a certificate. The protocols also decide
    // the version expected below: TLS 1.2 for kUpToTls12, otherwise TLS 1.3.
    static constexpr struct {
        const char *key, *clientKey;
        int protocols;
    } kCases[] = {
        {"rsa", nullptr, kUpToTls12},        {"p256", "rsa", kUpToTls12},
        {"chained", nullptr, kUpToTls12},    {"rsa", "p256", kTls12And13},
        {"p256", nullptr, kTls12And13},      {"chained", "rsa", kTls12And13},
        {"ed25519", "ed25519", kTls12And13},
    };
    for (const auto& c : kCases) {
        for (const bool isOpenSsl : {true, false}) {
            SCOPED_TRACE(testing::Message() << c.key << " " << c.protocols << " " << isOpenSsl);
            SecureListener listener(GetParam(), c.protocols, c.key);
            Words options;
            if (c.clientKey != nullptr) {
                listener.SetSSLAuthenticateClients(true);
                const std::string file = TlsDataPath(c.clientKey);
                // One file holds both certificate and key. GnuTLS wants it named for each, while
                // OpenSSL looks for the key in the -cert file when no other is given.
                options = isOpenSsl ? Words{"-cert", file}
                                    : Words{"--x509certfile", file, "--x509keyfile", file};
            }
            isOpenSsl ? StartOpenSsl(listener, options) : StartGnuTls(listener, options);
            ASSERT_TRUE(Echoes(listener, "an order\n"));
            // Each round has a new listener, so its only connection is number 1 again.
            EXPECT_EQ(listener.FindConnection(1)->GetTlsChannel()->Session()->version,
                      c.protocols == kUpToTls12 ? kTls12 : kTls13);
            // The bool stands for a count: exactly one line with a client key, none without.
            EXPECT_EQ(CountLines(listener.certificates, "CN=localhost: OK"),
                      c.clientKey != nullptr);
            // Both clients complain of a close without close_notify.
            ASSERT_EQ(listener.Disconnect(1), 0);
            // These texts appear only after an orderly end, so they show that Disconnect sent its
            // close_notify.
            EXPECT_TRUE(Shows(listener, isOpenSsl ? "\nclosed\n" : "Peer has closed the GnuTLS"));
            EXPECT_EQ(listener.events, (Lines{"Connected 0 OK", "Disconnected 0 OK"}));
            EXPECT_EQ(listener.errors, Lines{});
        }
    }
}

TEST_P(TlsListenerPeerTest, TalksToAClientWithoutCurves) {
    const NamedSuite suite = SuiteWithoutCurves();
    SecureListener listener(GetParam());
    StartOpenSsl(listener, {"-cipher", suite.name});
    ASSERT_TRUE(Echoes(listener, "an order\n"));
    // The handshake could also succeed with another suite, so the one in use is checked by its id.
    EXPECT_EQ(listener.FindConnection(1)->GetTlsChannel()->Session()->suite, suite.id);
}

TEST_P(TlsListenerPeerTest, FollowsARenegotiation) {
    SecureListener listener(GetParam());
    listener.SetSSLAuthenticateClients(true);
    StartOpenSsl(listener, {"-cert", TlsDataPath("rsa")});
    ASSERT_TRUE(Echoes(listener, "before it\n"));
    // A line with just R makes s_client renegotiate instead of sending the text.
    client->Type("R\n");
    // Waits for the second handshake, so that the next line is surely sent under the new keys.
    ASSERT_TRUE(listener.Until([&] { return listener.events.size() == 2; }));
    EXPECT_TRUE(Echoes(listener, "after it\n"));
    EXPECT_EQ(listener.events, Lines(2, "Connected 0 OK"));
    // The client's certificate is checked again in the second handshake, and not taken over from
    // the first.
    EXPECT_EQ(listener.certificates.size(), 2U);
}

TEST_P(TlsListenerPeerTest, RefusesARenegotiationWhenToldTo) {
    SecureListener listener(GetParam());
    Configure(listener, "SSLEnableRenegotiation=False");
    // With -msg the client prints the alerts that it receives, which the check below relies on.
    StartOpenSsl(listener, {"-msg"});
    ASSERT_TRUE(Echoes(listener, "before it\n"));
    client->Type("R\n");
    EXPECT_TRUE(Shows(listener, "warning no_renegotiation"));
    EXPECT_EQ(CountLines(listener.log, "Renegotiate is disabled. Send NO_RENEGOTIATION alert"), 1);
    // Still one, so the refused attempt did not count as a handshake.
    EXPECT_EQ(CountLines(listener.events, "Connected 0"), 1);
}

TEST_P(TlsListenerPeerTest, EndsAConnectionThatRenegotiatesWithoutEnd) {
    SecureListener listener(GetParam());
    StartOpenSsl(listener, {});
    ASSERT_TRUE(Echoes(listener, "before it\n"));
    const auto handshakes = [&] { return CountLines(listener.events, "Connected 0"); };
    // The first handshake is already counted, so round i waits for i + 1. Typing the next R only
    // after that keeps each attempt separate.
    for (int i = 1; i <= 10; ++i) {
        client->Type("R\n");
        ASSERT_TRUE(listener.Until([&] { return handshakes() == i + 1; })) << i;
    }
    client->Type("R\n");
    ASSERT_TRUE(listener.Until([&] { return listener.events.back().starts_with("Disconnected"); }));
    // The first handshake and ten more are allowed. The eleventh renegotiation ends the connection
    // without being completed.
    EXPECT_EQ(handshakes(), 11);
}

// --- The platform path alone ---

using PlatformListenerPeerTest = TlsListenerPeerTest;

// The alias gives these tests a suite of their own. They name the platform engine directly, since
// GetParam has no value outside TEST_P.
TEST_F(PlatformListenerPeerTest, ResumesOnlyTls12AndOnlyWithoutClientCertificates) {
    static constexpr struct {
        int protocols;
        bool authenticates, resumes;
    } kCases[] = {
        {kUpToTls12, false, true}, {kUpToTls12, true, false}, {kTls12And13, false, false}};
    for (const auto& c : kCases) {
        SecureListener listener(Engine::Platform, c.protocols);
        listener.SetSSLAuthenticateClients(c.authenticates);
        // With -reconnect the client connects once and then five more times with the session it
        // got, hence the six handshakes below. It always has a certificate, but only the second
        // row asks for it.
        StartOpenSsl(listener, {"-reconnect", "-cert", TlsDataPath("rsa")});
        ASSERT_TRUE(
            listener.Until([&] { return CountLines(listener.events, "Connected 0") == 6; }));
        ASSERT_TRUE(Echoes(listener, "the last\n"));
        // For each connection s_client prints a line that starts with "New" or "Reused". One
        // "Reused" among the six is enough to show resumption.
        EXPECT_EQ(client->Output().find("\nReused, ") != std::string::npos, c.resumes);
    }
}

TEST_F(PlatformListenerPeerTest, LogsTheSuiteThatItHasChosen) {
    SecureListener listener(Engine::Platform);
    Configure(listener, "SSLEnabledCipherSuites=CALG_AES_128");
    // The client prefers the suite with AES-256, which the listener's setting rules out, so its
    // second choice must be taken.
    StartOpenSsl(listener, {"-tls1_2", "-cipher", "AES256-GCM-SHA384:AES128-GCM-SHA256"});
    ASSERT_TRUE(Echoes(listener, "an order\n"));
    EXPECT_EQ(CountLines(listener.log, "Selected Cipher Suite: TLS_RSA_WITH_AES_128_GCM_SHA256"),
              1);
    EXPECT_EQ(CountLines(listener.log, "TLS_RSA_WITH_AES_256_GCM_SHA384"), 1);  // as offered
    EXPECT_EQ(CountLines(listener.log, " handshake bytes in connection #1."), 2);
    // The summary must be the very last line, so the echoed data may add nothing to the log. Here
    // the hash strength is given in bits, and the blank at the end belongs to the text.
    EXPECT_EQ(listener.log.back(),
              "Negotiated SSL parameters: Protocol: TLS1.2 Cipher: AES Cipher strength: 128 Hash: "
              "SHA256 Hash strength: 256 Key exchange: RSA Key exchange strength: 2048 ");
}

}  // namespace
