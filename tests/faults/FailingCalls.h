// Makes one system call of the shared library fail, or one or more allocations, so that a job can
// be run with each of them failing in turn. The program's own calls, and those of peers on its
// threads, never fail.
//
//     for (FailingCalls calls; calls.Next();) {
//         // prepare what the job needs
//         const int code = calls.Run([&] { return host.Call(...); });
//         // calls.Name() has failed, or in the last round none
//     }
#pragma once

#include <functional>
#include <string>
#include <vector>

#include <gtest/gtest.h>

class FailingCalls {
public:
    // A shortage also takes the memory for the way out of the first failure.
    enum class Kind { System, Memory, Shortage };
    explicit FailingCalls(Kind kind) : kind_(kind) {}
    // Those that this build can make fail: sanitizers bring an allocator of their own.
    static std::vector<Kind> Kinds();
    static std::string NameOf(const testing::TestParamInfo<Kind>& each) {
        static constexpr const char* kNames[] = {"SystemCalls", "Allocations", "Shortages"};
        return kNames[static_cast<int>(each.param)];
    }

    // False after the round in which nothing was left to fail.
    bool Next();
    // One call of each round fails in here.
    int Run(const std::function<int()>& job);
    // "write 17": the function, and its place among all calls; empty when none has failed.
    const std::string& Name() const { return name_; }
    // For a round that has run in a child process.
    void TakeName(std::string name) { name_ = std::move(name); }

private:
    Kind kind_;
    int number_ = 0;
    std::string name_;
};
