// The SSH formats, key blobs, JSON Web Keys and XML, where they are a little off the usual.
#include <set>

#include "pki/Hex.h"
#include "pki/keyfiles/Jwk.h"
#include "pki/keyfiles/KeyFixtures.h"
#include "pki/keyfiles/PrivateKeyBlob.h"
#include "pki/keyfiles/XmlKeys.h"
#include "pki/keyfiles/ssh/OpenSshKey.h"
#include "pki/keyfiles/ssh/PuttyKey.h"
#include "pki/keyfiles/ssh/SshPublicKey.h"

namespace {

std::string Field(std::string_view bytes) {
    return Element(0, bytes).substr(2);
}

TEST(SshKeysTest, ABlobIsAWholeKeyOfAKnownType) {
    for (const std::string& blob : {
             Fixture("rsa-ssh.pub"),
             Field("sk-ssh-ed25519@openssh.com") + Field(std::string(32, 'k')),
             Field("ssh-ed25519") + Field(std::string(31, 'k')),
             Field("ssh-rsa") + Field("\3"),
             Field("ssh-rsa") + Field("\3") + Field(""),
             Field("ecdsa-sha2-nistp256") + Field("nistp256") + Field("\4" + std::string(64, 'p')),
             Field("ecdsa-sha2-nistp224") + Field("nistp224") + Field("\4"),
         }) {
        KeyMaterial key;
        EXPECT_EQ(ReadSshKeyBlob(blob, key), 280) << blob;
        EXPECT_EQ(key.kind, KeyMaterial::Kind::None);
    }
}

TEST(SshKeysTest, WritesShortestNumbersAndCommentsOfOneLine) {
    KeyMaterial key;
    ASSERT_EQ(ReadSshKeyBlob(Field("ssh-rsa") + Field(Unhex("0003")) + Field(Unhex("0000b1")), key),
              0);
    ByteString out;
    ASSERT_EQ(WriteSshKeyBlob(key, out), 0);
    EXPECT_EQ(out.View(), Field("ssh-rsa") + Field("\3") + Field(Unhex("00b1")));

    const std::string blob = "AAAAB3NzaC1yc2EAAAABAwAAAAIAsQ==";
    ASSERT_EQ(WriteSshPublicKey(key, SshPublicKeyForm::OpenSshLine, 0, "a\nb", out), 0);
    EXPECT_EQ(out.View(), "ssh-rsa " + blob + " a b");
    const std::pair<std::optional<std::string_view>, const char*> kHeaders[] = {
        {std::nullopt, ""}, {"", "\r\n"}, {"me", "Comment: me\r\n\r\n"}};
    for (const auto& [comment, header] : kHeaders) {
        ASSERT_EQ(WriteSshPublicKey(key, SshPublicKeyForm::Ssh2File, 72, comment, out), 0);
        EXPECT_EQ(out.View(), "---- BEGIN SSH2 PUBLIC KEY ----\r\n" + (header + blob) +
                                  "\r\n---- END SSH2 PUBLIC KEY ----\r\n");
    }
}

TEST(SshKeysTest, RefusesKeysThatSshCannotCarry) {
    SecretString out;
    EXPECT_EQ(WriteSshKeyBlob(*FixtureKey("x25519"), out), 1424);
    EXPECT_EQ(WriteSshKeyBlob(KeyMaterial(), out), 280);
    EXPECT_EQ(WritePuttyKey(*FixtureKey("x448"), "", out), 1424);
    EXPECT_EQ(ExportOpenSshPrivateKey(*FixtureKey("p256-public"), "", "", out), 290);
    EXPECT_EQ(SshFingerprint(*FixtureKey("rsa"), out, "md5"), 0);
    EXPECT_TRUE(out.IsEmpty());
}

TEST(SshKeysTest, ComparesCheckValuesAndTypes) {
    const std::string body = BodyOf(Fixture("sshed-openssh"));
    const std::size_t privateType = body.rfind("ssh-ed25519");
    for (const std::size_t position : {privateType - 5, privateType}) {
        std::string damaged = body;
        damaged[position] ^= 1;
        KeyMaterial key;
        KeyFilePassword password("");
        EXPECT_EQ(ReadOpenSshPrivateKey(key, damaged, password), 280);
    }
}

TEST(SshKeysTest, ThePuttyMacCoversTheCommentAsWritten) {
    const std::string file = Fixture("dsa-v2.ppk");
    EXPECT_EQ(Opened(ReplacedAll(file, "\n", "\r\n"), "secret").code, 0);
    const Opened trimmed(ReplacedAll(file, "padded \n", "padded\n"), "secret");
    EXPECT_EQ(trimmed.code, 280);
    EXPECT_EQ(trimmed.message.View(), "Error decoding key: The specified password is not correct.");
}

TEST(SshKeysTest, FillsUpAShortEdwardsKeyOfPutty) {
    const auto base64 = [](const std::string& bytes) {
        ByteString text;
        EXPECT_EQ(text.AppendBase64(bytes.data(), std::ssize(bytes)), 0);
        return std::string(text.Data());
    };
    const std::string octets(31, 'k');
    const Opened opened("PuTTY-User-Key-File-2: ssh-ed25519\nEncryption: none\nPublic-Lines: 1\n" +
                        base64(Field("ssh-ed25519") + Field(std::string(32, 'p'))) +
                        "\nPrivate-Lines: 1\n" + base64(Field(octets)) + "\nPrivate-MAC: 00");
    EXPECT_EQ(opened.Key()->okp.PrivateOctets.View(), octets + '\0');
}

TEST(SshKeysTest, ReadsTheCurveKeysOfSsh2Files) {
    const KeyPtr expected = FixtureKey("zerop256");
    const auto file = [&](std::string_view curve) {
        const std::string data = std::string(8, '\0') + Field(curve) + Unhex("000000f8") +
                                 std::string(expected->ec.D.View().substr(1));
        return Armoured(Unhex("3f6ff9eb 00000001") + Field("ec-modp") + Field("none") + Field(data),
                        "SSH2 ENCRYPTED PRIVATE KEY");
    };
    EXPECT_EQ(PemOf(*Opened(file("NISTP256")).Key()), Fixture("zerop256.pem"));
    EXPECT_EQ(Opened(file("nistp192")).code, 271);
}

TEST(PrivateKeyBlobTest, LaysOutADsaKey) {
    KeyMaterial key;
    key.kind = KeyMaterial::Kind::Dsa;
    ASSERT_EQ(key.dsa.P.Assign(Unhex("00 8102030405060708")), 0);
    ASSERT_EQ(key.dsa.Q.Assign(Unhex("00 9192")), 0);
    ASSERT_EQ(key.dsa.G.Assign(Unhex("1112")), 0);
    ASSERT_EQ(key.dsa.X.Assign(Unhex("21")), 0);
    SecretString blob;
    ASSERT_EQ(WritePrivateKeyBlob(key, blob), 0);
    EXPECT_EQ(blob.View(), Unhex("0703000000220000 44535334 40000000 10000000 00000000 08000000"
                                 "ffffffff 0000000000000000000000000000000000000000"
                                 "0807060504030281 9291 1211000000000000 0000000000000000 21"));
    ASSERT_EQ(key.dsa.Y.Assign("nine long"), 0);
    EXPECT_EQ(WritePrivateKeyBlob(key, blob), 1424);
}

TEST(JwkTest, WritesTheMembersThatNodeWrites) {
    for (const std::string name : {"rsa", "p521", "ed448", "x25519", "zerop256", "zeroed"}) {
        const auto members = [](std::string_view json) {
            PackedStringList list;
            EXPECT_EQ(SplitAtByte(json.substr(1, json.size() - 2), ',', list), 0);
            return std::multiset<std::string>(list.begin(), list.end());
        };
        SecretString json;
        ASSERT_EQ(WriteJwk(*FixtureKey(name), true, json), 0);
        EXPECT_EQ(members(json.View()), members(Fixture(name + "-node.jwk"))) << name;
    }
}

TEST(JwkTest, KeepsOtherMembersAndNoSecretsAsAttributes) {
    const std::string others = R"("kid":"a\"b\\ü","size":1.50,"ext":true,"none":null,)"
                               R"("ops":["sign", {"a":1}]})";
    KeyMaterial key;
    ASSERT_EQ(ReadJwk(key, R"( {"e":"AQAB","n":"ALE","d":"Bw","kty":"RSA",)" + others), 0);
    ByteString names;
    ASSERT_EQ(key.AttributeNames().Join(" ", names), 0);
    EXPECT_EQ(names.View(), "JWK_2_kty JWK_2_kid JWK_3_size JWK_4_ext JWK_5_none JWK_1_ops");
    EXPECT_EQ(key.GetAttribute("JWK_2_kid"), "a\"b\\ü");

