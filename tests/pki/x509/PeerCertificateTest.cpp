/*
 * Checks the verdict on a certificate chain sent by a peer: the trust errors, the first failure as
 * status, the host name match and the chain that was built. Most tests name fixture certificates
 * and go through Check, which builds the sent list and the PEM list of anchors. Tables then vary
 * chains, flags and hosts one at a time. An empty anchor list means the system bundle, which a
 * process reads once, so the tests that use it set SSL_CERT_FILE first. The last ones cover state
 * shared within a process: libcrypto's error queue, loading without descriptors, and threads.
 */
#include <sstream>
#include <thread>

#include <gtest/gtest.h>
#include <sys/resource.h>

#include "TempFolder.h"
#include "pki/x509/Fixtures.h"
#include "pki/x509/HostName.h"
#include "pki/x509/PeerCertificate.h"
#include "platform/security/LibCrypto.h"

namespace {

constexpr const char* kHost = "www.bank.example";
// The literal does not fit a signed 32-bit int, so the cast gives the negative number with the
// same bits, as the status code holds it.
constexpr int kOutsideValidity = static_cast<int>(0x800B0101);
constexpr int kUntrusted = static_cast<int>(0x800B0109);

// Both lists are names between blanks; "?" stands for bytes that are no certificate.
PeerVerdict Check(const char* sent, const char* trusted, std::uint32_t flags = 0,
                  const char* host = kHost, bool isServer = true) {
    std::vector<std::string> certificates;
    std::string pem, name;
    for (std::istringstream names(sent); names >> name;) {
        // The question mark itself is sent as a one-byte certificate.
        certificates.push_back(name == "?" ? name : CertificateDer(name));
    }
    for (std::istringstream names(trusted); names >> name;) {
        // Here the question mark makes a list that is not empty yet holds no certificate. That
        // differs from an empty list, which would bring in the bundle.
        pem += name == "?" ? name : PemOf(CertificateDer(name));
    }
    // Made only after the vector is complete: growth moves the strings, and a view of a short one,
    // such as the question mark, would then point into freed memory.
    const std::vector<std::string_view> views(certificates.begin(), certificates.end());
    return CheckPeerCertificate({views, isServer, host, flags, pem});
}

// The first name sent is the peer's own certificate; the others may come in any order and may
// include strays. An error value is a sum of bits: 0x420 is 0x400 for an issuer that may not act
// as one plus 0x20 for a root that is not in the list. 0x10000 means that an issuer was not found
// at all.
constexpr struct {
    const char *sent, *trusted;
    std::uint32_t errors;
} kChains[] = {
    {"direct", "root", 0},
    {"leaf middle", "root", 0},
    {"leaf middle root", "ed-root root", 0},
    {"leaf root middle", "root", 0},
    {"leaf expired-middle ? middle", "root", 0},
    {"leaf", "middle", 0},  // an anchor of the list need not be a root
    {"leaf middle", "leaf", 0},
    {"self-signed", "self-signed", 0},
    {"under-bare-root", "bare-root", 0x400},  // it vouches for itself alone
    {"under-md5-root", "md5-root", 0},        // nothing rests on the anchor's own signature
    {"under-ed-root", "ed-root", 0},
    {"under-dsa-root", "dsa-root", 0},
    {"under-any-use", "any-use", 0},
    {"under-old-ca", "old-ca new-ca", 0},  // two of one name
    {"under-new-ca", "old-ca new-ca", 0},
    {"under-new-ca new-ca new-with-old", "old-ca", 0},
    {"under-new-ca new-ca", "old-ca", 0x8},
    {"under-fit-ca", "unfit-ca", 0x400},
    {"under-fit-ca", "narrow-ca", 0x500},
    {"under-fit-ca", "unfit-ca narrow-ca fit-ca", 0},
    {"under-fit-ca", "fit-ca narrow-ca unfit-ca", 0},
    {"leaf", "root", 0x10000},
    {"leaf middle root", "ed-root", 0x20},
    {"leaf middle root", "?", 0x20},
    {"self-signed", "root", 0x20},
    {"under-bare-root bare-root", "root", 0x420},
    {"under-direct direct", "root", 0x400},  // signed by an end entity
    {"under-direct", "direct", 0x400},
    {"under-client client", "root", 0x410},
    {"under-no-ca-root", "no-ca-root", 0x400},
    {"under-too-deep too-deep middle", "root", 0x400},
    {"beyond-limit limited", "root", 0x100},
    {"beyond-limit-cn limited", "root", 0x100},
    {"md5", "root", 0x8},
    {"md5 root", "ed-root", 0x28},
    {"under-expired-middle expired-middle", "root", 0x1},
    {"client", "root", 0x10},
    {"self-signed-client", "self-signed-client", 0x10},
};

}  // namespace

