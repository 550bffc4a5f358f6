// UTF-8 to UTF-16 and back, with U+FFFD for what is malformed.
#pragma once

#include <string_view>

#include "platform/text/TextOutput.h"

namespace platform {

inline constexpr char16_t kReplacement = 0xFFFD;

// The two halves of a character above U+FFFF in UTF-16.
constexpr bool IsHighSurrogate(char32_t unit) {
    return unit >= 0xD800 && unit < 0xDC00;
}
constexpr bool IsLowSurrogate(char32_t unit) {
    return unit >= 0xDC00 && unit < 0xE000;
}
constexpr char32_t JoinSurrogates(char32_t high, char32_t low) {
    return 0x10000 + ((high & 0x3FF) << 10) + (low & 0x3FF);
}

void Utf8ToUtf16(std::string_view in, Utf16Output& out);
void Utf16ToUtf8(std::u16string_view in, ByteOutput& out);

}  // namespace platform
