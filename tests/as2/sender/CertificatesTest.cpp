// A certificate that the host names is used, or the post fails.
#include "as2/sender/SenderHost.h"

namespace {

// Of properties.
struct Group {
    const char* name;
    int store;  // its password, its type and the subject follow
    std::string good;
    // Where this is true, a certificate without its private key has to fail. It also picks the
    // second and the last case of the first test.
    bool needsKey;
    std::vector<std::string> settings = {};
};

class CertificatesTest : public SenderTest {
protected:
    void SetUp() override {
        SenderTest::SetUp();
        const std::string server = TEST_DATA "/tls/untrusted.pem";
        ASSERT_TRUE(secure_.Start(server));
        server_ = ReadFile(server);
    }

    // Takes any server, and asks for a signed receipt.
    void Prepare(SenderHost& sender) {
        // These are the contents of the very file that secure_ was started with, so the check of
        // the server passes and a failing post points to the certificate under test.
        sender.SetBytes(SENDER(SSL_ACCEPT_SERVER_CERT_ENCODED), server_);
        sender.SetNumber(SENDER(RECIPIENT_CERT_COUNT), 1);
        sender.SetBytes(SENDER(RECIPIENT_CERT_ENCODED), ReadFile(partner::KeyFile("partner.crt")));
    }

    static std::string Key(const char* name) { return partner::KeyFile(name); }

