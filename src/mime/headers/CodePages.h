// What header texts need to know about their charsets. Code page 0 is UTF-8; a negative one is
// unknown.
#pragma once

#include <string_view>

#include "platform/text/multibyte.h"
#include "runtime/ByteString.h"

inline constexpr int kNoCodePage = -1;
inline constexpr int kShiftJisCodePage = platform::kShiftJis;

// The code page of a charset as a header names it, maybe with "*" and a language; -1 if unknown.
int CodePageOfCharset(std::string_view charset);

bool IsConvertible(int codePage);

// Replaces `out` by the converted bytes. Where one of the pages cannot be converted here, the bytes
// stay as they are.
[[nodiscard]] int ConvertCodePage(std::string_view bytes, int source, int target, ByteString& out);

// Takes the bytes of the first character from a text that is not empty. In ISO-2022-JP, whose
// double bytes look like ASCII, all from one escape to the next counts as one.
std::string_view TakeCharacter(std::string_view& text, int codePage);
