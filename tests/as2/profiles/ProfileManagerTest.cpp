/*
 * Drives the profile component through its exported interface, by property and method numbers, and
 * compares the results with the files in a temporary data folder. A partner is kept in a folder of
 * its own named after it, and the profile "self" in me.cfg. The properties of the component are
 * shared by all calls: loading fills them, saving writes them. Much of what is tested is therefore
 * when they must be kept and when they must be cleared.
 */
#include <set>

#include "TempFolder.h"
#include "components/ComponentHost.h"

#define ID(name) QUORVELEDI_AS2PROFILEMGR_##name

namespace {

namespace fs = std::filesystem;

class ProfileManagerTest : public testing::Test {
protected:
    // The data folder is set before each test, as saving fails without it.
    void SetUp() override { ASSERT_EQ(manager_.Set(ID(DATA_DIR), folder_.At("data")), 0); }
    // Joins the code and the error text, so that a failed comparison shows the reason too. The
    // text is fetched at once, before another call can change it.
    std::string Result(int method, const std::string& name) {
        const int code = manager_.Call(method, name);
        return code == 0 ? "0" : std::to_string(code) + " " + manager_.LastError();
    }

    // Declared before the manager, so that it is destroyed after it and the folder outlasts its
    // user.
    TempFolder folder_;
    ComponentHost manager_{EXPORTS_OF(AS2ProfileMgr)};
};

TEST_F(ProfileManagerTest, SavesAndLoadsPartners) {
    manager_.Call(ID(DO_RESET));
    // The reset has also cleared the data folder, hence the 602, and it has to be set again.
    EXPECT_EQ(manager_.Call(ID(DO_SAVE_PROFILE), "a"), 602);
    ASSERT_EQ(manager_.Set(ID(DATA_DIR), folder_.At("data")), 0);
    manager_.Set(ID(URL), "http://h/?a=<1>&b");
    manager_.Set(ID(EMAIL), "");
    // The blanks are part of the password and must survive both saving and loading.
    manager_.Set(ID(SSL_CERT_STORE_PASSWORD), " blanks ");
    ASSERT_EQ(Result(ID(DO_SAVE_PROFILE), "ACME* Corp."), "0");
    // The star and the final dot are escaped in the folder name, the blank is not. The file keeps
    // the name as it was given.
    const std::string file = "data/ACME%2A Corp%2E/partner.cfg";
    EXPECT_TRUE(folder_.Content(file).starts_with(
        "<PartnerInfo>\n<Url>http://h/?a=&lt;1&gt;&amp;b</Url>\n<SSLCertPassword> blanks "
        "</SSLCertPassword>\n"
        "<Organization>ACME* Corp.</Organization>\n<RequestMDNSigned>true</RequestMDNSigned>\n"))
        << folder_.Content(file);
    // The file contains the password in plain text, so nobody but its owner may read it.
    EXPECT_EQ(fs::status(folder_.At(file)).permissions(),
              fs::perms::owner_read | fs::perms::owner_write);
    EXPECT_TRUE(fs::equivalent(manager_.Text(ID(DIR_PENDING_INFO)),
                               folder_.At("data/ACME%2A Corp%2E/PendingInfo")));

    // A name that is no element would add fields; the old file stays.
    manager_.CallWith(ID(DO_SET_PROFILE_PROPERTY), "a><RequireSign", "x");
    EXPECT_EQ(manager_.Call(ID(DO_SAVE_PROFILE), "ACME* Corp."), 605);
    // The bad property is still set, and the own profile is refused as well, with a code of its
    // own.
    EXPECT_EQ(manager_.Call(ID(DO_SAVE_PROFILE), "self"), 603);

    ASSERT_EQ(Result(ID(DO_GET_PROFILE_TEXT), "ACME* Corp."), "0");
    // second holds what the last call returned and has to be read before the next one.
    EXPECT_TRUE(std::string(static_cast<char*>(manager_.second))
                    .ends_with("/data/</DataDir>\n</PartnerInfo>\n"));
    EXPECT_EQ(manager_.Text(ID(URL)), "http://h/?a=<1>&b");
    EXPECT_EQ(manager_.Text(ID(SSL_CERT_STORE_PASSWORD)), " blanks ");
    EXPECT_EQ(manager_.Number(ID(SIGNING_CERT_STORE_TYPE)), -1);
    manager_.Call(ID(DO_GET_PROFILE_PROPERTY), "Email");  // empty fields are not saved
    EXPECT_EQ(manager_.second, nullptr);
    // The name ".." becomes the folder .%2E, so it stays below the data folder instead of naming
    // its parent.
    EXPECT_EQ(Result(ID(DO_LOAD_PROFILE), ".."),
              "606 No such partner. [..] Directory expected [" + folder_.At("data/.%2E]"));

    // A text that breaks off, the root of a partner in the own profile and an empty file are each
    // refused with 604.
    for (const char* text : {"<MyInfo><Url>cut", "<PartnerInfo/>", ""}) {
        folder_.Put("data/me.cfg", text);
        EXPECT_EQ(manager_.Call(ID(DO_LOAD_PROFILE), "SELF"), 604) << text;
    }
}

TEST_F(ProfileManagerTest, ListsAndDeletesOnlyPartners) {
    // One own profile and two partners, one of them with a name that would be a path if it were
    // not escaped.
    for (const char* name : {"self", "a+b c", "c/../d"}) {
        manager_.Set(ID(URL), name + std::string(" url"));
        ASSERT_EQ(Result(ID(DO_SAVE_PROFILE), name), "0");
    }
    // A folder without a partner.cfg is no partner: it must appear neither in the list nor in the
    // count of 2.
    fs::create_directories(folder_.At("data/stray"));
    std::set<std::string> listed;
    manager_.handler = [&](int event, void** parameters) {
        if (event == ID(ON_PARTNER)) {
            // The string is copied while the event runs. It is the URL of the partner, as the
            // check for "c/../d url" shows.
            listed.insert(static_cast<char*>(parameters[1]));
        }
        return 0;
    };
    // Listing reads the profile of each partner, and this value shows that the properties of the
    // caller come through it unchanged.
    manager_.Set(ID(URL), "not saved");
    EXPECT_EQ(Result(ID(DO_LIST_PARTNERS), ""), "0");
    EXPECT_TRUE(listed.contains("c/../d url"));
    EXPECT_EQ(manager_.Number(ID(PARTNER_COUNT)), 2);
    EXPECT_EQ(manager_.Text(ID(URL)), "not saved");

    // An empty name would lead to the data folder itself. With a partner.cfg there it would look
    // like a partner, and deleting it would take all the others along.
    folder_.Put("data/partner.cfg", "<PartnerInfo/>");
    EXPECT_EQ(Result(ID(DO_DELETE_PROFILE), ""), "606 Partner name not specified.");
    // A link from a partner's folder into another one. Deleting the partner may remove the link
    // but must not follow it, which the file kept proves.
    fs::create_directory_symlink(folder_.At("data/stray"), folder_.At("data/c%2F..%2Fd/link"));
    const std::string kept = folder_.Put("data/stray/kept", "");
    manager_.Set(ID(URL), "of the next one");
    // Deleting what is no partner succeeds and changes nothing, neither the folder nor the
    // properties set for the next profile.
    EXPECT_EQ(Result(ID(DO_DELETE_PROFILE), "stray"), "0");
    EXPECT_EQ(manager_.Text(ID(URL)), "of the next one");
    for (const char* name : {"c/../d", "stray", "Self"}) {
        EXPECT_EQ(Result(ID(DO_DELETE_PROFILE), name), "0");
    }
    // Only "a+b c" is left. "Self" is recognised in any case, and its file is emptied down to the
    // root element, not removed.
    EXPECT_EQ(manager_.Number(ID(PARTNER_COUNT)), 1);
    EXPECT_TRUE(fs::exists(kept));
    EXPECT_EQ(folder_.Content("data/me.cfg"), "<MyInfo>\n</MyInfo>\n");
}

TEST_F(ProfileManagerTest, NoFieldOfOnePartnerIsSavedForAnother) {
    // Saves under the given name with a new URL and tells whether the file contains the e-mail of
    // A. For any name but A, true means that a field has leaked.
    const auto saved = [&](const std::string& name) {
        manager_.Set(ID(URL), "http://b/");
        EXPECT_EQ(Result(ID(DO_SAVE_PROFILE), name), "0");
        return folder_.Content("data/" + name + "/partner.cfg").find("of A") != std::string::npos;
    };
    const auto load = [&] { ASSERT_EQ(Result(ID(DO_LOAD_PROFILE), "A"), "0"); };
    manager_.Set(ID(EMAIL), "of A");
    ASSERT_TRUE(saved("A"));
    // The closing tag is missing, but the field before it is readable, so a loader that fills the
    // properties while it reads would let it through.
    folder_.Put("data/damaged/partner.cfg", "<PartnerInfo><Email>of A</Email>");
    for (const char* missing : {"new", "damaged"}) {
        load();
        EXPECT_EQ(manager_.Call(ID(DO_LOAD_PROFILE), missing), 606);
        // A failed load must leave the properties empty. With those of A still set, the next save
        // would give them to another partner.
        EXPECT_EQ(manager_.Text(ID(EMAIL)), "");
        EXPECT_FALSE(saved(missing));
    }
    load();
    // Partner names differ by case, so "a" is not the loaded "A" and its fields stay. Deleting "A"
    // itself clears them.
    EXPECT_EQ(Result(ID(DO_DELETE_PROFILE), "a"), "0");  // another one
    EXPECT_EQ(manager_.Text(ID(EMAIL)), "of A");
    EXPECT_EQ(Result(ID(DO_DELETE_PROFILE), "A"), "0");
    EXPECT_FALSE(saved("B"));
}

TEST_F(ProfileManagerTest, FindsCertificatesInBytesAndFiles) {
    // Reading the subject is what opens the store, so this tells whether the store, its type and
    // its password fit together.
    const auto loads = [&](int property) {
        return manager_.Text(property).find("CN=") != std::string::npos;
    };
    ASSERT_EQ(manager_.Call(ID(DO_LOAD_PROFILE), "missing"), 606);
    // Looking at a property is no operation of its own: a subject that cannot be found must not
    // replace the error of the last call.
    const std::string failure = manager_.LastError();
    EXPECT_FALSE(loads(ID(SIGNING_CERT_SUBJECT)));  // "MY" alone names none
    EXPECT_EQ(manager_.LastError(), failure);

    fs::copy_file(TEST_DATA "/pki/keyfiles/rsa-openssl.pfx", folder_.At("data/key.pfx"));
    fs::copy_file(TEST_DATA "/pki/keyfiles/leaf.der", folder_.At("data/leaf.der"));
    // Both stores are given as bytes and not as paths, and must come back usable after saving and
    // loading.
    manager_.SetBytes(ID(SIGNING_CERT_STORE), folder_.Content("data/key.pfx"));
    manager_.SetNumber(ID(SIGNING_CERT_STORE_TYPE), 3);
    manager_.Set(ID(SIGNING_CERT_STORE_PASSWORD), "secret");
    manager_.SetBytes(ID(ENCRYPTION_CERT_STORE), folder_.Content("data/leaf.der"));
    manager_.SetNumber(ID(ENCRYPTION_CERT_STORE_TYPE), 7);
    ASSERT_EQ(Result(ID(DO_SAVE_PROFILE), "self"), "0");
    ASSERT_EQ(Result(ID(DO_LOAD_PROFILE), "self"), "0");
    EXPECT_TRUE(loads(ID(SIGNING_CERT_SUBJECT)));
    EXPECT_TRUE(
        manager_.Bytes(ID(ENCRYPTION_CERT_ENCODED)).starts_with("-----BEGIN CERTIFICATE-----"));

    // The file name is relative to the data folder and has line breaks and blanks around it, which
    // are ignored. No store type is given either.
    folder_.Put("data/me.cfg",
                "<MyInfo>\n <SSLCert>\n key.pfx\n "
                "</SSLCert><SSLCertPassword>secret</SSLCertPassword></MyInfo>");
    ASSERT_EQ(Result(ID(DO_LOAD_PROFILE), "self"), "0");
    EXPECT_TRUE(loads(ID(SSL_CERT_SUBJECT)));
    // A new password takes effect at once: the subject found before must not be shown again.
    manager_.Set(ID(SSL_CERT_STORE_PASSWORD), "wrong");
    EXPECT_FALSE(loads(ID(SSL_CERT_SUBJECT)));
}

}  // namespace
