#include "runtime/lists/ShortStringList.h"

int ShortStringList::Add(std::string_view text) {
    ByteString* entry = AddNew();
    if (entry == nullptr) {
        return kOutOfMemory.code;
    }
    if (const int code = entry->Assign(text); code != 0) {
        entries_.RemoveAt(Count() - 1);
        return code;
    }
    return 0;
}

const char* ShortStringList::GetText(std::int64_t index) const {
    const ByteString* entry = entries_.At(index);
    return entry == nullptr ? kEmptyText : entry->Data();
}

int ShortStringList::IndexOf(std::string_view text) const {
    for (int i = 0; i < Count(); ++i) {
        if (entries_.At(i)->Equals(text)) {
            return i;
        }
    }
    return -1;
}
