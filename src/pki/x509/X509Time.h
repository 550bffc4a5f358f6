// The times of certificates and signatures. Inside the library they are "yyyyMMddHHmmss" in UTC.
#pragma once

#include "pki/asn1/DerWriter.h"

inline constexpr std::string_view kCompactTimeFormat = "yyyyMMddHHmmss";

// From the content of a UTCTime or a GeneralizedTime; 446 for anything else.
[[nodiscard]] int ReadTimeValue(std::string_view content, std::uint8_t tag, ByteString& out);
// A UTCTime for the years that it can hold, else a GeneralizedTime.
int WriteTimeValue(std::string_view time, DerWriter& writer);

// Reads "yyyyMMddHH[mm[ss]][.fff][Z|+HHmm|-HHmm]" and writes it in the format. A time with a zone
// becomes UTC, or local time when asked.
[[nodiscard]] bool ParseTimeText(std::string_view format, std::string_view text, ByteString& out,
                                 bool toLocal, bool* isUtc = nullptr);

// Where the present lies: -1 before the period, 0 inside it, 1 behind it.
int CompareWithValidity(std::string_view notBefore, std::string_view notAfter);
