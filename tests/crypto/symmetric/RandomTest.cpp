/*
 * Checks two sources of random data: Rand repeats its sequence after SeedRand, while RandomBytes
 * gives new bytes with each call.
 */
#include "crypto/symmetric/Random.h"

#include <gtest/gtest.h>

namespace {

TEST(RandomTest, TheSharedSequenceIsTheOneThatStoredFilesKnow) {
    SeedRand(0);
    EXPECT_EQ(Rand(), 2531011u);
    ByteString bytes;
    ASSERT_EQ(RandomBytes(7, bytes), 0);  // does not draw on the sequence
    EXPECT_EQ(Rand(), 505908858u);
}

TEST(RandomTest, RandomBytesFillTheWholeString) {
    ByteString first, second;
    ASSERT_EQ(RandomBytes(40, first), 0);
    ASSERT_EQ(RandomBytes(40, second), 0);
    EXPECT_EQ(first.Length(), 40);
    EXPECT_FALSE(first.Equals(second));
    // The last eight of the 40 bytes must not still be zero.
    EXPECT_NE(first.View().substr(32), std::string_view("\0\0\0\0\0\0\0\0", 8));
}

}  // namespace
