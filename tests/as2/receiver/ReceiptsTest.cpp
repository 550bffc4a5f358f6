// What a receipt says, and its way to the partner when it comes later.
#include <regex>

#include "as2/receiver/ReceiverHost.h"
#include "peers/MailSink.h"

namespace {

// No signed-receipt-protocol is asked for, so the receipt stays unsigned. The list still decides
// the MIC, whose first choice is md5.
constexpr char kAsksForMic[] =
    "Disposition-Notification-Options: signed-receipt-micalg=optional, md5, sha1\r\n";

int SendLater(ReceiverHost& receiver, const std::string& url, const partner::Message& receipt) {
    // The raw call takes pointers without const, hence the casts. The length 0 goes with the
    // strings that end in a null character; the body has its true length, since it may hold null
    // bytes.
    void* arguments[] = {const_cast<char*>(url.c_str()), const_cast<char*>(receipt.body.data()),
                         const_cast<char*>(receipt.headers.c_str())};
    int lengths[] = {0, static_cast<int>(receipt.body.size()), 0};
    return receiver.CallRaw(RECEIVER(DO_SEND_ASYNC_MDN), 3, arguments, lengths);
}

TEST(ReceiptsTest, AnUnsignedOneLetterForLetter) {
    ReceiverHost receiver;
    // A line break within the setting must not start a new field: CR and LF each become a space,
    // which is why two of them stand before the X in the expected text.
    receiver.Config("MDNReportingUA=Tests\r\nX: y");
    ASSERT_EQ(
        receiver.Process(PlainRequest("abc", "AS2-To: \"we two\"\r\n" + std::string(kAsksForMic))),
        0);
    receiver.Config("MDNMessageId=<9@us>");
    // Process has already made a receipt. This call makes it anew with the ID set since then, and
    // drops the empty lines among the added headers, which would otherwise end the header block
    // early.
    ASSERT_EQ(receiver.CallWith(RECEIVER(DO_CREATE_MDN_RECEIPT), "\r\nX-A: b\r\n\r\nX-C: d",
                                "Warning: w\r\n", ""),
              0);
    EXPECT_EQ(
        receiver.Text(RECEIVER(RECEIPT_HEADERS)),
        "AS2-From: \"we two\"\r\nAS2-To: partner\r\nAS2-Version: 1.2\r\n"
        "EDIINT-Features: CEM, multiple-attachments\r\n"
        "Subject: Message Disposition Notification\r\nContent-Description: MIME Message\r\n"
        "Message-ID: <9@us>\r\nContent-Type: multipart/report; "
        "report-type=disposition-notification; boundary=\"MDNBoundary\"\r\nX-A: b\r\nX-C: d\r\n");
    // The MIC is that of `printf abc | openssl md5 -binary | base64`.
    EXPECT_EQ(receiver.Text(RECEIVER(RECEIPT_MDN)),
              "Reporting-UA: Tests  X: y\r\nOriginal-Recipient: rfc822;\"we two\"\r\n"
              "Final-Recipient: rfc822;\"we two\"\r\nOriginal-Message-ID: <1@partner>\r\n"
              "Disposition: automatic-action/MDN-sent-automatically; processed\r\n"
              "Received-Content-MIC: kAFQmDzST7DWlj99KOF/cg==, md5\r\nWarning: w\r\n");
    EXPECT_EQ(receiver.Text(RECEIVER(RECEIPT_MESSAGE)),
              "The incoming message from partner to we two with Id <1@partner> was received "
              "successfully. This is not a guarantee that the message has been processed by the "
              "receiving translator.\r\n");
    // The index counts from 0: AS2-From is 0, Content-Type 7, X-A 8 and X-C 9.
    receiver.SetNumber(RECEIVER(RECEIPT_HEADER_INDEX), 9);
    EXPECT_EQ(receiver.Text(RECEIVER(RECEIPT_HEADER_FIELD)), "X-C");
    const partner::Message seen = partner::Check(receiver.Receipt());
    EXPECT_EQ(seen["signed"] + seen["disposition"], "0processed");

    // A leading @ makes the given fields replace the usual ones; without it, as with the Warning
    // above, they are added at the end.
    ASSERT_EQ(receiver.CallWith(RECEIVER(DO_CREATE_MDN_RECEIPT), "", "@Only: this\r\n", "Mine"), 0);
    EXPECT_EQ(receiver.Text(RECEIVER(RECEIPT_MDN)), "Only: this\r\n");
    EXPECT_PRED2(Has, receiver.Receipt().body, "\r\n\r\nMine\r\n--MDNBoundary\r\n");
}

TEST(ReceiptsTest, SettingsShapeIt) {
    // Each case looks for one piece of text in the receipt, or for its absence when isThere is
    // false. The request asks for md5: the algorithm 2 overrides that with sha1, 4 leaves the MIC
    // out, and 9 falls back to the request.
    const struct {
        std::vector<std::string> settings;
        const char* part;
        bool isThere = true;
    } cases[] = {
        {{"MDNSendingMode=2"}, "Disposition: manual-action/MDN-sent-manually; processed\r\n"},
        {{"MDNSendingMode=5", "MDNWarning=größe"}, "Disposition: processed/Warning: größe\r\n"},
        {{"MDNDisposition=mine"}, "Disposition: mine\r\n"},
        {{"MDNMICAlgorithm=2"}, "MIC: qZk+NkcGgWq6PiVxeFDCbJzQ2J0=, sha1\r\n"},
        {{"MDNMICAlgorithm=4"}, "Received-Content-MIC", false},
        {{"MDNMICAlgorithm=9"}, ", md5\r\n"},
        {{"ReceiptSigningProtocol=1"}, "multipart/signed"},
        {{"AS2VersionOutgoing=1.1", "ResponseSubject=s"},
         "1.1\r\nEDIINT-Features: CEM, multiple-attachments\r\nSubject: s\r\n"},
        {{"RequireAS2To=x"}, "occurred:\r\n\r\nThe sender could not be authenticated.\r\n"},
        {{"RequireAS2To=x", "ErrorReportingFlags=8"}, "; processed\r\n"},
    };
    for (const auto& c : cases) {
        ReceiverHost receiver;
        receiver.Configure(c.settings);
        // The result is not checked, because the cases with RequireAS2To=x are refused on purpose
        // and their receipt is what matters.
        receiver.Process(PlainRequest("abc", kAsksForMic));
        // The text for people has lines too long to travel as they are.
        const std::string all =
            receiver.Receipt().Whole() + receiver.Text(RECEIVER(RECEIPT_MESSAGE));
        EXPECT_EQ(Has(all, c.part), c.isThere) << c.settings[0] << all;
    }
}

TEST(ReceiptsTest, ASignedOneHasAMicAndADigestThatTheHostAllows) {
    // The second string is built from the first, so their order within the declaration counts.
    const std::string protocol = "signed-receipt-protocol=optional, pkcs7-signature",
                      micalg = protocol + "; signed-receipt-micalg=optional, ";
    // The MIC and the signature of a receipt choose their digests separately. A signed message
    // fixes the MIC: signed with sha512 it gets sha-512, while the receipt is signed with sha256.
    // For an unsigned one the first digest asked for counts: of md5, sha384, sha1 the MIC takes
    // md5, but the signature passes over it and takes sha384.
    const struct {
        const char *layers, *digest;
        std::string options;
        const char *allowed, *mic, *signature;
    } cases[] = {
        {"layers=", "digest=sha256", protocol, "", "sha-256", "sha256"},
        {"layers=sign", "digest=sha512", protocol, "", "sha-512", "sha256"},
        {"layers=sign", "digest=sha256", micalg + "md5", "sha-256,sha-512", "sha-256", "sha256"},
        {"layers=sign", "digest=sha256", micalg + "md5, sha-256, sha-512", "sha1, sha256",
         "sha-256", "sha256"},
        {"layers=", "digest=sha256", micalg + "md5, sha384, sha1", "", "md5", "sha384"},
        {"layers=", "digest=sha256", micalg + "sha1", "", "sha1", "sha1"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.layers) + c.options + " allowed: " + c.allowed);
        ReceiverHost receiver;
        receiver.Config(std::string("RequiredSignatureAlgorithms=") + c.allowed);
        // Sends the same message each time and returns the receipt as the partner reads it,
        // whether the message was accepted or refused.
        const auto check = [&](int code) {
            EXPECT_EQ(receiver.Process(
                          partner::Make("order", {c.layers, c.digest, "options=" + c.options})),
                      code)
                << receiver.LastError();
            return partner::Check(receiver.Receipt());
        };
        const partner::Message receipt = check(0);
        EXPECT_TRUE(receipt["mic"].ends_with(std::string(", ") + c.mic)) << receipt["mic"];
        EXPECT_EQ(receipt["digest"], c.signature);
        receiver.Config("RequireAS2To=another");
        // A refused message is answered as well, and its receipt has to be signed with the same
        // digest as before.
        EXPECT_EQ(check(773)["digest"], c.signature);
    }
}

