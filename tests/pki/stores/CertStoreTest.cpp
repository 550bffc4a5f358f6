/*
 * Loads stores from paths and from bytes and checks which certificate and key are selected, then
 * does the same through CertificateSpec, which also builds chains. Load recognises the contents
 * first, compares them with the type asked for and selects by subject last. A failed load
 * therefore still reports the recognised type, with 271 for a type that doesn't fit and 272 for a
 * subject that isn't found. Tests that touch the user's stores hold an OwnStores, which sends them
 * to a temporary folder.
 */
#include "pki/stores/CertStore.h"

#include "pki/keyfiles/KeyFixtures.h"
#include "pki/stores/CertificateSpec.h"
#include "pki/stores/OwnStores.h"

namespace {

using enum StoreType;

TEST(CertStoreTest, OpensEachTypeAndSelectsBySubject) {
    constexpr bool kFile = true, kBlob = false;
    static constexpr struct {
        const char* fixture;
        bool isFile;
        // The type asked for need not be the one recognised: "leaf.der" opens as PublicKeyBlob and
        // "rsa-ssh.pub" as PemFile. JWK is not taken for XML, though, and a file type is refused
        // for a blob.
        StoreType type;
        // A part of the subject is enough, so "ea" finds CN=Leaf. The lone certificate of
        // "leaf.crt" is selected even under "CN=Other", while the PFX answers the same subject
        // with 272. Keys without a certificate open whatever the subject says.
        const char* subject;
        int code;
        StoreType recognised;
        const char* selected;  // after a failure nothing
        bool hasKey;
    } kCases[] = {
        {"rsa-chain.pfx", kFile, PfxFile, "*", 0, PfxFile, "CN=Leaf", true},
        {"rsa-chain.pfx", kBlob, PfxBlob, "cn = ca", 0, PfxBlob, "CN=CA", false},
        {"rsa-chain.pfx", kBlob, Auto, "ea", 0, PfxBlob, "CN=Leaf", true},
        {"rsa-chain.pfx", kBlob, PfxFile, "*", 271, PfxBlob, nullptr, false},
        {"rsa-chain.pfx", kFile, JksFile, "*", 271, PfxFile, nullptr, false},
        {"rsa-chain.pfx", kFile, PfxFile, "CN=Other", 272, PfxFile, nullptr, false},
        {"rsa-nss.pfx", kFile, PfxFile, "*", 0, PfxFile, "CN=Leaf", true},  // the CA comes first
        {"rsa-nss.pfx", kFile, PfxFile, "", 0, PfxFile, "CN=Leaf", true},
        {"leaf.crt", kFile, PemFile, "CN=Other", 0, PemFile, "CN=Leaf", false},
        {"leaf.der", kBlob, PublicKeyBlob, "*", 0, PemBlob, "CN=Leaf", false},
        {"leaf.der", kBlob, StoreType{42}, "*", 271, PemBlob, nullptr, false},
        {"p384-des3.pem", kFile, PublicKeyFile, "*", 0, PemFile, nullptr, true},
        {"rsa-ssh.pub", kFile, PemFile, "*", 0, SshPublicKeyFile, nullptr, false},
        {"rsa-ssh.pub", kBlob, SshPublicKeyFile, "*", 271, SshPublicKeyBlob, nullptr, false},
        {"list.p7b", kFile, P7bFile, "CN=CA", 0, P7bFile, "CN=CA", false},
        {"list.pem", kBlob, P7bBlob, "*", 0, P7bBlob, "CN=Leaf", false},
        {"p256-v3.ppk", kFile, PpkFile, "x", 0, PpkFile, nullptr, true},
        {"rsa-node.xml", kBlob, XmlBlob, "*", 0, XmlBlob, nullptr, true},
        {"rsa-node.jwk", kFile, JwkFile, "*", 0, JwkFile, nullptr, true},
        {"rsa-node.jwk", kFile, XmlFile, "*", 271, JwkFile, nullptr, false},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.fixture << " " << int(c.type) << " " << c.subject);
        CertStore store;
        EXPECT_EQ(store.Load(c.isFile ? FixturePath(c.fixture) : Fixture(c.fixture), "secret",
                             c.subject, c.type),
                  c.code);
        EXPECT_EQ(store.GetStoreType(), c.recognised);
        // EXPECT_STREQ accepts two null pointers as equal, which is how rows without a certificate
        // pass.
        EXPECT_STREQ(store.GetSelected() ? store.GetSelected()->tbs.subject.Data() : nullptr,
                     c.selected);
        EXPECT_EQ(store.HasPrivateKey(), c.hasKey);
        // The platform certificate depends on a selected certificate, not on a private key: a lone
        // key has none.
        EXPECT_EQ(store.GetPlatformCertificate() != nullptr, c.selected != nullptr);
    }
}

TEST(CertStoreTest, AnExactSubjectBeatsAnEarlierPart) {
    const std::string_view subjects[] = {"", "CN=Test Server, O=A", "CN=Test", "O=B, CN=Test 2"};
    // Index 1 contains this text too, but index 2 equals it apart from case and wins. "Test"
    // equals none of them, so the first that contains it is taken. The third search shows that the
    // order of the parts of a name does not count.
    EXPECT_EQ(MatchSubject(subjects, "cn=test"), 2);
    EXPECT_EQ(MatchSubject(subjects, "Test"), 1);
    EXPECT_EQ(MatchSubject(subjects, "CN=Test 2,O=B"), 3);
    EXPECT_EQ(MatchSubject(subjects, "*"), 1);
    EXPECT_EQ(MatchSubject(subjects, "nobody"), -1);
}

