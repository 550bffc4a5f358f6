// Which servers are believed, and what a stranger on the path can do.
#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>

#include "components/sftp/SftpHost.h"
#include "peers/ScriptedPeer.h"

namespace {

// Hosts built with this setting accept a server only for a reason that the test itself gives them.
const std::string kTrustNobody = "SSHAcceptAnyServerHostKey=0";

// By openssl, as "0a:1b:...".
std::string Fingerprint(const std::string& keyLine, const std::string& hash) {
    // A key line reads "type base64 comment". The start is just behind the first blank and the
    // length runs to the second, so only the middle field is decoded.
    const std::size_t start = keyLine.find(' ') + 1;
    const std::string blob = peers::Run({{"openssl", "base64", "-d", "-A"}},
                                        keyLine.substr(start, keyLine.find(' ', start) - start))
                                 .output;
    const std::string line = peers::Run({{"openssl", "dgst", "-c", hash}}, blob).output;
    // Cuts off the label in front of the blank and the line feed at the end: "X= 0a:1b\n" has 9
    // characters and its blank at 2, so 9 - 2 - 2 = 5 characters are kept from index 3, "0a:1b".
    return line.substr(line.find(' ') + 1, line.size() - line.find(' ') - 2);
}

TEST(SshTrustTest, ByKeyFingerprintOrEvent) {
    peers::Server server;
    ASSERT_TRUE(StartOpenSsh(server));
    const std::string key = SshKeys().Content("host_ed25519_key.pub");
    const std::string other = SshKeys().Content("user_ed25519.pub");
    // The server's own key has to lead to 0. A user's key, which this server does not present, has
    // to lead to 1030, whether it is given as a key or as a fingerprint.
    for (const auto& [line, code] : {std::pair{key, 0}, {other, 1030}}) {
        SftpHost byKey(server, {kTrustNobody});
        ASSERT_OK(byKey, SetBytes(SFTP_PROP(SSH_ACCEPT_SERVER_HOST_KEY_ENCODED), line));
        EXPECT_EQ(byKey.Logon(), code);
        for (const char* hash : {"-sha256", "-sha1", "-md5"}) {
            std::string print = Fingerprint(line, hash);
            // Upper case shows that the letters' case does not count, and the "00," in front shows
            // that a match further down the list is enough.
            std::ranges::transform(print, print.begin(), toupper);
            SftpHost host(server, {kTrustNobody, "SSHAcceptServerHostKeyFingerPrint=00," + print});
            EXPECT_EQ(host.Logon(), code);
            // The password is tried only behind an accepted key, so a refusal must come before
            // this status line.
            EXPECT_EQ(host.Told("Attempting password"), code == 0);
        }
    }
    SftpHost host(server, {kTrustNobody});
    host.onEvent = [&](int event, void** parameters) {
        if (event == SFTP_EVENT(SSH_SERVER_AUTHENTICATION)) {
            EXPECT_EQ(TextOf(parameters[1]), Fingerprint(key, "-sha256"));
            EXPECT_EQ(TextOf(parameters[2]), "ssh-ed25519");
            // Turns the verdict round. With no trust set it arrives as null and becomes 1, so the
            // first logon succeeds. Once any server is accepted it arrives as nonzero and becomes
            // 0, which gives the 1030 below.
            parameters[6] = QUORVELEDI_INT(parameters[6] == nullptr ? 1 : 0);
        }
        return 0;
    };
    ASSERT_OK(host, Logon());
    host.Call(SFTP_DO(SSH_LOGOFF));
    host.Config("SSHAcceptAnyServerHostKey=1");  // the handler has the last word
    EXPECT_EQ(host.Logon(), 1030);
    EXPECT_EQ(host.LastError(), "Server's host key has been rejected by user.");
}

TEST(SshTrustTest, AHandlerMayChooseTheLoginForTheServerThatItSees) {
    peers::Server server;
    ASSERT_TRUE(StartOpenSsh(server));
    // No login at all, then a wrong one: the handler's values must replace both.
    for (const char* before : {"", "another"}) {
        SftpHost host(server);
        host.Set(SFTP_PROP(SSH_USER), before);
        host.Set(SFTP_PROP(SSH_PASSWORD), before);
        // The event comes within Logon(), after the key is known and before the user logs in, so
        // what is set here must still take effect for this logon.
        host.onEvent = [&](int event, void**) {
            if (event == SFTP_EVENT(SSH_SERVER_AUTHENTICATION)) {
                host.Set(SFTP_PROP(SSH_USER), "tester");
                host.Set(SFTP_PROP(SSH_PASSWORD), "secret");
            }
            return 0;
        };
        ASSERT_OK(host, Logon());
        ASSERT_OK(host, Upload("file", "content"));  // in the same session
        // The first and the last place of the text are the same only if it was not written twice,
        // so the wrong login was not tried before the right one.
        EXPECT_EQ(host.status.find("Attempting password"),
                  host.status.rfind("Attempting password"));
    }
}

TEST(SshTrustTest, TheExampleChecksItsFingerprint) {
    peers::Server server;
    ASSERT_TRUE(StartOpenSsh(server));
    const TempFolder folder;
    // Runs the example as a process of its own. The fingerprint is an argument, while the password
    // goes through the environment.
    const auto run = [&](const std::string& key) {
        return peers::Run(
            {{SFTP_EXAMPLE, "127.0.0.1", std::to_string(server.Port()),
              Fingerprint(SshKeys().Content(key), "-sha256"), "tester", folder.Put("order", "ISA")},
             {"SFTP_PASSWORD=secret"}});
    };
    EXPECT_EQ(run("user_ed25519.pub").errors,
              "1030: Server's host key has been rejected by user.\n");
    const peers::Result result = run("host_ed25519_key.pub");
    // The 3 is the size of "ISA", so the listing shows that the upload arrived whole before it is
    // fetched back as order.back.
    EXPECT_NE(result.output.find(" 3 order\n"), std::string::npos) << result.errors;
    EXPECT_EQ(folder.Content("order.back"), "ISA");
}

TEST(SshTrustTest, AsksForTheKindOfKeyThatIsTrusted) {
    peers::Server server;
    // The server has three keys but presents one for each exchange. The client must therefore put
    // the kind of the trusted key first, or it would be shown a key that it does not know and end
    // with 1030.
    ASSERT_TRUE(StartOpenSsh(server, {.hostKeys = {"ed25519", "ecdsa", "rsa"}}));
    for (const char* name : {"host_rsa_key.pub", "host_ecdsa_key.pub", "host_ed25519_key.pub"}) {
        SftpHost host(server, {kTrustNobody});
        host.SetBytes(SFTP_PROP(SSH_ACCEPT_SERVER_HOST_KEY_ENCODED), SshKeys().Content(name));
        EXPECT_EQ(host.Logon(), 0) << name << ": " << host.LastError();
        host.Config("SSHKeyRenegotiate");
        // In the ecdsa and ed25519 rounds this is not the key that the session began with. The
        // renegotiation that follows runs while the setting already names another key.
        host.SetBytes(SFTP_PROP(SSH_ACCEPT_SERVER_HOST_KEY_ENCODED),
                      SshKeys().Content("host_rsa_key.pub"));  // of the next server
        host.Config("SSHKeyRenegotiate");
    }
}

TEST(SshTrustTest, ByACertificateForThisHost) {
    // Options for ssh-keygen, and the code of the logon that trusts the right authority.
    // "LocalHost" must fit the host "localhost", so case does not count. Another name, a period
    // that is over and a critical option that the client does not know must each lead to a
    // refusal.
    const std::pair<std::vector<std::string>, int> cases[] = {
        {{"-h"}, 0},
        {{"-h", "-n", "other,LocalHost", "-t", "ssh-rsa"}, 0},
        {{"-h", "-n", "other"}, 1030},
        {{"-h", "-V", "20200101:20210101"}, 1030},
        {{"-h", "-O", "critical:unknown"}, 1030},
    };
    for (const auto& [options, code] : cases) {
        SCOPED_TRACE(options.back());
        peers::Server server;
        ASSERT_TRUE(
            StartOpenSsh(server, {.hostKeys = {"rsa"},
                                  .configuration = "HostCertificate @FOLDER@/cert.pub",
                                  .files = {{"cert.pub", SignSshKey("host_rsa_key", options)}}}));
        SftpHost host(server,
                      {kTrustNobody, "SSHAcceptServerCAKey=" + SshKeys().Content("user_rsa.pub")});
        // The names in a certificate are compared with the host that the client was asked for, so
        // it must be the name here and not an address.
        host.Set(SFTP_PROP(SSH_HOST), "localhost");
        // This authority did not sign the certificate, so even the good cases are refused first.
        EXPECT_EQ(host.Logon(), 1030);
        host.Config("SSHAcceptServerCAKey=" + SshKeys().Content("ca.pub"));
        EXPECT_EQ(host.Logon(), code) << host.LastError();
        // Holds for the refused cases too: the certificate was really presented, and the refusal
        // comes from what it says and not from a plain key.
        EXPECT_TRUE(host.Told("algorithm: \"rsa-sha2-512-cert-v01@openssh.com\"."));
        if (code == 0) {
            host.Config("SSHKeyRenegotiate");
            // The certificate algorithms must still lead the list after a renegotiation and a
            // reset.
            host.Call(SFTP_DO(RESET));
            EXPECT_TRUE(host.Config("SSHPublicKeyAlgorithms").starts_with("rsa-sha2-512-cert"));
        } else if (options[1] == "-V") {
            EXPECT_TRUE(host.Told("The server host key is expired.(valid after: 20"));
            // Accepting any key does not make an expired certificate valid: the logon still fails,
            // now with 1031 in place of 1030.
            host.Config("SSHAcceptAnyServerHostKey=1");
            EXPECT_EQ(host.Logon(), 1031);
        }
    }
}

TEST(SshTrustTest, ACertificateIsSignedAsTheListSays) {
    // This is the algorithm that the authority signs with, not the one that the host's key uses
    // during the exchange.
    for (const std::string hash : {"ssh-rsa", "rsa-sha2-512"}) {
        peers::Server server;
        ASSERT_TRUE(StartOpenSsh(
            server, {.hostKeys = {"rsa"},
                     .configuration = "HostCertificate @FOLDER@/cert.pub",
                     .files = {{"cert.pub", SignSshKey("host_rsa_key", {"-h", "-t", hash})}}}));
        SftpHost host(server, {kTrustNobody, "SSHPublicKeyAlgorithms=rsa-sha2-512",
                               "SSHAcceptServerCAKey=" + SshKeys().Content("ca.pub")});
        // Only the plain name was set. The trusted authority makes the client put the certificate
        // form of it in front.
        EXPECT_EQ(host.Config("SSHPublicKeyAlgorithms"),
                  "rsa-sha2-512-cert-v01@openssh.com,rsa-sha2-512");
        // An ssh-rsa signature is not in the list, so it is refused here, although the test above
        // accepts one where no list was set.
        EXPECT_EQ(host.Logon(), hash == "ssh-rsa" ? 1030 : 0) << host.LastError();
    }
}

// Passes all bytes on, but changes the block that has the server's NEWKEYS and the first encrypted
// packet behind it. False ends the connection there.
using Change = std::function<bool(std::string& block, std::size_t newKeys)>;
// An unencrypted packet: 4 bytes of length, which say 12 (0x0C), then 1 byte for the padding's
// length, 1 for the message number and 10 (0x0A) of padding, 4 + 12 = 16 in all.
constexpr std::size_t kNewKeysSize = 16;

// Opens a connection to the real server and copies blocks both ways until one end closes or the
// change asks to stop. A failed assertion leaves only this function, not the test.
void Relay(int client, int port, const Change& change) {
    // The length is given because the pattern begins with zero bytes, at which a plain literal
    // would end.
    constexpr std::string_view kNewKeys("\0\0\0\x0C\x0A\x15", 6);
    const platform::Descriptor server(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const sockaddr_in address{
        AF_INET, htons(static_cast<std::uint16_t>(port)), {htonl(INADDR_LOOPBACK)}, {}};
    ASSERT_EQ(connect(server.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address),
              0);
    pollfd ends[] = {{client, POLLIN, 0}, {server.Get(), POLLIN, 0}};
    for (bool goesOn = true; goesOn && poll(ends, 2, -1) > 0;) {
        // If both ends are ready, the server's is read first. The client's bytes stay in its
        // socket, and poll() reports them again in the next round.
        const bool fromServer = ends[1].revents != 0;
        std::string block(65536, '\0');
        // recv() returns -1 on failure. The max makes that an empty block, which ends the loop,
        // where the bare -1 would ask resize() for a gigantic string.
        block.resize(
            std::max<ssize_t>(recv(ends[fromServer ? 1 : 0].fd, block.data(), block.size(), 0), 0));
        goesOn = !block.empty();
        const std::size_t newKeys = fromServer ? block.find(kNewKeys) : block.npos;
        if (newKeys != block.npos) {
            // The changes reach up to 25 bytes into the first encrypted packet, so it must have
            // come in the same block as NEWKEYS.
            EXPECT_GT(block.size(), newKeys + kNewKeysSize + 40);
            goesOn = change(block, newKeys);
        }
        // The block is sent even if the change ended the loop, so that the client gets the part
        // that was left of it. MSG_NOSIGNAL keeps a closed peer from killing the process with
        // SIGPIPE.
        send(ends[fromServer ? 0 : 1].fd, block.data(), block.size(), MSG_NOSIGNAL);
    }
}

TEST(SshRelayTest, NobodyOnThePathChangesAnything) {
    // Has the same form as NEWKEYS, 16 bytes with 10 of padding, but with message number 2, which
    // SSH receivers have to skip. It also needs its explicit length because of the zeros.
    const std::string kIgnore("\0\0\0\x0C\x0A\x02\0\0\0\0\0\0\0\0\0\0", 16);
    // In CBC mode a failure shows only behind the longest packet that could have come.
    const std::string kFiller(300'000, 'x');
    // Byte 25 of the first encrypted packet, well behind its 4 bytes of length, so a flipped bit
    // there leaves the length as it was.
    constexpr std::size_t kInPacket = kNewKeysSize + 25;
    const struct {
        Change change;
        std::string codes;
    } cases[] = {
        {[&](auto& block, auto newKeys) { return block.insert(newKeys, kIgnore), true; }, "1119"},
        // It may pass for a length.
        {[&](auto& block, auto newKeys) {
             // Behind NEWKEYS the client takes these 16 plain bytes for an encrypted packet, so
             // the length that it reads from them is arbitrary.
             return block.insert(newKeys + kNewKeysSize, kIgnore) += kFiller, true;
         },
         "1015 1118"},
        {[&](auto& block, auto newKeys) {
             return block[newKeys + kInPacket] ^= 1, block += kFiller, true;
         },
         "1015"},
        {[](auto& block, auto newKeys) { return block.resize(newKeys + kInPacket), false; },
         "1001"},
    };
    peers::Server server;
    // OpenSSH does not offer CBC ciphers unless they are added.
    ASSERT_TRUE(StartOpenSsh(server, {.configuration = "Ciphers +aes256-cbc"}));
    // Covers a separate MAC over the plain packet, one over the encrypted packet (etm), and the
    // two ciphers that authenticate by themselves, where the MAC that is named plays no part.
    for (const auto& [cipher, mac] : {std::pair{"aes256-ctr", "hmac-sha2-256"},
                                      {"aes256-cbc", "hmac-sha2-256"},
                                      {"aes256-ctr", "hmac-sha2-256-etm@openssh.com"},
                                      {"aes256-gcm@openssh.com", "hmac-sha1"},
                                      {"chacha20-poly1305@openssh.com", "hmac-sha1"}}) {
        for (const auto& c : cases) {
            const peers::ScriptedPeer relay({.onConnection = [&](auto& connection) {
                Relay(connection.descriptor, server.Port(), c.change);
            }});
            SftpHost host(server, {"SSHEncryptionAlgorithms=" + std::string(cipher),
                                   "SSHMacAlgorithms=" + std::string(mac)});
            // The host was built for the real server. Only its port is changed, so that it
            // connects to the relay.
            host.SetNumber(SFTP_PROP(SSH_PORT), relay.Port());
            const int code = host.Logon();
            EXPECT_NE(c.codes.find(std::to_string(code)), std::string::npos)
                << cipher << ", " << mac << ": " << code << " " << host.LastError();
            // With CBC a bad length may not be told apart from a failed integrity check, so 1118
            // must not appear there.
            EXPECT_TRUE(code != 1118 || !std::string_view(cipher).ends_with("cbc"));
            EXPECT_FALSE(host.Told("Attempting password"));
        }
    }
}

// Every test gets a new fixture and so a new server, whose folder holds no password file from
// another test. If the server does not start, the test's body is not run.
class SshImpostorTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(StartPythonSsh(server_, "handmade_server")); }

    peers::Server server_;
};

TEST_F(SshImpostorTest, IsRefusedBeforeAPasswordLeaves) {
    const struct {
        const char* faults;
        int code;
        // Cases that need no special setting take this one.
        const char* setting = "LogLevel=1";
    } cases[] = {
        {"bad-signature", 1031},
        {"raw-signature", 1031},
        {"f-is-1", 1120, "SSHKeyExchangeAlgorithms=diffie-hellman-group14-sha256"},
        {"huge-group", 1120, "SSHKeyExchangeAlgorithms=diffie-hellman-group-exchange-sha256"},
        {"success", 1119},
        {"strict ignore", 1119},
        {"strict ignore-first", 1119},
        {"flip", 1015},
        {"flip", 1015, "SSHMacAlgorithms=hmac-sha2-256-etm@openssh.com"},
        {"cut", 1001},
        {"huge", 1118},
        {"no-payload", 1118},
        {"bomb", 1016, "SSHCompressionAlgorithms=zlib"},
        {"chatter", 1002},
        {"old", 1002},
    };
    for (const auto& c : cases) {
        SftpHost host(server_, {c.setting});
        host.AskForFaults(c.faults);
        EXPECT_EQ(host.Logon(), c.code) << c.faults << ": " << host.LastError();
        EXPECT_FALSE(host.IsConnected());
        // A cut connection, 1001, is the one case whose code must not stand at the start of the
        // reported errors.
        EXPECT_EQ(host.errors.starts_with(std::to_string(c.code)), c.code != 1001) << c.faults;
    }
    // OpenSSH would not even present a user's certificate.
    server_.Folder().Put("certificate", SignSshKey("host_rsa_key", {}));
    SftpHost host(server_, {kTrustNobody, "SSHAcceptServerCAKey=" + SshKeys().Content("ca.pub")});
    EXPECT_EQ(host.Logon(), 1030);
    // Covers all the logons above. The check at the end shows that the file does appear after a
    // successful logon, so its absence here means something.
    EXPECT_FALSE(std::filesystem::exists(server_.Folder().At("password")));
    server_.Folder().Put("certificate", SignSshKey("host_rsa_key", {"-h"}));
    ASSERT_OK(host, Logon());
    EXPECT_TRUE(std::filesystem::exists(server_.Folder().At("password")));
}

TEST_F(SshImpostorTest, AnOldVersionMayBeTolerated) {
    SftpHost host(server_, {"FailOnBadSSHVersion=False"});
    host.AskForFaults("old");
    // The same fault ends with 1002 in the test above. With this setting the error is still
    // reported, but the logon goes on.
    ASSERT_OK(host, Logon());
    EXPECT_EQ(host.errors,
              "1002 Unrecognized remote SSH version string format: SSH-1.5-handmade \n");
}

TEST_F(SshImpostorTest, AnX509KeyShowsItsNamesAndIsAcceptedByItsCertificate) {
    SftpHost host(server_, {kTrustNobody, "SSHPublicKeyAlgorithms=x509v3-sign-rsa"});
    host.SetBytes(SFTP_PROP(SSH_ACCEPT_SERVER_HOST_KEY_ENCODED), SshKeys().Content("x509.crt"));
    std::string names;
    host.onEvent = [&](int event, void** parameters) {
        if (event == SFTP_EVENT(SSH_SERVER_AUTHENTICATION)) {
            names = TextOf(parameters[3]) + TextOf(parameters[4]);
        }
        return 0;
    };
    ASSERT_OK(host, Logon());
    // Two parameters joined without a separator, "CN=Gate" and "CN=Gate".
    EXPECT_EQ(names, "CN=GateCN=Gate");
}

TEST_F(SshImpostorTest, TheKeyMayNotChange) {
    SftpHost host(server_, {"AutoReconnect=1", "RetryInterval=0", "MaxRetryCount=2"});
    host.AskForFaults("key-changes");
    std::string fingerprint;
    host.onEvent = [&](int event, void** parameters) {
        if (event == SFTP_EVENT(SSH_SERVER_AUTHENTICATION)) {
            // Each event overwrites it, so the latest fingerprint is the one that is trusted
            // below.
            fingerprint = TextOf(parameters[1]);
        }
        return 0;
    };
    ASSERT_OK(host, Logon());
    EXPECT_EQ(host.TryConfig("SSHKeyRenegotiate"), 1030);
    EXPECT_EQ(host.LastError(), "Server's host key was different during key renegotiation.");

    host.Config(kTrustNobody);
    host.Config("SSHAcceptServerHostKeyFingerPrint=" + fingerprint);
    host.AskForFaults("other-key");
    // Leaves only the errors of the reconnection, so that the first of them can be checked.
    host.errors.clear();
    // With no interval between the retries and at most two of them, four rounds of events are
    // enough to use them up. A reconnection must check the key again, hence the 1030 at the start
    // and the 1037 at the end.
    for (int i = 0; i < 4; ++i) {
        host.Call(SFTP_DO(DO_EVENTS));
    }
    EXPECT_TRUE(host.errors.starts_with("1030 "));
    EXPECT_TRUE(
        host.errors.ends_with("1037 Reconnection attempts stopped. MaxRetryCount reached. \n"));
    EXPECT_FALSE(host.IsConnected());
}

}  // namespace
