// Two texts side by side: name and value, an algorithm and its parameters, a text and its UTF-16.
#pragma once

#include <cstdint>

#include "runtime/ByteString.h"

struct StringPair {
    ByteString first;
    ByteString second;

    void Clear();
    [[nodiscard]] int CopyFrom(const StringPair& other);
    // Converts `first` into `second`, anew on every call; the constant empty text when there is
    // nothing to convert or it fails.
    const char16_t* ToWide(std::uint32_t codePage);
};
