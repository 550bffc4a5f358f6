#include "as2/receiver/payload/OpenedTexts.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

namespace {

using Known = OpenedTexts::Known;

OpenedText TextOf(int key, int mic, const char* ciphertext = "first") {
    const auto code = [](int number) { return ByteString(std::to_string(number)); };
    return {code(key), ByteString(ciphertext), code(mic), {}};
}

TEST(OpenedTextsTest, TheNewestStayAndFewOfOneMic) {
    constexpr int kMost = OpenedTexts::kMost, kMostOfOneMic = OpenedTexts::kMostOfOneMic;
    OpenedTexts texts;
    for (int number = 0; number < kMost; ++number) {
        ASSERT_EQ(texts.Enter(TextOf(number, number)), Known::Nothing);
    }
    EXPECT_EQ(texts.Enter(TextOf(0, 0, "second")), Known::AnotherText);
    EXPECT_EQ(texts.Enter(TextOf(0, 0)), Known::ThisText);
    // One text that is encrypted again and again.
    for (int number = 0; number < 2 * kMostOfOneMic; ++number) {
        EXPECT_EQ(texts.Enter(TextOf(kMost + number, -1)), Known::Nothing);
    }
    EXPECT_EQ(texts.Find(TextOf(kMostOfOneMic - 1, kMostOfOneMic - 1)), Known::Nothing);
    EXPECT_EQ(texts.Find(TextOf(kMostOfOneMic, kMostOfOneMic)), Known::ThisText);
    EXPECT_EQ(texts.Find(TextOf(kMost + kMostOfOneMic - 1, -1)), Known::Nothing);
    EXPECT_EQ(texts.Find(TextOf(kMost + kMostOfOneMic, -1)), Known::ThisText);
}

TEST(OpenedTextsTest, OneOfAllThreadsIsTheFirst) {
    OpenedTexts texts;
    std::atomic<int> first = 0;
    std::vector<std::thread> threads;
    for (const char* ciphertext : {"a", "b", "c", "d"}) {
        threads.emplace_back([&, ciphertext] {
            for (int key = 0; key < 1000; ++key) {
                first += texts.Enter(TextOf(key, key, ciphertext)) == Known::Nothing;
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(first, 1000);
}

#ifndef SANITIZED  // their allocator itself leaves its locks to the child as they were
// It must not wait for a lock that a thread of its parent held.
TEST(OpenedTextsTest, AForkedChildNotesTextsWhileItsParentDoes) {
    OpenedTexts& texts = OpenedTexts::OfProcess();
    std::atomic<bool> goesOn{true};
    const std::jthread other([&] {
        for (int key = 0; goesOn; ++key) {
            (void)texts.Enter(TextOf(key, key));
        }
    });
    int status = 0;
    for (int i = 0; i < 100 && status == 0; ++i) {
        const pid_t child = fork();
        if (child == 0) {
            alarm(20);
            _exit(texts.Enter(TextOf(-1, -1)) == Known::Nothing ? 0 : 1);
        }
        waitpid(child, &status, 0);
    }
    goesOn = false;
    EXPECT_EQ(status, 0);
}
#endif

}  // namespace
