// The ways in which a request comes in, and what one request leaves to the next.
#include "as2/receiver/ReceiverHost.h"

namespace {

TEST(RequestsTest, AHeaderBlockEndsWithin5002Bytes) {
    const auto ofLength = [](std::size_t length) {
        return "X: " + std::string(length - 7, 'x') + "\r\n\r\n";
    };
    const std::pair<std::string, int> cases[] = {
        {ofLength(5002), 0}, {ofLength(5003), 702}, {"A: b\n\nbody", 702},
        {"", 702},           {"A: b\r", 703},
    };
    ReceiverHost receiver;
    EXPECT_EQ(receiver.Call(RECEIVER(DO_PARSE_REQUEST)), 704);
    for (const auto& [request, code] : cases) {
        EXPECT_EQ(receiver.Process(request), code) << request.size();
        EXPECT_EQ(receiver.Disposition() == "processed", code == 0);
        receiver.Config("RequestFile=" + receiver.folder.Put("request", request));
        EXPECT_EQ(receiver.Call(RECEIVER(DO_READ_REQUEST)), code) << request.size();
        receiver.Config("RequestFile=");
    }
    receiver.Config("RequestFile=" + receiver.folder.At("missing"));
    EXPECT_EQ(receiver.Call(RECEIVER(DO_PROCESS_REQUEST)), 751);
}

TEST(RequestsTest, TheFieldsComeFromTheHeaders) {
    ReceiverHost receiver;
    receiver.SetBytes(
        RECEIVER(REQUEST),
        "POST /as2 HTTP/1.1\r\nas2-from: \"A \\\"B\\\"\"\r\nAS2-To:\tu\\s \t\r\n"
        "AS2-Version: 1.1\r\nMessage-Id: <1@a>\r\nDisposition-Notification-To: a@b\r\n"
        "Receipt-Delivery-Option: http://a/B\r\n"
        "Disposition-Notification-Options: signed-receipt-protocol=optional, "
        "pkcs7-signature;\r\n signed-receipt-micalg = optional, SHA-256, sha1\r\n\r\n");
    ASSERT_EQ(receiver.Call(RECEIVER(DO_READ_REQUEST)), 0);
    std::string fields;
    for (const int id : {RECEIVER(AS2_FROM), RECEIVER(AS2_TO), RECEIVER(MESSAGE_ID),
                         RECEIVER(MDN_TO), RECEIVER(RECEIPT_DELIVERY_OPTION)}) {
        fields += receiver.Text(id) + "|";
    }
    EXPECT_EQ(fields, "A \"B\"|u\\s|<1@a>|a@b|http://a/B|");
    EXPECT_EQ(receiver.Config("AS2VersionIncoming"), "1.1");
    EXPECT_EQ(receiver.Config("RequestedSignatureProtocol"), "optional, pkcs7-signature");
    EXPECT_EQ(receiver.Config("RequestedMICAlgorithms"), " optional, sha-256, sha1");
    EXPECT_EQ(receiver.Number(RECEIVER(REQUEST_HEADER_COUNT)), 7);
    EXPECT_EQ(receiver.Status(), 0x8000);
}

TEST(RequestsTest, AFileIsReadOnceOrAgainAndNeverKeepsItsHeadersAsPayload) {
    const partner::Message request = partner::Make(std::string(9000, 'x'));
    ReceiverHost receiver;
    receiver.Config("RequestFile=" + receiver.folder.Put("request", request.Whole()));
    for (int reads = 0; reads < 3; ++reads) {
        for (int read = 0; read < reads; ++read) {
            ASSERT_EQ(receiver.Call(RECEIVER(DO_READ_REQUEST)), 0);
        }
        ASSERT_EQ(receiver.Call(RECEIVER(DO_PROCESS_REQUEST)), 0) << reads;
        EXPECT_EQ(receiver.ReceiptField("Received-Content-MIC"), request["mic"]) << reads;
    }
}

TEST(RequestsTest, TheRequestThatWasWrittenLastIsRead) {
    ReceiverHost receiver;
    const std::string file = receiver.folder.Put("request", PlainRequest("of the file"));
    const auto read = [&](bool reads) {
        EXPECT_TRUE(!reads || receiver.Call(RECEIVER(DO_READ_REQUEST)) == 0);
        EXPECT_EQ(receiver.Call(RECEIVER(DO_PROCESS_REQUEST)), 0) << receiver.LastError();
        return receiver.Bytes(RECEIVER(EDI_DATA));
    };
    for (const bool reads : {true, false}) {
        receiver.Config("RequestFile=" + file);
        receiver.SetBytes(RECEIVER(REQUEST), "");  // only removes itself
        EXPECT_EQ(read(reads), "of the file");
        receiver.SetBytes(RECEIVER(REQUEST), PlainRequest("in memory"));
        EXPECT_EQ(read(reads), "in memory");
        receiver.Config("RequestFile=" + file);
        EXPECT_EQ(read(reads), "of the file");
        // The next message has no payload.
        receiver.Set(RECEIVER(REQUEST_HEADERS_STRING), "AS2-From: a\r\nAS2-To: us\r\n");
        receiver.SetBytes(RECEIVER(REQUEST), "");
        EXPECT_EQ(read(reads), "");
        receiver.SetNumber(RECEIVER(REQUEST_HEADER_COUNT), 0);
    }
}

TEST(RequestsTest, HeadersOfTheBytesGoWithThemAndThoseOfTheHostStay) {
    ReceiverHost receiver;
    // Read, but never parsed.
    receiver.SetBytes(RECEIVER(REQUEST), PlainRequest("refused", "AS2-From: stranger\r\n"));
    ASSERT_EQ(receiver.Call(RECEIVER(DO_READ_REQUEST)), 0);
    ASSERT_EQ(receiver.Process(PlainRequest("one")), 0);
    EXPECT_EQ(receiver.Text(RECEIVER(AS2_FROM)), "partner");
    EXPECT_EQ(receiver.Bytes(RECEIVER(EDI_DATA)), "one");

    EXPECT_EQ(receiver.Set(RECEIVER(REQUEST_HEADER_VALUE), "late", 0), 432);
    receiver.Set(RECEIVER(REQUEST_HEADERS_STRING), "AS2-From: old\r\nMessage-ID: <old>\r\n");
    receiver.Set(RECEIVER(REQUEST_HEADERS_STRING), "AS2-From: a\nAS2-To: us\n");
    ASSERT_EQ(receiver.Process("X: two\r\n\r\n"), 0);
    EXPECT_EQ(receiver.Text(RECEIVER(MESSAGE_ID)), "");
    EXPECT_EQ(receiver.Bytes(RECEIVER(EDI_DATA)), "X: two\r\n\r\n");

    receiver.SetNumber(RECEIVER(REQUEST_HEADER_COUNT), 3);
    receiver.Set(RECEIVER(REQUEST_HEADER_VALUE), "b", 0);
    receiver.Set(RECEIVER(REQUEST_HEADER_FIELD), "Message-ID", 2);
    receiver.Set(RECEIVER(REQUEST_HEADER_VALUE), "<3>\r\nDisposition: forged", 2);
    EXPECT_EQ(receiver.Text(RECEIVER(REQUEST_HEADERS_STRING)),
              "AS2-From: b\r\nAS2-To: us\r\nMessage-ID: <3>  Disposition: forged\r\n");
    ASSERT_EQ(receiver.Process("three"), 0);
    EXPECT_EQ(receiver.Text(RECEIVER(AS2_FROM)), "b");
    EXPECT_EQ(receiver.Disposition(), "processed");
}

TEST(RequestsTest, NothingOfARequestReachesTheNext) {
    ReceiverHost receiver;
    receiver.Set(RECEIVER(LOG_DIRECTORY), receiver.folder.At("logs"));
    receiver.Config("InvalidFilenameMDNAction=1");
    ASSERT_EQ(
        receiver.Process(partner::Make("order", {"layers=sign,compress,encrypt", "async=http://a/",
                                                 "attachment1=" + receiver.folder.Put("a", "a")})),
        0);
    EXPECT_NE(receiver.Config("MDNWarning"), "");
    receiver.SetBytes(RECEIVER(REQUEST), "no headers");
    for (const int id :
         {RECEIVER(AS2_FROM), RECEIVER(MESSAGE_ID), RECEIVER(MDN_TO), RECEIVER(EDI_DATA),
          RECEIVER(RECEIPT_DELIVERY_OPTION), RECEIVER(EDI_FILE), RECEIVER(RECEIPT_MIC),
          RECEIVER(RECEIPT_CONTENT), RECEIVER(RECEIPT_HEADERS), RECEIVER(LOG_FILE)}) {
        EXPECT_EQ(receiver.Text(id), "") << id;
    }
    for (const char* name : {"MDNWarning", "SignatureType", "EncryptionType", "DebugInfo",
                             "SenderSignatureScheme", "RequestedMICAlgorithms"}) {
        EXPECT_EQ(receiver.Config(name), "") << name;
    }
    EXPECT_EQ(receiver.Number(RECEIVER(ATTACHMENT_COUNT)), 0);
    EXPECT_EQ(receiver.Number(RECEIVER(COMPRESSION_FORMAT)), 0);
    EXPECT_EQ(receiver.Status(), 0x8000);
}

// --- Profiles ---

std::string Profile(const char* root, const std::string& dataDir, const std::string& name,
                    const std::string& fields) {
    return "<" + std::string(root) + "><Organization>" + name + "</Organization>" + fields +
           "<DataDir>" + dataDir + "</DataDir></" + root + ">";
}

std::string Certificate(const std::string& role, const char* file) {
    return "<" + role + "Cert>" + partner::KeyFile(file) + "</" + role + "Cert>";
}

TEST(RequestsTest, OneInstanceServesPartnersInTurnAndMixesNothing) {
    ReceiverHost receiver("");
    const std::string tree = receiver.folder.At("tree");
    const auto apply = [&](const std::string& name, const std::string& fields) {
        return receiver.Call(RECEIVER(DO_APPLY_PARTNER_PROFILE),
                             Profile("PartnerInfo", tree, name, fields));
    };
    const partner::Message ofA = partner::Make("of a", {"layers=sign", "from=a"});
    const partner::Message ofB =
        partner::Make("of b", {"layers=sign", "from=b", "signer=stranger"});
    const std::string a = Certificate("Signing", "partner.crt") + "<RequireSign>true</RequireSign>";

    ASSERT_EQ(apply("a", a), 0) << receiver.LastError();
    EXPECT_EQ(receiver.Process(ofA), 0);
    ASSERT_EQ(apply("b", Certificate("Encryption", "stranger.crt")), 0);
    EXPECT_EQ(receiver.Text(RECEIVER(PARTNER_CERT_SUBJECT)), "CN=stranger");
    EXPECT_EQ(receiver.Config("RequireSign"), "1");
    EXPECT_EQ(receiver.Process(ofB), 0);
    EXPECT_EQ(receiver.Process(ofA), 732);
    EXPECT_EQ(FilesIn(tree + "/a/Incoming"), (Files{{"order.edi", "of a"}}));
    EXPECT_EQ(FilesIn(tree + "/b/Incoming"), (Files{{"order.edi", "of b"}}));
    EXPECT_EQ(receiver.Text(RECEIVER(LOG_DIRECTORY)), tree + "/b/Logs/Received/");

    // A profile without a certificate, or with one that does not load, inherits none.
    for (const auto& [fields, code] :
         {std::pair{std::string(), 0}, {Certificate("Signing", "missing.crt"), 607}}) {
        ASSERT_EQ(apply("a", a), 0);
        EXPECT_EQ(apply("c", fields), code);
        EXPECT_EQ(receiver.Process(ofA), 731);
    }
    EXPECT_EQ(receiver.Text(RECEIVER(INCOMING_DIRECTORY)), receiver.folder.At("in"));
    EXPECT_EQ(receiver.Text(RECEIVER(LOG_DIRECTORY)), "");

    // What the host has written since stays.
    ASSERT_EQ(apply("a", a), 0);
    receiver.Set(RECEIVER(INCOMING_DIRECTORY), "later");
    ASSERT_EQ(receiver.Call(RECEIVER(DO_APPLY_PARTNER_PROFILE), "<PartnerInfo></PartnerInfo>"), 0);
    EXPECT_EQ(receiver.Text(RECEIVER(INCOMING_DIRECTORY)), "later");
}

// Only a certificate for signatures asks for signatures, and a handler's choice is for its message.
TEST(RequestsTest, APlainMessageFollowsASignedOne) {
    const partner::Message order = partner::Make("order", {"layers=sign"});
    for (const bool byProfile : {false, true}) {
        ReceiverHost receiver("", false);
        const auto choose = [&](const char* role, const char* file = "partner.crt") {
            return byProfile ? receiver.Call(RECEIVER(DO_APPLY_PARTNER_PROFILE),
                                             Profile("PartnerInfo", receiver.folder.At("tree"), "a",
                                                     Certificate(role, file)))
                             : receiver.SetBytes(RECEIVER(SIGNER_CERT_ENCODED),
                                                 ReadFile(partner::KeyFile(file)));
        };
        receiver.handler = [&](int event, void**) {
            return event == RECEIVER(ON_SIGNER_CERT_INFO) ? choose("Signing") : 0;
        };
        EXPECT_EQ(receiver.Process(order), 0) << receiver.LastError();
        EXPECT_EQ(receiver.Text(RECEIVER(SIGNER_CERT_SUBJECT)), "CN=partner");
        EXPECT_EQ(receiver.Process(PlainRequest("plain")), 0) << receiver.LastError();
        EXPECT_EQ(receiver.Text(RECEIVER(SIGNER_CERT_SUBJECT)), "");

        receiver.handler = {};
        EXPECT_EQ(receiver.Process(order), 731);
        ASSERT_EQ(choose("Encryption"), 0);
        EXPECT_EQ(receiver.Process(order), 0);
        EXPECT_EQ(receiver.Process(PlainRequest("plain")), byProfile ? 0 : 773);
        // What the host has chosen itself is there again behind a handler's choice.
        ASSERT_EQ(choose("Signing"), 0);
        receiver.handler = [&](int event, void**) {
            return event == RECEIVER(ON_SIGNER_CERT_INFO) ? choose("Signing", "stranger.crt") : 0;
        };
        EXPECT_EQ(receiver.Process(partner::Make("order", {"layers=sign", "signer=stranger"})), 0);
        EXPECT_EQ(receiver.Process(PlainRequest("plain")), 773);
    }
}

// The next request finds what it would find in a new instance whose host has done the same.
TEST(RequestsTest, WhatAHandlerAppliesIsForItsMessageAlone) {
    using Step = std::function<int(ReceiverHost&)>;
    const TempFolder folder;
    std::filesystem::create_directories(
        folder.At("b/Incoming"));  // shown with a slash from then on
    const partner::Message order = partner::Make("signed", {"layers=sign"});
    const auto applying = [&](const char* name, const std::string& fields) {
        return [=, &folder](ReceiverHost& receiver) {
            return receiver.Call(RECEIVER(DO_APPLY_PARTNER_PROFILE),
                                 Profile("PartnerInfo", folder.Path(), name, fields));
        };
    };
    const Step nothing = [](ReceiverHost&) { return 0; };
    const Step known =
        applying("a", Certificate("Signing", "partner.crt") + Certificate("SSL", "partner.crt"));
    const Step choices[] = {known, applying("broken", Certificate("Signing", "missing.crt")),
                            applying("damaged", "<"), [&](ReceiverHost& receiver) {
                                receiver.Config("InSitu-Request-Dir=somewhere");
                                const int code = known(receiver);
                                receiver.Config("InSitu-Request-Dir=");
                                return code;
                            }};
    const Step anotherPartner = applying("b", Certificate("Encryption", "stranger.crt"));
    const struct {
        Step step;
        std::vector<int> events;  // 0: behind the message
    } hosts[] = {
        {nothing, {0}},
        {anotherPartner, {RECEIVER(ON_EDI_DATA_INFO), 0}},
        {applying("damaged", "<"), {RECEIVER(ON_EDI_DATA_INFO), 0}},
        {[&](ReceiverHost& receiver) {
             receiver.Config("AcceptAnyServerCert=True");
             receiver.Set(RECEIVER(LOG_DIRECTORY), folder.At("logs"));
             return receiver.Set(RECEIVER(INCOMING_DIRECTORY), folder.At("later"));
         },
         {RECEIVER(ON_SIGNER_CERT_INFO), RECEIVER(ON_EDI_DATA_INFO), 0}},
    };
    const auto find = [&](const Step& first, const Step& later, int event, const Step* choose) {
        ReceiverHost receiver("", false);
        receiver.Set(RECEIVER(INCOMING_DIRECTORY), folder.At("host"));
        first(receiver);
        if (choose != nullptr) {
            receiver.handler = [&](int raised, void**) {
                if (raised == RECEIVER(ON_SIGNER_CERT_INFO)) {
                    (*choose)(receiver);
                }
                return raised == event ? later(receiver) : 0;
            };
            receiver.Process(order);
            receiver.handler = {};
        }
        if (event == 0) {
            later(receiver);
        }
        EXPECT_EQ(receiver.Process(PlainRequest("from anybody")), 0) << receiver.LastError();
        const std::filesystem::path file = receiver.Text(RECEIVER(EDI_FILE));
        std::string found = file.parent_path().string() + receiver.Config("AcceptAnyServerCert");
        for (const int id : {RECEIVER(INCOMING_DIRECTORY), RECEIVER(LOG_DIRECTORY),
                             RECEIVER(SIGNER_CERT_SUBJECT), RECEIVER(PARTNER_CERT_SUBJECT)}) {
            found += " " + receiver.Text(id);
        }
        return found;
    };
    for (const Step& first : {nothing, anotherPartner}) {
        for (const auto& [later, events] : hosts) {
            const std::string expected = find(first, later, 0, nullptr);
            for (const int event : events) {
                for (const Step& choose : choices) {
                    EXPECT_EQ(find(first, later, event, &choose), expected)
                        << event << " " << &choose - choices;
                }
            }
        }
    }
    EXPECT_FALSE(FilesIn(folder.At("a/Incoming")).empty());
}

TEST(RequestsTest, AProfileThatAHandlerAppliesFindsDuplicates) {
    const TempFolder folder;
    ReceiverHost receiver("", false);
    receiver.Config("DetectDuplicates=1");
    std::string from, errors;
    receiver.handler = [&](int event, void**) {
        errors += event == RECEIVER(ON_ERROR) ? receiver.LastError() + "|" : "";
        return event != RECEIVER(ON_SIGNER_CERT_INFO)
                   ? 0
                   : receiver.Call(RECEIVER(DO_APPLY_PARTNER_PROFILE),
                                   Profile("PartnerInfo", folder.Path(), from,
                                           Certificate("Signing", "partner.crt")));
    };
    const partner::Message order = partner::Make("signed", {"layers=sign"});
    for (const char* name : {"a", "b", "a", "b"}) {
        from = name;
        EXPECT_EQ(receiver.Process(order), 0) << receiver.LastError();
    }
    for (const char* name : {"a/Incoming", "b/Incoming"}) {
        EXPECT_EQ(FilesIn(folder.At(name)).size(), 1) << name;
    }
    EXPECT_EQ(errors, "");
}

TEST(RequestsTest, InSituNoCertificateComesFromAProfile) {
    ReceiverHost receiver;
    receiver.Config("InSitu-Request-Dir=somewhere");
    const std::string profile =
        Profile("PartnerInfo", receiver.folder.Path(), "a", Certificate("Signing", "stranger.crt"));
    ASSERT_EQ(receiver.Call(RECEIVER(DO_APPLY_PARTNER_PROFILE), profile), 0);
    EXPECT_EQ(receiver.Text(RECEIVER(SIGNER_CERT_SUBJECT)), "CN=partner");
    EXPECT_EQ(receiver.Config("AcceptAnySSLServerCert"), "1");

    receiver.Config("InSitu-Request-Dir=");
    ASSERT_EQ(receiver.Call(RECEIVER(DO_APPLY_PARTNER_PROFILE), profile), 0);
    EXPECT_EQ(receiver.Text(RECEIVER(SIGNER_CERT_SUBJECT)), "CN=stranger");
    EXPECT_EQ(receiver.Config("AcceptAnySSLServerCert"), "0");
}

TEST(RequestsTest, AFolderOfAProfileIsFoundInEveryCodePage) {
    const struct {
        const char *page, *inProfile, *shown;
    } cases[] = {
        {"65001", "L\xC3\xBC", "L\xC3\xBC"},
        {"1252", "L\xC3\xBC", "L\xFC"},
        {"1252", "L\xFC", "L\xFC"},  // written by the host itself
    };
    for (const auto& c : cases) {
        ReceiverHost receiver;
        receiver.Config(std::string("CodePage=") + c.page);
        ASSERT_EQ(receiver.Call(RECEIVER(DO_APPLY_PARTNER_PROFILE),
                                Profile("PartnerInfo", receiver.folder.At(c.inProfile), "a", "")),
                  0);
        EXPECT_PRED2(Has, receiver.Text(RECEIVER(INCOMING_DIRECTORY)),
                     std::string(c.shown) + "/a/Incoming");
        EXPECT_EQ(receiver.Process(PlainRequest("order")), 0) << receiver.LastError();
        EXPECT_EQ(FilesIn(receiver.folder.At("L\xC3\xBC/a/Incoming")).size(), 1u);
    }
}

TEST(RequestsTest, OurOwnProfileFillsTheChosenSlot) {
    ReceiverHost receiver;
    const auto apply = [&](const std::string& fields) {
        return receiver.Call(RECEIVER(DO_APPLY_PARTNER_PROFILE),
                             Profile("MyInfo", receiver.folder.Path(), "we", fields));
    };
    const std::string signing = Certificate("Signing", "second.pem");
    const std::string both = signing + Certificate("Encryption", "stranger.pem");
    const struct {
        const char* slot;
        const std::string& fields;
        const char* subject;
    } cases[] = {{"1", both, "CN=second"}, {"0", both, "CN=stranger"}, {"0", signing, "CN=second"}};
    for (const auto& [slot, fields, subject] : cases) {
        receiver.Config(std::string("CertificateType=") + slot);
        ASSERT_EQ(apply(fields), 0);
        EXPECT_EQ(receiver.Text(RECEIVER(CERT_SUBJECT)), subject);
    }
    EXPECT_EQ(receiver.Config("RequireAS2To"), "we");
    EXPECT_EQ(apply(Certificate("Signing", "us.crt")), 290);
    EXPECT_EQ(receiver.Call(RECEIVER(DO_APPLY_PARTNER_PROFILE), "<Other/>"), 607);
}

// --- Logs and handlers ---

TEST(RequestsTest, PreparingStartsALogAndLeavesTheBody) {
    ReceiverHost receiver;
    receiver.Set(RECEIVER(LOG_DIRECTORY), receiver.folder.At("logs/%AS2From%"));
    receiver.SetBytes(RECEIVER(REQUEST), PlainRequest("order"));
    ASSERT_EQ(receiver.Call(RECEIVER(DO_PREPARE_REQUEST)), 0);
    EXPECT_EQ(FilesIn(receiver.folder.At("logs/partner")).size(), 1u);
    ASSERT_EQ(receiver.Call(RECEIVER(DO_PARSE_REQUEST)), 0);
    EXPECT_EQ(receiver.Stored(), (Files{{"order.edi", "order"}}));
}

TEST(RequestsTest, TheLogStaysInItsFolderAndHoldsNoPassword) {
    ReceiverHost receiver;
    receiver.Set(RECEIVER(LOG_DIRECTORY), receiver.folder.At("logs/%AS2From%"));
    receiver.Configure({"LogFilename=%MessageId%", "RequireAS2To=another"});
    std::string events;
    receiver.handler = [&](int event, void** values) {
        events += event == RECEIVER(ON_LOG) ? static_cast<char*>(values[1]) : "";
        return 0;
    };
    EXPECT_EQ(receiver.Process(PlainRequest(
                  "the body",
                  "AS2-From: ../..\r\nAuthorization: Basic secret\r\nCookie: a=b;\r\n c=secret\r\n"
                  "Receipt-Delivery-Option: https://me:secret@host/\r\n",
                  "<../x>")),
              773);
    Files logs = FilesIn(receiver.folder.Path());
    const std::string base = "logs/%2E.%2F../{..%2Fx}";
    EXPECT_EQ(logs.size(), 4u) << testing::PrintToString(logs);
    EXPECT_TRUE(logs[base + ".req"].ends_with("order.edi\r\n\r\nthe body"));
    EXPECT_PRED2(Has, logs[base + ".log"], "\r\nFilename: order.edi\r\n");
    EXPECT_PRED2(Has, logs[base + ".err"], "\r\nERROR: Post to unkown");
    EXPECT_EQ(logs[base + ".mdn"], receiver.Receipt().Whole());
    EXPECT_PRED2(Has, events, "the body");
    EXPECT_FALSE(Has(events + testing::PrintToString(logs), "secret"));
}

TEST(RequestsTest, AHandlerCannotStartOrReplaceARequest) {
    const partner::Message request = partner::Make("order", {"layers=sign,encrypt"});
    ReceiverHost receiver;
    receiver.handler = [&](int, void**) {
        for (const int method : {RECEIVER(DO_PARSE_REQUEST), RECEIVER(DO_PROCESS_REQUEST),
                                 RECEIVER(DO_READ_REQUEST), RECEIVER(DO_PREPARE_REQUEST)}) {
            EXPECT_EQ(receiver.Call(method), 143) << method;
        }
        // It would say "processed" before the checks.
        EXPECT_EQ(receiver.CallWith(RECEIVER(DO_CREATE_MDN_RECEIPT), "", "", ""), 143);
        EXPECT_EQ(receiver.Call(RECEIVER(DO_CONFIG), "RequestFile=x"), 143);
        for (const int id : {RECEIVER(REQUEST), RECEIVER(REQUEST_HEADERS_STRING),
                             RECEIVER(REQUEST_HEADER_VALUE), RECEIVER(RECEIPT_HEADERS)}) {
            EXPECT_EQ(receiver.Set(id, "A: b"), 143) << id;
        }
        return 0;
    };
    EXPECT_EQ(receiver.Process(request), 0);
    EXPECT_EQ(receiver.ReceiptField("Received-Content-MIC"), request["mic"]);
}

TEST(RequestsTest, AHandlerMayDestroyTheReceiverInEveryEvent) {
    const std::string exchange = PlainRequest(
        "<EDIINTCertificateExchangeRequest requestId='1'></EDIINTCertificateExchangeRequest>",
        "Content-Type: application/ediint-cert-exchange+xml\r\n");
    std::map<int, int> met;
    for (const std::string& request :
         {partner::Make("order", {"layers=sign,compress,encrypt"}).Whole(), exchange}) {
        for (int fatal = 0, count = 1; fatal < count; ++fatal) {
            ReceiverHost receiver;
            receiver.Config("DetectDuplicates=1");  // without a log: an Error event
            count = 0;
            receiver.handler = [&](int event, void**) {
                if (count++ == fatal) {
                    ++met[event];
                    receiver.Destroy();
                }
                return 0;
            };
            const int code = receiver.Process(request);
            EXPECT_TRUE(code == 0 || receiver.Stored().empty());
            count += count > fatal ? 1 : 0;  // there may be more behind it
        }
    }
    EXPECT_EQ(met.size(), 6u) << testing::PrintToString(met);
}

}  // namespace
