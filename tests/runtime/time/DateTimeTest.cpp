/*
 * Checks how dates are read, moved to local time, calculated with and written, and how GUIDs
 * become text. There are two ways to local time: the mail date parser goes straight to a local
 * text, while a compact stamp fills DateTimeParts, which UtcToLocalTimeParts changes in place and
 * FormatDateTime writes out. Local results depend on the TZ variable of the whole process, so a
 * test that needs a zone has to set it before it parses or formats.
 */
#include "runtime/time/DateTime.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <regex>
#include <string>

#include "runtime/text/GuidText.h"
#include "runtime/time/Rfc822DateParser.h"

namespace {

// Rules as texts, so that the tests need no zone data.
constexpr char kUtc[] = "UTC0";
// In these rules the offset counts westwards, so EST5 is five hours behind UTC. M3.2.0 is the
// second Sunday of March, at 02:00 local time unless another hour is given.
constexpr char kNewYork[] = "EST5EDT,M3.2.0,M11.1.0";
constexpr char kKolkata[] = "IST-5:30";
// A negative offset lies east of UTC. Week 5 means the last such weekday of the month, and "/3"
// puts the change at 03:00.
constexpr char kBerlin[] = "CET-1CEST,M3.5.0,M10.5.0/3";
// In the south summer time begins in October and ends in April, so it spans the turn of the year.
constexpr char kSydney[] = "AEST-10AEDT,M10.1.0,M4.1.0/3";

// Sets TZ for a test and puts UTC back after each one, since the variable would otherwise carry
// over into whichever test runs next.
class DateTimeTest : public testing::Test {
protected:
    static void UseZone(const char* rules) {
        setenv("TZ", rules, 1);
        // Makes the C library take over the changed variable; setting it alone need not have an
        // effect.
        tzset();
    }
    void TearDown() override { UseZone(kUtc); }
};

std::string Formatted(std::string_view pattern, const DateTimeParts& parts) {
    ByteString text;
    EXPECT_EQ(FormatDateTime(text, pattern, parts), 0);
    return std::string(text.View());
}

// Around the changes of 2024, as `date -d` tells them for the named zones. The offset is left out
// where a local time happens twice.
constexpr struct {
    // Rows come in pairs one second apart around a change. In New York 06:59:59 UTC is 01:59:59
    // and 07:00:00 is 03:00:00, as the hour from 02:00 is skipped. In autumn 06:00:00 UTC goes
    // back to 01:00:00.
    const char *zone, *utc, *local, *offset;
} kMoments[] = {
    {kUtc, "Sun, 31 Dec 2023 23:59:59", "12/31/2023 23:59:59", "+0000"},
    {kNewYork, "Sun, 10 Mar 2024 05:59:59", "03/10/2024 00:59:59", "-0500"},
    {kNewYork, "Sun, 10 Mar 2024 06:59:59", "03/10/2024 01:59:59", "-0500"},
    {kNewYork, "Sun, 10 Mar 2024 07:00:00", "03/10/2024 03:00:00", "-0400"},
    {kNewYork, "Sun, 10 Mar 2024 08:00:00", "03/10/2024 04:00:00", "-0400"},
    {kNewYork, "Sun, 03 Nov 2024 04:59:59", "11/03/2024 00:59:59", "-0400"},
    {kNewYork, "Sun, 03 Nov 2024 05:59:59", "11/03/2024 01:59:59", nullptr},
    {kNewYork, "Sun, 03 Nov 2024 06:00:00", "11/03/2024 01:00:00", nullptr},
    {kNewYork, "Sun, 03 Nov 2024 07:00:00", "11/03/2024 02:00:00", "-0500"},
    {kKolkata, "Sun, 30 Jun 2024 18:29:59", "06/30/2024 23:59:59", "+0530"},
    {kBerlin, "Sat, 30 Mar 2024 23:59:59", "03/31/2024 00:59:59", "+0100"},
    {kBerlin, "Sun, 31 Mar 2024 00:59:59", "03/31/2024 01:59:59", "+0100"},
    {kBerlin, "Sun, 31 Mar 2024 01:00:00", "03/31/2024 03:00:00", "+0200"},
    {kBerlin, "Sat, 26 Oct 2024 23:59:59", "10/27/2024 01:59:59", "+0200"},
    {kBerlin, "Sun, 27 Oct 2024 00:59:59", "10/27/2024 02:59:59", nullptr},
    {kBerlin, "Sun, 27 Oct 2024 01:00:00", "10/27/2024 02:00:00", nullptr},
    {kBerlin, "Sun, 27 Oct 2024 02:00:00", "10/27/2024 03:00:00", "+0100"},
    {kSydney, "Sat, 06 Apr 2024 14:59:59", "04/07/2024 01:59:59", "+1100"},
    {kSydney, "Sat, 06 Apr 2024 15:59:59", "04/07/2024 02:59:59", nullptr},
    {kSydney, "Sat, 06 Apr 2024 16:00:00", "04/07/2024 02:00:00", nullptr},
    {kSydney, "Sat, 06 Apr 2024 17:00:00", "04/07/2024 03:00:00", "+1000"},
    {kSydney, "Sat, 05 Oct 2024 15:59:59", "10/06/2024 01:59:59", "+1000"},
    {kSydney, "Sat, 05 Oct 2024 16:00:00", "10/06/2024 03:00:00", "+1100"},
};

TEST_F(DateTimeTest, FollowsTheZoneAroundItsChanges) {
    for (const auto& moment : kMoments) {
        SCOPED_TRACE(testing::Message() << moment.zone << " at " << moment.utc);
        UseZone(moment.zone);
        Rfc822DateParser parser;
        ASSERT_EQ(parser.Parse(moment.utc), 0);
        EXPECT_STREQ(parser.ResultText().Data(), moment.local);

        // The compact form of the same texts, to reach the other way to local time.
        UseZone(kUtc);
        // Under UTC the parser returns the time unchanged, which turns the mail date into digits
        // without a second table.
        ASSERT_EQ(parser.Parse(moment.utc), 0);
        const std::string utc(parser.ResultText().View());
        DateTimeParts parts;
        // Rearranges the fields: "03/10/2024 06:59:59" becomes "20240310065959".
        ASSERT_TRUE(ParseCompactDateTime(utc.substr(6, 4) + utc.substr(0, 2) + utc.substr(3, 2) +
                                             utc.substr(11, 2) + utc.substr(14, 2) + utc.substr(17),
                                         parts));
        // The zone has to be back in place before the conversion, and also for "zzz", which takes
        // its offset from the current zone.
        UseZone(moment.zone);
        ASSERT_TRUE(UtcToLocalTimeParts(parts, true));
        EXPECT_EQ(Formatted("MM/dd/yyyy HH:mm:ss", parts), moment.local);
        if (moment.offset != nullptr) {
            EXPECT_EQ(Formatted("zzz", parts), moment.offset);
        }
    }
}

// An offset is subtracted to reach UTC: 08:12:31 -0330 becomes 11:42:31, and 01:12:31 +0200 on 1
// January falls into the previous year. Month and zone names must match in case, the year needs
// four digits, and an offset may not have 60 minutes. Missing seconds count as 0.
TEST_F(DateTimeTest, ReadsTheFormsOfMailDates) {
    static constexpr char kNotCompliant[] = "Input date is not RFC822 compliant.";
    static constexpr char kBadZone[] = "Invalid offset or timezone abbreviation.";
    static constexpr struct {
        const char *text, *result, *error;
    } kCases[] = {
        {"Tue, 15 Nov 1994 08:12:31 GMT", "11/15/1994 08:12:31", ""},
        {"15 Nov 1994 08:12:31", "11/15/1994 08:12:31", ""},
        {"15 Nov 1994 08:12:31 -0330", "11/15/1994 11:42:31", ""},
        {"1 Jan 1995 01:12:31 +0200", "12/31/1994 23:12:31", ""},
        {"15 Nov 1994 08:12:31 PDT", "11/15/1994 15:12:31", ""},
        {"15 Nov 1994 08:12:31 Y", "11/14/1994 20:12:31", ""},
        {"15 Nov 1994 08:12:31 +0560", "", kBadZone},
        {"15 Nov 1994 08:12:31 gmt", "", kBadZone},
        {"15 Nov 1994 08:12:31 --100", "", kBadZone},
        {"15 nov 1994 08:12:31 GMT", "", kNotCompliant},
        {"Die, 15 Nov 1994 08:12:31 GMT", "", kNotCompliant},
        {"15 Nov 94 08:12:31 GMT", "", kNotCompliant},
        {"31 Feb 1994 08:12:31 GMT", "", kNotCompliant},
        {"15 Nov 1994 24:12:31 GMT", "", kNotCompliant},
        {"15 Nov 1994 08:12 GMT", "11/15/1994 08:12:00", ""},
        {"Tue, 15 Nov 1994 08:12 +0200", "11/15/1994 06:12:00", ""},
        {"15 Nov 1994", "", kNotCompliant},
        {"", "", kNotCompliant},
    };
    // With a local zone of UTC the results show the offset arithmetic alone.
    UseZone(kUtc);
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.text);
        Rfc822DateParser parser;
        // An empty error text marks a row that must succeed. On failure the code is 303 and the
        // result text is empty.
        EXPECT_EQ(parser.Parse(c.text), *c.error == 0 ? 0 : 303);
        EXPECT_STREQ(parser.ResultText().Data(), c.result);
        if (*c.error != 0) {
            EXPECT_STREQ(parser.ErrorText(), c.error);
        }
    }
}

