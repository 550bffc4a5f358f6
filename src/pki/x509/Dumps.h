// Parts of certificate requests as text for people. Both functions append.
#pragma once

#include <string_view>

#include "runtime/ByteString.h"

struct HexDumpStyle {
    std::string_view groupPrefix;
    std::string_view byteSuffix = ":";
    bool upperCase = false;
    int groupSize = 16;
    std::string_view groupSeparator = "\n";  // follows the last group too, even an empty one
};

[[nodiscard]] int HexDump(std::string_view bytes, const HexDumpStyle& style, ByteString& out);

// From the SEQUENCE of extensions; nothing when there is none.
[[nodiscard]] int DumpRequestedExtensions(bool upperCase, std::string_view indent,
                                          std::string_view extensionsDer, ByteString& out);
