/*
 * Converts between a count of milliseconds since 1970 and calendar parts, and writes parts as
 * text. The two basic conversions know no zone: a change of zone is an offset in minutes added to
 * the count or taken from it. Parts become a count only within the years 1 to 9999, and a count
 * outside them is clamped. The formatters all end in FormatPattern, which cuts the pattern into
 * runs of one repeated character and has AppendRun translate each run.
 */
#include "runtime/time/DateTime.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>

#include "runtime/text/TextHelpers.h"
#include "runtime/time/DateNames.h"

namespace {

constexpr std::int64_t kMillisPerMinute = 60'000;
constexpr std::int64_t kMillisPerHour = 60 * kMillisPerMinute;
constexpr std::int64_t kMillisPerDay = 24 * kMillisPerHour;
constexpr std::int64_t kFirstMillis = -62'135'596'800'000;  // 0001-01-01 00:00:00.000
constexpr std::int64_t kLastMillis = 253'402'300'799'999;   // 9999-12-31 23:59:59.999

// A platform that cannot tell the offset for that moment leaves the one in force now as the
// answer.
int LocalOffsetOf(std::int64_t utcMillis) {
    int minutes = 0;
    return platform::LocalOffsetAt(utcMillis, &minutes) ? minutes : platform::LocalOffsetNow();
}

// The offset in force at a local time. The first guess may lie on the other side of a change.
int OffsetAtLocalTime(const DateTimeParts& local) {
    std::int64_t millis = 0;
    // Parts that are no date have no moment of their own, so "zzz" is still written, with the
    // current offset.
    if (PartsToUnixMillis(local, millis) != 0) {
        return platform::LocalOffsetNow();
    }
    // The parts are first read as if they were UTC. Take a zone that goes from -300 to -240
    // minutes at 07:00 UTC: for 04:00 local time on that day the inner call sees 04:00 UTC and
    // gives -300, which leads to 09:00 UTC, and there the outer call finds the right -240.
    return LocalOffsetOf(millis - LocalOffsetOf(millis) * kMillisPerMinute);
}

// Going through the count makes carries come out right: 31 January 23:00 plus two hours is 1
// February 01:00. The weekday is filled in anew as well. On kBadDate the parts stay as they were.
int AddToDate(DateTimeParts& parts, std::int64_t millis) {
    std::int64_t moment = 0;
    RETURN_IF_ERROR(PartsToUnixMillis(parts, moment));
    UnixMillisToParts(moment + millis, parts);
    return 0;
}

// --- One function for each kind of run in a pattern. ---

struct PatternInput {
    const DateTimeParts& parts;
    const int* offset;  // of local time in minutes; null when it must be found from the parts
};

int HourOnTwelveHourClock(const DateTimeParts& parts) {
    return parts.hour > 12 ? parts.hour - 12 : parts.hour;
}

int AppendOffset(ByteString& out, const PatternInput& input) {
    const int offset = input.offset != nullptr ? *input.offset : OffsetAtLocalTime(input.parts);
    // The sign is written once and the digits come from the absolute value: -210 gives "-0330".
    const int minutes = std::abs(offset);
    RETURN_IF_ERROR(out.AppendChar(offset < 0 ? '-' : '+'));
    RETURN_IF_ERROR(AppendPaddedNumber(out, minutes / 60, 2));
    return AppendPaddedNumber(out, minutes % 60, 2);
}

// A run that stands for a number: it is appended with the width.
struct NumberRun {
    std::string_view run;
    int width;
    int (*value)(const DateTimeParts& parts);
};
// A run has to match in full, so its length counts: "yyy" is not in the table and ends up copied
// as it is.
constexpr NumberRun kNumberRuns[] = {
    {"yy", 2, [](const DateTimeParts& parts) { return parts.year % 100; }},
    {"yyyy", 4, [](const DateTimeParts& parts) { return parts.year; }},
    {"M", 0, [](const DateTimeParts& parts) { return parts.month; }},
    {"MM", 2, [](const DateTimeParts& parts) { return parts.month; }},
    {"d", 0, [](const DateTimeParts& parts) { return parts.day; }},
    {"dd", 2, [](const DateTimeParts& parts) { return parts.day; }},
    {"h", 0, HourOnTwelveHourClock},
    {"hh", 2, HourOnTwelveHourClock},
    {"H", 0, [](const DateTimeParts& parts) { return parts.hour; }},
    {"HH", 2, [](const DateTimeParts& parts) { return parts.hour; }},
    {"m", 0, [](const DateTimeParts& parts) { return parts.minute; }},
    {"mm", 2, [](const DateTimeParts& parts) { return parts.minute; }},
    {"s", 0, [](const DateTimeParts& parts) { return parts.second; }},
    {"ss", 2, [](const DateTimeParts& parts) { return parts.second; }},
    {"fff", 3, [](const DateTimeParts& parts) { return parts.milliseconds; }},
};

int AppendRun(ByteString& out, std::string_view run, const PatternInput& input) {
    const DateTimeParts& parts = input.parts;
    for (const NumberRun& number : kNumberRuns) {
        if (number.run == run) {
            return AppendPaddedNumber(out, number.value(parts), number.width);
        }
    }
    // A month or weekday out of range must not index the name tables; the run then falls through
    // to the end and its letters are copied.
    if (run == "MMM" && parts.month >= 1 && parts.month <= 12) {
        return out.Append(kMonthNames[parts.month - 1]);
    }
    if (run == "ddd" && parts.dayOfWeek >= 0 && parts.dayOfWeek <= 6) {
        return out.Append(kDayNames[parts.dayOfWeek]);
    }
    if (run == "tt") {
        return out.Append(parts.hour < 12 ? "AM" : "PM");
    }
    if (run == "zzz") {
        return AppendOffset(out, input);
    }
    // The parts hold nothing finer than milliseconds, so 45 ms gives "045000".
    if (run == "ffffff") {
        RETURN_IF_ERROR(AppendPaddedNumber(out, parts.milliseconds, 3));
        return out.Append("000");
    }
    return out.Append(run);
}

int FormatPattern(ByteString& out, std::string_view pattern, const PatternInput& input) {
    ByteString text;  // the pattern may lie in `out`
    while (!pattern.empty()) {
        // When the rest of the pattern is a single run, the search gives npos, which std::min
        // turns into the remaining size. "yyyy-MM" is cut into "yyyy", "-" and "MM".
        const std::size_t length = std::min(pattern.find_first_not_of(pattern[0]), pattern.size());
        RETURN_IF_ERROR(AppendRun(text, pattern.substr(0, length), input));
        pattern.remove_prefix(length);
    }
    // Only a complete text gets here; after a failure `out` still has its old content.
    out = std::move(text);
    return 0;
}

}  // namespace

