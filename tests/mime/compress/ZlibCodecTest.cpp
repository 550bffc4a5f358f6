/*
 * Sends blocks through a compressing and a decompressing codec and checks that each arrives at
 * once, that the parts join to one zlib stream, and that output stays within a limit. An ended or
 * failed codec refuses work until Reset(), so the order of the calls matters.
 */
#include "mime/compress/ZlibCodec.h"

#include "mime/MimeTestTools.h"

namespace {

constexpr std::int64_t kNoLimit = 1 << 30;

TEST(ZlibCodecTest, EachBlockCanBeReadAsSoonAsItIsThere) {
    ZlibCodec sender;
    ZlibCodec receiver;
    std::string plain;
    std::string stream;
    std::string_view packed;
    std::string_view unpacked;
    for (const std::string& block :
         {Noise(10), Noise(0), Noise(0), Noise(200'000), Noise(99'000, 2)}) {
        ASSERT_EQ(sender.Compress(block, packed), 0);
        // The limit is exactly the size of the block, even 0 for an empty one: reaching it is no
        // error.
        ASSERT_EQ(receiver.Decompress(packed, std::ssize(block), unpacked), 0);
        EXPECT_TRUE(unpacked == block);
        plain += block;
        stream += packed;
    }
    EXPECT_FALSE(receiver.IsFinished());
    ASSERT_EQ(sender.Finish(packed), 0);
    stream += packed;
    // Finish() adds only the end of the stream, so no output needs to be allowed.
    ASSERT_EQ(receiver.Decompress(packed, 0, unpacked), 0);
    EXPECT_TRUE(receiver.IsFinished());
    EXPECT_TRUE(Python("write(zlib.decompress(data))", stream) == plain);

    EXPECT_EQ(sender.Compress("late", packed), 609);
    EXPECT_EQ(receiver.Decompress("late", kNoLimit, unpacked), 609);
    sender.Reset();
    sender.SetLevel(10);
    // Levels end at 9. The refusal does not spoil the codec, which works with level 0 without
    // another Reset().
    EXPECT_EQ(sender.Compress("x", packed), 508);
    sender.SetLevel(0);
    ASSERT_EQ(sender.Compress(std::string(1000, 'x'), packed), 0);
    // Level 0 stores, so the frame makes the output longer than its input.
    EXPECT_GT(packed.size(), 1000u);
}

TEST(ZlibCodecTest, ABombComesInStepsOrMeetsTheLimit) {
    const std::string bomb = Python("write(zlib.compress(bytes(100_000_000), 1))");
    ZlibCodec codec;
    std::string_view step;
    EXPECT_EQ(codec.Decompress(bomb, 35'000, step), 609);
    // The error stays, even with no new input.
    EXPECT_EQ(codec.Decompress("", 35'000, step), 609);

    codec.Reset();
    codec.SetCompressedInput(bomb);
    const std::string zeros(65536, '\0');
    std::size_t total = 0;
    do {
        ASSERT_EQ(codec.DecompressStep(step), 0);
        // Also bounds the step, since a longer one than 65536 bytes could not be the start of
        // zeros.
        ASSERT_TRUE(zeros.starts_with(step));
        total += step.size();
    } while (!step.empty());
    EXPECT_EQ(total, 100'000'000u);
    EXPECT_TRUE(codec.IsFinished());
}

}  // namespace
