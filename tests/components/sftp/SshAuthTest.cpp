// The ways in which a user logs on.
#include "components/sftp/SftpHost.h"
#include "peers/Kdc.h"
#include "peers/SoftToken.h"
#include "pki/stores/token/Pkcs11Token.h"

namespace {

// The order matters: setting the subject makes the host look for the key, so the type and the
// store must be there before. A failed ASSERT_OK leaves only this function.
void UseKey(SftpHost& host, const std::string& store, StoreType type = StoreType::PemFile) {
    host.SetNumber(SFTP_PROP(SSH_CERT_STORE_TYPE), static_cast<int>(type));
    host.SetBytes(SFTP_PROP(SSH_CERT_STORE), store);
    ASSERT_OK(host, Set(SFTP_PROP(SSH_CERT_SUBJECT), "*"));
}

// The label matters as much as the logon: SftpHost always sets a password first, so success alone
// would not tell which way led in.
void ExpectLogon(SftpHost& host, const std::string& label) {
    ASSERT_OK(host, Logon());
    EXPECT_TRUE(host.Told(label + " authentication succeeded.")) << host.status;
}

// A dump may break a word over two lines, so its columns of characters are joined.
bool LogShows(const SftpHost& host, const std::string& word) {
    std::istringstream lines(host.log);
    std::string characters;
    for (std::string line; std::getline(lines, line);) {
        // Padding at the end must go first, or the search for two blanks below would find it
        // instead of the gap before the characters. A line of blanks alone becomes empty, as npos
        // + 1 is 0.
        line.erase(line.find_last_not_of("\r ") + 1);
        // Takes what follows the last pair of blanks: "70 61 73 73  pass" gives "pass", and with
        // "word" from the next line the result holds "password". A line without such a pair is
        // joined whole.
        characters += line.substr(line.rfind("  ") == line.npos ? 0 : line.rfind("  ") + 2);
    }
    return characters.find(word) != characters.npos;
}

TEST(SshAuthTest, ByPasswordWhichNoLogShows) {
    peers::Server server;
    ASSERT_TRUE(StartOpenSsh(server));
    // Without the dumps of the packets, the search for the password below would prove nothing.
    SftpHost host(server, {"LogSSHPackets=True"});
    EXPECT_EQ(host.Text(SFTP_PROP(REMOTE_PATH)), ".");
    // Joined, the three defaults are checked in one comparison.
    EXPECT_EQ(host.Bytes(SFTP_PROP(SSH_CERT_STORE)) + host.Bytes(SFTP_PROP(SSH_CERT_ENCODED)) +
                  host.Text(SFTP_PROP(SSH_CERT_SUBJECT)),
              "MY");
    EXPECT_EQ(host.LastErrorCode(), 0);
    ExpectLogon(host, "Password");
    EXPECT_EQ(host.Text(SFTP_PROP(REMOTE_PATH)), server.Folder().Path() + "/");
    // These two must be found, which shows that LogShows can read the dumps and gives the absence
    // of the password its meaning.
    EXPECT_TRUE(LogShows(host, "password") && LogShows(host, "******"));
    EXPECT_FALSE(LogShows(host, "secret"));
    for (const char* line :
         {"[SSH] Outgoing packet type (5)  SSH_MSG_SERVICE_REQUEST.\r\n",
          "[SFTP] Incoming packet type (104): SSH_FXP_NAME, RequestId: 1, Size: "}) {
        EXPECT_NE(host.log.find(line), std::string::npos) << line;
    }
    // A host that is already connected refuses another logon.
    EXPECT_EQ(host.Logon(), 104);

    SftpHost wrong(server, {"UseNone=0"});
    wrong.Set(SFTP_PROP(SSH_PASSWORD), "guess");
    EXPECT_EQ(wrong.Logon(), 1032);
    EXPECT_EQ(wrong.LastError(),
              "Password authentication failed. The following authentication methods are available "
              "for this user: publickey,password,keyboard-interactive.");
    EXPECT_FALSE(wrong.IsConnected());
}

TEST(SshAuthTest, ByKeysAndCertificates) {
    peers::Server server;
    ASSERT_TRUE(StartOpenSsh(server));
    // The password is still set, so the label is what proves that the key was accepted.
    for (const std::string type : {"rsa", "ecdsa", "ecdsa384", "ecdsa521", "ed25519"}) {
        SCOPED_TRACE(type);
        SftpHost host(server);
        UseKey(host, SshKeys().At("user_" + type));
        ExpectLogon(host, "Public key");
    }
    // The server does not know these keys as the user's own. Each is refused by itself and
    // accepted once a signed certificate accompanies it.
    for (const std::string key : {"host_rsa_key", "host_ed25519_key"}) {
        SftpHost host(server);
        UseKey(host, SshKeys().At(key));
        EXPECT_EQ(host.Logon(), 1032);  // and the password is not tried
        EXPECT_TRUE(host.LastError().starts_with("Public key authentication failed."));
        // The certificate must name the user, as OpenSSH compares its principals with the name
        // that logs on. The same host tries again after its failure, with the store still set.
        host.Config("SignedSSHCert=" + SignSshKey(key, {"-n", "tester"}));
        ExpectLogon(host, "Public key");
    }
    // The list has nothing for an RSA key, so the code is 1134 and not the 1032 of a key that the
    // server refuses.
    SftpHost host(server, {"SSHPubKeyAuthSigAlgorithms=ssh-dss"});
    UseKey(host, SshKeys().At("user_rsa"));
    EXPECT_EQ(host.Logon(), 1134);
    EXPECT_EQ(host.LastError(), "The client signing algorithm is not available: ssh-dss");
}

// Of a store without subject, and only where there is no password.
TEST(SshAuthTest, ByTheFirstKeyOfAStoreOrAPassword) {
    peers::Server server;
    ASSERT_TRUE(StartOpenSsh(server));
    const struct {
        const char *store, *subject, *password, *label;  // no label: the logon fails
    } cases[] = {
        {"missing", "", "secret", "Password"},
        {"host_rsa_key", "", "secret", "Password"},  // a key that the server refuses
        {"missing", "*", "secret", "Password"},      // the host has heard that the key failed
        {"missing", "", "", nullptr},
        {"user_ecdsa", "", "", "Public key"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.store << c.subject << c.password);
        SftpHost host(server);
        host.SetNumber(SFTP_PROP(SSH_CERT_STORE_TYPE), static_cast<int>(StoreType::PemFile));
        host.SetBytes(SFTP_PROP(SSH_CERT_STORE), SshKeys().At(c.store));
        // An empty subject is not set at all, so a missing store goes unmentioned until the logon.
        // With "*" the call itself fails, and the password must still work afterwards.
        if (*c.subject != 0) {
            EXPECT_NE(host.Set(SFTP_PROP(SSH_CERT_SUBJECT), c.subject), 0);
        }
        // An empty text replaces the password of the constructor, which leaves the key as the only
        // way.
        host.Set(SFTP_PROP(SSH_PASSWORD), c.password);
        if (c.label != nullptr) {
            ExpectLogon(host, c.label);
        } else {
            EXPECT_NE(host.Logon(), 0);
        }
    }
}

// A server may tell partners apart by their keys alone, and lead each to its own folder.
TEST(SshAuthTest, AnotherKeyIsAnotherAccount) {
    peers::Server server;
    ASSERT_TRUE(StartOpenSsh(server));
    SftpHost host(server);
    // Without a password, every logon below has to be made with a key.
    host.Set(SFTP_PROP(SSH_PASSWORD), "");
    const struct {
        const char *store, *subject;
        // The count is the total since the start, not that of the step. The second user_rsa stays
        // at 1, user_ecdsa makes it 2, and user_ed25519 makes it 3 and keeps it there, with or
        // without a subject. Going back to user_rsa makes it 4, so an earlier logon is not taken
        // up again.
        int logons;
    } steps[] = {{"user_rsa", "*", 1},    {"user_rsa", "*", 1},    {"user_ecdsa", "*", 2},
                 {"user_ed25519", "", 3}, {"user_ed25519", "", 3}, {"user_ed25519", "*", 3},
                 {"user_rsa", "", 4}};
    for (const auto& step : steps) {
        SCOPED_TRACE(testing::Message() << step.store << step.subject);
        host.SetNumber(SFTP_PROP(SSH_CERT_STORE_TYPE), static_cast<int>(StoreType::PemFile));
        host.SetBytes(SFTP_PROP(SSH_CERT_STORE), SshKeys().At(step.store));
        if (*step.subject != 0) {
            ASSERT_OK(host, Set(SFTP_PROP(SSH_CERT_SUBJECT), step.subject));
        }
        // Nothing here calls Logon: the method connects by itself, and logs on anew when the key
        // is another one.
        ASSERT_OK(host, Call(SFTP_DO(CREATE_FILE), "file"));
        int logons = 0;
        // Moving on by one after each find keeps the search from finding the same place again. The
        // status is never cleared, so it holds the logons of all steps.
        for (std::size_t at = 0;
             (at = host.status.find("Successfully auth", at)) != std::string::npos; ++at) {
            ++logons;
        }
        EXPECT_EQ(logons, step.logons);
    }
}

TEST(SshAuthTest, ByOldKeysAndThenAPassword) {
    peers::Server server;
    // The server demands both methods in this order and takes only the two old signature
    // algorithms. The password of the constructor serves for the second part.
    ASSERT_TRUE(
        StartOpenSsh(server, {.configuration = "PubkeyAcceptedAlgorithms ssh-rsa,ssh-dss\n"
                                               "AuthenticationMethods publickey,password"}));
    for (const std::string type : {"rsa", "dsa"}) {
        // The client has to be allowed the old algorithms too, or it would have none in common
        // with the server.
        SftpHost host(server, {"SSHPubKeyAuthSigAlgorithms=ssh-rsa,ssh-dss"});
        UseKey(host, SshKeys().At("user_" + type));
        ExpectLogon(host, "Public key");
        EXPECT_TRUE(host.Told("Password authentication succeeded."));
    }
}

TEST(SshAuthTest, ByTheAgent) {
    peers::Server server;
    ASSERT_TRUE(StartOpenSsh(server));
    const TempFolder folder;
    // The variable names a socket that does not exist yet, so the first expectation meets no
    // agent.
    const peers::ScopedVariable variable("SSH_AUTH_SOCK", folder.At("agent"));
    // With 2 the agent is the only way and its failure is the error; with 1 the same trouble lets
    // the host go on to the password.
    const auto expectFailure = [&](const char* text) {
        SftpHost only(server, {"EnablePageantAuth=2"});
        EXPECT_EQ(only.Logon(), 1041);
        EXPECT_EQ(only.LastError(), text);
        SftpHost also(server, {"EnablePageantAuth=1"});
        ExpectLogon(also, "Password");
    };
    expectFailure("Pageant is not running");
    // The option -D keeps the agent in the foreground, so that it remains the process held here.
    // It is declared after the folder and the variable and therefore ends before them.
    peers::Process agent({{"ssh-agent", "-D", "-a", folder.At("agent")}});
    // The socket must be there before ssh-add is run, so the test waits for the agent's first
    // output.
    ASSERT_TRUE(agent.WaitForOutput("Agent pid"));
    const auto add = [&](const std::string& argument) {
        ASSERT_EQ(
            peers::Run({{"ssh-add", argument}, {"SSH_AUTH_SOCK=" + folder.At("agent")}}).exitCode,
            0);
    };
    expectFailure("No keys are available from Pageant.");
    // A key that the server does not accept for the user: the agent is no longer empty, yet of no
    // use.
    add(SshKeys().At("ca"));
    expectFailure("Pageant does not contain the required key.");
    for (const std::string type : {"rsa", "ecdsa384", "ed25519"}) {
        // Here -D removes all keys from the agent, so that no key of an earlier turn can help. The
        // useless one goes in first, which makes the client go on past it to the right one.
        add("-D");
        add(SshKeys().At("ca"));
        add(SshKeys().At("user_" + type));
        SftpHost host(server, {"EnablePageantAuth=1"});
        ExpectLogon(host, "Pageant");
    }
}

TEST(SshAuthTest, ByKeysOnAToken) {
    peers::Server server;
    ASSERT_TRUE(StartOpenSsh(server));
    const peers::SoftToken device;
    const TempFolder folder;
    for (const auto& [type, id] : {std::pair{"rsa", "01"}, {"ecdsa", "02"}}) {
        // ssh-keygen -p rewrites its file in place, so it works on a copy and the shared keys stay
        // as they are. The empty -N leaves the new file without a passphrase.
        std::filesystem::copy(SshKeys().At("user_" + std::string(type)), folder.At(type));
        ASSERT_EQ(peers::Run({{"ssh-keygen", "-p", "-N", "", "-m", "PKCS8", "-f", folder.At(type)}})
                      .exitCode,
                  0);
        device.AddKey(folder.At(type), id);
    }
    Pkcs11Token token;
    ASSERT_EQ(token.Enumerate(device.ModulePath(), device.kPin), 0);
    std::vector<std::string> keys;
    // The names of the stores are copied into strings, so they remain after the Reset below. The
    // hosts then open the token on their own.
    for (const auto& key : token.Results()) {
        keys.emplace_back(key->GetStore());
    }
    token.Reset();
    // Has to end the test, as the loop below would pass without trying anything if the list were
    // empty.
    ASSERT_EQ(keys.size(), 2U);
    for (const std::string& key : keys) {
        SftpHost host(server);
        // The PIN goes in before UseKey, since setting the subject there already needs access to
        // the token.
        host.Set(SFTP_PROP(SSH_CERT_STORE_PASSWORD), device.kPin);
        UseKey(host, key, StoreType::SecurityKey);
        ExpectLogon(host, "Public key");
    }
}

TEST(SshAuthTest, ByKerberos) {
    peers::Kdc kdc;
    // The service bears the address to which SftpHost connects, as the client asks for a ticket
    // for "host" at that name.
    ASSERT_TRUE(kdc.Start({.users = {{"tester", "kerberos"}}, .services = {"host/127.0.0.1"}}));
    peers::Server server;
    server.Folder().Put("keytab", kdc.Folder().Content("keytab"));
    // Without the strict check the server accepts a ticket for any service in its keytab, whatever
    // the machine calls itself. The environment leads it to the keytab and the configuration in
    // its own folder.
    ASSERT_TRUE(StartOpenSsh(
        server, {.configuration = "GSSAPIAuthentication yes\nGSSAPIStrictAcceptorCheck no",
                 .files = {{"krb5.conf", kdc.Folder().Content("krb5.conf")}},
                 .environment = {"KRB5_KTNAME=@FOLDER@/keytab", "KRB5_CONFIG=@FOLDER@/krb5.conf",
                                 "KRB5RCACHEDIR=@FOLDER@"}}));
    for (const std::string password : {"kerberos", ""}) {
        // With a password the host must get its ticket by itself, so LogOn is skipped. With an
        // empty one it has to use the ticket that LogOn has fetched before.
        ASSERT_TRUE(!password.empty() || kdc.LogOn("tester", "kerberos"));
        SftpHost host(server);
        host.SetNumber(SFTP_PROP(SSH_AUTH_MODE), 5);
        host.Set(SFTP_PROP(SSH_PASSWORD), password);
        ExpectLogon(host, "GSS-API with MIC");
        // The user was set as "tester" alone; the host adds the realm.
        EXPECT_TRUE(host.Told("Authenticating with username 'tester@EXAMPLE.TEST'."));
    }
}

TEST(SshAuthTest, ByAnX509CertificateWhoseSignatureMayBeRefused) {
    peers::Server server;
    ASSERT_TRUE(StartPythonSsh(server, "handmade_server"));
    SftpHost host(server, {"SSHPubKeyAuthSigAlgorithms=x509v3-sign-rsa"});
    UseKey(host, host.folder.Put("key", SshKeys().Content("x509.key")));
    // The words hold for the connections that follow, so they are set before the first logon.
    host.AskForFaults("keys");
    EXPECT_EQ(host.Logon(), 1134);  // it has no certificate
    // The same file now holds the certificate in front of its key. UseKey has to run again so that
    // the host reads the new content.
    UseKey(host,
           host.folder.Put("key", SshKeys().Content("x509.crt") + SshKeys().Content("x509.key")));
    ExpectLogon(host, "Public key");
    // The next words can reach the server only with a new connection.
    host.Call(SFTP_DO(SSH_LOGOFF));
    host.AskForFaults("keys refuses");
    EXPECT_EQ(host.Logon(), 1032);
    host.Config("AllowRejectedSignature=1");
    // The failed logon left no connection, so the upload makes a new one, to a server that was
    // asked for the same faults. This time the setting lets it through.
    host.ExpectRoundTrip(10);
}

// Each test gets a new fixture and so a server of its own. If the server does not start, the
// ASSERT in SetUp keeps the body of the test from running.
class SshDialogueTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(StartPythonSsh(server_, "asyncssh_server")); }

    // Copies the text out of the record, so that it can be kept after the event.
    static std::string Read(void* record) {
        return static_cast<const char*>(QuorvelEDI_EvtStr(record, 0, nullptr, 1));
    }
    // Replaces the text of the record, which is how a handler gives its answer back to the host.
    static void Write(void* record, const std::string& text) {
        QuorvelEDI_EvtStr(record, 2, text.c_str(), 1);
    }

    peers::Server server_;
};

