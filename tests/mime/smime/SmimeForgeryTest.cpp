// What a stranger can make of signed and encrypted messages.
#include "mime/cms/CmsEnvelopedData.h"
#include "mime/cms/CmsSignedData.h"
#include "mime/smime/SmimeTestTools.h"

namespace {

// Sets forged, altered or oddly built S/MIME messages before a receiver and compares the text that
// Verdict returns, where "0" means the message was accepted. Messages come from the OpenSSL
// command line or from Sender. Signature and Envelope parse DER into the CMS classes, let a test
// edit single fields and encode the result again as an Entity. After a refusal several tests also
// look at Output and Result, because a verdict alone would not show forged content that was handed
// out. A default Receiver decrypts for Bob and names no signer, while names given to its
// constructor limit whose signatures count.
const std::string kMismatch =
    "196 Unable to verify signature: Message digest mismatch in signature.";
// Kept apart from kMismatch on purpose: that text means the content does not fit the signed
// digest, while this one means the signature value does not hold or its signer is not accepted.
const std::string kNotVerified = "196 The message signature could not be verified.";
const std::string kNotSigned = "773 A signature was expected and not provided.";
const std::string kNotDecrypted = "192 Unable to decrypt message.";
// Has the same headers as the genuine order, so only the body differs from what was signed.
const std::string kForged = kOrderHeaders + "\r\nST*820*6666~";

// The options replace the default as a whole, so a caller who adds a flag must name the signer
// again.
std::string Sign(const std::string& content, const std::string& options = "-signer alice.pem") {
    return OpenSsl("cms -sign -outform DER " + options, content);
}

// A signature in DER, to be changed and put together again.
struct Signature : CmsSignedData {
    // A constructor cannot use ASSERT_EQ, which returns from the function, so a parse failure is
    // recorded and the test runs on.
    explicit Signature(const std::string& der) { EXPECT_EQ(ParseDer(ContentOf(der)), 0); }

