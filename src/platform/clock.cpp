#include "platform/clock.h"

#include <algorithm>
#include <ctime>

namespace platform {

namespace {

constexpr std::int64_t kMillisPerSecond = 1000;

// Seconds since 1970, rounded down so that times before it stay right.
std::time_t ToSeconds(std::int64_t millis) {
    return millis / kMillisPerSecond - (millis % kMillisPerSecond < 0 ? 1 : 0);
}

struct ZoneRules {
    int standardOffset;
    int daylightOffset;
};

// The system only tells the offset at a moment, and zones exist whose data call the winter the
// "daylight" half. So look at the coming year: the smaller offset is the standard one.
ZoneRules CurrentRules() {
    constexpr std::time_t kStep = 14 * 24 * 60 * 60;  // the shortest daylight change lasts a month
    constexpr int kSteps = 26;
    const std::time_t now = ToSeconds(NowMillis());
    ZoneRules rules{LocalOffsetNow(), LocalOffsetNow()};
    bool hasDaylightTime = false;
    for (int step = 0; step <= kSteps; ++step) {
        const std::time_t at = now + step * kStep;
        std::tm parts{};
        if (localtime_r(&at, &parts) == nullptr) {
            continue;
        }
        const int offset = static_cast<int>(parts.tm_gmtoff / 60);
        rules.standardOffset = std::min(rules.standardOffset, offset);
        rules.daylightOffset = std::max(rules.daylightOffset, offset);
        hasDaylightTime = hasDaylightTime || parts.tm_isdst > 0;
    }
    if (!hasDaylightTime) {
        rules.standardOffset = rules.daylightOffset = LocalOffsetNow();
    }
    return rules;
}

}  // namespace

std::int64_t NowMillis() {
    timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    return now.tv_sec * kMillisPerSecond + now.tv_nsec / 1'000'000;
}

int LocalOffsetNow() {
    int minutes = 0;
    return LocalOffsetAt(NowMillis(), &minutes) ? minutes : 0;
}

bool LocalOffsetAt(std::int64_t utcMillis, int* minutes) {
    const std::time_t seconds = ToSeconds(utcMillis);
    std::tm parts{};
    if (localtime_r(&seconds, &parts) == nullptr) {
        return false;
    }
    *minutes = static_cast<int>(parts.tm_gmtoff / 60);
    return true;
}

int StandardBias() {
    return -CurrentRules().standardOffset;
}

int DaylightBias() {
    const ZoneRules rules = CurrentRules();
    return rules.standardOffset - rules.daylightOffset;
}

}  // namespace platform
