#pragma once

#include <string_view>

// What a header block lacks to end with an empty line. Lines end with CR LF or LF.
constexpr std::string_view MissingHeaderEnd(std::string_view headers) {
    if (headers.ends_with("\n\r\n") || headers.ends_with("\n\n")) {
        return "";
    }
    return headers.ends_with('\n') ? "\r\n" : "\r\n\r\n";
}
