/*
 * Puts messages through signing, encrypting and their reverses, and compares the results with what
 * the OpenSSL command line reads or writes. A test gives a processor an owner and a recipient,
 * hands it a body and headers, runs one operation and then looks at the code, error text, output
 * and properties. The parameterized tests do so once for each of two security implementations, and
 * spell out where their answers differ. Properties stay as they are between runs, so statements in
 * a test depend on those above them.
 */
#include "mime/smime/SmimeProcessor.h"

#include "mime/smime/SmimeTestTools.h"
#include "runtime/SettingTable.h"

namespace {

using enum SmimeOperation;

// The signed entities end their lines with CR LF; without -crlfeol OpenSSL may write bare LFs, and
// the comparisons would fail. -purpose any accepts a signer whose certificate is not meant for
// e-mail.
const std::string kVerify = "cms -verify -CAfile root.pem -purpose any -crlfeol";

// Has the key of its owner, and Bob for its recipient.
struct Processor : SmimeProcessor {
    Processor(const std::string& owner, bool useCryptoApi) {
        EXPECT_EQ(certificate.CopyFrom(Party(owner)), 0);
        Configure(*this, useCryptoApi ? "UseCryptoAPI=true" : "UseInternalSecurityAPI=true");
        SetRecipientCount(1);
        EXPECT_EQ(recipients.SetBytes<&RecipientList::Recipient::encoded>(
                      0, Party("bob").GetSelected()->encoded.View()),
                  0);
    }

