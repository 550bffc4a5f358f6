// Times as milliseconds since 1970-01-01 00:00 UTC and as calendar parts, and their texts.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/clock.h"
#include "runtime/ByteString.h"

inline constexpr int kBadDate = 303;

// A date of the calendar and its time of day, in whatever zone the caller means.
struct DateTimeParts {
    int year = 1970;
    int month = 1;
    int day = 1;
    int hour = 0;
    int minute = 0;
    int second = 0;
    int milliseconds = 0;
    int dayOfWeek = -1;  // 0 is Sunday, -1 unknown; only texts need it
};

inline std::int64_t GetUnixTimeMillis() {
    return platform::NowMillis();
}
// Since 1601-01-01 UTC, as hosts count file times.
inline std::int64_t GetSystemTimeMillis() {
    return platform::NowMillis() + 11'644'473'600'000;
}

// Shift by the offset that is in force now, whatever the date.
std::int64_t UnixMillisToLocal(std::int64_t millis);
std::int64_t LocalMillisToUnix(std::int64_t millis);

// Without any change of zone. Times outside the years 1 to 9999 give the nearest one inside.
void UnixMillisToParts(std::int64_t millis, DateTimeParts& parts);
// kBadDate for a date that the calendar lacks, such as 31 February.
[[nodiscard]] int PartsToUnixMillis(const DateTimeParts& parts, std::int64_t& millis);

void GetUtcTimeParts(DateTimeParts& parts);
// With `exact`, by the zone's rules for that date, else by the offset in force now. False, with the
// parts unchanged, for a date that the calendar lacks.
bool UtcToLocalTimeParts(DateTimeParts& parts, bool exact);
// The standard offset of the local zone, without daylight saving time; both have its sign.
void GetUtcOffset(int& hours, int& minutes);
[[nodiscard]] int AddHoursToDate(DateTimeParts& parts, int hours);
[[nodiscard]] int AddMinutesToDate(DateTimeParts& parts, int minutes);

// --- Texts. They replace the content of `out`. ---

// Runs of a letter stand for a part: yyyy yy M MM MMM d dd ddd h hh (12-hour clock) H HH m mm s ss
// fff ffffff tt zzz. All other characters are copied, quotes too. "zzz" is the local offset at the
// moment that the parts name as local time.
[[nodiscard]] int FormatDateTime(ByteString& out, std::string_view pattern,
                                 const DateTimeParts& parts);
[[nodiscard]] int FormatDateTimeNoWeekday(ByteString& out, std::string_view pattern,
                                          DateTimeParts parts);
[[nodiscard]] int FormatDateTimeNoMs(ByteString& out, std::string_view pattern,
                                     DateTimeParts parts);
// The current local time.
[[nodiscard]] int FormatLocalTimeParts(std::string_view pattern, ByteString& out);
// The current UTC time, moved by the days.
[[nodiscard]] int FormatDateOffsetDays(std::int64_t days, std::string_view pattern,
                                       ByteString& out);
// As in "Tue, 05 Mar 2024 14:07:09 GMT" (RFC 9110, section 5.6.7).
[[nodiscard]] int FormatUtcNowHttpDate(ByteString& out);
// Widths 2 to 4 fill with zeros, 0 writes the bare number; other widths write nothing.
[[nodiscard]] int AppendPaddedNumber(ByteString& out, int number, int width);

// The Date header of a message. With automatic dates the value "*" becomes "*" and the current
// date, which then stays; the text comes without the "*".
const char* ResolveDateHeader(bool automaticDate, ByteString& value);

// Reads "yyyyMMddHHmmss", maybe with "." and milliseconds; false for a shorter text.
bool ParseCompactDateTime(std::string_view text, DateTimeParts& parts);
