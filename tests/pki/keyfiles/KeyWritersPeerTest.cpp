// Other programs read what we write, and find the same key in it.
#include "TempFolder.h"
#include "peers/Process.h"
#include "pki/keyfiles/KeyFixtures.h"
#include "pki/keyfiles/PrivateKeyBlob.h"
#include "pki/keyfiles/TraditionalKeys.h"
#include "pki/keyfiles/pkcs/Pkcs12Writer.h"
#include "pki/keyfiles/ssh/OpenSshKey.h"
#include "pki/keyfiles/ssh/PuttyKey.h"
#include "pki/keyfiles/ssh/SshPublicKey.h"

namespace {

class KeyWritersPeerTest : public testing::Test {
protected:
    // Runs the command, whose words are cut at blanks, with the bytes in the file "in".
    std::string Run(std::string_view bytes, std::string_view command) {
        std::filesystem::permissions(folder.Put("in", bytes), std::filesystem::perms::owner_all);
        PackedStringList words;
        EXPECT_EQ(SplitAtByte(command, ' ', words), 0);
        const peers::Result result =
            peers::Run({.arguments = {words.begin(), words.end()}, .folder = folder.Path()});
        EXPECT_EQ(result.exitCode, 0) << command << "\n" << result.errors;
        return result.output;
    }

    static std::string PublicLine(const KeyMaterial& key, std::string_view comment) {
        ByteString line;
        EXPECT_EQ(WriteSshPublicKey(key, SshPublicKeyForm::OpenSshLine, 0, comment, line), 0);
        return line.Data() + std::string("\n");
    }

    TempFolder folder;
    SecretString out;
};

TEST_F(KeyWritersPeerTest, OpenSslReadsEncryptedKeys) {
    for (const std::string name :
         {"rsa", "dsa", "p256", "p384", "p521", "ed25519", "ed448", "x25519", "x448"}) {
        SCOPED_TRACE(name);
        const std::string valid = "Key is valid\n" + Fixture(name + ".pem");
        ASSERT_EQ(ExportPkcs8PrivateKey(*FixtureKey(name), "pä", out), 0);
        EXPECT_EQ(Run(out.View(), "openssl pkey -check -in in -passin pass:pä"), valid);
        if (name == "rsa" || name == "dsa") {
            ASSERT_EQ(ExportTraditionalPrivateKey(*FixtureKey(name), "pä", out), 0);
            EXPECT_EQ(Run(out.View(), "openssl pkey -check -in in -passin pass:pä"), valid);
        }
    }
}

TEST_F(KeyWritersPeerTest, OpenSslReadsPkcs12WithoutItsLegacyCiphers) {
    const std::pair<std::string, std::string> kCases[] = {
        {"rsa", "secret"}, {"dsa", ""}, {"p521", "pä𝄞"}, {"ed25519", "p\xE4"}, {"ed448", "x"}};
    for (const auto& [name, password] : kCases) {
        SCOPED_TRACE(name);
        const KeyPtr key = FixtureKey(name);
        CertificatePtr certificate;
        ASSERT_EQ(MakeKeyCertificate(*key, certificate), 0);
        const std::string pem = WithoutCr(Armoured(certificate->encoded.View(), "CERTIFICATE"));
        const std::string command = "openssl pkcs12 -in in -nodes -passin pass:" + password;
        ASSERT_EQ(WritePkcs12(*certificate, password, *key, out), 0);
        const std::string shown = Run(out.View(), command);
        EXPECT_NE(shown.find(Fixture(name + ".pem")), shown.npos) << shown;
        EXPECT_TRUE(shown.ends_with(pem));
        EXPECT_EQ(PemOf(*Opened(out.View(), password).Key()), Fixture(name + ".pem"));

        ASSERT_EQ(WritePkcs12CertificateOnly(*certificate, password, out), 0);
        EXPECT_TRUE(Run(out.View(), command).ends_with(pem));
    }
}

TEST_F(KeyWritersPeerTest, OpenSslWritesTheSameListAndBlob) {
    const Opened list(Fixture("list.p7b"));
    ASSERT_EQ(
        WritePkcs7Certificates(list.contents.Entries().at(0).GetCollection()->Certificates(), out),
        0);
    EXPECT_EQ(out.View(), Run(Fixture("leaf.crt") + Fixture("ca.crt"),
                              "openssl crl2pkcs7 -nocrl -certfile in -outform DER"));

    // The key of this file has its sign bytes.
    out.Wipe();
    ASSERT_EQ(WritePrivateKeyBlob(*Opened(Fixture("rsa-openssh")).Key(), out), 0);
    EXPECT_EQ(Run(out.View(), "openssl rsa -inform MSBLOB -in in"), Fixture("rsa.pem"));
}

TEST_F(KeyWritersPeerTest, SshKeygenReadsPrivateKeys) {
    for (const std::string name : {"rsa", "dsa", "p256", "p384", "p521", "ed25519"}) {
        SCOPED_TRACE(name);
        const KeyPtr key = FixtureKey(name);
        const bool isLocked = name == "p256";
        ASSERT_EQ(ExportOpenSshPrivateKey(*key, isLocked ? "secret" : "", "me", out), 0);
        EXPECT_EQ(Run(out.View(), "ssh-keygen -y -P secret -f in"), PublicLine(*key, "me"));
        EXPECT_EQ(PemOf(*Opened(out.View(), "secret").Key()), Fixture(name + ".pem"));
    }
}

TEST_F(KeyWritersPeerTest, SshKeygenReadsPublicKeysAndAgreesOnFingerprints) {
    for (const std::string name : {"rsa", "dsa", "p521"}) {
        SCOPED_TRACE(name);
        const KeyPtr key = FixtureKey(name);
        ASSERT_EQ(WriteSshPublicKey(*key, SshPublicKeyForm::Ssh2File, 72, "me", out), 0);
        EXPECT_EQ(Run(out.View(), "ssh-keygen -i -f in"), Fixture(name + "-ssh.pub"));
        ASSERT_EQ(SshFingerprint(*key, out, "MD5"), 0);
        const std::string shown = Run(Fixture(name + "-ssh.pub"), "ssh-keygen -l -E md5 -f in");
        EXPECT_EQ(shown.substr(shown.find("MD5:") + 4, 47), out.View());
    }
}

TEST_F(KeyWritersPeerTest, PuttygenReadsPrivateKeys) {
    folder.Put("secret", "secret\n");
    folder.Put("none", "");
    for (const std::string name : {"rsa", "dsa", "p256", "p521", "ed25519", "ed448"}) {
        for (const std::string password : {"secret", ""}) {
            SCOPED_TRACE(name + " " + password);
            KeyMaterial key;
            ASSERT_EQ(key.CopyFrom(*FixtureKey(name)), 0);
            ASSERT_EQ(key.SetAttribute("Comment", "me"), 0);
            ASSERT_EQ(WritePuttyKey(key, password, out), 0);
            EXPECT_EQ(Run(out.View(), "puttygen -L in"), PublicLine(key, "me"));
            // Only this makes it look at the private part and the MAC.
            Run(out.View(),
                "puttygen in -P --old-passphrase secret --new-passphrase none -o again");
            EXPECT_EQ(PemOf(*Opened(folder.Content("again")).Key()), Fixture(name + ".pem"));
        }
    }
    ASSERT_EQ(WritePuttyKey(*FixtureKey("p256"), "", out), 0);
    EXPECT_TRUE(out.Contains("\r\nComment: ecdsa-key-20"));
}

}  // namespace
