/*
 * Keeps the number of used entries, count_, apart from the pairs allocated in pairs_, so that
 * SetCount can shrink and refill the table with the same pairs.
 */
#include "xml/ResourceTable.h"

int ResourceTable::SetCount(int count) {
    if (count > kMaxCount) {
        return kOutOfMemory.code;
    }
    // A negative count, as from RemoveLast on an empty table, stops at 0.
    while (count_ > count && count_ > 0) {
        --count_;
        StringPair* removed = pairs_.At(count_);
        removed->first.Recycle();
        removed->second.Recycle();
    }
    while (count_ < count) {
        // A pair is allocated only when no removed one is left to reuse.
        if (count_ == pairs_.Count() && pairs_.AddNew() == nullptr) {
            return kOutOfMemory.code;
        }
        ++count_;
    }
    return 0;
}

void ResourceTable::Wipe() {
    for (int i = 0; i < pairs_.Count(); ++i) {
        pairs_.At(i)->first.Wipe();
        pairs_.At(i)->second.Wipe();
    }
    count_ = 0;
}

int ResourceTable::Add(std::string_view name, std::string_view value) {
    RETURN_IF_ERROR(SetCount(count_ + 1));
    StringPair* added = Last();
    // If this fails, the new entry stays counted.
    RETURN_IF_ERROR(added->first.Assign(name));
    return added->second.Assign(value);
}

const char* ResourceTable::NameAt(int index) const {
    const StringPair* pair = At(index);
    return pair == nullptr ? nullptr : pair->first.Data();
}

const char* ResourceTable::ValueAt(int index) const {
    const StringPair* pair = At(index);
    return pair == nullptr ? nullptr : pair->second.Data();
}

const char* ResourceTable::Find(std::string_view name) const {
    // Of equal names, the one added first wins.
    for (int i = 0; i < count_; ++i) {
        if (pairs_.At(i)->first.Equals(name)) {
            return pairs_.At(i)->second.Data();
        }
    }
    return nullptr;
}
