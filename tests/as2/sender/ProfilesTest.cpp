/*
 * Loads profile texts into a sender, posts to a test partner and checks which settings,
 * certificates and logins reach which server. Small helpers build the XML, and Load hands it to
 * the one sender of the fixture. Our own profile and a partner's are loaded separately, so the
 * tests watch what a later load, a reset or a failed load leaves behind from the earlier ones. The
 * order of loads, property writes and posts is therefore part of what is tested. The last test
 * saves profiles through the profile manager and runs the example program on them.
 */
#include "as2/sender/SenderHost.h"

// Joins the argument to the prefix, so MANAGER(URL) becomes QUORVELEDI_AS2PROFILEMGR_URL. The ids
// of properties and of methods are both written this way.
#define MANAGER(name) QUORVELEDI_AS2PROFILEMGR_##name

namespace {

// The sender is a member, so the loads inside one test add up, while each test starts with a new
// one.
class ProfilesTest : public SenderTest {
protected:
    // The value goes in unescaped, which is what allows elements to be nested. Text with "<" or
    // "&" would have to be escaped by the caller.
    static std::string Field(const std::string& name, const std::string& value) {
        return "<" + name + ">" + value + "</" + name + ">";
    }
    // The signing certificate comes from us.pem, which also holds the key. It is used only when a
    // partner's profile asks for a signature.
    static std::string Own(const std::string& more = "") {
        return Field("MyInfo", Field("Organization", "us") +
                                   Field("SigningCert", partner::KeyFile("us.pem")) + more);
    }
    static std::string Partner(const std::string& name, const std::string& more) {
        return Field("PartnerInfo", Field("Organization", name) + more);
    }
    // Certificate("Signing", "stranger") gives a SigningCert element with the path of
    // stranger.crt, a file without a key.
    static std::string Certificate(const std::string& role, const std::string& name) {
        return Field(role + "Cert", partner::KeyFile(name + ".crt"));
    }
    // Returns "0" or the error code followed by its message, which the tests compare as text.
    std::string Load(const std::string& text) { return sender_.Do(SENDER(DO_LOAD_PROFILE), text); }

