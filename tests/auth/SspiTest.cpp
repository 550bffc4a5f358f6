/*
 * Runs logins through the system's GSS-API library against a Kerberos server started for the test
 * and a file of NTLM users. The provider or an SspiGssContext acts as the client and GssAcceptor
 * mostly as the server, with tokens passed back and forth until neither side has more to send.
 * Credentials are set before the first token, and signing or wrapping follows a completed login.
 * Other tests cover channel bindings, traces, error codes and a context that acts as the server
 * itself.
 */
#include "auth/AuthTokenProvider.h"
#include "auth/ChannelBindings.h"
#include "auth/GssAcceptor.h"
#include "auth/SspiGssContext.h"

namespace {

constexpr const char* kAlice = "alice@EXAMPLE.TEST";

class SspiTest : public testing::Test {
protected:
    // alice is known to Kerberos and bob to NTLM, so the name that a server reports also tells
    // which mechanism did the work.
    void SetUp() override {
        ASSERT_TRUE(kdc_.Start(
            {.users = {{"alice", "pässword"}}, .services = {"HTTP/localhost", "host/localhost"}}));
        provider_.SetOwner(&owner_);
    }

    // Passes tokens until one side has nothing more to say.
    void LogIn(GssAcceptor& server, const char* package, const char* target,
               std::string_view certificate = {}, std::string_view bindings = {}) {
        // The first round passes an empty challenge, which starts a new login. A fatal failure in
        // here leaves just this helper, so callers judge the login by server.Client().
        ByteString token;
        std::string challenge;
        do {
            ASSERT_EQ(provider_.GetToken(token, package, target, Base64(challenge), certificate), 0)
                << owner_.LastErrorText();
            // An empty client token means that the client has finished, and the server must not be
            // called again. The provider works in Base64 and the acceptor on raw bytes.
            challenge = token.IsEmpty() ? "" : server.Accept(FromBase64(token.View()), bindings);
        } while (!challenge.empty() && server.Refusal().empty());
    }

    // In DER, and its bindings with the hash that OpenSSL computes.
    std::pair<std::string, std::string> MakeCertificate(std::vector<std::string> options,
                                                        const std::string& hash) {
        // The shared options go in front of those of the caller. The private key is thrown away,
        // and the certificate arrives on standard output.
        options.insert(options.begin(), {"openssl", "req", "-x509", "-nodes", "-subj", "/CN=x",
                                         "-keyout", "/dev/null", "-outform", "DER"});
        const std::string der = peers::Run({options}).output;
        return {der, "tls-server-end-point:" +
                         peers::Run({{"openssl", "dgst", hash, "-binary"}}, der).output};
    }

    peers::Kdc kdc_;
    NtlmUsers users_{"EX:bob:secret\nEXAMPLE:bob:secret\n"};
    // The provider keeps a pointer to the owner, so the owner is declared first and destroyed
    // last.
    ObjectBase owner_;
    AuthTokenProvider provider_;
};

TEST_F(SspiTest, LogsInWithEveryPackage) {
    // An empty password stands for the logged-on user. Those cases must stay at the end, because a
    // ticket cache exists from the first of them on and the check in the loop expects none for a
    // login with a password.
    static constexpr struct {
        const char *package, *account, *password, *target, *client;
    } kCases[] = {
        {"Kerberos", "alice", "pässword", "HTTP/localhost", kAlice},
        {"KERBEROS", "EXAMPLE.TEST\\alice", "pässword", "host/localhost@EXAMPLE.TEST", kAlice},
        {"Kerberos", "example.test\\alice", "pässword", "HTTP/localhost", kAlice},
        {"Negotiate", "example\\alice", "pässword", "HTTP/localhost", kAlice},
        // Without a ticket it is NTLM, which knows no realm.
        {"Negotiate", "EXAMPLE\\bob", "secret", "HTTP/localhost", "EXAMPLE\\bob"},
        {"Negotiate", "OTHER\\alice@EXAMPLE.TEST", "pässword", "HTTP/localhost", kAlice},
        {"NTLM", "EX\\bob", "secret", "localhost", "EX\\bob"},
        {"ntlm", "EX\\bob", "secret", "host/localhost@EXAMPLE.TEST", "EX\\bob"},
        {"Kerberos", "", "", "localhost", kAlice},
        {"Negotiate", "", "", "HTTP/localhost", kAlice},
        {"Kerberos", "alice", "", "HTTP/localhost", kAlice},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.package << " " << c.account << " " << c.target);
        if (*c.password == 0 && !std::filesystem::exists(kdc_.TicketCache())) {
            ASSERT_TRUE(kdc_.LogOn("alice", "pässword"));
        }
        ASSERT_EQ(provider_.SetCredentials(c.package, c.account, c.password), 0)
            << owner_.LastErrorText();
        GssAcceptor server;
        LogIn(server, c.package, c.target);
        ASSERT_EQ(server.Client(), c.client) << server.Refusal();
        // A login with a password must not leave its tickets in the user's cache.
        EXPECT_EQ(std::filesystem::exists(kdc_.TicketCache()), *c.password == 0);
        EXPECT_EQ(provider_.TraceText().find("pässword"), std::string::npos);
    }
}

