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

}  // namespace
