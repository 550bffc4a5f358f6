/*
 * Checks the certificate stores and named keys of the user and the machine, from SystemStore and
 * the platform functions up to CertStore and CertManager. Certificates lie under stores and
 * private keys under keys, and loading a store joins the two again. Several tests therefore damage
 * one side on disk and look at what the other side reports. The fixture's folder_ redirects both
 * places before a test runs, so the real stores of the account stay untouched.
 */
#include "pki/stores/SystemStore.h"

#include <filesystem>
#include <fstream>

#include "pki/certmgr/CertManager.h"
#include "pki/keyfiles/KeyFixtures.h"
#include "pki/stores/OwnStores.h"

namespace {

namespace fs = std::filesystem;
using platform::StorePlace;

// Takes the first certificate of the first entry; at() throws if the fixture gives no entry.
CertificatePtr CertificateOf(std::string_view fixture) {
    return Opened(Fixture(fixture)).contents.Entries().at(0).CertificateAt(0);
}

class SystemStoreTest : public testing::Test {
protected:
    // The default action, 3, replaces a certificate that is already there, so a test can add the
    // same one again.
    std::uint32_t Add(const char* store, const char* fixture, const KeyMaterial* key = nullptr,
                      int action = 3, StorePlace place = StorePlace::User) {
        return SystemStore({place, store})
            .Add({CertificateOf(fixture)}, key, 1, ImportAction{action});
    }

