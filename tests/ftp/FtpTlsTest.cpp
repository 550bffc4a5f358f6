/*
 * Runs FTP over TLS against real and scripted servers, and repeats the fixture's tests with each
 * setting of the TLS engine. A test starts a server, gets a client from the fixture and mostly
 * hands it to a common round of transfers, which also checks that one certificate was shown and
 * one error raised. The client lives in a single slot of the fixture, so asking for another
 * destroys the one before and ends its session. Tests that need another answer to certificates
 * replace the handler after they have the client. The last test runs the example program as a
 * process of its own.
 */
#include "ftp/FtpHost.h"

namespace {

constexpr int kImplicit = 1, kExplicit = 2, kNone = 3;

// The parameter chooses the engine.
class FtpTlsTest : public testing::TestWithParam<const char*> {
protected:
    // Its handler accepts the first certificate, and no other.
    FtpHost& Client(int startMode, const std::vector<std::string>& settings = {}) {
        return ClientOf(server_, startMode, settings);
    }
    // The returned reference is good until the next call, which builds its client in the same
    // place. The settings are taken by value because the engine of the current parameter is added
    // to them.
    FtpHost& ClientOf(const peers::Server& server, int startMode,
                      std::vector<std::string> settings = {}) {
        settings.emplace_back(GetParam());
        FtpHost& ftp = ftp_.emplace(server.Port(), settings);
        ftp.SetNumber(FTP_ID(SSL_START_MODE), startMode);
        ftp.onEvent = [&ftp](int event, void** parameters) {
            // The count already includes the current event, so it is 1 for the first certificate.
            // Later ones keep the default answer, so a data connection that shows another
            // certificate fails.
            if (event == FTP_ID(ON_SSL_SERVER_AUTHENTICATION) && ftp.certificateEvents == 1) {
                parameters[4] = QUORVELEDI_INT(1);
            }
        };
        return ftp;
    }
    // Looks into the folder of server_, so it suits clients of the fixture's own server and not
    // those that ClientOf connects elsewhere.
    void ExpectTransfers(FtpHost& ftp) {
        for (const std::size_t length : {kBeyondBuffers, std::size_t{0}, std::size_t{100}}) {
            // The last length goes over active connections and the two before it over passive
            // ones, so both directions of connecting are covered in one session.
            ftp.SetNumber(FTP_ID(PASSIVE), length != 100);
            ASSERT_EQ(ftp.Upload("f", Payload(length)), "0") << ftp.trail;
            EXPECT_TRUE(server_.Folder().Content("root/f") == Payload(length));
            EXPECT_TRUE(ftp.Fetch("f") == Payload(length)) << ftp.trail;
        }
        EXPECT_EQ(ftp.Number(FTP_ID(FILE_EXISTS)), 1);
        EXPECT_EQ(ftp.Result(ftp.Call(FTP_ID(DO_LOGOFF))), "0");
        // Six transfers and the existence check have run by now. One event for all of them means
        // that there was one session, and that its data connections raised no question of their
        // own.
        EXPECT_EQ(ftp.certificateEvents, 1);
        EXPECT_EQ(ftp.errors, "280 ");  // of the untrusted certificate, once
    }

