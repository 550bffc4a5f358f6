/*
 * Compares the certificate parser with libcrypto on a real bundle and with fixed expectations on
 * fixture certificates. Small helpers split a certificate into DER fields and put altered ones
 * together again, which is how optional, unknown, missing and damaged parts are tested. Further
 * tests cover times in both directions, signature checks with keys of several kinds, and chain
 * entries that hold a plain or an extended certificate. Parsing alone does not verify a signature,
 * so the rebuilt certificates can carry a dummy one.
 */
#include <gtest/gtest.h>
#include <openssl/pem.h>

#include "pki/Hex.h"
#include "pki/asn1/Asn1Node.h"
#include "pki/x509/CertificateChainEntry.h"
#include "pki/x509/Fixtures.h"
#include "pki/x509/Signatures.h"
#include "pki/x509/X509Time.h"

namespace {

using Fields = std::vector<std::string>;

// Returns the direct children of the outer element, each with its tag and length, so that joining
// them again gives valid content.
Fields FieldsOf(std::string_view der) {
    Asn1Node node(der);
    EXPECT_EQ(node.Parse(), 0);
    Fields fields;
    for (const Asn1Node& child : node.Children()) {
        fields.emplace_back(child.encoding);
    }
    return fields;
}

// A certificate with other fields in its signed part.
std::string WithTbs(const Fields& fields) {
    std::string tbs;
    for (const std::string& field : fields) {
        tbs += field;
    }
    // The algorithm and the empty signature are well formed but mean nothing, which is enough for
    // parsing.
    return Element(0x30, Element(0x30, tbs) + Unhex("3003060100 030100"));
}

int ParseCode(std::string_view der) {
    CertificatePtr certificate;
    return X509Certificate::ParseBytes(der, certificate);
}

std::string Hex(const unsigned char* bytes, std::size_t count) {
    ByteString text;
    EXPECT_EQ(text.AppendHexLower(bytes, count), 0);
    return text.Data();
}

std::string TimeText(const ASN1_TIME* time) {
    std::tm parts{};
    char text[20] = "";
    EXPECT_EQ(ASN1_TIME_to_tm(time, &parts), 1);
    std::strftime(text, sizeof text, "%Y%m%d%H%M%S", &parts);
    return text;
}

void ExpectSameAsLibcrypto(X509* theirs) {
    unsigned char* der = nullptr;
    // With a null pointer passed in, libcrypto allocates the buffer and the caller must free it.
    // Our certificate is used after that, so it must not refer to these bytes.
    const int length = i2d_X509(theirs, &der);
    const CertificatePtr ours = Parsed({reinterpret_cast<char*>(der), static_cast<size_t>(length)});
    OPENSSL_free(der);
    SCOPED_TRACE(ours->tbs.subject.Data());

    const ASN1_INTEGER* serial = X509_get0_serialNumber(theirs);
    // Libcrypto holds a serial of zero as one zero byte, while serialHex is empty for it.
    EXPECT_EQ(Hex(serial->data, serial->length),
              ours->tbs.serialHex.IsEmpty() ? "00" : ours->tbs.serialHex.View());
    EXPECT_EQ(ours->tbs.notBefore.View(), TimeText(X509_get0_notBefore(theirs)));
    EXPECT_EQ(ours->tbs.notAfter.View(), TimeText(X509_get0_notAfter(theirs)));
    EXPECT_EQ(std::ssize(ours->tbs.extensions), X509_get_ext_count(theirs));
    for (const char* hash : {"MD5", "sha1", "SHA256"}) {
        unsigned char digest[EVP_MAX_MD_SIZE];
        unsigned int size = 0;
        ByteString thumbprint;
        ASSERT_EQ(X509_digest(theirs, EVP_get_digestbyname(hash), digest, &size), 1);
        EXPECT_EQ(ours->Thumbprint(hash, thumbprint), 0);
        EXPECT_EQ(thumbprint.View(), Hex(digest, size));
    }
    ByteString key;
    // Encoding the parsed key must give back the exact bytes it was read from, which shows that
    // nothing was lost on the way.
    EXPECT_EQ(EncodePublicKey(ours->tbs.publicKey.key, key, false), 0);
    EXPECT_EQ(key.View(), ours->tbs.publicKeyDer);
    // The argument 1 makes libcrypto verify the signature and not just compare names. Ours is
    // asked only where libcrypto agrees, and PSS signatures are left out.
    if (X509_get_signature_nid(theirs) != NID_rsassaPss && X509_self_signed(theirs, 1) == 1) {
        EXPECT_EQ(VerifyCertificateSignature(*ours, *ours), 0);
    }
}

}  // namespace

