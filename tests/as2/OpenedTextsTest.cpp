/*
 * Checks the memory of texts that were already opened, in which a key belongs to the ciphertext
 * that first came with it. The tests cover which entries are forgotten when it is full, that
 * threads racing for one key get a single winner, and that a forked child can use it while a
 * thread of the parent is writing.
 */
#include "as2/receiver/payload/OpenedTexts.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

namespace {

// True when the key was new or came with the same ciphertext before, and false when another
// ciphertext already holds it.
bool Enter(OpenedTexts& texts, int key, int mic, const char* ciphertext = "first") {
    OpenedText text;
    text.keys.emplace_back(std::to_string(key));
    text.ciphertext = ByteString(ciphertext);
    text.mic = ByteString(std::to_string(mic));
    return !texts.Enter(text, "");
}

bool IsKnown(const OpenedTexts& texts, int key) {
    return texts.Find(ByteString(std::to_string(key)), "").has_value();
}

TEST(OpenedTextsTest, TheNewestStayAndFewOfOneMic) {
    constexpr int kMost = OpenedTexts::kMost, kMostOfOneMic = OpenedTexts::kMostOfOneMic;
    OpenedTexts texts;
    for (int number = 0; number < kMost; ++number) {
        ASSERT_TRUE(Enter(texts, number, number));
    }
    EXPECT_FALSE(Enter(texts, 0, 0, "second"));
    // Entering key 0 again does not make it newer. Otherwise it would outlive key kMostOfOneMic,
    // which must still be known below.
    EXPECT_TRUE(Enter(texts, 0, 0));
    // One text that is encrypted again and again.
    for (int number = 0; number < 2 * kMostOfOneMic; ++number) {
        // The first kMostOfOneMic of these push out the oldest entries, keys 0 to kMostOfOneMic -
        // 1. From then on each one pushes out the oldest of its own mic, so the other texts are
        // safe from the flood.
        EXPECT_TRUE(Enter(texts, kMost + number, -1));
    }
    EXPECT_FALSE(IsKnown(texts, kMostOfOneMic - 1));
    EXPECT_TRUE(IsKnown(texts, kMostOfOneMic));
    EXPECT_FALSE(IsKnown(texts, kMost + kMostOfOneMic - 1));
    EXPECT_TRUE(IsKnown(texts, kMost + kMostOfOneMic));
}

TEST(OpenedTextsTest, OneOfAllThreadsIsTheFirst) {
    OpenedTexts texts;
    std::atomic<int> first = 0;
    std::vector<std::thread> threads;
    for (const char* ciphertext : {"a", "b", "c", "d"}) {
        threads.emplace_back([&, ciphertext] {
            for (int key = 0; key < 1000; ++key) {
                // Adds 1 for a win. Four threads try each of the 1000 keys with ciphertexts of
                // their own, so 4000 calls must give 1000 wins.
                first += Enter(texts, key, key, ciphertext);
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
            (void)Enter(texts, key, key);
        }
    });
    int status = 0;
    // Forks many times, since a single fork may miss the moment at which the other thread is
    // inside Enter.
    for (int i = 0; i < 100 && status == 0; ++i) {
        const pid_t child = fork();
        if (child == 0) {
            // A child that hangs is killed by the signal, which makes status nonzero and ends the
            // loop.
            alarm(20);
            // _exit leaves out the exit handlers and buffered output that the child has copied
            // from its parent.
            _exit(Enter(texts, -1, -1) ? 0 : 1);
        }
        waitpid(child, &status, 0);
    }
    // Must come before the end of the scope, where the jthread joins: its loop ends by this flag
    // alone.
    goesOn = false;
    EXPECT_EQ(status, 0);
}
#endif

}  // namespace
