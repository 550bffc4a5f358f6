/*
 * Feeds fixture files, and texts built from them, to Opened, which keeps the result code, message,
 * trace and parsed contents of one attempt side by side. With true as its third argument the text
 * may be a path; without it the text is the content itself. The table tests find the expected PEM
 * through the part of the file's name before the first dash or dot, so a new fixture has to be
 * named after its key. Failures go through ExpectRefused, which also demands that no entry is left
 * behind.
 */
#include "pki/keyfiles/StoreContents.h"

#include <sys/stat.h>

#include "TempFolder.h"
#include "pki/Hex.h"
#include "pki/keyfiles/KeyFixtures.h"

namespace {

constexpr std::string_view kWrongPassword =
    "The certificate store could not be opened (Wrong password).";
constexpr std::string_view kNothingRead =
    "The certificate store could not be opened: its form is not known.";
// The one message that comes with code 280. ExpectRefused tells the two codes apart by this text
// alone.
constexpr std::string_view kWrongPutty =
    "Error decoding key: The specified password is not correct.";

// Several forms of one key share its name: "rsa-v2.ppk" and "rsa.pem" both give "rsa". Without a
// dash or dot the search returns npos and the whole name is kept.
std::string KeyNameOf(std::string_view file) {
    return std::string(file.substr(0, file.find_first_of("-.")));
}

// The subject of each certificate, with "+" where its private key is there.
std::string Subjects(const StoreEntry& entry) {
    std::string subjects;
    for (int i = 0; i < entry.CertificateCount(); i++) {
        subjects += entry.CertificateAt(i)->tbs.subject.View();
        // Each name ends in a space, the last one too, so expected texts look like "CN=Leaf+ CN=CA
        // ". KeyAt has a key object even for a certificate without a private key, so only
        // HasPrivateKey decides about the mark.
        subjects += entry.KeyAt(i)->HasPrivateKey() ? "+ " : " ";
    }
    return subjects;
}

// The string views are compared by their characters, so a message built at run time works as well
// as a constant. The empty entries matter as much as the code: a refused text must not leave half
// of its contents readable.
void ExpectRefused(const Opened& opened, std::string_view message) {
    EXPECT_EQ(opened.code, message == kWrongPutty ? 280 : 271);
    EXPECT_EQ(opened.message.View(), message);
    EXPECT_TRUE(opened.contents.Entries().empty());
}

TEST(StoreContentsTest, ReadsThePrivateKeysOfOtherPrograms) {
    static constexpr struct {
        // The type is compared as a number, so the table pins the values of the enumeration and
        // not just its names.
        const char* file;
        int type;
        const char* password = nullptr;  // null for a file that any password opens
    } kCases[] = {
        {"rsa.pem", 6},
        {"dsa.pem", 6},
        {"p384.pem", 6},
        {"ed25519.pem", 6},
        {"x448.pem", 6},
        {"rsa-traditional.pem", 6},
        {"dsa-traditional.pem", 6},
        {"p256-ecparam.pem", 6},
        {"p521-explicit.pem", 6},
        {"other-genrsa.pem", 6, "secret"},
        {"request-req.pem", 6, "secret"},
        {"rsa-cfb.pem", 6, "secret"},
        {"p384-des3.pem", 6, "secret"},
        {"ed448-aes128.pem", 6, "secret"},
        {"rsa-openssl.pfx", 2, "secret"},
        {"rsa-chain.pfx", 2, "secret"},
        {"rsa-legacy.pfx", 2, "secret"},
        {"rsa-rc4.pfx", 2, "secret"},
        {"rsa-plain.pfx", 2},
        {"rsa-empty.pfx", 2, ""},
        {"rsa-null.pfx", 2, ""},
        {"rsa-umlaut.pfx", 2, "pä"},
        {"rsa-umlaut-bytes.pfx", 2, "pä"},
        {"rsa-keytool.pfx", 2, "secret"},
        {"rsa-certtool.pfx", 2, "secret"},
        {"rsa-nss.pfx", 2, "secret"},
        {"rsa-openssh", 6},
        {"dsa-openssh", 6},
        {"p384-openssh", 6},
        {"p521-openssh", 6},
        {"rsa-openssh-locked", 6, "secret"},
        {"p256-openssh-cbc", 6, "secret"},
        {"rsa-keygen-pem", 6, "secret"},
        {"p256-keygen-pkcs8", 6, "secret"},
        {"rsa-v2.ppk", 14, "secret"},
        {"dsa-v2.ppk", 14, "secret"},
        {"p521-v2.ppk", 14, "secret"},
        {"p256-v3.ppk", 14},
        {"rsa-sshcom", 6, "secret"},
        {"dsa-sshcom", 6},
        {"rsa-node.jwk", 18},
        {"p521-node.jwk", 18},
        {"ed448-node.jwk", 18},
        {"x25519-node.jwk", 18},
        {"zerop256-short.jwk", 18},
        {"zeroed-short.jwk", 18},
        {"rsa-node.xml", 16},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.file);
        // A file that needs no password is opened with "any", which shows that a superfluous
        // password does no harm.
        const Opened opened(FixturePath(c.file), c.password == nullptr ? "any" : c.password, true);
        EXPECT_EQ(opened.code, 0) << opened.trace.Data();
        EXPECT_EQ(static_cast<int>(opened.contents.Type()), c.type);
        EXPECT_EQ(opened.contents.Entries().size(), 1u);
        // Whatever the form, the key is written out again as PEM and must equal the plain fixture
        // byte for byte. For "p521-v2.ppk" that is "p521.pem".
        EXPECT_EQ(PemOf(*opened.Key()), Fixture(KeyNameOf(c.file) + ".pem"));
        if (c.password != nullptr) {
            // The wrong password goes in with the content instead of the path, so both ways in are
            // used. Type 14 is that of the .ppk rows, which have their own message and with it
            // code 280.
            ExpectRefused(Opened(Fixture(c.file), "wrong"),
                          c.type == 14 ? kWrongPutty : kWrongPassword);
        }
    }
}