TEST(ReceiptsTest, WithoutARequestOrWithoutAKey) {
    // The plain ComponentHost is used because the constructor of ReceiverHost would already select
    // our key.
    ComponentHost receiver(EXPORTS_OF(AS2Receiver));
    EXPECT_EQ(receiver.Call(2), 306);
    EXPECT_EQ(receiver.Call(9), 0);
    receiver.Call(RECEIVER(DO_CONFIG), "MDNMessageId=@a.b");
    receiver.Call(RECEIVER(DO_CONFIG), "ReceiptSigningProtocol=1");
    // Signing is demanded and there is no key, so the call fails with 741. The text and the report
    // are there nevertheless, as the next lines check.
    EXPECT_EQ(receiver.CallWith(RECEIVER(DO_CREATE_MDN_RECEIPT), "", "", ""), 741);
    EXPECT_EQ(receiver.Text(RECEIVER(RECEIPT_MESSAGE)), "No EDI data has been processed.");
    EXPECT_PRED2(Has, receiver.Bytes(RECEIVER(RECEIPT_CONTENT)), "unexpected-processing-error");
    // A value that starts with @ gives only the part after the generated 36 characters. Its dot
    // comes out as an underscore: @a.b becomes @a_b.
    EXPECT_TRUE(std::regex_search(receiver.Text(RECEIVER(RECEIPT_HEADERS)),
                                  std::regex("Message-ID: <[-0-9a-f]{36}@a_b>\r\n")));
}

