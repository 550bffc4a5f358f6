// Our client against our server.
#include <algorithm>
#include <set>

#include <gtest/gtest.h>

#include "net/tls/EngineEnd.h"
#include "net/tls/TlsNames.h"
#include "net/tls/engine/handshake/TlsHellos.h"
#include "pki/x509/PeerCertificate.h"

using namespace std::string_literals;

namespace {

// Runs the client engine against the server engine in memory and checks what both sides agree on,
// report and log. A test builds an EnginePair from a version mask and identities, changes settings
// or setup on either end, and only then calls Connect, which carries the handshake through. Talk
// and Run afterwards move application data, while tamper hooks see the flights on their way.
// Results are read from the session, the collected data, the errors and the log of each end. Some
// tests skip the exchange and feed one end records built by hand.
constexpr std::uint32_t kMask12 = MaskOfVersion(kTls12), kMask13 = MaskOfVersion(kTls13);
// A whole handshake message with an empty body: one byte of type and three of length, all zero.
// The s suffix is needed, since a plain literal would end at its first NUL and leave the record
// empty.
const std::string kHelloRequest = MakeRecord(ContentType::Handshake, "\0\0\0\0"s);

// The key must suit the way the suite authenticates, or the server could not run it. A suite that
// is neither DSS nor RSA gets the P-256 key.
std::string_view IdentityFor(const TlsCipherSuite& suite) {
    if (suite.IsDss()) {
        return "dsa";
    }
    return suite.IsRsaAuthenticated() ? "rsa" : "p256";
}

// The period of 251 does not divide the record size of 16384, so records that are lost, doubled or
// swapped change the content. The second full record, for example, would start with 16384 % 251 =
// 69 and not with 0.
std::string Pattern(std::size_t length) {
    std::string bytes(length, '\0');
    for (std::size_t i = 0; i < length; i++) {
        bytes[i] = static_cast<char>(i % 251);
    }
    return bytes;
}

}  // namespace

TEST(TlsEngineTest, EverySuiteRunsInEveryVersionThatItFits) {
    // 40000 bytes fill two records of 16384 and leave 7232 for a third.
    const std::string payload = Pattern(40000);
    // Collects ids over all versions, so a suite that runs in several of them counts once in the
    // final comparison.
    std::set<std::uint16_t> ran;
    for (TlsVersion version = kSsl30; version <= kTls13; version++) {
        for (const TlsCipherSuite& suite : DefaultCipherSuites()) {
            if (!suite.FitsVersion(version) || suite.IsFixedDh()) {
                continue;
            }
            SCOPED_TRACE(suite.Label() + " " + DescribeSelectedVersion(version));
            // A hello of SSL 2.0 names no curves; one that also offers TLS 1.3 is never of that
            // form.
            EnginePair pair(MaskOfVersion(version), IdentityFor(suite));
            // Only the client's mask grows. The server still has nothing but SSL 3.0, so the
            // version checked below remains the one under test.
            pair.client.settings.enabledProtocols |=
                version == kSsl30 && suite.IsEcdh() ? kMask13 : 0;
            // With a single suite on offer, the handshake can end only with this suite or fail.
            pair.client.settings.enabledCipherSuites = suite.name;
            pair.client.setup.options.allowsWeakParameters = suite.IsExport();
            pair.server.setup.options.allowsWeakParameters = suite.IsExport();
            ASSERT_TRUE(pair.Connect()) << pair.client.errors << pair.server.errors;
            EXPECT_EQ(pair.client.engine->Session()->version, version);
            EXPECT_EQ(pair.client.engine->Session()->suite, suite.id);
            // The records are counted before Run delivers them, while they still wait in the
            // client's output.
            ASSERT_EQ(pair.client.engine->Send(payload), 0);
            // Up to TLS 1.0 a CBC record takes its IV from the last block of the record before it,
            // which the other side of the wire has already seen. The engine therefore splits the
            // data once more, and the three records become four.
            const bool isSplit =
                version <= kTls10 && suite.Label().find("CBC") != std::string::npos;
            EXPECT_EQ(SplitRecords(pair.client.Output().View()).size(), isSplit ? 4u : 3u);
            pair.Run();
            // Compared as a bool, so that a failure does not print 40000 bytes twice.
            EXPECT_TRUE(pair.server.data == payload);
            EXPECT_TRUE(pair.Talk());
            ran.insert(suite.id);
        }
    }
    // Proves that no suite was silently skipped: each one without fixed DH must have run in at
    // least one version. The filter has to match the skip in the loop above, or the two counts
    // drift apart.
    EXPECT_EQ(std::ssize(ran), std::ranges::count_if(DefaultCipherSuites(), [](const auto& suite) {
                  return !suite.IsFixedDh();
              }));
}