TEST(StoreContentsTest, ReadsEdwardsKeysOfSsh) {
    const KeyPtr expected = Opened(Fixture("sshed-ssh.pub")).Key();
    const std::string openSsh = Fixture("sshed-openssh");
    // The OpenSSH text is read a second time with CR LF line ends, which must make no difference.
    for (const std::string& text :
         {openSsh, ReplacedAll(openSsh, "\n", "\r\n"), Fixture("sshed-v2.ppk")}) {
        const KeyPtr key = Opened(text, "secret").Key();
        EXPECT_TRUE(key->HasPrivateKey() && key->okp.Check(true)) << text;
        // There is no PEM fixture to compare with here, so the public half is held against the
        // .pub file and the private half is checked on its own.
        EXPECT_TRUE(HaveSamePublicKey(*key, *expected));
    }
    // No password is given this time, and the comment kept in the key file arrives as an
    // attribute.
    EXPECT_EQ(Opened(openSsh).Key()->GetAttribute("Comment"), "a comment");
}

TEST(StoreContentsTest, ReadsPublicKeys) {
    static constexpr struct {
        const char* file;
        // The same bytes have one type when read from a path and another when passed directly:
        // "rsa-ssh.pub" is 13 as a file and 10 as a blob.
        int fileType, blobType;
    } kCases[] = {
        {"rsa-public.pem", 6, 7},       {"dsa-public.pem", 6, 7},    {"p521-public.pem", 6, 7},
        {"ed448-public.pem", 6, 7},     {"x25519-public.pem", 6, 7}, {"rsa-ssh2.pub", 6, 7},
        {"rsa-pkcs1-public.pem", 6, 7}, {"rsa-ssh.pub", 13, 10},     {"dsa-ssh.pub", 13, 10},
        {"p384-ssh.pub", 13, 10},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.file);
        const Opened opened(Fixture(c.file));
        EXPECT_EQ(static_cast<int>(opened.contents.Type()), c.blobType);
        EXPECT_EQ(PemOf(*opened.Key()), Fixture(KeyNameOf(c.file) + "-public.pem"));
        EXPECT_EQ(static_cast<int>(Opened(FixturePath(c.file), "", true).contents.Type()),
                  c.fileType);
    }
}

