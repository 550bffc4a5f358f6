// What the tests of sender and receiver both ask of texts.
#pragma once

#include <string_view>

#include "Texts.h"

inline bool Has(std::string_view text, std::string_view part) {
    return text.find(part) != std::string_view::npos;
}
