// All components of one process side by side, and again and again.
#include <gtest/gtest.h>
#include <malloc.h>

#include <cstdlib>
#include <filesystem>
#include <thread>
#include <vector>

#include "components/whole/Job.h"

namespace {

std::vector<Job> AllJobs() {
    return {EdiJob(),      CertificateJob(), MllpJob(true), MllpJob(false), SftpJob(),
            FtpJob(false), FtpJob(true),     MailJob(),     As2Job()};
}

// More rounds by hand: WHOLE_LIBRARY_ROUNDS=1000.
int Rounds(int usual) {
    const char* wanted = std::getenv("WHOLE_LIBRARY_ROUNDS");
    // Text that is not a number becomes 0 with atoi, and then no round is run.
    return wanted == nullptr ? usual : std::atoi(wanted);
}

TEST(WholeLibraryTest, ThreadsWorkSideBySide) {
    const std::vector<Job> jobs = AllJobs();
    std::vector<std::thread> threads;
    for (const Job& job : jobs) {
        // The reference leads to an element of `jobs`, which lives until all threads are joined.
        threads.emplace_back([&job] {
            for (int round = 0; round < Rounds(5); ++round) {
                job.round();
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
}

struct Holdings {
    std::ptrdiff_t descriptors = 0;
    std::size_t bytes = 0;
};
Holdings Held() {
    // The iterator has a descriptor open itself, which counts equally before and after.
    const std::filesystem::directory_iterator open("/proc/self/fd");
    // The second figure holds large blocks, which malloc maps one by one outside its heap.
    return {std::distance(open, {}), mallinfo2().uordblks + mallinfo2().hblkhd};
}

// Memory that is kept for the next connection, by libssl too, levels off after some 100 rounds.
TEST(WholeLibraryTest, RoundsLeaveNothingBehind) {
    for (const Job& job : AllJobs()) {
        const auto run = [&](int rounds) {
            for (int round = 0; round < rounds; ++round) {
                job.round();
            }
            return Held();
        };
        // These rounds let caches fill and things be set up once, so that they do not count as
        // growth.
        const Holdings before = run(5);
        const Holdings after = run(Rounds(20));
        EXPECT_EQ(after.descriptors, before.descriptors) << job.name;
        // If memory has shrunk, the unsigned difference wraps around, and the cast turns it into a
        // negative number, which passes.
        const auto growth = static_cast<std::ptrdiff_t>(after.bytes - before.bytes);
        // The limit is for all rounds together: with 20 of them, 10,000 bytes a round reach it.
        EXPECT_LT(growth, 200'000) << job.name;
    }
}

}  // namespace
