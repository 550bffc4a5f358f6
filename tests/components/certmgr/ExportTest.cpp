/*
 * Exports certificates and keys in many formats and has other programs, or the component itself
 * where none is at hand, read them back. Each reader brings the public key into the one form that
 * OpenSSL writes, so a single comparison with a key file serves all formats. A fresh fixture gives
 * each test its own folder and host, and an export goes to the file "out" there, which the tools
 * find by that name. The other tests cover refusals, which must leave no file, and settings that
 * alter the data.
 */
#include <sys/stat.h>

#include "components/certmgr/CertMgrHost.h"

namespace {

// What an export holds, and so who reads it.
enum Form { kPfx, kP7b, kCertificate, kPemKey, kPkcs1Public, kOpenSsh, kSsh2, kPutty, kOwn };

class ExportTest : public CertMgrTest {
protected:
    struct Read {
        // One common form, so that keys out of different formats can be compared as text.
        std::string publicKey;  // as OpenSSL writes it
        bool isPrivate;
    };

    std::string KeyOfCertificate(const std::string& text) {
        return Tool({"openssl", "x509", "-noout", "-pubkey"}, text);
    }
    std::string KeyOfSshLine(const std::string& line) {
        // The line goes through a file, as ssh-keygen takes its input by name here.
        return Tool({"ssh-keygen", "-e", "-m", "PKCS8", "-f", folder_.Put("line", line)});
    }