// A key is joined to a certificate by matching the two, not by their places in the text. With
// p384.pem, ca.crt and leaf.crt before rsa.pem, the first key still goes to the CA and the last to
// the leaf.
TEST(StoreContentsTest, GivesEachKeyToItsOwnCertificate) {
    const std::string ca = Fixture("ca.crt"), leaf = Fixture("leaf.crt");
    const std::string pfx = Fixture("rsa-chain.pfx"), armouredPfx = Armoured(pfx, "PKCS12");
    ByteString base64;
    ASSERT_EQ(base64.AppendBase64(pfx.data(), std::ssize(pfx), true), 0);
    // In the fourth row the CA stands both inside the PFX and after it, and both copies get the
    // key. The row with other.pem holds a key that fits nothing: it marks no certificate and makes
    // no entry of its own. The last row has an incomplete element after the certificate, where
    // OpenSSL's trusted form keeps its extra data, and the certificate is read all the same.
    const struct {
        std::string text;
        int type;
        const char* subjects;
    } kCases[] = {
        {Fixture("rsa-keytool.pfx"), 3, "CN=CA CN=Leaf+ "},
        {base64.Data(), 3, "CN=Leaf+ CN=CA "},
        {armouredPfx, 3, "CN=Leaf+ CN=CA "},
        {armouredPfx + ca + Fixture("p384.pem"), 7, "CN=Leaf+ CN=CA+ CN=CA+ "},
        {Fixture("leaf.der"), 7, "CN=Leaf "},
        {Fixture("list.p7b"), 12, "CN=Leaf CN=CA "},
        {Fixture("list.pem"), 12, "CN=Leaf CN=CA "},
        {ca + Fixture("rsa-cfb.pem") + leaf, 7, "CN=CA CN=Leaf+ "},
        {Fixture("p384.pem") + leaf + ca + Fixture("rsa.pem"), 7, "CN=Leaf+ CN=CA+ "},
        {leaf + Fixture("other.pem"), 7, "CN=Leaf "},
        {Armoured(Fixture("leaf.der"), "X509 CERTIFICATE"), 7, "CN=Leaf "},
        {Armoured(Fixture("leaf.der") + "\x30\x02\x0C", "TRUSTED CERTIFICATE"), 7, "CN=Leaf "},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.subjects);
        const Opened opened(c.text, "secret");
        // This has to stop the test, because the checks below index the first entry.
        ASSERT_EQ(opened.contents.Entries().size(), 1u);
        EXPECT_EQ(static_cast<int>(opened.contents.Type()), c.type);
        EXPECT_EQ(Subjects(opened.contents.Entries()[0]), c.subjects);
    }
    // PKCS#12 keeps friendly names as BMPString, so the umlaut shows that the name is converted.
    EXPECT_EQ(Opened(pfx, "secret").contents.Entries().at(0).FriendlyNameAt(0), "Müller");
    // Two PEM certificates with no key among them stay two entries, while the rows above that mix
    // both with a key gave one.
    EXPECT_EQ(Opened(leaf + ca).contents.Entries().size(), 2u);
    // A wrong password refuses the whole text although the leaf before the PFX could be read. With
    // no password the same text leaves no message.
    ExpectRefused(Opened(leaf + armouredPfx, "wrong"), kWrongPassword);
    EXPECT_TRUE(Opened(leaf + armouredPfx).message.IsEmpty());
}

TEST(StoreContentsTest, LoadsCertificatesBesideALockedKeyOnlyWithoutAPassword) {
    const Opened opened(Fixture("request-req.pem"));
    // No password was given, so the locked key is skipped and the certificate decides the result.
    ASSERT_EQ(opened.code, 0);
    EXPECT_EQ(opened.contents.Entries().at(0).GetKind(), StoreEntry::Kind::Certificate);
    // The trace keeps the order of the blocks, and the failed key stands in it although the call
    // succeeded.
    EXPECT_EQ(opened.trace.View(),
              "Parsed PEM input data successfully.\r\n"
              "PEM tag: ENCRYPTED PRIVATE KEY\r\n"
              "Failed to parse PEM(PRIVATE KEY) as KeyStore.\r\n"
              "PEM tag: CERTIFICATE\r\n"
              "Successfully parsed PEM(CERTIFICATE) as X509 certificate.\r\n");
    // With nothing but a locked key in the text there is no certificate to fall back on, so it is
    // refused.
    ExpectRefused(Opened(Fixture("other-genrsa.pem")), kWrongPassword);
}

