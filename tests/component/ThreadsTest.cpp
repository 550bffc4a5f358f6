// Instances are independent: eight threads work with their own ones at once, while one of them
// switches what the whole process shares.
#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "component/TestComponent.h"

namespace {

// Runs eight threads that each create, use and destroy 200 instances through the C interface,
// counting the rounds that gave the right event count and text. The shared counter is checked once
// all threads have joined.
constexpr int kThreads = 8;
constexpr int kRounds = 200;

// The parameter points to a local of the round, so the count needs no atomic.
int CountEvent(void* parameter, int, int, void**, int*) {
    ++*static_cast<int*>(parameter);
    return 0;
}

void Work(int thread, std::atomic<int>& rounds) {
    for (int i = 0; i < kRounds; ++i) {
        int events = 0;
        void* self = QuorvelEDI_TestComponent_Create(CountEvent, &events, nullptr, i % 2);
        const std::string text =
            std::to_string(thread) + " wrote a text of some length " + std::to_string(i);
        QuorvelEDI_TestComponent_Set(self, QUORVELEDI_TESTCOMPONENT_XPATH, 0, text.c_str(), 0);
        const char* setting = i % 2 == 0 ? "ZeroMemory=yes" : "ZeroMemory=no";
        void* arguments[2] = {const_cast<char*>(setting), nullptr};
        // Only thread 0 passes the setting; the others send a count of 0.
        QuorvelEDI_TestComponent_Do(self, QUORVELEDI_TESTCOMPONENT_DO_CONFIG, thread == 0 ? 1 : 0,
                                    arguments, nullptr, nullptr);
        QuorvelEDI_TestComponent_Do(self, QUORVELEDI_TESTCOMPONENT_DO_TELL, 0, nullptr, nullptr,
                                    nullptr);
        const void* read = QuorvelEDI_TestComponent_Get(
            self, QUORVELEDI_TESTCOMPONENT_XPATH + QUORVELEDI_WIDE, 0, nullptr, nullptr);
        // Widening char by char is enough because the text is plain ASCII.
        const std::u16string expected(text.begin(), text.end());
        // Tell raises the one expected event. The text is compared before Destroy, while its
        // instance still exists.
        if (events == 1 && static_cast<const char16_t*>(read) == expected) {
            ++rounds;
        }
        QuorvelEDI_TestComponent_Destroy(self);
    }
}

}  // namespace

TEST(ThreadsTest, InstancesAreIndependent) {
    std::atomic<int> rounds{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i) {
        // std::thread copies its arguments, so the shared counter needs std::ref.
        threads.emplace_back(Work, i, std::ref(rounds));
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(rounds, kThreads * kRounds);
}
