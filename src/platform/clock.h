// Wall-clock time and the local time zone. Times are milliseconds since 1970-01-01 UTC.
#pragma once

#include <cstdint>

namespace platform {

std::int64_t NowMillis();

// Minutes to add to UTC to get local time: 60 for UTC+01:00.
int LocalOffsetNow();

// The same by the zone's own rules for that moment; false when the system rejects it.
bool LocalOffsetAt(std::int64_t utcMillis, int* minutes);

// Minutes to add to local standard time to get UTC: 300 for UTC-05:00.
int StandardBias();

// What daylight saving time adds to StandardBias(), usually -60; 0 where there is none.
int DaylightBias();

}  // namespace platform
