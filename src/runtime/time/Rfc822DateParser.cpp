/*
 * Reads a date such as "Tue, 05 Mar 2024 14:07:09 -0500" and writes it as local time. Parse has
 * SplitFields cut the header into texts, ReadFields check them and turn them into parts, and
 * ParseZone find the offset that leads to UTC, from where ToLocal goes on to the local zone. The
 * first step that fails ends the parse with its code. ParseZone is the one step that stores an
 * error text of its own; otherwise ErrorText falls back to a general sentence.
 */
#include "runtime/time/Rfc822DateParser.h"

#include <algorithm>

#include "runtime/text/TextHelpers.h"
#include "runtime/text/Tokenizer.h"
#include "runtime/time/DateNames.h"

namespace {

constexpr std::int64_t kMillisPerMinute = 60'000;

struct NamedZone {
    std::string_view name;
    int hours;
};
// The letters have the signs that RFC 822 gave them.
constexpr NamedZone kZones[] = {
    {"UT", 0},   {"UTC", 0},  {"GMT", 0},  {"Z", 0},    {"EDT", -4}, {"EST", -5},
    {"CDT", -5}, {"CST", -6}, {"MDT", -6}, {"MST", -7}, {"PDT", -7}, {"PST", -8},
    {"A", -1},   {"B", -2},   {"C", -3},   {"D", -4},   {"E", -5},   {"F", -6},
    {"G", -7},   {"H", -8},   {"I", -9},   {"K", -10},  {"L", -11},  {"M", -12},
    {"N", 1},    {"O", 2},    {"P", 3},    {"Q", 4},    {"R", 5},    {"S", 6},
    {"T", 7},    {"U", 8},    {"V", 9},    {"W", 10},   {"X", 11},   {"Y", 12}};

// Digits after an optional sign.
bool IsSignedDecimal(std::string_view text) {
    if (text.starts_with('-') || text.starts_with('+')) {
        text.remove_prefix(1);
    }
    return !text.empty() && std::all_of(text.begin(), text.end(), IsAsciiDigit);
}

bool ReadNumber(const ByteString& text, int first, int last, int& value) {
    value = StrToInt(text.Data());
    // StrToInt stops at the first byte that is no digit and would take "12x" as 12, so the whole
    // text is tested too. `value` is written even when the result is false.
    return IsSignedDecimal(text.View()) && value >= first && value <= last;
}

// The position of the name in the list, or -1.
template <std::size_t kCount>
int FindName(const std::string_view (&names)[kCount], std::string_view name) {
    // The case has to match: "mar" is not found.
    const auto* found = std::find(std::begin(names), std::end(names), name);
    return found == std::end(names) ? -1 : static_cast<int>(found - std::begin(names));
}

// The fields of the header, as texts.
struct Fields {
    ByteString dayName, day, month, year, hour, minute, second, zone;
};

int SplitFields(std::string_view text, Fields& fields) {
    Tokenizer tokens;
    RETURN_IF_ERROR(tokens.SetText(text, " ,:"));
    RETURN_IF_ERROR(fields.day.AssignStr(tokens.NextToken()));
    // A first token that is no number must be the optional weekday; the day is then the next
    // token.
    if (!IsSignedDecimal(fields.day.View())) {
        fields.dayName = std::move(fields.day);
        RETURN_IF_ERROR(fields.day.AssignStr(tokens.NextToken()));
    }
    for (ByteString* field : {&fields.month, &fields.year, &fields.hour, &fields.minute}) {
        RETURN_IF_ERROR(field->AssignStr(tokens.NextToken()));
    }
    // A single colon means a time without seconds, as in "14:07 GMT". Taking another token there
    // would read the zone as the seconds.
    const bool hasSeconds = std::count(text.begin(), text.end(), ':') != 1;
    RETURN_IF_ERROR(fields.second.AssignStr(hasSeconds ? tokens.NextToken() : "0"));
    // A token that is missing comes as the empty text. ParseZone takes an empty zone as UTC, while
    // ReadNumber refuses an empty number.
    return fields.zone.AssignStr(tokens.NextToken());
}

int ReadFields(const Fields& fields, DateTimeParts& parts) {
    // FindName gives -1 for an unknown name, which becomes month 0 and fails the test below.
    parts.month = FindName(kMonthNames, fields.month.View()) + 1;
    const bool isGood =
        (fields.dayName.IsEmpty() || FindName(kDayNames, fields.dayName.View()) >= 0) &&
        parts.month > 0 && ReadNumber(fields.day, 1, 31, parts.day) && fields.year.Length() == 4 &&
        ReadNumber(fields.year, 1900, 9999, parts.year) &&
        ReadNumber(fields.hour, 0, 24, parts.hour) &&
        ReadNumber(fields.minute, 0, 59, parts.minute) &&
        ReadNumber(fields.second, 0, 59, parts.second);
    return isGood ? 0 : kBadDate;
}

// Whether the rules of 1987 to 2006 put the time into daylight saving: from the first Sunday in
// April to the last in October.
bool IsEarlierUsDst(std::int64_t millis) {
    DateTimeParts parts;
    UnixMillisToParts(millis, parts);
    const int sunday = parts.day - parts.dayOfWeek;  // may lie in the month before
    if (parts.month == 4) {
        // Steps of seven days lead from any Sunday to the first one of the month. On Friday 1
        // April 2005 `sunday` is 1 - 5 = -4, and (-4 + 6) % 7 + 1 = 3. As `sunday` is at least -5,
        // the remainder is not negative.
        const int firstSunday = (sunday + 6) % 7 + 1;
        return parts.day > firstSunday || (parts.day == firstSunday && parts.hour >= 2);
    }
    if (parts.month == 10) {
        // Adds as many whole weeks as still fit into 31 days: on Monday 10 October 2005, 9 + 22 /
        // 7 * 7 = 30.
        const int lastSunday = sunday + (31 - sunday) / 7 * 7;
        return parts.day < lastSunday || (parts.day == lastSunday && parts.hour < 2);
    }
    return parts.month > 4 && parts.month < 10;
}

}  // namespace

