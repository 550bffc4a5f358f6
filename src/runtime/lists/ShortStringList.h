// Separately owned texts whose addresses stay valid while the list grows.
#pragma once

#include <string>
#include <string_view>

#include "runtime/ByteString.h"
#include "runtime/lists/PtrArray.h"

class ShortStringList {
public:
    int Count() const { return entries_.Count(); }
    void Clear() { entries_.Clear(); }

    // A new empty entry; null without memory.
    ByteString* AddNew() { return entries_.AddNew(); }
    [[nodiscard]] int Add(std::string_view text);
    // In decimal.
    [[nodiscard]] int AddInt(std::int32_t value) { return AddInt64(value); }
    [[nodiscard]] int AddInt64(std::int64_t value) { return Add(std::to_string(value)); }
    // The last entry; null when there is none.
    ByteString* LastSlot() { return entries_.At(Count() - 1); }
    // The empty text outside the list.
    const char* GetText(std::int64_t index) const;
    int IndexOf(std::string_view text) const;

private:
    PtrArray<ByteString> entries_;
};
