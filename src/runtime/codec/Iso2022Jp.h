// ISO-2022-JP, in which Japanese mail travels, against Shift-JIS, in which it is kept.
#pragma once

#include <string_view>

#include "runtime/ByteString.h"

// Both append to `out`. The text ends in ASCII mode; half-width katakana becomes full-width. A
// double-byte character that the end of the text cuts is dropped.
[[nodiscard]] int ShiftJisToIso2022Jp(ByteString& out, std::string_view text);
[[nodiscard]] int Iso2022JpToShiftJis(ByteString& out, std::string_view text);
