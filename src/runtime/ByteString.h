// The string of the whole library: 8-bit text in some code page, or any bytes.
// Storage, appending and forward search are those of BasicByteString; here is what texts need:
// numbers, comparison, trimming, replacing, conversions and the byte encodings.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>

#include "runtime/BasicByteString.h"

class ByteString : public BasicByteString<31> {
public:
    using BasicByteString::BasicByteString;

    [[nodiscard]] int AssignString(const ByteString& other) { return Assign(other.View()); }
    [[nodiscard]] int AppendString(const ByteString& other) { return Append(other.View()); }
    // One piece after the other; none of them may lie inside the string.
    [[nodiscard]] int AppendAll(std::initializer_list<std::string_view> pieces);

    // Numbers: "%d", "%u", "0x%x" and the signed 64-bit decimal form.
    [[nodiscard]] int AppendInt(std::int32_t value) { return AppendInt64(value); }
    [[nodiscard]] int AppendUInt(std::uint32_t value) { return AppendInt64(value); }
    [[nodiscard]] int AppendInt64(std::int64_t value);
    [[nodiscard]] int AppendHex(std::uint32_t value);
    [[nodiscard]] int AssignInt64(std::int64_t value);

    // printf forms; the result is cut at 1,023 characters. Never pass outside text as the format.
    [[nodiscard]] int Format(const char* format, ...) __attribute__((format(printf, 2, 3)));
    [[nodiscard]] int AppendFormat(const char* format, ...) __attribute__((format(printf, 2, 3)));

    bool Equals(const ByteString& other) const { return View() == other.View(); }
    bool Equals(std::string_view text) const { return View() == text; }
    // Compares up to the first NUL of the content, ignoring the case of ASCII letters.
    bool EqualsNoCase(std::string_view text) const;
    bool StartsWith(std::string_view text) const { return View().starts_with(text); }
    bool EndsWith(std::string_view text) const { return View().ends_with(text); }
    bool Contains(std::string_view text) const { return Find(text) >= 0; }
    // The last match at or before `start`; -1 when there is none, 0 for the empty text.
    int ReverseFindChar(char byte, std::int64_t start) const;
    int ReverseFind(std::string_view text, std::int64_t start) const;

    // Keeps the bytes from start to end - 1, the end cut to the length. 432 for a negative bound
    // or a start at or behind the end of the content.
    [[nodiscard]] int Slice(std::int64_t start, std::int64_t end);
    void ToLower();  // ASCII letters only
    void ToUpper();
    // Removes bytes up to 0x20 at both ends; everything above stays, UTF-8 included.
    void Trim();
    // Removes every occurrence of the byte at both ends.
    void StripChar(char byte);
    // Removes blanks, tabs, CR and LF at both ends.
    void TrimWhitespace();
    // Replaces every match, left to right, without overlap.
    [[nodiscard]] int ReplaceAll(std::string_view find, std::string_view replacement);
    // Swaps the bytes of every 16-bit unit; nothing when the length is odd.
    void SwapBytePairs();

    // Code pages. UTF-16 content is little-endian bytes; code page 0 is UTF-8. 434 on failure, and
    // then the content stays. The source may lie inside the string.
    // AssignFromWide keeps the terminating NUL inside the length; Chop removes it.
    [[nodiscard]] int AssignFromWide(const char16_t* text, std::uint32_t codePage);
    [[nodiscard]] int AssignFromWideN(const char16_t* text, std::int64_t count,
                                      std::uint32_t codePage);
    // The stored length includes the two-byte terminator.
    [[nodiscard]] int AssignAsWide(const char* text, std::uint32_t codePage);
    // Converts the whole text, and adds no terminator.
    [[nodiscard]] int AssignAsWideN(std::string_view text, std::uint32_t codePage);
    // The units of UTF-16 content, without an odd last byte.
    std::u16string_view WideView() const {
        return {reinterpret_cast<const char16_t*>(Data()), static_cast<std::size_t>(Length()) / 2};
    }
    // The conversions in place fail for malformed UTF-8 or UTF-16.
    [[nodiscard]] int Utf16LeToUtf8();
    [[nodiscard]] int Utf16BeToUtf8();
    [[nodiscard]] int Utf8ToUtf16Le();
    // Swaps first and converts then, in this order.
    [[nodiscard]] int SwapPairsThenUtf8ToUtf16();
    // Keeps the low byte of every UTF-16 unit.
    [[nodiscard]] int Utf8ToLatin1();
    // Appends a text of the system code page as UTF-8.
    [[nodiscard]] int AppendAnsiAsUtf8(const char* text);

    // Byte encodings. Base64 wraps with CR LF between lines when asked to, never after the last;
    // the URL-safe alphabet has no padding.
    [[nodiscard]] int AppendBase64(const void* bytes, std::int64_t count, bool wrap = false,
                                   int lineLength = 64, bool urlSafe = false);
    [[nodiscard]] int AppendHexLower(const void* bytes, std::int64_t count);
    // Skips what is not in the alphabet and ends at "=" or NUL.
    [[nodiscard]] int Base64DecodeInPlace(bool urlSafe);
    // "=" before anything but two hex digits stays as it is; a last "=" goes. Soft line breaks
    // stay.
    [[nodiscard]] int QuotedPrintableDecodeInPlace();
    // Two digits for each byte.
    [[nodiscard]] int HexEncodeInPlace(bool lowerCase);
    // A pair that is not two hex digits appends 0xFF.
    [[nodiscard]] int AppendHexDecoded(const char* text);
    // Lines of 16 bytes: the prefix, the offset, the bytes in hex and as characters. A negative
    // count takes the text up to its NUL. No line end follows the last line.
    [[nodiscard]] int AppendHexDump(const void* bytes, std::int64_t count,
                                    std::string_view prefix = {});
    // Puts a backslash before tab, vertical tab, quote and backslash, in a text that holds a quote
    // or a backslash; other texts are appended unchanged.
    [[nodiscard]] int AppendEscaped(const char* text);
    // Appends the text between double quotes, unchanged; nothing for null.
    [[nodiscard]] int AppendQuoted(const char* text);
    // Bit 0 of safe[c - 0x20] says that the character c stays as it is.
    [[nodiscard]] int AppendPercentEncoded(const char* text, const std::uint8_t (&safe)[96]);
    // "+" becomes a blank. Characters after a bad "%" are lost, and a decoded NUL ends the text.
    [[nodiscard]] int PercentDecode();

    // Doubles every full stop that begins a line, as mail protocols want it. The first byte begins
    // a line, and so does every byte behind an LF. The text may not lie inside the string.
    [[nodiscard]] int AppendDotStuffed(std::string_view text);

    // Cuts a header line into name and value in place and returns the value: null for the empty
    // string, the rest of the line for a folded continuation.
    char* SplitHeaderLine();
    // The content becomes the binary body of the armoured block that the marker line opens. Bytes
    // with an 8-bit character are taken as binary already.
    [[nodiscard]] int ExtractPemBody(std::string_view marker, const void* bytes,
                                     std::int64_t count);
};