// A flag's number is not the number of the error it lifts: 0x8 lifts 0x400, while 0x10 and 0x20
// are crossed. For the 0x410 chain, flag 0x8 leaves 0x410 & ~0x400 = 0x10, which is still
// untrusted. All flags together lift 0x431, so a bad signature (0x8), a broken name constraint
// (0x100) and a missing issuer (0x10000) always remain.
TEST(PeerCertificateTest, EachFlagLiftsItsOwnErrorAndNoOther) {
    const std::pair<std::uint32_t, std::uint32_t> kFlags[] = {
        {0, 0},       {0x1, 0x1},      {0x8, 0x400}, {0x10, 0x20},
        {0x20, 0x10}, {0x80000000, 0}, {~0u, 0x431}};
    for (const auto& c : kChains) {
        for (const auto& [flag, lifted] : kFlags) {
            SCOPED_TRACE(testing::Message() << c.sent << " / " << c.trusted << " / " << flag);
            const PeerVerdict verdict = Check(c.sent, c.trusted, flag);
            EXPECT_EQ(verdict.trustErrors, c.errors & ~lifted);
            EXPECT_EQ(verdict.status.code, (c.errors & ~lifted) == 0 ? 0 : kUntrusted);
        }
    }
}

TEST(PeerCertificateTest, ReportsTheFirstFailureAndAllFindings) {
    // This chain fails in three ways, and each further flag uncovers the next one: the peer's own
    // validity, then the root, then the host name. The findings are complete from the start: 0x21
    // is 0x1 for the validity plus 0x20 for the root.
    PeerVerdict verdict = Check("expired root", "ed-root", 0, "other.example");
    EXPECT_EQ(verdict.status.code, kOutsideValidity);
    EXPECT_EQ(verdict.trustErrors, 0x21u);
    EXPECT_FALSE(verdict.nameMatches);
    EXPECT_EQ(Check("expired root", "ed-root", 0x1, "other.example").status.code, kUntrusted);
    EXPECT_EQ(Check("expired root", "ed-root", 0x11, "other.example").status.code, 275);
    EXPECT_EQ(Check("expired root", "ed-root", 0x80000011, "other.example").status.code, 0);

    verdict = Check("leaf expired middle", "root");
    EXPECT_STREQ(verdict.status.text, "OK");
    // The chain is the path that was found, with the anchor and without the stray certificate. The
    // text below is instead what the peer sent, in its order, strays included and the anchor left
    // out.
    EXPECT_EQ(verdict.chain, (std::vector{CertificateDer("leaf"), CertificateDer("middle"),
                                          CertificateDer("root")}));
    EXPECT_EQ(verdict.chainText.View(), PemOf(CertificateDer("leaf")) + "\r\n" +
                                            PemOf(CertificateDer("expired")) + "\r\n" +
                                            PemOf(CertificateDer("middle")));

    // When the peer is a client, the client certificate is accepted and an empty host is no
    // mismatch.
    EXPECT_EQ(Check("client", "root", 0, "", false).status.code, 0);
    // Flags excuse errors of a chain, but here there is none: nothing was sent, or the first entry
    // is unreadable. A readable second entry is not promoted to be the peer's certificate.
    EXPECT_EQ(Check("", "root", ~0u).status.code, kUntrusted);
    EXPECT_EQ(Check("? direct", "root", ~0u).status.code, kUntrusted);
}

TEST(PeerCertificateTest, NoFlagExcusesAChangedCertificate) {
    std::string forged = CertificateDer("direct");
    // Overwriting one letter keeps all DER lengths right, so the certificate still parses and only
    // its signature fails.
    forged[forged.find(kHost)] = 'x';
    const std::string root = CertificateDer("root");
    const std::string_view sent[] = {forged, root};
    // The root is sent but not in the list, which alone would give 0x20. The flags lift that, so
    // what remains is the signature error.
    EXPECT_EQ(CheckPeerCertificate({sent, true, kHost, ~0u, "?"}).trustErrors, 0x8u);
}

