// Sizes, cuttings, forms of input, limits, set-up failures and logs of the two chains.
#include "mime/cms/AlgorithmNames.h"
#include "mime/cms/CmsSignedData.h"
#include "mime/smime/SmimeTestTools.h"
#include "runtime/codec/Escapes.h"

namespace {

using namespace std::string_literals;

// Bits 0 to 3 are the layers; bit 4 asks for the enveloping signature, bit 5 for compressing first.
Entity ProtectAs(int form, std::string_view payload, std::string_view headers,
                 std::int64_t step = INT32_MAX) {
    Sender sender;
    sender.detachedSignature = (form & 16) == 0;
    sender.compressFirst = (form & 32) != 0;
    // The form is read bit by bit: 38 is 2 + 4 + 32, a message compressed and signed with
    // compressing first, and 20 is 4 + 16, an enveloping signature alone. step bounds the pieces
    // in which the data moves; its default is in practice no bound.
    return sender.Protect({(form & 1) != 0, (form & 2) != 0, (form & 4) != 0, (form & 8) != 0},
                          payload, headers, step);
}

void ExpectRoundTrip(int form, const std::string& payload, const std::string& headers,
                     std::int64_t step = INT32_MAX) {
    SCOPED_TRACE(testing::Message() << "form " << form << ", " << payload.size() << " bytes");
    Receiver receiver({"alice"});
    receiver.SetProtectionChecks(true, (form & 1) != 0, (form & 4) != 0);
    // Both sides work with the same step. ASSERT leaves only this helper, so the loops of the
    // callers go on to the next form.
    ASSERT_EQ(receiver.Read(ProtectAs(form, payload, headers, step), step), 0)
        << receiver.LastErrorText();
    EXPECT_TRUE(receiver.Content() == payload);
    EXPECT_EQ(Text(receiver.Result().outputHeaders), headers);
    EXPECT_EQ(receiver.Result().decompressed, (form & 2) != 0);
}

TEST(SmimeStreamTest, EveryOrderOfLayersComesBackByteByByte) {
    // Bit 4 occurs only together with bit 2, and bit 5 only with bits 1 and 2, since they modify a
    // signature and its order with compression.
    for (const int form : {1, 2, 3, 4, 5, 6, 7, 9, 10, 14, 15, 20, 21, 22, 28, 31, 38, 39, 62}) {
        // The lone CR is half a line end and stays undecided until the next byte or the end
        // arrives.
        for (const std::string& payload : {""s, "\r"s, Noise(700)}) {
            ExpectRoundTrip(form, payload, kOrderHeaders, 1);
        }
    }
    ExpectRoundTrip(7, Noise(66000), kOrderHeaders, 1);
}

TEST(SmimeStreamTest, NoStageNoticesWhereABlockEnds) {
    const std::string noise = Noise(65560);
    // The end of the content, and then that of each layer, passes over the end of a block.
    for (const int form : {1, 2, 4, 5, 20}) {
        // Noise does not compress, so the bytes a form adds are nearly the same for all lengths
        // close to this one. Subtracting them below turns a wanted body length into a content
        // length.
        const auto overhead = ProtectAs(form, noise, kOrderHeaders).body.size() - noise.size();
        for (std::size_t shift = 0; shift < 80; shift += form == 4 ? 1 : 5) {
            // The content shrinks from 65546 bytes and so crosses 65536 at shift 10.
            ExpectRoundTrip(form, noise.substr(0, 65546 - shift), kOrderHeaders);
            // Here the protected body has the chosen size: about 65556 bytes at shift 0 and 65536
            // at shift 40.
            ExpectRoundTrip(form, noise.substr(0, 65556 - overhead - shift / 2), kOrderHeaders);
        }
    }
}

TEST(SmimeStreamTest, BarePayloadsKeepTheirStart) {
    // All but the empty one could be mistaken for headers or armor: an empty line far inside, an
    // EDI interchange followed by one, a header line after a leading empty line, a header line of
    // more than 65536 bytes, and a PEM marker. With no headers to send, they must come back
    // unchanged.
    const std::string payloads[] = {
        "",
        Noise(300) + "\r\n\r\n" + Noise(10),
        "UNB+UNOA:1+A+B+060515:1434+1'UNZ+0+1'\r\n\r\nmore",
        "\r\nContent-Type: a/b\r\n\r\nx",
        "Content-Type: " + std::string(65536, 'a') + "\r\n\r\nx",
        "-----BEGIN CMS-----\r\n",
    };
    for (const std::string& payload : payloads) {
        for (const int form : {1, 2, 4, 20}) {
            // The first part of a multipart is an entity, whose headers an empty line ends.
            if (form != 4 || !payload.starts_with("\r\n")) {
                ExpectRoundTrip(form, payload, "");
            }
        }
    }
    Receiver receiver;
    // The leading CR LF ends an empty header block of the signed part, so it is not content and
    // only the rest comes back.
    EXPECT_EQ(receiver.Read(ProtectAs(4, "\r\nContent-Type: a/b\r\n\r\nx", "")), 0);
    EXPECT_EQ(receiver.Content(), "Content-Type: a/b\r\n\r\nx");
}

TEST(SmimeStreamTest, HeadersWithBareLineEndsAddNothingToTheContent) {
    for (const char* headers : {"Content-Type: a/b\n", "Content-Type: a/b\n\n"}) {
        Receiver receiver;
        EXPECT_EQ(receiver.Read(ProtectAs(4, kOrder, headers)), 0);
        EXPECT_EQ(receiver.Content(), kOrder);
    }
}

TEST(SmimeStreamTest, OnlyParsedFieldsAnnounceALayerOrAnEncoding) {
    // The telling words sit inside a parameter or a description, where a plain text search would
    // find them and try to undo a layer or encoding that is not there.
    for (const char* headers :
         {"Content-Type: text/plain; name=\"multipart/signed signed-data.edi\"\r\n",
          "Content-Type: application/pkcs7-mime; name=enveloped-data.compressed-data\r\n",
          "Content-Description: content-transfer-encoding: base64\r\n"}) {
        ExpectRoundTrip(1, kOrder, headers);
    }
    Entity folded = ProtectAs(10, kOrder, kOrderHeaders);
    // Other letter case, a folded line, a quoted value and bare LFs must not hide the name of the
    // compressed layer.
    folded.headers = "content-type: Application/X-PKCS7-MIME;\n\tSMIME-TYPE=\"Compressed-Data\"\n";
    Receiver receiver;
    EXPECT_EQ(receiver.Verdict(folded), "0");
    EXPECT_EQ(receiver.Content(), kOrder);
}

TEST(SmimeStreamTest, TransferEncodingsAreHashedAsTheyTravel) {
    const std::string payload = "caf\xE9 \n=\r\n" + Noise(100);
    for (const std::string encoding : {"BASE64", "quoted-printable"}) {
        const std::string headers = "Content-Transfer-Encoding: " + encoding;
        Sender sender;
        sender.transferEncodeInput = true;
        // With no layers the result is the encoded entity itself, which Python then decodes
        // independently of the code under test.
        const std::string entity = sender.Protect({}, payload, headers).Whole();
        EXPECT_EQ(Python("write(email.message_from_bytes(data).get_payload(decode=True))", entity),
                  payload);
        Receiver receiver;
        // Nothing is signed in this message, so no signature names the digest and the receiver
        // takes it from here.
        receiver.unsignedMicAlgorithm = MicAlgorithm::Sha256;
        ASSERT_EQ(receiver.Verdict(sender.Protect({true, true}, payload, headers)), "0");
        EXPECT_EQ(receiver.Content(), payload);
        ByteString sent, received;
        ASSERT_EQ(sender.MicStream()->GetDigestBase64(sent) | receiver.MicBase64(received), 0);
        // The digest covers the headers and the encoded body, not the decoded payload.
        EXPECT_EQ(Text(sent), OpenSsl("base64 -A", OpenSsl("dgst -binary -sha256", entity)));
        EXPECT_EQ(Text(received), Text(sent));
    }
    const std::string headers = "Content-Transfer-Encoding: quoted-printable\r\n";
    // XY are no hex digits; in the next line the data ends after the first digit of an escape.
    EXPECT_EQ(Receiver().Verdict({headers, "a=XYbcdefg"}), "781 Invalid QP encoded bytes.");
    EXPECT_EQ(Receiver().Verdict({headers, "a=3"}), "781 No more data for QP decoding");
}

TEST(SmimeStreamTest, TextMayBeSignedWithCrLfForItsBareLfs) {
    const std::string binary = "Content-Transfer-Encoding: binary\r\n";
    // code is the result without normalizeMic and normalizedCode the one with it. The first three
    // rows pass unaided, multipart/related and binary content need the setting, and a zero byte
    // makes the message fail either way.
    const struct {
        std::string headers, content;
        int code, normalizedCode = 0;
    } cases[] = {
        {"Content-Type: a/b\r\n", "a\r\nb\r\r\n\n", 0},
        {"Content-Transfer-Encoding: 8bit\n", "\na\r", 0},
        {"Content-Type: multipart/report; boundary=inner\r\n", "\n--inner\n\n\n--inner--\n", 0},
        {"Content-Type: multipart/related; boundary=inner\r\n", "\n--inner\n\n\n--inner--\n", 196},
        {binary, "a\nb", 196},
        {binary, "a\nb"s + '\0', 196, 196},  // which no text holds
    };
    for (const auto& c : cases) {
        const std::string entity = c.headers + "\r\n" + c.content;
        // The pattern puts a CR before an LF only where none stands: in the first row just the
        // last LF changes, as the other two follow a CR. -binary stops OpenSSL from converting
        // line ends on its own.
        const std::string signature =
            OpenSsl("cms -sign -binary -signer alice.pem -outform DER",
                    Python("import re; write(re.sub(rb'(?<!\\r)\\n', b'\\r\\n', data))", entity));
        const Entity message = Entity::Multipart("sha256", entity, signature);
        for (const int step : {1, 65536}) {
            Receiver receiver;
            EXPECT_EQ(receiver.Read(message, step), c.code) << entity;
            EXPECT_EQ(receiver.Content(), c.code == 0 ? c.content : "");  // as it came
            receiver.normalizeMic = true;
            EXPECT_EQ(receiver.Read(message, step), c.normalizedCode) << entity;
        }
    }
}

TEST(SmimeStreamTest, AnInnerBoundaryMayStartLikeTheOuterOne) {
    // The outer boundary is b, so the line --b1 begins with the outer delimiter --b. Taking a
    // matching start for the whole line would cut the signed part short there.
    const std::string entity =
        "Content-Type: multipart/related; boundary=b1\r\n\r\n--b1\r\n\r\norder\r\n--b1--";
    const std::string signature = OpenSsl("cms -sign -signer alice.pem -outform DER", entity);
    const std::string message = Entity::Multipart("sha256", entity, signature).Whole();
    EXPECT_EQ(Receiver().Verdict(Entity::Pkcs7(
                  "enveloped-data", OpenSsl("cms -encrypt -aes128 -outform DER bob.pem", message))),
              "0");
}

TEST(SmimeStreamTest, PemMustBeWhole) {
    const std::string pem = OpenSsl("cms -encrypt -aes128 -outform PEM bob.pem", kOrder);
    Receiver receiver;
    EXPECT_EQ(receiver.Read(Entity::Pkcs7("enveloped-data", pem + "more"), 1), 0);
    // One LF in front is enough to fail, as the PEM header must come first. Text after the end
    // line, as in the case above, does no harm.
    EXPECT_EQ(receiver.Verdict(Entity::Pkcs7("enveloped-data", "\n" + pem)),
              "790 PEM header not found.");
    // Takes away the final line end and two of the five closing dashes. Both announced types fail
    // with 790, but for signed data the text gets an introduction of its own.
    const std::string cut = pem.substr(0, pem.size() - 3);
    EXPECT_EQ(receiver.Verdict(Entity::Pkcs7("enveloped-data", cut)), "790 Invalid PEM data.");
    EXPECT_EQ(receiver.Verdict(Entity::Pkcs7("signed-data", cut)),
              "790 Unable to verify signature: Invalid PEM data.");
}

struct CountingSink : SmimeContentSink {
    virtual ~CountingSink() = default;
    int OnHeaders(std::string_view lines) override {
        headers = lines;
        return 0;
    }
    // Counts without storing, so the 100 MB of the next test take no memory here. A true result
    // becomes 1, which tells the caller to stop: once the count passes room, or when a byte is not
    // a space.
    int OnContent(std::string_view block) override {
        bytes += block.size();
        return bytes > room || block.find_first_not_of(' ') != block.npos;
    }

