/*
 * Checks key making, encryption, decryption and checksums for four Kerberos encryption types. A
 * key starts as a bare type number; KrbStringToKey or KrbRandomKey fills in its bytes, and the
 * cipher and checksum calls then take it together with a key usage. The table holds results of
 * other programs, so the first test catches errors that a round trip through our own code would
 * hide.
 */
#include <gtest/gtest.h>

#include "auth/kerberos/EncryptionTypes.h"
#include "pki/Hex.h"
#include "runtime/codec/Escapes.h"

namespace {

constexpr KeyPassword kPassword{"pässword", "EXAMPLE.TESTalice"};

// From MIT's libk5crypto; for DES from impacket, and its checksum from Python's zlib.
constexpr struct {
    int type;
    // cipherText holds the 18 bytes of "a reply of the KDC", which end inside a block. With AES
    // the last two blocks are treated specially (ciphertext stealing), so wholeBlocks adds the
    // case where a 16-byte confounder and 16 bytes of text fill two blocks exactly.
    const char *key, *cipherText, *wholeBlocks;
    int checksumType;
    const char* checksum;
} kVectors[] = {
    {3, "b9d67c38f73eba9e",
     "f42b3c4dca26a7ee9eb403bfde2b6e362d437482ed3d1c09173338b11b889cb795071c11586af70687f2fade8668"
     "e3e2",
     nullptr, 1, "399d58a4"},
    {17, "bde9ed90879e724d7253902066cc99e5",
     "9b3c21293f4001014a9f64fde247af41f56f1aa3eeee9b604d3d5e804be04ee6cf510880aa3b8783659ede9be430",
     "66fcc9d4575a350bacde64a42af4ca1f0b77605f0b17332e44961e1dc9a889bce8b51303790c1dac3b3b911e", 15,
     "765f9a21048b5249624fd7e0"},
    {18, "01906aa447edb15fa00f17f4bd0b38132c4c0cb86ab60234c80ea59ba9be8eb6",
     "278dd1cf74337f4a7954f31c585352a821ac12ae272f731bc3857210252aa9cb1aad0ed447fcf14f607b6ba883d9",
     "806a90ae54c97a366e87e82d197ebaa3a433a758e6e9abc4cc9882e07b3302fb0ce728157083158cd0dea415", 16,
     "bd1fc303a621057068cc8122"},
    {23, "f1b094f25bbdcb6fdbaa6cc8b43f0c44",
     "48aa380ffcf9e8342a9fed36edace1afa195a4128cf7ecf34b0cdf6ce7c2bada4fdcf69a2e2872810b5c",
     nullptr, 7, "621674f3152fefcc6d9e36c3cd2a2701"},
};

TEST(EncryptionTypesTest, AgreesWithOtherPrograms) {
    for (const auto& v : kVectors) {
        SCOPED_TRACE(EncTypeName(v.type));
        KerberosKey key;
        key.type = v.type;
        ASSERT_EQ(KrbStringToKey(kPassword, key), 0);
        EXPECT_EQ(HexText(key.bytes.View()), v.key);

        ByteString bytes;
        EXPECT_EQ(KrbDecrypt(key, KeyUsage::AsReply, Unhex(v.cipherText), bytes), 0);
        // The comparison stops at the first zero byte, so the zeros that fill the text up to 24
        // bytes for DES do not count.
        EXPECT_STREQ(bytes.Data(), "a reply of the KDC");
        if (v.wholeBlocks != nullptr) {
            EXPECT_EQ(KrbDecrypt(key, KeyUsage::AsReply, Unhex(v.wholeBlocks), bytes), 0);
            EXPECT_EQ(bytes.View(), "sixteen bytes...");
        }
        int type = 0;
        EXPECT_EQ(KrbChecksum(key, KeyUsage::TgsRequestChecksum, "request body", type, bytes), 0);
        EXPECT_EQ(type, v.checksumType);
        EXPECT_EQ(HexText(bytes.View()), v.checksum);
    }
}

TEST(EncryptionTypesTest, ReadsWhatItWritesUnlessItIsChangedOrCut) {
    for (const auto& v : kVectors) {
        KerberosKey key;
        key.type = v.type;
        ASSERT_EQ(KrbRandomKey(key), 0);
        for (const std::string plain : {"", "8 bytes.", "seventeen bytes.."}) {
            SCOPED_TRACE(EncTypeName(v.type) + (" " + plain));
            ByteString cipherText, back;
            ASSERT_EQ(KrbEncrypt(key, KeyUsage::Timestamp, plain, cipherText), 0);
            ASSERT_EQ(KrbDecrypt(key, KeyUsage::Timestamp, cipherText.View(), back), 0);
            // DES hands its padding back with the text: 17 bytes get 7 bytes of value 7 to reach
            // 24, while 0 or 8 bytes get a whole block of zeros.
            const std::string padding =
                plain.size() % 8 == 0 ? std::string(8, 0) : std::string(7, 7);
            EXPECT_EQ(back.View(), plain + (v.type == EncType::kDesCbcMd5 ? padding : ""));

            // 23 bytes are less than confounder and checksum alone: 8 + 16 for DES and RC4, 16 +
            // 12 for AES.
            EXPECT_EQ(KrbDecrypt(key, KeyUsage::Timestamp, cipherText.View().substr(0, 23), back),
                      953);
            cipherText.Data()[cipherText.Length() - 1] ^= 1;
            EXPECT_EQ(KrbDecrypt(key, KeyUsage::Timestamp, cipherText.View(), back), 953);
        }
        key.bytes.Chop();
        ByteString cipherText;
        EXPECT_EQ(KrbEncrypt(key, KeyUsage::Timestamp, "x", cipherText), 954);
    }
}

// From impacket.
TEST(EncryptionTypesTest, MakesKeysOfUnusualPasswordsAndCounts) {
    // For AES the parameters are the iteration count in four big-endian bytes. Three bytes,
    // 000010, are no count, so the default applies and the key equals that of the AES-128 row,
    // which must stay at index 1. Zero, 1,000,001 (000f4241) and 2^31 are refused. A null key
    // means failure 954 with no key bytes left behind.
    const struct {
        int type;
        const char *password, *salt, *parameters, *key;
    } kCases[] = {
        {3, "potatoe", "WHITEHOUSE.GOVdanny", "", "df3d32a74fd92a01"},
        // These fold to a weak key, which impacket leaves as it is: from PyCryptodome, under the
        // corrected key 1f1f1f1f0e0e0efe.
        {3, "NNNN6666", "FFFFAAAA", "", "c4bf6b25adf7a4f8"},
        {17, "pässword", "EXAMPLE.TESTalice", "00000002", "905448c5ac36eefdfcb037989b50221d"},
        {17, "pässword", "EXAMPLE.TESTalice", "000010", kVectors[1].key},
        {17, "x", "y", "00000000", nullptr},
        {17, "x", "y", "000f4241", nullptr},
        {18, "x", "y", "80000000", nullptr},
        {16, "x", "y", "", nullptr},
    };
    for (const auto& c : kCases) {
        KerberosKey key;
        key.type = c.type;
        EXPECT_EQ(KrbStringToKey({c.password, c.salt, Unhex(c.parameters)}, key), c.key ? 0 : 954);
        EXPECT_EQ(HexText(key.bytes.View()), ViewOf(c.key));
    }
}

}  // namespace