TEST(X509CertificateTest, ReadsTheDistributionsBundleAsLibcryptoDoes) {
    BIO* bundle = BIO_new_file(X509_get_default_cert_file(), "r");
    ASSERT_NE(bundle, nullptr);
    int count = 0;
    // A null result ends the loop at the end of the file, but also at an entry libcrypto cannot
    // read; the minimum count below catches a loop that stopped early.
    for (; X509* theirs = PEM_read_bio_X509(bundle, nullptr, nullptr, nullptr); count++) {
        ExpectSameAsLibcrypto(theirs);
        X509_free(theirs);
    }
    BIO_free(bundle);
    EXPECT_GT(count, 50);
}

TEST(X509CertificateTest, ShowsItsFields) {
    // The extra newline behind the DER must be ignored and must not become part of the stored
    // encoding.
    const CertificatePtr rich = Parsed(CertificateDer("rich") + "\n");
    EXPECT_EQ(rich->encoded.View(), CertificateDer("rich"));
    EXPECT_EQ(rich->tbs.subject.View(),
              R"(C=DE, S=Bayern, O="Smith, \"Jones\"", 0.9.2342.19200300.100.1.25=example, )"
              "CN=Müller \U0001F600");
    EXPECT_EQ(rich->tbs.issuer.View(), "CN=root");
    EXPECT_EQ(rich->tbs.serialHex.View(), "80");
    EXPECT_TRUE(rich->tbs.extensions[0].critical);
    EXPECT_FALSE(rich->tbs.extensions[1].critical);

    ByteString text;
    // The call that fills the text is this function's argument, so it has finished before the body
    // looks at it. The view returned is good only until the text is filled again.
    const auto shown = [&](int code) { return code == 0 ? text.View() : "failed"; };
    // The byte 80 has its top bit set, so DER puts a zero byte in front to keep the number
    // positive. This text shows that byte, while serialHex drops it.
    EXPECT_EQ(shown(rich->SerialNumberText(text)), "0080");
    EXPECT_EQ(shown(KeyUsageText(rich->ReadKeyUsageBits(), text)),
              "Digital Signatures, Key Agreement");
    EXPECT_EQ(shown(rich->ExtendedKeyUsageText(text)), "1.3.6.1.5.5.7.3.1, 1.3.6.1.5.5.7.3.2");
    EXPECT_EQ(shown(rich->SubjectKeyIdentifierText(text)), "01ab");
    EXPECT_EQ(shown(rich->SubjectAltNamesText(true, text)),
              "dns:a.example,email:a@b.example,ip:127.0.0.1,ip:::1,uri:http://a.example/,"
              "rid:1.2.3.400,dirname:CN=inner,upn");
    EXPECT_TRUE(
        shown(rich->SubjectAltNamesText(false, text)).starts_with("a.example, a@b.example, "));
    // A hash name that is not known gives success with an empty text, not an error code.
    EXPECT_EQ(shown(rich->Thumbprint("SHA-1", text)), "");
    EXPECT_EQ(shown(Parsed(CertificateDer("root"))->SubjectAltNamesText(true, text)), "");

    // Validity is shown in local time, so the zone is fixed: one hour ahead of UTC in winter and
    // two in summer. 04:05:06 UTC in February becomes 05:05:06, and 09:10:11 UTC in July becomes
    // 11:10:11.
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
    using enum X509Certificate::Validity;
    EXPECT_EQ(shown(rich->ValidityText(NotBefore, "dd-MMM-yyyy HH:mm:ss", text)),
              "03-Feb-2001 05:05:06");
    EXPECT_EQ(shown(rich->ValidityText(NotAfter, "dd-MMM-yyyy HH:mm:ss", text)),
              "08-Jul-2201 11:10:11");
    // The zone belongs to the whole process and would otherwise carry over into later tests.
    unsetenv("TZ");
    tzset();
}

