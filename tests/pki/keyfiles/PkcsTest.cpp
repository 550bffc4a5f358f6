// Hand-made structures: old forms, and hostile ones.
#include "pki/Hex.h"
#include "pki/keyfiles/KeyFixtures.h"
#include "pki/keyfiles/KeyGeneration.h"
#include "pki/keyfiles/TraditionalKeys.h"
#include "pki/keyfiles/pkcs/Pkcs12Writer.h"

namespace {

std::string Sequence(std::string_view content) {
    return Element(0x30, content);
}
std::string Octets(std::string_view content) {
    return Element(0x04, content);
}
std::string Integer(std::string_view hex) {
    return Element(0x02, Unhex(hex));
}
// An identifier below 1.2.840.113549.1.
std::string Pkcs(std::string_view arcs) {
    return Element(0x06, Unhex("2a864886f70d01") + Unhex(arcs));
}
std::string Typed(std::string_view arcs, std::string_view value) {
    return Sequence(Pkcs(arcs) + Element(0xA0, value));
}

std::string Pbes2(std::string_view iterations, std::string_view keyLength = {}) {
    const std::string derivation =
        Octets("saltsalt") + Integer(iterations) + std::string(keyLength);
    const std::string tripleDes = Unhex("0608 2a864886f70d0307") + Octets("iviviviv");
    return Sequence(Pkcs("050d") +
                    Sequence(Sequence(Pkcs("050c") + Sequence(derivation)) + Sequence(tripleDes)));
}
std::string Pkcs12Pbe(std::string_view arcs, std::string_view iterations) {
    return Sequence(Pkcs(arcs) + Sequence(Octets("saltsalt") + Integer(iterations)));
}
std::string EncryptedKey(const std::string& algorithm) {
    return Sequence(algorithm + Octets(std::string(32, 'x')));
}
std::string Pfx(const std::string& content, const std::string& mac = {}) {
    return Sequence(Integer("03") + Typed("0701", Octets(Sequence(content))) + mac);
}
std::string PfxOfBag(std::string_view arcs, const std::string& value, const std::string& mac = {}) {
    return Pfx(Typed("0701", Octets(Sequence(Typed(arcs, value)))), mac);
}
std::string Mac(std::string_view iterations) {
    const std::string digest = Sequence(Unhex("0605 2b0e03021a")) + Octets(std::string(20, 'm'));
    return Sequence(Sequence(digest) + Octets("salt") + Integer(iterations));
}

TEST(PkcsTest, RefusesBadContainersAtOnce) {
    constexpr std::string_view kShrouded = "0c0a0102";
    std::string nested = Octets("");
    for (int i = 0; i < 2000; i++) {
        nested = Element(0x24, nested);
    }
    const struct {
        std::string pfx;
        int code;
        const char* text = "";
    } kCases[] = {
        {PfxOfBag(kShrouded, EncryptedKey(Pbes2("01"))), 500},
        {PfxOfBag(kShrouded, EncryptedKey(Pbes2("7fffffff"))), 271},
        {PfxOfBag(kShrouded, EncryptedKey(Pbes2("0100000001"))), 271},
        {PfxOfBag(kShrouded, EncryptedKey(Pbes2("01", Integer("10")))), 271},
        {PfxOfBag(kShrouded, EncryptedKey(Pbes2("01")), Mac("7fffffff")), 271},
        // Key and IV are two derivations, of 5,000,001 each.
        {PfxOfBag(kShrouded, EncryptedKey(Pkcs12Pbe("0c0103", "4c4b41"))), 271},
        {PfxOfBag(kShrouded, EncryptedKey(Pkcs12Pbe("0c0107", "01"))), 271},
        {PfxOfBag(kShrouded, EncryptedKey(Sequence(Pkcs("0c0103") + Sequence("")))), 446,
         "Failed to decode algorithm.salt."},
        {PfxOfBag(kShrouded, Sequence(Pbes2("01"))), 446, "Failed to parse PKCS8ShroudedKeyBag."},
        {PfxOfBag("0c0a0101", Sequence("")), 500, "Private key is not parsed."},
        {PfxOfBag("0c0a0103", Typed("091602", Octets(""))), 446, "Failed to parse CertBag."},
        {PfxOfBag("0c0a0105", Sequence("")), 446, "Failed to parse SafeBag."},
        {Pfx(Typed("0703", Sequence(""))), 446, "Failed to parse AuthenticatedSafe."},
        {Pfx(Typed("0706", Sequence(Octets("")))), 446, "Failed to parse CMSVersion."},
        {Pfx(Typed("0701", nested)), 446},
        {Pfx(""), 447},  // what keytool leaves when the last entry is deleted
        {Sequence(Integer("03")), 447},
        {"", 447},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(&c - kCases);
        Pkcs12Container container;
        KeyFilePassword password("secret");
        EXPECT_EQ(container.Load(c.pfx, password), c.code);
        EXPECT_STREQ(container.ErrorText().Data(), c.text);
    }
}

TEST(PkcsTest, AllBlocksOfAStoreShareOneLimitOfIterations) {
    // 9,999,000 after 2,048. If it were decrypted, the password would seem wrong.
    const std::string costly = Armoured(EncryptedKey(Pbes2("00989298")), "ENCRYPTED PRIVATE KEY");
    const Opened opened(Fixture("other-genrsa.pem") + costly, "secret");
    EXPECT_EQ(opened.code, 0);
    EXPECT_EQ(opened.contents.Entries().size(), 1u);

    // The rounds of OpenSSH keys count too.
    const std::string oneRound = Fixture("p256-openssh-cbc");
    StoreContents contents;
    ByteString message;
    EXPECT_EQ(contents.Load({oneRound + oneRound, "secret", false, 200}, message, nullptr), 0);
    EXPECT_EQ(contents.Entries().size(), 1u);

    KeyMaterial key;
    KeyFilePassword password("secret");
    EXPECT_EQ(ReadPkcs8(key, EncryptedKey(Pbes2("7fffffff")), false, &password), 1424);
}

TEST(PkcsTest, ComputesNothingWithHugeNumbers) {
    const std::string huge = Element(0x02, std::string(100'000, '\x55'));
    const std::string dsa = Unhex("0607 2a8648ce380401") + Sequence(huge + huge + Integer("02"));
    NamedKey key;
    EXPECT_EQ(ReadPrivateKeyInfo(Sequence(Integer("00") + Sequence(dsa) + Octets(huge)), key), 271);
}

TEST(PkcsTest, RefusesRsaKeysOfThreePrimes) {
    const std::string fields = BodyOf(Fixture("rsa-traditional.pem")).substr(4);
    RsaKeyParts parts;
    EXPECT_EQ(ReadRsaPrivateKey(Sequence(fields), parts), 0);
    EXPECT_EQ(ReadRsaPrivateKey(Sequence(fields + Sequence(Sequence(Integer("0b")))), parts), 271);
}

TEST(PkcsTest, ReadsBothFormsOfThePublicOctets) {
    const std::string fields = BodyOf(Fixture("ed25519.pem")).substr(5);
    const std::string octets = BodyOf(Fixture("ed25519-public.pem")).substr(12);
    const auto withField = [&](const std::string& content) {
        return Sequence(Integer("01") + fields + Element(0x81, content));
    };
    for (const std::string& content : {octets, '\0' + octets}) {
        NamedKey read;
        ASSERT_EQ(ReadPrivateKeyInfo(withField(content), read), 0);
        EXPECT_EQ(read.key.okp.PublicOctets.View(), octets);
        EXPECT_EQ(read.id, 1);
        EXPECT_EQ(read.name.View(), "1.3.101.112");
    }
    NamedKey read;
    EXPECT_EQ(ReadPrivateKeyInfo(withField("short"), read), 446);
}

TEST(PkcsTest, WritesWhatOpenSslWrites) {
    SecretString text;
    for (const std::string name : {"rsa", "dsa"}) {
        ASSERT_EQ(ExportTraditionalPrivateKey(*FixtureKey(name), "", text), 0);
        EXPECT_EQ(WithoutCr(text.View()), Fixture(name + "-traditional.pem"));
    }
    ASSERT_EQ(ExportTraditionalPublicKey(*FixtureKey("rsa"), text), 0);
    EXPECT_EQ(WithoutCr(text.View()), Fixture("rsa-pkcs1-public.pem"));
    for (const std::string name : {"rsa", "dsa", "p256", "ed25519", "x448"}) {
        KeyMaterial key;
        ASSERT_EQ(ReadPemKeyText(key, Fixture(name + ".pem")), 0);
        EXPECT_EQ(PemOf(key, true), Fixture(name + "-public.pem"));
    }

    // A scalar that has lost its zero byte, and no point.
    KeyMaterial key;
    key.kind = KeyMaterial::Kind::PrimeCurve;
    ASSERT_EQ(key.ec.D.Assign(SignificantBytes(FixtureKey("zerop256")->ec.D.View())), 0);
    EXPECT_EQ(PemOf(key), Fixture("zerop256.pem"));
}

TEST(PkcsTest, KeepsTheOrderOfSparseKeys) {
    SecretString der;
    DsaKeyParts dsa;
    ASSERT_EQ(ReadDsaPublicKey(Unhex("300d 020117 02010b 020104 02020080"), dsa), 0);
    EXPECT_EQ(dsa.Y.View(), "\x80");
    ASSERT_EQ(WriteDsaKey(dsa, false, der), 0);
    EXPECT_EQ(der.View(), Unhex("300d 020117 02010b 020104 02020080"));

    // Without D, the first prime would be read in its place.
    KeyMaterial key;
    ASSERT_EQ(key.CopyFrom(*FixtureKey("rsa")), 0);
    key.rsa.D.Wipe();
    ASSERT_EQ(ExportTraditionalPrivateKey(key, "", der), 0);
    EXPECT_EQ(SignificantBytes(Opened(der.View()).Key()->rsa.P.View()), key.rsa.P.View());
}

TEST(PkcsTest, RefusesKeysThatAFormCannotCarry) {
    SecretString out;
    EXPECT_EQ(ExportPkcs8PrivateKey(*FixtureKey("rsa-public"), "", out), 290);
    EXPECT_EQ(ExportTraditionalPrivateKey(*FixtureKey("dsa-public"), "secret", out), 290);
    const KeyPtr withoutPrimes = Opened(R"({"kty":"RSA","n":"sQ","e":"AQAB","d":"Bw"})").Key();
    EXPECT_EQ(ExportPkcs8PrivateKey(*withoutPrimes, "", out), 290);
    EXPECT_EQ(ExportTraditionalPrivateKey(*FixtureKey("p256"), "", out), 1424);
    EXPECT_EQ(ExportTraditionalPublicKey(*FixtureKey("ed448"), out), 1424);
    KeyMaterial key;
    EXPECT_NE(ReadPemKeyText(key, Fixture("rsa-traditional.pem")), 0);
}

TEST(PkcsTest, AListNeedsSignedDataWithACertificate) {
    ByteString empty;
    ASSERT_EQ(WritePkcs7Certificates({}, empty), 0);
    Pkcs7Collection list;
    EXPECT_EQ(list.Read(empty.View()), 447);
    EXPECT_EQ(list.Read(""), 447);
    EXPECT_EQ(list.Read(Typed("0703", Sequence(""))), 446);

    const std::string signedData = Integer("01") + Unhex("3100") + Sequence(Pkcs("0701")) +
                                   Element(0xA0, Fixture("leaf.der")) + Unhex("3100");
    const std::string streamed =
        Unhex("3080") + Pkcs("0702") + Unhex("a080 3080") + signedData + std::string(6, '\0');
    ByteString base64;
    ASSERT_EQ(base64.AppendBase64(streamed.data(), std::ssize(streamed)), 0);
    ASSERT_EQ(list.Read(base64.View()), 0);
    EXPECT_EQ(list.Certificates().at(0)->encoded.View(), Fixture("leaf.der"));
    EXPECT_EQ(list.Bytes(), base64.View());
}

TEST(PkcsTest, MakesKeysByName) {
    static constexpr struct {
        const char* name;
        int bits, code, kind, length;
    } kCases[] = {
        {"rsa", 512, 0, 1, 64},        {"DSA", 512, 0, 2, 64},    {"ecdsa_p384", 0, 0, 3, 48},
        {"ED448", 0, 0, 4, 57},        {"DSA", 1000, 1206, 0, 0}, {"RSA", 8192, 1206, 0, 0},
        {"ECDSA_P224", 0, 2001, 0, 0}, {"X25519", 0, 2001, 0, 0},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.name);
        KeyMaterial key;
        EXPECT_EQ(GenerateKeyByName(c.name, c.bits, key), c.code);
        EXPECT_EQ(static_cast<int>(key.kind), c.kind);
        EXPECT_EQ(key.GetKeyLength(), c.length);
        EXPECT_EQ(key.HasPrivateKey(), c.code == 0);
    }
}

TEST(PkcsTest, ANewKeyIsOfItsIssuersFamily) {
    const KeyPtr issuerKey = FixtureKey("p384");
    for (const std::string_view issuer : {"CN=CA", ""}) {
        ByteString pfx;
        const CertificateOrder order{
            .subject = "CN=New", .issuer = issuer, .issuerKey = issuerKey.get()};
        ASSERT_EQ(CreatePkcs12WithNewKey(order, "", 1024, "secret", pfx), 0);
        const KeyPtr key = Opened(pfx.View(), "secret").Key();
        EXPECT_TRUE(key->HasPrivateKey());
        EXPECT_EQ(key->GetKeyLength(), issuer.empty() ? 128 : 32);
    }
}

}  // namespace
