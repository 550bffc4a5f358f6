// The names of partners and messages as names of files. No text gives a separator, "." or "..".
#pragma once

#include <string_view>

#include "runtime/ByteString.h"

// As in a URL; but blanks stay, and a blank or a dot at the end is encoded. Both replace `out`.
[[nodiscard]] int EncodeFileNameText(std::string_view text, ByteString& out);
[[nodiscard]] int DecodeFileNameText(std::string_view text, ByteString& out);
