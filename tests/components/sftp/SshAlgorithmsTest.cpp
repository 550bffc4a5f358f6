// Every algorithm carries a file both ways, across changes of the keys that either side begins.
#include "components/sftp/SftpHost.h"

namespace {

// Each word is tried as the value of the setting.
void ExpectEachWorks(const peers::Server& server, const std::string& setting,
                     const std::string& names, bool serverChangesKeys = true,
                     const std::string& other = "LogLevel=1") {
    // The names are split at blanks, and each gets a host of its own, so that it is negotiated on
    // a fresh connection.
    std::istringstream words(names);
    for (std::string name; words >> name;) {
        SCOPED_TRACE(name);
        SftpHost host(server, {setting + "=" + name, other});
        host.ExpectRoundTrip(130000);
        // This stands before the threshold is set, so it judges the first round trip alone. With
        // false, the server must not have asked at all.
        EXPECT_EQ(host.Told("Server requested renegotiation"), serverChangesKeys);
        // The threshold lies below the 45000 bytes of a single direction, so the next round trip
        // must pass it on the connection that is already open.
        host.Config("KeyRenegotiationThreshold=40000");
        host.ExpectRoundTrip(45000);
        EXPECT_TRUE(host.Told("Key renegotiation threshold passed."));
        // The closing quote and full stop belong to the search: without them "hmac-sha1" would
        // also be found in a line about "hmac-sha1-96".
        EXPECT_TRUE(host.Told("algorithm: \"" + name + "\"."));
    }
}

TEST(SshAlgorithmsTest, ThoseOfOpenSsh) {
    peers::Server server;
    // 100K are 102400 bytes, which the 130000 of one direction exceed, so the server begins a
    // change of keys during the first round trip. The names of public key algorithms below need
    // the RSA and ECDSA host keys.
    ASSERT_TRUE(StartOpenSsh(
        server, {.hostKeys = {"ed25519", "rsa", "ecdsa"}, .configuration = "RekeyLimit 100K"}));
    ExpectEachWorks(server, "SSHKeyExchangeAlgorithms",
                    "curve25519-sha256 curve25519-sha256@libssh.org ecdh-sha2-nistp256 "
                    "ecdh-sha2-nistp384 ecdh-sha2-nistp521 diffie-hellman-group14-sha256");
    ExpectEachWorks(
        server, "SSHEncryptionAlgorithms",
        "aes256-ctr aes192-ctr aes128-ctr aes256-gcm@openssh.com aes128-gcm@openssh.com "
        "chacha20-poly1305@openssh.com");
    // A MAC has work to do only beside a cipher that does not authenticate by itself, as GCM and
    // ChaCha20-Poly1305 do. With its default lists the client gets aes256-ctr from OpenSSH, so
    // these are really used.
    ExpectEachWorks(server, "SSHMacAlgorithms",
                    "hmac-sha2-512 hmac-sha1 hmac-sha2-256-etm@openssh.com "
                    "hmac-sha2-512-etm@openssh.com");
    ExpectEachWorks(server, "SSHPublicKeyAlgorithms",
                    "rsa-sha2-512 rsa-sha2-256 ecdsa-sha2-nistp256");
    ExpectEachWorks(server, "SSHCompressionAlgorithms", "zlib@openssh.com");
}

TEST(SshAlgorithmsTest, ThoseOfAsyncssh) {
    peers::Server server;
    ASSERT_TRUE(StartPythonSsh(server, "asyncssh_server"));
    // The group-exchange methods let the server choose the group and send it, while the first two
    // have a fixed one.
    ExpectEachWorks(server, "SSHKeyExchangeAlgorithms",
                    "diffie-hellman-group1-sha1 diffie-hellman-group14-sha1 "
                    "diffie-hellman-group-exchange-sha1 diffie-hellman-group-exchange-sha256");
    ExpectEachWorks(server, "SSHEncryptionAlgorithms",
                    "aes256-cbc aes192-cbc aes128-cbc 3des-cbc blowfish-cbc cast128-cbc arcfour "
                    "arcfour128 arcfour256");
    ExpectEachWorks(server, "SSHMacAlgorithms",
                    "hmac-md5 hmac-md5-96 hmac-sha1-96 hmac-sha2-256-96 hmac-sha2-512-96");
    ExpectEachWorks(server, "SSHPublicKeyAlgorithms",
                    "ssh-rsa ssh-dss ecdsa-sha2-nistp384 ecdsa-sha2-nistp521 ssh-ed448");
    ExpectEachWorks(server, "SSHCompressionAlgorithms", "zlib", true,
                    "SendLocalKeysAfterRemoteKeys=1");
}

// Their exchanges take too long for many of them.
TEST(SshAlgorithmsTest, TheLargeGroups) {
    peers::Server server;
    ASSERT_TRUE(StartOpenSsh(server));
    for (const std::string name :
         {"diffie-hellman-group16-sha512", "diffie-hellman-group18-sha512"}) {
        SftpHost host(server, {"SSHKeyExchangeAlgorithms=" + name});
        host.ExpectRoundTrip(1000);
        // The second exchange is asked for outright, so 1000 bytes are enough to show that the
        // connection still works with the new keys.
        host.Config("SSHKeyRenegotiate");
        host.ExpectRoundTrip(1000);
    }
}

TEST(SshAlgorithmsTest, ThoseThatOnlyTheHandMadeServerHas) {
    peers::Server server;
    ASSERT_TRUE(StartPythonSsh(server, "handmade_server"));
    // This server is not expected to ask for new keys, so only the change that the client begins
    // is tried here.
    ExpectEachWorks(server, "SSHEncryptionAlgorithms", "3des-ctr", false);
    ExpectEachWorks(server, "SSHMacAlgorithms", "hmac-ripemd160 hmac-ripemd160-96", false);
    // The name on the wire is still hmac-sha1, so the same line of the status is expected with
    // this setting.
    ExpectEachWorks(server, "SSHMacAlgorithms", "hmac-sha1", false, "UseBugCompatibleHMAC=1");
    ExpectEachWorks(server, "SSHPublicKeyAlgorithms", "x509v3-sign-rsa", false);
    // Its first compressed packet lies in the block of its SUCCESS.
    ExpectEachWorks(server, "SSHCompressionAlgorithms", "zlib@openssh.com", false);
    // Each entry is one connection; "ignore ignore-first" asks for two faults at once. Only
    // raw-signature needs a setting of the client as well.
    for (const std::string quirk :
         {"short-secret", "strict", "ignore ignore-first", "shell-only", "raw-signature"}) {
        SftpHost host(server, {quirk == "raw-signature" ? "ExpectRawSignature=1" : "LogLevel=1"});
        host.AskForFaults(quirk);
        EXPECT_EQ(host.Logon(), 0) << quirk << ": " << host.LastError();
    }
}

TEST(SshAlgorithmsTest, ListsKeepKnownNamesAndMustMeetTheServers) {
    peers::Server server;
    // With an RSA key alone the choice of the host key algorithm depends on the order of the
    // client's list.
    ASSERT_TRUE(StartOpenSsh(server, {.hostKeys = {"rsa"}}));
    SftpHost host(server);
    ASSERT_OK(host, Logon());
    EXPECT_TRUE(host.Told("Selected server host key algorithm: \"rsa-sha2-512\"."));
    EXPECT_TRUE(host.Told("Selected client encryption algorithm: \"aes256-ctr\"."));
    // The lists are compared when a connection begins, so the changed one needs a new logon.
    host.Call(SFTP_DO(SSH_LOGOFF));

    // The unknown rot13 is dropped and the other name is kept as it was written. SSH compares
    // names with regard to case, so the capitals find no partner at the server and the logon ends
    // with 1003.
    host.Config("SSHEncryptionAlgorithms=rot13,AES128-CTR");
    // A list without any known name is refused as a whole, and the earlier list stays in force, as
    // the property shows.
    EXPECT_EQ(host.TryConfig("SSHEncryptionAlgorithms=a,b"), 1005);
    EXPECT_EQ(host.LastError(), "No known encryption algorithms found in algorithm list \"a,b\".");
    EXPECT_EQ(host.Text(SFTP_PROP(SSH_ENCRYPTION_ALGORITHMS)), "AES128-CTR");
    EXPECT_EQ(host.Logon(), 1003);
    EXPECT_TRUE(host.LastError().starts_with("Could not negotiate client encryption algorithm."));
    EXPECT_FALSE(host.IsConnected());
}

}  // namespace