TEST(CertStoreTest, SelectsAmongSeveralEntries) {
    CertStore store;
    // Two entries, of which only the first has a private key; it is also the one that "*" selects.
    const std::string keys = Fixture("p256.pem") + Fixture("rsa-public.pem");
    ASSERT_EQ(store.Load(keys, "", "*", PemBlob), 0);
    EXPECT_EQ(WithoutCr(store.GetPrivateKeyPkcs8()), Fixture("p256.pem"));
    EXPECT_EQ(WithoutCr(store.GetPublicKeyText()), Fixture("p256-public.pem"));
    // With several keys and no certificate, a subject that is asked for cannot be met, unlike with
    // a single key.
    EXPECT_EQ(store.Load(keys, "", "CN=Leaf", PemBlob), 272);

    ASSERT_EQ(store.Open(Fixture("ca.crt") + Fixture("leaf.crt")), 0);
    // The result is the index of the entry, and the selection moves with it. The certificate was
    // loaded as PEM and is found by its DER bytes.
    EXPECT_EQ(store.SelectByEncoded(Fixture("leaf.der")), 1);
    EXPECT_STREQ(store.GetSubject(), "CN=Leaf");
    EXPECT_EQ(WithoutCr(store.GetCertificatePem()), Fixture("leaf.crt"));
    EXPECT_EQ(store.SelectByEncoded(Fixture("request.pem")), -1);
}

TEST(CertStoreTest, EncodedBytesNeverNameAFile) {
    const OwnStores stores;
    const std::string path = FixturePath("leaf.crt");
    CertificateSpec spec;
    CertStore store;
    // Each way in that takes encoded bytes gets the path of a readable file, and none may open it.
    EXPECT_EQ(spec.Load("", User, "", "", path), 271);
    EXPECT_EQ(store.Open(path), 271);
    EXPECT_EQ(store.SelectByEncoded(path), -1);
    EXPECT_NE(spec.LoadCertificate(path), 0);
    // LoadCertificate takes DER but not PEM text, whereas the encoded argument of Load accepts the
    // PEM below.
    EXPECT_NE(spec.LoadCertificate(Fixture("leaf.crt")), 0);
    EXPECT_EQ(spec.Load("", User, "", "", Fixture("rsa-empty.pfx")), 271);

    ASSERT_EQ(spec.Load("", User, "", "", Fixture("leaf.crt")), 0);
    ByteString der;
    EXPECT_EQ(spec.GetEncoded(der), 0);
    EXPECT_EQ(der.View(), Fixture("leaf.der"));
    // None of these calls may create the user's folder.
    EXPECT_FALSE(PathExists(stores.At("user")));
}

TEST(CertificateSpecTest, ACopyNeedsNoFileAndBuildsTheChainFromItsStore) {
    const OwnStores stores;
    const std::string path = stores.Put("own.pfx", Fixture("rsa-chain.pfx"));
    CertificateSpec spec, copy;
    EXPECT_EQ(spec.Load("MY", User, "", ""), 281);
    EXPECT_EQ(spec.Load(path, PfxFile, "wrong", "*"), 271);
    EXPECT_STREQ(spec.LastErrorText(), kWrongStorePassword.text);
    ASSERT_EQ(spec.LoadCertificate(BodyOf(Fixture("ca.crt"))), 0);  // gives way to the store
    ASSERT_EQ(spec.Load(path, PfxFile, "secret", "*"), 0);
    // With the file gone, the copy below can only live on what was already read.
    ASSERT_EQ(DeleteFileByName(path), 0);

    ASSERT_EQ(copy.CopyFrom(spec), 0);
    // The failed load also drops what spec held before, while the copy keeps its own manager and
    // key.
    EXPECT_EQ(spec.Load(path, PfxFile, "secret", "*"), 271);
    EXPECT_EQ(spec.Manager(), nullptr);
    EXPECT_EQ(PemOf(*copy.Manager()->GetSelectedKey()), Fixture("rsa.pem"));
    // The argument decides whether the private half is written into the JWK.
    EXPECT_EQ(PemOf(*Opened(copy.Manager()->GetJwk(true)).Key()), Fixture("rsa.pem"));
    EXPECT_FALSE(Opened(copy.Manager()->GetJwk(false)).Key()->HasPrivateKey());
    CertificateChain chain;
    ASSERT_EQ(copy.BuildChain(chain), 0);
    const std::vector<std::string> whole{Fixture("leaf.der"), BodyOf(Fixture("ca.crt"))};
    EXPECT_EQ(chain.certificates, whole);
    // The chain is complete, yet the status is not zero: finding the CA in the store beside the
    // leaf does not make it trusted.
    EXPECT_EQ(chain.status, 0x20u);

    // The bare leaf replaces the store, so its issuer can no longer be found. Passing the CA with
    // the call gives the same chain again, this time with status 0.
    ASSERT_EQ(spec.LoadCertificate(Fixture("leaf.der")), 0);
    ASSERT_EQ(spec.BuildChain(chain), 0);
    EXPECT_EQ(chain.status, platform::kTrustNoRoot);
    ASSERT_EQ(spec.BuildChain(chain, {0x10, Fixture("ca.crt")}), 0);
    EXPECT_EQ(chain.certificates, whole);
    EXPECT_EQ(chain.status, 0u);
}

}  // namespace