TEST_F(SshDialogueTest, NoneAndPrompts) {
    // The password is set for the guest too, but the server lets this user in without one, so it
    // must not be tried.
    SftpHost guest(server_);
    guest.Set(SFTP_PROP(SSH_USER), "guest");
    ASSERT_OK(guest, Logon());
    EXPECT_TRUE(guest.Told("Userauth banner: Welcome"));
    EXPECT_FALSE(guest.Told("Attempting password"));

    SftpHost host(server_, {"PasswordPrompt=password*", "LogLevel=3"});
    host.Set(SFTP_PROP(SSH_USER), "prompts");
    std::string asked;
    host.onEvent = [&](int event, void** parameters) {
        if (event == SFTP_EVENT(SSH_KEYBOARD_INTERACTIVE)) {
            // Read runs before Write, so this notes the answer that the host had already filled
            // in, not the one given here.
            asked +=
                TextOf(parameters[1]) + "," + TextOf(parameters[2]) + Read(parameters[3]) + ";";
            // The prompt for the password already has its answer, which must stay, so the handler
            // writes only where this parameter is not null.
            if (parameters[4] != nullptr) {
                Write(parameters[3], "4711");
            }
        }
        return 0;
    };
    ExpectLogon(host, "Keyboard-interactive");
    // There are three events. "Password: " matches the pattern password* and arrives with "secret"
    // filled in, "Code: " arrives empty, and the last one brings a text without a prompt.
    EXPECT_EQ(asked, "Answer both, Password: secret;Answer both,Code: ;Thank you,;");
    // The four digits alone could turn up by chance, in a port for instance, so they are looked
    // for with the dots in front.
    EXPECT_FALSE(LogShows(host, "secret") || LogShows(host, "...4711"));
}

