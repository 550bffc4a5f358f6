// A short table of names and values, in the order in which they were added.
//
// The parser keeps attributes, open elements and namespaces in such tables, the HTML mailer its
// pictures. Removed entries keep their small buffers, so that filling the table again costs no
// allocation.
#pragma once

#include <string_view>

#include "runtime/lists/PtrArray.h"
#include "runtime/lists/StringPair.h"

class ResourceTable {
public:
    static constexpr int kMaxCount = 256;

    int Count() const { return count_; }
    // 200 for more than kMaxCount entries; new ones are empty.
    [[nodiscard]] int SetCount(int count);
    void Clear() { (void)SetCount(0); }
    void Wipe();  // overwrites removed entries as well
    [[nodiscard]] int Add(std::string_view name, std::string_view value);
    void RemoveLast() { (void)SetCount(count_ - 1); }

    // Null outside the table.
    StringPair* At(int index) const { return index < count_ ? pairs_.At(index) : nullptr; }
    StringPair* Last() const { return At(count_ - 1); }
    const char* NameAt(int index) const;
    const char* ValueAt(int index) const;
    // The value of the name, compared exactly; null when it is missing.
    const char* Find(std::string_view name) const;

private:
    PtrArray<StringPair> pairs_;
    int count_ = 0;
};
