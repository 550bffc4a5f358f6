// A text that may hold NULs, and ends with one: how values of any bytes cross the interface. A host
// that gives one tells its length; with 0 it ends at the first NUL.
#pragma once

#include <string_view>

class BinaryText : public std::string_view {
public:
    using std::string_view::string_view;
    explicit BinaryText(std::string_view text) : std::string_view(text) {}
};
