/*
 * Pins how the lists in text settings are checked and turned into the numbers of an offer, and
 * which hosts count as server names. The checks and the encoders are separate functions that
 * differ in how they take case and unknown words, so similar lists are given to both.
 */
#include "net/tls/TlsSettingLists.h"

#include <algorithm>

#include <gtest/gtest.h>

#include "net/tls/TlsCipherSuite.h"
#include "net/tls/TlsGroups.h"

using Ids = std::vector<std::uint16_t>;

TEST(TlsSettingListsTest, TheOfferFollowsListVersionAndMask) {
    // 0xFC0 covers three versions below TLS 1.3, so suites without _WITH_ in the name stay out,
    // and so do the EXPORT ones.
    const Ids all = BuildCipherSuiteList("*", kTls12, false, 0xFC0);
    EXPECT_EQ(std::ssize(all), std::ranges::count_if(DefaultCipherSuites(), [](const auto& suite) {
                  return suite.name.find("_WITH_") != suite.name.npos &&
                         suite.name.find("EXPORT") == suite.name.npos;
              }));
    EXPECT_EQ(all.front(), 0xC02C);
    EXPECT_EQ(all.back(), 0x0005);
    EXPECT_EQ(BuildCipherSuiteList("*", kTls13, true, 0x3C00).size(), DefaultCipherSuites().size());
    EXPECT_EQ(BuildCipherSuiteList("*", kTls13, false, 0x3000), (Ids{0x1302, 0x1303, 0x1301}));
    constexpr char kList[] =
        "TLS_RSA_WITH_RC4_128_MD5;NONSENSE; TLS_RSA_WITH_AES_128_CBC_SHA256;"
        "TLS_DH_ANON_WITH_AES_128_CBC_SHA";
    // The unknown word and the blank before a name are skipped, and the anonymous suite is left
    // out. Under SSL 3.0 the SHA256 suite goes as well.
    EXPECT_EQ(BuildCipherSuiteList(kList, kTls12, false, 0xC00), (Ids{0x0004, 0x003C}));
    EXPECT_EQ(BuildCipherSuiteList(kList, kSsl30, false, 0x30), Ids{0x0004});
    EXPECT_TRUE(FindCipherSuiteById(0x003C)->IsNamedIn(kList));
    EXPECT_FALSE(FindCipherSuiteById(0x002F)->IsNamedIn(kList));  // only the start of a name
}

TEST(TlsSettingListsTest, ChecksAreLooseButRefuseNonsense) {
    EXPECT_EQ(ValidateGroupList("x25519, ffdhe_2048", kDefaultTls13Groups), 0);
    EXPECT_EQ(ValidateGroupList("ecdhe_x25519", kDefaultTls12Groups), -1);
    EXPECT_EQ(ValidateGroupList("25519", kDefaultTls13Groups), -1);
    EXPECT_NE(FindGroupByName("x25519"), nullptr);
    EXPECT_EQ(ValidateTls13SignatureList("rsa_pss"), -1);
    EXPECT_EQ(ValidateTls13SignatureList("  "), 0);
    EXPECT_EQ(ValidateTls13SignatureList("ed25519,dsa_sha1"), -1);
    ByteString text;
    EXPECT_EQ(ValidateTls12SignatureList("foo-rsa, sha1-bar,all-anonymous", text), 0);
    // The check wants small letters, though EncodeTls12SignatureAlgorithms below reads the same
    // pair.
    EXPECT_EQ(ValidateTls12SignatureList("SHA256-RSA", text), 202);
    EXPECT_EQ(ValidateTls12SignatureList("sha1-rsa,sha256", text), 202);
    EXPECT_STREQ(text.Data(), "Invalid TLS12SignatureAlgorithms value 'sha256'.");
    EXPECT_EQ(ValidateCipherSuiteList("tls_rsa_with_aes_128_cbc_sha;", IsOwnSuiteName, text), 0);
    EXPECT_EQ(ValidateCipherSuiteList("TLS_DH_anon_WITH_RC4_128_MD5", IsOwnSuiteName, text), 202);
    EXPECT_STREQ(text.Data(),
                 "Invalid SSLEnabledCipherSuites Value: TLS_DH_anon_WITH_RC4_128_MD5.");
}

TEST(TlsSettingListsTest, PairsAreReadInAnyCase) {
    // The hash is the high byte and the signature the low one: sha256 is 4 and rsa is 1, which
    // gives 0x0401. md4-rsa and a-b-c yield nothing.
    EXPECT_EQ(EncodeTls12SignatureAlgorithms("SHA256-RSA, sha1 - ecdsa, md4-rsa,a-b-c"),
              (Ids{0x0401, 0x0203}));
    // sha256 and rsa come from different pairs and still pass, so the two words need not stand
    // together. sha384 is in neither pair.
    EXPECT_TRUE(IsSignaturePairAllowed("sha1-rsa,sha256-ecdsa", "sha256", "rsa"));
    EXPECT_TRUE(IsSignaturePairAllowed("all-dsa", "md5", "dsa"));
    EXPECT_FALSE(IsSignaturePairAllowed("sha1-rsa,sha256-ecdsa", "sha384", "rsa"));
}

TEST(TlsSettingListsTest, AddressesAreNoServerNames) {
    for (const char* host : {"", "192.168.0.1", "fe80::1", "1234", "::1"}) {
        EXPECT_FALSE(IsServerNameHost(host)) << host;
    }
    // cafe consists of hex digits but has no colon. An address with both colons and dots is taken
    // for a name.
    for (const char* host : {"example-host", "cafe", "cafe.de", "::ffff:10.0.0.1", "1.2.3.4:5"}) {
        EXPECT_TRUE(IsServerNameHost(host)) << host;
    }
}
