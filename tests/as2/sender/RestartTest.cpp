/*
 * Checks that a post which broke off can be completed by another sender instance. A post with a
 * restart directory saves a set of files under its Etag, and DO_POST_RESTARTABLE with the same
 * directory and Etag sends what the partner still lacks, from the offset it holds. Prepare has to
 * run before the first post of an instance, as it names the directory and the set. The tests then
 * look at the offset and the bytes that reached the partner, at what the set restores, and at sets
 * that are damaged.
 */
#include "as2/sender/SenderHost.h"

namespace {

namespace fs = std::filesystem;

class RestartTest : public SenderTest {
protected:
    // An empty Etag leaves the naming of the set to the post. Trust is set here because an
    // instance made without a URL has no certificate, and the tests give it nothing else except a
    // URL.
    void Prepare(SenderHost& sender, const std::string& etag = "") {
        sender.Set(SENDER(RESTART_DIRECTORY), folder_.At("sets"));
        sender.Set(SENDER(ETAG), etag);
        sender.Trust("partner");
    }
};

TEST_F(RestartTest, APostThatWasCutGoesOnInANewInstance) {
    const std::string payload = Noise(300000);
    SenderHost first(partner_.Url({"cut=1"}));
    Prepare(first);
    first.Protect("sign,encrypt");
    first.SetBytes(SENDER(EDI_DATA), payload);
    // Three question marks become "Pz8/" in base64, so 48 of them give 64 characters with 16
    // slashes. A slash in a file name would lead into another folder, while the loop below expects
    // all four files directly in this one.
    first.Set(SENDER(AS2_TO), std::string(48, '?') + "x");  // its base64 is long, and has "/"
    EXPECT_NE(first.Post(), "0");
    const std::string etag = first.Text(SENDER(ETAG)), id = first.Text(SENDER(MESSAGE_ID));
    int files = 0;
    for (const auto& file : fs::directory_iterator(folder_.At("sets"))) {
        EXPECT_EQ(file.status().permissions(), fs::perms::owner_read | fs::perms::owner_write);
        ++files;
    }
    EXPECT_EQ(files, 4);

    // Each cut adds to what the partner already holds. The first post left 1 byte, so the next
    // starts at 1, and its 70000 bytes make 70001. "cut=0" adds nothing, so the last one starts at
    // 70001 again and sends the rest.
    for (const auto& [cut, offset] :
         {std::pair{"cut=70000", "1"}, {"cut=0", "70001"}, {"", "70001"}}) {
        SenderHost next;
        Prepare(next, etag);
        next.Set(SENDER(URL), partner_.Url({cut}));
        // *cut is the first character of the option, so it is 0 just for the empty string, the one
        // round that is not cut. "cut=0" starts with a letter and must fail.
        EXPECT_EQ(next.Do(SENDER(DO_POST_RESTARTABLE)) == "0", *cut == 0) << next.LastError();
        EXPECT_EQ(partner_.Request()["offset"], offset);
        EXPECT_EQ(next.Text(SENDER(MESSAGE_ID)), id);
    }
    // Comparing inside EXPECT_TRUE keeps 300000 bytes of noise out of the failure output.
    EXPECT_TRUE(partner_.Part() == payload);

    // The same Etag stands for other bytes now.
    first.Set(SENDER(URL), partner_.Url());
    EXPECT_EQ(first.Post(), "0");
    EXPECT_EQ(first.Text(SENDER(ETAG)), etag);
    EXPECT_EQ(partner_.Request()["offset"], "0");
}

TEST_F(RestartTest, ASetThatNeverArrivedDoesNotGoOnFromAnOlderOne) {
    const std::string payload = Noise(300000);
    SenderHost sender(partner_.Url({"cut=70000"}));
    Prepare(sender);
    // Encryption uses a fresh key for each message, so the second post has other bytes than the
    // first although the payload is the same. Going on at 70000 would join two ciphertexts.
    sender.Protect("encrypt");
    sender.SetBytes(SENDER(EDI_DATA), payload);
    EXPECT_NE(sender.Post(), "0");
    const peers::Port closed;
    sender.Set(SENDER(URL), "http://127.0.0.1:" + std::to_string(closed.Number()));
    EXPECT_NE(sender.Post(), "0");

    SenderHost next(partner_.Url());
    Prepare(next, sender.Text(SENDER(ETAG)));
    ASSERT_EQ(next.Do(SENDER(DO_POST_RESTARTABLE)), "0");
    EXPECT_EQ(partner_.Request()["offset"], "0");
    EXPECT_TRUE(partner_.Part() == payload);
}

TEST_F(RestartTest, TheSetSaysWhatToExpect) {
    SenderHost first(partner_.Url());
    Prepare(first);
    first.Set(SENDER(MDN_DELIVERY_OPTION), "http://us.invalid/mdn");
    first.Set(SENDER(MDN_OPTIONS), "");
    ASSERT_EQ(first.Do(SENDER(DO_POST_RESTARTABLE)), "0");
    EXPECT_TRUE(
        Has(partner_.Request().headers, "Content-Range: bytes 0-6/7\r\nEtag: \"cGFydG5lcg==_"));

    // This instance gets neither payload nor receipt settings, so the restart must take them from
    // the set. The plain post after it has no payload of its own, hence "0-0/0", and the set's id
    // is not used again.
    SenderHost next;
    Prepare(next, first.Text(SENDER(ETAG)));
    ASSERT_EQ(next.Do(SENDER(DO_POST_RESTARTABLE)), "0");
    EXPECT_EQ(partner_.Request()["offset"], "6");  // a post needs one byte at least
    EXPECT_EQ(next.Verify(partner_.Receipt()), 0);
    ASSERT_EQ(next.Post(), "0");
    EXPECT_NE(next.Text(SENDER(MESSAGE_ID)), first.Text(SENDER(MESSAGE_ID)));
    EXPECT_TRUE(Has(partner_.Request().headers, "Content-Range: bytes 0-0/0\r\n"));

    // Of that message alone: the next one asks for what its host has set.
    SenderHost own(partner_.Url());
    Prepare(own, first.Text(SENDER(ETAG)));
    ASSERT_EQ(own.Do(SENDER(DO_POST_RESTARTABLE)), "0");
    EXPECT_EQ(own.Text(SENDER(MDN_DELIVERY_OPTION)), "http://us.invalid/mdn");
    ASSERT_EQ(own.Post(), "0");
    EXPECT_EQ(own.Text(SENDER(MDN_RECEIPT_SIGNING_PROTOCOL)), "application/pkcs7-signature");
}

TEST_F(RestartTest, ADamagedSetIsNotSent) {
    SenderHost sender(partner_.Url());
    Prepare(sender);
    // Each round spoils one file of a new set in turn. A set lacking any of the three must be
    // refused before anything is sent, which the unchanged post count confirms.
    for (const std::string extension : {".body", ".headers", ".info"}) {
        ASSERT_EQ(sender.Post(), "0");
        const int posts = partner_.PostCount();
        const std::string name = "sets/" + sender.Text(SENDER(ETAG)) + extension;
        const std::string refusal = "302 Can not open file: " + folder_.At(name);
        sender.Set(SENDER(ETAG), sender.Text(SENDER(ETAG)));  // else the post has ended it
        if (extension == ".info") {
            // The shortened file still opens, so the refusal carries no system error, unlike the
            // one for the missing file.
            folder_.Put(name, folder_.Content(name).substr(0, 150));
            EXPECT_EQ(sender.Do(SENDER(DO_POST_RESTARTABLE)), refusal);
        }
        fs::remove(folder_.At(name));
        EXPECT_EQ(sender.Do(SENDER(DO_POST_RESTARTABLE)), refusal + " (No such file or directory)");
        // A directory under the file's name keeps the post from writing its set, and a set that
        // cannot be saved stops the post as well. It is removed again so that the next round can
        // write.
        fs::create_directory(folder_.At(name));
        EXPECT_EQ(sender.Post(), refusal + " (Permission denied)");
        fs::remove(folder_.At(name));
        EXPECT_EQ(partner_.PostCount(), posts);
    }
}

}  // namespace