    partner::Server secure_;
    std::string server_;
    const Group kGroups_[5] = {
        {"SigningCert", SENDER(SIGNING_CERT_STORE), Key("us.pem"), true},
        {"RecipientCert", SENDER(RECIPIENT_CERT_STORE), Key("partner.crt"), false},
        {"ReceiptSignerCert", SENDER(RECEIPT_SIGNER_CERT_STORE), Key("partner.crt"), false},
        {"SSLCert", SENDER(SSL_CERT_STORE), Key("us.pem"), true},
        {"SSLCert", SENDER(SSL_CERT_STORE), Key("us.pem"), true, {"UseInternalSecurityAPI=1"}},
    };
};

// Each of the five groups goes through five cases, and the subject is never set. Of the 25 posts
// 12 must pass: two in each of the three groups that need a key, and three in each of the other
// two.
TEST_F(CertificatesTest, AStoreWithoutASubjectGivesItsFirstCertificateOrThePostFails) {
    const std::string pfx =
        folder_.Put("us.pfx", peers::Run({{"openssl", "pkcs12", "-export", "-passout",
                                           "pass:hunter2", "-in", Key("us.pem")}})
                                  .output);
    // The authority's certificate stands first, yet the SSL groups must still show "us" as the
    // client. So where a key is needed, the first certificate means the first one that has its
    // key.
    const std::string withAuthority =
        folder_.Put("chain.pem", ReadFile(Key("authority.crt")) + ReadFile(Key("us.pem")));
    for (const Group& group : kGroups_) {
        // The last case differs by group. A store with us.crt but no key must stop the post, while
        // an empty store for a recipient or a receipt signer names nothing and leaves in force
        // what Prepare has set.
        const struct {
            std::string store;
            const char* password;
            bool passes;
        } cases[] = {
            {group.good, "", true},
            {group.needsKey ? withAuthority : group.good, "", true},
            {folder_.At("missing"), "", false},
            {pfx, "wrong", false},
            {group.needsKey ? Key("us.crt") : "", "", !group.needsKey},  // it lacks the key
        };
        for (const auto& c : cases) {
            SCOPED_TRACE(std::string(group.name) + " " + c.store);
            SenderHost sender(secure_.Url());
            Prepare(sender);
            sender.Configure(group.settings);
            sender.SetBytes(group.store, c.store);
            sender.Set(group.store + 1, c.password);
            sender.SetNumber(group.store + 2, 99);  // any type
            // All cases share the server, so only the difference counts. A failing case must add
            // no post at all: an error that comes after the message has gone out is not enough.
            const int posts = secure_.PostCount();
            const std::string result = sender.Post();
            EXPECT_EQ(result == "0", c.passes) << result;
            EXPECT_EQ(secure_.PostCount(), posts + (c.passes ? 1 : 0));
            if (c.passes) {
                const partner::Message seen = secure_.Request();
                EXPECT_EQ(seen["layers"],
                          group.store == SENDER(SIGNING_CERT_STORE) ? "sign,encrypt" : "encrypt");
                EXPECT_EQ(seen["client"], group.store == SENDER(SSL_CERT_STORE) ? "us" : "");
            }
        }
    }
}

TEST_F(CertificatesTest, NoConnectionGoesOnWithoutTheCertificateThatItWasToHave) {
    SenderHost sender(secure_.Url());
    Prepare(sender);
    sender.SetBytes(SENDER(SSL_CERT_STORE), Key("us.pem") + "x");
    sender.SetNumber(SENDER(SSL_CERT_STORE_TYPE), SenderHost::kPemFile);
    // Naming the subject already fails, as the store cannot be read. A host may overlook that
    // result, so the post has to fail too, rather than go on without a client certificate.
    EXPECT_NE(sender.Set(SENDER(SSL_CERT_SUBJECT), "CN=us"), 0);
    EXPECT_NE(sender.Post(), "0");
    EXPECT_EQ(secure_.PostCount(), 0);
    sender.SetBytes(SENDER(SSL_CERT_STORE), "");
    EXPECT_EQ(sender.Post(), "0");
    EXPECT_EQ(secure_.Request()["client"], "");

    const std::string renewed = folder_.Put("renewed.pem", ReadFile(Key("us.pem")));
    sender.SetBytes(SENDER(SSL_CERT_STORE), renewed);
    EXPECT_EQ(sender.Post(), "0");
    EXPECT_EQ(secure_.Request()["client"], "us");
    // The path stays the same and only the contents go. Setting it again must read the file anew,
    // since a certificate kept from the last post would let this one pass.
    folder_.Put("renewed.pem", "");
    sender.SetBytes(SENDER(SSL_CERT_STORE), renewed);
    EXPECT_NE(sender.Post(), "0");
}

TEST_F(CertificatesTest, AHandlerMayChooseTheLoginForTheServerThatItSees) {
    for (const char* ownEngine : {"0", "1"}) {
        SenderHost sender(secure_.Url());
        // This first login must not reach the server. KeepAlive=1 lets the second post use the
        // connection of the first, where the handler may not be asked again, so its choice has to
        // last.
        sender.Configure({std::string("UseInternalSecurityAPI=") + ownEngine, "User=another",
                          "Password=another", "KeepAlive=1"});
        sender.handler = [&](int event, void** values) {
            if (event == SENDER(ON_SSL_SERVER_AUTHENTICATION)) {
                // No accepted certificate is set in this test, so this answer is what lets the
                // post go on.
                values[4] = QUORVELEDI_INT(1);
                sender.Configure({"User=a", "Password=b"});
            }
            return 0;
        };
        for (int post = 0; post < 2; ++post) {
            ASSERT_EQ(sender.Post(), "0");
            EXPECT_PRED2(Has, secure_.Request().headers, "Authorization: Basic YTpi\r\n");
        }
    }
}

// Though the handler names its server while another one is shown.
TEST_F(CertificatesTest, ALoginInANewUrlIsForTheNextPartner) {
    // The first post must reach secure_ with a and b, although the handler changes the URL while
    // that connection is being set up. The second goes to partner_ with c and d, and nothing is
    // set between the two.
    SenderHost sender(secure_.Url());
    sender.Configure({"User=a", "Password=b"});
    std::string next = partner_.Url();
    next.insert(next.find("//") + 2, "c:d@");
    sender.handler = [&](int event, void** values) {
        if (event == SENDER(ON_SSL_SERVER_AUTHENTICATION)) {
            values[4] = QUORVELEDI_INT(1);
            sender.Set(SENDER(URL), next);
        }
        return 0;
    };
    for (const auto& [server, login] : {std::pair(&secure_, "YTpi"), {&partner_, "Yzpk"}}) {
        ASSERT_EQ(sender.Post(), "0");
        EXPECT_PRED2(Has, server->Request().headers, std::string("Basic ") + login + "\r\n");
    }
}

// Our own farewell, which nobody confirms, must not pass for a part of the message.
TEST_F(CertificatesTest, AMessageThatTheServerHasTakenIsNotPostedAgain) {
    for (const char* ownEngine : {"0", "1"}) {
        for (const char* end : {"fin", "reset"}) {
            SenderHost sender(secure_.Url());
            Prepare(sender);
            sender.Configure({std::string("UseInternalSecurityAPI=") + ownEngine, "KeepAlive=1"});
            // This post can leave a connection open for the next one. Posting again when a kept
            // connection turns out dead is harmless only as long as the server has not had the
            // message.
            ASSERT_EQ(sender.Post(), "0");
            const int before = secure_.PostCount();
            // It reads all, and hangs up.
            sender.Set(SENDER(URL), secure_.Url({"cut=1000000", std::string(end) + "=1"}));
            EXPECT_PRED2(Has, sender.Post(), "10057");
            EXPECT_EQ(secure_.PostCount(), before + 1) << end;
        }
    }
}

TEST_F(CertificatesTest, TheHostsLastWordCounts) {
    SenderHost sender(partner_.Url());
    const auto layersOfPost = [&] {
        EXPECT_EQ(sender.Post(), "0");
        return partner_.Request()["layers"];
    };
    sender.SetBytes(SENDER(SIGNING_CERT_STORE), Key("us.pem"));
    sender.SetNumber(SENDER(SIGNING_CERT_STORE_TYPE), SenderHost::kPemFile);
    // An empty subject that is set explicitly means no signature. In the first test the subject is
    // left alone, and there the store's first certificate is used.
    sender.Set(SENDER(SIGNING_CERT_SUBJECT), "");
    EXPECT_EQ(layersOfPost(), "");
    EXPECT_EQ(sender.Set(SENDER(SIGNING_CERT_SUBJECT), "CN=us"), 0);
    sender.SetBytes(SENDER(SIGNING_CERT_STORE), Key("us.pem"));  // the same says nothing new
    sender.Set(SENDER(SIGNING_CERT_STORE_PASSWORD), "");
    EXPECT_EQ(layersOfPost(), "sign");
    sender.SetBytes(SENDER(SIGNING_CERT_STORE), folder_.At("later.pem"));
    // The file does not exist yet. Once it does, the next post passes with nothing set in between,
    // so a store that failed is tried again.
    EXPECT_EQ(sender.Post().substr(0, 4), "618 ");
    folder_.Put("later.pem", ReadFile(Key("us.pem")));
    EXPECT_EQ(layersOfPost(), "sign");
    // The same store, behind the bytes of another signer or when its file has changed.
    sender.SetBytes(SENDER(SIGNING_CERT_ENCODED), ReadFile(Key("partner.pem")));
    sender.SetBytes(SENDER(SIGNING_CERT_STORE), folder_.At("later.pem"));
    EXPECT_EQ(layersOfPost(), "sign");
    folder_.Put("later.pem", "");
    sender.SetBytes(SENDER(SIGNING_CERT_STORE), folder_.At("later.pem"));
    EXPECT_EQ(sender.Post().substr(0, 4), "618 ");
    sender.Sign();

    // For a recipient too: bytes, and then a subject that is not theirs.
    sender.Encrypt();
    EXPECT_EQ(layersOfPost(), "sign,encrypt");
    // The certificate of "us" comes first, so CN=partner has to pick the second one and not just
    // the first.
    const std::string both = ReadFile(Key("us.crt")) + ReadFile(Key("partner.crt"));
    sender.SetBytes(SENDER(RECIPIENT_CERT_STORE), both);
    sender.SetNumber(SENDER(RECIPIENT_CERT_STORE_TYPE), SenderHost::kPemFile + 1);
    sender.Set(SENDER(RECIPIENT_CERT_SUBJECT), "CN=partner");
    EXPECT_EQ(layersOfPost(), "sign,encrypt");
    sender.Set(SENDER(RECIPIENT_CERT_SUBJECT), "CN=nobody");
    // Neither certificate has this subject, and the recipient chosen before must not step in for
    // it.
    EXPECT_NE(sender.Post(), "0");
}

TEST_F(CertificatesTest, ARecipientCountsBehindAReset) {
    SenderHost sender;
    const auto layersOfNext = [&](const std::function<void()>& choose) {
        EXPECT_EQ(sender.Do(SENDER(DO_RESET)), "0");
        sender.Set(SENDER(URL), partner_.Url());
        sender.Set(SENDER(AS2_FROM), "us");
        sender.Set(SENDER(AS2_TO), "partner");
        sender.SetBytes(SENDER(EDI_DATA), "ISA*00~");
        // Runs behind the reset, which would otherwise undo what it chooses.
        choose();
        EXPECT_EQ(sender.Post(), "0");
        return partner_.Request()["layers"];
    };
    EXPECT_EQ(layersOfNext([&] { sender.Encrypt(); }), "encrypt");
    EXPECT_EQ(layersOfNext([] {}), "");  // the last partner's
    // Only an algorithm is named here, yet the message is encrypted: the recipient of the first
    // round outlives the resets and is merely not used until encryption is asked for.
    EXPECT_EQ(layersOfNext([&] { sender.Set(SENDER(ENCRYPTION_ALGORITHM), "AESCBC128"); }),
              "encrypt");
    EXPECT_EQ(layersOfNext([&] {
                  sender.Encrypt();
                  sender.Set(SENDER(ENCRYPTION_ALGORITHM), "");
              }),
              "");
}

}  // namespace