void Rfc822DateParser::Reset() {
    result_.Clear();
    error_.Clear();
    extendedRules_ = true;
}

const char* Rfc822DateParser::ErrorText() const {
    return error_.IsEmpty() ? "Input date is not RFC822 compliant." : error_.Data();
}

int Rfc822DateParser::ParseZone(std::string_view zone, int& offsetMinutes) {
    offsetMinutes = 0;
    if (zone.empty()) {
        return 0;
    }
    for (const NamedZone& named : kZones) {
        if (named.name == zone) {
            offsetMinutes = named.hours * 60;
            return 0;
        }
    }
    const int sign = zone[0] == '-' ? -1 : 1;
    if (zone[0] == '-' || zone[0] == '+') {
        zone.remove_prefix(1);
    }
    // The sign is handled apart from the digits so that it covers hours and minutes alike: "-0330"
    // gives 330, then -(3 * 60 + 30) = -210.
    const int value = StrToInt(ByteString(zone).Data());
    // Exactly four digits count, with minutes up to 59. The test for a negative value catches a
    // second minus sign.
    if (zone.size() != 4 || !IsSignedDecimal(zone) || value < 0 || value % 100 > 59) {
        RETURN_IF_ERROR(error_.Assign("Invalid offset or timezone abbreviation."));
        return kBadDate;
    }
    offsetMinutes = sign * (value / 100 * 60 + value % 100);
    return 0;
}

std::int64_t Rfc822DateParser::ToLocal(std::int64_t utcMillis, std::int64_t statedMillis) const {
    int offset = 0;
    // Also goes on to the older rules below when the platform does not know the offset for that
    // moment.
    if (extendedRules_ && platform::LocalOffsetAt(utcMillis, &offset)) {
        return utcMillis + offset * kMillisPerMinute;
    }
    const int isDst = IsEarlierUsDst(statedMillis) ? 1 : 0;
    const int isDstNow = IsEarlierUsDst(GetUnixTimeMillis()) ? 1 : 0;
    // UnixMillisToLocal adds the offset of today, so only a difference in daylight saving between
    // then and now needs correcting. With a daylight bias of -60, a summer date read in winter has
    // 1 - 0 and gets 60 minutes added; if both are in the same half, nothing changes.
    return UnixMillisToLocal(utcMillis) -
           (isDst - isDstNow) * platform::DaylightBias() * kMillisPerMinute;
}

int Rfc822DateParser::Parse(std::string_view text) {
    result_.Clear();
    error_.Clear();
    Fields fields;
    DateTimeParts parts;
    int offsetMinutes = 0;
    std::int64_t stated = 0;
    RETURN_IF_ERROR(SplitFields(text, fields));
    RETURN_IF_ERROR(ReadFields(fields, parts));
    RETURN_IF_ERROR(ParseZone(fields.zone.View(), offsetMinutes));
    RETURN_IF_ERROR(PartsToUnixMillis(parts, stated));
    // The zone's offset is subtracted to reach UTC: 14:07 at -0500 is 14:07 + 5:00 = 19:07.
    UnixMillisToParts(ToLocal(stated - offsetMinutes * kMillisPerMinute, stated), parts);
    return FormatDateTime(result_, "MM/dd/yyyy HH:mm:ss", parts);
}
