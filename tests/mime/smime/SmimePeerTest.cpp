// Both ways with `openssl cms`, and the messages of a second implementation.
#include "mime/smime/SmimeTestTools.h"

namespace {

// Checks the S/MIME code against other implementations, so that an error made alike in its sending
// and receiving halves cannot go unnoticed. The first tests let Sender protect a payload and have
// OpenSSL, or Python for compression, undo it. The later ones give Receiver messages made by
// OpenSSL or read from files, and compare content, digests and reported algorithms. Most tests run
// a table whose rows hold the options and what must be seen in the result, and a failing row is
// named by its trace.
const std::string kVerify = "cms -verify -CAfile root.pem -purpose any -crlfeol ";

// With every kind of line end, so that nothing passes for text.
const std::string kPayload = Noise(70000) + "\n\r\n\r--x\r";
// This is the exact text that gets signed or encrypted, headers and blank line included, so
// digests are compared over it and not over the payload alone.
const std::string kEntity = kOrderHeaders + "\r\n" + kPayload;

TEST(SmimePeerTest, OpenSslVerifiesOurSignatures) {
    const struct {
        const char *signer, *digest;
        // Runs after the digest has been set, and adjusts the sender for this row only, as each
        // row has a sender of its own.
        void (*change)(Sender&);
        const char* shows;
    } kCases[] = {
        {"alice", "sha1", [](Sender&) {}, "signingTime"},
        {"alice", "md5", [](Sender& s) { s.includeSigningTime = false; }, "md5"},
        {"alice", "sha-224", [](Sender& s) { s.signerInfoType = 1; }, "d.subjectKeyIdentifier"},
        {"bob", "SHA256", [](Sender& s) { s.usePss = true; }, "rsassaPss"},
        {"alice", "sha1", [](Sender& s) { s.usePss = true; }, "rsassaPss"},
        {"alice", "sha384", [](Sender& s) { s.detachedSignature = false; }, "sha384"},
        {"curve", "sha512", [](Sender& s) { s.usePss = true; }, "ecdsa-with-SHA512"},
        {"curve", "sha1", [](Sender& s) { s.detachedSignature = false; }, "ecdsa-with-SHA1"},
        {"alice", "sha256", [](Sender& s) { ASSERT_EQ(s.signerCerts.Add(Party("curve")), 0); },
         "ecdsa-with-SHA256"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(std::string(c.digest) + " " + c.shows);
        Sender sender(c.signer);
        // The rows spell the names in several ways, such as sha-224 and SHA256, and all of them
        // must be understood.
        ASSERT_EQ(sender.SetSigningAlgorithm(c.digest), 0);
        c.change(sender);
        const std::string message =
            sender.Protect({.sign = true, .base64 = true}, kPayload).Whole();
        // Compared within EXPECT_TRUE, so that a failure does not print 70000 bytes of noise.
        EXPECT_TRUE(OpenSsl(kVerify, message) == kEntity);
        // Verification alone would also pass if an option had been ignored, so the printed
        // structure must show its effect. For the curve rows that ask for PSS it must still show
        // ECDSA.
        EXPECT_HOLDS(OpenSsl("cms -cmsout -print -noout", message), c.shows);
        // OpenSSL needs its own spelling of the digest, so the name comes from the table entry and
        // not from the row.
        const std::string name(FindDigest(sender.MicStream()->Algorithm())->name);
        EXPECT_EQ(sender.MicStream()->GetDigest(), OpenSsl("dgst -binary -" + name, kEntity));
    }
}

TEST(SmimePeerTest, OpenSslVerifiesBinarySignaturesWithTheirChain) {
    TempFolder folder;
    // The signature is detached and passed as DER, so OpenSSL has to be given the content as a
    // file.
    const std::string verify =
        kVerify + "-inform DER -content " + folder.Put("content", kOrderEntity);
    // Holds two certificates, so the subject CN=Alice is needed to choose the signer, and the root
    // is there to be found for the chain.
    const std::string store = ReadFile(kSmimeData + "alice.pem") + OpenSsl("x509 -in root.pem");
    Sender sender;
    ASSERT_EQ(sender.LoadSignerCertificate(
                  CertificateDescription{store, StoreType::PemBlob, "", "CN=Alice"}),
              0);
    sender.binarySignature = sender.includeChain = true;
    const Entity message = sender.Protect({.sign = true});
    // The marker has 10 characters, 6 for the word and 4 for two line ends, so start is the first
    // byte of the raw signature.
    const std::size_t start = message.body.find("binary\r\n\r\n") + 10;
    const std::string signature =
        message.body.substr(start, message.body.rfind("\r\n\r\n--") - start);
    EXPECT_EQ(OpenSsl(verify, signature), kOrderEntity);
    EXPECT_HOLDS(OpenSsl("pkcs7 -inform DER -print_certs", signature), "subject=CN = Root");

    Receiver receiver;
    ASSERT_EQ(receiver.Verdict(message), "0");
    // The chain lists the issuers without the signer, so only the root is in it.
    ASSERT_EQ(receiver.Result().signerCertChain.size(), 1u);
    EXPECT_EQ(Text(receiver.Result().signerCertChain[0]->tbs.subject), "CN=Root");

    // The body now consists of the bare signature and needs no cutting out.
    sender.signatureOnly = true;
    sender.includeCertificates = false;
    const std::string bare = sender.Protect({.sign = true}).body;
    // Without certificates in the message, OpenSSL must get the signer's from a file.
    EXPECT_EQ(OpenSsl(verify + " -certfile alice.pem", bare), kOrderEntity);
    EXPECT_EQ(OpenSsl("pkcs7 -inform DER -print_certs", bare), "");
}

TEST(SmimePeerTest, OpenSslDecryptsForEveryRecipient) {
    const struct {
        const char* algorithm;
        // As above, changes the sender for this row only. In the RC2 rows the integer looked for
        // is a code for the key size: A0 stands for 40 bits, 78 for 64 and 3A for 128.
        void (*change)(Sender&);
        const char* shows;
    } kCases[] = {
        {"3DES", [](Sender&) {}, "des-ede3-cbc"},
        {"des", [](Sender& s) { s.recipientInfoType = 1; }, "d.subjectKeyIdentifier"},
        {"RC2CBC40", [](Sender&) {}, "INTEGER           :A0"},
        {"rc2cbc64", [](Sender&) {}, "INTEGER           :78"},
        {"RC2", [](Sender&) {}, "INTEGER           :3A"},
        {"RC4", [](Sender&) {}, "rc4"},
        {"AESCBC128", [](Sender& s) { s.useOaep = true; }, "sha256"},
        {"AESCBC192", [](Sender& s) { s.useOaep = true, s.oaepHash.Clear(); }, "rsaesOaep"},
        {"AESCBC256",
         [](Sender& s) {
             s.useOaep = true;
             s.oaepMaskHash = ByteString("SHA-512");
             s.oaepParams = ByteString("4c4142454c");
         },
         "LABEL"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.algorithm);
        Sender sender;
        ASSERT_EQ(sender.SetEncryptionAlgorithm(c.algorithm), 0);
        // The sender already encrypts for Bob. With Alice added there are two recipients, and each
        // must be able to decrypt with the own key alone.
        ASSERT_EQ(sender.recipientCerts.Add(Party("alice")), 0);
        c.change(sender);
        const Entity message = sender.Protect({.encrypt = true, .base64 = true}, kPayload);
        EXPECT_TRUE(OpenSsl("cms -decrypt -recip bob.pem", message.Whole()) == kEntity);
        EXPECT_TRUE(OpenSsl("cms -decrypt -recip alice.pem", message.Whole()) == kEntity);
        EXPECT_HOLDS(OpenSsl("cms -cmsout -print -noout", message.Whole()), c.shows);
    }
}

// Takes the pieces out of our CompressedData, whose frame is fixed.
std::string Inflate(const std::string& entity) {
    // Walks over the pieces, each with tag 4. A length byte above 128 says how many length bytes
    // follow: 82 40 00 means two of them and a size of 16384. The twelve zero bytes left at the
    // end close the six open-length levels of the frame, so missing or additional bytes fail the
    // assertion.
    return Python(R"(
body = data.split(b'\r\n\r\n', 1)[1]
head = bytes.fromhex('3080060b2a864886f70d0109100109a0803080020100300d060b2a864886f70d0109100308'
                     '308006092a864886f70d010701a0802480')
assert body.startswith(head)
at, stream = len(head), b''
while body[at] == 4:
    size, at = body[at + 1], at + 2
    if size > 128:
        size, at = int.from_bytes(body[at:at + size - 128], 'big'), at + size - 128
    assert size <= 65536
    stream, at = stream + body[at:at + size], at + size
assert body[at:] == bytes(12) and stream[:2] == b'\x78\x9c'
write(zlib.decompress(stream))
)",
                  entity);
}

TEST(SmimePeerTest, OthersUndoOurLayersInBothOrders) {
    const std::string decrypt = "cms -decrypt -inform DER -recip bob.pem";
    Sender sender;
    // By default the signature is made first and compression goes around it, so after decryption
    // the data is inflated before it is verified.
    Entity message = sender.Protect({.encrypt = true, .compress = true, .sign = true}, kPayload);
    EXPECT_TRUE(OpenSsl(kVerify, Inflate(OpenSsl(decrypt, message.body))) == kEntity);

    // Now the signature covers the compressed entity, so verifying comes before inflating, and the
    // digest for the receipt is that of the compressed form.
    sender.compressFirst = true;
    message = sender.Protect({.encrypt = true, .compress = true, .sign = true}, kPayload);
    const std::string compressed = OpenSsl(kVerify, OpenSsl(decrypt, message.body));
    EXPECT_TRUE(Inflate(compressed) == kEntity);
    EXPECT_EQ(sender.MicStream()->GetDigest(), OpenSsl("dgst -binary -sha256", compressed));
    // Empty input must still give a complete frame and a valid stream.
    EXPECT_EQ(Inflate(sender.Protect({.compress = true}, "", "").Whole()), "");
}

TEST(SmimePeerTest, WeVerifyOpenSsl) {
    const struct {
        const char *options, *digest, *micalg;
    } kCases[] = {
        {"-signer alice.pem", "sha256", "sha-256"},
        {"-signer alice.pem -crlfeol -noattr", "md5", "md5"},
        {"-signer bob.pem -keyid -stream", "sha1", "sha1"},
        {"-signer alice.pem -keyopt rsa_padding_mode:pss", "sha384", "sha-384"},
        {"-signer curve.pem", "sha512", "sha-512"},
        {"-signer alice.pem -nodetach", "sha224", ""},
        {"-signer alice.pem -nodetach -outform DER", "sha256", ""},
        {"-signer curve.pem -nodetach -outform DER -stream -noattr", "sha1", ""},
        {"-signer dsa.pem -signer alice.pem -nodetach -outform PEM", "sha256", ""},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.options);
        const std::string options = c.options;
        // The inner parentheses matter: they make a std::string first, as two character pointers
        // cannot be added.
        const std::string text = OpenSsl("cms -sign -md " + (c.digest + (" " + options)), kEntity);
        // Without -outform OpenSSL writes a message with headers. With it there is only DER or
        // PEM, which gets its headers here, so a PEM body has to be readable too.
        const Entity message = options.find("-outform") == options.npos
                                   ? Entity::Split(text)
                                   : Entity::Pkcs7("signed-data", text);
        Receiver receiver;
        ASSERT_EQ(receiver.Verdict(message), "0");
        const SmimeDecodeResult& result = receiver.Result();
        // No signer was named, so the certificate came with the message and the result has to say
        // so.
        EXPECT_TRUE(result.verified && !result.signerCertWasSupplied && !result.decrypted);
        EXPECT_TRUE(receiver.Content() == kPayload);
        EXPECT_EQ(Text(result.outputHeaders), kOrderHeaders);
        EXPECT_EQ(Text(result.mic), OpenSsl("dgst -binary -" + std::string(c.digest), kEntity));
        // The name is expected for detached signatures only; the rows with -nodetach have it
        // empty.
        EXPECT_EQ(Text(result.signatureAlgorithms), c.micalg);
        EXPECT_EQ(result.signatureScheme.Equals("RSASSA-PSS"), options.ends_with("pss"));
        // Signing time and capabilities are signed attributes, so both must be missing after
        // -noattr, and the signature must hold without them.
        const bool hasAttributes = options.find("-noattr") == options.npos;
        EXPECT_EQ(result.signingTime.Length(), hasAttributes ? 14 : 0);
        EXPECT_EQ(result.smimeCapabilities.StartsWith("AES_256,AES_192,AES_128,"), hasAttributes);
    }
}

