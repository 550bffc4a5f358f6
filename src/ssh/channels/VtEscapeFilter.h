// Takes the escape sequences of terminals out of a stream that comes in blocks of any size.
#pragma once

#include <string>
#include <string_view>

class VtEscapeFilter {
public:
    std::string Filter(std::string_view block);

private:
    bool inSequence_ = false;
    bool isFirstOfSequence_ = false;
    bool inQuotes_ = false;
};
