/*
 * Checks object identifiers as text and as bytes, the tables that link them to algorithm names,
 * and the PSS parameters that contain them. Encoding reports bad text as 445, while decoding
 * reports bad bytes as 446.
 */
#include <gtest/gtest.h>

#include "pki/Hex.h"
#include "pki/asn1/AlgorithmIdentifier.h"
#include "pki/asn1/OidText.h"

TEST(OidTest, ConvertsBothWays) {
    // The encodings are those of `openssl asn1parse -genstr`.
    const std::pair<const char*, const char*> kCases[] = {
        {"1.2.840.113549.1.1.11", "2a864886f70d01010b"},
        {"2.999.3", "883703"},
        {"2.5.4.4294967299", "55049080808003"},  // would be the common name at 32 bits
        {"2.25.340282366920938463463374607431768211455",
         "6983ffffffffffffffffffffffffffffffffff7f"},
    };
    for (const auto& [dotted, digits] : kCases) {
        ByteString content, text;
        EXPECT_EQ(EncodeOid(dotted, content), 0);
        EXPECT_EQ(content.View(), Unhex(digits));
        EXPECT_EQ(DecodeOid(Unhex(digits), text), 0);
        EXPECT_EQ(text.View(), dotted);
    }
}

TEST(OidTest, HasLimits) {
    ByteString out;
    // 2^128, one more than the largest number; the first decoding below has the same value as
    // bytes.
    EXPECT_EQ(EncodeOid("2.25.340282366920938463463374607431768211456", out), 445);
    EXPECT_EQ(EncodeOid("1" + Repeat(".1", 256), out), 445);
    EXPECT_EQ(DecodeOid(Unhex("698480808080808080808080808080808080 8000"), out), 446);
    // The first byte gives two numbers, so 255 bytes make 256 numbers, which is the limit.
    EXPECT_EQ(DecodeOid(Repeat("\1", 255), out), 0);
    EXPECT_EQ(DecodeOid(Repeat("\1", 256), out), 446);
    // A number may not begin with the padding byte 80, nor may the last byte announce another one,
    // as 83 does below.
    EXPECT_EQ(DecodeOid(Unhex("55048003"), out), 446);
    EXPECT_EQ(DecodeOid(Unhex("55040383"), out), 446);

    DerWriter writer;
    // The writer doesn't refuse incomplete text: the number missing after the last dot is written
    // as 0, and "7" becomes a single zero byte. IsDottedOid is what tells such text apart.
    writer.DerAppendOid("1.2.");
    writer.DerAppendOid("7");
    EXPECT_EQ(writer.View(), Unhex("06022a00 060100"));
    for (const char* text : {"", "7", "1.2.", "1.40", "3.1", "DC"}) {
        EXPECT_FALSE(IsDottedOid(text)) << text;
    }
}

TEST(OidTest, NamesAlgorithms) {
    using enum KeyMaterial::Kind;
    EXPECT_EQ(OidToName("1.2.840.10040.4.3"), "DATA_STRUCTURE");
    // An identifier without a name comes back unchanged.
    EXPECT_EQ(OidToName("1.2.3.4"), "1.2.3.4");
    EXPECT_EQ(PublicKeyOidToType("1.3.101.110"), "EdDSA");
    EXPECT_EQ(PublicKeyOidToType("1.3.132.0.34"), "Unknown");
    EXPECT_EQ(HashNameToRsaSignatureOid(""), "1.2.840.113549.1.1.5");
    EXPECT_EQ(HashNameToRsaSignatureOid("sha224"), "sha224");
    EXPECT_EQ(SignatureOidForKey(Rsa, "with sha-224", CurveId::P256), "1.2.840.113549.1.1.14");
    // MD5 isn't used with this key; the curve P-384 decides on SHA384 instead.
    EXPECT_EQ(SignatureOidToHashName(SignatureOidForKey(PrimeCurve, "MD5", CurveId::P384)),
              "SHA384");
    EXPECT_EQ(SignatureOidForKey(OctetCurve, "", CurveId::X25519), "");
}

TEST(OidTest, ReadsPssParameters) {
    RsassaPssParams params;
    // An empty sequence stands for the defaults, SHA-1 and a salt of 20 bytes.
    ASSERT_EQ(ParseRsassaPssParams(Unhex("3000"), params), 0);
    EXPECT_EQ(params.hashAlgorithm.oid.View(), "1.3.14.3.2.26");
    EXPECT_EQ(params.saltLength, 20);
    // Gives all three fields, with different hashes for message and mask, so that a mix-up would
    // show.
    ASSERT_EQ(ParseRsassaPssParams(Unhex("3034 a00f300d06096086480165030402010500"
                                         "a11c301a06092a864886f70d010108"
                                         "300d06096086480165030402020500 a203020120"),
                                   params),
              0);
    EXPECT_EQ(SignatureOidToHashName(params.hashAlgorithm.oid.View()), "SHA256");
    EXPECT_EQ(SignatureOidToHashName(params.maskGenerationHash.oid.View()), "SHA384");
    EXPECT_EQ(params.saltLength, 32);
    // The salt length ff is -1, and a negative one is refused.
    EXPECT_EQ(ParseRsassaPssParams(Unhex("3005 a2030201ff"), params), 446);
}
