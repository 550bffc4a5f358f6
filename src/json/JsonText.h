// The escapes of JSON strings.
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/ByteString.h"

// The letters behind a backslash, and the characters that they stand for.
inline constexpr std::string_view kJsonEscapeLetters = "nrtfb\"/\\";
inline constexpr std::string_view kJsonEscapedCharacters = "\n\r\t\f\b\"/\\";

// Appends the text with its escapes decoded into the code page. What is no escape stays.
[[nodiscard]] int AppendJsonDecoded(std::string_view text, std::uint32_t codePage, ByteString& out);