std::int64_t UnixMillisToLocal(std::int64_t millis) {
    return millis + platform::LocalOffsetNow() * kMillisPerMinute;
}

std::int64_t LocalMillisToUnix(std::int64_t millis) {
    return millis - platform::LocalOffsetNow() * kMillisPerMinute;
}

// The clamp keeps the year in the range that PartsToUnixMillis accepts, so the resulting parts can
// be converted back.
void UnixMillisToParts(std::int64_t millis, DateTimeParts& parts) {
    using std::chrono::floor;
    const std::chrono::sys_time<std::chrono::milliseconds> moment{
        std::chrono::milliseconds(std::clamp(millis, kFirstMillis, kLastMillis))};
    // Rounding must go down, not towards zero: -1 ms belongs to 1969-12-31 at 23:59:59.999.
    // Truncation would give 1970-01-01 with a negative time of day.
    const auto midnight = floor<std::chrono::days>(moment);
    const std::chrono::year_month_day date(midnight);
    const std::chrono::hh_mm_ss time(moment - midnight);
    parts.year = static_cast<int>(date.year());
    parts.month = static_cast<int>(static_cast<unsigned>(date.month()));
    parts.day = static_cast<int>(static_cast<unsigned>(date.day()));
    parts.hour = static_cast<int>(time.hours().count());
    parts.minute = static_cast<int>(time.minutes().count());
    parts.second = static_cast<int>(time.seconds().count());
    parts.milliseconds = static_cast<int>(time.subseconds().count());
    parts.dayOfWeek = static_cast<int>(std::chrono::weekday(midnight).c_encoding());
}

// Ignores dayOfWeek and writes `millis` only on success. The ranges are tested before the chrono
// types are built, as those hold month and day in a byte and could turn a large number into a
// valid one. A leap second, 60, is refused.
int PartsToUnixMillis(const DateTimeParts& parts, std::int64_t& millis) {
    const auto isIn = [](int value, int first, int last) {
        return value >= first && value <= last;
    };
    if (!isIn(parts.year, 1, 9999) || !isIn(parts.month, 1, 12) || !isIn(parts.day, 1, 31) ||
        !isIn(parts.hour, 0, 23) || !isIn(parts.minute, 0, 59) || !isIn(parts.second, 0, 59) ||
        !isIn(parts.milliseconds, 0, 999)) {
        return kBadDate;
    }
    const std::chrono::year_month_day date{std::chrono::year(parts.year),
                                           std::chrono::month(static_cast<unsigned>(parts.month)),
                                           std::chrono::day(static_cast<unsigned>(parts.day))};
    // The ranges let 31 April and 29 February of a common year through; this test knows the length
    // of each month.
    if (!date.ok()) {
        return kBadDate;
    }
    const std::int64_t days = std::chrono::sys_days(date).time_since_epoch().count();
    // The 64-bit constants keep the large products out of int. 1970-01-02 01:00 gives 86,400,000 +
    // 3,600,000 = 90,000,000.
    millis = days * kMillisPerDay + parts.hour * kMillisPerHour + parts.minute * kMillisPerMinute +
             parts.second * 1000 + parts.milliseconds;
    return 0;
}

void GetUtcTimeParts(DateTimeParts& parts) {
    UnixMillisToParts(GetUnixTimeMillis(), parts);
}

