// How often a peer may renegotiate on one connection. Each time costs us far more than the peer.
#pragma once

#include <cstdint>

#include "platform/system.h"

class RenegotiationLimit {
public:
    static constexpr int kMostPerMinute = 10;
    static constexpr char kExceeded[] = "The peer renegotiates too often.";

    bool AllowsOneMore() {
        if (const std::uint64_t now = platform::Ticks(); now - minuteStart_ >= 60'000) {
            minuteStart_ = now;
            count_ = 0;
        }
        return ++count_ <= kMostPerMinute;
    }

private:
    std::uint64_t minuteStart_ = 0;
    int count_ = 0;
};
