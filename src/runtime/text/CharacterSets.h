// Charset names, and conversions that need no code page of the platform.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/text/multibyte.h"
#include "runtime/ByteString.h"

// The code page of a charset name, in any case; -1 for a name that is not in the table.
int CharsetToCodePage(const char* name);

// Strict conversions (RFC 3629): false at the first malformed sequence; `out` then holds what came
// before it. UTF-16 is little-endian bytes.
[[nodiscard]] bool Utf8ToUtf16(std::string_view utf8, ByteString& out);
[[nodiscard]] bool Utf16ToUtf8(std::string_view utf16, ByteString& out);

bool IsSevenBit(std::string_view text);
inline bool HasHighBitBytes(std::string_view text) {
    return !IsSevenBit(text);
}

using platform::JisPairToShiftJis;
using platform::ShiftJisPairToJis;
// The full-width pair of the half-width katakana (0xA1 to 0xDF) at the text; true when the sound
// mark behind it was combined into it, and is to be skipped.
bool HalfWidthKanaToFullWidth(const char* text, std::uint8_t& lead, std::uint8_t& trail);