TEST(TlsEngineTest, EveryKindOfKeyProvesClientAndServer) {
    for (TlsVersion version = kSsl30; version <= kTls13; version++) {
        for (const std::string name : {"rsa", "dsa", "p256", "p384", "p521", "ed25519", "ed448"}) {
            SCOPED_TRACE(name + " " + DescribeSelectedVersion(version));
            // Ed25519 and Ed448 work from TLS 1.2 on, DSA works up to TLS 1.2, and the RSA and P
            // curves work everywhere. So "dsa" gives true for TLS 1.2 and false for TLS 1.3, and
            // "ed448" gives false for TLS 1.1.
            const bool fits =
                name.starts_with("ed") ? version >= kTls12 : name != "dsa" || version < kTls13;
            // The second argument is the server's identity and the third the client's. In SSL 3.0
            // the server keeps to RSA, so there the named key is tried on the client alone.
            EnginePair pair(MaskOfVersion(version), version == kSsl30 ? "rsa" : name, name);
            if (name.starts_with("ed")) {  // only the list of TLS 1.3 can offer them
                pair.client.settings.enabledProtocols |= kMask13;
            }
            // Compared with fits and not just asserted, so a combination that connects although it
            // should not is a failure too.
            ASSERT_EQ(pair.Connect(), fits) << pair.client.errors << pair.server.errors;
            if (fits) {
                // The server's view of the peer shows that the client really sent its certificate,
                // and not only that the handshake went through.
                EXPECT_EQ(pair.server.engine->Session()->peerChain, LoadIdentity(name)->chain);
            }
        }
    }
}

// The server accepts one group only, and the client's first hello brings no key share for any
// group listed here. The server must therefore ask for a second hello, which the log confirms.
// Talk then proves that both sides derived the same keys. A group whose share is already in the
// first hello would fail the check for the retry.
TEST(TlsEngineTest, EveryGroupAgreesAfterAHelloRetryRequest) {
    for (const std::string group :
         {"ecdhe_x448", "ecdhe_secp256r1", "ecdhe_secp384r1", "ecdhe_secp521r1", "ffdhe_2048",
          "ffdhe_3072", "ffdhe_4096", "ffdhe_6144", "ffdhe_8192"}) {
        EnginePair pair(kMask13, "ed25519");
        pair.server.settings.tls13Groups = group;
        ASSERT_TRUE(pair.Connect() && pair.Talk()) << group << pair.client.errors;
        EXPECT_TRUE(pair.server.HasLogged("HelloRetryRequest message sent"));
        EXPECT_TRUE(pair.client.HasLogged("Key exchange: " + group));
    }
}