    Read ReadExport(Form form) {
        const std::string data = folder_.Content("out");
        // Enough for the text formats, as the words stand in the header even if the key is
        // encrypted. A PFX is binary and has to be opened first, so its case searches the output
        // of openssl instead.
        const bool isPrivate = Contains(data, "PRIVATE KEY");
        switch (form) {
            case kPfx: {
                const std::string text =
                    Tool({"openssl", "pkcs12", "-in", "out", "-passin", "pass:hush", "-nodes"});
                return {KeyOfCertificate(text), Contains(text, "PRIVATE KEY")};
            }
            case kP7b:
                // The flag is fixed, as this form holds certificates and no keys.
                return {KeyOfCertificate(
                            Tool({"openssl", "pkcs7", "-inform", "DER", "-print_certs"}, data)),
                        false};
            case kCertificate:
                return {KeyOfCertificate(data), isPrivate};
            case kPemKey:
                // A private key must have been encrypted with the password of the export, and a
                // public one must not.
                EXPECT_EQ(Contains(data, "ENCRYPTED"), isPrivate);
                return {isPrivate
                            ? Tool({"openssl", "pkey", "-passin", "pass:hush", "-pubout"}, data)
                            : Tool({"openssl", "pkey", "-pubin"}, data),
                        isPrivate};
            case kPkcs1Public:
                return {Tool({"openssl", "rsa", "-RSAPublicKey_in", "-pubout"}, data), isPrivate};
            case kOpenSsh:
                // ssh-keygen first derives the public line from a private key. A public export
                // already is such a line.
                return {
                    KeyOfSshLine(isPrivate ? Tool({"ssh-keygen", "-y", "-P", "hush", "-f", "out"})
                                           : data),
                    isPrivate};
            case kSsh2:
                return {KeyOfSshLine(Tool({"ssh-keygen", "-i", "-f", "out"})), isPrivate};
            case kPutty:
                // Two steps: the first writes a copy without a passphrase, and the second takes
                // the public line from it. The format is for private keys, so the flag needs no
                // search.
                Tool({"puttygen", "out", "--old-passphrase", folder_.Put("phrase", "hush"), "-P",
                      "--new-passphrase", "/dev/null", "-o", "plain"});
                return {KeyOfSshLine(Tool({"puttygen", "plain", "-L"})), true};
            case kOwn:
                break;
        }
        // No other program is asked to read this form, so a new host does, with nothing selected
        // that could help it. The data itself serves as the name of the store.
        CertMgrHost reader;
        EXPECT_EQ(reader.Select(data), 0);
        // Passed through openssl to get the same form of text as from the other readers.
        return {Tool({"openssl", "pkey", "-pubin"}, reader.Text(PROPERTY(CERT_PUBLIC_KEY))),
                reader.Number(PROPERTY(CERT_HAS_PRIVATE_KEY)) == 1};
    }
};

TEST_F(ExportTest, OtherProgramsReadEachFormat) {
    // Named arrays and not literals, because the check of the public key below compares addresses.
    static constexpr char kContainer[] = "rsa-chain.pfx", kLeaf[] = "leaf.crt",
                          kList[] = "list.p7b", kRsa[] = "rsa.pem", kPublic[] = "rsa-public.pem",
                          kEc[] = "p256.pem";
    constexpr bool kWith = true, kWithout = false;
    static constexpr struct {
        // Names are tried in upper and lower case, as with "PKCS12" and "pkcs12".
        const char* format;
        const char* store;
        // Whether the private key is asked for.
        bool flag;
        Form form;
        // Whether one must come out. It differs from the flag where the format or the store has
        // none to give: P7B from a container, or PFX from a lone certificate, gives false although
        // the flag is set.
        bool isPrivate;
    } kCases[] = {
        {"Auto", kContainer, kWith, kPfx, true},
        {"Auto", kContainer, kWithout, kCertificate, false},
        {"Auto", kList, kWith, kCertificate, false},
        {"Auto", kEc, kWith, kPemKey, true},
        {"Auto", kEc, kWithout, kPemKey, false},
        {"PFX", kContainer, kWith, kPfx, true},
        {"PFX", kContainer, kWithout, kPfx, false},
        {"PFX", kLeaf, kWith, kPfx, false},
        {"pkcs12", kEc, kWith, kPfx, true},
        {"pkcs12", kEc, kWithout, kPfx, false},
        {"PKCS12", kPublic, kWith, kPfx, false},
        {"P7B", kContainer, kWith, kP7b, false},
        {"P7B", kList, kWith, kP7b, false},
        {"X509", kContainer, kWith, kCertificate, false},
        {"XML", kContainer, kWith, kOwn, true},
        {"XML", kContainer, kWithout, kOwn, false},
        {"XML", kRsa, kWithout, kOwn, false},
        {"PKCS8", kContainer, kWith, kPemKey, true},
        {"PKCS8", kContainer, kWithout, kPemKey, false},
        {"PEM", kContainer, kWith, kPemKey, true},
        {"PEM", kContainer, kWithout, kCertificate, false},
        {"PEM", kRsa, kWithout, kPkcs1Public, false},
        {"PEM", kEc, kWith, kPemKey, true},
        {"PKCS1", kRsa, kWith, kPemKey, true},
        {"PKCS1", kContainer, kWithout, kPkcs1Public, false},
        {"OpenSSH", kContainer, kWith, kOpenSsh, true},
        {"OpenSSH", kEc, kWithout, kOpenSsh, false},
        {"SSH2PublicKey", kContainer, kWith, kSsh2, false},
        {"ssh2publickey | 40", kEc, kWithout, kSsh2, false},
        {"JWK", kEc, kWith, kOwn, true},
        {"JWK", kContainer, kWithout, kOwn, false},
        {"PPK", kContainer, kWith, kPutty, true},
    };
    // A new file would usually get 0644 under this mask. So 0600 shows that the export itself
    // narrowed the rights, and a public export can be seen to have kept the wider ones.
    umask(022);
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.format << " of " << c.store << " " << c.flag);
        // A file left from the case before could pass its content or its permissions off as new.
        std::filesystem::remove(folder_.At("out"));
        ASSERT_EQ(host_.Select(KeyFile(c.store)), 0);
        host_.Set(PROPERTY(EXPORT_FORMAT), c.format);
        host_.SetNumber(PROPERTY(EXPORT_PRIVATE_KEY), c.flag);
        ASSERT_EQ(host_.Do(METHOD(EXPORT_CERTIFICATE), {folder_.At("out"), "hush"}), 0);
        // The property must hold the same bytes as the file, zero bytes included.
        EXPECT_EQ(host_.Bytes(PROPERTY(EXPORTED_CERT_DATA)), folder_.Content("out"));
        const Read read = ReadExport(c.form);
        // All stores but the EC one hold the same RSA key. The comparison is of pointers, so the
        // table must use kEc itself and not a literal with the same text.
        EXPECT_EQ(read.publicKey, ReadFile(KeyFile(c.store == kEc ? "p256-public.pem" : kPublic)));
        EXPECT_EQ(read.isPrivate, c.isPrivate);
        EXPECT_EQ(IsPrivate("out"), c.isPrivate);
    }
    EXPECT_TRUE(Contains(host_.log, "Successfully exported certificate."));
    // The log covers all the cases by now. Neither the password of the export nor the one that
    // NameStore gives to the store may show up in it.
    EXPECT_FALSE(Contains(host_.log, "hush") || Contains(host_.log, "secret"));
}

