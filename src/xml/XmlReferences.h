// Numeric character references.
#pragma once

#include "runtime/ByteString.h"

namespace xml {

// The character of «#N» or «#xN»; 0 for everything that names none.
char32_t ParseCharacterNumber(std::string_view name);
[[nodiscard]] int AppendCharacterIn(std::uint32_t codePage, char32_t character, ByteString& out);

}  // namespace xml
