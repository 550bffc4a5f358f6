// Two texts side by side: name and value, an algorithm and its parameters, a text and its UTF-16.
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/ByteString.h"
#include "runtime/lists/PtrArray.h"

struct StringPair {
    ByteString first;
    ByteString second;

    void Clear();
    [[nodiscard]] int CopyFrom(const StringPair& other);
    // Converts `first` into `second`, anew on every call; the constant empty text when there is
    // nothing to convert or it fails.
    const char16_t* ToWide(std::uint32_t codePage);
};

using NameValuePair = StringPair;

// The header tables search from index 1: index 0 is never a match. -1 when there is none.
int IndexOfPair(const PtrArray<NameValuePair>& pairs, std::string_view name,
                std::string_view value);
int IndexOfName(const PtrArray<NameValuePair>& pairs, std::string_view name);