    // Declared first, so the places are redirected before the other members exist and the folder
    // is removed after them.
    OwnStores folder_;
    KeyPtr leafKey_ = FixtureKey("rsa");
    CertStore store_;
};

TEST_F(SystemStoreTest, FindsSubjectsAndKeys) {
    EXPECT_EQ(store_.Load("my", "", "", StoreType::User), 0);
    // MY counts as present before anything was written to it, so only the certificate is missing.
    // "Other" is no such name, and there the store itself cannot be opened.
    EXPECT_EQ(store_.Load("my", "", "*", StoreType::User), 272);
    EXPECT_STREQ(store_.LastErrorText(), "The certificate could not be found (0x80092004).");
    EXPECT_EQ(store_.Load("Other", "", "*", StoreType::User), 271);
    EXPECT_STREQ(store_.LastErrorText(), "The certificate store could not be opened (0x2).");
    // Looking for something must not create folders.
    EXPECT_FALSE(fs::exists(folder_.At("user")));

    // The store is written as My, mY and MY, and all three must mean the same one.
    ASSERT_EQ(Add("My", "ca.crt"), 0u);
    ASSERT_EQ(Add("mY", "leaf.crt", leafKey_.get()), 0u);
    for (const char* subject : {"*", "CN=Leaf", "2.5.4.3 = Leaf", "LEA", "CN=eaf"}) {
        ASSERT_EQ(store_.Load("MY", "", subject, StoreType::User), 0) << subject;
        EXPECT_STREQ(store_.GetSubject(), "CN=Leaf");
        EXPECT_EQ(WithoutCr(store_.GetPrivateKeyPkcs8()), Fixture("rsa.pem"));
    }
    // Add was given no name for the key, so it lies under the SHA-256 thumbprint of its
    // certificate.
    EXPECT_EQ(store_.GetPlatformCertificate()->keyName, store_.GetSha256Thumbprint());
    EXPECT_EQ(store_.GetPlatformCertificate()->others.size(), 1u);
    EXPECT_EQ(store_.Load("MY", "", "CN=Leaf", StoreType::Machine), 272);

    CertManager manager;
    // Setting our own certificate by its bytes looks up the private key in the stores.
    ASSERT_EQ(manager.SetCertEncoded(Fixture("leaf.der")), 0);
    EXPECT_TRUE(manager.HasPrivateKey());
    // The bytes of a peer never get our key.
    ASSERT_EQ(manager.LoadCertificate(Fixture("leaf.der")), 0);
    EXPECT_FALSE(manager.HasPrivateKey());
}

TEST_F(SystemStoreTest, AKeyCountsOnlyWhenItFits) {
    const SystemStore machine({StorePlace::Machine, "MY"});
    const SystemStore::Item item{CertificateOf("leaf.crt"), "k"};
    const auto save = [](StorePlace place, const KeyMaterial& key) {
        return SaveNamedKey(place, "k", key, 1, platform::TakenName::Fail);
    };
    ASSERT_EQ(save(StorePlace::Machine, *FixtureKey("other")), 0u);
    // With TakenName::Fail a name in use stays with its first key.
    EXPECT_EQ(save(StorePlace::Machine, *leafKey_), platform::kKeyExists);
    KeyPtr key;
    // The name leads to a key that belongs to another certificate. That is no error: the code is 0
    // and the key stays null.
    EXPECT_EQ(machine.FindKey(item, key), 0u);
    EXPECT_EQ(key, nullptr);
    ASSERT_EQ(save(StorePlace::User, *leafKey_), 0u);
    // The machine has the wrong key under this name, so the search goes on to the user, where the
    // right one is found.
    EXPECT_EQ(machine.FindKey(item, key), 0u);
    EXPECT_NE(key, nullptr);

    const std::string keys = folder_.At("machine/quorveledi/keys");
    // Only the owner may enter the folder or read a key, for the machine's keys as well.
    EXPECT_EQ(fs::status(keys).permissions(), fs::perms{0700});
    EXPECT_EQ(fs::status(keys + "/k").permissions(), fs::perms{0600});
}

TEST_F(SystemStoreTest, AKeyThatCannotBeReadIsNotMissing) {
    ASSERT_EQ(Add("MY", "leaf.crt", leafKey_.get()), 0u);
    // Both ways of choosing a certificate must notice the key: by "*" and by a subject.
    for (const char* subject : {"*", "Leaf"}) {
        ASSERT_EQ(store_.Load("MY", "", subject, StoreType::User), 0);
        const std::string path =
            folder_.At("user/quorveledi/keys/" + std::string(store_.GetSha256Thumbprint()));
        fs::rename(path, path + ".away");
        fs::create_directory(path);  // as unreadable for root as for everybody
        // Opening without the key would pass for a certificate that never had one, so the load
        // fails instead.
        EXPECT_EQ(store_.Load("MY", "", subject, StoreType::User), 271);
        EXPECT_STREQ(store_.LastErrorText(), "The private key could not be read (0x5).");
        // The folder has to go first, since a file cannot be renamed onto it. The next round needs
        // the key back in its place.
        fs::remove(path);
        fs::rename(path + ".away", path);
    }
}

TEST_F(SystemStoreTest, NoKeyStaysWithoutItsCertificate) {
    const std::string keys = folder_.At("user/quorveledi/keys"),
                      store = folder_.At("user/quorveledi/stores/MY");
    // This creates the folder of the stores, without which the file below could not be written.
    ASSERT_EQ(Add("CA", "ca.crt"), 0u);
    // A plain file where the folder of MY should be makes saving the certificate fail, and the key
    // that came with it must not remain.
    std::ofstream(store) << "no folder";
    EXPECT_NE(Add("MY", "leaf.crt", leafKey_.get()), 0u);
    EXPECT_TRUE(fs::is_empty(keys));
    fs::remove(store);
    ASSERT_EQ(Add("MY", "leaf.crt", leafKey_.get()), 0u);
    // This removes the certificate alone; its key stays behind for the last attempt.
    fs::remove_all(store);
    std::ofstream(store) << "no folder";
    EXPECT_NE(Add("MY", "leaf.crt", leafKey_.get()), 0u);
    EXPECT_FALSE(fs::is_empty(keys));  // it was there before, and others may use it
}

TEST_F(SystemStoreTest, ARequestFindsAKeyOfTheMachine) {
    CertManager manager;
    const char *reply = nullptr, *text = nullptr;
    // The store type also decides where a named key is made and looked for.
    manager.SetCertStoreType(StoreType::Machine);
    ASSERT_EQ(manager.ConfigText("CertPublicKeyAlgorithm=ECDSA_P256", reply), 0);
    ASSERT_EQ(manager.CreateKey("k"), 0);
    // A second key of the same name is refused, so the request below is still made with the first
    // one.
    EXPECT_EQ(manager.CreateKey("k"), 221);
    ASSERT_EQ(manager.GenerateCsr("CN=Own", "k", text), 0);
    ASSERT_EQ(manager.ReadCsr(text, reply), 0);
    KeyPtr key;
    ASSERT_EQ(ReadNamedKey(StorePlace::Machine, "k", key), 0u);
    // The public key read back from the request must be that of the stored key, which shows that
    // no new one was made.
    EXPECT_EQ(WithoutCr(manager.GetPublicKey()), PemOf(*key, true));

    // A key that is there but unreadable is not replaced by one that nobody keeps.
    folder_.Put("machine/quorveledi/keys/k", "damaged");
    EXPECT_NE(manager.GenerateCsr("CN=Own", "k", text), 0);
}

TEST_F(SystemStoreTest, TheActionDecidesAboutACertificateThatIsThere) {
    // Each row adds the leaf again, this time without a key. Actions 2 and 5 succeed and keep the
    // link to the key, 3 and 4 replace the certificate and lose it. The others change nothing; 0
    // and 8 lie outside the known actions and get a code of their own.
    static constexpr struct {
        int action;
        std::uint32_t code;
        bool keepsKey;
    } kCases[] = {
        {1, 0x80092005, true}, {2, 0, true},          {3, 0, false},
        {4, 0, false},         {5, 0, true},          {6, 0x80092005, true},
        {7, 0x80092005, true}, {8, 0x80070057, true}, {0, 0x80070057, true},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.action);
        // Every round starts from a leaf with its key, whatever the round before left.
        ASSERT_EQ(Add("MY", "leaf.crt", leafKey_.get()), 0u);
        EXPECT_EQ(Add("MY", "leaf.crt", nullptr, c.action), c.code);
        ASSERT_EQ(store_.Load("MY", "", "Leaf", StoreType::User), 0);
        EXPECT_EQ(store_.HasPrivateKey(), c.keepsKey);
    }
}

