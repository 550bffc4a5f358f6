#pragma once

#include <string_view>

// What a header block lacks to end with an empty line.
constexpr std::string_view MissingHeaderEnd(std::string_view headers) {
    return headers.ends_with("\r\n\r\n") ? "" : headers.ends_with("\r\n") ? "\r\n" : "\r\n\r\n";
}