    // Both inputs are replaced at each run, so headers of an earlier run do not reach a later one.
    // With no headers given, the body may be a whole message that starts with its own.
    int RunOn(SmimeOperation operation, std::string_view body, std::string_view headers = "") {
        inputMessage = ByteString(body);
        inputHeaders = ByteString(headers);
        return Run(operation);
    }
    std::string Verdict(SmimeOperation operation, std::string_view body) {
        const int code = RunOn(operation, body);
        return std::to_string(code) + " " + LastErrorText();
    }
};

class SmimeProcessorTest : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(UseCryptoApi, SmimeProcessorTest, testing::Bool());

TEST_P(SmimeProcessorTest, OpenSslReadsWhatItWrites) {
    const std::string headers = kOrderHeaders + "Content-Transfer-Encoding: binary\r\n";
    const std::string entity = headers + "\r\n" + kOrder;
    const std::string decrypt = "cms -decrypt -recip bob.pem";
    Processor alice("alice", GetParam());
    alice.includeHeaders = alice.usePss = alice.useOaep = true;

    ASSERT_EQ(alice.RunOn(Sign, kOrder, headers), 0);
    EXPECT_EQ(OpenSsl(kVerify, alice.GetOutput()), entity);
    EXPECT_HOLDS(alice.outputHeaders.View(), GetParam() ? "micalg=sha-256;" : "micalg=sha256;");
    // usePss is set for both, but only the internal path writes rsassaPss; the other one still
    // signs with rsaEncryption.
    EXPECT_HOLDS(
        OpenSsl("cms -cmsout -print -noout", alice.GetOutput()),
        GetParam() ? "signatureAlgorithm: \n          algorithm: rsaEncryption" : "rsassaPss");

    ASSERT_EQ(alice.RunOn(SignAndEncrypt, kOrder, headers), 0);
    EXPECT_EQ(OpenSsl(kVerify, OpenSsl(decrypt, alice.GetOutput())), entity);

    ASSERT_EQ(alice.SetEncryptionAlgorithm("RC2CBC128"), 0);
    ASSERT_EQ(alice.RunOn(Encrypt, kOrder, headers), 0);
    EXPECT_EQ(OpenSsl(decrypt, alice.GetOutput()), entity);
    const std::string printed = OpenSsl("cms -cmsout -print -noout", alice.GetOutput());
    // RC2 parameters hold the key size as a version number, which is 58, hex 3A, for 128 bits.
    EXPECT_HOLDS(printed, "INTEGER           :3A");
    // Compares two truth values: OAEP must be missing exactly when the Crypto API is in use.
    EXPECT_EQ(printed.find("rsaesOaep") == printed.npos, GetParam());

    // Without output headers and base64 the result is the bare DER structure, hence -inform DER
    // below. The entity headers are still signed with the content, as includeHeaders governs those
    // of the output only.
    alice.detachedSignature = alice.includeHeaders = alice.applyB64Encoding = false;
    ASSERT_EQ(alice.RunOn(Sign, kOrder, headers), 0);
    EXPECT_EQ(OpenSsl(kVerify + " -inform DER", alice.GetOutput()), entity);
    EXPECT_LACKS(alice.outputHeaders.View(), "base64");
}

TEST_P(SmimeProcessorTest, ReadsWhatOpenSslWrites) {
    const std::string signedEntity = OpenSsl("cms -sign -signer alice.pem", kOrderEntity);
    const std::string encrypt = "cms -encrypt -aes192 -recip bob.pem";
    Processor bob("bob", GetParam());
    bob.wantsSha1Mic = true;

    ASSERT_EQ(bob.RunOn(Decrypt, OpenSsl(encrypt, kOrderEntity)), 0);
    EXPECT_EQ(Text(bob.outputHeaders) + "\r\n" + Text(bob.outputMessage), kOrderEntity);
    EXPECT_EQ(Text(bob.encryptionAlgorithm), "2.16.840.1.101.3.4.1.22");
    EXPECT_EQ(Configure(bob, "EncryptionPaddingScheme"), "RSAES-PKCS1-v1_5");
    // Only the Crypto API path fills this digest, which covers the whole decrypted entity, headers
    // included. The internal path leaves it empty despite wantsSha1Mic.
    EXPECT_EQ(Text(bob.sha1Mic), GetParam() ? OpenSsl("dgst -binary -sha1", kOrderEntity) : "");

    ASSERT_EQ(bob.RunOn(DecryptAndVerify, OpenSsl(encrypt + " -outform DER", signedEntity)), 0);
    EXPECT_EQ(bob.GetOutput(), kOrder);
    EXPECT_STREQ(bob.signerCertificate.GetCertSubject(), "CN=Alice");

    const Entity parts = Entity::Split(signedEntity);
    ASSERT_EQ(bob.RunOn(VerifySignature, parts.body, parts.headers), 0);
    EXPECT_EQ(bob.GetOutput(), kOrder);
    EXPECT_EQ(Configure(bob, "SignatureScheme"), "RSASSA-PKCS1-v1_5");
    EXPECT_EQ(Configure(bob, "InputMessageSigned"), "True");
    // The flags tell about the latest run: the one before it did decrypt, but this one only
    // verified.
    EXPECT_EQ(Configure(bob, "InputMessageEncrypted"), "False");
    EXPECT_EQ(bob.RunOn(VerifySignature, OpenSsl("cms -sign -signer forger.pem", kOrder)), 196);
    EXPECT_EQ(bob.GetOutput(), "");
}

TEST_P(SmimeProcessorTest, ReadsItsOwnBinaryOutput) {
    const std::string payload = Noise(3000);
    Processor alice("alice", GetParam()), bob("bob", GetParam());
    alice.applyB64Encoding = false;
    for (const auto& [protect, undo] : {std::pair{Sign, VerifySignature},
                                        {Encrypt, Decrypt},
                                        {SignAndEncrypt, DecryptAndVerify}}) {
        ASSERT_EQ(alice.RunOn(protect, payload), 0);
        ASSERT_EQ(bob.RunOn(undo, alice.GetOutput(), alice.outputHeaders.View()), 0);
        EXPECT_TRUE(bob.GetOutput() == payload);
        EXPECT_HOLDS(bob.outputHeaders.View(), "text/plain");
    }
}

TEST_P(SmimeProcessorTest, FailuresHaveTheTextsOfTheirPath) {
    const bool other = GetParam();
    const std::string bare = OpenSsl("cms -sign -signer alice.pem -nocerts", kOrder);
    const std::string unsignedData = OpenSsl("crl2pkcs7 -nocrl -certfile root.pem -outform DER");
    Processor bob("bob", other);
    EXPECT_HOLDS(bob.Verdict(VerifySignature, bare), other ? "198 The signer cert" : "788 A cert");
    EXPECT_HOLDS(bob.Verdict(VerifySignature, unsignedData),
                 other ? "195 The message" : "196 Message");
    EXPECT_HOLDS(bob.Verdict(VerifySignature, "\1\1\1"),
                 other ? "192 Message decoding" : "192 Unable");
    EXPECT_HOLDS(bob.Verdict(Decrypt, unsignedData), other ? "193 Unexpected" : "220 Found");
    // The setter takes MD2 without complaint; it is the signing that refuses it, with 194 on
    // either path.
    ASSERT_EQ(bob.SetSigningHash("MD2"), 0);
    EXPECT_HOLDS(bob.Verdict(Sign, ""), other ? "194 Unsupported hashing" : "194 Unrecognized");

    bob.certificate.Reset();
    // A negative count empties the list that the constructor gave one recipient, as the 191 from
    // Encrypt shows.
    bob.SetRecipientCount(-5);
    EXPECT_HOLDS(bob.Verdict(Sign, ""), "199 No signing certificate.  Please");
    EXPECT_HOLDS(bob.Verdict(Encrypt, ""), "191 No recipients. Please specifify");
    EXPECT_EQ(bob.RunOn(Decrypt, OpenSsl("cms -encrypt -aes128 bob.pem", kOrder)),
              other ? 271 : 197);
    EXPECT_EQ(bob.SetStoreType(StoreType::SecurityKey), 278);
}

TEST_P(SmimeProcessorTest, EventsNameThePartiesAndMaySupplyTheSigner) {
    Processor bob("bob", GetParam());
    std::string events;
    bool supplies = false;
    // Called in the middle of a run, it appends the event name and the first two arguments. Once
    // supplies is set, it also loads the signer's certificate into the processor, in time for the
    // verification that raised the event.
    const Listener listener(bob, [&](const EventType& type, std::span<EventArgument> arguments) {
        events += type.name + (" " + std::string(arguments[0].Text())) + " " + arguments[1].Text();
        if (supplies) {
            EXPECT_EQ(
                bob.signerCertificate.LoadCertificate(Party("alice").GetSelected()->encoded.View()),
                0);
        }
    });
    const std::string bare = OpenSsl("cms -sign -signer alice.pem -nocerts", kOrder);
    EXPECT_EQ(bob.RunOn(GetRecipientInfo, OpenSsl("cms -encrypt -rc2-64-cbc alice.pem", kOrder)),
              0);
    EXPECT_EQ(bob.rc2KeyBits, 64);
    EXPECT_EQ(bob.RunOn(GetSignerInfo, bare), 0);
    // Two events stand here without a separator, each with the issuer and serial number of Alice's
    // certificate: "RecipientInfo CN=Root 01" and "SignerCertInfo CN=Root 01".
    EXPECT_EQ(events, "RecipientInfo CN=Root 01SignerCertInfo CN=Root 01");
    EXPECT_EQ(bob.GetOutput(), "");
    supplies = true;
    EXPECT_EQ(bob.RunOn(VerifySignature, bare), 0);
}

TEST(SmimeProcessorFileTest, OnlyASuccessWritesTheFile) {
    const TempFolder folder;
    Processor alice("alice", false), bob("bob", false);
    alice.includeHeaders = true;
    alice.inputFile = ByteString(folder.At("order.pdf"));
    alice.outputFile = ByteString(folder.At("signed"));
    EXPECT_EQ(alice.Run(None), 0);
    EXPECT_EQ(alice.Verdict(Sign, ""), "302 Can't open input file. (" + folder.At("order.pdf") +
                                           ": No such file or directory)");
    folder.Put("order.pdf", "ABC");
    ASSERT_EQ(alice.Run(Sign), 0);
    EXPECT_EQ(OpenSsl(kVerify, folder.Content("signed")),
              "Content-Type: application/pdf\r\nContent-Transfer-Encoding: base64\r\n\r\nQUJD");
    alice.overwrite = false;
    EXPECT_EQ(alice.Run(Sign), 289);
    alice.outputFile = ByteString(folder.At("no/folder"));
    EXPECT_EQ(alice.Verdict(Sign, ""), "302 Can't open output file. (" + folder.At("no/folder") +
                                           ": No such file or directory)");
    alice.overwrite = true;
    // This device opens normally and fails its writes for lack of space, so the code is 7 from
    // writing instead of 302 from opening.
    alice.outputFile = ByteString("/dev/full");
    EXPECT_EQ(alice.Verdict(Sign, ""),
              "7 Can't write output file. (/dev/full: No space left on device)");

    bob.outputFile = ByteString(folder.At("content"));
    EXPECT_EQ(bob.RunOn(VerifySignature, folder.Content("signed")), 0);
    // QUJE is still valid base64, for ABD, so only the signature check can reveal the change. The
    // failed run leaves the ABC of the earlier success in the file.
    EXPECT_EQ(bob.RunOn(VerifySignature, Replaced(folder.Content("signed"), "QUJD", "QUJE")), 196);
    EXPECT_EQ(folder.Content("content"), "ABC");
}

TEST(SmimeProcessorSettingsTest, EntityHeadersAreCompleted) {
    // A missing type becomes text/plain. A given one is kept unless InputContentType replaces its
    // value, which leaves the spelling of the field name alone; when encrypting with no type
    // given, that setting has no effect. The encoding added is 7bit in the first row and 8bit in
    // the others. Results end after the last field, without an empty line.
    const struct {
        SmimeOperation operation;
        const char *input, *setting, *prepared;
    } kCases[] = {
        {Sign, "", "CSP=",
         "Content-Type: text/plain; charset=\"iso-8859-1\"\r\nContent-Transfer-Encoding: 7bit\r\n"},
        {Sign, "Content-Type: a/b\r\n\r\n",
         "CSP=", "Content-Type: a/b\r\nContent-Transfer-Encoding: 8bit\r\n"},
        {Sign, "content-type: a/b", "InputContentType=c/d",
         "content-type: c/d\r\nContent-Transfer-Encoding: 8bit\r\n"},
        {Encrypt, "", "InputContentType=c/d",
         "Content-Type: text/plain; charset=\"iso-8859-1\"\r\nContent-Transfer-Encoding: 8bit\r\n"},
    };
    for (const auto& c : kCases) {
        SmimeProcessor processor;
        processor.inputHeaders = ByteString(c.input);
        Configure(processor, c.setting);
        ByteString headers;
        EXPECT_EQ(processor.PrepareEntityHeaders(c.operation, headers), 0);
        EXPECT_EQ(Text(headers), c.prepared);
    }
}

TEST(SmimeProcessorSettingsTest, AResetRestoresEveryDefault) {
    SmimeProcessor processor;
    for (const SettingRow& row : processor.GetSettingTable().rows) {
        const std::string name(row.name), initial = row.initial.text;
        if (row.initial.kind == SettingDefault::Kind::Value) {
            EXPECT_EQ(Configure(processor, name), initial);
            // Moves the setting off its default, True to 0 and others to 1. Without the check that
            // follows, a setting that ignored the change would pass for one that was reset.
            Configure(processor, name + (initial == "True" ? "=0" : "=1"));
            EXPECT_NE(Configure(processor, name), initial) << name;
            ASSERT_EQ(processor.Run(Reset), 0);
            // CSP alone keeps the 1 it was given; Reset does not touch it.
            EXPECT_EQ(Configure(processor, name), name == "CSP" ? "1" : initial);
        }
    }
}

}  // namespace