bool UtcToLocalTimeParts(DateTimeParts& parts, bool exact) {
    std::int64_t millis = 0;
    if (PartsToUnixMillis(parts, millis) != 0) {
        return false;
    }
    const int offset = exact ? LocalOffsetOf(millis) : platform::LocalOffsetNow();
    UnixMillisToParts(millis + offset * kMillisPerMinute, parts);
    return true;
}

void GetUtcOffset(int& hours, int& minutes) {
    // The bias counts the other way round, hence the minus. Division truncates and the remainder
    // takes the sign of the dividend, so a bias of 210 gives -3 hours and -30 minutes.
    const int offset = -platform::StandardBias();
    hours = offset / 60;
    minutes = offset % 60;
}

int AddHoursToDate(DateTimeParts& parts, int hours) {
    // The constant is 64 bits wide, and so is the product; large counts of hours do not overflow
    // an int.
    return AddToDate(parts, hours * kMillisPerHour);
}

int AddMinutesToDate(DateTimeParts& parts, int minutes) {
    return AddToDate(parts, minutes * kMillisPerMinute);
}

int FormatDateTime(ByteString& out, std::string_view pattern, const DateTimeParts& parts) {
    return FormatPattern(out, pattern, {parts, nullptr});
}

// Takes the parts by value, so the caller keeps its weekday. With -1 a "ddd" in the pattern stays
// as letters.
int FormatDateTimeNoWeekday(ByteString& out, std::string_view pattern, DateTimeParts parts) {
    parts.dayOfWeek = -1;
    return FormatDateTime(out, pattern, parts);
}

int FormatDateTimeNoMs(ByteString& out, std::string_view pattern, DateTimeParts parts) {
    parts.milliseconds = 0;
    return FormatDateTimeNoWeekday(out, pattern, parts);
}

int FormatLocalTimeParts(std::string_view pattern, ByteString& out) {
    const std::int64_t now = GetUnixTimeMillis();
    const int offset = LocalOffsetOf(now);
    DateTimeParts parts;
    UnixMillisToParts(now + offset * kMillisPerMinute, parts);
    // The offset goes along because local time alone is ambiguous in the hour that is repeated
    // when clocks go back; "zzz" then agrees with the shift made above.
    return FormatPattern(out, pattern, {parts, &offset});
}

int FormatDateOffsetDays(std::int64_t days, std::string_view pattern, ByteString& out) {
    constexpr std::int64_t kMostDays = 10'000 * 366;  // beyond all years, and small as a product
    DateTimeParts parts;
    UnixMillisToParts(GetUnixTimeMillis() + std::clamp(days, -kMostDays, kMostDays) * kMillisPerDay,
                      parts);
    return FormatDateTimeNoMs(out, pattern, parts);
}

int FormatUtcNowHttpDate(ByteString& out) {
    DateTimeParts now;
    GetUtcTimeParts(now);
    RETURN_IF_ERROR(FormatDateTime(out, "ddd, dd MMM yyyy HH:mm:ss", now));
    // This cannot be part of the pattern, where the "M" would be replaced by the month: in March
    // it would read "G3T".
    return out.Append(" GMT");
}

int AppendPaddedNumber(ByteString& out, int number, int width) {
    switch (width) {
        case 0:
            return out.AppendInt(number);
        case 2:
        case 3:
        case 4:
            // The width is a minimum, so longer numbers are not cut: 7 with width 3 gives "007",
            // 1234 with width 2 stays "1234".
            return out.AppendFormat("%0*d", width, number);
        default:
            return 0;
    }
}

const char* ResolveDateHeader(bool automaticDate, ByteString& value) {
    // Only the bare "*" is filled in. Afterwards the value is "*" with a date, so later calls
    // return that same date.
    if (automaticDate && value.Equals("*")) {
        DateTimeParts now;
        ByteString date;
        GetUtcTimeParts(now);
        // Without memory the message goes out undated, which the next server mends.
        if (FormatDateTime(date, "ddd, d MMM yyyy HH:mm:ss", now) == 0 &&
            date.Append(" GMT") == 0) {
            (void)value.AppendString(date);
        }
    }
    // The pointer leads into `value` and lasts only while that stays unchanged. A "*" that was not
    // filled in gives the empty text.
    return value.StartsWith("*") ? value.Data() + 1 : value.Data();
}

bool ParseCompactDateTime(std::string_view text, DateTimeParts& parts) {
    if (text.size() < 14) {
        return false;
    }
    const auto read = [&text](std::size_t start, std::size_t count) {
        // The copy puts a NUL behind the field; without it StrToInt would read on into the digits
        // of the next one.
        return StrToInt(ByteString(text.substr(start, count)).Data());
    };
    // Numbers are stored as read, without a test of their ranges; PartsToUnixMillis makes that
    // test. Milliseconds stay 0 and the weekday -1 unless set later.
    parts = {read(0, 4), read(4, 2), read(6, 2), read(8, 2), read(10, 2), read(12, 2)};
    if (text.size() >= 16 && text[14] == '.') {
        parts.milliseconds = read(15, text.size());
    }
    return true;
}