TEST(SmimePeerTest, WeDecryptOpenSsl) {
    const struct {
        const char *options, *oid;
        // The size of the stored key: DES counts 64 and triple DES 192, parity bits included. The
        // RC2 rows share one identifier but differ in size, so the size cannot be taken from the
        // identifier.
        int keyBits;
    } kCases[] = {
        {"-des3 -recip alice.pem -recip bob.pem", "1.2.840.113549.3.7", 192},
        {"-des -keyid -recip bob.pem -stream", "1.3.14.3.2.7", 64},
        {"-rc2-40-cbc -recip bob.pem -outform PEM", "1.2.840.113549.3.2", 40},
        {"-rc2-64-cbc -recip bob.pem -outform DER", "1.2.840.113549.3.2", 64},
        {"-rc2-cbc -recip bob.pem -outform DER -stream", "1.2.840.113549.3.2", 128},
        {"-rc4 -recip bob.pem", "1.2.840.113549.3.4", 128},
        // The recipient of another kind is passed over.
        {"-aes128 -recip curve.pem -recip bob.pem", "2.16.840.1.101.3.4.1.2", 128},
        {"-aes192 -recip bob.pem -keyopt rsa_padding_mode:oaep", "2.16.840.1.101.3.4.1.22", 192},
        {"-aes256 -recip bob.pem -keyopt rsa_padding_mode:oaep -keyopt rsa_oaep_md:sha384 -keyopt "
         "rsa_mgf1_md:sha256 -keyopt rsa_oaep_label:0102",
         "2.16.840.1.101.3.4.1.42", 256},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.options);
        const std::string options = c.options;
        const std::string text = OpenSsl("cms -encrypt " + options, kEntity);
        Receiver receiver;
        // There is no signature to name a digest, so the receiver is told which one to use, and
        // the last check of the loop compares it.
        receiver.unsignedMicAlgorithm = MicAlgorithm::Sha1;
        ASSERT_EQ(receiver.Verdict(options.find("-outform") == options.npos
                                       ? Entity::Split(text)
                                       : Entity::Pkcs7("enveloped-data", text)),
                  "0");
        const SmimeDecodeResult& result = receiver.Result();
        EXPECT_TRUE(result.decrypted && !result.verified && receiver.Content() == kPayload);
        EXPECT_EQ(Text(result.encryptionAlgorithm), c.oid);
        EXPECT_EQ(result.encryptionKeyBits, c.keyBits);
        // OAEP is reported alike for all its hashes and labels, so the option text is enough to
        // tell what to expect.
        EXPECT_EQ(Text(result.encryptionPaddingScheme),
                  options.find("oaep") == options.npos ? "RSAES-PKCS1-v1_5" : "RSAES-OAEP");
        EXPECT_EQ(Text(result.mic), OpenSsl("dgst -binary -sha1", kEntity));
    }
}