// The rules change on the first Sunday of April and the last of October, in 2006 the 2nd and the
// 29th. Noon GMT is tested on the day before and on the day itself: 1 April is still five hours
// behind and gives 07:00, 2 April gives 08:00.
TEST_F(DateTimeTest, EarlierRulesCorrectByTheUnitedStatesChangesOf2006) {
    UseZone("EST5EDT,M4.1.0,M10.5.0");
    static constexpr struct {
        const char *text, *result;
    } kCases[] = {
        {"15 Jan 2006 12:00:00 GMT", "01/15/2006 07:00:00"},
        {"1 Apr 2006 12:00:00 GMT", "04/01/2006 07:00:00"},
        {"2 Apr 2006 12:00:00 GMT", "04/02/2006 08:00:00"},
        {"15 Jul 2006 12:00:00 GMT", "07/15/2006 08:00:00"},
        {"28 Oct 2006 12:00:00 GMT", "10/28/2006 08:00:00"},
        {"29 Oct 2006 12:00:00 GMT", "10/29/2006 07:00:00"},
    };
    for (const auto& c : kCases) {
        Rfc822DateParser parser;
        // Must come before Parse, which already does the conversion.
        parser.SetExtendedRules(false);
        EXPECT_EQ(parser.Parse(c.text), 0);
        EXPECT_STREQ(parser.ResultText().Data(), c.result);
    }
}

