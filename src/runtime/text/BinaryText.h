// A text that may hold NULs, and ends with one: how values of any bytes cross the interface. A host
// that gives one tells its length; with 0 it ends at the first NUL.
#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>

class BinaryText : public std::string_view {
public:
    using std::string_view::string_view;
    explicit BinaryText(std::string_view text) : std::string_view(text) {}
};

// Hosts learn the length of such texts alone: their wrappers take whatever has one for bytes.
inline bool HoldsNul(const char* text, std::int64_t length) {
    return std::memchr(text, '\0', static_cast<std::size_t>(length)) != nullptr;
}