TEST_F(SspiTest, ReadsTheAccountInTheOwnersCodePage) {
    // Replaces the fixture's user file for this test, so that bob also has a password outside
    // ASCII.
    const NtlmUsers users("EX:bob:pässword\n");
    owner_.SetCodePage(1252);
    for (const auto& [package, account] : {std::pair{"Kerberos", "alice"}, {"NTLM", "EX\\bob"}}) {
        // E4 is ä in code page 1252. The Kerberos server and the user file hold the password in
        // UTF-8, so the login works only if it is converted.
        ASSERT_EQ(provider_.SetCredentials(package, account, "p\xE4ssword"), 0) << package;
        GssAcceptor server;
        LogIn(server, package, "HTTP/localhost");
        EXPECT_NE(server.Client(), "") << server.Refusal();
    }
}

TEST_F(SspiTest, NegotiateDoesNotTakeTheLoggedOnUserForARefusedAccount) {
    ASSERT_TRUE(kdc_.LogOn("alice", "pässword"));
    for (const char* account : {"alice", "nobody"}) {
        ByteString token;
        // Failing at either call is fine. If a token does come out, it must not be a Kerberos one,
        // since that could rest only on alice's cached ticket.
        if (provider_.SetCredentials("Negotiate", account, "wrong") == 0 &&
            provider_.GetToken(token, "Negotiate", "HTTP/localhost") == 0) {
            EXPECT_FALSE(IsKerberosNegotiateToken(token.View())) << account;
        }
    }
}

TEST_F(SspiTest, KerberosNeedsOneTokenAndDeclinesTheSecurityLayer) {
    ByteString token;
    ASSERT_EQ(provider_.SetCredentials("Kerberos", "alice", "pässword"), 0);
    ASSERT_EQ(provider_.GetToken(token, "Kerberos", "HTTP/localhost"), 0);
    EXPECT_TRUE(IsKerberosNegotiateToken(token.View()));
    GssAcceptor server;
    // The empty answer means that one token completes the login, with no reply from the server to
    // wait for.
    EXPECT_EQ(server.Accept(FromBase64(token.View())), "");

    // In the SASL mechanism for GSS-API the first byte offers the layers as bits, here 7 for all
    // three, and the other three bytes give the largest message size.
    const std::string offer = Base64(server.Wrap("\x07\xFF\xFF\xFF", false));
    ASSERT_EQ(provider_.SecurityLayerReply(token, offer, "boss"), 0);
    bool encrypted = true;
    // The answer picks layer 1, which is none, with size 0 and then the name. The explicit length
    // of 8 is needed because the text contains zero bytes.
    EXPECT_EQ(server.Unwrap(FromBase64(token.View()), encrypted), std::string("\1\0\0\0boss", 8));
    EXPECT_FALSE(encrypted);
    EXPECT_EQ(provider_.SecurityLayerReply(token, Base64("forged"), "boss"), 885);
}

TEST_F(SspiTest, TracesTheTicketInsideANegotiateToken) {
    ByteString token;
    ASSERT_EQ(provider_.SetCredentials("Negotiate", "alice", "pässword"), 0);
    ASSERT_EQ(provider_.GetToken(token, "Negotiate", "HTTP/localhost"), 0);
    for (const char* part :
         {"(NegTokenInit):\r\n\t\tFound mech types: \r\n\t\t\t1.2.840.113554.1.2.2\r\n",
          "Kerberos KRB_AP_REQ token:\r\n\t\t\tPvno : 5\r\n\t\t\tNSG Type : AP-REQ (14)\r\n"
          "\t\t\tAPOptions: use-session-key(0) mutual-required(0) 0000000000\r\n\t\t\tTicket: \r\n"
          "\t\t\t\tTkt-vno: 5\r\n\t\t\t\tRealm: EXAMPLE.TEST\r\n\t\t\t\tPrincipal Name: type(3)\r\n"
          "\t\t\t\t\tName: HTTP\r\n\t\t\t\t\tName: localhost\r\n"
          "\t\t\tAuthenticator Encryption Type: 18\r\n\tRaw Data: "}) {
        EXPECT_NE(provider_.TraceText().find(part), std::string::npos) << provider_.TraceText();
    }
}

