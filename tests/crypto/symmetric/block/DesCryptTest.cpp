/*
 * Checks DES at three levels: password hashes, single blocks and whole messages under one key or
 * three. The message functions change the caller's buffer and count its length in blocks of eight
 * bytes, so 24 bytes are passed as 3. Each message is encrypted, compared in hex and decrypted in
 * the same string, which leaves the plain text for the next step.
 */
#include "crypto/symmetric/block/DesCrypt.h"

#include "crypto/VectorFile.h"

namespace {

std::uint8_t* Bytes(std::string& text) {
    return reinterpret_cast<std::uint8_t*>(text.data());
}

TEST(DesCryptTest, PasswordHashesMatchTheSystems) {
    static constexpr struct {
        const char *password, *setting, *hash;
    } kCases[] = {
        // Made by crypt(3) of glibc.
        {"password", "ab", "abJnggxhB/yWI"},
        {"", "ab", "abmF1QH4PEr.E"},
        {"a longer password", "/.", "/.1Pr4Cl9Fjnc"},
        {"a longer", "/.", "/.1Pr4Cl9Fjnc"},  // more than eight characters do not count
        {"a longer", "/", "/.1Pr4Cl9Fjnc"},   // a short salt is filled up
        {"secret12", "9.jljAPhUuAso", "9.jljAPhUuAso"},
    };
    for (const auto& c : kCases) {
        // The last row passes a whole hash as the setting, which is how a password is checked: the
        // first two characters give the salt, and the right password gives the same hash again.
        EXPECT_STREQ(DesCrypt(c.password, c.setting), c.hash);
    }
    EXPECT_EQ(std::string(DesCrypt("x", "")).substr(0, 2), "..");
}

TEST(DesCryptTest, BlocksAreEncryptedInPlace) {
    // "Now is the time for all ", FIPS 81, appendix B and C.
    const std::string plain = "Now is the time for all ";
    const std::uint8_t key[8] = {0x01, 0x23, 0x45, 0x67, 0x89, 0xab, 0xcd, 0xef};
    // Each byte differs from the one in key in its lowest bit alone, 0x23 and 0x22 for instance.
    // That is the parity bit, which DES ignores, so this key must decrypt what the other
    // encrypted.
    const std::uint8_t sameKey[8] = {0x00, 0x22, 0x44, 0x66, 0x88, 0xaa, 0xcc, 0xee};
    const std::uint8_t iv[8] = {0x12, 0x34, 0x56, 0x78, 0x90, 0xab, 0xcd, 0xef};

    std::string text = plain;
    DesEcbEncryptInPlace(Bytes(text), 3, key);
    EXPECT_EQ(ToHex(text), "3fa40e8a984d48156a271787ab8883f9893d51ec4b563b53");
    DesEcbDecryptInPlace(Bytes(text), 3, sameKey);
    EXPECT_EQ(text, plain);

    std::string block = plain.substr(0, 8);
    // DesCipher takes no key of its own and works with the one set here.
    EXPECT_EQ(DesSetKey(key), 0);
    EXPECT_EQ(DesCipher(Bytes(block), Bytes(block), 0, 3), 0);
    // A negative count decrypts. Three encryptions and two decryptions leave one, so the block
    // must equal the first eight bytes of the ECB result above.
    EXPECT_EQ(DesCipher(Bytes(block), Bytes(block), 0, -2), 0);
    EXPECT_EQ(ToHex(block), "3fa40e8a984d4815");

    DesCbcEncryptInPlace(Bytes(text), 3, key, iv);
    EXPECT_EQ(ToHex(text), "e5c7cdde872bf27c43e934008c389c0f683788499a7c05f6");
    DesCbcDecryptInPlace(Bytes(text), 3, key, iv);
    EXPECT_EQ(text, plain);
}

TEST(DesCryptTest, MissingTripleKeysAreTheFirst) {
    // openssl enc -des-ede3-cbc and -des-ede-cbc -nopad, both with IV 0102030405060708.
    static constexpr struct {
        int keyLength;
        const char* encrypted;
    } kCases[] = {
        {8, "74b44e3d06eb58c64b2bc189753f8b0a94588d87961bc922"},
        {16, "8c71b71b191353329da22ce5e30a88df705773bba14e1a8f"},
        {24, "d11e8007df914cc4b332abc5dab9bd9205a6025ad11aae48"},
    };
    const std::string plain = "Now is the time for all ";
    const std::string key = "first8!!second8!third8!!";
    const auto* keyBytes = reinterpret_cast<const std::uint8_t*>(key.data());
    const std::uint8_t iv[8] = {1, 2, 3, 4, 5, 6, 7, 8};
    for (const auto& c : kCases) {
        std::string text = plain;
        // With 8 bytes all three keys are the same, and encrypt, decrypt, encrypt comes down to
        // single DES. With 16 bytes the third key is the first again.
        TripleDesCbcEncryptInPlace(Bytes(text), 3, keyBytes, c.keyLength, iv);
        EXPECT_EQ(ToHex(text), c.encrypted);
        TripleDesCbcDecryptInPlace(Bytes(text), 3, keyBytes, c.keyLength, iv);
        EXPECT_EQ(text, plain);
    }
}

}  // namespace
