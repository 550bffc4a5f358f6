/*
 * Issues certificates and requests and lets other implementations judge them. The fixture gives
 * each test a folder and a fresh leaf key; certificates are written there as PEM, and the openssl
 * and certtool programs run inside that folder, so files are passed by bare name. A CA has to be
 * stored as ca.pem before a leaf is issued under it and verified. The last two tests stay within
 * the library and check error codes and the wrapping of bare keys.
 */
#include <gtest/gtest.h>

#include "TempFolder.h"
#include "peers/Process.h"
#include "pki/Hex.h"
#include "pki/keyfiles/KeyGeneration.h"
#include "pki/x509/Fixtures.h"
#include "pki/x509/Issuing.h"
#include "pki/x509/Signatures.h"

namespace {

constexpr const char* kAlgorithms[] = {"RSA",        "DSA",     "ECDSA_P256", "ECDSA_P384",
                                       "ECDSA_P521", "Ed25519", "Ed448"};

class IssuingTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(GenerateKeyByName("ECDSA_P256", 0, leafKey_), 0); }

    // Returns both streams joined, so a caller can search for a message without knowing which one
    // the tool wrote it to. A failing exit code is recorded with the tool's output, but the test
    // goes on.
    std::string Run(std::vector<std::string> arguments) {
        const peers::Result result = peers::Run({std::move(arguments), {}, folder_.Path()});
        EXPECT_EQ(result.exitCode, 0) << result.output << result.errors;
        return result.output + result.errors;
    }

    CertificatePtr Issue(const char* file, const CertificateOrder& order) {
        CertificatePtr certificate;
        if (const int code = IssueCertificate(order, certificate); code != 0) {
            throw std::runtime_error("issuing gives " + std::to_string(code));
        }
        // Stored under the given name because the tools that follow read the certificate from
        // disk.
        folder_.Put(file, PemOf(certificate->encoded.View()));
        return certificate;
    }

    // The issuer is in "ca.pem".
    void ExpectIssuesFor(const X509Certificate& issuer, const KeyMaterial& key, bool askGnutls) {
        // The issuer's name is handed over as DER, not as text, so the leaf repeats the bytes of
        // the CA's subject. The validity starts a day back, which keeps a small difference between
        // clocks from mattering.
        Issue("leaf.pem", {.subject = "CN=leaf",
                           .subjectKey = &leafKey_,
                           .issuerDer = issuer.tbs.subjectDer,
                           .issuerKey = &key,
                           .serial = 2,
                           .notBeforeDays = -1});
        // OpenSSL normally skips the signature of a self-signed root; -check_ss_sig makes it check
        // that one too, so both certificates are tested.
        Run({"openssl", "verify", "-check_ss_sig", "-CAfile", "ca.pem", "leaf.pem"});
        if (askGnutls) {
            Run({"certtool", "--verify", "--load-ca-certificate", "ca.pem", "--infile",
                 "leaf.pem"});
        }
    }

    TempFolder folder_;
    KeyMaterial leafKey_;
};

}  // namespace

TEST_F(IssuingTest, OthersVerifyWhatEveryKindOfKeySigns) {
    // The value includes the OCTET STRING that wraps an extension: 04 05 holds the sequence 30 03,
    // and that holds 01 01 ff, the boolean that makes the subject a CA.
    const X509Extension isCa[] = {
        {ByteString("2.5.29.19"), true, ByteString(Unhex("040530030101ff"))}};
    for (const std::string algorithm : kAlgorithms) {
        SCOPED_TRACE(algorithm);
        KeyMaterial key;
        ASSERT_EQ(GenerateKeyByName(algorithm, algorithm == "DSA" ? 1024 : 2048, key), 0);
        // Without an issuer or issuer key in the order, the certificate is signed with the
        // subject's own key.
        const CertificatePtr ca = Issue(
            "ca.pem",
            {.subject = "CN=Müller", .subjectKey = &key, .notBeforeDays = -1, .extensions = isCa});
        // RSA signature algorithms carry an explicit NULL as parameters, while DSA, ECDSA and
        // EdDSA leave the field out.
        EXPECT_EQ(ca->signatureAlgorithm.parameters.IsEmpty(), algorithm != "RSA");
        ExpectIssuesFor(*ca, key, algorithm != "DSA");  // GnuTLS refuses SHA-1

        // An attribute value is passed as finished DER: 0c 02 70 77 is a UTF8String of two bytes,
        // pw, which openssl shows again below.
        const std::string password = Unhex("0c027077");
        const RequestAttribute attributes[] = {{"1.2.840.113549.1.9.7", password}};
        ByteString request;
        ASSERT_EQ(BuildCertificateRequest(key, "CN=Müller", "SHA384", attributes, request), 0);
        folder_.Put("request", request.View());
        const std::string shown = Run({"openssl", "req", "-verify", "-inform", "DER", "-in",
                                       "request", "-text", "-nameopt", "utf8"});
        for (const char* text : {"verify OK", "Subject: CN=Müller", ":pw"}) {
            EXPECT_NE(shown.find(text), std::string::npos) << shown;
        }
    }
}

