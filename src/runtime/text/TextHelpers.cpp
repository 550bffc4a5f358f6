#include "runtime/text/TextHelpers.h"

#include <algorithm>
#include <cstring>

#include "runtime/lists/PackedStringList.h"

namespace {

// Reads a sign and digits up to the first other byte. Unsigned, so that too many digits wrap.
template <int kBase>
std::uint64_t ReadNumber(const char* text) {
    if (text == nullptr) {
        return 0;
    }
    const bool negative = *text == '-';
    if (*text == '-' || *text == '+') {
        ++text;
    }
    std::uint64_t value = 0;
    for (int digit = HexDigitValue(*text); digit >= 0 && digit < kBase;
         digit = HexDigitValue(*++text)) {
        value = value * kBase + static_cast<std::uint64_t>(digit);
    }
    return negative ? 0 - value : value;
}

// Reads the set whose "[" lies before the position and tells whether it holds the byte. Moves the
// position behind the set.
bool MatchSet(std::string_view pattern, std::size_t& position, char byte) {
    const auto valueOf = [](char c) { return static_cast<signed char>(c); };
    std::size_t at = position;
    bool matches = false;
    while (!matches && at < pattern.size() && pattern[at] != ']') {
        if (at + 2 < pattern.size() && pattern[at + 1] == '-') {
            const auto [low, high] = std::minmax({valueOf(pattern[at]), valueOf(pattern[at + 2])});
            matches = low <= valueOf(byte) && valueOf(byte) <= high;
            at += 3;
        } else {
            matches = pattern[at] == byte;
            ++at;
        }
    }
    const std::size_t close = pattern.find(']', at);
    position = close == std::string_view::npos ? pattern.size() : close + 1;
    return matches;
}

// Matches one byte against the pattern at the position, which is no "*", and moves behind it.
bool MatchByte(std::string_view pattern, std::size_t& position, char byte, bool ignoreCase) {
    char expected = pattern[position++];
    if (expected == '?') {
        return true;
    }
    if (expected == '[') {
        return MatchSet(pattern, position, byte);
    }
    if (expected == '\\') {
        if (position == pattern.size()) {
            return false;
        }
        expected = pattern[position++];
    }
    return ignoreCase ? ToUpperAscii(expected) == ToUpperAscii(byte) : expected == byte;
}

// Adds the pieces between the separators, each cut down by `shape`; empty ones are dropped.
template <class Shape>
int SplitInto(std::string_view text, std::string_view separator, Shape shape,
              PackedStringList& out) {
    PackedStringList pieces;  // the text may belong to the old content of the list
    while (!text.empty()) {
        const std::size_t end = separator.empty() ? std::string_view::npos : text.find(separator);
        const std::string_view piece = shape(text.substr(0, end));
        if (!piece.empty()) {
            RETURN_IF_ERROR(pieces.Add(piece));
        }
        text.remove_prefix(end == std::string_view::npos ? text.size() : end + separator.size());
    }
    out = std::move(pieces);
    return 0;
}

}  // namespace

std::string LowerCased(std::string_view text) {
    std::string lower(text);
    std::ranges::transform(lower, lower.begin(), ToLowerAscii);
    return lower;
}

std::string UpperCased(std::string_view text) {
    std::string upper(text);
    std::ranges::transform(upper, upper.begin(), ToUpperAscii);
    return upper;
}

std::string JoinPieces(TextPieces pieces) {
    std::string text;
    for (const std::string_view piece : pieces) {
        text += piece;
    }
    return text;
}

std::string_view TakeUntil(std::string_view& text, char separator) {
    const std::string_view taken = text.substr(0, text.find(separator));
    text.remove_prefix(std::min(taken.size() + 1, text.size()));
    return taken;
}

bool EqualsNoCase(std::string_view a, std::string_view b) {
    return a.size() == b.size() && std::equal(a.begin(), a.end(), b.begin(), [](char x, char y) {
               return ToLowerAscii(x) == ToLowerAscii(y);
           });
}

const char* StrIStr(const char* text, const char* needle) {
    const std::string_view wanted = ViewOf(needle);
    for (std::string_view rest = ViewOf(text); rest.size() >= wanted.size() && !rest.empty();
         rest.remove_prefix(1)) {
        if (EqualsNoCase(rest.substr(0, wanted.size()), wanted)) {
            return rest.data();
        }
    }
    return nullptr;
}

bool StrEquals(const char* a, const char* b) {
    return a == nullptr || b == nullptr ? a == b : std::strcmp(a, b) == 0;
}

char StrSplitAtAny(char* text, const char* delimiters, char*& rest) {
    rest = text + std::strcspn(text, delimiters);
    const char found = *rest;
    if (found != 0) {
        *rest++ = 0;
    }
    return found;
}

std::int32_t StrToInt(const char* text) {
    return static_cast<std::int32_t>(ReadNumber<10>(text));
}

std::int64_t StrToInt64(const char* text) {
    return static_cast<std::int64_t>(ReadNumber<10>(text));
}

std::int32_t HexStrToInt(const char* text) {
    return static_cast<std::int32_t>(ReadNumber<16>(text));
}

std::int64_t HexStrToInt64(const char* text) {
    return static_cast<std::int64_t>(ReadNumber<16>(text));
}

std::uint32_t HexStrToUInt(const char* text) {
    std::uint32_t value = 0;
    for (const char c : ViewOf(text)) {
        value = value << 4 | static_cast<std::uint32_t>(IsHexDigit(c) ? HexDigitValue(c) : c & 15);
    }
    return value;
}

bool ParseDecimalU64(std::string_view text, std::uint64_t& value) {
    value = 0;
    for (const char c : text) {
        if (!IsAsciiDigit(c)) {
            return false;
        }
        value = value * 10 + static_cast<std::uint64_t>(c - '0');
    }
    return true;
}

bool ParseBool(const char* text, bool defaultValue) {
    const std::string_view value = ViewOf(text);
    if (value.empty()) {
        return defaultValue;
    }
    return EqualsNoCase(value, "true") || EqualsNoCase(value, "yes") || value == "1";
}

bool WildcardMatch(std::string_view text, std::string_view pattern, bool ignoreCase) {
    std::size_t at = 0;
    std::size_t position = 0;
    // Only the last "*" ever needs another try: whatever an earlier one could take, it can too.
    std::size_t afterStar = std::string_view::npos;
    std::size_t starEnd = 0;
    while (at < text.size()) {
        if (position < pattern.size() && pattern[position] == '*') {
            afterStar = ++position;
            starEnd = at;
            if (position == pattern.size()) {
                return true;
            }
        } else if (position < pattern.size() &&
                   MatchByte(pattern, position, text[at], ignoreCase)) {
            ++at;
        } else if (afterStar != std::string_view::npos) {
            position = afterStar;
            at = ++starEnd;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of('*', position) == std::string_view::npos;
}

std::string_view Trimmed(std::string_view text) {
    const std::size_t begin = text.find_first_not_of(" \t\r\n");
    if (begin == std::string_view::npos) {
        return {};
    }
    return text.substr(begin, text.find_last_not_of(" \t\r\n") + 1 - begin);
}

int TrimCopy(const char* text, ByteString& out) {
    return out.Assign(Trimmed(ViewOf(text)));
}

int SplitTrimmed(const char* text, const char* separator, PackedStringList& out) {
    return SplitInto(ViewOf(text), ViewOf(separator), Trimmed, out);
}

int SplitAtByte(std::string_view text, char separator, PackedStringList& out) {
    const auto unchanged = [](std::string_view piece) { return piece; };
    return SplitInto(text, {&separator, 1}, unchanged, out);
}