// A stranger's chain may not keep us busy.
TEST(PeerCertificateTest, FollowsTenIssuersAndChecksSignaturesOnlyUnderAnAnchor) {
    const std::string issuers = " deep-1 deep-2 deep-3 deep-4 deep-5 deep-6 deep-7 deep-8 deep-9";
    // From deep-10 the path climbs through deep-9 to deep-1 and ends at the anchor deep-0, which
    // makes ten issuers. Starting at deep-11 makes eleven, one too many.
    EXPECT_EQ(Check(("deep-10" + issuers).c_str(), "deep-0").status.code, 0);
    EXPECT_EQ(Check(("deep-11 deep-10" + issuers).c_str(), "deep-0").status.code, kUntrusted);

    std::string forged = CertificateDer("direct");
    forged[forged.find(kHost)] = 'x';
    const std::string root = PemOf(CertificateDer("root")),
                      other = PemOf(CertificateDer("ed-root"));
    const std::string_view sent[] = {forged};
    // The same changed certificate gives a signature error when its issuer is an anchor. Under the
    // other list the path ends without one, and the signature is not reported on.
    EXPECT_EQ(CheckPeerCertificate({sent, true, kHost, 0, root}).trustErrors, 0x8u);
    EXPECT_EQ(CheckPeerCertificate({sent, true, kHost, 0, other}).trustErrors, 0x10000u);
}

TEST(PeerCertificateTest, MatchesHostNames) {
    using namespace std::literals;
    const struct {
        const char* certificate;
        // A view rather than a C string, so that the host with a zero byte inside arrives at its
        // full length.
        std::string_view host;
        bool matches;
    } kCases[] = {
        {"direct", "WWW.Bank.example.", true},
        {"direct", "bank.example", false},
        {"direct", "www.bank.example..", false},
        {"direct", "", false},
        {"wildcard", kHost, true},
        {"wildcard", "a.b.bank.example", false},
        {"wildcard", "bank.example", false},
        {"wildcard", ".bank.example", false},
        {"wildcard", "bank.com", false},
        {"wildcard", "*.com", false},
        {"wildcard", "www.shop.example", false},
        {"wildcard", "a.b.example", false},
        {"address", "192.0.2.1", true},
        {"address", "2001:DB8:0::1", true},
        {"address", "[2001:db8::1]", true},
        {"address", "192.0.2.7", true},   // as a dNSName
        {"address", "192.0.2.9", false},  // no wildcards for addresses
        {"address", "192.0.2.2", false},
        {"text-address", "127.0.0.1", true},
        {"text-address", "bank.example", false},
        {"nul", kHost, false},
        {"nul", "www.bank.example\0.evil.example"sv, false},
        {"nul-cn", kHost, false},
        {"comma", kHost, false},
        {"cn-beside-dns", kHost, false},
        {"two-cn", kHost, true},
        {"two-cn", "second.example", false},
    };
    for (const auto& c : kCases) {
        const std::string der = CertificateDer(c.certificate), root = PemOf(CertificateDer("root"));
        const std::string_view sent[] = {der};
        // Each of these chains has to be in order under the root, because a trust error would come
        // before 275 and hide the result of the name match.
        EXPECT_EQ(CheckPeerCertificate({sent, true, c.host, 0, root}).status.code,
                  c.matches ? 0 : 275)
            << c.certificate << " " << c.host;
    }
}

TEST(PeerCertificateTest, NoNameEscapesNameConstraints) {
    EXPECT_EQ(Check("within-limit limited", "root", 0, "www.shop.example").status.code, 0);
    // libcrypto takes these two for no host names, and so finds nothing wrong with their chains.
    for (const std::string name : {"beyond-limit-star", "beyond-limit-dot"}) {
        // The name itself matches, so a refusal below can only come from the constraints of the
        // issuer.
        EXPECT_TRUE(MatchHostName(*Parsed(CertificateDer(name)), kHost));
        EXPECT_NE(Check((name + " limited").c_str(), "root").status.code, 0);
    }
    // Nor does it hold a wildcard against the exclusion of one host, or a dNSName against
    // addresses.
    const std::pair<const char*, int> kHosts[] = {
        {"shop.bank.example", 0}, {kHost, 275}, {"192.0.2.1", 275}};
    // The chain is the same each time and only the host asked for changes. An excluded name is
    // reported as a mismatch, 275, and leaves the certificate usable for its other names.
    for (const auto& [host, code] : kHosts) {
        EXPECT_EQ(Check("beyond-exclusion", "excluding", 0, host).status.code, code) << host;
    }
}