TEST(TlsEngineTest, TheHighestVersionThatBothEnableIsTaken) {
    // Each version has a pair of bits: 0xC0 is TLS 1.0, 0xC00 is TLS 1.2 and 0x3000 is TLS 1.3. In
    // the fourth row the client has TLS 1.0 and 1.1 and the server TLS 1.0 and 1.2, so only TLS
    // 1.0 is common. The mask 0x800 is half a pair and enables no version.
    static constexpr struct {
        std::uint32_t client, server;
        TlsVersion version;  // or 0, and the failure of the server
        int code = 0;
        const char* text = "";
    } kCases[] = {
        {kAllVersions, kAllVersions, kTls13},
        {kAllVersions, 0xFC0, kTls12},
        {0xC00, 0x30C0, kTls12},  // the bits of TLS 1.3 admit it
        {0x3C0, 0xCC0, kTls10},   // not the TLS 1.1 that lies between
        {0xFF0, 0xF0, kTls10},    // from a hello of SSL 2.0
        {0xC0, 0xC00, 0, 276, "Error during handshake: The client and server cannot"},
        {0x30, 0xFC0, 0, 276, "Client wants SSL3 protocol"},
        {0xFC0, 0x3000, 0, 278, "Could not agree on tls version. Only tls 1.3 is accepted."},
        {0xFF0, 0x3000, 0, 278, "Could not agree on tls version."},
        {0xFC0, 0x800, 0, 278, "No supported protocol versions enabled"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.client << " against " << c.server);
        EnginePair pair(c.client);
        // The constructor gives both ends the client's mask, so the server's own has to be set
        // before Connect.
        pair.server.settings.enabledProtocols = c.server;
        ASSERT_EQ(pair.Connect(), c.version != 0) << pair.client.errors << pair.server.errors;
        EXPECT_EQ(pair.server.failureCode, c.code);
        // Rows that succeed have an empty text, which every string starts with. For them the check
        // of the code against 0 is the one that counts.
        EXPECT_TRUE(pair.server.failureText.starts_with(c.text)) << pair.server.failureText;
        EXPECT_TRUE(c.version == 0 || pair.client.engine->Session()->version == c.version);
    }
    // The client finds out by itself, before it has sent anything or met a server.
    EXPECT_EQ(EngineEnd(TlsRole::Client, 0x800).Start(), 278);
}

TEST(TlsEngineTest, TheServerPassesOverSuitesThatItCannotRun) {
    // Each offer but the last starts with a suite that the server must pass over for the second
    // one. In the first row the P-256 key cannot sign for an ECDHE_RSA suite, so 0xC00A is taken.
    // In the fifth the server's own list names only the second suite. The last row has a DSA key
    // and an RSA suite, which leaves nothing, and its 0 stands for a failed handshake.
    static constexpr struct {
        const char *identity, *offer, *allowed, *groups;
        std::uint16_t suite;
    } kCases[] = {
        {"p256", "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA;TLS_ECDHE_ECDSA_WITH_AES_256_CBC_SHA", "",
         kDefaultTls12Groups, 0xC00A},
        {"rsa", "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA;TLS_RSA_WITH_AES_256_CBC_SHA", "", "", 0x0035},
        {"rsa", "TLS_DH_RSA_WITH_AES_128_GCM_SHA256;TLS_RSA_WITH_RC4_128_SHA", "", "", 0x0005},
        {"p256", "TLS_ECDH_RSA_WITH_AES_128_CBC_SHA;TLS_ECDHE_ECDSA_WITH_AES_256_CBC_SHA", "",
         "ecdhe_secp384r1", 0xC00A},
        {"rsa", "TLS_RSA_WITH_AES_128_CBC_SHA;TLS_RSA_WITH_AES_128_CBC_SHA256",
         "TLS_RSA_WITH_AES_128_CBC_SHA256", "", 0x003C},
        {"dsa", "TLS_RSA_WITH_AES_128_CBC_SHA", "", "", 0},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.offer);
        EnginePair pair(kMask12, c.identity);
        pair.client.settings.enabledCipherSuites = c.offer;
        pair.client.settings.tls12Groups = c.groups;
        pair.server.settings.enabledCipherSuites = c.allowed;
        ASSERT_EQ(pair.Connect(), c.suite != 0);
        if (c.suite != 0) {
            EXPECT_EQ(pair.client.engine->Session()->suite, c.suite);
        } else {
            // The server keeps the exact reason for itself. The client learns only what the alert
            // says, under a code of its own.
            EXPECT_EQ(pair.server.errors, "278 Could not agree on a cipher suite\n");
            EXPECT_EQ(pair.client.errors, "286 Received fatal alert: HANDSHAKE_FAILURE\n");
        }
    }
}

