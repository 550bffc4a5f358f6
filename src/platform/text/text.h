// Conversion between code pages and UTF-16 units.
//
// Characters that the target lacks become "?", bytes that mean nothing become U+FFFD: a
// conversion fails only for a page that the system doesn't know. UTF-8, UTF-16, ASCII, Latin-1 and
// 1252 are converted here; the others need the system's conversion modules.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace platform {

inline constexpr std::uint32_t kUtf8CodePage = 65001;
inline constexpr std::uint32_t kDefaultCodePage = kUtf8CodePage;  // what code page 0 means

// The page that a number stands for; resolve before you compare code pages.
constexpr std::uint32_t ResolveCodePage(std::uint32_t codePage) {
    return codePage == 0 ? kDefaultCodePage : codePage;
}

bool IsKnownCodePage(std::uint32_t codePage);

// Both return the units or bytes written, without a closing NUL, or the number needed when `out`
// is null. 0 means no input or a failure: LastError() is then kInvalidParameter for an unknown
// page and kBufferTooSmall when `capacity` is too small (`out` may hold a part of the text).
//
// With code page 0, text that is not valid UTF-8 is read as 1252: Latin-1 documents are common,
// and their letters must not be lost. With 65001 such bytes become U+FFFD.
std::size_t ToUtf16(std::uint32_t codePage, std::string_view in, char16_t* out,
                    std::size_t capacity);
std::size_t FromUtf16(std::uint32_t codePage, std::u16string_view in, char* out,
                      std::size_t capacity);

// The length of the well-formed start of a text (RFC 3629; paired surrogates): the whole length
// when nothing is wrong with it.
std::size_t ValidUtf8Length(std::string_view text);
std::size_t ValidUtf16Length(std::u16string_view text);

// By the system's table for all of Unicode, whatever the host's locale is.
char32_t ToLowerCase(char32_t character);

}  // namespace platform