TEST(X509CertificateTest, ReadsAndWritesTimes) {
    // Tag 0x17 has two-digit years, where 49 means 2049 and 50 means 1950; 0x18 has four digits.
    // An offset is subtracted: 01:00 at +0130 on 1 March 2024 is 23:30 UTC on 29 February. A null
    // time stands for refusal with 446.
    const struct {
        std::uint8_t tag;
        const char *content, *time;
    } kCases[] = {
        {0x17, "491231235959Z", "20491231235959"},
        {0x17, "500101000000Z", "19500101000000"},
        {0x18, "20500101000000Z", "20500101000000"},
        {0x18, "19491231000000Z", "19491231000000"},
        {0x17, "2403010100Z", "20240301010000"},
        {0x18, "20240301010000.12345+0130", "20240229233000"},
        {0x18, "20240301010000+01", nullptr},
        {0x18, "20240230010000Z", nullptr},
        {0x17, "24o301010000Z", nullptr},
        {0x04, "20240301010000Z", nullptr},
    };
    for (const auto& c : kCases) {
        ByteString time;
        EXPECT_EQ(ReadTimeValue(c.content, c.tag, time), c.time != nullptr ? 0 : 446) << c.content;
        EXPECT_EQ(time.View(), ViewOf(c.time));
    }
    // Only the first four are in the form the writer produces, with seconds, without fractions and
    // in UTC. The year decides the tag: 1950 to 2049 give 0x17, others 0x18.
    for (const auto& c : std::span(kCases).first(4)) {
        DerWriter writer;
        EXPECT_EQ(WriteTimeValue(c.time, writer), 0);
        EXPECT_EQ(writer.View()[0], c.tag);
        EXPECT_EQ(writer.View().substr(2), c.content);
    }
}

TEST(X509CertificateTest, TakesOptionalFieldsAndUnknownKeys) {
    Fields fields = FieldsOf(Parsed(CertificateDer("rich"))->tbsEncoded);
    // Leaves out the version in front and the extensions at the end, both optional; a missing
    // version counts as 0.
    const CertificatePtr first = Parsed(WithTbs({fields.begin() + 1, fields.end() - 1}));
    EXPECT_EQ(first->tbs.version, 0);
    EXPECT_EQ(first->tbs.issuer.View(), "CN=root");

    // Field 6 is the public key. An algorithm nobody knows must not make the certificate
    // unreadable, only leave its key without a kind.
    fields[6] = Unhex("3009 300406022a03 030100");
    // Tag 81 is the optional unique identifier of the issuer, which stands before the extensions.
    // Finding all five of them shows that it was stepped over.
    fields.insert(fields.end() - 1, Unhex("810200aa"));
    const CertificatePtr odd = Parsed(WithTbs(fields));
    EXPECT_EQ(odd->tbs.publicKey.key.kind, KeyMaterial::Kind::None);
    EXPECT_EQ(odd->tbs.extensions.size(), 5u);
}

TEST(X509CertificateTest, EndsOnDamageWithACode) {
    const std::string der = CertificateDer("rich");
    for (std::size_t length = 0; length < der.size(); length++) {
        // A heap copy of exactly this length, so that a sanitizer can notice a read past the end.
        const std::vector<char> cut(der.begin(), der.begin() + length);
        EXPECT_EQ(ParseCode({cut.data(), length}), 447);
    }
    const Fields fields = FieldsOf(Parsed(der)->tbsEncoded);
    // Stops after 0 to 6 fields, so at least the public key is missing each time.
    for (int count = 0; count < 7; count++) {
        EXPECT_EQ(ParseCode(WithTbs({fields.begin(), fields.begin() + count})), 447) << count;
    }
    // A hundred thousand nested headers would exhaust the stack of a parser that recursed without
    // a limit. The next line goes wide instead of deep, with a million empty elements.
    EXPECT_EQ(ParseCode(Repeat(Unhex("3080"), 100000)), 446);
    EXPECT_EQ(ParseCode(Element(0x30, Repeat(Unhex("3000"), 1000000))), 446);

    std::string badPoint = der;
    // An uncompressed P-256 point is one byte for the form and two coordinates of 32 bytes, 65 in
    // all, at the end of the key field. This overwrites the form byte.
    badPoint[der.find(fields[6]) + fields[6].size() - 65] = 9;  // no form of points
    EXPECT_EQ(ParseCode(badPoint), 1401);
}

