// True messages of every make are stored as they were sent, and confirmed with the sender's MIC.
#include "as2/receiver/ReceiverHost.h"

namespace {

const std::string kOrder = "ISA*00*\r\nGS*PO*\r\nST*850*0001~\r\n";
// Bare LF, an empty first line, mixed line ends and a closing line of two hyphens, which looks
// like the start of a MIME boundary: a stage that tidies text or splits parts carelessly would
// change these bytes.
const std::string kBareLines = "\nUNB+UNOA:1\n\nUNH+1\r\n\r\n--\n";

// Longer than the blocks of every stage.
std::string Binary() {
    // The length is no multiple of 3 or of 16 (it leaves 2 and 3), so base64 and the block ciphers
    // have to pad the end.
    std::string bytes(200'003, '\0');
    std::uint32_t state = 1;
    for (char& byte : bytes) {
        // A linear congruential step that wraps at 32 bits; the top byte is the output. From state
        // 1 the next state is 1015568748, whose top byte is 60, '<'. The fixed start gives the
        // same bytes on every call, so tests can compare against a fresh copy.
        byte = static_cast<char>((state = state * 1664525 + 1013904223) >> 24);
    }
    return bytes;
}

// Reads the receipt with the partner's own checker instead of the receiver's properties. Its MIC
// and message ID must equal those that partner::Make noted for the request, and the two names
// change places, because the receipt travels from us to partner.
void ExpectConfirmed(ReceiverHost& receiver, const partner::Message& request) {
    const partner::Message receipt = partner::Check(receiver.Receipt());
    EXPECT_EQ(receipt["disposition"], "processed");
    EXPECT_EQ(receipt["signed"], "1");
    EXPECT_EQ(receipt["mic"], request["mic"]);
    EXPECT_EQ(receipt["id"], request["id"]);
    EXPECT_EQ(receipt["from"] + " " + receipt["to"], "us partner");
}

TEST(MessagesTest, EveryMixIsStoredAndConfirmed) {
    const std::string binary = Binary(), empty;
    // The payload is a reference, so the strings are declared before the table and the large one
    // is not copied for each case. The layers have to come first among the options, because the
    // loop reads them from options[0].
    const struct {
        const std::string& payload;
        partner::Options options;
    } cases[] = {
        {binary, {"layers="}},
        {binary, {"layers=sign"}},
        {binary, {"layers=compress"}},
        {binary, {"layers=encrypt"}},
        {kOrder, {"layers=sign,compress", "digest=sha1"}},
        {kOrder, {"layers=sign,encrypt", "digest=md5", "cipher=des3"}},
        {kOrder, {"layers=compress,encrypt", "digest=sha224", "cipher=aes128"}},
        {binary, {"layers=sign,compress,encrypt", "digest=sha384"}},
        {kOrder, {"layers=compress,sign", "digest=sha224"}},
        {binary, {"layers=compress,sign,encrypt", "digest=sha512"}},
        {empty, {"layers="}},
        {empty, {"layers=sign,compress,encrypt"}},
        {kBareLines, {"layers=sign", "folded"}},
        {kBareLines, {"layers=encrypt", "encoding=quoted-printable"}},
        {binary, {"layers=", "encoding=base64", "digest=sha512"}},
        {binary, {"layers=", "encoding=quoted-printable"}},
        {binary, {"layers=compress", "encoding=base64", "base64"}},
        {binary, {"layers=sign,encrypt", "encoding=base64", "base64"}},
        {kOrder, {"layers=sign,encrypt", "pss", "oaep"}},
        {kOrder, {"layers=sign,encrypt", "signature=binary"}},
        {kOrder, {"layers=sign-inside", "base64"}},
        {kOrder, {"layers=sign-inside,encrypt"}},
        // The digest of the signature wins over the one that is asked for.
        {kOrder,
         {"layers=sign", "digest=sha512",
          "options=Signed-Receipt-Protocol=optional, PKCS7-Signature; "
          "Signed-Receipt-Micalg=optional, SHA1"}},
    };
    // One receiver takes all the cases in turn, so whatever a message leaves behind would show in
    // the next. The plain empty message, for instance, follows an encrypted one and must find
    // EncryptionType empty again.
    ReceiverHost receiver;
    for (const auto& [payload, options] : cases) {
        SCOPED_TRACE(testing::PrintToString(options));
        const partner::Message request = partner::Make(payload, options);
        ASSERT_EQ(receiver.Process(request), 0) << receiver.LastError();
        EXPECT_TRUE(receiver.Stored() == (Files{{"order.edi", payload}}));
        EXPECT_EQ(receiver.Text(RECEIVER(EDI_FILE)), receiver.folder.At("in/order.edi"));
        EXPECT_EQ(receiver.Number(RECEIVER(COMPRESSION_FORMAT)), Has(options[0], "compress"));
        // A name without an equals sign reads the setting and does not change it.
        EXPECT_EQ(receiver.Config("EncryptionType").empty(), !Has(options[0], "encrypt"));
        ExpectConfirmed(receiver, request);
        // The host may take the file away, and still ask for the bytes.
        std::filesystem::remove_all(receiver.folder.At("in"));
        // The payload has to come from memory now that its folder is gone. The removal also frees
        // the name: otherwise the next case would be stored as order-duplicate-1.edi.
        EXPECT_TRUE(receiver.Bytes(RECEIVER(EDI_DATA)) == payload);
    }
}

TEST(MessagesTest, TellsTheProtectionAndRaisesItsEventsInOrder) {
    ReceiverHost receiver;
    receiver.Configure({"RequireSign=1", "RequireEncrypt=1", "RequirePSS=1", "RequireOAEP=1",
                        "RequiredSignatureAlgorithms=sha1, sha256", "LogOptions="});
    // This one concerns our own signature: the receipt is expected to come back with PSS as well.
    receiver.SetNumber(RECEIVER(USE_PSS), 1);
    std::string events;
    receiver.handler = [&](int event, void** values) {
        // Reads the first two values of any event as text, which holds for the events expected
        // here. An event that carries a number in either place would need a branch of its own.
        events += std::to_string(event) + " " + static_cast<char*>(values[0]) + " " +
                  static_cast<char*>(values[1]) + "\n";
        return 0;
    };
    ASSERT_EQ(receiver.Process(partner::Make(kOrder, {"layers=sign,encrypt", "pss", "oaep"})), 0);
    // Decryption is told first, then the signature, then the file. The serial numbers are
    // hexadecimal: 1001 is the 4097 by which the exchange tests know the certificate of us.
    EXPECT_EQ(events, "6 CN=us 1001\n7 CN=authority 1004\n3 order.edi application/edi-x12\n");
    std::string seen;
    for (const char* name : {"EncryptionAlgorithm", "EncryptionPaddingScheme", "SignatureType",
                             "SenderSignatureAlgorithm", "SenderSignatureScheme"}) {
        seen += receiver.Config(name) + " ";
    }
    EXPECT_EQ(seen, "AESCBC256 RSAES-OAEP application/pkcs7-signature sha-256 RSASSA-PSS ");
    EXPECT_EQ(partner::Check(receiver.Receipt())["pss"], "1");

    // Some leave out the protocol.
    std::string request = partner::Make(kOrder, {"layers=sign"}).Whole();
    const std::string protocol = " protocol=\"application/pkcs7-signature\";";
    // If Make ever wrote the parameter differently, find would return npos and erase would throw,
    // so the test cannot pass on an unchanged request.
    request.erase(request.find(protocol), protocol.size());
    ReceiverHost other;
    // Takes back the RequireSign=False of the constructor. A signature that went unnoticed for
    // lack of the protocol would then be refused and not pass as a plain message.
    other.Config("RequireSign=1");
    EXPECT_EQ(other.Process(request), 0) << other.LastError();
    EXPECT_EQ(other.Config("SignatureType"), "application/pkcs7-signature");
}

TEST(MessagesTest, AttachmentsAreStoredBesideThePayloadOrStayInMemory) {
    const TempFolder sources;
    const std::string binary = Binary();
    for (const char* layers : {"layers=", "layers=sign,compress,encrypt"}) {
        // The second attachment is empty and has no name, so it must appear as _attachment.dat and
        // still count as an attachment.
        const partner::Message request = partner::Make(
            kOrder, {layers, "encoding=base64", "attachment1=" + sources.Put("a.pdf", binary),
                     "attachment2=" + sources.Put("b", ""), "name2="});
        for (const bool inMemory : {false, true}) {
            SCOPED_TRACE(testing::Message() << layers << inMemory);
            ReceiverHost receiver;
            // Without a directory nothing is written, and the payload and attachments must be
            // available from memory alone.
            receiver.Set(RECEIVER(INCOMING_DIRECTORY), inMemory ? "" : receiver.folder.At("in"));
            ASSERT_EQ(receiver.Process(request), 0) << receiver.LastError();
            EXPECT_EQ(receiver.ReceiptField("Received-Content-MIC"), request["mic"]);
            const Files all{{"order.edi", kOrder}, {"a.pdf", binary}, {"_attachment.dat", ""}};
            EXPECT_TRUE(receiver.Stored() == (inMemory ? Files() : all));
            EXPECT_EQ(receiver.Bytes(RECEIVER(EDI_DATA)), kOrder);
            EXPECT_EQ(receiver.Text(RECEIVER(EDI_TYPE)), "application/edi-x12");
            ASSERT_EQ(receiver.Number(RECEIVER(ATTACHMENT_COUNT)), 2);
            EXPECT_TRUE(receiver.Bytes(RECEIVER(ATTACHMENT_DATA), 0) == binary);
            EXPECT_EQ(receiver.Text(RECEIVER(ATTACHMENT_FILE_NAME), 0), "a.pdf");
            EXPECT_EQ(receiver.Text(RECEIVER(ATTACHMENT_FILE), 0),
                      inMemory ? "" : receiver.folder.At("in/a.pdf"));
            // Two attachments have the indexes 0 and 1, so 2 is the first one past the end.
            EXPECT_EQ(receiver.CheckIndex(RECEIVER(ATTACHMENT_DATA), 2), 280);
        }
    }
}

// Nobody signs these headers, and each partner writes them in his own way.
TEST(MessagesTest, ASignatureInsideAnEncryptionHasTheHeadersOfItsMaker) {
    const partner::Message request = partner::Make(kOrder, {"layers=sign"});
    // The body starts with the delimiter line, two hyphens and then the boundary. For "--abc" and
    // CR LF the CR is at 5, and 5 - 2 = 3 characters from position 2 give abc.
    const std::string boundary = request.body.substr(2, request.body.find('\r') - 2);
    const std::string type = "Content-Type: multipart/signed; micalg=";
    const std::string end = "; boundary=" + boundary + "\r\n";
    // The signed body stays the same and the lines above it vary: spelling of the digest, quotes,
    // folding, fields in front, and bytes that are not ASCII. The last entry also closes the
    // headers itself and adds a preamble, which must not be taken for the first part.
    const std::string headers[] = {
        type + "sha-256" + end,
        "MIME-Version: 1.0\r\n" + type + "sha256" + end,
        "Date: Tue, 22 Dec 2026 10:11:12 -0600 (CST)\r\n" + type + "\"sha-256\"" + end,
        "Subject: AS2 Message\r\n" + type + "sha-256;\tboundary=\"" + boundary + "\"\r\n",
        "Subject: Bestellung f\xFCr M\xE4rz\r\n" + type + "sha-256;\r\n\tboundary=" + boundary +
            "\r\n",
        type + "sha-256" + end + "\r\nThis is an S/MIME signed message\r\n",
    };
    const TempFolder sources;
    for (const std::string& lines : headers) {
        SCOPED_TRACE(lines);
        const std::string entity = sources.Put("e", lines + "\r\n" + request.body);
        // This host does not take unsigned messages, so a signature that is overlooked because of
        // its headers ends in an error.
        ReceiverHost receiver("partner", false);
        EXPECT_EQ(receiver.Process(partner::Make("", {"layers=encrypt", "entity=" + entity})), 0);
        // The MIC comes from the request that was signed first; the encrypted one is only its
        // wrapping.
        EXPECT_EQ(receiver.ReceiptField("Received-Content-MIC"), request["mic"]);
        EXPECT_EQ(receiver.Stored(), (Files{{"order.edi", kOrder}}));
    }
}

TEST(MessagesTest, TheParsedContentTypeDecides) {
    ReceiverHost receiver;
    // Once an exchange, and dropped.
    EXPECT_EQ(receiver.Process(partner::Make(
                  kOrder,
                  {"layers=sign", "type=text/plain; x=\"application/ediint-cert-exchange+xml\""})),
              0);
    // Once stored encrypted.
    const std::string encrypted = partner::Make(kOrder, {"layers=encrypt"}).Whole();
    for (const char* type : {"application/x-pkcs7-mime; smime-type=enveloped-data",
                             "application/pkcs7-mime (no kind)"}) {
        // The field is put in front of the headers that Make wrote, with its name in small
        // letters. One type has the older x- name, the other no smime-type at all, and both must
        // still be decrypted.
        EXPECT_EQ(receiver.Process("content-type: " + std::string(type) + "\r\n" + encrypted), 0);
    }
    // Three messages bring the same file name. None overwrites another; the later ones get a
    // number.
    EXPECT_EQ(receiver.Stored(), (Files{{"order.edi", kOrder},
                                        {"order-duplicate-1.edi", kOrder},
                                        {"order-duplicate-2.edi", kOrder}}));
}

TEST(MessagesTest, EachKindOfCertificateDoesItsPart) {
    // The message is encrypted for second and signed by partner, while the host starts with us and
    // stranger. It can pass only when the further certificates are really used.
    const partner::Message request =
        partner::Make(kOrder, {"layers=sign,encrypt", "recipient=second"});
    ReceiverHost receiver("stranger");
    EXPECT_EQ(receiver.Select(RECEIVER(CERT_STORE), "us.crt"), 290);
    ASSERT_EQ(receiver.Select(RECEIVER(CERT_STORE), "us.pem"), 0);
    ASSERT_EQ(receiver.Select(RECEIVER(SECOND_CERT_STORE), "second.pem"), 0);
    // From here the same properties fill another slot. The signer certificate of partner now
    // stands beside that of stranger, and second becomes the certificate that signs the receipt,
    // without replacing us.
    receiver.Configure({"SignerCertType=1", "CertificateType=1"});
    ASSERT_EQ(receiver.Select(RECEIVER(SIGNER_CERT_STORE), "partner.crt"), 0);
    ASSERT_EQ(receiver.Select(RECEIVER(CERT_STORE), "second.pem"), 0);
    ASSERT_EQ(receiver.Process(request), 0) << receiver.LastError();
    EXPECT_EQ(partner::Check(receiver.Receipt(), {"signer=second"})["signed"], "1");

    receiver.Configure({"SignWithSecondary=1", "CertificateType=2", "UseCryptoAPI=1"});
    // The slot chosen by CertificateType=2 is still empty, so there is nothing to sign with.
    // Creating the receipt must fail and not fall back to another of our keys; once stranger.pem
    // is in the slot, it works.
    EXPECT_NE(receiver.CallWith(RECEIVER(DO_CREATE_MDN_RECEIPT), "", "", ""), 0);
    ASSERT_EQ(receiver.Select(RECEIVER(CERT_STORE), "stranger.pem"), 0);
    ASSERT_EQ(receiver.CallWith(RECEIVER(DO_CREATE_MDN_RECEIPT), "", "", ""), 0);
    EXPECT_EQ(partner::Check(receiver.Receipt(), {"signer=stranger"})["mic"], request["mic"]);
    receiver.Config("CertificateType=7");
    // For the type 7 the first certificate is shown, not the stranger that was selected last. It
    // also proves that us outlived the selections made under the other types.
    EXPECT_EQ(receiver.Text(RECEIVER(CERT_SUBJECT)), "CN=us");
}

// Who renews a certificate himself often gives it the number of the old one.
TEST(MessagesTest, OwnCertificatesOfOneIssuerAndNumberBothDecrypt) {
    // An encrypted message may name its recipient by issuer and number only, and these fit both
    // keys. The receiver has to find out which one opens the content.
    ReceiverHost receiver;
    ASSERT_EQ(receiver.Select(RECEIVER(CERT_STORE), "partner.pem"), 0);
    ASSERT_EQ(receiver.Select(RECEIVER(SECOND_CERT_STORE), "twin.pem"), 0);
    for (const char* recipient : {"recipient=partner", "recipient=twin"}) {
        // The empty option leaves the default padding. There a wrong key may yield a false content
        // key instead of an error, while OAEP reports the failure, so the two ways of finding the
        // right key are tried apart.
        for (const char* padding : {"", "oaep"}) {
            SCOPED_TRACE(std::string(recipient) + " " + padding);
            EXPECT_EQ(receiver.Process(
                          partner::Make(kOrder, {"layers=sign,encrypt", recipient, padding})),
                      0);
            EXPECT_EQ(receiver.Bytes(RECEIVER(EDI_DATA)), kOrder);
        }
    }
}

// Some partners sign text with CR LF and send it with their system's line ends.
TEST(MessagesTest, TextPassesInTheFormThatWasSigned) {
    const std::string lf = "UNB+1'\nUNH+2'\r\n\n", crLf = "UNB+1'\r\nUNH+2'\r\n\r\n";
    const struct {
        const char *layers, *encoding;
        // One case binds this reference to the temporary lf + '\0'. The braces of the table keep
        // that string alive as long as the table itself; initialization with parentheses would
        // not.
        const std::string& payload;
        bool passes = true;
    } cases[] = {
        {"layers=sign-text", "encoding=7bit", lf},
        {"layers=sign-text", "encoding=8bit", lf},
        {"layers=sign-text,encrypt", "encoding=7bit", lf},
        {"layers=sign-text", "encoding=7bit", crLf},
        {"layers=sign", "encoding=7bit", lf},
        {"layers=sign", "encoding=binary", lf},
        {"layers=sign", "encoding=base64", lf},
        // Under these labels other line ends are another document.
        {"layers=sign-text", "encoding=binary", lf, false},
        {"layers=sign-text", "encoding=7bit", lf + '\0', false},
        {"layers=sign-text,tamper", "encoding=7bit", lf, false},
        {"layers=sign,tamper", "encoding=7bit", lf, false},
    };
    ReceiverHost receiver;
    for (const auto& [layers, encoding, payload, passes] : cases) {
        SCOPED_TRACE(std::string(layers) + " " + encoding);
        const partner::Message request = partner::Make(payload, {layers, encoding});
        // Only success or failure counts here, so the table does not fix the error code of a
        // refusal.
        EXPECT_EQ(receiver.Process(request) == 0, passes) << receiver.LastError();
        // The file has the line ends that were sent, even where the signature fits only the form
        // with CR LF.
        EXPECT_EQ(receiver.Stored(), passes ? (Files{{"order.edi", payload}}) : Files());
        if (passes) {
            ExpectConfirmed(receiver, request);
            // A refused message leaves no file, so clearing after a success is enough to keep the
            // name order.edi free.
            std::filesystem::remove_all(receiver.folder.At("in"));
        }
    }
    receiver.Config("NormalizeMIC=1");
    EXPECT_EQ(receiver.Process(partner::Make(lf, {"layers=sign-text"})), 0);
    EXPECT_EQ(receiver.Stored(), (Files{{"order.edi", lf}}));
}

TEST(MessagesTest, AStoreWithoutASubjectGivesItsFirstCertificateOrTheMessageIsRefused) {
    const partner::Message request = partner::Make(kOrder, {"layers=sign,encrypt"});
    const struct {
        int store;
        const char* file;
        int code;
    } cases[] = {
        {RECEIVER(CERT_STORE), "us.pem", 0},
        {RECEIVER(CERT_STORE), "us.crt", 290},
        {RECEIVER(SECOND_CERT_STORE), "missing.pem", 271},
        {RECEIVER(SIGNER_CERT_STORE), "partner.crt", 0},
        {RECEIVER(SIGNER_CERT_STORE), "stranger.crt", 712},
        {RECEIVER(SIGNER_CERT_STORE), "missing.crt", 271},
    };
    for (const auto& [store, file, code] : cases) {
        SCOPED_TRACE(std::string(file) + " " + std::to_string(store));
        // No signer certificate and no RequireSign=False: each case has just our us.pem and the
        // store it sets itself.
        ReceiverHost receiver("", false);
        receiver.Config("AcceptAnySignerCert=1");
        receiver.SetBytes(store, partner::KeyFile(file));
        // Sets the type beside the store, as Select does, but with 99 and without the subject that
        // Select would add. The store is therefore looked into when the message is processed, and
        // its error is the result of Process.
        receiver.SetNumber(store + 2, 99);
        EXPECT_EQ(receiver.Process(request), code) << receiver.LastError();
        // Has to stand before the second Process, which may store a file of its own.
        EXPECT_EQ(receiver.Stored().empty(), code != 0);
        // Nor does an unsigned one pass for the partner's.
        const bool namesPartner = store == RECEIVER(SIGNER_CERT_STORE);
        // With us.pem alone an unsigned message passes. Once a signer certificate is named it is
        // refused, although the signed message passed with partner.crt.
        EXPECT_EQ(receiver.Process(PlainRequest(kOrder)) == 0, code == 0 && !namesPartner);
    }
}

TEST(MessagesTest, ASignerChosenInsideTheEventIsTheOnlyOne) {
    const partner::Message request = partner::Make(kOrder, {"layers=sign"});
    const struct {
        const char *before, *chosen;
        int code;
    } cases[] = {{"", "partner", 0},
                 {"stranger", "partner", 0},
                 {"", "twin", 732},
                 {"partner", "stranger", 732}};
    // The event arrives in the middle of Process, and the choice made there has to count for the
    // signature being checked. In the last case the right signer was set before and is replaced by
    // a wrong one, which gives 732. The twin shares issuer and number with partner, so the key
    // must decide. AcceptAnySignerCert rescues neither.
    for (const auto& [before, chosen, code] : cases) {
        ReceiverHost receiver(before);
        receiver.Config("AcceptAnySignerCert=1");
        const std::string file = std::string(chosen) + ".crt";
        receiver.handler = [&](int event, void**) {
            return event == RECEIVER(ON_SIGNER_CERT_INFO)
                       ? receiver.Select(RECEIVER(SIGNER_CERT_STORE), file)
                       : 0;
        };
        EXPECT_EQ(receiver.Process(request), code) << before << " then " << chosen;
    }
}

TEST(MessagesTest, ASignerThatWasTakenOverIsShownButNeverCounts) {
    const partner::Message fromPartner = partner::Make(kOrder, {"layers=sign"});
    const partner::Message fromTwin = partner::Make(kOrder, {"layers=sign", "signer=twin"});
    ReceiverHost receiver("");
    // The plus sign adds to the list. The next message passes through authority, which shows that
    // the second certificate did not push the first one out.
    receiver.Configure({"SignerCACert=" + ReadFile(partner::KeyFile("authority.crt")),
                        "SignerCACert=+" + ReadFile(partner::KeyFile("second.crt"))});
    EXPECT_EQ(receiver.Process(fromPartner), 0);
    EXPECT_EQ(receiver.Text(RECEIVER(SIGNER_CERT_SUBJECT)), "CN=partner");
    // The certificate of partner is still on show from the last message. It must not vouch for the
    // twin, and after the refusal the subject has to be empty again.
    EXPECT_EQ(receiver.Process(fromTwin), 731);
    EXPECT_EQ(receiver.Text(RECEIVER(SIGNER_CERT_SUBJECT)), "");

    receiver.Configure({"SignerCACert=", "AcceptAnySignerCert=1"});
    EXPECT_EQ(receiver.Process(fromTwin), 0);
    EXPECT_EQ(receiver.Process(fromPartner), 0);
    // Both signers were accepted a moment ago. With the setting off and no authority left, that
    // earlier acceptance gives them no standing.
    receiver.Config("AcceptAnySignerCert=0");
    EXPECT_EQ(receiver.Process(fromPartner), 731);
}

}  // namespace