TEST_F(DateTimeTest, PatternsReplaceRunsOfOneLetter) {
    // Half an hour west of UTC: the hour part is 0, so the minus sign of "-0030" is lost if it is
    // taken from the hours alone.
    UseZone("<-0030>0:30");
    // The last two numbers are 42 milliseconds and weekday 2, a Tuesday, with Sunday as 0.
    const DateTimeParts afternoon{2024, 3, 5, 14, 7, 9, 42, 2};
    // A run is replaced only if its letter and length are known: "fff" gives 042 and "ffffff"
    // 042000, but "ffff" stays as it is. Quotes have no special meaning and are copied.
    static constexpr struct {
        const char *pattern, *text;
    } kCases[] = {
        {"yyyy-MM-dd HH:mm:ss.fff", "2024-03-05 14:07:09.042"},
        {"yy M d H m s ffffff", "24 3 5 14 7 9 042000"},
        {"ddd, dd MMM hh tt", "Tue, 05 Mar 02 PM"},
        {"yyyy-MM-dd'T'h", "2024-03-05'T'2"},
        {"yyy MMMM dddd ffff t zz rr", "yyy MMMM dddd ffff t zz rr"},
        {"zzz", "-0030"},
        {"", ""},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(Formatted(c.pattern, afternoon), c.text);
    }
    // Hour 0 is written as 0 and not as 12, and with default parts "ddd" is left in place.
    EXPECT_EQ(Formatted("h hh tt ddd", {}), "0 00 AM ddd");
    ByteString text;
    // This variant writes 000 though the parts hold 42, and it leaves "ddd" alone though the
    // weekday is set.
    EXPECT_EQ(FormatDateTimeNoMs(text, "ddd fff", afternoon), 0);
    EXPECT_STREQ(text.Data(), "ddd 000");
}