TEST(TlsEngineTest, TheHelloHasTheExtensionsThatItsSettingsCallFor) {
    // The types are compared in order, so moving an extension breaks this test as well. The last
    // row is the smallest hello: an address is not sent as a server name, an RSA suite needs no
    // groups, and versions below TLS 1.2 have no signature list.
    const struct {
        std::uint32_t mask;
        const char *host, *suites, *protocols;
        std::vector<int> types;
    } cases[] = {
        {0x3C00, "cafe", "", "h2", {43, 10, 51, 45, 0, 13, 16, 0xFF01}},
        {0xFC0, "localhost", "", "", {0, 10, 11, 13, 0xFF01}},
        {0x3C0, "10.0.0.1", "TLS_RSA_WITH_AES_128_CBC_SHA", "", {0xFF01}},
    };
    for (const auto& c : cases) {
        EngineEnd client(TlsRole::Client, c.mask);
        client.setup.serverName = c.host;
        client.settings.enabledCipherSuites = c.suites;
        client.settings.alpnProtocols = c.protocols;
        // No server is needed, since Start alone leaves the hello in the output.
        ASSERT_EQ(client.Start(), 0);
        ByteReader hello(client.Output().View());
        // Steps over the record header, the message header, two bytes of version and the random,
        // which all have a fixed size.
        hello.Bytes(kRecordHeaderLength + kMessageHeaderLength + 2 + kHelloRandomLength);
        // The numbers are the widths of the length prefixes. The fields have to be read in this
        // order to reach the extensions.
        for (const std::size_t lengthWidth : {1, 2, 1}) {  // session, suites, compression
            hello.Field(lengthWidth);
        }
        std::vector<int> types;
        for (const TlsExtension& extension : ReadExtensions(hello)) {
            types.push_back(static_cast<int>(extension.type));
        }
        // The extensions are the last field of a hello, so no bytes may be left over.
        EXPECT_TRUE(hello.Finish());
        EXPECT_EQ(types, c.types);
    }
}

TEST(TlsEngineTest, TheLogTellsTheHandshake) {
    EnginePair pair(kMask12);
    // A single suite keeps the list of suites in the log, and all lines that depend on the choice,
    // predictable.
    pair.client.settings.enabledCipherSuites = "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA";
    ASSERT_TRUE(pair.Connect());
    // The whole log is compared, so a line added, dropped or moved anywhere in the client's
    // handshake shows up here. The same suite is written once as 0xc013 and once as 0xC013, and
    // both spellings are part of the expected text. The hash strength of 0x14 is 20, the length of
    // a SHA-1 digest in bytes.
    EXPECT_EQ(pair.client.log,
              "Socket connection established.\n"
              "Enabling TLS versions: TLS1.2 \n"
              "Cipher Suites:\r\n    TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA (0xc013)\n"
              "ClientHello message sent\n"
              "ServerHello message received\n"
              "Selected TLS Version: TLS1.2\n"
              "Selected TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA (0xC013) cipher suite\n"
              "Certificate message received\n"
              "ServerKeyExchange message received\n"
              "Selected Group: ecdhe_secp256r1\n"
              "ServerHelloDone message received\n"
              "ClientKeyExchange message with Elliptic Curve Diffie-Hellman public key sent\n"
              "Master Secret Key generated\n"
              "ChangeCipherSpec message sent. Switching write context\n"
              "Finished message sent\n"
              "ChangeCipherSpec message received. Switching read context\n"
              "Finished message received and verified successfully\n"
              "Negotiated SSL parameters: Protocol: TLS1.2 Cipher: AES Cipher strength: 128 Hash: "
              "SHA1 Hash Strength: 0x14 Key exchange: DH Ephemeral Key exchange strength: 256\n");
    // SHA-1 is first in the client's list, and last in the server's choice.
    EXPECT_FALSE(pair.server.HasLogged("Scheme:"));
}