    // Encodes the fields as they stand now and signs nothing anew. A change to signed fields
    // therefore leaves the old signature value in place, which is what the tests rely on.
    std::string Bytes() const {
        DerWriter writer;
        EXPECT_EQ(Encode(writer), 0);
        // Encode yields only the SignedData; the outer SEQUENCE with its type and the explicit [0]
        // tag make it a ContentInfo again.
        return Der(0x30, DerOid(Oid::kSignedData) + Der(0xA0, writer.View()));
    }
    Entity Over(const std::string& first) const {
        return Entity::Multipart("sha-256", first, Bytes());
    }
};

TEST(SmimeForgeryTest, FillerBehindCompressedContentDoesNotSkipTheCheck) {
    const std::string compressed = Sender().Protect({.compress = true}, "forged").Whole();
    // The filler stands behind the end of the compressed data, so unpacking can finish long before
    // the last signed byte has been read. The digest must still cover all of it.
    const std::string padded = compressed + std::string(300000, 'x');
    Receiver receiver({"alice"});
    EXPECT_EQ(receiver.Verdict(Entity::Multipart("sha-256", padded, Sign(kOrderEntity))),
              kMismatch);
    // The content must not have been unpacked at all, as nothing vouches for it.
    EXPECT_TRUE(receiver.Output().IsEmpty() && !receiver.Result().decompressed);
    // With a signature over the filler too, the same bytes are accepted, and the filler does not
    // show up in the unpacked content.
    EXPECT_EQ(receiver.Verdict(Entity::Multipart("sha-256", padded, Sign(padded))), "0");
    EXPECT_EQ(receiver.Content(), "forged");
}

// The modes that only report the signers or recipients return success without having checked or
// decrypted anything, so they must not satisfy a demand for a signature or for encryption.
TEST(SmimeForgeryTest, ReportingMeetsNoRequirement) {
    const Entity forged = Entity::Multipart("sha-256", kForged, Sign(kOrderEntity));
    Receiver signers;
    signers.signerInfoOnly = true;
    EXPECT_EQ(signers.Verdict(forged), "0");
    EXPECT_EQ(signers.notices, "CN=Root|01||found\n");
    // The forged order got "0" above, so these two results are what tells a caller that nothing
    // was proven.
    EXPECT_TRUE(!signers.Result().verified && signers.Result().mic.IsEmpty());
    signers.requireSignature = true;
    EXPECT_EQ(signers.Verdict(forged), kNotSigned);

    const Entity encrypted = Entity::Split(OpenSsl("cms -encrypt -rc4 alice.pem bob.pem", "x"));
    Receiver recipients;
    recipients.recipientReportOnly = true;
    EXPECT_EQ(recipients.Verdict(encrypted), "0");
    // One line for each recipient, in the order of the message. Bob's serial number 82 has its top
    // bit set, so DER puts a zero byte before it and the report shows 0082.
    EXPECT_EQ(recipients.notices,
              "CN=Root|01||1.2.840.113549.3.4\nCN=Root|0082||1.2.840.113549.3.4\n");
    EXPECT_TRUE(!recipients.Result().decrypted && recipients.Output().IsEmpty());
    recipients.requireEncryption = true;
    EXPECT_EQ(recipients.Verdict(encrypted),
              "773 Encryption was expected, and an unencrypted message was received.");
}

TEST(SmimeForgeryTest, OnlyTheOwnersCertificatesCountOnceItNamesAny) {
    const Entity forged = Sender("forger").Protect({.sign = true});
    // With no signer named, the certificate inside the message is used, so even the forger's own
    // signature holds. The result says that the certificate was not the owner's.
    Receiver open;
    EXPECT_EQ(open.Verdict(forged), "0");
    EXPECT_FALSE(open.Result().signerCertWasSupplied);
    EXPECT_EQ(Receiver({"alice"}).Verdict(forged), kNotVerified);

    Receiver late;
    // A certificate that is supplied late counts as a named signer as well: the forger is refused
    // and Alice is accepted by the same receiver.
    late.suppliedSigner = "alice";
    EXPECT_EQ(late.Verdict(forged), kNotVerified);
    EXPECT_EQ(late.Verdict(Sender().Protect({.sign = true})), "0");
    EXPECT_TRUE(late.Result().signerCertWasSupplied);

    Receiver broken;
    // The entry could not be loaded, yet the owner tried to name a signer. Falling back to the
    // certificate in the message would turn a mistyped path into acceptance of anyone.
    EXPECT_NE(broken.signerCerts.Add({"no such file", StoreType::PemFile, "", "*"}), 0);
    EXPECT_EQ(broken.Verdict(forged), kNotVerified);
}

TEST(SmimeForgeryTest, ACopiedListNamesTheSameSigners) {
    const Entity sound = Sender().Protect({.sign = true});
    Receiver receiver({"forger", "bob", "curve"});
    // The copy replaces the three earlier entries instead of adding to them, which is why the
    // forger is refused two lines below.
    ASSERT_EQ(receiver.signerCerts.CopyFrom(Receiver({"alice"}).signerCerts), 0);
    EXPECT_EQ(receiver.Verdict(sound), "0");
    EXPECT_EQ(receiver.Verdict(Sender("forger").Protect({.sign = true})), kNotVerified);

    // An entry keeps the name of its store when it is given encoded bytes.
    const std::string bob = OpenSsl("x509 -in bob.pem");
    ASSERT_EQ(receiver.signerCerts.LoadAt(0, {"*", StoreType::PemBlob}), 0);
    // The bytes are now Bob's, so Alice's certificate is no longer in the list, and the verdict
    // names her serial number, 01.
    ASSERT_EQ(receiver.signerCerts.LoadAt(0, CertificateDescription{.encoded = bob}), 0);
    EXPECT_EQ(receiver.Verdict(sound),
              "787 The certificate was not found in the specified store. The expected "
              "certificate's serial number is: 01");
}

TEST(SmimeForgeryTest, AStrangersKeysAndNamesCannotMakeMuchWork) {
    TempFolder folder;
    // The public exponent is far longer than the usual 65537, and the cost of a check grows with
    // its length. Both the key and the certificate go to the standard output and so end up in one
    // PEM text.
    const std::string pem = OpenSsl(
        "req -x509 -nodes -subj /CN=Slow -keyout - -newkey rsa:1024 -pkeyopt "
        "rsa_keygen_pubexp:0x10000000000000001");
    const Entity message = Entity::Multipart(
        "sha-256", kOrderEntity, Sign(kOrderEntity, "-signer " + folder.Put("slow.pem", pem)));
    Receiver receiver;
    EXPECT_EQ(receiver.Verdict(message), kNotVerified);
    // The same key is accepted once the owner has named it; the limit holds for keys that arrive
    // with a message.
    ASSERT_EQ(receiver.signerCerts.Add({pem, StoreType::PemBlob, "", "*"}), 0);
    EXPECT_EQ(receiver.Verdict(message), "0");

    CmsPartyId party;
    const X509Certificate& alice = *Party("alice").GetSelected();
    ASSERT_EQ(party.TakeFrom(alice, false), 0);
    // Without the encoded issuer, Compare has only the text to go by.
    party.issuerDer.clear();
    party.issuerText = " CN=Root";
    EXPECT_EQ(party.Compare(alice), CmsPartyId::Match::Exact);
    // There are now 2001 spaces before the name. Instead of an exact match, the result falls back
    // to the serial number, so a name of any length costs little.
    party.issuerText.insert(0, 2000, ' ');
    EXPECT_EQ(party.Compare(alice), CmsPartyId::Match::SerialNumber);
}

TEST(SmimeForgeryTest, AMessageReadInsideANoticeLeavesNothingBehind) {
    struct Nested : Receiver {
        void OnSignerCertInfo(const char*, const char*, const char*, const ByteString&) override {
            // Starts a second read on the same object while the outer one is still in progress. It
            // succeeds and produces headers and content of its own, which must not mix with those
            // of the outer message.
            EXPECT_EQ(Read({kOrderHeaders, "unsigned"}), 0);
        }
    } receiver;
    EXPECT_EQ(receiver.Verdict(Sender().Protect({.sign = true})), "0");
    EXPECT_EQ(receiver.Content(), kOrder);
    EXPECT_EQ(receiver.Verdict(Entity::Multipart("sha-256", kForged, Sign(kOrder))), kMismatch);
    // Neither the nested message nor the earlier order may remain after a refusal, although the
    // nested read itself succeeded.
    EXPECT_TRUE(receiver.Output().IsEmpty() && receiver.Result().outputHeaders.IsEmpty());
}

// "openssl pkeyutl" wraps the digest in the DigestInfo of the algorithm that it is told.
TEST(SmimeForgeryTest, TheBlockMayNameAnotherDigestButMustHoldOurs) {
    // Without signed attributes the signature is made directly over the digest of the content, so
    // it can be replaced by one from pkeyutl.
    Signature signature(Sign(kOrderEntity, "-signer alice.pem -noattr"));
    // The block holds the SHA-256 digest but is labelled SHA3-256. Both digests have 32 bytes, so
    // the length gives nothing away.
    signature.signerInfos[0].signature =
        ByteString(OpenSsl("pkeyutl -sign -inkey alice.pem -pkeyopt digest:sha3-256",
                           OpenSsl("dgst -binary -sha256", kOrderEntity)));
    EXPECT_EQ(Receiver().Verdict(signature.Over(kOrderEntity)), "0");
    // There is no messageDigest attribute to compare, so the failure shows up in the signature
    // value and not as kMismatch.
    EXPECT_EQ(Receiver().Verdict(signature.Over(kForged)), kNotVerified);
}

TEST(SmimeForgeryTest, TheMicalgProvesNothing) {
    // Content inside the signature, under a micalg: the digest of nothing must not pass for it.
    Sender enveloping;
    // Puts the content inside the SignedData, where the next lines can add to it.
    enveloping.detachedSignature = false;
    std::string empty = enveloping.Protect({.sign = true}, "", "").body;
    // The signed content is empty, an open-length OCTET STRING without pieces. The forged order is
    // inserted as its first piece, while the signed digest is still that of nothing.
    empty = Replaced(empty, {"\xA0\x80\x24\x80", 4}, "\xA0\x80\x24\x80" + Der(4, kForged));
    EXPECT_EQ(Receiver().Verdict(Entity::Pkcs7("signed-data; micalg=sha-256", empty)), kMismatch);
    const std::string inside = Sign(kOrderEntity, "-signer alice.pem -nodetach");
    // The content lies inside the signature, so the wrong micalg is no reason to refuse it.
    EXPECT_EQ(Receiver().Verdict(Entity::Pkcs7("signed-data; micalg=md5", inside)), "0");
    // The signature carries a genuine order of its own, but the first part of the multipart is
    // what would be handed out, so that part must be the one compared.
    EXPECT_EQ(Receiver().Verdict(Entity::Multipart("sha-256", kForged, inside)), kMismatch);

    const std::string weak = Sign(kOrderEntity, "-signer alice.pem -md sha1");
    Receiver receiver;
    EXPECT_EQ(receiver.Verdict(Entity::Multipart("sha-256", kOrderEntity, weak)), kMismatch);
    // A wrong micalg is refused by default, while a name that is not recognised does no harm: the
    // digest is then taken as the signature states it.
    EXPECT_EQ(receiver.Verdict(Entity::Multipart("unknown", kOrderEntity, weak)), "0");
    receiver.acceptAnyHashAlgorithm = true;
    EXPECT_EQ(receiver.Verdict(Entity::Multipart("sha-256", kOrderEntity, weak)), "0");
    EXPECT_EQ(Text(receiver.Result().signatureAlgorithms), "sha1");

    // The names are compared without regard to case, as the last line of this test passes with
    // SHA256, and the refusal repeats the list exactly as it was written here.
    receiver.requiredSignatureAlgorithms = ByteString("sha384, SHA256");
    const std::string refusal =
        "194 The required signature algorithms are: sha384, SHA256 , but "
        "the signature algorithms is: ";
    EXPECT_EQ(receiver.Verdict(Entity::Multipart("sha-256", kOrderEntity, weak)), refusal + "sha1");
    // For content inside the signature no algorithm name is reported, so the requirement is not
    // met and the text ends after the colon, although the signature uses SHA-256.
    EXPECT_EQ(receiver.Verdict(Entity::Pkcs7("signed-data", inside)), refusal);
    EXPECT_EQ(receiver.Verdict(Entity::Multipart("sha-256", kOrderEntity, inside)), "0");
}

// Every place where a parser could take the wrong bytes is filled: the preamble, a third part, the
// epilogue, a parameter whose name ends in boundary, and text within the content that resembles a
// delimiter.
TEST(SmimeForgeryTest, OnlyTheSignedPartIsHandedOut) {
    // It quotes the boundary, and has no headers of its own.
    const std::string content = "QUJD --b\r\n--bb\r\n";
    Entity message = Entity::Multipart("sha-256", content, Sign(content));
    // The encoding named on the outer headers must not be applied to the signed part, which has to
    // come out byte for byte.
    message.headers = "Content-Transfer-Encoding: base64\r\n" +
                      Replaced(message.headers, "; b", "; xboundary=x; b");
    // The first "--b" is not at the start of a line and so opens no part. The old closing
    // delimiter becomes an ordinary one, which makes the forged order a third part, and a new
    // closing delimiter follows it.
    message.body = "preamble --b\r\n" +
                   Replaced(message.body, "\r\n--b--", "\r\n--b\r\n" + kForged) + "--b--\r\n" +
                   kForged;
    Receiver receiver({"alice"});
    EXPECT_EQ(receiver.Verdict(message), "0");
    EXPECT_EQ(receiver.Content(), content);
    EXPECT_EQ(Text(receiver.Result().outputHeaders), "");
}

TEST(SmimeForgeryTest, ResultsAreThoseOfTheSignerThatVerified) {
    Signature forged(Sign(kOrderEntity, "-signer forger.pem"));
    const Signature good(Sign(kOrderEntity, "-signer alice.pem -noattr"));
    // Alice's signer goes behind the forger's, so the receiver has to pass over the first one. Her
    // certificate is not in the message and comes from the receiver's list.
    ASSERT_EQ(forged.signerInfos.emplace_back().CopyFrom(good.signerInfos[0]), 0);
    Receiver receiver({"alice"});
    ASSERT_EQ(receiver.Verdict(forged.Over(kOrderEntity)), "0");
    // The forger's signer has signed attributes and Alice's has none, so anything found here would
    // have been taken from the wrong signer.
    EXPECT_EQ(Text(receiver.Result().signingTime) + Text(receiver.Result().smimeCapabilities), "");
    EXPECT_EQ(Text(receiver.Result().signerCert), OpenSsl("x509 -in alice.pem -outform DER"));
}

TEST(SmimeForgeryTest, FlawsOfASignatureHaveTheirTexts) {
    // Static, as are the lambdas' helpers, because a lambda can become a plain function pointer
    // only if it captures nothing.
    static const std::string digest = DerOid(Oid::kMessageDigest);
    static const auto setAttributes = [](Signature& s, const std::string& content) {
        s.signerInfos[0].signedAttributesDer = ByteString(Der(0xA0, content));
    };
    const struct {
        void (*change)(Signature&);
        const char* verdict;
    } kCases[] = {
        {[](Signature&) {}, "0"},
        {[](Signature& s) { s.signerInfos.clear(); },
         "196 Message was signed by multiple signers, or none."},
        {[](Signature& s) {
             // Signer and content still agree on SHA-256; the second entry in the list is the only
             // flaw.
             s.digestAlgorithms.push_back({ByteString(Oid::kSha1), {}});
         },
         "196 Signed message contained multiple message digests, or else none."},
        {[](Signature& s) { s.signerInfos[0].digestAlgorithm.oid = ByteString(Oid::kSha1); },
         "220 Mismatch in message digest algorithm information."},
        {[](Signature& s) { s.signerInfos[0].signatureAlgorithm.oid = ByteString("1.2.3"); },
         "220 Message digest was encrypted with unknown algorithm."},
        {[](Signature& s) {
             // Both places have to change together, or the mismatch between them would be reported
             // first, as in the case with SHA-1 above.
             s.digestAlgorithms[0].oid = ByteString("2.16.840.1.101.3.4.2.10");
             s.signerInfos[0].digestAlgorithm.oid = ByteString("2.16.840.1.101.3.4.2.10");
         },
         "196 Unsupported hash algorithm: 2.16.840.1.101.3.4.2.10"},
        {[](Signature& s) { setAttributes(s, ""); },
         "196 Unable to find message digest in signature."},
        {[](Signature& s) {
             // The attribute is present but has two values. That gets another text than a missing
             // attribute, and neither value may be picked.
             setAttributes(s, Der(0x30, digest + Der(0x31, Der(4, "") + Der(4, ""))));
         },
         "196 Could not find Message Digest in authenticatedAttributes."},
        {[](Signature& s) { s.signerInfos[0].signedAttributesDer.Clear(); }, kNotVerified.c_str()},
        {[](Signature& s) { s.certificates.clear(); },
         "788 A certificate was not provided, and was not included in the signed message. The "
         "expected certificate's serial number is: 01."},
        {[](Signature& s) { s.certificates[0].certificate = Party("bob").GetSelected(); },
         "787 Could not find a certificate matching the signature. The expected certificate's "
         "serial number is: 01"},
    };
    const Signature original(Sign(kOrderEntity));
    for (const auto& c : kCases) {
        // Each case starts from a fresh copy, so the changes do not add up, and the unchanged
        // first case shows that encoding and copying do no damage.
        Signature signature(original.Bytes());
        ASSERT_EQ(signature.CopyFrom(original), 0);
        c.change(signature);
        EXPECT_EQ(Receiver().Verdict(signature.Over(kOrderEntity)), c.verdict);
    }
}

TEST(SmimeForgeryTest, CurvesPassNeitherForPssNorWithADoubledHashUnderTheirOwnName) {
    Receiver receiver;
    receiver.requirePss = true;
    Signature curve(Sign(kOrderEntity, "-signer curve.pem"));
    EXPECT_EQ(receiver.Verdict(curve.Over(kOrderEntity)),
              "192 S/MIME message was not signed with RSASSA-PSS.");
    // Only the label is changed to PSS. The demand for PSS is now met by name, so the check itself
    // must fail on a key that is not RSA.
    curve.signerInfos[0].signatureAlgorithm = {ByteString(Oid::kRsassaPss),
                                               ByteString(Der(0x30, ""))};
    EXPECT_EQ(receiver.Verdict(curve.Over(kOrderEntity)), kNotVerified);

    // In this file the signature was made over a hash of the hash. That is accepted under the
    // algorithm name the file uses.
    Signature doubled(ReadFile(kSmimeData + "doubled-hash.der"));
    EXPECT_EQ(Receiver().Verdict(doubled.Over(kOrderEntity)), "0");
    // This is the identifier of ECDSA with SHA-256, which hashes once, so the doubled hash no
    // longer passes.
    doubled.signerInfos[0].signatureAlgorithm.oid = ByteString("1.2.840.10045.4.3.2");
    EXPECT_EQ(Receiver().Verdict(doubled.Over(kOrderEntity)), kNotVerified);
}

TEST(SmimeForgeryTest, NoChangedByteAndNoCutChangesWhatIsVerified) {
    for (const bool detached : {true, false}) {
        Sender sender;
        sender.detachedSignature = detached;
        sender.binarySignature = true;
        // A flaw in an enclosed certificate does not matter to a receiver that knows the signer,
        // so leaving certificates out keeps the message to bytes that count.
        sender.includeCertificates = false;
        const Entity original = sender.Protect({.sign = true});
        const std::string whole = original.Whole();
        Receiver receiver({"alice"});
        // Otherwise a damaged header could turn the message into an unsigned one, which would then
        // be accepted as such.
        receiver.requireSignature = true;
        int refused = 0;
        const auto check = [&](const std::string& text) {
            // A cut within the headers leaves less text than the headers had, so the split must
            // not lie behind its end.
            const std::size_t split = std::min(original.headers.size(), text.size());
            if (receiver.Read({text.substr(0, split), text.substr(split)}) != 0) {
                ++refused;
                EXPECT_TRUE(receiver.Output().IsEmpty() && !receiver.Result().verified);
            } else {
                // Some bytes may change without harm, such as those around the signature. Then the
                // result must be the signed entity, exactly.
                EXPECT_EQ(Text(receiver.Result().outputHeaders) + "\r\n" + receiver.Content(),
                          kOrderEntity);
            }
        };
        for (std::size_t at = 0; at < whole.size(); ++at) {
            std::string changed = whole;
            // Shift binds tighter than exclusive or, so one bit flips at each position: at 10 it
            // is 1 << 2, which toggles the value 4.
            changed[at] = static_cast<char>(changed[at] ^ 1 << at % 8);
            check(changed);
            check(whole.substr(0, at));
        }
        // There are two checks for each byte, one changed and one cut. More than half of them must
        // be refused, so the loop cannot pass merely because everything was accepted.
        EXPECT_GT(refused, std::ssize(whole));
        // After all those failures the same receiver must still accept the sound message.
        EXPECT_EQ(receiver.Verdict(original), "0");
    }
}

TEST(SmimeForgeryTest, CertificatesWithOneSerialNumberAreKeptApart) {
    // Alice's certificate stands last, behind two with the same serial number, so the search may
    // not stop at the first number that fits.
    EXPECT_EQ(Receiver({"other", "forger", "alice"}).Verdict(Sender().Protect({.sign = true})),
              "0");
    for (const char* files :
         {"-signer alice.pem -certfile forger.pem", "-signer forger.pem -certfile alice.pem"}) {
        const std::string signature = Sign(kOrderEntity, files);
        EXPECT_EQ(Receiver().Verdict(Entity::Multipart("sha-256", kOrderEntity, signature)), "0");
    }
    // Now for decryption: the receiver has Alice's key only, and the recipient entry that shares
    // her serial number comes before or after hers.
    Receiver receiver;
    ASSERT_EQ(receiver.decryptionCerts.Add(Party("alice")), 0);
    for (const char* recipients : {"other.pem alice.pem", "alice.pem other.pem"}) {
        const std::string message = OpenSsl(std::string("cms -encrypt -aes128 ") + recipients, "x");
        EXPECT_EQ(receiver.Verdict(Entity::Split(message)), "0");
        EXPECT_EQ(receiver.Content(), "x");
    }
    // The serial number alone is enough where the issuer is spelt in another way.
    Entity renamed = Sender().Protect({.encrypt = true});
    // The replacement has the same length, so the DER lengths around the name stay right.
    renamed.body = Replaced(renamed.body, "Root", "Boot");
    EXPECT_EQ(receiver.Verdict(renamed), "0");
}

// For Bob, in DER, to be changed and put together again.
struct Envelope : CmsEnvelopedData {
    Envelope(const std::string& cipher, const std::string& content) {
        const std::string der =
            OpenSsl("cms -encrypt -outform DER " + cipher + " bob.pem", content);
        EXPECT_EQ(ParseDer(ContentOf(der)), 0);
    }