    SenderHost sender_;
};

TEST_F(ProfilesTest, OneInstanceServesPartnersInTurn) {
    const std::string asks = Field("RequestMDN", "true");
    // This partner switches everything on and brings its own URL and data folder. The second one
    // names none of these, so anything of the first that stayed behind would show in its message.
    const std::string first = Partner(
        "partner", asks + Certificate("Encryption", "partner") + Field("OptionSign", "true") +
                       Field("OptionEncrypt", "true") + Field("OptionCompress", "true") +
                       Field("RequestMDNSigned", "false") +
                       Field("Url", partner_.Url({}, "/first")) + Field("DataDir", folder_.Path()));
    const std::string second = Partner("other", asks + Certificate("Signing", "stranger"));
    // This is the host's own URL. It serves the partners whose profile has none, and its path
    // /host tells the two apart.
    sender_.Set(SENDER(URL), partner_.Url({"signer=stranger"}, "/host"));
    ASSERT_EQ(Load(first), "0");
    // A partner loaded before our own profile is not in effect yet: its name appears only after
    // Own() has been loaded too.
    EXPECT_EQ(sender_.Text(SENDER(AS2_TO)), "");
    ASSERT_EQ(Load(Own()), "0");
    ASSERT_EQ(sender_.Post(), "0");
    partner::Message seen = partner_.Request();
    EXPECT_EQ(seen["path"] + " " + seen["layers"], "/first sign,compress,encrypt");
    // The M behind the line end belongs to the next header. It shows that no
    // Disposition-Notification-Options follow, as this partner wants unsigned receipts.
    EXPECT_TRUE(Has(seen.headers, "Disposition-Notification-To: as2@example.invalid\r\nM"));
    // The log and the pending receipts go below a folder named after the partner inside its
    // DataDir.
    EXPECT_TRUE(sender_.Text(SENDER(LOG_FILE)).starts_with(folder_.At("partner/Logs/Sent/")));
    EXPECT_EQ(sender_.Text(SENDER(ASYNC_MDN_INFO_DIR)), folder_.At("partner/PendingInfo/"));

    ASSERT_EQ(Load(second), "0");
    ASSERT_EQ(sender_.Post(), "0");
    seen = partner_.Request();
    // The text ends in a blank because the layers are empty: signature, compression and encryption
    // all went with the first partner.
    EXPECT_EQ(seen["path"] + " " + seen["to"] + " " + seen["layers"], "/host other ");
    EXPECT_TRUE(Has(seen.headers, "signed-receipt-protocol"));
    EXPECT_EQ(sender_.Text(SENDER(LOG_FILE)) + sender_.Text(SENDER(ASYNC_MDN_INFO_DIR)), "");

    // The second partner's key is worth nothing for the first; what the host has written stays.
    ASSERT_EQ(Load(first), "0");
    // This is written by the host while the first profile is in effect, and the second profile
    // must not undo it.
    sender_.SetNumber(SENDER(COMPRESSION_FORMAT), 1);
    sender_.Set(SENDER(URL), partner_.Url({"signer=stranger"}));
    // The receipt is signed by stranger, whom only the second profile knows, so the first
    // partner's post has to fail with 532.
    EXPECT_EQ(sender_.Call(SENDER(DO_POST)), 532);
    ASSERT_EQ(Load(second), "0");
    ASSERT_EQ(sender_.Post(), "0");
    EXPECT_EQ(partner_.Request()["layers"], "compress");
}

TEST_F(ProfilesTest, CertificatesOfTlsAndASecondReceiptSigner) {
    // A certificate that is not trusted by itself. The partner's profile has to name it before the
    // connection is accepted.
    const std::string server = TEST_DATA "/tls/untrusted.pem";
    partner::Server secure;
    ASSERT_TRUE(secure.Start(server));
    const std::string pfx =
        folder_.Put("us.pfx", peers::Run({{"openssl", "pkcs12", "-export", "-passout",
                                           "pass:hunter2", "-in", partner::KeyFile("us.pem")}})
                                  .output);
    const std::string known = Field("RequestMDN", "1") + Certificate("Signing", "stranger");
    sender_.Trust("partner");
    sender_.Config("ReceiptSignerCertType=1");  // so the host's partner may still sign
    // Our own profile brings the client certificate, with its password in an element of its own.
    ASSERT_EQ(Load(Own(Field("SSLCert", pfx) + Field("SSLCertPassword", "hunter2"))), "0");
    // Two signers are valid at once: "partner" through the host's setting and "stranger" through
    // the profile. The receipt signer property must name the one who actually signed.
    for (const char* signer : {"partner", "stranger"}) {
        sender_.Set(SENDER(URL), secure.Url({"signer=" + std::string(signer)}));
        ASSERT_EQ(Load(Partner("partner", known + Field("SSLCert", server))), "0");
        EXPECT_EQ(sender_.Post(), "0");
        EXPECT_EQ(secure.Request()["client"], "us");
        EXPECT_EQ(sender_.Text(SENDER(RECEIPT_SIGNER_CERT_SUBJECT)), std::string("CN=") + signer);
    }
    ASSERT_EQ(Load(Partner("other", known)), "0");  // it has another server
    // The server certificate accepted for the first partner does not count for this one, so the
    // connection fails with 276.
    EXPECT_TRUE(sender_.Post().starts_with("276 "));
    // The two posts are those of the loop. The refused connection never became a request.
    EXPECT_EQ(secure.PostCount(), 2);
}

TEST_F(ProfilesTest, AProfileWithAGapLeavesNoPartner) {
    const std::string known = Certificate("Signing", "partner");
    // The text is compared as the start of the message, and an empty one checks the code alone.
    const struct {
        std::string own, fields, text;
    } kCases[] = {
        {Own(), "", "Requesting signed MDN, but partner's signing cert unknown."},
        {Own(), known + Field("OptionEncrypt", "true"), "Encryption preferred, but"},
        {Own(), known + Field("RequestMDN", "1") + Field("RequestMDNSynchronous", "0"),
         "Async MDN"},
        {"<MyInfo/>", known + Field("OptionSign", "true"), "Preference to sign outgoing data"},
        {Own(Certificate("SSL", "us")), known,
         "SSL cert specified, but SSL cert password omitted."},
        // The encryption certificate does not stand in for one that is broken.
        {Own(), Certificate("Signing", "none") + Certificate("Encryption", "partner"), ""},
    };
    for (const auto& c : kCases) {
        Load(Own());
        // A good partner is loaded first, so that a broken profile has something to leave behind
        // by mistake.
        ASSERT_EQ(Load(Partner("good", known)), "0");
        Load(c.own);
        // The 4 stands for "618 ", the code and its blank, which precede the text.
        EXPECT_EQ(Load(Partner("bad", c.fields)).substr(0, 4 + c.text.size()), "618 " + c.text);
        // Both the name and the receipt signer of the good partner must be gone, otherwise a post
        // could still go to him or accept his signature.
        EXPECT_EQ(sender_.Text(SENDER(AS2_TO)) + sender_.Text(SENDER(RECEIPT_SIGNER_CERT_SUBJECT)),
                  "");
    }
    std::filesystem::create_directory(folder_.At("bad"));
    // A plain file takes the place of the folder that the profile needs, so creating it fails with
    // 614.
    folder_.Put("bad/PendingInfo", "no folder");
    EXPECT_TRUE(Load(Partner("bad", known + Field("DataDir", folder_.Path()))).starts_with("614"));
    EXPECT_EQ(sender_.Text(SENDER(AS2_TO)), "");
    EXPECT_EQ(sender_.Call(SENDER(DO_LOAD_PROFILE), "<Other/>"), 607);
}

TEST_F(ProfilesTest, BehindAProfileThatFailsNoMessageGoesAnywhere) {
    // Unsigned receipts spare these profiles a signing certificate, whose absence would be a fault
    // of its own.
    const std::string unsignedReceipts = Field("RequestMDNSigned", "false");
    // Each partner gets a path after his name, so the path of a post tells whose profile was used.
    const auto named = [&](const std::string& name) {
        return Partner(name, unsignedReceipts + Field("Url", partner_.Url({}, "/" + name)));
    };
    const std::string incomplete = Partner("bad", Field("OptionEncrypt", "true"));
    // The two failures differ in kind. The incomplete profile is well formed but lacks a
    // certificate, whereas the damaged one breaks off inside the tag of RequestMDNSigned: the name
    // "bad" ends with its element after 45 characters, and the cut comes at 60.
    const std::string damaged = named("bad").substr(0, 60);
    for (const std::string& bad : {incomplete, damaged}) {
        SenderHost sender(partner_.Url({}, "/host"));
        const auto load = [&](const std::string& text) {
            return sender.Call(SENDER(DO_LOAD_PROFILE), text);
        };
        // Returns the path that the partner saw, or the error text if nothing arrived, so one
        // comparison covers both outcomes.
        const auto pathOfPost = [&] {
            const std::string result = sender.Post();
            return result == "0" ? partner_.Request()["path"] : result;
        };
        sender.Set(SENDER(MDN_TO), "");
        load(bad);
        load(Own());  // which may fail for that partner, and counts all the same
        ASSERT_EQ(load(named("a")), 0);
        EXPECT_EQ(pathOfPost(), "/a");
        const partner::Message receipt = partner_.Receipt();
        EXPECT_NE(load(bad), 0);
        // The host's URL is still known here, but without a partner's name the message must not go
        // there.
        EXPECT_EQ(pathOfPost(), "651 You must set AS2To before posting.");
        // Neither our own profile nor the names in a receipt stand for a partner.
        EXPECT_EQ(load(Own()), 0);
        // The receipt names "a" as its sender. Reading it must not put that name back as the
        // receiver of the next message.
        sender.SetBytes(SENDER(MDN_RECEIPT_CONTENT), receipt.body);
        sender.Set(SENDER(MDN_RECEIPT_HEADERS), receipt.headers + "AS2-From: a\r\nAS2-To: us\r\n");
        EXPECT_EQ(pathOfPost(), "651 You must set AS2To before posting.");
        EXPECT_EQ(load(named("b")), 0);
        EXPECT_EQ(pathOfPost(), "/b");
        EXPECT_NE(load(bad), 0);
        // A name that the host writes itself ends the block. The message then goes to the host's
        // own URL and not to that of partner "b", who was loaded last.
        sender.Set(SENDER(AS2_TO), "another");
        EXPECT_EQ(pathOfPost(), "/host");
    }
}

TEST_F(ProfilesTest, ALoginInAPartnersUrlGoesToNoOther) {
    const auto loginAt = [&](const std::string& account) {
        std::string url = partner_.Url();
        url.insert(url.find("//") + 2, account);
        EXPECT_EQ(Load(Partner("p", Field("RequestMDNSigned", "0") + Field("Url", url))), "0");
        EXPECT_EQ(sender_.Post(), "0");
        const std::string headers = partner_.Request().headers;
        const std::size_t at = headers.find("Basic ");
        return at == headers.npos ? "" : headers.substr(at, headers.find('\r', at) - at);
    };
    // The host's URL is tried empty and filled, because the login must not depend on it.
    for (const char* ownUrl : {"", "http://host.invalid/"}) {
        sender_.Set(SENDER(URL), ownUrl);
        sender_.Configure({"User=we", "Password=w"});
        ASSERT_EQ(Load(Own()), "0");
        EXPECT_EQ(loginAt("a:b@"), "Basic YTpi");
        // Without an account in the URL the host's own login is used, "we:w" in base64, and not
        // the one that the partner's URL left before.
        EXPECT_EQ(loginAt(""), "Basic d2U6dw==");
    }
}

TEST_F(ProfilesTest, ALoginThatAResetHasLeftStaysWithItsServer) {
    partner::Server other;
    ASSERT_TRUE(other.Start());
    const std::string urlOfOther = Field("Url", other.Url());
    const auto load = [&](const std::string& more) {
        return Load(Partner("p", Field("RequestMDNSigned", "0") + more));
    };
    // Posts and tells whether any login reached the server.
    const auto hasLogin = [&](partner::Server& server) {
        EXPECT_EQ(sender_.Post(), "0");
        return Has(server.Request().headers, "Authorization");
    };
    // The two results are joined, so "00" means that both profiles loaded. The reset has emptied
    // the names, which is why they are loaded again before the post.
    const auto hasLoginBehindReset = [&](partner::Server& server) {
        EXPECT_EQ(sender_.Do(SENDER(DO_RESET)), "0");
        EXPECT_EQ(Load(Own()) + load(Field("Url", server.Url())), "00");
        return hasLogin(server);
    };
    // The second load either succeeds or fails for want of a certificate. Both ways the partner's
    // URL gives way to the host's, and the login must not follow to that server.
    for (const bool fails : {false, true}) {
        sender_.Set(SENDER(URL), partner_.Url());
        ASSERT_EQ(Load(Own()) + load(urlOfOther), "00");
        // The login is written while the partner's URL is in force, so after the reset it belongs
        // to the server called other.
        sender_.Configure({"User=a", "Password=b"});
        EXPECT_TRUE(hasLoginBehindReset(other));
        EXPECT_EQ(load(fails ? Field("OptionEncrypt", "true") : "") == "0", !fails);
        // The names are written by hand because a failed profile leaves none, and the post would
        // stop before it could show a login.
        sender_.Set(SENDER(AS2_FROM), "us");
        sender_.Set(SENDER(AS2_TO), "another");
        EXPECT_FALSE(hasLogin(partner_));
    }
    const std::string urlWithLogin = "http://c:d@" + other.Url().substr(7);
    // Each case is tried against both servers, and only partner_ may see the login.
    for (partner::Server* next : {&partner_, &other}) {
        // The login is for the URL that the second profile puts back; a refused one leaves it.
        sender_.Set(SENDER(URL), partner_.Url());
        ASSERT_EQ(Load(Own()) + load(urlOfOther), "00");
        sender_.Configure({"User=a", "Password=b"});
        // No reset lies between the login and this load, so the login goes along to the host's
        // URL, which is partner_.
        ASSERT_EQ(load(""), "0");
        EXPECT_EQ(sender_.Set(SENDER(URL), "http://x y/"), 151);
        EXPECT_EQ(hasLoginBehindReset(*next), next == &partner_);
        // A partner with a login of his own, and one without a URL, leave it too.
        sender_.Set(SENDER(URL), "");
        sender_.Configure({"User=a", "Password=b"});
        ASSERT_EQ(load(Field("Url", partner_.Url())), "0");
        ASSERT_EQ(load(Field("Url", urlWithLogin)), "0");
        ASSERT_EQ(load(""), "0");
        EXPECT_EQ(hasLoginBehindReset(*next), next == &partner_);
    }
    // A URL that names the same login behind the reset as before does not make it the host's.
    ASSERT_EQ(load(Field("Url", urlWithLogin)), "0");
    ASSERT_EQ(sender_.Do(SENDER(DO_RESET)), "0");
    ASSERT_EQ(Load(Own()) + load(Field("Url", urlWithLogin)), "00");
    // The login c:d came out of a partner's URL and goes with it, even though a reset has passed
    // in between.
    ASSERT_EQ(load(Field("Url", partner_.Url())), "0");
    EXPECT_FALSE(hasLogin(partner_));
}

TEST_F(ProfilesTest, PasswordsOfTheCodePageOpenTheKeysOfAllRoles) {
    // The byte F8 is the letter ř in code page 1250, while openssl gets the same password in
    // UTF-8. The key opens only if the sender converts the text.
    const std::string password = "Schl\xF8", pfx = folder_.At("us.pfx");
    peers::Run({{"openssl", "pkcs12", "-export", "-passout", "pass:Schlř", "-in",
                 partner::KeyFile("us.pem"), "-out", pfx}});
    // The code page has to be known before the profile with the password is read.
    sender_.Config("CodePage=1250");
    sender_.Set(SENDER(URL), partner_.Url());
    sender_.SetBytes(SENDER(EDI_DATA), "ISA*00~");
    ASSERT_EQ(Load(Field("MyInfo", Field("Organization", "us") + Field("SigningCert", pfx) +
                                       Field("SigningCertPassword", password))),
              "0");
    ASSERT_EQ(
        Load(Partner("partner", Field("OptionSign", "true") + Field("RequestMDNSigned", "false"))),
        "0");
    ASSERT_EQ(sender_.Post(), "0");
    // A signature proves that the key was opened, as the certificate alone could not make one.
    EXPECT_EQ(partner_.Request()["layers"], "sign");

    // The partner decrypts with our key here, because the message is encrypted for the certificate
    // in our own file.
    SenderHost other(partner_.Url({"key=us"}));
    other.Config("CodePage=1250");
    other.SetNumber(SENDER(RECIPIENT_CERT_COUNT), 1);
    other.SetBytes(SENDER(RECIPIENT_CERT_STORE), pfx);
    other.SetNumber(SENDER(RECIPIENT_CERT_STORE_TYPE), 2);
    other.Set(SENDER(RECIPIENT_CERT_STORE_PASSWORD), password);
    other.Set(SENDER(RECIPIENT_CERT_SUBJECT), "*");
    other.SetNumber(SENDER(CEM_DETAIL_COUNT), 1);
    other.SetBytes(SENDER(CEM_DETAIL_CERT_STORE), pfx);
    other.SetNumber(SENDER(CEM_DETAIL_CERT_STORE_TYPE), 2);
    other.Set(SENDER(CEM_DETAIL_CERT_STORE_PASSWORD), password);
    other.Set(SENDER(CEM_DETAIL_CERT_SUBJECT), "*");
    ASSERT_EQ(other.Post(), "0");
    EXPECT_EQ(partner_.Request()["layers"], "encrypt");
    EXPECT_EQ(other.Do(SENDER(DO_SEND_CEM_REQUEST)), "0");
}

TEST_F(ProfilesTest, TheExampleSignsWithPfxBytesFromASavedProfile) {
    // Without an output file openssl writes the container to its output, so pfx holds the bytes
    // themselves and not a path.
    const std::string pfx = peers::Run({{"openssl", "pkcs12", "-export", "-passout", "pass:hunter2",
                                         "-in", partner::KeyFile("us.pem")}})
                                .output;
    ComponentHost own(EXPORTS_OF(AS2ProfileMgr));
    own.Set(MANAGER(DATA_DIR), folder_.At("data"));
    own.Set(MANAGER(ORGANIZATION), "us");
    own.SetBytes(MANAGER(SIGNING_CERT_STORE), pfx);
    own.SetNumber(MANAGER(SIGNING_CERT_STORE_TYPE), 3);
    own.Set(MANAGER(SIGNING_CERT_STORE_PASSWORD), "hunter2");
    ASSERT_EQ(own.Call(MANAGER(DO_SAVE_PROFILE), "self"), 0);

    ComponentHost other(EXPORTS_OF(AS2ProfileMgr));
    other.Set(MANAGER(DATA_DIR), folder_.At("data"));
    other.SetBytes(MANAGER(ENCRYPTION_CERT_STORE), partner::KeyFile("partner.crt"));
    other.SetNumber(MANAGER(ENCRYPTION_CERT_STORE_TYPE), SenderHost::kPemFile);
    // The partner's profile asks for a signature, an encryption and a receipt, so the single run
    // below uses all the saved certificates.
    for (const int flag : {MANAGER(OPTION_SIGN), MANAGER(OPTION_ENCRYPT), MANAGER(REQUEST_MDN)}) {
        other.SetNumber(flag, 1);
    }
    // Saves the partner again with the wanted URL and then runs the example as a separate process,
    // so everything it knows comes from the saved files. An id, if given, is its last argument.
    const auto send = [&](const partner::Options& options, const std::vector<std::string>& id) {
        other.Set(MANAGER(URL), partner_.Url(options));
        EXPECT_EQ(other.Call(MANAGER(DO_SAVE_PROFILE), "partner"), 0);
        std::vector<std::string> command{AS2_SEND, folder_.At("data"), "partner",
                                         folder_.Put("order", "ISA")};
        command.insert(command.end(), id.begin(), id.end());
        return peers::Run({command});
    };
    peers::Result result = send({}, {});
    EXPECT_EQ(result.exitCode, 0) << result.errors;
    EXPECT_TRUE(Has(result.output, "verified: signed by CN=partner")) << result.output;
    EXPECT_EQ(partner_.Request()["layers"] + " " + partner_.Part(), "sign,encrypt ISA");
    // The receipt is signed by another certificate than the expected one, so the example fails
    // although the partner has received the order.
    result = send({"signer=twin"}, {});
    EXPECT_EQ(result.exitCode, 1);
    EXPECT_TRUE(Has(result.errors, "error 532"));
    // The partner has the order, and knows it by the id that the example prints.
    const std::string id = partner_.Request()["id"];
    // The id is the last word of the error output: it starts behind the last blank and ends at the
    // line break. It is printed without the angle brackets that the message has.
    const std::size_t at = result.errors.rfind(' ') + 1;
    const std::string printed = result.errors.substr(at, result.errors.find('\n', at) - at);
    EXPECT_EQ("<" + printed + ">", id);
    // With the printed id the second attempt is the same message to the partner, who can recognise
    // the repeated order by it.
    EXPECT_EQ(send({}, {printed}).exitCode, 0);
    EXPECT_EQ(partner_.Request()["id"], id);
}

}  // namespace
