// Replaces one line end by another in a stream, with the same result however it is cut into blocks.
#pragma once

#include <string>
#include <string_view>

class LineEndConverter {
public:
    LineEndConverter() = default;
    // Nothing is replaced unless both are set and differ.
    LineEndConverter(std::string_view from, std::string_view to)
        : from_(to.empty() || from == to ? "" : from), to_(to) {}

    bool IsActive() const { return !from_.empty(); }
    // Unless the block is the last, a tail that may begin a line end is held back for the next. The
    // result lasts until the next call.
    std::string_view Convert(std::string_view block, bool isLast);

private:
    std::string from_, to_;
    std::string input_, output_;
};