TEST(TlsEngineTest, ThePacketLogShowsBothFormsOfARecord) {
    EnginePair pair(kMask12);
    pair.client.settings.logPackets = pair.server.settings.logPackets = 1;
    ASSERT_TRUE(pair.Connect() && pair.Talk());
    EXPECT_TRUE(pair.client.HasLogged("[TLS] Outgoing Handshake Protocol: Client Hello ("));
    for (const EngineEnd* end : {&pair.client, &pair.server}) {
        // The search text begins at "ing" and so fits outgoing and incoming records alike. The 37
        // bytes are 5 of header and 0x20 = 32 of content: 8 of explicit nonce, 8 of data and 16 of
        // tag. Another default suite could change these sizes.
        EXPECT_TRUE(
            end->HasLogged("ing Application Data Protocol: Application Data (37 bytes)\r\n00000000 "
                           " 17 03 03 00 20"));
        // The decrypted form keeps a header with the length corrected: 5 bytes and 8 of data make
        // 13.
        EXPECT_TRUE(end->HasLogged(
            "\r\n-----Decrypted (13 bytes)-----\r\n00000000  17 03 03 00 08 71 75 65 73 74"));
    }
}

TEST(TlsEngineTest, AnyCuttingOfBytesAndMessagesGivesTheSame) {
    for (const std::uint32_t mask : {0xF0u, kMask12, kMask13}) {
        for (const std::size_t step : {1, 3, 700}) {
            EnginePair pair(mask, "chained", "p256");
            // Runs on each flight before it is delivered. The records are joined into one string
            // and cut again every step bytes, so with a step of 1 even a record header arrives in
            // five parts.
            pair.tamper = [&](TlsRole, Records& flight) {
                std::string bytes;
                for (const std::string& record : flight) {
                    bytes += record;
                }
                // The server's hello also comes in records of that size.
                if (bytes[0] == '\x16' && bytes[5] == '\2') {
                    // Only the hello can be wrapped anew, as it is still unencrypted. Its old
                    // record is removed, and the message behind the 5 header bytes is spread over
                    // new records. With a step of 3, a message of 90 bytes becomes 30 records of 8
                    // bytes each. They go back to the front, so the rest of the flight still
                    // follows them.
                    bytes.erase(0, flight[0].size());
                    std::string pieces;
                    for (std::size_t i = 5; i < flight[0].size(); i += step) {
                        pieces += MakeRecord(ContentType::Handshake, flight[0].substr(i, step));
                    }
                    bytes.insert(0, pieces);
                }
                // From here on the entries are arbitrary pieces and no longer whole records.
                flight.clear();
                for (std::size_t i = 0; i < bytes.size(); i += step) {
                    flight.push_back(bytes.substr(i, step));
                }
            };
            EXPECT_TRUE(pair.Connect() && pair.Talk()) << mask << " " << step << pair.client.errors;
        }
    }
}

TEST(TlsEngineTest, ALongChainLeavesInSeveralRecordsAndWithoutItsRoot) {
    const TlsIdentityPtr chained = LoadIdentity("chained");
    // Builds 31 certificates: the leaf that belongs to the key, 29 copies of the intermediate, and
    // a root at the end. The client must receive 30, because the root is left out.
    std::vector<std::string> chain(30, chained->chain[1]);
    chain[0] = chained->chain[0];
    chain.push_back(LoadIdentity("untrusted")->chain[0]);
    EnginePair pair(kMask13);
    ASSERT_EQ(TlsIdentity::Make(chain, false, chained->key, pair.server.setup.identity), 0);
    // This hook changes nothing and only measures. The 17 bytes beyond the content are the inner
    // content type and the 16 bytes of tag that TLS 1.3 adds.
    pair.tamper = [](TlsRole, Records& flight) {
        for (const std::string& record : flight) {
            EXPECT_LE(record.size(), kRecordHeaderLength + kMaxRecordContent + 17);
        }
    };
    ASSERT_TRUE(pair.Connect()) << pair.client.errors;
    EXPECT_EQ(pair.client.engine->Session()->peerChain.size(), 30u);
}

