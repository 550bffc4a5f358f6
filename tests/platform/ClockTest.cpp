/*
 * Checks the local offset at a given instant and the two biases of a zone. Each test sets TZ for
 * the whole process through UseZone and must put UTC0 back at its end, or later tests would run in
 * its zone.
 */
#include "platform/clock.h"

#include <cstdlib>
#include <ctime>

#include <gtest/gtest.h>

namespace {

constexpr std::int64_t kJanuary2024 = 1'704'067'200'000;
constexpr std::int64_t kJuly2024 = 1'719'792'000'000;

void UseZone(const char* rules) {
    setenv("TZ", rules, 1);
    tzset();
}

TEST(ClockTest, FollowsTheRulesOfTheZone) {
    // Offsets count minutes east of UTC, biases minutes west. In daylight time the offset is minus
    // the sum of both biases: for EST5EDT, -(300 - 60) = -240.
    static constexpr struct {
        const char* zone;
        int january, july, standardBias, daylightBias;
    } kCases[] = {
        {"UTC0", 0, 0, 0, 0},
        {"EST5EDT,M3.2.0,M11.1.0", -300, -240, 300, -60},
        {"AEST-10AEDT,M10.1.0,M4.1.0/3", 660, 600, -600, -60},  // summer in January
        {"<+0530>-5:30", 330, 330, -330, 0},
        {"IST-1GMT0,M10.5.0,M3.5.0/1", 0, 60, 0, -60},  // Ireland's winter is its daylight time
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.zone);
        UseZone(c.zone);
        // No case expects 1, so a result that was not written shows up.
        int minutes = 1;
        EXPECT_TRUE(platform::LocalOffsetAt(kJanuary2024, &minutes));
        EXPECT_EQ(minutes, c.january);
        EXPECT_TRUE(platform::LocalOffsetAt(kJuly2024, &minutes));
        EXPECT_EQ(minutes, c.july);
        EXPECT_EQ(platform::StandardBias(), c.standardBias);
        EXPECT_EQ(platform::DaylightBias(), c.daylightBias);
    }
    UseZone("UTC0");
}

TEST(ClockTest, ChangesTheOffsetToTheMillisecond) {
    UseZone("EST5EDT,M3.2.0,M11.1.0");
    constexpr std::int64_t kSpringForward = 1'710'054'000'000;  // 2024-03-10 07:00 UTC
    int minutes = 0;
    EXPECT_TRUE(platform::LocalOffsetAt(kSpringForward - 1, &minutes));
    EXPECT_EQ(minutes, -300);
    EXPECT_TRUE(platform::LocalOffsetAt(kSpringForward, &minutes));
    EXPECT_EQ(minutes, -240);
    UseZone("UTC0");
}

}  // namespace