    // Encodes only the first recipient, which is enough since the constructor encrypts for Bob
    // alone. The literal of length 1 is a zero byte, giving version 0.
    Entity Message() const {
        DerWriter recipient, algorithm;
        recipientInfos[0].Encode(recipient);
        contentEncryptionAlgorithm.Encode(algorithm, true);
        const std::string content =
            DerOid(Oid::kData) + std::string(algorithm.View()) + Der(0x80, encryptedContent.View());
        return Entity::Pkcs7(
            "enveloped-data",
            ContentInfo(Oid::kEnvelopedData,
                        Der(2, {"", 1}) + Der(0x31, recipient.View()) + Der(0x30, content)));
    }
};

// Gives a correctly padded RSA block for Bob around random bytes, so only the length or the value
// of the key inside can be wrong.
ByteString KeyForBob(std::size_t length) {
    return ByteString(OpenSsl("pkeyutl -encrypt -inkey bob.pem", Noise(length)));
}

TEST(SmimeForgeryTest, NoResultTellsWhetherAnRsaBlockWasWellPadded) {
    // The content is large, so that a refusal could come long before the end of the message.
    const std::string content = Sender().Protect({.sign = true}, Noise(300000)).Whole();
    for (const char* cipher : {"-aes128", "-rc4"}) {
        SCOPED_TRACE(cipher);
        Envelope envelope(cipher, content);
        Receiver strict, lenient, plain;
        strict.requireSignature = true;
        // Switches off the random key that otherwise stands in after a failure, to show that the
        // failures do differ underneath.
        plain.useRandomFilling = false;
        ASSERT_EQ(strict.Verdict(envelope.Message()), "0");
        // In order: no valid RSA block, a well-padded key of the wrong length, and a well-padded
        // key of the right 16 bytes that is not the one used.
        const ByteString blocks[] = {ByteString(Noise(255)), KeyForBob(24), KeyForBob(16)};
        for (const ByteString& block : blocks) {
            ASSERT_EQ(envelope.recipientInfos[0].encryptedKey.AssignString(block), 0);
            Entity message = envelope.Message();
            EXPECT_EQ(strict.Verdict(message), kNotDecrypted);
            // The third block gives a usable key, so the content decrypts to garbage. Without a
            // demand for a signature its fate depends on the cipher, and RC4 has no padding that
            // could fail.
            if (&block != &blocks[2]) {
                EXPECT_EQ(lenient.Verdict(message), kNotDecrypted);
                EXPECT_HOLDS(plain.Verdict(message),
                             kNotDecrypted + (&block == blocks ? "111" : "2005"));
            }
            // A flaw far behind the headers is found however early the garbage is refused.
            message.body.pop_back();
            // The code must be the same for all three blocks, or it would tell them apart.
            EXPECT_EQ(strict.Read(message), 447);
        }
    }
}

// With more text behind the signature.
std::string Signed(const std::string& filler) {
    // Uses the signature as base64 text, whereas the lambda named binary below inserts the raw
    // DER.
    const std::string text = OpenSsl("base64", Sign(kOrderEntity));
    return Entity::Multipart("sha-256", kOrderEntity, text + filler + "\n").Whole();
}

// Partners write all this, and refusing it stops no stranger.
TEST(SmimeForgeryTest, WhatSurroundsASignatureMayBeAnythingAlsoInsideAnEncryption) {
    const Entity sound = Sender().Protect({.sign = true});
    const std::string whole = sound.Whole();
    // Inserts behind the last occurrence of the given text. An empty text is found at the very
    // end, so the epilogue is appended.
    const auto with = [&](std::string_view behind, const std::string& inserted) {
        const std::size_t at = whole.rfind(behind) + behind.size();
        return std::string(whole).insert(at, inserted);
    };
    const auto delimited = [](const std::string& line) {
        // The last such line is the delimiter ahead of the signature; its five characters are
        // replaced by the variant.
        std::string message = Signed("");
        return message.replace(message.rfind("--b\r\n"), 5, line);
    };
    const auto binary = [](const std::string& filler) {
        return Entity::Multipart("sha-256", kOrderEntity, Sign(kOrderEntity) + filler).Whole();
    };
    // The last byte of the certificate, which stands before the signers.
    std::string changedCertificate = binary("");
    const std::string certificate = OpenSsl("x509 -in alice.pem -outform DER");
    // The receiver holds Alice's certificate itself, so the damaged copy in the message does not
    // matter.
    changedCertificate[changedCertificate.find(certificate) + certificate.size() - 1] ^= 1;
    const std::string messages[] = {
        whole,
        with("", "\r\nan epilogue\1\xFF"),
        with("micalg=sha256", "; a=b"),
        with("micalg=sha256", "; a=\xE4"),
        with("micalg=sha256", "; a=\1"),
        with("micalg=sha256", "; a=\n b"),
        sound.headers + "a pre\xC4mble\r\n" + sound.body,
        with("Content-Type: application/pkcs7-signature", "; a=\xE4"),
        delimited("--b \t\r\n"),
        delimited("--b\r\xE4\1\r\n"),
        delimited("--b -\r\n"),
        delimited("--b-\r\n"),
        binary(""),
        binary(" \r\n"),
        binary("\1"),
        changedCertificate,
        Signed(std::string(6000, '\n') + "\xE4"),
    };
    for (const std::string& message : messages) {
        // Shows the index of the failing message, as many of them contain unprintable bytes.
        SCOPED_TRACE(&message - messages);
        Receiver receiver({"alice"});
        EXPECT_EQ(receiver.Verdict(Entity::Split(message)), "0");
        EXPECT_EQ(receiver.Verdict(Envelope("-aes128", message).Message()), "0");
    }
}

TEST(SmimeForgeryTest, PaddingCountsOnlyWithoutASignature) {
    Sender enveloping;
    enveloping.detachedSignature = false;
    const std::string contents[] = {Sender().Protect({.sign = true}).Whole(),
                                    enveloping.Protect({.sign = true}).Whole(),
                                    std::string(40, 'x')};
    for (const std::string& content : contents) {
        Envelope envelope("-aes256", content);
        ByteString& bytes = envelope.encryptedContent;
        // Its own last two blocks decrypt to good padding again.
        ASSERT_EQ(bytes.Append(Text(bytes).substr(bytes.Length() - 32)), 0);
        EXPECT_EQ(Receiver().Verdict(envelope.Message()), "0");
        const bool isSigned = &content != &contents[2];
        // The last byte, and the first one of eight bytes of padding.
        for (const int fromEnd : {17, 24}) {
            // In CBC, a changed ciphertext byte flips the same bit one block later, and a block
            // has 16 bytes. So 17 from the end hits the last plaintext byte, and 24 the eighth
            // from last. The 40 characters leave eight bytes of padding, where 08 becomes 88.
            bytes.Bytes()[bytes.Length() - fromEnd] ^= 0x80;
            Receiver receiver;
            // Signed content is judged by its signature, so bad padding makes no difference there.
            // Unsigned content has nothing but the padding to go by.
            EXPECT_EQ(receiver.Verdict(envelope.Message()), isSigned ? "0" : kNotDecrypted);
            EXPECT_EQ(receiver.Content(), isSigned ? kOrder : "");
            // The same exclusive or again restores the byte for the next round.
            bytes.Bytes()[bytes.Length() - fromEnd] ^= 0x80;
        }
    }
}

// A stranger puts a block of his choice in place of the last one of a layer in DER.
TEST(SmimeForgeryTest, GoodPaddingDoesNotCutAForgedLayerShort) {
    for (const std::size_t size : {10, 70000}) {
        const std::string inside = Sign(Noise(size), "-signer alice.pem -nodetach");
        // Level 0 stores the data uncompressed.
        const std::string stored = Python("write(zlib.compress(data, 0))", Noise(size));
        const std::string compressed = ContentInfo(
            Oid::kCompressedData, Der(2, {"", 1}) + Der(0x30, DerOid(Oid::kZlibCompression)) +
                                      Der(0x30, DerOid(Oid::kData) + Der(0xA0, Der(4, stored))));
        for (const Entity& layer :
             {Entity::Pkcs7("signed-data", inside), Entity::Pkcs7("compressed-data", compressed)}) {
            // Its last block is whole, and then come eight bytes of padding.
            std::string content = layer.Whole();
            // Pads the whole to a multiple of 8 with spaces behind the first colon, where they do
            // no harm: a length of 101 leaves 5, so 3 spaces make 104.
            content.insert(layer.headers.find(':') + 1, (8 - content.size() % 8) % 8, ' ');
            std::string verdicts[2];
            for (const bool isGood : {false, true}) {
                // The final 2 claims two bytes of padding. With 2 before it that is true, with 3
                // it is not.
                content.replace(content.size() - 2, 2, isGood ? "\2\2" : "\3\2");
                Envelope envelope("-des3", content);
                ByteString& bytes = envelope.encryptedContent;
                // Drops the block that is all padding, so the block with the chosen ending becomes
                // the last one.
                ASSERT_EQ(bytes.SetLength(bytes.Length() - 8), 0);
                verdicts[isGood] = Receiver({"alice"}).Verdict(envelope.Message());
            }
            EXPECT_NE(verdicts[0], "0");
            // If the good padding were cut off, the layer would lose two bytes and could fail in
            // another way than with the bad padding.
            EXPECT_EQ(verdicts[0], verdicts[1]);
        }
    }
}

TEST(SmimeForgeryTest, FlawsOfAnEnvelopeHaveTheirTexts) {
    const struct {
        void (*change)(Envelope&);
        const char* verdict;
    } kCases[] = {
        {[](Envelope& e) {
             // Differs in its last number only from AES-128 in CBC mode, which ends in 2.
             e.contentEncryptionAlgorithm.oid = ByteString("2.16.840.1.101.3.4.1.3");
         },
         "194 Unknown cryptographic algorithm."},
        {[](Envelope& e) { e.contentEncryptionAlgorithm.parameters = ByteString(Der(4, "short")); },
         "192 Length of initialization vector must be 16."},
        {[](Envelope& e) { e.contentEncryptionAlgorithm.oid = ByteString(Oid::kRc2Cbc); },
         "192 Length of initialization vector must be 8."},
        {[](Envelope& e) { e.recipientInfos[0].serialDer = "x"; },
         "197 Could not locate a suitable decryption certificate."},
        {[](Envelope& e) { e.recipientInfos[0].keyEncryptionAlgorithm.oid = ByteString("1.2.3"); },
         "194 Unrecognized secret key encryption algorithm (OID: 1.2.3). Please use RSA."},
        {[](Envelope& e) {
             // The block has the older padding and is only labelled OAEP, so it fails like any
             // other unusable key, with the general text.
             e.recipientInfos[0].keyEncryptionAlgorithm.oid = ByteString(Oid::kRsaesOaep);
         },
         kNotDecrypted.c_str()},
        {[](Envelope& e) { e.encryptedContent.Chop(); }, kNotDecrypted.c_str()},
    };
    for (const auto& c : kCases) {
        // With AES the initialization vector has 16 bytes, which is why the case that merely
        // renames the cipher to RC2 asks for 8.
        Envelope envelope("-aes128", kOrder);
        c.change(envelope);
        EXPECT_EQ(Receiver().Verdict(envelope.Message()), c.verdict);
    }
    const Entity sound = Sender().Protect({.encrypt = true});
    Receiver receiver;
    receiver.requireOaep = true;
    EXPECT_EQ(receiver.Verdict(sound), "192 S/MIME message was not encrypted with RSAES-OAEP.");
    // The declared type and the type inside the body have to agree. Here an envelope is declared
    // as signed data, and in the next check it is the other way round.
    EXPECT_EQ(receiver.Verdict(Entity::Pkcs7("signed-data", sound.body)),
              "193 Unexpected message type.");
    EXPECT_EQ(receiver.Verdict({sound.headers, Sign("")}),
              "220 Found PKCS7 ContentInfo type Oid: 1.2.840.113549.1.7.2");
}

}  // namespace
