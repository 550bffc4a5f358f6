/*
 * Threads and forked processes share one counter file under a lock file, and a lost update would
 * show as a missing character in its final length. A second test kills a holder and then takes its
 * lock from another process.
 */
#include "runtime/io/FileLock.h"

#include <csignal>
#include <string>
#include <thread>

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "TempFolder.h"
#include "runtime/io/File.h"

namespace {

constexpr int kRounds = 100;

// Loses counts unless the lock keeps all others out.
void Count(const TempFolder& folder) {
    for (int round = 0; round < kRounds; ++round) {
        FileLock lock;
        if (lock.Acquire(folder.At(".lock")) == 0) {
            const std::string counts = folder.Content("counts");
            std::this_thread::yield();
            folder.Put("counts", counts + "x");
        }
    }
}

TEST(FileLockTest, ThreadsAndProcessesTakeTurns) {
    const TempFolder folder;
    // The fork comes before the second thread starts, so each process runs two loops, and 2 x 2 x
    // 100 rounds give the 400 characters expected below.
    const pid_t child = fork();
    std::thread other([&] { Count(folder); });
    Count(folder);
    other.join();
    if (child == 0) {
        _exit(0);
    }
    ASSERT_EQ(waitpid(child, nullptr, 0), child);
    EXPECT_EQ(folder.Content("counts").size(), 4u * kRounds);
}

TEST(FileLockTest, AKilledHolderGivesItBack) {
    const TempFolder folder;
    FileLock lock;
    EXPECT_EXIT(lock.Acquire(folder.At(".lock")) == 0 && raise(SIGKILL),
                testing::KilledBySignal(SIGKILL), "");
    EXPECT_EQ(lock.Acquire(folder.At(".lock")), 0);
    EXPECT_EQ(lock.Acquire(folder.At("none/.lock")), kFileCannotCreate);
}

}  // namespace
