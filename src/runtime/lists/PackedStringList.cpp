/*
 * Keeps texts end to end in one buffer and finds them by stepping from length to length. The walk
 * trusts the stored lengths and count_, so data_ and count_ have to change together. lastEntry_
 * spares AppendToLast that walk: Add sets it, edits that may move or drop entries set it to -1,
 * and AppendToLast then works it out again. Clear may leave it stale, because an empty list is
 * appended to through Add.
 */
#include "runtime/lists/PackedStringList.h"

#include <algorithm>
#include <cstring>

#include "runtime/text/TextHelpers.h"

namespace {

constexpr int kLengthSize = 3;
// The length and the NUL: "abc" takes 7 bytes, 00 00 03, then the text, then 00.
constexpr int kEntryOverhead = kLengthSize + 1;

// The high byte comes first, as LengthOf reads it: 70000 is stored as 01 11 70.
void WriteLength(char* entry, std::size_t length) {
    entry[0] = static_cast<char>(length >> 16);
    entry[1] = static_cast<char>(length >> 8);
    entry[2] = static_cast<char>(length);
}

// The caller has already made room for the text and kEntryOverhead bytes more.
void WriteEntry(char* entry, std::string_view text) {
    WriteLength(entry, text.size());
    text.copy(entry + kLengthSize, text.size());
    entry[kLengthSize + text.size()] = 0;
}

}  // namespace

void PackedStringList::Clear() {
    count_ = 0;
    data_.Clear();
}

// Takes 0 up to count_; beyond that the walk would read lengths behind the data. The cost grows
// with the index.
int PackedStringList::OffsetOf(std::int64_t index) const {
    const char* entry = data_.Data();
    for (; index > 0; --index) {
        entry += LengthOf(entry) + kEntryOverhead;
    }
    return static_cast<int>(entry - data_.Data());
}

int PackedStringList::Add(std::string_view text) {
    if (text.size() > kMaxEntryLength) {
        return kOutOfMemory.code;
    }
    const int end = data_.Length();
    // The text may lie in this very buffer, which can move when it grows. So the bytes are read
    // through `source`, which Extend is given, and no longer through `text`.
    const char* source = text.data();
    RETURN_IF_ERROR(data_.Extend(static_cast<std::int64_t>(text.size()) + kEntryOverhead, source));
    WriteEntry(data_.Data() + end, {source, text.size()});
    lastEntry_ = end;
    ++count_;
    return 0;
}

int PackedStringList::AddInt64(std::int64_t value) {
    ByteString digits;
    RETURN_IF_ERROR(digits.AssignInt64(value));
    return Add(digits.View());
}

int PackedStringList::AppendToLast(std::string_view text) {
    if (count_ == 0) {
        return Add(text);
    }
    if (lastEntry_ < 0) {
        lastEntry_ = OffsetOf(count_ - 1);
    }
    const std::size_t oldLength = LengthOf(data_.Data() + lastEntry_);
    // The limit holds for the joined entry: one of 16,777,210 bytes takes 5 more, but not 6.
    if (text.size() > kMaxEntryLength - oldLength) {
        return kOutOfMemory.code;
    }
    // The new text starts on top of the old NUL. With "ab" as the only entry the data has 6 bytes
    // and `end` is 5; adding "cd" fills 5 and 6, puts the new NUL at 7 and makes the length 4.
    const int end = data_.Length() - 1;  // the terminator of the entry
    const char* source = text.data();
    RETURN_IF_ERROR(data_.Extend(static_cast<std::int64_t>(text.size()), source));
    std::string_view(source, text.size()).copy(data_.Data() + end, text.size());
    data_.Data()[data_.Length() - 1] = 0;
    WriteLength(data_.Data() + lastEntry_, oldLength + text.size());
    return 0;
}

std::string_view PackedStringList::ViewAt(std::int64_t index) const {
    // The empty view points to a real text, so that GetAt has a C text to give outside the list
    // too.
    return Has(index) ? *Iterator(data_.Data() + OffsetOf(index)) : std::string_view(kEmptyText, 0);
}

std::int32_t PackedStringList::GetIntAt(std::int64_t index) const {
    return StrToInt(GetAt(index));
}

int PackedStringList::IndexOf(std::string_view text, std::int64_t start) const {
    int index = 0;
    for (const std::string_view entry : *this) {
        // Entries before `start` are walked as well, because only the walk finds where the next
        // one begins. A negative start works like 0.
        if (index >= start && entry == text) {
            return index;
        }
        ++index;
    }
    return -1;
}