TEST(StoreContentsTest, TellsWhichKeyIsMissingBesideItsCertificate) {
    // The key is under a cipher that cannot be read here. The certificate is still loaded with
    // code 0, and UnreadKey tells the caller why it has no key. The same key file alone is refused
    // in the next test.
    const Opened opened(Fixture("leaf.crt") + Fixture("rsa-aes256.pem"), "secret");
    ASSERT_EQ(opened.code, 0);
    EXPECT_EQ(Subjects(opened.contents.Entries().at(0)), "CN=Leaf ");
    EXPECT_EQ(opened.contents.UnreadKey(), "RSA PRIVATE KEY under AES-256-CBC");
}

TEST(StoreContentsTest, RefusesWhatHoldsNothingReadable) {
    const std::string start = "The certificate store could not be opened: ";
    const std::string unread = start + "its key could not be read (";
    // The right password must not be blamed for a cipher that we lack.
    const std::pair<std::string, std::string> kCases[] = {
        {Fixture("rsa-aes256.pem"), unread + "RSA PRIVATE KEY under AES-256-CBC)."},
        {Fixture("p256-openssh-aes128"), unread + "OPENSSH PRIVATE KEY)."},
        {Armoured("junk", "PRIVATE KEY"), unread + "PRIVATE KEY)."},
        {BodyOf(Fixture("rsa.pem")), start + "it is a private key as bare DER, not as PEM."},
        {Fixture("p256-v3-locked.ppk"), std::string(kNothingRead)},
        {"", std::string(kNothingRead)},
        {Armoured("junk", "CERTIFICATE"), std::string(kNothingRead)},
        {"ssh-xyz AAAAB3NzaC14eXo=", std::string(kNothingRead)},
    };
    for (const auto& [text, message] : kCases) {
        ExpectRefused(Opened(text, "secret"), message);
    }
    // A missing path is quoted in the message together with the system's reason. The second text
    // has a slash in it as well, but must not be repeated.
    ExpectRefused(Opened("/no/such/file", "", true),
                  "The certificate store could not be opened (0x2). "
                  "(/no/such/file: No such file or directory)");
    // It may be a key in a form that isn't known.
    ExpectRefused(Opened("MC4CAQAwBQYDK2Vw/wQiBCC5", "", true),
                  "The certificate store could not be opened (0x2).");
    // A tag that is not known is no failure in itself; only the trace mentions it.
    EXPECT_EQ(Opened(Armoured("junk", "X509 CRL")).trace.View(),
              "Parsed PEM input data successfully.\r\n"
              "PEM tag: X509 CRL\r\nUnknown PEM tag (X509 CRL) was ignored.\r\n");
}