// Of a store that is not there, or holds none, or one that is of no use or refused: the other ways
// are open, and then it is the cause.
TEST_F(SshDialogueTest, WithoutTheKeyOfTheStore) {
    const TempFolder folder;
    ASSERT_EQ(
        peers::Run({{"openssl", "genpkey", "-algorithm", "ed448", "-out", folder.At("ed448")}})
            .exitCode,
        0);
    // Each store is paired with the beginning of the error that it must cause when no other way
    // succeeds. The third text stops before the name of the algorithm.
    const std::pair<std::string, std::string> stores[] = {
        {SshKeys().At("missing"), "The certificate store could not be opened (0x2)."},
        {SshKeys().At("user_rsa.pub"), "No certificate of the store has its private key."},
        {folder.At("ed448"), "The client signing algorithm is not available: "},
        {SshKeys().At("user_rsa"), "Public key authentication failed."}};
    for (const auto& [store, failure] : stores) {
        for (const std::string user : {"guest", "prompts", "silent prompts"}) {
            SCOPED_TRACE(user + " " + store);
            SftpHost host(server_);
            host.SetNumber(SFTP_PROP(SSH_CERT_STORE_TYPE), static_cast<int>(StoreType::Auto));
            host.SetBytes(SFTP_PROP(SSH_CERT_STORE), store);
            // "silent prompts" logs on as "prompts" too, but the handler below compares the whole
            // label and gives no answer. For a single word rfind returns npos, and npos + 1 is 0,
            // so all of it is kept.
            host.Set(SFTP_PROP(SSH_USER), user.substr(user.rfind(' ') + 1));
            host.Set(SFTP_PROP(SSH_PASSWORD), "");
            host.onEvent = [&](int event, void** parameters) {
                if (event == SFTP_EVENT(SSH_KEYBOARD_INTERACTIVE) && user == "prompts") {
                    // The password is empty here, so the handler has to answer both prompts
                    // itself.
                    Write(parameters[3], TextOf(parameters[2]) == "Code: " ? "4711" : "secret");
                }
                return 0;
            };
            const bool fails = user == "silent prompts";
            EXPECT_EQ(host.Logon() != 0, fails) << host.LastError();
            // On failure the text must stand at the very start of the error, hence 0; after a
            // successful logon it must not appear at all, hence npos.
            EXPECT_EQ(host.LastError().find(failure), fails ? 0 : std::string::npos)
                << host.LastError();
        }
    }
}

