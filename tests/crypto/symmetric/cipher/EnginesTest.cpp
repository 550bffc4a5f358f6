// What Cipher does not reach: settings that it leaves alone, and what SSH takes from the engines.
#include "crypto/VectorFile.h"
#include "crypto/symmetric/aes/AesHelpers.h"
#include "crypto/symmetric/block/Tea.h"
#include "crypto/symmetric/stream/ChaCha20Poly1305.h"
#include "crypto/symmetric/stream/Salsa20.h"

namespace {

// The view is copied into a std::string first, since AppendHexDecoded takes a C string and a
// string_view need not end in a null. The result is built from a view with its length, so decoded
// zero bytes are kept.
std::string FromHex(std::string_view hex) {
    ByteString bytes;
    EXPECT_EQ(bytes.AppendHexDecoded(std::string(hex).c_str()), 0);
    return std::string(bytes.View());
}

// The pointer leads into the string's own buffer, so the string must outlive its use. A temporary
// binds to this overload and lives until the end of the full expression, which is enough for a
// SetKey that reads its key during the call.
const std::uint8_t* BytesOf(const std::string& text) {
    return reinterpret_cast<const std::uint8_t*>(text.data());
}
std::uint8_t* BytesOf(std::string& text) {
    return reinterpret_cast<std::uint8_t*>(text.data());
}

// Takes the engine by value, so settings made by the caller, such as the block length of Xxtea,
// arrive with the copy. Both directions work in place on one buffer: decryption starts from what
// encryption left there and has to bring back the plain text. Texts are compared as lower-case
// hex.
template <class Engine>
void ExpectBlock(Engine engine, std::string_view key, std::string_view plain,
                 std::string_view encrypted) {
    engine.SetKey(BytesOf(FromHex(key)), 16);
    std::string block = FromHex(plain);
    engine.EncryptBlock(BytesOf(block), BytesOf(block));
    EXPECT_EQ(ToHex(block), encrypted);
    engine.DecryptBlock(BytesOf(block), BytesOf(block));
    EXPECT_EQ(ToHex(block), plain);
}

constexpr std::string_view kZeroKey = "00000000000000000000000000000000";
constexpr std::string_view kCountingKey = "000102030405060708090a0b0c0d0e0f";

TEST(TeaTest, ThePublishedSettingsGiveThePublishedBlocks) {
    ExpectBlock(Tea(32), kZeroKey, "0000000000000000", "41ea3a0a94baa940");
    ExpectBlock(Xtea(32, Xtea::Mixing::Published), kCountingKey, "4142434445464748",
                "497df3d072612cb5");
    ExpectBlock(Xtea(32, Xtea::Mixing::Published), kZeroKey, "4141414141414141",
                "ed23375a821a8c2d");
}

TEST(TeaTest, XxteaGivesThePublishedBlocks) {
    static constexpr struct {
        std::string_view key, plain, encrypted;
    } kCases[] = {
        {kZeroKey, "0000000000000000", "053704ab575d8c80"},
        // Made by the package xxtea-node, whose words are little-endian.
        {"362514037a695847bead9c8b02f1e0cf", "583b1e0100000004", "e68821fa89c8b09c"},
        {"362514037a695847bead9c8b02f1e0cf", "583b1e01ccaf9275402306e9b4977a5d00000010",
         "1c8c1a7f662bec304666222c7ca91fb0467cc8ad"},
    };
    for (const auto& c : kCases) {
        Xxtea cipher;
        // Two hex digits make one byte, so 16 digits give a block of 8 bytes and 40 digits one of
        // 20. The length has to be set before the cipher is copied into ExpectBlock.
        cipher.SetBlockLength(static_cast<int>(c.plain.size() / 2));
        ExpectBlock(cipher, c.key, c.plain, c.encrypted);
    }
}

TEST(Salsa20Test, ThePlainFormAndFewerRoundsWork) {
    // From the eSTREAM test vectors, set 1, vector 0.
    const std::string key = FromHex("80000000000000000000000000000000"), nonce(8, '\0');
    static constexpr struct {
        int rounds;
        const char* keystream;
    } kCases[] = {{20, "4dfa5e481da23ea0"}, {12, "fc207dbfc76c5e17"}, {8, "a9c9f888ab552a2d"}};
    for (const auto& c : kCases) {
        Salsa20 cipher;
        // Crypt combines its input with the keystream by XOR, so eight zero bytes turn into the
        // first eight bytes of the keystream itself. The string is made anew for each case, as
        // Crypt overwrites it.
        std::string bytes(8, '\0');
        ASSERT_EQ(cipher.Init(BytesOf(key), 16, BytesOf(nonce), 8, Salsa20::Nonce::Plain, c.rounds),
                  0);
        cipher.Crypt(BytesOf(bytes), BytesOf(bytes), bytes.size());
        EXPECT_EQ(ToHex(bytes), c.keystream);
        // A round count of 10 is refused with 3002, although 8 and 12 on either side of it are
        // accepted.
        EXPECT_EQ(cipher.Init(BytesOf(key), 16, BytesOf(nonce), 8, Salsa20::Nonce::Plain, 10),
                  3002);
    }
}

// Two keys are in play: the header key encrypts only the four length bytes, the other key encrypts
// the packet and makes the tag. The packet number serves as the nonce for both. The length 0x28 is
// 40, the number of bytes in the packet.
TEST(ChaCha20Poly1305Test, SshPacketsHaveAnEncryptedLengthAndAPlainTag) {
    // A packet made with libsodium's ChaCha20 and Poly1305.
    const std::string key =
        FromHex("ce6d8c434d717a3f9011c39343c48c228b6d729e30b828b80b243ea66f01ea47");
    const std::string headerKey =
        FromHex("e48c1ee41014ef38f77296aea9756f6a900f72580e89d9bf208c2d39ccc7d173");
    const std::string number = FromHex("0000000000000005");
    std::string length = FromHex("00000028");
    std::string packet =
        FromHex("1cbea88024f444dce8e861ae6139ce5490632708e065648767970b0820b569d50687b553a1b59c35");

    ChaCha20Poly1305 cipher;
    ASSERT_EQ(cipher.SetHeaderKey(BytesOf(headerKey), 32, BytesOf(number)), 0);
    cipher.CryptLength(BytesOf(length));
    EXPECT_EQ(ToHex(length), "25bc9934");
    ASSERT_EQ(cipher.Init(BytesOf(key), 32, BytesOf(number), 8, ChaCha20Poly1305::TagForm::Ssh), 0);
    // By now the length holds its encrypted bytes, 25bc9934, and it is these that the tag covers.
    // Adding the data before CryptLength would give another tag.
    cipher.AddData(BytesOf(length), 4);
    cipher.Encrypt(BytesOf(packet), BytesOf(packet), packet.size());
    EXPECT_EQ(ToHex(packet),
              "3e0d4451b0057ac22096ff7b58fe55113e6c491e247898633ebc23b0168c5d118be7e0eb7c9a0031");
    std::uint8_t tag[16];
    cipher.Finish(tag);
    EXPECT_EQ(ToHex(std::string_view(reinterpret_cast<char*>(tag), 16)),
              "1679149ff3fc075c1808625ff6173b2d");
}

// These helpers take the key length in bits, 128, where the engines above take 16 bytes. The text
// has 24 bytes, a block and a half, which CFB handles without padding, so the length stays as it
// is.
TEST(AesHelpersTest, BuffersAreTransformedInPlace) {
    const std::string key = FromHex("2b7e151628aed2a6abf7158809cf4f3c");
    const std::string iv = FromHex("000102030405060708090a0b0c0d0e0f");
    const std::string plain = FromHex("6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c");
    // NIST SP 800-38A, F.3.13 and F.1.1; the padded block by openssl enc -aes-128-ecb.
    std::string text = plain;
    AesCfbEncryptInPlace(BytesOf(text), text.size(), BytesOf(key), 128, BytesOf(iv));
    EXPECT_EQ(ToHex(text), "3b3fd92eb72dad20333449f8e83cfb4ac8a64537a0b3a93f");
    // The IV string is const and still holds its first value, so decryption starts from the same
    // state as encryption did.
    AesCfbDecryptInPlace(BytesOf(text), text.size(), BytesOf(key), 128, BytesOf(iv));
    EXPECT_EQ(text, plain);

    std::size_t length = 16;
    // Padding adds a whole block when the input already fills its blocks, so 16 bytes become 32.
    // The caller provides that room; the 16 zero bytes are there to be overwritten.
    text = plain.substr(0, 16) + std::string(16, '\0');
    AesEcbEncryptPadded(BytesOf(text), length, BytesOf(key), 128);
    EXPECT_EQ(length, 32u);
    EXPECT_EQ(ToHex(text), "3ad77bb40d7a3660a89ecaf32466ef97a254be88e037ddd9d79fb6411c3f9df8");
    std::string block = text.substr(0, 16);
    // Decrypts a single block without looking at padding, so the first block can be checked apart
    // from the padded whole.
    AesDecryptBlock(BytesOf(block), BytesOf(key), 128);
    EXPECT_EQ(block, plain.substr(0, 16));
    AesEcbDecryptPadded(BytesOf(text), length, BytesOf(key), 128);
    EXPECT_EQ(length, 16u);

    // The last byte of the first block, 0x2a, is no padding.
    text = FromHex("3ad77bb40d7a3660a89ecaf32466ef97");
    // Read as a padding length, 0x2a would be 42, more than a block of 16. The call then leaves
    // the length at 16 instead of shortening it.
    AesEcbDecryptPadded(BytesOf(text), length, BytesOf(key), 128);
    EXPECT_EQ(length, 16u);
}

TEST(AesHelpersTest, GcmInOneCallWipesWhatHasAWrongTag) {
    // The GCM submission, test case 4.
    const std::string key = FromHex("feffe9928665731c6d6a8f9467308308");
    const std::string iv = FromHex("cafebabefacedbaddecaf888");
    const std::string data = FromHex("feedfacedeadbeeffeedfacedeadbeefabaddad2");
    const std::string plain = FromHex(
        "d9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a72"
        "1c3c0c95956809532fcf0e2449a6b525b16aedf5aa0de657ba637b39");
    std::string text = plain;
    Gcm gcm;
    gcm.SetKey(BytesOf(key), 16);
    // The message points into text for both input and output, so the calls below work in place.
    // Later assignments to text have the same 60 bytes, and the test relies on the buffer staying
    // where it is.
    const GcmMessage message = {iv, data, BytesOf(text), BytesOf(text), text.size()};
    std::string tag(12, '\0');
    ASSERT_EQ(GcmEncryptOneShot(gcm, message, BytesOf(tag), 12), 0);
    EXPECT_EQ(ToHex(tag), "5bc94fbc3221a5db94fae95a");
    // Decryption overwrites text, so the encrypted bytes are kept for the second attempt with the
    // damaged tag.
    const std::string encrypted = text;
    ASSERT_EQ(GcmDecryptOneShot(gcm, message, BytesOf(tag), 12), 0);
    EXPECT_EQ(text, plain);
    text = encrypted;
    // One bit of the last tag byte changes, 5a to 5b, so a comparison that stopped short of the
    // twelfth byte would be noticed. The call must return 1000 and leave zeros where the plain
    // text would have been.
    tag[11] ^= 1;
    EXPECT_EQ(GcmDecryptOneShot(gcm, message, BytesOf(tag), 12), 1000);
    EXPECT_EQ(text, std::string(60, '\0'));

    const GcmMessage withoutIv = {"", data, BytesOf(text), BytesOf(text), text.size()};
    EXPECT_EQ(GcmEncryptOneShot(gcm, withoutIv, BytesOf(tag), 12), 2006);
    EXPECT_EQ(GcmDecryptOneShot(gcm, withoutIv, BytesOf(tag), 12), 2006);
}

// The IV and the data are cut at nothing, inside a block, at 12 bytes, at a block of 16 and past
// two blocks. The wrong calls in between must return -1 without disturbing the message, since the
// final text and tag are the same for every cut.
TEST(GcmTest, TakesIvAndAdditionalDataInPiecesAndInOrder) {
    const std::string key(16, 'k'), iv(37, 'i'), data(45, 'a');
    for (const std::size_t cut : {0, 5, 12, 16, 35}) {
        std::string text = "hello", tag(16, '\0');
        Gcm gcm;
        gcm.SetKey(BytesOf(key), 16);
        // Both pieces start at the beginning of iv, which works because its 37 bytes are all
        // equal. It also makes the order in which the operands of | run irrelevant.
        EXPECT_EQ(gcm.SetIv(BytesOf(iv), cut) | gcm.SetIv(BytesOf(iv), iv.size() - cut), 0);
        // Encrypting is refused until additional data has been added, and the text must remain
        // "hello" for the later call.
        EXPECT_EQ(gcm.Encrypt(BytesOf(text), BytesOf(text), 5), -1);
        EXPECT_EQ(gcm.AddData(BytesOf(data), cut) | gcm.AddData(BytesOf(data), 45 - cut), 0);
        EXPECT_EQ(gcm.SetIv(BytesOf(iv), 1), -1);
        EXPECT_EQ(gcm.Finish(BytesOf(tag)), -1);
        EXPECT_EQ(gcm.Encrypt(BytesOf(text), BytesOf(text), 5), 0);
        // Once encryption has begun, further additional data is refused, and after Finish so is
        // further encryption.
        EXPECT_EQ(gcm.AddData(BytesOf(data), 1), -1);
        EXPECT_EQ(gcm.Finish(BytesOf(tag)), 0);
        EXPECT_EQ(ToHex(text + tag), "54b8dc4fa757c06a9c8ca732a7286305d7f6e19ad1");  // by Node
        EXPECT_EQ(gcm.Encrypt(BytesOf(text), BytesOf(text), 5), -1);
    }
}

TEST(StreamCipherTest, KeystreamsStartAtAnyBlock) {
    // Block 0x300000005, by libsodium.
    const std::string key(32, 'k'), nonce(24, 'n');
    std::string first(8, '\0'), second(8, '\0');
    ChaCha20 chaCha;
    // ChaCha20 takes the block number in two halves, 3 and 5, that is 3 * 2^32 + 5. Salsa20 below
    // takes the same number in one piece. A counter that dropped its upper half would start at
    // block 5 and fail both checks.
    ASSERT_EQ(chaCha.SetKey(BytesOf(key), 32, BytesOf(nonce), 8, 3, 5), 0);
    chaCha.Crypt(BytesOf(first), BytesOf(first), 8);
    EXPECT_EQ(ToHex(first), "58610fea00f0d793");
    Salsa20 salsa;
    ASSERT_EQ(
        salsa.Init(BytesOf(key), 32, BytesOf(nonce), 24, Salsa20::Nonce::Extended, 20, 0x300000005),
        0);
    salsa.Crypt(BytesOf(second), BytesOf(second), 8);
    EXPECT_EQ(ToHex(second), "661998dcbaa74724");
}

}  // namespace
