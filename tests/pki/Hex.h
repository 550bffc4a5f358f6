// Encoded bytes as the tests write them down.
#pragma once

#include <string>
#include <string_view>

#include "Texts.h"
#include "runtime/text/TextHelpers.h"

// Blanks may stand between the pairs of digits.
inline std::string Unhex(std::string_view digits) {
    std::string bytes;
    for (std::size_t i = 0; i + 1 < digits.size(); i++) {
        if (digits[i] != ' ') {
            bytes +=
                static_cast<char>(HexDigitValue(digits[i]) * 16 + HexDigitValue(digits[i + 1]));
            i++;
        }
    }
    return bytes;
}

// An element with a length of four bytes, which every reader takes.
inline std::string Element(int tag, std::string_view content) {
    std::string bytes{static_cast<char>(tag), '\x84'};
    for (int shift = 24; shift >= 0; shift -= 8) {
        bytes += static_cast<char>(content.size() >> shift);
    }
    return bytes.append(content);
}
