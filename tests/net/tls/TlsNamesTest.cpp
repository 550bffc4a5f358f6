/*
 * Checks the names that the look-ups give for suites, alerts and versions, and the text made from
 * the bytes of a hello. The suite names are compared with the listing of the installed openssl
 * program, the other results with fixed strings. The hello test builds two records by hand and
 * also cuts them short, so that a missing end must lead to a refusal.
 */
#include "net/tls/TlsNames.h"

#include <sstream>

#include <gtest/gtest.h>

#include "net/tls/TlsCipherSuite.h"
#include "peers/Process.h"
#include "runtime/text/TextHelpers.h"

using namespace std::string_literals;

TEST(TlsNamesTest, SuitesHaveTheNamesThatOpenSslKnows) {
    const peers::Result listing =
        peers::Run({{"openssl", "ciphers", "-V", "-stdname", "ALL:COMPLEMENTOFALL:@SECLEVEL=0"}});
    std::istringstream lines(listing.output);
    int compared = 0;
    for (std::string line; std::getline(lines, line);) {
        unsigned high = 0, low = 0;
        char name[80];
        // A line starts with two bytes such as 0xC0,0x2F, which make the id 0xC02F below. The
        // width 79 leaves room for the closing null in name.
        ASSERT_EQ(std::sscanf(line.c_str(), " 0x%x,0x%x - %79s", &high, &low, name), 3) << line;
        // ChaCha20 in TLS 1.2 has no names here, and the registry swaps two words in two names.
        if (const unsigned id = high << 8 | low; high != 0xCC && id != 0xC0AA && id != 0xC0AB) {
            EXPECT_STREQ(RegisteredSuiteName(id), name);
            compared++;
        }
    }
    // An empty listing would skip the loop and pass without this count.
    EXPECT_GT(compared, 50);
    for (const TlsCipherSuite& suite : KnownCipherSuites()) {
        EXPECT_TRUE(EqualsNoCase(suite.name, ViewOf(RegisteredSuiteName(suite.id)))) << suite.name;
    }
}

TEST(TlsNamesTest, TheTwoLookUpsDifferWhereHostsSeeIt) {
    static constexpr struct {
        std::uint32_t id;
        const char *own, *platform;
    } kCases[] = {
        {0x00FF, "Unknown (0x00ff)", "Unknown (255)"},
        {0x10001, "Unknown (0x010001)", "Unknown (65537)"},
        {0x1302, "TLS_AES_256_GCM_SHA384 (0x1302)", "Unknown (4866)"},
        {0xC015, "TLS_ECDH_ANON_WITH_NULL_SHA (0xc015)", "TLS_ECDH_anon_WITH_NULL_SHA (0xc015)"},
        {0x700C0, "SSL2_DES_192_EDE3_CBC_WITH_MD5 (0x0700c0)",
         "SSL2_DES_192_EDE3_CBC_WITH_MD5 (0x0700c0)"},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(CipherSuiteName(c.id), c.own);
        EXPECT_EQ(CipherSuiteTableName(c.id), c.platform);
    }
    EXPECT_EQ(AlertName(Alert::EndOfEarlyData, false), "UNKOWN_ALERT");
    EXPECT_EQ(AlertName(Alert::EndOfEarlyData, true), "ENDOFEARLYDATA");
    EXPECT_EQ(VersionName(kTls13), "Unknown (772)");
    // 0x3000 and 0x30 are whole pairs of bits, but of 0xC00 only 0x400 is set, and that half names
    // no version.
    EXPECT_EQ(DescribeEnabledVersions(0x3430), "Enabling TLS versions: TLS1.3 SSL3.0");
}

TEST(TlsNamesTest, HellosAreDescribedOnlyWhenTheirBytesAreThere) {
    const std::string start = "\x02\0\0\0\x03\x03"s + std::string(32, 'r') + "\x02id";
    // The start has 6 + 32 + 3 = 41 bytes, so two bytes of suite give the length 0x2B, and six
    // bytes of suite list give 0x2F. The version 3.1 in this header, not the 3.3 in the hello, is
    // what the text below reports.
    const std::string serverHello = "\x16\x03\x01\0\x2B"s + start + "\0\x2F"s;
    const std::string clientHello = "\x16\x03\x01\0\x2F"s + start + "\0\x04\0\x2F\x13\x01"s;
    std::string version, suite, offer;
    int length = 0;
    // The client's record is four bytes longer, so cut + 4 also stops one byte before its end.
    for (std::size_t cut = 0; cut < serverHello.size(); cut++) {
        EXPECT_EQ(DescribeNegotiatedHello(serverHello.substr(0, cut), version, suite, length), -1);
        EXPECT_EQ(DescribeOfferedSuites(clientHello.substr(0, cut + 4), offer), -1);
    }
    ASSERT_EQ(DescribeNegotiatedHello(serverHello + "next", version, suite, length), 0);
    EXPECT_EQ(version, "Selected TLS Version: TLS1.0");
    EXPECT_EQ(suite, "Selected Cipher Suite: TLS_RSA_WITH_AES_128_CBC_SHA (0x002f)");
    EXPECT_EQ(length, 0x2B);
    ASSERT_EQ(DescribeOfferedSuites(clientHello, offer), 0);
    EXPECT_EQ(offer,
              "Cipher Suites:\r\n    TLS_RSA_WITH_AES_128_CBC_SHA (0x002f);\r\n    Unknown (4865)");
}
