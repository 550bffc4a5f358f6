// The three numberings of the EDI standards that hosts meet.
#pragma once

#include <algorithm>
#include <iterator>

#include "edi/engine/standards/EdiStandard.h"

struct StandardNumbers {
    StandardId id;        // "EDIStandard" of the readers and writers
    int translatorIndex;  // "ComponentType" of the translators; -1 for the XML and JSON forms
    int format;           // "InputFormat" and "OutputFormat" of the translators
};

inline constexpr StandardNumbers kStandardNumbers[] = {
    {StandardId::X12, 1, 3},        {StandardId::Edifact, 0, 2}, {StandardId::XmlInput, -1, 0},
    {StandardId::Tradacoms, 2, 4},  {StandardId::Vda, 3, 5},     {StandardId::Hl7, 4, 6},
    {StandardId::JsonInput, -1, 1},
};
static_assert(std::size(kStandardNumbers) == kStandardCount);

// The row whose field has that value; null when there is none.
template <class Number>
constexpr const StandardNumbers* FindStandard(Number StandardNumbers::*field, Number value) {
    const auto* const row = std::ranges::find(kStandardNumbers, value, field);
    return row == std::end(kStandardNumbers) ? nullptr : row;
}
