// Small tools on NUL-terminated 8-bit texts. They fold ASCII letters only, skip no white space,
// and read a null pointer as the empty text.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

#include "runtime/ByteString.h"

class PackedStringList;

constexpr char ToLowerAscii(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c;
}
constexpr char ToUpperAscii(char c) {
    return c >= 'a' && c <= 'z' ? static_cast<char>(c - ('a' - 'A')) : c;
}
constexpr bool IsAsciiDigit(char c) {
    return c >= '0' && c <= '9';
}
constexpr bool IsAsciiLetter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}
constexpr bool IsBlankChar(char c) {
    return c == ' ' || c == '\r' || c == '\n' || c == '\t';
}
// The value of a hex digit of either case; -1 for any other character.
constexpr int HexDigitValue(char c) {
    if (IsAsciiDigit(c)) {
        return c - '0';
    }
    const char lower = ToLowerAscii(c);
    return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}
constexpr bool IsHexDigit(char c) {
    return HexDigitValue(c) >= 0;
}

bool EqualsNoCase(std::string_view a, std::string_view b);
std::string LowerCased(std::string_view text);
std::string UpperCased(std::string_view text);
// The first match ignoring case, or null; null for an empty text.
const char* StrIStr(const char* text, const char* needle);
inline bool IsEmptyStr(const char* text) {
    return text == nullptr || *text == 0;
}
// A null text equals only another null text.
bool StrEquals(const char* a, const char* b);

// Overwrites the first byte of the text that belongs to the set with NUL, points `rest` behind it
// and returns it; 0 with `rest` at the terminator when there is none.
char StrSplitAtAny(char* text, const char* delimiters, char*& rest);

// Number readers: an optional sign, then digits up to the first other byte. Values wrap.
std::int32_t StrToInt(const char* text);
std::int64_t StrToInt64(const char* text);
std::int32_t HexStrToInt(const char* text);
std::int64_t HexStrToInt64(const char* text);
// Four bits for every character, of which the last eight count; what is no hex digit gives its low
// four bits.
std::uint32_t HexStrToUInt(const char* text);
// Reads to the end of the text; false at the first byte that is not a digit.
bool ParseDecimalU64(std::string_view text, std::uint64_t& value);
// "TRUE", "yes" and "1" in any case are true, the empty text is the default, the rest is false.
bool ParseBool(const char* text, bool defaultValue);

// "*", "?", "[sets]" and "\" escapes. Sets keep their case even with ignoreCase.
bool WildcardMatch(std::string_view text, std::string_view pattern, bool ignoreCase);

using TextPieces = std::initializer_list<std::string_view>;
std::string JoinPieces(TextPieces pieces);
// Takes what stands before the first separator off the text, and the separator; all of the text
// when there is none.
std::string_view TakeUntil(std::string_view& text, char separator);
// The text without blanks, tabs, CR and LF at both ends.
std::string_view Trimmed(std::string_view text);
[[nodiscard]] int TrimCopy(const char* text, ByteString& out);
// The trimmed pieces between the separators; empty pieces are dropped.
[[nodiscard]] int SplitTrimmed(const char* text, const char* separator, PackedStringList& out);
// The pieces between the separators as they are; empty pieces are dropped.
[[nodiscard]] int SplitAtByte(std::string_view text, char separator, PackedStringList& out);
