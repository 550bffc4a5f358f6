#pragma once

#include <string>
#include <string_view>

// What stands between double quotes: the text with a backslash before each quote and backslash.
inline std::string EscapeQuotes(std::string_view text) {
    std::string escaped;
    for (const char c : text) {
        escaped.append(c == '"' || c == '\\' ? "\\" : "") += c;
    }
    return escaped;
}