    std::string headers;
    std::size_t bytes = 0, room = SIZE_MAX;
};

TEST(SmimeStreamTest, OneCompressedLayerHasNoLimitButTwoHave) {
    const std::size_t size = 100'000'000;
    const Entity once = ProtectAs(2, std::string(size, ' '), kOrderHeaders);
    CountingSink sink;
    Receiver receiver;
    receiver.contentSink = &sink;
    EXPECT_EQ(receiver.Verdict(once), "0");
    EXPECT_TRUE(sink.bytes == size && sink.headers == kOrderHeaders && receiver.Output().IsEmpty());

    sink.bytes = 0;
    // The message is compressed already, and form 6 compresses it again and signs it. Reading ends
    // with 609 before 72 MB have reached the sink, while the small message below shows that
    // nesting itself is accepted.
    EXPECT_EQ(receiver.Read(ProtectAs(6, once.body, once.headers)), 609);
    EXPECT_LT(sink.bytes, 72'000'000u);
    const Entity small = ProtectAs(2, "   ", kOrderHeaders);
    EXPECT_EQ(receiver.Read(ProtectAs(6, small.body, small.headers)), 0);
    sink.room = 0;
    EXPECT_EQ(receiver.Read(small), 304);
}

TEST(SmimeStreamTest, HostileStructuresFail) {
    const std::string zlib = Python("write(zlib.compress(data))", kOrder);
    const std::string one = Der(2, "\1");
    // Five structures are opened with the length byte 80, which leaves the length open, and each
    // needs two zero bytes to close it: hence the ten at the end. The helper for signed data opens
    // three, hence its six.
    const auto compressed = [&](const std::string& content) {
        return Entity::Pkcs7("compressed-data",
                             "\x30\x80" + DerOid(Oid::kCompressedData) + "\xA0\x80\x30\x80" + one +
                                 Der(0x30, DerOid(Oid::kZlibCompression)) + "\x30\x80" +
                                 DerOid(Oid::kData) + "\xA0\x80" + content + std::string(10, '\0'));
    };
    const auto signedData = [&](const std::string& fields) {
        return Entity::Pkcs7("signed-data", "\x30\x80" + DerOid(Oid::kSignedData) +
                                                "\xA0\x80\x30\x80" + one + Der(0x31, "") +
                                                Der(0x30, DerOid(Oid::kData)) + fields +
                                                std::string(6, '\0'));
    };
    const std::string algorithm = Der(0x30, DerOid(Oid::kSha1));
    // Well formed but with a meaningless signature, so it passes the parser and fails only in
    // verifying, with 196.
    const std::string signer =
        Der(0x30, one + Der(0x80, "k") + algorithm + algorithm + Der(4, "s"));
    // The codes show how far a message gets. 84 FF FF FF FF claims 4294967295 bytes; 24 03
    // announces three bytes, but the element inside takes four. 256 signers reach the check of the
    // signatures, 257 do not. A certificate of 300000 elements is refused, while a revocation list
    // of as many is read through.
    const struct {
        const char* name;
        Entity message;
        int code;
    } kCases[] = {
        {"sound", compressed(Der(0x24, Der(4, "") + Der(0x24, Der(4, zlib)))), 0},
        {"cut zlib stream", compressed(Der(4, zlib.substr(0, zlib.size() - 1))), 609},
        {"no zlib stream", compressed(Der(4, "")), 609},
        {"content of 4 GB",
         compressed("\x04\x84\xFF\xFF\xFF\xFF" + zlib.substr(0, 2) + "\0\xFF\xFF\0\0"s), 447},
        {"five length bytes", compressed("\x04\x85\0\0\0\0\0"s), 446},
        {"piece beyond its string", compressed("\x24\x03\x04\x02xx"), 446},
        {"nested content", compressed(Repeat("\x24\x80", 100000)), 446},
        {"nested certificate", signedData("\xA0\x80" + Repeat("\x30\x80", 100000)), 446},
        {"certificate of 4 GB", signedData("\xA0\x80\x04\x84\xFF\xFF\xFF\xFF"), 446},
        {"17 MiB of lists", signedData(Der(0xA1, Repeat(Der(4, std::string(1 << 20, 'x')), 17))),
         446},
        {"empty certificates", signedData(Der(0xA0, Repeat(Der(5, ""), 300000))), 446},
        {"certificate of many elements",
         signedData(Der(0xA0, Der(0x30, Repeat(Der(5, ""), 300000)))), 446},
        {"revocation list of as many",
         signedData(Der(0xA1, Der(0x30, Repeat(Der(5, ""), 300000))) + Der(0x31, signer)), 196},
        {"256 signers", signedData(Der(0x31, Repeat(signer, 256))), 196},
        {"257 signers", signedData(Der(0x31, Repeat(signer, 257))), 446},
        {"no signer infos", signedData(""), 192},
        {"no second part",
         {Entity::Multipart("md5", "", "").headers, "--b\r\nx\r\n--b--\r\n"},
         447},
    };
    for (const auto& c : kCases) {
        Receiver receiver;
        EXPECT_EQ(receiver.Read(c.message), c.code) << c.name;
        EXPECT_EQ(*receiver.LastErrorText() == '\0', c.code == 0) << c.name;
    }
}

TEST(SmimeStreamTest, WhatCannotWorkFailsBeforeTheFirstByte) {
    const struct {
        const char *signer, *recipient;
        // Lambdas that capture nothing convert to this plain pointer. Their casts to void drop the
        // codes of the setters, since it is the code of SetUp that counts here.
        void (*change)(Sender&);
        int code;
        const char* text;
    } kCases[] = {
        {"alice", "bob", [](Sender& s) { s.signerCerts.Clear(); }, 199, "No signing certificate."},
        {"alice", "bob", [](Sender& s) { (void)s.SetSigningAlgorithm("md2"); }, 194,
         "Unrecognized hash"},
        {"curve", "bob", [](Sender& s) { (void)s.SetSigningAlgorithm("md5"); }, 194, "Unsupported"},
        {"dsa", "bob", [](Sender&) {}, 194, "Unsupported"},
        {"plain", "bob", [](Sender& s) { s.signerInfoType = 1; }, 198, "key identifier"},
        {"alice", "bob", [](Sender& s) { (void)s.signerCerts.SetCount(2); }, 281, "No certificate"},
        {"alice", "bob",
         [](Sender& s) {
             const std::string certificate = OpenSsl("x509 -in other.pem");
             (void)s.LoadSignerCertificate(CertificateDescription{.encoded = certificate});
         },
         1111, "private key"},
        {"plain", "bob",
         [](Sender& s) {
             s.detachedSignature = false, s.usePss = true, (void)s.SetSigningAlgorithm("sha512");
         },
         1112, "1112"},
        {"alice", "bob", [](Sender& s) { s.recipientCerts.Clear(); }, 191, "No recipients."},
        {"alice", "bob", [](Sender& s) { (void)s.SetRecipientCertsCount(2); }, 191,
         "Certificate 2 was null"},
        {"alice", "dsa", [](Sender&) {}, 194, "is a DSA certificate"},
        {"alice", "curve", [](Sender&) {}, 220, "Unable to encrypt data"},
        {"alice", "plain", [](Sender& s) { s.recipientInfoType = 1; }, 198, "key identifier"},
        {"alice", "bob", [](Sender& s) { (void)s.SetEncryptionAlgorithm("idea"); }, 194,
         "Unknown crypto"},
        {"alice", "bob", [](Sender& s) { s.useOaep = true, s.oaepHash = ByteString("x"); }, 220,
         "Unable"},
        {"alice", "bob", [](Sender& s) { s.useOaep = true, s.oaepMaskHash = ByteString("md4"); },
         220, "Unable"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.text);
        Sender sender(c.signer, c.recipient);
        c.change(sender);
        EXPECT_EQ(sender.SetUp({.encrypt = true, .sign = true}), c.code);
        EXPECT_HOLDS(sender.LastErrorText(), c.text);
        EXPECT_TRUE(sender.output == nullptr && sender.MicStream() == nullptr);
    }
    Sender sender;
    EXPECT_EQ(sender.LoadRecipientCertificate(1, Party("bob")), 432);
    EXPECT_EQ(sender.SetRecipientCertsCount(-1), 432);
    EXPECT_EQ(MicHashStream().Init(nullptr, "", MicAlgorithm{7}), 780);
}

TEST(SmimeStreamTest, AFailureOfTheSourceKeepsCodeAndText) {
    struct Broken : InputStream {
        int Read(void*, std::int64_t&) override { return ReportFailure(6, "broken"); }
    };
    Sender sender;
    // Building the chain reads nothing, so it succeeds even with a broken source. The failure
    // comes with the first read and has to pass through the stages unchanged.
    ASSERT_EQ(sender.ProtectMessage(std::make_unique<Broken>(), {true, true, true, true}, "",
                                    sender.output),
              0);
    ByteString body;
    EXPECT_EQ(AppendStreamToString(*sender.output, body), 6);
    EXPECT_STREQ(sender.output->LastErrorText(), "broken");
    for (const int form : {1, 2, 4, 20}) {
        Broken source;
        Receiver receiver;
        // Only the headers come from a real message. They choose the first stage, which then meets
        // the failure in place of a body.
        EXPECT_EQ(receiver.Process(ProtectAs(form, "", "").headers, source), 6);
        EXPECT_STREQ(receiver.LastErrorText(), "broken");
    }
}

TEST(SmimeStreamTest, LogsHoldEveryStageAndNoKey) {
    TestLog sent, received;
    Sender sender;
    sender.logger = &sent;
    sender.usePss = true;
    const Entity message = sender.Protect({true, true, true});
    Receiver receiver;
    receiver.log = &received;
    receiver.logOutputData = true;
    ASSERT_EQ(receiver.Verdict(message), "0");

    const std::string decrypted = OpenSsl("cms -decrypt -inform DER -recip bob.pem", message.body);
    EXPECT_EQ(sent.files[".input"], kOrderEntity);
    EXPECT_EQ(OpenSsl("cms -verify -noverify -crlfeol", sent.files[".sign"]), kOrderEntity);
    EXPECT_EQ(sent.files[".compress"], decrypted);
    EXPECT_EQ(sent.files[".encrypt"], message.Whole());
    EXPECT_EQ(received.files,
              (std::map<std::string, std::string>{
                  {".decrypt", decrypted}, {".verify", kOrderEntity}, {".dat", kOrder}}));
    for (const char* line :
         {"SIGN Using signature hash algorithm: 2.16.840.1.101.3.4.2.1 (sha256)\n",
          "SIGN SignerInfo count : 1\n", "SIGN PSS saltLength:       32\n",
          "INFO Signing complete\n",
          "ENCRYPT ContentEncryptionAlg: 2.16.840.1.101.3.4.1.2 (AES_128) \n"}) {
        EXPECT_HOLDS(sent.lines, line);
    }
    for (const char* line :
         {"DECRYPT RecipientInfo 0 Matched\n", "DECRYPT SerialNumber    : 0082\n",
          "VERIFY Subject          : CN=Alice\n", "INFO Finished verifying\n"}) {
        EXPECT_HOLDS(received.lines, line);
    }
    // The text "(256 bytes)" has 11 characters, and the 512 hex digits after it are the encrypted
    // key. Bob's private key turns them into the 16 bytes of the AES-128 key, which neither log
    // may show.
    const std::size_t at = received.lines.find("(256 bytes)") + 11;
    ByteString block;
    ASSERT_EQ(block.AppendHexDecoded(received.lines.substr(at, 512).c_str()), 0);
    const std::string key = OpenSsl("pkeyutl -decrypt -inkey bob.pem", block.View());
    ASSERT_EQ(key.size(), 16u);
    EXPECT_LACKS(sent.lines + received.lines, HexText(key));

    TestLog quiet;
    // The same message goes out once more, to a log that takes no data: no file may be written,
    // nor PEM text put among the lines instead.
    quiet.takesData = false;
    sender.logger = &quiet;
    sender.Protect({true, true, true});
    EXPECT_TRUE(quiet.files.empty());
    EXPECT_LACKS(quiet.lines, "-----BEGIN");
}

TEST(AlgorithmNamesTest, TablesAgreeWithTheOtherLayers) {
    for (const DigestRow& row : AllDigests()) {
        HashObject hash;
        ASSERT_EQ(hash.SetAlgorithmByName(row.name), 0);
        EXPECT_EQ(DigestBitLength(hash), 8 * row.length);
        EXPECT_EQ(SignatureOidToHashId(row.rsaOid), hash.Algorithm());
        EXPECT_EQ(MicAlgorithmFromName(row.micName), row.id);
    }
    EXPECT_EQ(SignatureOidToHashId("1.2.840.113549.1.1.3"), 9);
    EXPECT_EQ(SignatureOidToHashId(""), kNoHashId);
    EXPECT_EQ(OidToAlgorithmName("1.2.840.113549.1.1.11"), "RSA_SHA256RSA");
    // There is no name for RC2 with 56 bits, so the OID itself is returned.
    EXPECT_EQ(ContentAlgorithmName(Oid::kRc2Cbc, 56), Oid::kRc2Cbc);
    // The first known algorithm wins, whatever its strength: optional is passed over and SHA256 is
    // taken under the name sha-256, while sha-1 in the next line wins over the sha-512 after it.
    // With none known, the second argument is the answer.
    EXPECT_EQ(PickMicAlgorithm("micalg=optional, SHA256, sha1", "md5"), "sha-256");
    EXPECT_EQ(PickMicAlgorithm("sha-1,sha-512", ""), "sha1");
    EXPECT_EQ(PickMicAlgorithm("pkcs7-signature", "md5"), "md5");
}

}  // namespace