TEST(ReceiptsTest, IsPostedLaterToThePathAsItWasWritten) {
    partner::Server server;
    ASSERT_TRUE(server.Start());
    const std::string url = server.Url({"keep"}, "/Mdn/ToKen");
    // Puts the scheme in capitals, as substr(4) cuts off "http". The scheme may be written in any
    // case, but the path /Mdn/ToKen must arrive unchanged.
    const partner::Message request =
        partner::Make("order", {"layers=sign", "async=HTTP" + url.substr(4)});
    ReceiverHost receiver;
    ASSERT_EQ(receiver.Process(request), 0);
    partner::Message receipt = receiver.Receipt();
    EXPECT_FALSE(Has(receipt.headers, "\r\n\r\n"));
    // The headers do not end with an empty line of their own. A host may add one before sending,
    // and it must not slip into the posted body.
    receipt.headers += "\r\n";
    ASSERT_EQ(SendLater(receiver, receiver.Text(RECEIVER(RECEIPT_DELIVERY_OPTION)), receipt), 0)
        << receiver.LastError();
    const partner::Message posted = server.Request();
    EXPECT_EQ(posted["path"], "/Mdn/ToKen");
    EXPECT_EQ(posted.body, receipt.body);
    EXPECT_PRED2(Has, posted.headers, " GMT\r\n");
    EXPECT_PRED2(Has, posted.headers, "User-Agent: Quorvel EDI AS2Receiver Component\r\n");
    EXPECT_EQ(partner::Check(posted)["mic"], request["mic"]);

    // The account in one partner's URL is not sent to the next.
    receiver.Config("AsyncMDNTimeout=-60");
    ASSERT_EQ(SendLater(receiver, "http://a:b@" + url.substr(7), receipt), 0);
    EXPECT_PRED2(Has, server.Request().headers, "Authorization: Basic YTpi\r\n");
    ASSERT_EQ(SendLater(receiver, url, receipt), 0);
    EXPECT_FALSE(Has(server.Request().headers, "Authorization"));
    receiver.Configure({"User=c", "Password=d"});
    ASSERT_EQ(SendLater(receiver, url, receipt), 0);
    EXPECT_PRED2(Has, server.Request().headers, "Authorization: Basic Yzpk\r\n");

    // Each way to fail has its own code: an error status from the server 762, an empty receipt
    // 772, mail with no SMTP server configured 761, and an unknown scheme 702. The message of the
    // last shows the URL in small letters.
    EXPECT_EQ(SendLater(receiver, server.Url({"keep", "status=500"}), receipt), 762);
    EXPECT_EQ(SendLater(receiver, url, {receipt.headers, "", {}}), 772);
    EXPECT_EQ(SendLater(receiver, "mailto:a@b", receipt), 761);
    EXPECT_EQ(SendLater(receiver, "FTP://Host", receipt), 702);
    EXPECT_EQ(receiver.LastError(), "Unrecognized value for ReceiptDeliveryOption: ftp://host");
}