TEST(TlsEngineTest, BadCertificatesPassOnlyByFlagPinOrEvent) {
    // The error is matched behind a fixed prefix, so the blank at the start of the first one
    // counts. The status is the start of what the certificate event reports.
    static constexpr struct {
        const char *identity, *host, *error, *status;
        std::uint32_t flag;
    } kCases[] = {
        {"rsa", "elsewhere", " 113 Server name does not", "[0x113] Server name",
         SecurityFlag::kIgnoreName},
        {"expired", "localhost", "800b0101 A required", "[0x800b0101] A required",
         SecurityFlag::kIgnoreTime},
        {"untrusted", "localhost", "800b0109 A certification", "[0x800b0109] A certification",
         SecurityFlag::kIgnoreUntrustedRoot},
    };
    enum class Way { None, Flag, Pin, Event };
    for (const auto& c : kCases) {
        for (const Way way : {Way::None, Way::Flag, Way::Pin, Way::Event}) {
            SCOPED_TRACE(c.identity + " "s + std::to_string(static_cast<int>(way)));
            // The flags are tried in TLS 1.2 and the other ways in TLS 1.3, so that both versions
            // pass through the validation.
            EnginePair pair(way == Way::Flag ? kMask12 : kMask13, c.identity);
            pair.client.setup.serverName = c.host;
            pair.client.settings.securityFlags = way == Way::Flag ? c.flag : 0;
            // Without the Pin way the accepted certificate is that of "p256", which matches no
            // row. This also shows that a pin for another certificate does not help.
            pair.client.settings.acceptedCertificate =
                LoadIdentity(way == Way::Pin ? c.identity : "p256")->chain[0];
            std::string status = "no event";
            pair.client.onCertificate = [&](const PeerCertificate& certificate, bool& accept) {
                status = certificate.status;
                // The |= leaves an accept that came in as true alone, which the Flag way depends
                // on.
                accept |= way == Way::Event;
            };
            ASSERT_EQ(pair.Connect(), way != Way::None) << pair.client.errors;
            // A flag removes the error before the event, which then reports "OK". A matching pin
            // skips the event altogether, so the initial text stays. In the two other ways the
            // event sees the error itself.
            const char* expected = way == Way::Flag  ? "OK"
                                   : way == Way::Pin ? "no event"
                                                     : c.status;
            EXPECT_TRUE(status.starts_with(expected)) << status;
            if (way == Way::None) {
                EXPECT_TRUE(pair.client.errors.starts_with(
                    "280 Error verifying Server certificate: "s + c.error));
                EXPECT_TRUE(pair.client.errors.ends_with(
                    "280 Server certificate validation failed. Connection aborted.\n"));
                EXPECT_EQ(pair.server.errors, "286 Received fatal alert: CERTIFICATE_UNKNOWN\n");
            }
        }
    }
}

TEST(TlsEngineTest, TheSignatureListRefusesACertificateInTls12) {
    EnginePair pair(kMask12);
    // The list also applies to the signatures within the server's certificates. None of the
    // allowed kind is found there, and the client itself ends the handshake with 275.
    pair.client.settings.tls12Signatures = "sha384-rsa";
    ASSERT_FALSE(pair.Connect());
    EXPECT_EQ(pair.client.failureCode, 275);
    EXPECT_TRUE(pair.client.failureText.ends_with("). Supported signature algorithms: sha384-rsa"));
}

