// Keeps the average rate of a sender under a limit. Times are ticks.
#pragma once

#include <cstddef>
#include <cstdint>

class RateLimit {
public:
    // How many bytes may go now at a limit above 0: none before ReadyAt, then a tenth of a
    // second's worth, so that the system's buffers do not swallow a whole transfer at once.
    std::size_t Allowance(std::int64_t bytesPerSecond, std::uint64_t now);
    void Count(std::size_t bytes, std::uint64_t now);
    // When the rate will be down to the limit.
    std::uint64_t ReadyAt(std::int64_t bytesPerSecond) const;

private:
    std::uint64_t bytes_ = 0;
    std::uint64_t windowStart_ = 0;
    std::uint64_t lastSend_ = 0;
};