    // Comes before the client so that it is destroyed after it.
    peers::Server server_;
    std::optional<FtpHost> ftp_;
};
// The values are complete settings, which ClientOf passes on as they are.
INSTANTIATE_TEST_SUITE_P(Engines, FtpTlsTest,
                         testing::Values("UseInternalSecurityAPI=False",
                                         "UseInternalSecurityAPI=True"));

// Both servers refuse a data connection that does not resume the session.
TEST_P(FtpTlsTest, DataConnectionsResumeTheSession) {
    ASSERT_TRUE(server_.Start(Vsftpd()));
    ExpectTransfers(Client(kExplicit));
    // The counterpart: with this setting the server turns the download down with 522. So the
    // transfers above succeeded because they resumed the session, and not because the server was
    // lenient.
    EXPECT_TRUE(Client(kExplicit, {"ReusePISSLSessionInDI=False"})
                    .Fetch("f")
                    .starts_with("141 FTP protocol error: 522"));
}

TEST_P(FtpTlsTest, StartsImplicitly) {
    ASSERT_TRUE(server_.Start(Vsftpd("implicit_ssl=YES\n")));
    ExpectTransfers(Client(kImplicit));
}

TEST_P(FtpTlsTest, SpeaksTls13) {
    ASSERT_TRUE(server_.Start(Vsftpd("require_ssl_reuse=NO\n")));
    ExpectTransfers(Client(kExplicit, {"SSLEnabledProtocols=12288"}));
}

TEST_P(FtpTlsTest, ShowsItsCertificateOnEveryConnection) {
    // This server demands a certificate on its TLS connections and checks it against root.pem,
    // which is placed in its folder. It does not insist on resumed sessions, because the client
    // below makes none.
    peers::ServerSetup setup = Vsftpd(
        "require_ssl_reuse=NO\nrequire_cert=YES\nvalidate_cert=YES\n"
        "ca_certs_file=@FOLDER@/root.pem\n");
    setup.files["root.pem"] = TlsFile("root.pem");
    ASSERT_TRUE(server_.Start(setup));
    // Without a certificate the logon has to fail. Otherwise the success below would prove
    // nothing.
    EXPECT_NE(Client(kExplicit).Call(FTP_ID(DO_LOGON)), 0);

    constexpr int kPemKeyFile = 6;
    // Without reuse, a data connection has a full handshake, in which the server asks for the
    // certificate again. A resumed session would hide a client that shows it on the control
    // connection alone.
    FtpHost& ftp = Client(kExplicit, {"ReuseSSLSessionInDI=False"});
    ftp.SetNumber(FTP_ID(SSL_CERT_STORE_TYPE), kPemKeyFile);
    ftp.SetBytes(FTP_ID(SSL_CERT_STORE), TEST_DATA "/tls/rsa.pem");
    ASSERT_EQ(ftp.Set(FTP_ID(SSL_CERT_SUBJECT), "*"), 0);
    ExpectTransfers(ftp);

    // A handler that takes it away does that for the next operation.
    ftp.onEvent = [&ftp](int event, void** parameters) {
        if (event == FTP_ID(ON_SSL_SERVER_AUTHENTICATION)) {
            parameters[4] = QUORVELEDI_INT(1);
        }
        // Runs in the middle of the logon, while the certificate is in use. The upload under way
        // keeps the one it started with, also for its data connection.
        ftp.SetNumber(FTP_ID(SSL_CERT_STORE_TYPE), 0);
        ftp.SetBytes(FTP_ID(SSL_CERT_STORE), "MY");
        ftp.Set(FTP_ID(SSL_CERT_SUBJECT), "");
    };
    EXPECT_EQ(ftp.Upload("f", "x"), "0") << ftp.trail;
    ftp.Call(FTP_ID(DO_LOGOFF));
    // The logoff ended the session, so this upload logs on anew, now without a certificate, and
    // the server refuses it.
    EXPECT_NE(ftp.Upload("f", "x"), "0");
}

// The server asks for a certificate, and needs none.
TEST_P(FtpTlsTest, EmptyCertificatePropertiesNameNone) {
    ASSERT_TRUE(server_.Start(Vsftpd()));
    constexpr int kPfxFile = 2;
    FtpHost& ftp = Client(kExplicit);
    ftp.SetNumber(FTP_ID(SSL_CERT_STORE_TYPE), kPfxFile);
    ftp.SetBytes(FTP_ID(SSL_CERT_STORE), "");
    ftp.Set(FTP_ID(SSL_CERT_STORE_PASSWORD), "");
    // Selecting an empty subject reports 271, yet this must not stop the connections: the client
    // goes on as one that has no certificate.
    EXPECT_EQ(ftp.Set(FTP_ID(SSL_CERT_SUBJECT), ""), 271);
    ExpectTransfers(ftp);
}

TEST_P(FtpTlsTest, DataConnectionsAlsoGoWithoutACertificateThatCannotServe) {
    // The server does not ask for a certificate here, so one that cannot be used must do no harm,
    // on the control connection or on those for data.
    ASSERT_TRUE(server_.Start(Vsftpd("ssl_request_cert=NO\n")));
    constexpr int kPemKeyFile = 6;
    FtpHost& ftp = Client(kExplicit);
    ftp.SetNumber(FTP_ID(SSL_CERT_STORE_TYPE), kPemKeyFile);
    ftp.SetBytes(FTP_ID(SSL_CERT_STORE), TEST_DATA "/tls/root.pem");  // without its key
    ExpectTransfers(ftp);
}

TEST_P(FtpTlsTest, AHandlerMayChooseTheLoginForTheServerThatItSees) {
    ASSERT_TRUE(server_.Start(Vsftpd()));
    FtpHost& ftp = Client(kExplicit);
    // Read before the two are overwritten, so the handler can put the working login back.
    const std::string user = ftp.Text(FTP_ID(USER)), password = ftp.Text(FTP_ID(PASSWORD));
    ftp.Set(FTP_ID(USER), "another");
    ftp.Set(FTP_ID(PASSWORD), "another");
    ftp.onEvent = [&](int event, void** parameters) {
        if (event == FTP_ID(ON_SSL_SERVER_AUTHENTICATION)) {
            parameters[4] = QUORVELEDI_INT(1);
            // The handshake comes before the login under explicit TLS, so a user set here is still
            // in time. The client has to read both properties after the event and not before.
            ftp.Set(FTP_ID(USER), user);
            ftp.Set(FTP_ID(PASSWORD), password);
        }
    };
    ExpectTransfers(ftp);  // all in one session
}

TEST_P(FtpTlsTest, AnotherCertificateOfOursEndsTheSession) {
    ASSERT_TRUE(server_.Start(Vsftpd("require_ssl_reuse=NO\n")));
    FtpHost& ftp = Client(kExplicit);
    // Accepts whatever certificate comes, because this test opens a second session, and the
    // fixture's handler would refuse its certificate.
    ftp.onEvent = [](int event, void** parameters) {
        if (event == FTP_ID(ON_SSL_SERVER_AUTHENTICATION)) {
            parameters[4] = QUORVELEDI_INT(1);
        }
    };
    // Sets the client's certificate, uploads, and returns the running total of sessions so far.
    // The same certificate twice leaves it at 1, and another one raises it to 2.
    const auto sessionsAfter = [&](const std::string& certificate) {
        EXPECT_EQ(ftp.SetBytes(FTP_ID(SSL_CERT_ENCODED), TlsFile(certificate)), 0);
        EXPECT_EQ(ftp.Upload("f", "x"), "0") << ftp.trail;
        return ftp.certificateEvents;  // one for each
    };
    EXPECT_EQ(sessionsAfter("rsa.pem"), 1);
    EXPECT_EQ(sessionsAfter("rsa.pem"), 1);
    EXPECT_EQ(sessionsAfter("p256.pem"), 2);
    ftp.SetNumber(FTP_ID(SSL_CERT_STORE_TYPE), 0);
    ftp.Set(FTP_ID(SSL_CERT_SUBJECT), "");  // none is no other one
    EXPECT_EQ(ftp.Upload("f", "x"), "0");
    // Taking the certificate away keeps the open session, so the total stays at 2.
    EXPECT_EQ(ftp.certificateEvents, 2);
}

TEST_P(FtpTlsTest, KnowsTheOtherWaysOfProtection) {
    ASSERT_TRUE(server_.Start(Proftpd()));
    for (const char* setting :
         {"UseOldAUTHSSL=True", "UseClearChannel=True", "UseClearDataChannel=True"}) {
        SCOPED_TRACE(setting);
        // A fresh client for each setting, so they do not add up.
        ExpectTransfers(Client(kExplicit, {setting}));
    }
    // This logs in without Logon, and must send TYPE all the same.
    FtpHost& ftp = Client(kExplicit);
    // Setting this property opens the session, and the transfers then go on in it. The fixture's
    // count of one certificate proves that no second logon took place.
    ASSERT_EQ(ftp.SetNumber(FTP_ID(CONNECTED), 1), 0);
    ExpectTransfers(ftp);
}

// These lose a hello that comes before their reply to the command.
TEST_P(FtpTlsTest, StartsOnDataConnectionsWhenTheServerIsReady) {
    for (const peers::ServerSetup& setup : {Pyftpdlib(), PureFtpd()}) {
        SCOPED_TRACE(setup.arguments[0]);
        peers::Server server;
        ASSERT_TRUE(server.Start(setup));
        FtpHost& ftp = ClientOf(server, kExplicit);
        ASSERT_EQ(ftp.Upload("f", Payload(100'000)), "0") << ftp.trail;
        // Whether a hello comes too early is a matter of timing, so one success would prove
        // little. Twenty short downloads, in turn active and passive, give it a fair chance to
        // happen.
        for (int i = 0; i < 20; ++i) {
            ftp.SetNumber(FTP_ID(PASSIVE), i % 2);
            // Leaves the last ten of the 100,000 bytes to send. It has to be set in each round,
            // since a finished transfer clears it.
            ftp.Set(FTP_ID(START_BYTE), "99990");
            ASSERT_EQ(ftp.Fetch("f"), Payload(100'000).substr(99'990)) << i << "\n" << ftp.trail;
        }
    }
}

// Others reply only after the handshake.
TEST_P(FtpTlsTest, DoesNotWaitForAReplyThatWaitsForTheHandshake) {
    ASSERT_TRUE(server_.Start(ScriptedFtpServer()));
    FtpHost& ftp = Client(kExplicit);
    // Downloads once and tells whether that took less than two seconds. A lambda that returns a
    // value can hold EXPECT but not ASSERT, which needs a void function.
    const auto isQuick = [&] {
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(ftp.Download("handshake-first"), "0") << ftp.trail;
        EXPECT_EQ(ftp.folder.Content("down").size(), 8000u);
        return std::chrono::steady_clock::now() - start < std::chrono::seconds(2);
    };
    // Only the first has to find that out, which takes two seconds. A busy machine may need as long
    // for some of the others.
    EXPECT_FALSE(isQuick());
    // Tries until one download is quick, which shows that the client has remembered what the first
    // one found out.
    EXPECT_TRUE(peers::WaitUntil(isQuick));
}

TEST_P(FtpTlsTest, NoDownloadPassesForWholeThatWasCutOnTheWay) {
    for (const peers::ServerSetup& setup : {Vsftpd(), Proftpd()}) {
        peers::Server server, proxy;
        ASSERT_TRUE(server.Start(setup));
        ASSERT_TRUE(
            proxy.Start({.arguments = {"python3", TEST_DATA "/ftp/cutting_proxy.py", "@PORT@",
                                       std::to_string(server.Port()), "1000000"}}));
        // In the clear, the end of the connection is also how the end of the file is marked, so a
        // cut looks like a proper end. The client has to compare lengths to notice it.
        for (const int mode : {kExplicit, kNone}) {
            // The size has to be known in three situations: from the start, behind an offset of
            // 1,000,000 bytes, and when the host wants no percentage.
            for (const auto& [setting, start] : {std::pair{"CalculatePercentDone=1", "0"},
                                                 {"CalculatePercentDone=1", "1000000"},
                                                 {"CalculatePercentDone=0", ""}}) {
                SCOPED_TRACE(setup.arguments[0] + " " + std::to_string(mode) + setting + start);
                FtpHost& ftp = ClientOf(server, mode,
                                        {setting, "FirewallType=3", "FirewallHost=127.0.0.1",
                                         "FirewallPort=" + std::to_string(proxy.Port())});
                ftp.SetNumber(FTP_ID(TRANSFER_MODE), 0);
                ASSERT_EQ(ftp.Upload("f", Payload(3'000'000)), "0") << ftp.trail;
                ftp.Set(FTP_ID(START_BYTE), start);
                const std::string result = ftp.Fetch("f");
                EXPECT_TRUE(result.starts_with("10053 The data connection ended after ")) << result;
                // The total is that of the whole file, also where the download began at 1,000,000.
                EXPECT_TRUE(result.ends_with(" of 3000000 bytes.")) << result;
            }
        }
    }
}

TEST_P(FtpTlsTest, NothingLeavesInTheClearAfterARefusal) {
    ASSERT_TRUE(server_.Start(ScriptedFtpServer()));
    FtpHost& refused = Client(kExplicit, {"UseOldAUTHSSL=True"});
    EXPECT_EQ(refused.SetNumber(FTP_ID(CONNECTED), 1), 141);
    EXPECT_EQ(refused.Call(FTP_ID(DO_LOGON)), 141);
    // The script prints the commands it receives. Both attempts ended with the refused AUTH, and
    // no user name followed in the clear.
    EXPECT_EQ(server_.Program().Output(), "AUTH SSL\nAUTH SSL\n");

    FtpHost& unprotected = Client(kExplicit, {"SSLCACerts=" + TlsFile("root.pem")});
    // This name makes the script refuse PROT. The control connection is encrypted by then, but the
    // data would not be.
    unprotected.Set(FTP_ID(USER), "no-PROT");
    for (int attempt = 0; attempt < 2; ++attempt) {
        // Set back because the fixture's handler accepts a certificate only while the count is 1.
        // The second attempt has to fail in the same way: a refusal must not be forgotten because
        // a session exists.
        unprotected.certificateEvents = 0;
        EXPECT_EQ(unprotected.Upload("f", "x"), "141 FTP protocol error: 534 Refused");
    }
    // The upload stopped before its command, so the server never got to open a connection for
    // unprotected data.
    EXPECT_EQ(server_.Program().Output().find("STOR"), std::string::npos);

    // For this file name the script shows another certificate on the data connection, and the
    // fixture's handler does not accept a second one.
    FtpHost& deceived = Client(kExplicit);
    EXPECT_NE(deceived.Download("other-certificate"), "0");
    EXPECT_EQ(deceived.certificateEvents, 2);
    // Not a byte was passed on from the connection whose certificate was refused, and the command
    // after it shows that the session itself still works.
    EXPECT_TRUE(deceived.progress.empty());
    EXPECT_EQ(deceived.Command("NOOP"), "200 NOOP");
}

// The script accepts TLS with the code that asks for a password elsewhere.
TEST_P(FtpTlsTest, NoReplyFromBeforeTheHandshakeCountsBehindIt) {
    ASSERT_TRUE(server_.Start(ScriptedFtpServer()));
    FtpHost& ftp = Client(kExplicit);
    // With an empty login the client has nothing to send for it. If the reply to AUTH still
    // counted after the handshake, it would look like a request for a password, and PASS would
    // appear in the output below.
    ftp.Set(FTP_ID(USER), "");
    ftp.Set(FTP_ID(PASSWORD), "");
    EXPECT_EQ(ftp.SetNumber(FTP_ID(CONNECTED), 1), 0);
    EXPECT_EQ(server_.Program().Output(), "AUTH TLS\nPBSZ 0\nPROT P\nTYPE I\n");
}

TEST_P(FtpTlsTest, TheHostMayAcceptAnotherCertificateForData) {
    ASSERT_TRUE(server_.Start(ScriptedFtpServer()));
    FtpHost& ftp = Client(kExplicit);
    // Unlike the fixture's handler, this one accepts the second certificate too, so the download
    // that fails in the test above succeeds here.
    ftp.onEvent = [](int event, void** parameters) {
        if (event == FTP_ID(ON_SSL_SERVER_AUTHENTICATION)) {
            parameters[4] = QUORVELEDI_INT(1);
        }
    };
    EXPECT_EQ(ftp.Download("other-certificate"), "0");
    EXPECT_EQ(ftp.folder.Content("down").size(), 8000u);
    // One event for the control connection and one for the data connection with its different
    // certificate.
    EXPECT_EQ(ftp.certificateEvents, 2);
}

TEST_P(FtpTlsTest, AbortLeavesTheSessionInStep) {
    for (const peers::ServerSetup& setup : {Vsftpd(), Proftpd(), PureFtpd(), Pyftpdlib()}) {
        peers::Server server;
        ASSERT_TRUE(server.Start(setup));
        FtpHost ftp(server.Port(), {GetParam()});
        ftp.SetNumber(FTP_ID(SSL_START_MODE), kExplicit);
        // Lets the handler stay in place throughout: the first upload and the last download run
        // through, and the two between are aborted.
        bool aborts = false;
        ftp.onEvent = [&](int event, void** parameters) {
            if (event == FTP_ID(ON_SSL_SERVER_AUTHENTICATION)) {
                parameters[4] = QUORVELEDI_INT(1);
            } else if (event == FTP_ID(ON_TRANSFER) && aborts) {
                ftp.Call(FTP_ID(DO_ABORT));
            }
        };
        ASSERT_EQ(ftp.Upload("f", "small"), "0");
        aborts = true;
        EXPECT_EQ(ftp.Download("f"), "301 Interrupted.");
        // Long enough to be cut in the middle, while "small" fits into one block. Both have to end
        // as interrupted.
        EXPECT_EQ(ftp.Upload("g", Payload(1'000'000)), "301 Interrupted.");
        aborts = false;
        // Shows two things after the aborts: the replies still belong to their commands, and "f"
        // has kept its content.
        EXPECT_EQ(ftp.Fetch("f"), "small") << ftp.trail;
        // A new one shows its certificate. Pure-ftpd may leave an abort without a reply, and needs
        // one.
        if (setup.arguments[0] != PureFtpd().arguments[0]) {
            EXPECT_EQ(ftp.certificateEvents, 1) << setup.arguments[0];
        }
    }
}

TEST(FtpExampleTest, ExchangesAFile) {
    peers::Server server;
    ASSERT_TRUE(server.Start(Vsftpd()));
    const TempFolder folder;
    folder.Put("order.x12", Payload(1000));
    const std::string url = "ftp://anonymous@localhost:" + std::to_string(server.Port());
    // The command, its environment and its working directory. The program runs in the temporary
    // folder, so its relative names "order.x12" and "copy" are the files that the test writes and
    // reads there. SSL_CERT_FILE names the root to trust.
    const peers::Result result = peers::Run({{FTP_EXAMPLE, url, "order.x12", "copy"},
                                             {"SSL_CERT_FILE=" TEST_DATA "/tls/root.pem"},
                                             folder.Path()});
    EXPECT_EQ(result.exitCode, 0) << result.output << result.errors;
    EXPECT_EQ(server.Folder().Content("root/order.x12"), Payload(1000));
    EXPECT_EQ(folder.Content("copy"), Payload(1000));
}

}  // namespace