TEST(TlsEngineTest, AServerThatAuthenticatesLetsNoStrangerIn) {
    for (const std::uint32_t mask : {kMask12, kMask13}) {
        EnginePair without(mask);
        without.server.settings.authenticateClients = true;
        EXPECT_FALSE(without.Connect());
        EXPECT_EQ(without.server.errors,
                  "276 Client did not send any certificates and SSLAuthenticateClients is true\n");
        EnginePair stranger(mask, "rsa", "untrusted");
        // Even naming the stranger's certificate as accepted does not let it in here, although the
        // same setting works as a pin on the client.
        stranger.server.settings.acceptedCertificate = LoadIdentity("untrusted")->chain[0];
        EXPECT_FALSE(stranger.Connect());
        EXPECT_EQ(stranger.server.failureText,
                  "Client certificate validation failed. Connection aborted.");
        EXPECT_EQ(stranger.client.errors, "286 Received fatal alert: CERTIFICATE_UNKNOWN\n");
        // Only the server is counted, because in TLS 1.3 a client may finish before the server has
        // judged its certificate.
        EXPECT_EQ(without.server.handshakes + stranger.server.handshakes, 0);
    }
}

TEST(TlsEngineTest, TheHostChoosesACertificateOnlyWithAPassword) {
    for (const std::string password : {"", "secret"}) {
        EnginePair pair(kMask13);
        // Loads whatever identity the store names, so the choice could succeed in both rounds.
        // That the round without a password still ends with "rsa" shows that the choice was
        // ignored.
        pair.server.setup.selector.load = [](const CertificateChoice& choice, TlsIdentityPtr& out) {
            out = LoadIdentity(choice.store.View());
            return 0;
        };
        // Both kinds of key must be on offer, since the server proves itself with Ed25519 in one
        // round and with RSA in the other.
        pair.client.settings.tls13Signatures = "ed25519,rsa_pss_sha256";
        pair.server.onChoice = [&](CertificateChoice& choice) {
            EXPECT_STREQ(choice.supportedCipherSuites,
                         "TLS_AES_256_GCM_SHA384 (0x1302),TLS_CHACHA20_POLY1305_SHA256 (0x1303),"
                         "TLS_AES_128_GCM_SHA256 (0x1301)");
            EXPECT_STREQ(choice.supportedSignatureAlgorithms, "ed25519,rsa_pss_sha256");
            choice.store = ByteString("ed25519");
            choice.subject = ByteString("*");
            choice.password = ByteString(password);
        };
        ASSERT_TRUE(pair.Connect());
        EXPECT_EQ(pair.client.engine->Session()->peerChain,
                  LoadIdentity(password.empty() ? "rsa" : "ed25519")->chain);
    }
}

TEST(TlsEngineTest, ARenegotiationResumesAndHoldsSendingBack) {
    EnginePair pair(kMask12 | kMask13, "rsa", "p256");
    pair.server.settings.enabledProtocols = kMask12;
    // Lets the test write records in the server's name by hand once the connection is up.
    pair.UseNullCipher();
    ASSERT_TRUE(pair.Connect());
    ASSERT_EQ(pair.client.Receive(kHelloRequest), 0);
    // The client's new hello is already out, and until that handshake ends Send refuses with the
    // code of Winsock for "would block".
    EXPECT_EQ(pair.client.engine->Send("early"), 10035);
    // The server has not seen the hello yet, so its data crosses it on the way. The client has to
    // accept data in the middle of its handshake.
    ASSERT_EQ(pair.server.engine->Send("crossing"), 0);
    pair.Run();
    EXPECT_EQ(pair.client.data, "crossing");
    // Two handshakes on each of the two ends.
    EXPECT_EQ(pair.client.handshakes + pair.server.handshakes, 4);
    EXPECT_TRUE(pair.client.HasLogged("Resuming previous SSL session."));
    // A resumed handshake carries no certificates, so the client's chain must have come from the
    // stored session.
    EXPECT_EQ(pair.server.engine->Session()->peerChain, LoadIdentity("p256")->chain);
    EXPECT_TRUE(pair.Talk());

    // A server may think better of it.
    ASSERT_EQ(pair.client.Receive(kHelloRequest + MakeRecord(ContentType::Alert, "\1\x64")), 0);
    // Drops that hello, so the server never hears of the attempt. Talk then works only if the
    // alert has ended the wait for an answer.
    pair.client.TakeOutput();
    EXPECT_TRUE(pair.Talk());
}

