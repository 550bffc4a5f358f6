/*
 * Tests the containers for RSA, DSA and elliptic-curve keys, the KeyMaterial that holds one of
 * them, and the reading and writing of integer pairs in DER. A tiny RSA key, whose numbers can be
 * checked by hand, serves wherever the arithmetic matters. Calls that return 0 for success are
 * often added up in one assertion. C++ does not fix the order in which the terms of a sum run, so
 * such calls must not depend on each other.
 */
#include "crypto/publickey/KeyMaterial.h"

#include "crypto/VectorFile.h"
#include "crypto/publickey/DerIntegers.h"

namespace {

// The default is not zero, so padding can be told from the value itself.
std::string Bytes(int length, char value = 'x') {
    return std::string(static_cast<std::size_t>(length), value);
}

// P = 61, Q = 53, E = 17
void FillSmallRsaKey(RsaKeyParts& parts) {
    ASSERT_EQ(parts.N.Assign("\x0c\xa1") + parts.E.Assign("\x11") + parts.P.Assign("\x3d") +
                  parts.Q.Assign("\x35") + parts.D.Assign("\x0a\xc1"),
              0);
}

TEST(KeyPartsTest, SizesFollowTheTableOfTheFamily) {
    // The sizes lie close to a limit or between two steps: for DSA, 1088 is 17 * 64 and allowed,
    // while 1056 lies halfway between two multiples of 64.
    static constexpr struct {
        KeyFamily family;
        int bits;
        bool isAllowed;
    } kCases[] = {
        {KeyFamily::Rsa, 1020, false},         {KeyFamily::Rsa, 1024, true},
        {KeyFamily::Rsa, 4104, false},         {KeyFamily::Rsa, 376, false},
        {KeyFamily::Dsa, 1056, false},         {KeyFamily::Dsa, 1088, true},
        {KeyFamily::EllipticCurve, 128, true}, {KeyFamily::EllipticCurve, 256, false},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(IsKeySizeAllowed(c.family, c.bits), c.isAllowed) << c.bits;
    }
}

TEST(KeyPartsTest, RsaWidthsDropNothingButZeros) {
    // A leading zero may go, so 257 bytes become 256, and 255 are filled up to 256. An odd 129
    // stays, with halves of 65. In the last row half the modulus would be 64 bytes, but P has 70
    // and must not be cut.
    static const struct {
        std::string modulus;
        int halfLength, width, halfWidth;
    } kCases[] = {
        {std::string(1, '\0') + Bytes(256), 128, 256, 128},
        {Bytes(255), 127, 256, 128},
        {Bytes(129), 65, 129, 65},  // 1032 bits round to 128 bytes, and would lose one
        {Bytes(257), 129, 257, 129},
        {Bytes(128), 70, 128, 70},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.modulus.size());
        RsaKeyParts parts;
        ASSERT_EQ(parts.N.Assign(c.modulus) + parts.P.Assign(Bytes(c.halfLength)), 0);
        ASSERT_EQ(parts.PadToModulusLength(), 0);
        EXPECT_EQ(parts.N.Length(), c.width);
        EXPECT_EQ(parts.P.Length(), c.halfWidth);
        // The padding belongs in front, where it does not change the number.
        EXPECT_TRUE(parts.P.EndsWith(Bytes(c.halfLength)));
        // D was never set, and padding must not turn a missing part into zeros.
        EXPECT_TRUE(parts.D.IsEmpty());
    }
}

TEST(KeyPartsTest, DsaWidthsFollowTheParameterSet) {
    static constexpr struct {
        int lengthOfP, lengthOfQ, widthOfX;
    } kCases[] = {{256, 28, 28}, {256, 32, 32}, {128, 20, 20}, {384, 32, 32}, {257, 33, 33}};
    // P and Q keep their lengths, and the single byte of X is widened to the length of Q.
    for (const auto& c : kCases) {
        DsaKeyParts parts;
        ASSERT_EQ(parts.P.Assign(Bytes(c.lengthOfP)) + parts.Q.Assign(Bytes(c.lengthOfQ)) +
                      parts.X.Assign("x"),
                  0);
        ASSERT_EQ(parts.PadToSize(), 0);
        EXPECT_EQ(parts.P.Length(), c.lengthOfP);
        EXPECT_EQ(parts.Q.Length(), c.lengthOfQ);
        EXPECT_EQ(parts.X.Length(), c.widthOfX);
    }
}

TEST(KeyPartsTest, MissingCrtPartsAreComputed) {
    RsaKeyParts parts;
    FillSmallRsaKey(parts);
    // The right value would be 2753 mod 52 = 49, or 31 in hex. The odd text shows that a part
    // which is already there is not computed again.
    ASSERT_EQ(parts.DQ.Assign("kept"), 0);
    ASSERT_EQ(parts.CompleteCrtParts(), 0);
    EXPECT_EQ(ToHex(parts.DP), "35");  // 2753 mod 60
    EXPECT_EQ(parts.DQ.View(), "kept");
    EXPECT_EQ(ToHex(parts.InverseQ), "26");  // 53 * 38 = 33 * 61 + 1
}

TEST(KeyPartsTest, CopiesMixNoKeys) {
    RsaKeyParts rsa;
    ASSERT_EQ(rsa.N.Assign("a modulus that is too long to live inside the object"), 0);
    const std::string modulus(rsa.N.View());
    // Copying a key to itself must not empty the source before it is read.
    ASSERT_EQ(rsa.CopyFrom(rsa), 0);
    EXPECT_EQ(rsa.N.View(), modulus);

    EcKeyParts own, peer;
    ASSERT_EQ(own.GenerateKey(CurveId::P256) + peer.GenerateKey(CurveId::P256), 0);
    // With false the private key is left out. The one that `own` had must go too, as it does not
    // belong to the new public key.
    ASSERT_EQ(own.CopyFrom(peer, false), 0);
    EXPECT_TRUE(own.X.Equals(peer.X));
    EXPECT_FALSE(own.HasPrivateKey());
}