int PackedStringList::SetAt(std::int64_t index, std::string_view text) {
    if (!Has(index)) {
        return kBadArgument;
    }
    if (text.size() > kMaxEntryLength) {
        return kOutOfMemory.code;
    }
    if (data_.Holds(text.data())) {  // moving the later entries would change it
        ByteString copy;
        RETURN_IF_ERROR(copy.Assign(text));
        // The copy lies outside data_, so this goes one level deep.
        return SetAt(index, copy.View());
    }
    const int entry = OffsetOf(index);
    const auto oldLength = static_cast<int>(LengthOf(data_.Data() + entry));
    const int rest = entry + oldLength + kEntryOverhead;
    const int restLength = data_.Length() - rest;
    const int growth = static_cast<int>(text.size()) - oldLength;
    // Room is made before the later entries move up, but the buffer is cut only after they have
    // moved down, or their tail would be lost. Replacing "abc" with "hello" shifts them by 2.
    if (growth > 0) {
        RETURN_IF_ERROR(data_.SetLength(std::int64_t{data_.Length()} + growth));
    }
    lastEntry_ = -1;
    // The addresses are taken anew from data_, since SetLength may have moved the buffer; this is
    // why the places are kept as offsets.
    std::memmove(data_.Data() + rest + growth, data_.Data() + rest,
                 static_cast<std::size_t>(restLength));
    WriteEntry(data_.Data() + entry, text);
    return growth < 0 ? data_.SetLength(data_.Length() + growth) : 0;
}

int PackedStringList::SetAtInt64(std::int64_t index, std::int64_t value) {
    ByteString digits;
    RETURN_IF_ERROR(digits.AssignInt64(value));
    return SetAt(index, digits.View());
}

int PackedStringList::RemoveAt(std::int64_t index) {
    if (!Has(index)) {
        return kBadArgument;
    }
    char* entry = data_.Data() + OffsetOf(index);
    char* next = entry + LengthOf(entry) + kEntryOverhead;
    const char* end = data_.Data() + data_.Length();
    // The later entries close the gap; for the last entry there is nothing to move.
    std::memmove(entry, next, static_cast<std::size_t>(end - next));
    lastEntry_ = -1;
    --count_;
    return data_.SetLength(data_.Length() - (next - entry));
}

int PackedStringList::RemoveLast() {
    return count_ == 0 ? kEmptyList : SetCount(count_ - 1);
}

int PackedStringList::SetCount(std::int64_t count) {
    if (count < 0) {
        return 0;
    }
    // An entry takes at least kEntryOverhead bytes, so a higher count could never fit. The check
    // also keeps the product below and the cast to int in range.
    if (count > ByteString::kMaxLength / kEntryOverhead) {
        return kOutOfMemory.code;
    }
    // An empty entry is nothing but zeros, and these are what Resize adds.
    const std::int64_t length =
        count > count_ ? data_.Length() + (count - count_) * kEntryOverhead : OffsetOf(count);
    // Going from 2 entries to 5 adds 12 zero bytes; cutting to 1 keeps what lies before entry 1.
    RETURN_IF_ERROR(data_.Resize(length));
    lastEntry_ = -1;
    count_ = static_cast<int>(count);
    return 0;
}

int PackedStringList::Assign(const PackedStringList& other) {
    RETURN_IF_ERROR(data_.AssignString(other.data_));
    // An offset, not an address, so it fits the copied bytes as well.
    lastEntry_ = other.lastEntry_;
    count_ = other.count_;
    return 0;
}

int PackedStringList::Join(std::string_view separator, std::int64_t start, std::int64_t limit,
                           ByteString& out) const {
    out.Clear();
    if (start < 0 || start >= count_ || limit < 1) {
        return 0;
    }
    Iterator entry(data_.Data() + OffsetOf(start));
    RETURN_IF_ERROR(out.Append(*entry));
    // The first entry is already out. With 5 entries, start 3 and limit 10, one more follows. The
    // iterator steps only while an entry is left, so it never reads behind the data.
    for (std::int64_t left = std::min(limit, count_ - start) - 1; left > 0; --left) {
        RETURN_IF_ERROR(out.Append(separator));
        RETURN_IF_ERROR(out.Append(*++entry));
    }
    return 0;
}

int PackedStringList::MergeRows(PackedStringList* const (&targets)[4],
                                const PackedStringList* const (&sources)[4]) {
    // A merge that ran out of memory leaves columns of different lengths.
    const int oldRows = std::min(
        {targets[0]->Count(), targets[1]->Count(), targets[2]->Count(), targets[3]->Count()});
    const auto isKnown = [&](const std::string_view(&row)[4]) {
        // The iterators start afresh for each row, because an Add in between may have moved the
        // buffers. Only the first oldRows rows are compared, so equal rows within the sources are
        // all added.
        Iterator second = targets[1]->begin();
        Iterator third = targets[2]->begin();
        Iterator fourth = targets[3]->begin();
        for (int i = 0; i < oldRows; ++i, ++second, ++third, ++fourth) {
            if (*second == row[1] && *third == row[2] && *fourth == row[3]) {
                return true;
            }
        }
        return false;
    };
    // The second source sets the number of rows; where another one is shorter, ViewAt fills in
    // empty texts.
    for (int i = 0; i < sources[1]->Count(); ++i) {
        const std::string_view row[4] = {sources[0]->ViewAt(i), sources[1]->ViewAt(i),
                                         sources[2]->ViewAt(i), sources[3]->ViewAt(i)};
        if (isKnown(row)) {
            continue;
        }
        for (int column = 0; column < 4; ++column) {
            RETURN_IF_ERROR(targets[column]->Add(row[column]));
        }
    }
    return 0;
}