TEST_F(IssuingTest, CopiesTheIssuersNameByteForByte) {
    KeyMaterial key;
    ASSERT_EQ(GenerateKeyByName("Ed25519", 0, key), 0);
    // The prefix is the fixed PKCS#8 head of an Ed25519 key. Its lengths already count the 32
    // private octets appended here: 16 bytes of head and 32 of key make 48, or 0x2e + 2.
    folder_.Put("key",
                Unhex("302e020100300506032b657004220420").append(key.okp.PrivateOctets.View()));
    folder_.Put("conf", "[req]\nstring_mask=pkix\n");  // a BMPString, which we would never write
    Run({"openssl", "req", "-x509", "-config", "conf", "-key", "key", "-utf8", "-subj",
         "/CN=Müller", "-addext", "basicConstraints=critical,CA:true", "-outform", "DER", "-out",
         "ca"});
    const CertificatePtr ca = Parsed(folder_.Content("ca"));
    // As text this name equals one we would write ourselves, so only a leaf that takes over the
    // DER shows the difference.
    EXPECT_EQ(ca->tbs.subject.View(), "CN=Müller");
    folder_.Put("ca.pem", PemOf(ca->encoded.View()));
    ExpectIssuesFor(*ca, key, true);
}

TEST_F(IssuingTest, OpensslReadsWhatWasOrdered) {
    ExtensionList extensions;
    ByteString error;
    // The comma inside the dirname belongs to its value, because O=b starts no new kind of name.
    // The empty entry between the two usages is skipped. 0x84 is 0x80 for digital signature plus
    // 0x04 for certificate signing.
    ASSERT_EQ(BuildExtensionList(
                  {"dns:a.example, ip:127.0.0.1, dirname:CN=a, O=b, rid:1.2.3, email:a@b, uri:x:y",
                   "1.3.6.1.5.5.7.3.1, ,1.3.6.1.5.5.7.3.2", 0x84},
                  extensions, error),
              0);
    const CertificatePtr other = Parsed(CertificateDer("direct"));
    // The subject's key comes as DER, so no private key of the subject is needed. The serial has
    // its top bit set and must still read as positive. 36500 days lead past 2049, where X.509
    // changes from UTCTime to GeneralizedTime.
    const CertificatePtr issued = Issue("new.pem", {.subjectDer = other->tbs.subjectDer,
                                                    .publicKeyDer = other->tbs.publicKeyDer,
                                                    .issuer = "CN=ca",
                                                    .issuerKey = &leafKey_,
                                                    .serial = 0xFFFFFFFF,
                                                    .notAfterDays = 36500,
                                                    .extensions = extensions});
    EXPECT_FALSE(issued->IsOutsideValidity());
    const std::string shown =
        Run({"openssl", "x509", "-in", "new.pem", "-text", "-nameopt", "utf8"});
    for (const char* text :
         {"Version: 3", "(0xffffffff)", "Issuer: CN=ca", "Subject: CN=direct", "(2048 bit)",
          "DNS:a.example, IP Address:127.0.0.1, DirName:/CN=a/O=b, Registered ID:1.2.3, email:a@b, "
          "URI:x:y",
          "Digital Signature, Certificate Sign", "Server Authentication, TLS Web Client"}) {
        EXPECT_NE(shown.find(text), std::string::npos) << text << shown;
    }
}

TEST_F(IssuingTest, FailsWithoutAKeyThatCanSign) {
    KeyMaterial none, agreement, rsa;
    agreement.kind = KeyMaterial::Kind::OctetCurve;
    // X25519 can only agree on keys, so this key is complete and yet unable to sign.
    ASSERT_EQ(agreement.okp.GenerateKey(CurveId::X25519), 0);
    CertificatePtr certificate;
    ByteString signature;
    for (const KeyMaterial* key : {&none, &agreement}) {
        EXPECT_EQ(SignData("data", "SHA256", *key, signature), -1);
        EXPECT_EQ(IssueCertificate({.subject = "CN=a", .subjectKey = key}, certificate), -1);
    }
    // The order names an issuer but brings no issuer key.
    EXPECT_EQ(IssueCertificate({.subjectKey = &leafKey_, .issuer = "CN=a"}, certificate), 272);
    ASSERT_EQ(GenerateKeyByName("RSA", 1024, rsa), 0);
    EXPECT_EQ(IssueCertificate({.subjectKey = &rsa, .hashName = "MD4"}, certificate), 2001);
    // Failed calls above must not have left a half-made certificate behind.
    EXPECT_EQ(certificate, nullptr);
}

TEST_F(IssuingTest, WrapsBareKeys) {
    CertificatePtr own, wrapped;
    ASSERT_EQ(MakeKeyCertificate(leafKey_, own), 0);
    EXPECT_EQ(VerifyCertificateSignature(*own, *own), 0);
    // A key read from a certificate has no private half, so it cannot sign for itself. The wrapper
    // therefore has a fixed issuer and an RSA algorithm although the wrapped key is ECDSA, and
    // only the public key bytes must match.
    ASSERT_EQ(MakeKeyCertificate(own->tbs.publicKey.key, wrapped), 0);
    EXPECT_EQ(wrapped->tbs.publicKeyDer, own->tbs.publicKeyDer);
    EXPECT_EQ(wrapped->tbs.issuer.View(), "CN=pem_cert");
    EXPECT_EQ(OidToName(wrapped->signatureAlgorithm.oid.View()), "RSA_SHA1RSA");
}