    ASSERT_EQ(key.SetAttribute("JWK_2_d", "leak"), 0);
    SecretString json;
    ASSERT_EQ(WriteJwk(key, false, json), 0);
    EXPECT_EQ(json.View(), R"({"kty":"RSA","n":"sQ","e":"AQAB",)" + others);
    EXPECT_EQ(WriteJwk(*FixtureKey("dsa"), false, json), 1424);
}

TEST(JwkTest, RefusesWhatIsNoWholeKey) {
    for (const char* text : {
             R"({"n":"sQ","e":"AQAB"})",
             R"({"kty":"oct","k":"sQ"})",
             R"({"kty":"","n":"sQ","e":"AQAB"})",
             R"({"kty":"RSA","n":"sQ"})",
             R"({"kty":"RSA","n":"sQ","e":"AQAB","oth":[{"r":"Bw"}]})",
             R"({"kty":"EC","crv":"P-224","x":"sQ","y":"sQ"})",
             R"({"kty":"EC","crv":"Ed25519","x":"sQ","y":"sQ"})",
             R"({"kty":"EC","crv":"P-256","x":"sQ"})",
             R"({"kty":"EC","crv":"P-256","x":"sQ","y":"sQ"})",
             R"({"kty":"OKP","crv":"X25519","x":"sQ","d":"sQ"})",
             R"({"kty":"OKP","x":"sQ"})",
             R"({"kty":"OKP","crv":"X448"})",
             R"({"kty":"OKP","crv":"X25519","x":"sQsQsQsQsQsQsQsQsQsQsQsQsQsQsQsQsQsQsQsQsQsQ"})",
         }) {
        KeyMaterial key;
        EXPECT_EQ(ReadJwk(key, text), 271) << text;
    }
}