TEST(ReceiptsTest, IsMailedToEveryAddressWithItsSignatureWhole) {
    peers::MailSink server;
    ASSERT_TRUE(server.Start());
    const partner::Message request = partner::Make("order", {"layers=sign"});
    ReceiverHost receiver;
    receiver.Configure(
        {"SMTPServer=127.0.0.1:" + std::to_string(server.Port()), "SMTPFrom=as2@us.invalid"});
    ASSERT_EQ(receiver.Process(request), 0);
    // In SMTP a line with a single dot ends the mail. It has to be doubled on the way and restored
    // by the server, or the text is cut short and the signature no longer fits.
    ASSERT_EQ(receiver.CallWith(RECEIVER(DO_CREATE_MDN_RECEIPT), "", "", "A dot:\n.\nmore"), 0);
    ASSERT_EQ(
        SendLater(receiver, "MailTo:One@partner.invalid;two@partner.invalid", receiver.Receipt()),
        0)
        << receiver.LastError();
    // Two addresses, divided by a semicolon, make one mail with two recipients in its envelope and
    // not two mails.
    ASSERT_EQ(server.Received().size(), 1u);
    const auto [envelope, content] = server.Received()[0];
    EXPECT_EQ(envelope, "as2@us.invalid One@partner.invalid two@partner.invalid");
    const partner::Message seen = partner::Check(partner::Message::Split(content));
    EXPECT_EQ(seen["signed"] + seen["mic"], "1" + request["mic"]);

    receiver.Config("ReceiptSigningProtocol=2");
    ASSERT_EQ(receiver.CallWith(RECEIVER(DO_CREATE_MDN_RECEIPT), "", "", ""), 0);
    ASSERT_EQ(SendLater(receiver, "mailto:a@partner.invalid", receiver.Receipt()), 0);
    const std::string headers = partner::Message::Split(server.Received()[1].content).headers;
    EXPECT_PRED2(Has, headers, "\r\nMIME-Version: 1.0\r\n");
    // The spelling of the name counts here, so the ID of the receipt must be neither rewritten nor
    // joined by a second one from the mail code.
    EXPECT_TRUE(Has(headers, "Message-ID: ") && !Has(headers, "Message-Id: ")) << headers;
    EXPECT_EQ(SendLater(receiver, "mailto:bad@partner.invalid", receiver.Receipt()), 761);
    EXPECT_PRED2(Has, receiver.LastError(), "No such user");
}

TEST(ReceiptsTest, IsPostedOverTlsWhereAHandlerMayDestroyTheReceiver) {
    partner::Server server;
    ASSERT_TRUE(server.Start(TEST_DATA "/tls/untrusted.pem"));
    // The plus turns each name into a plain int, so that the list has a single element type. With
    // 0 the receiver is not destroyed; the other rounds destroy it inside the named event.
    for (const int fatal : {0, +RECEIVER(ON_SSL_SERVER_AUTHENTICATION), +RECEIVER(ON_SSL_STATUS)}) {
        ReceiverHost receiver;
        ASSERT_EQ(receiver.Process(PlainRequest("order")), 0);
        const partner::Message receipt = receiver.Receipt();
        // With no handler to accept it, the untrusted certificate stops the connection before
        // anything is posted.
        EXPECT_EQ(SendLater(receiver, server.Url({"keep"}), receipt), 762);
        receiver.handler = [&](int event, void** values) {
            if (event == fatal) {
                // The receiver goes away while its own send is still running. The send must come
                // back with 762 and post nothing.
                receiver.Destroy();
            } else if (event == RECEIVER(ON_SSL_SERVER_AUTHENTICATION)) {
                // Accepts the server's certificate. In the round for ON_SSL_STATUS this branch
                // still runs, so the connection gets past the certificate before the receiver is
                // destroyed.
                values[4] = QUORVELEDI_INT(1);
            }
            return 0;
        };
        EXPECT_EQ(SendLater(receiver, server.Url({"keep"}), receipt), fatal == 0 ? 0 : 762);
    }
    // Three rounds try six sends. Only the second send of the round with 0 may reach the server as
    // a post.
    EXPECT_EQ(server.PostCount(), 1);
}

}  // namespace