TEST_F(SystemStoreTest, NamesStayInsideTheirFolders) {
    fs::create_directories(folder_.At("user/quorveledi/stores/Partners"));
    fs::create_directories(folder_.At("user/quorveledi/outside"));
    // The existing folder is found regardless of case, and the list below shows that no second one
    // was made.
    EXPECT_EQ(Add("PARTNERS", "leaf.crt"), 0u);
    // "Partners/" would lead to a folder that exists, but a separator is refused in any case.
    for (const char* name : {"../outside", "..\\outside", "..", ".", "", "Partners/"}) {
        EXPECT_EQ(Add(name, "leaf.crt"), 2u) << name;
    }
    std::vector<std::string> names;
    EXPECT_EQ(platform::ListStores(StorePlace::User, &names), 0u);
    // The first three are listed although nothing was added to them here.
    EXPECT_EQ(names, (std::vector<std::string>{"MY", "ROOT", "CA", "Partners"}));

    // Unlike store names, key names with dots, separators or a line break are accepted. They must
    // stay inside the keys folder and come back unchanged, including one that already looks like
    // an escape.
    const std::vector<std::string> keyNames{"%2E", "..", "../outside/a", "..\\outside\\b", "a\nb"};
    for (const std::string& name : keyNames) {
        EXPECT_EQ(SaveNamedKey(StorePlace::User, name, *leafKey_, 1, platform::TakenName::Fail),
                  0u);
    }
    EXPECT_TRUE(fs::is_empty(folder_.At("user/quorveledi/outside")));
    EXPECT_EQ(platform::ListKeys(StorePlace::User, &names), 0u);
    EXPECT_EQ(names, keyNames);
}

TEST_F(SystemStoreTest, TheChainEngineFollowsRootAndCa) {
    const auto certificate = [](const char* name) {
        return Opened(TEST_DATA "/pki/x509/" + std::string(name), "", true)
            .contents.Entries()
            .at(0)
            .CertificateAt(0);
    };
    const auto status = [&] {
        CertificateChain chain;
        EXPECT_EQ(store_.BuildChain(chain), 0);
        return chain.status;
    };
    const SystemStore authorities({StorePlace::User, "CA"}), roots({StorePlace::Machine, "ROOT"});
    ASSERT_EQ(store_.LoadCertificate(certificate("leaf.der")), 0);
    for (const char* name : {"middle.der", "root.der"}) {
        // Checked before each certificate is added: first the issuer of the leaf is missing, then
        // that of the middle one.
        EXPECT_EQ(status(), platform::kTrustNoRoot);
        ASSERT_EQ(authorities.Add({certificate(name)}, nullptr, 1, ImportAction::AddNew), 0u);
    }
    // The root is now found, but among the authorities, which completes the chain without making
    // it trusted.
    EXPECT_EQ(status(), platform::kTrustUntrustedRoot);
    // Only the ROOT store gives trust, and that of the machine counts for a certificate of the
    // user too.
    ASSERT_EQ(roots.Add({certificate("root.der")}, nullptr, 1, ImportAction::AddNew), 0u);
    EXPECT_EQ(status(), 0u);
    ASSERT_EQ(roots.Remove(*certificate("root.der")), 0u);
    EXPECT_EQ(status(), platform::kTrustUntrustedRoot);
}

}  // namespace
