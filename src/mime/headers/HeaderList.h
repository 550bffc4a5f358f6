// Header names with their values, in order. Reading by index takes constant time.
#pragma once

#include <string_view>
#include <vector>

#include "runtime/ByteString.h"

class HeaderList {
public:
    struct Entry {
        ByteString name;
        ByteString value;
    };

    void Reset() { entries_.clear(); }
    int Count() const { return static_cast<int>(entries_.size()); }
    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }

    // 432 outside the list, where the getters give the empty text. Texts are valid until the list
    // changes.
    [[nodiscard]] int CheckIndex(int index) const;
    const char* GetName(int index) const;
    const char* GetValue(int index) const;
    // Null outside the list.
    Entry* At(int index) { return CheckIndex(index) == 0 ? &entries_[index] : nullptr; }
    // Adds empty headers or cuts the list; 432 for a negative count.
    [[nodiscard]] int SetCount(int count);
    // The first header of that name, in any case; -1 when there is none.
    int IndexOf(std::string_view name) const;

    // With an empty name the value continues the last header, behind a blank.
    [[nodiscard]] int AddLine(std::string_view name, std::string_view value);
    // Adds the bytes to the last value as they are; nothing happens to an empty list.
    [[nodiscard]] int AppendToLastValue(std::string_view bytes);
    // Adds every header of the text, trimmed and unfolded.
    [[nodiscard]] int ParseBlock(std::string_view text);
    // Replaces the value of the first header of that name, or adds one.
    [[nodiscard]] int Set(std::string_view name, std::string_view value);

    // Appends "name: value" lines as they are, with CR LF between them and none after the last.
    [[nodiscard]] int FormatLines(ByteString& out) const;

private:
    std::vector<Entry> entries_;
};