TEST_F(DateTimeTest, AddsAndConvertsInSixtyFourBits) {
    DateTimeParts parts{2024, 2, 28, 23, 30};
    // 31 minutes after 23:30 cross midnight into the leap day, and the weekday, which was not
    // given, is worked out.
    ASSERT_EQ(AddMinutesToDate(parts, 31), 0);
    EXPECT_EQ(Formatted("yyyy-MM-dd HH:mm ddd", parts), "2024-02-29 00:01 Thu");
    // 36,600 days back: a hundred years take 36,525 of them, and the other 75 lead from 29
    // February to 16 December.
    ASSERT_EQ(AddHoursToDate(parts, -24 * 366 * 100), 0);  // far beyond 2^31 milliseconds
    EXPECT_EQ(Formatted("yyyy-MM-dd HH:mm", parts), "1923-12-16 00:01");

    // Starts at 5 to show that the value is written. The result -1 is a valid time, so failure can
    // only be told from the returned code.
    std::int64_t millis = 5;
    EXPECT_EQ(PartsToUnixMillis({1969, 12, 31, 23, 59, 59, 999}, millis), 0);
    EXPECT_EQ(millis, -1);
    // Negative times must be rounded down: -1 is the last millisecond of the day before, not a
    // negative part of 1 January 1970.
    UnixMillisToParts(millis, parts);
    EXPECT_EQ(Formatted("yyyy-MM-dd HH:mm:ss.fff ddd", parts), "1969-12-31 23:59:59.999 Wed");
    // No 29 February in 2023, no month 13, no hour 24 and no year 0; both functions must refuse
    // each of them.
    for (const DateTimeParts& bad : {DateTimeParts{2023, 2, 29}, DateTimeParts{2023, 13, 1},
                                     DateTimeParts{2023, 1, 1, 24}, DateTimeParts{0, 1, 1}}) {
        DateTimeParts same = bad;
        EXPECT_EQ(PartsToUnixMillis(bad, millis), 303);
        EXPECT_FALSE(UtcToLocalTimeParts(same, true));
    }
    // The largest value lies millions of years ahead, so the year is held at 9999.
    UnixMillisToParts(INT64_MAX, parts);
    EXPECT_EQ(parts.year, 9999);
}

TEST_F(DateTimeTest, CompactStampsMayCarryMilliseconds) {
    DateTimeParts parts;
    // Thirteen digits are one too few for a stamp, which needs all fourteen up to the seconds.
    EXPECT_FALSE(ParseCompactDateTime("2024030514070", parts));
    EXPECT_EQ(parts.year, 1970);
    // The digits after the point are a count of milliseconds and not a fraction: ".5" means 5, not
    // 500.
    ASSERT_TRUE(ParseCompactDateTime("20240305140709.5", parts));
    EXPECT_EQ(Formatted("yyyyMMddHHmmssfff", parts), "20240305140709005");
    // Other text after the seconds is accepted. As the parts are reused, the 5 from the call
    // before must be reset to 0.
    ASSERT_TRUE(ParseCompactDateTime("20240305140709Z0500", parts));
    EXPECT_EQ(parts.milliseconds, 0);
}

// The star marks a value to be filled in. The first call with true stores the date in the value,
// so a later call returns that same date and not the time of that call. With other text after the
// star, only the star is removed.
TEST_F(DateTimeTest, AnAutomaticDateIsWrittenOnce) {
    ByteString value("*");
    EXPECT_STREQ(ResolveDateHeader(false, value), "");
    const std::string date = ResolveDateHeader(true, value);
    EXPECT_EQ(date.substr(3, 2), ", ");
    EXPECT_TRUE(date.ends_with(" GMT"));
    // The written form has to be readable by the parser of mail dates.
    Rfc822DateParser parser;
    EXPECT_EQ(parser.Parse(date), 0);
    EXPECT_EQ(ResolveDateHeader(true, value), date);
    ByteString own("*soon");
    EXPECT_STREQ(ResolveDateHeader(true, own), "soon");

    ASSERT_EQ(FormatUtcNowHttpDate(value), 0);
    EXPECT_TRUE(
        std::regex_match(value.Data(), std::regex("[A-Z][a-z]{2}, \\d\\d [A-Z][a-z]{2} \\d{4} "
                                                  "\\d\\d:\\d\\d:\\d\\d GMT")));
    EXPECT_EQ(parser.Parse(value.View()), 0);
}

// The first three groups are numbers of 4, 2 and 2 bytes stored low byte first, so 00 11 22 33 is
// written 33221100. The last eight bytes keep their order.
TEST(GuidTextTest, StartsWithLittleEndianNumbers) {
    constexpr std::uint8_t kGuid[16] = {0x00, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77,
                                        0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};
    // Room for 32 digits, 4 hyphens and the terminator. FormatGuid is given no size, so the caller
    // has to provide all 37.
    char text[37];
    FormatGuid(text, kGuid);
    EXPECT_STREQ(text, "33221100-5544-7766-8899-aabbccddeeff");
    ByteString first;
    ByteString second;
    ASSERT_EQ(NewGuidText(first), 0);
    ASSERT_EQ(NewGuidText(second), 0);
    EXPECT_EQ(first.Length(), 36);
    EXPECT_FALSE(first.Equals(second));
}

}  // namespace