TEST(TlsEngineTest, CloseNotifyIsAnsweredAndEndsBothDirections) {
    for (const std::uint32_t mask : {kMask12, kMask13}) {
        EnginePair pair(mask);
        ASSERT_TRUE(pair.Connect());
        ASSERT_EQ(pair.server.engine->Send("last"), 0);
        pair.server.engine->Close();
        // A record and plain text that follow the close_notify in the same Receive. They must not
        // turn up as data, but come back unchanged from TakeBytesAfterCloseNotify.
        const std::string forged = MakeRecord(ContentType::ApplicationData, "forged") + "220 plain";
        ASSERT_EQ(pair.client.Receive(pair.server.TakeOutput() + forged), 0);
        EXPECT_EQ(pair.client.data, "last");
        // The peer's close_notify alone stops sending, before the client has called Close itself.
        EXPECT_EQ(pair.client.engine->Send("password"), 10057);
        pair.client.engine->Close();
        // The one record is the answer to the close_notify. The Close just before must not add a
        // second.
        EXPECT_EQ(SplitRecords(pair.client.Output().View()).size(), 1u);
        pair.Run();
        EXPECT_TRUE(pair.server.engine->HasPeerSentCloseNotify());
        EXPECT_EQ(pair.client.engine->OnRemoteClose(0), 0);
        EXPECT_EQ(pair.client.engine->TakeBytesAfterCloseNotify(), forged);
    }
}

TEST(TlsEngineTest, ACloseInsideARecordIsNoNormalEnd) {
    EnginePair pair(kMask12);
    ASSERT_TRUE(pair.Connect() && pair.Talk());
    // Without a close_notify, but between two records, the end still counts as normal.
    EXPECT_EQ(pair.server.engine->OnRemoteClose(0), 0);
    // Two of the five bytes of a record header, so the record stays unfinished and the close is
    // reported as a reset.
    ASSERT_EQ(pair.client.Receive("\x17\x03"), 0);
    EXPECT_EQ(pair.client.engine->OnRemoteClose(0), 10054);
}

TEST(TlsEngineTest, AHandlerMayCloseOrSendInsideAnyEvent) {
    for (const std::uint32_t mask : {kMask12, kMask13}) {
        for (const TlsRole role : {TlsRole::Client, TlsRole::Server}) {
            // Closes on the first log line, then on the second, and so on, with a new pair each
            // time. The loop ends after the first run that has fewer lines than closingLine. If a
            // handshake logs 3 lines, runs 1 to 3 close and run 4 gets through without closing.
            for (int closingLine = 1, lines = 1; lines >= closingLine - 1; closingLine++) {
                EnginePair pair(mask, "ed25519");
                EngineEnd& end = pair.End(role);
                lines = 0;
                end.onLog = [&](std::string_view) {
                    // Tried on each line, also on those that come after the Close, and Send must
                    // refuse every time.
                    EXPECT_NE(end.engine->Send("too early"), 0);
                    if (++lines == closingLine) {
                        end.engine->Close();
                        end.isClosed = true;
                    }
                };
                pair.Connect();
                // None of the refused text may have reached the other side, not even later.
                EXPECT_EQ(pair.End(OtherSide(role)).data, "");
            }
        }
    }
}