TEST(SmimePeerTest, WeReadTheOldMediaTypes) {
    // The -binary option keeps OpenSSL from converting line ends, and the signed result then
    // becomes the content of the encryption.
    const std::string signedEntity = OpenSsl("smime -binary -sign -signer alice.pem", kOrderEntity);
    const std::string message = OpenSsl("smime -binary -encrypt -aes256 bob.pem", signedEntity);
    ASSERT_TRUE(message.find("application/x-pkcs7-mime") != message.npos);
    Receiver receiver({"alice"});
    receiver.SetProtectionChecks(true, true, true);
    EXPECT_EQ(receiver.Verdict(Entity::Split(message)), "0");
    EXPECT_EQ(receiver.Content(), kOrder);
    // The headers inside the encryption are reported apart from those of the order itself.
    EXPECT_HOLDS(receiver.Result().signedHeaders.View(), "multipart/signed");
    EXPECT_EQ(Text(receiver.Result().signerCert), OpenSsl("x509 -in alice.pem -outform DER"));
}

// All signatures but the doubled one carry a revocation list.
TEST(SmimePeerTest, WeReadTheMessagesOfBouncyCastle) {
    const struct {
        // Names the outermost layer. Where compression lies inside or outside the signature, the
        // encryption still comes first, so both rows say enveloped-data.
        const char *file, *smimeType;
        bool decompressed, verified;
    } kCases[] = {
        {"compressed.der", "compressed-data", true, false},
        {"compressed-inside.der", "enveloped-data", true, true},
        {"compressed-outside.der", "enveloped-data", true, true},
        {"doubled-hash.der", "signed-data", false, true},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.file);
        // Both possible signers are named, so one receiver setup serves every file.
        Receiver receiver({"alice", "curve"});
        EXPECT_EQ(receiver.Verdict(Entity::Pkcs7(c.smimeType, ReadFile(kSmimeData + c.file))), "0");
        EXPECT_EQ(receiver.Content(), kOrder);
        EXPECT_EQ(receiver.Result().decompressed, c.decompressed);
        // The file that is only compressed is read without error but must not count as verified.
        EXPECT_EQ(receiver.Result().verified, c.verified);
    }
}

}  // namespace