TEST_F(SspiTest, ReportsFailuresWithStatusAndMessage) {
    ByteString token;
    ASSERT_TRUE(kdc_.LogOn("alice", "pässword"));
    // A wrong password already fails here, before any token is requested.
    EXPECT_EQ(provider_.SetCredentials("Kerberos", "alice", "wrong"), 880);
    EXPECT_STREQ(owner_.LastErrorText(),
                 "Could not acquire security credentials (0x70000): Preauthentication failed");
    // The logged-on user does not stand in for the refused account.
    EXPECT_EQ(provider_.GetToken(token, "Kerberos", "HTTP/localhost"), 882);
    EXPECT_EQ(provider_.SetCredentials("Digest", "", ""), 880);

    // An empty account means the logged-on user, so this succeeds with the ticket from LogOn, and
    // the unknown service fails only at the token.
    ASSERT_EQ(provider_.SetCredentials("Kerberos", "", ""), 0);
    EXPECT_EQ(provider_.GetToken(token, "Kerberos", "HTTP/nobody"), 882);
    EXPECT_NE(std::strstr(owner_.LastErrorText(), "not found in Kerberos database"), nullptr);
    // The failed request left no finished context, and wrapping needs one.
    EXPECT_EQ(provider_.Wrap(false, "x", token), 884);

    ASSERT_EQ(provider_.SetCredentials("NTLM", "EX\\bob", "secret"), 0);
    ASSERT_EQ(provider_.GetToken(token, "NTLM", "localhost"), 0);
    // Both failures below return 881, so the message has to tell them apart. A certificate that
    // cannot be read is reported as such, and without one the malformed challenge itself is
    // reported.
    EXPECT_EQ(provider_.GetToken(token, "NTLM", "localhost", "AAAA", "no certificate"), 881);
    EXPECT_NE(std::strstr(owner_.LastErrorText(), "Channel Bindings"), nullptr);
    EXPECT_EQ(provider_.GetToken(token, "NTLM", "localhost", "AAAA"), 881);
    EXPECT_NE(std::strstr(owner_.LastErrorText(), "Error consuming security token (0x"), nullptr);
}

TEST(SspiLimitTest, RefusesATokenAboveTheLimit) {
    // The ticket carries the service name, so a name of 4005 characters makes the token long.
    const std::string service = "HTTP/" + std::string(4000, 'h');
    peers::Kdc kdc;
    ASSERT_TRUE(
        kdc.Start({.users = {{"alice", "secret"}}, .commands = {"addprinc -randkey " + service}}));
    SspiGssContext client;
    ByteString token;
    bool more;
    ASSERT_EQ(client.SetCredentials("Kerberos", "alice", "secret"), 0);
    EXPECT_EQ(client.InitialToken(token, service), 883) << client.LastErrorText();
    // The limit belongs to InitialToken. After the context is deleted, Step builds a token for the
    // same service without an error.
    client.DeleteContext();
    EXPECT_EQ(client.Step(token, service, "", more), 0);
}

TEST_F(SspiTest, BindsNtlmToTheServersCertificate) {
    // For these bindings SHA-1 is replaced by SHA-256, which is why the two hash options differ.
    // Ed25519 names no separate hash, and SHA-256 is expected there too.
    const auto sha1 = MakeCertificate({"-newkey", "rsa:1024", "-sha1"}, "-sha256");
    const auto sha384 = MakeCertificate({"-newkey", "rsa:1024", "-sha384"}, "-sha384");
    const auto pss = MakeCertificate({"-newkey", "rsa-pss", "-sha512"}, "-sha512");
    const auto edwards = MakeCertificate({"-newkey", "ed25519"}, "-sha256");
    for (const auto& [certificate, expected] : {sha1, sha384, pss, edwards}) {
        ByteString bindings;
        EXPECT_EQ(MakeEndPointBindings(certificate, bindings), 0);
        EXPECT_EQ(bindings.View(), expected);
    }
    // The server expects the bindings of the SHA-384 certificate in each call, and just the
    // certificate shown to the client changes.
    const auto isAccepted = [&](const std::string& certificate) {
        GssAcceptor server;
        EXPECT_EQ(provider_.SetCredentials("NTLM", "EX\\bob", "secret"), 0);
        LogIn(server, "NTLM", "localhost", certificate, sha384.second);
        return !server.Client().empty();
    };
    EXPECT_TRUE(isAccepted(sha384.first));
    EXPECT_FALSE(isAccepted(sha1.first));
    // With the protection off the certificate no longer counts, so the mismatch refused a moment
    // ago now logs in.
    provider_.extendedProtection = false;
    EXPECT_TRUE(isAccepted(sha1.first));
}

