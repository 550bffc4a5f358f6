// A receipt passes only when the partner gave it for that message.
#include "as2/sender/SenderHost.h"
#include "peers/ScriptedPeer.h"

namespace {

using ReceiptsTest = SenderTest;

// Partner options are plain strings, and these two put a whole field value into the receipt. The
// refusal is expected as 611, the foreign MIC as 522.
constexpr char kRefusal[] = "disposition=processed/error: decryption-failed";
constexpr char kWrongMic[] = "mic=47DEQpj8HBSa+/TImW+5JCeuQeRkm5NMpJWZG3hSuFU=, sha-256";

// Each row holds the options for one partner answer and the code the sender must give for it, 0
// being a pass. The reply test and the later test share the table, so a verdict must not depend on
// how the receipt travelled. Both loops label a failure with options.back(), so a row needs at
// least one option. The forge rows repeat a refusal with one more option: the codes 532, 611, 611
// and 531 show that a forged receipt never turns that refusal into a pass.
const struct {
    partner::Options options;
    int code;
} kReceipts[] = {
    {{"lower", "pss"}, 0},
    {{"coding=gzip"}, 0},
    {{"coding=deflate", "lower"}, 0},
    {{"compress"}, 0},
    {{kRefusal}, 611},
    {{"signer="}, 531},
    {{"signer=stranger"}, 532},
    {{"signer=twin"}, 532},
    {{kWrongMic}, 522},
    {{kRefusal, "forge=before"}, 532},
    {{kRefusal, "forge=after"}, 611},
    {{kRefusal, "forge=preamble"}, 611},
    {{kRefusal, "forge=wrapped"}, 531},
};

// One sender goes through all the rows and only its URL changes, so a verdict that leaked from one
// post into the next would show up as a wrong code in the row after it.
TEST_F(ReceiptsTest, InTheReply) {
    SenderHost sender("");
    for (const auto& c : kReceipts) {
        sender.Set(SENDER(URL), partner_.Url(c.options));
        EXPECT_EQ(sender.Call(SENDER(DO_POST)), c.code) << c.options.back() << sender.LastError();
    }
    sender.Set(SENDER(URL), partner_.Url());
    // Semicolons and quotes separate parameters in a header value. An id made of them must still
    // equal the one the receipt names.
    sender.Set(SENDER(MESSAGE_ID), "a;b=\"c\"@us");
    EXPECT_EQ(sender.Post(), "0");
    sender.Set(SENDER(URL), partner_.Url({"id=<other@us>"}));
    sender.Set(SENDER(MESSAGE_ID), "mine@us");
    EXPECT_EQ(sender.Post(),
              "522 The Message ID returned by the server does not match. Expected: mine@us; "
              "Received: other@us");
    // The post has just failed with 522, yet the fields of the refused receipt are filled in. A
    // host can therefore read what the partner said as well as the reason it was not accepted.
    EXPECT_EQ(sender.Text(SENDER(MDN_RECEIPT_MESSAGE)), "Seen by the partner.\r\n");
    EXPECT_EQ(sender.Text(SENDER(MDN_RECEIPT_SIGNING_PROTOCOL)), "application/pkcs7-signature");
    EXPECT_EQ(sender.Config("MDNDisposition"),
              "automatic-action/MDN-sent-automatically; processed");
    // The index picks the header that the next two reads return, so it has to be set before them.
    sender.SetNumber(SENDER(MDN_RECEIPT_HEADER_INDEX), 1);
    EXPECT_EQ(sender.Text(SENDER(MDN_RECEIPT_HEADER_FIELD)) +
                  sender.Text(SENDER(MDN_RECEIPT_HEADER_VALUE)),
              "AS2-Frompartner");

    // The last receipt does not serve for a reply without one.
    sender.Set(SENDER(MDN_OPTIONS), "");
    // The same wrong MIC gave 522 in the table. With empty receipt options the post passes.
    sender.Set(SENDER(URL), partner_.Url({kWrongMic}));
    EXPECT_EQ(sender.Post(), "0");
    // Here the reply brings no receipt although MDN_TO asks for one, which gives 533. Once MDN_TO
    // is empty nothing is asked for, and the same reply is a success.
    sender.Set(SENDER(URL), partner_.Url({"keep"}));
    EXPECT_EQ(sender.Call(SENDER(DO_POST)), 533);
    sender.Set(SENDER(MDN_TO), "");
    EXPECT_EQ(sender.Post(), "0");
}

// With a delivery URL the post itself returns 0 in every row, and the verdict comes from a second
// instance that shares nothing with the first but the info folder. That instance has empty receipt
// options, so codes such as 531 for "signer=" can come out only if the options were saved with the
// message.
TEST_F(ReceiptsTest, LaterInANewInstance) {
    SenderHost sender("");
    sender.Set(SENDER(MDN_DELIVERY_OPTION), "http://us.invalid/mdn");
    sender.Set(SENDER(ASYNC_MDN_INFO_DIR), folder_.At("info"));
    // The info file is written with tags, so a value with angle brackets and an ampersand has to
    // be escaped there and read back unchanged.
    sender.Config("CustomData=<A & B>");
    for (const auto& c : kReceipts) {
        SCOPED_TRACE(c.options.back());
        sender.Set(SENDER(URL), partner_.Url(c.options));
        ASSERT_EQ(sender.Post(), "0");
        SenderHost later(partner_.Url());
        later.Set(SENDER(ASYNC_MDN_INFO_DIR), folder_.At("info"));
        later.Set(SENDER(MDN_OPTIONS), "");
        EXPECT_EQ(later.Config("MDNFile=" + folder_.Put("mdn", partner_.Receipt().Whole())), "");
        EXPECT_EQ(later.Verify(partner_.Receipt()), c.code) << later.LastError();
        EXPECT_EQ(later.Text(SENDER(MESSAGE_ID)), sender.Text(SENDER(MESSAGE_ID)));
        EXPECT_EQ(later.Config("CustomData"), "<A & B>");
        // Verification has put the id of the old message into MESSAGE_ID. The next message must
        // get a new one, or two messages would share an id and with it an info file.
        ASSERT_EQ(later.Config("PostToFile=/dev/null"), "");
        EXPECT_NE(later.Text(SENDER(MESSAGE_ID)), sender.Text(SENDER(MESSAGE_ID)));
    }
}

// Some partners hash text with CR LF, and sign their receipts so, whatever the line ends that
// travel.
TEST_F(ReceiptsTest, OfTextRepeatItsMicInEitherForm) {
    // A lone LF makes the first payload differ from its CR LF form, so the setting decides there:
    // 0 gives a match and 1 gives 522. The last payload already has CR LF throughout, so both
    // forms have the same MIC and it passes even with 1.
    const struct {
        const char *payload, *label;
        int code;
    } cases[] = {{"UNB'\nUNZ'\r\n", "0", 0}, {"UNB'\nUNZ'\r\n", "1", 522}, {"UNB'\r\n", "1", 0}};
    for (const auto& c : cases) {
        for (const bool isLater : {false, true}) {
            SCOPED_TRACE(testing::Message() << c.payload << c.label << isLater);
            SenderHost sender(partner_.Url({"text"}));
            sender.Protect("sign");
            sender.SetBytes(SENDER(EDI_DATA), c.payload);
            sender.Config(std::string("SendContentTransferEncoding=") + c.label);
            sender.Set(SENDER(ASYNC_MDN_INFO_DIR), folder_.At("info"));
            sender.Set(SENDER(MDN_DELIVERY_OPTION), isLater ? "http://us.invalid/mdn" : "");
            EXPECT_EQ(sender.Call(SENDER(DO_POST)), isLater ? 0 : c.code) << sender.LastError();
            if (isLater) {
                // This instance holds the default payload "ISA*00~" and not the text that was
                // posted, so the MICs it accepts have to come from the info folder.
                SenderHost later("");
                later.Set(SENDER(ASYNC_MDN_INFO_DIR), folder_.At("info"));
                EXPECT_EQ(later.Verify(partner_.Receipt()), c.code) << later.LastError();
            }
        }
    }
}

// The id "../a" is stored as "%2E.%2Fa": the leading dot and the slash are escaped, and the second
// dot can stay. The result is a single name without a separator, so it remains inside the folder.
TEST_F(ReceiptsTest, AnIdCannotChooseAFileOutsideTheFolder) {
    SenderHost sender(partner_.Url());
    sender.Set(SENDER(MDN_DELIVERY_OPTION), "http://us.invalid/mdn");
    sender.Set(SENDER(ASYNC_MDN_INFO_DIR), folder_.At("info"));
    sender.Set(SENDER(MESSAGE_ID), "../a");
    sender.Set(SENDER(MDN_OPTIONS), "");
    ASSERT_EQ(sender.Post(), "0");
    EXPECT_EQ(folder_.Content("info/%2E.%2Fa"),
              "<AsyncMDNVerificationData>\n<OriginalContentMIC>" +
                  sender.Text(SENDER(ORIGINAL_CONTENT_MIC)) +
                  ", sha-256\r\n</OriginalContentMIC>\n<OriginalMDNOptions></OriginalMDNOptions>\n"
                  "</AsyncMDNVerificationData>\n");

    // No signature was asked for, so none is demanded; but the next message asks for one.
    SenderHost later;
    EXPECT_EQ(later.Do(SENDER(DO_VERIFY_RECEIPT)), "533 No MDN was specified.");
    later.Set(SENDER(ASYNC_MDN_INFO_DIR), folder_.At("info"));
    EXPECT_EQ(later.Verify(partner_.Receipt()), 0);
    // The empty options in the info file served for that one receipt. The instance still has its
    // own for the messages it sends next.
    EXPECT_NE(later.Text(SENDER(MDN_OPTIONS)), "");
    EXPECT_EQ(later.Text(SENDER(AS2_TO)), "partner");
    // "info/../a" is the place the raw id would lead to. With the file moved there the
    // verification must fail with 615, which shows that reading escapes the id just as writing
    // does.
    std::filesystem::rename(folder_.At("info/%2E.%2Fa"), folder_.At("a"));
    EXPECT_EQ(later.Verify(partner_.Receipt()), 615);

    // Both instances need the setting, because each works out the file name from the id by itself.
    sender.Config("HashLogNames=1");
    later.Config("HashLogNames=1");
    ASSERT_EQ(sender.Post(), "0");
    EXPECT_EQ(later.Verify(partner_.Receipt()), 0);
    EXPECT_EQ(later.Config("EncodedMessageId").size(), 40u);
}

TEST_F(ReceiptsTest, LaterWithoutAFolder) {
    SenderHost sender(partner_.Url());
    sender.Set(SENDER(MDN_DELIVERY_OPTION), "http://us.invalid/mdn");
    ASSERT_EQ(sender.Post(), "0");
    const std::string firstMic = sender.Text(SENDER(ORIGINAL_CONTENT_MIC));
    ASSERT_EQ(sender.Post(), "0");
    // Equal payloads have equal MICs: only the id tells their receipts apart.
    EXPECT_EQ(sender.Verify(partner_.Receipt(1)), 522);
    EXPECT_EQ(sender.Verify(partner_.Receipt(2)), 0);
    // The value is the same as before, as equal payloads have equal MICs. What counts is that the
    // host has set it: the id of the last post no longer binds, and the first receipt passes.
    EXPECT_EQ(sender.Set(SENDER(ORIGINAL_CONTENT_MIC), firstMic), 0);
    EXPECT_EQ(sender.Verify(partner_.Receipt(1)), 0);

    SenderHost later("");
    // The separator is there, but no header stands before it, and that is refused like a missing
    // one.
    EXPECT_EQ(later.Config("MDNFile=" + folder_.Put("mdn", "\r\n\r\nx")),
              "302 Can not find headers separator(CRLFCRLF) of MDN file.");
    ASSERT_EQ(later.Config("MDNFile=" + folder_.Put("mdn", partner_.Receipt(1).Whole())), "");
    EXPECT_EQ(later.Call(SENDER(DO_VERIFY_RECEIPT)), 524);  // there is no MIC to compare
    later.Set(SENDER(MESSAGE_ID), "another");
    later.Set(SENDER(ORIGINAL_CONTENT_MIC), firstMic);
    EXPECT_EQ(later.Call(SENDER(DO_VERIFY_RECEIPT)), 522);
    // Verification leaves the id named by the receipt in MESSAGE_ID, even when it ends in 522.
    // Setting that value as the host's own makes the two agree.
    later.Set(SENDER(MESSAGE_ID), later.Text(SENDER(MESSAGE_ID)));
    EXPECT_EQ(later.Do(SENDER(DO_VERIFY_RECEIPT)), "0");
    partner::Message other = partner_.Receipt(1);
    // Spaces around the equals sign must not hide the boundary. The 9 is the length of
    // "boundary=".
    other.headers.replace(other.headers.find("boundary="), 9, "boundary = ");
    EXPECT_EQ(later.Verify(other), 0) << later.LastError();

    later.Config("RequiredSignatureAlgorithms=sha-512");
    EXPECT_EQ(later.Call(SENDER(DO_VERIFY_RECEIPT)), 532);
    // A fresh copy is needed, as the last one was edited. The demand for sha-512 is still in
    // force, so 502 and 611 below are decided before the algorithm is looked at.
    other = partner_.Receipt(1);
    other.headers.replace(other.headers.find("pkcs7-signature"), 15, "pgp-signature");
    EXPECT_EQ(later.Verify(other), 502);
    EXPECT_EQ(later.Verify({"Content-Type: text/plain\r\n", "OK", {}}), 611);
}

TEST_F(ReceiptsTest, NoMessageGoesToANameThatAReceiptHasShown) {
    SenderHost sender(partner_.Url());
    ASSERT_EQ(sender.Post(), "0");
    partner::Message receipt = partner_.Receipt();
    // The 17 characters are "AS2-From: partner". Verification shows the new name in AS2_TO, but
    // the next post still goes to the name the host set, until the host sets another.
    receipt.headers.replace(receipt.headers.find("AS2-From: partner"), 17, "AS2-From: other");
    EXPECT_EQ(sender.Verify(receipt), 0);  // nobody signs the headers
    EXPECT_EQ(sender.Text(SENDER(AS2_TO)), "other");
    ASSERT_EQ(sender.Post(), "0");
    EXPECT_EQ(partner_.Request()["to"], "partner");
    EXPECT_EQ(sender.Verify(receipt), 522);
    sender.Set(SENDER(AS2_TO), "next");
    ASSERT_EQ(sender.Post(), "0");
    EXPECT_EQ(partner_.Request()["to"], "next");
}

TEST_F(ReceiptsTest, OnlyTheHostChoosesWhoMaySign) {
    SenderHost sender(partner_.Url({"signer=stranger"}));
    sender.Trust("");
    const std::string unknown =
        "532 Signature could be verified using the certificate included in the response, but "
        "authenticity could not be established.";
    EXPECT_EQ(sender.Post(), unknown);
    sender.Config("AcceptAnySignerCert=1");
    EXPECT_EQ(sender.Post(), "0");
    EXPECT_EQ(sender.Text(SENDER(RECEIPT_SIGNER_CERT_SUBJECT)), "CN=stranger");
    // The accepted post left the stranger's subject in RECEIPT_SIGNER_CERT_SUBJECT. Being shown
    // there must not make that certificate trusted once the setting is off again.
    sender.Config("AcceptAnySignerCert=0");
    EXPECT_EQ(sender.Post(), unknown);

    // A certificate that its store lacks is neither any other there nor none.
    sender.SetBytes(SENDER(RECEIPT_SIGNER_CERT_STORE), ReadFile(partner::KeyFile("stranger.crt")) +
                                                           ReadFile(partner::KeyFile("us.crt")));
    sender.SetNumber(SENDER(RECEIPT_SIGNER_CERT_STORE_TYPE), SenderHost::kPemFile);
    // The store holds two certificates and neither is the partner's. Set reports 272, and the post
    // then fails with 618 instead of going on as if no certificate had been chosen. Trust("")
    // afterwards clears this choice.
    EXPECT_EQ(sender.Set(SENDER(RECEIPT_SIGNER_CERT_SUBJECT), "CN=partner"), 272);
    EXPECT_EQ(sender.Post(), "618 Cannot find specified certificate.");
    sender.Trust("");

    sender.Encrypt();  // the recipient is the last resort
    EXPECT_EQ(sender.Call(SENDER(DO_POST)), 532);
    sender.Set(SENDER(URL), partner_.Url());
    EXPECT_EQ(sender.Post(), "0");
    SenderHost later;
    later.Encrypt();
    // There is no info folder here, so the MIC is handed over by hand. The recipient certificate
    // is all this instance has to recognise the signer by.
    later.Set(SENDER(ORIGINAL_CONTENT_MIC), sender.Text(SENDER(ORIGINAL_CONTENT_MIC)));
    EXPECT_EQ(later.Verify(partner_.Receipt()), 0);
}

TEST(ReplyLimitTest, ASilentPartnerIsATimeout) {
    const peers::ScriptedPeer server({.onConnection = [](auto& connection) {
        // Once the whole payload has arrived, waiting for one more byte keeps the connection open
        // without an answer, so the sender's own time limit has to end the post.
        connection.ReadThrough("ISA*00~");
        connection.Read(1);
    }});
    SenderHost sender("http://127.0.0.1:" + std::to_string(server.Port()));
    sender.SetNumber(SENDER(TIMEOUT), 1);
    EXPECT_EQ(sender.Post(), "301 Error posting data: [301] Timeout.");
}

TEST(ReplyLimitTest, AReplyIsNotInflatedWithoutEnd) {
    // 65 << 20 is 68157440 bytes of one letter, which gzip packs into a small body. Content-Length
    // gives the packed size, so the limit has to count inflated bytes. The string is declared
    // before the server because the handler refers to it.
    const std::string bomb = peers::Run({{"gzip", "-1"}}, std::string(65 << 20, 'a')).output;
    const peers::ScriptedPeer server({.onConnection = [&](auto& connection) {
        connection.ReadThrough("ISA*00~");
        connection.Send("HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\nContent-Length: " +
                        std::to_string(bomb.size()) + "\r\n\r\n" + bomb);
    }});
    SenderHost sender("http://127.0.0.1:" + std::to_string(server.Port()));
    EXPECT_EQ(sender.Post(),
              "151 Error posting data: [151] HTTP protocol error. The response is too large.");
}

}  // namespace
