// Tells the unload of the library whether its static objects are still in use.
#pragma once

#include <atomic>

// Every instance holds one, from before its creation until it is gone.
class InstanceCount {
public:
    InstanceCount() { ++count_; }
    ~InstanceCount() { --count_; }
    InstanceCount(const InstanceCount&) = delete;
    InstanceCount& operator=(const InstanceCount&) = delete;

    // From now on no instance may begin. False while there is one.
    static bool Close() {
        isClosed_ = true;
        return count_ == 0;
    }
    static bool IsClosed() { return isClosed_; }

private:
    static inline std::atomic<int> count_{0};
    static inline std::atomic<bool> isClosed_{false};
};
