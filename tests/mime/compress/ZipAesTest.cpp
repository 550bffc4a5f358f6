/*
 * Checks the key derivation, counter mode and CBC mode for encrypted ZIP entries against data from
 * other programs. The first test takes a stored entry apart and goes from password to keys, to the
 * authentication code and to the text. The second compares both cipher states with openssl, above
 * all where the counter carries and where input ends inside a block.
 */
#include "mime/compress/ZipAes.h"

#include "crypto/symmetric/hash/HmacObject.h"
#include "mime/MimeTestTools.h"
#include "runtime/ByteOrder.h"
#include "runtime/io/FileHelpers.h"

namespace {

// bsdtar --format zip --options zip:encryption=aes128,zip:compression=store --passphrase pw
TEST(ZipAesTest, OpensAnEntryOfAnotherProgram) {
    constexpr std::string_view kText = "An entry that is longer than two blocks of AES.\n";
    ByteString zip;
    ASSERT_EQ(ReadWholeFile(TEST_DATA "/mime/aes128.zip", zip), 0);
    // The local header has 30 fixed bytes, with the lengths of name and extra field at 26 and 28.
    // Then come 8 bytes of salt, 2 to verify the password, the data and 10 of authentication code.
    const std::string_view entry =
        zip.View().substr(30 + LoadLittle<std::uint16_t>(zip.Data() + 26) +
                          LoadLittle<std::uint16_t>(zip.Data() + 28));
    ZipAesKeys keys;
    ASSERT_EQ(
        keys.Derive("other", entry.substr(0, 8), 16) | keys.Derive("pw", entry.substr(0, 8), 16),
        0);
    EXPECT_EQ(keys.PasswordVerification(), entry.substr(8, 2));

    std::string data(entry.substr(10, kText.size()));
    HmacObject hmac;
    // The code covers the encrypted bytes, so it has to be computed before Crypt() changes them in
    // place. Only the first 10 of the 20 bytes of SHA-1 are stored.
    hmac.Init(FindHashAlgorithmId("SHA1"), keys.HmacKey().data(), 16);
    ASSERT_EQ(hmac.Update(data.data(), std::ssize(data)) | hmac.Final(), 0);
    EXPECT_TRUE(hmac.digest.StartsWith(entry.substr(10 + kText.size(), 10)));

    AesCtrState counter;
    ASSERT_EQ(counter.Start(keys.AesKey()), 0);
    ASSERT_EQ(counter.Crypt(std::span(data).first(16)), 0);
    // Continues with the second counter value; a restart would garble everything after the first
    // block.
    ASSERT_EQ(counter.Crypt(std::span(data).subspan(16)), 0);
    EXPECT_EQ(data, kText);

    ASSERT_EQ(keys.SetPassword("pw", 8, 16), 0);
    const std::string first(keys.AesKey());
    // The same password gives another key, since each call takes a new salt.
    ASSERT_EQ(keys.SetPassword("pw", 8, 16), 0);
    EXPECT_NE(keys.AesKey(), first);
}

TEST(ZipAesTest, AgreesWithOpenSsl) {
    const std::string key(24, '\x11');
    const std::string hexKey(48, '1');
    std::string stream(256 * 16, '\0');
    AesCtrState counter;
    ASSERT_EQ(counter.Start(key), 0);
    ASSERT_EQ(counter.Crypt(stream), 0);
    std::string block256(16, '\0');  // the counter has carried into its second byte
    // The counter starts at 1 with its lowest byte first, so the block at index 255 uses 256, the
    // bytes 00 01. Zeros as input leave the bare key stream.
    block256[1] = 1;
    EXPECT_EQ(stream.substr(255 * 16),
              Filter({"openssl", "enc", "-aes-192-ecb", "-nopad", "-K", hexKey}, block256));

    // The last byte is the padding length: 1 is right, while 0 and 17 lie outside 1 to 16.
    for (const auto& [last, code] : {std::pair{'\x01', 0}, {'\x00', 2004}, {'\x11', 2004}}) {
        const std::string plain = Noise(63);
        std::string sealed = Filter(
            {"openssl", "enc", "-aes-192-cbc", "-nopad", "-K", hexKey, "-iv", hexKey.substr(0, 32)},
            plain + last);
        AesCbcState cbc;
        std::size_t done = 0;
        ByteString rest;
        ASSERT_EQ(cbc.Start(key, key.substr(0, 16)), 0);
        // Of 40 bytes only the two whole blocks are decrypted, so done is 32.
        ASSERT_EQ(cbc.DecryptBlocks(std::span(sealed).first(40), done), 0);
        EXPECT_EQ(sealed.substr(0, done), plain.substr(0, 32));
        // 31 bytes are no whole number of blocks. The refusal must not disturb the chaining value,
        // which the next call needs.
        EXPECT_EQ(cbc.DecryptPadded(sealed.substr(done + 1), rest), 2003);
        EXPECT_EQ(cbc.DecryptPadded(sealed.substr(done), rest), code);
        EXPECT_EQ(rest.View(), code == 0 ? plain.substr(32) : "");
    }
}

}  // namespace
