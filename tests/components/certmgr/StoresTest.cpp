/*
 * Checks how certificates are read, imported, listed, selected and deleted in named stores, files
 * and a token. The expected values come from openssl and ssh-keygen where they can compute them.
 * Methods return a code and leave lines in host_.result, with columns split by tabs and each line
 * ended by a carriage return and a newline, so several tests count these characters. Some tests go
 * beyond one host: they share the stores with a second process, call back into the host from its
 * own handler, or list after OpenSSL has been shut down.
 */
#include <algorithm>

#include <dlfcn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "components/certmgr/CertMgrHost.h"
#include "peers/SoftToken.h"

namespace {

using StoresTest = CertMgrTest;

TEST_F(StoresTest, ShowsWhatOpenSslShows) {
    EXPECT_EQ(host_.Bytes(PROPERTY(CERT_STORE_NAME)), "MY");
    EXPECT_EQ(host_.Text(PROPERTY(CERT_SERIAL_NUMBER)), "00");
    ASSERT_EQ(host_.Do(METHOD(READ_CERTIFICATE), {KeyFile("ca.crt")}), 0);
    // Reading a file must leave nothing behind, not even the empty folder for the stores.
    EXPECT_FALSE(std::filesystem::exists(folder_.At("data")));
    // The tools print a label, an equals sign and hex pairs, in part upper case with colons. This
    // keeps what follows the sign, as lower case without separators, the way the host writes it.
    // For -serial the hash is just a filler argument.
    const auto lastWordOf = [&](const char* option, const char* hash) {
        std::string text =
            Tool({"openssl", "x509", "-noout", option, hash, "-in", KeyFile("ca.crt")});
        std::erase_if(text, [](char c) { return c == ':' || c == '\n'; });
        std::ranges::transform(text, text.begin(), [](char c) { return std::tolower(c); });
        return text.substr(text.find('=') + 1);
    };
    EXPECT_EQ(host_.Text(PROPERTY(CERT_MD5_THUMBPRINT)), lastWordOf("-fingerprint", "-md5"));
    EXPECT_EQ(host_.Text(PROPERTY(CERT_SHA1_THUMBPRINT)), lastWordOf("-fingerprint", "-sha1"));
    EXPECT_EQ(host_.Text(PROPERTY(CERT_SHA256_THUMBPRINT)), lastWordOf("-fingerprint", "-sha256"));
    EXPECT_EQ(host_.Text(PROPERTY(CERT_SERIAL_NUMBER)), lastWordOf("-serial", "-md5"));
    EXPECT_TRUE(Contains(Tool({"ssh-keygen", "-l", "-E", "md5", "-f", KeyFile("p384-ssh.pub")}),
                         "MD5:" + host_.Text(PROPERTY(CERT_KEY_FINGERPRINT)) + " "));
    EXPECT_EQ(host_.Text(PROPERTY(CERT_KEY_ALGORITHM)), "IdEcPublicKey");
    EXPECT_EQ(host_.Number(PROPERTY(CERT_KEY_SIZE)), 384);
    EXPECT_EQ(host_.Text(PROPERTY(CERT_VERSION)), "V3");
    ASSERT_EQ(host_.Number(PROPERTY(CERT_EXTENSION_COUNT)), 3);
    EXPECT_EQ(host_.Text(PROPERTY(CERT_EXTENSION_OID), 2), "2.5.29.19");
    // The DER of the basic constraints: 30 03 opens a sequence of 3 bytes, and 01 01 FF is the
    // boolean true. The index counts from 0, so 2 is the last of three and 3 gives an empty text
    // and an error code.
    EXPECT_EQ(host_.Bytes(PROPERTY(CERT_EXTENSION_VALUE), 2), "\x30\x03\x01\x01\xFF");
    EXPECT_EQ(host_.Number(PROPERTY(CERT_EXTENSION_CRITICAL), 2), 1);
    EXPECT_EQ(host_.Text(PROPERTY(CERT_EXTENSION_OID), 3), "");
    EXPECT_EQ(host_.LastErrorCode(), 432);

    // The input is a private key without a certificate. The host makes one around it and says so
    // in CertIsGenerated.
    ASSERT_EQ(host_.SetBytes(PROPERTY(CERT_ENCODED), ReadFile(KeyFile("p256.pem"))), 0);
    EXPECT_EQ(host_.Config("CertIsGenerated"), "True");
    EXPECT_EQ(Tool({"openssl", "x509", "-noout", "-subject", "-nameopt", "compat"},
                   host_.Bytes(PROPERTY(CERT_ENCODED))),
              "subject=/" + host_.Text(PROPERTY(CERT_SUBJECT)) + "\n");
    EXPECT_EQ(host_.Do(METHOD(READ_CERTIFICATE), {folder_.Put("empty", "")}), 271);
}

TEST_F(StoresTest, ARootIsTrustedOnceItIsImported) {
    MakeAuthority(host_);
    constexpr char kLine[] = "CN=Müller CA, O=Test\tCN=Müller CA, O=Test\t01\t";
    ASSERT_EQ(host_.Do(METHOD(LIST_CERTIFICATE_CHAIN)), 0);
    // The last but one column holds the findings for the chain. It is 0x20 while the root isn't in
    // the Root store, and 0x0 once it has been imported there.
    EXPECT_EQ(host_.result, kLine + std::string("0x20\t0x0\r\n"));
    EXPECT_EQ(host_.Do(METHOD(DELETE_CERTIFICATE)), 287);
    EXPECT_EQ(host_.Do(METHOD(IMPORT_CERTIFICATE), {folder_.At("ca.crt"), "", "*"}), 282);

    host_.NameStore("Root", 0);
    ASSERT_EQ(host_.Do(METHOD(IMPORT_CERTIFICATE), {folder_.At("ca.crt"), "", "*"}), 0);
    ASSERT_EQ(host_.Do(METHOD(LIST_CERTIFICATE_CHAIN)), 0);
    EXPECT_EQ(host_.result, kLine + std::string("0x0\t0x0\r\n"));
    ASSERT_EQ(host_.Do(METHOD(LIST_STORE_CERTIFICATES)), 0);
    EXPECT_TRUE(Contains(host_.result, kLine));
    // The Root store shows the bundle of the system along with the imported certificate, hence the
    // many lines.
    EXPECT_GT(std::ranges::count(host_.result, '\n'), 50);

    ASSERT_EQ(host_.Set(PROPERTY(CERT_SUBJECT), "Müller CA"), 0);
    EXPECT_EQ(host_.Do(METHOD(DELETE_CERTIFICATE)), 0);
    EXPECT_EQ(host_.Set(PROPERTY(CERT_SUBJECT), "Müller CA"), 272);
    ASSERT_EQ(host_.Set(PROPERTY(CERT_SUBJECT), "Root"), 0);  // one of the bundle
    EXPECT_EQ(host_.Do(METHOD(DELETE_CERTIFICATE)), 287);
    EXPECT_EQ(host_.LastError(), "Cannot delete certificate (error 0x5). Permission denied.");
}

TEST_F(StoresTest, AnImportKeepsKeyAndNameAndLogsNoSecret) {
    const std::string key = ReadFile(KeyFile("rsa.pem"));
    EXPECT_EQ(host_.Do(METHOD(IMPORT_CERTIFICATE), {key, "", ""}), 271);
    ASSERT_EQ(host_.Do(METHOD(IMPORT_CERTIFICATE), {ReadFile(KeyFile("leaf.crt")) + key, "", ""}),
              0);
    host_.Config("ImportCertAction=1");
    // The leaf with its key is already stored. Action 1 refuses to add it a second time, while
    // action 3 below replaces it, which the friendly name from the file proves.
    EXPECT_EQ(host_.Do(METHOD(IMPORT_CERTIFICATE), {KeyFile("rsa-chain.pfx"), "secret", ""}), 282);
    EXPECT_EQ(host_.LastError(), "Cannot add certificate to store (error 0x80092005).");
    host_.Config("ImportCertAction=3");
    ASSERT_EQ(host_.Do(METHOD(IMPORT_CERTIFICATE), {KeyFile("rsa-chain.pfx"), "secret", ""}), 0);
    EXPECT_TRUE(Contains(host_.log, "(data: " + KeyFile("rsa-chain.pfx")));
    // The piece starts at character 40, past the PEM header line, so it is real key text. The path
    // may be logged, the key and the password may not.
    EXPECT_FALSE(Contains(host_.log, key.substr(40, 20)) || Contains(host_.log, "secret"));

    CertMgrHost other;
    ASSERT_EQ(other.Set(PROPERTY(CERT_SUBJECT), "*"), 0);
    EXPECT_EQ(other.Config("CertFriendlyName"), "Müller");
    EXPECT_EQ(other.Text(PROPERTY(CERT_KEY_CONTAINER)),
              other.Text(PROPERTY(CERT_SHA256_THUMBPRINT)));
}

TEST_F(StoresTest, ASubjectFindsTheNewestThatIsValid) {
    host_.Config("CertPublicKeyAlgorithm=Ed25519");
    int serial = 0;
    // Each pair gives start and end in days from now. Serial 1 has expired and serial 5 hasn't
    // begun. Of the rest, serial 3 started last, one day ago, although serial 4 was created after
    // it.
    for (const auto& [offset, days] : {std::pair{-9, -1}, {-3, 99}, {-1, 99}, {-2, 99}, {2, 99}}) {
        host_.Config("CertValidityOffset=" + std::to_string(offset));
        host_.Config("CertValidityTime=" + std::to_string(days));
        ASSERT_EQ(host_.Do(METHOD(CREATE_CERTIFICATE), {"CN=Shop", ++serial}), 0);
    }
    for (const char* subject : {"CN=Shop", "shop", "*"}) {
        ASSERT_EQ(host_.Set(PROPERTY(CERT_SUBJECT), subject), 0);
        EXPECT_EQ(host_.Text(PROPERTY(CERT_SERIAL_NUMBER)), "03");
    }
}

TEST_F(StoresTest, ProcessesThatImportAtOnceLoseNothing) {
    constexpr int kEach = 10;
    const auto fill = [](const std::string& name) {
        // Both processes make a host of their own after the fork, so they share nothing but the
        // stores on disk.
        CertMgrHost host;
        int failures = host.Do(METHOD(CONFIG), {"CertPublicKeyAlgorithm=Ed25519"});
        for (int i = 1; i <= kEach; i++) {
            failures |=
                host.Do(METHOD(IMPORT_CERTIFICATE), {KeyFile("rsa-plain.pfx"), "secret", ""});
            failures |= host.Do(METHOD(CREATE_CERTIFICATE), {name, i});
        }
        return failures != 0;
    };
    const pid_t child = fork();
    if (child == 0) {
        // _exit leaves the child without running the rest of the tests or the clean-up that
        // belongs to the parent.
        _exit(fill("CN=Child"));
    }
    EXPECT_FALSE(fill("CN=Parent"));
    int status = -1;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
    ASSERT_EQ(host_.Do(METHOD(LIST_STORE_CERTIFICATES)), 0);
    // Each process adds 10 certificates of its own, and both import the same one over and over,
    // which counts once: 21 lines. The last column of a line is 0 where the private key is
    // missing.
    EXPECT_EQ(std::ranges::count(host_.result, '\n'), 2 * kEach + 1);
    EXPECT_FALSE(Contains(host_.result, "\t0\r\n"));
}

TEST_F(StoresTest, ListsTheFileThatIsNamedNow) {
    const auto list = [&] {
        const int code = host_.Do(METHOD(LIST_STORE_CERTIFICATES));
        std::string shown = std::to_string(code);
        std::istringstream lines(host_.result);
        for (std::string line; std::getline(lines, line);) {
            // getline takes the newline but leaves the carriage return, so the digit for the
            // private key is the last character but one. A line thus becomes something like
            // "CN=Leaf:1".
            shown += " " + line.substr(0, line.find('\t')) + ":" + line[line.size() - 2];
        }
        return shown;
    };
    host_.NameStore(KeyFile("rsa-chain.pfx"), 2, "wrong");
    EXPECT_EQ(list(), "271");
    EXPECT_EQ(host_.Select(KeyFile("rsa-chain.pfx"), 14), 271);
    EXPECT_EQ(list(), "271");
    // The subject isn't there, but the file was opened, so it can be listed.
    EXPECT_EQ(host_.Select(KeyFile("rsa-chain.pfx"), 2, "nobody"), 272);
    EXPECT_EQ(list(), "0 CN=CA:0 CN=Leaf:1");
    ASSERT_EQ(host_.Select(KeyFile("rsa-chain.pfx"), 2, "CN=Leaf"), 0);
    host_.NameStore(KeyFile("ca.crt"), 6);
    EXPECT_EQ(list(), "0 CN=CA:0");
    host_.NameStore(folder_.At("missing"), 6);
    EXPECT_EQ(list(), "271");
    host_.NameStore("Missing", 0);
    EXPECT_EQ(list(), "271");
    // Naming other stores and failing to list them hasn't touched the selected certificate.
    EXPECT_EQ(host_.Text(PROPERTY(CERT_SUBJECT)), "CN=Leaf");

    // The subject contains a tab and a line break. Passed on as they are, they would forge a
    // column and a second line; 3 tabs and 1 newline show that they don't get through.
    Tool({"openssl", "req", "-x509", "-key", KeyFile("p256.pem"), "-subj", "/CN=a\tb\r\nCN=c",
          "-out", "forged"});
    host_.NameStore(folder_.At("forged"), 6);
    ASSERT_EQ(host_.Do(METHOD(LIST_STORE_CERTIFICATES)), 0);
    EXPECT_EQ(std::ranges::count(host_.result, '\t'), 3);
    EXPECT_EQ(std::ranges::count(host_.result, '\n'), 1);
}

TEST_F(StoresTest, AHandlerMayListAgainAndCancel) {
    for (const char* file : {"ca.crt", "leaf.crt"}) {
        ASSERT_EQ(host_.Do(METHOD(IMPORT_CERTIFICATE), {KeyFile(file), "", ""}), 0);
    }
    int inner = 0;
    host_.handler = [&](int, void**) {
        inner = host_.Call(METHOD(LIST_MACHINE_STORES));
        return 0;
    };
    EXPECT_EQ(host_.Do(METHOD(LIST_CERTIFICATE_STORES)), 0);
    EXPECT_EQ(host_.result, "MY\r\nROOT\r\nCA\r\n");
    // The inner call ends with a code of its own and leaves the result of the outer listing
    // complete.
    EXPECT_EQ(inner, 143);

    host_.handler = [&](int event, void**) {
        return event == QUORVELEDI_CERTMGR_ON_LOG ? 0 : host_.Call(METHOD(RESET));
    };
    EXPECT_EQ(host_.Do(METHOD(LIST_CERTIFICATE_STORES)), 279);
    EXPECT_EQ(host_.Do(METHOD(LIST_STORE_CERTIFICATES)), 301);
    // Two certificates are stored, but the handler ends the listing at the first one.
    EXPECT_EQ(std::ranges::count(host_.result, '\n'), 1);
    for (const int method : {METHOD(LIST_STORE_CERTIFICATES), METHOD(LIST_CERTIFICATE_CHAIN)}) {
        // The handler is still set and may have reset the host in the round before, so the file is
        // selected anew for each method.
        ASSERT_EQ(host_.Select(KeyFile("rsa-chain.pfx")), 0);
        EXPECT_EQ(host_.Do(method), 0);
        EXPECT_EQ(std::ranges::count(host_.result, '\n'), 2);
    }
}

TEST_F(StoresTest, AMissingChainIsExplainedBehindMain) {
    ASSERT_EQ(host_.Select(KeyFile("rsa-chain.pfx")), 0);
    const auto listAfterwards = [&] {
        // Shuts OpenSSL down early, as happens when a process ends after main. It can't be used
        // again in the same process, so all this runs in the child that EXPECT_EXIT starts.
        void* const end = dlsym(dlopen("libcrypto.so.3", RTLD_NOW), "OPENSSL_cleanup");
        reinterpret_cast<void (*)()>(end)();
        EXPECT_EQ(host_.Do(METHOD(LIST_CERTIFICATE_CHAIN)), 275);
        EXPECT_TRUE(host_.LastError().ends_with("since the process is ending."))
            << host_.LastError();
        // Failed expectations in the child don't reach the parent by themselves. The exit code
        // carries them over.
        _exit(HasFailure() ? 1 : 0);
    };
    EXPECT_EXIT(listAfterwards(), testing::ExitedWithCode(0), "");
}

TEST_F(StoresTest, ATokenListsTextsThatSelectItsKeys) {
    const peers::SoftToken token;
    token.AddKey(KeyFile("rsa.pem"), "01");
    token.AddCertificate(KeyFile("leaf.der"), "01");
    std::string text;
    host_.handler = [&](int event, void** parameters) {
        if (event == QUORVELEDI_CERTMGR_ON_CERT_LIST) {
            // The length comes from the host, as the text need not end with a zero. It is kept to
            // select the certificate from the token further down.
            text.assign(static_cast<const char*>(parameters[0]), host_.lengths[0]);
        }
        return 0;
    };
    host_.NameStore(token.ModulePath(), 20, "0000");
    EXPECT_EQ(host_.Do(METHOD(LIST_STORE_CERTIFICATES)), 900);
    host_.NameStore(token.ModulePath(), 20, token.kPin);
    ASSERT_EQ(host_.Do(METHOD(LIST_STORE_CERTIFICATES)), 0);
    EXPECT_TRUE(host_.result.starts_with("CN=Leaf\tCN=CA\t") && host_.result.ends_with("\t1\r\n"));

    ASSERT_EQ(host_.Select(text, 20), 0);
    EXPECT_EQ(host_.Number(PROPERTY(CERT_HAS_PRIVATE_KEY)), 1);
    // The key can be used on the token but doesn't leave it, so an export with the key fails while
    // saving the certificate alone works.
    EXPECT_EQ(host_.Do(METHOD(EXPORT_CERTIFICATE), {"", ""}), 288);
    // With an empty file name the certificate goes into the setting SavedCert.
    ASSERT_EQ(host_.Do(METHOD(SAVE_CERTIFICATE), {""}), 0);
    EXPECT_EQ(Tool({"openssl", "x509"}, host_.Config("SavedCert")), ReadFile(KeyFile("leaf.crt")));
}

}  // namespace