TEST_F(SshDialogueTest, APasswordChangesOnlyWhenTheHostGivesANewOne) {
    SftpHost host(server_, {"LogLevel=3"});
    // The server does not let this user in with the old password unless a new one comes with it.
    // Without a handler nobody supplies one, and the first logon fails.
    host.Set(SFTP_PROP(SSH_USER), "expired");
    EXPECT_EQ(host.Logon(), 1032);
    EXPECT_TRUE(host.LastError().starts_with("Password authentication failed."));
    // The question for the new password comes through the same event as the prompts of the server.
    host.onEvent = [&](int event, void** parameters) {
        if (event == SFTP_EVENT(SSH_KEYBOARD_INTERACTIVE)) {
            EXPECT_EQ(parameters[4], nullptr);
            Write(parameters[3], "n3w-word");
        }
        return 0;
    };
    ExpectLogon(host, "Password");
    // The new password replaces the one set by the constructor, so the application can read it
    // back from the host.
    EXPECT_EQ(host.Text(SFTP_PROP(SSH_PASSWORD)), "n3w-word");
    EXPECT_FALSE(LogShows(host, "secret") || LogShows(host, "n3w-word"));
}

TEST_F(SshDialogueTest, TheHostMakesItsOwnPackets) {
    SftpHost host(server_);
    // In this mode the handler supplies the request, so without one the logon fails although user
    // and password are set.
    host.SetNumber(SFTP_PROP(SSH_AUTH_MODE), 6);
    EXPECT_EQ(host.Logon(), 1032);  // without a handler
    host.onEvent = [&](int event, void** parameters) {
        if (event == SFTP_EVENT(SSH_CUSTOM_AUTH)) {
            EXPECT_TRUE(Read(parameters[0]).starts_with("33"));
            // Packets pass through the record as hexadecimal digits in both directions. The
            // handler writes the whole request, with the user and the password in it, over the
            // packet that it has read.
            Write(parameters[0],  // tester, ssh-connection, password, secret
                  "32000000067465737465720000000e7373682d636f6e6e656374696f6e"
                  "0000000870617373776f72640000000006736563726574");
        }
        return 0;
    };
    // The host does not look into the packet for the method, so it reports this label and not
    // "Password".
    ExpectLogon(host, "anonymous");
}

TEST_F(SshDialogueTest, AnEd448KeyMustBeListed) {
    SftpHost host(server_);
    const std::string key = host.folder.At("key");
    ASSERT_EQ(peers::Run({{"openssl", "genpkey", "-algorithm", "ed448", "-out", key}}).exitCode, 0);
    // Opening the store succeeds, since the key itself can be read. Only the logon fails, with
    // 1134, until its algorithm is listed.
    UseKey(host, key);
    EXPECT_EQ(host.Logon(), 1134);
    host.Config("SSHPubKeyAuthSigAlgorithms=ssh-ed448");
    ExpectLogon(host, "Public key");
}

}  // namespace
