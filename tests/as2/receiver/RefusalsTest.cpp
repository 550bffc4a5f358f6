// A forged, damaged or unwanted message fails with its code, says so in its receipt, and leaves no
// file.
#include "as2/receiver/ReceiverHost.h"

namespace {

const std::string kOrder(3000, 'x');
constexpr char kAuthentication[] = "processed/Error: authentication-failed";
constexpr char kDecryption[] = "processed/Error: decryption-failed";
constexpr char kIntegrity[] = "processed/Error: integrity-check-failed";
constexpr char kSecurity[] = "processed/Error: insufficient-message-security";
constexpr char kCannotDecrypt[] = "Unable to decrypt message.";
constexpr char kUnexpected[] = "processed/Error: unexpected-processing-error";

void ExpectNothingKept(ReceiverHost& receiver) {
    EXPECT_EQ(FilesIn(receiver.folder.Path()), Files());
    EXPECT_EQ(receiver.Bytes(RECEIVER(EDI_DATA)), "");
    EXPECT_EQ(receiver.Text(RECEIVER(EDI_FILE)), "");
    EXPECT_EQ(receiver.Number(RECEIVER(ATTACHMENT_COUNT)), 0);
}

TEST(RefusalsTest, EachHasItsCodeAndItsReceipt) {
    const struct {
        partner::Options made;
        std::vector<std::string> settings;
        int code, status;
        const char* disposition;
        const char* text = "";
        std::size_t cutOff = 0;
        const char* signer = "partner";
    } cases[] = {
        {{"layers=sign", "signer=stranger"},
         {},
         732,
         0x08,
         kAuthentication,
         "Unable to authenticate signature: The message signature could not be verified."},
        {{"layers=sign", "signer=twin"}, {"AcceptAnySignerCert=1"}, 732, 0x08, kAuthentication},
        {{"layers=sign,tamper"}, {}, 732, 0x08, kAuthentication},
        // Inside an encryption all is one, until a signature has passed.
        {{"layers=sign,encrypt", "signer=twin"}, {}, 712, 0x01, kDecryption, kCannotDecrypt},
        {{"layers=sign,tamper,encrypt"}, {}, 712, 0x01, kDecryption, kCannotDecrypt},
        {{"layers=encrypt"}, {"RequireSign=1"}, 712, 0x01, kDecryption, kCannotDecrypt},
        {{"layers=encrypt", "name="},
         {"InvalidFilenameMDNAction=2"},
         712,
         0x01,
         kDecryption,
         kCannotDecrypt},
        {{"layers=encrypt", "type=multipart/related; boundary=never"},
         {},
         712,
         0x01,
         kDecryption,
         kCannotDecrypt},
        {{"layers=sign,encrypt"}, {}, 712, 0x01, kDecryption, kCannotDecrypt, 0, ""},
        {{"layers=sign,encrypt", "to=other"}, {"RequireAS2To=us"}, 773, 0x08, kAuthentication},
        {{"layers=sign,tamper"}, {"ErrorProcessingFlags=8"}, 196, 0x88, kAuthentication},
        {{"layers=sign"}, {}, 731, 0x80, kUnexpected, "SignerCert was not specified.", 0, ""},
        {{"layers=sign-inside", "pss"}, {"RequirePSS=1"}, 731, 0x80, kUnexpected, "", 0, ""},
        {{"layers=encrypt", "recipient=stranger"}, {}, 197, 0x81, kDecryption},

        {{"layers="},
         {},
         732,
         0x04,
         kIntegrity,
         "Unable to verify content integrity: Missing data (check content-length).",
         1},
        {{"layers=", "encoding=base64"}, {}, 732, 0x04, kIntegrity, "", 5},
        {{"layers=sign"}, {}, 712, 0x01, kDecryption, "Unable to decrypt data: Missing data", 3000},
        {{"layers=sign,encrypt"}, {}, 712, 0x01, kDecryption, "", 16},
        {{"layers=encrypt"}, {"ErrorProcessingFlags=1"}, 732, 0x05, kDecryption, "", 16},
        {{"layers=compress"}, {"ErrorProcessingFlags=5"}, 447, 0x85, kDecryption, "", 2},

        {{"layers=", "to=other"},
         {"RequireAS2To=us"},
         773,
         0x08,
         kAuthentication,
         "Post to unkown trading partner other. Post was from partner."},
        {{"layers="}, {"RequireSign=1"}, 773, 0x80, kUnexpected, "A signature was expected"},
        {{"layers=sign-inside"},
         {"RequireSign=1"},
         773,
         0x40,
         kSecurity,
         "A signature was expected"},
        {{"layers="}, {"RequireEncrypt=1"}, 773, 0x80, kUnexpected, "Encryption was expected"},
        {{"layers=sign"},
         {"RequirePSS=1"},
         773,
         0x40,
         kSecurity,
         "RSASSA-PSS signature scheme was expected, and an RSASSA-PKCS1-v1_5 scheme message was "
         "received."},
        {{"layers="},
         {"RequireOAEP=1"},
         773,
         0x40,
         kSecurity,
         "RSAES-OAEP encryption padding scheme was expected, and an unencrypted message was "
         "received."},
        {{"layers=sign", "digest=sha1"},
         {"RequiredSignatureAlgorithms=sha256"},
         194,
         0x80,
         kUnexpected},

        {{"type=application/pkcs7-mime; smime-type=authEnveloped-data"},
         {},
         446,
         0x80,
         kUnexpected},
        {{"type=multipart/encrypted"}, {}, 711, 0x01, kDecryption},
        {{"layers=sign", "type=multipart/related; boundary=never"}, {}, 282, 0x80, kUnexpected},
        {{"options=signed-receipt-protocol=required, pgp-signature"},
         {},
         733,
         0x10,
         "failed/Failure: unsupported format",
         "Unsupported signature protocol required, pgp-signature requested."},
        {{"options=signed-receipt-micalg=required, rot13"},
         {},
         734,
         0x20,
         "failed/Failure: unsupported MIC-algorithms"},
        // A bit that is allowed and kept silent does not hide a later failure.
        {{"options=signed-receipt-micalg=rot13", "type=multipart/related; boundary=never"},
         {"ErrorProcessingFlags=32", "ErrorReportingFlags=32"},
         282,
         0xA0,
         kUnexpected},
        {{"layers=sign", "name=..\\\\evil"},
         {"InvalidFilenameMDNAction=2"},
         777,
         0x200,
         "failed/Failure: Illegal filename, payload rejected"},
        {{"name="},
         {"InvalidFilenameMDNAction=2"},
         778,
         0x400,
         "failed/Failure: Filename for payload not provided, payload rejected"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.made) + testing::PrintToString(c.settings));
        ReceiverHost receiver(c.signer);
        receiver.Configure(c.settings);
        partner::Message request = partner::Make(kOrder, c.made);
        request.body.resize(request.body.size() - c.cutOff);
        EXPECT_EQ(receiver.Process(request), c.code) << receiver.LastError();
        EXPECT_PRED2(Has, receiver.LastError(), c.text);
        EXPECT_EQ(receiver.Status(), c.status);
        EXPECT_EQ(receiver.Disposition(), c.disposition);
        if (c.text == kCannotDecrypt) {
            EXPECT_EQ(receiver.ReceiptField("Received-Content-MIC"), "");
        }
        ExpectNothingKept(receiver);
    }
}

