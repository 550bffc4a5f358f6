// Hex digits and percent escapes: the cores of codecs and of texts in memory.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "runtime/codec/BlockCodec.h"

// Two digits for each byte; returns the end of the output.
char* EncodeHex(std::string_view bytes, bool lowerCase, char* out);
std::string HexText(std::string_view bytes, bool lowerCase = true);
// Whole bytes, two digits of either case for each.
bool IsHexText(std::string_view text);

// The value of a hex digit, -1 for any other character, by one look-up.
extern const std::array<std::int8_t, 256> kHexValues;
// The byte of two hex digits of either case; -1 when they are none.
inline int HexPairToByte(char high, char low) {
    const int highValue = kHexValues[static_cast<unsigned char>(high)];
    const int lowValue = kHexValues[static_cast<unsigned char>(low)];
    return (highValue | lowValue) < 0 ? -1 : highValue * 16 + lowValue;
}

// Writes an escape: the mark and two upper-case digits.
inline char* WriteEscape(char mark, char byte, char* out) {
    const auto value = static_cast<unsigned char>(byte);
    *out++ = mark;
    *out++ = "0123456789ABCDEF"[value >> 4];
    *out++ = "0123456789ABCDEF"[value & 15];
    return out;
}

// Bytes that stay as they are.
using ByteSet = std::array<bool, 256>;
// Escapes all other bytes; the output takes up to three times the room of the text.
char* EncodePercent(std::string_view text, const ByteSet& unreserved, char* out);