TEST(X509CertificateTest, VerifiesTheIssuersSignature) {
    const struct {
        const char *certificate, *issuer;
        int code;
    } kCases[] = {
        {"direct", "root", 0},
        {"leaf", "middle", 0},
        {"under-dsa-root", "dsa-root", 0},
        {"md5", "root", 0},
        {"direct", "md5-root", -1},
        {"leaf", "bare-root", -1},
        {"under-ed-root", "ed-root", 508},
    };
    for (const auto& c : kCases) {
        // The certificate goes in as PEM and the issuer as DER, so both forms are read. The MD5
        // signature counts as correct here; refusing the hash is left to the peer check.
        EXPECT_EQ(VerifyIssuedBy(PemOf(CertificateDer(c.certificate)), CertificateDer(c.issuer)),
                  c.code)
            << c.certificate;
    }
    const CertificatePtr edwards = Parsed(CertificateDer("ed-root"));
    const KeyMaterial& key = edwards->tbs.publicKey.key;
    // The Ed25519 key that gives 508 through VerifyIssuedBy does verify when used directly. The
    // hash name has no effect, as Ed25519 brings its own hash.
    EXPECT_EQ(VerifySignature(edwards->tbsEncoded, edwards->signature, "SHA256", key), 0);
    EXPECT_EQ(VerifySignature("other", edwards->signature, "SHA256", key), -1);
}

TEST(X509CertificateTest, VerifiesBareSignaturesWithASurplusNull) {
    const CertificatePtr leaf = Parsed(CertificateDer("leaf"));
    // A BIT STRING starts with the number of unused bits, here zero.
    std::string bare(1, '\0');
    for (const std::string& number : FieldsOf(leaf->signature)) {
        // Turns each DER integer into exactly 32 bytes. One of 33 bytes loses its leading zero,
        // and one of 31 gains a zero in front.
        const std::string padded = std::string(32, '\0') + number.substr(2);
        bare += padded.substr(padded.size() - 32);
    }
    // The signed part stays byte for byte the same, so the signature still holds; only its
    // wrapping changes, to two bare numbers and an algorithm with a NULL that ECDSA does not call
    // for.
    const std::string old =
        Element(0x30, std::string(leaf->tbsEncoded) + Unhex("300c 06082a8648ce3d040302 0500") +
                          Element(0x03, bare));
    EXPECT_EQ(VerifyIssuedBy(old, CertificateDer("middle")), 0);
}

TEST(X509CertificateTest, ChainEntriesHoldEitherKind) {
    const std::string der = CertificateDer("leaf");
    const std::string info =
        Element(0x30, Unhex("020100") + der + Unhex("310a 3008 06022a03 31020500"));
    CertificateChainEntry entry, again;
    // Tag A0 takes the place of the outer SEQUENCE tag and marks the extended kind: version,
    // certificate and attributes, followed by an algorithm and a signature.
    ASSERT_EQ(entry.Parse(Element(0xA0, info + Unhex("300406022a04 030200aa"))), 0);
    DerWriter writer;
    ASSERT_EQ(entry.Encode(writer), 0);
    ASSERT_EQ(again.Parse(writer.View()), 0);
    ASSERT_NE(again.extended, nullptr);
    EXPECT_EQ(again.extended->certificate->encoded.View(), der);
    EXPECT_EQ(again.extended->attributes.at(0).value.View(), Unhex("31020500"));
    EXPECT_EQ(again.extended->signature.View(), "\xaa");

    // Parsing into a used entry must clear the other kind, so that at most one pointer is set. An
    // entry with an unknown tag is accepted and leaves no certificate.
    EXPECT_EQ(entry.Parse(der), 0);
    EXPECT_TRUE(entry.certificate != nullptr && entry.extended == nullptr);
    EXPECT_EQ(entry.Parse(Unhex("a100")), 0);
    EXPECT_EQ(entry.certificate, nullptr);
}
