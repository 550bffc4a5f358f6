#pragma once

#include <string_view>

#include "runtime/ByteString.h"

// Appends the text with the five characters that mean something in markup as entities; all other
// bytes stay as they are.
[[nodiscard]] int XmlEscape(std::string_view text, ByteString& out);

// For writers with buffers of their own: the entity that stands for one of the five characters.
std::string_view XmlEntityOf(char c);
