// Whom both engines trust, in both roles, beside OpenSSL's own programs.
#include "net/tls/SecureSockets.h"
#include "peers/Server.h"

namespace {

std::string ChainFile(const std::string& name) {
    return TlsDataPath("strength/" + name);
}

std::string TrustOnly(const std::string& name) {
    return "SSLCACerts=" + ReadFile(ChainFile(name + "-root"));
}

const std::string kSha256Only = "TLS12SignatureAlgorithms=sha256-rsa,sha256-ecdsa";

// OpenSSL sends any chain once it is told to ask for no strength.
Words Presenting(const std::string& chain) {
    return {"-cert",          ChainFile(chain), "-cert_chain",
            ChainFile(chain), "-cipher",        "ALL@SECLEVEL=0"};
}

struct Row {
    const char *chain, *root;
    bool passesPlatform, passesOwn, passesOwnWithoutSha1;
};
// The platform path is as strict as the distribution's libssl, and our own engine takes what old
// partners have.
constexpr Row kRows[] = {
    {"good", "good", true, true, true},
    {"good", "sha1-root", false, false, false},  // the only anchor is another
    {"small-key", "small-key", false, false, false},
    {"small-issuer", "small-issuer", false, false, false},
    {"small-root", "small-root", false, true, true},
    {"sha1-leaf", "sha1-leaf", false, true, false},
    {"sha1-issuer", "sha1-issuer", false, true, false},
    {"sha1-root", "sha1-root", true, true, true},  // nothing rests on that signature
};

class TlsTrustPeerTest : public OnBothEngines {
protected:
    bool Passes(const Row& row, bool takesSha1) const {
        return IsPlatform() ? row.passesPlatform
               : takesSha1  ? row.passesOwn
                            : row.passesOwnWithoutSha1;
    }
};
RUN_ON_BOTH_ENGINES(TlsTrustPeerTest);

TEST_P(TlsTrustPeerTest, AClientTrustsOnlyItsAnchorsAndNoWeakChain) {
    for (const Row& row : kRows) {
        SCOPED_TRACE(testing::Message() << row.chain << " under " << row.root);
        peers::Server server;
        ASSERT_TRUE(server.Start(
            {.arguments = Words{"openssl", "s_server", "-accept", "127.0.0.1:@PORT@", "-rev"} +
                          Presenting(row.chain),
             .environment = {"OPENSSL_CONF=/dev/null"}}));
        for (const bool takesSha1 : {true, false}) {
            SecureClient client(GetParam());
            Configure(client, TrustOnly(row.root));
            if (!takesSha1) {
                Configure(client, kSha256Only);
            }
            EXPECT_EQ(client.Reach(server.Port()) == 0, Passes(row, takesSha1))
                << client.LastErrorText();
        }
        const std::string address = "localhost:" + std::to_string(server.Port());
        const peers::Result openssl =
            peers::Run({{"openssl", "s_client", "-connect", address, "-CAfile",
                         ChainFile(row.root + std::string("-root")), "-verify_return_error"}},
                       "an order\n");
        EXPECT_EQ(openssl.exitCode == 0, row.passesPlatform) << openssl.output << openssl.errors;

        SecureClient client(GetParam());  // the host has the last word
        Configure(client, TrustOnly(row.root));
        client.onCertificate = [](bool& accept) { accept = true; };
        EXPECT_EQ(client.Reach(server.Port()), 0) << client.LastErrorText();
    }
}

TEST_P(TlsTrustPeerTest, AListenerTrustsOnlyItsAnchorsAndNoWeakChain) {
    for (const Row& row : kRows) {
        for (const bool takesSha1 : {true, false}) {
            SCOPED_TRACE(testing::Message()
                         << row.chain << " under " << row.root << " " << takesSha1);
            SecureListener listener(GetParam());
            listener.SetSSLAuthenticateClients(true);
            Configure(listener, TrustOnly(row.root));
            if (!takesSha1) {
                Configure(listener, kSha256Only);
            }
            peers::Process client({Words{"openssl", "s_client", "-connect",
                                         "127.0.0.1:" + std::to_string(listener.Start())} +
                                       Presenting(row.chain),
                                   {"OPENSSL_CONF=/dev/null"}});
            ASSERT_TRUE(listener.Until([&] { return !listener.events.empty(); }));
            EXPECT_EQ(listener.events.front() == "Connected 0 OK", Passes(row, takesSha1))
                << testing::PrintToString(listener.events);
        }
    }
}

}  // namespace
