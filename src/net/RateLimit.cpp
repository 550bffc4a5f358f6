#include "net/RateLimit.h"

#include <algorithm>

std::size_t RateLimit::Allowance(std::int64_t bytesPerSecond, std::uint64_t now) {
    constexpr std::uint64_t kLongestPauseMillis = 60000;
    if (now < ReadyAt(bytesPerSecond)) {
        return 0;
    }
    if (bytes_ == 0 || now - lastSend_ > kLongestPauseMillis) {
        bytes_ = 0;
        windowStart_ = now;
    }
    return static_cast<std::size_t>(std::max<std::int64_t>(bytesPerSecond / 10, 1));
}

void RateLimit::Count(std::size_t bytes, std::uint64_t now) {
    bytes_ += bytes;
    lastSend_ = now;
}

std::uint64_t RateLimit::ReadyAt(std::int64_t bytesPerSecond) const {
    return windowStart_ + bytes_ * 1000 / static_cast<std::uint64_t>(bytesPerSecond);
}