TEST(StoreContentsTest, OpensAFileOnlyWhereTheInputMayNameOne) {
    const std::string path = FixturePath("rsa-ssh.pub");
    const Opened opened(path, "unused", true);
    // This fixes the order in which the parsers are tried: the binary forms first, then the ASCII
    // ones, with the SSH public key after XML, PPK and JWK.
    EXPECT_EQ(opened.trace.View(),
              "Input data is a file: " + path +
                  "\r\n"
                  "Failed to parse binary ASN.1 input data as PFX certificate.\r\n"
                  "Failed to parse binary ASN.1 input data as X509 certificate.\r\n"
                  "Failed to parse binary ASN.1 input data as P7B certificate.\r\n"
                  "Failed to parse ASCII input data as XML.\r\n"
                  "Failed to parse ASCII input data as PPK.\r\n"
                  "Failed to parse ASCII input data as JWK.\r\n"
                  "Successfully parsed ASCII input data as Openssh public key.\r\n");
    StoreContents copy;
    // After a load from a path the content is the bytes of the file, not the path, and a password
    // that was not needed is kept. The copy must have all three.
    ASSERT_EQ(copy.CopyFrom(opened.contents), 0);
    EXPECT_EQ(copy.FilePath().View(), path);
    EXPECT_EQ(copy.Content().View(), Fixture("rsa-ssh.pub"));
    EXPECT_EQ(copy.Password().View(), "unused");

    ExpectRefused(Opened(path), kNothingRead);
    // The added NUL must not cut the name short, or the file before it would be opened. The
    // message is that for unknown content, so no file was looked for.
    ExpectRefused(Opened(path + std::string(1, '\0'), "", true), kNothingRead);
    // Leading slashes lengthen the path without changing what it names. A path of 60 characters
    // gets 963 slashes here and makes 1023, the longest that opens; one more is refused.
    EXPECT_EQ(Opened(std::string(1023 - path.size(), '/') + path, "", true).code, 0);
    EXPECT_EQ(Opened(std::string(1024 - path.size(), '/') + path, "", true).code, 271);

    // A socket stands for what this user may not read.
    const TempFolder folder;
    // Permission bits would not do, since root reads past them, while opening a socket by its name
    // fails for root too.
    ASSERT_EQ(mknod(folder.At("key").c_str(), S_IFSOCK | 0600, 0), 0);
    ExpectRefused(Opened(folder.At("key"), "", true),
                  "The certificate store could not be opened (0x5). (" + folder.At("key") +
                      ": Input/output error)");
}

TEST(StoreContentsTest, SeeksNoTextInsideDer) {
    // The line break puts the armour at the start of a line, where a search for PEM would find it.
    for (const std::string& hidden : {"\n" + Fixture("ca.crt"), Fixture("rsa-node.xml")}) {
        // The text is wrapped in an OCTET STRING inside a SEQUENCE. The outside is sound DER, so
        // what it carries is data and must not be taken for a store.
        ExpectRefused(Opened(Element(0x30, Element(0x04, hidden))), kNothingRead);
    }
}

TEST(StoreContentsTest, NoticesADamagedPfx) {
    // The last byte of the key's attributes, which only the MAC covers.
    std::string pfx = Fixture("rsa-legacy.pfx");
    // The pattern is sought from the end, and the byte before it has its lowest bit flipped. If a
    // new fixture lacks the pattern, at() throws instead of changing some other byte.
    pfx.at(pfx.rfind(Unhex("3031 3021")) - 1) ^= 1;
    // The MAC key comes from the password, so a damaged file and a wrong password look alike and
    // share a message.
    ExpectRefused(Opened(pfx, "secret"), kWrongPassword);
}

TEST(StoreContentsTest, RefusesEveryTruncation) {
    for (const char* file : {"rsa-plain.pfx", "list.p7b", "rsa-node.jwk", "rsa-node.xml"}) {
        const std::string whole = Fixture(file);
        // The loop ends one byte short of the whole, so even the last byte must be needed. A
        // fixture that ends in an optional line break would fail here.
        for (std::size_t length = 0; length < whole.size(); length++) {
            ASSERT_EQ(Opened(whole.substr(0, length)).code, 271) << file << " " << length;
        }
    }
    // Cutting the armoured text would mostly test the armour. Here the decoded body is cut and
    // armoured again under its own tag, so the shortened bytes reach the parser of the key.
    for (const char* file : {"p256-openssh", "dsa-sshcom", "p384.pem", "dsa-traditional.pem"}) {
        std::deque<PemBlock> blocks;
        ByteString error;
        const std::string text = Fixture(file);
        ASSERT_EQ(ParsePemBlocks(text, blocks, error), 0);
        // This is a view into blocks, which has to outlive the loop below.
        const std::string_view body = blocks[0].body.View();
        for (std::size_t length = 1; length < body.size(); length++) {
            ASSERT_EQ(Opened(Armoured(body.substr(0, length), blocks[0].tag)).code, 271) << file;
        }
    }
}

}  // namespace
