/*
 * Converts between the time values of DER and the compact UTC text, and compares such texts with
 * the present. ReadTimeValue completes a two-digit year and leaves the rest to ParseTimeText,
 * which takes date, time and zone off the front of the text in turn. WriteTimeValue goes the other
 * way, with the same border between the centuries.
 */
#include "pki/x509/X509Time.h"

#include "runtime/text/TextHelpers.h"
#include "runtime/time/DateTime.h"

namespace {

// Takes that many digits off the text, if it starts with them.
bool TakeDigits(std::string_view& text, std::size_t count, int& number) {
    std::uint64_t value = 0;
    // A failure leaves the text and the number as they were, so callers can try optional fields.
    if (text.size() < count || !ParseDecimalU64(text.substr(0, count), value)) {
        return false;
    }
    number = static_cast<int>(value);
    text.remove_prefix(count);
    return true;
}

bool TakeDateAndTime(std::string_view& text, DateTimeParts& parts) {
    if (!TakeDigits(text, 4, parts.year) || !TakeDigits(text, 2, parts.month) ||
        !TakeDigits(text, 2, parts.day) || !TakeDigits(text, 2, parts.hour)) {
        return false;
    }
    if (TakeDigits(text, 2, parts.minute)) {
        TakeDigits(text, 2, parts.second);
    }
    if (text.starts_with('.')) {
        text.remove_prefix(1);
        // The weight runs 100, 10, 1 and then 0, so ".12345" gives 123 and further digits are
        // consumed without effect.
        for (int weight = 100, digit = 0; TakeDigits(text, 1, digit); weight /= 10) {
            parts.milliseconds += weight * digit;
        }
    }
    return true;
}

// What follows the time of day.
bool ReadOffset(std::string_view text, int& offsetMinutes) {
    if (!text.starts_with('+') && !text.starts_with('-')) {
        return text.empty() || text == "Z";
    }
    const int sign = text.front() == '+' ? 1 : -1;
    text.remove_prefix(1);
    int hours = 0, minutes = 0;
    if (!TakeDigits(text, 2, hours) || !TakeDigits(text, 2, minutes)) {
        return false;
    }
    // "+0130" gives 90 and "-0500" gives -300; all four digits are required.
    offsetMinutes = sign * (hours * 60 + minutes);
    return text.empty();
}

}  // namespace

bool ParseTimeText(std::string_view format, std::string_view text, ByteString& out, bool toLocal,
                   bool* isUtc) {
    DateTimeParts parts;
    int offsetMinutes = 0;
    std::int64_t millis = 0;
    if (!TakeDateAndTime(text, parts) || !ReadOffset(text, offsetMinutes) ||
        PartsToUnixMillis(parts, millis) != 0) {
        return false;
    }
    // ReadOffset worked on a copy, so the zone, if there was one, is still in the text.
    const bool hasZone = !text.empty();
    if (isUtc != nullptr) {
        *isUtc = hasZone;
    }
    // Local time is ahead of UTC by the offset, so it is subtracted: 12:00+0130 becomes 10:30.
    UnixMillisToParts(millis - offsetMinutes * 60'000, parts);
    if (toLocal && hasZone && !UtcToLocalTimeParts(parts, true)) {
        return false;
    }
    return FormatDateTime(out, format, parts) == 0;
}

int ReadTimeValue(std::string_view content, std::uint8_t tag, ByteString& out) {
    ByteString text;
    if (tag == DerTag::kUtcTime) {
        // Compares the two year digits as text: "49" becomes 2049 and "50" becomes 1950.
        RETURN_IF_ERROR(text.Assign(content < "50" ? "20" : "19"));
    } else if (tag != DerTag::kGeneralizedTime) {
        return kDerMalformed;
    }
    RETURN_IF_ERROR(text.Append(content));
    return ParseTimeText(kCompactTimeFormat, text.View(), out, false) ? 0 : kDerMalformed;
}

int WriteTimeValue(std::string_view time, DerWriter& writer) {
    // The time must be UTC already, since "Z" is added without conversion. The length check keeps
    // substr within the text.
    const bool isShort = time.size() >= 4 && time >= "1950" && time < "2050";
    writer.DerOpenConstructed(isShort ? DerTag::kUtcTime : DerTag::kGeneralizedTime);
    writer.Append(isShort ? time.substr(2) : time);
    writer.Append("Z");
    return writer.DerCloseConstructed();
}

// Comparing as text works because the fields have fixed widths, largest first. Both limits belong
// to the period, and a failure to get the present counts as before it.
int CompareWithValidity(std::string_view notBefore, std::string_view notAfter) {
    ByteString now;
    if (FormatDateOffsetDays(0, kCompactTimeFormat, now) != 0 || now.View() < notBefore) {
        return -1;
    }
    return now.View() > notAfter ? 1 : 0;
}