// Passed over, one character would make another key.
TEST(KeyTextTest, TakesEitherAlphabetAndNothingElse) {
    const std::string jwk = Fixture("rsa-node.jwk"), xml = Fixture("rsa-node.xml");
    const std::string standard = ReplacedAll(ReplacedAll(jwk, "-", "+"), "_", "/");
    ASSERT_NE(standard, jwk);
    EXPECT_EQ(PemOf(*Opened(standard).Key()), PemOf(*Opened(jwk).Key()));
    for (const char* foreign : {"*", "=", "\xC3"}) {
        std::string damagedJwk = jwk, damagedXml = xml;
        damagedJwk.replace(jwk.find("\"n\":\"") + 9, 1, foreign);
        damagedXml.replace(xml.find("<Modulus>") + 12, 1, foreign);
        EXPECT_EQ(Opened(damagedJwk).code, 271) << foreign;
        EXPECT_EQ(Opened(damagedXml).code, 271) << foreign;
    }
}

TEST(PemKeyTest, APublicKeyIsAPointOfItsCurve) {
    std::string der = BodyOf(Fixture("p256-public.pem"));
    EXPECT_EQ(Opened(Armoured(der, "PUBLIC KEY")).code, 0);
    der.back() ^= 1;
    EXPECT_EQ(Opened(Armoured(der, "PUBLIC KEY")).code, 271);
}

TEST(XmlKeysTest, WritesNumbersAtTheWidthOfTheKey) {
    SecretString xml;
    ASSERT_EQ(WriteRsaKeyValue(Opened(Fixture("rsa-openssh")).Key()->rsa, true, xml), 0);
    const std::string whole = Fixture("rsa-node.xml");
    EXPECT_EQ(xml.View(), whole);
    const std::string publicStart = whole.substr(0, whole.find("<P>"));
    ASSERT_EQ(WriteRsaKeyValueFull(FixtureKey("rsa")->rsa, false, xml), 0);
    EXPECT_EQ(xml.View(), publicStart + "</RSAKeyValue>");

    ASSERT_EQ(WriteDsaKeyValue(FixtureKey("dsa")->dsa, false, xml), 0);
    EXPECT_TRUE(xml.EndsWith("</Y></DSAKeyValue>"));
    ASSERT_EQ(WriteDsaKeyValueFull(FixtureKey("dsa")->dsa, true, xml), 0);
    EXPECT_TRUE(xml.Contains("</Y><J></J><X>"));
    EXPECT_EQ(PemOf(*Opened(xml.View()).Key()), Fixture("dsa.pem"));
}

TEST(XmlKeysTest, FindsCertificatesAndKeysAtAnyDepth) {
    ByteString data;
    ASSERT_EQ(
        WriteX509Data(*Opened(Fixture("leaf.crt")).contents.Entries().at(0).CertificateAt(0), data),
        0);
    const Opened opened("<a xmlns:s='urn:s'><b><c/>" + Fixture("rsa-node.xml") + "</b>" +
                        Repeat("<d>", 100) + ReplacedAll(data.View(), "X509", "s:X509") +
                        Repeat("</d>", 100) + "</a>");
    ASSERT_EQ(opened.contents.Entries().size(), 2u) << opened.trace.Data();
    EXPECT_EQ(opened.contents.Entries()[0].CertificateAt(0)->encoded.View(), Fixture("leaf.der"));
    EXPECT_EQ(opened.contents.Entries()[1].GetKind(), StoreEntry::Kind::Key);
    const std::string chain = ReplacedAll(data.View(), "</X509Data>", data.View().substr(10));
    EXPECT_EQ(Opened(chain).contents.Entries().size(), 2u);

    const std::pair<const char*, int> kRefused[] = {
        {"<a><!-- RSAKeyValue --></a>", 280},
        {"<RSAKeyValue><Modulus>sQ==</Modulus></RSAKeyValue>", 208},
        {"<RSAKeyValue><Modulus/><Exponent>AQAB</Exponent></RSAKeyValue>", 280},
        {"<X509Data/>", 208},
    };
    for (const auto& [text, code] : kRefused) {
        std::vector<CertificatePtr> certificates;
        std::vector<KeyPtr> keys;
        EXPECT_EQ(ReadXmlKeys(text, certificates, keys), code) << text;
    }
}

}  // namespace