TEST_F(SspiTest, TheContextOfSshSignsWrapsAndDelegates) {
    ASSERT_TRUE(kdc_.LogOn("alice", "pässword"));
    static constexpr struct {
        const char *package, *account, *password, *client;
        bool delegation;
    } kCases[] = {
        {"KERBEROS", "", "", kAlice, true},
        {"KERBEROS", "", "", kAlice, false},
        {"Negotiate", "alice", "pässword", kAlice, false},
        {"NTLM", "EX\\bob", "secret", "EX\\bob", false},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.package);
        SspiGssContext client;
        client.SetDelegation(c.delegation);
        ASSERT_EQ(client.SetCredentials(c.package, c.account, c.password), 0);
        GssAcceptor server;
        ByteString token;
        std::string answer;
        int steps = 0;
        // Tokens are raw bytes here, without Base64. Kerberos needs the second step to read the
        // server's reply and sends nothing more, while NTLM sends its final token in that step, so
        // both come to 2.
        for (bool more = true; more; steps++) {
            ASSERT_EQ(client.Step(token, "host/localhost@EXAMPLE.TEST", answer, more), 0)
                << client.LastErrorText();
            answer = token.IsEmpty() ? "" : server.Accept(token.View());
        }
        EXPECT_EQ(steps, 2);
        EXPECT_EQ(server.Client(), c.client);
        EXPECT_EQ(server.HasFlag(GSS_C_DELEG_FLAG), c.delegation);
        EXPECT_EQ(client.QueryName(token), 0);
        EXPECT_EQ(token.View(), c.client);

        PacketBuffer data, packet, reader;
        ASSERT_EQ(data.Assign("session"), 0);
        ASSERT_EQ(client.SignMic(data, packet), 0);
        // SignMic packs the signature as a string with its length in front, so it is read back out
        // before the server verifies it.
        ASSERT_EQ(reader.Assign(packet.Data(), 0, packet.Length()), 0);
        ASSERT_EQ(reader.ReadString(token), 0);
        EXPECT_TRUE(server.Verify("session", token.View()));

        bool flag = false;
        // The client's flag runs opposite to the acceptor's: false asks for encryption here, and
        // Decrypt reports false for data that was encrypted.
        EXPECT_EQ(client.Encrypt(false, "up", token), 0) << client.LastErrorText();
        EXPECT_EQ(server.Unwrap(token.View(), flag), "up");
        EXPECT_TRUE(flag);
        EXPECT_EQ(client.Decrypt(server.Wrap("down", true), token, flag), 0);
        EXPECT_EQ(token.View(), "down");
        EXPECT_FALSE(flag);
        std::string changed = server.Wrap("down", true);
        // One flipped bit in the last byte must make decryption fail instead of returning altered
        // text.
        changed.back() ^= 1;
        EXPECT_EQ(client.Decrypt(changed, token, flag), 885);
    }
    ByteString realm;
    EXPECT_EQ(QueryDefaultRealm(owner_, realm), 0);
    EXPECT_EQ(realm.View(), "EXAMPLE.TEST");
}

TEST_F(SspiTest, AcceptsAsAServer) {
    SspiGssContext client, server;
    server.SetServerSide(true);
    ASSERT_EQ(client.SetCredentials("Kerberos", "alice", "pässword"), 0);
    ASSERT_EQ(server.SetCredentials("Kerberos", "", ""), 0);
    ByteString request, reply, name;
    bool more;
    // Before a client has been accepted there is no name to ask for.
    EXPECT_EQ(server.QueryName(name), 881);
    ASSERT_EQ(client.Step(request, "HTTP/localhost", "", more), 0);
    // The server side names no target and passes the client's token in the place of a challenge.
    // The client must read the reply before its own side is complete, which is when more turns
    // false.
    ASSERT_EQ(server.GetToken(reply, "Kerberos", "", request.View()), 0);
    ASSERT_EQ(client.Step(request, "HTTP/localhost", reply.View(), more), 0);
    EXPECT_FALSE(more);
    EXPECT_EQ(server.QueryNativeClientName(name), 0);
    EXPECT_EQ(name.View(), kAlice);
}

}  // namespace
