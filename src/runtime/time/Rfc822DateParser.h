// Reads the date of a mail header (RFC 822, four-digit years) and gives it as local time.
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/ByteString.h"
#include "runtime/time/DateTime.h"

class Rfc822DateParser {
public:
    // Empties the texts and turns the extended rules on.
    void Reset();
    // On: the local zone's own rules for that moment. Off: the offset in force now, corrected by
    // the daylight rules that the United States had until 2006.
    void SetExtendedRules(bool extended) { extendedRules_ = extended; }

    // 0 or kBadDate.
    [[nodiscard]] int Parse(std::string_view text);
    // "MM/dd/yyyy HH:mm:ss" in local time; valid after a Parse that returned 0.
    const ByteString& ResultText() const { return result_; }
    const char* ErrorText() const;

private:
    int ParseZone(std::string_view zone, int& offsetMinutes);
    std::int64_t ToLocal(std::int64_t utcMillis, std::int64_t statedMillis) const;

    ByteString result_;
    ByteString error_;
    bool extendedRules_ = true;
};