// The only test without a list: the bundle is read once in a process.
TEST(PeerCertificateTest, TrustsTheBundleAndKeepsTheHostsErrorQueue) {
    const TempFolder folder;
    // The first block is well-formed PEM around bytes that are no certificate; reading must go on
    // to the root behind it.
    const std::string bundle = PemOf("damaged") + PemOf(CertificateDer("root"));
    // Has to come before the first check with an empty list, since later changes would not be
    // noticed.
    ASSERT_EQ(setenv("SSL_CERT_FILE", folder.Put("bundle", bundle).c_str(), 1), 0);
    const platform::LibCrypto* crypto = platform::LibCrypto::Load();
    ASSERT_NE(crypto, nullptr);
    // Puts an error of the host program into this thread's queue. Peeking reads it without
    // removing it.
    EXPECT_EQ(crypto->BIO_new_file(folder.At("missing").c_str(), "r"), nullptr);
    const unsigned long hostError = crypto->ERR_peek_last_error();
    ASSERT_NE(hostError, 0u);

    // Libcrypto keeps only a small ring of errors per thread. A long row of unreadable
    // certificates could fill it and push out the host's error, even if the check removed its own
    // afterwards.
    EXPECT_EQ(Check("leaf ? ? ? ? ? ? ? ? ? ? ? ? ? ? ? ? ? middle", "").status.code, 0);
    EXPECT_EQ(Check("under-ed-root ed-root", "").trustErrors, 0x20u);
    EXPECT_EQ(Check("direct", "?").trustErrors, 0x10000u);  // a list shuts the bundle out
    EXPECT_EQ(crypto->ERR_peek_last_error(), hostError);
}

#ifndef SANITIZED  // sanitizers need descriptors themselves when they first meet a type
// What the first checks found missing must not stay missing for the whole process, so this has one
// of its own.
TEST(PeerCertificateTest, AMomentWithoutDescriptorsDoesNoLastingHarm) {
    // In this style the child starts the program anew and runs this test up to the death
    // statement, so neither the library nor the bundle has been loaded by an earlier test.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const TempFolder folder;
    const std::string bundle = folder.Put("bundle", PemOf(CertificateDer("root")));
    ASSERT_EQ(setenv("SSL_CERT_FILE", bundle.c_str(), 1), 0);
    // Read now, because no file can be opened once the limit is zero.
    const std::string leaf = CertificateDer("leaf"), middle = CertificateDer("middle");
    const std::string_view sent[] = {leaf, middle};
    const auto isTrusted = [&](bool hasDescriptors) {
        rlimit usual{};
        getrlimit(RLIMIT_NOFILE, &usual);
        // Only the soft limit drops. The hard limit stays, as an unprivileged process could not
        // raise it again.
        const rlimit limit{hasDescriptors ? usual.rlim_cur : 0, usual.rlim_max};
        setrlimit(RLIMIT_NOFILE, &limit);
        const int code = CheckPeerCertificate({sent, true, kHost, 0, ""}).status.code;
        setrlimit(RLIMIT_NOFILE, &usual);
        return code == 0;
    };
    // The order matters. The first check cannot open the library, then the library is loaded, the
    // second check can fail only for want of the bundle, and the third has both. Separate
    // variables make every step run, which a single && chain would not.
    const auto check = [&] {
        const bool trustsWithoutLibrary = isTrusted(false);
        const bool isLoaded = platform::LibCrypto::Load() != nullptr;
        const bool trustsWithoutBundle = isTrusted(false);
        const bool trustsInTheEnd = isTrusted(true);
        // The child leaves through _exit, which runs no destructors, so its folder has to be
        // removed by hand.
        std::filesystem::remove_all(folder.Path());
        return !trustsWithoutLibrary && isLoaded && !trustsWithoutBundle && trustsInTheEnd;
    };
    EXPECT_EXIT(_exit(check() ? 0 : 1), testing::ExitedWithCode(0), "");
}
#endif

TEST(PeerCertificateTest, ThreadsKeepTheirOwnLists) {
    const auto checkOften = [](const char* trusted, int code) {
        for (int i = 0; i < 20; i++) {
            EXPECT_EQ(Check("direct", trusted).status.code, code);
        }
    };
    // Both threads judge the same certificate, so a list that leaked from one to the other would
    // change a code. The destructors of jthread wait for both before the test ends.
    const std::jthread first(checkOften, "root", 0), second(checkOften, "ed-root", kUntrusted);
}
