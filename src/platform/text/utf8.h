// UTF-8 to UTF-16 and back, with U+FFFD for what is malformed.
#pragma once

#include <string_view>

#include "platform/text/TextOutput.h"

namespace platform {

inline constexpr char16_t kReplacement = 0xFFFD;

void Utf8ToUtf16(std::string_view in, Utf16Output& out);
void Utf16ToUtf8(std::u16string_view in, ByteOutput& out);

}  // namespace platform
