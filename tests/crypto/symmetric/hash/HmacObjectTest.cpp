/*
 * Checks HmacObject against published MACs and in unusual states, and the functions that build the
 * key block on their own. Init takes the algorithm and key, Update and Final then make one MAC
 * after another with that key, and Compute does a whole message in one call. An unknown algorithm
 * is reported by the later calls with 2001.
 */
#include "crypto/symmetric/hash/HmacObject.h"

#include "crypto/VectorFile.h"

namespace {

class HmacObjectTest : public KernelsTest {};
ON_ALL_KERNELS(HmacObjectTest);

TEST_P(HmacObjectTest, GivesThePublishedMacs) {
    int count = 0;
    for (const VectorCase& vector : ReadVectorFile("crypto/hmac.rsp")) {
        SCOPED_TRACE(vector.place);
        const std::string key = vector.Bytes("KEY"), message = vector.Bytes("MSG");
        HmacObject hmac;
        hmac.Init(FindHashAlgorithmId(vector.Text("ALGORITHM")), key.data(),
                  static_cast<std::int64_t>(key.size()));
        // The second message shows that the key is still there.
        for (int round = 0; round < 2; round++) {
            // The first byte goes in alone, so the rest starts off a block boundary. The vectors
            // must therefore have messages of at least one byte.
            ASSERT_EQ(hmac.Update(message.data(), 1), 0);
            ASSERT_EQ(
                hmac.Update(message.data() + 1, static_cast<std::int64_t>(message.size()) - 1), 0);
            ASSERT_EQ(hmac.Final(), 0);
            // One vector is cut to half of its length.
            const std::string expected = vector.Text("MD");
            EXPECT_EQ(ToHex(hmac.digest).substr(0, expected.size()), expected);
        }
        count++;
    }
    EXPECT_GT(count, 40);
}

TEST(HmacObjectStateTest, FinalWithoutUpdateIsTheMacOfTheEmptyMessage) {
    HmacObject hmac;
    hmac.Init(2, "key", 3);
    ASSERT_EQ(hmac.Final(), 0);
    // openssl dgst -sha256 -hmac key /dev/null
    EXPECT_EQ(ToHex(hmac.digest),
              "5d5d139563c95b5967b9bd9a8c9b233a9dedb45072794cd232dc1b74832607d0");
}

TEST(HmacObjectStateTest, ComputeDropsABegunMessage) {
    HmacObject hmac;
    hmac.Init(2, "key", 3);
    ASSERT_EQ(hmac.Update("begun", 5), 0);
    ByteString mac;
    // The result equals the MAC of the empty message above, so nothing of "begun" has entered it.
    ASSERT_EQ(hmac.Compute(nullptr, 0, mac), 0);
    EXPECT_EQ(ToHex(mac), "5d5d139563c95b5967b9bd9a8c9b233a9dedb45072794cd232dc1b74832607d0");
}

TEST(HmacObjectStateTest, AnUnknownAlgorithmFailsAtTheFirstUse) {
    HmacObject hmac;
    hmac.Init(18, "key", 3);
    ByteString out;
    EXPECT_EQ(hmac.Update("abc", 3), 2001);
    EXPECT_EQ(hmac.Final(), 2001);
    EXPECT_EQ(hmac.PHash("seed", 10, out), 2001);
}

TEST(HmacKeyBlockTest, HoldsTheKeyOrItsDigest) {
    static constexpr struct {
        decltype(&HmacKeyBlockMd5) fill;
        // The SHA-512 block starts at byte 64 and is 128 long, which ends exactly at the 192 bytes
        // of the buffer.
        int start, length, digestLength;
        const char* digestStart;  // of 200 times "k", by Python and OpenSSL
    } kCases[] = {{HmacKeyBlockMd5, 0, 64, 16, "21209c4a0d85b3ec"},
                  {HmacKeyBlockSha1, 0, 64, 20, "72c09f65b5337e41"},
                  {HmacKeyBlockSha256, 0, 64, 32, "6d4f835d326c9832"},
                  {HmacKeyBlockSha512, 64, 128, 64, "355f30d9dfe0d780"},
                  {HmacKeyBlockRipemd160, 0, 64, 20, "09e5e381ef3a2796"}};
    const std::string key(200, 'k');
    for (const auto& c : kCases) {
        std::uint8_t buffer[192];
        // A view of the buffer made before it is filled; it shows the result of both calls below.
        const std::string_view block(reinterpret_cast<char*>(buffer) + c.start, c.length);
        EXPECT_EQ(c.fill(buffer, key.data(), c.length), buffer + c.start);
        EXPECT_EQ(block, key.substr(0, block.size()));
        // 200 bytes exceed every block length here, so the digest of the key replaces the key. The
        // zeros checked after it must overwrite what the first call left.
        c.fill(buffer, key.data(), 200);
        EXPECT_EQ(ToHex(block.substr(0, 8)), c.digestStart);
        EXPECT_EQ(block.substr(c.digestLength), std::string(c.length - c.digestLength, '\0'));
    }
}

}  // namespace
