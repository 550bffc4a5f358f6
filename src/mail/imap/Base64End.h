// Finds the end of the data in a base64 body: mailing lists write their footer behind it, which is
// no part of it (RFC 2045, 6.8).
#pragma once

#include <algorithm>

#include "runtime/text/TextHelpers.h"

class Base64End {
public:
    // Of the next line, or of a part of a very long one. What comes behind the data is none.
    bool IsData(std::string_view line) {
        line = Trimmed(line);
        if (ended_ || (isFinished_ && !line.empty() && !IsWholeData(line))) {
            ended_ = true;
            return false;
        }
        // Only a line that may be the last can be followed by text. Elsewhere a foreign character
        // means damage, which the decoder reports.
        const std::size_t fullLength = firstLength_ == 0 ? kFullLine : firstLength_;
        firstLength_ = firstLength_ == 0 ? line.size() : firstLength_;
        characterCount_ += line.size();
        isFinished_ = firstLength_ > 0 && characterCount_ % 4 == 0 &&
                      (line.ends_with('=') || line.size() < fullLength);
        return true;
    }

private:
    static constexpr std::size_t kFullLine = 60;  // few encoders write shorter ones before the last

    bool IsWholeData(std::string_view line) const {
        const auto isData = [](char c) {
            return IsAsciiLetter(c) || IsAsciiDigit(c) || c == '+' || c == '/' || c == '=';
        };
        return (line.size() % 4 == 0 || line.size() == firstLength_) &&
               std::ranges::all_of(line, isData);
    }

    std::size_t firstLength_ = 0;
    std::size_t characterCount_ = 0;
    bool isFinished_ = false;
    bool ended_ = false;
};
