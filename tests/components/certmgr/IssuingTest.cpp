/*
 * Drives a certificate manager host through making keys, requests and certificates, and has much
 * of the outcome judged by the openssl command line. The fixture supplies host_ and folder_; a
 * method answers with a code, 0 for success, and leaves its text in host_.result. Settings made
 * through Config, Set and NameStore stay in the host until they are changed, reset or used up, so
 * the order of calls within a test matters. Where a test has to show that something was stored and
 * not just remembered, it asks a second CertMgrHost.
 */
#include "components/certmgr/CertMgrHost.h"

namespace {

using IssuingTest = CertMgrTest;

TEST_F(IssuingTest, AKeyIsCertifiedElsewhereAndLeavesAsAPfx) {
    ASSERT_EQ(host_.Do(METHOD(CREATE_KEY), {"../my key"}), 0);
    // CreatedKey holds the private key in PEM with the public key behind it. That is why the tests
    // compare its start with a private key and its end with a public one, after dropping the
    // carriage returns that openssl doesn't write.
    const std::string created = WithoutCr(host_.Config("CreatedKey"));
    EXPECT_EQ(host_.Do(METHOD(CREATE_KEY), {"../my key"}), 221);
    ASSERT_EQ(host_.Do(METHOD(LIST_KEYS)), 0);
    // Neither algorithm nor length was set, so this also pins the defaults: RSA with 0x800, which
    // is 2048 bits. The name comes back as it was given, with its slash, dots and space.
    EXPECT_EQ(host_.result, "../my key\t1\tRSA\t0x800\r\n");

    host_.Config("RequestSubjectAltNames=dns:a.example");
    ASSERT_EQ(host_.Do(METHOD(GENERATE_CSR), {"CN=Own, O=Test", "../my key"}), 0);
    const std::string certificate =
        Tool({"openssl", "x509", "-req", "-CA", KeyFile("ca.crt"), "-CAkey", KeyFile("p384.pem"),
              "-set_serial", "128", "-copy_extensions", "copy"},
             host_.result);
    // The issuer's certificate comes first on purpose. The import has to pick the one that belongs
    // to the named key, not the first one it meets.
    const std::string chain = ReadFile(KeyFile("ca.crt")) + certificate;
    ASSERT_EQ(host_.Do(METHOD(IMPORT_SIGNED_CERTIFICATE), {chain, "../my key"}), 0);

    // A new host has seen none of the calls above, so what it finds must have been stored by the
    // import.
    CertMgrHost other;
    ASSERT_EQ(other.Set(PROPERTY(CERT_SUBJECT), "Own"), 0);
    EXPECT_EQ(other.Text(PROPERTY(CERT_KEY_CONTAINER)), "../my key");
    // The serial 128 is 0x80. Its top bit is set, so DER puts a zero byte in front to keep the
    // number positive, and the text shows both bytes.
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
    // With its key deleted the certificate is no longer found either, not even by the subject that
    // matches whatever there is.
    EXPECT_EQ(other.Set(PROPERTY(CERT_SUBJECT), "*"), 272);
}

TEST_F(IssuingTest, ARequestIsForTheKeyOfItsName) {
    for (const std::string algorithm : {"Ed25519", "ECDSA_P521"}) {
        host_.Config("CertPublicKeyAlgorithm=" + algorithm);
        ASSERT_EQ(host_.Do(METHOD(CREATE_KEY), {algorithm}), 0);
        const std::string created = host_.Config("CreatedKey");
        ASSERT_EQ(host_.Do(METHOD(GENERATE_CSR), {"CN=Own", algorithm}), 0);
        const std::string request = host_.result;
        // With -verify openssl checks that the request is signed by the key inside it, and -pubkey
        // prints that key for the comparison with the created one.
        const std::string key = Tool({"openssl", "req", "-verify", "-noout", "-pubkey"}, request);
        EXPECT_TRUE(WithoutCr(created).ends_with(key));

        ASSERT_EQ(host_.Do(METHOD(READ_CSR), {request}), 0);
        EXPECT_TRUE(Contains(host_.result, algorithm == "Ed25519"
                                               ? "(256 bit)\n                pub:\n"
                                               : "(521 bit)\n                pub:\n"));
        EXPECT_EQ(WithoutCr(host_.Text(PROPERTY(CERT_PUBLIC_KEY))), key);
        CertMgrHost other;
        // Type 7 takes the text of the key itself in place of a file name, so the key pair can be
        // handed to a host that doesn't know its name.
        ASSERT_EQ(other.Select(created, 7), 0);
        EXPECT_EQ(other.Number(PROPERTY(CERT_HAS_PRIVATE_KEY)), 1);
    }
    host_.Config("CSRSubjectHex=322e352e342e333d616263");
    // The subject in hex goes before the one in the argument: the request carries abc and not
    // Unused. The empty key name is accepted here since this host has created keys.
    ASSERT_EQ(host_.Do(METHOD(GENERATE_CSR), {"CN=Unused", ""}), 0);
    EXPECT_TRUE(Contains(Tool({"openssl", "asn1parse"}, host_.result), "PRINTABLESTRING   :abc"));
    // These are proper hex, so the setting takes them, and the refusal comes when the request is
    // made. The texts further down are no hex at all, one for its letter g and one for its odd
    // number of digits, and are refused by the setting itself.
    for (const char* pairs : {"61", "434e3d61"}) {  // "a" and "CN=a"
        host_.Config(std::string("CSRSubjectHex=") + pairs);
        EXPECT_EQ(host_.Do(METHOD(GENERATE_CSR), {"CN=Unused", ""}), 285);
    }
    for (const char* text : {"4g", "434"}) {
        EXPECT_EQ(host_.Do(METHOD(CONFIG), {std::string("CSRSubjectHex=") + text}), 432);
    }
    // A refused value leaves the one before it in place, here the last of the loop above. It has
    // to be cleared before the next request, which would otherwise fail for this subject and not
    // for its alternative name.
    EXPECT_EQ(host_.Config("CSRSubjectHex"), "434e3d61");
    host_.Config("CSRSubjectHex=");
    host_.Config("RequestSubjectAltNames=a.example");  // without "dns:" it would be no name
    EXPECT_EQ(host_.Do(METHOD(GENERATE_CSR), {"CN=Own", ""}), 445);
}

TEST_F(IssuingTest, ACertificateMadeElsewhereFindsItsKeyWhateverItsKind) {
    const auto certify = [&](const std::string& request) {
        return Tool(
            {"openssl", "x509", "-req", "-CA", KeyFile("ca.crt"), "-CAkey", KeyFile("p384.pem")},
            request);
    };
    std::string lastAnswer;
    for (const std::string algorithm :
         {"RSA", "DSA", "ECDSA_P256", "ECDSA_P384", "ECDSA_P521", "Ed25519", "Ed448"}) {
        // The empty name tests the key without a name. It runs after the named one, so the key
        // without a name must not be mixed up with the named key of the same algorithm.
        for (const std::string& name : {algorithm + " key", std::string()}) {
            SCOPED_TRACE(algorithm + " " + name);
            host_.Config("CertPublicKeyAlgorithm=" + algorithm);
            ASSERT_EQ(host_.Do(METHOD(CREATE_KEY), {name}), 0);
            const std::string created = WithoutCr(host_.Config("CreatedKey"));
            // The subject differs in each round, such as "CN=RSARSA key" and then "CN=RSA", so
            // that the other host can select exactly the certificate of this round although the
            // earlier ones are still stored.
            ASSERT_EQ(host_.Do(METHOD(GENERATE_CSR), {"CN=" + algorithm + name, name}), 0);
            lastAnswer = certify(host_.result);
            ASSERT_EQ(host_.Do(METHOD(IMPORT_SIGNED_CERTIFICATE), {lastAnswer, name}), 0);

            CertMgrHost other;
            ASSERT_EQ(other.Set(PROPERTY(CERT_SUBJECT), "CN=" + algorithm + name), 0);
            ASSERT_EQ(other.Number(PROPERTY(CERT_HAS_PRIVATE_KEY)), 1);
            EXPECT_TRUE(created.starts_with(WithoutCr(other.Text(PROPERTY(CERT_PRIVATE_KEY)))));
        }
    }
    CertMgrHost fresh;
    // An empty name refers to a key that this host has made itself. A fresh one has none, and
    // answers as it does for a name that doesn't exist.
    EXPECT_EQ(fresh.Do(METHOD(GENERATE_CSR), {"CN=x", ""}), 221);
    EXPECT_EQ(fresh.Do(METHOD(GENERATE_CSR), {"CN=x", "missing"}), 221);
    EXPECT_EQ(fresh.Do(METHOD(IMPORT_SIGNED_CERTIFICATE), {lastAnswer, "missing"}), 221);
    // The last answer was made for the Ed448 key without a name. "RSA key" does exist, so the
    // import gets as far as comparing the keys and fails there with a code of its own.
    EXPECT_EQ(fresh.Do(METHOD(IMPORT_SIGNED_CERTIFICATE), {lastAnswer, "RSA key"}), 282);
    EXPECT_EQ(fresh.LastError(), "The certificate is for another key");
}

TEST_F(IssuingTest, WhatItMakesPassesAStrictVerifier) {
    ASSERT_EQ(host_.Set(PROPERTY(CERT_KEY_USAGE), "Certificate Signing, CRL Signing"), 0);
    host_.NameStore(folder_.At("ca.pfx"), 2);
    ASSERT_EQ(host_.Do(METHOD(CREATE_CERTIFICATE), {"CN=CA, DC=example", 1}), 0);
    ASSERT_EQ(host_.Do(METHOD(SAVE_CERTIFICATE), {folder_.At("ca.crt")}), 0);
    // Certificate Signing has the value 4 and CRL Signing the value 2 in the first byte of the key
    // usage, which makes 6.
    EXPECT_EQ(host_.Number(PROPERTY(CERT_USAGE_FLAGS)), 6);  // that of the selection
    host_.Set(PROPERTY(CERT_EXTENDED_KEY_USAGE), "1.3.6.1.5.5.7.3.1");
    host_.NameStore(folder_.At("server.pfx"), 2);
    // The name is given with its umlaut, while a verifier compares the ASCII form. The host has to
    // write xn--mller-kva.example into the certificate for -verify_hostname to match.
    host_.Config("SubjectAltNames=dns:müller.example");
    ASSERT_EQ(host_.Do(METHOD(ISSUE_CERTIFICATE), {"CN=Server", 2}), 0);
    ASSERT_EQ(host_.Do(METHOD(SAVE_CERTIFICATE), {folder_.At("server.crt")}), 0);
    Tool({"openssl", "verify", "-x509_strict", "-CAfile", "ca.crt", "-purpose", "sslserver",
          "-verify_hostname", "xn--mller-kva.example", "server.crt"});
    // The signing usage was spent on the authority. Had it lasted, the server certificate would
    // show a key usage here and count as an authority itself.
    EXPECT_EQ(Tool({"openssl", "x509", "-in", "server.crt", "-noout", "-ext",
                    "keyUsage,basicConstraints"}),
              "");
    EXPECT_EQ(Tool({"openssl", "x509", "-in", "ca.crt", "-noout", "-subject", "-ext",
                    "keyUsage,basicConstraints"}),
              "subject=CN = CA, DC = example\nX509v3 Key Usage: critical\n    Certificate Sign, "
              "CRL Sign\nX509v3 Basic Constraints: critical\n    CA:TRUE\n");

    // The same for the example.
    folder_.Put("example.crt", Tool({EXAMPLE, "example.pfx", "secret"}));
    Tool({"openssl", "pkcs12", "-in", "example.pfx", "-passin", "pass:secret", "-nokeys", "-out",
          "example-server.crt"});
    Tool({"openssl", "verify", "-x509_strict", "-CAfile", "example.crt", "-purpose", "sslserver",
          "example-server.crt"});

    // The host's own take the place of ours.
    host_.AddExtension("2.5.29.14", "0403414243");
    ASSERT_EQ(host_.Do(METHOD(CREATE_CERTIFICATE), {"CN=Own", 3}), 0);
    ASSERT_EQ(host_.Do(METHOD(SAVE_CERTIFICATE), {folder_.At("own.crt")}), 0);
    EXPECT_EQ(Tool({"openssl", "x509", "-in", "own.crt", "-noout", "-ext", "subjectKeyIdentifier"}),
              "X509v3 Subject Key Identifier: \n    41:42:43\n");
}

TEST_F(IssuingTest, TheUsageHoldsForAllCertificatesButThatOfACaForOne) {
    const std::string request =
        Tool({"openssl", "req", "-new", "-key", KeyFile("rsa.pem"), "-subj", "/CN=Partner"});
    const auto usage = [&](const std::string& file) {
        return Tool(
            {"openssl", "x509", "-in", file, "-noout", "-ext", "keyUsage,extendedKeyUsage"});
    };
    host_.Config("CertPublicKeyAlgorithm=ECDSA_P256");
    host_.Set(PROPERTY(CERT_EXTENDED_KEY_USAGE), "1.3.6.1.5.5.7.3.1");
    const std::string both =
        "X509v3 Key Usage: critical\n    Digital Signature\n"
        "X509v3 Extended Key Usage: \n    TLS Web Server Authentication\n";
    // What remains when a signing usage is used up: the extended usage, which stays set for later
    // certificates, without the key usage in front of it.
    const std::string server = both.substr(both.find("X509v3 Extended"));
    // Each row has a usage and what the first and second certificate after it show. Digital
    // Signatures appears in both, Certificate Signing in the first alone.
    for (const auto& [text, first, second] :
         {std::tuple("Digital Signatures", both, both),
          {"Certificate Signing", "X509v3 Key Usage: critical\n    Certificate Sign\n" + server,
           server}}) {
        ASSERT_EQ(host_.Set(PROPERTY(CERT_KEY_USAGE), text), 0);
        for (const auto& [name, expected] : {std::pair("first", first), {"second", second}}) {
            host_.NameStore(folder_.At(name), 6);
            ASSERT_EQ(host_.Do(METHOD(CREATE_CERTIFICATE), {"CN=a", 1}), 0);
            EXPECT_EQ(usage(name), expected) << name;
        }
        MakeAuthority(host_);
        // The usage is set again because making the authority creates a certificate too, and a
        // signing usage serves just one.
        ASSERT_EQ(host_.Set(PROPERTY(CERT_KEY_USAGE), text), 0);
        for (const std::string& expected : {first, second}) {
            ASSERT_EQ(host_.Do(METHOD(SIGN_CSR), {request, 2}), 0);
            EXPECT_EQ(usage(folder_.Put("signed", host_.result)), expected);
        }
    }

    // It waits for a certificate, behind a request and what fails. A handler's is for the next one.
    ASSERT_EQ(host_.Do(METHOD(CREATE_KEY), {"own"}), 0);
    const auto nextUsage = [&] {
        EXPECT_EQ(host_.Do(METHOD(SIGN_CSR), {request, 2}), 0) << host_.LastError();
        return usage(folder_.Put("signed", host_.result));
    };
    host_.Set(PROPERTY(CERT_KEY_USAGE), "Certificate Signing");
    // Neither this request nor the failed creation after it may use up the signing usage. The
    // first signed request then gets it, and the second one is left with the extended usage.
    EXPECT_EQ(host_.Do(METHOD(GENERATE_CSR), {"CN=a", "own"}), 0);
    EXPECT_EQ(host_.Do(METHOD(CREATE_CERTIFICATE), {"unknown=a", 1}), 445);
    EXPECT_TRUE(Contains(nextUsage(), "Certificate Sign"));
    EXPECT_EQ(nextUsage(), server);
    host_.Set(PROPERTY(CERT_KEY_USAGE), "Certificate Signing");
    host_.NameStore(folder_.At("next.pfx"), 2);
    // The handler runs while the certificate is being made, when the usage for that one is already
    // settled. What it sets must therefore wait, and show up in the next signed request.
    host_.handler = [&](int, void**) {
        return host_.Set(PROPERTY(CERT_KEY_USAGE), "Certificate Signing,CRL Signing");
    };
    EXPECT_EQ(host_.Do(METHOD(CREATE_CERTIFICATE), {"CN=a", 1}), 0);
    // Without this the handler would set the usage again during the signing below, and the result
    // would no longer prove that the earlier setting had waited.
    host_.handler = nullptr;
    EXPECT_TRUE(Contains(nextUsage(), "Certificate Sign, CRL Sign"));

    // As in the extension, only bits above 0 count.
    host_.SetNumber(PROPERTY(CERT_USAGE_FLAGS), -1);
    EXPECT_EQ(nextUsage(), server);
    // The lambda asks for the usages alone, so the basic constraints need a look of their own: a
    // usage that is ignored must not make an authority either.
    EXPECT_TRUE(
        !Contains(Tool({"openssl", "x509", "-in", "signed", "-noout", "-text"}), "CA:TRUE"));
}

TEST_F(IssuingTest, RefusesSettingsThatItCannotHonour) {
    // These cover no digits, an empty text, digits with a letter behind them, a sign alone, and
    // 4294967297, which is 2 to the power of 32 plus 1 and would pass as 1 if it were cut to 32
    // bits.
    for (const char* setting :
         {"CertValidityTime=abc", "CertValidityTime=", "CertKeyLength=2k", "CertUsageFlags=signing",
          "CertValidityOffset=-", "CertValidityTime=4294967297"}) {
        EXPECT_EQ(host_.Do(METHOD(CONFIG), {setting}), 432) << setting;
        EXPECT_TRUE(host_.LastError().ends_with(" is no number.")) << host_.LastError();
    }
    // Hex is accepted for the flags, and an empty text sets them back to 0, whereas an empty
    // validity time is refused above.
    host_.Config("CertUsageFlags=0x84");
    host_.Config("CertUsageFlags=");
    EXPECT_EQ(host_.Number(PROPERTY(CERT_USAGE_FLAGS)), 0);
    EXPECT_EQ(host_.Do(METHOD(CONFIG), {"CSRSubjectHex=4g"}), 432);
    EXPECT_EQ(host_.LastError(), "The setting \"CSRSubjectHex\" refuses this request.");
    host_.NameStore(folder_.At("new.pfx"), 2);
    EXPECT_EQ(host_.Do(METHOD(CREATE_CERTIFICATE), {"CN=a, XY=b", 1}), 445);
    EXPECT_EQ(host_.LastError(), "Unknown part of the subject: \"XY\".");
    // Both count from now.
    for (const auto& [offset, code] : {std::pair{"365", 432}, {"364", 0}, {"-400", 0}}) {
        host_.Config(std::string("CertValidityOffset=") + offset);
        EXPECT_EQ(host_.Do(METHOD(CREATE_CERTIFICATE), {"CN=a", 1}), code) << offset;
    }
}

TEST_F(IssuingTest, ResetForgetsTheNamesOfTheLastCertificate) {
    host_.Config("SubjectAltNames=dns:last.example");
    host_.Config("RequestSubjectAltNames=dns:last.example");
    ASSERT_EQ(host_.Do(METHOD(RESET)), 0);
    EXPECT_EQ(host_.Config("RequestSubjectAltNames"), "");
    // Config shows that the names for requests are gone. For the others a new certificate is made,
    // since that is where a leftover name would do harm.
    ASSERT_EQ(host_.Do(METHOD(CREATE_CERTIFICATE), {"CN=next", 1}), 0);
    EXPECT_EQ(host_.Text(PROPERTY(CERT_SUBJECT_ALT_NAMES)), "");
}

TEST_F(IssuingTest, ARefusedSelectionDoesNothingForAnybody) {
    const std::string request =
        Tool({"openssl", "req", "-new", "-key", KeyFile("rsa.pem"), "-subj", "/CN=Partner"});
    MakeAuthority(host_);
    // In the first case the file opens but has no such subject, in the second the file can't be
    // read as the given type. Hence the listing works after the first and fails after the second.
    for (const auto& [type, subject, code] :
         {std::tuple(2, "CN=missing", 272), std::tuple(4, "*", 271)}) {
        // A good selection comes first in each round, so that a refused one which kept the old
        // authority would be noticed: the signing below would then succeed.
        ASSERT_EQ(host_.Select(folder_.At("ca.pfx"), 2), 0);
        EXPECT_EQ(host_.Select(folder_.At("ca.pfx"), type, subject), code);
        ASSERT_EQ(host_.Do(METHOD(LIST_STORE_CERTIFICATES)) == 0, code == 272);
        EXPECT_EQ(host_.Do(METHOD(SIGN_CSR), {request, 2}), 281);
        host_.NameStore(folder_.At("new"), 2);
        EXPECT_EQ(host_.Do(METHOD(ISSUE_CERTIFICATE), {"CN=Server", 2}), 281);
        EXPECT_EQ(host_.Do(METHOD(EXPORT_CERTIFICATE), {"", "secret"}), 144);
    }
}

TEST_F(IssuingTest, TextsOfTheCodePageReachOthersWhole) {
    // The literal is split because a hex escape takes as many hex digits as follow, and the e
    // behind \xDF would become part of it.
    const std::string size =
                          "gr\xF6\xDF"
                          "e",
                      password = "gehe\xDF";  // in both pages
    // This source is in UTF-8, so openssl gets the password in that encoding, while the host gets
    // the single byte \xDF and has to convert it according to its code page.
    Tool({"openssl", "pkcs12", "-export", "-in", KeyFile("leaf.crt"), "-inkey", KeyFile("rsa.pem"),
          "-passout", "pass:geheß", "-out", "theirs.pfx"});
    // Older versions took the bytes of the password as they were.
    Tool({"openssl", "pkcs8", "-topk8", "-in", KeyFile("rsa.pem"), "-passout", "pass:" + password,
          "-out", "older.key"});
    for (const int page : {1252, 28591}) {
        SCOPED_TRACE(page);
        host_.Config("CodePage=" + std::to_string(page));
        host_.NameStore(folder_.At("theirs.pfx"), 2, password);
        ASSERT_EQ(host_.Set(PROPERTY(CERT_SUBJECT), "*"), 0) << host_.LastError();
        host_.NameStore(folder_.At("older.key"), 99, password);
        EXPECT_EQ(host_.Set(PROPERTY(CERT_SUBJECT), "*"), 0) << host_.LastError();
        host_.NameStore(folder_.At("own.pfx"), 2, password);
        ASSERT_EQ(host_.Do(METHOD(CREATE_CERTIFICATE), {"CN=" + size, 1}), 0);
        ASSERT_EQ(host_.Do(METHOD(EXPORT_CERTIFICATE), {folder_.At("export.pfx"), password}), 0);
        for (const char* file : {"own.pfx", "export.pfx"}) {
            const std::string opened =
                Tool({"openssl", "pkcs12", "-in", file, "-passin", "pass:geheß", "-nokeys"});
            // The option show_type prints the string type in front of the value, which proves that
            // the subject was converted to UTF-8 and not stored as raw bytes under another type.
            EXPECT_TRUE(Contains(
                Tool({"openssl", "x509", "-noout", "-subject", "-nameopt", "utf8,show_type"},
                     opened),
                "UTF8STRING:größe"));
        }
        ASSERT_EQ(host_.Set(PROPERTY(CERT_SUBJECT), "CN=" + size), 0);

        ASSERT_EQ(host_.Do(METHOD(CREATE_KEY), {""}), 0);
        host_.Config("RequestSubjectAltNames=dns:" + size + ".example");
        ASSERT_EQ(host_.Do(METHOD(GENERATE_CSR), {"CN=" + size, ""}), 0);
        // In the encoded name the plain letters g, r and e stay in front, and the rest stands for
        // ö and ß. The ß is thus kept and not replaced by ss.
        EXPECT_TRUE(Contains(Tool({"openssl", "req", "-noout", "-text"}, host_.result),
                             "DNS:xn--gre-6ka8i.example"));
    }
}

TEST_F(IssuingTest, SignsTheRequestsOfOthers) {
    const std::string request =
        Tool({"openssl", "req", "-new", "-key", KeyFile("rsa.pem"), "-subj", "/CN=Partner",
              "-addext", "subjectAltName=DNS:asked.example", "-addext", "keyUsage=digitalSignature",
              "-addext", "basicConstraints=CA:TRUE", "-outform", "DER"});
    EXPECT_EQ(host_.Do(METHOD(SIGN_CSR), {request, 2}), 281);
    ASSERT_EQ(host_.Select(KeyFile("ca.crt")), 0);
    // An authority without its private key is a different failure from no authority at all, which
    // gave 281 just before.
    EXPECT_EQ(host_.Do(METHOD(SIGN_CSR), {request, 2}), 286);
    // Its key is there, in a form that isn't read.
    ASSERT_EQ(host_.Select(ReadFile(KeyFile("leaf.crt")) + ReadFile(KeyFile("rsa-aes256.pem"))), 0);
    EXPECT_EQ(host_.Do(METHOD(SIGN_CSR), {request, 2}), 286);
    EXPECT_TRUE(Contains(host_.LastError(), "(RSA PRIVATE KEY under AES-256-CBC)."));
    EXPECT_EQ(host_.Do(METHOD(EXPORT_CERTIFICATE), {"", "secret"}), 288);
    EXPECT_TRUE(Contains(host_.LastError(), "(RSA PRIVATE KEY under AES-256-CBC)."));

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
        // The validity runs from day -10 for 12 days and ends on day 2. 259200 seconds are 3 days,
        // so openssl must answer 1, meaning that it will have expired by then.
        EXPECT_EQ(peers::Run({{"openssl", "x509", "-in", path, "-checkend", "259200"}}).exitCode,
                  1);
    }
    // Our own code knows no PSS, and nobody the algorithm that a stranger makes up.
    std::string pss = Tool({"openssl", "req", "-new", "-key", KeyFile("rsa.pem"), "-subj", "/CN=A",
                            "-outform", "DER", "-sigopt", "rsa_padding_mode:pss"});
    EXPECT_EQ(host_.Do(METHOD(SIGN_CSR), {pss, 3}), 0) << host_.LastError();
    std::string madeUp = request;
    // These bytes end the identifier of the signature algorithm and begin the NULL behind it. The
    // search runs from the end, where the request names its algorithm. Changing 0B to 7F gives an
    // unknown one; the signature starts 10 bytes on, after 5 bytes of this match with the NULL and
    // 5 bytes of bit string header, and is zeroed.
    const std::size_t algorithm = madeUp.rfind("\x01\x01\x0B\x05");
    madeUp[algorithm + 2] = 0x7F;
    std::fill(madeUp.begin() + static_cast<std::ptrdiff_t>(algorithm) + 10, madeUp.end(), '\0');
    for (std::string* forged : {&pss, &madeUp}) {
        forged->back() ^= 1;
        EXPECT_EQ(host_.Do(METHOD(SIGN_CSR), {*forged, 3}), 280);
    }
    for (const char* key : {"rsa.pem", "p256.pem", "dsa.pem", "ed448.pem"}) {
        std::string der = Tool(
            {"openssl", "req", "-new", "-key", KeyFile(key), "-subj", "/CN=A", "-outform", "DER"});
        EXPECT_EQ(host_.Do(METHOD(SIGN_CSR), {der, 3}), 0) << key;
        // The three bytes are a UTF-8 string of length 1 with the letter A, the subject's name.
        // Turning it into B changes the signed part and keeps the structure intact, so the
        // signature check alone can refuse it.
        der[der.find("\x0C\x01\x41") + 2] = 'B';
        EXPECT_EQ(host_.Do(METHOD(SIGN_CSR), {der, 3}), 280) << key;
    }
}