TEST(KeyPartsTest, PublicKeysOfOctetCurvesAreOctets) {
    EcKeyParts parts, copy;
    parts.curveId = CurveId::X25519;
    ASSERT_EQ(parts.X.Assign("x") + parts.Y.Assign("y") + parts.PrivateOctets.Assign("p"), 0);
    // X and Y do not count as a public key on this curve, although both are set.
    EXPECT_FALSE(parts.HasPublicKey());
    EXPECT_TRUE(parts.HasPrivateKey());
    ASSERT_EQ(copy.CopyFrom(parts, false), 0);
    EXPECT_EQ(copy.curveId, CurveId::X25519);
    EXPECT_FALSE(copy.HasPrivateKey());
}

TEST(KeyMaterialTest, GivesThePartsOfItsKindOnly) {
    KeyMaterial key;
    RsaKeyParts rsa;
    DsaKeyParts dsa;
    EXPECT_EQ(key.GetRsaParts(rsa), -1);
    key.kind = KeyMaterial::Kind::Rsa;
    FillSmallRsaKey(key.rsa);
    EXPECT_TRUE(key.HasPrivateKey());
    EXPECT_EQ(key.GetDsaParts(dsa), -1);
    ASSERT_EQ(key.GetRsaParts(rsa), 0);
    // FillSmallRsaKey sets no DP, so GetRsaParts has computed it.
    EXPECT_FALSE(rsa.DP.IsEmpty());
    // With true only the public parts are given. `rsa` still holds the private ones from the call
    // before, and they must be gone afterwards.
    ASSERT_EQ(key.GetRsaParts(rsa, true), 0);
    EXPECT_EQ(ToHex(rsa.N), "0ca1");
    EXPECT_FALSE(rsa.HasPrivateKey());
    EXPECT_TRUE(rsa.DP.IsEmpty());
}

TEST(KeyMaterialTest, TheFirstAttributeOfANameCounts) {
    NamedKey named, copy;
    KeyMaterial& key = named.key;
    EXPECT_EQ(key.GetAttribute("Comment"), "");
    ASSERT_EQ(key.SetAttribute("Comment", "one"), 0);
    ASSERT_EQ(key.AddAttribute("Comment", "two"), 0);
    // AddAttribute has put a second entry of the same name behind the first. SetAttribute changes
    // the first and leaves "two" at index 1.
    ASSERT_EQ(key.SetAttribute("Comment", "three"), 0);
    ASSERT_EQ(copy.CopyFrom(named), 0);
    EXPECT_EQ(copy.key.GetAttribute("Comment"), "three");
    EXPECT_EQ(copy.key.AttributeValues().ViewAt(1), "two");
}

TEST(DerIntegersTest, PairsGoBothWays) {
    // DER integers are signed, so 80 gets a zero byte in front, while 0001 loses its own and 00
    // keeps one byte. In the third row 132 digits are 66 bytes, 42 in hex, and the content is 68 +
    // 3 = 71 bytes, or 47. The fourth has 68 + 69 = 137 bytes, which is more than 127 and needs
    // the long form 81 89.
    static const struct {
        std::string first, second, der;
    } kCases[] = {
        {"80", "01",
         "3007020200800201"
         "01"},
        {"0001", "00", "3006020101020100"},
        {std::string(132, '7'), "01",
         "3047"
         "0242" +
             std::string(132, '7') + "020101"},
        {std::string(132, '7'), std::string(132, 'a'),
         "308189"
         "0242" +
             std::string(132, '7') + "024300" + std::string(132, 'a')},
    };
    const auto fromHex = [](const std::string& hex) {
        ByteString bytes;
        EXPECT_EQ(bytes.AppendHexDecoded(hex.c_str()), 0);
        // Returns a copy, because the view would end with the local `bytes`.
        return std::string(bytes.View());
    };
    for (const auto& c : kCases) {
        ByteString der;
        ASSERT_EQ(DerWriteIntegerPair(fromHex(c.first), fromHex(c.second), der), 0);
        EXPECT_EQ(ToHex(der), c.der);
        std::string_view first, second;
        ASSERT_TRUE(DerReadIntegerPair(der.View(), first, second));
        // Leading zeros are no part of the number, and may differ between the input and what is
        // read back.
        EXPECT_EQ(SignificantBytes(first), SignificantBytes(fromHex(c.first)));
        EXPECT_EQ(SignificantBytes(second), SignificantBytes(fromHex(c.second)));
        // Every shorter piece must be refused, down to the empty one.
        for (int length = 0; length < der.Length(); length++) {
            EXPECT_FALSE(DerReadIntegerPair(der.View().substr(0, static_cast<std::size_t>(length)),
                                            first, second));
        }
    }
    std::string_view first, second;
    // In turn: the second integer has the tag 03, its length is written as 81 00, the outer tag is
    // 31 instead of 30, the outer length takes five bytes, and the outer length 3 covers only the
    // first integer.
    for (const char* der : {"3006020101030100", "3006020101028100", "3106020101020100",
                            "30850000000006020101020100", "3003020101020100"}) {
        EXPECT_FALSE(DerReadIntegerPair(fromHex(der), first, second)) << der;
    }
}

}  // namespace
