// What a fork means for the library: the child gets copies of all instances, and shares the files
// and connections behind them with its parent.
#pragma once

#include <atomic>

namespace platform {

// What remembers another number than the present one is a copy.
class ForkCount {
public:
    static int Number() { return number_.load(std::memory_order_relaxed); }
    static void Begin();  // when the library is loaded

private:
    static inline std::atomic<int> number_{0};
};

// Runs `before` ahead of every fork, and `after` behind it, in both processes. A lock that is held
// meanwhile is free in the child, and what it guards is whole. False without memory for that.
bool AroundForks(void (*before)(), void (*after)());

// Destroys a child's copy of what its parent goes on using: while one of these exists, this thread
// writes, moves, removes and unlocks no file, and sockets only give their descriptors back.
class CopyRemoval {
public:
    explicit CopyRemoval(bool isCopy);
    CopyRemoval(const CopyRemoval&) = delete;
    CopyRemoval& operator=(const CopyRemoval&) = delete;
    ~CopyRemoval();

    static bool IsUnderWay();

private:
    const bool before_;
};

}  // namespace platform
