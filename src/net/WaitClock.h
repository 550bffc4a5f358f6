// The time-out and the idle time-out of one socket object, with their deadlines in ticks.
#pragma once

#include <algorithm>
#include <cstdint>

#include "platform/system.h"

inline constexpr std::uint64_t kNever = UINT64_MAX;

class WaitClock {
public:
    static constexpr int kLongestTimeout = 2147483;

    // In seconds or in milliseconds, as the owner counts; 0 is none.
    int timeout = 0;
    int idleTimeout = 0;
    std::uint64_t deadline = kNever;
    std::uint64_t idleDeadline = kNever;

    // A negative time has passed at once.
    static std::uint64_t After(int time, bool inMilliseconds) {
        const auto count = static_cast<std::uint64_t>(std::max(time, 0));
        return time == 0 ? kNever : platform::Ticks() + count * (inMilliseconds ? 1 : 1000);
    }

    void Start(bool inMilliseconds) {
        idleDeadline = After(std::max(idleTimeout, 0), inMilliseconds);
        deadline = After(timeout, inMilliseconds);
    }
    // After a change of the time-out. Merely cleared, the deadline would leave a running wait
    // without any.
    void RenewDeadline(bool inMilliseconds) {
        deadline = deadline == kNever ? kNever : After(timeout, inMilliseconds);
    }
};