TEST_F(ExportTest, RefusesWhatAFormatCannotTake) {
    static constexpr struct {
        const char *format, *store;
        bool flag;
        int code;
        const char* text;
    } kCases[] = {
        {"PPK", "rsa.pem", false, 288, "Cannot export public key to PPK format."},
        {"P7B", "rsa.pem", true, 288, "Cannot export key to P7B format."},
        {"X509", "rsa.pem", false, 288, "Cannot export key to X509 format."},
        {"XML", "p256.pem", true, 288, "Cannot export ECDSA key or EdDSA key to xml format."},
        {"PKCS1", "p256.pem", true, 288, "Cannot export to PKCS#1."},
        {"PEM", "leaf.crt", true, 288, "Cannot export public key to PKCS1/PEM private key format."},
        {"JWK", "leaf.crt", true, 288, "Canot export public key to JWK private key format."},
        {"JWK", "dsa.pem", true, 288, "Unsupported key algorithm."},
        {"JKS", "leaf.crt", true, 292, "Unsupported export format: JKS."},
    };
    // Must come before the loop, as it needs a host on which nothing has been selected.
    EXPECT_EQ(host_.Do(METHOD(EXPORT_CERTIFICATE), {"", ""}), 144);
    for (const auto& c : kCases) {
        ASSERT_EQ(host_.Select(KeyFile(c.store)), 0);
        host_.Set(PROPERTY(EXPORT_FORMAT), c.format);
        host_.SetNumber(PROPERTY(EXPORT_PRIVATE_KEY), c.flag);
        EXPECT_EQ(host_.Do(METHOD(EXPORT_CERTIFICATE), {folder_.At("out"), ""}), c.code) << c.text;
        EXPECT_EQ(host_.LastError(), c.text);
        // Holds for the whole loop, as no case is allowed to create the file. A refusal must come
        // before anything is written.
        EXPECT_FALSE(std::filesystem::exists(folder_.At("out")));
    }
    // Saving has a format setting of its own, apart from that of the export. It works on the
    // certificate that the last case left selected.
    host_.Config("CertificateOutputFormat=JKS");
    EXPECT_EQ(host_.Do(METHOD(SAVE_CERTIFICATE), {""}), 202);
    host_.Config("CertificateOutputFormat=PEM");
    // The format is fine this time, but the folder in the path does not exist.
    EXPECT_EQ(host_.Do(METHOD(SAVE_CERTIFICATE), {folder_.At("no/folder")}), 4);
}

TEST_F(ExportTest, SettingsShapeTheData) {
    ASSERT_EQ(host_.Select(KeyFile("rsa-chain.pfx")), 0);
    host_.Config("CertificateOutputFormat=PFX");
    ASSERT_EQ(host_.Do(METHOD(SAVE_CERTIFICATE), {folder_.At("out")}), 0);
    // The store has a private key, yet a saved PFX must not carry it along. It opens with an empty
    // password, as none was given.
    EXPECT_FALSE(Contains(Tool({"openssl", "pkcs12", "-in", "out", "-passin", "pass:", "-nodes"}),
                          "PRIVATE KEY"));
    // Two characters of the answer stand for one byte of the file, so 1,000 bytes would read as
    // 2,000 characters.
    EXPECT_EQ(host_.Config("SavedCert").size(), 2 * folder_.Content("out").size());
    EXPECT_EQ(host_.Config("ExportedCert"), host_.Bytes(PROPERTY(EXPORTED_CERT_DATA)));

    host_.Config("CertComment=me@there");
    host_.Config("CertificateOutputFormat=OpenSSHPublicKey");
    // Without a file name the result is to be had from the setting alone.
    ASSERT_EQ(host_.Do(METHOD(SAVE_CERTIFICATE), {""}), 0);
    EXPECT_TRUE(host_.Config("SavedCert").ends_with(" me@there"));

    host_.Config("EncodeExportedCert=True");
    host_.Config("ExportFormat=P7B");
    ASSERT_EQ(host_.Do(METHOD(EXPORT_CERTIFICATE), {"", ""}), 0);
    // Without -inform the tool expects PEM, so its success shows that the binary P7B was encoded.
    // Its output does not matter.
    Tool({"openssl", "pkcs7"}, host_.Config("ExportedCert"));

    host_.Config("ExportFormat=JWK");
    host_.Config("JWKKeyId=first");
    host_.Config("JWKKeyId=last");
    // Through Do and not Config, which would count the refusal as a failure of the test.
    EXPECT_EQ(host_.Do(METHOD(CONFIG), {"JWKKeyOps=sign"}), 432);  // would be no JSON
    ASSERT_EQ(host_.Do(METHOD(EXPORT_CERTIFICATE), {"", ""}), 0);
    // The export uses the value written last, while a read of the setting answers with the first.
    EXPECT_TRUE(host_.Config("ExportedCert").ends_with(",\"kid\":\"last\"}"));
    EXPECT_EQ(host_.Config("JWKKeyId"), "first");

    // Switches the properties of the selected certificate to XML, with no new selection needed.
    host_.Config("KeyFormat=1");
    EXPECT_TRUE(host_.Bytes(PROPERTY(CERT_ENCODED)).starts_with("<X509Data>"));
    // The element of the private exponent, so the private half is there too.
    EXPECT_TRUE(Contains(host_.Text(PROPERTY(CERT_PRIVATE_KEY)), "<D>"));
    EXPECT_TRUE(host_.Text(PROPERTY(CERT_PUBLIC_KEY)).ends_with("</Exponent></RSAKeyValue>"));
}

}  // namespace
