// The texts of failures that come from too far below to bring one.
#pragma once

#include <algorithm>
#include <span>

#include "runtime/Errors.h"
#include "runtime/KeyErrors.h"
#include "runtime/time/DateTime.h"

inline constexpr Failure kStandardErrors[] = {
    kOutOfMemory,
    {3, "A file cannot be opened or created"},
    {4, "A file cannot be opened or created"},
    {10, "A file or stream has ended too early"},
    {kBadDate, "A text is no date, or names one that does not exist"},
    {kBadArgument, "A value or an index is out of range"},
    {kConversionFailed, "A text cannot be converted to or from its code page"},
    {445, "A value does not fit into an ASN.1 structure"},
    {446, "An ASN.1 structure is malformed"},
    {447, "An ASN.1 structure is incomplete, or lacks a part"},
};

// Null for every other code.
inline const char* StandardErrorText(int code) {
    using Table = std::span<const Failure>;
    for (const Table table : {Table(kStandardErrors), Table(kKeyErrors)}) {
        const auto row = std::ranges::find(table, code, &Failure::code);
        if (row != table.end()) {
            return row->text;
        }
    }
    return nullptr;
}