TEST(RefusalsTest, ALaterAttachmentThatDoesNotDecodeTakesTheOthersBack) {
    const std::string request = PlainRequest(
        "--b\r\n\r\norder\r\n--b\r\n\r\nfirst\r\n"
        "--b\r\nContent-Transfer-Encoding: base64\r\n\r\nnot * base64\r\n--b--\r\n",
        "Content-Type: multipart/related; boundary=b\r\n");
    ReceiverHost receiver;
    for (const std::string& folder : {receiver.folder.At("in"), std::string()}) {
        receiver.Set(RECEIVER(INCOMING_DIRECTORY), folder);
        EXPECT_NE(receiver.Process(request), 0);
        EXPECT_EQ(receiver.Disposition(), kUnexpected);
        ExpectNothingKept(receiver);
    }
}

// Each was once confirmed with the right MIC, while the document was dropped or became noise.
TEST(RefusalsTest, ADocumentThatDecodingWouldLose) {
    const auto part = [](const std::string& text) {
        return "Content-Type: multipart/related; boundary=b\r\n\r\n--b\r\n" + text + "\r\n--b--";
    };
    const std::string base64 = "Content-Transfer-Encoding: base64\r\n\r\n";
    const struct {
        std::string entity;
        int code;
        const char* payload = "";
    } cases[] = {
        {part("ISA*00*order~"), 281},
        {part("ISA*00*order~\r\n\r\nGS*PO~"), 281},
        {part("Content-Type: application/edifact\r\nUNA:+.? 'UNB+UNOA:1'"), 281},
        {base64 + "ISA*00*order~", 26},
        {base64 + std::string(128, '\xE4'), 26},  // no character of base64 at all
        {part(base64 + std::string(64, '\xE4') + "\r\n***"), 26},
        {base64 + "b3JkZXIxM", 26},  // cut inside a group of four
        {part(base64 + "b3JkZXIxM"), 26},
        // These lose nothing.
        {"Content-Type: multipart/related; boundary = b\r\n\r\n--b\r\n\r\norder\r\n--b--", 0,
         "order"},
        {"\r\norder", 0, "order"},
        {"MIME-Version: 1.0\r\nX-Made-By: partner\r\n\r\norder", 0, "order"},
        {"UNA:+.? 'UNB+UNOA:1'\r\n\r\n", 0, "UNA:+.? 'UNB+UNOA:1'\r\n\r\n"},
        {part("Content-Type: text/plain\r\nX-Empty: yes\r\n"), 0},
        {part("Content-Type: text/plain;\r\nname=unfolded\r\n\r\norder"), 0, "order"},
        {base64 + "b3Jk \t\r\nZXI=\n\r\n", 0, "order"},
    };
    const TempFolder sources;
    for (const auto& [entity, code, payload] : cases) {
        SCOPED_TRACE(entity);
        ReceiverHost receiver;
        EXPECT_EQ(receiver.Process(
                      partner::Make("", {"layers=sign", "entity=" + sources.Put("e", entity)})),
                  code);
        EXPECT_EQ(receiver.Disposition(), code == 0 ? "processed" : kUnexpected);
        EXPECT_EQ(receiver.Stored().size(), code == 0 ? 1u : 0u);
        EXPECT_EQ(receiver.Bytes(RECEIVER(EDI_DATA)), payload);
    }
    const std::string none = sources.Put("none", base64 + std::string(128, '\xE4'));
    for (const auto& [layers, code] : {std::pair{"layers=", 26}, {"layers=encrypt", 712}}) {
        ReceiverHost receiver;
        EXPECT_EQ(receiver.Process(partner::Make("", {layers, "entity=" + none})), code) << layers;
        EXPECT_EQ(receiver.Stored(), Files());
    }
    // The signature speaks first.
    const std::string entity = sources.Put("e", base64 + "ISA*00" + std::string(300'000, 'x'));
    EXPECT_EQ(ReceiverHost().Process(partner::Make("", {"layers=sign,tamper", "entity=" + entity})),
              732);
}

TEST(RefusalsTest, WhatAHandlerRequiresOfThePartnerHoldsForThisMessage) {
    const partner::Message request = partner::Make(kOrder, {"layers=sign"});
    for (const auto& c : {std::pair{"RequiredSignatureAlgorithms=sha512", 194},
                          {"RequireEncrypt=1", 773},
                          {"RequirePSS=1", 773}}) {
        ReceiverHost receiver;
        receiver.handler = [&](int event, void**) {
            return event == RECEIVER(ON_SIGNER_CERT_INFO)
                       ? receiver.Call(RECEIVER(DO_CONFIG), c.first)
                       : 0;
        };
        EXPECT_EQ(receiver.Process(request), c.second) << c.first;
        ExpectNothingKept(receiver);
    }
}

TEST(RefusalsTest, ASignatureThatIsALittleOffPassesOnlyWithItsSetting) {
    const std::string request = partner::Make("one\r\ntwo", {"layers=sign"}).Whole();
    const struct {
        std::string_view sent, arrived;
        const char* setting;
    } cases[] = {{"micalg=sha-256", "micalg=sha1", "AcceptAnyHashAlgorithm=1"},
                 {"one\r\n", "one\n", "NormalizeMIC=1"}};
    for (const auto& [sent, arrived, setting] : cases) {
        const std::string changed =
            std::string(request).replace(request.find(sent), sent.size(), arrived);
        ReceiverHost receiver;
        EXPECT_EQ(receiver.Process(changed), 732) << setting;
        receiver.Config(setting);
        EXPECT_EQ(receiver.Process(changed), 0) << setting;
        // As it came.
        EXPECT_EQ(receiver.Stored(),
                  (Files{{"order.edi", Has(arrived, "\n") ? "one\ntwo" : "one\r\ntwo"}}));
    }
}

TEST(RefusalsTest, AKnownIdGetsItsMicOnlyBehindEveryCheck) {
    const partner::Message first = partner::Make(kOrder, {"layers=sign", "id=<7@partner>"});
    ReceiverHost receiver;
    receiver.Set(RECEIVER(LOG_DIRECTORY), receiver.folder.At("logs"));
    receiver.Configure(
        {"DetectDuplicates=1", "RequireSign=1", "RequireAS2To=us", "InvalidFilenameMDNAction=2"});
    ASSERT_EQ(receiver.Process(first), 0);
    int announced = 0;
    receiver.handler = [&](int event, void**) {
        announced += event == RECEIVER(ON_EDI_DATA_INFO);
        return 0;
    };
    const std::pair<partner::Options, int> forgeries[] = {
        {{"layers="}, 773}, {{"layers=sign", "signer=twin"}, 732}, {{"layers=sign", "to=x"}, 773}};
    for (auto [options, code] : forgeries) {
        options.push_back("id=<7@partner>");
        EXPECT_EQ(receiver.Process(partner::Make("other", options)), code);
        EXPECT_PRED2(Has, receiver.Disposition(), "/Error");
        EXPECT_NE(receiver.ReceiptField("Received-Content-MIC"), first["mic"]);
    }
    EXPECT_EQ(
        receiver.Process(partner::Make("other", {"layers=sign", "id=<7@partner>", "digest=sha1"})),
        0);
    EXPECT_EQ(receiver.Disposition(), "processed/Warning: duplicate-document");
    EXPECT_EQ(receiver.ReceiptField("Received-Content-MIC"), first["mic"]);
    EXPECT_EQ(receiver.Text(RECEIVER(EDI_FILE)), "");
    EXPECT_EQ(receiver.Stored(), (Files{{"order.edi", kOrder}}));
    EXPECT_EQ(announced, 0);
}

TEST(RefusalsTest, AnExchangeMeetsTheChecksFirst) {
    const std::string type = "Content-Type: application/ediint-cert-exchange+xml\r\n";
    const std::string headers =
        "Content-Type: multipart/related; boundary=b;\r\n"
        " type=\"application/ediint-cert-exchange+xml\"\r\n";
    const auto exchange = [&](const std::string& xml) {
        return PlainRequest("--b\r\n" + type + "\r\n" + xml + "\r\n--b--\r\n", headers);
    };
    const std::string response = exchange(
        "<EDIINTCertificateExchangeResponse requestId='r1'><TrustResponse>"
        "<CertStatus>Accepted</CertStatus></TrustResponse></EDIINTCertificateExchangeResponse>");
    ReceiverHost receiver;
    std::string events;
    receiver.handler = [&](int event, void** values) {
        events += event == RECEIVER(ON_CEM_RESPONSE) ? static_cast<char*>(values[0]) : "";
        return 0;
    };
    receiver.Config("RequireAS2To=another");
    EXPECT_EQ(receiver.Process(response), 773);
    receiver.Config("RequireAS2To=us");
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(receiver.Process(response), 0) << receiver.LastError();
        EXPECT_EQ(receiver.Config("RequestType"), "2");
        EXPECT_EQ(receiver.Number(RECEIVER(CEM_DETAIL_COUNT)), 1);
    }
    std::string crowded = "<EDIINTCertificateExchangeResponse/>";
    for (int part = 0; part < 1000; ++part) {
        crowded += "\r\n--b\r\n";
    }
    EXPECT_EQ(receiver.Process(exchange(crowded)), 200);
    EXPECT_EQ(receiver.Process(exchange("<Order/>")), 508);
    EXPECT_EQ(receiver.Disposition(), kUnexpected);
    EXPECT_EQ(receiver.Config("RequestType"), "0");
    EXPECT_EQ(events, "r1r1");
    ExpectNothingKept(receiver);
}

}  // namespace
