// What leaves the sender, as the partner reads it.
#include <regex>

#include "as2/sender/SenderHost.h"

namespace {

using MessagesTest = SenderTest;

TEST_F(MessagesTest, ThePartnerReadsEveryMix) {
    // The text payload mixes lone LF, CRLF, a lone CR at the very end and a line that starts with
    // two hyphens like a MIME boundary. A sender that rewrote line ends or chose its boundary
    // carelessly would deliver other bytes.
    const std::string binary = Noise(70000), bareLf = "a\nb\r\n\n--c\r";
    // A case that leaves fields out gets no settings, sha-256 and 3DES. The plain "compress" case,
    // for example, names one setting and is therefore checked with sha-256.
    const struct {
        const char* layers;
        std::string payload;
        std::vector<std::string> settings{};
        // This is both the algorithm that is set and the expected end of the MIC, so it must be
        // spelled the way the partner reports it.
        const char* digest = "sha-256";
        // The sender and the partner name a cipher differently, so the two go in pairs: 3DES is
        // read back as des-ede3-cbc. A case that changes one has to change the other.
        const char *cipher = "3DES", *seenCipher = "des-ede3-cbc";
    } kCases[] = {
        {"", bareLf},
        {"", "", {}, "md5"},
        {"", binary, {"ApplyB64Encoding=1"}, "sha-384"},
        {"sign", bareLf, {}, "sha1"},
        {"sign", "", {"UsePSS=1"}, "sha-224"},
        {"sign", binary, {"BinarySignature=1", "UseChunkedEncoding=1"}, "md5"},
        {"compress", binary, {"ApplyB64Encoding=1"}},
        {"encrypt", bareLf, {"UseOAEP=1"}, "sha-512", "AESCBC128", "aes-128-cbc"},
        {"sign,compress", binary, {}, "sha-384"},
        {"sign,encrypt", binary, {"ApplyB64Encoding=1"}, "sha-512"},
        {"sign,encrypt", Noise(5 << 20), {}, "sha-256", "AESCBC192", "aes-192-cbc"},  // past memory
        {"compress,encrypt", "", {"SendContentTransferEncoding=0"}, "sha1"},
        {"sign,compress,encrypt",
         bareLf,
         {"UsePSS=1", "UseOAEP=1", "EncodeToTempDir=" + folder_.Path()},
         "sha-256",
         "AESCBC256",
         "aes-256-cbc"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(std::string(c.layers) + " " + c.digest);
        // Each case gets a sender of its own, because settings such as UsePSS would otherwise
        // carry over into the next case.
        SenderHost sender(partner_.Url());
        sender.Protect(c.layers);
        sender.SetBytes(SENDER(EDI_DATA), c.payload);
        sender.Set(SENDER(SIGNATURE_ALGORITHM), c.digest);
        sender.Set(SENDER(ENCRYPTION_ALGORITHM), c.cipher);
        // Config answers with an empty text when it accepts a setting. The test stops on anything
        // else, as the checks below would then judge a different mix from the one in the table.
        for (const std::string& setting : c.settings) {
            ASSERT_EQ(sender.Config(setting), "");
        }
        EXPECT_EQ(sender.Post(), "0");
        const partner::Message seen = partner_.Request();
        // Whatever the partner failed to unwrap ends the test here, before the details of the
        // message are compared.
        ASSERT_EQ(seen["error"], "");
        EXPECT_EQ(seen["layers"], c.layers);
        // The comparison sits inside EXPECT_TRUE so that a mismatch does not print both payloads,
        // one of which has 5 << 20 = 5242880 bytes of noise.
        EXPECT_TRUE(partner_.Part() == c.payload);
        // The sender's property ends in CRLF and the partner's value does not, hence the appended
        // line end. Equal values mean that both sides hashed the same content.
        EXPECT_EQ(sender.Text(SENDER(ORIGINAL_CONTENT_MIC)), seen["mic"] + "\r\n");
        // The digest counts without a signature too: the case with no layers and "md5" still
        // expects a MIC that ends in md5.
        EXPECT_TRUE(seen["mic"].ends_with(c.digest));
        // Without an encryption layer the partner must report no cipher at all, so the default of
        // seenCipher does no harm in those cases.
        EXPECT_EQ(seen["cipher"], Has(c.layers, "encrypt") ? c.seenCipher : "");
        // What is expected is read back from the sender, so this line also checks that a case that
        // did not ask for PSS is sent without it.
        EXPECT_EQ(seen["pss"] == "1", sender.Number(SENDER(USE_PSS)) == 1);
        EXPECT_EQ(seen["oaep"] == "1", sender.Number(SENDER(USE_OAEP)) == 1);
        // Config with a bare name reads the current value instead of writing it. The header must
        // be there exactly when the setting is on, so both directions are checked.
        EXPECT_EQ(Has(seen.headers, "Encoding: base64"), sender.Config("ApplyB64Encoding") == "1");
    }
    // One case encodes into this folder. It has to be empty again afterwards, which shows that the
    // temporary files were removed.
    EXPECT_TRUE(std::filesystem::is_empty(folder_.Path()));
}

// For a signed message the MIC uses the digest of the signature, here the default sha-256. The
// other two mixes use the SHA-512 of the receipt options, which comes back in lower case as
// sha-512.
TEST_F(MessagesTest, OnlyASignatureOverrulesTheDigestThatTheReceiptIsAskedFor) {
    for (const char* layers : {"", "encrypt", "sign"}) {
        SenderHost sender(partner_.Url());
        sender.Protect(layers);
        sender.Set(SENDER(MDN_OPTIONS), "SHA-512");
        EXPECT_EQ(sender.Post(), "0") << layers;
        EXPECT_TRUE(
            partner_.Request()["mic"].ends_with(Has(layers, "sign") ? "sha-256" : "sha-512"));
    }
}

TEST_F(MessagesTest, SendsFilesAndAttachments) {
    const std::string large = Noise(5 << 20);
    // Only the first element spells out std::pair. The element type is deduced from it, and the
    // bare braces behind it are converted to that type.
    for (const auto& [layers, base64] :
         {std::pair{"", "0"}, {"sign,encrypt", "0"}, {"sign", "1"}}) {
        SCOPED_TRACE(layers);
        SenderHost sender(partner_.Url());
        sender.Protect(layers);
        sender.Config(std::string("ApplyB64Encoding=") + base64);
        // The name holds umlauts, a space and a percent sign, so it arrives intact only if it is
        // neither cut nor taken for an escape or a format.
        sender.Set(SENDER(EDI_INPUT_FILE), folder_.Put("größe 1%.x12", "ISA\n"));
        // The count comes first because it makes the indexes 0 and 1 valid. An attachment property
        // written beyond the count is refused.
        sender.SetNumber(SENDER(ATTACHMENT_COUNT), 2);
        sender.Set(SENDER(ATTACHMENT_FILE), folder_.Put("maß.pdf", large), 0);
        // This attachment has both bytes and a file name. The bytes are what is sent, and
        // "note.txt" is only its label, since the test creates no such file.
        sender.SetBytes(SENDER(ATTACHMENT_DATA), "note\r\n", 1);
        sender.Set(SENDER(ATTACHMENT_FILE), "note.txt", 1);
        sender.Set(SENDER(ATTACHMENT_CONTENT_TYPE), "text/x-note", 1);
        sender.Set(SENDER(ATTACHMENT_NAME), "Note", 1);
        ASSERT_EQ(sender.Post(), "0");
        const partner::Message seen = partner_.Request();
        // Part 0 is the payload itself, so the attachments with indexes 0 and 1 arrive as parts 1
        // and 2.
        EXPECT_EQ(seen["name0"] + seen["name1"] + seen["name2"], "größe 1%.x12maß.pdfnote.txt");
        // ATTACHMENT_NAME does not replace the file name. It becomes the name parameter of the
        // content type, while name2 above is still note.txt.
        EXPECT_EQ(seen["type2"], "text/x-note; name=\"Note\"");
        // The type of the container points at the payload: start names part 0 and type repeats its
        // content type.
        EXPECT_TRUE(
            seen["type"].ends_with(";  start=\"<mime-part-0>\";  type=\"application/edi-x12\""));
        EXPECT_TRUE(partner_.Part(0) == "ISA\n" && partner_.Part(1) == large &&
                    partner_.Part(2) == "note\r\n");

        // From here on the same sender is used after failures. A missing attachment must be
        // reported with its path, and must not be left out of the message silently.
        sender.Set(SENDER(ATTACHMENT_FILE), folder_.At("none"), 0);
        EXPECT_EQ(sender.Post(), "283 File not found: " + folder_.At("none"));
        sender.Set(SENDER(ATTACHMENT_FILE), "", 0);  // nobody has filled it
        EXPECT_EQ(sender.Post(), "283 File not found: ");
        // The next message is no multipart.
        sender.SetNumber(SENDER(ATTACHMENT_COUNT), 0);
        // After two failed posts the sender still has to work. The type is that of the innermost
        // content, so the same value is expected under a signature and an encryption.
        ASSERT_EQ(sender.Post(), "0");
        EXPECT_EQ(partner_.Request()["type"], "application/edi-x12");
    }
}

// Nothing is sent here. PostToFile writes the request to a file, which makes its exact bytes
// comparable, and the host name does not have to resolve.
TEST_F(MessagesTest, WritesItsHeadersInOrder) {
    SenderHost sender("http://host.invalid/in");
    sender.Set(SENDER(AS2_FROM), "our house");
    // The id is written without angle brackets, and the request carries it as <1@us>.
    sender.Set(SENDER(MESSAGE_ID), "1@us");
    sender.Set(SENDER(SUBJECT), "Order");
    // A bare digest name is expanded to the full options line that asks for a pkcs7 signature, and
    // sha-1 is written there as sha1.
    sender.Set(SENDER(MDN_OPTIONS), "sha-1");
    sender.Set(SENDER(MDN_DELIVERY_OPTION), "http://us/mdn");
    // The quote and the backslash each need a backslash in front inside the quoted file name,
    // otherwise the quote would end it early.
    sender.Set(SENDER(EDI_FILE_NAME), "a\"b\\c");
    for (const auto& [name, value] : {std::pair{"date", "today"},
                                      {"X-A", "0"},
                                      {"subject", "No"},
                                      {"X-Empty", ""},
                                      {"PRAGMA", "p"},
                                      {"X-A", "1"}}) {
        sender.SetHeader(name, value);
    }
    ASSERT_EQ(sender.Config("PostToFile=" + folder_.At("request")), "");
    const std::string request = folder_.Content("request");
    EXPECT_TRUE(request.starts_with("POST /in HTTP/1.1\r\nHost: host.invalid\r\n"));
    // The comparison starts at User-Agent and runs to the end of the body, so a header that is
    // added, dropped or moved behind that point fails the test. Content-Length is 7, the length of
    // ISA*00~.
    EXPECT_EQ(
        request.substr(request.find("User-Agent")),
        "User-Agent: Quorvel EDI AS2Sender Component\r\nPragma: p\r\nConnection: close\r\n"
        "Content-Length: 7\r\nAS2-To: partner\r\nAS2-From: \"our house\"\r\n"
        "AS2-Version: 1.2\r\nEDIINT-Features: CEM, multiple-attachments, AS2-Reliability\r\n"
        "Date: today\r\nSubject: Order\r\nMessage-Id: <1@us>\r\n"
        "Disposition-Notification-To: as2@us.invalid\r\n"
        "Disposition-Notification-Options: signed-receipt-protocol=optional, pkcs7-signature; "
        "signed-receipt-micalg=optional, sha1\r\n"
        "Receipt-delivery-option: http://us/mdn\r\nX-A: 1\r\n"
        "Content-Disposition: Attachment; filename=\"a\\\"b\\\\c\"\r\n"
        "Content-Type: application/edi-x12\r\n\r\nISA*00~");

    // Without the headers the file holds the body alone. The second request replaces the first in
    // the same file and is not appended to it.
    sender.Config("IncludeHeaders=false");
    ASSERT_EQ(sender.Config("PostToFile=" + folder_.At("request")), "");
    EXPECT_EQ(folder_.Content("request"), "ISA*00~");
    // The first request used up 1@us, so the second one carries a new id: 36 hexadecimal digits
    // and hyphens in front of the same @us.
    EXPECT_TRUE(std::regex_search(sender.Config("MessageHeaders"),
                                  std::regex("Message-Id: <[-0-9a-f]{36}@us>\r\n")));
    // Writing to /dev/full fails for lack of space although opening it succeeds, so this checks
    // that the error of the write itself is reported.
    EXPECT_TRUE(sender.Config("PostToFile=/dev/full").starts_with("7 "));
}

// A partner that looks for duplicates stored the order of a second attempt again.
TEST_F(MessagesTest, AnIdThatTheHostWritesIsUsedAndAnyOtherIsRenewed) {
    SenderHost sender(partner_.Url());
    std::string ids;
    // Writing an id counts even if it equals the last one, which is why the second round sends
    // <1@us> again. An id that already has its brackets gets no second pair.
    for (const char* written : {"1@us", "1@us", "<1@us>", "2@us", "1@us"}) {
        sender.Set(SENDER(MESSAGE_ID), written);
        EXPECT_EQ(sender.Post(), "0");
        ids += partner_.Request()["id"];
    }
    EXPECT_EQ(ids, "<1@us><1@us><1@us><2@us><1@us>");
    // No id was written since the last post, so this message must not go out under the old one.
    EXPECT_EQ(sender.Post(), "0");
    EXPECT_TRUE(std::regex_match(partner_.Request()["id"], std::regex("<[-0-9a-f]{36}@us>")));
}

TEST_F(MessagesTest, HeadersOfTheHostReplaceOursOrAreRefused) {
    SenderHost sender("http://host.invalid/in");
    sender.SetHeader("host", "other.invalid");
    sender.SetHeader("User-Agent", "mine");
    sender.SetHeader("X-A", "1");
    // X-A was already set through SetHeader, so this line adds only X-B. AS2-From belongs to the
    // property and cannot be replaced from here.
    sender.Config("OtherHeaders=X-A: 2\r\nX-B: 3\r\nAS2-From: stranger");
    sender.Config("AbsoluteURI=True");
    ASSERT_EQ(sender.Config("PostToFile=" + folder_.At("request")), "");
    const std::string request = folder_.Content("request");
    EXPECT_FALSE(Has(request, "Host: host.invalid") || Has(request, "Quorvel EDI") ||
                 Has(request, "X-A: 2") || Has(request, "stranger"));
    // The four lines must follow each other directly. Names that replace ours keep the spelling of
    // the host, as the lower-case "host" shows.
    EXPECT_TRUE(Has(request, "host: other.invalid\r\nUser-Agent: mine\r\nX-A: 1\r\nX-B: 3\r\n"));
    // The column sent holds the one header line that must survive. The name and value are the
    // host's, and they win in every row but the last.
    const struct {
        const char *name, *value, *layers, *base64;
        std::string sent;
    } kEntityHeaders[] = {
        {"mime-version", "1.0", "sign", "0", "mime-version: 1.0"},
        {"MIME-Version", "1.0", "", "1", "MIME-Version: 1.0"},
        {"Content-Disposition", "inline", "", "0", "Content-Disposition: inline"},
        {"Content-Disposition", "inline", "encrypt", "0", "Content-Disposition: inline"},
        // It would make another payload of the same body.
        {"Content-Transfer-Encoding", "binary", "", "1", "Content-Transfer-Encoding: base64"},
    };
    for (const auto& c : kEntityHeaders) {
        SenderHost own(partner_.Url());
        own.Protect(c.layers);
        // A file name makes the sender write a Content-Disposition of its own, so the rows with
        // "inline" check a real replacement.
        own.Set(SENDER(EDI_FILE_NAME), "a");
        own.SetHeader(c.name, c.value);
        // PostToFile has to come last, because it writes the request at once with the settings
        // made so far.
        own.Configure(
            {"ApplyB64Encoding=" + std::string(c.base64), "PostToFile=" + folder_.At("own")});
        const std::string whole = folder_.Content("own");
        // The two extra characters keep the line end of the last header, without which the search
        // for "\r\n" behind it would miss that header.
        const std::string head = whole.substr(0, whole.find("\r\n\r\n") + 2);
        // The line break in front ties the name to the start of a line. Ignoring case makes a
        // second header in another spelling count as a duplicate.
        const std::regex line("\n" + std::string(c.name) + ":", std::regex::icase);
        EXPECT_TRUE(Has(head, "\n" + c.sent + "\r\n")) << head;
        EXPECT_EQ(std::distance(std::sregex_iterator(head.begin(), head.end(), line), {}), 1)
            << head;
    }
    // These two describe how the body is framed and typed, so a host's value stops the post
    // instead of being dropped quietly.
    for (const char* name : {"content-type", "Transfer-Encoding"}) {
        SenderHost refused(partner_.Url());
        refused.SetHeader(name, "1");
        EXPECT_EQ(refused.Call(SENDER(DO_POST)), 651) << name;
    }
    SenderHost counting(partner_.Url());
    counting.SetHeader("Content-Length", "1");  // ours stands
    EXPECT_EQ(counting.Post(), "0");
    // If the host's length of 1 had been sent, the partner would have read one byte of the seven.
    EXPECT_EQ(partner_.Part(), "ISA*00~");
}

TEST_F(MessagesTest, AResetKeepsTheLoginForItsServer) {
    partner::Server other;
    ASSERT_TRUE(other.Start());
    std::string last = partner_.Url();
    // Logs in before a reset, moves to the server next and returns the Authorization value that
    // arrives there, or an empty text if there is none. It reads last by reference, so each
    // assignment to last below changes the URL in force at the reset.
    const auto login = [&](const std::vector<std::string>& before,
                           const std::vector<std::string>& behind, partner::Server& next) {
        SenderHost sender(partner_.Url());
        sender.Configure(before);
        // The result is not checked, because some values of last are meant to be refused.
        sender.Set(SENDER(URL), last);
        EXPECT_EQ(sender.Do(SENDER(DO_RESET)), "0");
        sender.Configure(behind);
        // The URL survives the reset. Where it has to change, a refused URL is tried first, which
        // must not alter the server that the login belongs to.
        if (sender.Text(SENDER(URL)) != next.Url()) {
            EXPECT_EQ(sender.Set(SENDER(URL), "http:// refused/"), 151);
            sender.Set(SENDER(URL), next.Url());
        }
        // The reset has emptied the names and the payload, so a post needs them again.
        sender.Set(SENDER(AS2_FROM), "us");
        sender.Set(SENDER(AS2_TO), "partner");
        sender.SetBytes(SENDER(EDI_DATA), "ISA*00~");
        EXPECT_EQ(sender.Post(), "0");
        const std::string headers = next.Request().headers;
        const std::size_t at = headers.find("Authorization: ");
        // 15 is the length of "Authorization: " with its blank, and the value ends at the next CR.
        return at == headers.npos ? "" : headers.substr(at + 15, headers.find('\r', at) - at - 15);
    };
    // User a with password b travels as the base64 text of "a:b", which is YTpi.
    const std::vector<std::string> basic = {"User=a", "Password=b"},
                                   token = {"Authorization=Bearer x"};
    EXPECT_EQ(login(basic, {}, partner_), "Basic YTpi");
    EXPECT_EQ(login(token, {}, partner_), "Bearer x");
    EXPECT_EQ(login(basic, {}, other), "");
    EXPECT_EQ(login(token, {}, other), "");
    // Credentials written again behind the reset are meant for the new server, even if they are
    // the same as before.
    EXPECT_EQ(login(basic, basic, other), "Basic YTpi");
    // A new user does not bring the old password along: Yzo= stands for "c:" with nothing behind
    // the colon.
    EXPECT_EQ(login(basic, {"User=c"}, other), "Basic Yzo=");
    last = "http:///as2";  // it names nobody, and the login is not for the next one
    EXPECT_EQ(login(basic, {}, other), "");
    last = "http://x y/";  // refused, so the login is still for the one before
    EXPECT_EQ(login(basic, {}, other), "");
    EXPECT_EQ(login(basic, {}, partner_), "Basic YTpi");
    // An empty URL names no server, so the login stays with the one before: the other server gets
    // nothing and partner_ still gets the token.
    last = "";
    EXPECT_EQ(login(token, {}, other), "");
    EXPECT_EQ(login(token, {}, partner_), "Bearer x");
}

TEST_F(MessagesTest, NothingLeavesWithAFlaw) {
    // The field result is compared as a prefix. "194 " therefore checks just the code, while the
    // other rows check their text as well.
    const struct {
        int property;
        std::string value, result;
    } kCases[] = {
        {SENDER(AS2_FROM), "", "651 You must set AS2From before posting."},
        {SENDER(AS2_TO), "", "651 You must set AS2To before posting."},
        {SENDER(AS2_TO), "a\r\nX: 1", "651 Invalid character in header AS2-To."},
        {SENDER(SUBJECT), "a\nb", "651 Invalid character in header Subject."},
        {SENDER(FROM), "a\rb", "651 Invalid character in header From."},
        {SENDER(EDI_TYPE), "a\r\n\r\nb", "651 Invalid character in header Content-Type."},
        {SENDER(EDI_FILE_NAME), "a\nb", "651 Invalid character in header Content-Disposition."},
        {SENDER(EDI_INPUT_FILE), "/none", "302 Could not open EDI data file: /none"},
        {SENDER(EDI_INPUT_FILE), "/dev/zero", "302 Could not open EDI data file: /dev/zero"},
        {SENDER(ENCRYPTION_ALGORITHM), "ROT13", "194 "},
        {SENDER(LOG_DIRECTORY), "/dev/null/x", "701 Cannot create log directory \"/dev/null/x"},
    };
    for (const auto& c : kCases) {
        SenderHost sender(partner_.Url());
        sender.Protect("sign,encrypt");
        // The result of the assignment is ignored, since what counts is that the post fails
        // whether or not the property already refused the value.
        sender.Set(c.property, c.value);
        EXPECT_EQ(sender.Post().substr(0, c.result.size()), c.result);
    }
    SenderHost sender(partner_.Url());
    sender.SetHeader("X\r\nY", "1");
    EXPECT_EQ(sender.Call(SENDER(DO_POST)), 651);
    // An empty value takes the header away again, so that the next post can fail only for its own
    // reason.
    sender.SetHeader("X\r\nY", "");
    sender.Config("EncodeToTempDir=/none");
    EXPECT_EQ(sender.Post(), "904 Can not create temp file in: /none (No such file or directory)");
    sender.Config("EncodeToTempDir=");
    const std::string data = sender.Bytes(SENDER(EDI_DATA));
    sender.SetBytes(SENDER(EDI_DATA), Noise(5 << 20));  // past memory
    // /proc exists but no file can be created in it. The small payload needs no temporary file, so
    // the large one set just before is what brings the post to this folder.
    setenv("TMPDIR", "/proc", 1);
    EXPECT_EQ(sender.Post(), "904 Can not create temp file in: /proc (No such file or directory)");
    // The variable belongs to the whole process and would disturb whatever runs later.
    unsetenv("TMPDIR");
    sender.SetBytes(SENDER(EDI_DATA), data);

    const std::string path = folder_.Put("shrinks", Noise(1 << 20));
    sender.Set(SENDER(EDI_INPUT_FILE), path);
    // The handler cuts the file from 1 MiB to 10 bytes while the post is under way. The comma
    // makes the lambda return 0 after the cut.
    sender.handler = [&](int, void**) { return std::filesystem::resize_file(path, 10), 0; };
    EXPECT_EQ(sender.Post(), "10 The EDI data file has become shorter. (" + path + ")");
    EXPECT_EQ(sender.Sign("us.crt"), 290);
    EXPECT_EQ(sender.LastError(), "SigningCert must have a private key.");
    // A signing certificate without its key must not lead to an unsigned message, so any error
    // will do here.
    EXPECT_NE(sender.Post(), "0");
    // The store holds two certificates with keys, so the subject has to decide between them, and
    // "CN=other" matches neither.
    const std::string both =
        ReadFile(partner::KeyFile("us.pem")) + ReadFile(partner::KeyFile("second.pem"));
    sender.SetBytes(SENDER(SIGNING_CERT_STORE), both);
    EXPECT_EQ(sender.Set(SENDER(SIGNING_CERT_SUBJECT), "CN=other"), 272);
    EXPECT_EQ(sender.Post(), "618 Cannot find specified certificate.");  // nor with the first one
    // This covers all the posts above: each error has to come before the first request goes out.
    EXPECT_EQ(partner_.PostCount(), 0);
}

// A 307 asks for the same method and body at the new address. By default the sender reports it as
// an error, and with FollowRedirects it has to send the payload a second time.
TEST_F(MessagesTest, PostsAgainAfterARedirect) {
    SenderHost sender(partner_.Url({"keep", "status=307", "location=" + partner_.Url()}));
    sender.Protect("sign");
    EXPECT_EQ(sender.Post(), "151 Error posting data: [151] HTTP protocol error. 307 Status.");
    sender.Config("FollowRedirects=true");
    EXPECT_EQ(sender.Post(), "0");
    EXPECT_EQ(partner_.Part(), "ISA*00~");
}

TEST_F(MessagesTest, OffersAndAnswersCertificates) {
    SenderHost sender(partner_.Url());
    sender.SetNumber(SENDER(CEM_DETAIL_COUNT), 1);
    EXPECT_EQ(sender.Do(SENDER(DO_SEND_CEM_REQUEST)),
              "620 Missing certificate information for the CEMDetail object at index 0.");
    // With the type kPemFile the store property holds the path of the file and not its content.
    sender.SetBytes(SENDER(CEM_DETAIL_CERT_STORE), partner::KeyFile("second.pem"));
    sender.SetNumber(SENDER(CEM_DETAIL_CERT_STORE_TYPE), SenderHost::kPemFile);
    sender.Set(SENDER(CEM_DETAIL_CERT_SUBJECT), "*");
    // The value 12 stands for two usages at once, which the request below lists as two separate
    // elements.
    sender.SetNumber(SENDER(CEM_DETAIL_CERT_USAGE), 12);
    sender.SetNumber(SENDER(ATTACHMENT_COUNT), 1);  // which belongs to the payload alone
    for (const char* layers : {"", "sign,encrypt"}) {
        sender.Protect(layers);
        ASSERT_EQ(sender.Do(SENDER(DO_SEND_CEM_REQUEST)), "0");
        // The parts are the XML request and the certificate. The attachment would have made a
        // third.
        EXPECT_EQ(partner_.Request()["parts"], "2");
        // The script prints the request id and then the texts of the chosen elements in document
        // order. It compares only the ends of the tags, because the parser puts the namespace in
        // front of each name.
        const std::string read =
            peers::Run({{"python3", "-c",
                         "import sys, xml.etree.ElementTree as E\n"
                         "r = E.parse(sys.stdin).getroot()\n"
                         "print(r.get('requestId'), *(e.text for e in r.iter() "
                         "if e.tag.endswith(('Usage', 'Number', 'Name'))))"}},
                       partner_.Part(0))
                .output;
        EXPECT_EQ(read, sender.Config("CEMRequestId") +
                            " us keyEncipherment digitalSignature CN=second 4098\n");
        // The second part is a DER container. openssl prints its certificates as PEM among other
        // lines, so the expected certificate is searched for in the output.
        EXPECT_TRUE(Has(
            peers::Run({{"openssl", "pkcs7", "-inform", "DER", "-print_certs"}}, partner_.Part(1))
                .output,
            ReadFile(partner::KeyFile("second.crt"))));
    }
    // A response has to name the request it answers, and without an id it is not sent.
    EXPECT_EQ(sender.Do(SENDER(DO_SEND_CEM_RESPONSE)), "619 Invalid request id.");
    sender.SetNumber(SENDER(CEM_DETAIL_ACCEPTED), 1);
    ASSERT_EQ(sender.Do(SENDER(DO_SEND_CEM_RESPONSE), "7"), "0");
    EXPECT_EQ(partner_.Request()["parts"], "1");
    EXPECT_TRUE(Has(partner_.Part(), "<CertStatus>Accepted</CertStatus>"));
}

TEST(SenderPropertiesTest, CheckTheirValuesAndSurviveTheReset) {
    SenderHost sender("http://host.invalid/");
    EXPECT_EQ(sender.Text(SENDER(ENCRYPTION_ALGORITHM)), "3DES");
    EXPECT_EQ(sender.Bytes(SENDER(SIGNING_CERT_STORE)), "MY");
    for (const char* name : {"RC2", "rc2cbc64", "AESCBC256"}) {  // what is read can be written
        sender.Set(SENDER(ENCRYPTION_ALGORITHM), name);
        EXPECT_EQ(sender.Text(SENDER(ENCRYPTION_ALGORITHM)), name);
    }
    EXPECT_EQ(sender.Set(SENDER(SIGNATURE_ALGORITHM), "sha-3"), 601);
    // An object identifier is accepted as well, and this one is SHA-384. As the receipt options
    // have not been written yet, they follow the signature algorithm, which the next line reads.
    EXPECT_EQ(sender.Set(SENDER(SIGNATURE_ALGORITHM), "2.16.840.1.101.3.4.2.2"), 0);
    EXPECT_TRUE(sender.Text(SENDER(MDN_OPTIONS)).ends_with("optional, sha-384"));
    // Once written, the options are returned as they were given and are not expanded.
    sender.Set(SENDER(MDN_OPTIONS), "sha256");
    EXPECT_EQ(sender.Text(SENDER(MDN_OPTIONS)), "sha256");
    // With nothing in front of the @ the sender makes the first 36 characters itself, and it turns
    // the dots of the domain into underscores.
    sender.Set(SENDER(MESSAGE_ID), "@a.b.c");
    EXPECT_EQ(sender.Text(SENDER(MESSAGE_ID)).substr(36), "@a_b_c");
    // The value is parsed and written anew, so sha-1 comes back as sha1. A MIC without an
    // algorithm is refused with 524.
    EXPECT_EQ(sender.Set(SENDER(ORIGINAL_CONTENT_MIC), "abc, sha-1\r\n"), 0);
    EXPECT_EQ(sender.Text(SENDER(ORIGINAL_CONTENT_MIC)), "abc, sha1\r\n");
    EXPECT_EQ(sender.Set(SENDER(ORIGINAL_CONTENT_MIC), "abc"), 524);
    EXPECT_EQ(sender.Set(SENDER(ASYNC_MDN_INFO_DIR), "/dev/null/x"), 614);
    EXPECT_EQ(sender.Config("CompressFirst=true"), "-1 cms not supported yet");
    EXPECT_EQ(sender.SetNumber(SENDER(SSL_CERT_STORE_TYPE), 20), 278);

    // The count is capped at 128, which is read back after the reset. The last valid index is
    // therefore 127, and 128 is the first to fail.
    sender.SetNumber(SENDER(RECIPIENT_CERT_COUNT), 200);
    EXPECT_EQ(sender.Set(SENDER(RECIPIENT_CERT_SUBJECT), "x", 128), 432);
    EXPECT_EQ(sender.LastError(), "Invalid index (RecipientIndex).");
    // The attachment and CEM counts are still 0, so even index 0 is out of range.
    EXPECT_EQ(sender.Set(SENDER(ATTACHMENT_NAME), "x"), 432);
    EXPECT_EQ(sender.Set(SENDER(CEM_DETAIL_CERT_ISSUER), "x"), 432);
    EXPECT_EQ(sender.Set(SENDER(COOKIE_NAME), "x"), 156);
    sender.SetNumber(SENDER(COOKIE_COUNT), 1);
    sender.Set(SENDER(COOKIE_NAME), "x");
    EXPECT_EQ(sender.Text(SENDER(COOKIE_NAME)), "x");

    const std::string certificate = ReadFile(partner::KeyFile("us.pem"));
    ASSERT_EQ(sender.SetBytes(SENDER(SSL_CERT_ENCODED), certificate), 0);
    ASSERT_EQ(sender.SetBytes(SENDER(SSL_ACCEPT_SERVER_CERT_ENCODED),
                              ReadFile(partner::KeyFile("us.crt"))),
              0);
    sender.SetNumber(SENDER(PROXY_AUTH_SCHEME), 1);
    sender.Set(SENDER(PROXY_USER), "me");
    sender.SetNumber(SENDER(PROXY_PORT), 3128);
    ASSERT_EQ(sender.Do(SENDER(DO_RESET)), "0");
    // The reset empties what belongs to a message. The encryption algorithm becomes empty too and
    // does not return to its first value, 3DES.
    EXPECT_EQ(sender.Text(SENDER(AS2_TO)) + sender.Text(SENDER(ENCRYPTION_ALGORITHM)) +
                  sender.Bytes(SENDER(EDI_DATA)) + sender.Text(SENDER(ORIGINAL_CONTENT_MIC)),
              "");
    // The written "sha256" is gone, and the options are derived again.
    EXPECT_TRUE(sender.Text(SENDER(MDN_OPTIONS)).ends_with("optional, sha-256, sha1"));
    EXPECT_EQ(sender.Number(SENDER(RECIPIENT_CERT_COUNT)), 128);
    // The connection outlives the reset: URL, client certificate, accepted server certificate and
    // proxy are all as they were.
    EXPECT_EQ(sender.Text(SENDER(URL)), "http://host.invalid/");
    EXPECT_EQ(sender.Text(SENDER(SSL_CERT_SUBJECT)), "CN=us");
    EXPECT_NE(sender.Bytes(SENDER(SSL_ACCEPT_SERVER_CERT_ENCODED)), "");
    EXPECT_EQ(sender.Number(SENDER(PROXY_PORT)), 3128);
    EXPECT_EQ(sender.Text(SENDER(PROXY_USER)), "me");

    for (const int proxy : {SENDER(PROXY_SERVER), SENDER(FIREWALL_HOST)}) {
        sender.SetNumber(SENDER(PROXY_AUTO_DETECT), 1);
        sender.Set(proxy, "127.0.0.1");  // goes before what is found
        ASSERT_EQ(sender.Do(SENDER(DO_RESET)), "0");
        EXPECT_EQ(sender.Text(proxy), "127.0.0.1");
    }
}

}  // namespace
