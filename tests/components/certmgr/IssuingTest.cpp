#include "components/certmgr/CertMgrHost.h"

namespace {

using IssuingTest = CertMgrTest;

TEST_F(IssuingTest, AKeyIsCertifiedElsewhereAndLeavesAsAPfx) {
    ASSERT_EQ(host_.Do(METHOD(CREATE_KEY), {"../my key"}), 0);
    const std::string created = WithoutCr(host_.Config("CreatedKey"));
    EXPECT_EQ(host_.Do(METHOD(CREATE_KEY), {"../my key"}), 221);
    ASSERT_EQ(host_.Do(METHOD(LIST_KEYS)), 0);
    EXPECT_EQ(host_.result, "../my key\t1\tRSA\t0x800\r\n");

    host_.Config("RequestSubjectAltNames=dns:a.example");
    ASSERT_EQ(host_.Do(METHOD(GENERATE_CSR), {"CN=Own, O=Test", "../my key"}), 0);
    const std::string certificate =
        Tool({"openssl", "x509", "-req", "-CA", KeyFile("ca.crt"), "-CAkey", KeyFile("p384.pem"),
              "-set_serial", "128", "-copy_extensions", "copy"},
             host_.result);
    const std::string chain = ReadFile(KeyFile("ca.crt")) + certificate;
    ASSERT_EQ(host_.Do(METHOD(IMPORT_SIGNED_CERTIFICATE), {chain, "../my key"}), 0);

    CertMgrHost other;
    ASSERT_EQ(other.Set(PROPERTY(CERT_SUBJECT), "Own"), 0);
    EXPECT_EQ(other.Text(PROPERTY(CERT_KEY_CONTAINER)), "../my key");
    EXPECT_EQ(other.Text(PROPERTY(CERT_SERIAL_NUMBER)), "0080");
    EXPECT_EQ(other.Config("SubjectAltNames"), "dns:a.example");
    ASSERT_EQ(other.Do(METHOD(EXPORT_CERTIFICATE), {folder_.At("own.pfx"), "secret"}), 0);
    const std::string opened =
        Tool({"openssl", "pkcs12", "-in", "own.pfx", "-passin", "pass:secret", "-nodes"});
    EXPECT_TRUE(Contains(opened, certificate));
    EXPECT_TRUE(created.starts_with(Tool({"openssl", "pkey"}, opened)));

    EXPECT_EQ(other.Do(METHOD(DELETE_KEY), {"../my key"}), 0);
    EXPECT_EQ(other.Do(METHOD(DELETE_KEY), {"../my key"}), 221);
    EXPECT_EQ(other.LastError(), "Could not delete key (error 0x80090016).");
    EXPECT_EQ(other.Set(PROPERTY(CERT_SUBJECT), "*"), 272);
}

TEST_F(IssuingTest, ARequestIsForTheKeyOfItsName) {
    for (const std::string algorithm : {"Ed25519", "ECDSA_P521"}) {
        host_.Config("CertPublicKeyAlgorithm=" + algorithm);
        ASSERT_EQ(host_.Do(METHOD(CREATE_KEY), {algorithm}), 0);
        const std::string created = host_.Config("CreatedKey");
        ASSERT_EQ(host_.Do(METHOD(GENERATE_CSR), {"CN=Own", algorithm}), 0);
        const std::string request = host_.result;
        const std::string key = Tool({"openssl", "req", "-verify", "-noout", "-pubkey"}, request);
        EXPECT_TRUE(WithoutCr(created).ends_with(key));

        ASSERT_EQ(host_.Do(METHOD(READ_CSR), {request}), 0);
        EXPECT_TRUE(Contains(host_.result, algorithm == "Ed25519"
                                               ? "(256 bit)\n                pub:\n"
                                               : "(521 bit)\n                pub:\n"));
        EXPECT_EQ(WithoutCr(host_.Text(PROPERTY(CERT_PUBLIC_KEY))), key);
        CertMgrHost other;
        ASSERT_EQ(other.Select(created, 7), 0);
        EXPECT_EQ(other.Number(PROPERTY(CERT_HAS_PRIVATE_KEY)), 1);
    }
    host_.Config("CSRSubjectHex=322e352e342e333d616263");
    ASSERT_EQ(host_.Do(METHOD(GENERATE_CSR), {"CN=Unused", ""}), 0);
    EXPECT_TRUE(Contains(Tool({"openssl", "asn1parse", "-dump"}, host_.result), "00 61 62 63"));
    for (const char* pairs : {"61", "434e3d61"}) {  // "a" and "CN=a"
        host_.Config(std::string("CSRSubjectHex=") + pairs);
        EXPECT_EQ(host_.Do(METHOD(GENERATE_CSR), {"CN=Unused", ""}), 285);
    }
    for (const char* text : {"4g", "434"}) {
        EXPECT_EQ(host_.Do(METHOD(CONFIG), {std::string("CSRSubjectHex=") + text}), 432);
    }
    EXPECT_EQ(host_.Config("CSRSubjectHex"), "434e3d61");
    host_.Config("CSRSubjectHex=");
    host_.Config("RequestSubjectAltNames=a.example");  // without "dns:" it would be no name
    EXPECT_EQ(host_.Do(METHOD(GENERATE_CSR), {"CN=Own", ""}), 445);
}

TEST_F(IssuingTest, SignsTheRequestsOfOthers) {
    const std::string request =
        Tool({"openssl", "req", "-new", "-key", KeyFile("rsa.pem"), "-subj", "/CN=Partner",
              "-addext", "subjectAltName=DNS:asked.example", "-addext", "keyUsage=digitalSignature",
              "-addext", "basicConstraints=CA:TRUE", "-outform", "DER"});
    EXPECT_EQ(host_.Do(METHOD(SIGN_CSR), {request, 2}), 281);
    ASSERT_EQ(host_.Select(KeyFile("ca.crt")), 0);
    EXPECT_EQ(host_.Do(METHOD(SIGN_CSR), {request, 2}), 286);

    for (const char* algorithm : {"RSA", "ECDSA_P384"}) {
        MakeAuthority(host_, algorithm);
        host_.Config("SubjectAltNames=dns:granted.example");
        host_.Config("CSRIgnoredExtensions=1.2.3, 2.5.29.19");
        host_.Config("CertValidityOffset=-10");
        host_.Config("CertValidityTime=12");  // from the start: it ends in two days
        ASSERT_EQ(host_.Do(METHOD(SIGN_CSR), {request, 2}), 0) << host_.LastError();
        const std::string path = folder_.Put("issued.crt", host_.result);
        Tool({"openssl", "verify", "-CAfile", "ca.crt", path});
        EXPECT_EQ(Tool({"openssl", "x509", "-in", path, "-noout", "-ext",
                        "subjectAltName,keyUsage,basicConstraints"}),
                  "X509v3 Subject Alternative Name: \n    DNS:granted.example\n"
                  "X509v3 Key Usage: \n    Digital Signature\n");
        EXPECT_EQ(peers::Run({{"openssl", "x509", "-in", path, "-checkend", "259200"}}).exitCode,
                  1);
    }
    for (const char* key : {"rsa.pem", "p256.pem", "dsa.pem", "ed448.pem"}) {
        std::string der = Tool(
            {"openssl", "req", "-new", "-key", KeyFile(key), "-subj", "/CN=A", "-outform", "DER"});
        EXPECT_EQ(host_.Do(METHOD(SIGN_CSR), {der, 3}), 0) << key;
        der[der.find("\x0C\x01\x41") + 2] = 'B';
        EXPECT_EQ(host_.Do(METHOD(SIGN_CSR), {der, 3}), 280) << key;
    }
}

TEST_F(IssuingTest, DescribesARequest) {
    Tool({"openssl", "req", "-new", "-key", KeyFile("rsa.pem"), "-subj", "/CN={3}", "-addext",
          "subjectAltName=DNS:a.example", "-out", "request"});
    ASSERT_EQ(host_.Do(METHOD(READ_CSR), {folder_.At("request")}), 0);
    for (const char* part : {
             "Certificate Request:\n    Data:\n        Version: 0 (0x0)\n        Subject: CN={3}\n",
             " (1.2.840.113549.1.1.1)\n                Public-Key: (2048 bit)\n",
             "                Exponent: 65537 (0x10001)\n        Attributes:\n",
             "X509 Subject Alternative Name:\n                dns:a.example\n",
             " (1.2.840.113549.1.1.11)\n        ",
         }) {
        EXPECT_TRUE(Contains(host_.result, part)) << part << host_.result;
    }
    EXPECT_EQ(host_.Text(PROPERTY(CERT_SUBJECT)), "CN={3}");
    EXPECT_EQ(host_.Text(PROPERTY(CERT_ISSUER)), "CN=FackCert");
    EXPECT_NE(host_.Do(METHOD(READ_CSR), {KeyFile("leaf.der")}), 0);
}

TEST_F(IssuingTest, IssuesIntoEachKindOfFileButTheIssuersOwn) {
    EXPECT_EQ(host_.Do(METHOD(ISSUE_CERTIFICATE), {"CN=Server", 2}), 281);
    MakeAuthority(host_);
    EXPECT_EQ(host_.Text(PROPERTY(CERT_SUBJECT)), "CN=Müller CA, O=Test");
    EXPECT_TRUE(IsPrivate("ca.pfx"));
    const std::string authority = folder_.Content("ca.pfx");
    // Straight after its creation, and when it was selected from the file.
    EXPECT_EQ(host_.Do(METHOD(ISSUE_CERTIFICATE), {"CN=Server", 2}), 4);
    ASSERT_EQ(host_.Select(folder_.At("ca.pfx")), 0);
    host_.NameStore(folder_.At("./ca.pfx"), 6);
    EXPECT_EQ(host_.Do(METHOD(ISSUE_CERTIFICATE), {"CN=Server", 2}), 4);
    EXPECT_EQ(host_.LastError(), "Failed to export the certificate to cert store");
    EXPECT_EQ(folder_.Content("ca.pfx"), authority);

    const struct {
        int type;
        std::vector<std::string> reader;
    } cases[] = {
        {2, {"openssl", "pkcs12", "-in", "new", "-passin", "pass:secret", "-nokeys"}},
        {6, {"openssl", "x509", "-in", "new"}},
        {11, {"openssl", "pkcs7", "-in", "new", "-inform", "DER", "-print_certs"}},
    };
    for (const auto& c : cases) {
        ASSERT_EQ(host_.Select(folder_.At("ca.pfx")), 0);
        host_.NameStore(folder_.At("new"), c.type);
        host_.Set(PROPERTY(CERT_EXTENDED_KEY_USAGE), "1.3.6.1.5.5.7.3.1");
        ASSERT_EQ(host_.Set(PROPERTY(CERT_KEY_USAGE), "Digital Signatures"), 0);
        EXPECT_EQ(host_.Set(PROPERTY(CERT_KEY_USAGE), "keyCertSign"), 432);
        ASSERT_EQ(host_.Do(METHOD(ISSUE_CERTIFICATE), {"CN=Server", 2}), 0) << c.type;
        EXPECT_EQ(host_.Number(PROPERTY(CERT_HAS_PRIVATE_KEY)), c.type == 2);
        Tool({"openssl", "verify", "-CAfile", "ca.crt", "-purpose", "sslserver"}, Tool(c.reader));
    }
    host_.SetNumber(PROPERTY(CERT_STORE_TYPE), 7);
    EXPECT_EQ(host_.Do(METHOD(CREATE_CERTIFICATE), {"CN=Server", 2}), 281);
}

TEST_F(IssuingTest, AHandlerCannotTurnTheCreationElsewhere) {
    host_.NameStore(folder_.At("new.pfx"), 2);
    host_.Config("CertPublicKeyAlgorithm=Ed25519");
    host_.handler = [&](int, void**) { return host_.Call(METHOD(RESET)); };
    ASSERT_EQ(host_.Do(METHOD(CREATE_CERTIFICATE), {"CN=Own", 1}), 0);
    Tool({"openssl", "pkcs12", "-in", "new.pfx", "-passin", "pass:secret", "-noout"});
    EXPECT_FALSE(std::filesystem::exists(folder_.At("data")));
}

}  // namespace
