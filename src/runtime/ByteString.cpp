/*
 * Adds to the byte buffer what texts need: numbers, printf forms, comparison, trimming, slicing
 * and replacing. Numbers and formatted texts are built in a buffer on the stack and then handed to
 * Append or Assign, whose error code is passed on. Trimming and slicing give SetLength a source
 * inside the string, which slides the kept bytes to the front without allocating.
 */
#include "runtime/ByteString.h"

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <cstdio>

#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::size_t kFormatBufferSize = 1024;

// Both forms cut at 1,023 characters: hosts and logs know the texts at that length.
std::string_view FormatInto(char (&buffer)[kFormatBufferSize], const char* format,
                            std::va_list arguments) {
    // vsnprintf returns the length that the full text would have, or a negative number on error:
    // 3000 becomes 1023, and -1 becomes 0. The view points into the caller's buffer.
    const int length = std::vsnprintf(buffer, sizeof buffer, format, arguments);
    return {buffer, static_cast<std::size_t>(std::clamp<int>(length, 0, sizeof buffer - 1))};
}

constexpr bool IsBlankOrControl(char byte) {
    // Without the cast, bytes from 0x80 on would be negative where char is signed, and UTF-8 would
    // be trimmed away.
    return static_cast<unsigned char>(byte) <= ' ';
}

// Keeps what lies between the matching bytes at both ends.
template <class Matches>
void StripEnds(ByteString& text, Matches matches) {
    const char* begin = text.Data();
    const char* end = begin + text.Length();
    // The right end goes first. When every byte matches, `end` reaches `begin`, the second loop
    // does nothing and the length becomes 0.
    while (end > begin && matches(end[-1])) {
        --end;
    }
    while (begin < end && matches(*begin)) {
        ++begin;
    }
    (void)text.SetLength(end - begin, begin);  // never grows, so it cannot fail
}

}  // namespace

int ByteString::AppendInt64(std::int64_t value) {
    // The longest value, -9223372036854775808, takes 20 characters, so to_chars cannot run out of
    // room.
    char digits[24];
    const auto end = std::to_chars(digits, digits + sizeof digits, value).ptr;
    return Append(digits, end - digits);
}

// Lower case without padding: 255 gives "0xff" and 0 gives "0x0".
int ByteString::AppendHex(std::uint32_t value) {
    char digits[16] = {'0', 'x'};
    const auto end = std::to_chars(digits + 2, digits + sizeof digits, value, 16).ptr;
    return Append(digits, end - digits);
}

int ByteString::AssignInt64(std::int64_t value) {
    (void)SetLength(0);
    // Cannot fail here: the capacity is at least 31, and the digits need at most 20.
    return AppendInt64(value);
}

int ByteString::AppendAll(std::initializer_list<std::string_view> pieces) {
    // In one step, so that a failure appends nothing, and a secret is not moved about.
    std::int64_t length = Length();
    for (const std::string_view piece : pieces) {
        length += std::ssize(piece);
    }
    // May move the block, which would leave a piece inside the string dangling. Afterwards the
    // appends have the room they need.
    RETURN_IF_ERROR(Reserve(length));
    for (const std::string_view piece : pieces) {
        RETURN_IF_ERROR(Append(piece));
    }
    return 0;
}

int ByteString::Format(const char* format, ...) {
    char buffer[kFormatBufferSize];
    std::va_list arguments;
    va_start(arguments, format);
    // The text is complete in the local buffer before Assign touches the content, so an argument
    // may point into this string.
    const std::string_view text = FormatInto(buffer, format, arguments);
    va_end(arguments);
    return Assign(text);
}

int ByteString::AppendFormat(const char* format, ...) {
    char buffer[kFormatBufferSize];
    std::va_list arguments;
    va_start(arguments, format);
    const std::string_view text = FormatInto(buffer, format, arguments);
    va_end(arguments);
    return Append(text);
}

bool ByteString::EqualsNoCase(std::string_view text) const {
    // The leading colons choose the free function; without them the name would find this member.
    return ::EqualsNoCase(ViewOf(Data()), text);
}

int ByteString::ReverseFindChar(char byte, std::int64_t start) const {
    // Cast to an unsigned type, a negative start would become huge and search the whole content.
    if (start < 0) {
        return -1;
    }
    const std::size_t found = View().rfind(byte, static_cast<std::size_t>(start));
    return found == std::string_view::npos ? -1 : static_cast<int>(found);
}

int ByteString::ReverseFind(std::string_view text, std::int64_t start) const {
    if (start < 0) {
        return -1;
    }
    if (text.empty()) {
        return 0;
    }
    // A match has to begin at or before `start` but may reach beyond it: "abc" in "abcabc" from 4
    // is found at 3.
    const std::size_t found = View().rfind(text, static_cast<std::size_t>(start));
    return found == std::string_view::npos ? -1 : static_cast<int>(found);
}

int ByteString::Slice(std::int64_t start, std::int64_t end) {
    if (start < 0 || end < 0 || start >= Length()) {
        return kBadArgument;
    }
    // Slice(2, 5) of "abcdefg" keeps "cde". An end before the start gives a negative length, which
    // SetLength takes as 0.
    return SetLength(std::min<std::int64_t>(end, Length()) - start, Data() + start);
}

void ByteString::ToLower() {
    std::transform(Data(), Data() + Length(), Data(), ToLowerAscii);
}

void ByteString::ToUpper() {
    std::transform(Data(), Data() + Length(), Data(), ToUpperAscii);
}

void ByteString::Trim() {
    StripEnds(*this, IsBlankOrControl);
}

void ByteString::StripChar(char byte) {
    StripEnds(*this, [byte](char c) { return c == byte; });
}

void ByteString::TrimWhitespace() {
    StripEnds(*this, IsBlankChar);
}

int ByteString::ReplaceAll(std::string_view find, std::string_view replacement) {
    // An empty search text is turned away, since Find reports it at 0 every time and the loop
    // would not end.
    int match = find.empty() ? -1 : Find(find);
    if (match < 0) {
        return 0;
    }
    // Built apart, so that a failure leaves the content unchanged and both arguments may lie
    // inside it. Replacements are not searched again: "X" to "XX" in "aXb" gives "aXXb".
    ByteString result;
    int position = 0;
    for (; match >= 0; match = Find(find, position)) {
        RETURN_IF_ERROR(result.Append(Data() + position, match - position));
        RETURN_IF_ERROR(result.Append(replacement));
        position = match + static_cast<int>(find.size());
    }
    // The tail behind the last match; an empty one appends nothing.
    RETURN_IF_ERROR(result.Append(Data() + position, Length() - position));
    *this = std::move(result);
    return 0;
}

void ByteString::SwapBytePairs() {
    if (Length() % 2 != 0) {
        return;
    }
    // The even length checked above keeps at[1] inside the content: 00 41 becomes 41 00.
    for (char *at = Data(), *end = at + Length(); at < end; at += 2) {
        std::swap(at[0], at[1]);
    }
}
