#pragma once

#include <string_view>

#include "runtime/ByteString.h"

// Appends the text with the five characters that mean something in markup as entities; all other
// bytes stay as they are.
[[nodiscard]] int XmlEscape(std::string_view text, ByteString& out);