TEST_F(IssuingTest, DescribesARequest) {
    // The braces in the subject look like a placeholder of a format string. They have to come
    // through the description unchanged.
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
    // A request names no issuer, so the host fills in a fixed text of its own.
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
    // The same file under another spelling and as another type. Comparing the names as text would
    // miss it, and the authority with its key would be overwritten.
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
        // Issuing makes the new certificate the selected one, as the check for its private key
        // below relies on. The authority therefore has to be selected again for each kind of file.
        ASSERT_EQ(host_.Select(folder_.At("ca.pfx")), 0);
        host_.NameStore(folder_.At("new"), c.type);
        host_.Set(PROPERTY(CERT_EXTENDED_KEY_USAGE), "1.3.6.1.5.5.7.3.1");
        ASSERT_EQ(host_.Set(PROPERTY(CERT_KEY_USAGE), "Digital Signatures"), 0);
        // One unknown word refuses the whole text, though the first part of it is valid.
        EXPECT_EQ(host_.Set(PROPERTY(CERT_KEY_USAGE), "Digital Signatures, Server"), 432);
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
    // The reset comes in the middle of the creation. The new file must still be written under the
    // name and password given before, and nothing may land in the data folder instead.
    host_.handler = [&](int, void**) { return host_.Call(METHOD(RESET)); };
    ASSERT_EQ(host_.Do(METHOD(CREATE_CERTIFICATE), {"CN=Own", 1}), 0);
    Tool({"openssl", "pkcs12", "-in", "new.pfx", "-passin", "pass:secret", "-noout"});
    EXPECT_FALSE(std::filesystem::exists(folder_.At("data")));
}

}  // namespace
